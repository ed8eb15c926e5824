/*
 * Seats cells in chosen LAB slots, starts the engine on the design, and later compares the result
 * with the start. Each cell maker ends in put, which records the seat that later slot searches
 * avoid. Cells have to be made before begin to count in the comparison, since it captures circuit
 * and placement just before it opens the session. Moves by bring or the engine do not update the
 * recorded seats.
 */
#include "tests/fitter/kora/support/kora_lab_scene.h"

#include <algorithm>
#include <bit>

KORA_LAB_SCENE::KORA_LAB_SCENE(int period, DEV_FAMILY_ENUM family)
    : d(family), clock(d.clock("clk", period)) {
    d.set_grid(30, 30);
}

CDB_ATOM_NODE* KORA_LAB_SCENE::lut(POINT at, const ATOM_BUS& inputs, int slot) {
    // The row is cut to the inputs in use, so the pattern repeats over all 64 bits: with two
    // inputs, rows 1 and 2 of every four are set, which gives 0x6666666666666666.
    unsigned long long parity = 0;
    for (unsigned row = 0; row < 64; ++row) {
        parity |= (std::popcount(row % (1u << inputs.size())) & 1ull) << row;
    }
    if (slot == ANY_SLOT) slot = find_free_slot(at, 0, LBLK_FRAGS_PER_ALE);
    return put(d.lut("lut" + std::to_string(m_cells.size()), parity, inputs), at, slot);
}

CDB_ATOM_NODE* KORA_LAB_SCENE::ff(POINT at, ATOM_SIGNAL data, int slot, ATOM_CONTROLS controls) {
    if (controls.clock.is_open()) controls.clock = clock;
    if (data.is_open()) data = pins(0, 1)[0];
    if (slot == ANY_SLOT) slot = find_free_slot(at, 1, LBLK_FRAGS_PER_ALE / 2);
    return put(d.reg("ff" + std::to_string(m_cells.size()), data, controls), at, slot);
}

// The LUT must have been seated through put. Its register goes two slots further on, and ff takes
// that slot as given, without a search.
CDB_ATOM_NODE* KORA_LAB_SCENE::packed_ff(CDB_ATOM_NODE* lut) {
    const auto seat = std::ranges::find_if(m_seats, [lut](const auto& entry) { return entry.second == lut; });
    const auto [x, y, slot] = seat->first;
    return ff({x, y}, lut, slot + 2);
}

ATOM_BUS KORA_LAB_SCENE::pins(int first, int count) {
    while (int(m_pins.size()) < first + count)
        m_pins.push_back(d.input("in" + std::to_string(m_pins.size())));
    return ATOM_BUS(m_pins.begin() + first, m_pins.begin() + first + count);
}

std::vector<CDB_ATOM_NODE*> KORA_LAB_SCENE::fill_with_luts(POINT at) {
    std::vector<CDB_ATOM_NODE*> luts;
    // Ends because each lut call fills the slot just found. The half-ALE step also reaches
    // positions that lut passes over when it picks a slot itself.
    for (int slot; (slot = find_free_slot(at, 0, LBLK_FRAGS_PER_ALE / 2)) != -1;) {
        luts.push_back(lut(at, pins(0, 1), slot));
    }
    return luts;
}

CDB_ATOM_NODE* KORA_LAB_SCENE::put(CDB_ATOM_NODE* cell, POINT at, int slot) {
    d.put(cell, at.x, at.y, slot);
    m_seats[{at.x, at.y, slot}] = cell;
    m_cells.push_back(cell);
    return cell;
}

int KORA_LAB_SCENE::find_free_slot(POINT at, int first, int step) const {
    for (int slot = first; slot < LBLK_SLOTS_PER_LAB; slot += step) {
        if (!m_seats.contains({at.x, at.y, slot})) return slot;
    }
    return -1;
}

void KORA_LAB_SCENE::begin(KORA_STRATEGY_TYPE stage, const std::vector<POINT>& open_labs) {
    for (CDB_ATOM_NODE* cell : m_cells) {
        if (!cell->has_fanout()) d.output("out" + std::to_string(cell->get_id()), cell);
    }
    d.begin_stage(stage);
    // All LABs are frozen first and the wanted ones reopened after; an empty list leaves the flags
    // as they were.
    for (int lab = 0; lab < labs()->num_labs() && !open_labs.empty(); ++lab)
        labs()->set_lab_modifiable(lab, false);
    for (const POINT at : open_labs) labs()->set_lab_modifiable(lab_at(at), true);
    m_circuit.emplace(d.netlist());
    m_placement.emplace();
    m_session.emplace(stage);
}

int KORA_LAB_SCENE::slot_of(const CDB_ATOM_NODE* atom) {
    int slot = -1;
    labs()->find_atom(atom, &slot);
    return slot;
}

void KORA_LAB_SCENE::bring(CDB_ATOM_NODE* atom, POINT to) {
    m_session->amu()->move_to_lab(atom, lab_at(to), -1, -1);
}

std::string KORA_LAB_SCENE::find_fault() {
    return m_placement->find_fault() + find_difference(*m_circuit, d.netlist(), 20);
}
