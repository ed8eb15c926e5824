/*
 * Works on 64-bit words in which a bit position stands for one run, so one bitwise operation
 * serves 64 runs. Setting an input merely marks the nets as out of date; settle() lets clocks and
 * clears act until nothing moves and then brings the remaining tables up to date. For an edge,
 * clock nets are set first and move_clocks() follows: find_rising_clocks() compares levels with
 * the remembered ones, take_data() computes the next register values from the nets before the
 * edge, store_next() shows them, and write_memories() stores what the memories then see.
 */
#include "host/simulate/atom_simulator.h"

#include <algorithm>
#include <utility>

#include "ktl/msg_internal_error.h"

namespace {

constexpr uint64_t ALL = ~uint64_t(0);
constexpr int MAX_ROUNDS = 100;  // for what feeds back on itself and may never settle

// Halves the table with each input until one value is left.
template <unsigned COUNT>
uint64_t evaluate(const ATOM_CIRCUIT::TABLE& table, const std::vector<uint64_t>& nets) {
    const uint64_t first = nets[table.inputs[0]];
    // Two neighbouring table bits say what the first input leads to: 00 gives 0, 01 its
    // complement, 10 the input itself, 11 gives 1. For an AND of two inputs `values` is binary
    // 1000, so the pairs are 00 and 10 and the second input chooses between 0 and `first`.
    const uint64_t choices[] = {0, ~first, first, ALL};
    uint64_t values[1 << (COUNT - 1)];
    for (unsigned i = 0; i < 1u << (COUNT - 1); ++i) values[i] = choices[table.values >> 2 * i & 3];
    for (unsigned k = 1; k < COUNT; ++k) {
        const uint64_t input = nets[table.inputs[k]];
        // Takes the odd entry in runs where the input is 1, else the even one. This works in place
        // because entry i is written after entries 2i and 2i + 1 were read.
        for (unsigned i = 0; i < 1u << (COUNT - 1 - k); ++i)
            values[i] = values[2 * i] ^ ((values[2 * i] ^ values[2 * i + 1]) & input);
    }
    return values[0];
}

uint64_t evaluate(const ATOM_CIRCUIT::TABLE& table, const std::vector<uint64_t>& nets) {
    switch (table.input_count) {
        case 0:
            return table.values & 1 ? ALL : 0;
        case 1:
            return evaluate<1>(table, nets);
        case 2:
            return evaluate<2>(table, nets);
        case 3:
            return evaluate<3>(table, nets);
        case 4:
            return evaluate<4>(table, nets);
        case 5:
            return evaluate<5>(table, nets);
        default:
            return evaluate<6>(table, nets);
    }
}

}  // namespace

ATOM_SIMULATOR::ATOM_SIMULATOR(CDB_ATOM_NETLIST* netlist) : m_circuit(netlist) {
    power_up();
}

void ATOM_SIMULATOR::power_up() {
    m_values.assign(m_circuit.net_count, 0);
    m_next.assign(m_circuit.registers.size(), 0);
    m_held_clears.assign(m_circuit.registers.size(), 0);
    m_rising.assign(m_circuit.clocks.size(), 0);
    m_writing.assign(m_circuit.memories.size(), 0);
    m_words.clear();
    for (const ATOM_CIRCUIT::MEMORY& memory : m_circuit.memories) {
        std::vector<uint64_t>& words = m_words.emplace_back();
        for (const bool word : memory.contents) words.push_back(word ? ALL : 0);
        m_values[memory.net] = words[0];
    }
    m_is_at_rest = m_is_settled = false;
    m_clock_levels.clear();
    settle();
    // Clocks that are high from the start do not rise.
    m_clock_levels.assign(m_circuit.clocks.size(), ALL);
    // With ALL as the previous levels nothing counts as rising; the call is there to remember the
    // actual levels, from which later edges are told.
    find_rising_clocks();
}

