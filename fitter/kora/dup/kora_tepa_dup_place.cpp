// Moving single registers to better points.
#include <algorithm>

#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_tepa_dup.h"

namespace {

// Moves registers one at a time, in at most four rounds: a jump towards the centre of the
// register's connections, then shrinking steps along x and y, judged by the slack at the new
// point. Rounds 3, 2 and 1 jump the whole way; round 0 goes about half. A round that reports no
// change ends the loop, so round 0 may not come.
constexpr int FIRST_ROUND = 3;  // rounds count down to 0

// A little more than half the way: in the last round, neighbours that chase each other meet.
int blend(int from, int to) {
    // Adding 16, half of the divisor, rounds to the nearest point. From 10 towards 20 gives 506 /
    // 32 = 15, and from 20 towards 10 gives 486 / 32 = 15, so two registers that aim at each
    // other's place end up together.
    return (17 * to + 15 * from + 16) / 32;
}

const char* to_text(bool value) {
    return value ? "true" : "false";
}

// The search along one direction: the most critical connection to either side, and the step that is left.
class AXIS_SEARCH {
public:
    AXIS_SEARCH(int KORA_GRID_POINT::*axis, int step) : m_axis(axis), m_step(step) {}

    bool is_done() const { return m_step <= 0; }

    void look_around(KORA_GRID_POINT here) {
        m_here = here.*m_axis;
        // Both sides start as uncritical and at the present position, so a side with no connection
        // cannot pull. This must run before the add calls of each pass, or slacks from the last
        // position would linger.
        m_low = m_high = {INT_MAX, m_here};
    }
    void add(KORA_GRID_POINT end, int slack) {
        const int position = end.*m_axis;
        // A connection at exactly this position counts for both sides. If it is the most critical
        // one, the sides tie and the register stays.
        if (position <= m_here && slack <= m_low.slack) m_low = {slack, position};
        if (position >= m_here && slack <= m_high.slack) m_high = {slack, position};
    }

    // One step towards the more critical side and never past it; later steps are shorter than this one.
    KORA_GRID_POINT take_step(KORA_GRID_POINT from) {
        if (is_done()) return from;
        const int goal = m_low.slack < m_high.slack   ? m_low.position
                         : m_high.slack < m_low.slack ? m_high.position
                                                      : m_here;
        const int way = std::clamp(goal - m_here, -m_step, m_step);
        // A way of 3 with step 8 leaves step 2, by 8, 4, 2; with nothing to move, 8 becomes 4. The
        // length lies between 1 and the step, so each call shrinks the step and the search must
        // end.
        const int length = way != 0 ? std::abs(way) : m_step;
        while (m_step >= length) m_step /= 2;
        from.*m_axis += way;
        return from;
    }

private:
    struct SIDE {
        int slack, position;
    };

    int KORA_GRID_POINT::*m_axis;
    int m_step;
    int m_here = 0;
    SIDE m_low{}, m_high{};
};

}  // namespace

void KORA_TEPA_DUP::place_flops() {
    bool changed = m_settings.move_ffs;
    for (int round = FIRST_ROUND; changed && round >= 0; --round) {
        get_netlist_slack_limit(m_settings.move_margin);
        m_dump_file.printf("\nTEPA_PLACE Round = %d, slack_limit = %d\n", round, m_netlist_slack_limit);
        changed = false;
        for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
            if (atom->is_ff() && !dont_move_flop(atom)) changed |= place_flop(atom, round);
        }
    }
}

bool KORA_TEPA_DUP::place_flop(CDB_ATOM_NODE* ff, int round) {
    // Taken before both kinds of move, so a register that leaves its LUT and comes back counts as
    // neither unpacked nor repacked.
    const bool was_packed = is_packed_ff(ff);
    bool changed = m_settings.convex_hull_ff_placement && convex_hull_place_flop(ff, round);
    if (m_settings.binary_ff_placement) changed |= binary_place_flop(ff);
    if (changed && is_packed_ff(ff) != was_packed) {
        ++(was_packed ? m_registers_unpacked : m_registers_repacked);
        m_dump_file.printf(was_packed ? "TEPA_DUP: Place Unpack %d: %s\n" : "TEPA_DUP: Place Repack %d: %s\n",
                           ff->get_id(), KORA_DESIGN::get_name(ff).c_str());
    }
    return changed;
}

