/*
 * Replaces a cone of old lookup tables with new ones that are described over numbered variables.
 * `add_input` and `add_lut` only record; `implement` then builds and wires the atoms, verifies
 * them against the old cone, and moves the root's LAB place and loads to them. `commit` comes last
 * and deletes the old tables that have no loads left. A table's variable number is the count of
 * signals plus its index, so the signals must all be added before `implement`, which appends the
 * new outputs to the same list.
 */
#include "fitter/kora/resyn/kora_soln.h"

#include <algorithm>
#include <climits>
#include <set>
#include <tuple>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_verify.h"
#include "fitter/kora/h/kora_verilog_hooks.h"
#include "host/atoms/cdb_lutmask.h"

namespace {

// When on, `implement` returns false for a new root that `is_qfbk_lut` recognises.
const bool s_reject_new_qfbk = cfg_is_on("kora_resyn_reject_new_qfbk", true);

// T is deduced from the list alone, so a value that merely converts to T does not make the
// deduction fail.
template <typename T>
bool contains(const std::vector<T>& list, const std::type_identity_t<T>& value) {
    return std::ranges::find(list, value) != list.end();
}

int get_lab(CDB_ATOM_NODE* atom) {
    return KORA_DESIGN::Get()->GetAtomClusterID(atom, nullptr, nullptr);
}

std::string get_port_name(const CDB_ATOM_ITERM* iterm) {
    std::string name;
    iterm->get_wysiwyg_port_name(name);
    return name;
}

// Also true for an atom that has no loads at all.
bool feeds_only(const CDB_ATOM_NODE* atom, const std::vector<CDB_ATOM_NODE*>& loads) {
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
            if (!contains(loads, load->get_my_node())) return false;
        }
    }
    return true;
}

}  // namespace

KORA_SOLN::KORA_SOLN(const std::vector<CDB_ATOM_NODE*>& expand_nodes, int area, int margin, int verbose)
    : m_tdb_api(KORA_DESIGN::Get()->m_tdb_api),
      m_expand_nodes(expand_nodes),
      m_margin(margin),
      m_area(area),
      m_verbose(verbose) {
    kora_require(!m_expand_nodes.empty(), "!m_expand_nodes.empty()");
    m_root_node = m_expand_nodes.front();
}

// The constructor demands a cone that is not empty and `commit` empties it, so the files are kept
// only for a committed solution.
KORA_SOLN::~KORA_SOLN() {
    kora_delete_verilog_writer(m_verilog, /*keep_files=*/m_expand_nodes.empty());
}

// The signal's number is its position in `m_inputs`, so calls must follow the numbering that the
// masks' inputs use.
void KORA_SOLN::add_input(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm, int boundary_port_id, int margin,
                          int ic_rise, int ic_fall) {
    m_inputs.push_back({iterm, source, margin, ic_rise, ic_fall, boundary_port_id});
}

void KORA_SOLN::add_lut(const std::vector<int>& inputs, unsigned long long mask, int margin) {
    m_luts.push_back({inputs, mask, margin});
}

// The order matters. `validate_resyn` demands that only new tables read new tables, which no
// longer holds once `sync_tdb_graph` has moved the root's loads; `verify` likewise compares while
// the old root still has them. `get_aux_labs` needs `m_lab`, which `sync_tdb_graph` sets.
bool KORA_SOLN::implement() {
    m_verilog = kora_get_verilog_writer(m_expand_nodes);
    const LUTS new_luts = create_luts();
    CDB_ATOM_NODE* new_root = new_luts.back();
    KORA_DESIGN::Get()->m_atom_netlist->add_new_atom_to_created_from_map(new_root->get_instance_name(),
                                                                         m_root_node->get_instance_name());
    validate_resyn(new_luts);
    KORA_VERIFY(m_verbose).verify(m_expand_nodes, new_luts);
    sync_tdb_graph(new_luts);
    get_aux_labs(new_luts);
    kora_write_post_verilog(m_verilog, /*delete_after=*/false);
    return !(s_reject_new_qfbk && KORA_DESIGN::is_qfbk_lut(new_root));
}

