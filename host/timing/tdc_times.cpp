#include "host/timing/tdc_times.h"

#include <utility>

#include "host/timing/tdb_long_fanout.h"

// The largest times by clock, in ascending order. Each source offers its clocks in that order too,
// so that sources with many clocks are merged in one go.
class TDC_TIMES::GATHERED {
public:
    void clear() { m_times.clear(); }
    void start_source() { m_place = 0; }
    void add(int clock, std::int64_t rise, std::int64_t fall) {
        while (m_place < m_times.size() && m_times[m_place].clock < clock) ++m_place;
        const TDC_TIME time{clock, {tdc_clamp(rise), tdc_clamp(fall)}};
        if (m_place == m_times.size() || m_times[m_place].clock != clock) {
            m_times.insert(m_times.begin() + m_place, time);
            return;
        }
        TDC_TIME& known = m_times[m_place];
        known.at[0] = std::max(known.at[0], time.at[0]);
        known.at[1] = std::max(known.at[1], time.at[1]);
    }
    const std::vector<TDC_TIME>& get() const { return m_times; }

private:
    std::vector<TDC_TIME> m_times;
    std::size_t m_place = 0;
};

int TDC_TIMES::add_clock(int period, CDB_ATOM_OTERM* source) {
    const TDB_NODE* node = m_graph.get_tdb_node_from_oterm(source);
    m_clocks.push_back({period, node ? node->get_id() : TDB_NO_ID, source});
    m_needs_full_update = true;
    return get_clock_count() - 1;
}

bool TDC_TIMES::is_in_clock_network(const TDB_NODE& node) const {
    return node.get_id() < m_records.size() && m_records[node.get_id()].is_in_clock_network();
}

const std::vector<int>& TDC_TIMES::get_clocks(const TDB_NODE& node) const {
    return m_clock_sets[is_in_clock_network(node) ? m_records[node.get_id()].clocks : 0];
}

// Times of one node

void TDC_TIMES::gather_arrivals(const TDB_NODE& node, GATHERED& times) const {
    for (TDB_EDGE_ITER i = node.begin_fanin(); i; ++i) {
        const TDB_EDGE& edge = **i;
        if (edge.is_at_keeper()) {
            for (TDB_EDGE_ITER clock = edge.get_src_node()->begin_clock_edges(); clock; ++clock) {
                const std::int64_t launch = (*clock)->get_max_delay();
                times.start_source();
                for (const int id : m_clock_sets[m_records[(*clock)->get_src_node_id()].clocks]) {
                    times.add(id, launch + edge.get_max_transition(0, 0),
                              launch + edge.get_max_transition(1, 1));
                }
            }
            continue;
        }
        if (edge.get_src_node_id() == TDB_NO_ID || m_levels.is_left_out(edge)) continue;
        times.start_source();
        const ENTRY* entry = get_first(m_records[edge.get_src_node_id()].arrival);
        for (; entry; entry = entry->next) {
            const std::int64_t rise = entry->time.at[0];
            const std::int64_t fall = entry->time.at[1];
            if (edge.is_interconnect()) {
                times.add(entry->time.clock, rise + edge.get_max_transition(0, 0),
                          fall + edge.get_max_transition(1, 1));
            } else {
                times.add(
                    entry->time.clock,
                    std::max(rise + edge.get_max_transition(0, 0), fall + edge.get_max_transition(1, 0)),
                    std::max(rise + edge.get_max_transition(0, 1), fall + edge.get_max_transition(1, 1)));
            }
        }
    }
}

// For a node with very many loads, only the changed blocks of them are looked at, unless anew.
bool TDC_TIMES::gather_tails(const TDB_NODE& node, GATHERED& times, bool anew) const {
    TDB_LONG_FANOUT* loads = m_is_fresh_analysis ? nullptr : m_graph.get_long_fanout(node);
    if (!loads) {
        const TDB_EDGE_ITER first = node.begin_fanout();
        return gather_tails(first ? *first : nullptr, INT_MAX, times) || node.is_clock_input();
    }
    bool leads_to_clock_input = false;
    for (TDB_LONG_FANOUT::BLOCK& block : loads->get_blocks()) {
        if (block.is_changed || anew) {
            GATHERED block_times;
            block.leads_to_clock_input =
                gather_tails(m_graph.get_edge(block.first_edge), block.size, block_times);
            block.tails = block_times.get();
            block.is_changed = false;
        }
        leads_to_clock_input |= block.leads_to_clock_input;
        times.start_source();
        for (const TDC_TIME& time : block.tails) times.add(time.clock, time.at[0], time.at[1]);
    }
    return leads_to_clock_input;
}

