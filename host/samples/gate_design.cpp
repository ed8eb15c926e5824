/*
 * Builds a synthesis netlist gate by gate, with signals as the values that pass from one call to
 * the next. A signal stands for a driver, a constant or nothing, and its connect() gives an input
 * terminal its source. A builder method makes a gate, puts it into the netlist through add(),
 * connects its inputs and returns its outputs for use by later gates. A loop therefore needs the
 * gate first and then GATE_DESIGN::connect() to replace one of its inputs. RAM gates take their
 * shape from the lengths of their buses, so these must be final before the gate is made.
 */
#include "host/samples/gate_design.h"

#include <sstream>

#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/gates/gate_functions.h"
#include "host/synth/mif.h"
#include "ktl/msg_internal_error.h"

// Works on a copy, so the signal at hand keeps its polarity. For a constant the flag turns vcc
// into gnd, which is how gnd() is made. An open signal stays open, and two inversions cancel.
GATE_SIGNAL GATE_SIGNAL::operator!() const {
    GATE_SIGNAL inverse = *this;
    inverse.m_is_inverted = !m_is_inverted;
    return inverse;
}

// An open signal leaves the load as it is; it doesn't take away a source that the load already
// has.
void GATE_SIGNAL::connect(CDB_SGATE_ITERM* load) const {
    if (m_kind == OPEN) return;
    if (m_kind == CONSTANT) {
        m_is_inverted ? load->set_gnd() : load->set_vcc();
        return;
    }
    m_driver->insert_fanout(load);
    // The inversion is kept at the load, so one output can feed some inputs plain and others
    // inverted without a gate in between.
    load->set_inverted(m_is_inverted);
}

// What the set-up of a new project switches on.
static const ACF_VARIABLE_TYPE_ENUM PROJECT_OPTIONS[] = {ACF_RAM_PASS_THROUGH_LOGIC, ACF_ROM_INFERENCE,
                                                         ACF_SHIFT_REGISTER_CONVERSION,
                                                         ACF_TIMING_DRIVEN_SYNTHESIS, ACF_RESOURCE_AWARE_RAM};

// The facade comes first because its name space gives the hierarchy its name. The body runs after
// the members are constructed, so the hierarchy block is made with the options set and the project
// folder in place.
GATE_DESIGN::GATE_DESIGN(DEV_FAMILY_ENUM family, const std::string& device)
    : m_facade(new CMP_FACADE(family, device)) {
    for (ACF_VARIABLE_TYPE_ENUM option : PROJECT_OPTIONS)
        m_facade->get_global_options()->set_option(option, 1);
    m_hierarchy = std::make_unique<CDB_SGATE_HIERARCHY>(m_facade->get_namespace()->get_name(""));
}

// Defined here because the header only declares CMP_FACADE, and a unique_ptr needs the whole type
// to delete it. The members go in reverse order: project folder, hierarchy, elaboration, facade.
GATE_DESIGN::~GATE_DESIGN() = default;

std::string GATE_DESIGN::text() {
    std::ostringstream out;
    rtl_write_sgate_netlist(out, netlist());
    return out.str();
}

// Returns the gate with its own type, so callers can go on to its terminals. The count includes
// pins, operators and RAMs as well as logic. The filler of samples measures a design by it, so a
// gate that enters the netlist another way would be missed.
template <class GATE>
GATE* GATE_DESIGN::add(GATE* gate) {
    netlist()->add_node(gate, true);
    ++m_gate_count;
    return gate;
}

HDB_INSTANCE_NAME* GATE_DESIGN::instance_name(const std::string& name) {
    return m_facade->get_namespace()->get_name(name);
}

static std::string bit_name(const std::string& bus, size_t bit) {
    return bus + "[" + std::to_string(bit) + "]";
}

// The terminal is made even for an open signal and then has no source, so callers test optional
// controls before they come here.
static void add_input(CDB_SGATE_NODE* gate, DB_INPUT_PORT_TYPE port, unsigned position, GATE_SIGNAL signal) {
    signal.connect(new CDB_SGATE_ITERM(gate, port, position));
}

