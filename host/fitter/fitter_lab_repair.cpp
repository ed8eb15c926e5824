/*
 * Lowers the lateness of cells by trying them in other LABs and keeping only moves that a timing
 * update confirms. The constructor must run before the LABs are filled, since its points and worst
 * slacks are the yardstick for run(). Each round lists late cells, forms their groups, ranks the
 * LABs around their points with model delays, and tries these in order, first as they are and then
 * with a rival taken out. The trials really change the shared LAB manager, so seats are put back
 * after each ranking and each refused move.
 */
#include "host/fitter/fitter_lab_repair.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitter_cells.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/lblk_cell.h"
#include "host/timing/pti.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdc.h"

namespace {

// These bound the work, however crowded the points were.
constexpr int MAX_ROUNDS = 20;
constexpr size_t MAX_CELLS_PER_ROUND = 500;
constexpr size_t MAX_RIVALS = 6;  // asked in one LAB
constexpr int REACH = 4;          // grid steps from a cell's point

// Twice this is 1073741822, so adding the input and output margins in predict_margin still fits an
// int.
constexpr int UNCONSTRAINED = INT_MAX / 4;  // a margin; sums of a few still fit

// The values with the lowest keys, at most so many, in that order. Equal ones keep theirs.
template <typename VALUE>
std::vector<VALUE> get_lowest(std::vector<std::pair<int, VALUE>> keyed, size_t most) {
    // Stability matters to rank_labs: LABs with equal predictions stay in order of distance.
    std::ranges::stable_sort(keyed, {}, &std::pair<int, VALUE>::first);
    std::vector<VALUE> values;
    for (size_t i = 0; i < std::min(keyed.size(), most); ++i) values.push_back(std::move(keyed[i].second));
    return values;
}

int get_worst_slack(const TDC_TIMES& times) {
    int worst = INT_MAX;
    for (const auto& [pair, slack] : times.get_worst_slacks()) worst = std::min(worst, slack);
    return worst;
}

// What the connection would lose with the delay that the model gives it now.
int get_added_delay(const TDB_EDGE& edge) {
    // Positive means slower: a model delay of 700 against a stored 500 gives 200, which
    // predict_margin subtracts from the margin.
    const PTI_DEM& model = *PTI_DEM::get_instance(nullptr, 0);
    return model.get_connection_delay(edge.get_src_oterm(), edge.get_dst_iterm()) - edge.get_max_delay();
}

}  // namespace

FITTER_LAB_REPAIR::FITTER_LAB_REPAIR(const FITCC_DESIGN& design, FITTER_LABMGR& lab_mgr,
                                     TDC_ACCESSORIES& timing)
    : m_design(design),
      m_lab_mgr(lab_mgr),
      m_netlist(timing.get_atom_netlist()),
      m_graph(*timing.get_tdb_netlist()),
      m_times(timing.get_times()) {
    m_points.save(m_netlist);
    m_times.full_update();
    m_worst_slacks = m_times.get_worst_slacks();
}

void FITTER_LAB_REPAIR::run() {
    // The slacks noted by the constructor belong to the time before the filling, so the new delays
    // must be worked in before margins are read.
    m_times.full_update();
    bool has_gained = true;
    for (int round = 0; round < MAX_ROUNDS && has_gained; ++round) {
        has_gained = false;
        // The list is made once a round, but groups are formed at each cell's turn, because
        // earlier moves may have changed its seat. The |= never skips a call, so one gain doesn't
        // end the round.
        for (CDB_ATOM_NODE* cell : find_late_cells()) has_gained |= improve(get_group(cell));
    }
}

std::vector<CDB_ATOM_NODE*> FITTER_LAB_REPAIR::find_late_cells() const {
    std::vector<std::pair<int, CDB_ATOM_NODE*>> late;
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        const auto [x, y] = m_points.get(atom);
        // A cell that sits in the LAB at its own point was not pushed aside, so there is nothing
        // to win back.
        if (x < 0 || m_lab_mgr.fetch_lab_id_at_location(x, y, 0) == get_lab(atom)) continue;
        const int margin = get_margin(atom);
        if (margin < 0 && !get_group(atom).empty()) late.emplace_back(margin, atom);
    }
    return get_lowest(std::move(late), MAX_CELLS_PER_ROUND);
}

bool FITTER_LAB_REPAIR::improve(const GROUP& group) {
    // Read anew, as an earlier move in the round may already have made this group punctual.
    const int margin = get_margin(group);
    if (margin >= 0) return false;
    for (const int lab : rank_labs(group, get_labs_in_reach(group), margin)) {
        if (try_move(group, lab, {}, margin)) return true;
        for (const GROUP& rival : get_rivals(group, lab, margin)) {
            if (try_move(group, lab, rival, margin)) return true;
        }
    }
    return false;
}

