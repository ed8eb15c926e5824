/*
 * Builds an atom netlist from calls that each add a pin, a cell or a block and wire its inputs.
 * The calls go through create, which places the atom in the innermost box opened by enter, and
 * through connect, which ties, opens or links an input. A driver may lie in another box than its
 * load: bring_into then makes boundary pins through the walls between them and remembers them in
 * m_crossings for later loads. An atom can serve as a signal once its output term exists, so
 * drivers are made before their loads.
 */
#include "host/samples/atom_design.h"

#include <algorithm>

#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cga.h"
#include "host/atoms/cut.h"
#include "host/common/fio.h"
#include "host/common/hdb.h"
#include "ktl/ktl_bool_vector.h"
#include "ktl/msg_internal_error.h"

namespace {

constexpr int GLOBAL_CLOCK = 1;

// A + B, for the arithmetic cells of either group of families.
constexpr unsigned long long PROPAGATE_AND_GENERATE_MASK = 0x11116666;
constexpr unsigned long long TWO_OPERANDS_MASK = 0x0000CCCC00005555;

// bit_name("sum", 3) gives "sum[3]".
std::string bit_name(const std::string& name, size_t bit) {
    return name + "[" + std::to_string(bit) + "]";
}

bool is_clock_port(DB_INPUT_PORT_TYPE port) {
    return port == DB_CLOCK || port == DB_CLK0 || port == DB_CLK1;
}

}  // namespace

ATOM_SIGNAL::ATOM_SIGNAL(CDB_ATOM_NODE* atom)
    : m_kind(DRIVEN), m_driver(atom->get_own_oterm() ? atom->get_own_oterm() : atom->get_single_oterm()) {
    // Blocks from dsp and ram start without outputs; what they drive is taken from outputs_of
    // instead.
    if (!m_driver) MSG_INTERNAL_ERROR::report("the atom has one output of its own", "HOST");
}

// Answers a copy and leaves this signal as it is; inverting twice gives the first one back.
// Whether the load can take an inverted signal is checked later, in connect.
ATOM_SIGNAL ATOM_SIGNAL::operator!() const {
    if (m_kind != DRIVEN) MSG_INTERNAL_ERROR::report("only what an atom drives is inverted", "HOST");
    ATOM_SIGNAL inverse = *this;
    inverse.m_is_inverted = !m_is_inverted;
    return inverse;
}

CDB_ATOM_NODE* ATOM_SIGNAL::atom() const {
    // Constants and open signals have no driver and answer null.
    return m_driver ? m_driver->get_my_node() : nullptr;
}

ATOM_DESIGN::ATOM_DESIGN(DEV_FAMILY_ENUM family)
    : m_facade(std::make_unique<CMP_FACADE>(family, "AUTO")),
      m_netlist(std::make_unique<CDB_ATOM_NETLIST>()),
      m_chip_entry(std::make_unique<CDB_CHIP_DB_ENTRY>(m_netlist.get())),
      m_utility(std::make_unique<AMM_ATOM_MOD_UTILITY>(m_facade->get_namespace())) {
    CDB_CMP_ENTRY::set_chip_db_entry(m_facade->get_namespace(), m_chip_entry.get());
    m_facade->get_namespace()->get_name("");
    m_facade->get_global_options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, true);
}

bool ATOM_DESIGN::dump(const std::string& path) {
    return CUT_ATOM_DUMPER(m_chip_entry.get()).dump_atom_netlist(FIO_PATH(path), m_netlist.get(), true);
}

// Pins

CDB_ATOM_NODE* ATOM_DESIGN::clock(const std::string& name, int period) {
    CDB_ATOM_NODE* pin = input(name);
    // The recorded output lets get_global_type treat the pin as a clock whatever port it feeds
    // first. A pin made with input has no such entry and no period.
    m_clocks.push_back({name, period, pin->get_single_oterm()});
    return pin;
}

CDB_ATOM_NODE* ATOM_DESIGN::input(const std::string& name) {
    CDB_ATOM_NODE* pin = create(CDB_ATOM_TYPE_IO, name);
    pin->add_output_term(DB_PIN_OUT);
    return pin;
}

