#include "fitter/kora/dup/kora_bdup_soln.h"

#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

const int s_kora_bdup_allow_margin = cfg_get_int_value("kora_bdup_allow_margin", 200);

bool pull_register(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* lut_input) {
    KORA_MDUP mdup(KORA_MOVE_OR_DUP, /*verbose=*/false);
    mdup.m_no_high_fanout = true;
    return KORA_APPLY().apply_one(&mdup, source, lut_input, /*no_check=*/false);
}

}  // namespace

KORA_BDUP_SOLN::KORA_BDUP_SOLN()
    : m_tdb(KORA_DESIGN::Get()->m_tdb_api), m_allow_margin(s_kora_bdup_allow_margin) {}

bool KORA_BDUP_SOLN::implement() {
    m_wns_map = m_tdb->get_wns_map();
    const std::pair before{m_tdb->get_wns_cost(m_wns_map), m_tdb->get_wns_cost(m_iterm)};
    if (!place_lut()) return false;
    const std::pair after{m_tdb->get_wns_cost(m_tdb->get_wns_map()), m_tdb->get_wns_cost(m_iterm)};
    return after > before || pull_registers();
}

// Timing does not judge this step: the registers have yet to follow.
bool KORA_BDUP_SOLN::place_lut() {
    KORA_MDUP mdup(KORA_MOVE_OR_DUP, /*verbose=*/false);
    mdup.m_no_high_fanout = true;
    mdup.m_tweak_inputs = true;
    return KORA_APPLY().apply_one(&mdup, m_oterm, m_iterm, /*no_check=*/true);
}

// The outcome of the last pull, unless one fails on a path that is as bad as the worst.
bool KORA_BDUP_SOLN::pull_registers() {
    const CDB_ATOM_OTERM* lut_out = m_iterm->get_source(CDB_TRAVERSE::LOCAL);  // of the LUT or its copy
    if (!lut_out || !lut_out->get_my_node()->is_lcell_comb()) return false;
    bool pulled = true;
    for (CDB_ATOM_ITERM* input : lut_out->get_my_node()->iterms()) {
        m_tdb->update_timing_graph();
        const int margin = m_tdb->get_min_margin(input, m_wns_map);
        CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::LOCAL);
        if (margin > m_allow_margin || !source) continue;
        if (!source->get_my_node()->is_ff()) return false;
        pulled = pull_register(source, input);
        if (!pulled && margin <= 0) return false;
    }
    return pulled;
}
