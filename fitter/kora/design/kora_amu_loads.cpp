// Moving loads, copying drivers, deleting atoms and terminals.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_drc.h"
#include "host/fitter/fitcc_env.h"

namespace {

// Moves loads between drivers, copies a driver with some of its loads, and deletes atoms and
// terminals, keeping netlist and timing in step. With tracking on, an edit leaves a record that
// undoes and redoes it through the untracked _nt calls, so replaying an edit does not record it
// again. A tracked deletion is put off: the atom or terminal stays until its record is destroyed.
// Timing follows one of two ways: with m_use_tdc_taint set, touched atoms and terminals are just
// reported to the timing side, otherwise the timing graph is edited on the spot.
class KORA_CTREE_MOVE_ALL_LOADS_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_MOVE_ALL_LOADS_RECORD(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to,
                                     std::vector<CDB_ATOM_ITERM*> loads)
        : m_from(from), m_to(to), m_loads(std::move(loads)) {}

    // Uses the stored list, not move_all_loads_nt, which would also take the loads that the other
    // driver had before the edit.
    void undo() override { KORA_AMU::Get()->move_some_loads_nt(m_loads, m_from); }
    void redo() override { KORA_AMU::Get()->move_some_loads_nt(m_loads, m_to); }
    void show() override {
        kora_msg_debug("Move loads from atom %d to atom %d", m_from->get_my_node()->get_id(),
                       m_to->get_my_node()->get_id());
    }

private:
    CDB_ATOM_OTERM* m_from;
    CDB_ATOM_OTERM* m_to;
    std::vector<CDB_ATOM_ITERM*> m_loads;  // those that moved; `to` may have others
};

// A copy of a driver's atom, with some of its loads. Undone, the copy waits without links to be
// used again or deleted.
class KORA_CTREE_DUP_OTERM_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_DUP_OTERM_RECORD(CDB_ATOM_OTERM* driver, CDB_ATOM_OTERM* copy,
                                std::vector<CDB_ATOM_ITERM*> loads)
        : m_driver(driver), m_copy(copy), m_copy_atom(copy->get_my_node()), m_loads(std::move(loads)) {}

    ~KORA_CTREE_DUP_OTERM_RECORD() override {
        if (!m_copy_atom.find()) return;  // a newer edit deleted it
        // The pending mark set by undo comes off before the commit really deletes the copy.
        if (!m_is_applied) KORA_AMU::Get()->set_deletion_pending(m_copy->get_my_node(), false);
        KORA_AMU::Get()->dup_oterm_commit(m_driver, m_copy, m_is_applied);
    }

    void undo() override {
        // The loads go home before the copy's own links are cut. Redo runs the steps the other way
        // round, so the copy has its inputs back before it gets loads.
        KORA_AMU::Get()->move_loads_nt(m_driver, m_loads, true);
        m_links.cut(m_copy->get_my_node());
        KORA_AMU::Get()->set_deletion_pending(m_copy->get_my_node(), true);
        m_is_applied = false;
    }

    void redo() override {
        KORA_AMU::Get()->set_deletion_pending(m_copy->get_my_node(), false);
        m_links.restore();
        KORA_AMU::Get()->move_loads_nt(m_copy, m_loads, true);
        m_is_applied = true;
    }

    void show() override {
        kora_msg_debug("Dup atom %d -> %d and move %d loads", m_driver->get_my_node()->get_id(),
                       m_copy->get_my_node()->get_id(), int(m_loads.size()));
    }

private:
    CDB_ATOM_OTERM* m_driver;
    CDB_ATOM_OTERM* m_copy;
    KORA_AMU_ATOM_REF m_copy_atom;
    std::vector<CDB_ATOM_ITERM*> m_loads;
    KORA_AMU_CUT_LINKS m_links;
    bool m_is_applied = true;
};

// A terminal that is deleted when the edit is final, unless it went with its atom or is in use again.
class KORA_CTREE_DELETE_ITERM_RECORD : public KORA_CTREE_CHANGE {
public:
    explicit KORA_CTREE_DELETE_ITERM_RECORD(const CDB_ATOM_ITERM* iterm)
        : m_atom(iterm->get_my_node()), m_port(iterm->get_port_type()), m_index(iterm->get_port_index()) {}

