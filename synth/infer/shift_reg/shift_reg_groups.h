#pragma once

#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"

// Gathers the chains that can share an instance: those of one shape, with the same controls and wishes of the
// user, and from one hierarchy where that is asked. The first of a group is its main chain.
//
// Settings, read once a process: "opt_disable_shift_reg_across_hierarchies" (off), and
// "opt_max_shift_reg_tap_distance_to_combine" (-1: none), above which the former does not hold.
std::vector<OPT_SHIFT_REG_CHAINS> shift_reg_form_groups(OPT_SHIFT_REG_CHAINS chains,
                                                        bool merge_by_user_option);
