// Reads the times of a whole path, or of the whole graph.
#include "host/timing/tdc_times.h"

// Starts at the end point with the smallest slack of the pair and walks back, at each node taking
// a source whose stored arrival plus edge delay gives the node's own. Steps are collected from the
// end and reversed at last; a pair without end points gives an empty path.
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
    // Index 1 wins only when its sum is greater; a tie takes 0. Arrival {5, 7} with tail {4, 1}
    // gives 9 against 8, so the walk starts with 0.
    int direction = std::int64_t(arrival->at[1]) + tail->at[1] > std::int64_t(arrival->at[0]) + tail->at[0];
    while (node) {
        path.push_back({node, 0, arrival->at[direction]});
        // The source whose arrival and delay make up that of the node.
        const TDB_NODE* before = nullptr;
        for (TDB_EDGE_ITER i = node->begin_fanin(); i && !before; ++i) {
            const TDB_EDGE& edge = **i;
            // Edges at a keeper are not followed, so a node with no other fanin ends the walk.
            if (edge.is_at_keeper() || !edge.get_src_node() || m_levels.is_left_out(edge)) continue;
            const TDC_TIME* source = find_time(m_records[edge.get_src_node_id()].arrival, pair.launch);
            for (int from = 0; source && from < 2 && !before; ++from) {
                // An interconnect keeps the direction; other edges may have been entered with
                // either.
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

// Compares by content: the numbers of clock sets depend on the order in which the sets were first
// met, so get_clocks is compared instead.
bool TDC_TIMES::equals_fresh_analysis() const {
    TDC_TIMES fresh(m_graph);
    fresh.m_clocks = m_clocks;
    // Must be set before compute_all: gather_tails then leaves the blocks of long fanouts alone,
    // which belong to the shared graph.
    fresh.m_is_fresh_analysis = true;
    fresh.compute_all(false);

    std::vector<TDC_TIME> arrivals, tails;
    bool is_equal = true;
    m_graph.for_each_node([&](const TDB_NODE& node) {
        const RECORD& record = m_records[node.get_id()];
        const RECORD& other = fresh.m_records[node.get_id()];
        arrivals.clear();
        tails.clear();
        for (const ENTRY* i = get_first(other.arrival); i; i = i->next) arrivals.push_back(i->time);
        for (const ENTRY* i = get_first(other.tail); i; i = i->next) tails.push_back(i->time);
        is_equal = is_equal && equals(record.arrival, arrivals) && equals(record.tail, tails) &&
                   get_clocks(node) == fresh.get_clocks(node);
    });
    // A pair whose paths are gone may keep an empty order here, and that key alone would make the
    // maps differ.
    const auto is_filled = [](const auto& entry) { return !entry.second.empty(); };
    std::map<PAIR, SLACK_ORDER> orders;
    std::copy_if(m_slack_orders.begin(), m_slack_orders.end(), std::inserter(orders, orders.end()),
                 is_filled);
    return is_equal && orders == fresh.m_slack_orders;
}
