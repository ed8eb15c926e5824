/*
 * Edits a bare timing graph while a tracker listens, and compares the ids it recorded with the
 * nodes that each edit touched. The record has to be reset after tracking is switched and before
 * it is read.
 */
#include "fitter/kora/design/kora_tracker.h"

#include <gtest/gtest.h>

namespace {

using IDS = std::set<int>;

class KORA_TRACKER_TEST : public testing::Test {
protected:
    TDB_NODE* node() { return m_graph.create_node(nullptr, nullptr, nullptr); }
    TDB_EDGE* edge(TDB_NODE* from, TDB_NODE* to) {
        return m_graph.create_edge(from, to, TDB_EDGE_FANIN_TYPE_DATA);
    }

    // Belongs to the fixture, so it outlives the trackers that the tests attach to it.
    TDB_NETLIST m_graph;
};

TEST_F(KORA_TRACKER_TEST, records_what_each_edit_touches) {
    TDB_NODE* a = node();
    TDB_NODE* b = node();
    TDB_NODE* c = node();
    const int id_a = a->get_id(), id_b = b->get_id(), id_c = c->get_id();
    TDB_EDGE* a_to_b = edge(a, b);
    KORA_TRACKER tracker(&m_graph);
    tracker.track_changed_nodes(true);
    // Returns a copy of the record, since the next call resets it.
    auto changed_by = [&tracker](auto&& edit) {
        tracker.reset_changed_nodes();
        edit();
        return *tracker.get_changed_nodes();
    };

    // The edits build on each other. Moving the edge touches its old source, its new source and
    // its sink; it then runs from c to b, so deleting it no longer concerns a.
    EXPECT_EQ(changed_by([&] { TDB_EDGE::deprecated_connect_src_node(a_to_b, c); }), (IDS{id_a, id_b, id_c}));
    EXPECT_EQ(changed_by([&] { m_graph.delete_edge(a_to_b); }), (IDS{id_b, id_c}));
    EXPECT_EQ(changed_by([&] { edge(a, b); }), (IDS{id_a, id_b}));
    // A deleted node leaves the record itself, and only its neighbour b stays.
    EXPECT_EQ(changed_by([&] { m_graph.delete_node(a); }), (IDS{id_b}));
    EXPECT_EQ(changed_by([&] { m_graph.delete_node(node()); }), IDS{});
}

TEST_F(KORA_TRACKER_TEST, record_is_unreadable_from_each_switch_to_the_next_reset) {
    {
        KORA_TRACKER tracker(&m_graph);
        EXPECT_EQ(tracker.get_changed_nodes(), nullptr);
        tracker.reset_changed_nodes();
        node();  // not tracking yet
        EXPECT_EQ(*tracker.get_changed_nodes(), IDS{});

        tracker.track_changed_nodes(true);
        EXPECT_EQ(tracker.get_changed_nodes(), nullptr);
        tracker.reset_changed_nodes();
        const int id = node()->get_id();
        tracker.track_changed_nodes(true);  // is on already
        EXPECT_EQ(*tracker.get_changed_nodes(), IDS{id});

        tracker.track_changed_nodes(false);
        EXPECT_EQ(tracker.get_changed_nodes(), nullptr);
        // Tracking is left on, so that the node made after the block would reach the tracker if it
        // were still attached.
        tracker.track_changed_nodes(true);
    }
    node();  // a destroyed tracker hears nothing
}

}  // namespace
