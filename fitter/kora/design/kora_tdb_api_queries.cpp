// Slacks, margins and clock domains.
#include <algorithm>
#include <climits>

#include "fitter/kora/design/kora_tracer.h"
#include "fitter/kora/design/kora_tracker.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

using WNS_MAP = KORA_TDB_API::WNS_MAP;

// Domains with positive slack count as 0, so they can't make up for failing ones: -120, 40 and -30
// give -150. The result is 0 at best, and the member pointer picks which slack is summed.
int sum_negative(const WNS_MAP& map, int TDC_INCR_DOMAIN_VALUES::*value) {
    int sum = 0;
    for (const auto& [domain, values] : map) sum += std::min(values.*value, 0);
    return sum;
}

// An empty map gives INT_MAX, which drops out of any further minimum.
int min_real_slack(const WNS_MAP& map) {
    int slack = INT_MAX;
    for (const auto& [domain, values] : map) slack = std::min(slack, values.real_slack);
    return slack;
}

// An input whose margin says something about its atom: no clock and no global signal.
bool is_relevant_input(const CDB_ATOM_ITERM* iterm) {
    return iterm && iterm->get_port_type() != DB_CLOCK && !KORA_DESIGN::is_global_signal(iterm);
}

}  // namespace

// Queued edits are worked in first. The const margin queries take the resulting map as a parameter
// and refuse to run with edits pending, so fetching it just before them meets their condition.
WNS_MAP KORA_TDB_API::get_wns_map() {
    update_timing_graph();
    return m_tdc_incr->get_wns_map();
}

// Works on the given map alone, so maps from before and after a trial can be compared: the cost
// closer to 0 is the better one.
int KORA_TDB_API::get_wns_cost(const WNS_MAP& map) const {
    return sum_negative(map, &TDC_INCR_DOMAIN_VALUES::slack);
}

int KORA_TDB_API::get_real_wns_sum(const WNS_MAP& map) const {
    return sum_negative(map, &TDC_INCR_DOMAIN_VALUES::real_slack);
}

// Equal sizes, plus every domain of a being found in b, mean that both hold the same domains. Only
// slack is compared; maps that differ in real_slack alone still count as equal.
bool KORA_TDB_API::compare_wns_map(const WNS_MAP& a, const WNS_MAP& b) const {
    if (a.size() != b.size()) return false;
    for (const auto& [domain, values] : a) {
        const auto found = b.find(domain);
        if (found == b.end() || found->second.slack != values.slack) return false;
    }
    return true;
}

void KORA_TDB_API::get_wns_domains(std::vector<TDC_INCR_WNS_DOMAIN>& out) {
    m_tdc_incr->get_wns_domains(out);
}

// The check for pending edits comes before the null test, so it holds for a null node as well. A
// null node gives INT_MAX, which leaves a minimum over several nodes unchanged.
int KORA_TDB_API::get_node_min_margin(TDB_NODE* node, const WNS_MAP& map, bool update) const {
    require_no_pending_changes();
    return node ? m_tdc_incr->get_node_margin(node, map, update) : INT_MAX;
}

int KORA_TDB_API::get_min_margin(CDB_ATOM_ITERM* iterm, const WNS_MAP& map) const {
    return get_node_min_margin(get_tdb_node_from_iterm(iterm), map, true);
}

int KORA_TDB_API::get_min_margin(CDB_ATOM_OTERM* oterm, const WNS_MAP& map) const {
    return get_node_min_margin(get_tdb_node_from_oterm(oterm), map, true);
}

// A register's inputs end one set of paths and its outputs start another, so both sides are looked
// at. For other atoms the outputs alone are taken.
int KORA_TDB_API::get_atom_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const {
    const int output_margin = get_oterms_min_margin(atom, map);
    return atom->is_ff() ? std::min(output_margin, get_ff_input_margin(atom, map)) : output_margin;
}

int KORA_TDB_API::get_ff_input_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const {
    kora_require(atom->is_ff(), "atom->is_ff()");
    return get_iterms_min_margin(atom, map);
}

