#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdb_delay_memory.h"
#include "host/timing/tdc.h"

void TDC_ATOM_NETLIST_TAINT_MANAGER::clear_report(unsigned atom_id) {
    if (!m_is_preserving) m_reports.erase(atom_id);
}

void TDC_ATOM_NETLIST_TAINT_MANAGER::rebuild() {
    TDB_BUILDER builder(m_graph);
    std::vector<CDB_ATOM_NODE*> atoms;
    // What is gone goes first: nothing of it may be read any more. Then all nodes, since connections
    // lead from one atom to another.
    for (const unsigned id : m_reports) {
        TDB_NETLIST_CELL* cell = m_graph.get_cell_from_atom_node_id(id);
        if (CDB_ATOM_NODE* atom = m_netlist->find_atom(id)) {
            atoms.push_back(atom);
        } else if (cell) {
            m_graph.delete_cell(cell);
        }
    }
    for (CDB_ATOM_NODE* atom : atoms) {
        if (!cdb_is_hierarchical(atom)) builder.build_cell(*atom);
    }
    for (CDB_ATOM_NODE* atom : atoms) {
        if (cdb_is_hierarchical(atom)) {
            builder.connect_through(*atom);
        } else {
            builder.connect_inputs(*atom);
            builder.connect_outputs(*atom);
        }
    }
    m_reports.clear();
    if (TDB_DELAY_MEMORY* memory = m_graph.get_memory()) memory->follow_edits();
}
