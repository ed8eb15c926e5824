#pragma once

#include <string>

#include "tests/synth/infer/support/ram_design.h"

inline constexpr auto OLD = CDB_RAM_READ_OLD_DATA, NEW = CDB_RAM_READ_NEW_DATA,
                      DELAYED = CDB_RAM_READ_DELAYED_NEW_DATA, FREE = CDB_RAM_READ_DONT_CARE;
using BEHAVIORS = decltype(RAM_PLAN::behavior);
constexpr BEHAVIORS behaving(CDB_RAM_READ_DURING_WRITE_BEHAVIOR same_port,
                             CDB_RAM_READ_DURING_WRITE_BEHAVIOR mixed = FREE) {
    return {{{same_port, mixed}, {mixed, same_port}}};
}

inline constexpr RAM_PLAN::REGISTERS PLAIN = {.exist = true}, ENABLED = {.exist = true, .enable = 0},
                                     CLEARED = {.exist = true, .clear = true},
                                     ON_CLOCK_1 = {.exist = true, .clock = 1};

// Runs inference. Answers the mode of each instance, or "MLAB", and then the message id of each refusal.
std::string infer_outcome(RAM_DESIGN& d);

bool convert_to_logic(RAM_DESIGN& d, bool skip_device_limit = true);  // all RAM gates; sweeps
int count_gates(RAM_DESIGN& d, CDB_SGATE_TYPE type);
CDB_SGATE_NODE* find_gate(RAM_DESIGN& d, const std::string& name);
void set_power_up_one(CDB_SGATE_NODE* dff);
void set_power_up_zero(CDB_SGATE_NODE* dff);
