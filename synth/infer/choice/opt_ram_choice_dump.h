#pragma once

#include "synth/infer/choice/opt_ram_choice_records.h"
#include "synth/infer/opt_ram_block_candidate.h"

class OPT_RAM_RESOURCE_CONSTRAINTS;
class SUTIL_DEVICE;

// What the choice of blocks saw and decided, as debug lines.

void infer_ram_block_cand_print_debug_info(const SUTIL_DEVICE* device,
                                           const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                           int n_medium_taken, int n_medium_left, int n_small_taken,
                                           int n_small_left, int n_non_dffs, int n_dffs);

void opt_ram_dump_decisions(const std::vector<OPT_WYSIWYG_ASSIGNMENT>& wysiwyg_assignments,
                            const std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments,
                            const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* small,
                            const OPT_RAM_BLOCK_INFO* medium, const OPT_RAM_BLOCK_INFO* large);
