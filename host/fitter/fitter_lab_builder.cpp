/*
 * Gives each cell a LAB, working outward from the point where the placer put it. build ranks the
 * cells by slack, place_cells runs the steps from LUTRAM down to single cells, and the steps
 * search with find_lab. There may_take sorts out hopeless LABs cheaply before fitter_add_to_lab
 * asks the checker, whose answer counts. The LAB manager holds the real contents; m_labs and
 * m_full_offsets are a summary that speeds up the search and must follow each cell that the steps
 * add. What remains goes to the room maker, and only finish writes points.
 */
#include "host/fitter/fitter_lab_builder.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <map>
#include <tuple>
#include <utility>

#include "host/atoms/cut.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_room_maker.h"
#include "host/fitter/lblk_cell.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

namespace {

// How often a LAB is asked in vain: keeps the time for a crowded device to seconds, and costs a small one nothing.
constexpr int MIN_REFUSALS = 20;
constexpr int REFUSALS_OF_ALL_LABS = 200000;

constexpr int UNCONFINED = INT_MAX;  // the choice of a cell without constraints

bool is_at_same_point(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) {
    return a->get_x() == b->get_x() && a->get_y() == b->get_y();
}

// The LUT that takes the carry of this one, or null. Following carries alone gives each cell one
// predecessor, so no walk can meet a cell twice.
CDB_ATOM_NODE* get_next_in_chain(const CDB_ATOM_NODE* lut) {
    const CDB_ATOM_OTERM* carry = lut->get_output_term_by_type(DB_COUT);
    // Only the first load of the carry is looked at; if it is not a carry input, the chain ends
    // here.
    const CDB_ATOM_ITERM* load = carry ? carry->get_first_fanout(CDB_TRAVERSE::FLAT) : nullptr;
    return load && load->get_port_type() == DB_CIN ? load->get_my_node() : nullptr;
}

// A lone arithmetic LUT whose carry input has no source also counts, as a chain of one.
bool starts_chain(const CDB_ATOM_NODE* lut) {
    if (!lut->is_lcell_comb() || !CUT_LCELL_UTIL::is_arithmetic(lut)) return false;
    const CDB_ATOM_ITERM* carry = lut->get_input_term_by_type(DB_CIN);
    return !carry || !carry->get_source(CDB_TRAVERSE::FLAT);
}

// The registers, two at most, that the placer put at the point of the LUT which feeds them.
std::vector<CDB_ATOM_NODE*> get_packed_registers(const CDB_ATOM_NODE* lut) {
    std::vector<CDB_ATOM_NODE*> registers;
    for (CDB_ATOM_OTERM* output : lut->oterms()) {
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::LOCAL)) {
            if (lblk_get_packing_source(load) != output || !is_at_same_point(lut, load->get_my_node()))
                continue;
            registers.push_back(load->get_my_node());
            if (registers.size() == 2) return registers;
        }
    }
    return registers;
}

// The worst slack of all paths through the cell; INT_MAX without any.
int get_slack(const CDB_ATOM_NODE* atom, const TDC_ACCESSORIES& timing) {
    int worst = INT_MAX;
    const TDB_NETLIST_CELL* cell = timing.get_tdb_netlist()->get_cell_from_atom_node_id(atom->get_id());
    // A cell that the timing netlist doesn't know keeps INT_MAX and so ranks behind those with a
    // path.
    if (!cell) return worst;
    for (const unsigned node : cell->get_node_ids())
        worst = std::min(worst, timing.get_times().get_worst_slack(node));
    return worst;
}

// Most critical first. Returns the number of cells that lose slack which they can't spare when they are
// pushed aside.
size_t sort_by_slack(std::vector<CDB_ATOM_NODE*>& cells) {
    constexpr int SLACK_TO_SPARE = 400;  // above the worst; about what leaving one's LAB costs
    TDC_ACCESSORIES* timing = tdc_get_accessories();
    if (!timing || cells.empty()) return 0;
    timing->get_times().full_update();
    std::vector<std::pair<int, CDB_ATOM_NODE*>> ranked;
    for (CDB_ATOM_NODE* atom : cells) ranked.emplace_back(get_slack(atom, *timing), atom);
    // Stable, so cells of equal slack keep the order of the netlist and the result is repeatable.
    std::ranges::stable_sort(ranked, {}, [](const auto& entry) { return entry.first; });
    std::ranges::transform(ranked, cells.begin(), [](const auto& entry) { return entry.second; });
    // With a worst slack of -1000 the limit is -600, and cells from -1000 to -601 count as
    // critical. The sum is a long long because the worst is INT_MAX when no cell has a path, and
    // adding to that would overflow an int.
    const long long limit = (long long)(ranked.front().first) + SLACK_TO_SPARE;
    return std::ranges::count_if(ranked, [limit](const auto& entry) { return entry.first < limit; });
}

}  // namespace

