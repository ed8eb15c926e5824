/*
 * Simulates a gate circuit in three values by letting gates, clock edges and clears take turns
 * until nothing moves. A change of inputs enters through apply, which carries out the clock edges
 * it causes while the data nets still hold their old values, and then calls settle for what
 * follows. The nets in m_values are the shared state: cells write them as they are evaluated,
 * while take_edges works out the next value of each register before it writes the first.
 * find_edges leaves its findings in m_edges, where the register, RAM and model steps of the same
 * instant look them up.
 */
#include "host/simulate/gate_simulator.h"

#include <algorithm>

#include "host/synth/megafunction_parts.h"
#include "ktl/msg_internal_error.h"

namespace {

constexpr int MAX_ROUNDS = 1000;  // for what feeds back on itself and may never settle

SIM_BIT if_known(SIM_BIT value, SIM_BIT otherwise) {
    return value == SIM_X ? otherwise : value;
}
SIM_BIT sim_or(SIM_BIT a, SIM_BIT b) {
    // De Morgan's law leaves the treatment of x to sim_and and sim_not.
    return sim_not(sim_and(sim_not(a), sim_not(b)));
}
SIM_BIT sim_xor(SIM_BIT a, SIM_BIT b) {
    return a == SIM_X || b == SIM_X ? SIM_X : SIM_BIT(a ^ b);
}

// Adds b into sum bit by bit, lowest first. The carry out of the top bit is dropped, so the result
// wraps: in two bits 3 + 1 gives 0. b needs at least as many bits as sum.
void add(std::vector<SIM_BIT>& sum, const std::vector<SIM_BIT>& b, SIM_BIT carry) {
    for (size_t i = 0; i < sum.size(); ++i) {
        // The carry below still needs the old bit after sum[i] is overwritten.
        const SIM_BIT a = sum[i];
        sum[i] = sim_xor(sim_xor(a, b[i]), carry);
        carry = sim_or(sim_and(a, b[i]), sim_and(carry, sim_or(a, b[i])));
    }
}

}  // namespace

GATE_SIMULATOR::GATE_SIMULATOR(CDB_SGATE_NETLIST* netlist) : m_circuit(netlist) {
    power_up();
}

void GATE_SIMULATOR::power_up(SIM_BIT unstated, SIM_BIT uninitialized) {
    // A circuit with an error gets no state at all, so get_error has to be asked before anything
    // is simulated.
    if (!m_circuit.error.empty()) return;
    m_values.assign(m_circuit.net_count, SIM_0);
    for (const GATE_CIRCUIT::REGISTER& reg : m_circuit.registers)
        m_values[reg.net] = if_known(reg.power_up, unstated);
    m_next.resize(m_circuit.registers.size());
    m_rams.clear();
    for (const GATE_CIRCUIT::RAM& ram : m_circuit.rams) {
        std::vector<SIM_BIT>& row = m_rams.emplace_back(ram.contents).row;
        for (SIM_BIT& bit : row) bit = if_known(bit, unstated);
    }
    m_models.clear();
    for (const GATE_CIRCUIT::INSTANCE& instance : m_circuit.instances) {
        m_models.push_back(MEGAFUNCTION_MODEL::create(instance.component, nullptr, uninitialized));
    }
    m_edges.assign(m_circuit.clocks.size(), SIM_0);
    m_held_clears.assign(m_circuit.clears.size(), SIM_0);
    // While m_levels is empty find_edges reports nothing, so the nets can take their first values
    // without a clock appearing to rise.
    m_levels.clear();
    settle();
    // Clocks that are high from the start do not rise.
    m_levels.assign(m_circuit.clocks.size(), SIM_1);
    // With each earlier level taken as 1 no edge can come out; the call is there to record the
    // real levels, and its answer is not needed.
    find_edges();
}

