#pragma once

#include "host/synth/megafunction_parts.h"

// A memory that is read without a clock, `orvdpram` or `lpm_rom`. There may be a register before
// the read address and one behind the data.
class LUT_MEMORY_MODEL : public MEGAFUNCTION_MODEL {
public:
    static std::unique_ptr<MEGAFUNCTION_MODEL> make_orvdpram(MEGAFUNCTION_PARAMETERS&);
    static std::unique_ptr<MEGAFUNCTION_MODEL> make_lpm_rom(MEGAFUNCTION_PARAMETERS&);

    bool is_combinational(int input) const override;
    void settle() override;
    void clock_edges(const std::vector<int>& rising_inputs) override;

private:
    // Pins have numbers; -1 stands for none.
    struct REGISTER : MODEL_REGISTER {
        bool is_used = false;
        int clock_pin = -1;
        int enable_pin = -1;
        int clear_pin = -1;
    };

    LUT_MEMORY_MODEL(int width, int address_width, int words);
    SIM_BIT get_edge(int clock_pin, int enable_pin, const std::vector<int>& rising_inputs) const;
    void read_word();

    int m_width;
    int m_words;
    int m_q;  // first pins of the buses
    int m_read_address = -1;
    int m_write_address = -1;
    int m_data = -1;
    int m_wren = -1;
    int m_write_clock = -1;  // -1: nobody writes
    int m_write_clock_enable = -1;
    REGISTER m_address;
    REGISTER m_output;
    std::vector<SIM_BIT> m_word;  // what the memory shows at the moment
    MODEL_MEMORY m_memory;
};
