#pragma once

#include <memory>

#include "fitter/kora/h/kora_algorithm_base.h"

struct KORA_RTM_CONTEXT;

// Retiming: moves the registers of one pair of clocks, or of all, forward across the lookup table or
// carry chain that they feed, or backward across the one that drives them. It gains where a register has
// much more margin on one side than on the other. A move is kept when timing is no worse and the LABs
// stay legal; the circuit computes the same from power-up on.
//
// An object reads its settings when it is made, and runs one pass.
class KORA_RETIME : public KORA_ALGORITHM_BASE {
public:
    KORA_RETIME(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);
    ~KORA_RETIME() override;

    int Run() override;                 // always 1
    void RunCritRange(int crit_range);  // only registers with at most this margin; 0: all

    int type() const override { return KORA_ALGORITHM_RETIME; }
    float SuccessRate() const override;  // kept moves of those tried; 0 when none was tried
    bool runs_late_retime() const;       // it is switched on for the stage after quench

private:
    const char* GetStageName() const;  // null when the stage has no retiming
    bool SkipRtmForSlowFmaxDomain() const;
    void PrintStatistics() const;

    std::unique_ptr<KORA_RTM_CONTEXT> m_context;  // never null
};
