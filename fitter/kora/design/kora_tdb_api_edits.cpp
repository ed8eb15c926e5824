// How the timing graph follows the edits of the netlist.
#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_anno.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/timing/pti.h"

namespace {

constexpr int REBUILD_ROUTING_MODE = 2;

// The single connect and move calls take terminals of real atoms only. Those that accept a load at
// a hierarchy boundary resolve it with get_real_loads first.
void require_real_driver(const CDB_ATOM_OTERM* driver) {
    kora_require(!cdb_is_hierarchical(driver->get_my_node()),
                 "!cdb_is_hierarchical(new_oterm->get_my_node())");
}

void require_real_load(const CDB_ATOM_ITERM* load) {
    kora_require(!cdb_is_hierarchical(load->get_my_node()), "!cdb_is_hierarchical(iterm->get_my_node())");
}

// The load itself, or those behind a hierarchy boundary.
std::vector<CDB_ATOM_ITERM*> get_real_loads(CDB_ATOM_ITERM* load) {
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_real_loads(load, loads);
    return loads;
}

}  // namespace

// For use without the taint queue: the atom's part of the graph is rebuilt at once. Its location
// is set before the rebuild, and its old deltas are cleared afterwards because they belong to the
// delays just replaced. The mark in m_seen is what makes run_full_u2b2 pick the atom up at the
// end.
void KORA_TDB_API::install_timing_graph(CDB_ATOM_OTERM* oterm) {
    kora_require(!m_use_tdc_taint, "!m_use_tdc_taint");
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    if (KORA_DESIGN::Get()->m_is_place_fixup && atom->is_ff()) KORA_DESIGN::clear_pulse_width(atom);
    U2B2_CONFIG_CREATOR_MODULE::set_single_atom_location(atom);
    m_delay_annotator->rebuild_netlist_for_atoms({atom}, {}, REBUILD_ROUTING_MODE);
    m_anno->clear_edge_deltas(atom);
    if (m_seen) m_seen->set(atom, 1);
}

// Changes the connection and estimates no delay. The three-argument form below does both.
void KORA_TDB_API::connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    require_real_driver(driver);
    require_real_load(load);
    m_tdc_incr->connect(driver, load);
}

void KORA_TDB_API::connect(TDB_NODE* source, CDB_ATOM_ITERM* load) {
    require_real_load(load);
    m_tdc_incr->connect(source, load);
}

// A given source node takes precedence over the driver, though the driver is checked either way.
// Every real load gets its own edge and then its own estimate: a boundary with three loads behind
// it leads to three connections and three annotations, and one with none behind it to nothing.
void KORA_TDB_API::connect(CDB_ATOM_OTERM* driver, TDB_NODE* source, CDB_ATOM_ITERM* load) {
    require_real_driver(driver);
    for (CDB_ATOM_ITERM* real_load : get_real_loads(load)) {
        if (source) {
            connect(source, real_load);
        } else {
            connect(driver, real_load);
        }
        m_anno->annotate_input_edge_delays(real_load->get_my_node(), real_load, false);
    }
}

void KORA_TDB_API::disconnect(CDB_ATOM_ITERM* load) {
    require_real_load(load);
    m_tdc_incr->disconnect(load);
}

void KORA_TDB_API::disconnect_alt(CDB_ATOM_ITERM* load) {
    // The loads are collected before the first one is cut, so disconnecting can't disturb the
    // search for the rest.
    for (CDB_ATOM_ITERM* real_load : get_real_loads(load)) disconnect(real_load);
}

void KORA_TDB_API::move_load(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    require_real_driver(driver);
    require_real_load(load);
    m_tdc_incr->move_load(driver, load);
}

// A load at a hierarchy boundary is resolved to the real ones behind it, and each is moved
// separately. Unlike the three-argument connect, this writes no new estimate.
void KORA_TDB_API::move_tdb_load(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) {
    const std::vector<CDB_ATOM_ITERM*> loads = get_real_loads(load);
    if (cdb_is_hierarchical(load->get_my_node())) {
        kora_msg_debug("KHD move_load found %d rightside loads", int(loads.size()));
    }
    for (CDB_ATOM_ITERM* real_load : loads) move_load(driver, real_load);
}

// Changes the source of existing edges directly, so each node must already have an incoming
// interconnect edge. The new source is the driver's LAB output node if it has one, else its own
// node. A driver without a node moves nothing.
void KORA_TDB_API::move_nodes(CDB_ATOM_OTERM* driver, const std::vector<TDB_NODE*>& nodes) {
    TDB_NODE* hookup = get_hookup_node_from_oterm(driver);
    if (!hookup) return;
    for (TDB_NODE* node : nodes) {
        TDB_EDGE* edge = get_input_ic_edge_clk_ok(node);
        kora_require(edge, "edge");
        TDB_EDGE::deprecated_connect_src_node(edge, hookup);
    }
}