void KORA_SOLN::commit() {
    const std::set<CDB_ATOM_NODE*> seen(m_expand_nodes.begin(), m_expand_nodes.end());
    // A table listed twice would be touched again after its deletion.
    kora_require(seen.size() == m_expand_nodes.size(),
                 "(seen.insert(KORA_ATOM_INT_MAP::value_type(atom, 1))).second");
    // Each deletion takes loads from the tables that come after it.
    for (CDB_ATOM_NODE* lut : m_expand_nodes) {
        const CDB_ATOM_OTERM* output = KORA_DESIGN::single_comb_out(lut);
        if (!output || output->has_fanout(CDB_TRAVERSE::LOCAL)) continue;
        if (m_verbose) kora_msg_debug("Delete old lut: %s", KORA_DESIGN::get_name(lut).c_str());
        KORA_AMU::Get()->delete_node(lut);
    }
    // The empty list tells the destructor that the solution was committed.
    m_expand_nodes.clear();
}

// Building

KORA_SOLN::LUTS KORA_SOLN::create_luts() {
    // The last table is the new root, so it is always marked, always built, and ends up at the
    // back of `new_luts`.
    mark_used_luts_recur(int(m_luts.size()) - 1);
    LUTS new_luts;
    // Tables read only earlier tables, so ascending order ensures that every source exists before
    // it is connected. With 3 signals and 2 tables, the tables are variables 3 and 4, and
    // `m_inputs` ends with 5 entries.
    for (int idx = 0; idx < int(m_luts.size()); ++idx) {
        INPUT output;
        if (m_luts[idx].m_is_used) {
            new_luts.push_back(create_node_for_var(idx));
            output.m_src = KORA_DESIGN::single_comb_out(new_luts.back());
            output.m_margin = m_luts[idx].m_margin;
        }
        // An unused table gets an empty entry too; without it, the numbers of all later tables
        // would shift by one.
        m_inputs.push_back(output);
    }
    return new_luts;
}

void KORA_SOLN::mark_used_luts_recur(int idx) {
    kora_require(idx >= 0, "idx >= 0");
    kora_require(idx < int(m_luts.size()), "idx < (int)m_luts.size()");
    // Tables may share a source, and each needs only one visit.
    if (std::exchange(m_luts[idx].m_is_used, true)) return;
    // This is the count of signals only as long as no outputs have been appended, so marking must
    // finish before building starts. With 3 signals, variable 4 is table 1.
    const int signals = int(m_inputs.size());
    for (const int var : m_luts[idx].m_vars) {
        if (var >= signals) mark_used_luts_recur(var - signals);
    }
}

CDB_ATOM_NODE* KORA_SOLN::create_node_for_var(int idx) {
    const NEW_LUT& lut = m_luts[idx];
    kora_require(lut.m_is_used, "m_luts[idx].m_is_used");
    const std::vector<ROT_INPUT> ports = assign_ports(lut);
    const int count = int(ports.size());
    // `assign_ports` tells which mask input sits on each port, while the mask needs the port of
    // each input. If ports 0, 1, 2 hold inputs 2, 0, 1, then `port_of_input` is 1, 2, 0.
    std::vector<int> port_of_input(count);
    for (int port = 0; port < count; ++port) port_of_input[ports[port].m_index] = port;
    // `count` is the full number of data ports, not just the signals, because `assign_ports` pads
    // its list.
    CDB_LUTMASK mask(count, lut.m_mask);
    mask.rotate_inputs(port_of_input);

    CDB_ATOM_NODE* atom = KORA_AMU::Get()->create_comb_node(m_root_node, "_RESYN", mask);
    if (m_verbose) kora_msg_debug("Implement new lut: %s", KORA_DESIGN::get_name(atom).c_str());
    for (int port = 0; port < count; ++port) {
        CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + port));
        if (!iterm) continue;
        if (ports[port].m_src) {
            connect(m_inputs[lut.m_vars[ports[port].m_index]], iterm);
        } else if (m_verbose) {
            kora_msg_debug("  Iterm '%s' is disconnected", get_port_name(iterm).c_str());
        }
    }
    return atom;
}

