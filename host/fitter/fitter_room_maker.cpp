/*
 * Places cells by forcing them into LABs and letting the displaced ones queue up for a place of
 * their own. For each waiting cell, find_lab tries LABs around its point, undoing each trial, and
 * place then repeats the cheapest trial for good. A LAB's price rises whenever somebody has to
 * leave it, so later cells are steered elsewhere. The shared count of tries bounds the work, and
 * the flocks kept for each LAB stay valid only while its members are the same.
 */
#include "host/fitter/fitter_room_maker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <limits>

#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitter_labmgr.h"

namespace {

// Prices, in registers that have to leave.
constexpr double LUT = 4;  // one that has to leave: an ALE has room for four registers, and often for one LUT
// Ten steps weigh as much as one register that has to leave, and forty as much as a LUT.
constexpr double STEP = 0.1;   // to the next grid point
constexpr double FORCE = 0.3;  // added to a LAB's price by each cell that forces its way in

// How often a cell is tried in a LAB. This ends the search on a device that is far too full: within a minute if it
// is large, at once if it is small.
constexpr size_t MAX_TRIES = 1000000;
// 1000 cells get 10000 + 1000 * 200 = 210000 tries; from 4950 cells on, MAX_TRIES is the limit.
constexpr size_t MIN_TRIES = 10000;
constexpr size_t TRIES_PER_CELL = 200;
constexpr size_t MAX_TRIES_PER_TURN = 100;

constexpr double NO_LIMIT = std::numeric_limits<double>::infinity();

// Three registers and one LUT cost 3 * 1 + 4 = 7.
double get_price(FITTER_CELLS leaving) {
    double price = 0;
    for (const CDB_ATOM_NODE* cell : leaving) price += cell->is_ff() ? 1 : LUT;
    return price;
}

}  // namespace

FITTER_ROOM_MAKER::FITTER_ROOM_MAKER(const FITCC_DEVICE& device, const FITCC_DESIGN& design,
                                     FITTER_LABMGR& lab_mgr)
    : m_device(device), m_design(design), m_lab_mgr(lab_mgr), m_labs(lab_mgr.num_labs()) {}

void FITTER_ROOM_MAKER::place(FITTER_CELLS cells) {
    const size_t max_tries = std::min(MIN_TRIES + cells.size() * TRIES_PER_CELL, MAX_TRIES);
    std::deque<CDB_ATOM_NODE*> waiting(cells.begin(), cells.end());
    // m_tries isn't reset between calls, so repeated calls on one object share their tries.
    while (!waiting.empty() && m_tries < max_tries) {
        CDB_ATOM_NODE* cell = waiting.front();
        waiting.pop_front();
        const int lab = find_lab(cell);
        // The cell isn't queued again and stays without a LAB.
        if (lab == -1) continue;
        // find_lab had this same trial succeed and then put the LAB back, so the repeat is
        // expected to give a value. Without a limit, price can't end it.
        const CELLS leaving = *force_in(cell, lab, NO_LIMIT);
        // The members have changed, so the next get_flocks must read the slots again.
        m_labs[lab].flocks.reset();
        if (!leaving.empty()) m_labs[lab].price += FORCE;
        waiting.insert(waiting.end(), leaving.begin(), leaving.end());
    }
}

int FITTER_ROOM_MAKER::find_lab(CDB_ATOM_NODE* cell) {
    const LBLK_CELL read(cell);
    int x = int(std::lround(cell->get_x())), y = int(std::lround(cell->get_y()));
    int reach_x = m_device.get_nx(), reach_y = m_device.get_ny();
    // A confined cell looks no further than its region, or each turn would take it across the device.
    if (const auto box = m_design.get_atom_location_constraint(int(cell->get_id())).get_bounds()) {
        // With a region from x = 10 to 14, a cell that wants x = 20 starts at 14 and has a reach
        // of 4 in x.
        x = std::max(std::min(x, box->x2), box->x1);
        y = std::max(std::min(y, box->y2), box->y1);
        reach_x = std::min(reach_x, box->x2 - box->x1);
        reach_y = std::min(reach_y, box->y2 - box->y1);
    }
    const size_t last_try = m_tries + MAX_TRIES_PER_TURN;
    int best = -1;
    double lowest = NO_LIMIT;
    fitter_find_point_around(x, y, reach_x + reach_y, [&](int to_x, int to_y) {
        const double way = STEP * (std::abs(to_x - x) + std::abs(to_y - y));
        // True ends the search, which relies on points coming nearest first. Once a LAB costs 1,
        // nothing ten steps away can be cheaper. When the turn's tries are used up, the best LAB
        // so far is still answered.
        if (way >= lowest || m_tries == last_try) return true;
        const int lab = m_lab_mgr.fetch_lab_id_at_location(float(to_x), float(to_y), 0);
        if (lab == -1 || !m_design.may_be_at(int(cell->get_id()), to_x, to_y)) return false;
        const double price = way + m_labs[lab].price;
        // The cheap bounds come first, since a real trial takes the LAB apart. Neither counts as a
        // try.
        if (price >= lowest || price + count_in_the_way(read, lab) >= lowest) return false;

        ++m_tries;
        const FITTER_SEATS seats(m_lab_mgr, m_lab_mgr.get_lab_slots(lab));
        // The limit is what is left below the best price, so a LAB that is found here is cheaper
        // than the last one.
        if (const std::optional<CELLS> leaving = force_in(cell, lab, lowest - price)) {
            lowest = price + get_price(*leaving);
            best = lab;
        }
        // Needed after success and failure alike, as force_in changes the LAB either way. It also
        // keeps the stored flocks true.
        m_lab_mgr.remove_atom_from_lab(cell);
        seats.restore();
        return false;
    });
    return best;
}

