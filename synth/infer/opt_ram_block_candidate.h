#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <list>
#include <string>
#include <unordered_set>
#include <vector>

#include "synth/infer/infer_context.h"

class CDB_SGATE_NODE;
class CDB_SGATE_SYNCHRONOUS_RAM;
class OPT_RAM_BLOCK_CANDIDATE;
class OPT_RAM_BLOCK_INFO;
struct INFER_RESOURCE_COUNT_INFO;
struct INFER_SOURCE_KEY;

// Belongs to the host. The inferencers append to it, the choice marks and may append, and
// opt_convert_candidates ends the life of every candidate.
using OPT_CANDIDATES = std::vector<OPT_RAM_BLOCK_CANDIDATE*>;

// Counts of bits and blocks are worked out in 64 bits and stop at the ends of an int.
inline int infer_saturate(int64_t count) {
    return static_cast<int>(std::clamp<int64_t>(count, INT_MIN, INT_MAX));
}

// Whole parts of that size needed to hold the count, which is not negative.
inline int infer_divide_up(int64_t count, int64_t size) {
    return infer_saturate((count + size - 1) / size);
}

// A RAM, ROM or shift register that could become a memory block, as the choice of blocks sees it:
// its size, what it needs of a block, how it can be broken up, and what was decided.
class OPT_RAM_BLOCK_CANDIDATE {
public:
    virtual ~OPT_RAM_BLOCK_CANDIDATE();

    // Replaces the logic by a megafunction instance; at most once.
    virtual void convert_to_megafunction() = 0;

    // Names
    virtual const char* get_string_name() const = 0;
    virtual std::string get_hier_name() const = 0;

    // Geometry. A RAM has a single width and depth only when its two sides agree.
    virtual int get_address_width() const = 0;
    virtual int get_data_width() const = 0;
    virtual int get_ram_depth() const = 0;
    virtual int get_actual_depth() const = 0;
    virtual int get_read_data_width() const { return get_data_width(); }
    virtual int get_write_data_width() const { return get_data_width(); }
    virtual int get_maximum_depth() const { return INT_MAX; }  // words of a block that it may use
    virtual int get_ram_read_depth() const { return get_ram_depth(); }
    virtual int get_ram_write_depth() const { return get_ram_depth(); }
    virtual int get_n_bits() const = 0;
    virtual int get_n_regs_in_netlist() const = 0;  // that conversion would free

    // What it is
    virtual bool is_rom() const { return false; }
    virtual bool is_shift_reg() const { return false; }
    virtual bool is_single_port() const { return false; }
    virtual bool is_true_dual_port() const { return false; }
    virtual bool is_mixed_width() const { return false; }
    virtual bool is_read_during_write_dont_care() const { return true; }
    virtual bool has_mif() const { return false; }
    virtual bool has_to_go_to_block_ram() const { return false; }
    virtual int get_ram_block_type() const;  // CDB_RAM_BLOCK_TYPE: that its instance asks for
    virtual const CDB_SGATE_NODE* get_ram_gate() const { return nullptr; }  // null unless a RAM made from one
    bool has_ram_node(const CDB_SGATE_SYNCHRONOUS_RAM* ram) const;
    // Of a RAM made from registers: that of each bit, or whatever stands for a word that doesn't exist.
    virtual std::vector<CDB_SGATE_NODE*> get_bank_registers() const { return {}; }

    // Decisions. A null reason leaves the last one.
    virtual void set_implement_in_block_ram(bool on, const char* reason);
    bool get_implement_in_block_ram() const { return m_implement_in_block_ram; }
    const std::string& get_reason() const { return m_reason; }
    virtual void set_assigned_to_large_ram() { m_assigned_to_large_ram = true; }
    bool is_assigned_to_large_ram() const { return m_assigned_to_large_ram; }
    virtual void set_assigned_to_mlab() { m_assigned_to_mlab = true; }
    bool is_assigned_to_mlab() const { return m_assigned_to_mlab; }  // or to M512: the small type
    void set_for_full_design() { m_for_full_design = true; }
    bool is_for_full_design() const { return m_for_full_design; }

    // The block type is not owned: take it away with null before it goes. Its two figures then stay.
    void set_ram_block_info(const OPT_RAM_BLOCK_INFO* type);
    const OPT_RAM_BLOCK_INFO* get_ram_block_info() const { return m_ram_block_info; }
    int get_block_bits() const { return m_block_bits; }
    int get_block_max_port_width() const { return m_block_max_port_width; }

