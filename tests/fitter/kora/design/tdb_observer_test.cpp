// What the timing graph tells its observers, whose bodies are in this library.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host/timing/timing_design.h"

namespace {

using testing::ElementsAre;

std::string get_name(const TDB_NODE* node) {
    return node ? node->get_string_name(0) : "none";
}

// Writes down what it hears, with the ends that edges have at that moment.
class LISTENER : public TDB_CALLBACK_INTERFACE {
public:
    std::vector<std::string> heard;

    void tdb_callback_node_create(TDB_NODE* node) override { heard.push_back("new " + get_name(node)); }
    void tdb_callback_node_delete(TDB_NODE* node) override { heard.push_back("delete " + get_name(node)); }
    void tdb_callback_edge_delete(TDB_EDGE* edge, TDB_NETLIST*) override { hear("delete", edge, nullptr); }
    void tdb_callback_edge_was_marked_as_duplicate(TDB_EDGE const*, TDB_EDGE* edge) override {
        hear("duplicate", edge, nullptr);
    }
    void tdb_callback_edge_swap_src_node(TDB_EDGE* edge, TDB_NODE* node, TDB_NETLIST*) override {
        hear("swap", edge, node);
    }
    void tdb_callback_deprecated_edge_disconnect_src_node(TDB_EDGE* edge, TDB_NODE* node) override {
        hear("part from", edge, node);
    }
    void tdb_callback_deprecated_edge_disconnect_dst_node(TDB_EDGE* edge, TDB_NODE* node) override {
        hear("part at", edge, node);
    }
    void tdb_callback_deprecated_edge_connect_src_node(TDB_EDGE* edge, TDB_NODE* node) override {
        hear("join from", edge, node);
    }
    void tdb_callback_deprecated_edge_connect_dst_node(TDB_EDGE* edge, TDB_NODE* node) override {
        hear("join at", edge, node);
    }

private:
    // Adds the edge's ends as they are during the callback, so the text shows whether the graph
    // had changed by then: "swap b|q: a|q > f|dataa" was heard while the edge still started at
    // a|q.
    void hear(const std::string& what, const TDB_EDGE* edge, const TDB_NODE* node) {
        heard.push_back(what + (node ? " " + get_name(node) : "") + ": " + get_name(edge->get_src_node()) +
                        " > " + get_name(edge->get_dst_node()));
    }
};

// The LUT is fed by a alone; b is a spare source to which its edge can be moved.
struct DESIGN : TIMING_DESIGN {
    CDB_ATOM_OTERM* clk = clock("clk", 1000);
    CDB_ATOM_NODE* a = reg("a", nullptr, clk);
    CDB_ATOM_NODE* b = reg("b", nullptr, clk);
    CDB_ATOM_NODE* f = lut("f", {out(a)});
};

TEST(TDB_OBSERVER, observers_hear_in_order) {
    DESIGN d;
    d.start();
    LISTENER listener;
    const auto attach = [&](bool on) {
        // Observers are registered for one callback type at a time, so attaching and detaching
        // must go over the same types.
        for (const int type : {0, 1, 3, 5, 6, 7, 9, 10, 11, 12, 13}) {
            d.graph().attach_or_detach_observer(TDB_CALLBACK_TYPE(type), &listener, on);
        }
    };
    attach(true);
    TDB_EDGE* edge = *d.node(d.input(d.f, DB_DATAA))->begin_fanin();
    // The listener overrides the swap callback itself, so the swap is not split into a part and a
    // join.
    TDB_EDGE::deprecated_connect_src_node(edge, d.node(d.out(d.b)));
    EXPECT_THAT(listener.heard, ElementsAre("swap b|q: a|q > f|dataa"));

    listener.heard.clear();
    // The input has room for one edge, so the new one from a pushes out the one from b. The old
    // edge is heard first, with both ends still in place in all three lines; the new one is heard
    // as two joins, because the listener does not override the callbacks for creation.
    d.graph().create_edge(d.node(d.out(d.a)), d.node(d.input(d.f, DB_DATAA)), TDB_EDGE_FANIN_TYPE_DATA);
    EXPECT_THAT(listener.heard, ElementsAre("part from b|q: b|q > f|dataa", "part at f|dataa: b|q > f|dataa",
                                            "delete: b|q > f|dataa", "join from a|q: a|q > f|dataa",
                                            "join at f|dataa: a|q > f|dataa"));

    listener.heard.clear();
    d.incr().delete_input(nullptr, d.input(d.f, DB_DATAA));
    // Each edge gives two partings and a delete, so 2 * 3 + 1 = 7.
    EXPECT_EQ(listener.heard.size(), 7u);  // two edges, then the node
    EXPECT_EQ(listener.heard.back(), "delete f|dataa");

    // Once detached, the listener must stay silent even while an atom with a node in the graph is
    // deleted.
    attach(false);
    listener.heard.clear();
    d.incr().delete_atom(d.b);
    EXPECT_TRUE(listener.heard.empty());
}

// The edges of a copied register are reported as duplicates, and the delay of 7 set on the
// original's clock edge must turn up on the copy's.
TEST(TDB_OBSERVER, duplicated_register_has_marked_edges) {
    DESIGN d;
    d.start();
    (*d.node(d.input(d.a, DB_CLOCK))->begin_fanout())->set_4_delays(7, 7, 7, 7);
    CDB_ATOM_NODE* copy = nullptr;
    d.utility().duplicate_atom(d.a, &copy);
    PTI_DELAY_ANNOTATOR(nullptr).rebuild_netlist_for_atoms({copy}, {}, 2);
    LISTENER listener;
    // Just one type is attached, so the listener's other overrides hear nothing here.
    d.graph().attach_or_detach_observer(TDB_CALLBACK_EDGE_MARKED_AS_DUPLICATE, &listener, true);
    d.incr().duplicate_output(d.out(d.a), d.out(copy));
    // The copy is named by duplicate_atom, so its name is read back for the expected lines.
    const std::string name = copy->get_instance_name()->get_short_hpath(0);
    EXPECT_THAT(listener.heard, ElementsAre("duplicate: clk|o > " + name + "|clk",
                                            "duplicate: " + name + "|clk > " + name + "|keeper"));
    EXPECT_EQ((*d.node(d.input(copy, DB_CLOCK))->begin_fanout())->get_max_delay(), 7);
}

}  // namespace
