/*
 * Implements the gates of a netlist and the wiring between their terminals. A gate owns its
 * terminals, which in general enter themselves when constructed; those of operators are entered by
 * a separate call. Each output keeps its loads in a doubly linked list whose links lie in the
 * input terminals, so an input has one source at most and must leave it before it joins another.
 */
#include "host/gates/cdb_sgate.h"

#include <algorithm>

#include "host/common/hdb.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "ktl/msg_internal_error.h"

bool cdb_sgate_idle_value(DB_INPUT_PORT_TYPE port_type) {
    switch (port_type) {
        case DB_ENA:
        case DB_RESERVED_0:
        case DB_PORT_A_BYTE_ENABLE:
        case DB_PORT_B_BYTE_ENABLE:
        case DB_PORT_A_READ_CLOCK_ENABLE:
        case DB_PORT_B_READ_CLOCK_ENABLE:
            return true;
        // A port type that isn't listed, a newly added one included, idles low.
        default:
            return false;
    }
}

// Input terminals

CDB_SGATE_ITERM::CDB_SGATE_ITERM(CDB_SGATE_NODE* owner, DB_INPUT_PORT_TYPE port_type, unsigned position)
    : CDB_SGATE_ITERM(owner, port_type) {
    owner->enter(this, position);
}

// Leaves the terminal outside the gate's list; `insert_unordered_fanin_term` can enter it later.
CDB_SGATE_ITERM::CDB_SGATE_ITERM(CDB_SGATE_NODE* owner, DB_INPUT_PORT_TYPE port_type)
    : m_node(owner), m_port_type(port_type) {}

CDB_SGATE_ITERM::~CDB_SGATE_ITERM() {
    // Without this the source would keep a pointer to a deleted load.
    if (m_source) m_source->remove_load(this);
}

// Keeps `m_is_inverted`, so a load that moves to another output stays inverted if it was.
void CDB_SGATE_ITERM::leave_source() {
    if (m_source) m_source->remove_load(this);
    m_is_connected = false;
}

void CDB_SGATE_ITERM::set_constant(bool value) {
    leave_source();
    // A constant is a connected input without a source: not inverted for 1, inverted for 0. This
    // must follow `leave_source`, which clears the flag.
    m_is_connected = true;
    m_is_inverted = !value;
    m_parent_input = nullptr;
}

void CDB_SGATE_ITERM::disconnect_from_source(int) {
    // A constant has no source and therefore stays.
    if (m_source) leave_source();
}

// Output terminals

CDB_SGATE_OTERM::CDB_SGATE_OTERM(CDB_SGATE_NODE* owner) : m_node(owner) {
    // An operator gets its outputs through `insert_unordered_fanout_term`. Entering them here too
    // would give one terminal two owners.
    if (owner->get_sgate_type() != CDB_SGATE_OPERATOR_ENUM) owner->enter(this);
}

CDB_SGATE_OTERM::~CDB_SGATE_OTERM() {
    // The loads live on in their own gates and become unconnected.
    for (CDB_SGATE_ITERM* load = m_first_load; load; load = load->m_next_load) {
        load->m_source = nullptr;
        load->m_is_connected = false;
    }
}

// Walks from the first load, the last one or the cursor of the previous call, whichever is near,
// so a loop over rising indices takes one step per call. With 100 loads and the cursor at 40,
// index 10 starts at the front, 80 at the back and 45 at the cursor.
CDB_SGATE_ITERM* CDB_SGATE_OTERM::get_fanout(unsigned index) const {
    if (index >= m_fanout_count) return nullptr;
    if (!m_cursor || index < m_cursor_index / 2) {
        m_cursor = m_first_load;
        m_cursor_index = 0;
    } else if (index > m_cursor_index + (m_fanout_count - m_cursor_index) / 2) {
        m_cursor = m_last_load;
        m_cursor_index = m_fanout_count - 1;
    }
    for (; m_cursor_index < index; ++m_cursor_index) m_cursor = m_cursor->m_next_load;
    for (; m_cursor_index > index; --m_cursor_index) m_cursor = m_cursor->m_previous_load;
    return m_cursor;
}

