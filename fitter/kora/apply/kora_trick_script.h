#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_soln_generator.h"

// Builds the tricks of a script such as "roll ; mdup -mi 30 ; resyn -bob -ma 4", which may stand in double
// quotes. A script with a fault gives a warning and no trick at all.
//
// Tricks: rdup, roll, move, dup, mdup, bdup, resyn. Switches:
//     -bob    gather the solutions of all drivers and try the best first
//     -mi N   a change must gain N ps
//     -ma N   after N changes the next trick has its turn
//     -ml N   resyn only: a change adds at most N lookup tables
// A switch at the end, without its N, changes nothing; a word in place of N counts as 0.
std::vector<std::unique_ptr<KORA_SOLN_GENERATOR>> kora_parse_trick_script(const std::string& script);