// Pins

GATE_SIGNAL GATE_DESIGN::input(const std::string& name) {
    return add(new CDB_SGATE_IO(instance_name(name), CDB_SGATE_IO::INPUT_PIN));
}

GATE_BUS GATE_DESIGN::inputs(const std::string& name, int width) {
    GATE_BUS bus;
    for (int i = 0; i < width; ++i) bus.push_back(input(bit_name(name, i)));
    return bus;
}

// An output pin brings its input terminal with it, unlike the gates that go through add_input().
void GATE_DESIGN::output(const std::string& name, GATE_SIGNAL data) {
    data.connect(add(new CDB_SGATE_IO(instance_name(name), CDB_SGATE_IO::OUTPUT_PIN))->get_iterm(0));
}

void GATE_DESIGN::outputs(const std::string& name, const GATE_BUS& data) {
    for (size_t i = 0; i < data.size(); ++i) output(bit_name(name, i), data[i]);
}

// Logic

GATE_SIGNAL GATE_DESIGN::comb(int type, const GATE_BUS& inputs) {
    auto* gate = add(new CDB_SGATE_COMB(nullptr, type, true));
    // A fan-in is added for each signal of the bus, so the bus alone decides how many inputs the
    // gate has.
    for (GATE_SIGNAL input : inputs) input.connect(rtl_insert_comb_fanin(gate, nullptr, false));
    return gate;
}

// A select of 0 passes data_0 and a select of 1 passes data_1. Register banks rely on this order
// to hold a value.
GATE_SIGNAL GATE_DESIGN::mux(GATE_SIGNAL select, GATE_SIGNAL data_0, GATE_SIGNAL data_1) {
    auto* gate = add(new CDB_SGATE_MUX(nullptr, true));
    add_input(gate, DB_DATAA, CDB_SGATE_MUX::DATA_0, data_0);
    add_input(gate, DB_DATAB, CDB_SGATE_MUX::DATA_1, data_1);
    add_input(gate, DB_MUX_SELECT, CDB_SGATE_MUX::SELECT, select);
    return gate;
}

// Bus a goes to the select port and b to the data port, for arithmetic too, where they are the
// operands. Bit i of a bus is at index i of its port. A decoder passes an empty b, so its data
// port gets nothing.
CDB_SGATE_OPERATOR* GATE_DESIGN::add_operator(const std::string& name, int type, const GATE_BUS& a,
                                              const GATE_BUS& b, int output_width) {
    auto* op = add(new CDB_SGATE_OPERATOR(name.c_str(), type));
    for (const int port : {OPERATOR_SELECT_PORT, OPERATOR_DATA_PORT}) {
        const GATE_BUS& bus = port == OPERATOR_SELECT_PORT ? a : b;
        for (size_t i = 0; i < bus.size(); ++i) {
            // The terminal has no port type of its own; its place in the operator's port tells
            // what it is for.
            auto* iterm = new CDB_SGATE_ITERM(op, DB_MAX_INPUT_PORT_TYPE);
            op->insert_unordered_fanin_term(iterm);
            op->get_port(port)->set_iterm(i, iterm);
            bus[i].connect(iterm);
        }
    }
    for (int i = 0; i < output_width; ++i) {
        auto* oterm = new CDB_SGATE_OTERM(op);
        op->insert_unordered_fanout_term(oterm);
        op->get_port(OPERATOR_OUTPUT_PORT)->set_oterm(i, oterm);
    }
    return op;
}

static GATE_BUS all_outputs(const CDB_SGATE_NODE* gate) {
    GATE_BUS bus;
    for (unsigned i = 0; i < gate->get_oterm_count(); ++i) bus.push_back(gate->get_oterm(i));
    return bus;
}

// Data input i is passed when the select bus reads i: with select bits {1, 0}, lowest first, that
// is data[1]. The operator has one output, which becomes the signal.
GATE_SIGNAL GATE_DESIGN::wide_mux(const std::string& name, const GATE_BUS& select, const GATE_BUS& data) {
    return add_operator(name, CDB_SGATE_OPERATOR::MULTIPLEXER, select, data, 1);
}

