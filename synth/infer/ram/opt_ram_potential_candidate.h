#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>

#include "host/common/acf.h"
#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_ram_check.h"
#include "synth/infer/ram/ram_ports.h"

// What the user allows for one RAM.
struct RAM_OPTIONS {
    bool ram_inference = true;
    bool rom_inference = true;
    bool from_register_banks = true;
    bool any_ram_size = false;
    bool any_rom_size = false;
    bool pass_through_logic = false;
    bool strict_recognition = false;
};

// The description of one RAM gate or register bank with the registers around it. The checks rewrite it step
// by step into what a memory block can do; it only reads the netlist.
//
// Unless it is true dual port, only port A is filled in: the one write side and the one read side.
class OPT_RAM_POTENTIAL_CANDIDATE {
public:
    using BEHAVIOR = CDB_RAM_READ_DURING_WRITE_BEHAVIOR;
    using PORT = CDB_RAM_PORT_ENUM;

    // A gate's terminals, without the registers around it.
    explicit OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_RAM* gate);
    // One read port of a true dual port with write port A, as if the other two sides weren't there.
    OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_SYNCHRONOUS_RAM* gate, PORT read_port);
    // A register bank, still without a slice.
    OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_OPERATOR* mux, ACF_ENUM_VALUE_ENUM ramstyle);

    // What it is

    CDB_SGATE_NODE* get_ram_node() const;
    std::span<const PORT> get_ports() const { return {BOTH_PORTS.data(), m_is_true_dual_port ? 2u : 1u}; }
    int get_ram_block_type() const;                                 // CDB_RAM_BLOCK_TYPE
    unsigned get_actual_depth(const RAM_GEOMETRY& geometry) const;  // the words that exist
    bool has_mif() const { return m_gate && !m_gate->get_mif_filename().empty(); }
    bool has_byte_enable() const {
        return m_write[PORT_A].has_byte_enable() || m_write[PORT_B].has_byte_enable();
    }
    bool has_user_bypass() const { return m_read[PORT_A].user_bypass || m_read[PORT_B].user_bypass; }
    bool is_mixed_width() const;      // reads and writes differ; false for a ROM and a true dual port
    bool is_mixed_width_tdp() const;  // the two ports differ
    bool does_write_logic_have_aclear() const;
    // Of port A, and so of every RAM that is not true dual port.
    BEHAVIOR get_read_during_write_behavior() const { return m_rdw[PORT_A][PORT_A]; }

    void check_for_ram_assignments(CDB_SGATE_HIERARCHY* hierarchy);
    // What is never written can't be disturbed by a write; with a file it is a ROM.
    void adjust_rdw_rom_settings_based_on_we();
    void dump_read_during_write_behavior() const;
    void trace(const char* text) const;                                        // when verbose
    bool refuse(RTL_UNINFERRED_RAM_REASON reason, const char* why = nullptr);  // always false

    // The registers around a gate

    void get_read_logic();
    void find_valid_dffs_on_iterms(RAM_BUS& bus) const;  // all bits or none
    void find_read_address_dffs(RAM_BUS& address) const;
    bool is_user_bypass_logic_valid() const;

    // The bits of a register bank

    bool check_ram_bit_dff_secondary_signals(CDB_SGATE_NODE* dff);
    CDB_SGATE_ITERM* find_ram_write_logic(CDB_SGATE_NODE* dff, unsigned word);  // its new data, or null

    // The ports of a true dual port

    // Lets each port read where it writes, if it can. May find that it is no true dual port after all.
    void make_rw_ports_match();
    void check_for_unconnected_outputs_and_swap();
    bool can_addresses_be_used_in_true_dual_port_mode(bool is_dual_clock_ok);
    bool can_addresses_be_used_in_quad_port_mode() const;
    bool has_one_reg_read_dout_and_two_write_ports() const;
    bool has_exclusive_same_port_read_write_cycles();

    // The read register: the block has one, at its address, and at most one more behind its data

    bool should_use_read_address_registers(const RTL_FAMILY_INFO& family) const;
    void use_read_address_dffs();
    bool can_use_data_out_dffs() const;  // they can't take the place of registers inside the gate
    void use_data_out_dffs();
    void dont_use_data_out_dffs();
    void dont_use_read_addr_dffs();
    void set_address_stall();
    void adjust_read_during_write_behavior();  // when the user has given it up

    CDB_SGATE_ITERM* get_read_enable(PORT port) const;  // clock enable of data-out registers; may be null
    bool can_use_read_enable(const RTL_FAMILY_INFO& family) const;
    bool can_orvsyncram_be_single_port(const RTL_FAMILY_INFO& family) const;
    bool is_new_data_with_nbe_read_needed() const;  // masked bytes are read while the others are written

    // The source: a gate, or the first multiplexer of a bank and the register of its first word.
    CDB_SGATE_RAM* m_gate = nullptr;
    CDB_SGATE_OPERATOR* m_mux_operator = nullptr;
    CDB_SGATE_NODE* m_first_ram_bit_dff = nullptr;
    bool m_needs_mlab = false;  // other blocks of the family would lose what a bank begins with

    const bool m_verbose;
    RAM_OPTIONS m_options;
    RTL_UNINFERRED_RAM_REASON m_uninferred_reason = RTL_UNINFERRED_RAM_NONE;
    // Answers about registers that many RAMs may share; the inferencer's, or null.
    std::unordered_map<const CDB_SGATE_OTERM*, bool>* m_feeds_a_gate_twice = nullptr;

    // A side that the gate lacks has the geometry of another one.
    RAM_WRITE_PORT m_write[2];
    RAM_READ_PORT m_read[2];
    BEHAVIOR m_rdw[2][2];     // by reading port, then by writing port
    int64_t m_bit_count = 0;  // that it stores

    bool m_is_true_dual_port = false;
    bool m_is_split_true_dual_port = false;
    bool m_is_rom = false;

    // What the checks decide.
    bool m_is_single_port = false;
    bool m_is_quad_port = false;
    bool m_is_dual_clock = false;
    bool m_use_read_address_dffs = false;  // the read register is chosen, of whichever kind
    bool m_use_data_out_dffs_as_read_address_dffs = false;
    bool m_read_enable_as_address_ce = false;
    bool m_pass_through_needed = false;
    bool m_emulate_read_address_clear = false;
    bool m_emulate_data_out_clear = false;
    bool m_power_up_differs = false;  // it needs a mega-RAM block, which starts with anything
    RTL_RAM_CHANGED_FUNCTIONALITY m_changed_functionality = RTL_RAM_UNCHANGED;
    CDB_SGATE_ITERM* m_address_stall_a = nullptr;

    // What goes to the ports A and B of the megafunction.
    struct COMP_PORT {
        RAM_SECONDARY_SIGNALS signals;        // of the port's registers
        RAM_SECONDARY_SIGNALS clock_signals;  // for clock 0 and clock 1
        RAM_ITERMS address;
        CDB_SGATE_ITERM* rden = nullptr;
        CDB_SGATE_ITERM* addressstall = nullptr;
    };
    COMP_PORT m_comp[2];
    RAM_SECONDARY_SIGNALS m_comp_read_signals_a;

