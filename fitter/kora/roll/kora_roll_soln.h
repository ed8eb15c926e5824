#pragma once

#include "fitter/kora/h/kora_soln_generator.h"
#include "fitter/kora/roll/kora_roll_api.h"

// One roll of the driver's lookup table.
class KORA_ROLL_SOLN : public KORA_APPLY_SOLN {
public:
    // Both pointers outlive the solution; the map is read when it is implemented.
    KORA_ROLL_SOLN(KORA_ROLL_API* roll, const TDC_WNS_MAP* wns, bool verify);

    const char* name() override { return "ROLL"; }
    bool implement() override;  // false when no pin changed

private:
    bool roll_and_verify(CDB_ATOM_NODE* lut);

    KORA_ROLL_API* m_roll;
    const TDC_WNS_MAP* m_wns;
    bool m_verify;
};