// Has an output for each value of the inputs: three inputs give 1 << 3 = 8.
GATE_BUS GATE_DESIGN::decoder(const std::string& name, const GATE_BUS& inputs) {
    return all_outputs(add_operator(name, CDB_SGATE_OPERATOR::DECODER, inputs, {}, 1 << inputs.size()));
}

GATE_BUS GATE_DESIGN::arithmetic(const std::string& name, CDB_SGATE_OPERATOR::OPERATOR_TYPE type,
                                 const GATE_BUS& a, const GATE_BUS& b, int width) {
    return all_outputs(add_operator(name, type, a, b, width));
}

// Registers

GATE_SIGNAL GATE_DESIGN::reg(const std::string& name, GATE_SIGNAL data, const GATE_CONTROLS& controls) {
    auto* dff = add(new CDB_SGATE_DFF(instance_name(name), true));
    add_input(dff, DB_DATAIN, CDB_SGATE_DFF::DATA, data);
    add_input(dff, DB_CLOCK, CDB_SGATE_DFF::CLOCK, controls.clock);
    if (!controls.clear.is_open()) add_input(dff, DB_ACLR, CDB_SGATE_DFF::CLEAR, controls.clear);
    if (!controls.enable.is_open()) add_input(dff, DB_ENA, CDB_SGATE_DFF::ENABLE, controls.enable);
    if (!controls.sync_clear.is_open())
        add_input(dff, DB_SCLR, CDB_SGATE_DFF::SYNC_CLEAR, controls.sync_clear);
    // Comes after the inputs in use, since it is for those left over. A bank sample later connects
    // a clear, by its position, to registers that were made without one.
    sutil_fill_idle_inputs(dff);
    return dff;
}

GATE_BUS GATE_DESIGN::regs(const std::string& name, const GATE_BUS& data, const GATE_CONTROLS& controls) {
    GATE_BUS bus;
    for (size_t i = 0; i < data.size(); ++i) bus.push_back(reg(bit_name(name, i), data[i], controls));
    return bus;
}

// Each new register takes the place of data and so feeds the next one. chain[0] is next to the
// source, and the last one is length clocks behind it while nothing disables or clears the chain.
GATE_BUS GATE_DESIGN::reg_chain(const std::string& name, GATE_SIGNAL data, int length,
                                const GATE_CONTROLS& controls) {
    GATE_BUS chain;
    for (int i = 0; i < length; ++i) chain.push_back(data = reg(bit_name(name, i), data, controls));
    return chain;
}

GATE_SIGNAL GATE_DESIGN::latch(const std::string& name, GATE_SIGNAL data, GATE_SIGNAL enable,
                               GATE_SIGNAL clear) {
    auto* gate = add(new CDB_SGATE_LATCH(instance_name(name), true));
    add_input(gate, DB_DATAIN, CDB_SGATE_LATCH::DATA, data);
    add_input(gate, DB_LATCH_ENABLE, CDB_SGATE_LATCH::ENABLE, enable);
    if (!clear.is_open()) add_input(gate, DB_ACLR, CDB_SGATE_LATCH::CLEAR, clear);
    sutil_fill_idle_inputs(gate);
    return gate;
}

// The gate is found through one of its outputs, so the first signal must be driven, not open or
// constant; its inversion doesn't matter. The position is in the gate's own numbering, such as
// CDB_SGATE_DFF::DATA.
void GATE_DESIGN::connect(GATE_SIGNAL gate, unsigned position, GATE_SIGNAL signal) {
    signal.connect(gate.gate()->get_iterm(position));
}

// RAM gates

