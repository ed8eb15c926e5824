/*
 * Turns the device family, the user's options and the configuration into the limits and switches
 * that steer the recognition of shift registers. What the constructor reads stays fixed, while the
 * two determine methods work out their values anew for each run. Neither of these reads what the
 * other sets, so their order is free. Family values are only defaults, which a configuration entry
 * replaces.
 */
#include "synth/infer/shift_reg/shift_reg_settings.h"

#include <utility>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/ssc_timing.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"

namespace {

struct FAMILY_DEFAULTS {
    int extra_inputs;
    int extra_outputs;
    int distance;
    int distance_with_clear;
};

// Only three families have defaults. A further one needs its own branch before the check that
// fails.
FAMILY_DEFAULTS get_family_defaults(const CMP_FACADE* facade) {
    const DEV_FAMILY_ENUM family = facade->get_family();
    if (family == DEV_FAMILY_ZANDOR || family == DEV_FAMILY_MORPA) {
        return {.extra_inputs = 0, .extra_outputs = 1, .distance = 3, .distance_with_clear = 3};
    }
    if (family != DEV_FAMILY_TESKA) INFER_FAIL("Unexpected family");
    // Short chains without a clear are left to the fitter, which converts them where they are placed.
    const bool fitter_converts =
        infer_get_bool_option(facade->get_global_options(), ACF_SHIFT_REGISTER_CONVERSION).value_or(true);
    // An option that is not set counts as on, so the distance without a clear is 32 unless
    // conversion is turned off, which makes it 8. With a clear it is 8 either way.
    return {.extra_inputs = 2,
            .extra_outputs = 2,
            .distance = fitter_converts ? 32 : 8,
            .distance_with_clear = 8};
}

}  // namespace

bool shift_reg_is_verbose() {
    return cfg_is_on("rtl_report_shift_registers_found", false);
}

bool shift_reg_is_recent_family(DEV_FAMILY_ENUM family) {
    return family == DEV_FAMILY_ZANDOR || family == DEV_FAMILY_TESKA || family == DEV_FAMILY_MORPA ||
           family == DEV_FAMILY_56;
}

bool shift_reg_is_first_to_tag(bool& is_tagged) {
    // The parallel run is tested first, so it leaves the flag alone and a later serial call can
    // still tag.
    return !cdb_sgate_synthesis_is_running_in_parallel() && !std::exchange(is_tagged, true);
}

bool check_if_leave_out_reg_enabled(DEV_FAMILY_ENUM family) {
    // Two separate switches with opposite effect: recent families leave registers out until told
    // to ignore it, all others only when told to obey.
    if (shift_reg_is_recent_family(family)) return !cfg_is_on("infer_ignore_leave_reg_out_dsp_ram", false);
    return cfg_is_on("infer_obey_leave_reg_out_dsp_ram", false);
}

SHIFT_REG_SETTINGS::SHIFT_REG_SETTINGS()
    : verbose(shift_reg_is_verbose()),
      merge_by_user_option(cfg_is_on("opt_shift_reg_merge_based_on_user_option", true)),
      skip_io_check(cfg_is_on("opt_shift_reg_skip_io_check", false)),
      init_talvi(cfg_is_on("opt_shift_reg_init_talvi", true)) {}

void SHIFT_REG_SETTINGS::determine_family_settings(const CMP_FACADE* facade) {
    const FAMILY_DEFAULTS defaults = get_family_defaults(facade);
    extra_input_registers = cfg_get_int_value("infer_shift_reg_extra_input_regs", defaults.extra_inputs);
    extra_output_registers = cfg_get_int_value("infer_shift_reg_extra_output_regs", defaults.extra_outputs);
    // No chain is shorter than one register.
    const auto read_distance = [](int def) {
        // One entry serves both distances: set to 5, it gives 5 with and without a clear, and the
        // family's difference is lost. Zero and negative values become 1.
        return std::max(1, cfg_get_int_value("opt_shift_reg_min_tap_distance", def));
    };
    min_tap_distance = read_distance(defaults.distance);
    min_tap_distance_with_clear = read_distance(defaults.distance_with_clear);
    // Tagged after the configuration was read, so the tags show the values in force and not the
    // family's defaults.
    tag_it(TAG_SHIFT_REGISTERS);
    tag_it(TAG_SHIFT_REGISTER_DISTANCES, min_tap_distance, min_tap_distance_with_clear);
    tag_it(TAG_SHIFT_REGISTER_EXTRA_INPUTS, extra_input_registers);
    tag_it(TAG_SHIFT_REGISTER_EXTRA_OUTPUTS, extra_output_registers);
}

void SHIFT_REG_SETTINGS::determine_settings(const INFER_CONTEXT& context, bool no_timing) {
    bool unread = false;
    // The timing question comes last and is asked only if both the switch and the caller permit
    // timing.
    timing_driven =
        cfg_is_on("opt_timing_driven_shift_registers", true) && !no_timing &&
        sutil_ssc_can_run_timing_analysis_in_sr_inference(context.facade, context.hierarchy, &unread);
    use_requirement_info = timing_driven && cfg_is_on("opt_sr_use_requirement_info", true);

    // Both ignore switches are on by default, so compatible registers and synchronizers count only
    // if the configuration turns them off. Synchronizers need the compatible registers as well.
    use_compatible_registers = !no_timing && !cfg_is_on("opt_shift_reg_ignore_compatible_registers", true);
    check_synchronizers = use_compatible_registers && !cfg_is_on("opt_shift_reg_ignore_synchronizers", true);

    // Registers are faster than a block: a design that is built for speed gives them up only where timing, or
    // the choice of blocks, can take that back.
    const bool speed_comes_first =
        context.facade->get_optimization_technique(context.hierarchy->get_instance_name()) ==
            ACF_VALUE_SPEED &&
        infer_get_enum_option(context.facade->get_global_options(), ACF_SHIFT_REGISTER_SPEED) !=
            ACF_VALUE_KEEP_SHIFT_REGISTERS;
    speed_with_timing = speed_comes_first && timing_driven;
    // A design built for speed, without timing and with the switch at its default, gets false
    // here. Registers left to us are then refused, while those the user asked for are not
    // affected.
    auto_default =
        !speed_comes_first || timing_driven || cfg_is_on("opt_ram_ra_increase_dffs_for_speed", false);
}
