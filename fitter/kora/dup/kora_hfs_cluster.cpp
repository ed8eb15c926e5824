/*
 * Picks one group of neighbouring loads out of a driver's fanout, so that a copy can take it over.
 * do_cluster() rebuilds its lists from the current fanout with one entry for each LAB, sorts the
 * entries by distance from a seed, takes them from the back until add_load() refuses one, and then
 * adds the other loads of the chosen LABs. The lists are rebuilt on each call, so to get a further
 * cluster the caller first moves the loads away and then calls again.
 */
#include "fitter/kora/dup/kora_hfs_cluster.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"

namespace {

constexpr double LEAST_DISTANCE_STEP = 0.0001;

int get_lab(const CDB_ATOM_ITERM* load) {
    return KORA_DESIGN::Get()->GetAtomClusterID(load->get_my_node(), nullptr, nullptr);
}

// A merge sort that asks nothing of the order. The library's sorts may not be given one that has cycles.
template <typename T, typename BEFORE>
void sort_by_any_order(std::vector<T>& items, BEFORE before) {
    // Merges runs of width 1, 2, 4 and so on. With 5 items the last pass merges items 0 to 3 with
    // item 4; a run without a right-hand partner is just copied.
    std::vector<T> merged = items;
    for (size_t width = 1; width < items.size(); width *= 2) {
        for (size_t begin = 0; begin < items.size(); begin += 2 * width) {
            const size_t middle = std::min(begin + width, items.size());
            const size_t end = std::min(middle + width, items.size());
            for (size_t left = begin, right = middle, out = begin; out < end; ++out) {
                // The right item goes first only if it is before the left one, so ties keep their
                // order.
                const bool take_right = right < end && (left == middle || before(items[right], items[left]));
                merged[out] = items[take_right ? right++ : left++];
            }
        }
        items.swap(merged);
    }
}

// Whether `id` differs from the running one, which then follows it; -1 differs from everything.
bool is_new(int id, int& running) {
    return running == -1 || id == -1 || std::exchange(running, id) != id;
}

}  // namespace

bool KORA_HFS_CLUSTER::do_cluster(CDB_ATOM_OTERM* oterm, int fanout_limit, int bbox_limit,
                                  std::vector<CDB_ATOM_ITERM*>& loads) {
    init(oterm, fanout_limit, bbox_limit);
    loads.clear();
    if (!sort_loads()) {
        kora_msg_debug("  Cluster: fanout: %d  bbox: 0.0)",
                       KORA_DESIGN::Get()->get_max_fanout(oterm, /*with_node=*/true));
        return false;
    }
    KORA_HFS_CL cl;
    int cur_atom_id = m_loads.back().atom_id, cur_lab_id = m_loads.back().lab_id;
    // The first entry is accepted whatever the limits, so the cluster gets at least one load.
    // add_load() copies the entry before pop_back() destroys it.
    while (!m_loads.empty() && add_load(cl, m_loads.back(), cur_atom_id, cur_lab_id)) {
        loads.push_back(m_loads.back().iterm);
        m_loads.pop_back();
    }
    if (m_verbose) show_cluster(cl);
    add_lab_iterm_to_loads(loads);
    kora_msg_debug("  Cluster: fanout: %d  bbox: %.2f)", int(loads.size()), cl.box.half_perim());
    kora_require(!loads.empty(), "!loads.empty()");
    return true;
}

float KORA_HFS_CLUSTER::get_fanout_bbox(CDB_ATOM_OTERM* oterm) {
    KORA_BBOX box;
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
        const CDB_ATOM_NODE* atom = load->get_my_node();
        float x = atom->get_x(), y = atom->get_y();
        unsigned count = 0;
        const bool has_point =
            cdb_is_hierarchical(atom) ? get_center_of_mass(load, x, y, count) : x >= 0 && y >= 0;
        if (has_point) box.add_point(x, y);
    }
    return box.half_perim();
}

