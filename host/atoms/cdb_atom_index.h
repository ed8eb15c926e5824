#pragma once

#include <unordered_map>

#include "ktl/ktl_id_table.h"

class CDB_ATOM_NODE;
class HDB_INSTANCE_NAME;

// What the netlists of one hierarchy share: the ids of their atoms, and what created atoms stem from.
class CDB_ATOM_INDEX {
public:
    unsigned add(CDB_ATOM_NODE* atom) {  // the new atom's id
        m_atoms.make(m_next_id) = atom;
        return m_next_id++;
    }
    void remove(unsigned id) { m_atoms.erase(id); }
    CDB_ATOM_NODE* find(unsigned id) const {  // null when there is none
        CDB_ATOM_NODE* const* atom = m_atoms.find(id);
        return atom ? *atom : nullptr;
    }

    std::unordered_map<HDB_INSTANCE_NAME*, HDB_INSTANCE_NAME*> created_from;

private:
    KTL_ID_TABLE<CDB_ATOM_NODE*> m_atoms;
    unsigned m_next_id = 1;
};
