#include "synth/infer/infer_gate_maker.h"

#include "host/gates/cdb_sgate_netlist.h"
#include "synth/infer/infer_utility.h"

// Signals

INFER_SIGNAL::INFER_SIGNAL(CDB_SGATE_ITERM* like) {
    if (!like) return;
    if (!cdb_is_connected(like)) {
        *this = constant(cdb_sgate_idle_value(like->get_port_type()));
        return;
    }
    m_driver = like->get_source();
    m_parent_input = like->get_parent_input();
    m_kind = m_driver ? DRIVEN : like->is_connected() ? CONSTANT : FROM_PARENT;
    m_is_inverted = like->is_inverted();
}

INFER_SIGNAL INFER_SIGNAL::constant(bool value) {
    INFER_SIGNAL signal;
    signal.m_kind = CONSTANT;
    signal.m_is_inverted = !value;
    return signal;
}

INFER_SIGNAL INFER_SIGNAL::operator!() const {
    INFER_SIGNAL complement = *this;
    complement.m_is_inverted = !m_is_inverted;
    return complement;
}

void INFER_SIGNAL::connect(CDB_SGATE_ITERM* load) const {
    if (m_kind == OPEN) return constant(cdb_sgate_idle_value(load->get_port_type())).connect(load);
    if (m_kind == DRIVEN) {
        m_driver->insert_fanout(load);
    } else if (m_kind == CONSTANT) {
        load->set_vcc();
    } else {
        CDB_SGATE_ITERM boundary(load->get_my_node(), load->get_port_type());
        boundary.set_parent_input(m_parent_input);
        sutil_copy_fanin(&boundary, load);
    }
    load->set_inverted(m_is_inverted);
}

// Gates

static void add_input(CDB_SGATE_NODE* gate, DB_INPUT_PORT_TYPE type, unsigned position, INFER_SIGNAL signal) {
    signal.connect(new CDB_SGATE_ITERM(gate, type, position));
}

static void add_inputs(CDB_SGATE_OPERATOR* op, int port, const INFER_BUS& signals) {
    for (size_t i = 0; i < signals.size(); ++i) {
        auto* iterm = new CDB_SGATE_ITERM(op, DB_MAX_INPUT_PORT_TYPE);
        op->insert_unordered_fanin_term(iterm);
        op->get_port(port)->set_iterm(i, iterm);
        signals[i].connect(iterm);
    }
}

