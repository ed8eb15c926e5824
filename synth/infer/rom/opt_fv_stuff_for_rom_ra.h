#pragma once

#include "synth/infer/infer_fv_report.h"
#include "synth/infer/rom/opt_rom_potential_candidate.h"

// Formal verification's say about the ROMs of one run.
class OPT_FV_STUFF_FOR_ROM_RA : public INFER_FV_REPORT {
public:
    using INFER_FV_REPORT::INFER_FV_REPORT;

    void initialize();
    // True inside a black box. Elsewhere the user is told, once a process for each name.
    bool check_and_report_rom(const OPT_ROM_SLICES& rom);
};