    ~KORA_CTREE_DELETE_ITERM_RECORD() override {
        const CDB_ATOM_NODE* atom = m_atom.find();
        // The atom may be gone while the terminal counts as deleted, but not after an undo has put
        // the terminal back in use.
        kora_require(atom || m_is_deleted, "m_state == DISCONNECT");
        // Looked up anew by port and index, because a pointer kept since the edit could refer to a
        // terminal that is gone.
        CDB_ATOM_ITERM* iterm =
            atom && m_is_deleted ? atom->get_input_term_by_type(m_port, m_index) : nullptr;
        if (iterm && !iterm->is_connected()) KORA_AMU::Get()->delete_iterm_nt(iterm);
    }

    // Nothing changes in the netlist here: the terminal is still on its atom, and the flag decides
    // what the destructor does.
    void undo() override { m_is_deleted = false; }
    void redo() override { m_is_deleted = true; }

    void show() override {
        const CDB_ATOM_NODE* atom = m_atom.find();
        if (!atom) return;
        kora_msg_debug("Iterm %s has been %s ATOM %d\n",
                       atom->get_input_port_name(atom->get_cell_port(m_port)),
                       m_is_deleted ? "disconnected from" : "connected to", atom->get_id());
    }

private:
    KORA_AMU_ATOM_REF m_atom;
    DB_INPUT_PORT_TYPE m_port;  // the terminal itself may be gone
    int m_index;
    bool m_is_deleted = true;
};

}  // namespace

void KORA_AMU::move_all_loads(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to) {
    std::vector<CDB_ATOM_ITERM*> loads;
    // Listed before the move, because afterwards these loads could not be told from those that the
    // new driver already had.
    KORA_DESIGN::get_local_loads(from, loads);
    move_all_loads_nt(from, to);
    record<KORA_CTREE_MOVE_ALL_LOADS_RECORD>(from, to, std::move(loads));
}

void KORA_AMU::move_all_loads_nt(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to) {
    std::vector<CDB_ATOM_ITERM*> loads;
    KORA_DESIGN::get_local_loads(from, loads);
    move_some_loads_nt(loads, to);
}

// Moves loads that all have one driver, with their delays' timing edges.
void KORA_AMU::move_some_loads_nt(const std::vector<CDB_ATOM_ITERM*>& loads, CDB_ATOM_OTERM* to) {
    if (loads.empty()) return;
    // Read before the change, after which the loads name the new driver as their source.
    CDB_ATOM_OTERM* from = loads[0]->get_source(CDB_TRAVERSE::LOCAL);
    bool deleted_oterm = false;
    const bool ok = m_amu->change_source(loads, to, &deleted_oterm);
    // The emptied driver has to survive, since it is still used below and undo moves the loads
    // back to it.
    kora_require(ok && !deleted_oterm, "ok && !deleted_oterm");
    CDB_ATOM_OTERM* real_to = KORA_DESIGN::get_real_driver(to);
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_oterm(to);
        m_tdb_api->add_new_oterm(from);
        for (CDB_ATOM_ITERM* load : loads) m_tdb_api->add_new_iterm(load);
    } else if (real_to && KORA_DESIGN::get_real_driver(from)) {
        // Both ends have a real driver, so the timing nodes of the real loads behind these
        // terminals can go over in one call.
        std::vector<CDB_ATOM_ITERM*> real_loads;
        for (CDB_ATOM_ITERM* load : loads) KORA_DESIGN::get_real_loads(load, real_loads);
        std::vector<TDB_NODE*> nodes;
        for (CDB_ATOM_ITERM* load : real_loads) nodes.push_back(m_tdb_api->get_tdb_node_from_iterm(load));
        m_tdb_api->move_nodes(real_to, nodes);
    } else {
        // One end has no real driver, so each load is unhooked and linked anew. If it is the new
        // end that lacks one, the loads are left without a timing source.
        for (CDB_ATOM_ITERM* load : loads) relink_timing(to, nullptr, load);
    }
}

