/*
 * Finds rows of registers that can become shift registers, and returns them as candidates. The
 * constructor collects the usable registers, links each to the one it feeds if it has a single
 * load, and estimates in three passes, each reading the results of the last, how many taps of what
 * length start at it. find_best_shift_registers then takes starts from m_metric_map, walks the
 * real chain, and puts a start back if the chain falls short of its estimate. Registers of an
 * accepted chain can't start another, but may still occur inside one, so candidates can overlap.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_search.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_design.h"

namespace {

// All that an input reads: present, connected, inverted, and from where.
using SIGNAL = std::tuple<bool, bool, bool, const CDB_ATOM_OTERM*>;

// Clock, enable and clear; and the region and partition, as a LUTRAM has only one of each.
using CONTROLS = std::tuple<SIGNAL, SIGNAL, SIGNAL, FMAIN_LOCATION_CONSTRAINT, int>;

// An absent port gives the empty tuple, which differs from a port that is present but unconnected;
// two registers match only if they agree in this too.
SIGNAL get_signal(const CDB_ATOM_NODE* dff, DB_INPUT_PORT_TYPE port) {
    const CDB_ATOM_ITERM* input = dff->get_input_term_by_type(port);
    if (!input) return {};
    return {true, input->is_connected(), input->is_inverted(), input->get_source(CDB_TRAVERSE::LOCAL)};
}

bool is_idle(const CDB_ATOM_NODE* dff, DB_INPUT_PORT_TYPE port) {
    const CDB_ATOM_ITERM* input = dff->get_input_term_by_type(port);
    return !input || input->is_logical_gnd();
}

bool has_option(const CDB_ATOM_NODE* dff, ACF_VARIABLE_TYPE_ENUM variable, ACF_ENUM_VALUE_ENUM value) {
    const auto* option =
        HDB_DERIVED_OPTION<HDB_ENUM>::get_single_option(dff->get_instance_name(), variable, true);
    return option && option->get_value() == value;
}

bool allows_any_size(const CDB_ATOM_NODE* dff) {
    const auto* option = HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(dff->get_instance_name(),
                                                                         ACF_ANY_SHIFT_REGISTER_SIZE, true);
    return option && option->get_value();
}

}  // namespace

KORA_SHIFTREG_SEARCH::KORA_SHIFTREG_SEARCH(const KORA_SHIFTREG::SETTINGS& settings) : m_settings(settings) {
    collect_dffs();
    find_single_taps();
    find_multi_taps_of_one_size();
    find_multi_taps();
    for (int i = 0; i < int(m_dffs.size()); ++i) {
        const ESTIMATE& estimate = m_estimates[i];
        if (estimate.tap_size < m_settings.m_minimum_tap_distance) continue;
        m_metric_map.emplace(KORA_SHIFTREG_CANDIDATE::compute_metric(estimate.tap_count, estimate.tap_size),
                             i);
    }
}

std::vector<CDB_ATOM_NODE*> KORA_SHIFTREG_SEARCH::get_valid_dffs() const {
    std::vector<CDB_ATOM_NODE*> atoms;
    for (const DFF& dff : m_dffs) atoms.push_back(dff.atom);
    return atoms;
}

bool KORA_SHIFTREG_SEARCH::is_valid_dff(CDB_ATOM_NODE* node) {
    // Clears and synchronous loads have to be absent or tied to ground, as the words of a LUTRAM
    // column can't be cleared or loaded all at once.
    if (!node->is_ff() || !is_idle(node, DB_ACLR) || !is_idle(node, DB_SCLR) || !is_idle(node, DB_SLOAD))
        return false;
    kora_require(node->get_instance_name(), "instance_name != nullptr");
    if (has_option(node, ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_OFF) ||
        has_option(node, ACF_RAMSTYLE, ACF_VALUE_LOGIC))
        return false;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const CDB_ATOM_OTERM* q = node->get_output_term_by_type(DB_REG_OUT);
    if (!q || design->is_atom_dont_touch(node, AMM_OP_MERGE_REGISTERS, /*slm_is_dont_touch=*/true, nullptr))
        return false;
    // get_location in the replacer dereferences the placement without a test, so a register
    // without one must not pass.
    if (!kora_get_placement(node)) return false;
    // A register without loads passes; one whose first load is the data input of a LUTRAM doesn't.
    // Further loads aren't looked at.
    const CDB_ATOM_ITERM* load = q->get_first_fanout(CDB_TRAVERSE::FLAT);
    return !load || !load->get_my_node()->is_lutram() || !load->is_used_as(DB_PORTA_DATAIN);
}

