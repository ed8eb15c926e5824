/*
 * Owns the fitter's parts for one design and publishes them through the global pointers by which
 * other code finds them. The placer's steps share the parts: save_ble_points notes the points and
 * may mark the places provisional, place_ble gives the points back and ends that state, and
 * build_labs turns points into LABs. Each step finishes moving cells before it has the delays
 * written, because these are computed from the placement.
 */
#include "host/fitter/fitter_host.h"

#include <optional>

#include "host/common/cmp.h"
#include "host/common/khd.h"
#include "host/common/msg.h"
#include "host/fitter/a2c.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_crossings.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_ble_points.h"
#include "host/fitter/fitter_lab_builder.h"
#include "host/fitter/fitter_lab_repair.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_places.h"
#include "host/fitter/fitter_vpr_facade.h"
#include "host/fitter/snapbuild_op.h"
#include "host/timing/tdc.h"

namespace {

FITTER_HOST* s_host = nullptr;

CDB_CHIP_DB_ENTRY* get_chip_db_entry(CMP_FACADE* cmp) {
    return CDB_CMP_ENTRY::get_db_entries(cmp->get_namespace())->get_chip_db_entry();
}

}  // namespace

// Built in this order: later parts ask earlier ones.
struct FITTER_HOST::PARTS {
    PARTS(CMP_FACADE* cmp, AMM_ATOM_MOD_UTILITY* amu, int nx, int ny)
        : device(nx, ny),
          design(amu),
          crossings(get_chip_db_entry(cmp)->get_atom_netlist(), amu),
          lab_mgr(amu),
          vpr_facade(&lab_mgr, PTI_DEM::get_instance(cmp, 0), &device.get_place_info()),
          places(lab_mgr, vpr_facade, device.get_place_info()) {}

    FITCC_DEVICE device;
    FITCC_DESIGN design;
    FITCC_CROSSINGS crossings;
    FITCC_ATOM_MOD_DRC atom_mod_drc;
    FITCC_ATOM_DUP_UTIL atom_dup_util;
    FMAIN_SNIPA_REGION_LIST regions;
    std::unique_ptr<FITCC_BOUNDARY_PORT_MANAGER> boundary_ports;
    FITTER_LABMGR lab_mgr;
    FITTER_VPR_FACADE vpr_facade;
    FITTER_PLACES places;
    // Holds plain pointers to the parts around it, so it is of use only as long as they live.
    FITCC_ENV env;
    FITTER_BLE_POINTS ble_points;
};

FITTER_HOST::FITTER_HOST(CMP_FACADE* cmp, AMM_ATOM_MOD_UTILITY* amu, int nx, int ny)
    : m_parts(std::make_unique<PARTS>(cmp, amu, nx, ny)) {
    if (s_host) MSG_INTERNAL_ERROR::report("!s_host", "FITTER");
    FITCC_ENV& env = m_parts->env;
    env.m_cmp = cmp;
    env.m_chip_db_entry = get_chip_db_entry(cmp);
    env.m_crossings = &m_parts->crossings;
    env.m_design = &m_parts->design;
    env.m_device = &m_parts->device;
    env.m_amu = amu;
    env.m_atom_dup_util = &m_parts->atom_dup_util;
    env.m_atom_mod_drc = &m_parts->atom_mod_drc;
    env.m_snipa_region_list = &m_parts->regions;
    env.m_vpr_facade = &m_parts->vpr_facade;
    // With a single partition no manager is made, and env keeps the pointer that it began with.
    if (KHD_ROOT::get()->get_partition_model("")->get_partitions().size() > 1) {
        m_parts->boundary_ports =
            std::make_unique<FITCC_BOUNDARY_PORT_MANAGER>(env.m_chip_db_entry->get_atom_netlist());
        env.m_boundary_port_manager = m_parts->boundary_ports.get();
    }
    // The globals come last, when env is filled in, so that whoever follows them finds it
    // complete.
    FITCC_ENV::s_env = &env;
    PTI_PLACES::set(&m_parts->places);
    s_host = this;
}

FITTER_HOST::~FITTER_HOST() {
    // This body runs before m_parts is destroyed, so the global pointers are cleared while the
    // parts that they lead to still exist.
    A2C_INTERFACE::delete_instance();
    PTI_PLACES::set(nullptr);
    FITCC_ENV::s_env = nullptr;
    s_host = nullptr;
}

FITTER_HOST* FITTER_HOST::get() {
    return s_host;
}

FITTER_LABMGR* FITTER_HOST::get_lab_mgr() {
    return &m_parts->lab_mgr;
}

void FITTER_HOST::annotate_delays() {
    if (!tdc_get_accessories()) return;  // there is no timing graph yet
    U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
    U2B2_DIRECTOR().work(m_parts->env.get_chip_db_entry(), args);
}

void FITTER_HOST::save_ble_points() {
    m_parts->ble_points.save(m_parts->env.get_chip_db_entry()->get_atom_netlist());
    // In place-fixup the places are real from the start.
    m_parts->places.set_provisional(!SNAPBUILD_OP::is_recompile_place_fixup_kora());
    annotate_delays();
}

void FITTER_HOST::place_ble() {
    // The places must count as real before annotate_delays runs below, or the new delays would
    // still ignore them.
    m_parts->places.set_provisional(false);
    m_parts->ble_points.restore(m_parts->env.get_chip_db_entry()->get_atom_netlist(), m_parts->device);
    annotate_delays();
}

bool FITTER_HOST::build_labs() {
    // The builder searches outward from each cell's point, so the points have to be back before it
    // starts. If place_ble has already run, this does nothing.
    if (m_parts->places.are_provisional()) place_ble();
    // Stays empty without a timing graph, and then the LABs are left as the builder filled them.
    std::optional<FITTER_LAB_REPAIR> repair;
    if (TDC_ACCESSORIES* timing = tdc_get_accessories())
        repair.emplace(m_parts->design, m_parts->lab_mgr, *timing);
    FITTER_LAB_BUILDER builder(m_parts->device, m_parts->design, m_parts->lab_mgr);
    const int left_over = builder.build(m_parts->env.get_chip_db_entry()->get_atom_netlist());
    if (left_over > 0) {
        msg_post<MSG_E>(170196,
                        "The device's LABs have no room for %1!d! of the design's cells/FITTER_LABS_FULL",
                        left_over);
    }
    // The builder has moved the cells to the points of their LABs, so the repair needs fresh
    // delays. It is skipped when cells are left over, as the call fails then anyway.
    annotate_delays();
    if (repair && left_over == 0) repair->run();
    return left_over == 0;
}
