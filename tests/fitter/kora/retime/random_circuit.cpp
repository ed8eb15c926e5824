/*
 * Fills a design with random tables, arithmetic chains and registers. The constructor makes the
 * clock, pins and clears. build() then adds seven blocks, which draw inputs from the signals made
 * so far and add their own outputs to them, and finally closes feedback paths and adds outputs.
 * Every choice is drawn from one generator, so an added, removed or reordered draw changes the
 * rest of the circuit for a given seed.
 */
#include "tests/fitter/kora/retime/random_circuit.h"

#include <random>

#include "host/samples/atom_design.h"

namespace {

// Tables take their inputs from signals that already exist, and feedback is connected only from
// registers, so no loop is purely combinational. m_signals starts with the pins and only grows, so
// there is always something to pick.
class BUILDER {
public:
    // A period of 0 makes the clock an ordinary input without a clock constraint. m_signals copies
    // m_pins and therefore has to stay declared after it.
    BUILDER(ATOM_DESIGN& design, unsigned seed, int period)
        : d(design),
          m_random(seed),
          m_is_zandor(dev_is_zandor_group(design.facade()->get_family())),
          m_clock(period ? d.clock("clk", period) : d.input("clk")),
          m_pins(d.inputs("in", 6)),
          m_signals(m_pins) {
        // Rarely on, so that the registers hold something in between.
        const ATOM_BUS clear_in = d.inputs("clear_in", 3);
        // Each clear is on for one of the eight input values: 111 for the first, and A and B on
        // with C off for the second, after the inversion. They are never on together.
        m_clears = {d.lut("clear", "A & B & C", clear_in),
                    !ATOM_SIGNAL(d.lut("clear_n", "!A | !B | C", clear_in))};
    }

    void build() {
        for (int block = 0; block < 7; ++block) {
            const bool is_boxed = one_in(8);
            if (is_boxed) d.enter(name());
            // The first block must choose controls, since m_common has no clock before that. Later
            // blocks keep the previous ones half the time, so registers of different blocks can
            // share them.
            if (block == 0 || one_in(2)) m_common = any_controls();
            m_is_mixed = one_in(2);
            one_in(4) ? add_chain() : add_table();
            if (is_boxed) d.leave();
        }
        // Done after the blocks, so a register can be fed by one made later. Every open end is
        // itself in m_registers, so the pick is never from an empty list.
        for (const auto& [atom, port] : m_open_ends)
            d.connect(atom, port, m_registers[pick(m_registers.size())]);
        for (const ATOM_SIGNAL& signal : m_signals) {
            if (!signal.atom()->has_fanout() || (signal.atom()->is_ff() && one_in(3)))
                d.output(name(), signal);
        }
    }

private:
    // The count must not be 0, as it is the divisor.
    size_t pick(size_t count) { return m_random() % count; }
    bool one_in(size_t count) { return pick(count) == 0; }
    std::string name() { return "n" + std::to_string(m_names++); }

    ATOM_SIGNAL constant() { return one_in(2) ? ATOM_SIGNAL::vcc() : ATOM_SIGNAL::gnd(); }
    ATOM_SIGNAL any_signal() {  // mostly a recent one
        // Half the time only the last six signals are eligible, which makes for deeper logic.
        const size_t range = one_in(2) ? std::min<size_t>(6, m_signals.size()) : m_signals.size();
        return m_signals[m_signals.size() - 1 - pick(range)];
    }
    ATOM_SIGNAL any_control(ATOM_SIGNAL idle) {
        // One control in twelve is tied to its idle value, five in twelve are left open, and the
        // other half get a real signal, a third of them inverted.
        if (one_in(2)) return one_in(6) ? idle : ATOM_SIGNAL();
        const ATOM_SIGNAL signal = one_in(3) ? any_signal() : m_pins[pick(m_pins.size())];
        return one_in(3) ? !signal : signal;
    }

    ATOM_SIGNAL any_clear() { return one_in(2) ? m_clears[pick(m_clears.size())] : ATOM_SIGNAL(); }

    ATOM_CONTROLS any_controls() {
        ATOM_CONTROLS controls{m_clock, any_control(ATOM_SIGNAL::vcc())};
        controls.clear = any_clear();
        if (one_in(2)) controls.sync_clear = any_control(ATOM_SIGNAL::gnd());
        if (one_in(2)) controls.sync_load = one_in(4) ? ATOM_SIGNAL::vcc() : any_control(ATOM_SIGNAL::gnd());
        // A load signal always comes with data to load. Now and then there is data without a load.
        if (!controls.sync_load.is_open() || one_in(10))
            controls.sync_data = one_in(4) ? constant() : any_signal();
        return controls;
    }

