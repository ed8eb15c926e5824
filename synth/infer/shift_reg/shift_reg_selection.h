#pragma once

#include "synth/infer/shift_reg/shift_reg_registers.h"

// Two ways to pick the chains of a netlist.

// The best first, by an estimate that the exact search must bear out; no register serves two chains.
OPT_SHIFT_REG_CHAINS find_best_shift_registers(SHIFT_REG_REGISTERS& registers);
// The earlier way: every register that is not in the middle of a chain begins one, in the netlist's order.
OPT_SHIFT_REG_CHAINS recognize_shift_registers_old(const SHIFT_REG_REGISTERS& registers);