bool TDC_TIMES::gather_tails(const TDB_EDGE* edge, int count, GATHERED& times) const {
    bool leads_to_clock_input = false;
    for (; edge && count > 0; edge = m_graph.get_edge(edge->get_next_fanout_id()), --count) {
        if (edge->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK) continue;
        if (edge->is_at_keeper()) {
            for (TDB_EDGE_ITER clock = edge->get_dst_node()->begin_clock_edges(); clock; ++clock) {
                const std::int64_t latch = (*clock)->get_max_delay();
                times.start_source();
                for (const int id : m_clock_sets[m_records[(*clock)->get_src_node_id()].clocks]) {
                    times.add(id, edge->get_max_transition(0, 0) - latch,
                              edge->get_max_transition(1, 1) - latch);
                }
            }
            continue;
        }
        if (m_levels.is_left_out(*edge)) continue;
        const RECORD& dst = m_records[edge->get_dst_node_id()];
        leads_to_clock_input |= dst.leads_to_clock_input;
        times.start_source();
        for (const ENTRY* entry = get_first(dst.tail); entry; entry = entry->next) {
            const std::int64_t rise = entry->time.at[0];
            const std::int64_t fall = entry->time.at[1];
            if (edge->is_interconnect()) {
                times.add(entry->time.clock, edge->get_max_transition(0, 0) + rise,
                          edge->get_max_transition(1, 1) + fall);
            } else {
                times.add(
                    entry->time.clock,
                    std::max(edge->get_max_transition(0, 0) + rise, edge->get_max_transition(0, 1) + fall),
                    std::max(edge->get_max_transition(1, 0) + rise, edge->get_max_transition(1, 1) + fall));
            }
        }
    }
    return leads_to_clock_input;
}

unsigned TDC_TIMES::gather_clocks(const TDB_NODE& node) {
    unsigned clocks = 0;
    if (m_records[node.get_id()].is_clock_source) {
        for (int id = 0; id < get_clock_count(); ++id) {
            if (m_clocks[id].source == node.get_id()) clocks = unite(clocks, get_clock_set({id}));
        }
    }
    for (TDB_EDGE_ITER i = node.begin_fanin(); i; ++i) {
        if ((*i)->is_at_keeper() || (*i)->get_src_node_id() == TDB_NO_ID) continue;
        clocks = unite(clocks, m_records[(*i)->get_src_node_id()].clocks);
    }
    return clocks;
}

unsigned TDC_TIMES::get_clock_set(const std::vector<int>& clocks) {
    const auto found = std::find(m_clock_sets.begin(), m_clock_sets.end(), clocks);
    if (found == m_clock_sets.end()) {
        m_clock_sets.push_back(clocks);
        return unsigned(m_clock_sets.size()) - 1;
    }
    return unsigned(found - m_clock_sets.begin());
}

unsigned TDC_TIMES::unite(unsigned clocks, unsigned others) {
    if (clocks == others || others == 0) return clocks;
    if (clocks == 0) return others;
    const auto [found, is_new] = m_unions.try_emplace(std::minmax(clocks, others), 0);
    if (is_new) {
        std::vector<int> all;
        std::set_union(m_clock_sets[clocks].begin(), m_clock_sets[clocks].end(), m_clock_sets[others].begin(),
                       m_clock_sets[others].end(), std::back_inserter(all));
        found->second = get_clock_set(all);
    }
    return found->second;
}

bool TDC_TIMES::equals(const ENTRY& head, const std::vector<TDC_TIME>& times) {
    const ENTRY* entry = get_first(head);
    for (const TDC_TIME& time : times) {
        if (!entry || entry->time != time) return false;
        entry = entry->next;
    }
    return !entry;
}