// Calls the action with each pin of that name, or of that bus, and its bit.
template <class PINS, class ACTION>
static void for_each_bit(const PINS& pins, const std::string& name, ACTION action) {
    // A pin with exactly this name wins over a bus and ends the search.
    for (const auto& pin : pins) {
        if (pin.name == name) return action(pin, 0);
    }
    for (const auto& pin : pins) {
        // An index takes at least three more characters, as in "y[3]". The bracket has to follow
        // the name directly, so "y" does not match "yes[3]".
        if (pin.name.size() < name.size() + 3 || pin.name.compare(0, name.size(), name) != 0) continue;
        if (pin.name[name.size()] == '[') action(pin, std::stoi(pin.name.substr(name.size() + 1)));
    }
}

void GATE_SIMULATOR::set_input(const std::string& name, uint64_t value) {
    std::vector<CHANGE> changes;
    for_each_bit(m_circuit.inputs, name, [&](const GATE_CIRCUIT::INPUT& input, int bit) {
        // Shifting a 64-bit value by 64 or more is undefined, hence the test of the bit number
        // first.
        changes.push_back({&input, SIM_BIT(bit < 64 && (value >> bit & 1))});
    });
    if (changes.empty()) MSG_INTERNAL_ERROR::report(("there is an input " + name).c_str(), "HOST");
    apply(changes);
}

std::string GATE_SIMULATOR::get_output(const std::string& name) const {
    std::string text;
    for_each_bit(m_circuit.outputs, name, [&](const GATE_CIRCUIT::OUTPUT& output, int bit) {
        // Pins may come in any order, so the text grows on the left as needed, and a bit without a
        // pin stays '-'. With bits 0 and 2 alone, both 1, it becomes "1", then "1-1".
        if (int(text.size()) <= bit) text.insert(0, bit + 1 - text.size(), '-');
        text[text.size() - 1 - bit] = "01x"[read(output.pin)];
    });
    return text;
}

void GATE_SIMULATOR::run_cycle() {
    // Each level goes to all clock inputs in one call of apply, so registers on different clocks
    // see each other's values from before the edge.
    for (const SIM_BIT level : {SIM_1, SIM_0}) {
        std::vector<CHANGE> changes;
        for (const GATE_CIRCUIT::INPUT& input : m_circuit.inputs) {
            if (input.is_clock) changes.push_back({&input, level});
        }
        apply(changes);
    }
}

// An input can have one net for its use as a clock and another for its use as data. The clock nets
// move first and the edges are taken, then the data nets follow: a register that stores its own
// clock pin gets the level from before the edge.
void GATE_SIMULATOR::apply(const std::vector<CHANGE>& changes) {
    bool moves_clocks = false, moves_data = false;
    for (const CHANGE& change : changes) {
        moves_data |= change.input->is_data;
        if (!change.input->clock_net) continue;
        m_values[change.input->clock_net] = change.value;
        moves_clocks = true;
    }
    const bool any_edge = moves_clocks && find_edges();
    if (any_edge) take_edges();
    for (const CHANGE& change : changes) m_values[change.input->net] = change.value;
    // The new levels are already recorded by find_edges; with no register stored and no data input
    // moved, the gates have nothing new to work on.
    if (!any_edge && !moves_data) return;  // most falling edges
    settle();
}

// What clocks and clears do at one instant they do together, so that even a short clear misses no register.
void GATE_SIMULATOR::settle() {
    std::ranges::fill(m_held_clears, SIM_0);
    for (int round = 0;; ++round) {
        if (round == MAX_ROUNDS) MSG_INTERNAL_ERROR::report("clocks and clears come to rest", "HOST");
        // The control cells come first because find_edges and has_clears look at clocks and
        // clears. The other cells can wait while there are just clears to carry out, since
        // registers read their data on an edge alone.
        settle_cells(0, m_circuit.control_cells);
        const bool any_edge = find_edges();
        const bool is_at_rest = !any_edge && !has_clears();
        if (any_edge || is_at_rest) {
            settle_cells(m_circuit.control_cells, m_circuit.cells.size());
            // Models get their inputs here even at rest: the next edge may come from apply, which
            // calls take_edges without settling first.
            for (unsigned i = 0; i < m_models.size(); ++i) set_model_inputs(i);
        }
        if (is_at_rest) break;
        take_edges();
    }
    // A held clear belongs to one instant and must not reach into the next change of inputs.
    std::ranges::fill(m_held_clears, SIM_0);
}

