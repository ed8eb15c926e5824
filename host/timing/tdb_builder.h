#pragma once

#include "host/timing/tdb.h"

class CDB_ATOM_NETLIST;

// Builds the timing graph from the atom netlist, and brings parts of it in line with the netlist
// again. What has not changed keeps its nodes, ids, edges and delays.
class TDB_BUILDER {
public:
    explicit TDB_BUILDER(TDB_NETLIST& graph) : m_graph(graph) {}

    void build(CDB_ATOM_NETLIST& netlist);

    // The cell with its nodes and the edges between them; no connections.
    TDB_NETLIST_CELL& build_cell(CDB_ATOM_NODE& atom);
    void set_cell_delays(TDB_NETLIST_CELL& cell);  // all as configured, without clock skews
    void set_pin_delay(TDB_NODE& input);           // the cell edges of one input

    // Connections as in the netlist.
    void connect_inputs(CDB_ATOM_NODE& atom);
    void connect_outputs(CDB_ATOM_NODE& atom);
    void connect_through(CDB_ATOM_NODE& hierarchical_atom);  // what passes its pins

    // Their delays from the delay model.
    void set_input_delays(const TDB_NETLIST_CELL& cell);
    void set_output_delays(const TDB_NETLIST_CELL& cell);

    // The node of a terminal, made with its cell if need be. Null on a hierarchy atom.
    template <class TERM>
    TDB_NODE* get_or_make_node(TERM* term);

private:
    void drop_old_nodes(TDB_NETLIST_CELL& cell, const CDB_ATOM_NODE& atom);
    void add_node(TDB_NETLIST_CELL& cell, CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm);
    void add_edge(const TDB_NETLIST_CELL& cell, TDB_NODE& from, TDB_NODE& to);
    void connect_input(CDB_ATOM_ITERM* load);
    void connect_loads(CDB_ATOM_OTERM* driver);

    TDB_NETLIST& m_graph;
};
