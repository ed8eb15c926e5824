/*
 * Keeps a count of LUTRAM, LUT and register cells for each grid point and for the whole device,
 * and tells from it whether more LUTRAM still fits. The constructor counts the sites and then the
 * atoms of the design; later builds are added through take. can_take tests the device first and
 * then, if the atom has a location constraint, the points inside it.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_room.h"

#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/lblk_lab.h"

namespace {

// What a LAB can be counted on for: its lines and control signals seldom let it be filled.
constexpr int LIKELY_LUTS_PER_LAB = LBLK_ALES_PER_LAB;
constexpr int LIKELY_REGISTERS_PER_LAB = LBLK_REGISTERS_PER_LAB * 3 / 4;

const FITCC_DEVICE& get_device() {
    return *KORA_DESIGN::Get()->m_fitcc_env->get_device();
}

bool is_lutram_site(int x, int y) {
    return get_device().get_physical_location_type(x, y, 0) == DEV_LOCATION_LUTRAM_LAB;
}

int count_labs(int cells, int per_lab) {
    return (cells + per_lab - 1) / per_lab;
}

// LUTs and registers share LABs, so the kind that needs more of them decides, and the two aren't
// added up.
int count_logic_labs(const KORA_SHIFTREG_ROOM::CELLS& cells, int registers_per_lab) {
    return std::max(count_labs(cells.luts, LIKELY_LUTS_PER_LAB),
                    count_labs(cells.registers, registers_per_lab));
}

}  // namespace

KORA_SHIFTREG_ROOM::CELLS& KORA_SHIFTREG_ROOM::CELLS::operator+=(const CELLS& more) {
    return *this = {lutrams + more.lutrams, luts + more.luts, registers + more.registers};
}

KORA_SHIFTREG_ROOM::KORA_SHIFTREG_ROOM()
    : m_nx(get_device().get_nx()), m_ny(get_device().get_ny()), m_cells(size_t(m_nx) * m_ny) {
    // Done before any atom is counted, as add_point also adds the cells of a point: run later, it
    // would count those twice.
    for (int x = 0; x < m_nx; ++x) {
        for (int y = 0; y < m_ny; ++y) add_point(x, y, m_device);
    }
    for (const CDB_ATOM_NODE* atom : KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // An atom without a grid point goes to the default one, clamped into the grid, so that the
        // device totals still hold it.
        take(kora_get_grid_point(atom).value_or(KORA_GRID_POINT{}),
             {atom->is_lutram(), atom->is_lcell_comb(), atom->is_ff()});
    }
}

bool KORA_SHIFTREG_ROOM::can_take(CDB_ATOM_NODE* like, const CELLS& more) const {
    if (!m_device.can_take(more)) return false;
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    if (!KORA_DESIGN::Get()->get_atom_location_constraint(like, &x1, &y1, &x2, &y2)) return true;
    AREA region;
    for (int x = std::max(x1, 0); x <= std::min(x2, m_nx - 1); ++x) {
        for (int y = std::max(y1, 0); y <= std::min(y2, m_ny - 1); ++y) {
            if (kora_may_be_at(like, {x, y})) add_point(x, y, region);
        }
    }
    return region.can_take(more);
}

void KORA_SHIFTREG_ROOM::add_point(int x, int y, AREA& area) const {
    const CELLS& cells = m_cells[x * m_ny + y];
    area.labs += get_device().is_lab(x, y);
    area.lutram_sites += is_lutram_site(x, y);
    area.lutram_labs += count_labs(cells.lutrams, LBLK_LUTS_PER_LAB);
    area.cells += cells;
}

// LUTRAM takes whole LABs from logic. Either the logic is likely to fit into the rest, or it gives up more LABs
// than that, rounding and all.
bool KORA_SHIFTREG_ROOM::AREA::can_take(const CELLS& more) const {
    CELLS after = cells;
    after += more;
    if (after.lutrams > lutram_sites * LBLK_LUTS_PER_LAB) return false;
    const int taken = count_labs(more.lutrams, LBLK_LUTS_PER_LAB);
    // lutram_labs is rounded up for each point and may exceed the sites there are, hence the
    // limit. With 100 LABs, 40 sites, 10 LABs of LUTRAM and 2 more taken, 88 are left. If the
    // logic is likely to need 90, it has to free at least 3.
    const int left = labs - std::min(lutram_labs + taken, lutram_sites);
    const int freed =
        count_logic_labs(cells, LBLK_REGISTERS_PER_LAB) - count_logic_labs(after, LBLK_REGISTERS_PER_LAB);
    return count_logic_labs(after, LIKELY_REGISTERS_PER_LAB) <= left || freed > taken;
}

void KORA_SHIFTREG_ROOM::take(KORA_GRID_POINT point, const CELLS& cells) {
    CELLS& here = m_cells[std::clamp(point.x, 0, m_nx - 1) * m_ny + std::clamp(point.y, 0, m_ny - 1)];
    // Swaps the point's old rounded share for the new one, as LUTRAM cells that fit into a LAB
    // already counted must add nothing.
    m_device.lutram_labs -= count_labs(here.lutrams, LBLK_LUTS_PER_LAB);
    here += cells;
    m_device.lutram_labs += count_labs(here.lutrams, LBLK_LUTS_PER_LAB);
    m_device.cells += cells;
}
