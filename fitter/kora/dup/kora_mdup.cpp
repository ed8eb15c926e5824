/*
 * Proposes, for one driver on a critical path, a better place for it, a copy of it nearer to some
 * of its loads, or both. visit_driver() rejects drivers that must stay and builds a KORA_LOC_EVAL;
 * generate_solutions() then gets that same object back and runs the searches on it. A copy is
 * searched for first, as the later search for a register and LUT packed together discards earlier
 * results. The loads for the copy are chosen by distance from the critical one and widened to
 * whole hierarchy pins.
 */
#include "fitter/kora/h/kora_mdup.h"

#include <algorithm>
#include <unordered_set>

#include "fitter/kora/dup/kora_dup_soln.h"
#include "fitter/kora/dup/kora_move_soln.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

KORA_MDUP::KORA_MDUP(int mode, bool verbose)
    : m_dup_dist_threshold(cfg_get_int_value("kora_dup_dist_threshold", 0)),
      m_design(KORA_DESIGN::Get()),
      m_tdb(m_design->m_tdb_api),
      m_mode(mode),
      m_verbose(verbose),
      m_move_half_ale(cfg_is_on("kora_move_half_ale", true)),
      m_check_partner(cfg_is_on("kora_half_ale_check_partner", false)),
      m_move_endpoint(cfg_is_on("kora_dup_move_endpoint", true)),
      m_endpoint_offset(cfg_get_int_value("kora_endpoint_offset", 0)),
      m_endpoint_max_tie(cfg_get_int_value("kora_endpoint_max_tie", 10)),
      m_disable_reg_dup(cfg_is_on("kora_disable_reg_dup", false)),
      m_allow_slm(cfg_is_on("kora_mdup_allow_slm", true)),
      m_disable_flop_dup(cfg_is_on("kora_disable_flop_dup", false)) {}

std::unique_ptr<KORA_APPLY_DRIVER> KORA_MDUP::visit_driver(KORA_APPLY* apply, CDB_ATOM_OTERM* oterm,
                                                           CDB_ATOM_ITERM* crit) {
    if (!crit) return nullptr;  // a pass without critical inputs gives no direction
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    // The critical input may sit on the driver's own atom, which is then the end of the path. Such
    // an atom is only moved: a copy would leave the late input where it is.
    const bool is_endpoint = crit->get_my_node() == atom;
    if ((is_endpoint && !m_move_endpoint) || !ok_dup(oterm, crit)) return nullptr;
    const bool no_dup = m_mode == KORA_MOVE_ONLY || is_endpoint || !may_copy(oterm);
    return std::make_unique<KORA_LOC_EVAL>(oterm, apply->m_wns_map, no_dup, m_verbose);
}

void KORA_MDUP::generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) {
    // The cast holds because visit_driver() creates nothing but KORA_LOC_EVAL objects.
    KORA_LOC_EVAL& eval = static_cast<KORA_LOC_EVAL&>(*driver);
    CDB_ATOM_OTERM* oterm = driver->m_oterm;
    CDB_ATOM_ITERM* crit = driver->m_iterm;
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    if (m_disable_flop_dup && atom->is_ff()) return;
    if (crit->get_my_node() == atom && !ok_endpoint(apply, crit)) return;
    if (m_verbose) show_driver(atom);
    // Both settings change how places are scored, so they must come before any search.
    if (m_tweak_inputs) eval.tweak_input_margins();
    if (m_no_high_fanout) eval.score_all_fanout();

    LOADS dup_loads, local_loads;
    if (eval.wants_dup()) get_dup_loads(oterm, crit, dup_loads, local_loads, apply->m_wns_map);
    // Also comes before the search, because note() uses the count to decide how many margins to
    // keep.
    eval.want_only_best(1);
    const PARTNER partner = get_partner(atom);
    // The search for a pair drops all that this one finds, so with a partner it only serves the copy.
    if (!partner.oterm || !dup_loads.empty()) eval.eval_locs(crit, &dup_loads, m_mode, nullptr);
    std::unique_ptr<KORA_APPLY_SOLN> dup;
    // Built before the pair search, which clears the list that loc points into. Without local
    // loads there is nothing to connect to the copy, and the solution is dropped.
    if (const KORA_LOC_SOLN* loc = eval.find_best(/*dup=*/true); loc && !local_loads.empty()) {
        dup = std::make_unique<KORA_DUP_SOLN>(oterm, local_loads, *loc, eval, m_verbose, m_rdup);
    }

    // The two calls differ in which half is the driver: here the register, with the LUT as
    // partner, and below the other way round.
    if (partner.oterm && atom->is_ff()) {
        eval.eval_regpack(partner.oterm, partner.link, nullptr);
    } else if (partner.oterm) {
        eval.eval_regpack2(partner.oterm, partner.link, nullptr);
    }
    // With a partner this is the best place for the pair, otherwise for the driver alone. The
    // partner's null output then tells KORA_MOVE_SOLN that nothing moves along.
    if (const KORA_LOC_SOLN* loc = eval.find_best(/*dup=*/false)) {
        out.push_back(std::make_unique<KORA_MOVE_SOLN>(oterm, partner.oterm, *loc, eval, m_verbose));
    }
    if (dup) out.push_back(std::move(dup));
}

