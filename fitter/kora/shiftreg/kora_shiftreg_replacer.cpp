/*
 * Turns groups of shift register candidates into LUTRAMs, one group at a time. A timing snapshot
 * comes first, since the estimates read skew and margin from it by atom id and take both as 0 for
 * an unknown register. Each group is cut into segments, one per tap; their placement and timing
 * tell how many registers to leave at both ends, and the middle, split if too long, goes to a
 * KORA_SHIFTREG_LUTRAM. What is built is charged to m_room, so that later groups are checked
 * against it, and segments with a register that is gone are passed over.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_replacer.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <unordered_set>

#include "fitter/kora/h/kora_bbox.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_atom_netlist.h"

namespace {

constexpr size_t MAX_CHAIN_LENGTH = 33;  // the first register and a column of 32 words
constexpr int LUTRAM_DELAY = 500;        // ps, into it and out of it alike
constexpr float SAFETY_FACTOR = 1.5f;

CDB_ATOM_ITERM* get_data_input(const CDB_ATOM_NODE* dff) {
    return dff->get_input_term_by_type(DB_DATAIN);
}

KORA_GRID_POINT get_location(const CDB_ATOM_NODE* dff) {
    return *kora_get_placement(dff);  // the search takes no other registers
}

int64_t saturate(int64_t time) {
    return std::clamp<int64_t>(time, INT_MIN, INT_MAX);
}

// The middle of the chains' ends; `box`, if wanted, is widened around them.
KORA_GRID_POINT find_best_location(const std::vector<KORA_DFF_CHAIN>& chains, KORA_BBOX* box = nullptr) {
    double x = 0, y = 0;
    for (const KORA_DFF_CHAIN chain : chains) {
        for (const KORA_GRID_POINT end : {get_location(chain.front()), get_location(chain.back())}) {
            x += end.x;
            y += end.y;
            if (box) box->add_point(float(end.x), float(end.y));
        }
    }
    // Two ends for each chain, hence the factor 2: one chain from (2, 4) to (10, 8) gives (6, 6).
    // An empty list would divide by 0.
    const double count = 2.0 * double(chains.size());
    return {int(std::lround(x / count)), int(std::lround(y / count))};
}

// From the first register to a point, as if the second stood there.
int get_input_wire_delay(KORA_DFF_CHAIN chain, KORA_GRID_POINT to) {
    return kora_estimate_delay(get_location(chain[0]), to, get_data_input(chain[1]));
}

int find_output_wire_delay(KORA_GRID_POINT from, KORA_DFF_CHAIN chain) {
    return kora_estimate_delay(from, get_location(chain.back()), get_data_input(chain.back()));
}

// The longest wire into the LUTRAM, and the least time that a first wire may take.
void find_input_margin(KORA_GRID_POINT lutram, const std::vector<KORA_DFF_CHAIN>& chains, int& wire,
                       int& margin) {
    KORA_TDB_API* tdb = KORA_DESIGN::Get()->m_tdb_api;
    const KORA_TDB_API::WNS_MAP wns_map = tdb->get_wns_map();
    wire = 0;
    margin = INT_MAX;
    for (const KORA_DFF_CHAIN chain : chains) {
        const int64_t now = get_input_wire_delay(chain, get_location(chain[1]));
        wire = std::max(wire, get_input_wire_delay(chain, lutram));
        // The present wire plus its margin is the most that the wire could take: 300 ps with a
        // margin of -400 leaves -100, which is late even with no wire at all.
        margin = int(std::min<int64_t>(margin, now + tdb->get_min_margin(get_data_input(chain[1]), wns_map)));
    }
}

int get_tdb_margin(const CDB_ATOM_NODE* dff, const KORA_TDB_API::WNS_MAP& wns_map) {
    CDB_ATOM_ITERM* data = get_data_input(dff);
    return data ? KORA_DESIGN::Get()->m_tdb_api->get_min_margin(data, wns_map) : INT_MAX;
}

// Reads the delays on the clock edges of the register's first keeper node in the timing graph, of
// which max_rise is the result; 0 when the graph has no cell for the atom.
int get_retiming_skew_from_racad(const CDB_ATOM_NODE* dff) {
    TDB_NETLIST* graph = KORA_DESIGN::Get()->m_tdb_api->m_tdb_netlist;
    const TDB_NETLIST_CELL* cell = graph->get_cell_from_atom_node_id(dff->get_id());
    if (!cell) return 0;
    KORA_TDB_4_DELAY skew;
    for (const unsigned id : cell->get_node_ids()) {
        const TDB_NODE* node = graph->get_node(id);
        if (!node || !node->is_keeper()) continue;
        for (TDB_EDGE_ITER edge = node->begin_clock_edges(); edge; ++edge)
            (*edge)->get_4_delays(skew.max_rise, skew.min_rise, skew.max_fall, skew.min_fall);
        break;
    }
    return skew.max_rise;
}

}  // namespace

void KORA_SHIFTREG_REPLACER::take_timing_snapshot(const std::vector<CDB_ATOM_NODE*>& dffs) {
    KORA_TDB_API* tdb = KORA_DESIGN::Get()->m_tdb_api;
    // RACAD has to be applied before the WNS map and the margins are read, and removed only after
    // the last of them, or the snapshot would miss its effect.
    if (m_settings.m_use_racad) KORA_RACAD_MGR::apply_racad(/*prepare=*/true);
    const KORA_TDB_API::WNS_MAP wns_map = tdb->get_wns_map();
    for (const CDB_ATOM_NODE* dff : dffs) {
        m_register_timing[dff->get_id()] = {get_retiming_skew_from_racad(dff), get_tdb_margin(dff, wns_map)};
    }
    if (m_settings.m_use_racad) KORA_RACAD_MGR::remove_racad();
}

