#pragma once

#include "synth/infer/infer_fv_report.h"
#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"

// Formal verification's say about the shift registers of one run.
class OPT_FV_STUFF_FOR_SR_RA : public INFER_FV_REPORT {
public:
    using INFER_FV_REPORT::INFER_FV_REPORT;

    void initialize();
    // True inside a black box. Elsewhere the user is told, once a process for each name.
    bool check_and_report_sr(const OPT_SHIFT_REG_CHAINS& group, const CDB_SGATE_HIERARCHY* hierarchy);
};
