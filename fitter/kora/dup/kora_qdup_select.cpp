// Which drivers a pass of early duplication splits, and in which order.
#include <algorithm>
#include <climits>
#include <cmath>

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_qdup.h"

namespace {

// The host's reason to keep a driver with a fanout limit of its own as it is; no reason against obeying it.
constexpr int REFUSED_FOR_OWN_LIMIT = 17;

}  // namespace

// Puts the widest box first. Equal half perimeters fall back on the atom id, which keeps the order
// the same from run to run.
bool KORA_QDUP::KORA_QDUP_DRIVER::operator<(const KORA_QDUP_DRIVER& other) const {
    if (bbox.half_perim() != other.bbox.half_perim()) return bbox.half_perim() > other.bbox.half_perim();
    return oterm->get_my_node()->get_id() < other.oterm->get_my_node()->get_id();
}

// Rebuilds the list from the whole netlist. A max_fanout of zero or less selects by the extent of
// the loads instead of their number. Drivers with a limit of their own are gathered apart and
// appended last. False means that no candidate was found.
bool KORA_QDUP::get_qdup_oterms(DRIVERS& drivers, int max_fanout, bool maxfan) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const bool by_distance = max_fanout <= 0;
    DRIVERS with_own_limit;
    drivers.clear();
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // With neither filter set both kinds pass; an atom that is neither a register nor a
        // combinational cell is skipped in any case.
        if (!(atom->is_ff() && !m_only_comb) && !(atom->is_lcell_comb() && !m_only_ff)) continue;
        KORA_QDUP_DRIVER driver{KORA_DESIGN::single_oterm(atom), {}};
        if (!driver.oterm) continue;
        // Zero stands for no limit of its own, so a negative answer is raised to it. A choice by
        // distance doesn't ask for one.
        const int own_limit = maxfan && !by_distance
                                  ? std::max(design->get_max_fanout(driver.oterm, /*with_node=*/true), 0)
                                  : 0;
        // A driver with its own limit skips this test, since get_num_clusters() weighs its fanout
        // later. With an own limit of 50 and 120 loads it is a candidate for 3 clusters even when
        // max_fanout is 2000.
        if (!by_distance && !own_limit &&
            !driver.oterm->has_fanout_greater_than(max_fanout, CDB_TRAVERSE::LOCAL))
            continue;
        // The second call also fills driver.bbox, which the distance test, the sort and the
        // quadrant split rely on.
        if (!ok_qdup(driver.oterm, own_limit) || !KORA_DUP_UTIL::get_fanout_bbox(driver.oterm, driver.bbox))
            continue;
        if (own_limit) {
            // Recorded before the ordering below, which uses this map to tell which loads are
            // themselves drivers with a limit.
            m_maxfan_limits[driver.oterm] = own_limit;
            with_own_limit.push_back(driver);
        } else if (!by_distance || !ok_dist(driver.bbox, m_trigger_dist, /*half_perim=*/0)) {
            drivers.push_back(driver);
        }
    }
    // Sorting comes before the append, because order_maxfan_drivers() adds its drivers in an order
    // that a later sort would destroy.
    std::sort(drivers.begin(), drivers.end());
    order_maxfan_drivers(with_own_limit, &drivers);
    return !drivers.empty();
}

// Structural and placement checks come first and timing after them. A max_fanout other than zero
// means that the driver has its own limit, and so lifts the host's one refusal that is tied to it.
bool KORA_QDUP::ok_qdup(CDB_ATOM_OTERM* oterm, int max_fanout) const {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    if (!KORA_DUP_UTIL::is_copyable_driver(oterm)) return false;
    if (atom->is_lcell_comb() && !design->has_connected_data_port(atom)) return false;
    GEN_BITSET<unsigned long long> allowed;
    if (max_fanout != 0) allowed.bits() = 1ull << REFUSED_FOR_OWN_LIMIT;
    if (design->is_atom_dont_touch(atom, AMM_OP_MOVE, /*slm_is_dont_touch=*/true, &allowed)) return false;
    if (has_location_constraint(atom)) return false;
    TDB_NODE* node = m_tdb->get_tdb_node_from_oterm(oterm);
    if (!node || m_tdb->is_node_in_clock_network(node)) return false;

    // The driver passes when its margin is at or below the threshold for its kind: at a threshold
    // of 500, a margin of 500 passes and 501 is skipped.
    const int margin = m_tdb->get_node_min_margin(node, m_wns_map, /*update=*/true);
    const bool pass = margin <= (atom->is_lcell_comb() ? m_cdup_skip_margin : m_qdup_skip_margin);
    // In verbose mode a driver that fails on margin goes on to the load check, so that
    // show_driver() can print it as skipped; the answer is still false.
    if ((!pass && !m_verbose) || !KORA_DUP_UTIL::has_splittable_loads(oterm)) return false;
    if (m_verbose) show_driver(oterm, margin, pass);
    return pass;
}