// True when a move was tried, kept or not.
bool KORA_TEPA_DUP::convex_hull_place_flop(CDB_ATOM_NODE* ff, int round) {
    const bool was_packed = is_packed_ff(ff);
    const int old_slack = get_min_slack(ff);
    const KORA_GRID_POINT here = get_location(ff);
    const auto dump_result = [&](int slack, bool kept) {
        m_dump_file.printf("Place Flop %d, slack = %d: ", ff->get_id(), old_slack);
        m_dump_file.printf("%d, %s\n", slack, to_text(kept));
    };

    // The hull is a member shared by all registers, so the points of the last one must go first.
    // Delays are estimated from the register's present location, hence the points are gathered
    // before it moves.
    m_convex_hull.reset();
    add_fanin_points(ff);
    for (CDB_ATOM_ITERM* load : get_loads(ff, CDB_TRAVERSE::FLAT)) add_load_point(ff, load);
    KORA_GRID_POINT goal = get_hull_centre().value_or(here);
    snap_to_source_location(ff, &goal);
    if (round == 0) goal = {blend(here.x, goal.x), blend(here.y, goal.y)};
    if (goal == here || !kora_may_be_at(ff, goal)) {
        dump_result(old_slack, false);
        return false;
    }

    dump_flop("Before:", ff);
    move_flop(ff, goal);
    dump_flop("Placed:", ff);
    const int new_slack = get_min_slack(ff);
    const int gain = int(int64_t(new_slack) - old_slack);
    if (new_slack <= old_slack) {
        m_dump_file.printf("Placed: Slack Delta = %+d,  Error\n\n", gain);
        move_flop(ff, here);
    } else if (!was_packed || gain >= m_settings.repack_slack) {
        m_dump_file.printf("Placed: Slack Delta = %+d,  Ok\n\n", gain);
    }
    dump_result(std::max(old_slack, new_slack), new_slack > old_slack);
    return true;
}

// True when a move was kept.
bool KORA_TEPA_DUP::binary_place_flop(CDB_ATOM_NODE* ff) {
    int slack = get_min_slack(ff);
    m_dump_file.printf("Binary Place %d, slack = %d: ", ff->get_id(), slack);
    // A packed register must gain more than move_margin to leave its LUT; a loose one must gain
    // more than zero, or more than the margin if that is negative. With margin 50 and slack -200,
    // a packed register stays at -150 and moves for -149, while a loose one moves for -199.
    int min_gain = is_packed_ff(ff) ? m_settings.move_margin : std::min(m_settings.move_margin, 0);
    bool changed = false;
    int shown_slack = slack;
    AXIS_SEARCH along_x(&KORA_GRID_POINT::x, m_settings.placement_delta);
    AXIS_SEARCH along_y(&KORA_GRID_POINT::y, m_settings.placement_delta);

    const auto add_end = [&](const CDB_ATOM_NODE* atom, CDB_ATOM_ITERM* load) {
        const auto end = kora_get_grid_point(atom);
        if (!end) return;
        const int load_slack = get_min_slack(load);
        along_x.add(*end, load_slack);
        along_y.add(*end, load_slack);
    };
    const auto try_step = [&](AXIS_SEARCH& search) {
        const KORA_GRID_POINT here = get_location(ff), goal = search.take_step(here);
        if (goal == here || !kora_may_be_at(ff, goal)) return;
        move_flop(ff, goal);
        const int new_slack = get_min_slack(ff);
        // The difference is taken in 64 bits, because INT_MAX minus a negative slack does not fit
        // an int.
        if (int64_t(new_slack) - slack > min_gain) {
            slack = new_slack;
            shown_slack = slack + (&search == &along_x && slack < INT_MAX);
            min_gain = std::min(min_gain, 0);  // it is unpacked now
            changed = true;
        } else {
            move_flop(ff, here);
            shown_slack = slack;
        }
    };

    while (!along_x.is_done() || !along_y.is_done()) {
        // Positions and slacks change with each kept step, so both sides are gathered again in
        // each pass.
        along_x.look_around(get_location(ff));
        along_y.look_around(get_location(ff));
        for (CDB_ATOM_ITERM* input : ff->iterms()) {
            if (const CDB_ATOM_NODE* source = get_timed_source(input)) add_end(source, input);
        }
        for (CDB_ATOM_ITERM* load : get_loads(ff, CDB_TRAVERSE::LOCAL)) {
            for (CDB_ATOM_ITERM* real_load : get_dst_iterm_vec(load))
                add_end(real_load->get_my_node(), real_load);
        }
        try_step(along_x);
        try_step(along_y);
    }
    m_dump_file.printf("%d, %s\n", shown_slack, to_text(changed));
    return changed;
}