bool KORA_MDUP::ok_dup(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) const {
    return ok_dup_src(oterm) && ok_dup_dst(iterm);
}

// These conditions hold for moves as well as for copies. What concerns copies alone is tested in
// may_copy(), whose refusal still leaves the move open.
bool KORA_MDUP::ok_dup_src(CDB_ATOM_OTERM* oterm) const {
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    if (!KORA_DESIGN::is_duplicable_oterm(oterm) || !atom->is_ble() || !kora_get_placement(atom))
        return false;
    if (KORA_DESIGN::is_tepa_reg(atom) || KORA_DESIGN::is_bypass_reg(atom)) return false;
    if (KORA_DESIGN::has_tepa_edge(atom) || KORA_DESIGN::has_bypass_edge(atom)) return false;
    if (m_design->is_lcell_part_of_a_chain(atom)) return false;
    if (KORA_DESIGN::drives_oe_of_io(oterm) || m_design->drives_routing_choke_point(oterm)) return false;
    // The graph is tested only for a LUT, since only there are input and output margins added up.
    if ((atom->is_lcell_comb() && !check_tdb_graph(atom)) || m_tdb->is_clock_path(atom)) return false;
    if (!m_move_half_ale && m_tdb->is_atom_regpacked(atom)) return false;
    if (!m_allow_slm && m_design->lut_is_slm(atom)) return false;
    return m_design->lab_is_modifiable(atom) && m_design->ok_move(atom);
}

bool KORA_MDUP::ok_dup_dst(CDB_ATOM_ITERM* iterm) const {
    // The load must be placed, because its position is what the search aims at.
    if (KORA_DESIGN::is_global_signal(iterm) || !kora_get_placement(iterm->get_my_node())) return false;
    if (!m_move_half_ale && m_tdb->is_regpack_connection(iterm, /*allow_chain=*/false)) return false;
    TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(iterm);
    // A load without a timing node has no margin to improve, and one in the clock network is left
    // alone.
    return node && !m_tdb->is_node_in_clock_network(node);
}

// The margins of a LUT can be predicted only where each input leads to one output.
bool KORA_MDUP::check_tdb_graph(CDB_ATOM_NODE* lut) const {
    return std::ranges::none_of(lut->iterms(), [this](CDB_ATOM_ITERM* iterm) {
        const TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(iterm);
        // True once an input has a second outgoing edge. Inputs with one edge or none pass.
        return node && node->begin_fanout() && ++node->begin_fanout();
    });
}

bool KORA_MDUP::may_copy(CDB_ATOM_OTERM* oterm) const {
    CDB_ATOM_NODE* atom = oterm->get_my_node();
    // m_disable_reg_dup only stops copies of registers; they can still be moved.
    // m_disable_flop_dup, tested in generate_solutions(), stops both.
    if (!m_design->can_duplicate(oterm) || (m_disable_reg_dup && atom->is_ff())) return false;
    return m_ignore_dont_touch ||
           !m_design->is_atom_dont_touch(atom, AMM_OP_MOVE, /*slm_is_dont_touch=*/true, nullptr);
}

// Moving the end of a path is of no use while many other loads of its source are as late, or one that was
// tried already.
bool KORA_MDUP::ok_endpoint(KORA_APPLY* apply, CDB_ATOM_ITERM* crit) const {
    if (m_endpoint_max_tie == -1) return true;
    TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(crit);
    const TDB_EDGE* edge = node ? m_tdb->get_input_ic_edge(node) : nullptr;
    if (!edge) return false;
    // Added in long long, as the margin can be INT_MAX. With a margin of -200 and an offset of 20,
    // loads at -180 or below count as equally late.
    const long long threshold = (long long)m_tdb->get_min_margin(crit, apply->m_wns_map) + m_endpoint_offset;
    // The critical input counts as the first tie. With a maximum of 10, nine others are accepted
    // and the tenth refuses the move.
    int ties = 1;
    for (TDB_EDGE_ITER i = edge->get_src_node()->begin_fanout(); i; ++i) {
        TDB_NODE* load = (*i)->get_dst_node();
        if (!load || load == node || !load->get_iterm()) continue;
        if (m_tdb->get_node_min_margin(load, apply->m_wns_map, /*update=*/true) > threshold) continue;
        // A single tie is enough to refuse when its atom is marked, whatever the count.
        if (++ties > m_endpoint_max_tie || apply->is_marked(load->get_iterm()->get_my_node())) return false;
    }
    return true;
}

// False when the other register of the half ALE hangs on the same signal, and would be left behind.
bool KORA_MDUP::ok_half_ale(CDB_ATOM_ITERM* data) const {
    // Without m_check_partner there is no other register to look at, and the answer is true.
    const CDB_ATOM_NODE* other = m_check_partner ? m_design->get_partner_ff(data->get_my_node()) : nullptr;
    const CDB_ATOM_ITERM* input = other ? other->get_input_term_by_type(data->get_port_type()) : nullptr;
    return !input || input->get_source(CDB_TRAVERSE::FLAT) != data->get_source(CDB_TRAVERSE::FLAT);
}

