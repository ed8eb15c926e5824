// The connections of a driver as they are, and the margins that another place would give them.
#include "fitter/kora/h/kora_loc_eval.h"

#include <algorithm>
#include <utility>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// Together with the original margin this bounds which loads are scored when a driver has many.
// With an original margin of -300 and the default of 400, loads with margins up to 100 count. Zero
// or less turns the shortened scoring off.
const int s_kora_loc_eval_hf_cutoff = cfg_get_int_value("kora_loc_eval_hf_cutoff", 400);
// Zero means no cap. Otherwise the loads with the smallest margins are kept, because the list is
// sorted before it is cut.
const int s_kora_loc_eval_max_edge_eval = cfg_get_int_value("kora_loc_eval_max_edge_eval", 0);
const int s_kora_loc_eval_hf_limit = cfg_get_int_value("kora_loc_eval_hf_limit", 40);
// The value -1 grants no full scoring after routing; the shortened one then applies from the
// start.
const int s_kora_loc_eval_hf_allow_cnt = cfg_get_int_value("kora_loc_eval_hf_allow_cnt", 4);

// For a source register whose own inputs are unconstrained: it can follow anywhere.
constexpr int FREE_REGISTER_MARGIN = 100000;

// What is unconstrained stays so.
int add_margins(int a, int b) {
    // INT_MAX stands for no constraint, so it must not be lowered by adding a negative number.
    // Finite sums are formed in long long and clamped, since two large ints could overflow.
    if (a == INT_MAX || b == INT_MAX) return INT_MAX;
    return int(std::clamp<long long>((long long)a + b, INT_MIN, INT_MAX));
}

// Stops as soon as the answer is known, so a net with thousands of loads costs no more than count
// + 1 steps. With a count of 100, the 101st edge brings it to -1 and gives true.
bool has_more_fanout_than(const TDB_NODE* node, int count) {
    for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
        if (--count < 0) return true;
    }
    return false;
}

}  // namespace

// The order of the calls matters. Margins are read from the timing graph, so it is updated first;
// both edge lists must be filled and sorted before init_margin() takes their first elements; and
// the potential and the high fanout limit build on the delays and the original margin set there.
KORA_LOC_EVAL::KORA_LOC_EVAL(CDB_ATOM_OTERM* oterm, const TDC_WNS_MAP& wns, bool no_dup, bool verbose)
    : m_design(KORA_DESIGN::Get()),
      m_tdb(m_design->m_tdb_api),
      m_wns_map(&wns),
      m_driver(oterm),
      m_atom(oterm->get_my_node()),
      m_no_dup(no_dup),
      m_verbose(verbose) {
    m_tdb->update_timing_graph();
    get_fanin_edges();
    get_fanout_edges();
    init_margin();
    compute_potential();
    init_high_fanout_mode();
}

// Inputs that do not influence this output, have no source or whose source has no location are
// left out. After the sort m_fanin[0] is the worst input, which the later steps rely on.
void KORA_LOC_EVAL::get_fanin_edges() {
    for (CDB_ATOM_ITERM* iterm : m_atom->iterms()) {
        if (!KORA_DESIGN::oterm_depends_on_iterm(m_atom, m_driver, iterm)) continue;
        CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        PLACE place;
        if (!source || !m_design->get_oterm_location(source, &place.x, &place.y)) continue;
        add_edge(m_fanin, iterm, source->get_my_node(), place);
    }
    sort_by_margin(m_fanin);
}

void KORA_LOC_EVAL::get_fanout_edges() {
    bool is_first = true;
    for (CDB_ATOM_ITERM* load : m_driver->fanout(CDB_TRAVERSE::FLAT)) {
        // A global load ends the walk altogether; loads listed after it are not looked at either.
        if (KORA_DESIGN::is_global_signal(load)) break;
        PLACE place;
        TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(load);
        if (!node || !m_design->get_iterm_location(load, &place.x, &place.y)) continue;
        // Done for the first usable load only, and before add_edge() reads its margin. All loads
        // hang on the same net, so one look at the size of the fanout is enough.
        if (std::exchange(is_first, false)) refresh_timing_of_large_net(node);
        add_edge(m_fanout, load, load->get_my_node(), place);
    }
    sort_by_margin(m_fanout);
}

void KORA_LOC_EVAL::add_edge(EDGES& edges, CDB_ATOM_ITERM* iterm, CDB_ATOM_NODE* far_atom,
                             PLACE far_end) const {
    const int margin = m_tdb->get_min_margin(iterm, *m_wns_map);
    // Unconstrained connections are not kept, so either list can be empty although the atom has
    // inputs and loads.
    if (margin == INT_MAX) return;
    far_end.lab = m_design->get_real_lab_id(far_atom, &far_end.ale, nullptr);
    m_design->get_lab_location(far_end.lab, &far_end.x, &far_end.y);  // from where its delays are estimated
    // The delay stays 0 until init_margin() fills it in, when the driver's own place is known.
    edges.push_back({iterm, margin, 0, far_end});
}

