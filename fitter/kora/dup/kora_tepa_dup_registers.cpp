// What a register is, whether it may be touched, and how it is doing.
#include <algorithm>

#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_tepa_dup.h"

// Driven, and read at the clock's edge.
bool KORA_TEPA_DUP::is_sync_iterm(const CDB_ATOM_ITERM* iterm) {
    // True also promises a flat source, which get_timed_source and dump_flop dereference without a
    // test. A port outside this list does not count, even when driven.
    const DB_INPUT_PORT_TYPE port = iterm->get_port_type();
    return (port == DB_DATAIN || port == DB_ENA || port == DB_SCLR || port == DB_SDATA || port == DB_SLOAD) &&
           iterm->get_source(CDB_TRAVERSE::FLAT);
}

// Null for a global signal too: get_min_slack gives those INT_MAX, so they have no say in where
// the register goes.
CDB_ATOM_NODE* KORA_TEPA_DUP::get_timed_source(const CDB_ATOM_ITERM* iterm) {
    if (!is_sync_iterm(iterm) || KORA_DESIGN::is_global_signal(iterm)) return nullptr;
    return iterm->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
}

CDB_ATOM_RANGE<CDB_ATOM_FANOUT_ITERATOR<>> KORA_TEPA_DUP::get_loads(const CDB_ATOM_NODE* ff,
                                                                    CDB_TRAVERSE mode) {
    const CDB_ATOM_OTERM* q = ff->get_single_oterm();
    // Without a single output the range is empty, so callers can loop over it untested.
    return q ? q->fanout(mode) : CDB_ATOM_RANGE<CDB_ATOM_FANOUT_ITERATOR<>>({}, {});
}

int KORA_TEPA_DUP::count_loads(const CDB_ATOM_NODE* atom, CDB_TRAVERSE mode) {
    int count = 0;
    for (const CDB_ATOM_OTERM* output : atom->oterms()) count += output->get_number_of_fanout(mode);
    return count;
}

KORA_GRID_POINT KORA_TEPA_DUP::get_location(const CDB_ATOM_NODE* ff) {
    const auto location = kora_get_placement(ff);
    // The register must be placed. Moving and repacking make sure of it through dont_move_flop,
    // which rejects an atom without a placement.
    kora_require(location.has_value(), "ff_x >= 0 && ff_y >= 0");
    return *location;
}

bool KORA_TEPA_DUP::is_fanout_ff(const CDB_ATOM_NODE* atom) {
    return atom->is_ff() && count_loads(atom, CDB_TRAVERSE::LOCAL) > 1;
}

bool KORA_TEPA_DUP::is_packed_ff(const CDB_ATOM_NODE* ff) {
    if (!ff->is_ff() || KORA_DESIGN::is_tepa_reg(ff)) return false;
    const CDB_ATOM_NODE* lut = kora_get_lut_atom(ff);
    // A LUT that feeds anything besides this register does not count as packed with it, even at
    // the same point.
    return lut && count_loads(lut, CDB_TRAVERSE::FLAT) == 1 &&
           kora_get_grid_point(lut) == kora_get_grid_point(ff);
}

bool KORA_TEPA_DUP::has_secondary_signals(const CDB_ATOM_NODE* ff) {
    if (!ff->is_ff() || KORA_DESIGN::is_tepa_reg(ff)) return false;
    // One driven, non-global input besides the data port and KORA_UNROUTED_PORT is enough to fail
    // the settings that admit only simple registers.
    return std::ranges::any_of(ff->iterms(), [](const CDB_ATOM_ITERM* input) {
        return input->get_source(CDB_TRAVERSE::LOCAL) && !KORA_DESIGN::is_global_signal(input) &&
               !input->is_used_as(DB_DATAIN) && !input->is_used_as(KORA_UNROUTED_PORT);
    });
}

// An atom without a placement has at most a slot, and must not be given a point besides.
bool KORA_TEPA_DUP::is_off_limits(CDB_ATOM_NODE* atom, bool spare_tepa) const {
    // The caller chooses spare_tepa, because moving and duplicating have separate settings and
    // can_remerge adds a rule of its own.
    return !kora_get_placement(atom) || m_tdb->is_clock_path(atom) ||
           (spare_tepa && KORA_DESIGN::is_tepa_reg(atom)) ||
           m_design->is_atom_dont_touch(atom, AMM_OP_MOVE, /*slm_is_dont_touch=*/true, nullptr);
}

bool KORA_TEPA_DUP::dont_move_flop(CDB_ATOM_NODE* atom) const {
    return !m_settings.move_ffs || is_off_limits(atom, m_settings.dont_move_tepa_ffs) ||
           (m_settings.dont_move_packed_ffs && is_packed_ff(atom)) ||
           (m_settings.only_move_simple_ffs && has_secondary_signals(atom));
}

