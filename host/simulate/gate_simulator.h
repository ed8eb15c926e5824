#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/simulate/gate_circuit.h"

// Simulates a synthesis netlist from power-up, as it was when the simulator was made, whatever is edited
// afterwards. Values are 0, 1 and unknown: x is what the device gives no promise for.
//
//     GATE_SIMULATOR before(netlist);
//     ... convert the netlist ...
//     EXPECT_EQ(find_difference(before, netlist), "");
//
// Pins have their names ("y"), terminals of cells that nobody can look into their cell's too.
class GATE_SIMULATOR {
public:
    explicit GATE_SIMULATOR(CDB_SGATE_NETLIST* netlist);

    const std::string& get_error() const { return m_circuit.error; }  // "" when it can simulate

    // Registers and RAM gates that nobody gave a value begin with `unstated`, memory blocks that promise none with
    // `uninitialized`.
    void power_up(SIM_BIT unstated = SIM_0, SIM_BIT uninitialized = SIM_X);
    // A pin, or the pins name[0], name[1], ... at one instant; bits from 64 on get 0. What rises acts as a clock.
    void set_input(const std::string& name, uint64_t value);
    std::string get_output(const std::string& name) const;  // "01x", bit 0 last; "" for no such pin
    void run_cycle();                                       // all clocks rise together and fall again

private:
    friend class GATE_COMPARISON;
    using PIN = GATE_CIRCUIT::PIN;
    using CELL = GATE_CIRCUIT::CELL;
    using RAM_PORT = GATE_CIRCUIT::RAM_PORT;
    struct CHANGE {
        const GATE_CIRCUIT::INPUT* input;
        SIM_BIT value;
    };
    struct RAM_STATE {
        std::vector<SIM_BIT> row;
        // For each reading port the bits, first and last, that were written since its last read and that
        // it makes no promise for.
        std::vector<std::pair<long, long>> disturbed[2] = {};
    };

    SIM_BIT read(PIN pin) const {
        const SIM_BIT value = m_values[pin / 2];
        return value == SIM_X ? SIM_X : SIM_BIT(value ^ (pin & 1));
    }
    void set_net(unsigned net, SIM_BIT value) {
        m_has_changed |= m_values[net] != value;
        m_values[net] = value;
    }
    SIM_BIT get_edge(unsigned clock) const {
        return clock == GATE_CIRCUIT::NO_CLOCK ? SIM_0 : m_edges[clock];
    }

    void apply(const std::vector<CHANGE>& changes);
    void settle();
    void settle_cells(unsigned first, unsigned end);
    bool find_edges();
    bool has_clears() const;  // that a register has yet to follow
    void take_edges();        // registers, memories and megafunctions store what they see

    // Cells
    void evaluate(const CELL& cell);
    SIM_BIT evaluate_gate(const CELL& cell) const;
    SIM_BIT select_data(const CELL& cell) const;
    void decode(const CELL& cell);
    void calculate(const CELL& cell);
    void evaluate_model(const CELL& cell);
    void set_model_inputs(unsigned instance);

    // RAM gates
    void store_without_clock(unsigned ram);
    void apply_clear(unsigned ram);
    void write(unsigned ram, int port);
    SIM_BIT get_write_enable(const GATE_CIRCUIT::RAM& ram, int port) const;  // at this instant
    SIM_BIT get_byte_enable(const RAM_PORT& port, unsigned bit) const;
    void store_bit(unsigned ram, int port, long row_bit, SIM_BIT enable, SIM_BIT value);
    void read_ram(const CELL& cell, int port);
    bool is_disturbed(unsigned ram, int port, long first, long last) const;
    // What a bit of the row will be once the port has written.
    SIM_BIT get_new_bit(const RAM_PORT& port, long row_bit, SIM_BIT old) const;
    long read_number(const std::vector<PIN>& pins) const;  // -1 when unknown

    GATE_CIRCUIT m_circuit;
    std::vector<SIM_BIT> m_values;       // by net
    std::vector<SIM_BIT> m_next;         // by register
    std::vector<SIM_BIT> m_held_clears;  // by clear: what it was a moment ago, at the same instant
    std::vector<SIM_BIT> m_levels;       // by clock
    std::vector<SIM_BIT> m_edges;        // by clock: rises, or may do so
    std::vector<RAM_STATE> m_rams;
    std::vector<std::unique_ptr<MEGAFUNCTION_MODEL>> m_models;  // by instance
    bool m_has_changed = false;                                 // a net, since settle last looked
    bool m_conflicts_are_unknown = false;  // two ports write different values to one bit: else port B wins
};

// Lets both run on the same random inputs, with clocks that tick apart from each other, and powers them up
// anew every 400 cycles. Answers "" when they give the same outputs, else the first output and cycle that
// differ.
//
// What nobody gave a power-up value begins with 0 in both. In every other run it is unknown before and 1
// afterwards, so that a stated 0 that got lost shows.
//
// An output that was unknown before may have any value; one that is unknown only afterwards is a difference.
// A memory block shows 0 until it is read, whatever the logic showed that it replaces: an output is compared
// once every block that it depends on has been read, and so many cycles later as what came of it may take to
// leave. What depends on one of the `changed` blocks may differ for ever; what depends on one of the `unsure`
// ones may be unknown, but never wrong.
//
// Equal outputs prove nothing when the circuit hardly moved. The answer begins with TOO_LITTLE_COMPARED when
// few of the outputs' values could be compared, or what a memory block read was seldom new or seldom seen.
inline constexpr char TOO_LITTLE_COMPARED[] = "too little was compared";
using GATE_BLOCKS = std::vector<const CDB_SGATE_COMPONENT*>;
std::string find_difference(GATE_SIMULATOR& before, GATE_SIMULATOR& after, int cycles = 4000,
                            int settling_cycles = 0, const GATE_BLOCKS& changed = {},
                            const GATE_BLOCKS& unsure = {});
std::string find_difference(GATE_SIMULATOR& before, CDB_SGATE_NETLIST* after, int cycles = 4000,
                            int settling_cycles = 0, const GATE_BLOCKS& changed = {},
                            const GATE_BLOCKS& unsure = {});
