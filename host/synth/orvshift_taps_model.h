#pragma once

#include "host/synth/megafunction_parts.h"

// Chains of registers, side by side, with taps at equal distances.
class ORVSHIFT_TAPS_MODEL : public MEGAFUNCTION_MODEL {
public:
    ORVSHIFT_TAPS_MODEL(MEGAFUNCTION_PARAMETERS& parameters, SIM_BIT uninitialized);

    bool is_combinational(int input) const override { return input == m_clear; }
    void settle() override;
    void clock_edges(const std::vector<int>& rising_inputs) override;

private:
    // Register `stage` of a chain, counted from 1.
    SIM_BIT& get_bit(int stage, int chain) {
        return m_bits[size_t(m_first + stage - 1) % m_length * m_width + chain];
    }

    int m_width;
    int m_taps;
    int m_distance;
    int m_length;  // of a chain
    int m_clock, m_enable, m_clear, m_shiftin;

    // A ring of stages: a shift moves its start instead of the bits.
    std::vector<SIM_BIT> m_bits;
    int m_first = 0;
};
