#pragma once

#include <functional>

#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"

class INFER_MEGAFUNCTION;
class OPT_SHIFT_REG_INFERENCE;
class SHIFT_REG_SPLIT;

// Which chains a width break gives back to registers.
enum INFER_WIDTH_BREAK_TYPE { INFER_ALL_CRITICAL, INFER_MOST_CRITICAL, INFER_REQUIREMENT_CRITICAL };

// Chains of one shape on their way to an `orvshift_taps`. The choice of blocks sees a memory as deep as the tap
// distance, with a data bit for each tap of each chain, and unlike a RAM it can be made smaller:
//   - a width break leaves whole chains as registers;
//   - a depth break leaves the first and last register of each run, which then shield the block's slow ports;
//   - a split makes one candidate for each hierarchy.
// None of these touches the netlist. New candidates go to the vector that is given, which owns them.
class OPT_SHIFT_REG_CANDIDATE : public OPT_RAM_BLOCK_CANDIDATE {
public:
    using CHAIN = OPT_SHIFT_REG_POTENTIAL_CANDIDATE;

    // The inferencer counts the conversions; it must outlive the candidate.
    OPT_SHIFT_REG_CANDIDATE(OPT_SHIFT_REG_CHAINS chains, const INFER_CONTEXT& context,
                            OPT_SHIFT_REG_INFERENCE* inferencer);

    // Memories converted before it may have taken registers at the ends of chains. Those chains are shortened and
    // converted apart, or stay registers.
    void convert_to_megafunction() override;

    const char* get_string_name() const override { return m_first_register_name.c_str(); }
    std::string get_hier_name() const override { return m_first_register_name; }
    bool is_shift_reg() const override { return true; }
    bool has_to_go_to_block_ram() const override { return m_has_to_go_to_block_ram; }
    int get_ram_block_type() const override;

    // Geometry; all 0 once every chain has left.
    int get_shift_reg_width() const { return m_bit_sh_regs.size(); }
    int get_number_of_taps() const override;
    int get_tap_distance() const;
    int get_address_width() const override { return 0; }
    int get_data_width() const override { return get_shift_reg_width() * get_number_of_taps(); }
    int get_ram_depth() const override { return get_tap_distance(); }
    int get_actual_depth() const override { return get_ram_depth(); }
    int get_n_bits() const override { return get_data_width() * get_tap_distance(); }
    int get_n_regs_in_netlist() const override { return get_n_bits(); }
    bool is_size_of_sh_reg_ok() const;  // for the family
    bool is_size_of_sh_reg_ok(int taps, int tap_distance, int width) const;

    // Blocks. Of several it answers for the last, least used one, whose chains it can shed.
    int get_n_blocks_used(int block_bits, int max_port_width) const override;
    double get_min_memory_utilization(int block_bits, int port_width, int& n_blocks_removed,
                                      int& n_dffs_added) const override;
    double get_min_memory_utilization(int& n_blocks_removed, int& n_dffs_added) const override;
    double get_min_memory_utilization() const override;
    bool can_break(int n_blocks) const override;
    void break_least_util() override;
    void break_least_util(int& n_blocks_removed, int& n_regs_added) override;
    int get_n_regs_of_min_break_for_speed() const override;
    void try_min_breaking(int& n_regs, bool& changed) override;

    // Timing. Comparing and breaking need is_timing_critical_prepare_state first.
    bool is_timing_critical() const override;
    bool is_timing_critical_prepare_state() override;  // also true when a clock is too fast
    bool is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const override;
    bool stop_trying_to_improve_candidate() const override { return m_stop_trying_to_improve; }
    int get_n_regs_of_min_break() const override;
    bool can_break_for_timing() const override { return get_n_regs_of_min_break() < get_n_bits(); }
    void break_for_timing() override;
    // For one tap: is a depth break better than giving up the most critical chains? The advanced rule also looks at
    // the other critical ones, and at the registers available.
    bool should_do_for_depth_breaking(int most, int critical, int n_available, bool advanced) const;
    // Makes the best break that the registers allow, and deducts them; false when there is none. `keep` is false
    // when all that is left must go to registers.
    bool try_heuristic_config_and_update_ndffs(int& n_regs_available, bool& keep, OPT_CANDIDATES& candidates,
                                               OPT_RAM_BLOCK_CANDIDATE** new_cand,
                                               int max_width_in_ram) override;
    // For one tap: chains with complicated logic at an end leave, shortened there if they are long enough.
    bool update_for_critical_components(OPT_CANDIDATES& candidates, int, bool& all_removed) override;