// Unused inputs come first, then falling margin, then rising index, so that equal margins still
// give a fixed order. With six ports and margins 300, 50 and 120, the first three ports stay open,
// 300 goes to D, 120 to E and 50 to F.
bool KORA_SOLN::ROT_INPUT::operator<(const ROT_INPUT& other) const {
    if (!m_src != !other.m_src) return !m_src;
    return std::tie(other.m_margin, m_index) < std::tie(m_margin, other.m_index);
}

// The mask's inputs by port: the latest signal gets the last port, which is the fastest.
std::vector<KORA_SOLN::ROT_INPUT> KORA_SOLN::assign_ports(const NEW_LUT& lut) const {
    std::vector<ROT_INPUT> ports;
    // Padding with the unused indices makes the result a permutation of all ports, which
    // `create_node_for_var` relies on when it inverts it.
    for (int i = 0; i < KORA_DESIGN::Get()->get_lut_max_data_ports(); ++i) {
        if (i >= int(lut.m_vars.size())) {
            ports.push_back({nullptr, INT_MAX, i});
            continue;
        }
        // A source without a place is a new table, and will be in the same LAB.
        const INPUT& input = m_inputs[lut.m_vars[i]];
        // The wire still to come is taken off the margin: a new table with margin 100 and an
        // intra-LAB delay of 30 counts as 70, and so gets a faster port than a placed signal with
        // 80.
        const int wire =
            kora_get_placement(input.m_src->get_my_node()) ? 0 : m_tdb_api->get_intra_lab_delay();
        ports.push_back({input.m_src, input.m_margin - wire, i});
    }
    std::sort(ports.begin(), ports.end());
    return ports;
}

void KORA_SOLN::connect(const INPUT& input, CDB_ATOM_ITERM* iterm) const {
    KORA_AMU_CONNECTION link;
    // Only a signal from outside the cone has an old input to ask. That input must still be wired
    // in the timing graph, so connecting has to precede the removal of the old cone.
    link.set(input.m_src, input.m_iterm ? infer_tdb_hookup_node(input.m_iterm, input.m_src) : nullptr);
    link.iterm = iterm;
    link.boundary_port_id = input.m_boundary_port_id;
    KORA_AMU::Get()->connect_iterm(&link, /*update_ale=*/false);
    if (m_verbose) {
        kora_msg_debug("  Connect iterm '%s' to oterm '%s'", get_port_name(iterm).c_str(),
                       KORA_DESIGN::Get()->get_name(input.m_src).c_str());
    }
    if (KORA_DESIGN::Get()->m_is_place_fixup) tweak_iterm_deltas(iterm, input.m_ic_rise, input.m_ic_fall);
}

// The timing node from which an input of the old cone hears its source. It need not be the source's own: it
// may lie at the output of its LAB, or beyond a hierarchy boundary.
TDB_NODE* KORA_SOLN::infer_tdb_hookup_node(CDB_ATOM_ITERM* old_iterm, CDB_ATOM_OTERM* source) const {
    TDB_NODE* dst_node = m_tdb_api->get_tdb_node_from_iterm(old_iterm);
    kora_require(dst_node, "dst_node");
    const TDB_EDGE* edge = m_tdb_api->get_input_ic_edge_clk_ok(dst_node);
    kora_require(edge, "edge");
    TDB_NODE* src_node = edge->get_src_node();
    kora_require(src_node, "src_node");

    const CDB_ATOM_OTERM* driver = KORA_DESIGN::get_real_driver(source);
    // A node with an output terminal must be the real driver's or belong to a hierarchical atom;
    // one without must be a cell of the driver's own atom. Anything else would hook the new input
    // to a foreign signal.
    if (const CDB_ATOM_OTERM* oterm = src_node->get_oterm()) {
        kora_require(oterm == driver || cdb_is_hierarchical(oterm->get_my_node()),
                     "src_node->get_oterm() == oterm");
    } else {
        const TDB_NETLIST_CELL* cell = src_node->get_cell();
        kora_require(cell && driver && cell->get_atom() == driver->get_my_node(),
                     "cell1 && (cell1 == cell2)");
    }
    return src_node;
}