void TDC_TIMES::store(ENTRY& head, const std::vector<TDC_TIME>& times) {
    head.time = times.empty() ? TDC_TIME{-1, {0, 0}} : times[0];
    if (times.size() < 2 && !head.next) return;

    const std::lock_guard lock(m_pool_mutex);
    ENTRY* last = &head;
    for (std::size_t i = 1; i < times.size(); ++i) {
        if (!last->next) {
            if (!m_free_entries) {
                m_pool.grow_to(m_pool.size() + 1);
                m_free_entries = &m_pool[m_pool.size() - 1];
            }
            last->next = std::exchange(m_free_entries, m_free_entries->next);
            last->next->next = nullptr;
        }
        last = last->next;
        last->time = times[i];
    }
    // What is left over goes back to the pool.
    while (ENTRY* spare = last->next) {
        last->next = spare->next;
        spare->next = m_free_entries;
        m_free_entries = spare;
    }
}

// Full update

void TDC_TIMES::compute_all(bool is_order_good) {
    if (!is_order_good) m_levels.rebuild();
    m_records.grow_to(m_graph.get_node_count());
    m_slack_orders.clear();
    for (unsigned id = 0; id < m_records.size(); ++id) {
        const TDB_NODE* node = m_graph.get_node(id);
        if (m_records[id].is_end_point || (node && node->is_end_point())) touch(id);
        if (node) continue;
        store(m_records[id].arrival, {});
        store(m_records[id].tail, {});
        m_records[id].leads_to_clock_input = false;
    }
    spread_clocks();

    m_levels.sweep(true, [this, times = GATHERED()](unsigned id) mutable {
        const TDB_NODE& node = *m_graph.get_node(id);
        if (node.is_keeper()) return;
        RECORD& record = m_records[id];
        times.clear();
        record.leads_to_clock_input = gather_tails(node, times, true);
        if (record.is_in_clock_network()) times.clear();
        store(record.tail, times.get());
    });
    m_levels.sweep(false, [this, times = GATHERED()](unsigned id) mutable {
        const TDB_NODE& node = *m_graph.get_node(id);
        if (node.is_keeper()) return;
        RECORD& record = m_records[id];
        times.clear();
        if (!record.is_in_clock_network()) gather_arrivals(node, times);
        store(record.arrival, times.get());
    });
    settle_touched();
    m_needs_full_update = false;
}

void TDC_TIMES::spread_clocks() {
    for (unsigned id = 0; id < m_records.size(); ++id) {
        m_records[id].clocks = 0;
        m_records[id].is_clock_source = false;
    }
    std::vector<unsigned> reached;
    for (int id = 0; id < get_clock_count(); ++id) {
        const CLOCK& clock = m_clocks[id];
        const TDB_NODE* source = m_graph.get_node(clock.source);
        if (!source || source->get_oterm() != clock.source_oterm) continue;
        RECORD& record = m_records[clock.source];
        record.is_clock_source = true;
        record.clocks = unite(record.clocks, get_clock_set({id}));
        reached.push_back(clock.source);
    }
    while (!reached.empty()) {
        const unsigned id = reached.back();
        reached.pop_back();
        for (TDB_EDGE_ITER i = m_graph.get_node(id)->begin_fanout(); i; ++i) {
            if ((*i)->is_at_keeper()) continue;
            RECORD& dst = m_records[(*i)->get_dst_node_id()];
            const unsigned clocks = unite(dst.clocks, m_records[id].clocks);
            if (clocks == dst.clocks) continue;
            dst.clocks = clocks;
            reached.push_back((*i)->get_dst_node_id());
        }
    }
}

// Incremental update

void TDC_TIMES::work_in_changes() {
    const TDB_NETLIST::CHANGES changes = m_graph.take_changes();
    // Beyond some share of the design, a sweep over all of it is faster.
    if (m_needs_full_update || changes.nodes.size() > m_graph.get_node_count() / 100 + 100) {
        return compute_all(!changes.is_structural && m_levels.can_sweep());
    }
    if (changes.is_structural && !m_levels.add_edges(changes.edges)) return compute_all(false);
    m_records.grow_to(m_graph.get_node_count());
    for (const unsigned id : changes.nodes) {
        const TDB_NODE* node = m_graph.get_node(id);
        if (node && node->is_keeper()) {
            queue_around_keeper(*node);
            continue;
        }
        if (m_records[id].is_end_point != (node && node->is_end_point())) touch(id);
        queue_forward(id);
        queue_backward(id);
    }
    // Whether a node is in the clock network depends on both directions.
    while (!m_backward.empty() || !m_forward.empty()) {
        while (!m_backward.empty()) {
            const unsigned id = m_backward.top().node;
            m_backward.pop();
            refresh_backward(id);
        }
        while (!m_forward.empty()) {
            const unsigned id = m_forward.top().node;
            m_forward.pop();
            refresh_forward(id);
        }
    }
    settle_touched();
}