void KORA_SHIFTREG_SEARCH::collect_dffs() {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    std::map<CONTROLS, int> control_sets;  // numbered as they are met
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        if (!is_valid_dff(atom)) continue;
        const CONTROLS controls{get_signal(atom, DB_CLOCK), get_signal(atom, DB_ENA),
                                get_signal(atom, DB_ACLR),
                                design->m_fitcc_design->get_atom_location_constraint(int(atom->get_id())),
                                design->get_partition_id(atom)};
        // The table is indexed by atom id; ids that belong to no usable register hold NONE.
        if (atom->get_id() >= m_index.size()) m_index.resize(atom->get_id() + 1, NONE);
        m_index[atom->get_id()] = int(m_dffs.size());
        m_dffs.push_back({atom, atom->get_output_term_by_type(DB_REG_OUT),
                          control_sets.try_emplace(controls, int(control_sets.size())).first->second});
    }
    // A second pass, since a follower may come later in the netlist and get_follower needs its
    // index. A register with several loads keeps NONE as its next: it ends a run and is called its
    // tap.
    for (int i = 0; DFF & dff : m_dffs) {
        if (dff.q->get_number_of_fanout(CDB_TRAVERSE::LOCAL) == 1)
            dff.next = get_follower(i, dff.q->get_first_fanout(CDB_TRAVERSE::LOCAL));
        ++i;
    }
    m_estimates.resize(m_dffs.size());
}

int KORA_SHIFTREG_SEARCH::get_index(const CDB_ATOM_NODE* atom) const {
    return atom->get_id() < m_index.size() ? m_index[atom->get_id()] : NONE;
}

// Gives the load's register as the next stage only if the load is its uninverted data input and it
// is usable and has the same control number.
int KORA_SHIFTREG_SEARCH::get_follower(int dff, const CDB_ATOM_ITERM* load) const {
    if (!load->is_used_as(DB_DATAIN) || load->is_inverted()) return NONE;
    const int follower = get_index(load->get_my_node());
    return follower != NONE && m_dffs[follower].controls == m_dffs[dff].controls ? follower : NONE;
}

void KORA_SHIFTREG_SEARCH::show(const char* format, int dff) const {
    if (m_settings.m_debug) kora_msg_debug(format, m_dffs[dff].atom->get_string_hpath().c_str());
}

void KORA_SHIFTREG_SEARCH::show_loop(const char* format, int dff) const {
    const CDB_ATOM_NODE* atom = m_dffs[dff].atom;
    kora_msg_debug(format, KORA_DESIGN::get_name(atom).c_str(), atom->get_string_hpath().c_str());
}

