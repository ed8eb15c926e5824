/*
 * Collects the ids of edited atoms and later hands them to one U2B2 pass. Noting an atom also
 * marks its netlist as modified for timing at once; the pass doesn't run if nothing was noted.
 */
#include "fitter/kora/h/kora_changed_atoms.h"

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/timing/pti.h"

void KORA_CHANGED_ATOMS::note(const CDB_ATOM_NODE* atom) {
    tdc_get_atom_netlist_taint_manager()->indicate_that_atom_netlist_is_modified(atom->get_id());
    m_ids.insert(atom->get_id());
}

void KORA_CHANGED_ATOMS::run_full_u2b2() const {
    if (m_ids.empty()) return;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (!design->m_tdb_api->m_use_tdc_taint) design->m_tdb_api->set_preserve_tainting(true);
    U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
    args.only_listed = true;
    for (const auto& entry : m_ids) args.atom_ids.insert(entry.key);
    U2B2_DIRECTOR().work(design->m_chip_db_entry, args);
}