FITTER_LAB_BUILDER::FITTER_LAB_BUILDER(const FITCC_DEVICE& device, const FITCC_DESIGN& design,
                                       FITTER_LABMGR& lab_mgr)
    : m_device(device), m_design(design), m_lab_mgr(lab_mgr) {
    const int nx = device.get_nx();
    const int ny = device.get_ny();
    for (int x = 0; x < nx; ++x) {
        for (int y = 0; y < ny; ++y) {
            // The number is taken before the LAB is appended, so it is the index that the LAB gets
            // below. With ny = 10 the point (2, 3) is entry 23.
            m_lab_at.push_back(device.is_lab(x, y) ? int(m_labs.size()) : -1);
            if (device.is_lab(x, y)) m_labs.push_back({x, y});
        }
    }
    // Wide enough to lead from one corner to the opposite one: nx = 3 and ny = 2 give 5 * 3 = 15
    // offsets. Many of them leave the grid from a given point, which find_lab checks.
    for (int x = 1 - nx; x < nx; ++x) {
        for (int y = 1 - ny; y < ny; ++y) m_offsets.emplace_back(x, y);
    }
    // Ordered by |x| + |y|, and by the pair itself among equals, so that the search order is
    // fixed: (0, 0), (-1, 0), (0, -1), (0, 1), (1, 0) and so on.
    std::sort(m_offsets.begin(), m_offsets.end(), [](auto a, auto b) {
        const int a_length = std::abs(a.first) + std::abs(a.second);
        const int b_length = std::abs(b.first) + std::abs(b.second);
        return std::tie(a_length, a) < std::tie(b_length, b);
    });
}

int FITTER_LAB_BUILDER::build(CDB_ATOM_NETLIST* netlist) {
    for (CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (fitter_belongs_in_lab(atom)) m_cells.push_back(atom);
    }
    // The span is formed before the sort, which is fine since the sort rewrites the elements in
    // place. The critical cells are then the first ones, and m_cells must not grow any more.
    const CELLS critical = CELLS(m_cells).first(sort_by_slack(m_cells));
    const int all_labs = int(m_labs.size());
    make_empty_labs();
    place_cells(m_cells, critical, all_labs);

    // Letting confined cells choose first pushes critical ones aside, so it is the second try.
    const auto is_shut_out = [&](auto* cell) { return !is_in_lab(cell) && get_choice(cell) != UNCONFINED; };
    if (std::ranges::any_of(m_cells, is_shut_out)) {
        make_empty_labs();
        place_confined_cells();
        // The steps skip cells that already have a LAB, so this pass fills in around the confined
        // ones.
        place_cells(m_cells, critical, all_labs);
    }
    make_room();
    return finish();
}

void FITTER_LAB_BUILDER::make_empty_labs() {
    m_lab_mgr.create_lab_database(int(m_labs.size()));
    for (int lab = 0; lab < int(m_labs.size()); ++lab) {
        // Keeps only the point; the free positions, has_lutram and refusals go back to their
        // defaults.
        m_labs[lab] = {m_labs[lab].x, m_labs[lab].y};
        m_lab_mgr.set_lab_location(lab, float(m_labs[lab].x), float(m_labs[lab].y), 0);
    }
    // These counts only ever grow during the search, so they must return to 0 once the LABs are
    // empty again.
    for (std::vector<int>& full_offsets : m_full_offsets) full_offsets.assign(m_lab_at.size(), 0);
}

void FITTER_LAB_BUILDER::place_confined_cells() {
    std::map<int, std::vector<CDB_ATOM_NODE*>> by_choice;
    for (CDB_ATOM_NODE* cell : m_cells) {
        // The first cell of a chain stands for all of it.
        int choice = get_choice(cell);
        // The chain's choice is the smallest among its cells: if only the third LUT is confined,
        // to 4 points, the first cell is filed under 4. So the chain is placed no later than any
        // of its cells would be on its own; otherwise such a LUT could take a LAB alone and break
        // the run.
        for (const CDB_ATOM_NODE* lut = starts_chain(cell) ? cell : nullptr; lut;
             lut = get_next_in_chain(lut))
            choice = std::min(choice, get_choice(lut));
        if (choice != UNCONFINED) by_choice[choice].push_back(cell);
    }
    for (const auto& [choice, cells] : by_choice) place_cells(cells, {}, choice);
}

