/*
 * Sets the slack that a chain must have to spare, and ranks chains by how badly they miss it. The
 * verdicts and the ranking rely on m_sorted_slacks being filled and in ascending order, so the
 * timing has to be computed before they are asked.
 */
#include "synth/infer/shift_reg/opt_sr_candidate_timing_info.h"

#include <algorithm>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate.h"
#include "synth/infer/infer_report.h"

int opt_compute_threshold_slack_for_sr(CMP_FACADE* facade, const HDB_INSTANCE_NAME* instance, bool relaxed) {
    // Being static, the two increases are read once for the whole process; the fixed threshold
    // below is read on every call.
    static const int relaxed_increase =
        cfg_get_int_value("opt_tds_sr_relaxed_slack_threshold_increase", 1000);
    static const int speed_increase = cfg_get_int_value("opt_tds_sr_speed_threshold_increase", 20000);
    int threshold = 2 * infer_get_block_input_slack(facade->get_family());
    if (relaxed) threshold += relaxed_increase;
    if (facade->get_optimization_technique(instance) == ACF_VALUE_SPEED) threshold += speed_increase;
    // A value other than zero replaces the sum, increases included. With a block input slack of
    // 500, relaxed slacks and speed optimization, the default sum is 1000 + 1000 + 20000 = 22000.
    if (const int given = cfg_get_int_value("opt_tds_sr_slack_threshold", 0)) threshold = given;
    infer_msg_debug("Timing-driven shift register inference is using threshold slack %d. Slacks are %s",
                    threshold, relaxed ? "relaxed" : "normal");
    tag_it(TAG_SHIFT_REGISTER_SLACK, threshold);
    return threshold;
}

bool OPT_SR_CANDIDATE_TIMING_INFO::is_timing_critical() const {
    if (m_sorted_slacks.front() >= 0) return false;
    // The option is in percent. The default 101 gives 1.01 and switches the ratio test off; 80
    // would also require a ratio of 0.8 or less.
    const double ratio_threshold = cfg_get_int_value("opt_shift_reg_slack_ratio_threshold", 101) / 100.0;
    return ratio_threshold > 1.0 || m_slack_ratio <= ratio_threshold;
}

bool OPT_SR_CANDIDATE_TIMING_INFO::is_requirement_critical() const {
    return m_requirement <= cfg_get_int_value("opt_shift_reg_requirement_threshold", 3333);
}

bool OPT_SR_CANDIDATE_TIMING_INFO::is_more_critical_than(const OPT_SR_CANDIDATE_TIMING_INFO& other) const {
    // Compares at the first difference from the worst slack on: -50, 10, 200 is more critical than
    // -50, 30, 40. If one list is the start of the other, the longer one wins; equal lists leave
    // it to the ratio.
    const auto [own, others] = std::ranges::mismatch(m_sorted_slacks, other.m_sorted_slacks);
    const bool has_more = own != m_sorted_slacks.end();
    const bool other_has_more = others != other.m_sorted_slacks.end();
    if (has_more && other_has_more) return *own < *others;
    if (has_more || other_has_more) return has_more;
    return m_slack_ratio < other.m_slack_ratio;
}

void OPT_SR_CANDIDATE_TIMING_INFO::dump(const CDB_SGATE_NODE* first_dff) const {
    std::string taps, sorted;
    for (int i = 0; int slack : m_tap_oterm_slacks) taps += stl_sprintf("tap %d:%d ", i++, slack);
    for (int i = 0; int slack : m_sorted_slacks) sorted += stl_sprintf("%d:%d ", i++, slack);
    infer_msg_debug(
        "Slack ratio and slacks (corrected for threshold) on shift reg bit %s (%s): slack ratio %.2f, "
        "requirement %d, data-in %d, ena %d, taps(%d): %s",
        infer_describe(first_dff).c_str(), is_timing_critical() ? "timing critical" : "not critical",
        m_slack_ratio, m_requirement == INT_MAX ? -1 : m_requirement, m_data_in_slack, m_enable_slack,
        int(m_tap_oterm_slacks.size()), taps.c_str());
    infer_msg_debug("** Sorted slacks (%d): %s", int(m_sorted_slacks.size()), sorted.c_str());
}