void ATOM_SIMULATOR::set_input(const std::string& name, uint64_t value) {
    for (const ATOM_CIRCUIT::INPUT& input : m_circuit.inputs)
        if (input.name == name) return set_net(input.net, value);
    MSG_INTERNAL_ERROR::report(("there is an input " + name).c_str(), "HOST");
}

uint64_t ATOM_SIMULATOR::get_output(const std::string& name) {
    settle();
    for (const ATOM_CIRCUIT::OUTPUT& output : m_circuit.outputs)
        if (output.name == name) return read(output.pin);
    MSG_INTERNAL_ERROR::report(("there is an output " + name).c_str(), "HOST");
}

void ATOM_SIMULATOR::run_cycle() {
    settle();
    for (const uint64_t level : {ALL, uint64_t(0)}) {
        for (const ATOM_CIRCUIT::INPUT& input : m_circuit.inputs)
            if (input.clock_net) m_values[input.clock_net] = level;
        move_clocks();
    }
}

void ATOM_SIMULATOR::set_net(unsigned net, uint64_t value) {
    if (m_values[net] != value) m_is_at_rest = m_is_settled = false;
    m_values[net] = value;
}

void ATOM_SIMULATOR::settle() {
    come_to_rest();
    settle_other_tables();
}

// What clocks and clears do at one instant they do together, so that even a short clear misses no register.
void ATOM_SIMULATOR::come_to_rest() {
    if (m_is_at_rest) return;
    std::ranges::fill(m_held_clears, 0);
    // A round handles either edges or clears, and both can cause more of them through the control
    // tables, so it takes a round that finds neither to end this. If the rounds run out,
    // m_is_at_rest stays false and the next call tries again.
    for (int round = 0; !m_is_at_rest && round < MAX_ROUNDS; ++round) {
        settle_tables(0, m_circuit.control_tables);
        if (find_rising_clocks()) {
            take_data();
        } else {
            m_is_at_rest = !clear_registers();
        }
    }
    std::ranges::fill(m_held_clears, 0);
}

void ATOM_SIMULATOR::settle_other_tables() {
    if (!m_is_settled) settle_tables(m_circuit.control_tables, m_circuit.tables.size());
    m_is_settled = true;
}

void ATOM_SIMULATOR::settle_tables(size_t first, size_t end) {
    bool is_settled = false;
    for (int round = 0; !is_settled && round < MAX_ROUNDS; ++round) {
        is_settled = true;
        for (size_t i = first; i < end; ++i) {
            const ATOM_CIRCUIT::TABLE& table = m_circuit.tables[i];
            const uint64_t value = evaluate(table, m_values);
            // Without loops the order of the tables makes one pass enough, so nothing is compared
            // and is_settled stays true.
            if (m_circuit.has_loops) is_settled &= m_values[table.net] == value;
            m_values[table.net] = value;
        }
    }
}

// A clear that ends itself holds through the edges that it causes: a ripple counter that clears itself doesn't count
// its own clearing.
uint64_t ATOM_SIMULATOR::unless_cleared(size_t reg, uint64_t value) {
    const uint64_t clear = read(m_circuit.registers[reg].clear);
    // exchange() hands out the clear of the previous call and keeps the present one, so a clear
    // that has just ended still wins once.
    return value & ~(clear | std::exchange(m_held_clears[reg], clear));
}

bool ATOM_SIMULATOR::clear_registers() {
    uint64_t changes = 0;
    for (size_t i = 0; i < m_next.size(); ++i) {
        const ATOM_CIRCUIT::REGISTER& reg = m_circuit.registers[i];
        m_next[i] = unless_cleared(i, m_values[reg.net]);
        changes |= m_next[i] ^ m_values[reg.net];
    }
    if (changes) store_next();
    return changes;
}

void ATOM_SIMULATOR::store_next() {
    for (size_t i = 0; i < m_next.size(); ++i) m_values[m_circuit.registers[i].net] = m_next[i];
    m_is_at_rest = m_is_settled = false;
}

