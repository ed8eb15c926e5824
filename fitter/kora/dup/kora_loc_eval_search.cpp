// The search over all places, for a driver alone or with its packing partner.
#include <algorithm>
#include <unordered_set>

#include "fitter/kora/dup/kora_cluster_gen.h"
#include "fitter/kora/dup/kora_loc_gen.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_loc_eval.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_atom_netlist.h"

void KORA_LOC_EVAL::eval_locs(CDB_ATOM_ITERM* crit, const std::vector<CDB_ATOM_ITERM*>* dup_loads, int mode,
                              const SKIP_LABS* skip_labs) {
    // record() numbers the solutions by the size of this list, and find_best() scans all of it, so
    // results of an earlier search must not linger.
    kora_require(m_best.empty(), "m_best.empty()");
    if (!m_design->ok_move(m_atom) || !choose_kinds(dup_loads, mode)) return;
    // An atom in a LAB is tried at other LABs. One without is tried at single grid points, which
    // need the critical load to span their box.
    if (m_design->GetAtomClusterID(m_atom, nullptr, nullptr) != -1) {
        eval_labs(nullptr, skip_labs);
        return;
    }
    if (!crit) return;
    KORA_LOC_GEN points(m_driver, crit);
    for (PLACE place; points.next_loc(&place.x, &place.y);) {
        // The places of the load and the sources are offered wherever they lie.
        if (kora_may_be_at(m_atom, {place.x, place.y})) eval(place, nullptr);
    }
}

// Whether to look for moves, for copies or for both. False: for neither.
bool KORA_LOC_EVAL::choose_kinds(const std::vector<CDB_ATOM_ITERM*>* dup_loads, int mode) {
    // Only a true part of the loads makes a copy worthwhile. If three loads have margins and all
    // three would go to the copy, that is no split.
    const bool splits_loads = dup_loads && !dup_loads->empty() && dup_loads->size() < m_fanout.size();
    if (mode == KORA_MOVE_ONLY || !splits_loads) m_no_dup = true;
    // m_no_dup may already be set by the constructor. With only copies asked for, nothing is then
    // left to search.
    if (m_no_dup) return mode != KORA_DUP_ONLY;
    m_no_move = mode == KORA_DUP_ONLY;
    process_dup_loads(*dup_loads);
    return true;
}

void KORA_LOC_EVAL::process_dup_loads(const std::vector<CDB_ATOM_ITERM*>& dup_loads) {
    const std::unordered_set<const CDB_ATOM_ITERM*> loads(dup_loads.begin(), dup_loads.end());
    // The flag is written for every edge, also to false, so marks from before do not survive.
    for (KORA_EDGE& edge : m_fanout) edge.dup_load = loads.contains(edge.iterm);
}

// Outwards from the driver, past all boxes in which no place could be recorded.
void KORA_LOC_EVAL::eval_labs(const KORA_LOC_EVAL* partner, const SKIP_LABS* skip_labs) {
    const auto is_of_use = [this, partner](const KORA_CLUSTER_GEN::BOX& box) {
        if (m_tdb->has_fdi()) return true;  // delays set by hand need not grow with length
        MARGINS at_best;
        // The box is passed as a place with extents, so each connection is measured from the point
        // nearest to its far end. For x1 = 10 and x2 = 14, dx is 4. If even this best case misses
        // the demands, no LAB inside can meet them.
        return may_gain({.x = box.x1, .y = box.y1, .dx = box.x2 - box.x1, .dy = box.y2 - box.y1}, partner,
                        at_best);
    };
    KORA_CLUSTER_GEN labs(m_atom, partner ? partner->m_atom : nullptr, is_of_use);
    for (PLACE place; labs.next_loc(&place.x, &place.y, &place.lab);) {
        if (!skip_labs || !skip_labs->contains(place.lab)) eval(place, partner);
    }
}

// A pair is as good as the worse of the two.
bool KORA_LOC_EVAL::may_gain(const PLACE& place, const KORA_LOC_EVAL* partner, MARGINS& margins) const {
    // Only the partner's move margin is used, because eval_regpack_int() builds the partner
    // without copies.
    MARGINS other;
    if (!eval_loc(place, margins) || (partner && !partner->eval_loc(place, other))) return false;
    // Margins of 120 and 80 make the pair worth 80. The demands are then tested again, as each
    // atom alone may have passed.
    margins.move = std::min(margins.move, other.move);
    return check_ok(margins);
}