// One pass is enough without loops, which relies on the cells being listed after those that they
// read. With loops it repeats until set_net notices no change in a whole pass.
void GATE_SIMULATOR::settle_cells(unsigned first, unsigned end) {
    for (int round = 0;; ++round) {
        m_has_changed = false;
        for (unsigned i = first; i < end; ++i) evaluate(m_circuit.cells[i]);
        if (!m_circuit.has_loops || !m_has_changed) return;
        if (round == MAX_ROUNDS) MSG_INTERNAL_ERROR::report("loops of gates settle", "HOST");
    }
}

bool GATE_SIMULATOR::find_edges() {
    if (m_levels.empty()) return false;  // still powering up
    for (const CELL& cell : m_circuit.clock_cells) evaluate(cell);
    bool any = false;
    for (size_t i = 0; i < m_levels.size(); ++i) {
        const SIM_BIT level = read(m_circuit.clocks[i]);
        // A clock that stays x has not moved; without this test it would seem to rise anew in each
        // round. From 0 to 1 is an edge, while 0 to x and x to 1 give x, an edge that may have
        // happened.
        const bool is_still = level == m_levels[i];
        m_edges[i] = is_still ? SIM_0 : sim_and(sim_not(m_levels[i]), level);
        // Storing the level makes each edge show up in one call alone, so a caller that is told of
        // an edge has to take it before asking again.
        m_levels[i] = level;
        any |= m_edges[i] != SIM_0;
    }
    return any;
}

bool GATE_SIMULATOR::has_clears() const {
    return std::ranges::any_of(m_circuit.clears, [this](const GATE_CIRCUIT::CLEAR& clear) {
        // A clear counts just while it would change its register. One that is held at 1 over a
        // register that is already 0 is done with, or else settle would never come to rest.
        const SIM_BIT value = m_values[m_circuit.registers[clear.item].net];
        return sim_and(value, sim_not(read(clear.pin))) != value;
    });
}

// A clear holds through the edge, even when that edge ends it. One that ends itself holds through the edges that it
// causes, too: a ripple counter that clears itself doesn't count its own clearing.
void GATE_SIMULATOR::take_edges() {
    for (size_t i = 0; i < m_next.size(); ++i) {
        const GATE_CIRCUIT::REGISTER& reg = m_circuit.registers[i];
        const SIM_BIT old = m_values[reg.net];
        m_next[i] = old;
        // Without an edge the data cells may not have been settled in this round, so their nets
        // are not read.
        if (get_edge(reg.clock) == SIM_0) continue;
        // The enable governs the synchronous clear as well: with enable 0 the register keeps its
        // value even while sync_clear is 1.
        const SIM_BIT data = sim_and(read(reg.data), sim_not(read(reg.sync_clear)));
        m_next[i] = sim_select(sim_and(get_edge(reg.clock), read(reg.enable)), old, data);
    }
    // Clears come after the data so that they win. If a clear is 1 in one round and its own effect
    // turns it to 0, m_held_clears still holds 1 in the next round and keeps the register at 0
    // through an edge there; after that it holds 0.
    for (size_t i = 0; i < m_held_clears.size(); ++i) {
        const GATE_CIRCUIT::CLEAR& clear = m_circuit.clears[i];
        const SIM_BIT value = read(clear.pin);
        m_next[clear.item] = sim_and(m_next[clear.item], sim_not(sim_or(value, m_held_clears[i])));
        m_held_clears[i] = value;
    }
    for (size_t i = 0; i < m_rams.size(); ++i) {
        const GATE_CIRCUIT::RAM& ram = m_circuit.rams[i];
        for (int p = 0; p < 2; ++p) {
            // A read starts a new list before the writes of the same edge are added, so these
            // count against it. An edge that is x may not have read anything, and the old list
            // stays.
            if (get_edge(ram.ports[p].read_clock) == SIM_1) m_rams[i].disturbed[p].clear();
        }
        if (!ram.is_synchronous) continue;
        // The second port writes after the first and so overrides it where both hit one bit; the
        // clear comes last and overrides both.
        for (int p = 0; p < 2; ++p) write(i, p);
        apply_clear(i);
    }
    std::vector<int> rising;
    for (size_t i = 0; i < m_models.size(); ++i) {
        // Inputs that rise together are handed over in a single call, so the model can treat them
        // as one instant.
        rising.clear();
        for (const auto& [input, clock] : m_circuit.instances[i].clocks) {
            if (get_edge(clock) == SIM_1) rising.push_back(input);
        }
        if (!rising.empty()) m_models[i]->clock_edges(rising);
    }
    // Registers change last because the RAM writes above still read addresses and data from
    // m_values as they were before the edge.
    for (size_t i = 0; i < m_next.size(); ++i) m_values[m_circuit.registers[i].net] = m_next[i];
}

