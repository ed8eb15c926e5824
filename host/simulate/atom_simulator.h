#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "host/simulate/atom_circuit.h"

// Simulates an atom netlist as it was when the simulator was made, whatever is edited afterwards: 64 runs
// at once, one in each bit. All registers start at 0.
//
//     ATOM_SIMULATOR before(netlist);
//     ... edit the netlist ...
//     EXPECT_EQ(find_difference(before, netlist), "");
//
// Inputs are what I/O pins, RAM blocks and boxes without content put out, outputs what they take in. A pin
// has its name ("y"), any other terminal its cell's and port's too ("ram|dataout[3]").
class ATOM_SIMULATOR {
public:
    explicit ATOM_SIMULATOR(CDB_ATOM_NETLIST* netlist);

    void power_up();
    void set_input(const std::string& name, uint64_t value);  // of a name that is none: internal error
    uint64_t get_output(const std::string& name);
    void run_cycle();  // every clock rises and falls once

private:
    friend class ATOM_COMPARISON;
    using PIN = ATOM_CIRCUIT::PIN;

    uint64_t read(PIN pin) const { return m_values[pin >> 1] ^ -uint64_t(pin & 1); }
    void set_net(unsigned net, uint64_t value);
    void settle();
    void come_to_rest();  // lets clocks and clears act; other tables wait until they are asked
    void settle_other_tables();
    void settle_tables(size_t first, size_t end);
    void move_clocks();  // after clock nets were set: lets registers and memories act on those that rise
    bool find_rising_clocks();
    void take_data();
    uint64_t unless_cleared(size_t reg, uint64_t value);
    bool clear_registers();  // false when there was nothing to clear
    void store_next();
    void write_memories();
    uint64_t read_memory(size_t memory) const;

    ATOM_CIRCUIT m_circuit;
    std::vector<uint64_t> m_values;        // by net
    std::vector<uint64_t> m_next;          // by register
    std::vector<uint64_t> m_clock_levels;  // by clock
    std::vector<uint64_t> m_held_clears;   // by register: what they were a moment ago, at the same instant
    std::vector<uint64_t> m_rising;        // by clock
    std::vector<std::vector<uint64_t>> m_words;  // by memory
    std::vector<uint64_t> m_writing;             // by memory: runs in which the last edge stores data
    bool m_is_at_rest = false;                   // all clocks and clears have acted
    bool m_is_settled = false;                   // the nets agree with inputs, registers and memories
};

// Lets both run from power-up on the same random inputs, with clocks that tick apart from each other. Answers
// "" when they give the same outputs, else the first output and cycle that differ.
//
// Terminals are matched by name and nothing inside is looked at: a register may move anywhere as long as the
// outputs stay the same from the first cycle on. All registers start at 0, so one that moves across logic
// needs that logic to give 0 for zeros; retiming inverts signals to see to it. Where registers may start
// either way, compare from a cycle on by which everything that they held at first has left.
std::string find_difference(ATOM_SIMULATOR& before, ATOM_SIMULATOR& after, int cycles = 200,
                            int first_cycle = 0);
std::string find_difference(ATOM_SIMULATOR& before, CDB_ATOM_NETLIST* after, int cycles = 200,
                            int first_cycle = 0);