// may_gain() passes when either kind meets its demand, so record() tests each kind by itself once
// more.
void KORA_LOC_EVAL::eval(const PLACE& place, const KORA_LOC_EVAL* partner) {
    MARGINS margins;
    if (!may_gain(place, partner, margins)) return;
    if (!m_no_move) record(/*dup=*/false, place, margins.move);
    // A copy costs area, so it must beat the move.
    if (!m_no_dup && (m_no_move || margins.dup > margins.move)) record(/*dup=*/true, place, margins.dup);
}

void KORA_LOC_EVAL::record(bool dup, const PLACE& place, int margin) {
    DEMAND& demand = dup ? m_dup_demand : m_move_demand;
    if (!demand.is_met_by(margin)) return;
    // The last field is the position in the list, taken before the element is added.
    m_best.push_back({dup, place.lab, margin, place.x, place.y, int(m_best.size())});
    const bool is_best = demand.note(margin, m_max_count);
    if (!is_best || !m_verbose) return;
    kora_msg_debug(
        dup ? "NEW BEST DUP [%d,%d] cl: %d  margin: %+d" : "NEW BEST MOVE [%d,%d] cl: %d  margin: %+d",
        place.x, place.y, place.lab, margin);
}

// Keeps at most max_count margins, but no fewer than one. Once there are max_count, the top one
// becomes the new m_margin: with a count of 3, the first two solutions leave it alone and the
// third sets it. Returns whether this margin beats all earlier ones.
bool KORA_LOC_EVAL::DEMAND::note(int margin, int max_count) {
    m_top_margins.push(margin);
    if (int(m_top_margins.size()) > std::max(max_count, 1)) m_top_margins.pop();
    if (int(m_top_margins.size()) >= max_count) m_margin = m_top_margins.top();
    if (margin <= m_best) return false;
    m_best = margin;
    return true;
}

// Among equal margins the one found first wins. The pointer leads into m_best and dies when a pair
// search clears that list.
const KORA_LOC_SOLN* KORA_LOC_EVAL::find_best(bool dup) const {
    if (dup ? m_no_dup : m_no_move) return nullptr;
    const KORA_LOC_SOLN* best = nullptr;
    for (const KORA_LOC_SOLN& loc : m_best) {
        if (loc.dup == dup && (!best || loc.margin > best->margin)) best = &loc;
    }
    return best;
}

void KORA_LOC_EVAL::eval_regpack(CDB_ATOM_OTERM* lut_oterm, CDB_ATOM_ITERM* ff_iterm,
                                 const SKIP_LABS* skip_labs) {
    // Here the driver must be the register that the link enters. In eval_regpack2() the driver is
    // the LUT, and the register is the partner.
    kora_require(m_no_move || ff_iterm->get_my_node() == m_atom, "ff_iterm->get_my_node() == m_atom");
    eval_regpack_int(lut_oterm, ff_iterm, skip_labs);
}

void KORA_LOC_EVAL::eval_regpack2(CDB_ATOM_OTERM* ff_oterm, CDB_ATOM_ITERM* ff_iterm,
                                  const SKIP_LABS* skip_labs) {
    eval_regpack_int(ff_oterm, ff_iterm, skip_labs);
}

void KORA_LOC_EVAL::eval_regpack_int(CDB_ATOM_OTERM* partner_oterm, CDB_ATOM_ITERM* link,
                                     const SKIP_LABS* skip_labs) {
    if (m_no_move) return;
    // Drops the results for the driver alone, copies included. The caller must have used them by
    // now.
    m_best.clear();
    if (!m_design->ok_move(m_atom) || !m_design->ok_move(partner_oterm->get_my_node())) return;

    KORA_LOC_EVAL partner(partner_oterm, *m_wns_map, /*no_dup=*/true, /*verbose=*/false);
    // The partner is measured against this driver's margin and not its own, so that both halves
    // face the same bar.
    partner.set_orig_margin(m_orig_margin);
    m_no_dup = true;
    // A fresh demand is needed because the search for the driver alone may have raised the old
    // one, with solutions that are now gone.
    m_move_demand = DEMAND(m_orig_margin);
    // Marked on both sides before the search, since the link keeps its delay wherever the pair
    // goes.
    fix_edge(link);
    partner.fix_edge(link);
    eval_labs(&partner, skip_labs);
}

// The link enters the register and leaves the LUT.
void KORA_LOC_EVAL::fix_edge(const CDB_ATOM_ITERM* link) {
    // Both evaluators get the same link, but find it in different lists. A link without a
    // constraint is in neither, and then nothing is marked.
    for (KORA_EDGE& edge : m_atom->is_ff() ? m_fanin : m_fanout) {
        if (edge.iterm == link) edge.fixed = true;
    }
}
