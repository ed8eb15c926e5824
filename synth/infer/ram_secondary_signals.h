#pragma once

#include "host/gates/gate_functions.h"

// What a group of registers at a memory port listens to: the terminals of one of them, null for a signal
// that the group does not have. Groups are equal when their signals have the same sources.
struct RAM_SECONDARY_SIGNALS {
    CDB_SGATE_ITERM* clock_iterm = nullptr;
    CDB_SGATE_ITERM* clock_enable_iterm = nullptr;
    CDB_SGATE_ITERM* clear_iterm = nullptr;  // asynchronous

    bool is_clock_connected() const { return clock_iterm != nullptr; }

    bool operator==(const RAM_SECONDARY_SIGNALS& other) const {
        return rtl_iterms_have_same_source(clock_iterm, other.clock_iterm) &&
               rtl_iterms_have_same_source(clock_enable_iterm, other.clock_enable_iterm) &&
               rtl_iterms_have_same_source(clear_iterm, other.clear_iterm);
    }
};
