/*
 * Weighs candidate groups one at a time and hands back those that pass, in the order in which they
 * came. A group meets the checks for size, family, timing and formal verification in that order,
 * and the first that fails gives the verdict, which is counted for report(). The size check can
 * shorten the chains in place, so the later checks see the new length. Timing analysis waits until
 * a group with an automatic chain gets that far, and its result or failure then holds for the
 * later groups.
 */
#include "synth/infer/shift_reg/shift_reg_acceptance.h"

#include <algorithm>
#include <numeric>

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_neighbours.h"

static bool shift_reg_has_auto_setting(const OPT_SHIFT_REG_CHAINS& group) {
    return std::ranges::any_of(group, [](const auto& chain) { return chain->m_is_auto; });
}

SHIFT_REG_ACCEPTANCE::SHIFT_REG_ACCEPTANCE(const SHIFT_REG_REGISTERS& registers, INFER_TIMING_MAP& timing_map)
    : m_registers(registers),
      m_context(registers.get_context()),
      m_settings(registers.get_settings()),
      m_verbose(shift_reg_is_verbose()),
      m_timing_map(timing_map),
      m_can_time(m_settings.timing_driven),
      m_fv_mode(infer_formal_verification_is_on()),
      m_fv(m_context.facade) {}

std::vector<OPT_SHIFT_REG_CHAINS> SHIFT_REG_ACCEPTANCE::choose(std::vector<OPT_SHIFT_REG_CHAINS> groups) {
    if (m_fv_mode) m_fv.initialize();
    std::vector<OPT_SHIFT_REG_CHAINS> accepted;
    for (OPT_SHIFT_REG_CHAINS& group : groups) {
        if (m_verbose) trace_merges(group);
        const VERDICT verdict = judge(group);
        ++m_counts[verdict];
        if (verdict == ACCEPTED) {
            accepted.push_back(std::move(group));
        } else if (m_verbose) {
            // judge() may have shortened the chains by now, so the trace shows the distance that
            // was judged, not the one that came in.
            trace_rejection(group, verdict);
        }
    }
    m_fv.clean_up();
    return accepted;
}

void SHIFT_REG_ACCEPTANCE::report() const {
    const int total = std::accumulate(std::begin(m_counts), std::end(m_counts), 0);
    if (total == 0) return;
    infer_msg_debug(
        "Created %d out of %d candidate shift registers. Rejected %d for size, %d for family constraints, %d "
        "for timing, %d for fv, %d for failure to run timing analysis",
        m_counts[ACCEPTED], total, m_counts[SIZE], m_counts[FAMILY], m_counts[TIMING],
        m_counts[FORMAL_VERIFICATION], m_counts[NO_ANALYSIS]);
    if (m_counts[TIMING]) tag_it(TAG_SHIFT_REGISTERS_REJECTED, m_counts[TIMING]);
}

SHIFT_REG_ACCEPTANCE::VERDICT SHIFT_REG_ACCEPTANCE::judge(OPT_SHIFT_REG_CHAINS& group) {
    // A reference, so that a shrink of the group below shows in the distance and tap count read
    // afterwards. The main chain can stand for all, since chains are grouped by equal distance and
    // number of taps. One that was just at the minimum can fall below it by losing a register.
    const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& main = *group[0];
    const int minimum = m_registers.get_minimum_tap_distance(main.get_first_dff());
    INFER_ASSERT(main.get_tap_distance() >= minimum);
    if (main.get_number_of_taps() == 1 && cfg_is_on("opt_check_shift_register_destinations", false)) {
        check_output_destination_and_shrink(group);
        if (main.get_tap_distance() < minimum) return SIZE;
    }
    if (!m_context.family_info->can_use_orvshift_taps(main.m_allow_any_size, main.get_number_of_taps(),
                                                      main.get_tap_distance(), group.size())) {
        return FAMILY;
    }
    if (const VERDICT verdict = judge_timing(group); verdict != ACCEPTED) return verdict;
    return !m_fv_mode || m_fv.check_and_report_sr(group, m_context.hierarchy) ? ACCEPTED
                                                                              : FORMAL_VERIFICATION;
}

void SHIFT_REG_ACCEPTANCE::trace_merges(const OPT_SHIFT_REG_CHAINS& group) const {
    for (size_t i = 1; i < group.size(); ++i) {
        infer_msg_debug("shift register merging: current bit = %s, merged with = %s",
                        group[i]->get_first_dff()->get_string_hpath().c_str(),
                        group[0]->get_first_dff()->get_string_hpath().c_str());
    }
}

void SHIFT_REG_ACCEPTANCE::trace_rejection(const OPT_SHIFT_REG_CHAINS& group, VERDICT verdict) const {
    // Entries stand in the order of VERDICT. A verdict without an entry would leave a null pointer
    // here for the %s below.
    static constexpr const char* CAUSES[VERDICTS] = {
        "", "size", "family constraints", "timing", "formal verification", "timing_analysis_failed"};
    infer_msg_debug("shift register rejected with WIDTH %d NUMBER_OF_TAPS %d TAP_DISTANCE %d. Cause is %s",
                    int(group.size()), group[0]->get_number_of_taps(), group[0]->get_tap_distance(),
                    CAUSES[verdict]);
}

