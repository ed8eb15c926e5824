#pragma once

#include "host/fitter/fitter_host.h"

// What the library offers its host. One call at a time; a stage must not run between the first command
// and the line "vpr_postlude".

// Runs a stage. 1: it ran. 0: an atom that needs a place has none, and nothing was changed.
int kora(KORA_STRATEGY_TYPE type);

// Runs one line of a script. The first line makes a tester, which lives until the line "vpr_postlude".
void kora_unit_run_cmd(const char* line);
