// The delays of a lookup table's inputs, on which all estimates rest.
#include <algorithm>
#include <span>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/resyn/kora_net_util.h"
#include "fitter/kora/resyn/kora_resyn.h"

namespace {

// Last resort of `init_timing`, when no delay can be looked up or measured. Entry i belongs to
// port DB_DATAA + i, so a later port is never slower than an earlier one.
constexpr std::array TYPICAL_LUT_DELAYS = {245, 245, 151, 145, 86, 48};  // ps, from A to F

}  // namespace

// Fills `m_lut_delays`, one entry per data port, from the first source that has an answer: the
// flat compatibility value, the timing database, or the typical figures. The flag goes up before
// the work, so a second call cannot append a second set of delays.
void KORA_RESYN::init_timing() {
    if (std::exchange(m_timing_init, true)) return;
    if (m_vemo_compat) {
        m_lut_delays.assign(m_num_data_ports, KORA_VEMO_LUT_DELAY);
        return;
    }
    // The compatibility mode returns before this is set; `get_fdi_delay` also returns early in
    // that mode and does not read it.
    m_intra_lab_delay = m_tdb->get_intra_lab_delay();
    if (find_real_lut_delays()) return;
    // The typical list fits a table of six inputs only, so any other port count stops here.
    kora_require(m_num_data_ports == std::ssize(TYPICAL_LUT_DELAYS), "m_num_data_ports == 6");
    m_lut_delays.assign(TYPICAL_LUT_DELAYS.begin(), TYPICAL_LUT_DELAYS.end());
}

// False when there is no table of which a copy could be measured.
bool KORA_RESYN::find_real_lut_delays() {
    // In taint mode a table has no timing cell while it is on trial.
    if (m_charz_use_fdi || m_tdb->m_use_tdc_taint) {
        // The enumerators are walked as consecutive integers, A first, which gives the list the
        // same order as the typical delays.
        for (int input = FDI_LUT_A; input <= FDI_LUT_F; ++input) {
            m_lut_delays.push_back(get_max_cell_delay(FDI_CELL_DELAY_TYPE(input)));
            kora_msg_debug("FDI LUT_DELAY %d: %d", input, m_lut_delays.back());
        }
        return true;
    }
    CDB_ATOM_NODE* tmpl = find_real_lut();
    if (tmpl) measure_lut_delays(tmpl);
    return tmpl;
}

int KORA_RESYN::get_max_cell_delay(FDI_CELL_DELAY_TYPE type) const {
    KORA_TDB_CELL_DELAY delays;
    m_tdb->get_fdi_cell_delay(type, FDI_INPUT_TO_COMB_OUT, delays, /*swap=*/false);
    // One figure stands for all edges, so it has to be the slowest of them.
    return std::ranges::max(std::span(delays.delay).last(std::size(KORA_CELL_DELAY_EDGES)));  // the maxima
}

CDB_ATOM_NODE* KORA_RESYN::find_real_lut() const {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // All data ports must be connected, because the copy is measured at every one of them.
        if (!can_be_resynth_root(atom) || design->num_connected_data_ports(atom) != m_num_data_ports)
            continue;
        const CDB_ATOM_OTERM* output = KORA_DESIGN::single_comb_out(atom);
        if (output && output->has_fanout(CDB_TRAVERSE::FLAT)) return atom;
    }
    return nullptr;
}

void KORA_RESYN::measure_lut_delays(CDB_ATOM_NODE* tmpl) {
    // The copy exists only for the measurement and is deleted once its delays have been read.
    CDB_ATOM_NODE* charz = KORA_NET_UTIL::create_charz_lut(tmpl);
    for (int input = 0; input < m_num_data_ports; ++input) {
        TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(
            charz->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + input)));
        const TDB_EDGE* edge = node ? m_tdb->get_fwd_cell_edge(node) : nullptr;
        kora_require(edge, "edge_cnt == m_num_data_ports");
        m_lut_delays.push_back(edge->get_max_delay());
        kora_msg_debug("LUT_DELAY %d: %d", input, m_lut_delays.back());
    }
    KORA_NET_UTIL::delete_charz_lut(charz);
}
