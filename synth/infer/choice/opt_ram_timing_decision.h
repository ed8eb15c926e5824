#pragma once

#include "synth/infer/opt_ram_block_candidate.h"

class OPT_RAM_RESOURCE_CONSTRAINTS;

// Lets the candidates that are too slow as memory blocks, most critical first, give some or all of their
// registers back to logic, as far as the device can afford. Pieces that break off join the vector.
// `small` may be null.
void opt_ram_try_to_satisfy_timing(OPT_CANDIDATES& cands, int n_dffs_in_design,
                                   const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                   bool can_run_timing_analysis, const OPT_RAM_BLOCK_INFO* small);

// The registers that it may spend.
int opt_ram_get_n_dffs_available_for_timing(const OPT_CANDIDATES& cands, int n_dffs_in_design,
                                            const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                            bool can_run_timing_analysis);
