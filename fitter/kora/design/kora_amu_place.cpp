// Places, LAB slots, and the delays that go with them.
#include "fitter/kora/design/kora_amu_records.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/timing/tdb.h"

namespace {

// Where an atom is, as it was before an edit. Slots are -1 for none.
struct OLD_PLACE {
    // Reads the place that the atom has now, so a record holding one must be constructed before
    // its edit is applied.
    explicit OLD_PLACE(CDB_ATOM_NODE* atom) : x(atom->get_x()), y(atom->get_y()) {
        lab = KORA_DESIGN::Get()->m_lab_mgr->get_atom_lab(atom, &ale, &frag);
    }
    int lab = -1, ale = -1, frag = -1;
    // Floats, since a placement can have a fraction: 4.5 kept as an integer would come back as 4.
    float x, y;
};

// A new location, with or without a new LAB. Redo asks for no particular slot, just as
// set_location does, while undo names the old one.
class KORA_CTREE_SETLOC_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_SETLOC_RECORD(CDB_ATOM_NODE* atom, int lab, float x, float y, bool anno)
        : m_atom(atom), m_lab(lab), m_x(x), m_y(y), m_old(atom), m_anno(anno) {}

    void undo() override {
        KORA_AMU* amu = KORA_AMU::Get();
        // set_location_nt leaves the LAB alone when given -1, so an atom that had none must be
        // taken out here. From no LAB to LAB 7, undo removes it from 7; from LAB 3 to 7, the next
        // call alone puts it back in 3.
        if (m_old.lab == -1 && m_lab != -1) amu->add_to_lab_nt(m_atom, -1, -1, -1);
        amu->set_location_nt(m_atom, m_old.lab, m_old.ale, m_old.frag, m_old.x, m_old.y, m_anno);
    }
    void redo() override { KORA_AMU::Get()->set_location_nt(m_atom, m_lab, -1, -1, m_x, m_y, m_anno); }
    void show() override {
        kora_msg_debug("Setloc atom %d to [%.1f,%.1f] lab %d %s", m_atom->get_id(), m_x, m_y, m_lab,
                       m_anno ? "(anno)" : "");
    }

private:
    CDB_ATOM_NODE* m_atom;
    int m_lab;
    float m_x, m_y;
    OLD_PLACE m_old;
    bool m_anno;
};

// Serves removal as well: a new LAB of -1 means that the atom leaves its LAB. Its location is not
// touched either way.
class KORA_CTREE_ADD_TO_LAB_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_ADD_TO_LAB_RECORD(CDB_ATOM_NODE* atom, int lab, int ale, int frag)
        : m_atom(atom), m_lab(lab), m_ale(ale), m_frag(frag), m_old(atom) {}

    void undo() override { KORA_AMU::Get()->add_to_lab_nt(m_atom, m_old.lab, m_old.ale, m_old.frag); }
    void redo() override { KORA_AMU::Get()->add_to_lab_nt(m_atom, m_lab, m_ale, m_frag); }
    void show() override {
        kora_msg_debug("Add atom %d to lab %d (ale: %d frag: %d)", m_atom->get_id(), m_lab, m_ale, m_frag);
    }

private:
    CDB_ATOM_NODE* m_atom;
    int m_lab, m_ale, m_frag;
    OLD_PLACE m_old;
};

// LAB slot and location changed together, so undo has to put back both.
class KORA_CTREE_MOVE_TO_LAB_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_MOVE_TO_LAB_RECORD(CDB_ATOM_NODE* atom, int x, int y, int lab, int ale, int frag)
        : m_atom(atom), m_x(x), m_y(y), m_lab(lab), m_ale(ale), m_frag(frag), m_old(atom) {
        // Undo needs a real place to go back to. A coordinate of 0 is accepted, a negative one is
        // not, and the atom must have been in a LAB.
        const bool ok = m_old.x >= 0 && m_old.y >= 0;
        kora_require(ok && m_old.lab != -1, "ok && (m_old_lab != -1)");
    }

    void undo() override {
        // The slot comes first, so that the edge delays estimated by restore_location_nt see the
        // atom wholly back in its old place.
        KORA_AMU::Get()->add_to_lab_nt(m_atom, m_old.lab, m_old.ale, m_old.frag);
        KORA_AMU::Get()->restore_location_nt(m_atom, m_old.x, m_old.y);
    }
    void redo() override { KORA_AMU::Get()->move_to_lab_nt(m_atom, m_x, m_y, m_lab, m_ale, m_frag); }
    void show() override {
        kora_msg_debug("Atom %d move to lab %d (ale: %d  frag: %d)", m_atom->get_id(), m_lab, m_ale, m_frag);
    }

