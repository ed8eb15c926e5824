// Estimates of connection delays.
#include "fitter/kora/h/kora_anno.h"

#include <cmath>

#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"
#include "host/fitter/snapbuild_op.h"

namespace {

constexpr DB_INPUT_PORT_TYPE NO_PORT = DB_MAX_INPUT_PORT_TYPE;

int ps_from_seconds(float seconds) {
    return int(std::round(seconds * 1e12f));
}

// Describes one connection to the delay model, which need not exist as told.
class KORA_DEM_CALLBACKS : public PTI_DEM::CONNECTION_CALLBACKS {
public:
    explicit KORA_DEM_CALLBACKS(const KORA_DELAY_HINT& hint)
        : m_x1(short(hint.x1)), m_x2(short(hint.x2)), m_y1(short(hint.y1)), m_y2(short(hint.y2)) {}

    bool get_pin_locations(short* x1, short* y1, short* x2, short* y2, CDB_ATOM_ITERM*, int) override {
        *x1 = m_x1;
        *y1 = m_y1;
        *x2 = m_x2;
        *y2 = m_y2;
        return true;
    }
    bool get_atom_locations(short* x1, short* y1, short* z1, short* x2, short* y2, short* z2,
                            CDB_ATOM_ITERM* iterm, int index) override {
        *z1 = *z2 = 0;
        return get_pin_locations(x1, y1, x2, y2, iterm, index);
    }
    bool get_dedicated(bool* dedicated, CDB_ATOM_ITERM*, int) override {
        *dedicated = m_dedicated;
        return true;
    }
    bool get_assume_same_cluster(bool* same_cluster, CDB_ATOM_ITERM*, int) override {
        if (m_assume_same_cluster == -1) return false;
        *same_cluster = m_assume_same_cluster == 1;
        return true;
    }
    bool get_iport(DB_INPUT_PORT_TYPE* iport, CDB_ATOM_ITERM*, int) override {
        *iport = m_iport;
        return true;
    }

    bool m_dedicated = false;
    int m_assume_same_cluster = -1;  // 1 yes, 0 no, -1 unknown
    DB_INPUT_PORT_TYPE m_iport = NO_PORT;

private:
    short m_x1, m_x2, m_y1, m_y2;
};

// After routing the host's ALE object knows which paths are dedicated, and which port a register's
// data can take.
void ask_ale(const KORA_DELAY_HINT& hint, const CDB_ATOM_NODE* source, CDB_ATOM_NODE* load, int family,
             KORA_DEM_CALLBACKS& callbacks) {
    if (hint.src_lab < 0 || hint.dst_lab < 0 || hint.src_ale < 0 || hint.dst_ale < 0) return;
    const bool is_data = family == DEV_FAMILY_MORPA && load->is_ff() && hint.iterm->is_used_as(DB_DATAIN);
    const bool is_lut_and_ff =
        (source->is_ff() && load->is_lcell_comb()) || (source->is_lcell_comb() && load->is_ff());
    if (!is_data && !(is_lut_and_ff && hint.src_lab == hint.dst_lab && hint.src_ale == hint.dst_ale)) return;

    const KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_LABMGR_INTERFACE* lab_mgr = design->m_lab_mgr;
    if (lab_mgr->needs_ale_update()) lab_mgr->update_ale(hint.dst_lab, hint.dst_ale);
    LBLK_ALE* ale = lab_mgr->get_ale(hint.dst_lab, hint.dst_ale);
    if (!ale || !ale->is_legal()) return;
    callbacks.m_dedicated = ale->is_dedicated(hint.iterm);
    if (callbacks.m_dedicated || !is_data) return;

    if (!ale->can_ff_use_wirelut(hint.iterm)) {
        callbacks.m_iport = DB_SDATA;
        return;
    }
    const CDB_ATOM_ITERM* sdata = load->get_input_term_by_type(DB_SDATA);
    if (sdata && sdata->is_connected()) return;
    if (cfg_is_on("route_prefer_sdata_promotion", false) ||
        (design->get_other_lut(load) && !design->get_partner_ff(load))) {
        callbacks.m_iport = DB_SDATA;
    }
}

}  // namespace

