#pragma once

#include "synth/infer/shift_reg/shift_reg_registers.h"

// What a chain that begins at a register promises. -1 where none can begin.
struct SHIFT_REG_ESTIMATE {
    int tap_size = -1;
    int tap_count = -1;
};

// By register, in three passes that look at each register a few times only: the length of its run without a tap,
// how many runs of that length follow, and how many more when lengths divide one another.
std::vector<SHIFT_REG_ESTIMATE> shift_reg_estimate_taps(const SHIFT_REG_REGISTERS& registers);

// How good a chain is: its registers, and a bonus for a long distance, which fills a block better.
inline int compute_metric(int tap_distance, int taps) {
    return (taps + 2) * tap_distance;
}
