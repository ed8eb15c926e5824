#pragma once

#include "host/synth/sutil_ram_check.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/ram_secondary_signals.h"

class OPT_RAM_AI;

// One recognised RAM: its geometry, its behaviour and the terminals that a megafunction is to take over.
// Recognition fills it, the choice reads it, conversion uses it up. No netlist object belongs to it.
//
// Unless the RAM is true dual port, the fields of "port A" describe its one write side and its one read
// side. Only those of the instance's inputs differ: there a separate read side is port B.
class OPT_RAM_CANDIDATE : public OPT_RAM_BLOCK_CANDIDATE {
public:
    using ITERMS = std::vector<CDB_SGATE_ITERM*>;
    using OTERMS = std::vector<CDB_SGATE_OTERM*>;
    using SIGNALS = RAM_SECONDARY_SIGNALS;
    using BEHAVIOR = CDB_RAM_READ_DURING_WRITE_BEHAVIOR;

    // The node is a synchronous RAM gate, or a multiplexer that reads a bank of registers. The owner
    // counts the conversion and keeps the message of a refusal; it outlives the candidate.
    OPT_RAM_CANDIDATE(CDB_SGATE_NODE* ram_node, const INFER_CONTEXT& context, OPT_RAM_AI* owner);

    void convert_to_megafunction() override;

    CDB_SGATE_NODE* get_name_node() const { return m_ram_node; }
    const CDB_SGATE_NODE* get_ram_gate() const override { return is_register_bank() ? nullptr : m_ram_node; }
    bool is_register_bank() const { return m_ram_node->get_sgate_type() == CDB_SGATE_OPERATOR_ENUM; }
    std::vector<CDB_SGATE_NODE*> get_bank_registers() const override;
    bool is_mixed_width_tdp() const;
    bool has_byte_enable() const;
    // Whether a block can show the old word while its other port writes a new one; if not, it shows an unknown one.
    bool may_keep_mixed_port_old_data() const;
    bool loses_mixed_port_old_data() const;  // though the design needs it

    const char* get_string_name() const override { return m_ram_node->get_name(); }
    std::string get_hier_name() const override { return m_ram_node->get_string_hpath(); }

    int get_address_width() const override;
    int get_data_width() const override;
    int get_ram_depth() const override;  // of a single-port RAM only
    int get_actual_depth() const override;
    int get_read_data_width() const override { return m_read_data_width; }
    int get_write_data_width() const override;  // of the wider port
    int get_maximum_depth() const override { return m_maximum_depth > 0 ? m_maximum_depth : INT_MAX; }
    int get_ram_read_depth() const override { return m_ram_read_depth; }
    int get_ram_write_depth() const override { return m_ram_write_depth; }
    int get_n_bits() const override;
    int get_n_regs_in_netlist() const override { return 0; }

    bool is_true_dual_port() const override { return m_is_true_dual_port; }
    bool is_mixed_width() const override;  // false for a true dual port
    bool is_read_during_write_dont_care() const override;
    bool has_mif() const override { return !m_mif_filename.empty(); }
    bool has_to_go_to_block_ram() const override;
    int get_ram_block_type() const override;
    bool is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const override;

