/*
 * Drives two simulated circuits with the same random inputs and reports the first output that
 * differs. The constructor sorts the memory blocks of the second circuit into changed, unsure and
 * ordinary ones; run() then pairs inputs and outputs by name and steps both simulators together.
 * Outputs are compared after each change of the data inputs and after each rising clock, but only
 * while no unsettled block reaches them and the first circuit knows the value. Counters gathered
 * on the way decide at the end whether enough was seen for an empty result, which means that no
 * difference was found.
 */
#include <algorithm>
#include <climits>
#include <random>
#include <utility>

#include "host/gates/cdb_sgate_component.h"
#include "host/simulate/gate_influence.h"
#include "host/simulate/gate_simulator.h"
#include "host/simulate/match_by_name.h"

// Several runs, each from power-up. In each of them some inputs are mostly 0 and some mostly 1: so a clear
// or an enable, whatever its polarity, lets the rest of the design work in some run, and addresses meet.
class GATE_COMPARISON {
public:
    // Both simulators are kept by reference and must outlive the comparison. The vectors filled
    // here have one entry for each instance of the second circuit, in its order, because the same
    // index later selects its model.
    GATE_COMPARISON(GATE_SIMULATOR& before, GATE_SIMULATOR& after, int settling_cycles,
                    const GATE_BLOCKS& changed, const GATE_BLOCKS& unsure)
        : m_before(before), m_after(after), m_influence(after.m_circuit) {
        for (const GATE_CIRCUIT::INSTANCE& instance : after.m_circuit.instances) {
            m_settling_cycles.push_back(std::ranges::count(changed, instance.component) ? FOR_EVER
                                                                                        : settling_cycles);
            m_is_unsure.push_back(std::ranges::count(unsure, instance.component));
        }
        m_block_activity.resize(m_is_unsure.size());
    }

    // A text that isn't empty is a simulator's error, a difference, or TOO_LITTLE_COMPARED with a
    // reason. Errors come first, since nothing can be said about a circuit that can't be
    // simulated.
    std::string run(int cycles) {
        for (const GATE_SIMULATOR* simulator : {&m_before, &m_after}) {
            if (!simulator->get_error().empty()) return simulator->get_error();
        }
        std::string difference = match_pins();
        // Only a memory block leaves open what two ports write at once.
        m_before.m_conflicts_are_unknown = !m_after.m_models.empty();
        for (int cycle = 0; cycle < cycles && difference.empty(); ++cycle) {
            // Cycle numbers go on across runs: with 1000 cycles, runs begin at cycles 0, 400 and
            // 800, and the last one is shorter.
            if (cycle % RUN_LENGTH == 0) begin_run();
            difference = run_cycle();
            if (!difference.empty()) difference += " in cycle " + std::to_string(cycle);
        }
        if (!difference.empty()) return difference;
        const std::string gap = find_gap();
        return gap.empty() ? "" : std::string(TOO_LITTLE_COMPARED) + ": " + gap;
    }

private:
    static constexpr int RUN_LENGTH = 400;
    // A counter that starts here can't reach 0 within the 400 cycles of a run, so a changed block
    // stays unsettled and the outputs it reaches are left out.
    static constexpr int FOR_EVER = INT_MAX;
    static constexpr int MIN_COMPARED_PERCENT = 10;
    static constexpr int MIN_CHANGES = 6;

    // How often something that is looked at again and again had another value than the time before.
    struct ACTIVITY {
        // The first value is compared with 0, so 0, 5, 5, 0 makes two changes. The count goes on
        // from run to run.
        void see(uint64_t value) { changes += std::exchange(last, value) != value; }
        bool is_lively() const { return changes >= MIN_CHANGES; }
        uint64_t last = 0;
        int changes = 0;
    };
    struct INPUT {
        const GATE_CIRCUIT::INPUT* before;
        const GATE_CIRCUIT::INPUT* after;
        bool is_clock;
        unsigned ones_in_32 = 0;  // how often it is 1
    };
    struct OUTPUT {
        const GATE_CIRCUIT::OUTPUT* before;
        const GATE_CIRCUIT::OUTPUT* after;
        bool may_be_unknown;
        bool is_settled = false;  // no memory block that may show something else reaches it
        int comparisons = 0;
        ACTIVITY activity = {};
    };

