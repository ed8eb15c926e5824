/*
 * Owns the cells, nodes and edges of the timing graph and keeps them linked by ids. Cells list
 * their nodes, and each edge stands in the fanin list of its destination and, if it has a source,
 * in the fanout list of that source. Edits keep these lists sorted, gather what they touched in
 * m_changes and tell the observers. An analysis collects that with take_changes() and hands it
 * back to clear_pages() when the emptied pages may go. Interconnects get their delays on linking,
 * from the delay memory if it knows them, else from the delay model.
 */
#include <algorithm>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/pti.h"
#include "host/timing/tdb.h"
#include "host/timing/tdb_delay_memory.h"
#include "host/timing/tdb_long_fanout.h"

namespace {

TDB_NETLIST_CELL::KIND get_cell_kind(const CDB_ATOM_NODE& atom) {
    if (atom.is_lcell_comb()) return TDB_NETLIST_CELL::LCELL;
    if (atom.is_ff()) return TDB_NETLIST_CELL::REGISTER;
    if (atom.is_lutram() || atom.is_ram()) return TDB_NETLIST_CELL::MEMORY;
    if (atom.is_mac()) return TDB_NETLIST_CELL::MAC;
    if (atom.is_pin()) return TDB_NETLIST_CELL::PIN;
    return TDB_NETLIST_CELL::OTHER;
}

// Observers get their type from another library, so a sanitizer cannot check it here.
template <class... ARGS>
[[gnu::no_sanitize("vptr")]] void call_observer(KTL::OBSERVER_BASE& observer,
                                                void (TDB_CALLBACK_INTERFACE::*callback)(ARGS...),
                                                ARGS... args) {
    (static_cast<TDB_CALLBACK_INTERFACE&>(observer).*callback)(args...);
}

// The terminal has to be among the ordered outputs of its atom, since the search has no other
// stop.
unsigned get_slot(const CDB_ATOM_OTERM& oterm) {
    const CDB_ATOM_NODE& atom = *oterm.get_my_node();
    unsigned slot = 0;
    while (atom.get_ordered_output_term(slot) != &oterm) ++slot;
    return slot;
}

}  // namespace

TDB_NETLIST::TDB_NETLIST() : CALLBACK_MGR_BASE(TDB_CALLBACK_TYPE_COUNT) {}
// Defined here, where TDB_DELAY_MEMORY and TDB_LONG_FANOUT are complete, as unique_ptr needs to
// delete them.
TDB_NETLIST::~TDB_NETLIST() = default;

TDB_NETLIST_CELL* TDB_NETLIST::get_cell_from_atom_node_id(unsigned atom_id) const {
    return m_cells.find(atom_id);
}

TDB_NODE* TDB_NETLIST::get_tdb_node_from_oterm(CDB_ATOM_OTERM* oterm) const {
    const TDB_NETLIST_CELL* cell =
        oterm ? get_cell_from_atom_node_id(oterm->get_my_node()->get_id()) : nullptr;
    if (!cell) return nullptr;
    for (int i = 0; i < cell->m_output_count; ++i) {
        // Outputs follow the inputs in m_node_ids: with 4 inputs, output 1 stands at index 5.
        TDB_NODE& node = m_nodes[cell->m_node_ids[cell->m_input_count + i]];
        if (node.m_terminal == oterm) return &node;
    }
    return nullptr;
}

TDB_NODE* TDB_NETLIST::get_tdb_node_from_iterm(CDB_ATOM_ITERM* iterm) const {
    const TDB_NETLIST_CELL* cell =
        iterm ? get_cell_from_atom_node_id(iterm->get_my_node()->get_id()) : nullptr;
    if (!cell) return nullptr;
    for (int i = 0; i < cell->m_input_count; ++i) {
        TDB_NODE& node = m_nodes[cell->m_node_ids[i]];
        if (node.m_terminal == iterm) return &node;
    }
    return nullptr;
}

void TDB_NETLIST::attach_or_detach_observer(TDB_CALLBACK_TYPE type, TDB_CALLBACK_INTERFACE* observer,
                                            bool on) {
    attach_or_detach(type, observer, on);
}