    // True, with `counts` charged, when the parts fit; this candidate is then the widest of them.
    bool try_split_hierarchies(OPT_CANDIDATES* new_candidates, INFER_RESOURCE_COUNT_INFO* counts) override;

private:
    static constexpr int END_REGISTERS = 2;  // what a depth break takes out of each run between two taps

    using CHAIN_TEST = std::function<bool(const CHAIN&)>;
    // Numbers of chains.
    struct CRITICAL_BITS {
        int most = 0;  // as critical as the most critical one
        int timing = 0;
        int requirement = 0;
    };
    // What a width break costs.
    struct WIDTH_BREAK {
        int n_bits_to_remove;  // they become registers
        int width_to_remove;
    };

    // Chains
    std::unique_ptr<OPT_SHIFT_REG_CANDIDATE> make_candidate(OPT_SHIFT_REG_CHAINS chains) const;
    OPT_SHIFT_REG_CHAINS take_chains(const CHAIN_TEST& leaves);  // asks each chain once, in order
    void set_shift_reg_recognition_option_to_always_if_any_of_the_first_dff_is_always();
    static int get_min_tap_distance();
    void trace_size() const;
    void trace_bits_remaining() const;

    // Criticality
    void adjust_bus_criticality();
    const CHAIN* get_most_critical_1bit_wide_sh_reg() const;
    CRITICAL_BITS compute_critical_bits_number() const;

    // Breaks
    int adjust_number_of_dffs_added_using_min_restrictions(int n_regs) const;
    WIDTH_BREAK get_width_break(int n_chains) const;
    CHAIN_TEST get_chain_test(INFER_WIDTH_BREAK_TYPE type) const;
    bool perform_width_break(WIDTH_BREAK cost, INFER_WIDTH_BREAK_TYPE type);
    void drop_end_registers();
    void depth_break_for_single_tap_shift_reg();
    void depth_break_for_mult_large_shift_reg();
    OPT_RAM_BLOCK_CANDIDATE* perform_depth_after_width_break_first_stage(OPT_CANDIDATES& candidates);
    void insert_new_candidates_for_critical_components(OPT_CANDIDATES& candidates,
                                                       OPT_SHIFT_REG_CHAINS bits) const;

    // Which break
    bool has_depth_to_spare() const;
    bool prefers_depth_break(int n_chains) const;
    bool is_depth_break_advisable(int n_critical_bits, int n_available) const;
    WIDTH_BREAK get_most_critical_break() const;
    bool can_do_for_depth_breaking(int n_regs) const;
    bool can_do_for_depth_breaking_incl_multi_tap(int n_available) const;
    bool should_do_for_depth_breaking_incl_multi_tap(const CRITICAL_BITS& bits, int n_available) const;
    bool can_do_for_depth_plus_width_breaking(int n_available, int n_critical_bits) const;
    bool should_do_for_depth_plus_width_breaking(int n_critical_bits, int max_width_in_ram) const;
    void trace_critical_bits(const CRITICAL_BITS& bits) const;
    bool try_requirement_break(int n_chains, int& n_regs_available, bool& keep);
    bool try_depth_break(const CRITICAL_BITS& bits, int& n_regs_available);
    bool try_width_break(const CRITICAL_BITS& bits, int& n_regs_available, bool& keep);

    // The least used block
    int get_port_width(int given_port_width) const;
    int get_n_chains_in_last_block(int port_width) const;
    int get_n_regs_of_last_block() const;
    bool wants_depth_break_for_speed(int n_regs) const;

    // Splitting
    void convert_to_candidates(const SHIFT_REG_SPLIT& split, OPT_CANDIDATES& new_candidates);

    // Conversion
    bool are_stored_dffs_in_netlist();  // or those of enough chains, after the others have left
    bool recover_shift_register(bool lost_first);
    void create_and_deal_with_new_candidate(OPT_SHIFT_REG_CHAINS chains, bool convert) const;
    void do_coversion();
    void set_parameters(INFER_MEGAFUNCTION& instance) const;
    void connect_taps(INFER_MEGAFUNCTION& instance) const;
    void add_formal_verification_hint(const CDB_SGATE_NODE* instance) const;

    OPT_SHIFT_REG_CHAINS m_bit_sh_regs;  // by bit; all have the same taps and distance
    // The same, the most critical first; empty until the state is prepared. take_chains keeps it in step.
    std::vector<CHAIN*> m_sorted_bit_sh_regs;
    OPT_SHIFT_REG_INFERENCE* m_inferencer;
    std::string m_first_register_name;
    bool m_has_to_go_to_block_ram = false;  // the user asked for it
    bool m_stop_trying_to_improve = false;  // it has had its depth break
    const bool m_verbose;
    const bool m_tds_verbose;  // for the decisions about timing
};