// Goes through the cell's nodes instead of the atom's terminals. Clock and global inputs are
// skipped, and an atom without a cell, or with no other inputs, gives INT_MAX. The timer is asked
// directly, so the check for pending edits has to be made here.
int KORA_TDB_API::get_iterms_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const {
    require_no_pending_changes();
    const TDB_NETLIST_CELL* cell = m_tdb_netlist->get_cell_from_atom_node_id(atom->get_id());
    int margin = INT_MAX;
    for (int i = 0; cell && i < cell->get_input_count(); ++i) {
        TDB_NODE* node = m_tdb_netlist->get_node(cell->get_node_ids()[i]);
        if (node && is_relevant_input(node->get_iterm())) {
            margin = std::min(margin, m_tdc_incr->get_node_margin(node, map, true));
        }
    }
    return margin;
}

int KORA_TDB_API::get_oterms_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const {
    require_no_pending_changes();
    const TDB_NETLIST_CELL* cell = m_tdb_netlist->get_cell_from_atom_node_id(atom->get_id());
    int margin = INT_MAX;
    for (int i = 0; cell && i < cell->get_output_count(); ++i) {
        // The cell lists its input nodes first and its outputs after them: with 4 inputs, output 0
        // is at index 4.
        TDB_NODE* node = m_tdb_netlist->get_node(cell->get_node_ids()[cell->get_input_count() + i]);
        if (node) margin = std::min(margin, m_tdc_incr->get_node_margin(node, map, true));
    }
    return margin;
}

void KORA_TDB_API::get_min_margin_nodes(std::vector<TDB_NODE*>& out, TDC_INCR_WNS_DOMAIN* domain) {
    // Fetching the map works in the queue, so the timer searches a graph that is up to date.
    m_tdc_incr->get_min_margin_nodes(out, domain, get_wns_map());
}

void KORA_TDB_API::get_crit_range_nodes(int range, std::vector<std::pair<TDB_NODE*, int>>& out) {
    update_timing_graph();
    m_tdc_incr->get_crit_range_nodes(range, out);
}

// Picks the output with the smallest margin; on a tie the first one stays. Outputs without a node
// are skipped, and if none is left both results are null.
CDB_ATOM_OTERM* KORA_TDB_API::get_critical_oterm(CDB_ATOM_NODE* atom, TDB_NODE** node_out,
                                                 const WNS_MAP& map) const {
    CDB_ATOM_OTERM* best = nullptr;
    TDB_NODE* best_node = nullptr;
    int best_margin = INT_MAX;
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        TDB_NODE* node = get_tdb_node_from_oterm(oterm);
        if (!node) continue;
        const int margin = get_node_min_margin(node, map, true);
        // Testing best first lets the first node in even if its margin is INT_MAX. With the
        // comparison alone, an atom whose margins are all INT_MAX would seem to have no output.
        if (best && margin >= best_margin) continue;
        best = oterm;
        best_node = node;
        best_margin = margin;
    }
    if (node_out) *node_out = best_node;
    return best;
}

// Starts from a graph node and gathers only edges that end in an input terminal. The form below
// starts from a terminal and relies on get_most_critical to leave out other nodes.
CDB_ATOM_ITERM* KORA_TDB_API::get_critical_iterm(TDB_NODE* driver, TDB_NODE** node_out, const WNS_MAP& map) {
    std::vector<TDB_EDGE*> edges;
    get_fanout_ic_edges(driver, edges);
    std::vector<TDB_NODE*> nodes;
    for (const TDB_EDGE* edge : edges) nodes.push_back(edge->get_dst_node());
    return get_most_critical(nodes, node_out, map);
}

CDB_ATOM_ITERM* KORA_TDB_API::get_critical_iterm(CDB_ATOM_OTERM* driver, TDB_NODE** node_out,
                                                 const WNS_MAP& map) {
    std::vector<TDB_NODE*> nodes;
    get_fanout_nodes(driver, nodes);
    return get_most_critical(nodes, node_out, map);
}

