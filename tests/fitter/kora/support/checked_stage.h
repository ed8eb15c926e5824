#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "fitter/kora/h/kora.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"

// Runs a stage that the design was brought to, and answers all that it printed. Fails the test when the stage
// is refused, breaks the placement or changes what the design computes. Registers at pins are guarded only on
// demand, since small designs have few others.
inline std::vector<std::string> run_checked_stage(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage,
                                                  bool is_guarding = false) {
    FITCC_ENV::s_env->get_atom_mod_drc()->set_guarding(is_guarding);
    ATOM_SIMULATOR before(design.netlist());
    const FITTER_PLACEMENT_CHECK placement;
    DEBUG_LINES lines;
    EXPECT_EQ(kora(stage), 1);
    EXPECT_EQ(placement.find_fault(), "");
    EXPECT_EQ(find_difference(before, design.netlist()), "");
    return lines.take();
}
