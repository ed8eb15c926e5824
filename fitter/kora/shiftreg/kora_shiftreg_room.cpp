#include "fitter/kora/shiftreg/kora_shiftreg_room.h"

#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/lblk_lab.h"

KORA_SHIFTREG_ROOM::KORA_SHIFTREG_ROOM() {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const FITCC_DEVICE* device = design->m_fitcc_env->get_device();
    m_nx = device->get_nx();
    m_ny = device->get_ny();
    for (int x = 0; x < m_nx; ++x) {
        for (int y = 0; y < m_ny; ++y) {
            const bool is_site = device->get_physical_location_type(x, y, 0) == DEV_LOCATION_LUTRAM_LAB;
            m_total += m_room.emplace_back(is_site ? LBLK_LUTS_PER_LAB : 0);
        }
    }
    for (const CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_lutram()) take(kora_get_grid_point(atom).value_or(KORA_GRID_POINT{}), 1);
    }
}

int KORA_SHIFTREG_ROOM::get_room(CDB_ATOM_NODE* like) const {
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    if (!KORA_DESIGN::Get()->get_atom_location_constraint(like, &x1, &y1, &x2, &y2)) return m_total;
    int room = 0;
    for (int x = std::max(x1, 0); x <= std::min(x2, m_nx - 1); ++x) {
        for (int y = std::max(y1, 0); y <= std::min(y2, m_ny - 1); ++y) {
            if (kora_may_be_at(like, {x, y})) room += m_room[x * m_ny + y];
        }
    }
    return std::min(room, m_total);
}

void KORA_SHIFTREG_ROOM::take(KORA_GRID_POINT point, int atoms) {
    m_room[std::clamp(point.x, 0, m_nx - 1) * m_ny + std::clamp(point.y, 0, m_ny - 1)] -= atoms;
    m_total -= atoms;
}
