#pragma once

#include "host/synth/megafunction_parts.h"

// A memory block with one or two ports. Each has registers before the memory, a latch that keeps
// the word read last and, if wanted, one more register behind the latch.
class ORVSYNCRAM_MODEL : public MEGAFUNCTION_MODEL {
public:
    ORVSYNCRAM_MODEL(MEGAFUNCTION_PARAMETERS& parameters, SIM_BIT uninitialized);

    bool is_combinational(int input) const override;
    void settle() override;
    void clock_edges(const std::vector<int>& rising_inputs) override;
    bool has_been_read() const override;

private:
    // What a port reads of the bits that it is writing, and of the rest of their word.
    enum SAME_PORT_READ { NEW_REST_UNKNOWN, NEW_REST_STORED, OLD, UNKNOWN_REST_STORED };

    struct PORT {
        bool reads = false;
        bool writes = false;
        int width = 0;
        int words = 0;

        // Numbers of first pins.
        int write_address, read_address, stall;
        int data, wren, byteena, rden;
        int q;

        int bits_per_enable = 0;  // 0: no byte enables
        int clock = 0;            // index into m_clocks
        int output_clock = -1;    // -1: no register behind the latch
        int address_clear = -1;   // pins; -1: no clear
        int output_clear = -1;
        SAME_PORT_READ same_port_read = NEW_REST_UNKNOWN;

        // The two address registers hold the same unless reads have an address of their own.
        MODEL_REGISTER write_address_register, read_address_register;
        MODEL_REGISTER latch, output;
        bool latch_was_read = false;   // the latch has loaded a word
        bool output_was_read = false;  // such a word has reached the outputs
    };

    // What a port stores at one instant.
    struct WRITE {
        bool is_active = false;
        long first = 0;  // row bit of data bit 0; -1: any word
        std::vector<SIM_BIT> enables;
        std::vector<SIM_BIT> data;

        SIM_BIT get_enable(long row_bit) const;
        SIM_BIT get_data(long row_bit) const { return data[get_data_bit(row_bit)]; }

    private:
        long get_data_bit(long row_bit) const;
    };

    void add_port(int index, const std::string& mode, MEGAFUNCTION_PARAMETERS&);
    int find_clear(const std::string& name, MEGAFUNCTION_PARAMETERS&) const;
    static SAME_PORT_READ find_same_port_read(const std::string& name, MEGAFUNCTION_PARAMETERS&);

    void load_output(PORT&, SIM_BIT enable);
    void load_addresses(PORT&, SIM_BIT enable);
    void prepare_write(const PORT&, SIM_BIT enable, WRITE&) const;
    void read(int index, SIM_BIT enable);
    SIM_BIT read_bit(int index, long row_bit, bool word_is_written) const;
    void store(const WRITE& write, const WRITE* earlier);
    void apply_clears(PORT&);
    void show_outputs(const PORT&);

    std::vector<PORT> m_ports;
    WRITE m_writes[2];  // of the instant that is being worked on
    int m_clocks[2];
    int m_clock_enables[2];
    int m_clears[2];
    bool m_other_port_reads_old = false;  // of bits written on the same clock; else unknown
    MODEL_MEMORY m_memory;
    std::vector<SIM_BIT> m_word;  // scratch
};
