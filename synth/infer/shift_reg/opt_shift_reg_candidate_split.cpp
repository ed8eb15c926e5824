// Splitting a candidate by hierarchy.

#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_split.h"

// Breaks one candidate into several along the hierarchy and gives each part a block type or
// registers. The plan is made in a SHIFT_REG_SPLIT, and the chains stay where they are until it
// has more than one group and its block types fit the counts. Then the first group with a block
// stays in this candidate, and the later ones go to the caller's list, which must come in empty.
bool OPT_SHIFT_REG_CANDIDATE::try_split_hierarchies(OPT_CANDIDATES* new_candidates,
                                                    INFER_RESOURCE_COUNT_INFO* counts) {
    INFER_ASSERT(new_candidates->empty());
    if (m_verbose) {
        infer_msg_debug(
            "Trying to split shift register headed by %s of width %d, num taps %d, tap distance %d",
            get_string_name(), get_shift_reg_width(), get_number_of_taps(), get_tap_distance());
    }
    SHIFT_REG_SPLIT split(*this, m_verbose);
    split.split_bits_by_hierarchy(m_bit_sh_regs);
    split.merge_bits_by_setting();
    split.merge_bits_for_size();
    const int groups = split.get_groups().size();
    if (groups <= 1) {
        if (m_verbose) infer_msg_debug("Only one candidate remains. Do nothing");
        return false;
    }
    if (!split.assign_block_types_and_adjust_resources(counts)) {
        if (m_verbose) {
            infer_msg_debug(
                "Wasn't able to fit %d candidates to replace one shift reg of width %d, num taps %d, tap "
                "distance %d",
                groups, get_shift_reg_width(), get_number_of_taps(), get_tap_distance());
        }
        return false;
    }
    convert_to_candidates(split, *new_candidates);
    return true;
}

void OPT_SHIFT_REG_CANDIDATE::convert_to_candidates(const SHIFT_REG_SPLIT& split,
                                                    OPT_CANDIDATES& new_candidates) {
    // The groups name chains by their position, so the order must be the one that the split was
    // made from.
    OPT_SHIFT_REG_CHAINS chains = take_chains([](const CHAIN&) { return true; });
    int in_registers = 0;
    for (const SHIFT_REG_SPLIT::GROUP& group : split.get_groups()) {
        if (group.m_assigned_block_type == SHIFT_REG_SPLIT::GROUP::REGISTERS) {
            ++in_registers;
            continue;
        }
        OPT_SHIFT_REG_CHAINS own;
        // Moving leaves a null behind, so a bit may belong to one group only.
        for (int bit : group.m_bits) own.push_back(std::move(chains[bit]));
        OPT_SHIFT_REG_CANDIDATE* part = this;
        // True for the first group that gets a block. If all groups go to registers, this
        // candidate stays empty and convert_to_megafunction passes over it.
        if (m_bit_sh_regs.empty()) {
            m_bit_sh_regs = std::move(own);
        } else {
            part = make_candidate(std::move(own)).release();
            new_candidates.push_back(part);
        }
        // Both flags are written each time, so this candidate keeps nothing of an earlier
        // assignment. Any other block type clears both.
        part->m_assigned_to_mlab = group.m_assigned_block_type == OPT_RAM_SMALL;
        part->m_assigned_to_large_ram = group.m_assigned_block_type == OPT_RAM_LARGE;
    }
    if (m_verbose) {
        infer_msg_debug(
            "Original candidate is converted to %d smaller candidates. %d candidates are converted to "
            "registers",
            int(split.get_groups().size()) - in_registers, in_registers);
    }
}