void CDB_SGATE_OTERM::insert_fanout(CDB_SGATE_ITERM* load) {
    // The links have room for one list only. A load that is already on this output moves to the
    // end.
    load->leave_source();
    append_load(load);
}

void CDB_SGATE_OTERM::adopt_fanouts(CDB_SGATE_OTERM* old, bool) {
    // With itself as `old` the loop would never end, since each load would return to the end of
    // the same list.
    if (old == this) return;
    while (CDB_SGATE_ITERM* load = old->m_first_load) insert_fanout(load);
}

void CDB_SGATE_OTERM::append_load(CDB_SGATE_ITERM* load) {
    load->m_source = this;
    load->m_is_connected = true;
    load->m_parent_input = nullptr;
    load->m_previous_load = m_last_load;
    load->m_next_load = nullptr;
    // Order numbers rise along the list, so `remove_load` can tell without a walk whether a load
    // stands before the cursor.
    load->m_load_order = m_next_order++;
    (m_last_load ? m_last_load->m_next_load : m_first_load) = load;
    m_last_load = load;
    ++m_fanout_count;
}

void CDB_SGATE_OTERM::remove_load(CDB_SGATE_ITERM* load) {
    if (load == m_cursor) {
        m_cursor = load->m_next_load;  // which now has the index; null past the end
    } else if (m_cursor && load->m_load_order < m_cursor->m_load_order) {
        // With the cursor at index 5, removing load 2 shifts its load to index 4. Removing a load
        // behind it changes nothing.
        --m_cursor_index;
    }
    (load->m_previous_load ? load->m_previous_load->m_next_load : m_first_load) = load->m_next_load;
    (load->m_next_load ? load->m_next_load->m_previous_load : m_last_load) = load->m_previous_load;
    load->m_source = nullptr;
    --m_fanout_count;
}

// Gates

static unsigned next_id() {
    static unsigned last_id = 0;
    // The first id is 1, and all gates of the process share the counter.
    return ++last_id;
}

CDB_SGATE_NODE::CDB_SGATE_NODE(CDB_SGATE_TYPE type, HDB_INSTANCE_NAME* name) : m_type(type), m_id(next_id()) {
    if (name) set_instance_name(name);
}

CDB_SGATE_NODE::~CDB_SGATE_NODE() = default;

std::string CDB_SGATE_NODE::get_string_type_name() const {
    switch (m_type) {
        case CDB_SGATE_BUFFER_ENUM:
            return "buffer";
        case CDB_SGATE_COMB_ENUM:
            return "comb";
        case CDB_SGATE_DFF_ENUM:
            return "dff";
        case CDB_SGATE_IO_ENUM:
            return "io";
        case CDB_SGATE_LATCH_ENUM:
            return "latch";
        case CDB_SGATE_MUX_ENUM:
            return "mux";
        case CDB_SGATE_COMPONENT_ENUM:
            return "component";
        case CDB_SGATE_OPERATOR_ENUM:
            return "operator";
        case CDB_SGATE_ASYNCHRONOUS_RAM_ENUM:
            return "asynchronous ram";
        case CDB_SGATE_SYNCHRONOUS_RAM_ENUM:
            return "synchronous ram";
        case CDB_SGATE_WYSIWYG_ENUM:
            return "wysiwyg";
        case CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM:
            return "wysiwyg ram block";
        case CDB_SGATE_WYSIWYG_LUTRAM_ENUM:
            return "wysiwyg lutram";
    }
    return "";
}

bool CDB_SGATE_NODE::has_fanout() const {
    return std::any_of(m_oterms.begin(), m_oterms.end(),
                       [](const auto& oterm) { return oterm && oterm->get_fanout_count() > 0; });
}

void CDB_SGATE_NODE::set_instance_name(HDB_INSTANCE_NAME* name) {
    m_instance_name = name;
    // Only the first name fills `m_name`; later instance names, or null, leave it as it is.
    if (name && m_name.empty()) m_name = name->get_unit_name();
}

