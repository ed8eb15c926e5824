/*
 * Answers questions about the timing graph and the atom netlist by walking depth first from sinks
 * back to their sources. Each walk has an "enter" step that decides whether a node is worth a
 * visit and marks it, and a loop that works off an explicit stack of frames or nodes. Frames
 * remember the next fanin to try, so a node can be finished after its sources; this gives the
 * post-order lists and the logic depths. The marks keep shared cones from being walked twice and
 * make loops end. The timing walks leave out keepers, and all but the one for changed registers
 * also skip sources in the clock network.
 */
#include "fitter/kora/design/kora_tracer.h"

#include <unordered_set>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

// All walks keep a stack of their own: the graph may be deeper than the program's stack.

namespace {

constexpr int IN_PROGRESS = -1;  // met again: the edge closes a loop and does not count

// Null unless the node is an output of a register.
CDB_ATOM_NODE* get_driving_register(const TDB_NODE* node) {
    CDB_ATOM_NODE* atom = node->get_oterm() ? node->get_oterm()->get_my_node() : nullptr;
    return atom && atom->is_ff() ? atom : nullptr;
}

}  // namespace

KORA_TRACER::KORA_TRACER()
    : m_tdb_netlist(KORA_DESIGN::Get()->m_tdb_api->m_tdb_netlist), m_tdb_api(KORA_DESIGN::Get()->m_tdb_api) {}

void KORA_TRACER::get_post_dfs_nodes(std::vector<TDB_NODE*>& out, int limit, const TDC_WNS_MAP* map) {
    // A map without a positive limit, or a limit without a map, cuts nothing, and timing is then
    // not updated either.
    const bool cuts_by_margin = map && limit > 0;
    if (cuts_by_margin) m_tdb_api->increm_update_timing();
    std::vector<TDB_NODE*> endpoints;
    m_tdb_api->get_timing_endpoints(endpoints);  // may make nodes
    KTL_ID_TABLE<bool> visited;                  // by node

    struct FRAME {
        TDB_NODE* node;
        TDB_EDGE_ITER next_fanin;
    };
    std::vector<FRAME> stack;
    const auto enter = [&](TDB_NODE* node) {
        if (node->is_keeper() || visited.find(node->get_id())) return;
        // Marked before the margin is tested, so a node that is cut gets tested once, however many
        // fanouts lead to it. With a limit of 100, a node with margin 150 is dropped with its
        // cone, while one with exactly 100 is kept.
        visited.make(node->get_id());
        if (cuts_by_margin && limit < m_tdb_api->get_node_min_margin(node, *map, true)) return;
        stack.push_back({node, node->begin_fanin()});
    };
    for (TDB_NODE* endpoint : endpoints) {
        enter(endpoint);
        while (!stack.empty()) {
            FRAME& frame = stack.back();
            if (!frame.next_fanin) {
                // Reached only when the fanins are used up, which puts a node behind its sources.
                // Input nodes are walked through but not returned.
                if (frame.node->get_oterm()) out.push_back(frame.node);
                stack.pop_back();
                continue;
            }
            TDB_NODE* source = (*frame.next_fanin)->get_src_node();
            // The iterator moves on before enter is called: the push may reallocate the stack, and
            // "frame" would then refer to freed memory.
            ++frame.next_fanin;
            if (!source || m_tdb_api->is_node_in_clock_network(source)) continue;
            if (source->get_iterm() && KORA_DESIGN::is_global_signal(source->get_iterm())) continue;
            enter(source);
        }
    }
}

void KORA_TRACER::get_changed_req_flops(const std::set<int>& changed,
                                        std::map<int, CDB_ATOM_NODE*>& registers) {
    std::unordered_set<const TDB_NODE*> visited;  // for all changed nodes: their cones overlap
    std::vector<const TDB_NODE*> stack;
    // Registers end the walk: they are recorded, not pushed, so nothing in front of them is
    // reached through them. Meeting one again is harmless, as emplace keeps the first entry.
    const auto enter = [&](const TDB_NODE* node) {
        if (node->is_keeper()) return;
        if (CDB_ATOM_NODE* atom = get_driving_register(node)) {
            registers.emplace(int(atom->get_id()), atom);
        } else if (visited.insert(node).second) {
            stack.push_back(node);
        }
    };
    for (const int id : changed) {
        const TDB_NODE* node = m_tdb_netlist->get_node(unsigned(id));
        // Each id must still name a live node. KORA_TRACKER sees to that by dropping the ids of
        // deleted nodes.
        kora_require(node, "node");
        // A changed clock input starts no walk, since the search is for data paths.
        if (node->get_iterm() && node->get_iterm()->get_any_usage_as() == DB_CLOCK) continue;
        enter(node);
        while (!stack.empty()) {
            const TDB_NODE* top = stack.back();
            stack.pop_back();
            for (TDB_EDGE_ITER i = top->begin_fanin(); i; ++i) {
                if (const TDB_NODE* source = (*i)->get_src_node()) enter(source);
            }
        }
    }
}

