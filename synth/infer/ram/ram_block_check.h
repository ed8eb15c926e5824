#pragma once

#include "synth/infer/ram/opt_ram_potential_candidate.h"

// Whether the device's memory can do exactly what a described RAM does. Each test also rewrites the
// description into what the block is to be: it chooses the read register, gives up registers that can't be
// absorbed, and fills in the megafunction's connections. A refusal leaves its reason in the description, if
// it has one, and the rewrites stay: the order of the steps is part of the behaviour.
class RAM_BLOCK_CHECK {
public:
    RAM_BLOCK_CHECK(OPT_RAM_POTENTIAL_CANDIDATE& ram, const RTL_FAMILY_INFO& family)
        : m_ram(ram), m_family(family), m_read(ram.m_read[PORT_A]), m_write(ram.m_write[PORT_A]) {}

    bool can_orvsyncram_be_used();  // one read port
    bool can_true_dual_port_orvsyncram_be_used();
    bool can_lutram_be_used();  // one read port

private:
    using PORT = CDB_RAM_PORT_ENUM;

    bool traced(const char* kind, bool (RAM_BLOCK_CHECK::*test)());

    // Rules of several kinds of block
    void drop_unfit_data_out_dffs();
    bool can_use_read_addr_dffs();
    bool is_write_logic_legal();
    bool has_to_use_megaram() const;
    bool is_new_data_with_nbe_read_legal();
    bool is_byte_enable_legal() const;
    bool are_ram_widths_legal(const RAM_GEOMETRY& read, const RAM_GEOMETRY& write,
                              bool has_byte_enables) const;
    bool has_outputs() const;
    void set_changed_functionality(bool is_behavior_defined);
    bool is_change_allowed();

    // One read port
    bool check_orvsyncram();
    bool choose_read_register(bool has_legal_clock_enable);
    bool can_aclear_be_emulated() const;
    bool can_use_read_enable() const;
    bool is_dual_clock() const;
    bool does_every_read_meet_a_write() const;
    bool is_bypass_logic_needed() const;
    void set_comp_signals();

    // True dual port
    bool check_true_dual_port();
    bool choose_tdp_read_registers();
    bool can_keep_same_port_behavior();
    bool choose_tdp_mode();
    bool choose_tdp_read_enables();
    bool is_tdp_bypass_logic_needed() const;
    bool is_tdp_dual_clock() const;
    bool can_keep_mixed_port_behavior();
    bool are_tdp_widths_legal() const;
    void set_tdp_comp_signals();

    // MLAB
    bool check_lutram();
    bool is_lutram_shape() const;

    OPT_RAM_POTENTIAL_CANDIDATE& m_ram;
    const RTL_FAMILY_INFO& m_family;
    RAM_READ_PORT& m_read;  // port A
    RAM_WRITE_PORT& m_write;
};