// Arithmetic and RAM cells can take in the register before them. All chains keep one length.
void SHIFT_REG_ACCEPTANCE::check_output_destination_and_shrink(OPT_SHIFT_REG_CHAINS& group) const {
    const bool also_cells = !cfg_is_on("opt_shift_reg_disable_addtional_check", false);
    // One chain with such a reader costs every chain its last register: if one of eight chains
    // feeds an adder, all eight are shortened.
    const bool has_bad_destination = std::ranges::any_of(group, [&](const auto& chain) {
        return shift_reg_has_bad_destination(chain->get_last_tap_oterm(), also_cells);
    });
    if (!has_bad_destination) return;
    if (m_verbose) {
        infer_msg_debug("Dropping last register of sr width %d, tap distance %d, number of taps %d",
                        int(group.size()), group[0]->get_tap_distance(), group[0]->get_number_of_taps());
    }
    for (const auto& chain : group) chain->adjust_after_loss_of_last_dff(/*no_timing=*/false);
}

SHIFT_REG_ACCEPTANCE::VERDICT SHIFT_REG_ACCEPTANCE::judge_timing(OPT_SHIFT_REG_CHAINS& group) {
    if (!shift_reg_has_auto_setting(group)) return ACCEPTED;
    // get_slacks() can clear m_can_time, so the flag must be tested again after it. A failed
    // analysis is thus not tried a second time.
    if (m_can_time && !m_timing) get_slacks();
    if (!m_can_time) return m_settings.speed_with_timing ? NO_ANALYSIS : ACCEPTED;
    if (opt_check_timing_for_sr(group)) return ACCEPTED;
    // With the option at its default of true, a critical group is still accepted, so the verdict
    // TIMING comes up only when it is off.
    if (!cfg_is_on("opt_shift_reg_keep_critical", true)) return TIMING;
    if (m_verbose)
        infer_msg_debug("Timing-critical shift register going through to resource-aware decision making");
    return ACCEPTED;
}

bool SHIFT_REG_ACCEPTANCE::opt_check_timing_for_sr(OPT_SHIFT_REG_CHAINS& group) const {
    // All chains are timed before any is judged, since none_of stops at the first critical one and
    // would leave the rest without timing info.
    for (const auto& chain : group) chain->compute_timing_info(m_timing);
    return std::ranges::none_of(group, [](const auto& chain) { return chain->is_timing_critical(); });
}

void SHIFT_REG_ACCEPTANCE::get_slacks() {
    // A map that is already there brings no requirements: only analyse_timing() has
    // timing.requirements filled, and it is skipped when a map exists.
    if (m_timing_map.get() && m_settings.use_requirement_info) {
        infer_msg_debug("Deleting timing info map from ROM inference because we need requirement info");
        m_timing_map.discard();
    }
    const bool relaxed = cfg_is_on("opt_tds_sr_relaxed_slacks", true);
    auto timing = std::make_shared<SHIFT_REG_TIMING>();
    m_can_time = m_timing_map.get() || analyse_timing(*timing, relaxed);
    // analyse_timing() has already asked for an empty map, which must not stay behind as if it
    // were a result.
    if (!m_can_time) return m_timing_map.discard();
    timing->slacks = *m_timing_map.get();
    timing->threshold = opt_compute_threshold_slack_for_sr(m_context.facade,
                                                           m_context.hierarchy->get_instance_name(), relaxed);
    m_timing = std::move(timing);
}

bool SHIFT_REG_ACCEPTANCE::analyse_timing(SHIFT_REG_TIMING& timing, bool relaxed) {
    // The analysis writes through these pointers, which is how get_slacks() finds the result in
    // m_timing_map afterwards.
    INFER_SLACKS* slacks = m_timing_map.make_empty();
    int* value = m_timing_map.get_value_place();
    auto* requirements = m_settings.use_requirement_info ? &timing.requirements : nullptr;
    const bool has_estimator = m_context.family_info->is_28nm_or_newer();
    if (!has_estimator)
        infer_msg_debug("TALVI initialization in shift reg infer is not supported by the family ");
    // The estimator needs both a family that supports it and the setting init_talvi. In any other
    // case the general analysis is given the same slacks and requirements to fill.
    if (!has_estimator || !m_settings.init_talvi) {
        return sutil_ssc_perform_timing_analysis(m_context.facade, m_context.hierarchy, m_context.netlist,
                                                 slacks, nullptr, value, nullptr, true, requirements,
                                                 relaxed);
    }
    if (cfg_is_on("opt_shift_reg_dump_netlist_before_timing_update", false)) {
        rtl_dump_sgate_netlist(m_context.hierarchy, m_context.netlist, "shift_reg_infer_b4_timing");
    }
    infer_msg_debug("Create TALVI estimator in SHIFT REG INFERENCE");
    return sutil_initialize_talvi_estimator(m_context.facade, m_context.hierarchy, m_context.netlist, slacks,
                                            value, requirements, relaxed, nullptr, nullptr);
}
