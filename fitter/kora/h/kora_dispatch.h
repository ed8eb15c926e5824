#pragma once

#include <string>

#include "fitter/kora/h/kora_algorithm_base.h"

// Runs the flow of its stage: scripts of tricks, from settings or built in, between passes of retiming
// and register duplication. Each flow reads its settings when it starts.
class KORA_DISPATCH : public KORA_ALGORITHM_BASE {
public:
    KORA_DISPATCH(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override { return KORA_ALGORITHM_DISPATCH; }
    int Run() override;  // always 1

private:
    struct SCRIPTS;
    struct POST_QUENCH_PLAN;
    enum RDUP_PHASE { EARLY = 1, LATE = 2, BOTH = 3 };

    static bool supported_family();

    // The flows.
    void RunDomain();  // between the retiming passes of one pair of clocks
    void run_apl_ble();
    void run_post_quench();
    void run_post_route();

    // Their steps. A null domain stands for each pair of clocks, a range above 0 for all paths that are
    // so close to the worst of their pair.
    static void apply_tricks(const std::string& script, int crit_range, TDC_INCR_WNS_DOMAIN* domain);
    static void apply_tns_tricks(const SCRIPTS& scripts, TDC_INCR_WNS_DOMAIN* domain);
    bool run_retime(int crit_range);  // true: a register moved
    void run_rdup(RDUP_PHASE phase);

    bool m_run_post_quench;
    bool m_run_post_route;
    bool m_run_post_ble;
    bool m_run_pre_apl;
};
