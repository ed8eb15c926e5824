#pragma once

#include <list>

#include "synth/infer/choice/opt_ram_choice_records.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"

// Some chains of a candidate that could become an instance of their own.
struct INFER_POTENTIAL_SPLIT_CANDIDATES {
    static constexpr OPT_RAM_BLOCK_CLASS REGISTERS = OPT_RAM_BLOCK_CLASSES;

    int get_width() const { return m_bits.size(); }

    INFER_MERGE_SETTING m_merge_allowed = INFER_ON;  // the strictest of its chains'
    std::vector<int> m_bits;                         // of the candidate
    OPT_RAM_BLOCK_CLASS m_assigned_block_type = REGISTERS;
};

// The plan for splitting a candidate by hierarchy, so that each part can be placed with the logic that it serves.
// Leaves the candidate as it is. The steps are called in this order.
class SHIFT_REG_SPLIT {
public:
    using GROUP = INFER_POTENTIAL_SPLIT_CANDIDATES;

    SHIFT_REG_SPLIT(const OPT_SHIFT_REG_CANDIDATE& candidate, bool verbose);

    void split_bits_by_hierarchy(const OPT_SHIFT_REG_CHAINS& chains);
    void merge_bits_by_setting();  // those that the user wants together
    void merge_bits_for_size();    // those narrower than "infer_sr_split_min_width" (16) data bits
    // Gives each group the class of block that it fills best, or registers when it is too small for any. False,
    // with the counts as they were, when they don't all fit or none gets a block.
    bool assign_block_types_and_adjust_resources(INFER_RESOURCE_COUNT_INFO* counts);

    const std::list<GROUP>& get_groups() const { return m_groups; }  // in the end the widest first

private:
    int find_min_width() const;
    int merge_narrow_groups(int min_width, bool equal_only);
    bool assign_blocks(GROUP& group, INFER_RESOURCE_COUNT_INFO& left) const;
    bool assign_registers(const GROUP& group, INFER_RESOURCE_COUNT_INFO& left) const;
    void trace_fit(const char* verdict, const GROUP& group, const std::string& rest) const;

    const OPT_SHIFT_REG_CANDIDATE& m_candidate;
    const int m_taps;
    const int m_distance;
    const bool m_verbose;
    std::list<GROUP> m_groups;
};
