/*
 * Runs one pass of shift register recognition over a netlist. Settings are worked out first, then
 * chains are searched for, formed into groups and judged, and each group that is chosen becomes a
 * candidate. The settings, the timing map and the candidate vector are members, so the vector and
 * the timing have to be handed in before the pass starts.
 */
#include "synth/infer/shift_reg/opt_shift_reg_inference.h"

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"
#include "synth/infer/shift_reg/shift_reg_acceptance.h"
#include "synth/infer/shift_reg/shift_reg_groups.h"
#include "synth/infer/shift_reg/shift_reg_selection.h"

OPT_SHIFT_REG_AI* infer_create_shift_reg_inferencer() {
    return new OPT_SHIFT_REG_INFERENCE;
}

void OPT_SHIFT_REG_INFERENCE::recognize_shift_registers(BASEX_ELABORATE_INFO* elab_info,
                                                        CDB_SGATE_NETLIST* netlist, CMP_FACADE* facade,
                                                        CDB_SGATE_HIERARCHY* hierarchy,
                                                        RTL_FAMILY_INFO* family_info,
                                                        std::list<MSG_POST*>* messages,
                                                        bool honour_critical_clock, bool no_timing) {
    const INFER_CONTEXT context = {elab_info, netlist, facade, hierarchy, family_info, messages};
    const bool is_old_version = cfg_is_on("opt_shift_reg_old_version", false);
    m_settings.determine_family_settings(facade);
    if (!is_old_version)
        m_settings.leave_out_registers = check_if_leave_out_reg_enabled(facade->get_family());
    m_settings.determine_settings(context, no_timing);
    m_timing_map.forget_if_handed_out();

    SHIFT_REG_REGISTERS registers(context, m_settings, honour_critical_clock);
    // Both searches read the same registers object, which is used again afterwards to judge the
    // groups and to supply the context.
    create_shift_registers(
        is_old_version ? recognize_shift_registers_old(registers) : find_best_shift_registers(registers),
        registers);
}

// All groups are judged before the first is converted: timing knows the netlist as it was.
void OPT_SHIFT_REG_INFERENCE::create_shift_registers(OPT_SHIFT_REG_CHAINS chains,
                                                     const SHIFT_REG_REGISTERS& registers) {
    SHIFT_REG_ACCEPTANCE acceptance(registers, m_timing_map);
    for (OPT_SHIFT_REG_CHAINS& group :
         acceptance.choose(shift_reg_form_groups(std::move(chains), m_settings.merge_by_user_option))) {
        create_shift_reg_candidate(std::move(group), registers.get_context());
    }
    acceptance.report();
}

void OPT_SHIFT_REG_INFERENCE::create_shift_reg_candidate(OPT_SHIFT_REG_CHAINS group,
                                                         const INFER_CONTEXT& context) {
    // The candidate is owned here until it is either converted and destroyed on return, or
    // released into the vector, whose holder then has to take care of it.
    auto candidate = std::make_unique<OPT_SHIFT_REG_CANDIDATE>(std::move(group), context, this);
    if (!m_candidates) return candidate->convert_to_megafunction();
    m_candidates->push_back(candidate.release());
}