void TDC_TIMES::queue_forward(unsigned node) {
    if (m_records[node].is_forward_queued) return;
    m_records[node].is_forward_queued = true;
    m_forward.push({m_levels[node], node});
}

void TDC_TIMES::queue_backward(unsigned node) {
    if (m_records[node].is_backward_queued) return;
    m_records[node].is_backward_queued = true;
    m_backward.push({m_levels[node], node});
}

// The clock at a keeper counts for all inputs and outputs of its cell.
void TDC_TIMES::queue_around_keeper(const TDB_NODE& keeper) {
    for (TDB_EDGE_ITER i = keeper.begin_fanin(); i; ++i) queue_backward((*i)->get_src_node_id());
    for (TDB_EDGE_ITER i = keeper.begin_fanout(); i; ++i) queue_forward((*i)->get_dst_node_id());
}

void TDC_TIMES::refresh_forward(unsigned id) {
    RECORD& record = m_records[id];
    record.is_forward_queued = false;
    const TDB_NODE* node = m_graph.get_node(id);

    bool is_changed = false;
    const unsigned clocks = node ? gather_clocks(*node) : 0;
    if (clocks != record.clocks) {
        is_changed = true;
        record.clocks = clocks;
        queue_backward(id);
        if (node && node->is_clock_input()) {
            for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
                if ((*i)->is_at_keeper()) queue_around_keeper(*(*i)->get_dst_node());
            }
        }
    }
    GATHERED times;
    if (node && !record.is_in_clock_network()) gather_arrivals(*node, times);
    if (!equals(record.arrival, times.get())) {
        is_changed = true;
        if (record.is_end_point) touch(id);
        store(record.arrival, times.get());
    }
    if (!is_changed || !node) return;
    for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
        if (!(*i)->is_at_keeper()) queue_forward((*i)->get_dst_node_id());
    }
}

void TDC_TIMES::refresh_backward(unsigned id) {
    RECORD& record = m_records[id];
    record.is_backward_queued = false;
    const TDB_NODE* node = m_graph.get_node(id);

    GATHERED times;
    const bool leads_to_clock_input = node && gather_tails(*node, times, false);
    const bool is_lead_changed = leads_to_clock_input != record.leads_to_clock_input;
    record.leads_to_clock_input = leads_to_clock_input;
    if (is_lead_changed) queue_forward(id);
    if (record.is_in_clock_network()) times.clear();
    const bool is_tail_changed = !equals(record.tail, times.get());
    if (is_tail_changed) {
        if (record.is_end_point) touch(id);
        store(record.tail, times.get());
    }
    if (!node || (!is_lead_changed && !is_tail_changed)) return;
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        const TDB_NODE* src = (*i)->get_src_node();
        if (!src || (*i)->is_at_keeper()) continue;
        if (TDB_LONG_FANOUT* loads = m_graph.get_long_fanout(*src)) loads->get_block(id).is_changed = true;
        queue_backward(src->get_id());
    }
}

// End points

// Takes the slacks of an end point out of the orders before they change.
void TDC_TIMES::touch(unsigned id) {
    RECORD& record = m_records[id];
    if (record.is_touched) return;
    record.is_touched = true;
    m_touched.push_back(id);
    if (!record.is_end_point || (m_slack_orders.empty() && !m_is_tracking)) return;
    for_each_slack(id, [&](PAIR pair, int slack) {
        const auto order = m_slack_orders.find(pair);
        if (order != m_slack_orders.end()) order->second.erase({slack, id});
        if (m_is_tracking) m_old_slacks.push_back({pair, slack, id});
    });
}

