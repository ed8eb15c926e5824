/*
 * Grows random cones of tables between registers and simulates them over all input values, so that
 * results from before and after a change can be compared. add_cone() builds from the root down,
 * with add_lut() and pick_signal() calling each other until the levels run out. The random choices
 * draw on one seeded generator, so the order of calls affects which cones come out.
 */
#include "tests/fitter/kora/resyn/random_cones.h"

#include <algorithm>

#include "host/simulate/atom_simulator.h"

namespace {

// Bit i is bit `bit` of i.
uint64_t get_pattern(int bit) {
    uint64_t pattern = 0;
    for (int i = 0; i < 64; ++i) pattern |= uint64_t(i >> bit & 1) << i;
    return pattern;
}

}  // namespace

RANDOM_CONES::RANDOM_CONES(unsigned seed, int inputs, DEV_FAMILY_ENUM family)
    : TRICK_FIXTURE(family), m_random(seed) {
    for (int i = 0; i < inputs; ++i)
        m_inputs.push_back(launch("x" + std::to_string(i), 1 + pick(30), 1 + pick(30)));
}

CDB_ATOM_NODE* RANDOM_CONES::add_cone(int levels, bool shares_tables) {
    m_luts.clear();
    CDB_ATOM_NODE* root = add_lut(levels, shares_tables);
    CDB_ATOM_NODE* ff = latch("y" + std::to_string(m_cone_count++), root);
    d.place(ff, root->get_x(), root->get_y());
    return root;
}

CDB_ATOM_NODE* RANDOM_CONES::add_lut(int levels, bool shares_tables) {
    std::vector<int> ports{0, 1, 2, 3, 4, 5};
    std::ranges::shuffle(ports, m_random);
    ports.resize(1 + pick(pick(4) ? 4 : 6));
    ATOM_BUS inputs(6);
    for (const int port : ports) inputs[port] = pick_signal(levels - 1, shares_tables);
    // Forces one chain of tables through the full depth, since pick_signal() alone could end each
    // branch early at an input.
    if (levels > 1) inputs[ports[0]] = add_lut(levels - 1, shares_tables);
    CDB_ATOM_NODE* lut = d.lut("f" + std::to_string(m_lut_count++), pick_function(ports), inputs);
    d.place(lut, 5 + pick(20), 5 + pick(20));
    // Listed only once its inputs are complete, so a shared table can't close a loop.
    m_luts.push_back(lut);
    return lut;
}

ATOM_SIGNAL RANDOM_CONES::pick_signal(int levels, bool shares_tables) {
    const int kind = pick(12);
    if (kind == 0) return pick(2) ? ATOM_SIGNAL::vcc() : ATOM_SIGNAL::gnd();
    if (kind == 1 && shares_tables && !m_luts.empty()) return m_luts[pick(m_luts.size())];
    if (kind < 5 && levels > 0) return add_lut(levels, shares_tables);
    return m_inputs[pick(m_inputs.size())];
}

// Mostly formulas, since a function without structure can't be divided.
unsigned long long RANDOM_CONES::pick_function(const std::vector<int>& ports) {
    const auto literal = [&](int port) { return get_pattern(port) ^ -uint64_t(pick(2)); };
    uint64_t mask = literal(ports[0]);
    for (size_t i = 1; i < ports.size(); ++i) {
        const uint64_t next = literal(ports[i]), other = literal(ports[pick(i)]);
        // The last choice is a multiplexer, where next selects between the function so far and a
        // literal of an earlier port.
        const uint64_t choices[] = {mask & next, mask | next, mask ^ next, (mask & next) | (other & ~next)};
        mask = choices[pick(4)];
    }
    return mask;
}

std::vector<uint64_t> RANDOM_CONES::simulate_all_inputs() {
    ATOM_SIMULATOR simulator(d.netlist());
    std::vector<uint64_t> outputs;
    // Each round simulates 64 assignments at once and needs at least six inputs. The first six run
    // through their patterns, the others hold one bit of high: with eight inputs there are four
    // rounds, and high = 2 sets x6 to 0 and x7 to all ones.
    for (int high = 0; high < 1 << (m_inputs.size() - 6); ++high) {
        for (int i = 0; i < int(m_inputs.size()); ++i) {
            const uint64_t values = i < 6 ? get_pattern(i) : -uint64_t(high >> (i - 6) & 1);
            simulator.set_input("x" + std::to_string(i) + "_pin", values);
        }
        // One cycle brings the values into the input registers, the next brings the cone's result
        // into its output register.
        simulator.run_cycle();
        simulator.run_cycle();
        for (int i = 0; i < m_cone_count; ++i)
            outputs.push_back(simulator.get_output("y" + std::to_string(i) + "_pin"));
    }
    return outputs;
}
