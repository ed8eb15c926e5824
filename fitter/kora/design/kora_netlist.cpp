/*
 * Cuts a region out of the netlist around some seed atoms and later finds the atoms that lie
 * inside its border. compute_boundary walks a number of levels in both directions and records the
 * terminals where signals enter and leave. get_enclosed_nodes then walks back from the outgoing
 * terminals to the incoming ones. It needs a computed boundary, but reads the connections as they
 * are at the time of the call.
 */
#include "fitter/kora/h/kora_netlist.h"

#include <tuple>

#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"

namespace {

// Orders by ids and ports rather than by address, so sets of terminals are walked in the same
// order from run to run as long as the ids are the same.
template <typename TERM>
bool is_before(const TERM* a, const TERM* b) {
    auto key = [](const TERM* term) {
        return std::tuple(term->get_my_node()->get_id(), term->get_port_index(), term->get_port_type());
    };
    return key(a) < key(b);
}

}  // namespace

bool KORA_NETLIST::AtomCmp::operator()(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) const {
    return a->get_id() < b->get_id();
}

bool KORA_NETLIST::TermCmp::operator()(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) const {
    return is_before(a, b);
}

bool KORA_NETLIST::TermCmp::operator()(const CDB_ATOM_OTERM* a, const CDB_ATOM_OTERM* b) const {
    return is_before(a, b);
}

void KORA_NETLIST::compute_boundary(CDB_ATOM_NODE* seed, unsigned levels) {
    compute_boundary(std::vector{seed}, levels);
}

void KORA_NETLIST::compute_boundary(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels) {
    m_boundary_iterms.clear();
    m_boundary_oterms.clear();
    m_boundary_sources.clear();

    ATOM_SET region;
    for (CDB_ATOM_NODE* seed : seeds) {
        // Fanin and fanout are walked separately, so a sibling that merely shares a driver with
        // the seed is not reached through that driver. With zero levels the region is just the
        // seeds.
        for (DIRECTION dir : {FANIN, FANOUT}) {
            ATOM_SET reached;
            collect_nodes(seed, levels, dir, &reached);
            region.merge(reached);
        }
        region.insert(seed);
    }

    for (CDB_ATOM_NODE* node : region) {
        for (CDB_ATOM_ITERM* iterm : node->iterms()) {
            CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            // Undriven inputs are no border, and neither are connections between two atoms of the
            // region.
            if (!source || region.contains(source->get_my_node())) continue;
            m_boundary_iterms.insert(iterm);
            m_boundary_sources.insert(source);
        }
        for (CDB_ATOM_OTERM* oterm : node->oterms()) {
            for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
                if (region.contains(load->get_my_node())) continue;
                m_boundary_oterms.insert(oterm);
                // One load outside is enough to make this output part of the border.
                break;
            }
        }
    }
    m_boundary_set = true;
}

// Returns what feeds the outgoing terminals, which need not be the whole region: an atom that
// leads to none of them is missing.
KORA_NETLIST::ATOM_SET KORA_NETLIST::get_enclosed_nodes() const {
    kora_require(m_boundary_set, "m_boundary_set");
    ATOM_SET nodes;
    for (CDB_ATOM_OTERM* oterm : m_boundary_oterms) traverse_oterm(oterm, &nodes);
    return nodes;
}

// Adds the terminal's atom and everything behind it up to the input boundary.
void KORA_NETLIST::traverse_oterm(CDB_ATOM_OTERM* oterm, ATOM_SET* nodes) const {
    // An atom already in the set was expanded from an earlier terminal, so the shared logic behind
    // it is not walked again.
    if (!nodes->insert(oterm->get_my_node()).second) return;
    std::vector<CDB_ATOM_NODE*> stack{oterm->get_my_node()};
    while (!stack.empty()) {
        CDB_ATOM_NODE* node = stack.back();
        stack.pop_back();
        for (CDB_ATOM_ITERM* iterm : node->iterms()) {
            if (m_boundary_iterms.contains(iterm)) continue;
            CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            // Stops at a known outside driver even if the input reading it is not a recorded one,
            // such as an input connected after the boundary was computed.
            if (!source || m_boundary_sources.contains(source)) continue;
            CDB_ATOM_NODE* driver_node = source->get_my_node();
            // Pads and ports have to lie beyond the border; reaching one means that the walk has
            // left the region.
            kora_require(!driver_node->is_io_pad() && !driver_node->is_port(),
                         "!driver_node->is_io_pad() && !driver_node->is_port()");
            if (nodes->insert(driver_node).second) stack.push_back(driver_node);
        }
    }
}

// Level by level, so that each atom is expanded at its smallest distance. `start` itself is left out.
void KORA_NETLIST::collect_nodes(CDB_ATOM_NODE* start, unsigned levels, DIRECTION dir, ATOM_SET* nodes) {
    *nodes = {start};
    std::vector<CDB_ATOM_NODE*> frontier{start};
    for (unsigned level = 0; level < levels; level++) {
        std::vector<CDB_ATOM_NODE*> neighbours;
        for (CDB_ATOM_NODE* node : frontier) {
            // Applies to atoms about to be expanded. A pad reached in the last level is collected
            // but does not get here.
            kora_require(!node->is_io_pad(), "!node->is_io_pad()");
            if (dir == FANIN && !node->stops_fanin_walk()) get_node_fanin(node, &neighbours);
            if (dir == FANOUT && !node->stops_fanout_walk()) get_node_fanout(node, &neighbours);
        }
        frontier.clear();
        for (CDB_ATOM_NODE* node : neighbours) {
            // Just the atoms seen for the first time go on to the next level, which also ends the
            // walk around loops.
            if (nodes->insert(node).second) frontier.push_back(node);
        }
    }
    nodes->erase(start);
}

void KORA_NETLIST::get_node_fanin(CDB_ATOM_NODE* node, std::vector<CDB_ATOM_NODE*>* out) {
    for (CDB_ATOM_ITERM* iterm : node->iterms()) {
        CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (source) out->push_back(source->get_my_node());
    }
}

void KORA_NETLIST::get_node_fanout(CDB_ATOM_NODE* node, std::vector<CDB_ATOM_NODE*>* out) {
    for (CDB_ATOM_OTERM* oterm : node->oterms()) {
        for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) out->push_back(load->get_my_node());
    }
}