// The argument types come from the callback alone; type_identity_t keeps the arguments out of the
// deduction, so a plain TDB_EDGE* also fits a callback that takes a const one.
template <class... ARGS>
void TDB_NETLIST::tell(TDB_CALLBACK_TYPE type, void (TDB_CALLBACK_INTERFACE::*callback)(ARGS...),
                       std::type_identity_t<ARGS>... args) {
    notify<KTL::OBSERVER_BASE>(
        type, [&](KTL::OBSERVER_BASE& observer) { call_observer<ARGS...>(observer, callback, args...); });
}
// Edges tell of their delays themselves.
template void TDB_NETLIST::tell(TDB_CALLBACK_TYPE, void (TDB_CALLBACK_INTERFACE::*)(TDB_EDGE*), TDB_EDGE*);

TDB_NETLIST_CELL* TDB_NETLIST::create_cell(CDB_ATOM_NODE* atom) {
    TDB_NETLIST_CELL& cell = m_cells.make(atom->get_id());
    cell.m_atom_id = atom->get_id();
    cell.m_kind = get_cell_kind(*atom);
    cell.m_atom = atom;
    cell.m_name = atom->get_instance_name();
    return &cell;
}

// The atom goes first, which keeps the delay memory from storing connections that cannot come back
// to this atom. The cell goes last, because delete_node() still updates its list and counts.
void TDB_NETLIST::delete_cell(TDB_NETLIST_CELL* cell) {
    cell->m_atom = nullptr;
    while (!cell->m_node_ids.empty()) delete_node(&m_nodes[cell->m_node_ids.back()]);
    m_cells.erase(cell->m_atom_id);
}

TDB_NODE* TDB_NETLIST::create_node(TDB_NETLIST_CELL* cell, CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm) {
    // Node ids only grow and are not handed out again, unlike edge ids. The delay memory relies on
    // this, since an old id in a key can never mean another node.
    const unsigned id = m_nodes.size();
    // This id means "none" in all links, so no node may have it.
    if (id == TDB_NO_ID) MSG_INTERNAL_ERROR::report("id != TDB_NO_ID", "TDB", __FILE__, __LINE__);
    m_nodes.grow_to(id + 1);
    m_pages.add(id);
    TDB_NODE& node = m_nodes[id];
    node.m_netlist = this;
    node.m_cell = cell;
    node.m_id = id;
    if (iterm) {
        node.m_role = TDB_NODE::INPUT;
        node.m_terminal = iterm;
        node.m_port_type = std::uint16_t(iterm->get_port_type());
        node.m_port_index = iterm->get_port_index();
        node.m_slot = std::uint16_t(iterm->get_slot());
    } else if (oterm) {
        node.m_role = TDB_NODE::OUTPUT;
        node.m_terminal = oterm;
        node.m_port_type = std::uint16_t(oterm->get_port_type());
        node.m_port_index = oterm->get_port_index();
        node.m_slot = std::uint16_t(get_slot(*oterm));
    } else if (cell && cell->has_keeper()) {
        node.m_flags = TDB_NODE_KEEPER;
    }
    if (cell) {
        // Each group in terminal order.
        std::vector<unsigned>& ids = cell->m_node_ids;
        const auto inputs_end = ids.begin() + cell->m_input_count;
        const auto outputs_end = inputs_end + cell->m_output_count;
        const auto is_before = [this](unsigned slot, unsigned other) { return slot < m_nodes[other].m_slot; };
        if (node.m_role == TDB_NODE::INPUT) {
            ids.insert(std::upper_bound(ids.begin(), inputs_end, node.m_slot, is_before), id);
            ++cell->m_input_count;
        } else if (node.m_role == TDB_NODE::OUTPUT) {
            ids.insert(std::upper_bound(inputs_end, outputs_end, node.m_slot, is_before), id);
            ++cell->m_output_count;
        } else {
            ids.push_back(id);
        }
    }
    note_change(id);
    m_changes.is_structural = true;
    tell(TDB_CALLBACK_NODE_CREATE, &TDB_CALLBACK_INTERFACE::tdb_callback_node_create, &node);
    return &node;
}

// The edges go while the node still has its id and cell, which their callbacks and the delay
// memory may read. Observers then see the node without edges but otherwise whole.
void TDB_NETLIST::delete_node(TDB_NODE* node) {
    while (node->m_first_fanin != TDB_NO_ID) delete_edge(&m_edges[node->m_first_fanin]);
    while (node->m_first_fanout != TDB_NO_ID) delete_edge(&m_edges[node->m_first_fanout]);
    tell(TDB_CALLBACK_NODE_DELETE, &TDB_CALLBACK_INTERFACE::tdb_callback_node_delete, node);

    const unsigned id = node->m_id;
    if (TDB_NETLIST_CELL* cell = node->m_cell) {
        std::erase(cell->m_node_ids, id);
        if (node->m_role == TDB_NODE::INPUT) --cell->m_input_count;
        if (node->m_role == TDB_NODE::OUTPUT) --cell->m_output_count;
    }
    if (node->m_has_long_fanout) m_long_fanouts.erase(id);
    // The id is listed although the node is going, so whoever takes the changes has to expect
    // nodes whose own id is TDB_NO_ID.
    note_change(id);
    m_changes.is_structural = true;
    node->m_has_long_fanout = false;
    node->m_cell = nullptr;
    node->m_terminal = nullptr;
    node->m_id = TDB_NO_ID;
    m_pages.remove(id);
}