void KORA_TDB_API::dup_oterm(CDB_ATOM_OTERM* orig, CDB_ATOM_OTERM* dup) {
    m_tdc_incr->duplicate_output(orig, dup);
    // The delta goes along, so the copy starts with the same correction as the original.
    m_anno->inherit_edge_delta(orig, dup);
}

void KORA_TDB_API::dup_iterm_connection(CDB_ATOM_ITERM* new_iterm, CDB_ATOM_ITERM* template_iterm) {
    m_tdc_incr->copy_connection(new_iterm, template_iterm);
    // Only a register's clock input in place fixup takes over the template's delta. Other inputs
    // get the connection alone.
    if (KORA_DESIGN::Get()->m_is_place_fixup && template_iterm->get_my_node()->is_ff() &&
        template_iterm->get_any_usage_as() == DB_CLOCK) {
        m_anno->inherit_edge_delta(template_iterm, new_iterm);
    }
}

// Deltas and location are cleared while the atom still has its place in the graph; the timer's
// delete has to come last.
void KORA_TDB_API::delete_atom(CDB_ATOM_NODE* atom) {
    m_anno->clear_edge_deltas(atom);
    if (KORA_DESIGN::Get()->m_is_place_fixup) atom->set_location_index(0, KORA_DESIGN::NO_GID);
    m_tdc_incr->delete_atom(atom);
}

void KORA_TDB_API::delete_iterm(CDB_ATOM_ITERM* iterm) {
    m_tdc_incr->delete_input(get_tdb_node_from_iterm(iterm), iterm);
}

// After routing, delays between a LUT and a register of one ALE depend on how the ALE is filled.
void KORA_TDB_API::update_ale_delays(const std::pair<int, int>& lab_ale) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const auto [lab, ale] = lab_ale;
    if (design->m_strategy != KORA_POST_QUENCH || lab < 0 || ale < 0) return;
    const std::vector<CDB_ATOM_NODE*>& slots = design->m_lab_mgr->get_lab_slots(lab);
    const int frags = design->m_lab_mgr->num_frags_per_ale();
    // An ALE's slots lie next to each other in the LAB: with 4 fragments per ALE, ALE 3 has slots
    // 12 to 15. Empty slots are null.
    for (int slot = ale * frags; slot < (ale + 1) * frags; ++slot) {
        CDB_ATOM_NODE* atom = slots[slot];
        if (!atom) continue;
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            if (!source || !source->get_my_node()) continue;
            const CDB_ATOM_NODE* driver = source->get_my_node();
            // For a register this takes the data input from whatever source, and other inputs if a
            // LUT drives them. For a LUT it takes the inputs driven by a register. LUT to LUT
            // connections are left alone.
            const bool can_change = atom->is_ff() ? iterm->is_used_as(DB_DATAIN) || driver->is_lcell_comb()
                                                  : atom->is_lcell_comb() && driver->is_ff();
            if (can_change) annotate_input_edge_delays(atom, iterm, true);
        }
    }
}

// Queues the atom and marks it as edited, so that its id is reported and its outputs are estimated
// too. The queue is keyed by id: adding an atom twice leaves one entry, with the latest pointer.
void KORA_TDB_API::add_new_atom(CDB_ATOM_NODE* atom) {
    if (!atom || atom->is_excluded_from_taint()) return;
    m_new_atoms[atom->get_id()] = atom;
    m_edited_atoms.insert(atom->get_id());
}

// The driver is queued but not marked as edited: it gets new input estimates, while its id isn't
// reported as modified. Behind a hierarchy boundary the real driver is taken, and if there is none
// nothing is queued.
void KORA_TDB_API::add_new_oterm(CDB_ATOM_OTERM* oterm) {
    if (!oterm || oterm->get_my_node()->is_excluded_from_taint()) return;
    oterm = KORA_DESIGN::get_real_driver(oterm);
    if (oterm) m_new_atoms[oterm->get_my_node()->get_id()] = oterm->get_my_node();
}

// One input at a hierarchy boundary can queue several atoms, and all of them count as edited. The
// exclusion is tested on the given atom here and again on each real load in add_new_atom.
void KORA_TDB_API::add_new_iterm(CDB_ATOM_ITERM* iterm) {
    if (!iterm || iterm->get_my_node()->is_excluded_from_taint()) return;
    for (const CDB_ATOM_ITERM* load : get_real_loads(iterm)) add_new_atom(load->get_my_node());
}
