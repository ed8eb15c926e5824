/*
 * Stores the terminals and cell data of an atom and answers questions about its connections. A
 * port type and index are turned into a slot through the port table of the atom's kind, and that
 * slot selects the terminal in arrays that the derived class provides. Hierarchical atoms start
 * without slots and grow them as pins are added, together with tables that pair each pin with its
 * counterpart across the boundary. Both sides of a pair are recorded, so they have to change
 * together.
 */
#include "host/atoms/cdb_atom_node.h"

#include <algorithm>
#include <cmath>

#include "host/atoms/cdb_atom_kind.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cdb_atom_parameters.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/hdb.h"

// Relies on a non-empty list in slot order: a last port that starts at slot 5 and is 2 wide gives
// 7 slots.
template <class PORTS>
static unsigned count_slots(const PORTS& ports) {
    return ports.back().first_slot + ports.back().width;
}

// Only the array addresses may be kept here, as the arrays belong to the derived object and are
// not yet initialised. Null arrays mean no slots for now. The counts use the argument because
// m_kind is initialised after them.
CDB_ATOM_NODE::CDB_ATOM_NODE(const CDB_ATOM_KIND& kind, CDB_ATOM_ITERM** inputs, CDB_ATOM_OTERM** outputs)
    : m_inputs(inputs),
      m_outputs(outputs),
      m_input_slots(inputs ? count_slots(kind.inputs) : 0),
      m_output_slots(outputs ? count_slots(kind.outputs) : 0),
      m_kind(kind) {
    m_link.atom = this;
}

// Defined here because the header only declares CDB_ATOM_PARAMETERS, and destroying the unique_ptr
// needs the full type.
CDB_ATOM_NODE::~CDB_ATOM_NODE() = default;

std::string CDB_ATOM_NODE::get_string_hpath() const {
    return m_name->get_hpath_to_root();
}

bool CDB_ATOM_NODE::is_modifiable() const {
    return m_is_modifiable && m_netlist->is_modifiable();
}

CDB_ATOM_ITERM* CDB_ATOM_NODE::get_input_term_by_type(DB_INPUT_PORT_TYPE type, int index) const {
    const auto* port = m_kind.find(type);
    // The cast turns a negative index into a huge one, so a single comparison rejects both ends. A
    // slot that has not been grown yet gives null as well.
    return port && unsigned(index) < port->width ? get_ordered_input_term(port->first_slot + index) : nullptr;
}

CDB_ATOM_OTERM* CDB_ATOM_NODE::get_output_term_by_type(DB_OUTPUT_PORT_TYPE type, int index) const {
    const auto* port = m_kind.find(type);
    return port && unsigned(index) < port->width ? get_ordered_output_term(port->first_slot + index)
                                                 : nullptr;
}

// An atom without outputs gives null too.
CDB_ATOM_OTERM* CDB_ATOM_NODE::get_single_oterm() const {
    CDB_ATOM_OTERM* single = nullptr;
    for (CDB_ATOM_OTERM* oterm : oterms()) {
        if (single) return nullptr;
        single = oterm;
    }
    return single;
}

int CDB_ATOM_NODE::get_input_count() const {
    return m_input_slots - std::count(m_inputs, m_inputs + m_input_slots, nullptr);
}

int CDB_ATOM_NODE::get_number_of_fanin() const {
    return std::ranges::count_if(iterms(), cdb_is_connected);
}

bool CDB_ATOM_NODE::has_fanout() const {
    return std::ranges::any_of(oterms(), [](CDB_ATOM_OTERM* o) { return o->has_fanout(CDB_TRAVERSE::FLAT); });
}

// Does not look at the terminals: in an atom that is neither a pin nor hierarchical, every output
// counts as depending on every input.
bool CDB_ATOM_NODE::depends_on(const CDB_ATOM_OTERM*, const CDB_ATOM_ITERM*) const {
    return !is_pin() && !cdb_is_hierarchical(this);
}

bool CDB_ATOM_NODE::stops_fanin_walk() const {
    return is_pin() || std::ranges::any_of(iterms(), [](CDB_ATOM_ITERM* iterm) {
               const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
               return source && source->get_my_node()->is_pin();
           });
}