void KORA_AMU::move_load_nt(CDB_ATOM_OTERM* to, CDB_ATOM_ITERM* load) {
    // The load must already have a driver. If that is the target, the call returns without
    // touching netlist or timing.
    CDB_ATOM_OTERM* old_oterm = load->get_source(CDB_TRAVERSE::LOCAL);
    kora_require(old_oterm, "old_oterm");
    if (old_oterm == to) return;
    kora_require(!cdb_is_hierarchical(old_oterm->get_my_node()),
                 "!cdb_is_hierarchical(old_oterm->get_my_node())");
    kora_require(!cdb_is_hierarchical(to->get_my_node()), "!cdb_is_hierarchical(new_oterm->get_my_node())");
    bool deleted_oterm = false;
    const bool ok = m_amu->move_load(load, to, &deleted_oterm);
    kora_require(ok && !deleted_oterm, "ok && !deleted_oterm");
    if (!m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->move_tdb_load(to, load);
        return;
    }
    m_tdb_api->add_new_oterm(old_oterm);
    m_tdb_api->add_new_oterm(to);
    m_tdb_api->add_new_iterm(load);
}

void KORA_AMU::move_loads_nt(CDB_ATOM_OTERM* to, const std::vector<CDB_ATOM_ITERM*>& loads, bool annotate) {
    // Delays are estimated once at the end, when the loads are all on the new driver, and not
    // after each move.
    for (CDB_ATOM_ITERM* load : loads) move_load_nt(to, load);
    if (annotate) m_tdb_api->annotate_output_edge_delays(to->get_my_node(), nullptr, &loads);
}

CDB_ATOM_OTERM* KORA_AMU::dup_oterm(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads) {
    // Null means that the atom may not be copied, and then nothing is recorded.
    CDB_ATOM_OTERM* copy = dup_oterm_nt(oterm, loads);
    if (!copy) return nullptr;
    if (is_tracking_enabled()) {
        record<KORA_CTREE_DUP_OTERM_RECORD>(oterm, copy, loads);
    } else {
        // Without a record nobody would finish the edit later, so the copy is committed as kept
        // right away.
        dup_oterm_commit(oterm, copy, true);
    }
    return copy;
}

CDB_ATOM_OTERM* KORA_AMU::dup_oterm_nt(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads) {
    const DB_OUTPUT_PORT_TYPE port = oterm->get_port_type();
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    // Asked before anything is changed, so a refusal leaves the design as it was.
    if (!design->can_duplicate(oterm)) return nullptr;
    CDB_ATOM_NODE* new_node = nullptr;
    const bool copied = m_amu->duplicate_atom(atom, &new_node, 0);
    kora_require(copied && new_node, "ok && new_node");
    // The netlist has the copy now, but the fitter's design must be told of it, and of the
    // location constraints it takes over.
    design->m_fitcc_design->insert_atom(new_node, false);
    design->m_fitcc_design->copy_atom_location_constraints(atom, new_node, false, false);
    CDB_ATOM_OTERM* copy = new_node->get_output_term_by_type(port);
    design->m_atom_netlist->add_new_atom_to_created_from_map(copy->get_instance_name(),
                                                             oterm->get_instance_name());
    if (port == DB_REG_OUT) {
        HDB_OPTION_TARGET::duplicate_option(atom->get_instance_name(), new_node->get_instance_name());
    }

    bool deleted_oterm = false;
    const bool ok = m_amu->change_source(loads, copy, &deleted_oterm);
    kora_require(ok && !deleted_oterm, "ok && !deleted_oterm");
    // Both atoms and the moved loads are reported, and the graph edits below are skipped.
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_atom(atom);
        m_tdb_api->add_new_atom(new_node);
        for (CDB_ATOM_ITERM* load : loads) m_tdb_api->add_new_iterm(load);
        return copy;
    }
    // The copy must be in the timing graph before loads can be moved to it there.
    m_tdb_api->install_timing_graph(copy);
    m_tdb_api->dup_oterm(oterm, copy);
    for (CDB_ATOM_ITERM* load : loads) m_tdb_api->move_tdb_load(copy, load);
    // For a flip-flop the copy's clock input takes over the delay of the original's, provided that
    // both have the terminal.
    CDB_ATOM_ITERM* clock = atom->is_ff() ? atom->get_input_term_by_type(DB_CLOCK) : nullptr;
    CDB_ATOM_ITERM* new_clock = new_node->get_input_term_by_type(DB_CLOCK);
    if (clock && new_clock) m_tdb_api->inherit_iterm_delay(clock, new_clock);
    return copy;
}