    // An input that only one of them has stays 0.
    std::string match_pins() {
        for (const auto& match : match_by_name(m_before.m_circuit.inputs, m_after.m_circuit.inputs)) {
            if (!match.after) continue;
            m_inputs.push_back({match.before, match.after, match.before->is_clock || match.after->is_clock});
        }
        // The influence is that of the second circuit, so its nets are looked up with pins of the
        // second circuit. Halving a pin drops the complement bit: pins 6 and 7 both belong to net
        // 3.
        const std::vector<bool> may_be_unknown = m_influence.find_nets(m_is_unsure);
        for (const auto& match : match_by_name(m_before.m_circuit.outputs, m_after.m_circuit.outputs)) {
            // An output that got lost counts as a difference, whereas an input that got lost is
            // merely not driven.
            if (!match.after) return match.before->name + " is missing afterwards";
            m_outputs.push_back({match.before, match.after, may_be_unknown[match.after->pin / 2]});
        }
        return "";
    }

    void begin_run() {
        // Out of 32: half of the inputs, on average, are 1 every other time, a quarter 1 time in
        // 32 and a quarter 31 times in 32.
        static constexpr unsigned CHOICES[] = {16, 16, 1, 31};
        // Even runs give both circuits the same known start, so outputs that depend on it can be
        // compared too. In odd runs they are unknown in the first circuit and compare() skips
        // them.
        if (m_runs++ % 2 == 0) {
            m_before.power_up(SIM_0, SIM_0);
            m_after.power_up(SIM_0, SIM_0);
        } else {
            m_before.power_up(SIM_X, SIM_X);
            m_after.power_up(SIM_1, SIM_1);  // as good as any: what depends on it was unknown before
        }
        // Power-up makes every block unsettled again. This has to precede find_settled_outputs(),
        // which works from these flags.
        m_is_unsettled.assign(m_after.m_models.size(), true);
        m_cycles_to_wait = m_settling_cycles;
        find_settled_outputs();
        for (INPUT& input : m_inputs) input.ones_in_32 = CHOICES[m_random() % std::size(CHOICES)];
    }

    std::string run_cycle() {
        // Waiting starts with the first read. With 2 settling cycles and a first read during cycle
        // 5, the counter drops to 1 in cycle 6 and to 0 in cycle 7, whose first comparison already
        // counts the block as settled.
        for (size_t i = 0; i < m_cycles_to_wait.size(); ++i) {
            if (m_cycles_to_wait[i] > 0 && m_after.m_models[i]->has_been_read()) --m_cycles_to_wait[i];
        }
        watch_blocks();
        std::vector<const INPUT*> data, clocks;
        for (const INPUT& input : m_inputs) (input.is_clock ? clocks : data).push_back(&input);
        apply(data, [this](const INPUT& input) { return m_random() % 32 < input.ones_in_32; });
        std::string difference = compare();
        // Clocks pulse one after the other, each with a chance of 3 in 4, so their edges come in
        // varying combinations but not at the same moment. After a difference the remaining clocks
        // are skipped.
        for (const INPUT* clock : clocks) {
            if (m_random() % 4 == 0 || !difference.empty()) continue;
            apply({clock}, [](const INPUT&) { return true; });
            difference = compare();
            // Each pulse ends at 0, so data inputs change while the clocks are low. What a falling
            // edge does shows up in the next comparison.
            apply({clock}, [](const INPUT&) { return false; });
        }
        return difference;
    }

    // All inputs of one call change together, and each value is drawn once for both circuits.
    template <class VALUE>
    void apply(const std::vector<const INPUT*>& inputs, VALUE get_value) {
        std::vector<GATE_SIMULATOR::CHANGE> before, after;
        for (const INPUT* input : inputs) {
            const SIM_BIT value = get_value(*input) ? SIM_1 : SIM_0;
            before.push_back({input->before, value});
            after.push_back({input->after, value});
        }
        m_before.apply(before);
        m_after.apply(after);
    }

    void find_settled_outputs() {
        const std::vector<bool> is_unsettled = m_influence.find_nets(m_is_unsettled);
        for (OUTPUT& output : m_outputs) output.is_settled = !is_unsettled[output.after->pin / 2];
    }

    // Takes note of the memory blocks that have been read long enough ago.
    void settle_memories() {
        bool has_changed = false;
        for (size_t i = 0; i < m_is_unsettled.size(); ++i) {
            // With 0 settling cycles the counter is 0 from the start, so the read has to be
            // checked here as well.
            if (!m_is_unsettled[i] || m_cycles_to_wait[i] > 0 || !m_after.m_models[i]->has_been_read())
                continue;
            m_is_unsettled[i] = false;
            has_changed = true;
        }
        if (has_changed) find_settled_outputs();
    }

