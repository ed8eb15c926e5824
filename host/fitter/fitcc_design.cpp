#include "host/fitter/fitcc_design.h"

#include <algorithm>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitcc_env.h"

namespace {

// The region that an atom is locked into; null when there is none or it has no place yet.
const FMAIN_SNIPA_REGION* get_fixed_region(const FMAIN_LOCATION_CONSTRAINT& constraint) {
    FMAIN_FLOATING_CONSTRAINT lock;
    if (!FITCC_ENV::s_env || !constraint.get_floating_constraint(FMAIN_IN_FORCE, &lock)) return nullptr;
    const FMAIN_SNIPA_REGION_LIST* regions = FITCC_ENV::s_env->get_snipa_region_list();
    return regions->is_floating(lock.get_pavrel_id()) ? nullptr : regions->get_xr(lock.get_pavrel_id());
}

}  // namespace

bool FMAIN_LOCATION_CONSTRAINT::get_locked_constraint(int source, FMAIN_LOCKED_CONSTRAINT* out) const {
    int xmin = 0, ymin = 0, xmax = INT_MAX, ymax = INT_MAX;
    const auto narrow = [&](int x1, int y1, int x2, int y2) {
        xmin = std::max(xmin, x1);
        ymin = std::max(ymin, y1);
        xmax = std::min(xmax, x2);
        ymax = std::min(ymax, y2);
    };
    bool has_box = false;
    for (const auto& [set_by, box] : m_boxes) {
        if (source != FMAIN_IN_FORCE && source != set_by) continue;
        has_box = true;
        narrow(box.get_xmin(), box.get_ymin(), box.get_xmax(), box.get_ymax());
    }
    if (!has_box) return false;

    const FMAIN_SNIPA_REGION* region = source == FMAIN_IN_FORCE ? get_fixed_region(*this) : nullptr;
    if (region) {
        narrow(region->get_origin_x(), region->get_origin_y(), region->get_origin_second_corner_x(),
               region->get_origin_second_corner_y());
    }
    *out = FMAIN_LOCKED_CONSTRAINT(xmin, ymin, xmax, ymax);
    return true;
}

bool FMAIN_LOCATION_CONSTRAINT::get_floating_constraint(int source, FMAIN_FLOATING_CONSTRAINT* out) const {
    for (const auto& [set_by, lock] : m_regions) {
        if (source != FMAIN_IN_FORCE && source != set_by) continue;
        *out = lock;
        return true;
    }
    return false;
}

std::optional<KTL::BBOX_2D<int>> FMAIN_LOCATION_CONSTRAINT::get_bounds() const {
    if (FMAIN_LOCKED_CONSTRAINT box; get_locked_constraint(FMAIN_IN_FORCE, &box))
        return KTL::BBOX_2D<int>{box.get_xmin(), box.get_ymin(), box.get_xmax(), box.get_ymax()};
    if (const FMAIN_SNIPA_REGION* region = get_fixed_region(*this)) return region->get_bounds();
    return std::nullopt;
}

void FMAIN_LOCATION_CONSTRAINT::add(const FMAIN_LOCATION_CONSTRAINT& other) {
    m_boxes.insert(m_boxes.end(), other.m_boxes.begin(), other.m_boxes.end());
    m_regions.insert(m_regions.end(), other.m_regions.begin(), other.m_regions.end());
}

FITCC_DESIGN::FITCC_DESIGN(AMM_ATOM_MOD_UTILITY* amu) {
    amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
}

void FITCC_DESIGN::delete_atom_no_free(CDB_ATOM_NODE* atom, bool) {
    m_constraints.erase(atom->get_id());
}

void FITCC_DESIGN::copy_atom_location_constraints(CDB_ATOM_NODE* from, CDB_ATOM_NODE* to, bool, bool) {
    const auto found = m_constraints.find(from->get_id());
    if (found == m_constraints.end()) {
        m_constraints.erase(to->get_id());
    } else {
        m_constraints[to->get_id()] = FMAIN_LOCATION_CONSTRAINT(found->second);
    }
}

const FMAIN_LOCATION_CONSTRAINT& FITCC_DESIGN::get_atom_location_constraint(int atom_id) const {
    static const FMAIN_LOCATION_CONSTRAINT none;
    const auto found = m_constraints.find(atom_id);
    return found == m_constraints.end() ? none : found->second;
}

void FITCC_DESIGN::add_atom_location_constraint(int atom_id, const FMAIN_LOCATION_CONSTRAINT& constraint,
                                                int) {
    m_constraints[atom_id].add(constraint);
}

bool FITCC_DESIGN::may_be_at(int atom_id, int x, int y) const {
    const auto found = m_constraints.find(atom_id);
    if (found == m_constraints.end()) return true;
    FMAIN_LOCKED_CONSTRAINT box;
    if (found->second.get_locked_constraint(FMAIN_IN_FORCE, &box) &&
        (x < box.get_xmin() || x > box.get_xmax() || y < box.get_ymin() || y > box.get_ymax())) {
        return false;
    }
    const FMAIN_SNIPA_REGION* region = get_fixed_region(found->second);
    return !region || region->contains(x, y);
}

void FITCC_DESIGN::delete_atom_callback(CDB_ATOM_NODE* atom) {
    delete_atom_no_free(atom, false);
}

FMAIN_SNIPA_REGION::FMAIN_SNIPA_REGION(const std::vector<KTL::BBOX_2D<int>>& shapes)
    : m_shapes(shapes), m_bounds{INT_MAX, INT_MAX, -1, -1} {
    for (const KTL::BBOX_2D<int>& shape : shapes) {
        m_bounds.x1 = std::min(m_bounds.x1, shape.x1);
        m_bounds.y1 = std::min(m_bounds.y1, shape.y1);
        m_bounds.x2 = std::max(m_bounds.x2, shape.x2);
        m_bounds.y2 = std::max(m_bounds.y2, shape.y2);
    }
}

bool FMAIN_SNIPA_REGION::contains(int x, int y) const {
    return std::any_of(m_shapes.begin(), m_shapes.end(), [x, y](const KTL::BBOX_2D<int>& shape) {
        return x >= shape.x1 && x <= shape.x2 && y >= shape.y1 && y <= shape.y2;
    });
}

void FMAIN_SNIPA_REGION_LIST::add_region(int region, const std::vector<KTL::BBOX_2D<int>>& shapes,
                                         bool floating) {
    m_regions.insert_or_assign(region, ENTRY{FMAIN_SNIPA_REGION(shapes), floating});
}

bool FMAIN_SNIPA_REGION_LIST::is_floating(int region) const {
    const auto found = m_regions.find(region);
    return found == m_regions.end() || found->second.is_floating;
}

const FMAIN_SNIPA_REGION* FMAIN_SNIPA_REGION_LIST::get_xr(int region) const {
    const auto found = m_regions.find(region);
    return found == m_regions.end() ? nullptr : &found->second.region;
}