void TDC_TIMES::settle_touched() {
    const bool is_anew = m_slack_orders.empty();
    std::map<PAIR, std::vector<std::pair<int, unsigned>>> all;
    std::vector<SLACK> slacks;
    auto old = m_old_slacks.begin();
    for (const unsigned id : m_touched) {
        const TDB_NODE* node = m_graph.get_node(id);
        RECORD& record = m_records[id];
        const bool is_new = !record.is_end_point;
        record.is_touched = false;
        record.is_end_point = node && node->is_end_point();
        slacks.clear();
        if (record.is_end_point) {
            for_each_slack(id, [&](PAIR pair, int slack) {
                if (is_anew) {
                    all[pair].push_back({slack, id});
                } else {
                    m_slack_orders[pair].insert({slack, id});
                }
                if (m_is_tracking) slacks.push_back({pair, slack, id});
            });
        }
        if (!m_is_tracking) continue;
        const auto old_begin = old;
        while (old != m_old_slacks.end() && old->node == id) ++old;
        if (!record.is_end_point || node->get_cell()->get_kind() != TDB_NETLIST_CELL::REGISTER) continue;
        if (is_new || !std::equal(old_begin, old, slacks.begin(), slacks.end())) {
            m_changed_registers[int(node->get_cell()->get_atom_id())] = node->get_cell()->get_atom();
        }
    }
    for (auto& [pair, order] : all) {
        std::sort(order.begin(), order.end());
        m_slack_orders[pair] = SLACK_ORDER(order.begin(), order.end());
    }
    m_touched.clear();
    m_old_slacks.clear();
}

// Reports and checks

std::vector<TDC_TIMES::STEP> TDC_TIMES::get_worst_path(PAIR pair) const {
    std::vector<STEP> path;
    const auto order = m_slack_orders.find(pair);
    if (order == m_slack_orders.end() || order->second.empty()) return path;

    const auto find_time = [](const ENTRY& head, int clock) {
        const ENTRY* entry = get_first(head);
        while (entry && entry->time.clock != clock) entry = entry->next;
        return entry ? &entry->time : nullptr;
    };
    const TDB_NODE* node = m_graph.get_node(order->second.begin()->second);
    const TDC_TIME* arrival = find_time(m_records[node->get_id()].arrival, pair.launch);
    const TDC_TIME* tail = find_time(m_records[node->get_id()].tail, pair.latch);
    int direction = std::int64_t(arrival->at[1]) + tail->at[1] > std::int64_t(arrival->at[0]) + tail->at[0];
    while (node) {
        path.push_back({node, 0, arrival->at[direction]});
        // The source whose arrival and delay make up that of the node.
        const TDB_NODE* before = nullptr;
        for (TDB_EDGE_ITER i = node->begin_fanin(); i && !before; ++i) {
            const TDB_EDGE& edge = **i;
            if (edge.is_at_keeper() || !edge.get_src_node() || m_levels.is_left_out(edge)) continue;
            const TDC_TIME* source = find_time(m_records[edge.get_src_node_id()].arrival, pair.launch);
            for (int from = 0; source && from < 2 && !before; ++from) {
                if (edge.is_interconnect() && from != direction) continue;
                const int delay = edge.get_max_transition(from, direction);
                if (tdc_clamp(std::int64_t(source->at[from]) + delay) != path.back().arrival) continue;
                path.back().delay = delay;
                before = edge.get_src_node();
                arrival = source;
                direction = from;
            }
        }
        node = before;
    }
    std::reverse(path.begin(), path.end());
    return path;
}

bool TDC_TIMES::equals_fresh_analysis() const {
    TDC_TIMES fresh(m_graph);
    fresh.m_clocks = m_clocks;
    fresh.m_is_fresh_analysis = true;
    fresh.compute_all(false);

    std::vector<TDC_TIME> arrivals, tails;
    for (unsigned id = 0; id < m_records.size(); ++id) {
        const TDB_NODE* node = m_graph.get_node(id);
        if (!node) continue;
        const RECORD& other = fresh.m_records[id];
        arrivals.clear();
        tails.clear();
        for (const ENTRY* i = get_first(other.arrival); i; i = i->next) arrivals.push_back(i->time);
        for (const ENTRY* i = get_first(other.tail); i; i = i->next) tails.push_back(i->time);
        if (!equals(m_records[id].arrival, arrivals) || !equals(m_records[id].tail, tails)) return false;
        if (get_clocks(*node) != fresh.get_clocks(*node)) return false;
    }
    const auto is_filled = [](const auto& entry) { return !entry.second.empty(); };
    std::map<PAIR, SLACK_ORDER> orders;
    std::copy_if(m_slack_orders.begin(), m_slack_orders.end(), std::inserter(orders, orders.end()),
                 is_filled);
    return orders == fresh.m_slack_orders;
}
