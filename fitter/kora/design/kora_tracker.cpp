/*
 * Collects the ids of timing nodes touched by edits while it is attached to the netlist as an
 * observer. Callbacks feed the ids through record into one set, which the user reads and then
 * empties with reset_changed_nodes. Switching tracking on or off empties it too, but demands a
 * reset before the set counts as complete.
 */
#include "fitter/kora/design/kora_tracker.h"

KORA_TRACKER::KORA_TRACKER(TDB_NETLIST* netlist) : m_netlist(netlist) {}

KORA_TRACKER::~KORA_TRACKER() {
    track_changed_nodes(false);
}

void KORA_TRACKER::track_changed_nodes(bool on) {
    // Keeps the observer from being attached twice, and keeps the set when nothing is switched.
    if (on == m_tracking) return;
    for (TDB_CALLBACK_TYPE type :
         {TDB_CALLBACK_NODE_DELETE, TDB_CALLBACK_NODE_CREATE, TDB_CALLBACK_EDGE_SWAP_SRC_NODE,
          TDB_CALLBACK_EDGE_SWAP_DST_NODE, TDB_CALLBACK_EDGE_DISCONNECT_SRC_NODE,
          TDB_CALLBACK_EDGE_DISCONNECT_DST_NODE, TDB_CALLBACK_EDGE_CONNECT_SRC_NODE,
          TDB_CALLBACK_EDGE_CONNECT_DST_NODE, TDB_CALLBACK_EDGE_DELAY_CHANGE}) {
        m_netlist->attach_or_detach_observer(type, this, on);
    }
    m_changed_nodes.clear();
    m_needs_reset = true;
    m_tracking = on;
}

void KORA_TRACKER::reset_changed_nodes() {
    m_changed_nodes.clear();
    m_needs_reset = false;
}

void KORA_TRACKER::tdb_callback_node_create(TDB_NODE* node) {
    record(node);
}

void KORA_TRACKER::tdb_callback_node_delete(TDB_NODE* node) {
    // A deleted node must not stay in the set, as its id would later be looked up in the netlist.
    m_changed_nodes.erase(node->get_id());
}

void KORA_TRACKER::tdb_callback_deprecated_edge_disconnect_src_node(TDB_EDGE* edge, TDB_NODE* node) {
    record(node);
    record(edge->get_dst_node());
}

void KORA_TRACKER::tdb_callback_deprecated_edge_disconnect_dst_node(TDB_EDGE* edge, TDB_NODE* node) {
    record(node);
    record(edge->get_src_node());
}

void KORA_TRACKER::tdb_callback_deprecated_edge_connect_src_node(TDB_EDGE*, TDB_NODE* node) {
    record(node);
}

void KORA_TRACKER::tdb_callback_deprecated_edge_connect_dst_node(TDB_EDGE*, TDB_NODE* node) {
    record(node);
}

// A cell that makes room for another changes the slack of every register whose paths run through it.
void KORA_TRACKER::tdb_callback_edge_delay_change(TDB_EDGE* edge) {
    record(edge->get_src_node());
    record(edge->get_dst_node());
}

void KORA_TRACKER::record(const TDB_NODE* node) {
    if (node) m_changed_nodes.insert(node->get_id());
}