void KORA_SHIFTREG_REPLACER::create_shift_reg_candidate(const KORA_SHIFTREG_GROUP& group) {
    // The chains are spans into these vectors, so segments has to outlive every use of chains.
    const std::vector<std::vector<CDB_ATOM_NODE*>> segments = find_segments(group);
    const CHAINS chains(segments.begin(), segments.end());
    if (!is_worth_replacing(chains)) return;
    // Made even if fixed counts are set, which then take its place. Without an estimate, a
    // placement-aware run leaves the group as it is.
    const std::optional<EXTRA_REGS> estimate = estimate_extra_regs(chains);
    if (!m_settings.m_placement_aware_extra_regs) {
        replace_dff_chains(chains, {m_settings.m_forward_extra_regs, m_settings.m_back_extra_regs});
    } else if (estimate) {
        replace_dff_chains(chains, *estimate);
    }
}

// One for each tap, but none with a register that is deleted or in an earlier one: candidates may overlap.
std::vector<std::vector<CDB_ATOM_NODE*>> KORA_SHIFTREG_REPLACER::find_segments(
    const KORA_SHIFTREG_GROUP& group) const {
    const CDB_ATOM_NETLIST* netlist = KORA_DESIGN::Get()->m_atom_netlist;
    std::vector<std::vector<CDB_ATOM_NODE*>> segments;
    std::unordered_set<unsigned> taken;
    // Candidates carry ids, not pointers, so a register that an earlier build deleted shows up
    // here as a failed lookup.
    const auto is_free = [&](unsigned id) { return netlist->find_atom(id) && !taken.contains(id); };
    if (m_settings.m_debug) kora_msg_debug("MULTI-BIT SHIFTREG: WIDTH=%d", int(group.size()));
    for (const KORA_SHIFTREG_CANDIDATE* candidate : group) {
        const int distance = candidate->m_tap_distance, taps = candidate->get_number_of_taps();
        if (m_settings.m_debug) {
            const CDB_ATOM_NODE* first = netlist->find_atom(candidate->m_dff_ids.front());
            kora_msg_debug("First sr-register %s", first ? first->get_string_hpath().c_str() : "null");
            kora_msg_debug("SHIFTREG FOUND: tap-distance=%d number-of-taps=%d", distance, taps);
        }
        for (int tap = 0; tap < taps; ++tap) {
            if (m_settings.m_debug && taps > 1) kora_msg_debug("Multi-tap chain %d out of %d", tap, taps);
            // With a distance of 8, tap 1 takes ids 8 to 15. One missing or taken register drops
            // this segment alone; the other taps can still go.
            const auto ids = std::span(candidate->m_dff_ids).subspan(tap * distance, distance);
            if (!std::ranges::all_of(ids, is_free)) {
                if (m_settings.m_debug) kora_msg_debug("We already removed this chain. Skip it");
                continue;
            }
            taken.insert(ids.begin(), ids.end());
            std::vector<CDB_ATOM_NODE*>& segment = segments.emplace_back();
            for (const unsigned id : ids) segment.push_back(netlist->find_atom(id));
        }
    }
    return segments;
}

