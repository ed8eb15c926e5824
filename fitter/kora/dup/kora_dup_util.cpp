/*
 * Works out where a driver's loads are and whether a copy of the driver could take some of them.
 * An ordinary load gives its atom's placement, while a load on a hierarchy boundary gives the mean
 * of the loads behind it. The centre and the boxes both rest on get_iterm_loc(), so they treat
 * boundaries alike. The other queries test the driver and its fanout, or look up LABs and the
 * locked region.
 */
#include "fitter/kora/dup/kora_dup_util.h"

#include <algorithm>
#include <unordered_set>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_require.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"

namespace {

// Behind a boundary, the slot of an atom that has one counts before its placement.
bool get_far_loc(CDB_ATOM_ITERM* load, float& x, float& y) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const CDB_ATOM_NODE* atom = load->get_my_node();
    x = atom->get_x();
    y = atom->get_y();
    if (atom->get_location_index() != KORA_DESIGN::NO_GID) {
        // The periphery lookup gets the first try and the grid position of the slot is the
        // fallback; either replaces the coordinates read from the atom.
        if (design->GetPeripheryItermLocation(load, &x, &y)) return true;
        int slot_x = -1, slot_y = -1;
        design->MapGidToLocation(atom->get_location_index(), &slot_x, &slot_y);
        x = float(slot_x);
        y = float(slot_y);
    }
    const bool is_placed = x >= 0 && y >= 0;
    // A negative coordinate means unplaced. The check lets that pass only in a customer build,
    // where the caller then gets false.
    kora_require(is_placed || gen_debug_is_customer_build(), "(value) || gen_debug_is_customer_build()");
    return is_placed;
}

// False, with (0, 0), when there are no loads or one has no position.
bool get_mean(const std::vector<CDB_ATOM_ITERM*>& loads, bool (*get_loc)(CDB_ATOM_ITERM*, float&, float&),
              float& x, float& y) {
    x = y = 0;
    float sum_x = 0, sum_y = 0;
    for (CDB_ATOM_ITERM* load : loads) {
        float load_x = 0, load_y = 0;
        // One load without a position spoils the whole mean. The sums are kept in locals, so x and
        // y are still 0 here: (2, 4) and (6, 8) give (4, 6), but a third, unplaced load makes it
        // false with (0, 0).
        if (!get_loc(load, load_x, load_y)) return false;
        sum_x += load_x;
        sum_y += load_y;
    }
    if (loads.empty()) return false;
    x = sum_x / float(loads.size());
    y = sum_y / float(loads.size());
    return true;
}

}  // namespace

bool KORA_DUP_UTIL::get_iterm_loc(CDB_ATOM_ITERM* load, float& x, float& y) {
    const CDB_ATOM_NODE* atom = load->get_my_node();
    if (cdb_is_hierarchical(atom)) return get_hier_loc(load, x, y);
    x = atom->get_x();
    y = atom->get_y();
    return x >= 0 && y >= 0;
}

// One load without a position behind the boundary makes this fail, whereas
// KORA_HFS_CLUSTER::get_center_of_mass() leaves unplaced loads out.
bool KORA_DUP_UTIL::get_hier_loc(CDB_ATOM_ITERM* load, float& x, float& y) {
    std::vector<CDB_ATOM_ITERM*> far_loads;
    KORA_DESIGN::get_rightside_loads(load, far_loads);
    return get_mean(far_loads, get_far_loc, x, y);
}

// A boundary load counts once, however many loads are behind it: a plain load at (0, 0) and a
// boundary load whose four far loads average (10, 10) give (5, 5), not (8, 8).
void KORA_DUP_UTIL::get_center_of_mass(const std::vector<CDB_ATOM_ITERM*>& loads, float& x, float& y) {
    kora_require(!loads.empty(), "cnt > 0.0");
    kora_require(get_mean(loads, get_iterm_loc, x, y), "ok");
}

// The box is not cleared first, and after a failure it covers only the loads visited so far.
bool KORA_DUP_UTIL::get_fanout_bbox(CDB_ATOM_OTERM* oterm, KORA_BBOX& box) {
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
        float x = 0, y = 0;
        if (!get_iterm_loc(load, x, y)) return false;
        box.add_point(x, y);
    }
    return true;
}

KORA_BBOX KORA_DUP_UTIL::get_load_bbox(const std::vector<CDB_ATOM_ITERM*>& loads) {
    KORA_BBOX box;
    for (CDB_ATOM_ITERM* load : loads) {
        float x = 0, y = 0;
        if (get_iterm_loc(load, x, y)) box.add_point(x, y);
    }
    return box;
}

std::vector<int> KORA_DUP_UTIL::get_load_labs(const std::vector<CDB_ATOM_ITERM*>& loads) {
    std::vector<CDB_ATOM_ITERM*> real_loads;
    for (CDB_ATOM_ITERM* load : loads) KORA_DESIGN::get_real_loads(load, real_loads);
    // Starting with -1 as seen drops the loads that are in no LAB. LABs 7, -1, 3, 7 come out as 7,
    // 3, in the order first met.
    std::unordered_set<int> seen = {-1};
    std::vector<int> labs;
    for (const CDB_ATOM_ITERM* load : real_loads) {
        const int lab = KORA_DESIGN::Get()->GetAtomClusterID(load->get_my_node(), nullptr, nullptr);
        if (seen.insert(lab).second) labs.push_back(lab);
    }
    return labs;
}

bool KORA_DUP_UTIL::is_copyable_driver(CDB_ATOM_OTERM* oterm) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const CDB_ATOM_NODE* atom = oterm->get_my_node();
    return design->can_duplicate(oterm) && !design->is_lcell_part_of_a_chain(atom) &&
           kora_get_placement(atom);
}

bool KORA_DUP_UTIL::has_splittable_loads(CDB_ATOM_OTERM* oterm) {
    const CDB_ATOM_ITERM* last = nullptr;
    for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
        if (!kora_get_placement(load->get_my_node())) return false;
        last = load;
    }
    return last && !KORA_DESIGN::is_global_signal(last) && !KORA_DESIGN::drives_oe_of_io(oterm) &&
           !KORA_DESIGN::Get()->drives_routing_choke_point(oterm);
}

bool KORA_DUP_UTIL::drives_memory(const CDB_ATOM_OTERM* oterm) {
    return std::ranges::any_of(oterm->fanout(CDB_TRAVERSE::FLAT), [](const CDB_ATOM_ITERM* load) {
        return load->get_my_node()->is_ram() || load->get_my_node()->is_lutram();
    });
}

const std::vector<KTL::BBOX_2D<int>>* KORA_DUP_UTIL::get_region_polygon(CDB_ATOM_NODE* node) {
    if (!node) return nullptr;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    FMAIN_FLOATING_CONSTRAINT lock;
    design->m_fitcc_design->get_atom_location_constraint(int(node->get_id()))
        .get_floating_constraint(FMAIN_IN_FORCE, &lock);
    const FMAIN_SNIPA_REGION_LIST* regions = design->m_fitcc_env->get_snipa_region_list();
    if (!lock.has_constraint() || regions->is_floating(lock.get_pavrel_id())) return nullptr;
    const FMAIN_SNIPA_REGION* region = regions->get_xr(lock.get_pavrel_id());
    // The pointer leads into the host's own region data, so the caller must not free it. A region
    // with no shapes gives an empty list, not null.
    return region && region->get_shapes().size() != 1 ? &region->get_shapes() : nullptr;
}
