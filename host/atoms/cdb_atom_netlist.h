#pragma once

#include <memory>

#include "host/atoms/cdb_atom_iterators.h"
#include "host/atoms/cdb_atom_node.h"
#include "host/atoms/cdb_atom_terms.h"

class CDB_ATOM_INDEX;

// A list of atoms: the whole design, or the content of a blackbox. It owns its atoms. Their order
// is that of creation, their addresses hold while they live, their ids are never used again.
class CDB_ATOM_NETLIST {
public:
    CDB_ATOM_NETLIST();
    ~CDB_ATOM_NETLIST();
    CDB_ATOM_NETLIST(const CDB_ATOM_NETLIST&) = delete;
    CDB_ATOM_NETLIST& operator=(const CDB_ATOM_NETLIST&) = delete;

    CDB_ATOM_RANGE<CDB_ATOM_ITERATOR<>> nodes(CDB_TRAVERSE mode) const;
    int size(CDB_TRAVERSE mode) const;            // atoms that this walk shows
    CDB_ATOM_NODE* find_atom(unsigned id) const;  // here or further inside; null when there is none

    // False = the atoms here are to be left alone.
    bool is_modifiable() const { return m_is_modifiable; }
    void set_modifiable(bool modifiable) { m_is_modifiable = modifiable; }

    // A new atom without terminals, at the end of the list.
    CDB_ATOM_NODE* create_atom(int atom_type, HDB_INSTANCE_NAME* name);
    // Frees an atom with all inside it. It must not drive anything.
    void delete_atom(CDB_ATOM_NODE* atom);
    static void check_drives_nothing(const CDB_ATOM_NODE* atom);  // an internal error otherwise
    void delete_flagged_nodes() {}  // deletions take effect at once, so none are waiting

    // Notes what a created atom stems from; the atom itself may be gone later.
    void add_new_atom_to_created_from_map(HDB_INSTANCE_NAME* created, HDB_INSTANCE_NAME* origin);
    HDB_INSTANCE_NAME* get_created_from(HDB_INSTANCE_NAME* created) const;  // null when nothing was noted

private:
    friend class CDB_ATOM_BLACKBOX;
    friend const CDB_ATOM_LINK* get_atom_iterator_begin(const CDB_ATOM_NETLIST*);
    friend const CDB_ATOM_LINK* get_atom_iterator_end(const CDB_ATOM_NETLIST*);

    explicit CDB_ATOM_NETLIST(CDB_ATOM_BLACKBOX* owner);
    void free_atom(CDB_ATOM_NODE* atom);

    CDB_ATOM_LINK m_anchor;
    CDB_ATOM_BLACKBOX* m_owner = nullptr;     // null for the top netlist
    std::shared_ptr<CDB_ATOM_INDEX> m_index;  // ids and notes, one for a whole hierarchy
    int m_size = 0;
    bool m_is_modifiable = true;
};

inline const CDB_ATOM_LINK* get_atom_iterator_begin(const CDB_ATOM_NETLIST* netlist) {
    return netlist->m_anchor.next;
}
inline const CDB_ATOM_LINK* get_atom_iterator_end(const CDB_ATOM_NETLIST* netlist) {
    return &netlist->m_anchor;
}
inline CDB_ATOM_RANGE<CDB_ATOM_ITERATOR<>> CDB_ATOM_NETLIST::nodes(CDB_TRAVERSE mode) const {
    CDB_ATOM_ITERATOR<> begin(get_atom_iterator_begin(this), this, mode);
    begin.validate();
    return {begin, CDB_ATOM_ITERATOR<>(get_atom_iterator_end(this), this, CDB_TRAVERSE::FLAT)};
}
