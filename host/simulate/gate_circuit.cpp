/*
 * Translates a gate netlist into plain numbered data: cells with input pins and output nets,
 * registers, clears, clocks, RAMs and megafunction instances. BUILDER first numbers the outputs of
 * the gates, then turns gate after gate into cells and other entries, and last brings the cells
 * into an order in which they can be evaluated. Clock logic is then copied onto nets of its own,
 * and the cells that clocks and clears depend on move to the front. The passes build on each other
 * and must keep their order. Trouble with a gate is noted in the circuit's `error`, while building
 * goes on.
 */
#include "host/simulate/gate_circuit.h"

#include <algorithm>
#include <unordered_map>

#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_component.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "host/gates/gate_functions.h"
#include "host/synth/mif.h"

namespace {

using PIN = GATE_CIRCUIT::PIN;
using PINS = std::vector<PIN>;
using CELL = GATE_CIRCUIT::CELL;
constexpr PIN ZERO = GATE_CIRCUIT::ZERO;
constexpr PIN ONE = GATE_CIRCUIT::ONE;

// Decides which gates add_gate() cuts out instead of modelling them. Other components go to
// add_instance(), so a component type that gets a model there has to be absent here.
bool is_opaque(const CDB_SGATE_NODE* node) {
    if (node->get_sgate_type() == CDB_SGATE_COMPONENT_ENUM) {
        const auto type = static_cast<const CDB_SGATE_COMPONENT*>(node)->get_component_type();
        return type == CDB_SGATE_COMPONENT_MULT || type == CDB_SGATE_COMPONENT_MULT_ADD;
    }
    return dynamic_cast<const CDB_SGATE_WYSIWYG*>(node) != nullptr;
}

SIM_BIT get_power_up(const CDB_SGATE_DFF* dff) {
    // A register without a stated power-up value starts unknown, so that a result that depends on
    // it can be told from a real 0 or 1.
    if (!dff->has_stated_power_up()) return SIM_X;
    return dff->get_power_up_flags() & CDB_SGATE_DFF::POWER_UP_VALUE ? SIM_1 : SIM_0;
}

std::string get_terminal_name(const CDB_SGATE_NODE* node, const char* kind, unsigned position) {
    // Output 3 of a gate gets its path followed by "|out3". The position is the index among the
    // gate's terminals, so the name holds as long as their order does.
    return node->get_string_hpath() + "|" + kind + std::to_string(position);
}

class BUILDER {
public:
    BUILDER(GATE_CIRCUIT& circuit, CDB_SGATE_NETLIST* netlist) : m_circuit(circuit), m_netlist(netlist) {}

    void build() {
        for (const CDB_SGATE_NODE* node : m_netlist->nodes()) {
            // Gates may read outputs of gates later in the list, so all nets are numbered before
            // the first gate is added. The outputs of one gate get consecutive numbers, which
            // cells rely on: they store a first net and a count.
            for (unsigned i = 0; i < node->get_oterm_count(); ++i) m_nets[node->get_oterm(i)] = new_net();
        }
        for (CDB_SGATE_NODE* node : m_netlist->nodes()) add_gate(node);
        // Sorting comes first because the two passes after it walk the cells backwards and expect
        // to meet a reader before its driver.
        sort_cells();
        separate_clocks();
        put_control_cells_first();
    }

private:
    unsigned new_net() { return m_circuit.net_count++; }
    // at() throws for an output that is not from this netlist, whereas pin() copes with such a
    // source.
    unsigned net_of(const CDB_SGATE_OTERM* oterm) const { return m_nets.at(oterm); }

    void complain(const CDB_SGATE_NODE* node, const std::string& text) {
        // Keeps the first complaint, as later ones may just follow from it.
        if (m_circuit.error.empty()) m_circuit.error = node->get_string_hpath() + ": " + text;
    }

    // Pins

    PIN pin(const CDB_SGATE_ITERM* iterm) const {
        // An absent terminal reads as constant 0, so callers may pass on what a lookup by port
        // type returned without a check.
        if (!iterm) return ZERO;
        if (iterm->is_vcc_or_gnd()) return iterm->is_vcc() ? ONE : ZERO;
        const auto net = m_nets.find(iterm->get_source());
        // Without a source among the numbered nets, the kind of port decides which constant stands
        // in for the signal.
        if (net == m_nets.end()) return cdb_sgate_idle_value(iterm->get_port_type()) ? ONE : ZERO;
        // The lowest bit carries the inversion: net 7 is pin 14, and pin 15 when inverted.
        return 2 * net->second + iterm->is_inverted();
    }
    PIN pin(const CDB_SGATE_NODE* node, unsigned position) const { return pin(node->get_iterm(position)); }