private:
    CDB_ATOM_NODE* m_atom;
    int m_x, m_y;
    int m_lab, m_ale, m_frag;
    OLD_PLACE m_old;
};

class KORA_CTREE_BLE_LOCATION_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_BLE_LOCATION_RECORD(CDB_ATOM_NODE* atom, int x, int y)
        : m_atom(atom), m_x(x), m_y(y), m_old_x(atom->get_x()), m_old_y(atom->get_y()) {}

    // Undo writes the exact old floats and estimates the edge delays, where redo repeats the call
    // that made the edit with whole coordinates.
    void undo() override { KORA_AMU::Get()->restore_location_nt(m_atom, m_old_x, m_old_y); }
    void redo() override { KORA_DESIGN::Get()->set_atom_location(m_atom, m_x, m_y, false); }
    void show() override {
        int x = -1, y = -1;
        m_atom->get_eplace_location(&x, &y);
        kora_msg_debug("Atom %d has location set to [%d, %d].\n", m_atom->get_id(), x, y);
    }

private:
    CDB_ATOM_NODE* m_atom;
    int m_x, m_y;
    float m_old_x, m_old_y;  // with their fractions
};

class KORA_CTREE_CELL_ANNO_RECORD : public KORA_CTREE_CHANGE {
public:
    // The old delays are read from the edge itself, so this must run before the new ones are
    // annotated.
    KORA_CTREE_CELL_ANNO_RECORD(TDB_EDGE* edge, const KORA_TDB_CELL_DELAY& delays)
        : m_edge(edge), m_new(delays), m_old(get_cell_delays(edge)) {}

    void undo() override { KORA_DESIGN::Get()->m_tdb_api->annotate_cell_edge(m_edge, m_old); }
    void redo() override { KORA_DESIGN::Get()->m_tdb_api->annotate_cell_edge(m_edge, m_new); }
    void show() override { kora_msg_debug("Annotate cell edge %d", m_edge->get_id()); }

private:
    TDB_EDGE* m_edge;
    KORA_TDB_CELL_DELAY m_new, m_old;
};

// Delays estimated anew, either when the edit is made and redone, or only when it is undone.
class KORA_CTREE_ANNO_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_ANNO_RECORD(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, bool in, bool out, bool undo_only)
        : m_atom(atom), m_oterm(oterm), m_in(in), m_out(out), m_undo_only(undo_only) {}

    void undo() override {
        // Such a record is pushed before a move. Undoing goes backwards, so its turn comes after
        // the move is undone, when the atom is back and its old delays can be estimated.
        if (m_undo_only) KORA_AMU::Get()->annotate_atom_nt(m_atom, m_oterm, m_in, m_out);
    }
    void redo() override {
        // The counterpart is pushed after the move, so that redo estimates delays for the new
        // place.
        if (!m_undo_only) KORA_AMU::Get()->annotate_atom_nt(m_atom, m_oterm, m_in, m_out);
    }
    void show() override {
        kora_msg_debug("Annotate atom %d (in=%d out=%d undo=%d)", m_atom->get_id(), m_in, m_out, m_undo_only);
    }

private:
    CDB_ATOM_NODE* m_atom;
    CDB_ATOM_OTERM* m_oterm;  // null: all outputs
    bool m_in, m_out, m_undo_only;
};

// A changed annotation delta. The old one is kept whole, since the two numbers of an edit need not
// be able to express what the node had before.
class KORA_CTREE_SET_ANNO_DELTA_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_SET_ANNO_DELTA_RECORD(TDB_NODE* node, int delta0, int delta1)
        : m_node(node),
          m_old(KORA_DESIGN::Get()->m_tdb_api->get_full_annotation_delta(node)),
          m_new0(delta0),
          m_new1(delta1) {}

    void undo() override { KORA_DESIGN::Get()->m_tdb_api->set_full_annotation_delta(m_node, m_old); }
    void redo() override { KORA_AMU::Get()->set_annotation_delta_nt(m_node, m_new0, m_new1); }
    void show() override {
        kora_msg_debug("Set anno delta [%d,%d] -> [%d,%d] %s", m_old.max_rise, m_old.max_rise, m_new0, m_new1,
                       m_node->get_string_name(0).c_str());
    }