std::optional<FITTER_ROOM_MAKER::CELLS> FITTER_ROOM_MAKER::force_in(CDB_ATOM_NODE* cell, int lab,
                                                                    double too_dear) {
    // The plain case: the cell fits beside all members and nobody leaves.
    if (fitter_add_to_lab(m_lab_mgr, lab, FITTER_CELLS(&cell, 1))) return CELLS();
    // Must come before the removal below, because the flocks are read from the occupied slots.
    const std::vector<FLOCK>& flocks = get_flocks(lab);
    CELLS luts;
    // Walks a copy, since the LAB's slot list is live and changes with each removal.
    for (CDB_ATOM_NODE* atom : CELLS(m_lab_mgr.get_lab_slots(lab))) {
        if (!atom || fitter_stays_in_lab(atom)) continue;
        if (!atom->is_ff()) luts.push_back(atom);
        m_lab_mgr.remove_atom_from_lab(atom);
    }
    // Not even the members that must stay leave room for the cell, so no price would help.
    if (!fitter_add_to_lab(m_lab_mgr, lab, FITTER_CELLS(&cell, 1))) return std::nullopt;
    CELLS leaving;
    add_most(luts, lab, too_dear, leaving);
    // Largest flock first: the small ones come back last and are the likeliest to find no room.
    for (const FLOCK& flock : flocks) add_most(flock.registers, lab, too_dear, leaving);
    if (get_price(leaving) >= too_dear) return std::nullopt;
    return leaving;
}

// Tries the whole group at once and halves it on refusal, so five cells are split into two and
// three, down to single ones that must leave. Once the price reaches the limit it stops without
// listing the rest; force_in then discards the incomplete list.
void FITTER_ROOM_MAKER::add_most(FITTER_CELLS cells, int lab, double too_dear, CELLS& leaving) {
    if (cells.empty() || get_price(leaving) >= too_dear || fitter_add_to_lab(m_lab_mgr, lab, cells)) return;
    if (cells.size() == 1) {
        leaving.push_back(cells.front());
        return;
    }
    add_most(cells.first(cells.size() / 2), lab, too_dear, leaving);
    add_most(cells.subspan(cells.size() / 2), lab, too_dear, leaving);
}

int FITTER_ROOM_MAKER::count_in_the_way(const LBLK_CELL& cell, int lab) {
    const std::vector<FLOCK>& flocks = get_flocks(lab);
    if (cell.kind != LBLK_CELL::REGISTER || flocks.size() < LBLK_CLOCK_ENABLES_PER_LAB) return 0;
    const auto is_equal = [&](const FLOCK& flock) {
        return flock.clock == cell.clock && flock.enable == cell.enable;
    };
    // When all clock and enable pairs are taken and none is the cell's, a whole flock must go. The
    // last is the smallest, so its size is a lower bound.
    return std::ranges::any_of(flocks, is_equal) ? 0 : int(flocks.back().registers.size());
}

const std::vector<FITTER_ROOM_MAKER::FLOCK>& FITTER_ROOM_MAKER::get_flocks(int lab) {
    std::optional<std::vector<FLOCK>>& flocks = m_labs[lab].flocks;
    if (flocks) return *flocks;
    flocks.emplace();
    for (CDB_ATOM_NODE* atom : m_lab_mgr.get_lab_slots(lab)) {
        if (!atom || !atom->is_ff()) continue;
        const LBLK_CELL cell(atom);
        const auto flock = std::ranges::find_if(*flocks, [&](const FLOCK& flock) {
            return flock.clock == cell.clock && flock.enable == cell.enable;
        });
        if (flock == flocks->end())
            flocks->push_back({cell.clock, cell.enable, {atom}});
        else
            flock->registers.push_back(atom);
    }
    // Stable, so flocks of equal size keep their slot order and a repeated trial treats them
    // alike.
    std::ranges::stable_sort(*flocks, std::greater(),
                             [](const FLOCK& flock) { return flock.registers.size(); });
    return *flocks;
}
