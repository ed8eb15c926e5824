#include "host/timing/tdc_levels.h"

#include <queue>

void TDC_LEVELS::rebuild() {
    m_left_out.clear();
    m_levels.grow_to(m_graph.get_node_count());
    std::vector<int> open_inputs;
    if (sort_nodes(open_inputs) == 0) return;
    leave_out_loops(open_inputs);
    sort_nodes(open_inputs);
}

// Fills order and levels; answers the number of nodes in or behind loops, which it cannot place.
// open_inputs: the edges into a node whose source is not placed.
unsigned TDC_LEVELS::sort_nodes(std::vector<int>& open_inputs) {
    const unsigned count = m_graph.get_node_count();
    unsigned nodes = 0;
    open_inputs.assign(count, 0);
    m_order.clear();
    m_order.reserve(count);
    for (unsigned id = 0; id < count; ++id) {
        const TDB_NODE* node = m_graph.get_node(id);
        if (!node) continue;
        ++nodes;
        for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
            if ((*i)->get_src_node_id() != TDB_NO_ID && counts(**i)) ++open_inputs[id];
        }
        if (open_inputs[id] > 0) continue;
        m_levels[id] = 0;
        m_order.push_back(id);
    }
    // First in, first out: the last source of a node to be placed is its highest one.
    for (std::size_t next = 0; next < m_order.size(); ++next) {
        const unsigned id = m_order[next];
        for (TDB_EDGE_ITER i = m_graph.get_node(id)->begin_fanout(); i; ++i) {
            const unsigned dst = (*i)->get_dst_node_id();
            if (!counts(**i) || --open_inputs[dst] > 0) continue;
            m_levels[dst] = m_levels[id] + 1;
            m_order.push_back(dst);
        }
    }
    return nodes - unsigned(m_order.size());
}

// In each strongly connected group, leaves out the edges that don't lead to a higher node id.
// The groups are found with one walk that keeps its own stack.
void TDC_LEVELS::leave_out_loops(const std::vector<int>& open_inputs) {
    constexpr int NOT_SEEN = 0;
    struct STEP {
        unsigned node;
        TDB_EDGE_ITER next;
    };
    std::vector<int> number(open_inputs.size(), NOT_SEEN);
    std::vector<int> lowest(open_inputs.size(), 0);  // number that the node leads back to
    std::vector<unsigned> group(open_inputs.size(), TDB_NO_ID);
    std::vector<unsigned> open_groups;
    std::vector<STEP> path;
    int last_number = 0;

    const auto enter = [&](unsigned node) {
        number[node] = lowest[node] = ++last_number;
        open_groups.push_back(node);
        path.push_back({node, m_graph.get_node(node)->begin_fanout()});
    };
    for (unsigned start = 0; start < open_inputs.size(); ++start) {
        if (open_inputs[start] <= 0 || number[start] != NOT_SEEN) continue;
        enter(start);
        while (!path.empty()) {
            const unsigned node = path.back().node;
            if (path.back().next) {
                const TDB_EDGE& edge = **path.back().next;
                ++path.back().next;
                const unsigned dst = edge.get_dst_node_id();
                if (edge.is_at_keeper()) continue;
                if (number[dst] == NOT_SEEN) {
                    enter(dst);
                } else if (group[dst] == TDB_NO_ID) {
                    lowest[node] = std::min(lowest[node], number[dst]);
                }
                continue;
            }
            path.pop_back();
            if (!path.empty()) {
                int& before = lowest[path.back().node];
                before = std::min(before, lowest[node]);
            }
            if (lowest[node] != number[node]) continue;
            while (group[node] == TDB_NO_ID) {
                group[open_groups.back()] = node;
                open_groups.pop_back();
            }
        }
    }
    for (unsigned id = 0; id < group.size(); ++id) {
        if (group[id] == TDB_NO_ID) continue;
        for (TDB_EDGE_ITER i = m_graph.get_node(id)->begin_fanout(); i; ++i) {
            const unsigned dst = (*i)->get_dst_node_id();
            if (!(*i)->is_at_keeper() && group[dst] == group[id] && dst <= id)
                m_left_out.insert((*i)->get_id());
        }
    }
}

bool TDC_LEVELS::add_edges(std::vector<unsigned> edges) {
    m_order.clear();
    if (has_loop()) return false;
    m_levels.grow_to(m_graph.get_node_count());
    // Edges that go up already need nothing. The others are ignored until their turn comes, so that
    // the levels always hold for the rest of the graph.
    std::unordered_set<unsigned> ignored;
    const auto goes_up = [this](const TDB_EDGE& edge) {
        return m_levels[edge.get_src_node_id()] < m_levels[edge.get_dst_node_id()];
    };
    std::erase_if(edges, [&](unsigned id) {
        const TDB_EDGE* edge = m_graph.get_edge(id);
        if (!edge || edge->is_at_keeper() || !edge->get_src_node() || goes_up(*edge)) return true;
        return !ignored.insert(id).second;
    });
    for (const unsigned id : edges) {
        ignored.erase(id);
        const TDB_EDGE& edge = *m_graph.get_edge(id);
        if (!goes_up(edge) && !raise_from(edge, ignored)) return false;
    }
    return true;
}

// Raises the destination above the source, and what lies behind it as far as needed. False when
// that leads back to the source.
bool TDC_LEVELS::raise_from(const TDB_EDGE& edge, const std::unordered_set<unsigned>& ignored) {
    // In the order of the levels before, each node has its new level before it is taken.
    using ENTRY = std::pair<int, unsigned>;
    std::priority_queue<ENTRY, std::vector<ENTRY>, std::greater<ENTRY>> queue;
    const unsigned source = edge.get_src_node_id();
    const auto raise = [&](unsigned node, int level) {
        if (m_levels[node] >= level) return;
        queue.push({m_levels[node], node});
        m_levels[node] = level;
    };
    if (edge.get_dst_node_id() == source) return false;
    raise(edge.get_dst_node_id(), m_levels[source] + 1);
    while (!queue.empty()) {
        const unsigned id = queue.top().second;
        queue.pop();
        for (TDB_EDGE_ITER i = m_graph.get_node(id)->begin_fanout(); i; ++i) {
            const unsigned dst = (*i)->get_dst_node_id();
            if ((*i)->is_at_keeper() || (!ignored.empty() && ignored.contains((*i)->get_id()))) continue;
            if (dst == source) return false;
            raise(dst, m_levels[id] + 1);
        }
    }
    return true;
}
