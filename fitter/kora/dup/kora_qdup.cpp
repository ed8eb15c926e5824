// The passes of early duplication, and the splitting of one driver.
#include "fitter/kora/h/kora_qdup.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/fitter/fitcc_env.h"

namespace {

using LOADS = KORA_QDUP::LOADS;

// From this placer pass number on, Run() reads the kora_pre_* settings in place of the others.
constexpr unsigned FIRST_LATE_PLACER_PASS = 2;
constexpr int TOLERATED_EXCESS = 16;  // loads above a multiple of the limit that are not worth a copy

// The loads in the driver's own netlist that have a position, and those positions.
struct LOCATED_LOADS {
    explicit LOCATED_LOADS(CDB_ATOM_OTERM* oterm) {
        for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
            float x = 0, y = 0;
            // A load without a position is left out of both vectors, so index i means the same
            // load in each. It lands in no cluster, and no copy is asked to take it.
            if (!KORA_DUP_UTIL::get_iterm_loc(load, x, y)) continue;
            loads.push_back(load);
            locations.emplace_back(x, y);
        }
    }

    LOADS loads;
    KORA_KCLUSTER::LOCATIONS locations;
};

// One cluster for each number below k that a load has. True when there are at least two.
bool group_by_number(const LOADS& loads, const std::vector<unsigned>& numbers, unsigned k,
                     std::vector<LOADS>& clusters) {
    // Both vectors must run in step, and each number must be below k, since it indexes clusters
    // without a check.
    kora_require(loads.size() == numbers.size(), "iterms.size() == clusters.size()");
    clusters.assign(k, {});
    for (size_t i = 0; i < loads.size(); ++i) clusters[numbers[i]].push_back(loads[i]);
    // Empty clusters go before the count: four quadrants with loads in two of them give two
    // clusters, while loads all in one quadrant give one and the answer false.
    std::erase_if(clusters, [](const LOADS& cluster) { return cluster.empty(); });
    return clusters.size() >= 2;
}

// The box is taken by value, so the caller's own box keeps its extent.
KORA_BBOX with_point(KORA_BBOX box, float x, float y) {
    box.add_point(x, y);
    return box;
}

void move_to(CDB_ATOM_NODE* atom, float x, float y) {
    KORA_AMU::Get()->set_location(atom, /*lab=*/-1, x, y, /*anno=*/true);
}

// The driver, which stood at (x, y), and its copies with their loads.
void show_split(const KORA_QDUP::KORA_QDUP_DRIVER& driver, float x, float y,
                const std::vector<CDB_ATOM_NODE*>& atoms, const std::vector<const LOADS*>& groups) {
    kora_msg_debug("---");
    kora_msg_debug("Orig Driver: %s", KORA_DESIGN::Get()->get_name(driver.oterm).c_str());
    kora_msg_debug("Orig Loads: %d  sink_bbox: %.0f  net_bbox: %.0f  driver_loc: [%.0f,%.0f]",
                   driver.bbox.num_points(), driver.bbox.half_perim(),
                   with_point(driver.bbox, x, y).half_perim(), x, y);
    // groups[j] holds the loads meant for atoms[j]; entry 0 is the original driver at its new
    // place.
    for (size_t j = 0; j < groups.size(); ++j) {
        const KORA_BBOX box = KORA_DUP_UTIL::get_load_bbox(*groups[j]);
        const float atom_x = atoms[j]->get_x(), atom_y = atoms[j]->get_y();
        kora_msg_debug("cvec[%d]  Loads: %-5d  sink_bbox: %-5.0f  net_bbox: %-5.0f  driver_loc: [%.0f,%.0f]",
                       int(j), int(groups[j]->size()), box.half_perim(),
                       with_point(box, atom_x, atom_y).half_perim(), atom_x, atom_y);
    }
}

}  // namespace