    PINS pins(const CDB_SGATE_RAM* ram, DB_INPUT_PORT_TYPE port) const {
        PINS result;
        // Ends at the first bit that has no terminal, so the bits of a port must be numbered from
        // 0 without gaps.
        for (unsigned i = 0; const CDB_SGATE_ITERM* iterm = ram->get_iterm_by_type(port, i); ++i) {
            result.push_back(pin(iterm));
        }
        return result;
    }

    unsigned clock(PIN pin) {
        if (pin == ZERO || pin == ONE) return GATE_CIRCUIT::NO_CLOCK;
        // Keyed by pin and not by net, so the two edges of one signal are two clocks: pins 14 and
        // 15 get different numbers. A known pin gets its old number back, and the size passed
        // along is then ignored.
        const auto [found, is_new] = m_clock_numbers.emplace(pin, m_circuit.clocks.size());
        if (is_new) m_circuit.clocks.push_back(pin);
        return found->second;
    }

    // Cells

    CELL make_cell(GATE_CIRCUIT::OPERATION operation, const PINS& pins, unsigned first_net,
                   unsigned net_count, unsigned item = 0) {
        // The pins of a cell lie in one row of the common list, and the cell keeps their place and
        // count. Cells can therefore be reordered freely while the list of pins stays as it is.
        const unsigned first_pin = m_circuit.pins.size();
        m_circuit.pins.insert(m_circuit.pins.end(), pins.begin(), pins.end());
        return {operation, item, first_pin, static_cast<unsigned>(pins.size()), first_net, net_count};
    }
    void add_cell(GATE_CIRCUIT::OPERATION operation, const PINS& pins, unsigned first_net,
                  unsigned net_count = 1, unsigned item = 0) {
        m_circuit.cells.push_back(make_cell(operation, pins, first_net, net_count, item));
    }

    void add_gate(CDB_SGATE_NODE* node) {
        // Must come before the switch, which would send multiplier components to add_instance().
        if (is_opaque(node)) return cut(node);
        switch (node->get_sgate_type()) {
            case CDB_SGATE_IO_ENUM:
                return add_pin(node);
            case CDB_SGATE_COMB_ENUM:
                return add_comb(static_cast<const CDB_SGATE_COMB*>(node));
            case CDB_SGATE_BUFFER_ENUM:
                return add_buffer(static_cast<const CDB_SGATE_BUFFER*>(node));
            case CDB_SGATE_MUX_ENUM:
                // The last 1 is the number of select pins at the head of the list, as for the wide
                // multiplexers that add_operator() makes.
                return add_cell(GATE_CIRCUIT::WIDE_MUX,
                                {pin(node, CDB_SGATE_MUX::SELECT), pin(node, CDB_SGATE_MUX::DATA_0),
                                 pin(node, CDB_SGATE_MUX::DATA_1)},
                                net_of(node->get_oterm(0)), 1, 1);
            case CDB_SGATE_LATCH_ENUM:
                return add_cell(GATE_CIRCUIT::LATCH,
                                {pin(node, CDB_SGATE_LATCH::DATA), pin(node, CDB_SGATE_LATCH::ENABLE),
                                 pin(node, CDB_SGATE_LATCH::CLEAR), pin(node, CDB_SGATE_LATCH::CLEAR_2)},
                                net_of(node->get_oterm(0)));
            case CDB_SGATE_DFF_ENUM:
                return add_register(static_cast<const CDB_SGATE_DFF*>(node));
            case CDB_SGATE_OPERATOR_ENUM:
                return add_operator(static_cast<CDB_SGATE_OPERATOR*>(node));
            case CDB_SGATE_SYNCHRONOUS_RAM_ENUM:
            case CDB_SGATE_ASYNCHRONOUS_RAM_ENUM:
                return add_ram(static_cast<const CDB_SGATE_RAM*>(node));
            case CDB_SGATE_COMPONENT_ENUM:
                return add_instance(static_cast<const CDB_SGATE_COMPONENT*>(node));
            default:
                complain(node, "unknown kind of gate");
        }
    }

    void add_pin(const CDB_SGATE_NODE* node) {
        const HDB_INSTANCE_NAME* instance = node->get_instance_name();
        const std::string name = instance ? instance->get_short_hpath(0) : node->get_name();
        // A pin that has an output terminal drives the circuit and counts as an input of it; its
        // own input terminals are then not looked at.
        if (node->get_oterm_count() > 0) {
            // Whether the input is a clock or data isn't known until all its readers are there, so
            // separate_clocks() sets the last three values.
            m_circuit.inputs.push_back({name, net_of(node->get_oterm(0)), 0, false, false});
        } else {
            m_circuit.outputs.push_back({name, pin(node, 0)});
        }
    }

