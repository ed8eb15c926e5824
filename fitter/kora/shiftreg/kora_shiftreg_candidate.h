#pragma once

#include <vector>

#include "fitter/kora/h/kora_shiftreg.h"

// A shift register of one bit: segments of equal length in a row, each ending in a tap. Its registers are
// known by their atom ids, since candidates may overlap and an earlier replacement may have deleted some.
struct KORA_SHIFTREG_CANDIDATE {
    std::vector<unsigned> m_dff_ids;  // in the order in which the data pass
    int m_tap_distance = 0;
    int m_controls = 0;                 // equal for equal clock, enable, clear, region and partition
    bool m_merge_group_option = false;  // the user allows it at any size

    int get_number_of_taps() const { return int(m_dff_ids.size()) / m_tap_distance; }
    int get_metric() const { return compute_metric(get_number_of_taps(), m_tap_distance); }

    // Two more taps are counted, so that the distance weighs even with a single one.
    static int compute_metric(int taps, int tap_distance) { return (taps + 2) * tap_distance; }
};

// Candidates of one shape that are to share a counter.
using KORA_SHIFTREG_GROUP = std::vector<const KORA_SHIFTREG_CANDIDATE*>;

// Each candidate that is still free begins a group and takes all later ones that go with it. Their registers
// must all be there.
std::vector<KORA_SHIFTREG_GROUP> kora_group_shift_registers(
    const std::vector<KORA_SHIFTREG_CANDIDATE>& candidates, const KORA_SHIFTREG::SETTINGS& settings);
