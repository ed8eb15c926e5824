#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "fitter/kora/h/kora_amu.h"

// What the change records of the edit layer share. A record undoes and redoes its edit through the
// untracked operations, and is destroyed when the edit becomes final, applied or undone.

template <typename RECORD, typename... ARGS>
void KORA_AMU::record(ARGS&&... args) {
    if (is_tracking_enabled()) m_ctree->push_change(std::make_unique<RECORD>(std::forward<ARGS>(args)...));
}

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
