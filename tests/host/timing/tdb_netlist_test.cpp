/*
 * Checks the shape of the timing graph: which nodes and edges an atom gets, how an edge stores its
 * delays, and what remains of nodes that are deleted or connected anew. A small netlist is built
 * as the test object is made; start() then turns it into a graph, and later edits are passed on to
 * the incremental engine. Terminals lead from the netlist to the nodes, and slacks and netlist
 * counts serve as the yardstick.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "tests/host/timing/timing_design.h"

namespace {

using testing::ElementsAre;

std::string get_name(const TDB_NODE* node) {
    return node ? node->get_string_name(0) : "none";
}

// Members are built in the order they are declared, so clk must stand before the registers and a
// before f. Both registers have open data inputs.
struct NETLIST : TIMING_DESIGN {
    CDB_ATOM_OTERM* clk = clock("clk", 1000);
    CDB_ATOM_NODE* a = reg("a", nullptr, clk);
    CDB_ATOM_NODE* b = reg("b", nullptr, clk);
    CDB_ATOM_NODE* f = lut("f", {out(a)});
};

TEST(TDB_NETLIST, cell_of_a_register) {
    NETLIST d;
    d.start();
    const TDB_NETLIST_CELL* cell = d.graph().get_cell_from_atom_node_id(d.a->get_id());
    std::vector<std::string> names;
    // The ids come as inputs, output, keeper, and the two counts below leave the keeper out. That
    // is why index 3 is the keeper further down.
    for (const unsigned id : cell->get_node_ids()) names.push_back(get_name(d.graph().get_node(id)));
    EXPECT_THAT(names, ElementsAre("a|d", "a|clk", "a|q", "a|keeper"));
    EXPECT_EQ(cell->get_input_count(), 2);
    EXPECT_EQ(cell->get_output_count(), 1);

    const TDB_NODE* keeper = d.graph().get_node(cell->get_node_ids()[3]);
    EXPECT_TRUE(keeper->is_keeper());
    EXPECT_EQ(keeper->fanin_edges_size(), 2);
    TDB_EDGE_ITER clocks = keeper->begin_clock_edges();
    ASSERT_TRUE(clocks);
    EXPECT_EQ((*clocks)->get_src_node(), d.node(d.input(d.a, DB_CLOCK)));
    EXPECT_EQ((*clocks)->deprecated_get_input_type(), DB_CLOCK);
    EXPECT_FALSE(++clocks);
    // The type follows the node where the edge starts: DB_CLOCK above for the clock pin, 0 here
    // for the keeper.
    EXPECT_EQ((*keeper->begin_fanout())->deprecated_get_input_type(), 0);
    EXPECT_EQ(d.graph().get_cell_from_atom_node_id(12345), nullptr);
}

TEST(TDB_NETLIST, delay_entries) {
    NETLIST d;
    d.start();
    int delays[4];
    const auto get = [&](const TDB_EDGE* edge) {
        edge->get_4_delays(delays[0], delays[1], delays[2], delays[3]);
        return std::vector<int>(delays, delays + 4);
    };
    TDB_EDGE* connection = *d.node(d.input(d.f, DB_DATAA))->begin_fanin();
    // The four values are maximum rise, minimum rise, maximum fall and minimum fall, in that
    // order, so the maximum rise is 4 and the minimum fall 2.
    connection->set_4_delays(4, 1, 3, 2);
    EXPECT_EQ(connection->get_delay(TDB_MAXIMUM, TDB_RISE), 4);
    EXPECT_EQ(connection->get_delay(TDB_MINIMUM, TDB_FALL), 2);
    EXPECT_EQ(connection->get_delay(TDB_MAXIMUM, TDB_RISE_TO_RISE), INT_MAX);
    // A connection has no values for pairs of transitions: asking for one yields INT_MAX, and
    // setting one changes nothing.
    connection->set_delay(9, TDB_MAXIMUM, TDB_FALL_TO_FALL);
    EXPECT_THAT(get(connection), ElementsAre(4, 1, 3, 2));

    TDB_EDGE* arc = *d.node(d.input(d.f, DB_DATAA))->begin_fanout();
    // An arc through the table is the reverse: it answers to pairs and gives INT_MAX for a plain
    // rise. A value is filed by the transition it ends in, so fall to rise reads the 10, and rise
    // to fall later replaces the 6 by 1.
    arc->set_4_delays(10, 5, 20, 6);
    EXPECT_EQ(arc->get_delay(TDB_MAXIMUM, TDB_FALL_TO_RISE), 10);
    EXPECT_EQ(arc->get_delay(TDB_MAXIMUM, TDB_RISE), INT_MAX);
    arc->set_delay(30, TDB_MAXIMUM, TDB_FALL_TO_RISE);  // ends in a rise
    arc->set_delay(1, TDB_MINIMUM, TDB_RISE_TO_FALL);
    EXPECT_THAT(get(arc), ElementsAre(30, 5, 20, 1));
    EXPECT_EQ(arc->get_max_delay(), 30);
}

TEST(TDB_NETLIST, deleted_node_stays_readable_and_its_id_unused) {
    NETLIST d;
    d.start();
    TDB_NODE* node = d.node(d.input(d.f, DB_DATAA));
    const unsigned id = node->get_id();
    d.incr().delete_input(node, d.input(d.f, DB_DATAA));
    EXPECT_EQ(node->get_id(), TDB_NO_ID);
    EXPECT_FALSE(node->begin_fanin());
    EXPECT_EQ(node->get_iterm(), nullptr);
    EXPECT_EQ(d.graph().get_node(id), nullptr);
    EXPECT_EQ(d.incr().get_node_margin(node, d.incr().get_wns_map(), true), INT_MAX);
    // The netlist still has the terminal, so that connecting it makes a new node.
    d.incr().connect(node, d.input(d.f, DB_DATAA));
    // The netlist decides the source, not the dead node passed in. The new node has the highest
    // id, one below the count, because the count includes ids no longer in use.
    EXPECT_EQ(d.node(d.input(d.f, DB_DATAA))->get_id(), d.graph().get_node_count() - 1);
    EXPECT_EQ((*d.node(d.input(d.f, DB_DATAA))->begin_fanin())->get_src_node(), d.node(d.out(d.a)));
    d.input(d.f, DB_DATAA)->tie(true);
    // The tied input has no driver, so connecting it again takes the fan-in away but keeps a node.
    d.incr().connect(node, d.input(d.f, DB_DATAA));
    EXPECT_FALSE(d.node(d.input(d.f, DB_DATAA))->begin_fanin());
}

// Their memory goes, but whoever kept a pointer may still ask them.
TEST(TDB_NETLIST, thousands_of_deleted_nodes_stay_readable) {
    NETLIST d;
    d.start();
    CDB_ATOM_ITERM* load = d.input(d.f, DB_DATAA);
    const int slack = d.slack(d.out(d.a));
    std::vector<TDB_NODE*> deleted;
    for (int i = 0; i < 3000; ++i) {
        deleted.push_back(d.node(load));
        // The node may be null here; the terminal is enough to find what to delete.
        d.incr().delete_input(nullptr, load);
        d.incr().connect(d.out(d.a), load);
        if (i % 100 == 0) d.incr().get_wns_map();
    }
    EXPECT_EQ(d.slack(d.out(d.a)), slack);
    EXPECT_TRUE(d.incr().check_slack());
    for (const TDB_NODE* node : deleted) {
        ASSERT_EQ(node->get_id(), TDB_NO_ID);
        ASSERT_FALSE(node->begin_fanin() || node->begin_fanout() || node->begin_clock_edges());
        ASSERT_FALSE(node->get_iterm() || node->get_oterm() || node->get_cell() || node->is_keeper());
        ASSERT_EQ(node->get_string_name(0), "deleted_node");
    }
    int count = 0;
    d.graph().for_each_node(
        [&](const TDB_NODE& node) { count += d.graph().get_node(node.get_id()) == &node; });
    EXPECT_EQ(count, int(d.graph().get_live_node_count()));
}

// An intermediate node between an output and its loads, as only odd graphs have it.
TEST(TDB_NETLIST, intermediate_node) {
    NETLIST d;
    CDB_ATOM_NODE* c = d.reg("c", d.out(d.f), d.clk);
    d.start();
    const int before = d.slack(d.out(d.a));
    TDB_NODE* middle = d.graph().create_node(nullptr, nullptr, nullptr);
    TDB_NODE* load = d.node(d.input(c, DB_DATAIN));
    (*load->begin_fanin())->set_4_delays(60, 60, 60, 60);
    // The way through the middle takes 25 + 45 = 70 against 60 for the direct edge, so the slack
    // drops by 10.
    d.graph().create_edge(d.node(d.out(d.f)), middle, TDB_EDGE_FANIN_TYPE_DATA)->set_4_delays(25, 25, 25, 25);
    d.graph().create_edge(middle, load, TDB_EDGE_FANIN_TYPE_DATA)->set_4_delays(45, 45, 45, 45);
    EXPECT_FALSE(middle->is_keeper() || middle->get_iterm() || middle->get_oterm());
    EXPECT_EQ((*middle->begin_fanout())->deprecated_get_input_type(), DB_MAX_INPUT_PORT_TYPE);
    EXPECT_EQ(d.slack(d.out(d.a)), before - 10);
    // A connection from this node is kept.
    d.incr().connect(middle, d.input(c, DB_DATAIN));
    EXPECT_EQ((*load->begin_fanin())->get_src_node(), middle);
}

// With thousands of loads the list is kept in blocks. It must stay in order, and the times right.
TEST(TDB_NETLIST, loads_stay_in_order) {
    NETLIST d;
    std::vector<CDB_ATOM_NODE*> loads;
    for (int i = 0; i < 3000; ++i)
        loads.push_back(d.reg("r" + std::to_string(i), d.out(i % 2 ? d.a : d.b), d.clk));
    d.start();
    std::mt19937 random(1);
    for (int step = 0; step < 6000; ++step) {
        // Nearly all loads go from one driver to the other, and back again.
        CDB_ATOM_OTERM* driver = d.out(step / 3000 % 2 == (random() % 20 != 0) ? d.a : d.b);
        CDB_ATOM_ITERM* load = d.input(loads[random() % loads.size()], DB_DATAIN);
        d.utility().move_load(load, driver, nullptr);
        d.incr().move_load(driver, load);
        if (random() % 4 == 0)
            (*d.node(load)->begin_fanin())->set_4_delays(random() % 1000, 0, random() % 1000, 0);
        if (step % 100 != 0) continue;
        for (CDB_ATOM_NODE* atom : {d.a, d.b}) {
            unsigned last = 0;
            int count = 0;
            for (TDB_EDGE_ITER i = d.node(d.out(atom))->begin_fanout(); i; ++i, ++count) {
                // Strictly rising ids also rule out a load listed twice, and the count is held
                // against the netlist's own.
                ASSERT_LT(last, (*i)->get_dst_node_id());
                last = (*i)->get_dst_node_id();
            }
            ASSERT_EQ(count, d.out(atom)->get_number_of_fanout(CDB_TRAVERSE::LOCAL));
        }
        ASSERT_TRUE(d.incr().check_slack());
    }
}

}  // namespace
