/*
 * Answers timing questions from the slacks in TDC_TIMES and mirrors edits of the atom netlist in
 * the graph. Questions generally update the times first, so that pending edits count, and then
 * read either the end points ordered by slack for each pair of clocks or the slacks of a single
 * node. Edits go through the builder, which finds or makes the nodes of terminals, and then change
 * edges of the graph; duplicated logic also takes over the delays of its original. Graph and times
 * belong to the accessories, which must outlive the engine.
 */
#include <memory_resource>
#include <unordered_set>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdb_delay_memory.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

namespace {

using PAIR = TDC_TIMES::PAIR;

// The launching clock fills both id1 and clock. Comparison looks at id1 and id2 only, so a domain
// built with just these two finds the same map entry.
TDC_INCR_WNS_DOMAIN make_domain(PAIR pair) {
    return {pair.launch, pair.latch, pair.launch, -1};
}

// -1 in the question stands for any clock.
bool matches(const TDC_INCR_WNS_DOMAIN* question, PAIR pair) {
    // A null question matches every pair, as does {-1, -1}; {-1, 2} matches whatever is latched by
    // clock 2.
    return !question || ((question->id1 == -1 || question->id1 == pair.launch) &&
                         (question->id2 == -1 || question->id2 == pair.latch));
}

class TDC_INCR_ENGINE final : public TDC_INCR {
public:
    explicit TDC_INCR_ENGINE(TDC_ACCESSORIES& accessories)
        : m_accessories(accessories),
          m_graph(*accessories.get_tdb_netlist()),
          m_times(accessories.get_times()),
          m_builder(m_graph) {
        m_graph.set_remembering(accessories.get_atom_netlist());
    }
    // These settings live in objects that outlast the engine, so without the reset they would
    // carry over to the next one.
    ~TDC_INCR_ENGINE() override {
        m_times.set_incremental(true);
        m_times.track_changed_registers(false);
        m_accessories.get_taint_manager()->set_preserving(false);
        m_graph.set_remembering(nullptr);
    }

    void full_timing_update() override { m_times.full_update(); }
    void incremental_timing_update() override { m_times.update(); }
    void set_incremental_timing(bool on) override { m_times.set_incremental(on); }
    void set_preserve_tainting(bool on) override { m_accessories.get_taint_manager()->set_preserving(on); }
    void update_clock_network() override { m_times.update(); }

    TDC_WNS_MAP get_wns_map() override;
    void get_wns_domains(std::vector<TDC_INCR_WNS_DOMAIN>& out) override;
    void get_min_margin_nodes(std::vector<TDB_NODE*>& out, TDC_INCR_WNS_DOMAIN* pair,
                              const TDC_WNS_MAP& map) override;
    void get_crit_range_nodes(int range, std::vector<std::pair<TDB_NODE*, int>>& out) override;
    void get_timing_endpoints(std::vector<TDB_NODE*>& out) override;

    int get_node_margin(TDB_NODE* node, const TDC_WNS_MAP& map, bool update) override;
    TDC_WNS_MAP get_node_domain_values(TDB_NODE* node, bool update) override;
    bool node_has_domain(TDB_NODE* node, TDC_INCR_WNS_DOMAIN* pair, bool update) override;
    // The list is ignored: the update is the same as for the other questions.
    void update_node_slacks(const std::vector<TDB_NODE*>&) override { m_times.update(); }
    bool is_node_in_clock_network(TDB_NODE* node) override {
        m_times.update();
        return m_times.is_in_clock_network(*node);
    }
    bool node_has_max_skew(TDB_NODE* node) override { return m_accessories.node_has_max_skew(node); }
    bool node_may_change(TDB_NODE* node) override { return m_accessories.node_may_change(node); }
    bool is_vx4_enabled() override { return true; }

    // The full update comes first so that changes held back while incremental timing is off do not
    // show up as differences.
    bool check_slack() override {
        m_times.full_update();
        return m_times.equals_fresh_analysis();
    }

    void track_changed_registers(bool on) override;
    void reset_changed_registers() override;
    const std::map<int, CDB_ATOM_NODE*>* get_changed_registers() override;
    void set_changed_registers(const std::map<int, CDB_ATOM_NODE*>& registers) override;

