#pragma once

#include <climits>
#include <vector>

#include "synth/infer/infer_timing_map.h"

class HDB_INSTANCE_NAME;

// One run's view of timing. Its chains share it and keep it alive: the choice shortens and times them again when
// the run is long over, and the host's map may be gone.
struct SHIFT_REG_TIMING {
    INFER_SLACKS slacks;
    std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO> requirements;  // empty when they are not wanted
    int threshold = 0;
};

// The slack in ps that a chain must have to spare at its ends before a memory block may replace it.
int opt_compute_threshold_slack_for_sr(CMP_FACADE* facade, const HDB_INSTANCE_NAME* instance, bool relaxed);

// The slacks at the ends of one chain, less the threshold. Without a constraint a time is the largest int.
struct OPT_SR_CANDIDATE_TIMING_INFO {
    static constexpr double UNCONSTRAINED_RATIO = 1.01;

    bool is_timing_critical() const;       // see "opt_shift_reg_slack_ratio_threshold"
    bool is_requirement_critical() const;  // the clock is too fast for a block, whatever the slack
    bool is_more_critical_than(const OPT_SR_CANDIDATE_TIMING_INFO& other) const;
    void dump(const CDB_SGATE_NODE* first_dff) const;

    int m_data_in_slack = INT_MAX;
    int m_enable_slack = INT_MAX;
    std::vector<int> m_tap_oterm_slacks;  // the worst of each tap's loads outside the chain
    std::vector<int> m_sorted_slacks;     // all of the above, the worst first
    double m_slack_ratio = UNCONSTRAINED_RATIO;
    int m_requirement = INT_MAX;
};