void FITTER_LAB_BUILDER::place_cells(CELLS cells, CELLS critical, int choice) {
    // Fewer LABs to choose from means more patience with each: 1000 LABs allow 20 + 200 = 220
    // refusals, 4 LABs allow 50020. A choice of 0, from a box off the device, counts as 1 to avoid
    // a division by zero.
    m_max_refusals = MIN_REFUSALS + REFUSALS_OF_ALL_LABS / std::max(choice, 1);
    for (LAB& lab : m_labs) lab.refusals = 0;
    // LUTRAM needs one type of LAB and chains need positions in a row, so both go while the LABs
    // are emptiest.
    place_lutrams(cells);
    place_chains(cells);
    place_chain_registers(cells);
    // The critical cells have both steps to themselves first. The second round covers all cells
    // but passes over those that were placed.
    for (const CELLS candidates : {critical, cells}) {
        place_pairs(candidates);
        place_rest(candidates);
    }
}

void FITTER_LAB_BUILDER::place_lutrams(CELLS candidates) {
    std::vector<GROUP> groups;
    for (CDB_ATOM_NODE* atom : candidates) {
        if (atom->is_lutram() && !is_in_lab(atom)) groups.push_back({{atom}, atom->get_x(), atom->get_y()});
    }
    place_groups(groups);
}

void FITTER_LAB_BUILDER::place_chains(CELLS candidates) {
    for (CDB_ATOM_NODE* first : candidates) {
        if (!starts_chain(first) || is_in_lab(first)) continue;
        std::vector<CDB_ATOM_NODE*> run;
        for (CDB_ATOM_NODE* lut = first; lut; lut = get_next_in_chain(lut)) {
            run.push_back(lut);
            // The exchange hands over the full run and leaves an empty one to go on with. The
            // temporary lives until place_run returns, as long as its span is used.
            if (run.size() == LBLK_LUTS_PER_LAB) place_run(std::exchange(run, {}));
        }
        // Empty when the chain's length is a multiple of LBLK_LUTS_PER_LAB; place_run returns at
        // once then.
        place_run(run);
    }
}

// Looks for a LAB that takes the whole run on consecutive positions. If there is none, the run is
// halved, 5 LUTs into 2 and 3, and each half searches for itself. A single LUT that finds nothing
// stays for the later steps.
void FITTER_LAB_BUILDER::place_run(CELLS luts) {
    if (luts.empty()) return;
    const auto place_at = [luts](int half, LBLK_TX_ON_ATOMS& question) {
        for (CDB_ATOM_NODE* lut : luts) question.place(half++ * LBLK_FRAGS_PER_HALF, lut);
    };
    const auto place_in = [&](int lab) {
        const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr.get_lab_slots(lab);
        int free = 0;  // positions in a row
        for (int half = 0; half < LBLK_LUTS_PER_LAB; ++half) {
            // Counts the free positions that end at this one. For a run of 3, reaching half = 5
            // with three free means a start at 5 + 1 - 3 = 3. After a refusal the count goes on,
            // so the next try starts one position further.
            free = slots[half * LBLK_FRAGS_PER_HALF] ? 0 : free + 1;
            if (free < int(luts.size())) continue;
            LBLK_TX_ON_ATOMS question;
            place_at(half + 1 - int(luts.size()), question);
            if (!fitter_add_to_lab(m_lab_mgr, lab, question)) continue;
            // Needed here because the run doesn't go through add_to_lab, which otherwise does the
            // counting.
            note_taken(lab, luts);
            return true;
        }
        return false;
    };
    // A run that even an empty LAB can't take is not worth a search.
    LBLK_TX_ON_ATOMS alone;
    place_at(0, alone);
    const CDB_ATOM_NODE* middle = luts[luts.size() / 2];
    if (LBLK_LAB().apply(alone, FITTER_MAY_PLACE) &&
        find_lab(middle->get_x(), middle->get_y(), luts, place_in))
        return;
    if (luts.size() == 1) return;
    place_run(luts.first(luts.size() / 2));
    place_run(luts.subspan(luts.size() / 2));
}

void FITTER_LAB_BUILDER::place_chain_registers(CELLS candidates) {
    std::vector<GROUP> groups;
    for (CDB_ATOM_NODE* lut : candidates) {
        int slot;
        const int lab = lut->is_lcell_comb() ? m_lab_mgr.find_atom(lut, &slot) : -1;
        if (lab == -1) continue;
        // Points are not rewritten before finish, so this still compares the placer's points, even
        // though the LUT may have gone to a LAB elsewhere. The registers therefore aim at that LAB
        // and not at their own point.
        for (CDB_ATOM_NODE* ff : get_packed_registers(lut)) {
            if (!is_in_lab(ff)) groups.push_back({{ff}, float(m_labs[lab].x), float(m_labs[lab].y)});
        }
    }
    place_groups(groups);
}

