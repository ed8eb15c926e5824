#include "host/timing/tdc_levels.h"

#include <queue>

namespace {

// The groups of nodes that all lead to each other, found in one walk with a stack of its own.
class CONNECTED_GROUPS {
public:
    explicit CONNECTED_GROUPS(const TDB_NETLIST& graph) : m_graph(graph) {
        graph.for_each_node([this](const TDB_NODE& node) { m_states.make(node.get_id()); });
        graph.for_each_node([this](const TDB_NODE& start) {
            if (m_states[start.get_id()].number == 0) enter(start.get_id());
            while (!m_path.empty()) m_path.back().next ? follow_edge() : leave();
        });
    }

    unsigned get_group(unsigned node) const { return m_states.find(node)->group; }
    int get_size(unsigned group) const { return m_states.find(group)->size; }

private:
    struct STATE {
        int number;    // in the order of the walk; 0 = not seen
        int lowest;    // number that the node leads back to
        TDB_ID group;  // named after one of its nodes
        int size;      // of the group that is named after this node
    };
    struct STEP {
        unsigned node;
        TDB_EDGE_ITER next;
    };

    void enter(unsigned node) {
        m_states[node].number = m_states[node].lowest = ++m_last_number;
        m_without_group.push_back(node);
        m_path.push_back({node, m_graph.get_node(node)->begin_fanout()});
    }
    void follow_edge() {
        STATE& state = m_states[m_path.back().node];
        const TDB_EDGE& edge = **m_path.back().next;
        ++m_path.back().next;
        if (edge.is_at_keeper()) return;
        const STATE& dst = m_states[edge.get_dst_node_id()];
        if (dst.number == 0) return enter(edge.get_dst_node_id());
        if (dst.group == TDB_NO_ID) state.lowest = std::min(state.lowest, dst.number);
    }
    void leave() {
        const unsigned node = m_path.back().node;
        STATE& state = m_states[node];
        m_path.pop_back();
        if (!m_path.empty()) {
            int& before = m_states[m_path.back().node].lowest;
            before = std::min(before, state.lowest);
        }
        if (state.lowest != state.number) return;
        while (state.group == TDB_NO_ID) {
            m_states[m_without_group.back()].group = node;
            m_without_group.pop_back();
            ++state.size;
        }
    }

    const TDB_NETLIST& m_graph;
    KTL_ID_TABLE<STATE> m_states;  // by node
    std::vector<unsigned> m_without_group;
    std::vector<STEP> m_path;
    int m_last_number = 0;
};

}  // namespace

void TDC_LEVELS::rebuild() {
    m_loops.clear();
    m_loop_of.clear();
    m_left_out.clear();
    if (!compute_levels()) {
        find_loops();
        compute_levels();
    }
    sort_nodes();
}

TDC_LEVELS::UNIT TDC_LEVELS::get_unit(unsigned node) const {
    if (m_loop_of.empty()) return {node, nullptr};
    const auto loop = m_loop_of.find(node);
    return {node, loop == m_loop_of.end() ? nullptr : &m_loops[loop->second]};
}

bool TDC_LEVELS::counts(const TDB_EDGE& edge) const {
    if (edge.is_at_keeper() || edge.get_src_node_id() == TDB_NO_ID) return false;
    return !has_loop() || (!is_left_out(edge) && get_unit(edge.get_src_node_id()).first() !=
                                                     get_unit(edge.get_dst_node_id()).first());
}

// One walk against the direction of the edges, with a stack of its own. False when it meets a loop
// that is not known yet.
bool TDC_LEVELS::compute_levels() {
    constexpr int NOT_SEEN = -1;
    constexpr int OPEN = -2;
    struct STEP {
        UNIT unit;
        std::size_t member;
        int level;
        TDB_EDGE_ITER next;
    };
    std::vector<STEP> path;
    const auto enter = [&](const UNIT& unit) {
        for (std::size_t i = 0; i < unit.size(); ++i) m_graph.get_level(unit[i]) = OPEN;
        path.push_back({unit, 0, 0, m_graph.get_node(unit.first())->begin_fanin()});
    };
    bool is_loop_met = false;
    const auto walk_from = [&](const TDB_NODE& node) {
        if (is_loop_met || m_graph.get_level(node.get_id()) != NOT_SEEN) return;
        enter(get_unit(node.get_id()));
        while (!path.empty()) {
            STEP& step = path.back();
            if (!step.next) {
                if (++step.member < step.unit.size()) {
                    step.next = m_graph.get_node(step.unit[step.member])->begin_fanin();
                    continue;
                }
                for (std::size_t i = 0; i < step.unit.size(); ++i)
                    m_graph.get_level(step.unit[i]) = step.level + int(i);
                path.pop_back();
                continue;
            }
            const TDB_EDGE& edge = **step.next;
            if (!counts(edge)) {
                ++step.next;
                continue;
            }
            const UNIT src = get_unit(edge.get_src_node_id());
            if (m_graph.get_level(src.last()) == OPEN) {
                is_loop_met = true;
                return;
            }
            if (m_graph.get_level(src.last()) == NOT_SEEN) {
                enter(src);  // and back to this edge
            } else {
                step.level = std::max(step.level, m_graph.get_level(src.last()) + 1);
                ++step.next;
            }
        }
    };
    m_graph.for_each_node([this](const TDB_NODE& node) { m_graph.get_level(node.get_id()) = NOT_SEEN; });
    m_graph.for_each_node(walk_from);
    return !is_loop_met;
}

