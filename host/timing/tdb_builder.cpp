#include "host/timing/tdb_builder.h"

#include <bit>
#include <unordered_set>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"
#include "host/timing/pti.h"

namespace {

constexpr int MAC_SLICES = 3;  // of logic, between the register levels 0 to 3
constexpr int MAC_SLICE_DELAY = 600;
constexpr int SETUP_DELAY = 50;
constexpr int REGISTER_DELAY = 120;
constexpr int CARRY_TO_SUM_DELAY = 60;
constexpr int CARRY_TO_CARRY_DELAY = 15;
constexpr int MEMORY_SETUP_DELAY = 150;
constexpr int MEMORY_DELAY = 700;
constexpr int OTHER_CELL_DELAY = 100;

unsigned get_registered_levels(const CDB_ATOM_NODE& atom) {
    if (!atom.is_mac()) return 0;
    const CUT_MAC_UNIFIED_UTIL util;
    unsigned levels = 0;
    for (const DB_INPUT_PORT_TYPE port : {DB_AX, DB_AY, DB_BX, DB_BY, DB_SCANIN}) {
        for (int level = 0; level < MAC_SLICES; ++level) {
            if (util.is_input_port_registered(&atom, port, level)) levels |= 1u << level;
        }
    }
    for (const DB_OUTPUT_PORT_TYPE port : {DB_RESULTA, DB_RESULTB, DB_SCANOUT}) {
        if (util.is_output_port_registered(&atom, port)) levels |= 1u << MAC_SLICES;
    }
    return levels;
}

bool has_buried_node(const TDB_NETLIST_CELL& cell) {
    return cell.has_keeper() || cell.get_kind() == TDB_NETLIST_CELL::MAC;
}

int get_lcell_delay(const TDB_NODE& from, const TDB_NODE& to) {
    if (from.get_port_type() == DB_CIN || from.get_port_type() == DB_SHAREIN) {
        const bool is_to_sum = to.get_port_type() == DB_COMB_OUT || to.get_port_type() == DB_SUM_OUT;
        return is_to_sum ? CARRY_TO_SUM_DELAY : CARRY_TO_CARRY_DELAY;
    }
    const PTI_DEM& model = *PTI_DEM::get_instance(nullptr, 0);
    return model.get_pin_delay(PTI_DEM_MISC::get_rotated_lut_input(from.get_iterm(), 0));
}

int get_mac_delay(unsigned levels, const TDB_NODE& from, const TDB_NODE& to) {
    if (levels == 0) return from.is_input() ? MAC_SLICES * MAC_SLICE_DELAY : 0;
    if (to.is_keeper()) return std::countr_zero(levels) * MAC_SLICE_DELAY + SETUP_DELAY;
    const int last_level = std::bit_width(levels) - 1;
    return (MAC_SLICES - last_level) * MAC_SLICE_DELAY + REGISTER_DELAY;
}

int get_cell_delay(const TDB_NETLIST_CELL& cell, const TDB_NODE& from, const TDB_NODE& to) {
    if (to.is_keeper() && from.is_clock_input()) return 0;
    switch (cell.get_kind()) {
        case TDB_NETLIST_CELL::LCELL:
            return get_lcell_delay(from, to);
        case TDB_NETLIST_CELL::REGISTER:
            return to.is_keeper() ? SETUP_DELAY : REGISTER_DELAY;
        case TDB_NETLIST_CELL::MEMORY:
            return to.is_keeper() ? MEMORY_SETUP_DELAY : MEMORY_DELAY;
        case TDB_NETLIST_CELL::MAC:
            return get_mac_delay(cell.get_registered_levels(), from, to);
        default:
            return OTHER_CELL_DELAY;
    }
}

void set_connection_delays(TDB_EDGE_ITER edges) {
    for (; edges; ++edges) {
        CDB_ATOM_OTERM* driver = (*edges)->get_src_oterm();
        CDB_ATOM_ITERM* load = (*edges)->get_dst_iterm();
        if (!driver || !load) continue;
        const int delay = PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(driver, load);
        (*edges)->set_4_delays(delay, delay, delay, delay);
    }
}

}  // namespace

