/*
 * Turns what was recorded about a design (grid, places, slots, regions, locks) into the state in
 * which a fitter stage can start. The first begin_stage builds the fitter, gives cells without a
 * place a point, moves pins and blocks to sites of their kind, then adds the regions and starts
 * timing with the clocks. Stage 8 also gets LABs, from the given slots or from the fitter, and the
 * restrictions on them. Grid and regions are read in that first call alone, so they have to be set
 * before it.
 */
#include <algorithm>
#include <cmath>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/timing/tdc.h"
#include "ktl/msg_internal_error.h"

namespace {

constexpr int MIN_GRID = 20;                  // has a column of every kind
constexpr int CELLS_PER_POINT = 8;            // on a grid that was made to measure
constexpr int COLUMNS_PER_BLOCK_COLUMN = 16;  // one is for RAM, one for DSP blocks
constexpr int COLUMNS_PER_LUTRAM_COLUMN = 4;
constexpr int PINS_PER_SITE = 8;
constexpr int LUTRAMS_PER_LAB = 2 * LBLK_ALES_PER_LAB;

// The free sites of one kind of atom.
class SITES {
public:
    SITES(const FITCC_DEVICE& device, int location_type, int atoms_per_site)
        : m_device(device),
          m_type(location_type),
          m_atoms_per_site(atoms_per_site),
          m_used(size_t(device.get_nx()) * device.get_ny()) {}

    // Moves the atom to the nearest site with room and gives it a slot there.
    void place(CDB_ATOM_NODE* atom) {
        const int x = std::clamp(int(std::lround(atom->get_x())), 0, m_device.get_nx() - 1);
        const int y = std::clamp(int(std::lround(atom->get_y())), 0, m_device.get_ny() - 1);
        // Walks rings of equal Manhattan distance, nearest first. Two grid points are at most nx +
        // ny - 2 apart, so the whole grid has been seen before the error is reported.
        for (int distance = 0; distance < m_device.get_nx() + m_device.get_ny(); ++distance)
            for (int dx = -distance; dx <= distance; ++dx) {
                // At distance 3 and dx -1, dy is 2: the points two rows below and two rows above
                // are tried.
                const int dy = distance - std::abs(dx);
                if (place_at(atom, x + dx, y - dy) || place_at(atom, x + dx, y + dy)) return;
            }
        MSG_INTERNAL_ERROR::report("the grid has a free site for each pin and block", "HOST");
    }

private:
    bool place_at(CDB_ATOM_NODE* atom, int x, int y) {
        // The rings reach beyond the edge of the grid, so the type has to be checked before x and
        // y index m_used.
        if (m_device.get_physical_location_type(x, y, 0) != m_type) return false;
        int& used = m_used[size_t(x) * m_device.get_ny() + y];
        // Below the limit, used * LBLK_SLOTS_PER_LAB / m_atoms_per_site stays under
        // LBLK_SLOTS_PER_LAB; with one atom per site the slot is 0.
        if (used == m_atoms_per_site) return false;
        // Spread over all slots, so that LUTRAM atoms get the LUT positions.
        const int slot = used++ * LBLK_SLOTS_PER_LAB / m_atoms_per_site;
        m_device.get_place_info().place(atom, x, y, slot);
        return true;
    }

    const FITCC_DEVICE& m_device;
    int m_type;
    int m_atoms_per_site;
    // Counts only what this object has placed, so one SITES has to serve all atoms of its kind.
    std::vector<int> m_used;  // by grid point
};

}  // namespace

ATOM_DESIGN::~ATOM_DESIGN() {
    // The fitter and the timing accessories are created together, so m_fitter tells whether there
    // are any to delete.
    if (m_fitter) tdc_delete_accessories();
    m_fitter.reset();
    // Unregisters the entry while the facade can still name its namespace; the members,
    // m_chip_entry among them, are destroyed after this body.
    CDB_CMP_ENTRY::set_chip_db_entry(m_facade->get_namespace(), nullptr);
}

// Without this call, or with nx 0, find_grid_side chooses the size.
void ATOM_DESIGN::set_grid(int nx, int ny) {
    m_nx = nx;
    m_ny = ny;
}

void ATOM_DESIGN::place(CDB_ATOM_NODE* atom, float x, float y) {
    atom->set_placement(x, y);
}

