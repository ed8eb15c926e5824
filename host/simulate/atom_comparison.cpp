#include <random>

#include "host/simulate/atom_simulator.h"
#include "host/simulate/match_by_name.h"

namespace {

// Random values for an input in all runs. It is mostly 0 in some runs, mostly 1 in others, else either: so a
// clear or an enable, whatever its polarity, lets the rest of the design work in some of them.
class STIMULUS {
public:
    explicit STIMULUS(std::mt19937_64& random)
        : m_mostly_zero(random() & random()), m_mostly_one(random() & random()) {}

    uint64_t get_next(std::mt19937_64& random) const {
        const uint64_t rare = random() & random() & random();
        return (random() & ~m_mostly_zero & ~m_mostly_one) | (rare & m_mostly_zero) | (~rare & m_mostly_one);
    }

private:
    uint64_t m_mostly_zero;
    uint64_t m_mostly_one;
};

}  // namespace

class ATOM_COMPARISON {
public:
    ATOM_COMPARISON(ATOM_SIMULATOR& before, ATOM_SIMULATOR& after) : m_before(before), m_after(after) {}

    std::string run(int cycles, int first_cycle) {
        const std::string mismatch = match_terminals();
        if (!mismatch.empty()) return mismatch;
        m_before.power_up();
        m_after.power_up();
        for (int cycle = 0; cycle < cycles; ++cycle) {
            for (const INPUT& input : m_inputs) set_data(input);
            m_before.settle();
            m_after.settle();
            const OUTPUT* different = cycle < first_cycle ? nullptr : find_different_output(false);
            // At first all clocks tick, so that what registers held leaves in time.
            for (const INPUT& input : m_inputs)
                set_clock(input, cycle < first_cycle ? ~0ull : m_random() | m_random());
            move_clocks();
            if (!different && cycle >= first_cycle) different = find_different_output(true);
            if (different) return different->before->name + " differs in cycle " + std::to_string(cycle);
            for (const INPUT& input : m_inputs) set_clock(input, 0);
            move_clocks();
        }
        return "";
    }

private:
    struct INPUT {
        const ATOM_CIRCUIT::INPUT* before;
        const ATOM_CIRCUIT::INPUT* after;
        STIMULUS stimulus;
        bool is_clock;
    };
    using OUTPUT = TERMINAL_MATCH<ATOM_CIRCUIT::OUTPUT>;

    // An input that only one of them has stays 0.
    std::string match_terminals() {
        for (const auto& match : match_by_name(m_before.m_circuit.inputs, m_after.m_circuit.inputs)) {
            if (!match.after) continue;
            m_inputs.push_back({match.before, match.after, STIMULUS(m_random),
                                match.before->clock_net || match.after->clock_net});
        }
        m_outputs = match_by_name(m_before.m_circuit.outputs, m_after.m_circuit.outputs);
        for (const OUTPUT& output : m_outputs) {
            if (!output.after) return output.before->name + " is missing afterwards";
        }
        return "";
    }

    void set_data(const INPUT& input) {
        if (input.is_clock) return;
        const uint64_t value = input.stimulus.get_next(m_random);
        m_before.set_net(input.before->net, value);
        m_after.set_net(input.after->net, value);
    }

    // What is a clock for only one of them does nothing in the other.
    void set_clock(const INPUT& input, uint64_t level) {
        if (input.before->clock_net) m_before.m_values[input.before->clock_net] = level;
        if (input.after->clock_net) m_after.m_values[input.after->clock_net] = level;
    }

    void move_clocks() {
        m_before.move_clocks();
        m_after.move_clocks();
    }

    const OUTPUT* find_different_output(bool is_clock) const {
        for (const OUTPUT& output : m_outputs)
            if (output.before->is_clock == is_clock &&
                m_before.read(output.before->pin) != m_after.read(output.after->pin))
                return &output;
        return nullptr;
    }

    ATOM_SIMULATOR& m_before;
    ATOM_SIMULATOR& m_after;
    std::mt19937_64 m_random;  // the same inputs every time
    std::vector<INPUT> m_inputs;
    std::vector<OUTPUT> m_outputs;
};

std::string find_difference(ATOM_SIMULATOR& before, ATOM_SIMULATOR& after, int cycles, int first_cycle) {
    return ATOM_COMPARISON(before, after).run(cycles, first_cycle);
}

std::string find_difference(ATOM_SIMULATOR& before, CDB_ATOM_NETLIST* after, int cycles, int first_cycle) {
    ATOM_SIMULATOR simulator(after);
    return find_difference(before, simulator, cycles, first_cycle);
}