    void connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) override;
    void connect(TDB_NODE* source, CDB_ATOM_ITERM* load) override;
    void disconnect(CDB_ATOM_ITERM* load) override;
    void move_load(CDB_ATOM_OTERM* new_driver, CDB_ATOM_ITERM* load) override;
    void duplicate_output(CDB_ATOM_OTERM* original, CDB_ATOM_OTERM* duplicate) override;
    void copy_connection(CDB_ATOM_ITERM* new_iterm, CDB_ATOM_ITERM* template_iterm) override;
    void inherit_input_delay(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to) override;
    void delete_atom(CDB_ATOM_NODE* atom) override;
    void delete_input(TDB_NODE* node, CDB_ATOM_ITERM* iterm) override;
    void node_delay_changed(TDB_NODE*) override {}
    void end_history(bool is_followed) override;

private:
    // Up to which slack a pair's nodes are wanted, and what is taken off their slack for the answer.
    struct LIMIT {
        int slack;
        // With 0 the answer is the slack itself; with the pair's worst slack it is the margin.
        int base;
    };
    std::vector<std::pair<int, TDB_NODE*>> find_critical_nodes(const std::map<PAIR, LIMIT>& limits) const;
    void copy_cell_edges(const TDB_NODE& from, const TDB_NODE& to);

    TDC_ACCESSORIES& m_accessories;
    TDB_NETLIST& m_graph;
    TDC_TIMES& m_times;
    TDB_BUILDER m_builder;
};

// Answers

TDC_WNS_MAP TDC_INCR_ENGINE::get_wns_map() {
    m_times.update();
    TDC_WNS_MAP map;
    for (const auto& [pair, order] : m_times.get_slack_orders()) {
        // Orders ascend by slack, so the first entry is the worst. A pair whose order has run
        // empty is left out.
        if (!order.empty()) map[make_domain(pair)] = {order.begin()->first, order.begin()->first};
    }
    return map;
}

void TDC_INCR_ENGINE::get_wns_domains(std::vector<TDC_INCR_WNS_DOMAIN>& out) {
    for (const auto& entry : get_wns_map()) out.push_back(entry.first);
}

// The nodes wanted in some pair, with the smallest answer over these pairs; smallest first, then by
// id. Every such node lies on a path of such nodes to an end point, so the search starts there.
std::vector<std::pair<int, TDB_NODE*>> TDC_INCR_ENGINE::find_critical_nodes(
    const std::map<PAIR, LIMIT>& limits) const {
    std::vector<unsigned> waiting;
    for (const auto& [pair, limit] : limits) {
        const auto order = m_times.get_slack_orders().find(pair);
        if (order == m_times.get_slack_orders().end()) continue;
        for (const auto& [slack, node] : order->second) {
            // All later slacks of this order are larger still. An end point may be queued once for
            // each of several pairs; the search below takes it once.
            if (slack > limit.slack) break;
            waiting.push_back(node);
        }
    }
    std::ranges::sort(waiting);  // close ids are close in memory
    std::vector<std::pair<int, unsigned>> found;
    // Memory for the set comes from one growing buffer that is released as a whole at the end. It
    // must be declared before the set, which uses it until destroyed.
    std::pmr::monotonic_buffer_resource memory;
    std::pmr::unordered_set<unsigned> seen(&memory);
    while (!waiting.empty()) {
        TDB_NODE* node = m_graph.get_node(waiting.back());
        waiting.pop_back();
        // Marked as seen before its slacks are judged, so a node that is turned down is not judged
        // again when another path leads to it.
        if (!node || !seen.insert(node->get_id()).second) continue;
        int answer = INT_MAX;
        m_times.for_each_slack(node->get_id(), [&](PAIR pair, int slack) {
            const auto limit = limits.find(pair);
            if (limit == limits.end() || slack > limit->second.slack) return;
            // With limits {-150, base -200} and {60, base 10}, a node with slacks -180 and 15 in
            // these pairs gets min(20, 5) = 5.
            answer = std::min(answer, tdc_clamp(std::int64_t(slack) - limit->second.base));
        });
        // No wanted pair accepts the node, so the search does not go on to its sources either.
        // This keeps the walk to the critical part of the graph.
        if (answer == INT_MAX) continue;
        found.push_back({answer, node->get_id()});
        for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
            if (!(*i)->is_at_keeper()) waiting.push_back((*i)->get_src_node_id());
        }
    }
    // Sorting ids instead of pointers gives equal answers the same order in every run.
    std::ranges::sort(found);
    std::vector<std::pair<int, TDB_NODE*>> nodes;
    nodes.reserve(found.size());
    for (const auto& [answer, id] : found) nodes.push_back({answer, m_graph.get_node(id)});
    return nodes;
}