bool KORA_SHIFTREG_REPLACER::is_worth_replacing(const CHAINS& chains) const {
    if (chains.empty()) return false;
    // The first register of a chain stays, so only the others count: 4 chains of 9 give a depth of
    // 8 and 32 registers saved. The length of the first chain stands for all.
    const int depth = int(chains.front().size()) - 1;
    return depth >= m_settings.m_minimum_tap_distance &&
           depth * int(chains.size()) >= m_settings.m_min_register_num;
}

void KORA_SHIFTREG_REPLACER::replace_dff_chains(const CHAINS& chains, EXTRA_REGS extra) {
    const size_t in_front = std::max(extra.in_front, 0), behind = std::max(extra.behind, 0);
    const size_t length = chains.front().size();
    // Guards the unsigned subtraction below, which would wrap when the extra registers outnumber
    // the chain.
    if (in_front + behind >= length) {
        if (m_settings.m_debug)
            kora_msg_debug("replace_dff_chains3: We already removed this chain. Skip it. ");
        return;
    }
    CHAINS inner;
    // With 20 registers, 2 in front and 3 behind, the inner chain holds registers 2 to 16. Its own
    // first register stays as well, so 3 remain in front of the column.
    for (const KORA_DFF_CHAIN chain : chains)
        inner.push_back(chain.subspan(in_front, length - in_front - behind));
    replace_dff_chains_internal(split_long_chains(inner));
}

// Into equal pieces, which become columns of one bus. What is left over stays at both ends.
KORA_SHIFTREG_REPLACER::CHAINS KORA_SHIFTREG_REPLACER::split_long_chains(const CHAINS& chains) const {
    const size_t length = chains.front().size();
    if (length <= MAX_CHAIN_LENGTH) return chains;
    // Rounds the count up, so that no piece is longer than the limit: 71 registers make 3 pieces
    // of 23 and leave 2, one at each end; of 70, the one left over stays at the back.
    const size_t count = (length - 1) / MAX_CHAIN_LENGTH + 1, piece = length / count,
                 offset = length % count / 2;
    if (m_settings.m_debug)
        kora_msg_debug("Replace a chain of length %d by %d subchains of length %d", int(length), int(count),
                       int(piece));
    CHAINS pieces;
    for (const KORA_DFF_CHAIN chain : chains) {
        for (size_t j = 0; j < count; ++j) {
            if (m_settings.m_debug) kora_msg_debug("Subchain %d out of %d", int(j), int(count));
            pieces.push_back(chain.subspan(offset + j * piece, piece));
        }
    }
    return pieces;
}

void KORA_SHIFTREG_REPLACER::replace_dff_chains_internal(const CHAINS& chains) {
    // Trimming and splitting shorten the chains, so the test that the whole group passed is made
    // again.
    if (!is_worth_replacing(chains)) return;
    if (m_settings.m_debug)
        kora_msg_debug("SHIFT-REGISTER CANDIDATE DEPTH=%d", int(chains.front().size()) - 1);
    const KORA_GRID_POINT location = find_best_location(chains);
    KORA_SHIFTREG_LUTRAM lutram(chains, location);
    // The room test comes before a file number is used up, and the file has to exist before the
    // build. Until then a refusal leaves the design as it was.
    if (!lutram.is_possible(m_room) || !lutram.write_counter_file(m_mif_counter++)) return;
    lutram.build(m_settings.m_lock_datain_regs, m_changed);
    m_room.take(location, lutram.count_new_cells());
}

// Counts the stages that cover a time plus the LUTRAM's own delay, with the safety factor, rounded
// up. For in = 1500, out = -700 and a stage of 1000 ps, 2000 * 1.5 / 1000 gives 3 stages in front,
// of which 2 are extra, and 1200 * 1.5 / 1000 = 1.8 gives 2 behind. With out above 0 none is added
// behind.
KORA_SHIFTREG_REPLACER::EXTRA_REGS KORA_SHIFTREG_REPLACER::count_extra_regs(int64_t in, int64_t out,
                                                                            int64_t stage_time) {
    const auto count_stages = [stage_time](int64_t time) {
        return int(
            saturate(int64_t(std::ceil(float(time + LUTRAM_DELAY) * SAFETY_FACTOR / float(stage_time)))));
    };
    // The first register of a chain stays anyway, and is one of the stages in front.
    return {count_stages(in) - 1, out <= 0 ? count_stages(-out) : 0};
}

