/*
 * Rolls the lookup table behind the driver's output and, when asked, checks the result against a
 * copy made beforehand. implement() picks the path: a table that may not be touched is still
 * passed to the roll, but without the check.
 */
#include "fitter/kora/roll/kora_roll_soln.h"

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_verify.h"
#include "host/atoms/amm.h"

KORA_ROLL_SOLN::KORA_ROLL_SOLN(KORA_ROLL_API* roll, const TDC_WNS_MAP* wns, bool verify)
    : m_roll(roll), m_wns(wns), m_verify(verify) {}

bool KORA_ROLL_SOLN::implement() {
    CDB_ATOM_NODE* lut = m_oterm->get_my_node();
    const bool verify = m_verify && !KORA_DESIGN::Get()->is_atom_dont_touch(
                                        lut, AMM_OP_MOVE, /*slm_is_dont_touch=*/true, nullptr);
    return verify ? roll_and_verify(lut) : m_roll->do_roll(lut, *m_wns);
}

// The copy is the host's alone: neither the change tree nor timing ever hears of it.
bool KORA_ROLL_SOLN::roll_and_verify(CDB_ATOM_NODE* lut) {
    AMM_ATOM_MOD_UTILITY* host_amu = KORA_DESIGN::Get()->m_amm;
    CDB_ATOM_NODE* copy = nullptr;
    // The copy has to be made before the roll, since the verifier compares it with the table as it
    // is afterwards; it is deleted once the check is done.
    const bool ok = host_amu->duplicate_atom(lut, &copy);
    kora_require(ok && copy, "ok && tmp");
    const bool is_changed = m_roll->do_roll(lut, *m_wns);
    KORA_VERIFY(/*verbose=*/0).verify({copy}, {lut});
    host_amu->delete_atom(copy);
    return is_changed;
}