void FITTER_LAB_BUILDER::place_pairs(CELLS candidates) {
    std::vector<GROUP> groups;
    for (CDB_ATOM_NODE* lut : candidates) {
        if (!lut->is_lcell_comb() || is_in_lab(lut)) continue;
        std::vector<CDB_ATOM_NODE*> cells = get_packed_registers(lut);
        std::erase_if(cells, [this](const CDB_ATOM_NODE* ff) { return is_in_lab(ff); });
        if (cells.empty()) continue;
        // The LUT must be in front: find_lab takes the kind of position to search for from the
        // first cell.
        cells.insert(cells.begin(), lut);
        groups.push_back({std::move(cells), lut->get_x(), lut->get_y()});
    }
    place_groups(groups);
}

// Also gives the members of a refused pair another chance, each by itself.
void FITTER_LAB_BUILDER::place_rest(CELLS candidates) {
    std::vector<GROUP> groups;
    for (CDB_ATOM_NODE* atom : candidates) {
        if (!is_in_lab(atom)) groups.push_back({{atom}, atom->get_x(), atom->get_y()});
    }
    place_groups(groups);
}

void FITTER_LAB_BUILDER::make_room() {
    std::vector<CDB_ATOM_NODE*> left_over;
    std::ranges::copy_if(m_cells, std::back_inserter(left_over),
                         [this](auto* cell) { return !is_in_lab(cell) && !cell->is_lutram(); });
    // The room maker works on the LAB manager and doesn't update m_labs, so find_lab must not be
    // used after this. LUTRAM is not passed on; any without a LAB appears in the count of finish.
    if (!left_over.empty()) FITTER_ROOM_MAKER(m_device, m_design, m_lab_mgr).place(left_over);
}

int FITTER_LAB_BUILDER::finish() {
    int without_lab = 0;
    for (CDB_ATOM_NODE* atom : m_cells) {
        int slot;
        // Asks the LAB manager, not m_labs, as the room maker may have changed who sits where.
        const int lab = m_lab_mgr.find_atom(atom, &slot);
        if (lab == -1) {
            ++without_lab;
            continue;
        }
        if (atom->is_lutram())
            m_device.get_place_info().place(atom, m_labs[lab].x, m_labs[lab].y, slot);
        else
            atom->set_placement(float(m_labs[lab].x), float(m_labs[lab].y));
    }
    return without_lab;
}

void FITTER_LAB_BUILDER::place_groups(const std::vector<GROUP>& groups) {
    // Most groups find room in the LAB nearest to them: one question for all that want into it.
    std::map<int, std::vector<const GROUP*>> by_lab;
    for (const GROUP& group : groups) {
        // This round only collects wishes and takes no positions, so a LAB may be wanted by more
        // groups than it can hold.
        find_lab(group.x, group.y, group.cells, [&](int lab) {
            by_lab[lab].push_back(&group);
            return true;
        });
    }
    std::vector<const GROUP*> left_over;
    for (const auto& [lab, wanting] : by_lab) place_in_lab(lab, wanting, left_over);
    std::ranges::sort(left_over);  // the order of `groups` again
    for (const GROUP* group : left_over) {
        // Now one group at a time and with real insertion, so each sees what the ones before it
        // took.
        find_lab(group->x, group->y, group->cells, [&](int lab) { return add_to_lab(lab, group->cells); });
    }
}

// Asks for all groups at once and halves them on a refusal. If only the third of four doesn't fit,
// the four are refused, the first two go in, the last two are refused, the third is left over and
// the fourth goes in. The front half is tried first, so earlier groups have precedence.
void FITTER_LAB_BUILDER::place_in_lab(int lab, std::span<const GROUP* const> groups,
                                      std::vector<const GROUP*>& left_over) {
    std::vector<CDB_ATOM_NODE*> cells;
    for (const GROUP* group : groups) cells.insert(cells.end(), group->cells.begin(), group->cells.end());
    if (may_take(lab, cells) && add_to_lab(lab, cells)) return;
    if (groups.size() == 1) {
        left_over.push_back(groups.front());
        return;
    }
    place_in_lab(lab, groups.first(groups.size() / 2), left_over);
    place_in_lab(lab, groups.subspan(groups.size() / 2), left_over);
}

