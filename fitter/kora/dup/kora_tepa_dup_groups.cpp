// Sorting the loads of a register into groups that stand apart, and giving each group a copy.
#include <algorithm>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_tepa_dup.h"

namespace {

constexpr int MAX_ASSIGNMENTS = 3;  // of the loads to one set of groups
constexpr int NOTABLE_MOVE = 2;     // grid steps by which a group must move to be assigned to again
constexpr int PLACING_ROUND = 1;    // any but the last, which goes only half the way

}  // namespace

bool KORA_TEPA_DUP::ITERM_INFO::operator<(const ITERM_INFO& other) const {
    return std::pair(m_chain_id, m_slack) < std::pair(other.m_chain_id, other.m_slack);
}

bool KORA_TEPA_DUP::duplicate_all_registers_as_necessary(GROUPS& groups, INFOS& infos) {
    get_netlist_slack_limit(m_settings.duplicate_margin);
    bool duplicated = false;
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (is_fanout_ff(atom)) duplicated |= duplicate_register_as_necessary(groups, atom, infos);
    }
    return duplicated;
}

bool KORA_TEPA_DUP::duplicate_register_as_necessary(GROUPS& groups, CDB_ATOM_NODE* ff, INFOS& infos) {
    if (dont_duplicate_flop(ff)) return false;
    infos.clear();
    for (CDB_ATOM_ITERM* load : get_loads(ff, CDB_TRAVERSE::LOCAL)) {
        kora_require(load->is_connected() && !load->is_vcc_or_gnd(),
                     "iterm->is_connected() && !iterm->is_vcc_or_gnd()");
        infos.push_back({load, get_chain_id(load->get_my_node()), get_min_slack(load)});
    }
    std::stable_sort(infos.begin(), infos.end());

    // Begins again with fewer groups until none is pruned.
    int count = m_settings.max_k_groups;
    for (int seeded = 0; count != seeded; count = prune_k_groups(groups)) {
        seeded = count < 2 ? 0 : init_k_groups(groups, count, ff, infos);
        if (seeded < 2) return false;
        for (int i = 0; i < MAX_ASSIGNMENTS; ++i) {
            if (!assign_destinations_and_recalculate_centroids(groups, ff, infos)) break;
        }
    }
    if (count < 2) return false;
    for (K_GROUP& group : groups) {
        group.m_location =
            get_centroid(ff, group.m_destinations, /*with_fanins=*/true).value_or(get_location(ff));
    }
    return duplicate_register(groups, ff);
}

// The id of the first atom of the carry chain, or of the atom itself.
unsigned KORA_TEPA_DUP::get_chain_id(const CDB_ATOM_NODE* atom) {
    for (;;) {
        const CDB_ATOM_ITERM* carry = atom->get_input_term_by_type(DB_CIN);
        const CDB_ATOM_OTERM* source = carry ? carry->get_source(CDB_TRAVERSE::FLAT) : nullptr;
        if (!source) return atom->get_id();
        atom = source->get_my_node();
    }
}

std::optional<KORA_GRID_POINT> KORA_TEPA_DUP::get_centroid(const CDB_ATOM_NODE* ff,
                                                           std::span<CDB_ATOM_ITERM* const> loads,
                                                           bool with_fanins) {
    m_convex_hull.reset();
    if (with_fanins) add_fanin_points(ff);
    for (CDB_ATOM_ITERM* load : loads) {
        for (CDB_ATOM_ITERM* real_load : get_dst_iterm_vec(load)) add_load_point(ff, real_load);
    }
    return get_hull_centre();
}

std::optional<KORA_GRID_POINT> KORA_TEPA_DUP::get_centroid(const CDB_ATOM_NODE* ff, CDB_ATOM_ITERM* load) {
    if (!cdb_is_hierarchical(load->get_my_node())) return kora_get_grid_point(load->get_my_node());
    return get_centroid(ff, std::span(&load, 1), /*with_fanins=*/false);
}

// The first group lies at the load nearest to the register's LUT. Each further one lies at the load that is
// farthest from all groups, among those that are more critical than the register's inputs.
int KORA_TEPA_DUP::init_k_groups(GROUPS& groups, int k, CDB_ATOM_NODE* ff, const INFOS& infos) {
    const int input_slack = m_tdb->get_min_input_slack(ff);
    std::vector<KORA_GRID_POINT> points, critical_points;
    for (size_t i = 0; i < infos.size(); ++i) {
        if (i > 0 && infos[i].m_chain_id == infos[i - 1].m_chain_id) continue;
        const auto point = get_centroid(ff, infos[i].m_iterm);
        if (point) points.push_back(*point);
        if (point && infos[i].m_slack < input_slack) critical_points.push_back(*point);
    }
    groups.clear();
    if (points.empty()) return 0;

    const KORA_GRID_POINT source = get_lut_location(ff).value_or(get_location(ff));
    KORA_GRID_POINT first =
        std::ranges::min(points, {}, [&](KORA_GRID_POINT p) { return p.distance_to(source); });
    snap_to_source_location(ff, &first);
    groups.emplace_back(first);

    const auto separation = [&groups](KORA_GRID_POINT point) {
        return point.distance_to(get_nearest_k_group(groups, point)->m_location);
    };
    while (int(groups.size()) < k && !critical_points.empty()) {
        const KORA_GRID_POINT farthest = *std::ranges::max_element(critical_points, {}, separation);
        if (separation(farthest) <= std::max(m_settings.min_separation, 0)) break;
        groups.emplace_back(farthest);
    }
    return int(groups.size());
}

