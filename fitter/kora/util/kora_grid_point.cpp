#include "fitter/kora/h/kora_grid_point.h"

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

int kora_estimate_delay(KORA_GRID_POINT from, KORA_GRID_POINT to, CDB_ATOM_ITERM* load) {
    return KORA_DESIGN::Get()->m_tdb_api->get_fdi_delay(
        {.x1 = from.x, .y1 = from.y, .x2 = to.x, .y2 = to.y, .iterm = load});
}
