#pragma once

#include "synth/infer/ram_secondary_signals.h"

// Which registers a memory can absorb together.

// Null for a control input that is unconnected or tied to its idle value.
CDB_SGATE_ITERM* ram_unless_idle(CDB_SGATE_ITERM* iterm);

// A register that may vanish into a memory, which starts at 0.
bool ram_can_absorb(CDB_SGATE_NODE* node);

// Two copies of one AND gate that nobody has merged yet.
bool check_for_unoptimized_read_enable(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b);

// The register joins the group; the first one gives the group its signals. `clear` says which of the
// register's two clears is the group's: the other one must be idle.
bool check_ram_secondary_signals(CDB_SGATE_NODE* dff, RAM_SECONDARY_SIGNALS& group,
                                 CDB_SGATE_DFF::POSITION clear = CDB_SGATE_DFF::CLEAR);

// The output of the register that alone takes this output as its data, and joins the group; else null.
CDB_SGATE_OTERM* find_output_register(CDB_SGATE_OTERM* oterm, RAM_SECONDARY_SIGNALS& group);

// A bank's multiplexer or decoder has a terminal in that port for each address.
bool ram_has_every_word(const CDB_SGATE_OPERATOR* op, int port);
