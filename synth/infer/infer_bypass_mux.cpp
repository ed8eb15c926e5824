#include "synth/infer/infer_bypass_mux.h"

#include "synth/infer/infer_report.h"

static bool accept(CDB_SGATE_NODE* found, INFER_BYPASS_MUX::FILTER filter, CDB_SGATE_NODE*& node) {
    if (!found || (filter && !filter(found))) return false;
    node = found;
    return true;
}

INFER_BYPASS_MUX::INFER_BYPASS_MUX(CDB_SGATE_NODE* node) {
    if (!sutil_is_a_mux(node)) return;
    m_mux_node = node;
    m_select_iterm = node->get_iterm(CDB_SGATE_MUX::SELECT);
    m_data0_iterm = node->get_iterm(CDB_SGATE_MUX::DATA_0);
    m_data1_iterm = node->get_iterm(CDB_SGATE_MUX::DATA_1);
}

bool INFER_BYPASS_MUX::has_data_inversion(CDB_SGATE_ITERM* iterm) const {
    return iterm && iterm->is_inverted() && !iterm->is_vcc_or_gnd();
}

bool INFER_BYPASS_MUX::is_good_for_bypass() const {
    return is_complete() && !has_data_inversion(m_select_iterm) && !has_data_inversion(m_data0_iterm) &&
           !has_data_inversion(m_data1_iterm);
}

bool INFER_BYPASS_MUX::is_and_gate(std::vector<INFER_EN_ITERM_W_INV>& terms) {
    terms.clear();
    if (!is_complete() || (!m_data0_iterm->is_gnd() && !m_data1_iterm->is_gnd())) return false;
    const bool passes_data_0 = !m_data0_iterm->is_gnd();
    CDB_SGATE_ITERM* data = passes_data_0 ? m_data0_iterm : m_data1_iterm;
    terms = {{m_select_iterm, m_select_iterm->is_inverted() != passes_data_0}, {data, data->is_inverted()}};
    return true;
}

bool INFER_BYPASS_MUX::find_bp_direct_connection_to_node(CDB_SGATE_NODE*& node, FILTER filter) const {
    return m_mux_node && accept(infer_get_only_load(m_mux_node->get_oterm(0)), filter, node);
}

bool INFER_BYPASS_MUX::find_data_driver(int port, CDB_SGATE_NODE*& node, FILTER filter) const {
    if (!m_mux_node) return false;
    if (port != 0 && port != 1) INFER_FAIL("Data port to mux can only be 0 or 1");
    return accept(infer_get_driver(port == 0 ? m_data0_iterm : m_data1_iterm), filter, node);
}