    std::string compare() {
        settle_memories();
        ++m_steps;
        for (OUTPUT& output : m_outputs) {
            if (!output.is_settled) continue;
            const SIM_BIT expected = m_before.read(output.before->pin),
                          value = m_after.read(output.after->pin);
            // An unknown in the second circuit is excused only where an unsure block reaches the
            // output. Elsewhere, x instead of a known 0 or 1 is a difference.
            if (expected == SIM_X || (value == SIM_X && output.may_be_unknown)) continue;
            ++output.comparisons;
            output.activity.see(value);
            if (value == expected) continue;
            return output.before->name + " is " + "01x"[value] + " instead of " + "01x"[expected];
        }
        return "";
    }

    void watch_blocks() {
        for (size_t i = 0; i < m_block_activity.size(); ++i) {
            if (m_block_activity[i].is_lively()) continue;
            uint64_t word = 0;
            // The nets are read as digits in base 3: 1, 0, x gives 1 * 9 + 0 * 3 + 2 = 11. Up to
            // 40 nets fit into 64 bits without two states sharing a number.
            for (const auto& [number, net] : m_after.m_circuit.instances[i].output_nets)
                word = 3 * word + m_after.m_values[net];
            m_block_activity[i].see(word);
        }
    }

    // What a fault could hide behind; "" for nothing.
    std::string find_gap() const {
        std::vector<bool> is_changed;
        for (const int cycles : m_settling_cycles) is_changed.push_back(cycles == FOR_EVER);
        const std::vector<bool> is_excused = m_influence.find_nets(is_changed);
        long long possible = 0, compared = 0;
        for (const OUTPUT& output : m_outputs) {
            // Outputs behind a changed block are never due for comparison, so they don't raise the
            // bar. With 1000 steps and 5 outputs, one of them excused, 4000 comparisons are
            // possible and fewer than 400 are too few.
            possible += is_excused[output.after->pin / 2] ? 0 : m_steps;
            compared += output.comparisons;
        }
        if (compared * 100 < possible * MIN_COMPARED_PERCENT)
            return "the outputs were mostly unknown before, or waited for a memory block to be read";
        for (size_t block = 0; block < is_changed.size(); ++block) {
            if (is_hidden(block, is_excused))
                return "hardly anything was seen of " +
                       m_after.m_circuit.instances[block].component->get_string_hpath();
        }
        return "";
    }

    // Outputs that should be equal depend on the block, yet it or all of them stood still.
    bool is_hidden(size_t block, const std::vector<bool>& is_excused) const {
        // Marking this block alone yields just the nets that it influences.
        std::vector<bool> alone(m_block_activity.size());
        alone[block] = true;
        const std::vector<bool> is_reached = m_influence.find_nets(alone);
        bool matters = false;
        for (const OUTPUT& output : m_outputs) {
            if (!is_reached[output.after->pin / 2] || is_excused[output.after->pin / 2]) continue;
            // One output that changed often enough will do, provided that the block did too. A
            // block that reaches no output, or only excused ones, isn't reported.
            if (output.activity.is_lively() && m_block_activity[block].is_lively()) return false;
            matters = true;
        }
        return matters;
    }

    GATE_SIMULATOR& m_before;
    GATE_SIMULATOR& m_after;
    std::mt19937 m_random;  // the same inputs every time
    std::vector<INPUT> m_inputs;
    std::vector<OUTPUT> m_outputs;
    int m_runs = 0;
    int m_steps = 0;  // at which outputs were compared
    GATE_INFLUENCE m_influence;
    // By megafunction of the second circuit.
    std::vector<bool> m_is_unsettled;
    std::vector<int> m_settling_cycles;  // once it has been read
    std::vector<int> m_cycles_to_wait;   // of these
    std::vector<bool> m_is_unsure;
    std::vector<ACTIVITY> m_block_activity;
};

std::string find_difference(GATE_SIMULATOR& before, GATE_SIMULATOR& after, int cycles, int settling_cycles,
                            const GATE_BLOCKS& changed, const GATE_BLOCKS& unsure) {
    return GATE_COMPARISON(before, after, settling_cycles, changed, unsure).run(cycles);
}

std::string find_difference(GATE_SIMULATOR& before, CDB_SGATE_NETLIST* after, int cycles, int settling_cycles,
                            const GATE_BLOCKS& changed, const GATE_BLOCKS& unsure) {
    // Lives until the comparison, which only refers to it, has returned its text.
    GATE_SIMULATOR simulator(after);
    return find_difference(before, simulator, cycles, settling_cycles, changed, unsure);
}
