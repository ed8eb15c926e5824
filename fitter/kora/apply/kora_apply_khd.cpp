// The engine's self-test at partition boundaries: do accepted changes gain, and are the others undone?
#include <algorithm>

#include "fitter/kora/apply/kora_apply_pass.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_profile_bin.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"

namespace {

constexpr int MAX_STALLS = 499;

// Looks at local loads only, where a hierarchical atom stands for the boundary itself rather than
// for the logic behind it.
bool feeds_boundary(const CDB_ATOM_OTERM* oterm) {
    for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
        if (cdb_is_hierarchical(load->get_my_node())) return true;
    }
    return false;
}

// The local source stops at the boundary while the flat one looks through it, so the two differ
// just where a connection crosses.
bool is_fed_across_boundary(const CDB_ATOM_NODE* atom) {
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (iterm->get_source(CDB_TRAVERSE::LOCAL) != iterm->get_source(CDB_TRAVERSE::FLAT)) return true;
    }
    return false;
}

}  // namespace

void KORA_APPLY::apply_khd_test(KORA_SOLN_GENERATOR* gen, bool all) {
    load_wns_map();
    const KORA_PROFILE_BIN bin("KORA_APPLY::apply_khd_test");
    kora_msg_debug("Enter apply_khd_test (all = %d)", all);
    const PASS pass(*this, gen, PASS::SINGLE);

    // A sweep ends with the first accepted change, and the next one goes on from there. Atoms that were
    // made meanwhile are looked for when all others have had their turn.
    ATOM_FLAGS marked("marked", m_amu);
    size_t next = 0;
    // The marks outlive a sweep, so each atom is offered once, and a repeated call adds only atoms
    // that are new since. It returns false when no candidate is left to try.
    const auto find_more = [&] {
        for (CDB_ATOM_NODE* atom : m_design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
            if (get_attr(atom, marked)) continue;
            marked.set(atom, 1);
            add_candidate(atom);
        }
        return next < m_cands.size();
    };
    sweep_while_gaining(MAX_STALLS, [&] {
        while (next < m_cands.size() || find_more()) {
            // The position moves on before the test, so the next sweep starts behind the atom that
            // was just accepted. An entry may be null and is then skipped.
            CDB_ATOM_NODE* atom = m_cands[next++].atom;
            if (atom && apply_khd_test_atom(atom, all)) return true;
        }
        return false;
    });
    clear_candidates();
}

// Returns true only for an accepted change. Atoms away from a boundary are passed over unless all
// is set.
bool KORA_APPLY::apply_khd_test_atom(CDB_ATOM_NODE* atom, bool all) {
    if (!atom->is_ble() || !KORA_DESIGN::single_oterm(atom)) return false;
    load_wns_map();
    TDB_NODE* node = nullptr;
    CDB_ATOM_OTERM* oterm = m_tdb->get_critical_oterm(atom, &node, m_wns_map);
    CDB_ATOM_ITERM* iterm = oterm ? m_tdb->get_critical_iterm(node, nullptr, m_wns_map) : nullptr;
    if (!iterm) return false;

    const bool in_boundary = is_fed_across_boundary(atom);
    const bool out_boundary = feeds_boundary(oterm);
    if (!in_boundary && !out_boundary && !all) return false;
    kora_msg_debug("APPLY KHD Atom: %d (%s) (in_boundary = %d, out_boundary = %d)", atom->get_id(),
                   atom->is_ff() ? "ff" : "lut", in_boundary, out_boundary);

    if (!generate_for(oterm, iterm)) {
        kora_msg_debug("APPLY KHD: Visit driver returns empty");
        return false;
    }
    // A driver that was taken may still yield no solutions, so this is a separate case from the
    // one above.
    if (m_solns.empty()) {
        kora_msg_debug("APPLY KHD: Generate solutions returns empty");
        return false;
    }
    const bool accepted = test_first_solution(in_boundary, out_boundary);
    // With finish off, implement leaves out this check, so it is made here, once the trial has
    // ended.
    require_empty_change_tree();
    free_solutions();
    return accepted;
}

// Tests the first solution in the generator's own order, without sorting. The outer trial is
// needed because implement, called with finish off, leaves even a rejected change in place.
bool KORA_APPLY::test_first_solution(bool in_boundary, bool out_boundary) {
    KORA_APPLY_SOLN* soln = m_solns.front().get();
    KORA_TRIAL trial;
    const bool accepted = implement(soln, /*finish=*/false, /*no_check=*/false, /*nested=*/false);
    if (!accepted) trial.go_back();

    load_wns_map();
    const int cost = get_wns_cost();
    // An accepted change is measured against the worst slacks of before, as in check_improved.
    // After an undo the current map is used, since it should match the saved one again.
    const int margin = get_margin(soln->m_iterm, accepted ? m_saved_wns_map : m_wns_map).value_or(INT_MAX);
    if (accepted) {
        // With the local cost unchanged, a margin going from 20 to 25 counts as a gain, and one
        // staying at 20 does so only if the generator allows neutral changes.
        const bool has_gained = get_local_cost(soln->m_iterm) > m_saved_local_cost ||
                                margin > m_saved_margin || (margin == m_saved_margin && m_gen->neutral_ok());
        kora_msg_debug("KHD CHECK %s (%d %d)  wns %d -> %d   local margin %d -> %d",
                       cost >= m_saved_wns_cost && has_gained ? "PASS" : "FAIL", in_boundary, out_boundary,
                       m_saved_wns_cost, cost, m_saved_margin, margin);
        // Left to this function because implement commits only when it finishes the try itself.
        soln->commit();
    } else {
        kora_msg_debug("KHD UNDO %s (%d %d)  wns %d -> %d   local margin %d -> %d",
                       cost == m_saved_wns_cost && margin == m_saved_margin ? "PASS" : "FAIL", in_boundary,
                       out_boundary, m_saved_wns_cost, cost, m_saved_margin, margin);
    }
    trial.keep();
    return accepted;
}