// In a routed design the new connection is to have the delays of the old wires, whatever the estimate.
void KORA_SOLN::tweak_iterm_deltas(CDB_ATOM_ITERM* iterm, int ic_rise, int ic_fall) const {
    const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
    TDB_NODE* node = m_tdb_api->get_tdb_node_from_iterm(iterm);  // none yet in taint mode
    KORA_DELAY_HINT hint{.iterm = iterm};
    // The location call also fills the hint's first point, just as the check below fills the
    // second.
    if (!node || !source || !source->get_my_node()->get_eplace_location(&hint.x1, &hint.y1)) return;
    if (KORA_DESIGN::Get()->m_strategy == KORA_PRE_APL_BLE) return;  // new cells have no place, and no deltas
    kora_require(m_root_node->get_eplace_location(&hint.x2, &hint.y2), "ok");

    const bool is_same_place = hint.x1 == hint.x2 && hint.y1 == hint.y2;
    int rise = 0, fall = 0;
    if (is_same_place) {
        const int limit = m_tdb_api->get_max_intra_lab_delay();
        // An old delay below the intra-LAB maximum is one that a wire inside the LAB can have, so
        // it needs no correction. With a limit of 200, delays of 180 and 190 return here; 260
        // against an estimate of 100 gets a delta of 160.
        if (limit == 0 || std::max(ic_rise, ic_fall) < limit) return;
        rise = fall = m_tdb_api->get_intra_lab_delay();
    } else {
        m_tdb_api->get_fdi_delay_rf(hint, rise, fall);
    }
    // The delta is what must be added to the estimate to arrive at the old delay: 320 against 250
    // gives 70. It is negative where the old wires were faster.
    m_tdb_api->set_annotation_delta(node, ic_rise - rise, ic_fall - fall, false);
    if (is_same_place) m_tdb_api->set_annotation_delta(node, ic_rise - rise, ic_fall - fall, true);
}

// So far nothing but the new tables may read the new tables.
void KORA_SOLN::validate_resyn(const LUTS& new_luts) const {
    if (m_verbose) {
        kora_msg_debug("VALIDATE RESYN:");
        kora_msg_debug("ORIG ATOM: %s", KORA_DESIGN::get_name(m_root_node).c_str());
    }
    // The loads of this one output are what `sync_tdb_graph` hands to the new root.
    kora_require(KORA_DESIGN::single_comb_out(m_root_node), "KORA_DESIGN::single_comb_out(m_root_node)");
    for (CDB_ATOM_NODE* lut : new_luts) {
        if (m_verbose) kora_msg_debug("NEW LUT: %s", KORA_DESIGN::get_name(lut).c_str());
        kora_require(KORA_DESIGN::single_comb_out(lut), "new_oterm");
        kora_require(feeds_only(lut, new_luts), "seen.find(iterm) != seen.end()");
    }
}

// Taking the cone's place