// Cells

void GATE_SIMULATOR::evaluate(const CELL& cell) {
    switch (cell.operation) {
        case GATE_CIRCUIT::DECODER:
            return decode(cell);
        case GATE_CIRCUIT::ADD:
        case GATE_CIRCUIT::SUBTRACT:
        case GATE_CIRCUIT::MULTIPLY:
            return calculate(cell);
        case GATE_CIRCUIT::STORE:
            return store_without_clock(cell.item);
        case GATE_CIRCUIT::READ_PORT_A:
            return read_ram(cell, CDB_RAM_PORT_A);
        case GATE_CIRCUIT::READ_PORT_B:
            return read_ram(cell, CDB_RAM_PORT_B);
        case GATE_CIRCUIT::MODEL:
            return evaluate_model(cell);
        default:
            set_net(cell.first_net, evaluate_gate(cell));
    }
}

// With no pins AND gives 1, OR and XOR give 0.
SIM_BIT GATE_SIMULATOR::evaluate_gate(const CELL& cell) const {
    const PIN* pins = m_circuit.pins.data() + cell.first_pin;
    const PIN* end = pins + cell.pin_count;
    SIM_BIT value = SIM_0;
    switch (cell.operation) {
        case GATE_CIRCUIT::AND:
            value = SIM_1;
            for (; pins != end; ++pins) value = sim_and(value, read(*pins));
            return value;
        case GATE_CIRCUIT::OR:
            for (; pins != end; ++pins) value = sim_or(value, read(*pins));
            return value;
        case GATE_CIRCUIT::XOR:
            for (; pins != end; ++pins) value = sim_xor(value, read(*pins));
            return value;
        case GATE_CIRCUIT::WIDE_MUX:
            return select_data(cell);
        case GATE_CIRCUIT::LATCH:
            // A latch has no state but its own output net: pins[1] lets pins[0] through, else the
            // net keeps its value. pins[2] and pins[3] each force 0, whatever the enable says.
            value = sim_select(read(pins[1]), m_values[cell.first_net], read(pins[0]));
            return sim_and(value, sim_not(sim_or(read(pins[2]), read(pins[3]))));
        default:
            return SIM_X;
    }
}

