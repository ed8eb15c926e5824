#pragma once

#include <unordered_set>
#include <vector>

#include "host/timing/tdb.h"

// A level for every node of the graph, above those of all nodes that lead to it, so that times can
// be computed in one sweep. Edges at keepers don't count: paths start and end there.
// While there is a combinational loop, the edges that close it are left out.
class TDC_LEVELS {
public:
    explicit TDC_LEVELS(const TDB_NETLIST& graph) : m_graph(graph) {}

    int operator[](unsigned node) const { return node < m_levels.size() ? m_levels[node] : 0; }

    // Computes all levels anew.
    void rebuild();
    // Regards new edges at the price of the nodes that must rise. False when there is a loop: then the
    // levels must be rebuilt.
    bool add_edges(std::vector<unsigned> edges);

    bool has_loop() const { return !m_left_out.empty(); }
    bool is_left_out(const TDB_EDGE& edge) const { return has_loop() && m_left_out.contains(edge.get_id()); }

    // All nodes from the lowest level to the highest; there are none after new edges, until a rebuild.
    const std::vector<unsigned>& get_order() const { return m_order; }
    bool has_order() const { return !m_order.empty(); }

private:
    bool counts(const TDB_EDGE& edge) const { return !edge.is_at_keeper() && !is_left_out(edge); }
    unsigned sort_nodes(std::vector<int>& open_inputs);
    void leave_out_loops(const std::vector<int>& open_inputs);
    bool raise_from(const TDB_EDGE& edge, const std::unordered_set<unsigned>& ignored);

    const TDB_NETLIST& m_graph;
    TDB_SLOTS<int> m_levels;
    std::vector<unsigned> m_order;
    std::unordered_set<unsigned> m_left_out;  // edges
};
