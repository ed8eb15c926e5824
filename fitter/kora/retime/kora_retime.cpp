/*
 * Decides whether retiming is worth running for one clock domain at the present stage, then hands
 * the work to a KORA_RTM_PASS and prints what it did. Settings and counters live in one context
 * that is made with the algorithm and shared with the pass. Run goes from the cheap checks to the
 * costly ones: stage, stall, speed of the domain, registers to move. It returns 1 on every path,
 * so the result does not tell whether a pass took place.
 */
#include "fitter/kora/h/kora_retime.h"

#include "fitter/kora/h/kora_profile_bin.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/retime/kora_rtm_pass.h"
#include "host/fitter/fitapi_msgs_common.h"

namespace {

constexpr unsigned RUN_MASK_BITS = 32;
constexpr int PS_PER_NS = 1000;

bool s_display_pr_warning = true;  // once in a process

// A whole of 0 gives 0, so that the statistics can be printed when no move was tried.
float GetShare(unsigned part, unsigned whole) {
    return whole == 0 ? 0 : float(part) / float(whole);
}

}  // namespace

KORA_RETIME::KORA_RETIME(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("kora_retime", strategy, domain),
      m_context(std::make_unique<KORA_RTM_CONTEXT>(*this, strategy->stgy(), m_num_threads)) {
    const KORA_DESIGN* design = m_context->design;
    // Nothing sets the flag again, so one design that needs no warning silences it for the rest of
    // the process.
    if (!design->m_has_pr_partition || !design->m_disable_retime_in_pr) s_display_pr_warning = false;
}

KORA_RETIME::~KORA_RETIME() = default;

int KORA_RETIME::Run() {
    const char* stage_name = GetStageName();
    if (!stage_name) {
        kora_rtm_printf(MSG_D_LEVEL_1, "KORA Retime disabled.");
        return 1;
    }
    if (m_stgy->retiming_has_stalled(m_domain)) return 1;

    const KORA_PROFILE_BIN bin(stage_name, "KORA Retime");
    // The exchange clears the flag as it reads it. It stands behind the stage and stall checks, so
    // a run that ends there does not use up the warning.
    if (std::exchange(s_display_pr_warning, false))
        FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_RTM_DISABLED_FOR_PR();
    KORA_RTM_PASS pass(*m_context);
    if (SkipRtmForSlowFmaxDomain() || !pass.CollectFlops()) {
        kora_rtm_printf(MSG_D_LEVEL_1, "No flops in design!");
        return 1;
    }
    pass.Run();
    PrintStatistics();
    return 1;
}

void KORA_RETIME::RunCritRange(int crit_range) {
    KORA_RTM_SETTINGS& settings = m_context->settings;
    // The whole settings are copied, and the two narrowed ranges hold for this run alone. A
    // crit_range of 0 or less would let all margins through IsInCritRange.
    const KORA_RTM_SETTINGS saved = settings;
    settings.crit_range = crit_range;
    settings.flop_range = cfg_get_int_value("kora_retime_late_flop_range", 2);
    Run();
    settings = saved;
}

float KORA_RETIME::SuccessRate() const {
    return GetShare(m_context->counters.moves_succeeded, m_context->counters.moves_tried);
}

bool KORA_RETIME::runs_late_retime() const {
    return m_context->settings.run_late;
}

const char* KORA_RETIME::GetStageName() const {
    const KORA_RTM_SETTINGS& settings = m_context->settings;
    if (m_context->stage == KORA_POST_QUENCH && settings.run_late) return "Post Quench Retime";
    if (m_context->stage == KORA_PRE_APL_BLE && settings.run_pre_apl) return "Pre APL-BLE Retime";
    if (m_context->stage != KORA_POST_APL_BLE || !settings.run_early) return nullptr;
    // Pass 1 is bit 0, and the bits repeat after 32 passes. An early_run_mask of 5 thus runs in
    // passes 1 and 3, and again in 33 and 35.
    const unsigned pass_bit =
        unsigned(m_context->design->m_vpr_facade->get_pass_number() - 1) % RUN_MASK_BITS;
    return unsigned(settings.early_run_mask) >> pass_bit & 1 ? "Post APL-BLE Retime" : nullptr;
}

// Logic that deep is beyond what moves across single tables can mend.
bool KORA_RETIME::SkipRtmForSlowFmaxDomain() const {
    const TDC_WNS_MAP map = m_context->tdb_api->get_wns_map();
    const auto entry = map.find(m_domain);
    if (entry == map.end() || m_domain.clock < 0) return false;
    const int slack = entry->second.real_slack;
    const int period = tdc_get_clock_util()->get_clock_period(m_domain.clock);
    // The period that the domain reaches now, in ps. With a period of 4000, a slack of -8000 and a
    // deep_critical_ns of 10, 12000 is above the limit of 10000 and the domain is skipped.
    const std::int64_t achieved = std::int64_t(period) - slack;
    const std::int64_t limit = std::int64_t(m_context->settings.deep_critical_ns) * PS_PER_NS;
    if (achieved <= limit) return false;

    // The warning also needs a slack worse than half the limit, here -8000 against -5000. A slow
    // clock that meets its period is skipped without it. The tests for zero guard the divisions
    // below.
    if (slack < -limit / 2 && achieved != 0 && period != 0) {
        kora_rtm_printf(MSG_D_LEVEL_0,
                        "WARNING: Clock: '%s', FMax: %f MHz, is unlikely to meet the %f MHz constraint.",
                        tdc_get_clock_util()->get_clock_name(m_domain.clock).c_str(), 1e6 / double(achieved),
                        1e6 / period);
    }
    return true;
}

void KORA_RETIME::PrintStatistics() const {
    const KORA_RTM_COUNTERS& counters = m_context->counters;
    constexpr MSG_D_LEVEL LEVEL = MSG_D_LEVEL_1;
    kora_rtm_printf(LEVEL, "========================================");
    kora_rtm_printf(LEVEL, "KORA Retiming Statistics:");
    kora_rtm_printf(LEVEL, "----------------------------------------");
    kora_rtm_printf(LEVEL, "Num Moves Tried: %u", counters.moves_tried);
    kora_rtm_printf(LEVEL, "Num Moves Succeeded: %u [%.2f%%]", counters.moves_succeeded, SuccessRate() * 100);
    kora_rtm_printf(LEVEL, "Fmax improving moves: %u [%.2f%%]", counters.fmax_improving_moves,
                    GetShare(counters.fmax_improving_moves, counters.moves_tried) * 100);
    kora_rtm_printf(LEVEL, "Num Flops Added: %d", counters.flops_added);
    kora_rtm_printf(LEVEL, "Num LUTs Added: %d", counters.luts_added);
    if (m_context->settings.along_wire) {
        kora_rtm_printf(LEVEL, "Num Forward Moves Alonged Wire: %d", counters.forward_along_wire);
        kora_rtm_printf(LEVEL, "Num Backward Moves Alonged Wire: %d", counters.backward_along_wire);
    }
    kora_rtm_printf(LEVEL, "----------------------------------------");
}
