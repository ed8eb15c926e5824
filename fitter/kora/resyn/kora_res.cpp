#include "fitter/kora/h/kora_res.h"

#include <algorithm>

#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/resyn/kora_resyn.h"
#include "fitter/kora/resyn/kora_soln.h"

namespace {

const bool s_skip_qfbk = cfg_is_on("kora_resyn_skip_qfbk", true);

int kora_res_cnt = 0;  // numbers the roots of the process

bool is_dont_touch(CDB_ATOM_NODE* atom) {
    return KORA_DESIGN::Get()->is_atom_dont_touch(atom, AMM_OP_RESYNTHESISE, /*slm_is_dont_touch=*/true,
                                                  nullptr);
}

// A register that is packed with the root must be free to follow the new one.
bool has_fixed_register(CDB_ATOM_NODE* lut) {
    const KORA_TDB_API* tdb = KORA_DESIGN::Get()->m_tdb_api;
    CDB_ATOM_ITERM* ff_iterm = nullptr;
    if (!tdb->is_lut_regpacked(lut, &ff_iterm, nullptr)) return false;
    return is_dont_touch(ff_iterm->get_my_node()) || tdb->is_clock_path(ff_iterm->get_my_node());
}

}  // namespace

KORA_RES::KORA_RES(int max_luts, bool area_mode)
    : m_verbose(cfg_get_int_value("kora_resyn_verbose", 0)),
      m_resyn(std::make_unique<KORA_RESYN>(max_luts, area_mode, m_verbose)) {
    kora_require(supported_family(), "supported_family()");
}

KORA_RES::~KORA_RES() = default;

bool KORA_RES::supported_family() {
    constexpr DEV_FAMILY_ENUM FAMILIES[] = {DEV_FAMILY_8,     DEV_FAMILY_KELVO, DEV_FAMILY_ZANDOR,
                                            DEV_FAMILY_TESKA, DEV_FAMILY_MORPA, DEV_FAMILY_56};
    return std::ranges::count(FAMILIES, KORA_DESIGN::Get()->get_internal_family_enum()) != 0;
}

bool KORA_RES::ok_resyn(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    CDB_ATOM_NODE* lut = oterm->get_my_node();
    if (!lut->is_lcell_comb() || !lut->is_modifiable() || !KORA_DESIGN::single_comb_out(lut)) return false;
    if (iterm && KORA_DESIGN::is_global_signal(iterm)) return false;
    if (design->is_lcell_part_of_a_chain(lut) || is_dont_touch(lut)) return false;
    if (design->m_strategy != KORA_PRE_APL_BLE && !kora_get_placement(lut)) return false;
    if (!design->lab_is_modifiable(lut)) return false;
    if (KORA_DESIGN::has_tepa_edge(lut) || KORA_DESIGN::has_bypass_edge(lut)) return false;
    return !(s_skip_qfbk && KORA_DESIGN::is_qfbk_lut(lut)) && !has_fixed_register(lut);
}

void KORA_RES::generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) {
    if (!ok_resyn(driver->m_oterm, driver->m_iterm)) return;
    CDB_ATOM_NODE* root = driver->m_oterm->get_my_node();
    ++kora_res_cnt;
    if (m_verbose) {
        kora_msg_debug("RES %d: atom_id: %d  %s", kora_res_cnt, root->get_id(),
                       KORA_DESIGN::get_name(root).c_str());
    }
    std::unique_ptr<KORA_SOLN> soln = m_resyn->resyn_node(root, &apply->m_wns_map);
    if (!soln) {
        if (m_verbose) kora_msg_debug("NO RESYN atom_id: %d", root->get_id());
        return;
    }
    if (m_verbose) kora_msg_debug("GOT RESYN atom_id: %d  margin: %d", root->get_id(), soln->get_margin());
    out.push_back(std::move(soln));
}