CDB_ATOM_NODE* ATOM_DESIGN::output(const std::string& name, ATOM_SIGNAL data) {
    CDB_ATOM_NODE* pin = create(CDB_ATOM_TYPE_IO, name);
    connect(pin, DB_PIN_IN, data);
    return pin;
}

ATOM_BUS ATOM_DESIGN::inputs(const std::string& name, int width) {
    ATOM_BUS bus;
    for (int i = 0; i < width; ++i) bus.push_back(input(bit_name(name, i)));
    return bus;
}

void ATOM_DESIGN::outputs(const std::string& name, const ATOM_BUS& data) {
    for (size_t i = 0; i < data.size(); ++i) output(bit_name(name, i), data[i]);
}

// Cells

CDB_ATOM_NODE* ATOM_DESIGN::lut(const std::string& name, const char* equation, const ATOM_BUS& inputs) {
    CDB_LUTMASK mask;
    mask.set_equation(equation, true);
    return lut(name, mask.get_value(), inputs);
}

CDB_ATOM_NODE* ATOM_DESIGN::lut(const std::string& name, unsigned long long mask, const ATOM_BUS& inputs) {
    CDB_ATOM_NODE* cell = create(CDB_ATOM_TYPE_LCELL, name);
    // All data inputs are made, also those left unused. The ports are reached by counting up from
    // DB_DATAA, so inputs must not hold more than max_num_inputs signals.
    for (int i = 0; i < CDB_LUTMASK::max_num_inputs; ++i)
        cell->add_input_term(DB_INPUT_PORT_TYPE(DB_DATAA + i));
    for (size_t i = 0; i < inputs.size(); ++i) connect(cell, DB_INPUT_PORT_TYPE(DB_DATAA + i), inputs[i]);
    cell->add_output_term(DB_COMB_OUT);
    cell->set_lutmask(CDB_LUTMASK(CDB_LUTMASK::max_num_inputs, mask));
    return cell;
}

CDB_ATOM_NODE* ATOM_DESIGN::extended_lut(const std::string& name, unsigned long long mask,
                                         const ATOM_BUS& inputs) {
    CDB_ATOM_NODE* cell = lut(name, mask, inputs);
    cell->set_bit(CDB_ATOM_BITS_EXTENDED_LUT, true);
    return cell;
}

CDB_ATOM_NODE* ATOM_DESIGN::arith(const std::string& name, unsigned long long mask, const ATOM_BUS& inputs,
                                  ATOM_SIGNAL carry_in, ATOM_SIGNAL share_in) {
    CDB_ATOM_NODE* cell = create(CDB_ATOM_TYPE_LCELL, name);
    for (size_t i = 0; i < inputs.size(); ++i) connect(cell, DB_INPUT_PORT_TYPE(DB_DATAA + i), inputs[i]);
    connect(cell, DB_CIN, carry_in);
    cell->add_output_term(DB_SUM_OUT);
    cell->add_output_term(DB_COUT);
    // The share input, the share output and the mode bit belong together: a cell gets all three or
    // none.
    if (!share_in.is_open()) {
        connect(cell, DB_SHAREIN, share_in);
        cell->add_output_term(DB_SHAREOUT);
        cell->set_bit(CDB_ATOM_BITS_SHARED_ARITH, true);
    }
    cell->set_lutmask(CDB_LUTMASK(CDB_LUTMASK::max_num_inputs, mask));
    return cell;
}

// A ripple-carry chain, lowest bit first. The sum is as wide as the shorter operand and the last
// carry is dropped: with 4 bits, 9 + 8 gives 1.
ATOM_BUS ATOM_DESIGN::adder(const std::string& name, const ATOM_BUS& a, const ATOM_BUS& b) {
    const unsigned long long mask =
        dev_is_zandor_group(m_facade->get_family()) ? PROPAGATE_AND_GENERATE_MASK : TWO_OPERANDS_MASK;
    ATOM_BUS sum;
    ATOM_SIGNAL carry = ATOM_SIGNAL::gnd();
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
        CDB_ATOM_NODE* cell = arith(bit_name(name, i), mask, {a[i], b[i]}, carry);
        // The carry has to be named by its port, because the cell taken as a signal in the next
        // line stands for its sum.
        carry = cell->get_output_term_by_type(DB_COUT);
        sum.push_back(cell);
    }
    return sum;
}

