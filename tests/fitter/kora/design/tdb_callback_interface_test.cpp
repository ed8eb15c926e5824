/*
 * Checks that edge callbacks an observer does not override are passed on as the deprecated
 * callbacks for the edge's ends. The observer logs only the deprecated ones, and the test calls
 * the edge callbacks by hand without attaching it to the graph, so the log holds just what each
 * call caused.
 */
#include <gtest/gtest.h>

#include "host/timing/tdb.h"

namespace {

// Hears of edges through the callbacks for their ends alone.
class OBSERVER : public TDB_CALLBACK_INTERFACE {
public:
    // Empties the log as it hands it over, so each expectation sees only what came after the last
    // one.
    std::string take_log() { return std::exchange(m_log, ""); }

    void tdb_callback_deprecated_edge_create(TDB_EDGE*) override { m_log += " created"; }
    void tdb_callback_deprecated_edge_delete(TDB_EDGE*) override { m_log += " deleted"; }
    void tdb_callback_deprecated_edge_connect_src_node(TDB_EDGE*, TDB_NODE* node) override {
        log("+src", node);
    }
    void tdb_callback_deprecated_edge_connect_dst_node(TDB_EDGE*, TDB_NODE* node) override {
        log("+dst", node);
    }
    void tdb_callback_deprecated_edge_disconnect_src_node(TDB_EDGE*, TDB_NODE* node) override {
        log("-src", node);
    }
    void tdb_callback_deprecated_edge_disconnect_dst_node(TDB_EDGE*, TDB_NODE* node) override {
        log("-dst", node);
    }

private:
    void log(const char* what, const TDB_NODE* node) {
        m_log += std::string(" ") + what + (node ? std::to_string(node->get_id()) : "null");
    }

    std::string m_log;
};

TEST(TDB_CALLBACK_INTERFACE, edge_callbacks_become_callbacks_for_the_ends) {
    TDB_NETLIST graph;
    TDB_NODE* nodes[3];
    for (TDB_NODE*& node : nodes) node = graph.create_node(nullptr, nullptr, nullptr);
    TDB_EDGE* edge = graph.create_edge(nodes[0], nodes[1], TDB_EDGE_FANIN_TYPE_DATA);
    OBSERVER observer;

    observer.tdb_callback_edge_create(edge, &graph);
    EXPECT_EQ(observer.take_log(), " created +src0 +dst1");
    // The swap is only announced: the edge keeps its ends, which is why the deletion below still
    // names node 1.
    observer.tdb_callback_edge_swap_src_node(edge, nodes[2], &graph);
    EXPECT_EQ(observer.take_log(), " -src0 +src2");
    observer.tdb_callback_edge_swap_dst_node(edge, nodes[2], &graph);
    EXPECT_EQ(observer.take_log(), " -dst1 +dst2");

    // A missing source is still reported on deletion, as null, and not left out.
    TDB_EDGE::deprecated_connect_src_node(edge, nullptr);
    observer.tdb_callback_edge_delete(edge, &graph);
    EXPECT_EQ(observer.take_log(), " -srcnull -dst1 deleted");
}

}  // namespace
