/*
 * Divides the bits of a wide shift register into groups, each of which gets a block type of its
 * own or goes back to registers. Groups begin as one for each parent hierarchy, can be merged by
 * the user's setting and for size, and are at last fitted to the resources that remain. All steps
 * work on m_groups, so split_bits_by_hierarchy has to fill it first. Taps and distance are the
 * same for all groups; only the width differs.
 */
#include "synth/infer/shift_reg/shift_reg_split.h"

#include <unordered_map>

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/gates/cdb_sgate_ram.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/infer_report.h"

namespace {

using GROUP = INFER_POTENTIAL_SPLIT_CANDIDATES;

bool infer_width_cmp(const GROUP& a, const GROUP& b) {
    return a.get_width() < b.get_width();
}

bool infer_width_cmp_inv(const GROUP& a, const GROUP& b) {
    return a.get_width() > b.get_width();
}

// Only the bits move. The merge setting of the group that grows stays as it was, and the caller
// must erase the other group, or its bits would count twice.
void infer_merge_candidates(GROUP& into, const GROUP& other) {
    into.m_bits.insert(into.m_bits.end(), other.m_bits.begin(), other.m_bits.end());
}

// Medium is also the answer for a candidate assigned to neither of the other two.
OPT_RAM_BLOCK_CLASS get_block_class(const OPT_RAM_BLOCK_CANDIDATE& candidate) {
    if (candidate.is_assigned_to_large_ram()) return OPT_RAM_LARGE;
    return candidate.is_assigned_to_mlab() ? OPT_RAM_SMALL : OPT_RAM_MEDIUM;
}

}  // namespace

SHIFT_REG_SPLIT::SHIFT_REG_SPLIT(const OPT_SHIFT_REG_CANDIDATE& candidate, bool verbose)
    : m_candidate(candidate),
      m_taps(candidate.get_number_of_taps()),
      m_distance(candidate.get_tap_distance()),
      m_verbose(verbose) {}

// A bit's number is its place in `chains`, so the groups make sense only together with that same
// order.
void SHIFT_REG_SPLIT::split_bits_by_hierarchy(const OPT_SHIFT_REG_CHAINS& chains) {
    std::unordered_map<const HDB_INSTANCE_NAME*, GROUP*> by_hierarchy;
    for (int bit = 0; const auto& chain : chains) {
        const HDB_INSTANCE_NAME* name = chain->get_first_dff()->get_instance_name();
        // A register without an instance name is counted to the candidate's own hierarchy. The map
        // can keep pointers to the groups because adding to a list doesn't move its elements.
        GROUP*& group =
            by_hierarchy[name ? name->get_parent(0) : m_candidate.m_hierarchy->get_instance_name()];
        if (!group) group = &m_groups.emplace_back();
        group->m_bits.push_back(bit++);
        // The strictest setting wins: once a chain has set the group to off, no later chain
        // changes it, and a chain that is on never loosens what is there.
        if (group->m_merge_allowed != INFER_OFF && chain->get_merge_allowed() != INFER_ON) {
            group->m_merge_allowed = chain->get_merge_allowed();
        }
    }
    if (m_verbose) infer_msg_debug("-> Split candidate into %d hierarchies", int(m_groups.size()));
}

// The first group that is on collects all others that are on. Of five groups with three on, three
// remain, and the message counts 3 merged, the collecting one included.
void SHIFT_REG_SPLIT::merge_bits_by_setting() {
    GROUP* first = nullptr;
    int merged = 0;
    for (auto group = m_groups.begin(); group != m_groups.end();) {
        const bool is_on = group->m_merge_allowed == INFER_ON;
        merged += is_on;
        if (is_on && first) {
            infer_merge_candidates(*first, *group);
            group = m_groups.erase(group);
            continue;
        }
        if (is_on) first = &*group;
        ++group;
    }
    if (m_verbose) {
        infer_msg_debug("-> Merged %d on-candidates to one, remaining %d candidates", merged,
                        int(m_groups.size()));
    }
}

