#pragma once

#include <algorithm>
#include <barrier>
#include <climits>
#include <thread>
#include <unordered_set>
#include <vector>

#include "host/common/gen.h"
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

    // Calls call(node) for all nodes, level by level from the lowest or from the highest. The nodes of
    // a level are shared out to threads, each with its own copy of call. Not after new edges, until a
    // rebuild: see can_sweep.
    template <class CALL>
    void sweep(bool from_highest, const CALL& call) const;
    bool can_sweep() const { return !m_order.empty(); }

private:
    static constexpr std::size_t MIN_NODES_TO_SHARE = 20000;  // in one level

    bool counts(const TDB_EDGE& edge) const { return !edge.is_at_keeper() && !is_left_out(edge); }
    bool compute_levels();
    void leave_out_loops();
    void sort_nodes();
    bool raise_from(const TDB_EDGE& edge, const std::unordered_set<unsigned>& ignored);

    const TDB_NETLIST& m_graph;
    TDB_SLOTS<int> m_levels;
    std::vector<unsigned> m_order;            // nodes by level, then id, as of the last rebuild
    std::vector<std::size_t> m_level_starts;  // places in the order, and its end
    std::unordered_set<unsigned> m_left_out;  // edges
};

template <class CALL>
void TDC_LEVELS::sweep(bool from_highest, const CALL& call) const {
    const int levels = int(m_level_starts.size()) - 1;
    const auto get_start = [&](int step) { return m_level_starts[from_highest ? levels - 1 - step : step]; };
    const auto get_size = [&](int step) {
        const int level = from_highest ? levels - 1 - step : step;
        return m_level_starts[level + 1] - m_level_starts[level];
    };
    std::size_t largest = 0;
    for (int step = 0; step < levels; ++step) largest = std::max(largest, get_size(step));
    const int threads = largest < MIN_NODES_TO_SHARE ? 1 : PUT_PROCESSOR_MANAGER::get_max_threads(INT_MAX);

    std::barrier level_done(threads);
    const auto work = [&](int thread) {
        CALL own_call = call;
        for (int step = 0; step < levels;) {
            // Small levels in a row are left to one thread, which needs no barrier between them.
            const bool is_shared = threads > 1 && get_size(step) >= MIN_NODES_TO_SHARE;
            do {
                const std::size_t size = get_size(step);
                const std::size_t begin = is_shared ? size * thread / threads : 0;
                const std::size_t end = is_shared ? size * (thread + 1) / threads : thread == 0 ? size : 0;
                for (std::size_t i = begin; i < end; ++i) own_call(m_order[get_start(step) + i]);
                ++step;
            } while (!is_shared && step < levels && (threads == 1 || get_size(step) < MIN_NODES_TO_SHARE));
            level_done.arrive_and_wait();
        }
    };
    std::vector<std::thread> others;
    for (int thread = 1; thread < threads; ++thread) others.emplace_back(work, thread);
    work(0);
    for (std::thread& other : others) other.join();
}