// How far each register is from the end of its run of registers with one load.
void KORA_SHIFTREG_SEARCH::find_single_taps() {
    const auto has_fanout = [this](int dff) {
        return dff != NONE && m_dffs[dff].q->has_fanout(CDB_TRAVERSE::LOCAL);
    };
    std::vector<bool> visited(m_dffs.size());
    std::vector<int> run;
    // Say A feeds B and B feeds C, which has two loads. From A the run is A, B, C with sizes 3, 2,
    // 1 and tap C. Had B been the start, B and C would have 2 and 1 already, and A would join them
    // with 2 + 1 = 3.
    for (int start = 0; start < int(m_dffs.size()); ++start) {
        run.clear();
        int dff = start;
        for (; has_fanout(dff) && !visited[dff]; dff = m_dffs[dff].next) {
            visited[dff] = true;
            run.push_back(dff);
        }
        if (run.empty()) continue;
        ESTIMATE rest{.tap_size = 0, .tap = run.back()};
        // Estimates are written after the walk, so a visited register without one belongs to this
        // very run: the walk has come round a loop, and the run ends where it closed.
        if (has_fanout(dff) && m_estimates[dff].tap_size != NONE) {
            rest = m_estimates[dff];
        } else if (has_fanout(dff)) {
            show_loop("Found loop of single-fanout registers containing DFF %s %s", dff);
        }
        for (int size = rest.tap_size + int(run.size()); const int member : run) {
            m_estimates[member] = {.tap_size = size--, .tap = rest.tap};
        }
    }
}

// How many runs of the same length follow each other from each register on.
void KORA_SHIFTREG_SEARCH::find_multi_taps_of_one_size() {
    if (m_settings.m_debug) kora_msg_debug("Finding multiple taps of the same size");
    const auto get_first_follower = [this](int dff) {
        for (const CDB_ATOM_ITERM* load : m_dffs[dff].q->fanout(CDB_TRAVERSE::LOCAL)) {
            if (const int follower = get_follower(dff, load); follower != NONE) return follower;
        }
        return NONE;
    };
    std::vector<bool> visited(m_dffs.size());
    std::vector<int> heads;
    for (int start = 0; start < int(m_dffs.size()); ++start) {
        const int size = m_estimates[start].tap_size;
        if (visited[start] || size < m_settings.m_minimum_tap_distance) continue;
        // Only a follower whose own run has the same length goes on: runs of 8, 8 and 8 give their
        // heads the counts 3, 2 and 1.
        const auto has_size = [&](int dff) { return dff != NONE && m_estimates[dff].tap_size == size; };
        heads.clear();
        int head = start;
        for (; has_size(head) && !visited[head]; head = get_first_follower(m_estimates[head].tap)) {
            visited[head] = true;
            heads.push_back(head);
        }
        int count = int(heads.size()), tap = m_estimates[heads.back()].tap;
        // A head met before already has its count, which is added, and the tap at the end of its
        // row. One without a count lies on this same path, so it closes a loop.
        if (has_size(head) && m_estimates[head].tap_count != NONE) {
            count += m_estimates[head].tap_count;
            tap = m_estimates[head].tap;
        } else if (has_size(head) && m_settings.m_debug) {
            const CDB_ATOM_NODE* atom = m_dffs[head].atom;
            kora_msg_debug("Detected loop at DFF %s %s. Current tap size is %d, tap count is %d",
                           KORA_DESIGN::get_name(atom).c_str(), atom->get_string_hpath().c_str(), size,
                           count);
        }
        // From here on the tap of a head is the end of the last run of its row, the point from
        // which join_mixed_sizes looks further.
        for (const int member : heads) m_estimates[member] = {size, tap, count--};
    }
}

void KORA_SHIFTREG_SEARCH::find_multi_taps() {
    if (m_settings.m_debug) kora_msg_debug("Finding multiple taps");
    // Joins read the estimates of the last pass, so results go to a copy; overwriting in place
    // would make them depend on the order of the starts.
    std::vector<ESTIMATE> joined = m_estimates;
    std::vector<int> path_marker(m_dffs.size(), NONE);
    for (int start = 0; start < int(m_dffs.size()); ++start) {
        if (m_estimates[start].tap_size < m_settings.m_minimum_tap_distance) continue;
        joined[start] = join_mixed_sizes(start, path_marker);
    }
    m_estimates.swap(joined);
}