// Null ends the remembering and drops all that was known; a netlist starts with an empty memory.
void TDB_NETLIST::set_remembering(const CDB_ATOM_NETLIST* netlist) {
    m_memory = netlist ? std::make_unique<TDB_DELAY_MEMORY>(*netlist) : nullptr;
}

TDB_EDGE::KIND TDB_NETLIST::get_edge_kind(const TDB_NODE& from, const TDB_NODE& to,
                                          TDB_EDGE_FANIN_TYPE type) const {
    // The order decides: a clock edge stays CLOCK even at a keeper. Of the rest, one that starts
    // at an input or ends at an output is combinational, and output to input is an interconnect.
    if (type == TDB_EDGE_FANIN_TYPE_CLOCK) return TDB_EDGE::CLOCK;
    if (from.is_keeper() || to.is_keeper()) return TDB_EDGE::KEEPER;
    return from.is_input() || to.is_output() ? TDB_EDGE::COMBINATIONAL : TDB_EDGE::INTERCONNECT;
}

TDB_EDGE* TDB_NETLIST::create_edge(TDB_NODE* from, TDB_NODE* to, TDB_EDGE_FANIN_TYPE type) {
    // An input has at most one driver, so the old edge makes way. This happens before an id is
    // chosen: if edge 7 drove the input, 7 is free by then and the new edge takes it.
    if (to->is_input() && to->m_first_fanin != TDB_NO_ID) delete_edge(&m_edges[to->m_first_fanin]);
    unsigned id = m_edges.size();
    if (m_free_edges.empty()) {
        m_edges.grow_to(id + 1);
    } else {
        id = m_free_edges.back();
        m_free_edges.pop_back();
    }
    TDB_EDGE& edge = m_edges[id];
    // A reused place still holds the delays and links of its former edge.
    edge = TDB_EDGE();
    edge.m_netlist = this;
    edge.m_id = id;
    edge.m_src = from->m_id;
    edge.m_dst = to->m_id;
    // Must be known before link_fanin(), which sorts by it, and before set_first_delays(), which
    // serves interconnects only.
    edge.m_kind = get_edge_kind(*from, *to, type);
    link_fanin(edge);
    link_fanout(edge);
    // Only after linking, since a new delay marks the fanout block that holds the edge. Observers
    // may therefore hear of the delay before they hear of the connection.
    set_first_delays(edge);
    note_change(edge);
    m_changes.is_structural = true;
    m_changes.edges.push_back(id);
    tell(TDB_CALLBACK_EDGE_CONNECT_SRC_NODE,
         &TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_connect_src_node, &edge, from);
    tell(TDB_CALLBACK_EDGE_CONNECT_DST_NODE,
         &TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_connect_dst_node, &edge, to);
    return &edge;
}

void TDB_NETLIST::mark_edge_as_duplicate(const TDB_EDGE* existing, TDB_EDGE* target) {
    tell(TDB_CALLBACK_EDGE_MARKED_AS_DUPLICATE,
         &TDB_CALLBACK_INTERFACE::tdb_callback_edge_was_marked_as_duplicate, existing, target);
}

// Observers are told first, while the edge still has both ends. A pointer kept after that may soon
// show a different edge, because create_edge() takes the id again.
void TDB_NETLIST::delete_edge(TDB_EDGE* edge) {
    tell(TDB_CALLBACK_EDGE_DISCONNECT_SRC_NODE,
         &TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_disconnect_src_node, edge,
         edge->get_src_node());
    tell(TDB_CALLBACK_EDGE_DISCONNECT_DST_NODE,
         &TDB_CALLBACK_INTERFACE::tdb_callback_deprecated_edge_disconnect_dst_node, edge,
         edge->get_dst_node());
    tell(TDB_CALLBACK_EDGE_DELETE, &TDB_CALLBACK_INTERFACE::tdb_callback_edge_delete, edge, this);

    if (m_memory && edge->is_interconnect()) m_memory->remember(*edge);
    // Needs both ends and the fanout block, so it comes before unlinking.
    note_change(*edge);
    m_changes.is_structural = true;
    unlink_fanin(*edge);
    unlink_fanout(*edge);
    m_free_edges.push_back(edge->m_id);
    // Cleared last, as unlinking finds the lists through these ids. An entry for this edge in
    // m_changes.edges stays, so readers must expect ids there that are deleted or in use again.
    edge->m_id = edge->m_src = edge->m_dst = TDB_NO_ID;
}

