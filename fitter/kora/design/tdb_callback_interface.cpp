// The host declares the timing graph's observer; its bodies are ours. Changes of whole edges are passed
// on as changes at each end, so an observer need only override the callbacks that name a node.
#include "host/timing/tdb.h"

TDB_CALLBACK_INTERFACE::~TDB_CALLBACK_INTERFACE() = default;

// The edge is announced before its ends, so an observer knows it by the time a node is named. Both
// end ids must already be set in the edge and be known to the netlist.
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_create(TDB_EDGE* edge, TDB_NETLIST* netlist) {
    tdb_callback_deprecated_edge_create(edge);
    tdb_callback_deprecated_edge_connect_src_node(edge, netlist->get_node(edge->get_src_node_id()));
    tdb_callback_deprecated_edge_connect_dst_node(edge, netlist->get_node(edge->get_dst_node_id()));
}

// The reverse of creation: both ends are let go before the edge itself is reported gone. The edge
// must still hold its end ids here.
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_delete(TDB_EDGE* edge, TDB_NETLIST* netlist) {
    tdb_callback_deprecated_edge_disconnect_src_node(edge, netlist->get_node(edge->get_src_node_id()));
    tdb_callback_deprecated_edge_disconnect_dst_node(edge, netlist->get_node(edge->get_dst_node_id()));
    tdb_callback_deprecated_edge_delete(edge);
}

// Must be called while the edge still holds its old source, as that is where the node to
// disconnect is read from. Moving an edge from A-B to C-B reports A disconnected, then C
// connected, and nothing for B.
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_swap_src_node(TDB_EDGE* edge, TDB_NODE* new_source,
                                                             TDB_NETLIST* netlist) {
    tdb_callback_deprecated_edge_disconnect_src_node(edge, netlist->get_node(edge->get_src_node_id()));
    tdb_callback_deprecated_edge_connect_src_node(edge, new_source);
}

// The same order holds at this end: the old destination is read from the edge, so the edge may
// change only afterwards.
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_swap_dst_node(TDB_EDGE* edge, TDB_NODE* new_destination,
                                                             TDB_NETLIST* netlist) {
    tdb_callback_deprecated_edge_disconnect_dst_node(edge, netlist->get_node(edge->get_dst_node_id()));
    tdb_callback_deprecated_edge_connect_dst_node(edge, new_destination);
}

// From here on the defaults do nothing. An observer that overrides one of the whole-edge callbacks
// above no longer gets the per-node calls made there, unless it calls the base version.
void TDB_CALLBACK_INTERFACE::tdb_callback_node_create(TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_node_delete(TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_create(TDB_EDGE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_delete(TDB_EDGE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_node_was_marked_as_duplicate(const TDB_NODE*, TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_was_marked_as_duplicate(const TDB_EDGE*, TDB_EDGE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_disconnect_src_node(TDB_EDGE*, TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_disconnect_dst_node(TDB_EDGE*, TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_connect_src_node(TDB_EDGE*, TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_connect_dst_node(TDB_EDGE*, TDB_NODE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_edge_delay_change(TDB_EDGE*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_remove_cell_from_netlist(TDB_NETLIST_CELL*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_corner_change(TDB_CORNER*) {}
void TDB_CALLBACK_INTERFACE::tdb_callback_netlist_delete() {}