void KORA_HFS_CLUSTER::init(CDB_ATOM_OTERM* oterm, int fanout_limit, int bbox_limit) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const int partition = design->get_partition_id(oterm->get_my_node());
    m_loads.clear();
    m_lab_loads.clear();
    int extra = 0;
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
        const int lab = get_lab(load);
        // The first load of a LAB becomes the entry for it, and later ones go to m_lab_loads. The
        // test for -1 comes first, so -1 never becomes a key and loads in no LAB each get their
        // own entry.
        if (lab == -1 || m_lab_loads.try_emplace(lab).second) {
            m_loads.push_back(describe_load(load, partition));
        } else {
            m_lab_loads[lab].push_back(load);
            ++extra;
        }
    }
    m_bbox_limit = bbox_limit;
    m_fanout_limit = fanout_limit;
    const int n = int(m_loads.size());
    if (n == 0) return;
    // The limit is in loads but the entries may stand for several, so it is divided by roughly the
    // loads per entry. 30 loads in 10 LABs give extra = 20 and the divisor 20 / 10 + 1 = 3, so a
    // limit of 12 becomes 4; with extra = 5 the divisor is 1 and the limit stays.
    if (fanout_limit > 0) m_fanout_limit /= extra / n + 1;
    if (!KORA_DESIGN::debug_messages_enabled()) return;
    kora_msg_debug("HFS oterm: %s", design->get_name(oterm).c_str());
    kora_msg_debug(extra == 0 ? "HFS fanout: %d  fanout_limit: %d  bbox_limit: %d"
                              : "HFS fanout to LABs: %d, lab_fanout_limit: %d  bbox_limit: %d",
                   n, m_fanout_limit, m_bbox_limit);
}

KORA_HFS_CLUSTER::KORA_HFS_LOAD KORA_HFS_CLUSTER::describe_load(CDB_ATOM_ITERM* iterm, int driver_partition) {
    CDB_ATOM_NODE* atom = iterm->get_my_node();
    kora_require(atom, "dst_atom");
    KORA_HFS_LOAD load{.iterm = iterm, .atom_id = int(atom->get_id()), .lab_id = get_lab(iterm)};
    if (cdb_is_hierarchical(atom)) {
        unsigned count = 0;
        // With no placed load behind the boundary the entry is exempt and weighs 0.
        load.exempt = !get_center_of_mass(iterm, load.x, load.y, count);
        load.weight = int(count);
        return load;
    }
    load.x = atom->get_x();
    load.y = atom->get_y();
    kora_require(load.x >= 0 && load.y >= 0, "ok");
    const bool is_ordinary = atom->is_ble() || atom->is_ram() || atom->is_lutram();
    load.exempt = !is_ordinary || KORA_DESIGN::Get()->get_partition_id(atom) != driver_partition;
    return load;
}

// Of the placed loads behind a hierarchy boundary; `count` is that of all. False, with zeros, without any.
bool KORA_HFS_CLUSTER::get_center_of_mass(CDB_ATOM_ITERM* iterm, float& x, float& y, unsigned& count) {
    std::vector<CDB_ATOM_ITERM*> far_loads;
    KORA_DESIGN::get_rightside_loads(iterm, far_loads);
    x = y = 0;
    count = 0;
    float placed = 0;
    for (const CDB_ATOM_ITERM* load : far_loads) {
        const CDB_ATOM_NODE* atom = load->get_my_node();
        if (!kora_get_placement(atom)) continue;
        x += atom->get_x();
        y += atom->get_y();
        ++placed;
    }
    if (placed == 0) return false;
    x /= placed;
    y /= placed;
    // The centre comes from the placed loads, the count from all: three loads, of which two are
    // placed at (2, 4) and (6, 8), give (4, 6) and a count of 3.
    count = unsigned(far_loads.size());
    return true;
}

