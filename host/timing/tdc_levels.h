#pragma once

#include <algorithm>
#include <atomic>
#include <climits>
#include <span>
#include <thread>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "host/common/gen.h"
#include "host/timing/tdb.h"

// A level for every node of the graph, above those of all nodes that lead to it, so that times can
// be computed in one sweep. Edges at keepers don't count: paths start and end there.
// Of a combinational loop, the edges that don't lead to a higher node id are left out. All nodes of
// the loop together then lie below what they lead to and above what leads to them.
class TDC_LEVELS {
public:
    explicit TDC_LEVELS(const TDB_NETLIST& graph) : m_graph(graph) {}

    int operator[](unsigned node) const { return m_graph.get_level(node); }

    // Computes all levels anew.
    void rebuild();
    // Regards new edges at the price of the nodes that must rise. False when they make a loop, or when a
    // node of one is among the changed nodes: then the levels must be rebuilt.
    bool regard(const TDB_NETLIST::CHANGES& changes);

    bool has_loop() const { return !m_left_out.empty(); }
    bool is_left_out(const TDB_EDGE& edge) const { return has_loop() && m_left_out.contains(edge.get_id()); }

    // Calls call(node) for all nodes, level by level from the lowest or from the highest. The nodes of
    // a level are shared out to threads, each with its own copy of call. Not after new edges, until a
    // rebuild: see can_sweep. announce(nodes) hears of each few nodes just before their turn.
    template <class ANNOUNCE, class CALL>
    void sweep(bool from_highest, const ANNOUNCE& announce, const CALL& call) const;
    bool can_sweep() const { return !m_order.empty(); }

private:
    static constexpr std::size_t MIN_NODES_TO_SHARE = 100000;  // in one level
    static constexpr std::size_t SHARE = 2000;                 // nodes that a thread takes at a time
    static constexpr std::size_t BATCH = 32;                   // nodes announced at a time

    // Places in the order that hold one large level, to be shared, or small ones in a row, for one thread.
    struct SECTION {
        std::size_t begin;
        std::size_t end;
        bool is_shared;
    };

    // What has a place of its own among the levels: a node, or all nodes of a loop by id.
    class UNIT {
    public:
        UNIT(unsigned node, const std::vector<unsigned>* loop) : m_node(node), m_loop(loop) {}
        std::size_t size() const { return m_loop ? m_loop->size() : 1; }
        unsigned operator[](std::size_t i) const { return m_loop ? (*m_loop)[i] : m_node; }
        unsigned first() const { return (*this)[0]; }
        unsigned last() const { return (*this)[size() - 1]; }

    private:
        unsigned m_node;
        const std::vector<unsigned>* m_loop;
    };

    UNIT get_unit(unsigned node) const;
    // The edge leads from one unit to another.
    bool counts(const TDB_EDGE& edge) const;
    bool compute_levels();
    void find_loops();
    void sort_nodes();
    bool raise_from(const TDB_EDGE& edge, const std::unordered_set<unsigned>& ignored);

    const TDB_NETLIST& m_graph;
    std::vector<unsigned> m_order;  // nodes by level, then id, as of the last rebuild
    std::vector<SECTION> m_sections;
    std::vector<std::vector<unsigned>> m_loops;        // nodes of each, by id
    std::unordered_map<unsigned, unsigned> m_loop_of;  // node to loop
    std::unordered_set<unsigned> m_left_out;           // edges
};

template <class ANNOUNCE, class CALL>
void TDC_LEVELS::sweep(bool from_highest, const ANNOUNCE& announce, const CALL& call) const {
    // A section begins when all of the one before is done. Nobody waits for a thread that has no share.
    struct PROGRESS {
        std::atomic<std::size_t> taken = 0;
        std::atomic<std::size_t> done = 0;
    };
    std::vector<PROGRESS> progress(m_sections.size());
    const auto work = [&] {
        CALL own_call = call;
        for (std::size_t step = 0; step < m_sections.size(); ++step) {
            const SECTION& section = m_sections[from_highest ? m_sections.size() - 1 - step : step];
            const std::size_t size = section.end - section.begin;
            const std::size_t share = section.is_shared ? SHARE : size;
            PROGRESS& now = progress[step];
            for (std::size_t first; (first = now.taken.fetch_add(share)) < size;) {
                const std::size_t last = std::min(first + share, size);
                for (std::size_t at = first; at < last; at += BATCH) {
                    const std::size_t count = std::min(BATCH, last - at);
                    const std::span nodes(
                        &m_order[from_highest ? section.end - at - count : section.begin + at], count);
                    announce(nodes);
                    for (std::size_t i = 0; i < count; ++i) own_call(nodes[from_highest ? count - 1 - i : i]);
                }
                if (now.done.fetch_add(last - first) + last - first == size) now.done.notify_all();
            }
            for (std::size_t done; (done = now.done.load()) < size;) now.done.wait(done);
        }
    };
    const bool is_large =
        std::any_of(m_sections.begin(), m_sections.end(), [](const SECTION& i) { return i.is_shared; });
    std::vector<std::thread> others;
    const int threads = is_large ? PUT_PROCESSOR_MANAGER::get_max_threads(INT_MAX) : 1;
    while (int(others.size()) < threads - 1) others.emplace_back(work);
    work();
    for (std::thread& other : others) other.join();
}