// All data inputs that the select bits may mean; none beyond the last gives anything but 0.
SIM_BIT GATE_SIMULATOR::select_data(const CELL& cell) const {
    // The first cell.item pins select, the rest are data. With the lowest select bit 1 and the
    // next x, number is 1 and unknown is 2, so data inputs 1 and 3 are compared; the result is
    // known if they agree.
    const PIN* select = m_circuit.pins.data() + cell.first_pin;
    const PIN* data = select + cell.item;
    const size_t width = cell.pin_count - cell.item;
    size_t number = 0, unknown = 0;
    for (unsigned i = 0; i < cell.item; ++i) {
        const SIM_BIT bit = read(select[i]);
        number |= size_t(bit == SIM_1) << i;
        unknown |= size_t(bit == SIM_X) << i;
    }
    const SIM_BIT first = number < width ? read(data[number]) : SIM_0;
    // Steps through each non-empty subset of the unknown bits: 5 gives 5, 4, 1 and then ends at 0.
    for (size_t choice = unknown; choice != 0; choice = (choice - 1) & unknown) {
        const size_t other = number | choice;
        if ((other < width ? read(data[other]) : SIM_0) != first) return SIM_X;
    }
    return first;
}

void GATE_SIMULATOR::decode(const CELL& cell) {
    const PIN* pins = m_circuit.pins.data() + cell.first_pin;
    for (unsigned word = 0; word < cell.net_count; ++word) {
        SIM_BIT value = SIM_1;
        for (unsigned i = 0; i < cell.pin_count && value != SIM_0; ++i) {
            // Flips the pins whose bit in the word is 0. For word 2 of a two-bit decoder pin 0 is
            // inverted and pin 1 is not, so net 2 is 1 when the pins read 2.
            value = sim_and(value, read(pins[i] ^ (~word >> i & 1)));
        }
        set_net(cell.first_net + word, value);
    }
}

void GATE_SIMULATOR::calculate(const CELL& cell) {
    const unsigned width = cell.net_count;
    std::vector<SIM_BIT> a, b;
    // The pins hold all bits of a, lowest first, then all bits of b, each as wide as the result.
    for (unsigned i = 0; i < width; ++i) {
        a.push_back(read(m_circuit.pins[cell.first_pin + i]));
        b.push_back(read(m_circuit.pins[cell.first_pin + width + i]));
    }
    std::vector<SIM_BIT> result = a;
    if (cell.operation == GATE_CIRCUIT::ADD) {
        add(result, b, SIM_0);
    } else if (cell.operation == GATE_CIRCUIT::SUBTRACT) {
        // a - b is a + ~b + 1, and the 1 enters as the first carry. In two bits 1 - 2 becomes 1 +
        // 1 + 1 = 3.
        for (SIM_BIT& bit : b) bit = sim_not(bit);
        add(result, b, SIM_1);
    } else {
        result.assign(width, SIM_0);
        // Adds a shifted copy of a for each bit of b and drops what passes the width: in two bits
        // 3 * 3 is 3 + 2, which wraps to 1, the same as 9 modulo 4.
        for (unsigned shift = 0; shift < width; ++shift) {
            std::vector<SIM_BIT> part(width, SIM_0);
            for (unsigned i = shift; i < width; ++i) part[i] = sim_and(a[i - shift], b[shift]);
            add(result, part, SIM_0);
        }
    }
    for (unsigned i = 0; i < width; ++i) set_net(cell.first_net + i, result[i]);
}

void GATE_SIMULATOR::evaluate_model(const CELL& cell) {
    MEGAFUNCTION_MODEL& model = *m_models[cell.item];
    set_model_inputs(cell.item);
    model.settle();
    for (const auto& [output, net] : m_circuit.instances[cell.item].output_nets) {
        set_net(net, model.get_output(output));
    }
}

void GATE_SIMULATOR::set_model_inputs(unsigned instance) {
    for (const auto& [input, pin] : m_circuit.instances[instance].input_pins) {
        m_models[instance]->set_input(input, read(pin));
    }
}

// RAM gates

long GATE_SIMULATOR::read_number(const std::vector<PIN>& pins) const {
    long number = 0;
    for (size_t i = 0; i < pins.size(); ++i) {
        const SIM_BIT bit = read(pins[i]);
        // One unknown bit makes the whole number unknown, so callers have to test for a negative
        // value before they use it as a position.
        if (bit == SIM_X) return -1;
        number |= long(bit) << i;
    }
    return number;
}

