#pragma once

#include <map>
#include <mutex>
#include <queue>
#include <set>
#include <vector>

#include "host/timing/tdb.h"
#include "host/timing/tdc_gathered.h"
#include "host/timing/tdc_levels.h"

// The times of every node of a graph and the slacks that follow from them:
// - arrival: when the last path that a clock launches reaches the node;
// - tail: how long the longest path takes from there to an end point that a clock latches;
// - slack of a pair of clocks: the shorter of their periods less arrival and tail.
// Nodes of the clock network have none. An update recomputes what lies before and behind changed
// edges, and stops where nothing changes.
class TDC_TIMES {
public:
    struct PAIR {
        int launch;
        int latch;
        auto operator<=>(const PAIR&) const = default;
    };
    using SLACK_ORDER = std::set<std::pair<int, unsigned>>;  // slack and node, smallest first

    explicit TDC_TIMES(TDB_NETLIST& graph) : m_graph(graph), m_levels(graph) {}

    // Clocks, by id from 0.
    int add_clock(int period, CDB_ATOM_OTERM* source);
    int get_clock_count() const { return int(m_clocks.size()); }
    int get_period(int clock) const { return m_clocks[clock].period; }

    // Updates. While incremental ones are off, changes wait for a full one. Both leave the same: times
    // depend on the graph alone, not on the way to them.
    void set_incremental(bool on) { m_is_incremental = on; }
    void update() {
        if (m_is_incremental) full_update();
    }
    void full_update() {
        if (m_needs_full_update || m_graph.has_changes()) work_in_changes();
    }

    // The rest reads what was last computed.
    bool is_in_clock_network(const TDB_NODE& node) const;
    const std::vector<int>& get_clocks(const TDB_NODE& node) const;  // that reach a clock-network node
    // Calls call(PAIR, slack) for each pair that has a constrained path through the node.
    template <class CALL>
    void for_each_slack(unsigned node, const CALL& call) const;
    int get_worst_slack(unsigned node) const;      // of those; INT_MAX without any
    std::map<PAIR, int> get_worst_slacks() const;  // of each pair that has a constrained path
    // The constrained end points of each pair; none for a pair whose paths are gone.
    const std::map<PAIR, SLACK_ORDER>& get_slack_orders() const { return m_slack_orders; }

    struct STEP {
        const TDB_NODE* node;
        int delay;  // from the step before
        int arrival;
    };
    std::vector<STEP> get_worst_path(PAIR pair) const;  // from the launching output to the end point

    bool equals_fresh_analysis() const;

    // Registers of which an input's slack changed, by atom id. Deleted ones may be among them.
    void track_changed_registers(bool on) { m_is_tracking = on; }
    bool is_tracking_changed_registers() const { return m_is_tracking; }
    std::map<int, CDB_ATOM_NODE*>& get_changed_registers() { return m_changed_registers; }

private:
    struct CLOCK {
        int period;
        unsigned source;  // node; TDB_NO_ID for none
        CDB_ATOM_OTERM* source_oterm;
    };
    // The times of a node for its clocks, in the order of their ids. Most nodes have one: the first
    // stands in the node's record, the others in a pool.
    struct ENTRY {
        TDC_TIME time = {};
        bool is_set = false;  // of the first one: the node has times
        ENTRY* next = nullptr;
    };
    struct alignas(64) RECORD {  // all zeros: nothing is known
        ENTRY arrival;
        ENTRY tail;
        unsigned clocks = 0;  // that reach the node: one of m_clock_sets
        bool leads_to_clock_input = false;
        bool is_clock_source = false;
        bool is_end_point = false;  // its slacks stand in the orders
        bool is_touched = false;    // they don't until the end of the update
        bool is_forward_queued = false;
        bool is_backward_queued = false;