int SHIFT_REG_SPLIT::find_min_width() const {
    const int ini = cfg_get_int_value("infer_sr_split_min_width", 16);
    // The configured width counts data bits over all taps: 16 bits with 4 taps start the search at
    // 4. With 1 tap it starts at 16, and a candidate only 10 wide then gets 16 back, more than it
    // has.
    int width = infer_divide_up(std::max(ini, 1), m_taps);
    while (width < m_candidate.get_shift_reg_width() &&
           !m_candidate.is_size_of_sh_reg_ok(m_taps, m_distance, width)) {
        ++width;
    }
    if (m_verbose) {
        infer_msg_debug("-> min width is %d for shift register with tap distance %d, num taps %d (ini is %d)",
                        width, m_distance, m_taps, ini);
    }
    return width;
}

// Groups of one width first: they are likely to be copies of one entity.
void SHIFT_REG_SPLIT::merge_bits_for_size() {
    const int min_width = find_min_width();
    std::list<GROUP> kept_apart;
    for (auto group = m_groups.begin(); group != m_groups.end();) {
        // The iterator must move on before the splice: afterwards the element belongs to
        // kept_apart, and going on from it would walk the wrong list.
        const auto current = group++;
        if (current->m_merge_allowed == INFER_OFF) kept_apart.splice(kept_apart.end(), m_groups, current);
    }
    // Groups that are off have left the list by now, so they are neither counted nor merged,
    // however narrow they are.
    int num_too_small =
        std::ranges::count_if(m_groups, [&](const GROUP& g) { return g.get_width() < min_width; });
    // The second round takes any narrow groups together, but runs only if the first left more than
    // one. A single narrow group stays as it is and is not added to a wide one.
    for (int round = 1; round <= 2 && num_too_small > 1; ++round) {
        num_too_small = merge_narrow_groups(min_width, /*equal_only=*/round == 1);
        if (m_verbose) {
            infer_msg_debug("-> After round %d merging: %d candidates remaining", round,
                            int(m_groups.size() + kept_apart.size()));
        }
    }
    // Holds because the second round leaves a group narrow only when no other narrow one follows
    // it in the sorted list.
    INFER_ASSERT(num_too_small <= 1);
    m_groups.splice(m_groups.end(), kept_apart);
}

// Answers how many stay too narrow.
int SHIFT_REG_SPLIT::merge_narrow_groups(int min_width, bool equal_only) {
    // Sorted upwards, equal widths are neighbours, and the first group that is too wide to take
    // ends the search for partners.
    m_groups.sort(infer_width_cmp);
    int too_narrow = 0;
    for (auto group = m_groups.begin(); group != m_groups.end(); ++group) {
        // Read before the group grows. With a minimum of 8 and widths 3, 3, 3, 5, the first round
        // keeps looking for 3 and makes 9, leaving the 5 as the one too narrow. With equal_only
        // off, everything below 8 could be taken.
        const int widest_to_take = equal_only ? group->get_width() : min_width - 1;
        auto next = std::next(group);
        while (group->get_width() < min_width && next != m_groups.end() &&
               next->get_width() <= widest_to_take) {
            infer_merge_candidates(*group, *next);
            next = m_groups.erase(next);
        }
        too_narrow += group->get_width() < min_width;
    }
    return too_narrow;
}