CDB_ATOM_NODE* ATOM_DESIGN::reg(const std::string& name, ATOM_SIGNAL data, const ATOM_CONTROLS& controls) {
    CDB_ATOM_NODE* cell = create(CDB_ATOM_TYPE_REGISTER, name);
    cell->add_output_term(DB_REG_OUT);
    cell->add_input_term(DB_DATAIN);
    connect(cell, DB_DATAIN, data);
    connect(cell, DB_CLOCK, controls.clock);
    const std::pair<DB_INPUT_PORT_TYPE, const ATOM_SIGNAL*> others[] = {
        {DB_ENA, &controls.enable},      {DB_ACLR, &controls.clear},      {DB_SCLR, &controls.sync_clear},
        {DB_SLOAD, &controls.sync_load}, {DB_SDATA, &controls.sync_data},
    };
    // A control that was not given gets no input term at all. Data and clock are connected in any
    // case.
    for (const auto& [port, signal] : others)
        if (!signal->is_open()) connect(cell, port, *signal);
    return cell;
}

ATOM_BUS ATOM_DESIGN::regs(const std::string& name, const ATOM_BUS& data, const ATOM_CONTROLS& controls) {
    ATOM_BUS bus;
    for (size_t i = 0; i < data.size(); ++i) bus.push_back(reg(bit_name(name, i), data[i], controls));
    return bus;
}

ATOM_BUS ATOM_DESIGN::reg_chain(const std::string& name, ATOM_SIGNAL data, int length,
                                const ATOM_CONTROLS& controls) {
    ATOM_BUS chain;
    for (int i = 0; i < length; ++i)
        chain.push_back(reg(bit_name(name, i), i ? chain.back() : data, controls));
    return chain;
}

// Blocks

CDB_ATOM_NODE* ATOM_DESIGN::dsp(const std::string& name, const ATOM_BUS& ax, const ATOM_BUS& ay) {
    CDB_ATOM_NODE* block = create(CDB_ATOM_TYPE_MAC, name);
    connect_bus(block, DB_AX, ax);
    connect_bus(block, DB_AY, ay);
    return block;
}

// Makes the inputs only; the data outputs are added by a later call of outputs_of with the port
// and width wanted.
CDB_ATOM_NODE* ATOM_DESIGN::ram(const std::string& name, ATOM_SIGNAL clock, ATOM_SIGNAL write_enable,
                                const ATOM_BUS& address, const ATOM_BUS& data) {
    CDB_ATOM_NODE* block = create(CDB_ATOM_TYPE_RAM, name);
    connect(block, DB_CLOCK, clock);
    connect(block, DB_WRITE_ENABLE, write_enable);
    connect_bus(block, DB_WRITE_ADDRESS, address);
    connect_bus(block, DB_DATAIN, data);
    return block;
}

// One bit wide. Both clock ports get the same clock, and the write enable is tied high, so no
// signal can hold back a write.
CDB_ATOM_NODE* ATOM_DESIGN::lutram(const std::string& name, ATOM_SIGNAL clock, ATOM_SIGNAL data,
                                   const ATOM_BUS& write_address, const ATOM_BUS& read_address,
                                   unsigned long long contents) {
    CDB_ATOM_NODE* cell = create(CDB_ATOM_TYPE_LUTRAM, name);
    connect(cell, DB_CLK0, clock);
    connect(cell, DB_CLK1, clock);
    connect(cell, DB_PORTA_DATAIN, data);
    connect(cell, DB_WRITE_ENABLE, ATOM_SIGNAL::vcc());
    connect_bus(cell, DB_WRITE_ADDRESS, write_address);
    connect_bus(cell, DB_READ_ADDRESS, read_address);
    cell->add_output_term(DB_PORT_B_DATA_OUT);

    // Five write address bits give 32 words, and the last word is then 31.
    const int words = 1 << write_address.size();
    KTL_BOOL_VECTOR bits(words);
    // Bit n of contents is the start value of word n: contents of 5 sets words 0 and 2. The limit
    // of 64 keeps the shift within the width of contents; words beyond it take nothing from it.
    for (int word = 0; word < std::min(words, 64); ++word) bits.assign(word, word, contents >> word & 1);
    CGA_INTERFACE* parameters = cga_current_interface();
    parameters->set_content_bits(cell, CGA_LUTRAM_CONTENTS, bits);
    parameters->set_int_data(cell, CGA_LUTRAM_ADDRESS_BITS, int(write_address.size()));
    parameters->set_int_data(cell, CGA_LUTRAM_LOGICAL_DEPTH, words);
    parameters->set_int_data(cell, CGA_LUTRAM_LOGICAL_WIDTH, 1);
    parameters->set_int_data(cell, CGA_LUTRAM_LAST_WORD, words - 1);
    return cell;
}

