#include "fitter/kora/dup/kora_cluster_gen.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

const int s_max_distance = cfg_get_int_value("kora_cluster_gen_max_distance", 50);
const bool s_use_convex_hull = cfg_is_on("kora_cluster_gen_use_convex_hull", false);

// A LAB may stand half a step from its grid point, both ways.
constexpr float ROUNDING = 1;
constexpr int TINY_BOX_POINTS = 2;
constexpr int NEAR_STEPS = 4;  // from the atom to the first cuts

float get_distance(float from, int low, int high) {
    return std::max({float(low) - from, from - float(high), 0.f});
}

const CDB_ATOM_OTERM* get_async_clear(const CDB_ATOM_NODE* ff) {
    const CDB_ATOM_ITERM* clear = ff->get_input_term_by_type(DB_ACLR);
    return clear ? clear->get_source(CDB_TRAVERSE::FLAT) : nullptr;
}

}  // namespace

KORA_CLUSTER_GEN::KORA_CLUSTER_GEN(CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner, BOX_TEST is_of_use)
    : m_design(KORA_DESIGN::Get()),
      m_lab_mgr(m_design->m_lab_mgr),
      m_atom(atom),
      m_partner(partner),
      m_is_of_use(std::move(is_of_use)),
      m_max_distance(s_max_distance),
      m_use_convex_hull(s_use_convex_hull) {
    init();
}

bool KORA_CLUSTER_GEN::next_loc(int* x, int* y, int* lab) {
    while (find_next()) {
        const KORA_CLUSTER_DIST loc = m_locs.top();
        m_locs.pop();
        if (!takes_atoms(loc.lab)) continue;
        *x = int(loc.x + 0.5);
        *y = int(loc.y + 0.5);
        *lab = loc.lab;
        return true;
    }
    return false;
}

// Walks outwards until no LAB farther out can come before the first of those found. False: none is left.
bool KORA_CLUSTER_GEN::find_next() {
    while (!m_boxes.empty() && (m_locs.empty() || m_boxes.top().dist <= m_locs.top().dist)) {
        const BOX_DIST nearest = m_boxes.top();
        m_boxes.pop();
        if (!is_worth_asking(nearest) || m_is_of_use(nearest.box)) open_box(nearest);
    }
    return !m_locs.empty();
}

// Next to the atom a box is hardly ever refused, and a tiny one costs as much as its LABs.
bool KORA_CLUSTER_GEN::is_worth_asking(const BOX_DIST& entry) const {
    const auto [x1, y1, x2, y2] = entry.box;
    return m_is_of_use && entry.dist > 0 && (x2 - x1 + 1) * (y2 - y1 + 1) > TINY_BOX_POINTS;
}

void KORA_CLUSTER_GEN::init() {
    if (m_atom->get_x() < 0 || m_atom->get_y() < 0) return;
    m_src_lab = m_lab_mgr->get_atom_lab(m_atom, nullptr, nullptr);
    if (m_src_lab == -1 || !m_lab_mgr->get_lab_location(m_src_lab, &m_src_x, &m_src_y, nullptr)) return;
    m_region_id = m_design->get_pavrel_id(m_atom);
    if (m_partner && m_design->get_pavrel_id(m_partner) != m_region_id) return;
    get_region_constraint(&m_xmin, &m_ymin, &m_xmax, &m_ymax);
    m_polygons[0] = KORA_DUP_UTIL::get_region_polygon(m_atom);
    m_polygons[1] = KORA_DUP_UTIL::get_region_polygon(m_partner);

    if (m_use_convex_hull) {
        add_labs_by_hull();
    } else if (m_design->m_strategy == KORA_POST_CLUSTER) {
        // LABs that follow their atoms may share a grid point, which names only one of them.
        for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) add_lab_if_near(lab);
    } else {
        int nx = 0, ny = 0;
        m_design->get_nx_and_ny(&nx, &ny);
        const int reach = std::clamp(m_max_distance, 0, nx + ny) + 1, x = int(m_src_x), y = int(m_src_y);
        add_box_if_near({std::max(x - reach, 0), std::max(y - reach, 0), std::min(x + reach, nx - 1),
                         std::min(y + reach, ny - 1)});
    }
}

void KORA_CLUSTER_GEN::add_box_if_near(const BOX& box) {
    const float dist =
        get_distance(m_src_x, box.x1, box.x2) + get_distance(m_src_y, box.y1, box.y2) - ROUNDING;
    if (box.x1 <= box.x2 && box.y1 <= box.y2 && dist <= float(m_max_distance)) m_boxes.push({box, dist});
}

// Cuts it across its longer side, until it is one point. The cut is in the middle unless that is much farther
// from the atom than the box: so a search that stays near costs the same on any device.
void KORA_CLUSTER_GEN::open_box(const BOX_DIST& entry) {
    const auto [x1, y1, x2, y2] = entry.box;
    const int reach = NEAR_STEPS + 2 * int(entry.dist + ROUNDING);
    const auto get_cut = [reach](int low, int high, float from) {
        return std::clamp((low + high) / 2, int(from) - reach, int(from) + reach);
    };
    if (x2 - x1 > y2 - y1) {
        const int x = get_cut(x1, x2, m_src_x);
        add_box_if_near({x1, y1, x, y2});
        add_box_if_near({x + 1, y1, x2, y2});
    } else if (y2 > y1) {
        const int y = get_cut(y1, y2, m_src_y);
        add_box_if_near({x1, y1, x2, y});
        add_box_if_near({x1, y + 1, x2, y2});
    } else {
        add_lab_if_near(m_lab_mgr->fetch_lab_id_at_location(float(x1), float(y1), 0));
    }
}