        bool is_in_clock_network() const { return clocks != 0 && leads_to_clock_input; }
    };
    struct QUEUED {
        int level;
        unsigned node;
    };
    struct LOWEST_FIRST {
        bool operator()(const QUEUED& a, const QUEUED& b) const { return a.level > b.level; }
    };
    struct HIGHEST_FIRST {
        bool operator()(const QUEUED& a, const QUEUED& b) const { return a.level < b.level; }
    };
    struct SLACK {
        PAIR pair;
        int slack;
        unsigned node;
        bool operator==(const SLACK&) const = default;
    };
    // What holds at a node, from the nodes around it.
    void gather_arrivals(const TDB_NODE& node, TDC_GATHERED& times) const;
    bool gather_tails(const TDB_NODE& node, TDC_GATHERED& times, bool anew) const;  // leads to a clock input
    bool gather_tails(const TDB_EDGE* edge, int count, TDC_GATHERED& times) const;
    void gather_at_keeper(const TDB_NODE& keeper, const TDB_EDGE& edge, int sign, TDC_GATHERED& times) const;
    unsigned gather_clocks(const TDB_NODE& node);
    unsigned get_clock_set(const std::vector<int>& clocks);
    unsigned unite(unsigned clocks, unsigned others);

    static const ENTRY* get_first(const ENTRY& head) { return head.is_set ? &head : nullptr; }
    static bool equals(const ENTRY& head, const std::vector<TDC_TIME>& times);
    void store(ENTRY& head, const std::vector<TDC_TIME>& times);

    // Full update
    void compute_all(bool is_order_good);
    void prefetch(std::span<const unsigned> nodes, bool backward) const;
    void forget_deleted(const TDB_NETLIST::CHANGES& changes);
    void spread_clocks();

    // Incremental update
    void work_in_changes();
    void compute_around(const TDB_NETLIST::CHANGES& changes);
    void queue_forward(unsigned node);
    void queue_backward(unsigned node);
    void queue_around_keeper(const TDB_NODE& keeper);
    void refresh_forward(unsigned id);
    void refresh_backward(unsigned id);

    // End points
    void touch(unsigned id);
    void settle_touched();

    TDB_NETLIST& m_graph;
    TDC_LEVELS m_levels;
    std::vector<CLOCK> m_clocks;
    bool m_is_incremental = true;
    bool m_needs_full_update = true;
    bool m_is_fresh_analysis = false;  // one for comparison only, which leaves the graph alone

    TDB_NODE_TABLE<RECORD> m_records;
    TDB_SLOTS<ENTRY> m_pool;
    ENTRY* m_free_entries = nullptr;  // chained by next
    std::mutex m_pool_mutex;          // a full update stores times on several threads
    std::vector<std::vector<int>> m_clock_sets = {{}};
    std::map<std::pair<unsigned, unsigned>, unsigned> m_unions;

    std::priority_queue<QUEUED, std::vector<QUEUED>, LOWEST_FIRST> m_forward;
    std::priority_queue<QUEUED, std::vector<QUEUED>, HIGHEST_FIRST> m_backward;
    std::vector<unsigned> m_touched;
    std::map<PAIR, SLACK_ORDER> m_slack_orders;

    bool m_is_tracking = false;
    std::vector<SLACK> m_old_slacks;  // of the touched nodes, in their order, while tracking
    std::map<int, CDB_ATOM_NODE*> m_changed_registers;
};

template <class CALL>
void TDC_TIMES::for_each_slack(unsigned node, const CALL& call) const {
    if (node >= m_records.size()) return;
    const RECORD& record = m_records[node];
    for (const ENTRY* arrival = get_first(record.arrival); arrival; arrival = arrival->next) {
        for (const ENTRY* tail = get_first(record.tail); tail; tail = tail->next) {
            const PAIR pair{arrival->time.clock, tail->time.clock};
            const std::int64_t requirement = std::min(get_period(pair.launch), get_period(pair.latch));
            const std::int64_t rise = std::int64_t(arrival->time.at[0]) + tail->time.at[0];
            const std::int64_t fall = std::int64_t(arrival->time.at[1]) + tail->time.at[1];
            call(pair, tdc_clamp(requirement - std::max(rise, fall)));
        }
    }
}