// The smallest margin wins and the first of equals stays, as in get_critical_oterm. node_out may
// be null; otherwise it is always written, with null when no load qualifies.
CDB_ATOM_ITERM* KORA_TDB_API::get_most_critical(const std::vector<TDB_NODE*>& loads, TDB_NODE** node_out,
                                                const WNS_MAP& map) const {
    TDB_NODE* best = nullptr;
    int best_margin = INT_MAX;
    for (TDB_NODE* node : loads) {
        if (!node || !node->get_iterm()) continue;
        const int margin = get_node_min_margin(node, map, true);
        if (best && margin >= best_margin) continue;
        best = node;
        best_margin = margin;
    }
    if (node_out) *node_out = best;
    return best ? best->get_iterm() : nullptr;
}

// Returns the first destination found in the set, in the order of the edges. The numbers stored in
// the set play no part, so this isn't a search for the worst one.
TDB_NODE* KORA_TDB_API::get_critical_fanout(TDB_NODE* node, const std::map<TDB_NODE*, int>& set) const {
    for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
        if (set.count((*i)->get_dst_node())) return (*i)->get_dst_node();
    }
    return nullptr;
}

TDB_NODE* KORA_TDB_API::get_critical_fanin(TDB_NODE* node, const std::map<TDB_NODE*, int>& set) const {
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        if (set.count((*i)->get_src_node())) return (*i)->get_src_node();
    }
    return nullptr;
}

void KORA_TDB_API::get_timing_endpoints(std::vector<TDB_NODE*>& out) {
    update_timing_graph();
    m_tdc_incr->get_timing_endpoints(out);
}

// Takes the smallest real slack over all domains of the node. INT_MAX means that there is no node
// or that it has no domain.
int KORA_TDB_API::get_node_real_slack(TDB_NODE* node) const {
    return node ? min_real_slack(m_tdc_incr->get_node_domain_values(node, true)) : INT_MAX;
}

int KORA_TDB_API::get_min_slack(CDB_ATOM_ITERM* iterm) const {
    return get_node_real_slack(get_tdb_node_from_iterm(iterm));
}

int KORA_TDB_API::get_min_slack(CDB_ATOM_OTERM* oterm) const {
    return get_node_real_slack(get_tdb_node_from_oterm(oterm));
}

int KORA_TDB_API::get_min_slack(CDB_ATOM_NODE* atom) const {
    return std::min(get_min_output_slack(atom), get_min_input_slack(atom));
}

// Only clock ports are left out. Global signals on other ports do count here, unlike in
// get_iterms_min_margin.
int KORA_TDB_API::get_min_input_slack(CDB_ATOM_NODE* atom) const {
    int slack = INT_MAX;
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (iterm->get_port_type() != DB_CLOCK) slack = std::min(slack, get_min_slack(iterm));
    }
    return slack;
}

int KORA_TDB_API::get_min_output_slack(CDB_ATOM_NODE* atom) const {
    int slack = INT_MAX;
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) slack = std::min(slack, get_min_slack(oterm));
    return slack;
}

// The node must not be null. The overloads for terminals test for that and answer 0, the neutral
// value for a sum, where the slack queries answer INT_MAX for a minimum.
int KORA_TDB_API::get_node_wns_cost(TDB_NODE* node) const {
    return get_wns_cost(m_tdc_incr->get_node_domain_values(node, true));
}

int KORA_TDB_API::get_wns_cost(CDB_ATOM_ITERM* iterm) const {
    TDB_NODE* node = get_tdb_node_from_iterm(iterm);
    return node ? get_node_wns_cost(node) : 0;
}

int KORA_TDB_API::get_wns_cost(CDB_ATOM_OTERM* oterm) const {
    TDB_NODE* node = get_tdb_node_from_oterm(oterm);
    return node ? get_node_wns_cost(node) : 0;
}

// With update false the timer is asked not to refresh the node's values, so a caller with many
// nodes can run nodes_update_slack on them beforehand.
int KORA_TDB_API::get_node_real_wns_sum(TDB_NODE* node, bool update) const {
    return get_real_wns_sum(m_tdc_incr->get_node_domain_values(node, update));
}

int KORA_TDB_API::get_real_wns_sum(CDB_ATOM_ITERM* iterm, bool update) const {
    TDB_NODE* node = get_tdb_node_from_iterm(iterm);
    return node ? get_node_real_wns_sum(node, update) : 0;
}

int KORA_TDB_API::get_real_wns_sum(CDB_ATOM_OTERM* oterm, bool update) const {
    TDB_NODE* node = get_tdb_node_from_oterm(oterm);
    return node ? get_node_real_wns_sum(node, update) : 0;
}