// Only paths through the moved cells change, and the worst of them gains: moves can't go in circles.
bool FITTER_LAB_REPAIR::try_move(const GROUP& group, int lab, const GROUP& rival, int margin) {
    GROUP cells = group;
    cells.insert(cells.end(), rival.begin(), rival.end());
    // Read before the seats are vacated: this LAB is checked again later and is a candidate home
    // for the rival.
    const int old_lab = get_lab(group.front());
    const FITTER_SEATS seats(m_lab_mgr, cells);
    // Both groups leave before either is seated, so that each can use the room of the other.
    seats.vacate();
    // The LAB that is left is checked too: it may need one more line, for the signal of the cell that went.
    const bool is_legal = fitter_add_to_lab(m_lab_mgr, lab, group) &&
                          (rival.empty() || seat_rival(rival, old_lab, margin)) &&
                          fitter_add_to_lab(m_lab_mgr, old_lab, FITTER_CELLS());
    if (!is_legal) {
        seats.restore();
        return false;
    }
    const int worst_slack = get_worst_slack(m_times);  // is not given away for clocks with more to spare
    // Until this call m_times holds the slacks from before the move, which is why the worst slack
    // is taken first.
    update_timing(cells);
    // The margin covers group and rival together. From -300, a group at -100 and a rival at -250
    // give -250, which is kept if the overall worst slack hasn't fallen; a rival at -300 would
    // undo the move.
    if (get_margin(cells) > margin && get_worst_slack(m_times) >= worst_slack) return true;
    // Seats come first, because update_timing takes points and delays from the LABs the cells are
    // in at that moment.
    seats.restore();
    update_timing(cells);
    return false;
}

bool FITTER_LAB_REPAIR::seat_rival(const GROUP& rival, int vacated_lab, int margin) {
    std::vector<int> labs = get_labs_in_reach(rival);
    // The vacated LAB may lie beyond the rival's own reach. It goes last, so a nearer LAB wins
    // when predictions are equal.
    if (std::ranges::count(labs, vacated_lab) == 0) labs.push_back(vacated_lab);
    return std::ranges::any_of(rank_labs(rival, labs, margin),
                               [&](int lab) { return fitter_add_to_lab(m_lab_mgr, lab, rival); });
}

std::vector<int> FITTER_LAB_REPAIR::get_labs_in_reach(const GROUP& group) const {
    const auto [x, y] = m_points.get(group.front());
    std::vector<int> labs;
    // The callback accepts no point, so the search goes through the whole reach instead of ending
    // at the first LAB.
    fitter_find_point_around(int(std::lround(x)), int(std::lround(y)), REACH, [&](int to_x, int to_y) {
        const int lab = m_lab_mgr.fetch_lab_id_at_location(float(to_x), float(to_y), 0);
        if (lab != -1) labs.push_back(lab);
        return false;
    });
    return labs;
}

std::vector<int> FITTER_LAB_REPAIR::rank_labs(const GROUP& group, const std::vector<int>& labs, int margin) {
    const FITTER_SEATS seats(m_lab_mgr, group);
    std::vector<std::pair<int, int>> ranked;
    for (const int lab : labs) {
        if (!may_be_in(group, lab)) continue;
        // As members without slots they have the delays of that LAB, whether it has room or not.
        for (CDB_ATOM_NODE* cell : group) m_lab_mgr.add_atom_to_slot(cell, lab, -1, -1);
        int predicted = 0;  // all LABs that are not late are equally good, so the nearest wins
        for (const CDB_ATOM_NODE* cell : group) predicted = std::min(predicted, predict_margin(cell, group));
        // With a margin of -300, predictions of -50, 120, 400 and -350 become -50, 0, 0 and -350.
        // The two zeros come first in their given order, then -50; -350 is dropped.
        if (predicted > margin) ranked.emplace_back(-predicted, lab);
    }
    seats.restore();
    return get_lowest(std::move(ranked), labs.size());
}

bool FITTER_LAB_REPAIR::may_be_in(const GROUP& group, int lab) const {
    float x, y;
    // The LAB must have a location, as x and y are set only then.
    m_lab_mgr.get_lab_location(lab, &x, &y, nullptr);
    return std::ranges::all_of(
        group, [&](auto* cell) { return m_design.may_be_at(int(cell->get_id()), int(x), int(y)); });
}

std::vector<FITTER_LAB_REPAIR::GROUP> FITTER_LAB_REPAIR::get_rivals(const GROUP& group, int lab,
                                                                    int margin) const {
    std::vector<std::pair<int, GROUP>> rivals;
    for (CDB_ATOM_NODE* cell : m_lab_mgr.get_lab_slots(lab)) {
        // A register is no use as a rival to a group without registers, whose last cell is then
        // the LUT itself.
        if (!cell || cell == group.front() || (cell->is_ff() && !group.back()->is_ff())) continue;
        GROUP rival = get_group(cell);
        // A group is counted once, at its first cell; its registers are passed over here.
        if (rival.empty() || rival.front() != cell) continue;
        const int rival_margin = get_margin(rival);
        // At a margin of -300, rivals at -100 and 500 qualify and 500 is asked first; one at -400
        // is itself worse off.
        if (rival_margin > margin) rivals.emplace_back(-rival_margin, std::move(rival));
    }
    return get_lowest(std::move(rivals), MAX_RIVALS);
}