// Runs go together while one length is a multiple of the other. `path_marker` tells for each register from
// which start it was last reached.
KORA_SHIFTREG_SEARCH::ESTIMATE KORA_SHIFTREG_SEARCH::join_mixed_sizes(int start,
                                                                      std::vector<int>& path_marker) const {
    const auto get_new_follower = [&](int dff) {
        for (const CDB_ATOM_ITERM* load : m_dffs[dff].q->fanout(CDB_TRAVERSE::LOCAL)) {
            const int follower = get_follower(dff, load);
            if (follower == NONE) continue;
            // Marks the follower and tells whether this start had reached it before. If so,
            // following it would go round for ever, and the next load is tried.
            if (std::exchange(path_marker[follower], start) != start) return follower;
            if (m_settings.m_debug) show_loop("Found loop at %s %s", follower);
        }
        return NONE;
    };
    path_marker[start] = start;
    ESTIMATE all = m_estimates[start];
    for (int head = get_new_follower(all.tap); head != NONE; head = get_new_follower(m_estimates[head].tap)) {
        const ESTIMATE& next = m_estimates[head];
        if (next.tap_size <= m_settings.m_minimum_tap_distance) break;
        // A longer run is cut into pieces: 2 taps of 8 followed by one of 24 make 2 + 3 = 5 taps
        // of 8.
        if (next.tap_size % all.tap_size == 0) {
            all.tap_count += next.tap_size / all.tap_size * next.tap_count;
        } else if (all.tap_size % next.tap_size == 0) {
            // Here the taps so far are cut to the shorter length: one of 24 followed by 2 of 8
            // make 3 * 1 + 2 = 5 taps of 8. The count has to be worked out before tap_size
            // changes.
            all.tap_count = all.tap_size / next.tap_size * all.tap_count + next.tap_count;
            all.tap_size = next.tap_size;
        } else {
            // A longer run that is no multiple still holds one more tap in its beginning: 8
            // followed by 12 counts 2. Nothing is joined after that.
            all.tap_count += all.tap_size < next.tap_size;
            break;
        }
    }
    return all;
}

std::vector<KORA_SHIFTREG_CANDIDATE> KORA_SHIFTREG_SEARCH::find_best_shift_registers() {
    std::vector<KORA_SHIFTREG_CANDIDATE> candidates;
    std::vector<int> chain;
    while (!m_metric_map.empty()) {
        const auto [stored_metric, start] = *m_metric_map.begin();
        m_metric_map.erase(m_metric_map.begin());
        const CDB_ATOM_NODE* first = m_dffs[start].atom;
        // Checked only for the start; registers inside the chain may belong to an earlier
        // candidate, and the replacer drops the segments that overlap.
        if (m_dffs[start].is_used) {
            show("Register %s is already used", start);
            continue;
        }
        if (m_settings.m_debug) {
            kora_msg_debug("Processing register: %s. Stored best solution metric %d",
                           first->get_string_hpath().c_str(), stored_metric);
        }
        KORA_SHIFTREG_CANDIDATE candidate{{}, 0, m_dffs[start].controls, allows_any_size(first)};
        if (!find_shift_register(start, chain, candidate.m_tap_distance)) {
            if (m_settings.m_debug) kora_msg_debug(" Register will not be processed: - structure rejected");
            continue;
        }
        for (const int dff : chain) candidate.m_dff_ids.push_back(m_dffs[dff].atom->get_id());
        if (m_settings.m_debug) show_verdict(candidate, stored_metric);
        // The estimate was too high. The start goes back with its real metric, so that others get
        // their turn; taken out again, it yields the same chain and is then accepted, unless
        // another has used it meanwhile.
        if (candidate.get_metric() < stored_metric) {
            m_metric_map.emplace(candidate.get_metric(), start);
            continue;
        }
        mark_used_registers(chain);
        if (m_settings.m_debug) {
            kora_msg_debug(
                " 1bit wide shift register found. First dff %s - tap distance: %d - number of taps: %d",
                first->get_string_hpath().c_str(), candidate.m_tap_distance, candidate.get_number_of_taps());
        }
        candidates.push_back(std::move(candidate));
    }
    return candidates;
}