void KORA_SOLN::sync_tdb_graph(const LUTS& new_luts) {
    KORA_AMU* amu = KORA_AMU::Get();
    CDB_ATOM_NODE* new_root = new_luts.back();
    // Read before the root leaves its LAB, as the steps below and `get_aux_labs` depend on it.
    m_lab = get_lab(m_root_node);
    if (m_lab != NO_LAB) remove_root_from_lab();
    remove_expand_nodes_from_lab();
    // The old tables have given up their slots by now, so the new ones can take the root's
    // location.
    for (CDB_ATOM_NODE* lut : new_luts) {
        if (kora_get_placement(m_root_node))
            amu->set_location(lut, m_lab, m_root_node->get_x(), m_root_node->get_y(), /*anno=*/false);
        // Only the new root may lack loads here, since it receives them in the next step.
        kora_require(lut->has_fanout() || lut == new_root,
                     "new_oterm->has_fanout(CDB_TRAVERSE::LOCAL) || (new_lut == last_lut)");
    }
    amu->move_all_loads(KORA_DESIGN::single_comb_out(m_root_node), KORA_DESIGN::single_comb_out(new_root));
    for (CDB_ATOM_NODE* lut : new_luts)
        amu->annotate_atom(lut, /*in=*/true, /*out=*/true, /*undo_only=*/false);
    amu->annotate_atom(new_root, /*in=*/false, /*out=*/true, /*undo_only=*/false);
}

// A register that was packed with the root gives up its slot too, so that it can join the new root.
void KORA_SOLN::remove_root_from_lab() const {
    KORA_AMU* amu = KORA_AMU::Get();
    CDB_ATOM_ITERM* ff_iterm = nullptr;
    // The register is looked up first, while it is still packed with the root.
    m_tdb_api->is_lut_regpacked(m_root_node, &ff_iterm, nullptr);
    amu->annotate_atom(m_root_node, /*in=*/true, /*out=*/true, /*undo_only=*/true);
    amu->break_up_slm(m_root_node, /*fix_this=*/false, /*fix_partner=*/true);
    amu->remove_atom_from_lab(m_root_node);
    if (!ff_iterm) return;
    amu->annotate_atom(ff_iterm->get_my_node(), /*in=*/true, /*out=*/true, /*undo_only=*/true);
    // The register returns to the same LAB, but with no ALE or fragment named.
    amu->add_atom_to_lab(ff_iterm->get_my_node(), m_lab, /*ale=*/-1, /*frag=*/-1);
}

// Frees the slots of exactly those tables that `commit` will delete.
void KORA_SOLN::remove_expand_nodes_from_lab() const {
    // The root counts as doomed although it still has its loads, because they are about to move.
    // From there a table is doomed when all its loads are: if B feeds A in the cone and also a
    // register outside, B stays, as `commit` will find a load on it.
    LUTS doomed{m_root_node};
    for (size_t i = 1; i < m_expand_nodes.size(); ++i) {
        if (feeds_only(m_expand_nodes[i], doomed)) doomed.push_back(m_expand_nodes[i]);
    }
    // `remove_root_from_lab` has dealt with the root already, and a table outside any LAB has no
    // slot to free.
    std::erase_if(doomed,
                  [this](CDB_ATOM_NODE* lut) { return lut == m_root_node || get_lab(lut) == NO_LAB; });

    KORA_AMU* amu = KORA_AMU::Get();
    // A pair is found by its slots, so all pairs are broken up before the first table leaves.
    for (CDB_ATOM_NODE* lut : doomed) amu->break_up_slm(lut, /*fix_this=*/false, /*fix_partner=*/true);
    for (CDB_ATOM_NODE* lut : doomed) {
        amu->annotate_atom(lut, /*in=*/true, /*out=*/false, /*undo_only=*/true);
        amu->remove_atom_from_lab(lut);
    }
}

void KORA_SOLN::get_aux_labs(const LUTS& new_luts) {
    for (const CDB_ATOM_NODE* lut : new_luts) {
        for (const CDB_ATOM_ITERM* iterm : lut->iterms()) {
            const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            // The solution's own LAB is left out because `lab_to_legalize` reports it.
            const int lab = source ? get_lab(source->get_my_node()) : NO_LAB;
            if (lab != NO_LAB && lab != m_lab && !contains(m_aux_labs, lab)) m_aux_labs.push_back(lab);
        }
    }
}
