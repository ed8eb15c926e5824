/*
 * Moves loads of a generated design to randomly chosen registers in 200 steps and compares the
 * live timing graph with one built anew from the same netlist. An edit goes to the netlist first,
 * then its atom is reported to the taint manager, and a rebuild brings the graph up to date. The
 * live graph is reached through the global accessories, so the edits and the comparison work on
 * the same one.
 */
#include <gtest/gtest.h>

#include <random>

#include "host/atoms/amm.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdc.h"

namespace {

// Names the first input whose connection is not that of a graph made anew; "" when there is none.
std::string find_difference(CDB_ATOM_NETLIST& netlist) {
    const TDB_NETLIST& graph = *tdc_get_accessories()->get_tdb_netlist();
    TDB_NETLIST fresh;
    TDB_BUILDER(fresh).build(netlist);
    for (CDB_ATOM_NODE* atom : netlist.nodes(CDB_TRAVERSE::FLAT)) {
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            // Slot 0 is for the live graph and slot 1 for the fresh one. An input without a node
            // or a fan-in leaves its slot null, so an input open in both counts as equal.
            CDB_ATOM_OTERM* drivers[2] = {};
            for (const TDB_NETLIST* any : {&graph, const_cast<const TDB_NETLIST*>(&fresh)}) {
                const TDB_NODE* node = any->get_tdb_node_from_iterm(iterm);
                if (node && node->begin_fanin())
                    drivers[any == &fresh] = (*node->begin_fanin())->get_src_oterm();
            }
            if (drivers[0] != drivers[1]) return graph.get_tdb_node_from_iterm(iterm)->get_string_name(0);
        }
    }
    return "";
}

// Loads on the pins of boxes are re-sourced without a word, then the atoms at the boundary reported.
TEST(SAMPLE_DESIGN, rebuilt_through_the_hierarchy) {
    ATOM_DESIGN design;
    make_atom_sample(design, 2000, 1);
    design.begin_stage(KORA_POST_APL_BLE);
    std::unique_ptr<TDC_INCR> incr(TDC_INCR::create_tdc_incr(
        design.netlist(), tdc_get_accessories()->get_tdb_netlist(), design.facade()));
    ASSERT_EQ(find_difference(*design.netlist()), "");

    std::vector<CDB_ATOM_NODE*> registers;
    std::vector<CDB_ATOM_ITERM*> loads;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff()) registers.push_back(atom);
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            const CDB_ATOM_OTERM* driver = iterm->get_source(CDB_TRAVERSE::LOCAL);
            if (driver && driver->get_my_node()->is_ff() && iterm->get_global_type() == 0)
                loads.push_back(iterm);
        }
    }
    // With boundary loads in front, loads[0] is one whenever the design has any, and steps 0, 50,
    // 100 and 150 pick it for certain.
    std::ranges::stable_partition(loads, [](auto* load) { return cdb_is_hierarchical(load->get_my_node()); });
    std::mt19937 random(1);
    TDC_ATOM_NETLIST_TAINT_MANAGER& taint = *tdc_get_atom_netlist_taint_manager();
    int boundary_pins = 0;
    for (int step = 0; step < 200; ++step) {
        CDB_ATOM_ITERM* load = loads[step % 50 == 0 ? 0 : random() % loads.size()];
        CDB_ATOM_OTERM* driver = registers[random() % registers.size()]->get_output_term_by_type(DB_REG_OUT);
        boundary_pins += cdb_is_hierarchical(load->get_my_node());
        design.utility()->change_source({load}, driver, nullptr);
        taint.indicate_that_atom_netlist_is_modified(load->get_my_node()->get_id());
        // Edits pile up between rebuilds: the check at step 20, for one, covers steps 1 to 20.
        if (step % 20 != 0) continue;
        taint.rebuild();
        ASSERT_EQ(find_difference(*design.netlist()), "") << step;
        ASSERT_TRUE(incr->check_slack()) << step;
    }
    // Without this the test could pass with no boundary load moved.
    EXPECT_GT(boundary_pins, 0);
}

}  // namespace
