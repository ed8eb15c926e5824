#pragma once

#include "synth/infer/shift_reg/opt_fv_stuff_for_sr_ra.h"
#include "synth/infer/shift_reg/shift_reg_registers.h"

// Accepts or rejects the groups of chains of one run, by size, family, timing and formal verification, and counts
// why. It times the chains for the choice of blocks, which may break a critical group rather than lose it.
class SHIFT_REG_ACCEPTANCE {
public:
    SHIFT_REG_ACCEPTANCE(const SHIFT_REG_REGISTERS& registers, INFER_TIMING_MAP& timing_map);

    std::vector<OPT_SHIFT_REG_CHAINS> choose(std::vector<OPT_SHIFT_REG_CHAINS> groups);
    void report() const;

private:
    enum VERDICT { ACCEPTED, SIZE, FAMILY, TIMING, FORMAL_VERIFICATION, NO_ANALYSIS, VERDICTS };

    VERDICT judge(OPT_SHIFT_REG_CHAINS& group);
    void trace_merges(const OPT_SHIFT_REG_CHAINS& group) const;
    void trace_rejection(const OPT_SHIFT_REG_CHAINS& group, VERDICT verdict) const;
    void check_output_destination_and_shrink(OPT_SHIFT_REG_CHAINS& group) const;

    VERDICT judge_timing(OPT_SHIFT_REG_CHAINS& group);
    bool opt_check_timing_for_sr(OPT_SHIFT_REG_CHAINS& group) const;
    void get_slacks();
    bool analyse_timing(SHIFT_REG_TIMING& timing, bool relaxed);

    const SHIFT_REG_REGISTERS& m_registers;
    const INFER_CONTEXT& m_context;
    const SHIFT_REG_SETTINGS& m_settings;
    const bool m_verbose;

    INFER_TIMING_MAP& m_timing_map;
    bool m_can_time;
    std::shared_ptr<SHIFT_REG_TIMING> m_timing;  // null until a group needs it

    const bool m_fv_mode;
    OPT_FV_STUFF_FOR_SR_RA m_fv;

    int m_counts[VERDICTS] = {};
};
