/*
 * Keeps one chain by its first register and its tap outputs, and finds the registers between them
 * by walking the netlist backwards. The neighbours of both ends are noted early, so that the chain
 * can be shortened when an end is lost. The shared timing data is kept as well, so that a
 * shortened chain can be timed again at its new ends.
 */
#include "synth/infer/shift_reg/opt_shift_reg_potential_candidate.h"

#include <algorithm>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_settings.h"

namespace {

// A register with controls other than those of the chain's first one is not a continuation, so its
// input counts as an outside load.
bool opt_next_dff_in_sr(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain, const CDB_SGATE_ITERM* load) {
    const CDB_SGATE_NODE* dff = load->get_my_node();
    return is_next_dff_in_shift_register(load) && shift_reg_has_no_other_controls(dff) &&
           shift_reg_get_controls(dff) == shift_reg_get_controls(chain.get_first_dff());
}

// One register that says no decides; else one that says yes.
INFER_MERGE_SETTING read_merge_option(const std::vector<CDB_SGATE_NODE*>& registers,
                                      const CDB_SGATE_HIERARCHY* hierarchy) {
    INFER_MERGE_SETTING setting = INFER_AUTO;
    for (const CDB_SGATE_NODE* dff : registers) {
        const ACF_ENUM_VALUE_ENUM value =
            infer_get_enum_option(infer_get_option_name(dff, hierarchy), ACF_SHIFT_REGISTER_MERGE)
                .value_or(ACF_VALUE_AUTO);
        // Off ends the loop, while a yes is only noted, because a later register may still say no:
        // always, auto, off gives INFER_OFF.
        if (value == ACF_VALUE_OFF) return INFER_OFF;
        if (value == ACF_VALUE_AUTO) continue;
        if (value != ACF_VALUE_ALWAYS)
            INFER_FAIL("Unexpected value for shift-register-merge-across-hierarchies");
        setting = INFER_ON;
    }
    return setting;
}

}  // namespace

OPT_SHIFT_REG_POTENTIAL_CANDIDATE::OPT_SHIFT_REG_POTENTIAL_CANDIDATE(CDB_SGATE_NODE* first_dff,
                                                                     int tap_distance,
                                                                     std::vector<CDB_SGATE_OTERM*> tap_oterms,
                                                                     const INFER_CONTEXT& context)
    : m_tap_distance(tap_distance), m_tap_oterms(std::move(tap_oterms)) {
    // The order matters: reading the merge option walks the whole chain and needs m_first_dff as
    // the place to stop.
    set_first_dff(first_dff);
    set_oterm_driving_last_dff();
    set_allow_merge_across_hier(context);
}

std::vector<CDB_SGATE_NODE*> OPT_SHIFT_REG_POTENTIAL_CANDIDATE::get_registers() const {
    std::vector<CDB_SGATE_NODE*> registers;
    // Each tap closes a stretch of m_tap_distance registers, so 3 taps at distance 8 make 24.
    registers.reserve(m_tap_distance * m_tap_oterms.size());
    for (CDB_SGATE_NODE* dff = get_last_tap_oterm()->get_my_node(); dff; dff = shift_reg_get_previous(dff)) {
        INFER_ASSERT(sutil_is_a_dff(dff));
        registers.push_back(dff);
        // Without this stop the walk would run on into a register that feeds the chain from
        // outside.
        if (dff == m_first_dff) break;
    }
    return registers;
}