// Moves an edge to another source under the same id; null leaves it without one. Observers are
// called while the edge still has the old source and get the new one as an argument.
void TDB_NETLIST::set_edge_source(TDB_EDGE* edge, TDB_NODE* source) {
    const unsigned new_src = source ? source->get_id() : TDB_NO_ID;
    if (edge->m_src == new_src) return;
    tell(TDB_CALLBACK_EDGE_SWAP_SRC_NODE, &TDB_CALLBACK_INTERFACE::tdb_callback_edge_swap_src_node, edge,
         source, this);

    if (m_memory && edge->is_interconnect()) m_memory->remember(*edge);
    // Noted twice, here for the old source and below for the new one.
    note_change(*edge);
    m_changes.is_structural = true;
    // The fanin list is sorted by source, so the edge has to leave it too, though its destination
    // stays.
    unlink_fanin(*edge);
    unlink_fanout(*edge);
    edge->m_src = new_src;
    link_fanin(*edge);
    link_fanout(*edge);
    set_first_delays(*edge);
    note_change(*edge);
    m_changes.edges.push_back(edge->m_id);
}

void TDB_NETLIST::set_first_delays(TDB_EDGE& edge) {
    // Delays of edges inside cells are not set here. A remembered delay wins over the model, so an
    // undone edit gets back the exact former values.
    if (!edge.is_interconnect() || (m_memory && m_memory->recall(edge))) return;
    CDB_ATOM_OTERM* driver = edge.get_src_oterm();
    CDB_ATOM_ITERM* load = edge.get_dst_iterm();
    // Without a terminal at both ends the edge keeps the delays it has.
    if (!driver || !load) return;
    const int delay = PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(driver, load);
    edge.set_4_delays(delay, delay, delay, delay);
}

void TDB_NETLIST::note_change(unsigned node_id) {
    // The flag on the node keeps each id in the list once, however often it changes before
    // take_changes().
    if (node_id == TDB_NO_ID || m_nodes[node_id].m_is_changed) return;
    m_nodes[node_id].m_is_changed = true;
    m_changes.nodes.push_back(node_id);
}

// The edge has to stand in the fanout list of its source, or get_block() might find no block at
// all.
void TDB_NETLIST::note_change(const TDB_EDGE& edge) {
    note_change(edge.m_src);
    note_change(edge.m_dst);
    if (edge.m_src == TDB_NO_ID) return;
    if (TDB_LONG_FANOUT* loads = get_long_fanout(m_nodes[edge.m_src])) {
        loads->get_block(edge.m_dst).is_changed = true;
    }
}

TDB_NETLIST::CHANGES TDB_NETLIST::take_changes() {
    // With the flags down, a later change lists the node anew. This reads the nodes, so it has to
    // run before their pages are cleared.
    for (const unsigned id : m_changes.nodes) m_nodes[id].m_is_changed = false;
    m_changes.empty_pages = m_pages.take_empty_pages(m_nodes.size());
    return std::exchange(m_changes, {});
}

// Deleted nodes can be looked up between take_changes() and this call, so the caller should be
// done with changes.nodes by now.
void TDB_NETLIST::clear_pages(const CHANGES& changes) {
    for (const unsigned page : changes.empty_pages) m_nodes.clear_page(page);
}

// Clock edges first, then by source.
void TDB_NETLIST::link_fanin(TDB_EDGE& edge) {
    // With a clock edge from node 40 and others from 3 and 9, the list runs 40, 3, 9, and a plain
    // edge from 5 goes between 3 and 9.
    const auto is_before = [](const TDB_EDGE& a, const TDB_EDGE& b) {
        const bool a_is_clock = a.m_kind == TDB_EDGE::CLOCK;
        const bool b_is_clock = b.m_kind == TDB_EDGE::CLOCK;
        return a_is_clock != b_is_clock ? a_is_clock : a.m_src < b.m_src;
    };
    // Points at the id field that leads to the next edge, be it the head in the node or a link in
    // an edge, so the head needs no case of its own.
    TDB_ID* link = &m_nodes[edge.m_dst].m_first_fanin;
    while (*link != TDB_NO_ID && is_before(m_edges[*link], edge)) link = &m_edges[*link].m_next_fanin;
    edge.m_next_fanin = std::exchange(*link, edge.m_id);
}

