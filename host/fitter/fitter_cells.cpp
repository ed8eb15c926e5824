#include "host/fitter/fitter_cells.h"

#include "host/fitter/fitter_labmgr.h"

bool fitter_add_to_lab(FITTER_LABMGR& lab_mgr, int lab, LBLK_TX_ON_ATOMS new_atoms) {
    const std::vector<CDB_ATOM_NODE*>& slots = lab_mgr.get_lab_slots(lab);
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
        if (slots[slot]) new_atoms.place(slot, slots[slot]);
    }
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