    // What nobody can look into is replaced by pins: its outputs are inputs, its inputs outputs.
    void cut(const CDB_SGATE_NODE* node) {
        // The terminals are named by position, so both sides of the cut can be found again by
        // name.
        for (unsigned i = 0; i < node->get_oterm_count(); ++i) {
            m_circuit.inputs.push_back(
                {get_terminal_name(node, "out", i), net_of(node->get_oterm(i)), 0, false, false});
        }
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
            m_circuit.outputs.push_back({get_terminal_name(node, "in", i), pin(node, i)});
        }
    }

    void add_comb(const CDB_SGATE_COMB* comb) {
        // Indexed by get_comb_type(), so the order here has to be that of the gate types.
        static const GATE_CIRCUIT::OPERATION OPERATIONS[] = {GATE_CIRCUIT::AND, GATE_CIRCUIT::OR,
                                                             GATE_CIRCUIT::XOR};
        PINS inputs;
        for (unsigned i = 0; i < comb->get_iterm_count(); ++i) {
            // An open input is left out instead of read through pin(), whose idle constant could
            // decide the result: a 0 would hold an AND at 0.
            if (comb->get_iterm(i)->is_connected()) inputs.push_back(pin(comb, i));
        }
        add_cell(OPERATIONS[comb->get_comb_type()], inputs, net_of(comb->get_oterm(0)));
    }

    void add_buffer(const CDB_SGATE_BUFFER* buffer) {
        const unsigned net = net_of(buffer->get_oterm(0));
        // A buffer becomes an AND of one input, which passes it on unchanged. One of type
        // ANY_VALUE gets a cell without pins, as its input doesn't matter.
        const bool has_any_value = buffer->get_buffer_type() == CDB_SGATE_BUFFER::ANY_VALUE;
        has_any_value ? add_cell(GATE_CIRCUIT::ANY_VALUE, {}, net)
                      : add_cell(GATE_CIRCUIT::AND, {pin(buffer, 0)}, net);
    }

    void add_register(const CDB_SGATE_DFF* dff) {
        for (unsigned i = CDB_SGATE_DFF::DATA; i <= CDB_SGATE_DFF::SYNC_LOAD; ++i) {
            // Noted and not fatal here: pin() reads the missing input as constant 0 in the lines
            // below.
            if (!dff->get_iterm(i)) complain(dff, "the register has no input " + std::to_string(i));
        }
        // RESERVED_5 has to be something other than constant 0, the other two constant 0. The
        // entry made below has no place for these three, so a register that uses them could not be
        // represented.
        if (pin(dff, CDB_SGATE_DFF::RESERVED_5) == ZERO || pin(dff, CDB_SGATE_DFF::RESERVED_6) != ZERO ||
            pin(dff, CDB_SGATE_DFF::SYNC_LOAD) != ZERO) {
            complain(dff, "a reserved input of the register is in use");
        }
        add_register(net_of(dff->get_oterm(0)), pin(dff, CDB_SGATE_DFF::CLOCK), pin(dff, CDB_SGATE_DFF::DATA),
                     pin(dff, CDB_SGATE_DFF::ENABLE), pin(dff, CDB_SGATE_DFF::SYNC_CLEAR),
                     {pin(dff, CDB_SGATE_DFF::CLEAR), pin(dff, CDB_SGATE_DFF::CLEAR_2)}, get_power_up(dff));
    }

    void add_register(unsigned net, PIN clock_pin, PIN data, PIN enable, PIN sync_clear, const PINS& clears,
                      SIM_BIT power_up) {
        // Clears are listed apart and refer to their register by number, which is the size of the
        // list before the push below; the loop must stay ahead of it. A constant 0 never clears
        // and is dropped.
        for (const PIN clear : clears) {
            if (clear != ZERO) m_circuit.clears.push_back({unsigned(m_circuit.registers.size()), clear});
        }
        m_circuit.registers.push_back({net, clock(clock_pin), data, enable, sync_clear, power_up});
    }

    // Operators