KORA_MDUP::PARTNER KORA_MDUP::get_partner(CDB_ATOM_NODE* atom) const {
    // A pair is only ever moved, so a run for copies alone needs no partner.
    if (!m_move_half_ale || m_mode == KORA_DUP_ONLY) return {};
    PARTNER partner;
    // The atom is tried first as the register of a pair, then as its LUT. Either call fills in the
    // partner's output and the link between the two.
    const bool is_packed = m_tdb->is_ff_regpacked(atom, &partner.oterm, &partner.link) ||
                           m_tdb->is_lut_regpacked(atom, &partner.link, &partner.oterm);
    // The partner must pass the same tests as the driver, with the link as its load. If it fails,
    // the driver is tried by itself.
    return is_packed && ok_dup(partner.oterm, partner.link) && ok_half_ale(partner.link) ? partner
                                                                                         : PARTNER();
}

void KORA_MDUP::get_dup_loads(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* crit, LOADS& dup_loads,
                              LOADS& local_loads, const TDC_WNS_MAP& map) const {
    int crit_x = -1, crit_y = -1;
    // Without a position for the critical load both lists stay empty, and only a move remains
    // possible.
    if (!m_design->get_iterm_location(crit, &crit_x, &crit_y)) return;
    size_t num_constrained = 0;
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
        if (KORA_DESIGN::is_global_signal(load)) break;
        int x = -1, y = -1;
        // The same loads drop out here as in KORA_LOC_EVAL::get_fanout_edges(), so the count below
        // is comparable with the number of edges there.
        if (!m_design->get_iterm_location(load, &x, &y) || m_tdb->get_min_margin(load, map) == INT_MAX)
            continue;
        ++num_constrained;
        // Distance is counted in columns plus rows. From a critical load at (10,4) to a load at
        // (12,5) it is 3. With the default threshold of 0 only loads at the very same position
        // qualify.
        const bool is_near = std::abs(x - crit_x) + std::abs(y - crit_y) <= m_dup_dist_threshold;
        if (is_near && may_go_to_copy(load)) dup_loads.push_back(load);
    }
    // The comparison is with the constrained loads only. Loads without a margin do not make it a
    // split, since leaving them behind gains nothing.
    if (dup_loads.size() == num_constrained) dup_loads.clear();  // that would be a move
    get_local_dup_loads(oterm, dup_loads, local_loads);
}

bool KORA_MDUP::may_go_to_copy(CDB_ATOM_ITERM* load) const {
    // With m_rdup set, loads that are no BLE may go to the copy too. Packed connections and
    // boundary ports stay with the original in either case.
    return (m_rdup || load->get_my_node()->is_ble()) &&
           !m_tdb->is_regpack_connection(load, /*allow_chain=*/false) &&
           m_design->get_boundary_port_id(load) == -1;
}

// A pin of a hierarchy boundary goes to the copy as a whole, so all loads behind it become the copy's.
void KORA_MDUP::get_local_dup_loads(CDB_ATOM_OTERM* oterm, LOADS& dup_loads, LOADS& local_loads) const {
    // Splits the chosen loads by what drives them directly. Those with this output as their local
    // source can be connected to the copy as they are; the others are reached only through a
    // hierarchy pin.
    std::unordered_set<const CDB_ATOM_ITERM*> far_loads;
    for (CDB_ATOM_ITERM* load : dup_loads) {
        if (load->get_source(CDB_TRAVERSE::LOCAL) == oterm) {
            local_loads.push_back(load);
        } else {
            far_loads.insert(load);
        }
    }
    if (far_loads.empty()) return;

    const auto is_far = [&](const CDB_ATOM_ITERM* load) { return far_loads.contains(load); };
    for (CDB_ATOM_ITERM* pin : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
        if (!cdb_is_hierarchical(pin->get_my_node())) continue;
        LOADS behind;
        KORA_DESIGN::get_rightside_loads(pin, behind);
        // A pin with no chosen load behind it stays with the original.
        if (std::ranges::none_of(behind, is_far)) continue;
        kora_msg_debug("KHD Boundary has %d rightside loads (is_dup)", int(behind.size()));
        // The pin is listed once, however many chosen loads lie behind it, because connecting it
        // takes them all along.
        local_loads.push_back(pin);
        for (CDB_ATOM_ITERM* load : behind) {
            if (is_far(load)) continue;
            kora_msg_debug("KHD Promote %s", m_design->get_name(load).c_str());
            // Added so that the search scores these loads as the copy's too. If the list grows to
            // cover all scored loads, choose_kinds() gives up the copy.
            dup_loads.push_back(load);
        }
    }
}

void KORA_MDUP::show_driver(CDB_ATOM_NODE* atom) const {
    int x = -1, y = -1;
    atom->get_eplace_location(&x, &y);
    kora_msg_debug("DUP: src_id: %d  loc: [%d,%d] cl: %d  %s", atom->get_id(), x, y,
                   m_design->GetAtomClusterID(atom, nullptr, nullptr), KORA_DESIGN::get_name(atom).c_str());
}