    // Use of blocks. Utilisation is the share of their bits that is filled; the short forms are for the
    // block type that was set.
    virtual int get_n_blocks_used(int block_bits, int max_port_width) const = 0;
    virtual double get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                              int& n_bits) const = 0;
    virtual double get_min_memory_utilization(int& n_blocks, int& n_bits) const;
    virtual double get_min_memory_utilization() const;

    // Timing
    virtual bool is_timing_critical() const { return false; }
    virtual bool is_timing_critical_prepare_state() { return is_timing_critical(); }
    virtual bool is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const = 0;

    // Breaking: a RAM or ROM can only go to registers as a whole.
    virtual bool can_break(int /*n_blocks*/) const { return false; }
    virtual bool can_break_for_timing() const { return false; }
    virtual bool stop_trying_to_improve_candidate() const { return false; }
    virtual int get_n_regs_of_min_break() const { return get_n_bits(); }
    virtual int get_n_regs_of_min_break_for_speed() const { return get_n_regs_of_min_break(); }
    virtual void try_min_breaking(int& n_regs, bool& changed);
    virtual bool update_for_critical_components(OPT_CANDIDATES& candidates, int n_regs, bool& all_removed);

    // For shift registers only: an internal error for all others.
    virtual int get_number_of_taps() const;
    virtual void break_least_util();
    virtual void break_least_util(int& n_blocks_removed, int& n_regs_added);
    virtual void break_for_timing();
    virtual bool try_heuristic_config_and_update_ndffs(int& n_regs, bool& keep, OPT_CANDIDATES& candidates,
                                                       OPT_RAM_BLOCK_CANDIDATE** new_cand,
                                                       int max_width_in_ram);
    virtual bool try_split_hierarchies(OPT_CANDIDATES* new_candidates, INFER_RESOURCE_COUNT_INFO* counts);

    // Two RAMs in one block. For single-port RAMs only: an internal error for all others.
    virtual void pack_with_and_make_representative(OPT_RAM_BLOCK_CANDIDATE* other);
    virtual void pack_with(OPT_RAM_BLOCK_CANDIDATE* other);
    virtual void reset_packing();
    virtual INFER_SOURCE_KEY get_clock_of_block() const;  // that both must have, if any
    virtual bool is_packed_with_other_sp() const;
    virtual bool is_representative() const;
    virtual bool is_represented() const;

    // Where the candidate was found. All of these outlive it.
    INFER_CONTEXT get_context() const {
        return {m_elab_info, m_netlist, m_facade, m_hierarchy, m_family_info, m_msg_list};
    }
    BASEX_ELABORATE_INFO* const m_elab_info;
    CMP_FACADE* const m_facade;
    CDB_SGATE_NETLIST* const m_netlist;
    RTL_FAMILY_INFO* const m_family_info;
    CDB_SGATE_HIERARCHY* const m_hierarchy;
    std::list<MSG_POST*>* const m_msg_list;  // takes the message that the megafunction was inferred

protected:
    explicit OPT_RAM_BLOCK_CANDIDATE(const INFER_CONTEXT& context);

    // A block type is set, and its own arithmetic is to be used.
    bool uses_ram_info() const { return m_ram_block_info && m_use_ram_info; }

    bool m_implement_in_block_ram = true;
    std::string m_reason;
    const OPT_RAM_BLOCK_INFO* m_ram_block_info = nullptr;
    int m_block_bits = 1;
    int m_block_max_port_width = 1;
    bool m_use_ram_info;
    bool m_assigned_to_large_ram = false;
    bool m_assigned_to_mlab = false;
    bool m_for_full_design = false;
};

void opt_mark_all_candidates_for_ram(OPT_CANDIDATES& candidates);
void opt_set_candidates_for_full_design(OPT_CANDIDATES& candidates);
// Converts the marked candidates, deletes all, and leaves null entries.
void opt_convert_candidates(OPT_CANDIDATES& candidates);

// The RAM gates that candidates hold; none for a null vector. Gather them once before a walk over the gates.
using OPT_CANDIDATE_RAM_GATES = std::unordered_set<const CDB_SGATE_NODE*>;
OPT_CANDIDATE_RAM_GATES opt_get_candidate_ram_gates(const OPT_CANDIDATES* candidates);
// The same for one gate: a search through all candidates.
bool opt_ram_node_already_a_candidate(const CDB_SGATE_SYNCHRONOUS_RAM* ram, const OPT_CANDIDATES* candidates);
