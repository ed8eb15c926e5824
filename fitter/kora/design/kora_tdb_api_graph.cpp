// From terminals to the timing graph, along its edges, and the tests for clocks and packed registers.
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/fitter/kora_labmgr_interface.h"

// Finds the graph node of a terminal, walks its edges to sources and loads, and answers from the
// graph or the placement whether something is a clock or a packed register. Walks towards the
// loads must allow for an extra node at the LAB output, which get_labout_edge looks for.
// Interconnect edges are recognised on the input side by DB_MAX_INPUT_PORT_TYPE and on the output
// side by a destination with an input terminal. Nothing here changes the graph; lists are appended
// to, so the caller clears them.
TDB_NODE* KORA_TDB_API::get_tdb_node_from_oterm(CDB_ATOM_OTERM* oterm) const {
    return m_tdb_netlist->get_tdb_node_from_oterm(oterm);
}

TDB_NODE* KORA_TDB_API::get_tdb_node_from_iterm(CDB_ATOM_ITERM* iterm) const {
    return m_tdb_netlist->get_tdb_node_from_iterm(iterm);
}

// Gives the node from which the loads hang: the LAB output node if there is one, else the driver's
// own. It is null only if the terminal has no node or the LAB edge has no destination.
TDB_NODE* KORA_TDB_API::get_hookup_node_from_oterm(CDB_ATOM_OTERM* oterm) const {
    TDB_NODE* node = get_tdb_node_from_oterm(oterm);
    const TDB_EDGE* labout = node ? get_labout_edge(node) : nullptr;
    return labout ? labout->get_dst_node() : node;
}

TDB_NODE* KORA_TDB_API::get_iterm_source_tdb_node(CDB_ATOM_ITERM* iterm) const {
    TDB_NODE* node = get_tdb_node_from_iterm(iterm);
    const TDB_EDGE* edge = node ? get_input_ic_edge_clk_ok(node) : nullptr;
    return edge ? edge->get_src_node() : nullptr;
}

// Takes the first interconnect edge that is meant for the timer and whose source is no clock. An
// input fed solely by the clock network therefore gives null here, and get_input_ic_edge_clk_ok is
// the one to use for it.
TDB_EDGE* KORA_TDB_API::get_input_ic_edge(TDB_NODE* node) const {
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        TDB_EDGE* edge = *i;
        if (!edge->is_for_tdc() || edge->deprecated_get_input_type() != DB_MAX_INPUT_PORT_TYPE) continue;
        TDB_NODE* source = edge->get_src_node();
        if (source && !is_node_in_clock_network(source)) return edge;
    }
    return nullptr;
}

TDB_EDGE* KORA_TDB_API::get_input_ic_edge_clk_ok(TDB_NODE* node) const {
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        if ((*i)->deprecated_get_input_type() == DB_MAX_INPUT_PORT_TYPE && (*i)->get_src_node()) return *i;
    }
    return nullptr;
}

// Looks at the first fanout edge alone, so further edges of the node are not considered.
TDB_EDGE* KORA_TDB_API::get_fwd_cell_edge(TDB_NODE* node) const {
    const TDB_EDGE_ITER first = node->begin_fanout();
    return first ? *first : nullptr;
}

// A driver's output may lead to one node in between, at the output of its LAB, before its loads.
TDB_EDGE* KORA_TDB_API::get_labout_edge(TDB_NODE* node) const {
    TDB_EDGE* the_edge = nullptr;
    int cnt = 0;
    for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
        const TDB_NODE* dst = (*i)->get_dst_node();
        if (!dst) continue;
        if (dst->get_iterm() || dst->get_oterm()) {
            kora_require(!the_edge, "!the_edge");
            break;
        }
        the_edge = *i;
        ++cnt;
    }
    kora_require(cnt < 2, "cnt < 2");
    return the_edge;
}