    void add_operator(CDB_SGATE_OPERATOR* op) {
        PINS a = get_operand(op, OPERATOR_SELECT_PORT), b = get_operand(op, OPERATOR_DATA_PORT);
        const unsigned width = op->get_width(OPERATOR_OUTPUT_PORT);
        // There is no first output to ask for in this case, and nothing could read the result.
        if (width == 0) return;
        const unsigned first_net =
            net_of(op->get_port(OPERATOR_OUTPUT_PORT)->get_oterm(0));  // outputs have nets in a row
        switch (op->get_operator_type()) {
            case CDB_SGATE_OPERATOR::MULTIPLEXER: {
                // Taken before the data are appended to `a`, since afterwards nothing tells where
                // the select pins end.
                const unsigned select_width = a.size();
                a.insert(a.end(), b.begin(), b.end());
                return add_cell(GATE_CIRCUIT::WIDE_MUX, a, first_net, 1, select_width);
            }
            case CDB_SGATE_OPERATOR::DECODER:
                return add_cell(GATE_CIRCUIT::DECODER, a, first_net, width);
            case CDB_SGATE_OPERATOR::ADDER:
                return add_arithmetic(GATE_CIRCUIT::ADD, op, a, b);
            case CDB_SGATE_OPERATOR::SUBTRACTOR:
                return add_arithmetic(GATE_CIRCUIT::SUBTRACT, op, a, b);
            case CDB_SGATE_OPERATOR::MULTIPLIER:
                return add_arithmetic(GATE_CIRCUIT::MULTIPLY, op, a, b);
            default:
                complain(op, "unknown type of operator");
        }
    }

    PINS get_operand(CDB_SGATE_OPERATOR* op, int port) const {
        PINS result;
        for (int i = 0; i < op->get_width(port); ++i) result.push_back(pin(op->get_port(port)->get_iterm(i)));
        return result;
    }

    void add_arithmetic(GATE_CIRCUIT::OPERATION operation, CDB_SGATE_OPERATOR* op, PINS a, PINS b) {
        const unsigned width = op->get_width(OPERATOR_OUTPUT_PORT);
        for (PINS* operand : {&a, &b}) {
            // The last pin of an operand is its highest bit. A signed operand repeats it: 110
            // widened to 5 bits becomes 11110. Otherwise, or for an empty operand, zeros fill up.
            const PIN sign = op->is_signed() && !operand->empty() ? operand->back() : ZERO;
            // Also cuts operands that are wider than the output, which loses nothing: the low bits
            // of a sum, difference or product depend on the low bits of the operands alone. Both
            // operands then have `width` pins, so the cell's list splits in the middle.
            operand->resize(width, sign);
        }
        a.insert(a.end(), b.begin(), b.end());
        add_cell(operation, a, net_of(op->get_port(OPERATOR_OUTPUT_PORT)->get_oterm(0)), width);
    }

    // RAM gates

    void add_ram(const CDB_SGATE_RAM* ram) {
        const bool is_synchronous = ram->get_sgate_type() == CDB_SGATE_SYNCHRONOUS_RAM_ENUM;
        // The number the RAM gets when it is pushed at the end. The cells made on the way already
        // refer to it, so no other RAM may be added in between.
        const unsigned item = m_circuit.rams.size();
        GATE_CIRCUIT::RAM result;
        result.is_synchronous = is_synchronous;
        for (int p = 0; p < 2; ++p) {
            result.ports[p] = is_synchronous ? make_synchronous_port(ram, p) : make_asynchronous_port(ram, p);
            result.ports[p].read_width =
                p == 0 ? ram->get_read_data_width() : ram->get_port_b_read_data_width();
            for (int w = 0; w < 2; ++w) {
                const auto behavior = ram->get_read_during_write(CDB_RAM_PORT_ENUM(p), CDB_RAM_PORT_ENUM(w));
                // An asynchronous RAM takes over just the don't-care setting; with any other, the
                // field stays as RAM_PORT initializes it.
                if (is_synchronous || behavior == CDB_RAM_READ_DONT_CARE) {
                    result.ports[p].read_during_write[w] = behavior;
                }
            }
        }
        if (ram->get_clear_mode() == RAM_CONTENTS_HAVE_CLEAR) result.clear = get_contents_clear(ram);
        load_contents(ram, result.contents);

        PINS stored;
        if (!is_synchronous || result.clear != ZERO) {
            // The net of the STORE cell links it to the read ports: they get it as their first
            // pin, so sort_cells() places them after the cell that changes the contents. A
            // synchronous RAM needs this only if its contents can be cleared, as its writes wait
            // for a clock.
            stored = {2 * new_net()};
            PINS pins = {result.clear};
            for (int p = 0; p < 2 && !is_synchronous; ++p) append_write(result.ports[p], pins);
            add_cell(GATE_CIRCUIT::STORE, pins, stored[0] / 2, 1, item);
        }
        // Reads both ports of `result`, since a read can depend on the other port's writes; so it
        // comes after the ports are complete and before `result` is moved away.
        for (int p = 0; p < 2; ++p) add_read_port(ram, result, item, p, stored);
        m_circuit.rams.push_back(std::move(result));
    }