void GATE_SIMULATOR::store_without_clock(unsigned ram) {
    // A synchronous RAM is written by take_edges instead, but its clear acts here without waiting
    // for a clock.
    for (int p = 0; p < 2 && !m_circuit.rams[ram].is_synchronous; ++p) write(ram, p);
    apply_clear(ram);
}

void GATE_SIMULATOR::apply_clear(unsigned ram) {
    // Clearing brings back the stated contents, with 0 for bits that have none, whatever value
    // power_up chose for those.
    const GATE_CIRCUIT::RAM& circuit = m_circuit.rams[ram];
    const SIM_BIT clear = read(circuit.clear);
    if (clear == SIM_0) return;
    std::vector<SIM_BIT>& row = m_rams[ram].row;
    for (size_t i = 0; i < row.size(); ++i)
        row[i] = sim_select(clear, row[i], if_known(circuit.contents[i], SIM_0));
}

SIM_BIT GATE_SIMULATOR::get_write_enable(const GATE_CIRCUIT::RAM& ram, int port) const {
    const SIM_BIT enable = read(ram.ports[port].write_enable);
    return ram.is_synchronous ? sim_and(enable, get_edge(ram.ports[port].write_clock)) : enable;
}

SIM_BIT GATE_SIMULATOR::get_byte_enable(const RAM_PORT& port, unsigned bit) const {
    const size_t count = port.byte_enables.size();
    if (count == 0) return SIM_1;
    // Spreads the enables evenly over the data bits: with 16 bits and 2 enables, bit 7 gives 14 /
    // 16 = 0 and bit 8 gives 16 / 16 = 1.
    return read(port.byte_enables[bit * count / port.write_data.size()]);
}

void GATE_SIMULATOR::write(unsigned ram, int port) {
    const GATE_CIRCUIT::RAM& circuit = m_circuit.rams[ram];
    const RAM_PORT& writer = circuit.ports[port];
    const SIM_BIT write_enable = get_write_enable(circuit, port);
    if (write_enable == SIM_0) return;
    const long word = read_number(writer.write_address);
    const long width = writer.write_data.size(), size = m_rams[ram].row.size();
    // An unknown address may mean any word, so the whole row is visited and each enabled bit is
    // stored with an enable of x. Word 3 of width 8 covers bits 24 to 31; what lies past the end
    // of the row is dropped.
    const long first = word < 0 ? 0 : word * width;
    const long end = word < 0 ? size : std::min(first + width, size);
    bool is_written = false;
    for (long i = first; i < end; ++i) {
        const SIM_BIT enable = sim_and(write_enable, get_byte_enable(writer, i % width));
        if (enable == SIM_0) continue;
        store_bit(ram, port, i, word < 0 ? SIM_X : enable, read(writer.write_data[i % width]));
        is_written = true;
    }
    for (int p = 0; p < 2 && is_written; ++p) {
        if (circuit.ports[p].read_during_write[port] != CDB_RAM_READ_DONT_CARE) continue;
        auto& disturbed = m_rams[ram].disturbed[p];
        // The pairs hold the last bit itself, not the one after it, as is_disturbed expects.
        if (disturbed.empty() || disturbed.back().first != first) disturbed.emplace_back(first, end - 1);
    }
}

void GATE_SIMULATOR::store_bit(unsigned ram, int port, long row_bit, SIM_BIT enable, SIM_BIT value) {
    const GATE_CIRCUIT::RAM& circuit = m_circuit.rams[ram];
    // Port A has already written when port B gets here. get_new_bit tells what A puts into this
    // bit and falls back on B's value where A leaves it alone, so the two differ just in a real
    // conflict: A writing 1 and B writing 0 stores x.
    if (m_conflicts_are_unknown && port == CDB_RAM_PORT_B &&
        get_write_enable(circuit, CDB_RAM_PORT_A) != SIM_0) {
        const SIM_BIT other = get_new_bit(circuit.ports[CDB_RAM_PORT_A], row_bit, value);
        if (other != value) value = SIM_X;
    }
    SIM_BIT& stored = m_rams[ram].row[row_bit];
    stored = sim_select(enable, stored, value);
}

