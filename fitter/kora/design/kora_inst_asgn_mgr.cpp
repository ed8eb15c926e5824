/*
 * Decides whether an operation may touch an output terminal, based on a yes-or-no option that can
 * be set globally and overridden per instance. The constructor loads the flags of the netlist's
 * outputs into a hash map, and the queries test them against a flag mask. If no instance differs
 * from the global value, the map is dropped and queries pass without a lookup.
 */
#include "fitter/kora/h/kora_inst_asgn_mgr.h"

#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_env.h"

// Identifies an output by atom id and port rather than by pointer, so equal keys mean the same
// port of the same atom.
KORA_CANONICAL_OTERM::KORA_CANONICAL_OTERM(const CDB_ATOM_OTERM* oterm)
    : atom_id(oterm->get_my_node()->get_id()),
      port_type(oterm->get_any_usage_as()),
      port_index(oterm->get_port_index()) {}

KORA_INST_ASGN_MGR::KORA_INST_ASGN_MGR()
    : m_cmp(FITCC_ENV::s_env->get_cmp()),
      m_enabled(!cfg_is_on("velk_disable_velk_instance_assignments", false)) {
    CDB_CHIP_DB_ENTRY* entry = FITCC_ENV::s_env->get_chip_db_entry();
    m_atom_netlist = entry ? entry->get_atom_netlist() : nullptr;
    kora_require(m_atom_netlist, "m_atom_netlist");
    init();
}

void KORA_INST_ASGN_MGR::init() {
    if (!m_enabled) return;
    m_hash_map.clear(false, false);
    m_flag_mask = {};
    m_instance_assignment_on = {};
    m_default_flags.set(KORA_INSTANCE_ASSIGNMENT_VELK, get_csf_option_bool(ACF_VARIABLE_FROM_VELK_INST_ASGN));

    // Set before the loop because add_oterm does nothing while it is false; taken back below if no
    // output differs.
    m_has_instance_assignments = true;
    bool differs = false;
    for (CDB_ATOM_NODE* node : m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        for (CDB_ATOM_OTERM* oterm : node->oterms()) differs |= add_oterm(oterm);
    }
    if (differs) return;
    m_has_instance_assignments = false;
    m_hash_map.clear(false, false);
}

bool KORA_INST_ASGN_MGR::add_oterm(CDB_ATOM_OTERM* oterm) {
    if (!m_has_instance_assignments) return false;
    FLAGS& flags = m_hash_map[KORA_CANONICAL_OTERM(oterm)];
    flags = m_default_flags;
    const auto* option = HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(
        oterm->get_instance_name(), ACF_VARIABLE_FROM_VELK_INST_ASGN, true);
    // True is reserved for a real override: an option that repeats the global value does not
    // count.
    if (!option || option->get_value() == flags.test(KORA_INSTANCE_ASSIGNMENT_VELK)) return false;
    flags.set(KORA_INSTANCE_ASSIGNMENT_VELK, option->get_value());
    if (option->get_value()) m_instance_assignment_on.set(KORA_INSTANCE_ASSIGNMENT_VELK, true);
    return true;
}

bool KORA_INST_ASGN_MGR::is_operation_allowed(CDB_ATOM_OTERM* oterm) {
    if (!m_has_instance_assignments || m_flag_mask.empty()) return true;
    const KORA_CANONICAL_OTERM key(oterm);
    // Outputs that were not there when init ran are entered on their first query.
    if (!m_hash_map.find(key)) add_oterm(oterm);
    return m_hash_map[key].intersects(m_flag_mask);
}

// One refused output refuses the atom; an atom without outputs is allowed.
bool KORA_INST_ASGN_MGR::is_operation_allowed(CDB_ATOM_NODE* node) {
    for (CDB_ATOM_OTERM* oterm : node->oterms()) {
        if (!is_operation_allowed(oterm)) return false;
    }
    return true;
}

bool KORA_INST_ASGN_MGR::get_csf_option_bool(ACF_VARIABLE_TYPE_ENUM id) const {
    const auto* option =
        HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(m_cmp->get_global_options(), id, true);
    return option && option->get_value();
}
