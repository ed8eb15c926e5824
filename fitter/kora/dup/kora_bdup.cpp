/*
 * Proposes a single solution for a combinational cell whose driven inputs all come from registers.
 * The screening happens when a driver is visited, where null turns it down; generating the
 * solution does not repeat the test.
 */
#include "fitter/kora/h/kora_bdup.h"

#include <algorithm>

#include "fitter/kora/dup/kora_bdup_soln.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"

KORA_BDUP::KORA_BDUP() = default;

std::unique_ptr<KORA_APPLY_DRIVER> KORA_BDUP::visit_driver(KORA_APPLY*, CDB_ATOM_OTERM* oterm,
                                                           CDB_ATOM_ITERM* iterm) {
    return ok_bdup(oterm, iterm) ? std::make_unique<KORA_APPLY_DRIVER>() : nullptr;
}

void KORA_BDUP::generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS& out) {
    out.push_back(std::make_unique<KORA_BDUP_SOLN>());
}

bool KORA_BDUP::ok_bdup(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) {
    if (!oterm || !iterm || !oterm->get_my_node()->is_lcell_comb()) return false;
    return std::ranges::all_of(oterm->get_my_node()->iterms(), [](const CDB_ATOM_ITERM* input) {
        const CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::FLAT);
        // Undriven inputs pass, and so does a cell without inputs.
        return !source || source->get_my_node()->is_ff();
    });
}
