#include <algorithm>
#include <climits>

#include "host/atoms/cdb_atom_node.h"
#include "host/timing/rtm.h"
#include "host/timing/tdb.h"
#include "host/timing/tdc_times.h"

namespace {

constexpr int MAX_ROUNDS = 50;
constexpr int SMALL_GAIN_PERCENT = 2;  // of what was missing at first: a round that gains less is the last

void set_skew(TDB_EDGE& clock_edge, int skew) {
    clock_edge.set_4_delays(skew, skew, skew, skew);
}

// A register that retiming may move.
struct MOVABLE {
    TDB_EDGE* clock_edge;
    int max_skew;  // either way
    int skew;
    int best_skew;
};

std::vector<MOVABLE> find_movable_registers(const TDB_NETLIST& graph, const TDC_TIMES& times) {
    std::vector<MOVABLE> registers;
    graph.for_each_node([&](const TDB_NODE& keeper) {
        if (!keeper.is_keeper() || keeper.get_cell()->get_kind() != TDB_NETLIST_CELL::REGISTER) return;
        if (keeper.get_cell()->get_atom()->get_phys_impl() == DEV_PHYS_IMPL_TEPA) return;
        const TDB_EDGE_ITER clock_edge = keeper.begin_clock_edges();
        if (!clock_edge) return;
        int period = INT_MAX;
        for (const int clock : times.get_clocks(*(*clock_edge)->get_src_node())) {
            period = std::min(period, times.get_period(clock));
        }
        if (period == INT_MAX) return;
        const int skew = (*clock_edge)->get_max_delay();
        registers.push_back({*clock_edge, period / 2, skew, skew});
    });
    return registers;
}

// Moves the clock towards the side with less slack.
void balance(MOVABLE& reg, const TDC_TIMES& times) {
    const TDB_NODE& keeper = *reg.clock_edge->get_dst_node();
    int input_slack = INT_MAX;
    int output_slack = INT_MAX;
    for (TDB_EDGE_ITER i = keeper.begin_fanin(); i; ++i) {
        input_slack = std::min(input_slack, times.get_worst_slack((*i)->get_src_node_id()));
    }
    for (TDB_EDGE_ITER i = keeper.begin_fanout(); i; ++i) {
        output_slack = std::min(output_slack, times.get_worst_slack((*i)->get_dst_node_id()));
    }
    if (input_slack == INT_MAX || output_slack == INT_MAX) return;
    const std::int64_t wanted = reg.skew + (std::int64_t(output_slack) - input_slack) / 4;
    reg.skew = int(std::clamp<std::int64_t>(wanted, -reg.max_skew, reg.max_skew));
}

// What the worst paths of all pairs of clocks miss, together.
std::int64_t get_deficit(const TDC_TIMES& times) {
    std::int64_t deficit = 0;
    for (const auto& [pair, slack] : times.get_worst_slacks()) deficit -= std::min(slack, 0);
    return deficit;
}

}  // namespace

void RTM_UTILITY::prepare() {
    m_graph.for_each_node([](const TDB_NODE& node) {
        if (!node.is_keeper()) return;
        for (TDB_EDGE_ITER i = node.begin_clock_edges(); i; ++i) set_skew(**i, 0);
    });
}

void RTM_UTILITY::compute_skews() {
    m_times.full_update();
    std::vector<MOVABLE> registers = find_movable_registers(m_graph, m_times);
    std::int64_t deficit = get_deficit(m_times);
    const std::int64_t small_gain = deficit * SMALL_GAIN_PERCENT / 100;
    for (int round = 0; round < MAX_ROUNDS && deficit > 0; ++round) {
        for (MOVABLE& reg : registers) balance(reg, m_times);
        for (MOVABLE& reg : registers) set_skew(*reg.clock_edge, reg.skew);
        m_times.full_update();
        const std::int64_t gain = deficit - get_deficit(m_times);
        if (gain <= 0) break;
        deficit -= gain;
        for (MOVABLE& reg : registers) reg.best_skew = reg.skew;
        if (gain < small_gain) break;
    }
    for (MOVABLE& reg : registers) set_skew(*reg.clock_edge, reg.best_skew);
}

void RTM_UTILITY::finish(bool, int) {
    // The work tables live for one computation only; the skews stay on the graph.
}
