#pragma once

#include <vector>

#include "fitter/kora/h/kora_amu.h"

// What the change records of the edit layer share. A record undoes and redoes its edit through the
// untracked operations, and is destroyed when the edit becomes final, applied or undone.

// An atom that newer edits may have freed by the time a record becomes final. Ids are never used
// again, so the netlist tells whether it is still there.
class KORA_AMU_ATOM_REF {
public:
    explicit KORA_AMU_ATOM_REF(const CDB_ATOM_NODE* atom);  // null: refers to nothing
    CDB_ATOM_NODE* find() const;                            // null when the atom is gone

private:
    unsigned m_id;
};

// The links of an atom that is out of use for a while. It must be nobody's load meanwhile: edits in
// another branch would hold on to its inputs, and it may be freed before they are undone.
class KORA_AMU_CUT_LINKS {
public:
    void cut(CDB_ATOM_NODE* atom);
    void restore();

private:
    std::vector<KORA_AMU_CONNECTION> m_links;
};

// An atom that was created, or whose deletion waits until the edit is final.
class KORA_CTREE_ATOM_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_ATOM_RECORD(CDB_ATOM_NODE* atom, bool is_deletion);
    ~KORA_CTREE_ATOM_RECORD() override;
    void undo() override { set_deleted(!m_is_deletion); }
    void redo() override { set_deleted(m_is_deletion); }
    void show() override;

private:
    void set_deleted(bool deleted);

    CDB_ATOM_NODE* m_atom;
    bool m_is_deletion;
    bool m_is_deleted;
    KORA_AMU_CUT_LINKS m_links;  // of a creation while it is undone
};

// Delays estimated anew, either when the edit is made and redone, or only when it is undone.
class KORA_CTREE_ANNO_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_ANNO_RECORD(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, bool in, bool out, bool undo_only)
        : m_atom(atom), m_oterm(oterm), m_in(in), m_out(out), m_undo_only(undo_only) {}
    void undo() override {
        if (m_undo_only) KORA_AMU::Get()->annotate_atom_nt(m_atom, m_oterm, m_in, m_out);
    }
    void redo() override {
        if (!m_undo_only) KORA_AMU::Get()->annotate_atom_nt(m_atom, m_oterm, m_in, m_out);
    }
    void show() override;

private:
    CDB_ATOM_NODE* m_atom;
    CDB_ATOM_OTERM* m_oterm;  // null: all outputs
    bool m_in, m_out, m_undo_only;
};

// A changed delay delta of a timing node.
class KORA_CTREE_SET_ANNO_DELTA_RECORD : public KORA_CTREE_CHANGE {
public:
    KORA_CTREE_SET_ANNO_DELTA_RECORD(TDB_NODE* node, int delta0, int delta1);
    void undo() override;
    void redo() override { KORA_AMU::Get()->set_annotation_delta_nt(m_node, m_new0, m_new1); }
    void show() override;

private:
    TDB_NODE* m_node;
    KORA_TDB_4_DELAY m_old;
    int m_new0, m_new1;
};