void TDC_INCR_ENGINE::get_min_margin_nodes(std::vector<TDB_NODE*>& out, TDC_INCR_WNS_DOMAIN* pair,
                                           const TDC_WNS_MAP& map) {
    m_times.update();
    std::map<PAIR, LIMIT> limits;
    for (const auto& [domain, values] : map) {
        // The limit comes from the caller's map, while the slacks are current. If the map says
        // -200 and the pair has improved to -150, nothing is found; if it has dropped to -250,
        // every node at -200 or below is.
        if (matches(pair, {domain.id1, domain.id2})) limits[{domain.id1, domain.id2}] = {values.slack, 0};
    }
    for (const auto& entry : find_critical_nodes(limits)) out.push_back(entry.second);
}

void TDC_INCR_ENGINE::get_crit_range_nodes(int range, std::vector<std::pair<TDB_NODE*, int>>& out) {
    std::map<PAIR, LIMIT> limits;
    for (const auto& [domain, values] : get_wns_map()) {
        // A worst slack of -200 and a range of 50 give the limit -150, so a node at -180 is
        // included with margin 20. The sum is made in 64 bits, as a large range could overflow an
        // int.
        limits[{domain.id1, domain.id2}] = {tdc_clamp(std::int64_t(values.slack) + range), values.slack};
    }
    for (const auto& [margin, node] : find_critical_nodes(limits)) out.push_back({node, margin});
}

void TDC_INCR_ENGINE::get_timing_endpoints(std::vector<TDB_NODE*>& out) {
    m_times.update();
    m_graph.for_each_node([&](TDB_NODE& node) {
        if (node.is_end_point()) out.push_back(&node);
    });
}

int TDC_INCR_ENGINE::get_node_margin(TDB_NODE* node, const TDC_WNS_MAP& map, bool update) {
    if (update) m_times.update();
    int margin = INT_MAX;
    // Pairs that the map lacks do not count, and INT_MAX remains if none is left. The margin is
    // negative when the node is worse than the map: slack -250 against -200 gives -50.
    m_times.for_each_slack(node->get_id(), [&](PAIR pair, int slack) {
        const auto worst = map.find(make_domain(pair));
        if (worst != map.end())
            margin = std::min(margin, tdc_clamp(std::int64_t(slack) - worst->second.slack));
    });
    return margin;
}

TDC_WNS_MAP TDC_INCR_ENGINE::get_node_domain_values(TDB_NODE* node, bool update) {
    if (update) m_times.update();
    TDC_WNS_MAP map;
    m_times.for_each_slack(node->get_id(), [&](PAIR pair, int slack) {
        map[make_domain(pair)] = {slack, slack};
    });
    return map;
}

bool TDC_INCR_ENGINE::node_has_domain(TDB_NODE* node, TDC_INCR_WNS_DOMAIN* pair, bool update) {
    if (update) m_times.update();
    // Without a particular pair the answer is true even for a node that has no slack at all.
    if (!pair || !pair->is_valid()) return true;
    bool has_domain = false;
    m_times.for_each_slack(node->get_id(), [&](PAIR own, int) { has_domain |= matches(pair, own); });
    return has_domain;
}

// Changed registers. What is pending belongs to the time before a record starts.

void TDC_INCR_ENGINE::track_changed_registers(bool on) {
    // The reset works in pending changes and clears the record before tracking is switched, so a
    // new record starts with the edits that follow.
    reset_changed_registers();
    m_times.track_changed_registers(on);
}

void TDC_INCR_ENGINE::reset_changed_registers() {
    // Must come before the clearing, or registers changed by edits already made would land in the
    // new record.
    m_times.update();
    m_times.get_changed_registers().clear();
}

const std::map<int, CDB_ATOM_NODE*>* TDC_INCR_ENGINE::get_changed_registers() {
    if (!m_times.is_tracking_changed_registers()) return nullptr;
    m_times.update();
    std::map<int, CDB_ATOM_NODE*>& registers = m_times.get_changed_registers();
    // An atom without a cell in the graph may have been deleted, so its entry, which holds a
    // pointer to it, must not reach the caller.
    std::erase_if(registers,
                  [this](const auto& entry) { return !m_graph.get_cell_from_atom_node_id(entry.first); });
    // This is the live record, not a copy: later updates, resets and calls of this method change
    // what the caller sees.
    return &registers;
}

void TDC_INCR_ENGINE::set_changed_registers(const std::map<int, CDB_ATOM_NODE*>& registers) {
    // Done first so that changes still pending are not added to the given registers by a later
    // update.
    m_times.update();
    m_times.get_changed_registers() = registers;
}

// Mirrored edits