std::string CDB_SGATE_NODE::get_string_hpath() const {
    // The gate's own instance name wins. Without one, the path is that of the netlist's block, a
    // bar and the plain name, or the plain name alone outside a named block.
    if (m_instance_name) return m_instance_name->get_hpath_to_root();
    HDB_INSTANCE_NAME* block = m_netlist ? m_netlist->get_hierarchy()->get_instance_name() : nullptr;
    return block ? block->get_hpath_to_root() + "|" + m_name : m_name;
}

void CDB_SGATE_NODE::enter(CDB_SGATE_ITERM* iterm, unsigned position) {
    // Positions may come in any order. Entering position 3 first makes four entries, three of them
    // null.
    if (position >= m_iterms.size()) m_iterms.resize(position + 1);
    // Checked before `reset`, which would delete a terminal already there.
    if (m_iterms[position]) MSG_INTERNAL_ERROR::report("!m_iterms[position]", "SGATE");
    m_iterms[position].reset(iterm);
}

void CDB_SGATE_NODE::enter(CDB_SGATE_OTERM* oterm) {
    m_oterms.emplace_back(oterm);
}

CDB_SGATE_DFF::CDB_SGATE_DFF(HDB_INSTANCE_NAME* name, bool) : CDB_SGATE_NODE(CDB_SGATE_DFF_ENUM, name) {
    // Not lost: the terminal enters itself in this gate, which then owns it. The other gates below
    // rely on the same.
    new CDB_SGATE_OTERM(this);
}

CDB_SGATE_LATCH::CDB_SGATE_LATCH(HDB_INSTANCE_NAME* name, bool) : CDB_SGATE_NODE(CDB_SGATE_LATCH_ENUM, name) {
    new CDB_SGATE_OTERM(this);
}

CDB_SGATE_MUX::CDB_SGATE_MUX(HDB_INSTANCE_NAME* name, bool) : CDB_SGATE_NODE(CDB_SGATE_MUX_ENUM, name) {
    new CDB_SGATE_OTERM(this);
}

CDB_SGATE_COMB::CDB_SGATE_COMB(HDB_INSTANCE_NAME* name, int comb_type, bool)
    : CDB_SGATE_NODE(CDB_SGATE_COMB_ENUM, name), m_comb_type(comb_type) {
    new CDB_SGATE_OTERM(this);
}

CDB_SGATE_BUFFER::CDB_SGATE_BUFFER(HDB_INSTANCE_NAME* name, int buffer_type)
    : CDB_SGATE_NODE(CDB_SGATE_BUFFER_ENUM, name), m_buffer_type(buffer_type) {
    new CDB_SGATE_OTERM(this);
}

CDB_SGATE_IO::CDB_SGATE_IO(HDB_INSTANCE_NAME* name, int io_type)
    : CDB_SGATE_NODE(CDB_SGATE_IO_ENUM, name), m_io_type(io_type) {
    // An input pin drives the design and so has an output terminal; every other type gets a single
    // input at position 0.
    if (io_type == INPUT_PIN) {
        new CDB_SGATE_OTERM(this);
    } else {
        new CDB_SGATE_ITERM(this, DB_MAX_INPUT_PORT_TYPE, 0);
    }
}

CDB_SGATE_OPERATOR::CDB_SGATE_OPERATOR(const char* name, int operator_type)
    : CDB_SGATE_NODE(CDB_SGATE_OPERATOR_ENUM, nullptr), m_operator_type(operator_type) {
    // An operator has no instance name, and a null name becomes an empty one.
    set_name(name ? name : "");
}

void CDB_SGATE_OPERATOR::insert_unordered_fanin_term(CDB_SGATE_ITERM* iterm) {
    // The current count is the next position, so terminals keep the order of the calls.
    enter(iterm, get_iterm_count());
}

void CDB_SGATE_OPERATOR::insert_unordered_fanout_term(CDB_SGATE_OTERM* oterm) {
    enter(oterm);
}