void KORA_CLUSTER_GEN::add_lab_if_near(int lab) {
    float x = 0, y = 0;
    if (lab == -1 || !m_lab_mgr->get_lab_location(lab, &x, &y, nullptr)) return;
    const float dist = std::abs(x - m_src_x) + std::abs(y - m_src_y);
    if (dist <= float(m_max_distance) && is_in_region(int(x), int(y))) m_locs.push({lab, dist, x, y});
}

void KORA_CLUSTER_GEN::add_labs_by_hull() {
    kora_require(m_src_lab == m_lab_mgr->fetch_lab_id_at_location(m_src_x, m_src_y, 0),
                 "cluster_id == lab_mgr->fetch_lab_id_at_location(src_x, src_y)");
    FUTIL_CONVEX_HULL hull(KORA_HULL_X_DELAY, KORA_HULL_Y_DELAY);
    kora_convex_hull_init(hull, m_atom, KORA_PACKED_MOVE_BOTH);
    const double side = 2.0 * m_max_distance + 1;
    int x = -1, y = -1;
    for (int rank = 0; rank < side * side && hull.get_next_point(&x, &y); ++rank) {
        const int lab = m_lab_mgr->fetch_lab_id_at_location(float(x), float(y), 0);
        if (lab != -1 && is_in_region(x, y)) m_locs.push({lab, float(rank), float(x), float(y)});
    }
}

void KORA_CLUSTER_GEN::get_region_constraint(int* xmin, int* ymin, int* xmax, int* ymax) const {
    m_design->get_atom_location_constraint(m_atom, xmin, ymin, xmax, ymax);
    int x1 = -1, y1 = -1, x2 = -1, y2 = -1;
    if (!m_partner || !m_design->get_atom_location_constraint(m_partner, &x1, &y1, &x2, &y2)) return;
    *xmin = std::max(*xmin, x1);
    *ymin = std::max(*ymin, y1);
    if (x2 != -1 && (*xmax == -1 || x2 < *xmax)) *xmax = x2;
    if (y2 != -1 && (*ymax == -1 || y2 < *ymax)) *ymax = y2;
}

bool KORA_CLUSTER_GEN::is_in_region(int x, int y) const {
    if (x < m_xmin || y < m_ymin || (m_xmax != -1 && x > m_xmax) || (m_ymax != -1 && y > m_ymax))
        return false;
    const auto has_point = [&](const BOX& box) {
        return box.x1 <= x && x <= box.x2 && box.y1 <= y && y <= box.y2;
    };
    return std::ranges::all_of(m_polygons, [&](const std::vector<BOX>* polygon) {
        return !polygon || std::ranges::any_of(*polygon, has_point);
    });
}

bool KORA_CLUSTER_GEN::takes_atoms(int lab) const {
    return lab != m_src_lab && m_lab_mgr->is_lab_modifiable(lab) && ok_lab(lab, m_region_id) &&
           ok_pulse_width(m_atom, lab) && ok_pulse_width(m_partner, lab);
}

// No LUTRAM, and for an atom that is locked into a region no atom of another one.
bool KORA_CLUSTER_GEN::ok_lab(int lab, int region_id) const {
    for (CDB_ATOM_NODE* atom : m_lab_mgr->get_lab_slots(lab)) {
        if (!atom) continue;
        if (atom->is_lutram()) return false;
        if (region_id < 0) return true;  // LUTRAM has its LAB to itself, so one atom tells
        const int other_id = m_design->get_pavrel_id(atom);
        if (other_id >= 0 && other_id != region_id) return false;
    }
    return true;
}

// After routing a register keeps the width of its clock pulse. A pair of clock and enable has one width in a
// LAB, and wide ones are scarce, the more so beside a second asynchronous clear.
bool KORA_CLUSTER_GEN::ok_pulse_width(CDB_ATOM_NODE* atom, int lab) const {
    std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*> clken;
    if (!atom || !m_design->m_is_place_fixup || !KORA_DESIGN::get_clken(atom, clken)) return true;
    std::map<decltype(clken), int> widths = {{clken, KORA_DESIGN::get_pulse_width(atom).get()}};
    bool has_other_clear = false;
    for (CDB_ATOM_NODE* other : m_lab_mgr->get_lab_slots(lab)) {
        if (!other || !KORA_DESIGN::get_clken(other, clken)) continue;
        if (get_async_clear(other) != get_async_clear(atom)) has_other_clear = true;
        const int width = KORA_DESIGN::get_pulse_width(other).get();
        if (widths.emplace(clken, width).first->second != width) return false;
    }
    const auto count_pairs = [&](int width) {
        return std::ranges::count(widths | std::views::values, width);
    };
    const auto wide = count_pairs(TDC_PULSE_WIDTH_WIDE);
    const auto extra_wide = count_pairs(TDC_PULSE_WIDTH_EXTRA_WIDE);
    if (has_other_clear) return extra_wide == 0 && wide <= 1;
    return extra_wide <= 1 && wide + extra_wide <= 2;
}