// Adds outputs 0 to width - 1 of the port to the atom and answers them lowest first.
ATOM_BUS ATOM_DESIGN::outputs_of(CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port, int width) {
    ATOM_BUS bus;
    for (int i = 0; i < width; ++i) bus.push_back(atom->add_output_term(port, i));
    return bus;
}

// Connections and hierarchy

CDB_ATOM_NODE* ATOM_DESIGN::create(int atom_type, const std::string& name) {
    // Counts cells, pins and blocks. Boxes are left out here, and the boundary pins of bring_into
    // don't come through this method.
    if (atom_type != CDB_ATOM_TYPE_BLACKBOX) ++m_atom_count;
    if (m_open_boxes.empty())
        return m_netlist->create_atom(atom_type, m_facade->get_namespace()->get_name(name));
    CDB_ATOM_BLACKBOX* box = m_open_boxes.back();
    // The namespace wants the whole path: a register "q" made in the box "core" is named "core|q".
    const std::string path = box->get_instance_name()->get_short_hpath(0) + "|" + name;
    return box->get_child_netlist()->create_atom(atom_type, m_facade->get_namespace()->get_name(path));
}

void ATOM_DESIGN::enter(const std::string& name) {
    // Made before it is pushed, so that the box itself lands in the netlist around it.
    CDB_ATOM_BLACKBOX* box = create(CDB_ATOM_TYPE_BLACKBOX, name)->as_blackbox();
    // Stays after leave, as bring_into needs to find the box of a netlist for later connections
    // too.
    m_boxes[box->create_child_netlist()] = box;
    m_open_boxes.push_back(box);
}

void ATOM_DESIGN::leave() {
    if (m_open_boxes.empty()) MSG_INTERNAL_ERROR::report("a box is open", "HOST");
    m_open_boxes.pop_back();
}

void ATOM_DESIGN::connect_bus(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, const ATOM_BUS& signals) {
    // The place in the bus becomes the index of the port, so element 0 goes to input 0.
    for (size_t i = 0; i < signals.size(); ++i) connect(atom, port, signals[i], int(i));
}

void ATOM_DESIGN::connect(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, ATOM_SIGNAL signal, int index) {
    CDB_ATOM_ITERM* iterm = atom->add_input_term(port, index);
    if (!iterm) MSG_INTERNAL_ERROR::report("the atom has such an input", "HOST");
    if (signal.m_is_inverted && !atom->can_invert_input(port))
        MSG_INTERNAL_ERROR::report("the input can invert", "HOST");
    if (signal.m_kind == ATOM_SIGNAL::OPEN) return iterm->unlink();
    if (signal.m_kind != ATOM_SIGNAL::DRIVEN) return iterm->tie(signal.m_kind == ATOM_SIGNAL::VCC);
    // Asked before the link is made: afterwards this input could be the driver's first load, and
    // its type is not set until the end.
    const int global_type = get_global_type(signal.m_driver, port);
    iterm->link(bring_into(atom->get_parent_netlist(), signal.m_driver, global_type));
    // The inversion is set at the load alone; the boundary pins on the way carry the plain signal.
    iterm->set_inverted(signal.m_is_inverted);
    iterm->set_global_type(global_type);
}