void KORA_TDB_API::get_fanout_ic_edges(TDB_NODE* node, std::vector<TDB_EDGE*>& out) const {
    const TDB_EDGE* labout = get_labout_edge(node);
    const TDB_NODE* start = labout ? labout->get_dst_node() : node;
    for (TDB_EDGE_ITER i = start->begin_fanout(); i; ++i) {
        const TDB_NODE* dst = (*i)->get_dst_node();
        if (dst && dst->get_iterm()) out.push_back(*i);
    }
}

// Unlike get_fanout_ic_edges, this accepts a mix of direct loads and several nodes in between. A
// node that feeds load A directly, and B and C through another node, yields three edges. It looks
// no further than one node deep and doesn't follow output terminals.
void KORA_TDB_API::get_all_fanout_ic_edges(TDB_NODE* node, std::vector<TDB_EDGE*>& out) const {
    for (TDB_EDGE_ITER i = node->begin_fanout(); i; ++i) {
        const TDB_NODE* dst = (*i)->get_dst_node();
        if (!dst || dst->get_oterm()) continue;
        if (dst->get_iterm()) {
            out.push_back(*i);
            continue;
        }
        for (TDB_EDGE_ITER j = dst->begin_fanout(); j; ++j) {
            const TDB_NODE* behind = (*j)->get_dst_node();
            if (behind && behind->get_iterm()) out.push_back(*j);
        }
    }
}

// Destinations aren't filtered, so nodes without an input terminal can be in the list.
// get_most_critical drops those itself.
void KORA_TDB_API::get_fanout_nodes(CDB_ATOM_OTERM* oterm, std::vector<TDB_NODE*>& out) const {
    const TDB_NODE* hookup = get_hookup_node_from_oterm(oterm);
    if (!hookup) return;
    for (TDB_EDGE_ITER i = hookup->begin_fanout(); i; ++i) {
        if (TDB_NODE* dst = (*i)->get_dst_node()) out.push_back(dst);
    }
}

bool KORA_TDB_API::is_node_in_clock_network(TDB_NODE* node) const {
    return m_tdc_incr->is_node_in_clock_network(node);
}

// Looks one edge back: the node itself needn't be in the clock network.
bool KORA_TDB_API::is_driven_by_clock_network(TDB_NODE* node) const {
    for (TDB_EDGE_ITER i = node->begin_fanin(); i; ++i) {
        TDB_NODE* source = (*i)->get_src_node();
        if (source && is_node_in_clock_network(source)) return true;
    }
    return false;
}

bool KORA_TDB_API::iterm_is_clock(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) const {
    CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(port, 0);
    return iterm && iterm_is_clock(iterm);
}

bool KORA_TDB_API::iterm_is_clock(CDB_ATOM_ITERM* iterm) const {
    TDB_NODE* node = get_tdb_node_from_iterm(iterm);
    return node && is_node_in_clock_network(node);
}

bool KORA_TDB_API::any_iterm_is_clock(CDB_ATOM_NODE* atom) const {
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (iterm_is_clock(iterm)) return true;
    }
    return false;
}

bool KORA_TDB_API::any_oterm_is_clock(CDB_ATOM_NODE* atom) const {
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        TDB_NODE* node = get_tdb_node_from_oterm(oterm);
        if (node && is_node_in_clock_network(node)) return true;
    }
    return false;
}

// A LUT counts as soon as a clock enters it. For a register the clock pin is left out, as a clock
// there is normal; it counts when a clock arrives at one of the data or control inputs listed
// below or leaves at an output.
bool KORA_TDB_API::is_clock_path(CDB_ATOM_NODE* atom) const {
    if (atom->is_lcell_comb()) return any_iterm_is_clock(atom);
    if (!atom->is_ff()) return false;
    for (const DB_INPUT_PORT_TYPE port : {DB_DATAIN, DB_SLOAD, DB_SDATA, DB_SCLR}) {
        if (iterm_is_clock(atom, port)) return true;
    }
    return any_oterm_is_clock(atom);
}

