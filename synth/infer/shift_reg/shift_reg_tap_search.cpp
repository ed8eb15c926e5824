/*
 * Finds how far the registers behind a given start can be packed into a shift register with
 * equally spaced taps. The start must pass the checks on its signals, its place in the chain and
 * its clear before the chain is followed. The first run then sets the distance, and each further
 * run that is taken adds a tap and may shorten the distance. The walk, the first register, the
 * distance and the taps describe one chain and have to change together.
 */
#include "synth/infer/shift_reg/shift_reg_tap_search.h"

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"

SHIFT_REG_TAP_SEARCH::SHIFT_REG_TAP_SEARCH(const SHIFT_REG_REGISTERS& registers, CDB_SGATE_NODE* first)
    : m_registers(registers), m_walk(registers, first), m_first_dff(first) {}

bool SHIFT_REG_TAP_SEARCH::find_shift_register(bool skip_middle_check, bool allow_adjust) {
    if (!m_walk.check_dff(m_first_dff)) return refuse("  Secondary signals or other settings not acceptable");
    if (!skip_middle_check && middle_of_shift_register()) return refuse("  Middle of shift register");
    // Before the walk: every register of a refused chain is tried in turn.
    if (!can_take_clear()) return refuse("  Aclear issues");
    if (!find_first_tap()) return false;
    find_other_taps(allow_adjust);
    return true;
}

std::unique_ptr<OPT_SHIFT_REG_POTENTIAL_CANDIDATE> SHIFT_REG_TAP_SEARCH::make_chain() const {
    const INFER_CONTEXT& context = m_registers.get_context();
    auto chain = std::make_unique<OPT_SHIFT_REG_POTENTIAL_CANDIDATE>(m_first_dff, m_tap_distance,
                                                                     m_tap_oterm_vec, context);
    chain->m_is_auto = m_registers.is_auto(m_first_dff);
    chain->m_allow_any_size = infer_get_bool_option(infer_get_option_name(m_first_dff, context.hierarchy),
                                                    ACF_ANY_SHIFT_REGISTER_SIZE)
                                  .value_or(false);
    return chain;
}

bool SHIFT_REG_TAP_SEARCH::refuse(const char* reason) const {
    if (m_registers.get_settings().verbose) infer_msg_debug("%s", reason);
    return false;
}

// The first register would only continue a chain that begins further back.
bool SHIFT_REG_TAP_SEARCH::middle_of_shift_register() const {
    const CDB_SGATE_NODE* dff = shift_reg_get_previous(m_first_dff);
    if (!m_walk.check_dff(dff)) return false;
    const bool is_inverted = sutil_get_dff_data(m_first_dff)->is_inverted() &&
                             cfg_is_on("opt_check_inversion_for_middle_dff", false);
    // A previous register without other loads means that this one lies inside a run. With other
    // loads its Q is a tap, and the registers before it decide: for a minimum distance of 3, the
    // two before the tap must each have a single load, as the run that ends at the tap is then
    // long enough to begin a chain.
    if (shift_reg_get_q(dff)->has_fanout_exactly(1) && !is_inverted) return true;

    SHIFT_REG_WALK back = m_walk;
    for (int count = 1; count < m_registers.get_minimum_tap_distance(m_first_dff); ++count) {
        dff = shift_reg_get_previous(dff);
        if (is_inverted || !back.check_dff(dff) || !shift_reg_get_q(dff)->has_fanout_exactly(1) ||
            !back.check_and_adjust_ramstyle(dff)) {
            return false;
        }
    }
    return true;
}

bool SHIFT_REG_TAP_SEARCH::can_take_clear() const {
    if (m_first_dff->get_iterm(CDB_SGATE_DFF::CLEAR)->is_gnd()) return true;
    const INFER_CONTEXT& context = m_registers.get_context();
    return context.family_info->shift_reg_aclr_ok &&
           !cfg_is_on("rtl_dont_allow_clear_for_shift_register", false) &&
           infer_get_bool_option(infer_get_option_name(m_first_dff, context.hierarchy),
                                 ACF_SHIFT_REGISTER_CLEAR)
               .value_or(true);
}

// A register has one data input, so a ring can only come back through the chain's first.
SHIFT_REG_TAP_SEARCH::RUN SHIFT_REG_TAP_SEARCH::follow_run(SHIFT_REG_WALK& walk, CDB_SGATE_NODE* first,
                                                           int max_length) const {
    RUN run = {first, 1};
    while (run.length < max_length) {
        CDB_SGATE_NODE* next = walk.step(run.last);
        if (!next || next == m_first_dff) break;
        run = {next, run.length + 1};
    }
    return run;
}

bool SHIFT_REG_TAP_SEARCH::find_first_tap() {
    const RUN run = follow_run(m_walk, m_first_dff, INT_MAX);
    m_tap_distance = run.length;
    m_tap_oterm_vec = {shift_reg_get_q(run.last)};
    return run.length >= m_registers.get_minimum_tap_distance(m_first_dff);
}

// Registers can be dropped from the front only while there is a single tap. With taps after 6 and
// 12 registers, dropping one would leave distances of 5 and 6.
void SHIFT_REG_TAP_SEARCH::find_other_taps(bool allow_adjust) {
    while (find_next_tap(allow_adjust)) allow_adjust = false;
}

bool SHIFT_REG_TAP_SEARCH::find_next_tap(bool allow_adjust) {
    const CDB_SGATE_OTERM* tap = m_tap_oterm_vec.back();
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = tap->get_fanout(i); ++i) {
        SHIFT_REG_WALK walk = m_walk;  // a run that is not taken has no say in the ramstyle
        CDB_SGATE_NODE* next = walk.enter(load);
        if (!next || next == m_first_dff) continue;
        // A longer run is cut at the distance, and the next search goes on from the register where
        // it was cut.
        const RUN run = follow_run(walk, next, m_tap_distance);
        const int surplus = m_tap_distance % run.length;
        if (run.length < m_registers.get_minimum_tap_distance(run.last) || (surplus && !allow_adjust))
            continue;
        m_walk = walk;
        // With a first run of 7 and a second of 3 the surplus is 1: the chain begins one register
        // later with distance 6, which is then split into 3 and 3 before the new tap is added.
        adjust_first_dff(surplus);
        if (run.length < m_tap_distance) add_missing_tap_oterms(run.length);
        m_tap_oterm_vec.push_back(shift_reg_get_q(run.last));
        return true;
    }
    return false;
}

void SHIFT_REG_TAP_SEARCH::adjust_first_dff(int steps) {
    // The length counts the register that the run starts with, so 0 steps leave the first one in
    // place.
    m_first_dff = follow_run(m_walk, m_first_dff, steps + 1).last;
    m_tap_distance -= steps;
}

void SHIFT_REG_TAP_SEARCH::add_missing_tap_oterms(int distance) {
    std::vector<CDB_SGATE_OTERM*> taps(m_tap_oterm_vec.size() * (m_tap_distance / distance));
    const CDB_SGATE_NODE* dff = get_last_dff();
    // Going back from the last known tap meets the old taps again at their places among the new
    // ones.
    for (auto tap = taps.rbegin(); tap != taps.rend(); ++tap) {
        *tap = shift_reg_get_q(dff);
        for (int i = 0; i < distance; ++i) dff = shift_reg_get_previous(dff);
    }
    m_tap_oterm_vec = std::move(taps);
    m_tap_distance = distance;
}