HDB_INSTANCE_NAME* OPT_SHIFT_REG_POTENTIAL_CANDIDATE::get_bus() const {
    const HDB_INSTANCE_NAME* name = m_first_dff->get_instance_name();
    HDB_INSTANCE_NAME* bus = name ? name->get_bus() : nullptr;
    while (bus && bus->get_bus()) bus = bus->get_bus();
    return bus;
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::set_first_dff(CDB_SGATE_NODE* dff) {
    m_first_dff = dff;
    CDB_SGATE_NODE* next = infer_get_only_load(shift_reg_get_q(dff));
    // Null means that the chain cannot be shortened at this end; adjust_after_loss_of_first_dff
    // then refuses.
    m_second_dff = opt_oterm_feeds_d_input(shift_reg_get_q(dff), next) ? next : nullptr;
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::set_oterm_driving_last_dff() {
    const CDB_SGATE_NODE* previous = shift_reg_get_previous(get_last_tap_oterm()->get_my_node());
    m_oterm_driving_last_dff = sutil_is_a_dff(previous) ? shift_reg_get_q(previous) : nullptr;
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::set_allow_merge_across_hier(const INFER_CONTEXT& context) {
    m_merge_allowed = read_merge_option(get_registers(), context.hierarchy);
    // In a recent family only an explicit yes allows merging, so INFER_AUTO becomes INFER_OFF too.
    // Other families keep the setting as read.
    if (m_merge_allowed == INFER_ON || !shift_reg_is_recent_family(context.facade->get_family())) return;
    m_merge_allowed = INFER_OFF;
    static bool s_is_tagged = false;
    if (shift_reg_is_first_to_tag(s_is_tagged)) tag_it(TAG_SHIFT_REGISTER_MERGE_OFF);
}

bool OPT_SHIFT_REG_POTENTIAL_CANDIDATE::adjust_after_loss_of_first_dff(bool no_timing) {
    // Dropping one register from a chain with several taps would make the distances unequal, and a
    // chain of distance 1 would have nothing left.
    if (!m_second_dff || get_number_of_taps() != 1 || m_tap_distance == 1) return false;
    // Starts from the remembered neighbour, so the lost register is not read. The call also looks
    // up the next neighbour, which allows another loss later.
    set_first_dff(m_second_dff);
    shorten(no_timing);
    return true;
}

bool OPT_SHIFT_REG_POTENTIAL_CANDIDATE::adjust_after_loss_of_last_dff(bool no_timing) {
    if (!m_oterm_driving_last_dff || get_number_of_taps() != 1 || m_tap_distance == 1) return false;
    // The new tap must be in place first, because the next call looks for the neighbour of the
    // last tap.
    m_tap_oterms = {m_oterm_driving_last_dff};
    set_oterm_driving_last_dff();
    shorten(no_timing);
    return true;
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::shorten(bool no_timing) {
    --m_tap_distance;
    // With no_timing, or for a chain that was never timed, the timing info stays as it was.
    if (m_timing && !no_timing) compute_timing_info(m_timing);
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::compute_timing_info(std::shared_ptr<SHIFT_REG_TIMING> timing) {
    m_timing = std::move(timing);
    // Starts from fresh defaults, so that no slack or ratio of a longer chain survives a second
    // timing.
    OPT_SR_CANDIDATE_TIMING_INFO& info = m_candidate_timing_info.emplace();
    // Each call also lowers m_slack_ratio, which thus ends up as the worst ratio of all the ends
    // looked at.
    const auto get_slack = [&](CDB_SGATE_ITERM* iterm) {
        double ratio = 0;
        const int slack = opt_get_slack(iterm, m_timing->slacks, m_timing->threshold, &ratio);
        info.m_slack_ratio = std::min(info.m_slack_ratio, ratio);
        return slack;
    };
    info.m_data_in_slack = get_slack(sutil_get_dff_data(m_first_dff));
    info.m_enable_slack = get_slack(sutil_get_dff_enable(m_first_dff));
    info.m_requirement = sutil_get_requirement(m_first_dff, &m_timing->requirements);
    for (const CDB_SGATE_OTERM* tap : m_tap_oterms) {
        // A tap without outside loads keeps INT_MAX and so counts as unconstrained.
        int& slack = info.m_tap_oterm_slacks.emplace_back(INT_MAX);
        for (unsigned i = 0; CDB_SGATE_ITERM* load = tap->get_fanout(i); ++i) {
            // The step to the chain's own next register is left out, as it vanishes into the
            // memory. If that load has slack -400 and two others have 300 and -50, the tap gets
            // -50. At the last tap every load counts.
            const bool is_inside = tap != get_last_tap_oterm() && opt_next_dff_in_sr(*this, load);
            if (!is_inside) slack = std::min(slack, get_slack(load));
        }
    }
    info.m_sorted_slacks = info.m_tap_oterm_slacks;
    info.m_sorted_slacks.insert(info.m_sorted_slacks.end(), {info.m_data_in_slack, info.m_enable_slack});
    std::ranges::sort(info.m_sorted_slacks);

    if (!shift_reg_is_verbose()) return;
    infer_msg_debug("Timing info -- not corrected for complete bus");
    dump_timing_info();
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::clone_timing_info(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& sr_bit) {
    if (!m_candidate_timing_info) return;
    INFER_ASSERT(sr_bit.m_candidate_timing_info && sr_bit.get_number_of_taps() == get_number_of_taps());
    // m_timing is not copied, so a later shortening times this chain by its own ends again.
    m_candidate_timing_info = sr_bit.m_candidate_timing_info;
}

bool OPT_SHIFT_REG_POTENTIAL_CANDIDATE::is_more_timing_critical_than_other(
    const OPT_SHIFT_REG_POTENTIAL_CANDIDATE* other) const {
    // Two untimed chains give false both ways, so neither ranks before the other.
    if (!m_candidate_timing_info || !other->m_candidate_timing_info)
        return m_candidate_timing_info.has_value();
    return m_candidate_timing_info->is_more_critical_than(*other->m_candidate_timing_info);
}

void OPT_SHIFT_REG_POTENTIAL_CANDIDATE::dump_timing_info() const {
    if (m_candidate_timing_info) m_candidate_timing_info->dump(m_first_dff);
}