private:
    TDB_NODE* m_node;
    KORA_TDB_4_DELAY m_old;
    int m_new0, m_new1;
};

}  // namespace

// Without a LAB the atom leaves the one that it is in.
void KORA_AMU::put_into_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    KORA_LABMGR_INTERFACE* lab_mgr = KORA_DESIGN::Get()->m_lab_mgr;
    // Marks just the ALE that the atom goes to. Callers mark the one it leaves, which could not be
    // found from the atom after the change.
    KORA_DESIGN::Get()->mark_ale_dirty({lab, ale});
    if (lab == -1) {
        lab_mgr->remove_atom_from_lab(atom);
    } else {
        lab_mgr->add_atom_to_slot(atom, lab, ale, frag);
    }
}

// Whoever has the slot that the atom is to get stays in the LAB without one.
void KORA_AMU::vacate_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    KORA_LABMGR_INTERFACE* lab_mgr = KORA_DESIGN::Get()->m_lab_mgr;
    const std::vector<CDB_ATOM_NODE*>& slots = lab_mgr->get_lab_slots(lab);
    // Slots are numbered ALE by ALE: with 2 frags per ALE, ale 3 and frag 1 give slot 7. When no
    // slot is asked for, -1 and -1 give -3, which the range check turns into no occupant.
    const int slot = ale * lab_mgr->num_frags_per_ale() + frag;
    CDB_ATOM_NODE* occupant = slot >= 0 && slot < int(slots.size()) ? slots[slot] : nullptr;
    // An atom that already has the slot must not be thrown out of it.
    if (!occupant || occupant == atom) return;
    // The two annotations enclose the move: the first acts on undo, when the occupant has its slot
    // again, the second now and on redo.
    annotate_atom(occupant, true, true, true);
    // This calls back into vacate_slot, but with no slot asked for it finds no occupant and goes
    // no deeper.
    add_atom_to_lab(occupant, lab, -1, -1);
    annotate_atom(occupant, true, true, false);
}

void KORA_AMU::set_location(CDB_ATOM_NODE* atom, int lab, float x, float y, bool anno) {
    // Recorded first, because the record reads the old place from the atom.
    record<KORA_CTREE_SETLOC_RECORD>(atom, lab, x, y, anno);
    set_location_nt(atom, lab, -1, -1, x, y, anno);
}

void KORA_AMU::set_location_nt(CDB_ATOM_NODE* atom, int lab, int ale, int frag, float x, float y, bool anno) {
    // Here -1 means that the LAB stays as it is, unlike in put_into_slot, where it removes the
    // atom.
    if (lab != -1) add_to_lab_nt(atom, lab, ale, frag);
    atom->set_placement(x, y);
    // Edge delays depend on where the atom is, so they are estimated after it has been placed.
    if (anno) m_tdb_api->annotate_edge_delays(atom);
}

void KORA_AMU::add_atom_to_lab(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    // No LAB means nothing to do. To take an atom out, remove_atom_from_lab is the call.
    if (lab == -1) return;
    // The occupant's move is recorded before the atom's own, so on undo the atom has left the slot
    // by the time the occupant returns.
    vacate_slot(atom, lab, ale, frag);
    record<KORA_CTREE_ADD_TO_LAB_RECORD>(atom, lab, ale, frag);
    add_to_lab_nt(atom, lab, ale, frag);
}

void KORA_AMU::remove_atom_from_lab(CDB_ATOM_NODE* atom) {
    record<KORA_CTREE_ADD_TO_LAB_RECORD>(atom, -1, -1, -1);
    add_to_lab_nt(atom, -1, -1, -1);
}

void KORA_AMU::add_to_lab_nt(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    // Must precede the move, as it tells which ALE the atom is leaving.
    const LAB_ALE old_lab_ale = mark_ale_dirty(atom);
    put_into_slot(atom, lab, ale, frag);
    // Both ALEs are updated once the atom has moved, since what shares an ALE with it can change
    // at either end.
    m_tdb_api->update_ale_delays({lab, ale});
    m_tdb_api->update_ale_delays(old_lab_ale);
}