// There is no check here: callers ask kora_may_be_at before they go to a new point, and the way
// back leads to where the register just stood.
void KORA_TEPA_DUP::move_flop(CDB_ATOM_NODE* ff, KORA_GRID_POINT to) {
    m_design->set_atom_location(ff, to.x, to.y, /*force=*/true);
}

// A point near the LUT that feeds the register becomes the LUT's own, where the two can be packed.
void KORA_TEPA_DUP::snap_to_source_location(const CDB_ATOM_NODE* ff, KORA_GRID_POINT* point) const {
    if (!m_settings.snap_to_source_location) return;
    const auto lut = get_lut_location(ff);
    if (lut && lut->distance_to(*point) <= m_settings.min_separation / 2) *point = *lut;
}

std::optional<KORA_GRID_POINT> KORA_TEPA_DUP::get_lut_location(const CDB_ATOM_NODE* ff) {
    const CDB_ATOM_NODE* lut = kora_get_lut_atom(ff);
    return lut ? kora_get_grid_point(lut) : std::nullopt;
}

// The result refers to a member that the next call empties, so use it up before calling again.
const std::vector<CDB_ATOM_ITERM*>& KORA_TEPA_DUP::get_dst_iterm_vec(CDB_ATOM_ITERM* load) {
    m_dst_iterms.clear();
    KORA_DESIGN::get_real_loads(load, m_dst_iterms);
    return m_dst_iterms;
}

void KORA_TEPA_DUP::add_fanin_points(const CDB_ATOM_NODE* ff) {
    for (CDB_ATOM_ITERM* input : ff->iterms()) {
        const CDB_ATOM_NODE* source = get_timed_source(input);
        const auto end = source ? kora_get_grid_point(source) : std::nullopt;
        if (end)
            add_hull_point(*end, get_min_slack(input), kora_estimate_delay(*end, get_location(ff), input));
    }
}

void KORA_TEPA_DUP::add_load_point(const CDB_ATOM_NODE* ff, CDB_ATOM_ITERM* load) {
    const auto end = kora_get_grid_point(load->get_my_node());
    if (end) add_hull_point(*end, get_min_slack(load), kora_estimate_delay(get_location(ff), *end, load));
}

// A connection weighs the more, the less slack it would have without its wire.
void KORA_TEPA_DUP::add_hull_point(KORA_GRID_POINT end, int slack, int delay) {
    // INT_MAX marks a connection without a slack to weigh, such as a global signal; it must not
    // pull.
    if (slack == INT_MAX) return;
    // Slack -300 with a wire delay of 200 gives weight 100, while slack 50 with the same delay
    // gives -250. Adding in double keeps the sum from overflowing.
    m_convex_hull.first.add_node(end.x * m_convex_hull.x_delay, end.y * m_convex_hull.y_delay,
                                 -(double(slack) + delay));
}

std::optional<KORA_GRID_POINT> KORA_TEPA_DUP::get_hull_centre() {
    // A coordinate that stays or becomes negative means no centre; the caller then falls back to
    // the register's own location.
    KORA_GRID_POINT centre{-1, -1};
    m_convex_hull.get_centroid(&centre.x, &centre.y);
    if (centre.x < 0 || centre.y < 0) return std::nullopt;
    return centre;
}