std::optional<KORA_SHIFTREG_REPLACER::EXTRA_REGS> KORA_SHIFTREG_REPLACER::estimate_extra_regs(
    const CHAINS& chains) const {
    KORA_BBOX box;
    const KORA_GRID_POINT centre = find_best_location(chains, &box);
    int wire = 0, margin = 0;
    find_input_margin(centre, chains, wire, margin);
    const int64_t stage_time = get_worst_case_delay_after_racad(chains);
    if (m_settings.m_debug) {
        kora_msg_debug("width=%d depth=%d center=[%d,%d] box=[%d,%d]", int(chains.size()),
                       int(chains.front().size()) - 1, centre.x, centre.y, int(box.xdist()),
                       int(box.ydist()));
    }
    int64_t in = 0, out = 0;
    get_skewed_delays(centre, chains, in, out);
    in = std::max<int64_t>(in, 0);
    if (stage_time <= 0) return std::nullopt;
    // If some first wire has less than no time, the estimate is no extra registers at all, which
    // still lets the group be replaced.
    const EXTRA_REGS extra = margin < 0 ? EXTRA_REGS{} : count_extra_regs(in, out, stage_time);
    if (m_settings.m_debug) {
        kora_msg_debug(" NRI=%d NRO=%d Ti=%d To=%d WCDAR=%d i_wire=%d i_margin=%d", extra.in_front,
                       extra.behind, int(in), int(out), int(saturate(stage_time)), wire, margin);
    }
    return extra;
}

// Of all chains the latest arrival at the LUTRAM, and the earliest time at which its output is due.
void KORA_SHIFTREG_REPLACER::get_skewed_delays(KORA_GRID_POINT lutram, const CHAINS& chains, int64_t& in,
                                               int64_t& out) const {
    in = INT_MIN;
    out = INT_MAX;
    // All chains meet in one place, so the worst one sets each value. A skew of 100 and a wire of
    // 400 make in 500; a skew of 50 and an output wire of 600 make out -550, that is, 550 short.
    for (const KORA_DFF_CHAIN chain : chains) {
        const int first_skew = get_register_timing(chain.front()).skew,
                  last_skew = get_register_timing(chain.back()).skew;
        if (m_settings.m_debug) kora_msg_debug("BITSKEW: %d %d", first_skew, last_skew);
        in = std::max(in, int64_t(first_skew) + get_input_wire_delay(chain, lutram));
        out = std::min(out, int64_t(last_skew) - find_output_wire_delay(lutram, chain));
    }
}

// The time that the wire between two registers may take. That of the first chain stands for the bus.
int64_t KORA_SHIFTREG_REPLACER::get_worst_case_delay_after_racad(const CHAINS& chains) const {
    const auto get_stage_time = [this](KORA_DFF_CHAIN chain) {
        const REGISTER_TIMING first = get_register_timing(chain[0]), second = get_register_timing(chain[1]);
        // Adding the wire to its margin gives the whole allowance, and the skews of both ends are
        // taken back out: a margin of 300, skews of 20 and 50 and a wire of 400 give 300 - 50 + 20
        // + 400 = 670.
        return int64_t(second.margin) - second.skew + first.skew +
               get_input_wire_delay(chain, get_location(chain[1]));
    };
    for (size_t i = 0; m_settings.m_debug && i < chains.size(); ++i) {
        kora_msg_debug("worst-case-delay[%d]=%d", int(i), int(saturate(get_stage_time(chains[i]))));
    }
    return get_stage_time(chains.front());
}

KORA_SHIFTREG_REPLACER::REGISTER_TIMING KORA_SHIFTREG_REPLACER::get_register_timing(
    const CDB_ATOM_NODE* dff) const {
    const auto found = m_register_timing.find(dff->get_id());
    return found == m_register_timing.end() ? REGISTER_TIMING{} : found->second;
}