bool SHIFT_REG_SPLIT::assign_block_types_and_adjust_resources(INFER_RESOURCE_COUNT_INFO* counts) {
    // Works on a copy, so a split that fails leaves the caller's counts untouched.
    INFER_RESOURCE_COUNT_INFO left = *counts;
    const OPT_RAM_BLOCK_CLASS own_class = get_block_class(m_candidate);
    // The split would replace the candidate, so the blocks that it holds now are free for the
    // groups.
    if (const OPT_RAM_BLOCK_INFO* type = left.m_ram_block_info[own_class]) {
        left.m_ram_available[own_class] += type->get_number_of_blocks_for_ram(&m_candidate);
    }
    // The widest groups choose first, while most blocks are left. The test of the front group
    // below needs this order too.
    m_groups.sort(infer_width_cmp_inv);
    const auto assign = [&](GROUP& group) {
        const bool is_large_enough = m_candidate.is_size_of_sh_reg_ok(m_taps, m_distance, group.get_width());
        return is_large_enough ? assign_blocks(group, left) : assign_registers(group, left);
    };
    // Stops at the first group without a fit. The front group is the widest, and if even that one
    // is left in registers, the split is given up. There must be at least one group.
    // assign_registers doesn't write the block type, so the value seen here is then the one the
    // group had before.
    if (!std::ranges::all_of(m_groups, assign) ||
        m_groups.front().m_assigned_block_type == GROUP::REGISTERS) {
        if (m_verbose) infer_msg_debug("-> No fit. Discard split into %d candidates", int(m_groups.size()));
        return false;
    }
    *counts = left;
    if (m_verbose) infer_msg_debug("-> Found fit for all %d candidates", int(m_groups.size()));
    return true;
}

bool SHIFT_REG_SPLIT::assign_blocks(GROUP& group, INFER_RESOURCE_COUNT_INFO& left) const {
    const int data_width = group.get_width() * m_taps;
    const bool has_ramstyle = m_candidate.get_ram_block_type() != CDB_RAM_BLOCK_AUTO;
    double best_utilization = 0;
    int best_blocks = 0;
    for (OPT_RAM_BLOCK_CLASS block_class : {OPT_RAM_SMALL, OPT_RAM_MEDIUM, OPT_RAM_LARGE}) {
        const OPT_RAM_BLOCK_INFO* type = left.m_ram_block_info[block_class];
        if (!type || !type->can_take_candidate(&m_candidate)) continue;
        // A ramstyle ties the group to the class that the whole candidate was assigned to.
        if (has_ramstyle && block_class != get_block_class(m_candidate)) continue;
        const int blocks = type->get_number_of_blocks_for_ram(m_distance, data_width, data_width);
        // Width 8 with 4 taps gives 32 data bits; at distance 64 that is 2048 bits, which fill a
        // single block of 8192 bits to 25%.
        const double utilization = data_width * m_distance / (double(blocks) * type->get_bits());
        // Only a strictly better use replaces the choice, so of two equal classes the smaller one,
        // tried first, is kept.
        if (blocks > left.m_ram_available[block_class] || utilization <= best_utilization) continue;
        best_utilization = utilization;
        best_blocks = blocks;
        group.m_assigned_block_type = block_class;
    }
    if (best_blocks == 0) {
        trace_fit("Couldn't find fit", group, "");
        return false;
    }
    // Taken off at once, so that the next group sees only what is left.
    left.m_ram_available[group.m_assigned_block_type] -= best_blocks;
    static constexpr const char* NAMES[OPT_RAM_BLOCK_CLASSES] = {"small", "medium", "large"};
    trace_fit("Best fit", group,
              stl_sprintf(" is %s with %d blocks and %d%% util", NAMES[group.m_assigned_block_type],
                          best_blocks, int(best_utilization * 100)));
    return true;
}

bool SHIFT_REG_SPLIT::assign_registers(const GROUP& group, INFER_RESOURCE_COUNT_INFO& left) const {
    // Every bit of every stage becomes a register: width 2 with 4 taps at distance 3 needs 24.
    const int registers = group.get_width() * m_taps * m_distance;
    if (registers > left.m_dffs_available) {
        trace_fit("Couldn't find fit", group, " that is too small for ram");
        return false;
    }
    left.m_dffs_available -= registers;
    trace_fit("Best fit", group, stl_sprintf(" is %d dffs", registers));
    return true;
}

void SHIFT_REG_SPLIT::trace_fit(const char* verdict, const GROUP& group, const std::string& rest) const {
    if (!m_verbose) return;
    infer_msg_debug("%s for shift register of width %d, num taps %d, tap dist %d%s", verdict,
                    group.get_width(), m_taps, m_distance, rest.c_str());
}
