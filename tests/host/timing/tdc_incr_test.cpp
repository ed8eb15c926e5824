/*
 * Compares slacks, clock pairs and margins from the incremental engine with sums worked out by
 * hand, and runs its check_slack() after edits. A change of connections is made twice, in the
 * netlist through the utility and then in the engine, and the next query shows the outcome.
 * Deleting an atom goes the other way round, the engine first. INT_MAX stands for a node without a
 * constrained path. Further cases strain the engine with loops, long rows, many threads and delays
 * at the integer limit.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tests/host/timing/timing_design.h"

namespace {

// clk -> a -> f -> b, all unplaced: 120 out of the register, 400 to the table, 245 through it,
// 60 to the register behind it, 50 into that.
struct PATH : TIMING_DESIGN {
    CDB_ATOM_OTERM* clk = clock("clk", 1000);
    CDB_ATOM_NODE* a = reg("a", nullptr, clk);
    CDB_ATOM_NODE* f = lut("f", {out(a)});
    CDB_ATOM_NODE* b = reg("b", out(f), clk);
};

TEST(TDC_INCR, slack_of_a_path) {
    PATH d;
    d.start();
    // The path takes 875 and leaves 125, which the nodes along it share.
    const int slack = 1000 - (120 + 400 + 245 + 60 + 50);
    EXPECT_EQ(d.slack(d.out(d.a)), slack);
    EXPECT_EQ(d.slack(d.input(d.f, DB_DATAA)), slack);
    EXPECT_EQ(d.slack(d.input(d.b, DB_DATAIN)), slack);
    EXPECT_EQ(d.slack(d.input(d.a, DB_DATAIN)), INT_MAX);
    EXPECT_EQ(d.slack(d.clk), INT_MAX);

    const TDC_WNS_MAP map = d.incr().get_wns_map();
    ASSERT_EQ(map.size(), 1u);
    EXPECT_EQ(map.begin()->first.id1, 0);
    EXPECT_EQ(map.begin()->second.slack, slack);
    // A margin is the node's slack less the worst one of its clock pair: 125 - 125 = 0.
    EXPECT_EQ(d.incr().get_node_margin(d.node(d.out(d.f)), map, true), 0);
    // tmin is the shortest period the clock could have, here the 875 of the path.
    EXPECT_EQ(tdc_get_clock_util()->get_clocks(true)[0].tmin, 1000 - slack);
}

TEST(TDC_INCR, clock_network) {
    PATH d;
    // A gated clock: the gate's clock side is in the network, its enable is not.
    CDB_ATOM_NODE* gate = d.lut("gate", {d.clk, d.out(d.a)});
    // c takes the raw clock as its data and the gated one as its clock, so one source is seen in
    // both uses.
    CDB_ATOM_NODE* c = d.reg("c", d.clk, d.out(gate));
    d.start();
    for (TDB_NODE* node : {d.node(d.clk), d.node(d.input(gate, DB_DATAA)), d.node(d.out(gate)),
                           d.node(d.input(c, DB_CLOCK)), d.node(d.input(d.a, DB_CLOCK))}) {
        EXPECT_TRUE(d.incr().is_node_in_clock_network(node)) << node->get_string_name(0);
        EXPECT_EQ(tdc_get_clock_util()->get_node_clocks(node), std::vector<int>{0});
    }
    for (TDB_NODE* node :
         {d.node(d.input(gate, DB_DATAB)), d.node(d.input(c, DB_DATAIN)), d.node(d.out(d.a))}) {
        EXPECT_FALSE(d.incr().is_node_in_clock_network(node)) << node->get_string_name(0);
    }
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), INT_MAX);  // a clock as data is unconstrained

    // Without its register the gate is ordinary logic.
    d.utility().disconnect(d.input(c, DB_CLOCK), nullptr);
    d.incr().disconnect(d.input(c, DB_CLOCK));
    EXPECT_FALSE(d.incr().is_node_in_clock_network(d.node(d.out(gate))));
    EXPECT_TRUE(d.incr().check_slack());
}

TEST(TDC_INCR, two_clocks) {
    PATH d;
    CDB_ATOM_OTERM* slow = d.clock("slow", 3000);
    CDB_ATOM_NODE* c = d.reg("c", d.out(d.f), slow);
    CDB_ATOM_NODE* e = d.reg("e", d.out(c), slow);
    d.start();
    // The pair from clk to slow is bound by 1000, not 3000, so it has the same 125 as the path to
    // b.
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN), 0, 1), 1000 - 875);  // the shorter period
    EXPECT_EQ(d.slack(d.input(e, DB_DATAIN), 1, 1), 3000 - 120 - 400 - 50);

    std::vector<TDC_INCR_WNS_DOMAIN> domains;
    d.incr().get_wns_domains(domains);
    ASSERT_EQ(domains.size(), 3u);
    // Here -1 leaves a field open, so this matches any launch clock as long as slow latches. The
    // output of a reaches c and matches; b's input is latched by clk alone.
    TDC_INCR_WNS_DOMAIN latched_by_slow{-1, 1, -1, -1};
    EXPECT_TRUE(d.incr().node_has_domain(d.node(d.out(d.a)), &latched_by_slow, true));
    EXPECT_FALSE(d.incr().node_has_domain(d.node(d.input(d.b, DB_DATAIN)), &latched_by_slow, true));

    std::vector<TDB_NODE*> nodes;
    // The third domain is slow to slow, and its one path runs from c to e.
    d.incr().get_min_margin_nodes(nodes, &domains[2], d.incr().get_wns_map());
    EXPECT_EQ(nodes, (std::vector<TDB_NODE*>{d.node(d.out(c)), d.node(d.input(e, DB_DATAIN))}));
}

TEST(TDC_INCR, nodes_within_a_critical_range) {
    PATH d;
    CDB_ATOM_NODE* g = d.lut("g", {d.out(d.f)});
    CDB_ATOM_NODE* c = d.reg("c", d.out(g), d.clk);
    d.start();
    std::vector<std::pair<TDB_NODE*, int>> nodes;
    // c sits behind one more table, 400 + 245 = 645 further than b, so b's input has a margin of
    // 645. A range of 644 leaves it out and 645 takes it in: the limit is inclusive.
    d.incr().get_crit_range_nodes(644, nodes);
    EXPECT_EQ(nodes.size(), 6u);  // a, f, g and c's input
    for (const auto& [node, margin] : nodes) EXPECT_EQ(margin, 0);
    nodes.clear();
    d.incr().get_crit_range_nodes(645, nodes);  // the longer path has one more table
    ASSERT_EQ(nodes.size(), 7u);
    EXPECT_EQ(nodes.back(), std::make_pair(d.node(d.input(d.b, DB_DATAIN)), 645));
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), 1000 - 875 - 645);
}

TEST(TDC_INCR, clock_skew_moves_both_sides) {
    PATH d;
    CDB_ATOM_NODE* c = d.reg("c", d.out(d.b), d.clk);
    d.start();
    const int before_b = d.slack(d.input(d.b, DB_DATAIN));
    const int before_c = d.slack(d.input(c, DB_DATAIN));
    TDB_EDGE* edge = *d.node(d.input(d.b, DB_CLOCK))->begin_fanout();
    EXPECT_EQ(edge->deprecated_get_edge_fanin_type(), TDB_EDGE_FANIN_TYPE_CLOCK);
    // A later clock at b gives the path into b 30 more and takes 30 from the path that starts
    // there: 125 becomes 155, and 430 at c becomes 400.
    edge->set_4_delays(30, 30, 30, 30);
    EXPECT_EQ(d.slack(d.input(d.b, DB_DATAIN)), before_b + 30);
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), before_c - 30);
    EXPECT_TRUE(d.incr().check_slack());
}

TEST(TDC_INCR, parted_nodes_get_their_delays_back) {
    PATH d;
    d.start();
    CDB_ATOM_ITERM* load = d.input(d.f, DB_DATAA);
    (*d.node(load)->begin_fanin())->set_4_delays(111, 100, 90, 80);  // routed
    const int before = d.slack(load);
    const unsigned id = d.node(load)->get_id();

    AMM_CONNECTION connection;
    // The record keeps the driver. The lines further down just name the input to put it back on,
    // as an existing terminal with no atom given.
    d.utility().disconnect(load, &connection);
    d.incr().disconnect(load);
    EXPECT_EQ(d.slack(load), INT_MAX);
    connection.dst_atom = nullptr;
    connection.iterm = load;
    d.utility().connect(&connection, nullptr);
    d.incr().connect(d.out(d.a), load);
    EXPECT_EQ(d.slack(load), before);
    // The node outlives a disconnect, unlike a deletion, so its id and its routed delays can
    // return.
    EXPECT_EQ(d.node(load)->get_id(), id);

    // At another place the connection is a new one.
    d.utility().disconnect(load, &connection);
    d.incr().disconnect(load);
    // The kept delays belong to the old place. After the move the connection gets the estimate of
    // 400 again.
    d.f->set_placement(3, 4);
    connection.dst_atom = nullptr;
    connection.iterm = load;
    d.utility().connect(&connection, nullptr);
    d.incr().connect(d.out(d.a), load);
    EXPECT_EQ((*d.node(load)->begin_fanin())->get_max_delay(), 400);
}

TEST(TDC_INCR, changed_registers) {
    PATH d;
    CDB_ATOM_NODE* c = d.reg("c", d.out(d.b), d.clk);
    d.start();
    EXPECT_EQ(d.incr().get_changed_registers(), nullptr);
    d.incr().track_changed_registers(true);
    // Null means that tracking is off, an empty map that nothing has changed.
    EXPECT_TRUE(d.incr().get_changed_registers()->empty());

    (*d.node(d.input(d.f, DB_DATAA))->begin_fanin())->set_4_delays(1, 1, 1, 1);
    // The shorter connection changes the time at b's input. What b launches is untouched, so c is
    // not in the map.
    const std::map<int, CDB_ATOM_NODE*> only_b = {{int(d.b->get_id()), d.b}};
    EXPECT_EQ(*d.incr().get_changed_registers(), only_b);
    d.incr().full_timing_update();
    EXPECT_EQ(*d.incr().get_changed_registers(), only_b);

    d.utility().disconnect(d.input(c, DB_DATAIN), nullptr);
    d.incr().disconnect(d.input(c, DB_DATAIN));
    EXPECT_EQ(d.incr().get_changed_registers()->size(), 2u);
    // The engine goes first, while the atom still exists, and takes it out of the map so that no
    // dead pointer stays there.
    d.incr().delete_atom(c);
    d.utility().delete_atom(c);
    EXPECT_EQ(*d.incr().get_changed_registers(), only_b);
    d.incr().reset_changed_registers();
    EXPECT_TRUE(d.incr().get_changed_registers()->empty());
}

TEST(TDC_INCR, changes_wait_while_incremental_timing_is_off) {
    PATH d;
    d.start();
    const int before = d.slack(d.out(d.a));
    d.incr().set_incremental_timing(false);
    (*d.node(d.input(d.f, DB_DATAA))->begin_fanin())->set_4_delays(401, 401, 401, 401);
    // The new delay is stored, but slacks stay those of the last update until a full one is asked
    // for.
    EXPECT_EQ(d.slack(d.out(d.a)), before);
    d.incr().full_timing_update();
    EXPECT_EQ(d.slack(d.out(d.a)), before - 1);
    d.incr().set_incremental_timing(true);
    EXPECT_EQ(d.slack(d.out(d.a)), before - 1);
}

TEST(TDC_INCR, loop_for_a_while) {
    PATH d;
    CDB_ATOM_NODE* g = d.lut("g", {d.out(d.f), d.out(d.a)});
    CDB_ATOM_NODE* c = d.reg("c", d.out(g), d.clk);
    d.start();
    const TDC_WNS_MAP before = d.incr().get_wns_map();
    CDB_ATOM_ITERM* load = d.input(d.f, DB_DATAA);
    d.utility().change_source({load}, d.out(g), nullptr);
    d.incr().move_load(d.out(g), load);
    // The loop is cut where it leads to a lower node: g -> f carries no time.
    EXPECT_EQ(d.slack(load), INT_MAX);
    // The path now goes from a through g's second input, which takes 238 where the first takes
    // 245: 1000 - 868 = 132.
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), 1000 - (120 + 400 + 238 + 60 + 50));
    EXPECT_TRUE(d.incr().check_slack());
    d.utility().change_source({load}, d.out(d.a), nullptr);
    d.incr().move_load(d.out(d.a), load);
    EXPECT_EQ(d.incr().get_wns_map().begin()->second.slack, before.begin()->second.slack);
    EXPECT_TRUE(d.incr().check_slack());
}

// Inputs that were open by the last update, so that nothing is parted with the new connections.
TEST(TDC_INCR, new_connections_alone) {
    TIMING_DESIGN d;
    CDB_ATOM_OTERM* clk = d.clock("clk", 1000);
    constexpr int COUNT = 400;  // enough for an update in one sweep
    std::vector<CDB_ATOM_ITERM*> open;
    std::vector<CDB_ATOM_OTERM*> outputs;
    for (int i = 0; i < COUNT; ++i) {
        const std::string number = std::to_string(i);
        CDB_ATOM_OTERM* start = d.out(d.reg("a" + number, nullptr, clk));
        CDB_ATOM_NODE* table = d.lut("f" + number, {start, start});
        d.reg("b" + number, d.out(table), clk);
        open.push_back(d.input(table, DB_DATAB));
        outputs.push_back(d.out(table));
    }
    d.start();
    for (CDB_ATOM_ITERM* load : open) {
        d.utility().disconnect(load, nullptr);
        d.incr().disconnect(load);
    }
    d.incr().get_wns_map();
    const auto connect = [&](CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
        AMM_CONNECTION connection;
        connection.driver = driver;
        connection.iterm = load;
        d.utility().connect(&connection, nullptr);
        d.incr().connect(driver, load);
    };
    // The row runs from high numbers to low: table 399 feeds 398, and so on down to 0.
    for (int i = 1; i < COUNT; ++i) connect(outputs[i], open[i - 1]);
    // The longest path enters table 399 by its first input, 400 + 245, and passes the other 399
    // tables by their second, 400 + 238.
    EXPECT_EQ(d.slack(outputs[0]), 1000 - (120 + 400 + 245 + (COUNT - 1) * (400 + 238) + 60 + 50));
    EXPECT_TRUE(d.incr().check_slack());

    connect(outputs[0], open[COUNT - 1]);  // closes a loop
    EXPECT_TRUE(d.incr().check_slack());
}

// Wide enough for a full analysis on several threads.
TEST(TDC_INCR, many_threads) {
    PATH d;
    std::vector<CDB_ATOM_NODE*> ends;
    for (int i = 0; i < 40000; ++i) {
        const std::string name = std::to_string(i);
        CDB_ATOM_NODE* start = d.reg("s" + name, nullptr, d.clk);
        start->set_placement(1, 1);
        CDB_ATOM_NODE* table = d.lut("t" + name, {d.out(start)});
        table->set_placement(float(1 + i % 10), 1);
        ends.push_back(d.reg("e" + name, d.out(table), d.clk));
    }
    d.start();
    // This query brings the times up to date before the readers start, so that they find no
    // pending change to work off.
    d.incr().get_wns_map();
    // Readers see the same as one thread does.
    std::atomic<int> wrong = 0;
    std::vector<std::thread> readers;
    for (int thread = 0; thread < 4; ++thread) {
        readers.emplace_back([&] {
            const TDC_WNS_MAP map = d.incr().get_wns_map();
            for (int i = 0; i < int(ends.size()); ++i) {
                // In the same place a connection takes 180, otherwise 300 plus 40 for each unit of
                // distance. For i = 3 that is 420 and a slack of 105, which is 240 above the
                // worst, -135 at distance 9.
                const int connection = i % 10 == 0 ? 180 : 300 + 40 * (i % 10);
                const int slack = 1000 - (120 + connection + 245 + 60 + 50);
                const int margin = d.incr().get_node_margin(d.node(d.input(ends[i], DB_DATAIN)), map, true);
                wrong += d.slack(d.input(ends[i], DB_DATAIN)) != slack;
                wrong += margin != slack - map.begin()->second.slack;
            }
        });
    }
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
}

TEST(TDC_INCR, very_deep_logic) {
    PATH d;
    // A walk that called itself once per level would need 100000 frames on the stack.
    constexpr int DEPTH = 100000;
    CDB_ATOM_OTERM* last = d.out(d.a);
    for (int i = 0; i < DEPTH; ++i) last = d.out(d.lut("t" + std::to_string(i), {last}));
    CDB_ATOM_NODE* c = d.reg("c", last, d.clk);
    d.start();
    const int slack = 1000 - (120 + DEPTH * (400 + 245) + 60 + 50);
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), slack);
    // The other end learns of a change behind it, and all levels rise when the row grows longer.
    (*d.node(d.input(c, DB_DATAIN))->begin_fanin())->set_4_delays(160, 160, 160, 160);
    EXPECT_EQ(d.slack(d.out(d.a)), slack - 100);
    // This is the input of the last table in the row. Moved to f, it leaves two tables before c,
    // and the slack becomes 1000 - 1620 = -620.
    CDB_ATOM_ITERM* first = d.input(last->get_my_node(), DB_DATAA);
    d.utility().move_load(first, d.out(d.f), nullptr);
    d.incr().move_load(d.out(d.f), first);
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), 1000 - (120 + 2 * (400 + 245) + 160 + 50));
    EXPECT_TRUE(d.incr().check_slack());
}

TEST(TDC_INCR, without_a_clock) {
    PATH d;
    CDB_ATOM_NODE* c = d.reg("c", d.out(d.f), nullptr);
    CDB_ATOM_NODE* e = d.reg("e", d.out(c), d.clk);
    CDB_ATOM_NODE* y = d.output_pin("y", d.out(d.b));
    d.start();
    // c has no clock to latch by, e gets its data from a register without one, and the pin y has
    // no constraint.
    EXPECT_EQ(d.slack(d.input(c, DB_DATAIN)), INT_MAX);
    EXPECT_EQ(d.slack(d.input(e, DB_DATAIN)), INT_MAX);
    EXPECT_EQ(d.slack(d.input(y, DB_PIN_IN)), INT_MAX);
    std::vector<TDB_NODE*> end_points;
    d.incr().get_timing_endpoints(end_points);
    // An input counts as an end point even when it is open, as a's is, or has no clock, as c's.
    EXPECT_EQ(end_points.size(), 5u);  // four data inputs and the pin
}

TEST(TDC_INCR, very_long_delays_do_not_overflow) {
    PATH d;
    d.start();
    // Two delays of INT_MAX do not fit into an int together; a sum that wrapped round to -2 would
    // look like a good slack.
    for (CDB_ATOM_ITERM* load : {d.input(d.f, DB_DATAA), d.input(d.b, DB_DATAIN)}) {
        (*d.node(load)->begin_fanin())->set_4_delays(INT_MAX, 0, INT_MAX, 0);
    }
    EXPECT_LE(d.slack(d.out(d.a)), 1000 - INT_MAX);
}

}  // namespace
