/*
 * Offers a pin roll as a solution for a driver that is a combinational cell, or rolls a given atom
 * at once. A solution borrows the roller's m_roll and the map inside `apply`, so both must outlive
 * it.
 */
#include "fitter/kora/h/kora_roller.h"

#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/roll/kora_roll2.h"
#include "fitter/kora/roll/kora_roll_soln.h"

namespace {

const bool s_kora_roll_verify = cfg_is_on("kora_roll_verify", false);
const int s_kora_roll_verbose = cfg_get_int_value("kora_roll_verbose", 0);

}  // namespace

KORA_ROLLER::KORA_ROLLER()
    : m_roll(std::make_unique<KORA_ROLL2>(s_kora_roll_verbose)), m_verify(s_kora_roll_verify) {}

KORA_ROLLER::~KORA_ROLLER() = default;

bool KORA_ROLLER::ok_roll(const CDB_ATOM_NODE* atom) {
    return atom && atom->is_lcell_comb();
}

void KORA_ROLLER::generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) {
    if (!ok_roll(driver->m_oterm->get_my_node())) return;
    out.push_back(std::make_unique<KORA_ROLL_SOLN>(m_roll.get(), &apply->m_wns_map, m_verify));
}

// Uses a roll object of its own and the design's current map, skips verification, and returns 0
// whether or not a pin changed.
int KORA_ROLLER::do_roll(CDB_ATOM_NODE* atom) {
    if (ok_roll(atom)) KORA_ROLL2(/*verbose=*/0).do_roll(atom, KORA_DESIGN::Get()->m_tdb_api->get_wns_map());
    return 0;
}