void ATOM_SIMULATOR::move_clocks() {
    // Data are taken while input.net still shows the level before the edge. After the loop below,
    // a register that stores a clock would see it already risen.
    if (find_rising_clocks()) take_data();
    for (const ATOM_CIRCUIT::INPUT& input : m_circuit.inputs) {
        if (!input.clock_net) continue;
        if (m_circuit.has_clocks_as_data) set_net(input.net, m_values[input.clock_net]);
        m_values[input.net] = m_values[input.clock_net];  // registers may store it
    }
    come_to_rest();
}

bool ATOM_SIMULATOR::find_rising_clocks() {
    if (m_clock_levels.empty()) return false;  // still powering up
    for (const ATOM_CIRCUIT::TABLE& table : m_circuit.clock_tables)
        m_values[table.net] = evaluate(table, m_values);
    uint64_t any = 0;
    for (size_t i = 0; i < m_clock_levels.size(); ++i) {
        const uint64_t level = read(m_circuit.clocks[i]);
        // Rising means 1 now and 0 at the last call. The levels are replaced at once, so an edge
        // is reported a single time and the caller has to act on it.
        m_rising[i] = level & ~m_clock_levels[i];
        m_clock_levels[i] = level;
        any |= m_rising[i];
    }
    return any;
}

void ATOM_SIMULATOR::take_data() {
    settle_other_tables();
    for (size_t i = 0; i < m_circuit.memories.size(); ++i) {
        const ATOM_CIRCUIT::MEMORY& memory = m_circuit.memories[i];
        // Sampled before store_next() changes the registers that may drive the write enable.
        m_writing[i] = m_rising[memory.clock] & read(memory.write_enable);
    }
    for (size_t i = 0; i < m_next.size(); ++i) {
        const ATOM_CIRCUIT::REGISTER& reg = m_circuit.registers[i];
        const uint64_t old = m_values[reg.net];
        const uint64_t takes = m_rising[reg.clock] & read(reg.enable);
        // Results gather in m_next first, so in a chain of registers each one takes its
        // neighbour's old value.
        m_next[i] = unless_cleared(i, old ^ ((old ^ read(reg.data)) & takes));
    }
    store_next();
    if (!m_circuit.memories.empty()) write_memories();
}

// A memory stores its data as they are after the edge, and they may come from other memories. What nets show
// until all have done so clears no register.
void ATOM_SIMULATOR::write_memories() {
    bool has_changes = true;
    for (int round = 0; round < MAX_ROUNDS && has_changes; ++round) {
        settle_tables(0, m_circuit.tables.size());
        has_changes = false;
        for (size_t i = 0; i < m_circuit.memories.size(); ++i) {
            const ATOM_CIRCUIT::MEMORY& memory = m_circuit.memories[i];
            const uint64_t data = read(memory.data);
            for (size_t word = 0; m_writing[i] && word < m_words[i].size(); ++word) {
                uint64_t chosen = m_writing[i];
                // Leaves the runs whose write address is `word`. A 0 bit in `word` flips the pin:
                // for word 2, bit 0 is read complemented and bit 1 as it is.
                for (size_t bit = 0; bit < memory.write_address.size(); ++bit)
                    chosen &= read(memory.write_address[bit] ^ (~word >> bit & 1));
                m_words[i][word] ^= (m_words[i][word] ^ data) & chosen;
            }
            const uint64_t value = read_memory(i);
            has_changes |= value != m_values[memory.net];
            m_values[memory.net] = value;
        }
    }
    m_is_settled = true;
}

uint64_t ATOM_SIMULATOR::read_memory(size_t memory) const {
    std::vector<uint64_t> values = m_words[memory];
    for (const PIN pin : m_circuit.memories[memory].read_address) {
        const uint64_t address = read(pin);
        // An address bit halves the words, lowest bit first: of 4 words, address 2 keeps words 0
        // and 2, then word 2. So there must be 2 to the power of the address width of them.
        for (size_t i = 0; i < values.size() / 2; ++i)
            values[i] = values[2 * i] ^ ((values[2 * i] ^ values[2 * i + 1]) & address);
        values.resize(values.size() / 2);
    }
    return values[0];
}