template <typename ACCEPT>
bool FITTER_LAB_BUILDER::find_lab(float x, float y, CELLS cells, ACCEPT accept) {
    // Points may be fractional or off the grid: 3.6 becomes 4, and a negative one becomes 0.
    const int from_x = std::clamp(int(std::lround(x)), 0, m_device.get_nx() - 1);
    const int from_y = std::clamp(int(std::lround(y)), 0, m_device.get_ny() - 1);
    const KIND kind = cells.front()->is_ff() ? REGISTER_POSITION : LUT_POSITION;
    int& full_offsets = m_full_offsets[kind][from_x * m_device.get_ny() + from_y];
    for (int i = full_offsets; i < int(m_offsets.size()); ++i) {
        const int to_x = from_x + m_offsets[i].first;
        const int to_y = from_y + m_offsets[i].second;
        const int lab = m_device.is_on_grid(to_x, to_y) ? m_lab_at[to_x * m_device.get_ny() + to_y] : -1;
        if (lab == -1 || m_labs[lab].free[kind] == 0) {
            // Moves the start of later searches from this point past offsets that can't help any
            // more. It advances only while there is no gap: if offsets 0, 1 and 3 are full and 2
            // is not, it stops at 2. This holds because free positions are never given back before
            // make_empty_labs.
            if (i == full_offsets) ++full_offsets;
            continue;
        }
        // These LABs are passed over without moving the start, as they may still suit other cells.
        // A no from may_take is not counted as a refusal.
        if (m_labs[lab].refusals >= m_max_refusals || !may_take(lab, cells)) continue;
        if (accept(lab)) {
            m_labs[lab].refusals = 0;
            return true;
        }
        ++m_labs[lab].refusals;
    }
    return false;
}

// A yes is no promise, since the checker has rules beyond these counts. A no is final for these
// cells, because each of them must be allowed at the point and all must fit together: a LUT with
// two registers needs 1 and 2 free positions.
bool FITTER_LAB_BUILDER::may_take(int lab, CELLS cells) const {
    const LAB& to = m_labs[lab];
    int needed[2] = {};
    for (const CDB_ATOM_NODE* atom : cells) {
        ++needed[atom->is_ff() ? REGISTER_POSITION : LUT_POSITION];
        const bool needs_lutram = atom->is_lutram();
        if (needs_lutram && m_device.get_physical_location_type(to.x, to.y, 0) != DEV_LOCATION_LUTRAM_LAB)
            return false;
        if (to.has_lutram && !needs_lutram) return false;
        if (!m_design.may_be_at(int(atom->get_id()), to.x, to.y)) return false;
    }
    return needed[LUT_POSITION] <= to.free[LUT_POSITION] &&
           needed[REGISTER_POSITION] <= to.free[REGISTER_POSITION];
}

// To be called once for each successful insertion. LUTRAM uses up LUT positions and closes the LAB
// to other kinds of cells.
void FITTER_LAB_BUILDER::note_taken(int lab, CELLS cells) {
    for (const CDB_ATOM_NODE* atom : cells) {
        --m_labs[lab].free[atom->is_ff() ? REGISTER_POSITION : LUT_POSITION];
        m_labs[lab].has_lutram |= atom->is_lutram();
    }
}

bool FITTER_LAB_BUILDER::add_to_lab(int lab, CELLS cells) {
    if (!fitter_add_to_lab(m_lab_mgr, lab, cells)) return false;
    note_taken(lab, cells);
    return true;
}

int FITTER_LAB_BUILDER::get_choice(const CDB_ATOM_NODE* cell) const {
    const FMAIN_LOCATION_CONSTRAINT& constraint = m_design.get_atom_location_constraint(int(cell->get_id()));
    const std::optional<KTL::BBOX_2D<int>> box = constraint.get_bounds();
    if (!box) return UNCONFINED;
    // With nx = 10, a box from x = 8 to 12 is cut to 9 and has width 2. Points without a LAB are
    // counted too, so the result is an upper bound.
    const int width = std::min(box->x2, m_device.get_nx() - 1) - box->x1 + 1;
    const int height = std::min(box->y2, m_device.get_ny() - 1) - box->y1 + 1;
    // Each side is raised to 0 by itself, as two negative ones would multiply to a positive
    // choice.
    return std::max(width, 0) * std::max(height, 0);
}

bool FITTER_LAB_BUILDER::is_in_lab(const CDB_ATOM_NODE* atom) const {
    int slot;
    return m_lab_mgr.find_atom(atom, &slot) != -1;
}