void TDB_BUILDER::build(CDB_ATOM_NETLIST& netlist) {
    for (CDB_ATOM_NODE* atom : netlist.nodes(CDB_TRAVERSE::FLAT)) {
        if (!cdb_is_hierarchical(atom)) build_cell(*atom);
    }
    for (CDB_ATOM_NODE* atom : netlist.nodes(CDB_TRAVERSE::FLAT)) {
        if (!cdb_is_hierarchical(atom)) connect_inputs(*atom);
    }
}

TDB_NETLIST_CELL& TDB_BUILDER::build_cell(CDB_ATOM_NODE& atom) {
    TDB_NETLIST_CELL* cell = m_graph.get_cell_from_atom_node_id(atom.get_id());
    const bool is_new = !cell;
    if (is_new) {
        cell = m_graph.create_cell(&atom);
        cell->set_registered_levels(get_registered_levels(atom));
    } else {
        drop_old_nodes(*cell, atom);
    }
    for (CDB_ATOM_ITERM* iterm : atom.iterms()) {
        if (is_new || !m_graph.get_tdb_node_from_iterm(iterm)) add_node(*cell, iterm, nullptr);
    }
    for (CDB_ATOM_OTERM* oterm : atom.oterms()) {
        if (is_new || !m_graph.get_tdb_node_from_oterm(oterm)) add_node(*cell, nullptr, oterm);
    }
    const int terminals = cell->get_input_count() + cell->get_output_count();
    if (has_buried_node(*cell) && int(cell->get_node_ids().size()) == terminals) {
        add_node(*cell, nullptr, nullptr);
    }
    return *cell;
}

// Removes the nodes of terminals that are gone, and buried nodes that no longer fit. The stored
// terminals are only compared: they may be gone.
void TDB_BUILDER::drop_old_nodes(TDB_NETLIST_CELL& cell, const CDB_ATOM_NODE& atom) {
    const unsigned levels = get_registered_levels(atom);
    const bool is_configured_anew = levels != cell.get_registered_levels();
    const std::vector<unsigned> ids = cell.get_node_ids();
    for (const unsigned id : ids) {
        TDB_NODE* node = m_graph.get_node(id);
        bool is_old = is_configured_anew;
        if (node->is_input()) {
            const auto port = DB_INPUT_PORT_TYPE(node->get_port_type());
            is_old = atom.get_input_term_by_type(port, node->get_port_index()) != node->get_iterm();
        } else if (node->is_output()) {
            const auto port = DB_OUTPUT_PORT_TYPE(node->get_port_type());
            is_old = atom.get_output_term_by_type(port, node->get_port_index()) != node->get_oterm();
        }
        if (is_old) m_graph.delete_node(node);
    }
    cell.set_registered_levels(levels);
}

// Makes a node and its edges to the nodes that the cell has already.
void TDB_BUILDER::add_node(TDB_NETLIST_CELL& cell, CDB_ATOM_ITERM* iterm, CDB_ATOM_OTERM* oterm) {
    TDB_NODE& node = *m_graph.create_node(&cell, iterm, oterm);
    if (cell.get_kind() == TDB_NETLIST_CELL::PIN) return;
    // Inputs lead to outputs, through the buried node where there is one.
    const auto get_rank = [](const TDB_NODE& any) { return any.is_input() ? 0 : any.is_output() ? 2 : 1; };
    const int step = has_buried_node(cell) ? 1 : 2;
    for (const unsigned id : cell.get_node_ids()) {
        TDB_NODE& other = *m_graph.get_node(id);
        const int distance = get_rank(other) - get_rank(node);
        if (distance == step) add_edge(cell, node, other);
        if (distance == -step) add_edge(cell, other, node);
    }
}

void TDB_BUILDER::add_edge(const TDB_NETLIST_CELL& cell, TDB_NODE& from, TDB_NODE& to) {
    const bool is_clock = from.is_clock_input();
    if (is_clock && !to.is_keeper()) return;  // a clock has no way through a block without registers
    TDB_EDGE* edge =
        m_graph.create_edge(&from, &to, is_clock ? TDB_EDGE_FANIN_TYPE_CLOCK : TDB_EDGE_FANIN_TYPE_DATA);
    const int delay = get_cell_delay(cell, from, to);
    edge->set_4_delays(delay, delay, delay, delay);
}