// One update of all timing is cheaper than one for each of many loads.
void KORA_LOC_EVAL::refresh_timing_of_large_net(TDB_NODE* load) const {
    // Read once, at the first call, and then kept for all evaluators. Zero or less switches the
    // refresh off.
    static const int fanout_fix = cfg_get_int_value("kora_loc_eval_fanout_fix", 100);
    const TDB_EDGE* edge = fanout_fix > 0 ? m_tdb->get_input_ic_edge_clk_ok(load) : nullptr;
    if (edge && has_more_fanout_than(edge->get_src_node(), fanout_fix)) m_tdb->get_wns_map();
}

void KORA_LOC_EVAL::sort_by_margin(EDGES& edges) {
    // Smallest margin first. Taking element 0 as the worst and the binary search in
    // get_scored_fanout() both depend on this order. Being stable, the sort leaves equal margins
    // in the order in which they were found.
    std::ranges::stable_sort(edges, {}, &KORA_EDGE::margin);
}

KORA_LOC_EVAL::PLACE KORA_LOC_EVAL::get_place(CDB_ATOM_NODE* atom) const {
    PLACE place;
    atom->get_eplace_location(&place.x, &place.y);
    place.lab = m_design->GetAtomClusterID(atom, &place.ale, nullptr);
    return place;
}

// Today's delays come from the same estimate as those of other places, not from the timing graph.
// Deltas thus compare like with like, and staying put gives a delta of 0.
void KORA_LOC_EVAL::init_margin() {
    const PLACE place = get_place(m_atom);
    for (KORA_EDGE& edge : m_fanin) edge.delay = get_delay(edge.far_end, place, edge.iterm);
    for (KORA_EDGE& edge : m_fanout) edge.delay = get_delay(place, edge.far_end, edge.iterm);
    if (!m_fanin.empty()) m_min_fanin_margin = m_fanin[0].margin;
    // The worst connection on either side counts. With a worst input of -250 and a worst load of
    // -180, the original margin is -250.
    set_orig_margin(std::min(m_min_fanin_margin, m_fanout.empty() ? INT_MAX : m_fanout[0].margin));
}

// Both demands are built anew, so anything note() has stored in them is lost. Call it before a
// search, as eval_regpack_int() does for the partner.
void KORA_LOC_EVAL::set_orig_margin(int margin) {
    m_orig_margin = margin;
    m_move_demand = m_dup_demand = DEMAND(margin);
}

// Compares a direct run from the worst source to the worst load with today's two hops through the
// driver. If the direct run takes 500 and the hops take 400 and 350, the potential is -250: that
// much detour could be saved.
void KORA_LOC_EVAL::compute_potential() {
    if (m_fanin.empty() || m_fanout.empty()) return;
    const KORA_EDGE& in = m_fanin[0];
    const KORA_EDGE& out = m_fanout[0];
    m_potential = get_delay(in.far_end, out.far_end, out.iterm) - (in.delay + out.delay);
}

// Needs the filled fanout list and the original margin. The evaluation order below matters too:
// the count of the atom goes up only when m_is_place_fixup is set and the allowance is not -1.
void KORA_LOC_EVAL::init_high_fanout_mode() {
    if (s_kora_loc_eval_hf_limit <= 0 || s_kora_loc_eval_hf_cutoff <= 0) return;
    if (int(m_fanout.size()) < s_kora_loc_eval_hf_limit) return;
    // After routing, each driver is scored in full the first few times.
    m_high_fanout = !m_design->m_is_place_fixup || s_kora_loc_eval_hf_allow_cnt == -1 ||
                    m_design->incr_hf_cnt(m_atom) > s_kora_loc_eval_hf_allow_cnt;
    // Held in long long, because an original margin of INT_MAX plus the cutoff would overflow an
    // int.
    m_hf_margin_limit = (long long)m_orig_margin + s_kora_loc_eval_hf_cutoff;
}

// Must run before the search, which reads these margins. m_min_fanin_margin keeps its old value,
// so get_input_term() still measures against the former worst input. If that was -200 and an edge
// rises from -200 to 50, its term at today's place is 250.
void KORA_LOC_EVAL::tweak_input_margins() {
    for (KORA_EDGE& edge : m_fanin) {
        // The source needs no null test: get_fanin_edges() kept only inputs that have one.
        CDB_ATOM_NODE* source = edge.iterm->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
        const int margin = m_tdb->get_ff_input_margin(source, *m_wns_map);
        edge.margin = margin == INT_MAX ? FREE_REGISTER_MARGIN : std::max(edge.margin, margin);
    }
    sort_by_margin(m_fanin);
    m_tweaked = true;
}

