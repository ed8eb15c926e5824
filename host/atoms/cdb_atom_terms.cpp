/*
 * Maintains the links between the outputs of atoms and the inputs they drive. The loads of an
 * output form a doubly linked list threaded through the inputs themselves, so relinking allocates
 * nothing. link() and tie() both start with unlink(), which takes the input out of its old list
 * and resets what the link carried. Each output keeps two counts in step with its list; the flat
 * questions use the hierarchical one to see whether a walk is needed.
 */
#include "host/atoms/cdb_atom_terms.h"

#include <climits>

#include "host/atoms/cdb_atom_kind.h"
#include "host/atoms/cdb_atom_netlist.h"

// With 64-bit pointers an input has four of them (32 bytes), two shorts (4) and bit fields of
// 21+5+1+1+4 = 32 bits (4). One more bit would break this.
static_assert(sizeof(CDB_ATOM_ITERM) == 40 && sizeof(CDB_ATOM_OTERM) == 40);

static std::string get_port_name(const char* name, bool is_bus, unsigned index) {
    return is_bus ? std::string(name) + "[" + std::to_string(index) + "]" : name;
}

CDB_ATOM_ITERM::CDB_ATOM_ITERM(CDB_ATOM_NODE* node, DB_INPUT_PORT_TYPE type, int index)
    : m_node(node), m_port_type(type), m_port_index(index) {}

unsigned CDB_ATOM_ITERM::get_slot() const {
    return m_node->get_kind().find(get_port_type())->first_slot + m_port_index;
}

const DB_INPUT_PORT_TYPE* CDB_ATOM_ITERM::begin_usage() const {
    return &m_node->get_kind().find(get_port_type())->type;
}

void CDB_ATOM_ITERM::get_wysiwyg_port_name(std::string& out) const {
    const auto* port = m_node->get_kind().find(get_port_type());
    out = get_port_name(port->name, port->width > 1, m_port_index);
}

void CDB_ATOM_ITERM::link(CDB_ATOM_OTERM* driver) {
    // Must come first: append() overwrites the neighbour pointers, which the old driver still
    // needs for the removal. Linking again to the same driver moves the input to the end of its
    // list.
    unlink();
    m_is_connected = true;
    m_source = driver;
    driver->append(this);
}

void CDB_ATOM_ITERM::tie(bool vcc) {
    unlink();
    m_is_connected = true;
    m_is_inverted = !vcc;
}

void CDB_ATOM_ITERM::unlink() {
    if (m_source) m_source->remove(this);
    m_source = nullptr;
    m_is_connected = false;
    m_is_inverted = false;
    m_global_type = 0;
    m_boundary_port_id = -1;
}

CDB_ATOM_OTERM* CDB_ATOM_ITERM::get_flat_source() const {
    CDB_ATOM_OTERM* source = m_source;
    while (source) {
        // Each turn crosses one hierarchy boundary; an open or tied far side ends the walk with
        // null.
        const CDB_ATOM_ITERM* far_side = cdb_hier_get_equivalent_iterm(source);
        if (!far_side) return source;
        source = far_side->m_source;
    }
    return nullptr;
}

void CDB_ATOM_ITERM::check_is_modifiable_or_die() const {
    if (m_node->get_parent_netlist()->is_modifiable()) return;
    MSG_INTERNAL_ERROR::report("m_node->get_parent_netlist()->is_modifiable()", "CDB");
}

CDB_ATOM_OTERM::CDB_ATOM_OTERM(CDB_ATOM_NODE* node, DB_OUTPUT_PORT_TYPE type, int index)
    : m_node(node), m_port_type(type), m_port_index(index) {}

HDB_INSTANCE_NAME* CDB_ATOM_OTERM::get_instance_name() const {
    return m_node->get_instance_name();
}

void CDB_ATOM_OTERM::get_wysiwyg_port_name(std::string& out) const {
    const auto* port = m_node->get_kind().find(get_port_type());
    out = get_port_name(port->name, port->width > 1, m_port_index);
}

bool CDB_ATOM_OTERM::has_fanout_greater_than(int count, CDB_TRAVERSE mode) const {
    if (mode == CDB_TRAVERSE::LOCAL) return m_loads > count;
    // Counting stops at the load that settles the question, the third for a count of 2. INT_MAX is
    // ruled out first, as count + 1 would overflow.
    return count < 0 || (count < INT_MAX && count_flat_loads(count + 1) > count);
}

bool CDB_ATOM_OTERM::has_fanout_exactly(int count) const {
    return count >= 0 && count_flat_loads(count + 1) == count;
}

int CDB_ATOM_OTERM::get_number_of_fanout(CDB_TRAVERSE mode) const {
    return mode == CDB_TRAVERSE::LOCAL ? m_loads : count_flat_loads(INT_MAX);
}

int CDB_ATOM_OTERM::count_flat_loads(int limit) const {
    // The limit is not applied here, so the result may exceed it; callers must compare, not expect
    // a capped number.
    if (!m_hierarchical_loads) return m_loads;
    int count = 0;
    for ([[maybe_unused]] CDB_ATOM_ITERM* load : fanout(CDB_TRAVERSE::FLAT)) {
        if (++count == limit) break;
    }
    return count;
}

CDB_ATOM_ITERM* CDB_ATOM_OTERM::get_first_flat_fanout() const {
    return *fanout(CDB_TRAVERSE::FLAT).begin();
}

void CDB_ATOM_OTERM::adopt_fanouts(CDB_ATOM_OTERM* from) {
    if (from == this || !from->m_first) return;
    for (CDB_ATOM_ITERM* load = from->m_first; load; load = load->m_next) load->m_source = this;
    (m_last ? m_last->m_next : m_first) = from->m_first;
    // Needs the old tail, so it has to run before m_last moves on.
    from->m_first->m_previous = m_last;
    m_last = from->m_last;
    m_loads += from->m_loads;
    m_hierarchical_loads += from->m_hierarchical_loads;
    from->m_first = from->m_last = nullptr;
    from->m_loads = from->m_hierarchical_loads = 0;
}

void CDB_ATOM_OTERM::append(CDB_ATOM_ITERM* load) {
    load->m_previous = m_last;
    load->m_next = nullptr;
    (m_last ? m_last->m_next : m_first) = load;
    m_last = load;
    ++m_loads;
    // Adds 1 or 0. remove() asks the same question again, so the answer must not change while the
    // load is linked.
    m_hierarchical_loads += cdb_is_hierarchy_pin(load);
}

void CDB_ATOM_OTERM::remove(CDB_ATOM_ITERM* load) {
    (load->m_previous ? load->m_previous->m_next : m_first) = load->m_next;
    (load->m_next ? load->m_next->m_previous : m_last) = load->m_previous;
    load->m_previous = load->m_next = nullptr;
    --m_loads;
    m_hierarchical_loads -= cdb_is_hierarchy_pin(load);
}
