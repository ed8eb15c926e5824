/*
 * Sorts shift registers of one bit into groups that can share a counter. Each candidate is reduced
 * to a SHAPE, and all shapes go into an ordered map from which a group takes its members, so that
 * no candidate lands in two groups. Controls, tap distance, number of taps, merge option and
 * hierarchy must be equal, while the placement boxes may differ by a few grid steps. Nothing in
 * the netlist is changed.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_candidate.h"

#include <algorithm>
#include <map>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/hdb.h"

namespace {

constexpr int BOX_TOLERANCE = 4;  // grid steps by which the sides of two boxes may differ

// What the candidates of a group have in common, and the box between a candidate's ends. Where the placement
// has no say, the box is the origin.
struct SHAPE {
    int controls, tap_distance, taps;
    bool merge_group_option;
    unsigned hierarchy = 0;  // id of the name of the enclosing instance, where that counts
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;

    // The order of the fields matters, because they are compared from top to bottom. Shapes that
    // agree in all but the box lie side by side in the map, ordered by x1, then y1, x2 and y2, and
    // take_matches() relies on this.
    auto operator<=>(const SHAPE&) const = default;
};

const CDB_ATOM_NODE* find_atom(unsigned id) {
    return KORA_DESIGN::Get()->m_atom_netlist->find_atom(id);
}

// Without placement, the hierarchy is the only sign of nearness, so it has to agree. With
// placement it counts only if the first switch is on, and then up to the largest tap distance:
// with a limit of 8, a distance of 8 must stay within its instance and 9 may cross. A limit of -1
// means every distance.
bool must_share_hierarchy(int tap_distance, const KORA_SHIFTREG::SETTINGS& settings) {
    static const bool no_cross_hierarchy = cfg_is_on("opt_disable_shift_reg_across_hierarchies", false);
    static const int max_tap_distance = cfg_get_int_value("opt_max_shift_reg_tap_distance_to_combine", -1);
    if (!settings.m_placement_aware_merge) return true;
    return no_cross_hierarchy && (max_tap_distance == -1 || max_tap_distance >= tap_distance);
}

SHAPE get_shape(const KORA_SHIFTREG_CANDIDATE& candidate, const KORA_SHIFTREG::SETTINGS& settings) {
    SHAPE shape{candidate.m_controls, candidate.m_tap_distance, candidate.get_number_of_taps(),
                candidate.m_merge_group_option};
    const CDB_ATOM_NODE* first = find_atom(candidate.m_dff_ids.front());
    const HDB_INSTANCE_NAME* instance = first->get_instance_name()->get_parent(0);
    // Otherwise it stays 0, so that candidates from different instances compare equal.
    if (instance && must_share_hierarchy(shape.tap_distance, settings))
        shape.hierarchy = HDB_NAME_MGR::get_iname_id(instance);
    if (!settings.m_placement_aware_merge) return shape;
    // Both ends must have a placement here, as the results are dereferenced unchecked. The smaller
    // coordinate goes first, so a chain that runs from right to left gets the same box as one that
    // runs from left to right.
    const KORA_GRID_POINT a = *kora_get_placement(first),
                          b = *kora_get_placement(find_atom(candidate.m_dff_ids.back()));
    std::tie(shape.x1, shape.x2) = std::minmax(a.x, b.x);
    std::tie(shape.y1, shape.y2) = std::minmax(a.y, b.y);
    return shape;
}

// Takes the numbers of all candidates whose shapes go with this one out of `free`.
std::vector<size_t> take_matches(std::multimap<SHAPE, size_t>& free, const SHAPE& shape) {
    std::vector<size_t> matches;
    // One range of the map can be cut out only while x1 and y1 are fixed, so each of the 9 by 9
    // allowed offsets is looked up by itself. Boxes at the origin are all found at offset 0, 0.
    for (int dx = -BOX_TOLERANCE; dx <= BOX_TOLERANCE; ++dx) {
        for (int dy = -BOX_TOLERANCE; dy <= BOX_TOLERANCE; ++dy) {
            SHAPE low = shape, high = shape;
            low.x1 = high.x1 = shape.x1 + dx;
            low.y1 = high.y1 = shape.y1 + dy;
            low.x2 -= BOX_TOLERANCE, low.y2 -= BOX_TOLERANCE;
            high.x2 += BOX_TOLERANCE, high.y2 += BOX_TOLERANCE;
            for (auto entry = free.lower_bound(low); entry != free.end() && entry->first <= high;) {
                // The range bounds y2 only where x2 is at its limit. With x2 = 20 and y2 = 10 it
                // runs from (16, 6) to (24, 14), and so also holds (18, 50), which has to be left
                // for another group.
                if (std::abs(entry->first.y2 - shape.y2) > BOX_TOLERANCE) {
                    ++entry;
                    continue;
                }
                matches.push_back(entry->second);
                entry = free.erase(entry);
            }
        }
    }
    // Matches were found in the order of the offsets; sorting restores the order of the
    // candidates.
    std::sort(matches.begin(), matches.end());
    return matches;
}

}  // namespace

std::vector<KORA_SHIFTREG_GROUP> kora_group_shift_registers(
    const std::vector<KORA_SHIFTREG_CANDIDATE>& candidates, const KORA_SHIFTREG::SETTINGS& settings) {
    const bool report = cfg_is_on("rtl_report_shift_registers_found", false);
    const auto get_path = [&](size_t i) {
        return find_atom(candidates[i].m_dff_ids.front())->get_string_hpath();
    };
    std::multimap<SHAPE, size_t> free;
    for (size_t i = 0; i < candidates.size(); ++i) free.emplace(get_shape(candidates[i], settings), i);

    std::vector<KORA_SHIFTREG_GROUP> groups;
    std::vector<bool> is_taken(candidates.size());
    for (size_t main = 0; main < candidates.size(); ++main) {
        if (is_taken[main]) continue;
        kora_require(candidates[main].m_tap_distance >= settings.m_minimum_tap_distance,
                     "main_data_ptr->get_tap_distance() >= m_minimum_tap_distance");
        KORA_SHIFTREG_GROUP& group = groups.emplace_back();
        // The main candidate is still in `free` and matches itself, so it is added here too, and
        // comes first since all earlier ones are taken. Members are compared with it and not with
        // each other: for x1 = 10, both 6 and 14 may join although they are 8 apart.
        for (const size_t i : take_matches(free, get_shape(candidates[main], settings))) {
            is_taken[i] = true;
            group.push_back(&candidates[i]);
            if (!report || i == main) continue;
            kora_msg_debug("shift register merging: current bit = %s, merged with = %s", get_path(i).c_str(),
                           get_path(main).c_str());
        }
    }
    return groups;
}