private:
    OPT_RAM_POTENTIAL_CANDIDATE();
    void get_write_logic(PORT port);
    void get_read_port(PORT port);
    void fill_in_missing_geometry();
    void forget_port_b();
    void give_up_read_during_write_behavior();
    bool has_no_rw_check() const;

    bool feeds_a_gate_twice(const CDB_SGATE_OTERM* q) const;
    bool can_tdp_keep_read_address_dffs(PORT port) const;
    bool find_valid_dffs_on_output_port(PORT port);
    CDB_SGATE_OTERM* find_output_register_on_bypass_mux(CDB_SGATE_ITERM* ram_out, PORT port, unsigned bit,
                                                        CDB_SGATE_ITERM*& select);
    bool can_bypass_muxes_be_used(PORT port) const;
    bool find_write_address_decoder(CDB_SGATE_ITERM* select, unsigned word);

    bool reads_at(PORT read, PORT write) const;
    void swap_a_and_b_wr_inputs();
    void swap_a_and_b_outputs();
    void cross_outputs();

    const RAM_SECONDARY_SIGNALS& get_data_out_signals(PORT port) const;
    bool has_same_read_write_clocks() const;
    bool has_one_address(const RTL_FAMILY_INFO& family) const;
    bool can_be_single_port_when_both_ra_do_reg(const RTL_FAMILY_INFO& family) const;
    bool is_new_data_with_nbe_read_needed(PORT port) const;

    ACF_ENUM_VALUE_ENUM m_ramstyle = ACF_VALUE_AUTO;  // of a bank
};
