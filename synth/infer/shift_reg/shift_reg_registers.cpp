/*
 * Gives each register of the netlist a number and one lasting verdict on whether it can enter a
 * memory block, then follows chains from load to load while the registers go together. The
 * constructor runs the analyses of the whole netlist before it judges a single register. The
 * number is written on the register's output, and each later query finds its entry through it.
 * Verdicts stay fixed, but marks of use are added as chains are taken, so the same walk can end
 * earlier after another chain was marked.
 */
#include "synth/infer/shift_reg/shift_reg_registers.h"

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_glitches.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_neighbours.h"

static constexpr int INDEX_SLOT = 0;  // among the user's numbers of an output

SHIFT_REG_REGISTERS::SHIFT_REG_REGISTERS(const INFER_CONTEXT& context, const SHIFT_REG_SETTINGS& settings,
                                         bool honour_critical_clock)
    : m_context(context), m_settings(settings) {
    // If this is skipped, m_critical stays empty and has_critical_clock answers false for every
    // register.
    if (honour_critical_clock && !cfg_is_on("opt_shift_reg_ignore_synth_critical_clock", false)) {
        sutil_find_critical_oterms_for_crit_clock_assignment(context.facade, context.netlist, m_critical,
                                                             false);
    }
    // The condition is the one under which check_assignments asks the netlist for its compatible
    // registers, so keep the two in step.
    if (settings.use_compatible_registers) {
        sutil_ssc_build_comp_reg_info(context.facade, context.hierarchy, context.netlist, false, true);
    }
    infer_find_async_drivers(context.netlist);
    for (CDB_SGATE_NODE* node : context.netlist->nodes()) {
        if (!sutil_is_a_dff(node)) continue;
        // size() is read before the push, so the number is the place that the entry is about to
        // take: 0 for the first register, while the vector is still empty.
        shift_reg_get_q(node)->set_user_int(INDEX_SLOT, size());
        m_registers.push_back(judge(node));
    }
}

// There is no check here: only outputs numbered by the constructor give a valid index. Callers
// that may hold another gate test sutil_is_a_dff first.
int SHIFT_REG_REGISTERS::get_index(const CDB_SGATE_NODE* dff) {
    return shift_reg_get_q(dff)->get_user_int(INDEX_SLOT);
}

SHIFT_REG_REGISTERS::REGISTER SHIFT_REG_REGISTERS::judge(CDB_SGATE_NODE* dff) const {
    const ACF_ENUM_VALUE_ENUM recognition = shift_reg_get_recognition(dff, m_context.hierarchy);
    const ACF_ENUM_VALUE_ENUM style = ::get_ramstyle(dff, m_context.hierarchy);
    const SHIFT_REG_NEIGHBOURS neighbours(m_settings);
    const RTL_FAMILY_INFO& family = *m_context.family_info;
    const bool begins_with_anything = family.power_up_dont_care || family.ram_powers_up_uninitialized;
    // The assignments come first, so that the tag inside check_assignments is set by the first
    // register judged, whatever the later tests would say.
    const bool is_suitable =
        check_assignments(dff, recognition, style) && neighbours.check_dff_input_source(dff) &&
        neighbours.check_dests(dff) && shift_reg_has_no_other_controls(dff) &&
        !infer_loses_power_up(dff, begins_with_anything) && !infer_must_not_glitch(shift_reg_get_q(dff)) &&
        !shift_reg_is_heard_by_another_clock(dff);
    return {dff, style, recognition == ACF_VALUE_AUTO, is_suitable};
}

bool SHIFT_REG_REGISTERS::check_assignments(CDB_SGATE_NODE* dff, ACF_ENUM_VALUE_ENUM recognition,
                                            ACF_ENUM_VALUE_ENUM style) const {
    // With auto_default false, a register left to us is refused, while one with an explicit
    // setting other than off still passes.
    const bool is_wanted =
        recognition == ACF_VALUE_AUTO ? m_settings.auto_default : recognition != ACF_VALUE_OFF;
    const bool is_allowed = is_wanted && style != ACF_VALUE_LOGIC;
    // One flag for the process: the tag tells the answer for the first register judged, not for
    // each netlist. It is set before the early return, so a refusal is recorded too.
    static bool s_is_tagged = false;
    if (shift_reg_is_first_to_tag(s_is_tagged)) {
        tag_it(TAG_SHIFT_REGISTERS_ALLOWED, is_allowed ? "allowed" : "not allowed");
    }
    if (!is_allowed || !opt_dff_can_be_used_to_infer(dff)) return false;
    return !m_settings.use_compatible_registers ||
           !m_context.netlist->get_compatible_registers()->oterm_has_constraint(
               shift_reg_get_q(dff), /*ignore_synchronizers=*/!m_settings.check_synchronizers);
}

