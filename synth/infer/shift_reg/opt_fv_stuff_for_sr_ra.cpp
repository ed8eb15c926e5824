/*
 * Opens the table of suggested shift registers for formal verification, and decides for each group
 * whether it may be inferred: a black box lets it through, otherwise the refusal is reported with
 * the group's shape.
 */
#include "synth/infer/shift_reg/opt_fv_stuff_for_sr_ra.h"

#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_utility.h"

void OPT_FV_STUFF_FOR_SR_RA::initialize() {
    open_tables(RDB_SYNTH_FV_SUGGESTED_SR_INST, {RDB_SYNTH_FV_FIRST_REG_NAME, RDB_SYNTH_FV_SR_NUM_TAPS,
                                                 RDB_SYNTH_FV_SR_TAP_DIST, RDB_SYNTH_FV_SR_WIDTH});
}

bool OPT_FV_STUFF_FOR_SR_RA::check_and_report_sr(const OPT_SHIFT_REG_CHAINS& group,
                                                 const CDB_SGATE_HIERARCHY* hierarchy) {
    static std::set<unsigned> s_reported;
    HDB_INSTANCE_NAME* instance = infer_get_option_name(group[0]->get_first_dff(), hierarchy);
    if (check_black_box(instance, "Shift Register")) return true;
    // The first chain gives taps and distance for the whole group, so the group must not be empty
    // and its chains must share one shape.
    const int taps = group[0]->get_number_of_taps();
    const int distance = group[0]->get_tap_distance();
    const int width = group.size();
    report_refusal(instance, s_reported,
                   [&](const std::string& path) {
                       return MSG_INFER::W::NO_ORVSHIFT_TAPS_INFERRED(path, taps, distance, width);
                   },
                   {std::to_string(taps), std::to_string(distance), std::to_string(width)});
    return false;
}