// Of equally near ones the last; null when all are pruned.
KORA_TEPA_DUP::K_GROUP* KORA_TEPA_DUP::get_nearest_k_group(GROUPS& groups, KORA_GRID_POINT point) {
    K_GROUP* nearest = nullptr;
    for (K_GROUP& group : groups) {
        if (group.m_pruned) continue;
        if (!nearest || point.distance_to(group.m_location) <= point.distance_to(nearest->m_location))
            nearest = &group;
    }
    return nearest;
}

// A carry chain follows its most critical load; a load without a place stays with the first group. True when
// a group moved notably.
bool KORA_TEPA_DUP::assign_destinations_and_recalculate_centroids(GROUPS& groups, const CDB_ATOM_NODE* ff,
                                                                  const INFOS& infos) {
    for (K_GROUP& group : groups) group.m_destinations.clear();
    K_GROUP* best_group = nullptr;
    for (size_t i = 0; i < infos.size(); ++i) {
        if (i == 0 || infos[i].m_chain_id != infos[i - 1].m_chain_id) {
            const auto point = get_centroid(ff, infos[i].m_iterm);
            best_group = point ? get_nearest_k_group(groups, *point) : &groups.front();
            kora_require(best_group && !best_group->m_pruned, "!best_group->m_pruned");
        }
        best_group->m_destinations.push_back(infos[i].m_iterm);
    }
    bool moved = false;
    for (K_GROUP& group : groups) {
        if (group.m_destinations.empty()) continue;
        const KORA_GRID_POINT centre =
            get_centroid(ff, group.m_destinations, /*with_fanins=*/false).value_or(get_location(ff));
        moved |= centre.distance_to(group.m_location) >= NOTABLE_MOVE;
        group.m_location = centre;
    }
    return moved;
}

// Answers how many groups are left.
int KORA_TEPA_DUP::prune_k_groups(GROUPS& groups) const {
    for (K_GROUP& group : groups) group.m_pruned |= group.m_destinations.empty();
    int alive = 0;
    for (auto group = groups.begin(); group != groups.end(); ++group) {
        if (group->m_pruned) continue;
        ++alive;
        for (auto later = group + 1; later != groups.end(); ++later) {
            const int distance = later->m_location.distance_to(group->m_location);
            later->m_pruned |= distance == 0 || distance < m_settings.min_separation;
        }
    }
    return alive;
}

// No group is pruned. The first keeps the register, and with it the loads of any that can't have a copy.
bool KORA_TEPA_DUP::duplicate_register(GROUPS& groups, CDB_ATOM_NODE* ff) {
    if (!m_settings.duplicate_ffs) return false;
    CDB_ATOM_OTERM* q = ff->get_single_oterm();
    const KORA_GRID_POINT here = get_location(ff);
    const int old_slack = dump_flop("Before:", ff);
    for (K_GROUP& group : groups) {
        group.m_oterm = &group == &groups.front() ? q : m_amu->dup_oterm(q, group.m_destinations);
        if (!group.m_oterm) continue;
        group.m_oterm->get_my_node()->set_flags(HANDLED);
        move_flop(group.m_oterm->get_my_node(), here);
    }
    std::erase_if(groups, [](const K_GROUP& group) { return !group.m_oterm; });
    if (groups.size() == 1) return false;
    ++m_touched_registers;
    m_duplicated_registers += int(groups.size()) - 1;
    m_tdb->update_timing_graph();  // in taint mode the copies have no timing before this

    dump_k_groups(groups);
    for (const K_GROUP& group : groups) {
        CDB_ATOM_NODE* atom = group.m_oterm->get_my_node();
        if (m_settings.move_ffs) place_flop(atom, PLACING_ROUND);
        const int slack = dump_flop("Duped: ", atom);
        m_dump_file.printf(
            old_slack > slack ? "Duped: Slack Delta = %+d,  Error\n\n" : "Duped: Slack Delta = %+d,  Ok\n\n",
            int(int64_t(slack) - old_slack));
    }
    return true;
}

void KORA_TEPA_DUP::dump_k_groups(const GROUPS& groups) {
    m_dump_file.printf("\n");
    for (const K_GROUP& group : groups) {
        m_dump_file.printf("k_group_location = (%3d, %3d)\n", group.m_location.x, group.m_location.y);
    }
    m_dump_file.printf("k = %d\n\n", int(groups.size()));
}