// Two ends without a LAB both carry -1 and would look like the same LAB, so their coordinates
// decide. At (3,4) and (3,5) they are apart.
int KORA_LOC_EVAL::get_delay(const PLACE& from, const PLACE& to, CDB_ATOM_ITERM* load) const {
    // The estimate looks whether the connection is packed now; it is not once its ends are apart.
    const bool is_apart = from.lab != to.lab || (from.lab == -1 && (from.x != to.x || from.y != to.y));
    const KORA_DELAY_HINT hint{from.x, from.y,   to.x,   to.y, from.lab,
                               to.lab, from.ale, to.ale, load, is_apart};
    return m_tdb->get_fdi_delay2(hint, m_tdb->get_tdb_node_from_iterm(load));
}

// No connection gets faster by spanning more columns or rows.
KORA_LOC_EVAL::PLACE KORA_LOC_EVAL::PLACE::get_nearest_to(const PLACE& end) const {
    // A place can be a box with extents dx and dy. For a box from x = 10 with dx = 5, an end at 12
    // is met at 12 and one at 20 is met at 15. Where dx and dy are 0, the place itself comes back.
    return {std::clamp(end.x, x, x + dx), std::clamp(end.y, y, y + dy), lab, ale};
}

// Positive when the connection would become slower than it is now. Unlike get_fanout_delta() it
// ignores the fixed flag, which eval_ff() tests for itself.
int KORA_LOC_EVAL::get_fanin_delta(const KORA_EDGE& edge, const PLACE& place) const {
    return get_delay(edge.far_end, place.get_nearest_to(edge.far_end), edge.iterm) - edge.delay;
}

int KORA_LOC_EVAL::get_fanout_delta(const KORA_EDGE& edge, const PLACE& place) const {
    // Both ends of a fixed link move together, so its delay stays what it is.
    if (edge.fixed) return 0;
    return get_delay(place.get_nearest_to(edge.far_end), edge.far_end, edge.iterm) - edge.delay;
}

// False means that the place is of no use, and the margins then hold only what the walk had
// reached. True alone does not prove a gain, so may_gain() runs check_ok() once more.
bool KORA_LOC_EVAL::eval_loc(const PLACE& place, MARGINS& margins) const {
    margins = {};
    if (m_atom->is_ff()) return eval_ff(place, margins);
    // The longer list comes second, where the walk may end early.
    const bool inputs_first = !m_tweaked && m_fanin.size() < m_fanout.size();
    // Tweaked margins go to eval_comb(), which alone has a rule for them.
    return inputs_first ? eval_comb2(place, margins) : eval_comb(place, margins);
}

// A register ends paths and begins others, so each connection counts by itself.
bool KORA_LOC_EVAL::eval_ff(const PLACE& place, MARGINS& margins) const {
    for (const KORA_EDGE& edge : m_fanin) {
        if (edge.fixed) continue;
        // An input weighs on a copy as it does on the moved register, hence one value for both.
        margins.move = margins.dup = std::min(margins.move, edge.margin - get_fanin_delta(edge, place));
        // Further edges can only lower the margins, so once no demand is met the rest need not be
        // looked at.
        if (!check_ok(margins)) return false;
    }
    for (const KORA_EDGE& edge : get_scored_fanout()) {
        add_output(edge, place, margins);
        if (!check_ok(margins)) return false;
    }
    return true;
}

// Through a LUT, the worst input term adds to the margin of the worst output. Outputs first:
bool KORA_LOC_EVAL::eval_comb(const PLACE& place, MARGINS& margins) const {
    const MARGINS outputs = compute_out_edge_delta(place);
    // With tweaked margins the inputs are not added to the outputs. The result is that of the
    // loads alone, and an input can only veto the place by arriving later than the former worst
    // one.
    if (m_tweaked) margins = outputs;
    for (const KORA_EDGE& edge : m_fanin) {
        const int input = get_input_term(edge, place);
        if (m_tweaked) {
            if (input < 0) return false;
            continue;
        }
        // For example, an input of margin -200 where the worst is -250, slowed by 30, has a term
        // of 20. With an output margin of -240 the sum is -220.
        margins.dup = std::min(margins.dup, add_margins(input, outputs.dup));
        margins.move = std::min(margins.move, add_margins(input, outputs.move));
        if (!check_ok(margins)) return false;
    }
    if (outputs.dup == INT_MAX) margins.dup = m_orig_margin;  // a copy without a scored load gains nothing
    return true;
}

