#pragma once

#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"

// How the ends and taps of a chain stand in the netlist now, which may have changed since it was recognised.

// The register is still read and fed.
bool is_dff_still_valid(const CDB_SGATE_NODE* dff);
// The register before the tap's feeds nothing else, so it can be packed. A memory that takes the tap's register in
// reads that one.
bool has_driver_dff_been_packed(const CDB_SGATE_OTERM* tap);
bool is_output_still_valid(const CDB_SGATE_OTERM* tap);  // both of the above

// False for an end that is no longer valid.
bool shift_reg_begins_behind_complicated_logic(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain);
bool shift_reg_ends_before_complicated_logic(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain);