// The depth of a node is the largest depth among its sources, plus 1 where the source is an input
// node, because that edge crosses a cell. Take a register feeding LUT A, which feeds LUT B, which
// feeds the start node: the input of A has 0, its output 1, the input of B 1, its output 2, and
// the start node 2. Keepers count as 0 and never enter the table.
int KORA_TRACER::get_comb_depth(TDB_NODE* start, KTL_ID_TABLE<int>& depths) {
    if (start->is_keeper()) return 0;
    struct FRAME {
        TDB_NODE* node;
        TDB_EDGE_ITER next_fanin;
        int depth;
    };
    std::vector<FRAME> stack;
    const auto enter = [&](TDB_NODE* node) {
        depths.make(node->get_id()) = IN_PROGRESS;
        stack.push_back({node, node->begin_fanin(), 0});
    };
    // When an earlier call has computed the depth, the stack stays empty and the table answers at
    // once.
    if (!depths.find(start->get_id())) enter(start);
    while (!stack.empty()) {
        FRAME& frame = stack.back();
        if (!frame.next_fanin) {
            // Replaces the IN_PROGRESS mark, so this must happen before the node that pushed this
            // one looks at the edge again.
            depths[frame.node->get_id()] = frame.depth;
            stack.pop_back();
            continue;
        }
        TDB_NODE* source = (*frame.next_fanin)->get_src_node();
        if (source && !m_tdb_api->is_node_in_clock_network(source)) {
            const int* known_depth = depths.find(source->get_id());
            if (!known_depth && !source->is_keeper()) {
                enter(source);  // this edge comes again when the source is done
                continue;
            }
            const int source_depth = known_depth ? *known_depth : 0;
            // Only edges through cells count.
            if (source_depth != IN_PROGRESS) {
                frame.depth = std::max(frame.depth, source_depth + (source->get_iterm() ? 1 : 0));
            }
        }
        ++frame.next_fanin;
    }
    return depths[start->get_id()];
}

void KORA_TRACER::show_endpoint_depth_histogram() {
    // One table serves the whole loop, so logic shared by several end points is measured once.
    KTL_ID_TABLE<int> depths;
    std::map<int, int> histogram;
    std::vector<TDB_NODE*> endpoints;
    m_tdb_api->get_timing_endpoints(endpoints);
    for (TDB_NODE* endpoint : endpoints) {
        if (m_tdb_api->is_node_in_clock_network(endpoint) || !endpoint->get_iterm()) continue;
        const CDB_ATOM_OTERM* source = endpoint->get_iterm()->get_source(CDB_TRAVERSE::FLAT);
        const CDB_ATOM_NODE* driver = source ? source->get_my_node() : nullptr;
        if (driver && driver->is_ble()) ++histogram[get_comb_depth(endpoint, depths)];
    }
    kora_msg_debug("Endpoint Depth Histogram");
    kora_msg_debug("------------------------");
    // Runs backwards to print the deepest levels first.
    for (auto i = histogram.rbegin(); i != histogram.rend(); ++i) {
        kora_msg_debug("DEPTH: %-5d  CNT: %-5d", i->first, i->second);
    }
}

void KORA_TRACER::get_atom_based_dfs_endpoints(std::vector<CDB_ATOM_OTERM*>& endpoints,
                                               std::map<CDB_ATOM_NODE*, int>& cone) {
    std::vector<CDB_ATOM_NODE*> atoms;
    for (CDB_ATOM_NODE* atom : KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_lcell_comb() && !atom->is_ff()) continue;
        // The cone must be complete before fanouts are looked at: a load may come later in the
        // netlist than its driver and would otherwise pass for an outside one.
        cone[atom] = 1;
        atoms.push_back(atom);
    }
    for (CDB_ATOM_NODE* atom : atoms) {
        for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
            for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
                if (cone.count(load->get_my_node())) continue;
                endpoints.push_back(oterm);
                // One load outside the cone is enough, and stopping here lists the output just
                // once.
                break;
            }
        }
    }
}

void KORA_TRACER::get_dfs_nodes_acorss_flop(std::vector<CDB_ATOM_NODE*>& out, bool registers_only) {
    std::vector<CDB_ATOM_OTERM*> endpoints;
    std::map<CDB_ATOM_NODE*, int> cone;
    get_atom_based_dfs_endpoints(endpoints, cone);

    struct FRAME {
        CDB_ATOM_NODE* atom;
        unsigned next_input;
    };
    std::vector<FRAME> stack;
    std::unordered_set<const CDB_ATOM_NODE*> visited;
    const auto enter = [&](const CDB_ATOM_OTERM* oterm) {
        CDB_ATOM_NODE* atom = oterm ? oterm->get_my_node() : nullptr;
        // Only atoms in the cone are entered. Registers are among them and do not stop the walk,
        // so a loop through registers ends by the visited set alone.
        if (atom && cone.count(atom) && visited.insert(atom).second) stack.push_back({atom, 0});
    };
    for (const CDB_ATOM_OTERM* endpoint : endpoints) {
        enter(endpoint);
        while (!stack.empty()) {
            FRAME& frame = stack.back();
            if (frame.next_input == frame.atom->get_ordered_input_count()) {
                if (!registers_only || frame.atom->is_ff()) out.push_back(frame.atom);
                stack.pop_back();
                continue;
            }
            // The index advances before enter is called, because the push may move the frame.
            const CDB_ATOM_ITERM* iterm = frame.atom->get_ordered_input_term(frame.next_input++);
            if (!iterm || iterm->get_port_type() == DB_CLOCK || KORA_DESIGN::is_global_signal(iterm))
                continue;
            enter(iterm->get_source(CDB_TRAVERSE::FLAT));
        }
    }
}