    int get_n_blocks_used(int block_bits, int max_port_width) const override;
    using OPT_RAM_BLOCK_CANDIDATE::get_min_memory_utilization;
    double get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                      int& n_bits) const override;

    // What recognition fills in.

    CDB_SGATE_NODE* m_instance_node = nullptr;  // of a register bank: the register that names the instance
    std::string m_mif_filename;                 // "" for none
    bool m_is_single_hier_mode = false;

    // Geometry. Actual depths leave out the words that don't exist.
    int m_read_data_width = 0;
    int m_write_data_width = 0;
    int m_read_address_width = 0;
    int m_write_address_width = 0;
    int m_ram_read_depth = 0;
    int m_ram_write_depth = 0;
    int m_actual_read_depth = 0;
    int m_actual_write_depth = 0;
    int m_maximum_depth = 0;  // the user's wish; 0 for none
    int m_port_b_read_data_width = 0;
    int m_port_b_write_data_width = 0;
    int m_port_b_read_address_width = 0;
    int m_port_b_write_address_width = 0;

    // The kind of instance.
    bool m_is_single_port = false;
    bool m_is_rom = false;
    bool m_is_true_dual_port = false;
    bool m_is_quad_port = false;
    bool m_is_orvdpram = false;
    bool m_is_dual_clock = false;
    bool m_may_map_to_mram = false;        // what the potential candidate calls m_power_up_differs
    bool m_is_port_a_unconnected = false;  // true dual port: the outputs have no loads
    bool m_is_port_b_unconnected = false;

    // Reading a word that is being written, and what must be done to keep that as it is.
    BEHAVIOR m_read_during_write_behavior = CDB_RAM_READ_DONT_CARE;
    BEHAVIOR m_tdp_rdw_b = CDB_RAM_READ_DONT_CARE;
    BEHAVIOR m_tdp_mixed_rdw_b_to_a = CDB_RAM_READ_DONT_CARE;  // B writes, A reads
    BEHAVIOR m_tdp_mixed_rdw_a_to_b = CDB_RAM_READ_DONT_CARE;
    RTL_RAM_CHANGED_FUNCTIONALITY m_changed_functionality = RTL_RAM_UNCHANGED;
    bool m_pass_through_needed = false;
    bool m_pass_through_allowed = true;
    bool m_port_a_pass_through = false;  // the design has such logic of its own
    bool m_port_b_pass_through = false;
    bool m_check_exclusive_rdw_a = false;  // the port may never read and write at once
    bool m_check_exclusive_rdw_b = false;
    bool m_use_data_out_dffs_as_read_address_dffs = true;
    bool m_emulate_read_address_clear = false;
    bool m_emulate_data_out_clear = false;

    // Controls of the design's registers.
    SIGNALS m_data_out_a_dff_signals;
    SIGNALS m_read_address_a_dff_signals;
    SIGNALS m_write_address_a_dff_signals;
    SIGNALS m_write_enable_dff_signals;
    SIGNALS m_data_in_a_dff_signals;
    SIGNALS m_read_control_signals;
    SIGNALS m_write_control_signals;
    SIGNALS m_data_out_b_dff_signals;
    SIGNALS m_read_address_b_dff_signals;
    SIGNALS m_write_address_b_dff_signals;
    SIGNALS m_write_control_signals_b;

    // Inputs of the design's address registers.
    ITERMS m_write_address_a_dff_d_iterm_vec;
    ITERMS m_read_address_a_dff_d_iterm_vec;
    ITERMS m_write_address_b_dff_d_iterm_vec;
    ITERMS m_read_address_b_dff_d_iterm_vec;

    // Terminals whose signals go to the inputs of the instance; null or empty for none.
    SIGNALS m_comp_signals0;
    SIGNALS m_comp_signals1;
    CDB_SGATE_ITERM* m_write_enable_a_iterm = nullptr;
    CDB_SGATE_ITERM* m_write_enable_b_iterm = nullptr;
    CDB_SGATE_ITERM* m_read_enable_a_iterm = nullptr;
    CDB_SGATE_ITERM* m_read_enable_b_iterm = nullptr;
    CDB_SGATE_ITERM* m_port_a_address_stall_iterm = nullptr;  // a clock enable: the instance gets its inverse
    CDB_SGATE_ITERM* m_port_b_address_stall_iterm = nullptr;
    ITERMS m_comp_address_a_iterm_vec;
    ITERMS m_comp_address_b_iterm_vec;
    ITERMS m_comp_data_in_a_iterm_vec;
    ITERMS m_comp_data_in_b_iterm_vec;
    ITERMS m_byte_enable_a_iterm_vec;
    ITERMS m_byte_enable_b_iterm_vec;
    // The gate's own: tells whether B ever writes.
    CDB_SGATE_ITERM* m_ram_port_b_write_enable_iterm = nullptr;

    // Outputs whose loads the instance takes over; an entry may be null.
    OTERMS m_data_out_a_oterm_vec;
    OTERMS m_data_out_b_oterm_vec;

private:
    int get_ramstyle() const;  // CDB_RAM_BLOCK_TYPE: what the user asks for
    void issue_msg_for_uninferred_ram();

    CDB_SGATE_NODE* m_ram_node;
    OPT_RAM_AI* m_ram_inference;
};
