// The incremental analysis against one that shares none of its arithmetic.
#include <gtest/gtest.h>

#include <random>

#include "tests/host/timing/timing_design.h"

namespace {

constexpr int PERIOD = 3000;

// Latest times for a rising and a falling signal, by plain recursion; all registers have one clock.
class PLAIN_TIMING {
public:
    // Adds head and tail separately for a rising and a falling signal at the node and takes the
    // worse sum; joining the latest rise before it to the latest fall behind it could describe a
    // path that does not exist. Nothing is stored between calls, so the answer follows the current
    // delays.
    int get_slack(const TDB_NODE* node) {
        return PERIOD - std::max(get_head(node, RISES) + get_tail(node, RISES),
                                 get_head(node, FALLS) + get_tail(node, FALLS));
    }

private:
    static constexpr int RISES = 0, FALLS = 1;
    // Low enough to lose against a real path, yet far enough from INT_MIN that several can be
    // added without overflow.
    static constexpr int NEVER = -1000000;

    // Connections and edges at a keeper preserve the direction of the signal, so a change of
    // direction is ruled out there. On the other edges all four combinations have their own delay.
    static int get_delay(const TDB_EDGE* edge, int from, int to) {
        if (edge->is_interconnect() || edge->get_src_node()->is_keeper() || edge->get_dst_node()->is_keeper())
            return from != to ? NEVER : edge->get_delay(TDB_MAXIMUM, to == RISES ? TDB_RISE : TDB_FALL);
        const TDB_DELAY_EDGE kinds[2][2] = {{TDB_RISE_TO_RISE, TDB_RISE_TO_FALL},
                                            {TDB_FALL_TO_RISE, TDB_FALL_TO_FALL}};
        return edge->get_delay(TDB_MAXIMUM, kinds[from][to]);
    }
    // Keepers stop the recursion with 0. Another node without fanin gets NEVER, so it starts no
    // path.
    int get_head(const TDB_NODE* node, int to) {
        if (node->is_keeper()) return 0;
        int latest = NEVER;
        for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i)
            for (const int from : {RISES, FALLS})
                latest = std::max(latest, get_head((*i)->get_src_node(), from) + get_delay(*i, from, to));
        return latest;
    }
    // Mirrors get_head() toward the path ends; here from is the direction at this node.
    int get_tail(const TDB_NODE* node, int from) {
        if (node->is_keeper()) return 0;
        int latest = NEVER;
        for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i)
            for (const int to : {RISES, FALLS})
                latest = std::max(latest, get_delay(*i, from, to) + get_tail((*i)->get_dst_node(), to));
        return latest;
    }
};

TEST(TDC_INCR, agrees_with_a_plain_analysis_on_a_net_of_500_loads) {
    TIMING_DESIGN d;
    CDB_ATOM_OTERM* clk = d.clock("clk", PERIOD);
    CDB_ATOM_NODE* hub = d.lut("hub", {d.out(d.reg("start", nullptr, clk))});
    // hub is at index 0 and its loads at 1 to 500, so the picks below, 0, 100 and on to 500, stay
    // inside.
    std::vector<CDB_ATOM_NODE*> luts = {hub};
    for (int i = 0; i < 500; ++i) {
        luts.push_back(d.lut("f" + std::to_string(i), {d.out(hub)}));
        d.reg("r" + std::to_string(i), d.out(luts.back()), clk);
    }
    d.start();

    std::mt19937 random(1);
    for (int step = 0; step < 300; ++step) {
        // Few tables change, so that the worst one often gets faster again.
        CDB_ATOM_NODE* lut = luts[random() % 6 * 100];
        TDB_NODE* input = d.node(d.input(lut, DB_DATAA));
        // Without a new wire delay, the net learns of the change only from what lies behind its load.
        if (step % 2) (*input->begin_fanin())->set_4_delays(int(random() % 900), 0, int(random() % 900), 0);
        for (const TDB_DELAY_EDGE kind :
             {TDB_RISE_TO_RISE, TDB_RISE_TO_FALL, TDB_FALL_TO_RISE, TDB_FALL_TO_FALL})
            (*input->begin_fanout())->set_delay(int(random() % 900), TDB_MAXIMUM, kind);
        // hub depends on the worst of its 500 loads, lut has just changed, and luts[7] is never
        // picked, so its slack moves only through what lies before it.
        for (CDB_ATOM_NODE* asked : {hub, lut, luts[7]})
            ASSERT_EQ(d.slack(d.out(asked)), PLAIN_TIMING().get_slack(d.node(d.out(asked))))
                << "step " << step;
    }
}

TEST(TDC_INCR, margin_is_the_smallest_over_all_pairs_of_clocks) {
    for (const int critical : {0, 1}) {
        TIMING_DESIGN d;
        CDB_ATOM_OTERM* clocks[] = {d.clock("a", PERIOD), d.clock("b", PERIOD)};
        CDB_ATOM_OTERM* start = d.out(d.reg("start", nullptr, clocks[0]));
        CDB_ATOM_OTERM* shared = d.out(d.lut("shared", {start}));
        d.reg("to_a", shared, clocks[0]);
        d.reg("to_b", shared, clocks[1]);
        // Two tables in a row make this path longer than the one through shared, so shared has
        // margin to spare for this clock. For the other clock shared lies on the worst path, and
        // that margin of 0 must win whichever clock comes first.
        d.reg("worse", d.out(d.lut("second", {d.out(d.lut("first", {start}))})), clocks[1 - critical]);
        d.start();
        EXPECT_EQ(d.incr().get_node_margin(d.node(shared), d.incr().get_wns_map(), true), 0);
    }
}

}  // namespace