bool CDB_ATOM_NODE::stops_fanout_walk() const {
    return is_pin() || std::ranges::any_of(oterms(), [](CDB_ATOM_OTERM* oterm) {
               return std::ranges::any_of(oterm->fanout(CDB_TRAVERSE::FLAT),
                                          [](CDB_ATOM_ITERM* load) { return load->get_my_node()->is_pin(); });
           });
}

// An existing terminal is returned unchanged, so repeated calls are harmless. On an empty
// hierarchical atom, index 4 grows the array to 5 slots and leaves the first four null.
CDB_ATOM_ITERM* CDB_ATOM_NODE::add_input_term(DB_INPUT_PORT_TYPE type, int index) {
    const auto* port = m_kind.find(type);
    if (!port || unsigned(index) >= port->width) return nullptr;
    const unsigned slot = port->first_slot + index;
    if (slot >= m_input_slots) grow_inputs(slot + 1);
    if (!m_inputs[slot]) m_inputs[slot] = new CDB_ATOM_ITERM(this, type, index);
    return m_inputs[slot];
}

CDB_ATOM_OTERM* CDB_ATOM_NODE::add_output_term(DB_OUTPUT_PORT_TYPE type, int index) {
    const auto* port = m_kind.find(type);
    if (!port || unsigned(index) >= port->width) return nullptr;
    const unsigned slot = port->first_slot + index;
    if (slot >= m_output_slots) grow_outputs(slot + 1);
    if (!m_outputs[slot]) m_outputs[slot] = new CDB_ATOM_OTERM(this, type, index);
    return m_outputs[slot];
}

// Never grows the array, and does not delete the terminal it replaces.
void CDB_ATOM_NODE::set_ordered_input_term(CDB_ATOM_ITERM* iterm, unsigned slot) {
    if (slot >= m_input_slots) MSG_INTERNAL_ERROR::report("slot < m_input_slots", "CDB");
    if (CDB_ATOM_ITERM* old = m_inputs[slot]; old && old != iterm) {
        // A deleted terminal that still stands in a fanout list would be walked over later.
        if (old->is_connected()) MSG_INTERNAL_ERROR::report("!old->is_connected()", "CDB");
        // Must happen while the old pin still exists, since its owner and index locate the pair
        // entries.
        if (cdb_is_hierarchy_pin(old)) CDB_ATOM_HIERARCHICAL::unpair(old);
    }
    m_inputs[slot] = iterm;
}

void CDB_ATOM_NODE::set_lutmask(const CDB_LUTMASK& mask, int) {
    m_lutmask = mask.get_value();
}

// Writes the same field as set_lutmask, so the later of the two calls wins.
void CDB_ATOM_NODE::set_parameter(int id, unsigned long long value) {
    constexpr int ARITHMETIC_MASK = 6;
    if (id != ARITHMETIC_MASK) MSG_INTERNAL_ERROR::report("id == ARITHMETIC_MASK", "CDB");
    m_lutmask = value;
}

CDB_ATOM_PARAMETERS& CDB_ATOM_NODE::get_or_make_parameters() {
    if (!m_parameters) m_parameters = std::make_unique<CDB_ATOM_PARAMETERS>();
    return *m_parameters;
}

void CDB_ATOM_NODE::copy_cell_data(const CDB_ATOM_NODE& from) {
    m_lutmask = from.m_lutmask;
    m_bits = from.m_bits;
    m_phys_impl = from.m_phys_impl;
    // The copy gets its own list, so later changes to one atom's parameters do not show in the
    // other. A source without parameters clears those of the target.
    m_parameters = from.m_parameters ? std::make_unique<CDB_ATOM_PARAMETERS>(*from.m_parameters) : nullptr;
}

bool CDB_ATOM_NODE::get_eplace_location(int* x, int* y) const {
    // Written as a negation so that a NaN coordinate also counts as unplaced.
    if (!(m_x >= 0 && m_y >= 0)) return false;
    // Halves round away from zero: 12.5 becomes 13. Either pointer may be null when the caller
    // needs only one coordinate.
    if (x) *x = std::lround(m_x);
    if (y) *y = std::lround(m_y);
    return true;
}

void CDB_ATOM_NODE::set_location_index(int element, unsigned id) {
    m_location_element = element;
    m_location_index = id;
}

CDB_WYSIWYG_TYPE CDB_ATOM_NODE::get_wysiwyg_type() const {
    return m_kind.wysiwyg_type;
}