void KORA_AMU::move_to_lab(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    int x = 0, y = 0;
    // A LAB without a location stops the edit before the occupant or the atom has been moved.
    const bool ok = KORA_DESIGN::Get()->get_lab_location(lab, &x, &y);
    kora_require(ok, "ok");
    vacate_slot(atom, lab, ale, frag);
    record<KORA_CTREE_MOVE_TO_LAB_RECORD>(atom, x, y, lab, ale, frag);
    move_to_lab_nt(atom, x, y, lab, ale, frag);
}

void KORA_AMU::move_to_lab_nt(CDB_ATOM_NODE* atom, int x, int y, int lab, int ale, int frag) {
    const LAB_ALE old_lab_ale = mark_ale_dirty(atom);
    put_into_slot(atom, lab, ale, frag);
    // Slot and location are both set before any ALE delay is updated, so the updates do not see a
    // half-moved atom.
    KORA_DESIGN::Get()->set_atom_location(atom, x, y, true);
    m_tdb_api->update_ale_delays({lab, ale});
    m_tdb_api->update_ale_delays(old_lab_ale);
}

void KORA_AMU::set_ble_location(CDB_ATOM_NODE* atom, int x, int y) {
    // Both coordinates must be given, since -1 stands for none.
    kora_require(x != -1 && y != -1, "x != -1 && y != -1");
    int old_x = -1, old_y = -1;
    atom->get_eplace_location(&old_x, &old_y);
    // The comparison is on whole coordinates, so setting [12, 7] on an atom already reported there
    // pushes no record.
    if (x != old_x || y != old_y) record<KORA_CTREE_BLE_LOCATION_RECORD>(atom, x, y);
    KORA_DESIGN::Get()->set_atom_location(atom, x, y, false);
}

void KORA_AMU::restore_location_nt(CDB_ATOM_NODE* atom, float x, float y) {
    atom->set_placement(x, y);
    m_tdb_api->annotate_edge_delays(atom);
}

void KORA_AMU::annotate_atom(CDB_ATOM_NODE* atom, bool in, bool out, bool undo_only) {
    record<KORA_CTREE_ANNO_RECORD>(atom, nullptr, in, out, undo_only);
    // An undo-only call changes no delay now; it just leaves the record.
    if (!undo_only) annotate_atom_nt(atom, nullptr, in, out);
}

void KORA_AMU::annotate_atom(CDB_ATOM_OTERM* oterm, bool in, bool out, bool undo_only) {
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    record<KORA_CTREE_ANNO_RECORD>(atom, oterm, in, out, undo_only);
    // The output narrows the fanout side alone. With the in flag set, the atom's inputs are
    // estimated as a whole.
    if (!undo_only) annotate_atom_nt(atom, oterm, in, out);
}

void KORA_AMU::annotate_atom_nt(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, bool in, bool out) {
    if (in) m_tdb_api->annotate_input_edge_delays(atom, nullptr, false);
    if (out) m_tdb_api->annotate_output_edge_delays(atom, oterm, nullptr);
}

void KORA_AMU::annotate_cell_edge(TDB_EDGE* edge, const KORA_TDB_CELL_DELAY& delays) {
    // The record must see the edge before its delays are overwritten.
    record<KORA_CTREE_CELL_ANNO_RECORD>(edge, delays);
    m_tdb_api->annotate_cell_edge(edge, delays);
}

void KORA_AMU::set_annotation_delta(CDB_ATOM_ITERM* iterm, int delta0, int delta1) {
    TDB_NODE* node = m_tdb_api->get_tdb_node_from_iterm(iterm);
    // A terminal without a timing node has nothing to hold a delta, so nothing is recorded either.
    if (!node) return;
    record<KORA_CTREE_SET_ANNO_DELTA_RECORD>(node, delta0, delta1);
    set_annotation_delta_nt(node, delta0, delta1);
}

void KORA_AMU::set_annotation_delta_nt(TDB_NODE* node, int delta0, int delta1) {
    m_tdb_api->set_annotation_delta(node, delta0, false);
    m_tdb_api->set_annotation_delta(node, delta1, true);
}
