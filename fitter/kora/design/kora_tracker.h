#pragma once

#include <set>

#include "host/timing/tdb.h"

// Records which timing nodes edits create, reconnect or give other delays, so that only the registers
// that they can concern need new costs.
class KORA_TRACKER : public TDB_CALLBACK_INTERFACE {
public:
    explicit KORA_TRACKER(TDB_NETLIST* netlist);  // not tracking yet; the netlist outlives the tracker
    ~KORA_TRACKER() override;
    KORA_TRACKER(const KORA_TRACKER&) = delete;
    KORA_TRACKER& operator=(const KORA_TRACKER&) = delete;

    void track_changed_nodes(bool on);

    // Ids of the nodes that changed since the last reset. Null when there was none since tracking was
    // switched: any node may have changed. The set stays the tracker's and grows with the next edit.
    const std::set<int>* get_changed_nodes() const { return m_needs_reset ? nullptr : &m_changed_nodes; }
    void reset_changed_nodes();

    void tdb_callback_node_create(TDB_NODE* node) override;
    void tdb_callback_node_delete(TDB_NODE* node) override;
    void tdb_callback_deprecated_edge_disconnect_src_node(TDB_EDGE* edge, TDB_NODE* node) override;
    void tdb_callback_deprecated_edge_disconnect_dst_node(TDB_EDGE* edge, TDB_NODE* node) override;
    void tdb_callback_deprecated_edge_connect_src_node(TDB_EDGE* edge, TDB_NODE* node) override;
    void tdb_callback_deprecated_edge_connect_dst_node(TDB_EDGE* edge, TDB_NODE* node) override;
    void tdb_callback_edge_delay_change(TDB_EDGE* edge) override;

private:
    void record(const TDB_NODE* node);

    TDB_NETLIST* m_netlist;
    std::set<int> m_changed_nodes;
    bool m_needs_reset = true;
    bool m_tracking = false;
};
