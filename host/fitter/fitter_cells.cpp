/*
 * Moves cells in and out of LAB slots for the placer's steps. fitter_add_to_lab puts the question
 * to a LBLK_LAB of its own and touches the LAB manager only after a yes, so a refusal leaves the
 * LAB as it was. FITTER_SEATS reads the seats when it is built, so build it before the cells move.
 */
#include "host/fitter/fitter_cells.h"

#include "host/atoms/cut.h"
#include "host/fitter/fitter_labmgr.h"

bool fitter_stays_in_lab(const CDB_ATOM_NODE* atom) {
    return atom->is_lutram() || (atom->is_lcell_comb() && CUT_LCELL_UTIL::is_arithmetic(atom));
}

FITTER_SEATS::FITTER_SEATS(FITTER_LABMGR& lab_mgr, FITTER_CELLS cells) : m_lab_mgr(lab_mgr) {
    for (CDB_ATOM_NODE* cell : cells) {
        if (!cell) continue;
        SEAT& seat = m_seats.emplace_back(cell);
        seat.lab = lab_mgr.get_atom_lab(cell, &seat.ale, &seat.frag);
    }
}

void FITTER_SEATS::vacate() const {
    for (const SEAT& seat : m_seats) m_lab_mgr.remove_atom_from_lab(seat.cell);
}

void FITTER_SEATS::restore() const {
    // All cells leave first, since one of them may now sit in the slot that another gets back.
    vacate();
    for (const SEAT& seat : m_seats) m_lab_mgr.add_atom_to_slot(seat.cell, seat.lab, seat.ale, seat.frag);
}

bool fitter_add_to_lab(FITTER_LABMGR& lab_mgr, int lab, LBLK_TX_ON_ATOMS new_atoms) {
    const std::vector<CDB_ATOM_NODE*>& slots = lab_mgr.get_lab_slots(lab);
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
        if (slots[slot]) new_atoms.place(slot, slots[slot]);
    }
    // This copy starts empty, so the LAB's own atoms are in the question too, each at its present
    // slot.
    LBLK_LAB checked;
    if (!checked.apply(new_atoms, FITTER_MAY_PLACE)) return false;
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
        CDB_ATOM_NODE* atom = checked.get_atoms()[slot];
        if (atom != slots[slot])
            lab_mgr.add_atom_to_slot(atom, lab, slot / LBLK_FRAGS_PER_ALE, slot % LBLK_FRAGS_PER_ALE);
    }
    return true;
}

bool fitter_add_to_lab(FITTER_LABMGR& lab_mgr, int lab, FITTER_CELLS cells) {
    LBLK_TX_ON_ATOMS new_atoms;
    for (CDB_ATOM_NODE* atom : cells) new_atoms.add_loose(atom);
    return fitter_add_to_lab(lab_mgr, lab, std::move(new_atoms));
}