// The slot counts through the whole LAB; fill_labs splits it into an ALE and a position within it.
void ATOM_DESIGN::put(CDB_ATOM_NODE* cell, int x, int y, int slot) {
    place(cell, float(x), float(y));
    m_slots.push_back({cell->get_id(), x, y, slot});
}

void ATOM_DESIGN::confine(const std::vector<CDB_ATOM_NODE*>& cells, int x1, int y1, int x2, int y2) {
    REGION& region = m_regions.emplace_back();
    for (const CDB_ATOM_NODE* cell : cells) region.cells.push_back(cell->get_id());
    region.box = {x1, y1, x2, y2};
}

void ATOM_DESIGN::lock(CDB_ATOM_NODE* cell) {
    m_locked_cells.push_back(cell->get_id());
}

void ATOM_DESIGN::freeze_lab_of(CDB_ATOM_NODE* cell) {
    m_cells_in_frozen_labs.push_back(cell->get_id());
}

void ATOM_DESIGN::begin_stage(KORA_STRATEGY_TYPE stage) {
    // Has to be read before the set-up, which creates m_fitter.
    const bool is_first = !m_fitter;
    if (is_first) set_up_fitter_and_timing();
    if (stage == KORA_PRE_APL_BLE) m_fitter->save_ble_points();
    // A design that starts at this stage keeps the places it was given; one that comes from an
    // earlier stage is placed here.
    if (stage == KORA_POST_APL_BLE && !is_first) m_fitter->place_ble();
    if (stage != KORA_POST_QUENCH) return;
    if (!m_slots.empty())
        fill_labs();
    else if (!m_fitter->build_labs())
        MSG_INTERNAL_ERROR::report("the LABs have room for all cells", "HOST");
    // Comes last because locks and frozen LABs refer to cells that already sit in a LAB.
    restrict_labs();
}

void ATOM_DESIGN::set_up_fitter_and_timing() {
    // The size has to be final here: the fitter is built with it, and place_cells and fill_labs
    // walk the grid by it.
    if (!m_nx) m_nx = m_ny = find_grid_side();
    m_fitter = std::make_unique<FITTER_HOST>(m_facade.get(), m_utility.get(), m_nx, m_ny);
    place_cells();
    place_pins_and_blocks();
    apply_regions();
    tdc_create_accessories(m_netlist.get(), m_facade.get());
    for (const CLOCK& clock : m_clocks)
        tdc_get_clock_util()->create_clock(clock.name, clock.period, clock.source);
}

// Of a square grid that reaches all given places and has room for each kind of atom.
int ATOM_DESIGN::find_grid_side() const {
    int side = MIN_GRID, atoms = 0, pins = 0, rams = 0, dsps = 0, lutrams = 0;
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // A cell at x 30 asks for side 32, which leaves one more column beyond it.
        side = std::max({side, int(atom->get_x()) + 2, int(atom->get_y()) + 2});
        ++atoms;
        pins += atom->is_pin();
        rams += atom->is_ram();
        dsps += atom->is_mac();
        lutrams += atom->is_lutram();
    }
    // Takes the side without its two border lines. Blocks get whole columns only: 40 RAMs don't
    // fit with 31 inside (31 / 16 * 31 = 31) but do with 32 (2 * 32 = 64), so the side becomes 34.
    const auto has_room = [&](int inside) {
        return atoms <= inside * inside * CELLS_PER_POINT && pins <= 4 * inside * PINS_PER_SITE &&
               std::max(rams, dsps) <= inside / COLUMNS_PER_BLOCK_COLUMN * inside &&
               lutrams <= inside / COLUMNS_PER_LUTRAM_COLUMN * inside * LUTRAMS_PER_LAB;
    };
    while (!has_room(side - 2)) ++side;
    return side;
}

// Cells without a place get one each, row by row; a register gets that of a LUT which works for it alone.
void ATOM_DESIGN::place_cells() {
    const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
    int x = 0, y = 1;
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // A negative x marks an atom that has no place yet.
        if (!atom->is_ble() || atom->get_x() >= 0) continue;
        if (atom->is_ff()) {
            const CDB_ATOM_ITERM* data_in = atom->get_input_term_by_type(DB_DATAIN);
            CDB_ATOM_OTERM* data = data_in ? data_in->get_source(CDB_TRAVERSE::FLAT) : nullptr;
            CDB_ATOM_NODE* lut = data && data->has_fanout_exactly(1) ? data->get_my_node() : nullptr;
            // The LUT must have its place already. If it comes later in the netlist, the register
            // takes a point of its own.
            if (lut && lut->is_lcell_comb() && lut->get_x() >= 0) {
                atom->set_placement(lut->get_x(), lut->get_y());
                continue;
            }
        }
        do {
            // x runs from 1 to m_nx - 1 and y from 1 to m_ny - 2. After the last row the walk
            // returns to row 1, so a point can receive several cells.
            if (++x == m_nx) x = 1, y = y % (m_ny - 2) + 1;
        } while (!device->is_lab(x, y));
        atom->set_placement(float(x), float(y));
    }
}