// A type that the kind does not list comes back unchanged.
DB_INPUT_PORT_TYPE CDB_ATOM_NODE::get_cell_port(DB_INPUT_PORT_TYPE usage) const {
    const auto* port = m_kind.find(usage);
    return port ? port->cell_type : usage;
}

const char* CDB_ATOM_NODE::get_input_port_name(DB_INPUT_PORT_TYPE type) const {
    for (const auto& port : m_kind.inputs) {
        // Accepts the atom's own port type as well as the catalogue's; the first port in slot
        // order that matches either one wins.
        if (port.type == type || port.cell_type == type) return port.name;
    }
    return nullptr;
}

const char* CDB_ATOM_NODE::get_output_port_name(DB_OUTPUT_PORT_TYPE type) const {
    const auto* port = m_kind.find(type);
    return port ? port->name : nullptr;
}

CDB_ATOM_HIERARCHICAL::CDB_ATOM_HIERARCHICAL()
    : CDB_ATOM_NODE(CDB_ATOM_KIND::HIERARCHICAL, nullptr, nullptr) {}

void CDB_ATOM_HIERARCHICAL::grow_inputs(unsigned slots) {
    m_input_store.resize(slots);
    m_input_pairs.resize(slots);
    // Resizing may move the storage, so the base class pointer has to be refreshed each time. The
    // pair table grows along with it, which keeps every slot valid in both.
    m_inputs = m_input_store.data();
    m_input_slots = slots;
}

void CDB_ATOM_HIERARCHICAL::grow_outputs(unsigned slots) {
    m_output_store.resize(slots);
    m_output_pairs.resize(slots);
    m_outputs = m_output_store.data();
    m_output_slots = slots;
}

// The check is what justifies the cast: only blackboxes and boundary atoms pass it, and these must
// derive from CDB_ATOM_HIERARCHICAL.
static CDB_ATOM_HIERARCHICAL* get_owner(const auto* pin) {
    if (!cdb_is_hierarchy_pin(pin)) MSG_INTERNAL_ERROR::report("cdb_is_hierarchy_pin(pin)", "CDB");
    return static_cast<CDB_ATOM_HIERARCHICAL*>(pin->get_my_node());
}

// Old partners are released first. If A was paired with B and is now paired with C, B's entry
// becomes null instead of still naming A.
void CDB_ATOM_HIERARCHICAL::pair(CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm) {
    unpair(iterm);
    unpair(oterm);
    get_owner(iterm)->m_input_pairs[iterm->get_port_index()] = oterm;
    get_owner(oterm)->m_output_pairs[oterm->get_port_index()] = iterm;
}

void CDB_ATOM_HIERARCHICAL::unpair(CDB_ATOM_ITERM* iterm) {
    // A reference into the table, so the assignment at the end clears the entry itself. The
    // partner's side is cleared first, while the pointer is still there to find it.
    CDB_ATOM_OTERM*& oterm = get_owner(iterm)->m_input_pairs[iterm->get_port_index()];
    if (oterm) get_owner(oterm)->m_output_pairs[oterm->get_port_index()] = nullptr;
    oterm = nullptr;
}

void CDB_ATOM_HIERARCHICAL::unpair(CDB_ATOM_OTERM* oterm) {
    if (CDB_ATOM_ITERM* iterm = get_pair(oterm)) unpair(iterm);
}

CDB_ATOM_OTERM* CDB_ATOM_HIERARCHICAL::get_pair(const CDB_ATOM_ITERM* iterm) {
    return get_owner(iterm)->m_input_pairs[iterm->get_port_index()];
}

CDB_ATOM_ITERM* CDB_ATOM_HIERARCHICAL::get_pair(const CDB_ATOM_OTERM* oterm) {
    return get_owner(oterm)->m_output_pairs[oterm->get_port_index()];
}

CDB_ATOM_BLACKBOX::CDB_ATOM_BLACKBOX() = default;
CDB_ATOM_BLACKBOX::~CDB_ATOM_BLACKBOX() = default;

CDB_ATOM_NETLIST* CDB_ATOM_BLACKBOX::create_child_netlist() {
    // An existing child is kept. The constructor is private and open to this class as a friend,
    // which make_unique could not use.
    if (!m_child) m_child.reset(new CDB_ATOM_NETLIST(this));
    return m_child.get();
}
