/*
 * Simulates parallel shift chains with three-valued bits. A rising clock shifts the stages in
 * clock_edges, which ends in settle; settle applies the clear and copies the tapped stages to the
 * outputs. Both reach the bits through get_bit, which hides where the ring starts.
 */
#include "host/synth/orvshift_taps_model.h"

#include <algorithm>

ORVSHIFT_TAPS_MODEL::ORVSHIFT_TAPS_MODEL(MEGAFUNCTION_PARAMETERS& parameters, SIM_BIT uninitialized)
    : m_width(parameters.get_size("WIDTH")),
      m_taps(parameters.get_size("NUMBER_OF_TAPS")),
      m_distance(parameters.get_size("TAP_DISTANCE")),
      m_length(m_taps * m_distance),
      m_clock(add_input("clock", 1, SIM_0)),
      m_enable(add_input("clken", 1, SIM_1)),
      m_clear(add_input("aclr", 1, SIM_0)),
      m_shiftin(add_input("shiftin", m_width, SIM_0)) {
    add_output("taps", m_taps * m_width);
    const bool starts_unknown = parameters.get_text("POWER_UP_STATE") == "DONT_CARE" ||
                                parameters.get_text("power_up_uninitialized") == "true";
    m_bits.assign(size_t(m_length) * m_width, starts_unknown ? uninitialized : SIM_0);
}

void ORVSHIFT_TAPS_MODEL::settle() {
    const SIM_BIT clear = m_inputs[m_clear];
    // An unknown clear leaves a 0 alone and makes a 1 unknown.
    if (clear != SIM_0) {
        for (SIM_BIT& bit : m_bits) bit = sim_select(clear, bit, SIM_0);
    }
    for (int tap = 0; tap < m_taps; ++tap) {
        for (int chain = 0; chain < m_width; ++chain) {
            // With a distance of 3, the taps show stages 3, 6 and 9.
            m_outputs[tap * m_width + chain] = get_bit((tap + 1) * m_distance, chain);
        }
    }
}

void ORVSHIFT_TAPS_MODEL::clock_edges(const std::vector<int>& rising_inputs) {
    if (std::find(rising_inputs.begin(), rising_inputs.end(), m_clock) == rising_inputs.end()) return;
    const SIM_BIT enable = m_inputs[m_enable];
    if (enable == SIM_0) return;
    if (enable == SIM_1) {
        // Stepping back renames stage k to k + 1, and the slot of the last stage becomes stage 1.
        // With 6 stages, 0 turns into 5.
        m_first = (m_first + m_length - 1) % m_length;
        std::copy_n(m_inputs.begin() + m_shiftin, m_width, &get_bit(1, 0));
    } else {
        for (int chain = 0; chain < m_width; ++chain) {
            // Runs downwards because each stage needs the old value of the one before it.
            for (int stage = m_length; stage > 1; --stage) {
                get_bit(stage, chain) = sim_select(SIM_X, get_bit(stage, chain), get_bit(stage - 1, chain));
            }
            get_bit(1, chain) = sim_select(SIM_X, get_bit(1, chain), m_inputs[m_shiftin + chain]);
        }
    }
    settle();
}