// Pins and blocks without a place start where the search for a site begins: in the corner.
void ATOM_DESIGN::place_pins_and_blocks() {
    const FITCC_DEVICE& device = *FITCC_ENV::s_env->get_device();
    // These live through the whole loop, since they remember which sites are full. Atoms that come
    // first in the netlist get the nearer sites.
    SITES pins(device, DEV_LOCATION_PIN, PINS_PER_SITE);
    SITES rams(device, DEV_LOCATION_RAM, 1);
    SITES dsps(device, DEV_LOCATION_DSP, 1);
    SITES lutrams(device, DEV_LOCATION_LUTRAM_LAB, LUTRAMS_PER_LAB);
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_pin()) pins.place(atom);
        if (atom->is_ram()) rams.place(atom);
        if (atom->is_mac()) dsps.place(atom);
        if (atom->is_lutram()) lutrams.place(atom);
    }
}

void ATOM_DESIGN::apply_regions() {
    // The index serves as region id and ties the constraint of each cell to its rectangle.
    for (int id = 0; id < int(m_regions.size()); ++id) {
        FITCC_ENV::s_env->get_snipa_region_list()->add_region(id, {m_regions[id].box}, false);
        const FMAIN_LOCATION_CONSTRAINT lock(FMAIN_FLOATING_CONSTRAINT(id), FMAIN_REGION_LOCK);
        for (const unsigned cell : m_regions[id].cells)
            FITCC_ENV::s_env->get_design()->add_atom_location_constraint(int(cell), lock, FMAIN_REGION_LOCK);
    }
}

void ATOM_DESIGN::restrict_labs() {
    FITTER_LABMGR* labs = m_fitter->get_lab_mgr();
    // An atom that an earlier stage removed is no longer found by its id and is skipped, here and
    // below.
    for (const unsigned id : m_locked_cells)
        if (CDB_ATOM_NODE* cell = m_netlist->find_atom(id)) labs->set_locked_atom(cell, true);
    for (const unsigned id : m_cells_in_frozen_labs)
        if (CDB_ATOM_NODE* cell = m_netlist->find_atom(id))
            labs->set_lab_modifiable(labs->get_atom_lab(cell, nullptr, nullptr), false);
}

// One LAB at every grid point of a LAB type, holding the cells that were put there.
void ATOM_DESIGN::fill_labs() {
    const FITCC_DEVICE* device = FITCC_ENV::s_env->get_device();
    FITTER_LABMGR* labs = m_fitter->get_lab_mgr();
    std::vector<std::pair<int, int>> points;
    for (int x = 0; x < m_nx; ++x)
        for (int y = 0; y < m_ny; ++y)
            if (device->is_lab(x, y)) points.push_back({x, y});
    // Points without cells get an empty LAB too. The database is sized first, then each LAB
    // receives its location, because the cells below look up their LAB by location.
    labs->create_lab_database(int(points.size()));
    for (size_t lab = 0; lab < points.size(); ++lab)
        labs->set_lab_location(int(lab), float(points[lab].first), float(points[lab].second), 0);
    for (const SLOT& slot : m_slots) {
        CDB_ATOM_NODE* cell = m_netlist->find_atom(slot.cell);
        if (!cell) continue;
        const int lab = labs->fetch_lab_id_at_location(float(slot.x), float(slot.y), 0);
        const int frags = labs->num_frags_per_ale();
        // With 2 frags per ALE, slot 5 is ALE 2, frag 1.
        labs->add_atom_to_slot(cell, lab, slot.slot / frags, slot.slot % frags);
        // The set-up has already moved LUTRAM atoms to sites of its own choice, so the requested
        // one is set again here.
        if (cell->is_lutram())
            device->get_place_info().place(cell, slot.x, slot.y, slot.slot);
        else
            cell->set_placement(float(slot.x), float(slot.y));
    }
    m_fitter->annotate_delays();
}
