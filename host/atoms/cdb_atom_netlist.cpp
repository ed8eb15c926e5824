/*
 * Keeps atoms in a doubly linked ring closed by an anchor, and creates, finds and frees them.
 * Nested netlists have a ring and a count of their own but share one index of ids and origin
 * notes. Deleting a single atom first cuts its ties to others, whereas tearing down a netlist
 * frees its atoms directly.
 */
#include "host/atoms/cdb_atom_netlist.h"

#include "host/atoms/cdb_atom_index.h"
#include "host/atoms/cdb_atom_kind.h"

CDB_ATOM_NETLIST::CDB_ATOM_NETLIST() : m_index(std::make_shared<CDB_ATOM_INDEX>()) {}

// The owner must already stand in a netlist, because the index is taken over from there.
CDB_ATOM_NETLIST::CDB_ATOM_NETLIST(CDB_ATOM_BLACKBOX* owner)
    : m_owner(owner), m_index(owner->get_parent_netlist()->m_index) {}

// Goes past the checks of delete_atom, since atoms may still drive each other here; each free_atom
// shortens the ring until only the anchor is left.
CDB_ATOM_NETLIST::~CDB_ATOM_NETLIST() {
    while (m_anchor.next != &m_anchor) free_atom(m_anchor.next->atom);
}

int CDB_ATOM_NETLIST::size(CDB_TRAVERSE mode) const {
    return mode == CDB_TRAVERSE::LOCAL ? m_size : std::ranges::distance(nodes(mode));
}

// The index covers the whole hierarchy, so the owners are followed upwards from the atom; reaching
// the top without meeting this netlist gives null.
CDB_ATOM_NODE* CDB_ATOM_NETLIST::find_atom(unsigned id) const {
    CDB_ATOM_NODE* atom = m_index->find(id);
    if (!atom) return nullptr;
    for (const CDB_ATOM_NETLIST* netlist = atom->get_parent_netlist(); netlist != this;) {
        if (!netlist->m_owner) return nullptr;
        netlist = netlist->m_owner->get_parent_netlist();
    }
    return atom;
}

CDB_ATOM_NODE* CDB_ATOM_NETLIST::create_atom(int atom_type, HDB_INSTANCE_NAME* name) {
    CDB_ATOM_NODE* atom = cdb_make_atom(atom_type);
    if (!atom) MSG_INTERNAL_ERROR::report("atom", "CDB");
    atom->m_netlist = this;
    atom->m_name = name;
    atom->m_id = m_index->add(atom);
    CDB_ATOM_LINK& link = atom->m_link;
    link.next = &m_anchor;
    link.previous = m_anchor.previous;
    // In an empty ring both neighbours are the anchor, which then points to the new link both
    // ways.
    link.previous->next = link.next->previous = &link;
    ++m_size;
    return atom;
}

void CDB_ATOM_NETLIST::check_drives_nothing(const CDB_ATOM_NODE* atom) {
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (!oterm->has_fanout(CDB_TRAVERSE::LOCAL)) continue;
        MSG_INTERNAL_ERROR::report("!oterm->has_fanout(CDB_TRAVERSE::LOCAL)", "CDB");
    }
}

void CDB_ATOM_NETLIST::delete_atom(CDB_ATOM_NODE* atom) {
    check_drives_nothing(atom);
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        iterm->unlink();
        // Without this the partner's table would keep a pointer to a freed terminal.
        if (cdb_is_hierarchy_pin(iterm)) CDB_ATOM_HIERARCHICAL::unpair(iterm);
    }
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (cdb_is_hierarchy_pin(oterm)) CDB_ATOM_HIERARCHICAL::unpair(oterm);
    }
    free_atom(atom);
}

// Frees an atom with its terminals, whatever they are linked to.
void CDB_ATOM_NETLIST::free_atom(CDB_ATOM_NODE* atom) {
    m_index->remove(atom->m_id);
    --m_size;
    const CDB_ATOM_LINK& link = atom->m_link;
    link.previous->next = link.next;
    link.next->previous = link.previous;
    // Terminals go before the atom, whose slot arrays list them. Deleting a blackbox also destroys
    // its child netlist.
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) delete iterm;
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) delete oterm;
    delete atom;
}

void CDB_ATOM_NETLIST::add_new_atom_to_created_from_map(HDB_INSTANCE_NAME* created,
                                                        HDB_INSTANCE_NAME* origin) {
    m_index->created_from[created] = origin;
}

HDB_INSTANCE_NAME* CDB_ATOM_NETLIST::get_created_from(HDB_INSTANCE_NAME* created) const {
    const auto i = m_index->created_from.find(created);
    return i == m_index->created_from.end() ? nullptr : i->second;
}