    static void append(PINS& to, const PINS& from) { to.insert(to.end(), from.begin(), from.end()); }
    static void append_write(const GATE_CIRCUIT::RAM_PORT& port, PINS& to) {
        // Lists what a write depends on, so that a cell with these pins is evaluated after their
        // drivers.
        to.push_back(port.write_enable);
        for (const PINS* bus : {&port.write_address, &port.write_data, &port.byte_enables}) append(to, *bus);
    }

    void add_read_port(const CDB_SGATE_RAM* ram, const GATE_CIRCUIT::RAM& result, unsigned item, int p,
                       PINS pins) {
        const GATE_CIRCUIT::RAM_PORT& port = result.ports[p];
        // A width of 0 means that the port isn't read, and there would be no read data net to
        // start from.
        if (port.read_width == 0) return;
        append(pins, port.read_address);
        for (int w = 0; w < 2; ++w) {
            const GATE_CIRCUIT::RAM_PORT& writer = result.ports[w];
            // With new data a read shows what is being written, so it has to follow the write pins
            // too. Where the result is left open, it matters instead which word the next edge will
            // write, hence the pins of the coming write.
            if (port.read_during_write[w] == CDB_RAM_READ_NEW_DATA) append_write(writer, pins);
            if (port.read_during_write[w] != CDB_RAM_READ_DONT_CARE) continue;
            pins.push_back(writer.next_write_enable);
            append(pins, writer.next_write_address);
        }
        const unsigned first_net = net_of(ram->get_oterm_by_type(SGATE_RAM_PORTS[p].read_data, 0));
        add_cell(p == 0 ? GATE_CIRCUIT::READ_PORT_A : GATE_CIRCUIT::READ_PORT_B, pins, first_net,
                 port.read_width, item);
    }

    GATE_CIRCUIT::RAM_PORT make_write_port(const CDB_SGATE_RAM* ram, int p) const {
        const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[p];
        GATE_CIRCUIT::RAM_PORT port;
        // A port without a write enable gets constant 0 here and so never writes.
        port.write_enable = pin(ram->get_iterm_by_type(types.write_enable, 0));
        port.write_address = pins(ram, types.write_address);
        port.write_data = pins(ram, types.write_data);
        port.byte_enables = pins(ram, types.byte_enable);
        port.read_address = pins(ram, types.read_address);
        return port;
    }

    GATE_CIRCUIT::RAM_PORT make_synchronous_port(const CDB_SGATE_RAM* ram, int p) {
        const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[p];
        GATE_CIRCUIT::RAM_PORT port = make_write_port(ram, p);
        port.write_clock = clock(pin(ram->get_iterm_by_type(types.write_clock, 0)));
        // The write pins show before the edge what it will write, so they also serve as the coming
        // write. Without a clock none is coming, whatever the enable says.
        port.next_write_enable = port.write_clock == GATE_CIRCUIT::NO_CLOCK ? ZERO : port.write_enable;
        port.next_write_address = port.write_address;

        const CDB_SGATE_ITERM* read_clock = ram->get_iterm_by_type(types.read_clock, 0);
        // Without a clock of its own the port has no address registers inside, and the clock is
        // looked for at the registers in front of it.
        if (!read_clock->get_source()) {
            port.read_clock = find_read_clock(ram, p);
            return port;
        }
        port.read_clock = clock(pin(read_clock));
        // Makes the address registers inside the RAM visible as ordinary ones, a new net for each
        // bit. The port then reads its address from their outputs, and they start unknown.
        for (PIN& address : port.read_address) {
            const unsigned net = new_net();
            add_register(net, pin(read_clock), address,
                         pin(ram->get_iterm_by_type(types.read_clock_enable, 0)), ZERO,
                         {pin(ram->get_iterm_by_type(types.read_clear, 0))}, SIM_X);
            address = 2 * net;
        }
        return port;
    }

    GATE_CIRCUIT::RAM_PORT make_asynchronous_port(const CDB_SGATE_RAM* ram, int p) {
        const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[p];
        GATE_CIRCUIT::RAM_PORT port = make_write_port(ram, p);
        port.read_clock = find_read_clock(ram, p);
        // The coming write is what the registers before the RAM will show after the next edge,
        // which is what their data inputs show now.
        port.next_write_enable = look_behind_register(ram->get_iterm_by_type(types.write_enable, 0));
        for (unsigned i = 0; i < port.write_address.size(); ++i) {
            port.next_write_address.push_back(
                look_behind_register(ram->get_iterm_by_type(types.write_address, i)));
        }
        return port;
    }