// Inputs first:
bool KORA_LOC_EVAL::eval_comb2(const PLACE& place, MARGINS& margins) const {
    int input = INT_MAX;
    // The smallest term is needed before any sum can be formed, so this loop has no early exit.
    for (const KORA_EDGE& edge : m_fanin) input = std::min(input, get_input_term(edge, place));
    const std::span<const KORA_EDGE> fanout = get_scored_fanout();
    MARGINS outputs;
    for (const KORA_EDGE& edge : fanout) {
        add_output(edge, place, outputs);
        margins = {add_margins(input, outputs.dup), add_margins(input, outputs.move)};
        if (!check_ok(margins)) return false;
    }
    if (outputs.dup == INT_MAX) margins.dup = m_orig_margin;
    // Without a scored load nothing was tested against the demands, so the place is refused.
    return !fanout.empty();
}

// How much earlier than the latest input of today this one would arrive.
int KORA_LOC_EVAL::get_input_term(const KORA_EDGE& edge, const PLACE& place) const {
    // With a margin of -100, a worst input of -250 and 60 of added delay the term is 90. A
    // negative term means arriving later than today's latest input.
    return edge.margin - m_min_fanin_margin - get_fanin_delta(edge, place);
}

// All the given loads count for a move, but only those marked to go to the copy count for a
// duplicate.
void KORA_LOC_EVAL::add_output(const KORA_EDGE& edge, const PLACE& place, MARGINS& margins) const {
    const int margin = edge.margin - get_fanout_delta(edge, place);
    margins.move = std::min(margins.move, margin);
    if (edge.dup_load) margins.dup = std::min(margins.dup, margin);
}

// The smallest margins of the loads, were the driver's output as late as it is.
KORA_LOC_EVAL::MARGINS KORA_LOC_EVAL::compute_out_edge_delta(const PLACE& place) const {
    MARGINS margins;
    for (const KORA_EDGE& edge : get_scored_fanout()) add_output(edge, place, margins);
    return margins;
}

// The limit itself is included: with a limit of 100 and margins of -300, 50, 100 and 180, the
// first three are scored. The span points into m_fanout and must not be kept across a change of
// that list.
std::span<const KORA_LOC_EVAL::KORA_EDGE> KORA_LOC_EVAL::get_scored_fanout() const {
    if (!m_high_fanout) return m_fanout;
    int count =
        int(std::ranges::upper_bound(m_fanout, m_hf_margin_limit, {}, &KORA_EDGE::margin) - m_fanout.begin());
    if (s_kora_loc_eval_max_edge_eval > 0) count = std::min(count, s_kora_loc_eval_max_edge_eval);
    return std::span(m_fanout).first(count);
}

// One met demand is enough to keep a place alive. A kind that is not being looked for has no say.
bool KORA_LOC_EVAL::check_ok(const MARGINS& margins) const {
    return (!m_no_move && m_move_demand.is_met_by(margins.move)) ||
           (!m_no_dup && m_dup_demand.is_met_by(margins.dup));
}

// Compares prediction and timing after a solution was put in place, and only reports. An atom
// other than m_atom is taken for its copy.
void KORA_LOC_EVAL::check(CDB_ATOM_NODE* placed) const {
    m_tdb->update_timing_graph();
    const PLACE place = get_place(placed);
    const bool is_copy = placed != m_atom;
    const MARGINS outputs = compute_out_edge_delta(place);
    for (const KORA_EDGE& edge : m_fanin) {
        const int delta = get_fanin_delta(edge, place);
        const int margin =
            m_atom->is_ff() ? edge.margin - delta
                            : add_margins(get_input_term(edge, place), is_copy ? outputs.dup : outputs.move);
        // The inputs of a copy are pins of their own, so the real margin is read at the pin that
        // matches the original one.
        check_edge(m_design->get_equiv_iterm(placed, edge.iterm), delta, margin);
    }
    // For a LUT the loads are already part of the sums above; a register's loads must be checked
    // by themselves.
    if (!m_atom->is_ff()) return;
    for (const KORA_EDGE& edge : m_fanout) {
        // Loads that stay with the original do not feel where the copy lies.
        if (is_copy && !edge.dup_load) continue;
        const int delta = get_fanout_delta(edge, place);
        check_edge(edge.iterm, delta, edge.margin - delta);
    }
}

void KORA_LOC_EVAL::check_edge(CDB_ATOM_ITERM* iterm, int delta, int margin) const {
    TDB_NODE* node = iterm ? m_tdb->get_tdb_node_from_iterm(iterm) : nullptr;
    if (!node) return;
    const int real = m_tdb->get_node_min_margin(node, *m_wns_map, /*update=*/true);
    kora_msg_debug("CHECK %s delta-delay: %d  margin: %d  real: %d  edge: %s",
                   margin == real ? "OK" : "** Mismatch", delta, margin, real,
                   node->get_string_name(0).c_str());
}