// Within a level by id: neighbours in memory then follow each other in a sweep.
void TDC_LEVELS::sort_nodes() {
    std::vector<std::size_t> starts;  // of the levels in the order, and its end
    m_graph.for_each_node([&](const TDB_NODE& node) {
        const std::size_t level = m_graph.get_level(node.get_id());
        if (starts.size() < level + 2) starts.resize(level + 2, 0);
        ++starts[level + 1];
    });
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
    m_graph.for_each_node(
        [&](const TDB_NODE& node) { m_order[starts[m_graph.get_level(node.get_id())]++] = node.get_id(); });
}

void TDC_LEVELS::find_loops() {
    const CONNECTED_GROUPS groups(m_graph);
    std::unordered_map<unsigned, unsigned> loops;  // by group
    m_graph.for_each_node([&](const TDB_NODE& node) {
        const unsigned id = node.get_id();
        const unsigned group = groups.get_group(id);
        if (groups.get_size(group) == 1) return;  // single nodes are no loops
        const auto [loop, is_new] = loops.try_emplace(group, m_loops.size());
        if (is_new) m_loops.emplace_back();
        m_loops[loop->second].push_back(id);
        m_loop_of[id] = loop->second;
        for (TDB_EDGE_ITER i = node.begin_fanout(); i; ++i) {
            const unsigned dst = (*i)->get_dst_node_id();
            if (!(*i)->is_at_keeper() && groups.get_group(dst) == group && dst <= id)
                m_left_out.insert((*i)->get_id());
        }
    });
}

bool TDC_LEVELS::regard(const TDB_NETLIST::CHANGES& changes) {
    m_order.clear();
    if (has_loop()) {
        for (const unsigned id : changes.nodes) {
            if (m_loop_of.contains(id)) return false;
        }
    }
    // Edges that go up already need nothing. The others are ignored until their turn comes, so that
    // the levels always hold for the rest of the graph.
    std::vector<unsigned> edges;
    std::unordered_set<unsigned> ignored;
    const auto goes_up = [this](const TDB_EDGE& edge) {
        return m_graph.get_level(edge.get_src_node_id()) < m_graph.get_level(edge.get_dst_node_id());
    };
    for (const unsigned id : changes.edges) {
        const TDB_EDGE* edge = m_graph.get_edge(id);
        if (edge && counts(*edge) && !goes_up(*edge) && ignored.insert(id).second) edges.push_back(id);
    }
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
    // In the order of the levels before, each unit has its new level before it is taken.
    using ENTRY = std::pair<int, unsigned>;
    std::priority_queue<ENTRY, std::vector<ENTRY>, std::greater<ENTRY>> queue;
    const unsigned source = edge.get_src_node_id();
    const auto raise = [&](const UNIT& unit, int level) {
        const int rise = level - m_graph.get_level(unit.first());
        if (rise <= 0) return;
        queue.push({m_graph.get_level(unit.first()), unit.first()});
        for (std::size_t i = 0; i < unit.size(); ++i) m_graph.get_level(unit[i]) += rise;
    };
    if (edge.get_dst_node_id() == source) return false;
    raise(get_unit(edge.get_dst_node_id()), m_graph.get_level(source) + 1);
    while (!queue.empty()) {
        const UNIT unit = get_unit(queue.top().second);
        queue.pop();
        for (std::size_t member = 0; member < unit.size(); ++member) {
            for (TDB_EDGE_ITER i = m_graph.get_node(unit[member])->begin_fanout(); i; ++i) {
                if (!counts(**i) || (!ignored.empty() && ignored.contains((*i)->get_id()))) continue;
                if ((*i)->get_dst_node_id() == source) return false;
                raise(get_unit((*i)->get_dst_node_id()), m_graph.get_level(unit.last()) + 1);
            }
        }
    }
    return true;
}
