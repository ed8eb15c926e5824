// What holds at one node, from the nodes around it.
#include "host/timing/tdb_long_fanout.h"
#include "host/timing/tdc_times.h"

// Reads the stored arrivals of the sources, so these must be up to date before the node's turn
// comes.
void TDC_TIMES::gather_arrivals(const TDB_NODE& node, TDC_GATHERED& times) const {
    for (TDB_EDGE_ITER i = node.begin_fanin(); i; ++i) {
        const TDB_EDGE& edge = **i;
        // At a keeper the arrival starts anew from the clocks that reach it; the arrival stored
        // for the keeper itself is not read.
        if (edge.is_at_keeper()) {
            gather_at_keeper(*edge.get_src_node(), edge, 1, times);
            continue;
        }
        if (edge.get_src_node_id() == TDB_NO_ID || m_levels.is_left_out(edge)) continue;
        times.start_source();
        const ENTRY* entry = get_first(m_records[edge.get_src_node_id()].arrival);
        for (; entry; entry = entry->next) times.add_along(edge, entry->time, false);
    }
}

// For a node with very many loads, only the changed blocks of them are looked at, unless anew.
bool TDC_TIMES::gather_tails(const TDB_NODE& node, TDC_GATHERED& times, bool anew) const {
    TDB_LONG_FANOUT* loads = m_is_fresh_analysis ? nullptr : m_graph.get_long_fanout(node);
    if (!loads) {
        const TDB_EDGE_ITER first = node.begin_fanout();
        // INT_MAX lets the walk run to the end of the fanout chain.
        return gather_tails(first ? *first : nullptr, INT_MAX, times) || node.is_clock_input();
    }
    bool leads_to_clock_input = false;
    for (TDB_LONG_FANOUT::BLOCK& block : loads->get_blocks()) {
        // With three blocks of which the second is changed, only its edges are walked, and the
        // stored tails of the other two are merged as they are. A block must therefore be marked
        // whenever something behind its edges changes.
        if (block.is_changed || anew) {
            TDC_GATHERED block_times;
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

// Follows the fanout chain from the given edge for at most count edges, which lets one block be
// gathered by itself. A null edge adds nothing.
bool TDC_TIMES::gather_tails(const TDB_EDGE* edge, int count, TDC_GATHERED& times) const {
    bool leads_to_clock_input = false;
    for (; edge && count > 0; edge = m_graph.get_edge(edge->get_next_fanout_id()), --count) {
        // Clock edges give no tail, and being skipped here they don't count for
        // leads_to_clock_input either.
        if (edge->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK) continue;
        if (edge->is_at_keeper()) {
            gather_at_keeper(*edge->get_dst_node(), *edge, -1, times);
            continue;
        }
        if (m_levels.is_left_out(*edge)) continue;
        const RECORD& dst = m_records[edge->get_dst_node_id()];
        // Taken before the tails are looked at, so a destination without any still counts.
        leads_to_clock_input |= dst.leads_to_clock_input;
        times.start_source();
        for (const ENTRY* entry = get_first(dst.tail); entry; entry = entry->next) {
            times.add_along(*edge, entry->time, true);
        }
    }
    return leads_to_clock_input;
}

// The edge leaves the keeper or enters it. A later clock adds to the time of what it launches (sign 1)
// and takes from that of what it latches (sign -1).
void TDC_TIMES::gather_at_keeper(const TDB_NODE& keeper, const TDB_EDGE& edge, int sign,
                                 TDC_GATHERED& times) const {
    for (TDB_EDGE_ITER clock = keeper.begin_clock_edges(); clock; ++clock) {
        // With a clock delay of 30 and an edge delay of 50, sign 1 gives an arrival of 80 and sign
        // -1 a tail of 20. The sums are made in 64 bits, so they can't overflow an int.
        const std::int64_t skew = sign * std::int64_t((*clock)->get_max_delay());
        times.start_source();
        // Set 0 is empty, so a clock edge whose source no clock reaches adds nothing.
        for (const int id : m_clock_sets[m_records[(*clock)->get_src_node_id()].clocks]) {
            times.add(id, skew + edge.get_max_transition(0, 0), skew + edge.get_max_transition(1, 1));
        }
    }
}

// Returns a place in m_clock_sets, 0 when no clock reaches the node. Edges at a keeper are passed
// over, which keeps clocks from spreading through it.
unsigned TDC_TIMES::gather_clocks(const TDB_NODE& node) {
    unsigned clocks = 0;
    if (m_records[node.get_id()].is_clock_source) {
        // Several clocks may share a source, so the loop goes through all of them.
        for (int id = 0; id < get_clock_count(); ++id) {
            if (m_clocks[id].source == node.get_id()) clocks = unite(clocks, get_clock_set({id}));
        }
    }
    for (TDB_EDGE_ITER i = node.begin_fanin(); i; ++i) {
        if ((*i)->is_at_keeper() || (*i)->get_src_node_id() == TDB_NO_ID || m_levels.is_left_out(**i))
            continue;
        clocks = unite(clocks, m_records[(*i)->get_src_node_id()].clocks);
    }
    return clocks;
}

// Equal sets get the same number, so comparing numbers compares sets. The ids must be in ascending
// order, as set_union in unite needs them.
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
    // Ordering the two numbers lets {2, 5} and {5, 2} share one entry. The 0 only holds the place
    // until the union is known: {0, 2} and {1, 2} give {0, 1, 2}.
    const auto [found, is_new] = m_unions.try_emplace(std::minmax(clocks, others), 0);
    if (is_new) {
        std::vector<int> all;
        std::set_union(m_clock_sets[clocks].begin(), m_clock_sets[clocks].end(), m_clock_sets[others].begin(),
                       m_clock_sets[others].end(), std::back_inserter(all));
        found->second = get_clock_set(all);
    }
    return found->second;
}