    PIN look_behind_register(const CDB_SGATE_ITERM* iterm) const {
        CDB_SGATE_OTERM* source = iterm->get_source();
        if (!source || !sutil_is_a_dff(source->get_my_node())) return pin(iterm);
        // An inversion between register and RAM is carried over to the data: data pin 14 seen
        // through an inverted input gives 15.
        return pin(sutil_get_dff_data(source->get_my_node())) ^ iterm->is_inverted();
    }

    // The clock of the registers outside the gate that hold its read address.
    unsigned find_read_clock(const CDB_SGATE_RAM* ram, int p) {
        unsigned result = GATE_CIRCUIT::NO_CLOCK;
        for (unsigned i = 0;; ++i) {
            const CDB_SGATE_ITERM* iterm = ram->get_iterm_by_type(SGATE_RAM_PORTS[p].read_address, i);
            if (!iterm) return result;
            // Bits without a source don't count. One that comes from something other than a
            // register means that the address can change between edges, so there is no read clock.
            if (!iterm->get_source()) continue;
            const CDB_SGATE_NODE* driver = iterm->get_source()->get_my_node();
            if (!sutil_is_a_dff(driver)) return GATE_CIRCUIT::NO_CLOCK;
            result = clock(pin(driver, CDB_SGATE_DFF::CLOCK));
        }
    }

