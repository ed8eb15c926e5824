#include "fitter/kora/h/kora_grid_point.h"

#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/fitcc_design.h"

std::optional<KORA_GRID_POINT> kora_get_placement(const CDB_ATOM_NODE* atom) {
    KORA_GRID_POINT point;
    if (!atom->get_eplace_location(&point.x, &point.y)) return std::nullopt;
    return point;
}

std::optional<KORA_GRID_POINT> kora_get_grid_point(const CDB_ATOM_NODE* atom) {
    if (const auto placement = kora_get_placement(atom)) return placement;
    KORA_GRID_POINT point;
    KORA_DESIGN::Get()->MapGidToLocation(atom->get_location_index(), &point.x, &point.y);
    if (point.x < 0 || point.y < 0) return std::nullopt;
    return point;
}

bool kora_may_be_at(const CDB_ATOM_NODE* atom, KORA_GRID_POINT point) {
    return KORA_DESIGN::Get()->m_fitcc_design->may_be_at(int(atom->get_id()), point.x, point.y);
}

bool kora_have_same_region(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) {
    const FITCC_DESIGN& constraints = *KORA_DESIGN::Get()->m_fitcc_design;
    return constraints.get_atom_location_constraint(int(a->get_id())) ==
           constraints.get_atom_location_constraint(int(b->get_id()));
}

KORA_GRID_POINT kora_get_nearest_allowed(CDB_ATOM_NODE* atom, KORA_GRID_POINT point) {
    KORA_GRID_POINT low, high;
    if (!KORA_DESIGN::Get()->get_atom_location_constraint(atom, &low.x, &low.y, &high.x, &high.y))
        return point;
    const KORA_GRID_POINT in_bounds = {std::min(std::max(point.x, low.x), high.x),
                                       std::min(std::max(point.y, low.y), high.y)};
    if (kora_may_be_at(atom, in_bounds)) return in_bounds;

    // A region of several rectangles does not fill its bounds, and may reach beyond the grid.
    KORA_GRID_POINT size;
    KORA_DESIGN::Get()->get_nx_and_ny(&size.x, &size.y);
    low = {std::max(low.x, 0), std::max(low.y, 0)};
    high = {std::min(high.x, size.x - 1), std::min(high.y, size.y - 1)};
    std::optional<KORA_GRID_POINT> best;
    for (KORA_GRID_POINT at = low; at.x <= high.x; ++at.x) {
        for (at.y = low.y; at.y <= high.y; ++at.y) {
            if ((!best || at.distance_to(point) < best->distance_to(point)) && kora_may_be_at(atom, at))
                best = at;
        }
    }
    return best.value_or(point);
}

int kora_estimate_delay(KORA_GRID_POINT from, KORA_GRID_POINT to, CDB_ATOM_ITERM* load) {
    return KORA_DESIGN::Get()->m_tdb_api->get_fdi_delay(
        {.x1 = from.x, .y1 = from.y, .x2 = to.x, .y2 = to.y, .iterm = load});
}