SIM_BIT GATE_SIMULATOR::get_new_bit(const RAM_PORT& port, long row_bit, SIM_BIT old) const {
    const long word = read_number(port.write_address), width = port.write_data.size();
    // With width 8 and word 2, row bit 19 is bit 3 of the data, while row bit 5 gives -11 and lies
    // outside the word. For an unknown address just the place within a word is known.
    const long bit = word < 0 ? row_bit % width : row_bit - word * width;
    if (bit < 0 || bit >= width) return old;
    const SIM_BIT enable = sim_and(read(port.write_enable), get_byte_enable(port, bit));
    // An enabled write to an unknown address may or may not hit this bit, so its enable counts as
    // x.
    return sim_select(word < 0 && enable == SIM_1 ? SIM_X : enable, old, read(port.write_data[bit]));
}

void GATE_SIMULATOR::read_ram(const CELL& cell, int port) {
    const GATE_CIRCUIT::RAM& circuit = m_circuit.rams[cell.item];
    const RAM_PORT& reader = circuit.ports[port];
    const std::vector<SIM_BIT>& row = m_rams[cell.item].row;
    const long word = read_number(reader.read_address), width = cell.net_count;
    const long first = word * width;
    // For an unknown address first is negative, but then is_unknown keeps it from being used as an
    // index.
    const bool is_unknown = word < 0 || is_disturbed(cell.item, port, first, first + width - 1);
    for (long i = 0; i < width; ++i) {
        SIM_BIT value = SIM_0;  // beyond the last bit
        if (is_unknown) {
            value = SIM_X;
        } else if (first + i < long(row.size())) {
            value = row[first + i];
            for (int w = 0; w < 2; ++w) {
                const bool shows_new_data = reader.read_during_write[w] == CDB_RAM_READ_NEW_DATA &&
                                            circuit.ports[w].write_clock != GATE_CIRCUIT::NO_CLOCK;
                // A port with a clock has yet to store its data, so what it is about to write is
                // laid over the stored bit, for both ports in the order in which they write.
                if (shows_new_data) value = get_new_bit(circuit.ports[w], first + i, value);
            }
        }
        set_net(cell.first_net + i, value);
    }
}

// The port makes no promise for a word that is about to be written, nor, when registers hold its address,
// for one that was written when they took it.
bool GATE_SIMULATOR::is_disturbed(unsigned ram, int port, long first, long last) const {
    const RAM_PORT& reader = m_circuit.rams[ram].ports[port];
    for (int w = 0; w < 2; ++w) {
        const RAM_PORT& writer = m_circuit.rams[ram].ports[w];
        if (reader.read_during_write[w] != CDB_RAM_READ_DONT_CARE || read(writer.next_write_enable) == SIM_0)
            continue;
        const long word = read_number(writer.next_write_address), width = writer.write_data.size();
        // Ports may differ in width, so ranges of bits are compared. A writer of width 8 at word 1
        // covers bits 8 to 15: it disturbs a read of 12 to 15, as 8 <= 15 and 16 > 12, but not one
        // of 16 to 23.
        if (word < 0 || (word * width <= last && (word + 1) * width > first)) return true;
    }
    // Without a read clock the port follows the row directly, and earlier writes no longer matter.
    if (reader.read_clock == GATE_CIRCUIT::NO_CLOCK) return false;
    const auto& disturbed = m_rams[ram].disturbed[port];
    return std::any_of(disturbed.begin(), disturbed.end(),
                       [&](const auto& bits) { return bits.first <= last && bits.second >= first; });
}