KORA_ANNO::KORA_ANNO(KORA_STRATEGY_TYPE stage)
    : m_tdb_netlist(tdc_get_accessories()->get_tdb_netlist()),
      m_use_curr_anno(cfg_is_on("kora_use_current_anno", true)),
      m_show_anno(cfg_is_on("kora_show_anno", false)) {
    CMP_FACADE* cmp = FITAPI_FITCC::get_ptr_to_fitcc_env()->get_cmp();
    m_family = cmp->get_family();
    const bool is_zandor_group = dev_is_zandor_group(cmp->get_family());
    if (stage == KORA_PRE_APL_BLE) {
        m_use_talvi = true;
        m_use_curr_anno = false;
        init_talvi_timing_model();
        return;
    }
    if (stage == KORA_POST_QUENCH) {
        m_preserve_tepa = is_zandor_group;
        m_anno_4_delays = cfg_is_on("kora_anno_4_delays", m_family != DEV_FAMILY_MORPA);
    } else if (stage == KORA_POST_APL_BLE && is_zandor_group) {
        m_preserve_tepa = cfg_is_on("kora_anno_pre_apl_preserve_tepa", false);
    }
    // Routed wires differ in rise and fall, whether or not there is a model to estimate them.
    m_anno_rf = SNAPBUILD_OP::is_recompile_place_fixup_kora();
    if (!cfg_is_on("kora_pti_dem", true)) return;

    m_pti_dem = PTI_DEM::get_instance(cmp, 0);
    kora_require(m_pti_dem, "m_pti_dem");
    m_use_curr_anno = false;
    if (!SNAPBUILD_OP::is_recompile_place_fixup_kora()) return;
    m_max_intra_lab = cfg_get_int_value("kora_max_intra_lab", 800);
    m_anno_use_min_delta = cfg_is_on("kora_anno_use_min_delta", true);
    m_anno_4_delays = false;
    m_use_curr_anno = true;
}

KORA_ANNO::~KORA_ANNO() = default;

void KORA_ANNO::init_talvi_timing_model() {
    m_talvi_lut_input = std::min(cfg_get_int_value("kora_talvi_lut_input", -1), DB_DATAH - DB_DATAA);
    kora_require(!m_timing_model, "!m_timing_model");
    m_timing_model = std::make_unique<CSU_TABLE_TIMING_MODEL<CSU_ATOM_NETLIST_TYPES>>();
    const int device = DMGR_UTILITY::get_current_device()->get_basic_info()->get_device_enum();
    m_timing_model->initialize(m_family, device, false, false, false);
}

KORA_DELAY_HINT KORA_ANNO::describe_connection(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* load) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_DELAY_HINT hint;
    design->get_oterm_location(source, &hint.x1, &hint.y1);
    design->get_iterm_location(load, &hint.x2, &hint.y2);
    hint.src_lab = design->get_real_lab_id(source->get_my_node(), &hint.src_ale, nullptr);
    hint.dst_lab = design->get_real_lab_id(load->get_my_node(), &hint.dst_ale, nullptr);
    hint.iterm = load;
    return hint;
}

int KORA_ANNO::get_ic_delay(const KORA_DELAY_HINT& hint, KORA_TDB_4_DELAY& out) {
    int summary = 0;
    out = {};
    estimate(hint, out, summary);
    return summary;
}

bool KORA_ANNO::estimate(const KORA_DELAY_HINT& given, KORA_TDB_4_DELAY& out, int& summary) {
    kora_require(given.iterm, "delay_hint.iterm");
    const auto answer = [&](int delay) {
        out = {delay, delay, delay, delay};
        summary = delay;
        return true;
    };
    if (!given.iterm->get_source(CDB_TRAVERSE::FLAT)) return answer(0);
    if (m_use_talvi) return answer(get_talvi_delay(given.iterm));

    KORA_DELAY_HINT hint = given;
    if (KORA_UNIT::IsEnabled()) {
        for (int* coordinate : {&hint.x1, &hint.y1, &hint.x2, &hint.y2}) {
            if (*coordinate == -1) *coordinate = 0;
        }
    }
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (hint.src_lab != -1) design->get_lab_location(hint.src_lab, &hint.x1, &hint.y1);
    if (hint.dst_lab != -1) design->get_lab_location(hint.dst_lab, &hint.x2, &hint.y2);
    kora_require(hint.x1 != -1 && hint.y1 != -1 && hint.x2 != -1 && hint.y2 != -1,
                 "x1 != -1 && y1 != -1 && x2 != -1 && y2 != -1");
    if (!m_fdi.empty()) {
        const auto found = m_fdi.find({{hint.x1, hint.y1}, {hint.x2, hint.y2}});
        if (found != m_fdi.end()) return answer(found->second);
    }
    return m_pti_dem && estimate_with_model(hint, out, summary);
}