void TDB_NETLIST::unlink_fanin(TDB_EDGE& edge) {
    // The edge must be in this list, because the walk stops only at its id.
    TDB_ID* link = &m_nodes[edge.m_dst].m_first_fanin;
    while (*link != edge.m_id) link = &m_edges[*link].m_next_fanin;
    *link = edge.m_next_fanin;
}

// By destination, so that the order is the same again after an undone edit.
void TDB_NETLIST::link_fanout(TDB_EDGE& edge) {
    edge.m_prev_fanout = edge.m_next_fanout = TDB_NO_ID;
    // An edge without a source is in no fanout list, and unlink_fanout() skips it in the same way.
    if (edge.m_src == TDB_NO_ID) return;
    TDB_NODE& src = m_nodes[edge.m_src];
    edge.m_prev_fanout = find_edge_before(src, edge.m_dst);
    TDB_ID& link =
        edge.m_prev_fanout == TDB_NO_ID ? src.m_first_fanout : m_edges[edge.m_prev_fanout].m_next_fanout;
    // Takes over what followed and puts this edge in its place; the statement below then mends the
    // link back, or the end of the list.
    edge.m_next_fanout = std::exchange(link, edge.m_id);
    (edge.m_next_fanout == TDB_NO_ID ? src.m_last_fanout : m_edges[edge.m_next_fanout].m_prev_fanout) =
        edge.m_id;
    ++src.m_fanout_size;
    if (TDB_LONG_FANOUT* loads = get_long_fanout(src)) {
        // A node gets its blocks with the 257th load. They are built from the list, which holds
        // this edge already, so it must not be added again.
        loads->add(edge);
    } else if (src.m_fanout_size > 2 * TDB_LONG_FANOUT::BLOCK_SIZE) {
        m_long_fanouts[src.m_id] = std::make_unique<TDB_LONG_FANOUT>(src);
        src.m_has_long_fanout = true;
    }
}

void TDB_NETLIST::unlink_fanout(TDB_EDGE& edge) {
    if (edge.m_src == TDB_NO_ID) return;
    TDB_NODE& src = m_nodes[edge.m_src];
    --src.m_fanout_size;
    // Before the links change, as remove() may need the edge that follows. The blocks stay even
    // when few loads are left, until the node is deleted.
    if (TDB_LONG_FANOUT* loads = get_long_fanout(src)) loads->remove(edge);
    (edge.m_prev_fanout == TDB_NO_ID ? src.m_first_fanout : m_edges[edge.m_prev_fanout].m_next_fanout) =
        edge.m_next_fanout;
    (edge.m_next_fanout == TDB_NO_ID ? src.m_last_fanout : m_edges[edge.m_next_fanout].m_prev_fanout) =
        edge.m_prev_fanout;
}

// The last edge of the list that leads to a node below dst; TDB_NO_ID when there is none.
unsigned TDB_NETLIST::find_edge_before(const TDB_NODE& src, unsigned dst) const {
    unsigned id = src.m_last_fanout;
    // Covers an empty list and the common case of appending in rising order without a walk.
    if (id == TDB_NO_ID || m_edges[id].m_dst < dst) return id;
    if (TDB_LONG_FANOUT* loads = get_long_fanout(src)) {
        // The last edge is known to lead to dst or beyond, so the walk forward always ends. It
        // covers one block instead of the whole list.
        id = loads->get_block(dst).first_edge;
        while (m_edges[id].m_dst < dst) id = m_edges[id].m_next_fanout;
    }
    while (id != TDB_NO_ID && m_edges[id].m_dst >= dst) id = m_edges[id].m_prev_fanout;
    // Edges that lead to dst itself were stepped over, so a new one is linked in front of them.
    return id;
}

// The flag and the map entry must come and go together, as in link_fanout() and delete_node();
// at() throws if the entry is absent.
TDB_LONG_FANOUT* TDB_NETLIST::get_long_fanout(const TDB_NODE& node) const {
    return node.m_has_long_fanout ? m_long_fanouts.at(node.m_id).get() : nullptr;
}