bool KORA_TEPA_DUP::dont_duplicate_flop(CDB_ATOM_NODE* ff) const {
    // The limit must be up to date: get_netlist_slack_limit sets it. With a worst slack of -500
    // and a margin of 100 it is -400, so a register at -400 may be duplicated and one at -399 is
    // not critical enough.
    return ff->test_flags(HANDLED) || get_min_slack(ff) > m_netlist_slack_limit ||
           is_off_limits(ff, m_settings.dont_duplicate_tepa_ffs) ||
           (m_settings.dont_duplicate_packed_ffs && is_packed_ff(ff)) ||
           (m_settings.only_duplicate_simple_ffs && has_secondary_signals(ff)) ||
           !m_design->can_duplicate(ff->get_single_oterm());
}

int KORA_TEPA_DUP::get_min_slack(CDB_ATOM_ITERM* iterm) const {
    return KORA_DESIGN::is_global_signal(iterm) ? INT_MAX : m_tdb->get_min_slack(iterm);
}

int KORA_TEPA_DUP::get_min_slack(const CDB_ATOM_NODE* atom) const {
    // The smallest slack over the timed inputs and all loads, so a move that helps one side and
    // hurts the other is judged by the worse. An input at -120 and loads at 40 and -200 give -200.
    // An atom that is no register, or has no such connection, gives INT_MAX.
    int slack = INT_MAX;
    if (!atom->is_ff()) return slack;
    for (CDB_ATOM_ITERM* input : atom->iterms()) {
        if (is_sync_iterm(input)) slack = std::min(slack, get_min_slack(input));
    }
    for (CDB_ATOM_ITERM* load : get_loads(atom, CDB_TRAVERSE::FLAT))
        slack = std::min(slack, get_min_slack(load));
    return slack;
}

void KORA_TEPA_DUP::get_netlist_slack_limit(int margin) {
    int worst = INT_MAX;
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->is_ff() && !m_tdb->is_clock_path(atom)) worst = std::min(worst, get_min_slack(atom));
    }
    // A negative margin makes the limit INT_MAX, which no slack exceeds. It is tested first, since
    // INT_MAX minus a negative margin would overflow; the second test keeps worst + margin in
    // range.
    m_netlist_slack_limit = margin < 0 || worst > INT_MAX - margin ? INT_MAX : worst + margin;
    kora_msg_debug("TEPA_DUP: netlist_slack_limit = %d", m_netlist_slack_limit);
}

void KORA_TEPA_DUP::print_min_slack(const char* label) const {
    if (!KORA_DESIGN::debug_messages_enabled()) return;
    int worst = INT_MAX;
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT))
        worst = std::min(worst, get_min_slack(atom));
    kora_msg_debug("MIN_TEPA_DUP_SLACK : %s = %d", label, worst);
}

// Answers the smallest slack that it wrote.
int KORA_TEPA_DUP::dump_flop(const char* label, const CDB_ATOM_NODE* ff) {
    int worst = INT_MAX;
    // With no dump file open, this returns INT_MAX and asks for no slack or delay.
    if (!m_dump_file.is_open()) return worst;
    const KORA_GRID_POINT here = get_location(ff);
    const auto dump_connection = [&](CDB_ATOM_ITERM* load, bool is_fanin) {
        const CDB_ATOM_NODE* other =
            is_fanin ? load->get_source(CDB_TRAVERSE::FLAT)->get_my_node() : load->get_my_node();
        // An unplaced atom is shown at (-1, -1), and its delay is estimated with that point.
        const KORA_GRID_POINT there = kora_get_grid_point(other).value_or(KORA_GRID_POINT{-1, -1});
        const int slack = get_min_slack(load);
        const int delay =
            is_fanin ? kora_estimate_delay(there, here, load) : kora_estimate_delay(here, there, load);
        // The sum is the slack without the wire, the same value whose negative add_hull_point uses
        // as weight.
        m_dump_file.printf(is_fanin ? "SRC    %7d:     (%3d, %3d) : %6d +%6d =%6d : %s\n"
                                    : "DST    %7d:     (%3d, %3d) : %6d +%6d =%6d : %s\n",
                           other->get_id(), there.x, there.y, slack, delay, int(int64_t(slack) + delay),
                           KORA_DESIGN::get_name(other).c_str());
        worst = std::min(worst, slack);
    };
    m_dump_file.printf("\n%s FF  %6d: (%3d, %3d) : %s\n", label, ff->get_id(), here.x, here.y,
                       KORA_DESIGN::get_name(ff).c_str());
    for (CDB_ATOM_ITERM* input : ff->iterms()) {
        if (is_sync_iterm(input)) dump_connection(input, /*is_fanin=*/true);
    }
    for (CDB_ATOM_ITERM* load : get_loads(ff, CDB_TRAVERSE::FLAT)) dump_connection(load, /*is_fanin=*/false);
    m_dump_file.printf("%s Min Slack = %d\n", label, worst);
    return worst;
}
