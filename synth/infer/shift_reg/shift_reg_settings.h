#pragma once

#include "host/common/dev.h"
#include "synth/infer/infer_context.h"

bool shift_reg_is_verbose();
// Such a family keeps registers next to RAMs and multipliers, and hierarchies apart, unless told otherwise.
bool shift_reg_is_recent_family(DEV_FAMILY_ENUM family);
// True once for the flag, and never while synthesis runs in parallel.
bool shift_reg_is_first_to_tag(bool& is_tagged);

// How an inferencer recognises shift registers.
struct SHIFT_REG_SETTINGS {
    SHIFT_REG_SETTINGS();

    // For each run, as the family, the user's options and the settings have it.
    void determine_family_settings(const CMP_FACADE* facade);
    void determine_settings(const INFER_CONTEXT& context, bool no_timing);

    // Read once for each inferencer.
    const bool verbose;
    const bool merge_by_user_option;  // what is left to us and what is not never share an instance
    const bool skip_io_check;         // a chain may begin right at a pin
    const bool init_talvi;

    int min_tap_distance = 0;
    int min_tap_distance_with_clear = 0;
    // Registers that stay outside a chain, to let logic, RAMs and multipliers next to it run fast.
    bool leave_out_registers = false;
    int extra_input_registers = 0;
    int extra_output_registers = 0;

    bool auto_default = true;  // the answer for registers whose recognition is left to us
    bool timing_driven = false;
    bool use_requirement_info = false;
    bool speed_with_timing = false;  // what can't be timed is refused
    bool use_compatible_registers = false;
    bool check_synchronizers = false;
};

bool check_if_leave_out_reg_enabled(DEV_FAMILY_ENUM family);