// With loads in no LAB among those in LABs, this order can have cycles.
bool KORA_HFS_CLUSTER::KORA_HFS_LOAD::is_taken_after(const KORA_HFS_LOAD& other) const {
    if (exempt != other.exempt) return other.exempt;
    if (atom_id == other.atom_id) return false;
    if (std::abs(dist - other.dist) >= LEAST_DISTANCE_STEP) return dist > other.dist;
    // At equal distance, take A in LAB 5 with atom id 1, B in no LAB with id 2 and C in LAB 3 with
    // id 3. A is after C by LAB, C after B by id and B after A by id, which is a cycle.
    if (lab_id != -1 && other.lab_id != -1 && lab_id != other.lab_id) return lab_id > other.lab_id;
    return atom_id > other.atom_id;
}

// The load to take first comes last. False: there are too few to cut a cluster out.
bool KORA_HFS_CLUSTER::sort_loads() {
    // An empty list always ends here, so back() below has an entry. A limit of 0 lets any other
    // list through, to be cut by the box limit alone.
    if (m_fanout_limit < 0 || int(m_loads.size()) <= m_fanout_limit) return false;
    const KORA_HFS_LOAD seed = m_loads.back();
    for (KORA_HFS_LOAD& load : m_loads) load.dist = std::abs(load.x - seed.x) + std::abs(load.y - seed.y);
    sort_by_any_order(m_loads, std::mem_fn(&KORA_HFS_LOAD::is_taken_after));
    return true;
}

// No limit parts the loads of one atom or one LAB.
bool KORA_HFS_CLUSTER::add_load(KORA_HFS_CL& cl, const KORA_HFS_LOAD& load, int& cur_atom_id,
                                int& cur_lab_id) const {
    KORA_BBOX box = cl.box;
    box.add_point(load.x, load.y);
    const int fanout = cl.loads.empty() ? 1 : cl.fanout + load.weight;
    if (!cl.loads.empty()) {
        const bool is_new_atom = is_new(load.atom_id, cur_atom_id);
        const bool is_new_lab = is_new(load.lab_id, cur_lab_id);
        const bool is_too_much = (m_bbox_limit > 0 && box.half_perim() > float(m_bbox_limit)) ||
                                 (m_fanout_limit > 0 && fanout > m_fanout_limit);
        // With a fanout limit of 4 and weights of 1, a fifth entry would make 5 and can be
        // refused. A refusal leaves `cl` as it was, since the new box and fanout are still locals.
        if (is_too_much && !load.exempt && is_new_atom && is_new_lab) return false;
    }
    cl.box = box;
    cl.fanout = fanout;
    cl.loads.push_back(load);
    return true;
}

void KORA_HFS_CLUSTER::add_lab_iterm_to_loads(std::vector<CDB_ATOM_ITERM*>& loads) const {
    // The count is fixed before the loop because insert() lengthens the vector. An appended load
    // is in the same LAB as its entry, so visiting it would append the same mates again without
    // end.
    for (size_t i = 0, count = loads.size(); i < count; ++i) {
        const auto mates = m_lab_loads.find(get_lab(loads[i]));
        if (mates != m_lab_loads.end()) loads.insert(loads.end(), mates->second.begin(), mates->second.end());
    }
}

void KORA_HFS_CLUSTER::show_cluster(const KORA_HFS_CL& cl) {
    kora_msg_debug("Cluster - fanout: %d  bbox: %.4f  [%.0f,%.0f] - [%.0f,%.0f]", cl.fanout,
                   cl.box.half_perim(), cl.box.llx(), cl.box.lly(), cl.box.urx(), cl.box.ury());
    for (const KORA_HFS_LOAD& load : cl.loads) {
        kora_msg_debug("   dist: %.2f  [%.0f,%.0f]  %s", load.dist, load.x, load.y,
                       KORA_DESIGN::Get()->get_name(load.iterm).c_str());
    }
}