static void connect_port(CDB_SGATE_RAM* ram, const CDB_SGATE_RAM_PORTS& types, const GATE_RAM_PORT& port) {
    // Single signals are wrapped as buses of one bit, so that one loop serves them and the real
    // buses alike.
    const std::pair<DB_INPUT_PORT_TYPE, GATE_BUS> buses[] = {
        {types.write_address, port.write_address},
        {types.write_data, port.write_data},
        {types.byte_enable, port.byte_enables},
        {types.read_address, port.read_address},
        {types.write_enable, {port.write_enable}},
        {types.write_clock, {port.write_clock}},
        {types.read_clock, {port.read_controls.clock}},
        {types.read_clock_enable, {port.read_controls.enable}},
        {types.read_clear, {port.read_controls.clear}}};
    for (const auto& [type, bus] : buses) {
        for (size_t i = 0; i < bus.size(); ++i) {
            // The RAM was constructed with the lengths of these buses, so its terminals are looked
            // up here and not added. An open bit is skipped.
            if (!bus[i].is_open()) bus[i].connect(ram->get_iterm_by_type(type, i));
        }
    }
}

template <class RAM>
RAM* GATE_DESIGN::add_ram(const std::string& name, const GATE_RAM_PORT& a, const GATE_RAM_PORT& b) {
    auto* ram = new RAM("", a.read_address.size(), a.write_address.size(), a.read_width, a.write_data.size(),
                        b.read_address.size(), b.write_address.size(), b.read_width, b.write_data.size(),
                        a.byte_enables.size(), b.byte_enables.size());
    ram->set_instance_name(instance_name(name));
    // Port B counts when it reads or writes data; an address or a control alone doesn't make a
    // dual port.
    ram->set_true_dual_port(b.read_width > 0 || !b.write_data.empty());
    connect_port(ram, SGATE_RAM_PORTS[CDB_RAM_PORT_A], a);
    connect_port(ram, SGATE_RAM_PORTS[CDB_RAM_PORT_B], b);
    return add(ram);
}

CDB_SGATE_SYNCHRONOUS_RAM* GATE_DESIGN::ram(const std::string& name, const GATE_RAM_PORT& port_a,
                                            const GATE_RAM_PORT& port_b) {
    return add_ram<CDB_SGATE_SYNCHRONOUS_RAM>(name, port_a, port_b);
}

CDB_SGATE_ASYNCHRONOUS_RAM* GATE_DESIGN::asynchronous_ram(const std::string& name,
                                                          const GATE_RAM_PORT& port_a,
                                                          const GATE_RAM_PORT& port_b) {
    return add_ram<CDB_SGATE_ASYNCHRONOUS_RAM>(name, port_a, port_b);
}

// Asks for outputs by number until there is none, so the width needn't be known. A port that
// doesn't read gives an empty bus.
GATE_BUS GATE_DESIGN::read_data(CDB_SGATE_RAM* ram, CDB_RAM_PORT_ENUM port) {
    GATE_BUS bus;
    const DB_OUTPUT_PORT_TYPE type = SGATE_RAM_PORTS[port].read_data;
    for (unsigned i = 0; CDB_SGATE_OTERM* oterm = ram->get_oterm_by_type(type, i); ++i) bus.push_back(oterm);
    return bus;
}

// Width and depth are asked of the RAM, so a depth of its own has to be set before the contents.
void GATE_DESIGN::set_contents(CDB_SGATE_RAM* ram, const std::function<bool(unsigned, unsigned)>& contents) {
    const unsigned width = ram->get_read_data_width(), depth = ram->get_actual_read_depth();
    KTL_BOOL_VECTOR bits(width * depth);
    for (unsigned bit = 0; bit < width; ++bit) {
        for (unsigned word = 0; word < depth; ++word) {
            // The words of one bit lie together: with a depth of 64, word 5 of bit 2 is at 2 * 64
            // + 5 = 133. First and last index are the same, so one bit is set.
            bits.assign(bit * depth + word, bit * depth + word, contents(word, bit));
        }
    }
    // Relative to the project: the folder's name is another in each run, and would show in dumps.
    const std::string file = stl_sprintf("contents%d.mif", m_content_files++);
    // The counter belongs to the design, so its memories get contents0.mif, contents1.mif and so
    // on, and don't overwrite each other's files.
    if (!sutil_write_mif(file, width, depth, bits)) {
        MSG_INTERNAL_ERROR::report("sample contents can be written", "HOST");
    }
    ram->set_mif_filename(file);
}