// All loads of a driver have one type, clocks and what is made to clock registers are global.
int ATOM_DESIGN::get_global_type(CDB_ATOM_OTERM* driver, DB_INPUT_PORT_TYPE port) const {
    // The first load settles the type and later ones repeat it, so the order of connections
    // matters. A pin that leads into or out of a box counts as a load here, which is why
    // bring_into sets its type as well.
    if (const CDB_ATOM_ITERM* load = driver->get_first_fanout(CDB_TRAVERSE::LOCAL))
        return load->get_global_type();
    const auto is_source = [driver](const CLOCK& clock) { return clock.source == driver; };
    const bool is_clock = is_clock_port(port) || std::any_of(m_clocks.begin(), m_clocks.end(), is_source);
    return is_clock ? GLOBAL_CLOCK : 0;
}

// The output that stands for the driver in this netlist; makes the pins on the way when they are missing.
CDB_ATOM_OTERM* ATOM_DESIGN::bring_into(CDB_ATOM_NETLIST* netlist, CDB_ATOM_OTERM* driver, int global_type) {
    CDB_ATOM_NETLIST* from = driver->get_my_node()->get_parent_netlist();
    if (from == netlist) return driver;
    // One crossing for each driver and netlist, so a second load in the same box shares the pins
    // of the first. The reference is held while the recursive calls below add entries, so the
    // container must keep references valid when it grows.
    CDB_ATOM_OTERM*& crossing = m_crossings[{driver, netlist}];
    if (crossing) return crossing;

    // Out of the driver's own box when the netlist lies around it, else into the netlist's box.
    const auto outer_box = [this](CDB_ATOM_NETLIST* inner) {
        // The top netlist belongs to no box and gives null, which ends the climb below.
        const auto found = m_boxes.find(inner);
        return found == m_boxes.end() ? nullptr : found->second;
    };
    // Climbs from the driver's netlist towards the top. Meeting the wanted netlist on the way
    // means that it encloses the driver; otherwise the way leads into a box.
    CDB_ATOM_NETLIST* around = from;
    while (around != netlist && outer_box(around)) around = outer_box(around)->get_parent_netlist();
    const bool goes_out = around == netlist;

    // Never null: when going out, the driver's netlist lies inside another one, and when going in,
    // the wanted netlist is not the top one, which the climb would have met.
    CDB_ATOM_BLACKBOX* box = outer_box(goes_out ? from : netlist);
    HDB_INSTANCE_NAME* name = m_facade->get_namespace()->make_unique_name(
        box->get_instance_name(), driver->get_instance_name()->get_unit_name() + "~PORT");
    CDB_ATOM_NODE* port = box->get_child_netlist()->create_atom(CDB_ATOM_TYPE_BOUNDARY, name);
    CDB_ATOM_ITERM* near_side = nullptr;
    CDB_ATOM_OTERM* far_side = nullptr;
    if (goes_out) {
        near_side = port->add_input_term(DB_PIN_IN);
        // The count of the pins so far is the next free index, so each crossing gets a pin of its
        // own on the box.
        far_side = box->add_output_term(DB_PIN_OUT, int(box->get_ordered_output_count()));
    } else {
        near_side = box->add_input_term(DB_PIN_IN, int(box->get_ordered_input_count()));
        far_side = port->add_output_term(DB_PIN_OUT);
    }
    // near_side is the load on the driver's side of the wall, far_side the output that carries on
    // behind it. One belongs to the box, the other to the boundary atom inside.
    cdb_hier_pair(near_side, far_side);
    // Each call passes one wall and leaves the rest to the recursion. From box A to its neighbour
    // B, this call makes the pin into B, and the nested one brings the driver out of A to the
    // netlist that holds both.
    near_side->link(bring_into(near_side->get_my_node()->get_parent_netlist(), driver, global_type));
    near_side->set_global_type(global_type);
    // When going in, far_side is already in the wanted netlist and comes straight back. When going
    // out, it lies one level further out and may have more walls to pass.
    return crossing = bring_into(netlist, far_side, global_type);
}