int SHIFT_REG_REGISTERS::get_minimum_tap_distance(const CDB_SGATE_NODE* dff) const {
    // The clear counts only if something drives it. With distances of 32 and 8, a register with a
    // driven clear needs taps only 8 apart.
    const bool has_clear = infer_get_driver(dff->get_iterm(CDB_SGATE_DFF::CLEAR));
    return has_clear ? m_settings.min_tap_distance_with_clear : m_settings.min_tap_distance;
}

void SHIFT_REG_REGISTERS::mark_used_registers(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain) {
    for (int i = 0; const CDB_SGATE_NODE* dff : chain.get_registers()) {
        mark_used(dff, m_settings.verbose ? stl_sprintf("(%d in sr)", i++) : "");
    }
    // Whatever gate stands before or behind the chain may be passed, since mark_used ignores all
    // but registers.
    mark_used(shift_reg_get_previous(chain.get_first_dff()), "fanin to first dff");
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = chain.get_last_tap_oterm()->get_fanout(i); ++i) {
        mark_used(load->get_my_node(), "fanout of last dff");
    }
}

void SHIFT_REG_REGISTERS::mark_used(const CDB_SGATE_NODE* dff, const std::string& role) {
    if (!sutil_is_a_dff(dff)) return;
    m_registers[get_index(dff)].is_used = true;
    if (m_settings.verbose) {
        infer_msg_debug("   * marked register %s %s", dff->get_string_hpath().c_str(), role.c_str());
    }
}

// Controls and recognition are fixed here for the whole walk; only the ramstyle can still change,
// and only while it is auto.
SHIFT_REG_WALK::SHIFT_REG_WALK(const SHIFT_REG_REGISTERS& registers, const CDB_SGATE_NODE* first)
    : m_registers(&registers),
      m_controls(shift_reg_get_controls(first)),
      m_is_auto(registers.is_auto(first)),
      m_ramstyle(registers.get_ramstyle(first)) {}

bool SHIFT_REG_WALK::check_dff(const CDB_SGATE_NODE* node) const {
    // The type is tested first because is_free looks the node up by its number, which only
    // registers have.
    return sutil_is_a_dff(node) && m_registers->is_free(node) && shift_reg_get_controls(node) == m_controls &&
           (!m_registers->get_settings().merge_by_user_option || m_registers->is_auto(node) == m_is_auto);
}

// Auto registers fit everywhere. A walk over auto, A, auto, A takes on A at the second register
// and passes them all; a B after that is refused, because the style taken on is never given up.
bool SHIFT_REG_WALK::check_and_adjust_ramstyle(const CDB_SGATE_NODE* dff) {
    const ACF_ENUM_VALUE_ENUM style = m_registers->get_ramstyle(dff);
    if (m_ramstyle == ACF_VALUE_AUTO) m_ramstyle = style;
    return style == ACF_VALUE_AUTO || style == m_ramstyle;
}

CDB_SGATE_NODE* SHIFT_REG_WALK::enter(const CDB_SGATE_ITERM* load) {
    CDB_SGATE_NODE* next = load->get_my_node();
    // The ramstyle comes last because its check changes the walk: a register that the other tests
    // refuse must not leave its style behind.
    const bool goes_on =
        is_next_dff_in_shift_register(load) && check_dff(next) && check_and_adjust_ramstyle(next);
    return goes_on ? next : nullptr;
}

CDB_SGATE_NODE* SHIFT_REG_WALK::step(const CDB_SGATE_NODE* dff) {
    const CDB_SGATE_OTERM* q = shift_reg_get_q(dff);
    // Several loads mean a tap or a branch, and the caller must then choose one and use enter. No
    // load ends the chain.
    return q->has_fanout_exactly(1) ? enter(q->get_fanout(0)) : nullptr;
}