// True if the register's data input is fed by a LUT that shares its ALE, in a slot from which the
// LUT's output can reach it. The tests run from the terminals to the placement, so later ones can
// rely on both atoms being there.
bool KORA_TDB_API::is_regpack_connection(CDB_ATOM_ITERM* iterm, bool allow_chain) const {
    CDB_ATOM_NODE* ff = iterm ? iterm->get_my_node() : nullptr;
    if (!ff || !ff->is_ff() || ff->get_input_term_by_type(DB_DATAIN, 0) != iterm) return false;
    CDB_ATOM_OTERM* lut_out = iterm->get_source(CDB_TRAVERSE::LOCAL);
    CDB_ATOM_NODE* lut = lut_out ? lut_out->get_my_node() : nullptr;
    if (!lut || !lut->is_lcell_comb()) return false;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    // A LUT in a chain is turned down, unless the caller allows chains and the connection leaves
    // from the sum output.
    if (design->is_lcell_part_of_a_chain(lut) && !(allow_chain && lut_out->get_port_type() == DB_SUM_OUT))
        return false;

    int ff_ale = -1, ff_frag = -1, lut_ale = -1, lut_frag = -1;
    const int lab = design->m_lab_mgr->get_atom_lab(ff, &ff_ale, &ff_frag);
    // The second lookup also fills lut_ale and lut_frag, so it has to stand before the ALE
    // comparison. Without a chosen ALE both are -1 and compare as equal: a LUT and a register in
    // LAB 5 get past this test.
    if (lab == -1 || design->m_lab_mgr->get_atom_lab(lut, &lut_ale, &lut_frag) != lab || lut_ale != ff_ale)
        return false;
    if (ff_ale == -1) return true;  // the packer has not chosen slots yet
    int frag1 = -1, frag2 = -1;
    // The LUT's fragment and the output used decide which two register positions count as packed.
    design->get_ff_ale_frags(lut_out, lut_frag, &frag1, &frag2);
    return ff_frag == frag1 || ff_frag == frag2;
}

// Either out parameter may be null. They are written only when the result is true, so callers
// mustn't read them after false.
bool KORA_TDB_API::is_ff_regpacked(CDB_ATOM_NODE* ff, CDB_ATOM_OTERM** lut_oterm,
                                   CDB_ATOM_ITERM** data_iterm) const {
    CDB_ATOM_ITERM* data = ff->is_ff() ? ff->get_input_term_by_type(DB_DATAIN, 0) : nullptr;
    if (!data || !is_regpack_connection(data, false)) return false;
    if (data_iterm) *data_iterm = data;
    if (lut_oterm) {
        *lut_oterm = data->get_source(CDB_TRAVERSE::LOCAL);
        kora_require(*lut_oterm, "*lut_oterm");
    }
    return true;
}

// The first packed register in the fanout decides. If single_oterm gives nothing for that register
// the answer is false, and later loads aren't tried. The out parameters are written on success
// only.
bool KORA_TDB_API::is_lut_regpacked(CDB_ATOM_NODE* lut, CDB_ATOM_ITERM** ff_iterm,
                                    CDB_ATOM_OTERM** ff_oterm) const {
    CDB_ATOM_OTERM* lut_out = lut->is_lcell_comb() ? KORA_DESIGN::single_oterm(lut) : nullptr;
    if (!lut_out) return false;
    for (CDB_ATOM_ITERM* load : lut_out->fanout(CDB_TRAVERSE::LOCAL)) {
        if (!is_regpack_connection(load, false)) continue;
        CDB_ATOM_OTERM* ff_out = KORA_DESIGN::single_oterm(load->get_my_node());
        if (!ff_out) return false;
        if (ff_iterm) *ff_iterm = load;
        if (ff_oterm) *ff_oterm = ff_out;
        return true;
    }
    return false;
}

// Works for any kind of atom, as each of the two tests turns down the wrong type itself.
bool KORA_TDB_API::is_atom_regpacked(CDB_ATOM_NODE* atom) const {
    return is_ff_regpacked(atom, nullptr, nullptr) || is_lut_regpacked(atom, nullptr, nullptr);
}
