/*
 * Restricts the duplicator m_mdup to registers that ok_rdup() accepts. The constructor configures
 * it, visit_driver() filters each driver and hands accepted ones on, and generate_solutions()
 * forwards its arguments unchanged.
 */
#include "fitter/kora/h/kora_rdup.h"

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"

namespace {

// Both switches are read once, at static initialization, while the distance threshold is read for
// each new object.
const bool s_kora_rdup_any = cfg_is_on("kora_rdup_any", true);
const bool s_kora_rdup_ignore_dont_touch = cfg_is_on("kora_rdup_ignore_dont_touch", false);

}  // namespace

KORA_RDUP::KORA_RDUP(int mode) : m_mdup(mode, /*verbose=*/false) {
    m_mdup.m_dup_dist_threshold = cfg_get_int_value("kora_rdup_dist_threshold", 8);
    m_mdup.m_ignore_dont_touch = get_ignore_dont_touch();
    m_mdup.m_rdup = true;
}

bool KORA_RDUP::get_dup_any() {
    return s_kora_rdup_any;
}

bool KORA_RDUP::get_ignore_dont_touch() {
    return s_kora_rdup_ignore_dont_touch;
}

std::unique_ptr<KORA_APPLY_DRIVER> KORA_RDUP::visit_driver(KORA_APPLY* apply, CDB_ATOM_OTERM* oterm,
                                                           CDB_ATOM_ITERM* crit) {
    // A refused driver yields null, and m_mdup never sees it.
    return ok_rdup(oterm) ? m_mdup.visit_driver(apply, oterm, crit) : nullptr;
}

void KORA_RDUP::generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) {
    m_mdup.generate_solutions(apply, driver, out);
}

bool KORA_RDUP::ok_rdup(CDB_ATOM_OTERM* oterm) {
    // drives_memory() is asked only when the switch for any register is off.
    return oterm->get_my_node()->is_ff() && (get_dup_any() || KORA_DUP_UTIL::drives_memory(oterm));
}