void KORA_AMU::dup_oterm_commit(CDB_ATOM_OTERM*, CDB_ATOM_OTERM* copy, bool keep) {
    // Reached from dup_oterm when untracked, else from the record's destructor. A copy that was
    // undone is deleted here for good.
    if (keep) {
        KORA_DESIGN::Get()->veto_fanin_route_preservation(copy->get_my_node());
    } else {
        delete_node_nt(copy->get_my_node());
    }
}

void KORA_AMU::delete_iterm(CDB_ATOM_ITERM* iterm) {
    kora_require(!iterm->is_connected() && !iterm->is_used_as(DB_CLOCK),
                 "!iterm->is_connected() && !iterm->is_used_as(DB_CLOCK)");
    if (is_tracking_enabled()) {
        // The terminal stays on its atom, unconnected, until this record is destroyed.
        record<KORA_CTREE_DELETE_ITERM_RECORD>(iterm);
    } else {
        delete_iterm_nt(iterm);
    }
}

void KORA_AMU::delete_iterm_nt(CDB_ATOM_ITERM* iterm) {
    CDB_ATOM_NODE* node = iterm->get_my_node();
    // Being unsigned, a slot of -1 would become a huge number and fail the check. With 4 ordered
    // inputs, slots 0 to 3 pass and 4 does not.
    const unsigned index = iterm->get_slot();
    kora_require(index < node->get_ordered_input_count(), "index < node->get_ordered_input_count()");
    // Without this the atom would keep a pointer to freed memory.
    node->set_ordered_input_term(nullptr, index);
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_atom(node);
    } else {
        // Needs the terminal, so it comes before the delete.
        m_tdb_api->delete_iterm(iterm);
    }
    delete iterm;
}

void KORA_AMU::delete_node(CDB_ATOM_NODE* atom) {
    // A repeated deletion is ignored, so an atom does not get a second deletion record.
    if (is_deleted_node(atom)) return;
    // Loads have to be moved away first, with or without tracking, or they would be left with a
    // driver that is gone.
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        kora_require(!oterm->has_fanout(CDB_TRAVERSE::LOCAL), "!oterm->has_fanout(CDB_TRAVERSE::LOCAL)");
    }
    if (!is_tracking_enabled()) {
        delete_node_nt(atom);
        return;
    }
    // The inputs are cut now, so that drivers stop counting this atom as a load, while the atom
    // itself is kept for undo.
    disconnect_all_iterms(atom, atom->is_ff(), true);
    set_deletion_pending(atom, true);
    record<KORA_CTREE_ATOM_RECORD>(atom, /*is_deletion=*/true);
}

void KORA_AMU::delete_node_nt(CDB_ATOM_NODE* atom) {
    // Noted while the atom still exists. The delays of this ALE are updated at the very end, when
    // the atom no longer counts.
    const LAB_ALE lab_ale = mark_ale_dirty(atom);
    // The map is keyed by address, so a stale entry could be taken for that of a later output at
    // the same address.
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) m_global_types.erase(oterm);
    KORA_DESIGN::Get()->veto_route_preservation(atom);
    disconnect_all_iterms(atom, false, false);
    if (m_tdb_api->m_use_tdc_taint) {
        m_tdb_api->add_new_atom(atom);
    } else {
        // Timing is told while the atom is still there to be looked at, before the netlist deletes
        // it.
        m_tdb_api->delete_atom(atom);
    }
    KORA_DESIGN::Get()->m_fitcc_design->delete_atom_no_free(atom, false);
    m_amu->delete_atom(atom, true);
    m_tdb_api->update_ale_delays(lab_ale);
}
