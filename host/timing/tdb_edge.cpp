/*
 * Holds the delay tables of edges and the questions a node answers about its role. An edge stores
 * a maximum and a minimum for each of four transitions, but only a combinational edge uses all
 * four; the others live in RISE_RISE and FALL_FALL. Each setter drops out when nothing differs,
 * and otherwise notes the change in the netlist before it tells the observers.
 */
#include <algorithm>
#include <climits>

#include "host/atoms/cdb_atom_terms.h"
#include "host/common/hdb.h"
#include "host/timing/tdb.h"

namespace {

// Places of the transitions in the tables of delays.
enum { RISE_RISE, RISE_FALL, FALL_RISE, FALL_FALL };

}  // namespace

CDB_ATOM_OTERM* TDB_EDGE::get_src_oterm() const {
    const TDB_NODE* src = get_src_node();
    return src ? src->get_oterm() : nullptr;
}

CDB_ATOM_ITERM* TDB_EDGE::get_dst_iterm() const {
    const TDB_NODE* dst = get_dst_node();
    return dst ? dst->get_iterm() : nullptr;
}

// An interconnect has no input port of its own, so it answers with the bound
// DB_MAX_INPUT_PORT_TYPE; an edge that does not start at an input gives 0.
int TDB_EDGE::deprecated_get_input_type() const {
    if (m_kind == INTERCONNECT) return DB_MAX_INPUT_PORT_TYPE;
    const TDB_NODE* src = get_src_node();
    return src && src->is_input() ? src->get_port_type() : 0;
}

void TDB_EDGE::get_4_delays(int& max_rise, int& min_rise, int& max_fall, int& min_fall) const {
    max_rise = m_max[RISE_RISE];
    min_rise = m_min[RISE_RISE];
    max_fall = m_max[FALL_FALL];
    min_fall = m_min[FALL_FALL];
    if (m_kind != COMBINATIONAL) return;
    // The four transitions fold into two by what happens at the output, taking the worst of each
    // pair: a RISE_RISE maximum of 100 and a FALL_RISE maximum of 130 give max_rise 130.
    max_rise = std::max(max_rise, m_max[FALL_RISE]);
    min_rise = std::min(min_rise, m_min[FALL_RISE]);
    max_fall = std::max(max_fall, m_max[RISE_FALL]);
    min_fall = std::min(min_fall, m_min[RISE_FALL]);
}

void TDB_EDGE::set_4_delays(int max_rise, int min_rise, int max_fall, int min_fall) {
    // Indexed by transition, so the value follows the second half of each name: RISE_FALL takes
    // the fall delay. get_4_delays() thus returns just what was set, for each kind of edge.
    const int max[4] = {max_rise, max_fall, max_rise, max_fall};
    const int min[4] = {min_rise, min_fall, min_rise, min_fall};
    if (std::equal(max, max + 4, m_max) && std::equal(min, min + 4, m_min)) return;
    std::copy(max, max + 4, m_max);
    std::copy(min, min + 4, m_min);
    m_netlist->note_change(*this);
    m_netlist->tell(TDB_CALLBACK_EDGE_DELAY_CHANGE, &TDB_CALLBACK_INTERFACE::tdb_callback_edge_delay_change,
                    this);
}

int TDB_EDGE::get_entry(TDB_DELAY_EDGE edge) const {
    // Each kind knows only its own names: plain rise and fall for a non-combinational edge, the
    // four pairs for a combinational one. The subtraction needs those pairs to be numbered in
    // table order.
    if (m_kind != COMBINATIONAL) return edge == TDB_RISE ? RISE_RISE : edge == TDB_FALL ? FALL_FALL : -1;
    return edge >= TDB_RISE_TO_RISE && edge <= TDB_FALL_TO_FALL ? edge - TDB_RISE_TO_RISE : -1;
}

int TDB_EDGE::get_delay(TDB_MAXMIN maxmin, TDB_DELAY_EDGE edge) const {
    const int entry = get_entry(edge);
    // A transition that this kind of edge does not have reads as INT_MAX, while set_delay()
    // ignores it.
    if (entry < 0) return INT_MAX;
    return maxmin == TDB_MAXIMUM ? m_max[entry] : m_min[entry];
}

void TDB_EDGE::set_delay(int delay, TDB_MAXMIN maxmin, TDB_DELAY_EDGE edge) {
    const int entry = get_entry(edge);
    if (entry < 0) return;
    int& stored = maxmin == TDB_MAXIMUM ? m_max[entry] : m_min[entry];
    if (stored == delay) return;
    stored = delay;
    m_netlist->note_change(*this);
    m_netlist->tell(TDB_CALLBACK_EDGE_DELAY_CHANGE, &TDB_CALLBACK_INTERFACE::tdb_callback_edge_delay_change,
                    this);
}

int TDB_EDGE::get_max_delay() const {
    int max_rise, min_rise, max_fall, min_fall;
    get_4_delays(max_rise, min_rise, max_fall, min_fall);
    return std::max(max_rise, max_fall);
}

void TDB_EDGE::deprecated_connect_src_node(TDB_EDGE* edge, TDB_NODE* source) {
    edge->m_netlist->set_edge_source(edge, source);
}

bool TDB_NODE::set_iterm(CDB_ATOM_ITERM* iterm) {
    m_role = INPUT;
    m_terminal = iterm;
    // Without a terminal the port type and index stay as they were.
    if (!iterm) return true;
    m_port_type = std::uint16_t(iterm->get_port_type());
    m_port_index = iterm->get_port_index();
    return true;
}

// Walks the whole list, so the cost grows with the number of edges.
int TDB_NODE::fanin_edges_size() const {
    int size = 0;
    for (TDB_EDGE_ITER i = begin_fanin(); i; ++i) ++size;
    return size;
}

int TDB_NODE::get_kind() const {
    return m_cell && m_cell->has_keeper();
}

bool TDB_NODE::is_clock_input() const {
    return m_role == INPUT && (m_port_type == DB_CLOCK || m_port_type == DB_CLK0 || m_port_type == DB_CLK1);
}

// Paths end at the data inputs of pins and of cells with a keeper; clock inputs are left out.
bool TDB_NODE::is_end_point() const {
    return m_role == INPUT && m_cell && (m_cell->m_kind == TDB_NETLIST_CELL::PIN || m_cell->has_keeper()) &&
           !is_clock_input();
}

std::string TDB_NODE::get_string_name(int) const {
    // Has to come first, since delete_node() also clears the cell and terminal that the rest
    // reads.
    if (m_id == TDB_NO_ID) return "deleted_node";
    if (!m_cell) return "node_" + std::to_string(m_id);
    std::string port = is_keeper() ? "keeper" : "node_" + std::to_string(m_id);
    if (m_role == INPUT) get_iterm()->get_wysiwyg_port_name(port);
    if (m_role == OUTPUT) get_oterm()->get_wysiwyg_port_name(port);
    return m_cell->m_name->get_short_hpath(0) + '|' + port;
}
