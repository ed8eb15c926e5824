#pragma once

#include <memory>
#include <vector>

#include "host/common/acf.h"
#include "synth/infer/ram_secondary_signals.h"

// A slice: one data bit of what may become a ROM, with the registers around it that a memory block could take
// in. It is a multiplexer with constant data, or one bit of a RAM gate that is never written. All terminals
// belong to the netlist.
class OPT_ROM_POTENTIAL_CANDIDATE {
public:
    explicit OPT_ROM_POTENTIAL_CANDIDATE(CDB_SGATE_OPERATOR* mux);
    OPT_ROM_POTENTIAL_CANDIDATE(CDB_SGATE_SYNCHRONOUS_RAM* ram, unsigned bit);
    OPT_ROM_POTENTIAL_CANDIDATE(const OPT_ROM_POTENTIAL_CANDIDATE&) = delete;

    bool has_mux() const { return m_mux != nullptr; }
    CDB_SGATE_OPERATOR* get_mux() const { return m_mux; }
    CDB_SGATE_NODE* get_name_node() const;  // the ROM is named after it
    int get_ram_block_type() const;         // that the user asked for
    int get_address_width() const { return m_address_width; }
    int get_depth() const {
        return has_mux() ? 1 << m_address_width : cdb_ram_round_up(m_ram->get_actual_read_depth());
    }

    bool has_read_address_regs() const { return m_address_reg_signals.is_clock_connected(); }
    bool has_output_regs() const { return m_output_reg_signals.is_clock_connected(); }
    bool moved_output_registers() const { return m_moved_output_registers; }
    // Takes the register at the output's first load as the output register.
    void set_dff_q_from_oterm_and_data_out_signals(const RAM_SECONDARY_SIGNALS& signals);

    // Where it is from: one of the two.
    CDB_SGATE_OPERATOR* const m_mux = nullptr;
    CDB_SGATE_SYNCHRONOUS_RAM* const m_ram = nullptr;
    const unsigned m_ram_bit = 0;
    ACF_ENUM_VALUE_ENUM m_ramstyle = ACF_VALUE_AUTO;  // of a multiplexer
    bool m_skip_family_check = false;                 // the user wants a block whatever the size

    const int m_address_width;
    std::vector<CDB_SGATE_ITERM*> m_address_iterm_vec;        // selects or read address, bit 0 first
    std::vector<CDB_SGATE_ITERM*> m_address_reg_d_iterm_vec;  // data inputs of their registers, or empty
    RAM_SECONDARY_SIGNALS m_address_reg_signals;

    CDB_SGATE_OTERM* const m_output_oterm;
    CDB_SGATE_OTERM* m_output_reg_q_oterm = nullptr;
    RAM_SECONDARY_SIGNALS m_output_reg_signals;

    // Settled when the ROM is accepted, which also rewrites the signals of its main slice to those of the block.
    std::vector<CDB_SGATE_ITERM*>* m_actual_address_iterm_vec = nullptr;  // one of the two above
    bool m_moved_output_registers = false;  // they became the block's address register
};

// The slices of one ROM, by data bit; never empty. The first, the main slice, has the whole address and speaks
// for all.
using OPT_ROM_SLICES = std::vector<std::unique_ptr<OPT_ROM_POTENTIAL_CANDIDATE>>;
