// What analyses find in a whole netlist.

#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/gates/gate_functions.h"

// Finds registers whose data comes from a register on another clock, and records them as
// synchronizers in the netlist. The record is set even when it stays empty, and the netlist takes
// ownership of it.
void sutil_ssc_build_comp_reg_info(CMP_FACADE*, CDB_SGATE_HIERARCHY*, CDB_SGATE_NETLIST* netlist, bool,
                                   bool) {
    auto record = std::make_unique<CDB_SGATE_COMPATIBLE_REGISTERS>();
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        if (!sutil_is_a_dff(node)) continue;
        CDB_SGATE_NODE* sender = nullptr;
        rtl_get_iterm_source(sutil_get_dff_data(node), &sender);
        if (!sutil_is_a_dff(sender)) continue;
        if (rtl_iterms_have_same_source(sender->get_iterm(CDB_SGATE_DFF::CLOCK),
                                        node->get_iterm(CDB_SGATE_DFF::CLOCK))) {
            continue;
        }
        record->add_synchronizer(node);
        CDB_SGATE_OTERM* q = node->get_oterm(0);
        // The register behind it joins the record only as the sole reader of q, and only if q
        // feeds its data input. With a second reader the chain ends here.
        if (!q->has_fanout_exactly(1)) continue;
        CDB_SGATE_NODE* second = q->get_fanout(0)->get_my_node();
        if (opt_oterm_feeds_d_input(q, second)) record->add_synchronizer(second);
    }
    netlist->set_compatible_registers(std::move(record));
}

void set_critical_clock(CDB_SGATE_OTERM* oterm) {
    oterm->m_is_critical_clock = true;
}

// Relies on clocks marked beforehand through set_critical_clock. Adds the outputs of the registers
// they drive to what oterms already holds; the set drops duplicates.
void sutil_find_critical_oterms_for_crit_clock_assignment(CMP_FACADE*, CDB_SGATE_NETLIST* netlist,
                                                          std::set<CDB_SGATE_OTERM*>& oterms, bool) {
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        if (!sutil_is_a_dff(node)) continue;
        const CDB_SGATE_OTERM* clock = rtl_get_iterm_source(node->get_iterm(CDB_SGATE_DFF::CLOCK));
        if (clock && clock->is_critical_clock()) oterms.insert(node->get_oterm(0));
    }
}
