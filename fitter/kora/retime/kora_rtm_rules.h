#pragma once

#include "fitter/kora/retime/kora_rtm_context.h"
#include "fitter/kora/retime/kora_rtm_pins.h"

// Which cells and carry chains a register may cross, and which may take an inversion.

enum KORA_RTM_CELL_FLAGS : unsigned {
    NORMAL_ONLY = 0,
    ALLOW_ARITH = 1,
    ALLOW_EXT = 2,
    REJECT_INVERTER = 4,  // keeping the power-up value would only bring it back
};

bool IsRetimableComb(const KORA_RTM_CONTEXT& context, CDB_ATOM_NODE* atom, unsigned flags);
// An inverter that a register with a clear crosses is made anew, even where initial states are ignored.
bool WouldComeBack(const CDB_ATOM_NODE* cell, const KORA_RTM_PINS& pins);
bool CheckLutInputs(const KORA_RTM_CONTEXT& context, CDB_ATOM_NODE* lut);  // when asked: all are timed
bool IsSharedArithInput(const CDB_ATOM_ITERM* iterm);                      // its driver feeds another table

KORA_RTM_CHAIN GetChain(CDB_ATOM_OTERM* sum_out);
bool CheckChain(const KORA_RTM_CONTEXT& context, const KORA_RTM_CHAIN& chain);

// Can the load make up for an inverted signal: in its cell's mask; there or at its pin?
bool CanAbsorbInversion(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* load);
bool CanTakeInversion(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* load);
// Can the driver of this input be inverted, with all its loads but those on the input's own cell?
bool CanInvertDriver(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* input);
