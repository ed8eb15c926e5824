#include "host/timing/tdc_levels.h"

#include <queue>

void TDC_LEVELS::rebuild() {
    m_left_out.clear();
    m_levels.grow_to(m_graph.get_node_count());
    if (!compute_levels()) {
        leave_out_loops();
        compute_levels();
    }
    sort_nodes();
}

// One walk against the direction of the edges, with a stack of its own. False when it meets a loop.
bool TDC_LEVELS::compute_levels() {
    constexpr int NOT_SEEN = -1;
    constexpr int OPEN = -2;
    struct STEP {
        unsigned node;
        int level;
        TDB_EDGE_ITER next;
    };
    std::vector<STEP> path;
    const auto enter = [&](const TDB_NODE& node) {
        m_levels[node.get_id()] = OPEN;
        path.push_back({node.get_id(), 0, node.begin_fanin()});
    };
    for (unsigned id = 0; id < m_graph.get_node_count(); ++id) m_levels[id] = NOT_SEEN;
    for (unsigned id = 0; id < m_graph.get_node_count(); ++id) {
        const TDB_NODE* start = m_graph.get_node(id);
        if (!start || m_levels[id] != NOT_SEEN) continue;
        enter(*start);
        while (!path.empty()) {
            STEP& step = path.back();
            if (!step.next) {
                m_levels[step.node] = step.level;
                path.pop_back();
                continue;
            }
            const TDB_EDGE& edge = **step.next;
            const unsigned src = edge.get_src_node_id();
            if (src == TDB_NO_ID || !counts(edge)) {
                ++step.next;
            } else if (m_levels[src] == OPEN) {
                return false;
            } else if (m_levels[src] == NOT_SEEN) {
                enter(*m_graph.get_node(src));  // and back to this edge
            } else {
                step.level = std::max(step.level, m_levels[src] + 1);
                ++step.next;
            }
        }
    }
    return true;
}

// Within a level by id: neighbours in memory then follow each other in a sweep.
void TDC_LEVELS::sort_nodes() {
    std::vector<std::size_t> starts;  // of the levels in the order, and its end
    for (unsigned id = 0; id < m_graph.get_node_count(); ++id) {
        if (!m_graph.get_node(id)) continue;
        const std::size_t level = m_levels[id];
        if (starts.size() < level + 2) starts.resize(level + 2, 0);
        ++starts[level + 1];
    }
    for (std::size_t level = 1; level < starts.size(); ++level) starts[level] += starts[level - 1];

    m_sections.clear();
    for (std::size_t level = 1; level < starts.size(); ++level) {
        const bool is_shared = starts[level] - starts[level - 1] >= MIN_NODES_TO_SHARE;
        if (!is_shared && !m_sections.empty() && !m_sections.back().is_shared) {
            m_sections.back().end = starts[level];
        } else {
            m_sections.push_back({starts[level - 1], starts[level], is_shared});
        }
    }
    m_order.resize(starts.empty() ? 0 : starts.back());
    for (unsigned id = 0; id < m_graph.get_node_count(); ++id) {
        if (m_graph.get_node(id)) m_order[starts[m_levels[id]]++] = id;
    }
}

// In each strongly connected group, leaves out the edges that don't lead to a higher node id.
// The groups are found with one walk, again with a stack of its own.
void TDC_LEVELS::leave_out_loops() {
    constexpr int NOT_SEEN = 0;
    struct STEP {
        unsigned node;
        TDB_EDGE_ITER next;
    };
    const unsigned count = m_graph.get_node_count();
    std::vector<int> number(count, NOT_SEEN);
    std::vector<int> lowest(count, 0);  // number that the node leads back to
    std::vector<unsigned> group(count, TDB_NO_ID);
    std::vector<unsigned> open_groups;
    std::vector<STEP> path;
    int last_number = 0;

    const auto enter = [&](unsigned node) {
        number[node] = lowest[node] = ++last_number;
        open_groups.push_back(node);
        path.push_back({node, m_graph.get_node(node)->begin_fanout()});
    };
    for (unsigned start = 0; start < count; ++start) {
        if (!m_graph.get_node(start) || number[start] != NOT_SEEN) continue;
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
    for (unsigned id = 0; id < m_graph.get_edge_count(); ++id) {
        const TDB_EDGE* edge = m_graph.get_edge(id);
        if (!edge || edge->is_at_keeper() || edge->get_src_node_id() == TDB_NO_ID) continue;
        const unsigned src = edge->get_src_node_id();
        const unsigned dst = edge->get_dst_node_id();
        if (group[src] == group[dst] && dst <= src) m_left_out.insert(id);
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
