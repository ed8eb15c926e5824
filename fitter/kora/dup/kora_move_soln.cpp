/*
 * Places one or two atoms at a single chosen location. The constructor fixes the atom list,
 * implement() undoes their packing and then sets the location, and commit() puts the same atoms on
 * the bump blacklist.
 */
#include "fitter/kora/dup/kora_move_soln.h"

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_require.h"

KORA_MOVE_SOLN::KORA_MOVE_SOLN(CDB_ATOM_OTERM* driver, CDB_ATOM_OTERM* partner, const KORA_LOC_SOLN& loc,
                               const KORA_LOC_EVAL& eval, bool verbose)
    : m_atoms{driver->get_my_node()}, m_loc(loc) {
    if (partner) {
        m_atoms.push_back(partner->get_my_node());
    } else if (verbose) {
        // A set m_eval is what makes implement() run the check.
        m_eval = eval;
    }
}

bool KORA_MOVE_SOLN::implement() {
    KORA_AMU* amu = KORA_AMU::Get();
    // Packing is broken up in a loop of its own, so neither atom is placed while the other is
    // still packed.
    for (CDB_ATOM_NODE* atom : m_atoms) amu->break_up_slm(atom, /*fix_this=*/true, /*fix_partner=*/true);
    for (CDB_ATOM_NODE* atom : m_atoms) {
        amu->set_location(atom, m_loc.lab, float(m_loc.x), float(m_loc.y), /*anno=*/true);
    }
    if (m_eval) m_eval->check(m_atoms[0]);
    return true;
}

void KORA_MOVE_SOLN::commit() {
    for (CDB_ATOM_NODE* atom : m_atoms) m_apply->add_to_bump_blacklist(atom);
}