static CDB_SGATE_OTERM* add_output(CDB_SGATE_OPERATOR* op, int bit) {
    auto* oterm = new CDB_SGATE_OTERM(op);
    op->insert_unordered_fanout_term(oterm);
    op->get_port(OPERATOR_OUTPUT_PORT)->set_oterm(bit, oterm);
    return oterm;
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::add_logic(CDB_SGATE_NODE* gate, const char* suffix) const {
    if (suffix) sutil_create_synthesized_name(gate, m_base, suffix);
    m_netlist->add_node(gate, true);
    return gate->get_oterm(0);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::add_storage(CDB_SGATE_NODE* gate, const char* suffix) const {
    if (suffix) sutil_create_real_or_temp_name(gate, m_base->get_instance_name(), suffix);
    m_netlist->add_node(gate, true);
    sutil_fill_idle_inputs(gate);
    return gate->get_oterm(0);
}

CDB_SGATE_OPERATOR* INFER_GATE_MAKER::add_operator(int type, const char* suffix) const {
    auto* op = new CDB_SGATE_OPERATOR(m_base->get_name(), type);
    if (!suffix) rtl_synth_op_name(op, m_base);
    add_logic(op, suffix);
    return op;
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::comb(int type, const INFER_BUS& inputs, const char* suffix) const {
    auto* gate = new CDB_SGATE_COMB(nullptr, type, true);
    for (const INFER_SIGNAL& input : inputs) {
        if (!input.is_open()) input.connect(rtl_insert_comb_fanin(gate, nullptr, false));
    }
    return add_logic(gate, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::and_gate(const INFER_BUS& inputs, const char* suffix) const {
    return comb(CDB_SGATE_COMB::AND, inputs, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::or_gate(const INFER_BUS& inputs, const char* suffix) const {
    return comb(CDB_SGATE_COMB::OR, inputs, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::xor_gate(const INFER_BUS& inputs, const char* suffix) const {
    return comb(CDB_SGATE_COMB::XOR, inputs, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::mux(INFER_SIGNAL select, INFER_SIGNAL data_0, INFER_SIGNAL data_1,
                                       const char* suffix) const {
    auto* gate = new CDB_SGATE_MUX(nullptr, true);
    add_input(gate, DB_DATAA, CDB_SGATE_MUX::DATA_0, data_0);
    add_input(gate, DB_DATAB, CDB_SGATE_MUX::DATA_1, data_1);
    add_input(gate, DB_MUX_SELECT, CDB_SGATE_MUX::SELECT, select);
    return add_logic(gate, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::mux_behind(CDB_SGATE_OTERM* old, INFER_SIGNAL select, INFER_SIGNAL data_1,
                                              const char* suffix) const {
    CDB_SGATE_OTERM* output = mux({}, {}, {}, suffix);
    output->adopt_fanouts(old, false);  // first, or the multiplexer would adopt its own inputs
    const CDB_SGATE_NODE* gate = output->get_my_node();
    INFER_SIGNAL(old).connect(gate->get_iterm(CDB_SGATE_MUX::DATA_0));
    data_1.connect(gate->get_iterm(CDB_SGATE_MUX::DATA_1));
    select.connect(gate->get_iterm(CDB_SGATE_MUX::SELECT));
    return output;
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::dff(INFER_SIGNAL data, const INFER_CONTROLS& controls,
                                       const char* suffix) const {
    auto* gate = new CDB_SGATE_DFF(nullptr, true);
    add_input(gate, DB_DATAIN, CDB_SGATE_DFF::DATA, data);
    add_input(gate, DB_CLOCK, CDB_SGATE_DFF::CLOCK, controls.clock);
    add_input(gate, DB_ENA, CDB_SGATE_DFF::ENABLE, controls.enable);
    add_input(gate, DB_ACLR, CDB_SGATE_DFF::CLEAR, controls.clear);
    return add_storage(gate, suffix);
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::latch(INFER_SIGNAL data, INFER_SIGNAL enable, INFER_SIGNAL clear) const {
    auto* gate = new CDB_SGATE_LATCH(nullptr, true);
    add_input(gate, DB_DATAIN, CDB_SGATE_LATCH::DATA, data);
    add_input(gate, DB_LATCH_ENABLE, CDB_SGATE_LATCH::ENABLE, enable);
    add_input(gate, DB_ACLR, CDB_SGATE_LATCH::CLEAR, clear);
    return add_storage(gate, "latch");
}

CDB_SGATE_OTERM* INFER_GATE_MAKER::wide_mux(const INFER_BUS& select, const INFER_BUS& data,
                                            const char* suffix) const {
    CDB_SGATE_OPERATOR* op = add_operator(CDB_SGATE_OPERATOR::MULTIPLEXER, suffix);
    add_inputs(op, OPERATOR_SELECT_PORT, select);
    add_inputs(op, OPERATOR_DATA_PORT, data);
    return add_output(op, 0);
}

std::vector<CDB_SGATE_OTERM*> INFER_GATE_MAKER::decoder(const INFER_BUS& inputs, size_t output_count,
                                                        const char* suffix) const {
    CDB_SGATE_OPERATOR* op = add_operator(CDB_SGATE_OPERATOR::DECODER, suffix);
    add_inputs(op, OPERATOR_SELECT_PORT, inputs);
    std::vector<CDB_SGATE_OTERM*> outputs(output_count);
    for (size_t i = 0; i < output_count; ++i) outputs[i] = add_output(op, i);
    return outputs;
}
