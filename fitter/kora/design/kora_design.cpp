/*
 * Creates and destroys the one KORA_DESIGN instance, which gathers the fitter's netlist, LAB
 * manager, device data and settings and owns the timing API and the instance assignment manager.
 * Init builds it for a stage, and the constructor reads the host's pointers before it makes the
 * parts that depend on them. Delete runs the destructor, which finishes the timing work and may
 * report on clock cycles, before it clears the pointer.
 */
#include "fitter/kora/h/kora_design.h"

#include <algorithm>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_inst_asgn_mgr.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cut.h"
#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/khd.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/snapbuild_op.h"
#include "host/fitter/vpr_facade.h"

namespace {

constexpr int CCYCLE_REPORT_TRAIT = 202;

// Where terminals at the periphery have places of their own: the values of "kora_use_external_ports".
enum { EXTERNAL_PORTS_IN_LABS = 1, EXTERNAL_PORTS_ALWAYS = 2 };

bool design_has_pr_partition() {
    const auto& partitions = KHD_ROOT::get()->get_partition_model("")->get_partitions();
    return std::any_of(partitions.begin(), partitions.end(),
                       [](const KHD_PARTITION* p) { return p->is_pr(); });
}

}  // namespace

KORA_DESIGN* KORA_DESIGN::s_instance = nullptr;

void KORA_DESIGN::Init(KORA_STRATEGY_TYPE stage) {
    // A second call keeps the first instance, even for another stage; Delete must run before a new
    // stage can take effect.
    if (!s_instance) s_instance = new KORA_DESIGN(stage);
}

void KORA_DESIGN::Delete() {
    // The pointer stays until the end: the timing gateway's last work still asks the view.
    delete s_instance;
    s_instance = nullptr;
}

KORA_DESIGN::KORA_DESIGN(KORA_STRATEGY_TYPE stage)
    : m_strategy(stage),
      m_disable_retime_in_pr(cfg_is_on("kora_disable_retime_in_pr", true)),
      m_ccycle_hybrid_retiming(cfg_is_on("kora_rtm_enable_ccycle_hybrid_retiming", false)) {
    m_vpr_facade = FMAIN_ENV::get_vpr_facade();
    m_fitcc_env = FITAPI_FITCC::get_ptr_to_fitcc_env();
    if (m_disable_retime_in_pr) kora_msg_debug("KORA retimer is disabled in Partial Reconfiguration");
    m_is_place_fixup = SNAPBUILD_OP::is_recompile_place_fixup_kora();
    m_post_route_full_reroute = cfg_is_on("kora_post_route_full_reroute", true);
    // The lines below dereference both pointers, so this must stay ahead of them.
    kora_require(m_vpr_facade && m_fitcc_env, "m_vpr_facade != NULL && m_fitcc_env != NULL");

    m_fitcc_design = m_fitcc_env->get_design();
    m_chip_db_entry = m_fitcc_env->get_chip_db_entry();
    m_atom_netlist = m_chip_db_entry->get_atom_netlist();
    m_amm = m_fitcc_env->get_algorithm_independent_amu();
    const DEV_FAMILY_ENUM family = get_internal_family_enum();
    m_lut_max_data_ports = CUT_LCELL_UTIL::max_lutmask_inputs(family);
    m_ccycle_report = cfg_is_on("kora_rtm_enable_ccycle_report", true) &&
                      DEV_FAMILY_MANAGER().test_trait_of(family, CCYCLE_REPORT_TRAIT);
    m_lab_mgr = m_vpr_facade->get_lab_mgr();

    // Init stores s_instance only after this constructor returns, so code called from here can't
    // reach the view through it.
    m_tdb_api = new KORA_TDB_API(m_atom_netlist, stage);
    m_inst_asgn_mgr = new KORA_INST_ASGN_MGR();
    // Worked out once, so that is_atom_in_pr_partition can answer at once for a design without
    // such partitions.
    m_has_pr_partition = design_has_pr_partition();

    const int use_external_ports = cfg_get_int_value("kora_use_external_ports", EXTERNAL_PORTS_ALWAYS);
    // The default, 2, turns this on at every stage, 1 turns it on only for KORA_POST_QUENCH, and
    // other values leave it off.
    m_use_external_ports = use_external_ports == EXTERNAL_PORTS_ALWAYS ||
                           (use_external_ports == EXTERNAL_PORTS_IN_LABS && stage == KORA_POST_QUENCH);
    m_place_info = DMGR_UTILITY::get_current_device()->get_die_info()->get_die()->get_place_info();
}

KORA_DESIGN::~KORA_DESIGN() {
    // These two are the objects that the constructor made with new; the other pointers came from
    // the host and are not deleted here.
    delete m_inst_asgn_mgr;
    delete m_tdb_api;  // annotates delays for the last time: LABs and places must still answer
    if (m_ccycle_report) report_ccycle_count_per_domain();
}

DEV_FAMILY_ENUM KORA_DESIGN::get_internal_family_enum() const {
    return m_fitcc_env->get_cmp()->get_family();
}

bool KORA_DESIGN::debug_messages_enabled() {
    return MSG_D::debug_messages_enabled("KORA");
}