// Any one of the three bindings is enough. The four coordinates are needed for the call and then
// dropped.
bool KORA_QDUP::has_location_constraint(CDB_ATOM_NODE* node) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    int x_min = 0, y_min = 0, x_max = 0, y_max = 0;
    return design->get_atom_location_constraint(node, &x_min, &y_min, &x_max, &y_max) ||
           design->get_pavrel_id(node) >= 0 || KORA_DUP_UTIL::get_region_polygon(node);
}

void KORA_QDUP::show_driver(CDB_ATOM_OTERM* oterm, int margin, bool pass) const {
    const CDB_ATOM_NODE* atom = oterm->get_my_node();
    // The extremes start at the far ends so that the first load replaces them; a driver without
    // loads prints them as they are.
    int fanout = 0, min_slack = INT_MAX, max_slack = INT_MIN;
    float min_dist = HUGE_VALF, max_dist = 0;
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
        const CDB_ATOM_NODE* sink = load->get_my_node();
        const int slack = m_tdb->get_min_slack(load);
        const float dist = std::abs(atom->get_x() - sink->get_x()) + std::abs(atom->get_y() - sink->get_y());
        ++fanout;
        min_slack = std::min(min_slack, slack);
        max_slack = std::max(max_slack, slack);
        min_dist = std::min(min_dist, dist);
        max_dist = std::max(max_dist, dist);
    }
    KORA_BBOX box;
    // Loads per unit of area: 200 points with sides of 20 and 10 give 1.0. A value of -1 says that
    // there is no box.
    const float density = KORA_DUP_UTIL::get_fanout_bbox(oterm, box)
                              ? float(box.num_points()) / (box.xdist() * box.ydist())
                              : -1;
    kora_msg_debug(
        "Fanout=%d min_slack=%d max_slack=%d margin=%d density=%f min_dist=%0.f max_dist=%.0f (%s) -- %s",
        fanout, min_slack, max_slack, margin, density, min_dist, max_dist, pass ? "passed" : "skipped",
        atom->get_string_hpath().c_str());
}

// Appends each driver after those that it feeds, since their copies become loads of its own.
void KORA_QDUP::order_maxfan_drivers(const DRIVERS& drivers, DRIVERS* ordered) const {
    std::unordered_map<CDB_ATOM_OTERM*, const KORA_QDUP_DRIVER*> given;
    ADJACENCY successors;
    std::unordered_set<CDB_ATOM_OTERM*> fed;
    for (const KORA_QDUP_DRIVER& driver : drivers) {
        // The map points into drivers, so that vector must not change while the map is in use.
        given[driver.oterm] = &driver;
        for (const CDB_ATOM_ITERM* load : driver.oterm->fanout(CDB_TRAVERSE::LOCAL)) {
            CDB_ATOM_NODE* atom = load->get_my_node();
            CDB_ATOM_OTERM* next = atom->is_ble() ? KORA_DESIGN::single_oterm(atom) : nullptr;
            // A null next is never a key of the map, so loads of other kinds drop out here. The
            // map may also hold drivers from an earlier pass; they take part in the ordering and
            // are left out when the result is copied.
            if (!m_maxfan_limits.contains(next)) continue;
            successors[driver.oterm].push_back(next);
            fed.insert(next);
        }
    }

    std::unordered_set<CDB_ATOM_OTERM*> visited;
    OTERMS order;
    // Starts from drivers that no other in the graph feeds. If A feeds B and B feeds C, the order
    // is C, B, A, so B is split before A and its copies are there when A's loads are grouped.
    for (const KORA_QDUP_DRIVER& driver : drivers) {
        if (!fed.contains(driver.oterm)) order_adj_list_recur(driver.oterm, &successors, &visited, &order);
    }
    // What is left is fed only from within a cycle.
    for (const KORA_QDUP_DRIVER& driver : drivers)
        order_adj_list_recur(driver.oterm, &successors, &visited, &order);
    for (CDB_ATOM_OTERM* oterm : order) {
        // Drops those reached through the graph that aren't candidates of this pass.
        if (const auto found = given.find(oterm); found != given.end()) ordered->push_back(*found->second);
    }
}

// Depth first, with a stack of its own: a pipeline may be as long as the design is large.
void KORA_QDUP::order_adj_list_recur(CDB_ATOM_OTERM* oterm, const ADJACENCY* successors,
                                     std::unordered_set<CDB_ATOM_OTERM*>* visited, OTERMS* order) {
    std::vector<std::pair<CDB_ATOM_OTERM*, size_t>> path;  // with the number of successors that are done
    // A driver is marked when it enters the path, not when it leaves, so a cycle back to it is cut
    // and each is ordered once.
    if (visited->insert(oterm).second) path.emplace_back(oterm, 0);
    while (!path.empty()) {
        // Both names refer into the last element of path, so they must not be used after the pop
        // or the emplace below.
        auto& [current, done] = path.back();
        const auto found = successors->find(current);
        if (found == successors->end() || done == found->second.size()) {
            // Reached once all successors are done, which is what puts a driver behind those it
            // feeds.
            order->push_back(current);
            path.pop_back();
        } else if (CDB_ATOM_OTERM* next = found->second[done++]; visited->insert(next).second) {
            path.emplace_back(next, 0);
        }
    }
}
