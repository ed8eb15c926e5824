#pragma once

#include "synth/infer/ram_secondary_signals.h"

// Which registers a memory can absorb together.

// Null for a control input that is unconnected or tied to its idle value.
CDB_SGATE_ITERM* ram_unless_idle(CDB_SGATE_ITERM* iterm);

// A register that may vanish into a memory, which starts at 0.
bool ram_can_absorb(CDB_SGATE_NODE* node);

// The register joins the group; the first one gives the group its signals. `clear` says which of the
// register's two clears is the group's: the other one must be idle.
bool check_ram_secondary_signals(CDB_SGATE_NODE* dff, RAM_SECONDARY_SIGNALS& group,
                                 CDB_SGATE_DFF::POSITION clear = CDB_SGATE_DFF::CLEAR);

// The output of the register that alone takes this output as its data, and joins the group; else null.
CDB_SGATE_OTERM* find_output_register(CDB_SGATE_OTERM* oterm, RAM_SECONDARY_SIGNALS& group);

// The two ways in which a register of a bank waits for its turn; null when it is not that one.
CDB_SGATE_NODE* ram_get_hold_mux(CDB_SGATE_NODE* dff);     // feeds its value back at data input 0
CDB_SGATE_NODE* ram_get_enable_gate(CDB_SGATE_NODE* dff);  // a two-input AND at its clock enable