KORA_QDUP::KORA_QDUP(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow QDUP", strategy, domain), m_tdb(KORA_DESIGN::Get()->m_tdb_api) {}

int KORA_QDUP::type() const {
    return KORA_ALGORITHM_QDUP;
}

int KORA_QDUP::Run() {
    if (!m_early_hff_dup) return 1;
    const bool is_late = unsigned(FMAIN_ENV::get_vpr_facade()->get_pass_number()) >= FIRST_LATE_PLACER_PASS;
    const int limit = is_late ? cfg_get_int_value("kora_pre_flop_dup_max_fanout", 300)
                              : cfg_get_int_value("kora_flop_dup_max_fanout", 1000);
    const int comb_limit = is_late ? cfg_get_int_value("kora_pre_comb_dup_max_fanout", 0) : 0;
    const bool maxfan = cfg_is_on(is_late ? "kora_pre_qdup_maxfan" : "kora_qdup_maxfan", false);

    if (m_report_fmax) m_tdb->show_fmax("Before high fanout flop dup");
    // A coarse pass at twice the limit comes before the pass at the limit itself, for example 2000
    // and then 1000. The clamp turns a negative limit into 0 and keeps the doubling from
    // overflowing. This is the one pass that may look at the drivers' own fanout limits.
    run_early_qdup(2 * std::clamp(limit, 0, INT_MAX / 2), /*comb=*/false, maxfan);
    run_early_qdup(limit, /*comb=*/false, /*maxfan=*/false);
    // Zero switches the combinational pass off, as it does before the late placer passes. A
    // negative value still calls it, and then drivers are chosen by distance if m_trigger_dist is
    // positive.
    if (comb_limit != 0) run_early_qdup(comb_limit, /*comb=*/true, /*maxfan=*/false);
    if (m_report_fmax) m_tdb->show_fmax("After high fanout flop dup");
    return 1;
}

bool KORA_QDUP::run_early_qdup(int max_fanout, bool comb, bool maxfan) {
    // Gives up when there is nothing to select by: neither a fanout limit nor a trigger distance,
    // or two filters that together exclude both kinds of driver.
    if (max_fanout <= 0 && (m_trigger_dist <= 0 || (m_only_comb && m_only_ff))) return false;
    // Without a limit and without comb the two filters keep their present values, so a choice by
    // distance may take both kinds.
    if (max_fanout > 0 || comb) {
        m_only_comb = comb;
        m_only_ff = !comb;
    }
    const char* only = m_only_comb ? ", only = comb" : m_only_ff ? ", only = ff" : "";
    kora_msg_debug("QDUP tdist=%d cdist=%d iter=%d", m_trigger_dist, m_cluster_dist, m_iter);
    kora_msg_debug("QDUP sdist=%d sbbox=%d%s", m_slide_dist, m_slide_bbox, only);

    int total = 0;
    DRIVERS drivers;
    for (int pass = 0; pass < m_iter; ++pass) {
        // Fetched again in each pass, because ok_qdup() measures margins against this map and the
        // pass before may have added copies.
        m_wns_map = m_tdb->get_wns_map();
        if (!get_qdup_oterms(drivers, max_fanout, maxfan)) break;
        m_num_added = 0;
        kora_msg_debug("QDUP i=%d  Found %d candidates", pass + 1, int(drivers.size()));
        for (const KORA_QDUP_DRIVER& driver : drivers) run_qdup(driver);
        kora_msg_debug("QDUP i=%d  Added %d duplicates", pass + 1, m_num_added);
        total += m_num_added;
        // A driver that gets no copy is put back where it stood, so a pass without copies leaves
        // the next one nothing new to work on.
        if (m_num_added == 0) break;
    }
    m_tdb->update_timing_graph();
    kora_msg_debug("QDUP Added %d duplicates", total);
    return total > 0;
}

// The first cluster keeps the original driver and each later one asks for a copy, placed at the
// centre of mass of its loads. A cluster that is skipped gets no copy. False means that no copy
// was made.
bool KORA_QDUP::run_qdup(const KORA_QDUP_DRIVER& driver) {
    std::vector<LOADS> clusters;
    if (!cluster_fanout_wrapper(driver, clusters)) return false;
    CDB_ATOM_NODE* atom = driver.oterm->get_my_node();
    // Saved now because the loop moves the driver to the first cluster before it is known whether
    // any copy will follow.
    const float old_x = atom->get_x(), old_y = atom->get_y();
    kora_require(old_x >= 0 && old_y >= 0, "ok");

    std::vector<CDB_ATOM_NODE*> atoms;
    std::vector<const LOADS*> groups;
    for (const LOADS& cluster : clusters) {
        float x = 0, y = 0;
        get_driver_loc(cluster, x, y);
        // The first cluster can't be too near, as no atom has been placed yet, so the original
        // driver is used before any copy is made.
        if (is_too_near(atoms, x, y)) continue;
        CDB_ATOM_OTERM* oterm =
            atoms.empty() ? driver.oterm : KORA_AMU::Get()->dup_oterm(driver.oterm, cluster);
        if (!oterm) continue;
        move_to(oterm->get_my_node(), x, y);
        atoms.push_back(oterm->get_my_node());
        groups.push_back(&cluster);
    }
    // Only the driver was placed, so it goes back to its old position instead of staying at the
    // centre of one cluster.
    if (atoms.size() == 1) {
        move_to(atom, old_x, old_y);
        return false;
    }
    // The original driver is one of the atoms but not a duplicate: four atoms count as three.
    m_num_added += int(atoms.size()) - 1;
    if (KORA_DESIGN::debug_messages_enabled()) show_split(driver, old_x, old_y, atoms, groups);
    return true;
}

// Compares Manhattan distance with the atoms placed so far for this driver. The test is strict: at
// a minimum of 10, a distance of 10 is accepted and 9 is not. A minimum of zero or less turns it
// off.
bool KORA_QDUP::is_too_near(const std::vector<CDB_ATOM_NODE*>& atoms, float x, float y) const {
    return m_cluster_dist > 0 && std::ranges::any_of(atoms, [&](const CDB_ATOM_NODE* atom) {
               return std::abs(atom->get_x() - x) + std::abs(atom->get_y() - y) < float(m_cluster_dist);
           });
}

// A driver without a recorded limit is split by quadrants. With a limit of 100, 216 loads give 2
// clusters because the excess of 16 is tolerated, 217 give 3, and 116 give 1, which means no
// split. Recorded limits are above zero, so the division holds. run_early_qdup() doesn't empty the
// map, so a limit recorded in one pass still counts in the next.
unsigned KORA_QDUP::get_num_clusters(const KORA_QDUP_DRIVER& driver) const {
    const auto found = m_maxfan_limits.find(driver.oterm);
    if (found == m_maxfan_limits.end()) return KORA_BBOX::NUM_QUADRANTS;
    const int loads = driver.oterm->get_number_of_fanout(CDB_TRAVERSE::LOCAL), limit = found->second;
    return loads / limit + (loads % limit > TOLERATED_EXCESS);
}

bool KORA_QDUP::cluster_fanout_wrapper(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters) {
    const unsigned k = get_num_clusters(driver);
    if (k <= 1) return false;
    if (m_cluster_method >= KORA_KCLUSTER::KMEANS && m_cluster_method <= KORA_KCLUSTER::KMEANS_BIPART)
        return k_cluster_fanout(driver, clusters, k, KORA_KCLUSTER::METHOD(m_cluster_method));
    // Quadrants can form no number of clusters but four, so a driver whose own limit asks for,
    // say, three goes to KMEANS_BIPART instead.
    if (m_cluster_method == KORA_KCLUSTER::QUADRANTS && k != KORA_BBOX::NUM_QUADRANTS)
        return k_cluster_fanout(driver, clusters, k, KORA_KCLUSTER::KMEANS_BIPART);
    return cluster_fanout(driver, clusters);
}

bool KORA_QDUP::cluster_fanout(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters) {
    const auto [loads, locations] = LOCATED_LOADS(driver.oterm);
    std::vector<unsigned> numbers;
    // Quadrants are taken within the box of the loads that was found at selection, not around the
    // driver's position.
    for (const auto& [x, y] : locations) numbers.push_back(driver.bbox.get_quadrant(x, y));
    return group_by_number(loads, numbers, KORA_BBOX::NUM_QUADRANTS, clusters);
}

bool KORA_QDUP::k_cluster_fanout(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters, unsigned k,
                                 KORA_KCLUSTER::METHOD method) {
    const auto [loads, locations] = LOCATED_LOADS(driver.oterm);
    std::vector<unsigned> numbers;
    // A failed run ends here and leaves clusters untouched; otherwise numbers holds one entry for
    // each located load.
    return m_kcluster.run(method, &locations, &numbers, k) && group_by_number(loads, numbers, k, clusters);
}

void KORA_QDUP::get_driver_loc(const LOADS& loads, float& x, float& y) {
    KORA_DUP_UTIL::get_center_of_mass(loads, x, y);
}

// A limit of zero or less isn't tested, and a value equal to its limit passes. A box of 30 by 50
// fails a dist of 40 on its longer side, while its half perimeter of 80 passes a limit of 80.
bool KORA_QDUP::ok_dist(const KORA_BBOX& box, int dist, int half_perim) {
    if (dist > 0 && std::max(box.xdist(), box.ydist()) > float(dist)) return false;
    return half_perim <= 0 || box.half_perim() <= float(half_perim);
}

// Walks from (x, y) towards the driver, at most one unit on each axis per round, while the box of
// the loads and the point stays within the slide limits. It ends when neither axis can move.
void KORA_QDUP::slide(const LOADS& loads, float driver_x, float driver_y, float x, float y, float& out_x,
                      float& out_y) const {
    const KORA_BBOX box = KORA_DUP_UTIL::get_load_bbox(loads);
    // coordinate refers to the captured x or y, so the box test below already sees the trial step.
    // A step needs at least one unit of distance and can't overshoot: from 2.5 towards 5 it stops
    // at 4.5.
    const auto step = [&](float& coordinate, float goal) {
        const float before = coordinate;
        if (std::abs(goal - before) < 1) return false;
        coordinate += goal > before ? 1 : -1;
        if (!ok_dist(with_point(box, x, y), m_slide_dist, m_slide_bbox)) coordinate = before;
        return coordinate != before;
    };
    for (bool moved = true; moved;) {
        moved = step(x, driver_x);
        // The operator doesn't short-circuit, so y gets its step even when x has just moved.
        moved |= step(y, driver_y);
    }
    out_x = x;
    out_y = y;
}