// The cell must have a slot, since the slot is used as an index. Whichever member is asked for,
// the result is the same group with the LUT in front: the first loop goes from a register to its
// LUT, the second collects the registers of that LUT. A register without a dedicated path stays
// alone.
FITTER_LAB_REPAIR::GROUP FITTER_LAB_REPAIR::get_group(CDB_ATOM_NODE* cell) const {
    int slot;
    const int lab = m_lab_mgr.find_atom(cell, &slot);
    const LBLK_ALE ale(&m_lab_mgr.get_lab_slots(lab)[slot - slot % LBLK_FRAGS_PER_ALE]);
    const std::vector<CDB_ATOM_ITERM*> dedicated = ale.get_dedicated_connections();
    const auto get_lut = [](const CDB_ATOM_ITERM* data) {
        return lblk_get_packing_source(data)->get_my_node();
    };

    GROUP group = {cell};
    for (const CDB_ATOM_ITERM* data : dedicated) {
        if (data->get_my_node() == cell) group = {get_lut(data)};
    }
    for (const CDB_ATOM_ITERM* data : dedicated) {
        if (get_lut(data) == group.front()) group.push_back(data->get_my_node());
    }
    return fitter_stays_in_lab(group.front()) ? GROUP() : group;
}

int FITTER_LAB_REPAIR::get_margin(unsigned node) const {
    int margin = UNCONSTRAINED;
    m_times.for_each_slack(node, [&](TDC_TIMES::PAIR pair, int slack) {
        // A slack of -700 where the worst was -500 gives -200, and -400 gives 100. A pair that was
        // unknown before the filling makes at() throw.
        margin = std::min(margin, slack - m_worst_slacks.at(pair));
    });
    return margin;
}

int FITTER_LAB_REPAIR::get_margin(const CDB_ATOM_NODE* cell) const {
    int margin = UNCONSTRAINED;
    for (const unsigned node : m_graph.get_cell_from_atom_node_id(cell->get_id())->get_node_ids())
        margin = std::min(margin, get_margin(node));
    return margin;
}

int FITTER_LAB_REPAIR::get_margin(const GROUP& group) const {
    int margin = UNCONSTRAINED;
    for (const CDB_ATOM_NODE* cell : group) margin = std::min(margin, get_margin(cell));
    return margin;
}

int FITTER_LAB_REPAIR::predict_margin(const CDB_ATOM_NODE* cell, const GROUP& group) const {
    // Paths through the group's LUT change at its other connections too: they count there.
    const auto is_its_lut = [&](const TDB_NODE* node) {
        return cell != group.front() && node->get_cell()->get_atom() == group.front();
    };
    const auto get_worst = [&](TDB_EDGE_ITER edges) {
        int worst = UNCONSTRAINED;
        for (; edges; ++edges) {
            if (is_its_lut((*edges)->get_src_node()) || is_its_lut((*edges)->get_dst_node())) continue;
            const int margin = get_margin((*edges)->get_dst_node_id());
            // Unconstrained ends are left out, or subtracting a delay would make them look like
            // ordinary margins.
            if (margin != UNCONSTRAINED) worst = std::min(worst, margin - get_added_delay(**edges));
        }
        return worst;
    };
    // For a LUT both changes add up. With a margin of -300, inputs that gain 100 give -200 and
    // outputs that lose 40 give -340; -200 - 340 + 300 is -240, which is -300 + 100 - 40.
    int inputs = UNCONSTRAINED, outputs = UNCONSTRAINED;
    for (const unsigned id : m_graph.get_cell_from_atom_node_id(cell->get_id())->get_node_ids()) {
        const TDB_NODE& node = *m_graph.get_node(id);
        if (node.is_input()) inputs = std::min(inputs, get_worst(node.begin_fanin()));
        if (node.is_output()) outputs = std::min(outputs, get_worst(node.begin_fanout()));
    }
    // Paths end at a register; one through a LUT loses on both sides.
    return cell->is_ff() ? std::min(inputs, outputs) : inputs + outputs - get_margin(cell);
}

// All the cells must be in their final LABs already, because connections between two of them
// depend on both ends.
void FITTER_LAB_REPAIR::update_timing(const GROUP& cells) {
    TDB_BUILDER builder(m_graph);
    for (CDB_ATOM_NODE* cell : cells) {
        float x, y;
        m_lab_mgr.get_lab_location(get_lab(cell), &x, &y, nullptr);
        cell->set_placement(x, y);
        const TDB_NETLIST_CELL& timed = *m_graph.get_cell_from_atom_node_id(cell->get_id());
        builder.set_input_delays(timed);
        builder.set_output_delays(timed);
    }
    m_times.full_update();
}

int FITTER_LAB_REPAIR::get_lab(const CDB_ATOM_NODE* cell) const {
    int slot;
    return m_lab_mgr.find_atom(cell, &slot);
}