// A register has one data input, so the only loop that a walk can run into leads back to its start.
bool KORA_SHIFTREG_SEARCH::find_shift_register(int start, std::vector<int>& chain, int& tap_distance) const {
    chain.assign(1, start);
    // The first segment follows single loads to the end of the run, and its length is the first
    // tap distance. Stopping at start keeps a ring from being walked for ever.
    for (int dff = m_dffs[start].next; dff != NONE && dff != start; dff = m_dffs[dff].next)
        chain.push_back(dff);
    tap_distance = int(chain.size());
    if (tap_distance < m_settings.m_minimum_tap_distance) return false;
    while (find_next_tap(chain, tap_distance)) continue;
    return true;
}

// Appends one segment. A shorter one that divides the tap distance becomes the tap distance.
bool KORA_SHIFTREG_SEARCH::find_next_tap(std::vector<int>& chain, int& tap_distance) const {
    const int start = chain.front(), tap = chain.back();
    const size_t old_size = chain.size();
    for (const CDB_ATOM_ITERM* load : m_dffs[tap].q->fanout(CDB_TRAVERSE::LOCAL)) {
        // At most tap_distance registers are taken, and a longer run goes on in the next call.
        // With a distance of 8, a run of 20 gives 8, 8 and 4; if 4 isn't below the minimum, it
        // becomes the distance, as the longer segments can be cut by it.
        int dff = get_follower(tap, load), length = 0;
        for (; dff != NONE && dff != start && length < tap_distance; dff = m_dffs[dff].next, ++length) {
            chain.push_back(dff);
        }
        // A full segment that ends just before start still counts; one cut short by it doesn't.
        const bool ran_into_start = dff == start && length < tap_distance;
        if (!ran_into_start && length >= m_settings.m_minimum_tap_distance && tap_distance % length == 0) {
            tap_distance = length;
            return true;
        }
        // Takes back the registers of this failed try before the next load is followed.
        chain.resize(old_size);
    }
    return false;
}

void KORA_SHIFTREG_SEARCH::show_verdict(const KORA_SHIFTREG_CANDIDATE& candidate, int stored_metric) const {
    const int metric = candidate.get_metric(), distance = candidate.m_tap_distance,
              taps = candidate.get_number_of_taps();
    if (metric < stored_metric) {
        kora_msg_debug(
            "  Found shift register with metric %d < stored %d (tap distance %d, count %d). Reinsert in map",
            metric, stored_metric, distance, taps);
    } else if (metric == stored_metric) {
        kora_msg_debug(
            "  Found shift register with metric %d same as stored (tap distance %d, count %d). Take it",
            metric, distance, taps);
    } else {
        kora_msg_debug(
            "  Found shift register with metric %d > stored %d (tap distance %d, count %d). Take it", metric,
            stored_metric, distance, taps);
    }
}

// The chain, and the registers just before and behind it.
void KORA_SHIFTREG_SEARCH::mark_used_registers(const std::vector<int>& chain) {
    for (int position = int(chain.size()); position > 0; --position) {
        DFF& dff = m_dffs[chain[position - 1]];
        dff.is_used = true;
        if (!m_settings.m_debug) continue;
        kora_msg_debug("   * marked register %s (%d in sr)", dff.atom->get_string_hpath().c_str(), position);
    }
    // An atom that isn't a usable register has no index and is passed over.
    const auto mark = [this](const CDB_ATOM_NODE* atom, const char* format) {
        const int dff = get_index(atom);
        if (dff == NONE) return;
        m_dffs[dff].is_used = true;
        show(format, dff);
    };
    const CDB_ATOM_ITERM* data = m_dffs[chain.front()].atom->get_input_term_by_type(DB_DATAIN);
    if (const CDB_ATOM_OTERM* source = data ? data->get_source(CDB_TRAVERSE::LOCAL) : nullptr)
        mark(source->get_my_node(), "   * marked register %s fanin to first dff");
    for (const CDB_ATOM_ITERM* load : m_dffs[chain.back()].q->fanout(CDB_TRAVERSE::FLAT))
        mark(load->get_my_node(), "   * marked register %s fanout of last dff");
}