TDB_EDGE* get_connection(const TDB_NODE& load) {
    // Takes the first fan-in edge as the connection, so it is meant for input nodes. Null means
    // that the input is unconnected.
    const TDB_EDGE_ITER edge = load.begin_fanin();
    return edge ? *edge : nullptr;
}

void copy_delays(const TDB_EDGE& from, TDB_EDGE& to) {
    for (const TDB_MAXMIN maxmin : {TDB_MAXIMUM, TDB_MINIMUM}) {
        // Relies on the values from TDB_RISE to TDB_FALL_TO_FALL being consecutive, so a new one
        // between them is copied too.
        for (int entry = TDB_RISE; entry <= TDB_FALL_TO_FALL; ++entry) {
            to.set_delay(from.get_delay(maxmin, TDB_DELAY_EDGE(entry)), maxmin, TDB_DELAY_EDGE(entry));
        }
    }
}

void TDC_INCR_ENGINE::connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    TDB_NODE* src = m_builder.get_or_make_node(driver);
    // Without a node for the driver, the load must not keep the edge from its former source.
    if (!src) return disconnect(load);
    m_graph.create_edge(src, m_builder.get_or_make_node(load), TDB_EDGE_FANIN_TYPE_DATA);
}

void TDC_INCR_ENGINE::connect(TDB_NODE* source, CDB_ATOM_ITERM* load) {
    // A source that the caller kept may be gone by now, or no longer drive the load.
    CDB_ATOM_OTERM* driver = load->get_source(CDB_TRAVERSE::FLAT);
    TDB_NODE* src = m_graph.get_node(source->get_id());
    // A source without an output terminal has nothing to compare with the driver and is taken as
    // it is. Otherwise the netlist decides, and the connection is made from the load's actual
    // driver.
    if (!src || (src->get_oterm() && src->get_oterm() != driver)) return connect(driver, load);
    m_graph.create_edge(src, m_builder.get_or_make_node(load), TDB_EDGE_FANIN_TYPE_DATA);
}

void TDC_INCR_ENGINE::disconnect(CDB_ATOM_ITERM* load) {
    const TDB_NODE* dst = m_graph.get_tdb_node_from_iterm(load);
    if (TDB_EDGE* edge = dst ? get_connection(*dst) : nullptr) m_graph.delete_edge(edge);
}

void TDC_INCR_ENGINE::move_load(CDB_ATOM_OTERM* new_driver, CDB_ATOM_ITERM* load) {
    const TDB_NODE* dst = m_graph.get_tdb_node_from_iterm(load);
    TDB_EDGE* edge = dst ? get_connection(*dst) : nullptr;
    TDB_NODE* src = m_builder.get_or_make_node(new_driver);
    // An existing edge just gets another source. Where there is no edge yet, connect makes one,
    // and where the new driver has no node, connect removes the old edge.
    if (!edge || !src) return connect(new_driver, load);
    TDB_EDGE::deprecated_connect_src_node(edge, src);
}

void TDC_INCR_ENGINE::duplicate_output(CDB_ATOM_OTERM* original, CDB_ATOM_OTERM* duplicate) {
    CDB_ATOM_NODE& from = *original->get_my_node();
    CDB_ATOM_NODE& to = *duplicate->get_my_node();
    for (CDB_ATOM_ITERM* iterm : to.iterms()) {
        CDB_ATOM_ITERM* tmpl = from.get_input_term_by_type(iterm->get_port_type(), iterm->get_port_index());
        // Inputs are paired by port type and index. One that the original lacks keeps the
        // connection and delays it has.
        if (tmpl) copy_connection(iterm, tmpl);
    }
    // Finds the node inside a cell, which is taken to be the last of its ids. A cell whose last
    // node is an input or output has none, and the result is null.
    const auto find_buried_node = [this](const CDB_ATOM_NODE& atom) -> TDB_NODE* {
        const TDB_NETLIST_CELL* cell = m_graph.get_cell_from_atom_node_id(atom.get_id());
        TDB_NODE* last =
            cell && !cell->get_node_ids().empty() ? m_graph.get_node(cell->get_node_ids().back()) : nullptr;
        return last && !last->is_input() && !last->is_output() ? last : nullptr;
    };
    const TDB_NODE* from_node = find_buried_node(from);
    const TDB_NODE* to_node = find_buried_node(to);
    // Copying from the inputs covers only the edges that leave them; those that leave the inner
    // node need this extra step.
    if (from_node && to_node) copy_cell_edges(*from_node, *to_node);
}