    // The signal mostly becomes its data, but may end at any synchronous input.
    CDB_ATOM_NODE* add_register(ATOM_SIGNAL signal) {
        ATOM_CONTROLS controls = m_is_mixed && one_in(2) ? any_controls() : m_common;
        // Replaces the clear that any_controls() may just have chosen, so that even registers with
        // controls of their own mostly share the clear of the block.
        controls.clear = m_is_mixed && one_in(8) ? any_clear() : m_common.clear;
        if (m_is_mixed && one_in(8)) controls.clock = !m_clock;
        ATOM_SIGNAL* others[] = {&controls.enable, &controls.sync_clear, &controls.sync_data};
        if (m_is_mixed && one_in(6)) {
            *others[pick(3)] = signal;
            // One time in four the signal stays on the data input too and so reaches the register
            // at two pins.
            if (!one_in(4)) signal = any_signal();
        }
        CDB_ATOM_NODE* ff = d.reg(name(), signal, controls);
        m_registers.push_back(ff);
        return ff;
    }

    ATOM_SIGNAL any_input(bool is_registered, const ATOM_BUS& earlier) {
        if (one_in(12)) return constant();
        // Repeats an input, so that a cell may get the same signal on several pins.
        if (!earlier.empty() && one_in(8)) return earlier[pick(earlier.size())];
        if (!is_registered) return one_in(4) ? any_single_input_table(any_signal()) : any_signal();
        CDB_ATOM_NODE* ff =
            add_register(one_in(3) ? d.lut(name(), any_mask(), {any_signal(), any_signal()}) : any_signal());
        if (one_in(6)) m_open_ends.emplace_back(ff, one_in(4) ? DB_ENA : DB_DATAIN);
        // The others are not offered to later blocks, which leaves many registers with a single
        // cell to feed.
        if (one_in(4)) m_signals.push_back(ff);
        return ff;
    }

    ATOM_BUS any_inputs(size_t count, bool are_registered) {
        ATOM_BUS inputs;
        while (inputs.size() < count) inputs.push_back(any_input(are_registered, inputs));
        return inputs;
    }

    unsigned long long any_mask() { return m_random(); }

    ATOM_SIGNAL any_single_input_table(ATOM_SIGNAL input) {
        return one_in(3) ? d.lut(name(), any_mask(), {input})
                         : d.lut(name(), one_in(3) ? "A" : "!A", {input});
    }

    // Leaves the last load, or the cell itself, at the end of m_signals, where both callers look
    // for it. There is at least one register if registers are wanted, and each further one follows
    // with a chance of one in three.
    void add_loads(CDB_ATOM_NODE* cell, bool are_registers) {
        if (!are_registers) return m_signals.push_back(one_in(5) ? any_single_input_table(cell) : cell);
        do {
            m_signals.push_back(add_register(cell));
        } while (one_in(3));
    }

    void add_table() {
        const bool is_extended = one_in(3);
        const bool has_registered_inputs = one_in(2);
        const ATOM_BUS inputs =
            any_inputs(is_extended ? 7 + m_is_zandor : 1 + pick(6), has_registered_inputs);
        CDB_ATOM_NODE* cell =
            is_extended ? d.extended_lut(name(), any_mask(), inputs) : d.lut(name(), any_mask(), inputs);
        add_loads(cell, one_in(2));
        // Feeds the output back to the first input, but only if the last signal is a register.
        if (!has_registered_inputs && m_signals.back().atom()->is_ff() && one_in(3))
            d.connect(cell, DB_DATAA, m_signals.back());
    }

    void add_chain() {
        const bool has_registered_inputs = one_in(2), has_registered_sums = one_in(2);
        ATOM_SIGNAL carry = one_in(12) ? any_signal() : constant();
        ATOM_SIGNAL share = !m_is_zandor && one_in(2) ? constant() : ATOM_SIGNAL();
        std::vector<CDB_ATOM_NODE*> cells;
        for (size_t length = 1 + pick(4); cells.size() < length;) {
            cells.push_back(
                d.arith(name(), any_mask(), any_inputs(1 + pick(3), has_registered_inputs), carry, share));
            carry = cells.back()->get_output_term_by_type(DB_COUT);
            // A chain that starts with an open share input keeps it open throughout.
            if (!share.is_open()) share = cells.back()->get_output_term_by_type(DB_SHAREOUT);
        }
        ATOM_BUS sums;
        for (CDB_ATOM_NODE* cell : cells) {
            // Some inner cells only pass on the carry. The last one always gets a load, so sums is
            // not empty below.
            if (cell != cells.back() && one_in(8)) continue;
            add_loads(cell, has_registered_sums);
            sums.push_back(m_signals.back());
        }
        for (CDB_ATOM_NODE* cell : cells) {  // an accumulator, of any bit
            // Limited to registered sums, because a direct connection could close a loop through
            // the carry.
            if (has_registered_sums && one_in(3)) d.connect(cell, DB_DATAD, sums[pick(sums.size())]);
        }
    }

    ATOM_DESIGN& d;
    std::mt19937_64 m_random;
    bool m_is_zandor;
    ATOM_SIGNAL m_clock;
    ATOM_BUS m_clears, m_pins, m_signals, m_registers;
    ATOM_CONTROLS m_common;                                                  // of the registers of a block
    bool m_is_mixed = false;                                                 // some have others
    std::vector<std::pair<CDB_ATOM_NODE*, DB_INPUT_PORT_TYPE>> m_open_ends;  // for feedback
    int m_names = 0;
};

}  // namespace

void make_random_circuit(ATOM_DESIGN& design, unsigned seed, int period) {
    BUILDER(design, seed, period).build();
}