bool KORA_ANNO::estimate_with_model(const KORA_DELAY_HINT& hint, KORA_TDB_4_DELAY& out, int& summary) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const CDB_ATOM_OTERM* source_oterm = hint.iterm->get_source(CDB_TRAVERSE::FLAT);
    const CDB_ATOM_NODE* source = source_oterm->get_my_node();
    CDB_ATOM_NODE* load = hint.iterm->get_my_node();
    KORA_DEM_CALLBACKS callbacks(hint);
    if (design->m_strategy == KORA_POST_QUENCH) {
        callbacks.m_iport = PTI_DEM_MISC::get_saved_pin_rotation(hint.iterm);
        callbacks.m_dedicated =
            !hint.skip_regpack && design->m_tdb_api->is_regpack_connection(hint.iterm, true);
        ask_ale(hint, source, load, m_family, callbacks);
    } else {
        callbacks.m_iport = PTI_DEM_MISC::get_rotated_lut_input(hint.iterm, m_family);
        callbacks.m_dedicated = design->m_strategy == KORA_POST_APL_BLE && !hint.skip_regpack &&
                                source->get_x() == load->get_x() && source->get_y() == load->get_y() &&
                                source_oterm->is_used_as(DB_COMB_OUT) && hint.iterm->is_used_as(DB_DATAIN);
        callbacks.m_assume_same_cluster = source && source->is_ble() && load && load->is_ble() ? -1 : 0;
    }

    const PTI_CONNECTION_DELAY delay = m_pti_dem->get_connection_delay(hint.iterm, callbacks, -1);
    summary = ps_from_seconds((delay.max_rise + delay.max_fall) * 0.5f);
    const int max_rise = ps_from_seconds(delay.max_rise);
    const int max_fall = ps_from_seconds(delay.max_fall);
    if (m_anno_rf) {
        out = {max_rise, max_rise, max_fall, max_fall};
    } else if (m_anno_4_delays) {
        out = {max_rise, ps_from_seconds(delay.min_rise), max_fall, ps_from_seconds(delay.min_fall)};
    } else {
        out = {summary, summary, summary, summary};
    }
    return true;
}

int KORA_ANNO::get_talvi_delay(CDB_ATOM_ITERM* iterm) {
    const CDB_ATOM_NODE* load = iterm->get_my_node();
    const CDB_ATOM_OTERM* source_oterm = iterm->get_source(CDB_TRAVERSE::FLAT);
    const CDB_ATOM_NODE* source = source_oterm ? source_oterm->get_my_node() : nullptr;
    if (!load || !source) return 0;
    int load_usage = iterm->get_any_usage_as();
    if (m_talvi_lut_input >= 0 && load->is_lcell_comb() && load_usage >= DB_DATAA && load_usage <= DB_DATAF) {
        load_usage = m_talvi_lut_input + DB_DATAA;
    }
    const CSU_IC_TIMING_ELEMENT key{source->get_atom_type(), source_oterm->get_any_usage_as(),
                                    load->get_atom_type(), load_usage};
    return m_timing_model->get_ic_delay(key, nullptr).delay;
}

int KORA_ANNO::get_fdi_delay(const KORA_DELAY_HINT& hint, int* rise, int* fall) {
    KORA_TDB_4_DELAY delays;
    const int summary = get_ic_delay(hint, delays);
    if (rise) *rise = delays.max_rise;
    if (fall) *fall = delays.max_fall;
    return summary;
}

int KORA_ANNO::get_fdi_delay2(const KORA_DELAY_HINT& hint, TDB_NODE* node) {
    KORA_TDB_4_DELAY delays;
    const int summary = get_ic_delay(hint, delays);
    if (!node || !m_use_curr_anno) return summary;
    const KORA_TDB_4_DELAY delta = get_delta(node);
    return (delays.max_rise + delta.max_rise + delays.max_fall + delta.max_fall) / 2;
}

void KORA_ANNO::set_fdi(int x1, int y1, int x2, int y2, int delay) {
    m_fdi.insert({{{x1, y1}, {x2, y2}}, delay});
}

int KORA_ANNO::get_intra_lab_delay() {
    const auto found = m_fdi.find({{0, 0}, {0, 0}});
    if (found != m_fdi.end()) return found->second;
    return ps_from_seconds(FMAIN_ENV::get_vpr_facade()->get_intra_lab_delay());
}
