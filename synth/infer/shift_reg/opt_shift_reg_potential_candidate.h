#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "host/common/acf.h"
#include "synth/infer/infer_context.h"
#include "synth/infer/shift_reg/opt_sr_candidate_timing_info.h"

// Whether a chain may share an instance with chains of other hierarchies.
enum INFER_MERGE_SETTING { INFER_ON, INFER_OFF, INFER_AUTO };

// A chain: one bit of a shift register. Each of its registers feeds the next, and other logic reads it only at
// the taps, which are equally far apart. The last register is a tap. All gates belong to the netlist.
class OPT_SHIFT_REG_POTENTIAL_CANDIDATE {
public:
    OPT_SHIFT_REG_POTENTIAL_CANDIDATE(CDB_SGATE_NODE* first_dff, int tap_distance,
                                      std::vector<CDB_SGATE_OTERM*> tap_oterms, const INFER_CONTEXT& context);

    CDB_SGATE_NODE* get_first_dff() const { return m_first_dff; }
    int get_tap_distance() const { return m_tap_distance; }
    int get_number_of_taps() const { return m_tap_oterms.size(); }
    const std::vector<CDB_SGATE_OTERM*>& get_tap_oterms() const { return m_tap_oterms; }
    CDB_SGATE_OTERM* get_last_tap_oterm() const { return m_tap_oterms.back(); }
    // From the last to the first, as the netlist has them.
    std::vector<CDB_SGATE_NODE*> get_registers() const;
    HDB_INSTANCE_NAME* get_bus() const;  // the outermost that the first register is in, or null
    INFER_MERGE_SETTING get_merge_allowed() const { return m_merge_allowed; }

    // Leave the register at one end out of the chain; it may have gone already. False, and no change, for a
    // chain with several taps, or without a known register next to that end.
    bool adjust_after_loss_of_first_dff(bool no_timing);
    bool adjust_after_loss_of_last_dff(bool no_timing);

    // Timing. A chain that was never timed is less critical than any other.
    void compute_timing_info(std::shared_ptr<SHIFT_REG_TIMING> timing);
    void clone_timing_info(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& sr_bit);  // if this one was timed
    bool is_timing_critical() const {
        return m_candidate_timing_info && m_candidate_timing_info->is_timing_critical();
    }
    bool is_requirement_critical() const {
        return m_candidate_timing_info && m_candidate_timing_info->is_requirement_critical();
    }
    bool is_more_timing_critical_than_other(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE* other) const;
    void dump_timing_info() const;

    // What the user asked for.
    bool m_allow_any_size = false;
    bool m_is_auto = true;  // recognition is left to us
    ACF_ENUM_VALUE_ENUM m_ramstyle = ACF_VALUE_AUTO;

private:
    void set_first_dff(CDB_SGATE_NODE* dff);
    void set_oterm_driving_last_dff();
    void set_allow_merge_across_hier(const INFER_CONTEXT& context);
    void shorten(bool no_timing);

    CDB_SGATE_NODE* m_first_dff;
    int m_tap_distance;
    std::vector<CDB_SGATE_OTERM*> m_tap_oterms;  // in the chain's order; never empty
    INFER_MERGE_SETTING m_merge_allowed = INFER_AUTO;

    // The neighbours of the two ends, or null; remembered for when another memory has taken the end away.
    CDB_SGATE_NODE* m_second_dff = nullptr;
    CDB_SGATE_OTERM* m_oterm_driving_last_dff = nullptr;

    std::shared_ptr<SHIFT_REG_TIMING> m_timing;  // these two are set together
    std::optional<OPT_SR_CANDIDATE_TIMING_INFO> m_candidate_timing_info;
};

using OPT_SHIFT_REG_CHAINS = std::vector<std::unique_ptr<OPT_SHIFT_REG_POTENTIAL_CANDIDATE>>;
