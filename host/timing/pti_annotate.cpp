/*
 * Brings the timing graph in line with the atom netlist, both taken from the shared accessories.
 * One entry point only builds cells; the other also connects them and sets their delays, for
 * listed atoms or for the whole design.
 */
#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/pti.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdc.h"

void PTI_DELAY_ANNOTATOR::rebuild_netlist_for_atoms(const std::vector<CDB_ATOM_NODE*>& atoms,
                                                    const std::vector<unsigned>&, int) {
    TDB_BUILDER builder(*tdc_get_accessories()->get_tdb_netlist());
    for (CDB_ATOM_NODE* atom : atoms) builder.build_cell(*atom);
}

void U2B2_DIRECTOR::work(CDB_CHIP_DB_ENTRY*, U2B2_DIRECTOR_ARGS& args) {
    TDC_ACCESSORIES& accessories = *tdc_get_accessories();
    TDB_NETLIST& graph = *accessories.get_tdb_netlist();
    TDB_BUILDER builder(graph);

    std::vector<CDB_ATOM_NODE*> atoms;
    if (args.only_listed) {
        std::vector<unsigned> ids;
        for (const auto& entry : args.atom_ids) ids.push_back(entry.key);
        std::sort(ids.begin(), ids.end());  // the table's own order depends on its history
        for (const unsigned id : ids) {
            // An id without an atom in the netlist is passed over.
            if (CDB_ATOM_NODE* atom = accessories.get_atom_netlist()->find_atom(id)) atoms.push_back(atom);
        }
    } else {
        for (CDB_ATOM_NODE* atom : accessories.get_atom_netlist()->nodes(CDB_TRAVERSE::FLAT))
            atoms.push_back(atom);
    }
    std::erase_if(atoms, [](const CDB_ATOM_NODE* atom) { return cdb_is_hierarchical(atom); });

    // All cells are built before any is connected, since an atom's driver may come later in the
    // list. The second loop also relies on finding a cell for every atom.
    for (CDB_ATOM_NODE* atom : atoms) builder.set_cell_delays(builder.build_cell(*atom));
    for (CDB_ATOM_NODE* atom : atoms) {
        const TDB_NETLIST_CELL& cell = *graph.get_cell_from_atom_node_id(atom->get_id());
        builder.connect_inputs(*atom);
        builder.set_input_delays(cell);
        // A load outside the list gets no turn of its own, so its connection has to be restored
        // from the driver's side.
        if (args.only_listed) {  // otherwise the loads have their turn
            builder.connect_outputs(*atom);
            builder.set_output_delays(cell);
        }
        accessories.get_taint_manager()->clear_report(atom->get_id());
    }
}