void TDC_INCR_ENGINE::copy_connection(CDB_ATOM_ITERM* new_iterm, CDB_ATOM_ITERM* template_iterm) {
    const TDB_NODE* from = m_graph.get_tdb_node_from_iterm(template_iterm);
    TDB_NODE* to = m_builder.get_or_make_node(new_iterm);
    // The template must already be in the graph, while the new input gets a node if it had none.
    if (!from || !to) return;
    const TDB_EDGE* connection = get_connection(*from);
    if (connection && connection->get_src_node()) {
        // The new input is driven by the template's source in the graph, whatever the netlist says
        // of its own driver.
        TDB_EDGE* copy = m_graph.create_edge(connection->get_src_node(), to, TDB_EDGE_FANIN_TYPE_DATA);
        copy_delays(*connection, *copy);
        m_graph.mark_edge_as_duplicate(connection, copy);
    } else {
        // An unconnected template leaves the new input unconnected as well. The delays inside the
        // cell are still copied below, as they do not depend on the connection.
        disconnect(new_iterm);
    }
    copy_cell_edges(*from, *to);
}

// Gives the edges that leave a node of one cell for another of it the delays of their likes.
void TDC_INCR_ENGINE::copy_cell_edges(const TDB_NODE& from, const TDB_NODE& to) {
    const auto is_like = [](const TDB_NODE& a, const TDB_NODE& b) {
        return a.is_output() == b.is_output() && a.get_port_type() == b.get_port_type() &&
               a.get_port_index() == b.get_port_index();
    };
    for (TDB_EDGE_ITER i = from.begin_fanout(); i; ++i) {
        // Interconnect leads out of the cell, where equal port types and indices would pair
        // unrelated nodes.
        if ((*i)->is_interconnect()) continue;
        for (TDB_EDGE_ITER j = to.begin_fanout(); j; ++j) {
            if ((*j)->is_interconnect() || !is_like(*(*i)->get_dst_node(), *(*j)->get_dst_node())) continue;
            copy_delays(**i, **j);
            // Among cell edges, only those of clock fan-in type are also marked as duplicates; the
            // others just receive the delays.
            if ((*i)->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK) {
                m_graph.mark_edge_as_duplicate(*i, *j);
            }
        }
    }
}

void TDC_INCR_ENGINE::inherit_input_delay(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to) {
    const TDB_NODE* from_node = m_graph.get_tdb_node_from_iterm(from);
    const TDB_NODE* to_node = m_graph.get_tdb_node_from_iterm(to);
    // Nothing is created or reconnected here, unlike in copy_connection: the receiving input keeps
    // its own driver, and if either node is missing nothing changes.
    if (!from_node || !to_node) return;
    const TDB_EDGE* from_connection = get_connection(*from_node);
    TDB_EDGE* to_connection = get_connection(*to_node);
    if (from_connection && to_connection) copy_delays(*from_connection, *to_connection);
    const TDB_EDGE_ITER from_clock = from_node->begin_fanout();
    const TDB_EDGE_ITER to_clock = to_node->begin_fanout();
    // For a pair of clock inputs, the delays of the first edge into each cell go along with those
    // of the connection.
    if (from_node->is_clock_input() && to_node->is_clock_input() && from_clock && to_clock) {
        copy_delays(**from_clock, **to_clock);
    }
}

void TDC_INCR_ENGINE::delete_atom(CDB_ATOM_NODE* atom) {
    // An atom that has no cell in the graph is passed over.
    if (TDB_NETLIST_CELL* cell = m_graph.get_cell_from_atom_node_id(atom->get_id()))
        m_graph.delete_cell(cell);
}

void TDC_INCR_ENGINE::delete_input(TDB_NODE* node, CDB_ATOM_ITERM* iterm) {
    // The terminal is read only when the caller has no node, and must still exist then. If it has
    // no node either, there is nothing to delete.
    if (!node) node = m_graph.get_tdb_node_from_iterm(iterm);
    if (node) m_graph.delete_node(node);
}

void TDC_INCR_ENGINE::end_history(bool is_followed) {
    m_graph.get_memory()->end_history();
    // The caller's word is not enough: while atoms are still reported to the taint manager, the
    // graph lags behind the netlist, and the delays have to wait for the rebuild.
    if (is_followed && m_accessories.get_taint_manager()->tdc_reflects_atom_netlist_exactly())
        m_graph.get_memory()->follow_edits();
}

}  // namespace

// The arguments are not used: netlist and graph come from the current accessories, which must
// therefore have been created before.
TDC_INCR* TDC_INCR::create_tdc_incr(CDB_ATOM_NETLIST*, TDB_NETLIST*, CMP_FACADE*) {
    return new TDC_INCR_ENGINE(*tdc_get_accessories());
}