    PIN get_contents_clear(const CDB_SGATE_RAM* ram) const {
        // A clear terminal on the RAM decides if there is one. Otherwise the contents share the
        // second clear of the register that drives the write enable, and without such a register
        // nothing clears them.
        if (const CDB_SGATE_ITERM* clear = ram->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0))
            return pin(clear);
        CDB_SGATE_OTERM* source = ram->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0)->get_source();
        if (!source || !sutil_is_a_dff(source->get_my_node())) return ZERO;
        return pin(source->get_my_node(), CDB_SGATE_DFF::CLEAR_2);
    }

    void load_contents(const CDB_SGATE_RAM* ram, std::vector<SIM_BIT>& contents) {
        const size_t bits = ram->get_bit_count();
        if (bits >= CDB_RAM_MOST_WORDS) return complain(ram, "the RAM is too large");
        // Bits that no file sets stay unknown. This precedes the checks below, so contents of full
        // size are there even when the file can't be used.
        contents.assign(bits, SIM_X);
        if (ram->get_mif_filename().empty()) return;
        SUTIL_MIF mif;
        std::string error;
        if (!sutil_read_mif(ram->get_mif_filename(), &mif, &error)) return complain(ram, error);
        const unsigned widths[] = {ram->get_read_data_width(), ram->get_write_data_width(),
                                   ram->get_port_b_read_data_width(), ram->get_port_b_write_data_width()};
        // The file's words must be as wide as a port's, since its bits are taken over in one row
        // without regrouping.
        if (std::find(std::begin(widths), std::end(widths), mif.width) == std::end(widths)) {
            return complain(ram, "the words of " + ram->get_mif_filename() + " fit no port");
        }
        // A short file leaves the remaining bits unknown, and what a long one has too much is
        // ignored.
        for (size_t i = 0; i < std::min(bits, mif.bits.size()); ++i)
            contents[i] = mif.bits[i] ? SIM_1 : SIM_0;
    }

    // Megafunctions

    void add_instance(const CDB_SGATE_COMPONENT* component) {
        std::string error;
        // Used here just to translate port names into numbers and to tell which inputs act at
        // once; it ends with this method, and the instance is given the component.
        const std::unique_ptr<MEGAFUNCTION_MODEL> model = MEGAFUNCTION_MODEL::create(component, &error);
        if (!model) return complain(component, error);
        GATE_CIRCUIT::INSTANCE instance{component, {}, {}, {}};
        PINS followed;
        for (const CDB_SGATE_COMPONENT_PORT& port : component->get_ports()) {
            for (size_t bit = 0; bit < port.iterms.size(); ++bit) {
                if (!port.iterms[bit]) continue;
                const int number = model->find_input(port.name, bit);
                if (number < 0) return complain(component, "there is no such input as " + port.name);
                const PIN input = pin(port.iterms[bit]);
                if (port.iterms[bit]->get_port_type() == DB_CLOCK) {
                    // A constant clock never ticks and is left out. Clocks go by their number, not
                    // by pin, so they stay out of input_pins.
                    if (clock(input) != GATE_CIRCUIT::NO_CLOCK)
                        instance.clocks.emplace_back(number, clock(input));
                    continue;
                }
                instance.input_pins.emplace_back(number, input);
                // Only inputs that reach an output without waiting for a clock become pins of the
                // cell. The others would add order constraints, and even loops, that aren't there.
                if (model->is_combinational(number)) followed.push_back(input);
            }
            for (size_t bit = 0; bit < port.oterms.size(); ++bit) {
                if (!port.oterms[bit]) continue;
                const int number = model->find_output(port.name, bit);
                if (number < 0) return complain(component, "there is no such output as " + port.name);
                instance.output_nets.emplace_back(number, net_of(port.oterms[bit]));
            }
        }
        if (component->get_oterm_count() == 0) return;
        // One cell covers the outputs of all ports, as they have nets in a row. It refers to the
        // instance by the number that the push below gives it.
        add_cell(GATE_CIRCUIT::MODEL, followed, net_of(component->get_oterm(0)), component->get_oterm_count(),
                 m_circuit.instances.size());
        m_circuit.instances.push_back(std::move(instance));
    }

    // Order

    void sort_cells() {
        constexpr unsigned NONE = ~0u;
        std::vector<CELL>& cells = m_circuit.cells;
        // Nets of inputs, registers and constants keep NONE. They hold nobody up, so a path
        // through a register is no loop.
        std::vector<unsigned> drivers(m_circuit.net_count, NONE);
        for (unsigned c = 0; c < cells.size(); ++c) {
            std::fill_n(drivers.begin() + cells[c].first_net, cells[c].net_count, c);
        }
        // The readers of each cell in one row, with `first_reader` telling where they begin.
        std::vector<unsigned> first_reader(cells.size() + 1), waits_for(cells.size());
        auto for_each_driver = [&](unsigned c, auto action) {
            for (unsigned i = 0; i < cells[c].pin_count; ++i) {
                const unsigned driver = drivers[m_circuit.pins[cells[c].first_pin + i] / 2];
                if (driver != NONE) action(driver);
            }
        };
        // Counting one place further on lets the sums below turn counts into starts: with 2
        // readers of cell 0 and 3 of cell 1, first_reader becomes 0, 2, 5. A cell that reads a
        // driver twice counts twice, here and in waits_for, so the numbers agree.
        for (unsigned c = 0; c < cells.size(); ++c)
            for_each_driver(c, [&](unsigned d) { ++first_reader[d + 1]; });
        for (unsigned c = 0; c < cells.size(); ++c) first_reader[c + 1] += first_reader[c];
        std::vector<unsigned> readers(first_reader.back()), next = first_reader;
        for (unsigned c = 0; c < cells.size(); ++c) {
            for_each_driver(c, [&](unsigned d) {
                readers[next[d]++] = c;
                ++waits_for[c];
            });
        }

        std::vector<unsigned> order;
        for (unsigned c = 0; c < cells.size(); ++c) {
            if (waits_for[c] == 0) order.push_back(c);
        }
        // `order` is also the queue: it grows while it is walked, and a cell enters when the last
        // driver it waited for has been placed.
        for (size_t i = 0; i < order.size(); ++i) {
            for (unsigned r = first_reader[order[i]]; r < first_reader[order[i] + 1]; ++r) {
                if (--waits_for[readers[r]] == 0) order.push_back(readers[r]);
            }
        }
        // Cells not reached lie on a loop or depend on one. They follow in their former order, so
        // none is lost.
        m_circuit.has_loops = order.size() < cells.size();
        for (unsigned c = 0; c < cells.size(); ++c) {
            if (waits_for[c] > 0) order.push_back(c);
        }
        std::vector<CELL> sorted;
        for (const unsigned c : order) sorted.push_back(cells[c]);
        cells = std::move(sorted);
    }

    void separate_clocks() {
        std::vector<bool> is_needed(m_circuit.net_count);
        std::vector<bool> is_clock(m_circuit.net_count);
        std::vector<bool> is_data(m_circuit.net_count);
        // Has to happen before clock cells are made below, since their pins go to the same list
        // and would make clocks look like data.
        for (const PIN pin : m_circuit.pins) is_data[pin / 2] = true;
        for (const GATE_CIRCUIT::CLEAR& clear : m_circuit.clears) is_data[clear.pin / 2] = true;
        for (const GATE_CIRCUIT::INSTANCE& instance : m_circuit.instances) {
            for (const auto& [number, pin] : instance.input_pins) is_data[pin / 2] = true;
        }
        for (const PIN clock : m_circuit.clocks) is_clock[clock / 2] = is_needed[clock / 2] = true;
        // Cells with state aren't copied, as a second one would hold a state of its own. The clock
        // copies read the nets of the originals.
        auto moves_clocks = [&](const CELL& cell) { return !has_state(cell) && drives(cell, is_needed); };
        // Going backwards, one pass reaches everything that clocks depend on, since drivers come
        // before their readers when there are no loops.
        for (auto cell = m_circuit.cells.rbegin(); cell != m_circuit.cells.rend(); ++cell) {
            if (moves_clocks(*cell)) mark_inputs(*cell, is_needed);
        }

        std::unordered_map<unsigned, unsigned> clock_nets;
        auto separate = [&](PIN pin) {
            const auto net = clock_nets.find(pin / 2);
            // A net without a copy, such as a register's, is used as it is, and the inversion is
            // kept: if net 7 has the copy 30, pin 15 becomes 61.
            return net == clock_nets.end() ? pin : 2 * net->second + (pin & 1);
        };
        for (GATE_CIRCUIT::INPUT& input : m_circuit.inputs) {
            input.is_data = is_data[input.net];
            if (!is_needed[input.net]) continue;
            input.is_clock = is_clock[input.net];
            input.clock_net = clock_nets[input.net] = new_net();
        }
        // Going forwards, the copies of a cell's drivers are already in clock_nets when its own
        // pins are translated.
        for (const CELL& cell : m_circuit.cells) {
            if (!moves_clocks(cell)) continue;
            PINS pins;
            for (unsigned i = 0; i < cell.pin_count; ++i)
                pins.push_back(separate(m_circuit.pins[cell.first_pin + i]));
            const unsigned first_net = m_circuit.net_count;
            for (unsigned i = 0; i < cell.net_count; ++i) clock_nets[cell.first_net + i] = new_net();
            m_circuit.clock_cells.push_back(
                make_cell(cell.operation, pins, first_net, cell.net_count, cell.item));
        }
        // Changes the pins but not their positions, so the clock numbers in registers, RAMs and
        // instances stay valid. m_clock_numbers still has the old pins, so clock() must not be
        // called from here on.
        for (PIN& clock : m_circuit.clocks) clock = separate(clock);
    }

    // Clocks and clears act on each other, so what they see is followed before the rest.
    void put_control_cells_first() {
        // Sized after separate_clocks(), because the clock pins may now refer to the nets added
        // there.
        std::vector<bool> is_seen(m_circuit.net_count);
        for (const PIN clock : m_circuit.clocks) is_seen[clock / 2] = true;
        for (const CELL& cell : m_circuit.clock_cells) mark_inputs(cell, is_seen);
        for (const GATE_CIRCUIT::CLEAR& clear : m_circuit.clears) is_seen[clear.pin / 2] = true;
        auto is_control = [&](const CELL& cell) {
            // With loops the order can't tell what depends on what, so every cell counts as
            // control.
            return m_circuit.has_loops || has_state(cell) || drives(cell, is_seen);
        };
        for (auto cell = m_circuit.cells.rbegin(); cell != m_circuit.cells.rend(); ++cell) {
            if (is_control(*cell)) mark_inputs(*cell, is_seen);
        }
        // Stable, so both groups keep the order of sort_cells(). No control cell reads from the
        // others, as the pass above marked its inputs.
        const auto others = std::stable_partition(m_circuit.cells.begin(), m_circuit.cells.end(), is_control);
        m_circuit.control_cells = others - m_circuit.cells.begin();
    }

    // Relies on the order of the operations: whatever is declared after MULTIPLY counts as having
    // state, so a new operation has to be put on the right side of it.
    static bool has_state(const CELL& cell) { return cell.operation > GATE_CIRCUIT::MULTIPLY; }

    static bool drives(const CELL& cell, const std::vector<bool>& nets) {
        const auto first = nets.begin() + cell.first_net;
        return std::find(first, first + cell.net_count, true) != first + cell.net_count;
    }

    void mark_inputs(const CELL& cell, std::vector<bool>& nets) const {
        // Halving a pin drops the inversion, which makes no difference to what depends on what.
        for (unsigned i = 0; i < cell.pin_count; ++i) nets[m_circuit.pins[cell.first_pin + i] / 2] = true;
    }

    GATE_CIRCUIT& m_circuit;
    CDB_SGATE_NETLIST* m_netlist;
    std::unordered_map<const CDB_SGATE_OTERM*, unsigned> m_nets;
    // Numbers are positions in m_circuit.clocks, so the two must grow together, as clock() sees
    // to.
    std::unordered_map<PIN, unsigned> m_clock_numbers;
};

}  // namespace

GATE_CIRCUIT::GATE_CIRCUIT(CDB_SGATE_NETLIST* netlist) {
    // The builder and its maps are gone after this line. Failure shows in `error`, so it should be
    // looked at before the circuit is used.
    BUILDER(*this, netlist).build();
}
