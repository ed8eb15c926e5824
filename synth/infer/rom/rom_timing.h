#pragma once

#include "synth/infer/infer_timing_map.h"
#include "synth/infer/rom/opt_rom_potential_candidate.h"

// A memory block wants its address earlier and gives its data later than the logic that it replaces: a ROM
// needs slack to spare on both sides.

struct ROM_THRESHOLDS {
    int input_threshold;   // ps at the address inputs
    int output_threshold;  // ps at the loads of the output registers
};
ROM_THRESHOLDS opt_compute_threshold_slacks_for_rom(CMP_FACADE* facade);

// For a legal ROM of multiplexers. Without output registers only its address is timed.
bool opt_check_timing_for_rom(const OPT_ROM_SLICES& rom, INFER_SLACKS& slacks, ROM_THRESHOLDS thresholds);