void KORA_TDB_API::nodes_update_slack(const std::vector<TDB_NODE*>& nodes) {
    m_tdc_incr->update_node_slacks(nodes);
}

// The answer depends on the graph, so queued edits must have been worked in first.
bool KORA_TDB_API::has_domain(TDB_NODE* node, TDC_INCR_WNS_DOMAIN* domain, bool update) const {
    require_no_pending_changes();
    return m_tdc_incr->node_has_domain(node, domain, update);
}

// Input and output nodes are both tested, and the first hit ends the search. Keepers and the clock
// input are left out, so a domain seen only there doesn't count. A null atom, another type of
// atom, or a cell without outputs gives false.
bool KORA_TDB_API::ff_in_domain(CDB_ATOM_NODE* ff, TDC_INCR_WNS_DOMAIN* domain, bool update) const {
    if (!ff || !ff->is_ff()) return false;
    // The cell alone is read: retiming asks this of every register, for each of its passes.
    const TDB_NETLIST_CELL* cell = m_tdb_netlist->get_cell_from_atom_node_id(ff->get_id());
    if (!cell || cell->get_output_count() == 0) return false;
    return std::ranges::any_of(cell->get_node_ids(), [&](unsigned id) {
        TDB_NODE* node = m_tdb_netlist->get_node(id);
        return node && !node->is_keeper() && !node->is_clock_input() && has_domain(node, domain, update);
    });
}

bool KORA_TDB_API::nodes_are_part_of_same_subdomain(CDB_ATOM_OTERM* a, CDB_ATOM_OTERM* b) const {
    return tdc_get_accessories()->is_same_clock_subdomain(a, b);
}

bool KORA_TDB_API::is_vx4_enabled() const {
    return m_tdc_incr->is_vx4_enabled();
}

bool KORA_TDB_API::node_has_max_skew(TDB_NODE* node) const {
    return m_tdc_incr->node_has_max_skew(node);
}

// The timer and the tracker are switched together, as one supplies the changed registers and the
// other the changed nodes. The flag also tells update_timing_graph to carry the list of changed
// registers over a full update.
void KORA_TDB_API::track_changed_flops(bool on) {
    m_track_changed_flops = on;
    m_tdc_incr->track_changed_registers(on);
    m_tracker->track_changed_nodes(on);
    m_changed_req_flops.clear();
}

// Clears what was recorded so far and leaves tracking as it is, on or off.
void KORA_TDB_API::reset_changed_flops() {
    m_tdc_incr->reset_changed_registers();
    m_tracker->reset_changed_nodes();
    m_changed_req_flops.clear();
}

const std::map<int, CDB_ATOM_NODE*>* KORA_TDB_API::get_changed_flops() {
    return m_tdc_incr->get_changed_registers();
}

// The result is worked out from the tracker's changed nodes on every call. It points to a member
// that the next call, a reset or a switch of tracking empties, so callers who need it longer must
// copy it. Null means that the tracker has no set to offer, which is different from an empty map.
const std::map<int, CDB_ATOM_NODE*>* KORA_TDB_API::get_changed_req_flops() {
    const std::set<int>* changed_nodes = m_tracker->get_changed_nodes();
    if (!changed_nodes) return nullptr;
    m_changed_req_flops.clear();
    KORA_TRACER().get_changed_req_flops(*changed_nodes, m_changed_req_flops);
    return &m_changed_req_flops;
}

// The tracer lives for this one call, so nothing is carried over from one traversal to the next.
// The same goes for the two methods below.
void KORA_TDB_API::get_post_dfs_nodes(std::vector<TDB_NODE*>& out, int limit, const WNS_MAP* map) {
    KORA_TRACER().get_post_dfs_nodes(out, limit, map);
}

void KORA_TDB_API::get_dfs_nodes_acorss_flop(std::vector<CDB_ATOM_NODE*>& out, bool registers_only) {
    KORA_TRACER().get_dfs_nodes_acorss_flop(out, registers_only);
}

void KORA_TDB_API::show_endpoint_depth_histogram() {
    KORA_TRACER().show_endpoint_depth_histogram();
}