void TDB_BUILDER::set_cell_delays(TDB_NETLIST_CELL& cell) {
    for (const unsigned id : cell.get_node_ids()) {
        const TDB_NODE& to = *m_graph.get_node(id);
        if (to.is_input()) continue;
        for (TDB_EDGE_ITER i = to.begin_fanin(); i; ++i) {
            const int delay = get_cell_delay(cell, *(*i)->get_src_node(), to);
            (*i)->set_4_delays(delay, delay, delay, delay);
        }
    }
}

void TDB_BUILDER::set_pin_delay(TDB_NODE& input) {
    for (TDB_EDGE_ITER i = input.begin_fanout(); i; ++i) {
        const int delay = get_cell_delay(*input.get_cell(), input, *(*i)->get_dst_node());
        (*i)->set_4_delays(delay, delay, delay, delay);
    }
}

template <class TERM>
TDB_NODE* TDB_BUILDER::get_or_make_node(TERM* term) {
    const auto find = [&]() -> TDB_NODE* {
        if constexpr (std::is_same_v<TERM, CDB_ATOM_ITERM>)
            return m_graph.get_tdb_node_from_iterm(term);
        else
            return m_graph.get_tdb_node_from_oterm(term);
    };
    if (!term) return nullptr;
    TDB_NODE* node = find();
    if (node || cdb_is_hierarchical(term->get_my_node())) return node;
    build_cell(*term->get_my_node());
    return find();
}
template TDB_NODE* TDB_BUILDER::get_or_make_node(CDB_ATOM_ITERM*);
template TDB_NODE* TDB_BUILDER::get_or_make_node(CDB_ATOM_OTERM*);

void TDB_BUILDER::connect_input(CDB_ATOM_ITERM* load) {
    TDB_NODE* src = get_or_make_node(load->get_source(CDB_TRAVERSE::FLAT));
    TDB_NODE* dst = get_or_make_node(load);
    const TDB_EDGE_ITER old = dst->begin_fanin();
    if (old && (*old)->get_src_node() == src) return;
    if (src) {
        m_graph.create_edge(src, dst, TDB_EDGE_FANIN_TYPE_DATA);
    } else if (old) {
        m_graph.delete_edge(*old);
    }
}

void TDB_BUILDER::connect_loads(CDB_ATOM_OTERM* driver) {
    for (CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::FLAT)) {
        if (!cdb_is_hierarchical(load->get_my_node())) connect_input(load);
    }
}

void TDB_BUILDER::connect_inputs(CDB_ATOM_NODE& atom) {
    for (CDB_ATOM_ITERM* load : atom.iterms()) connect_input(load);
}

void TDB_BUILDER::connect_outputs(CDB_ATOM_NODE& atom) {
    for (CDB_ATOM_OTERM* driver : atom.oterms()) {
        // Inputs that it drove before may be gone: they are only compared.
        std::unordered_set<const CDB_ATOM_ITERM*> loads;
        for (const CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::FLAT)) loads.insert(load);
        for (TDB_EDGE_ITER i = get_or_make_node(driver)->begin_fanout(); i;) {
            TDB_EDGE* edge = *i;
            ++i;
            if (!loads.contains(edge->get_dst_iterm())) m_graph.delete_edge(edge);
        }
        connect_loads(driver);
    }
}

void TDB_BUILDER::connect_through(CDB_ATOM_NODE& hierarchical_atom) {
    for (const CDB_ATOM_ITERM* iterm : hierarchical_atom.iterms()) {
        if (CDB_ATOM_OTERM* behind = cdb_hier_get_equivalent_oterm(iterm)) connect_loads(behind);
    }
    for (CDB_ATOM_OTERM* oterm : hierarchical_atom.oterms()) connect_loads(oterm);
}

void TDB_BUILDER::set_input_delays(const TDB_NETLIST_CELL& cell) {
    for (int i = 0; i < cell.get_input_count(); ++i) {
        set_connection_delays(m_graph.get_node(cell.get_node_ids()[i])->begin_fanin());
    }
}

void TDB_BUILDER::set_output_delays(const TDB_NETLIST_CELL& cell) {
    for (int i = 0; i < cell.get_output_count(); ++i) {
        set_connection_delays(
            m_graph.get_node(cell.get_node_ids()[cell.get_input_count() + i])->begin_fanout());
    }
}
