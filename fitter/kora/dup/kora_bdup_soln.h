#pragma once

#include "fitter/kora/h/kora_soln_generator.h"
#include "host/timing/tdc.h"

class KORA_TDB_API;

// Moves or copies a LUT, and if need be the registers that feed it, each by an apply engine of its own,
// which also makes the LABs legal.
class KORA_BDUP_SOLN : public KORA_APPLY_SOLN {
public:
    KORA_BDUP_SOLN();

    const char* name() override { return "BI-DUP"; }
    bool implement() override;

private:
    bool place_lut();
    bool pull_registers();

    KORA_TDB_API* m_tdb;
    TDC_WNS_MAP m_wns_map;  // from before the change
    int m_allow_margin;     // a register whose path has more stays
};
