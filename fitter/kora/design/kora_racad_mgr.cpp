/*
 * Switches the timing netlist between its original clock delays and the skews computed by the RTM
 * utility. Applying saves the delays on the clock edges of the keeper nodes, lets the utility
 * compute new ones and writes those; removing writes the saved ones back. In between, observers
 * keep the saved delays in step with edge edits, and the skew of single registers can be read or
 * set. Init has to come first, as the static calls do nothing without an instance, and a shared
 * flag stops a second apply or remove from taking effect.
 */
#include "fitter/kora/h/kora_racad_mgr.h"

#include <algorithm>
#include <cstdlib>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"
#include "host/timing/rtm.h"
#include "host/timing/tdc.h"

namespace {

KORA_RACAD_MGR* s_kora_racad_mgr_instance = nullptr;

KORA_TDB_4_DELAY get_edge_delays(const TDB_EDGE* edge) {
    KORA_TDB_4_DELAY delays;
    edge->get_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
    return delays;
}

// The one clock edge of a register; null when it has none.
TDB_EDGE* get_only_edge(const std::vector<TDB_EDGE*>& edges, const char* condition) {
    if (edges.empty()) return nullptr;
    kora_require(edges.size() == 1, condition);
    return edges[0];
}

}  // namespace

bool KORA_RACAD_MGR::s_racad_is_enabled = false;

void KORA_RACAD_MGR::Init(KORA_STRATEGY_TYPE) {
    if (!s_kora_racad_mgr_instance) s_kora_racad_mgr_instance = new KORA_RACAD_MGR;
}

void KORA_RACAD_MGR::Delete() {
    delete s_kora_racad_mgr_instance;
    s_kora_racad_mgr_instance = nullptr;
}

// Takes the existing RTM utility out of service for the lifetime of this object and remembers that
// there was one. The destructor creates it again. If there was none, applying and removing leave
// the delays alone.
KORA_RACAD_MGR::KORA_RACAD_MGR()
    : m_disengage_incremental(cfg_is_on("kora_racad_disengage_incremental", false)),
      m_debug(cfg_is_on("kora_racad_debug", false)) {
    TDC_ACCESSORIES* tdc = tdc_get_accessories();
    m_had_rtm_utility = tdc->get_rtm_utility() != nullptr;
    m_tdb_netlist = tdc->get_tdb_netlist();
    kora_require(m_tdb_netlist, "m_tdb_netlist");
    if (m_had_rtm_utility) tdc->discard_rtm_utility();
}

KORA_RACAD_MGR::~KORA_RACAD_MGR() {
    if (m_had_rtm_utility) tdc_get_accessories()->create_rtm_utility();
}

// A repeated call must not get through: it would save the computed skews as if they were the
// original ones.
void KORA_RACAD_MGR::apply_racad(bool prepare) {
    if (s_racad_is_enabled || !s_kora_racad_mgr_instance) return;
    s_kora_racad_mgr_instance->apply_racad_skews(prepare);
    s_racad_is_enabled = true;
}

void KORA_RACAD_MGR::remove_racad() {
    if (!s_racad_is_enabled || !s_kora_racad_mgr_instance) return;
    s_kora_racad_mgr_instance->remove_racad_skews();
    s_racad_is_enabled = false;
}

void KORA_RACAD_MGR::apply_racad_skews(bool prepare) {
    if (!m_had_rtm_utility) return;
    TDC_ACCESSORIES* tdc = tdc_get_accessories();
    KORA_TDB_API* tdb_api = KORA_DESIGN::Get()->m_tdb_api;
    // The utility exists only within this method, between its creation and the discard below.
    kora_require(!tdc->get_rtm_utility(), "!tdc->get_rtm_utility()");
    tdb_api->update_timing_graph();  // registers that are still queued have clock edges to save, too
    // Attached before the delays are saved, so that no edge deletion can slip in between and leave
    // a stale id in the map.
    attach_or_detach_tdb_observers(true);
    save_clock_skews(m_orig_clock_skews, "orig");
    tdb_api->full_update_timing(false);
    enable_incr_timing(false);

    tdc->create_rtm_utility();
    RTM_UTILITY* rtm_utility = tdc->get_rtm_utility();
    kora_require(rtm_utility, "rtm_utility");
    if (prepare) rtm_utility->prepare();
    rtm_utility->compute_skews();
    SKEWS racad_skews;
    // Copied while the utility still exists. Whatever finish and the discard leave on the edges,
    // the restore below puts these values there.
    save_clock_skews(racad_skews, "racad");
    rtm_utility->finish(true, 0);
    tdc->discard_rtm_utility();

    restore_clock_skews(racad_skews, "racad");
    enable_incr_timing(true);
    if (m_debug) tdb_api->show_fmax_crit_path("After apply RACAD");
}

// Undoes apply_racad_skews. The observers stay attached until the delays are restored, because
// restoring requires that every saved id still has its edge. The map is emptied at the end so that
// the next apply starts afresh.
void KORA_RACAD_MGR::remove_racad_skews() {
    if (!m_had_rtm_utility) return;
    enable_incr_timing(false);
    restore_clock_skews(m_orig_clock_skews, "orig");
    enable_incr_timing(true);
    attach_or_detach_tdb_observers(false);
    m_orig_clock_skews.clear();
    if (m_debug) KORA_DESIGN::Get()->m_tdb_api->show_fmax_crit_path("After remove RACAD");
}

void KORA_RACAD_MGR::save_clock_skews(SKEWS& skews, const char*) {
    m_tdb_netlist->for_each_node([&](const TDB_NODE& node) {
        // Clock edges are looked up through the keeper nodes they lead to; other nodes have
        // nothing to save.
        if (!node.is_keeper()) return;
        for (TDB_EDGE_ITER i = node.begin_clock_edges(); i; ++i)
            skews[int((*i)->get_id())] = get_edge_delays(*i);
    });
}

// Writes the saved delays to their edges and updates the timing once at the end, not per edge.
// Edges that already have the right delays are skipped and not counted, but the update runs even
// if none changed.
void KORA_RACAD_MGR::restore_clock_skews(const SKEWS& skews, const char* label) {
    int count = 0;
    for (const auto& [id, delays] : skews) {
        TDB_EDGE* edge = m_tdb_netlist->get_edge(id);
        kora_require(edge, "edge");
        if (get_edge_delays(edge) == delays) continue;
        set_edge_delays(edge, delays);
        ++count;
    }
    kora_msg_debug("Set %d %s clock skews", count, label);
    KORA_DESIGN::Get()->m_tdb_api->full_update_timing(false);
}

void KORA_RACAD_MGR::attach_or_detach_tdb_observers(bool attach) {
    for (const TDB_CALLBACK_TYPE type : {TDB_CALLBACK_EDGE_DELETE, TDB_CALLBACK_DEPRECATED_EDGE_DELETE,
                                         TDB_CALLBACK_EDGE_MARKED_AS_DUPLICATE}) {
        m_tdb_netlist->attach_or_detach_observer(type, this, attach);
    }
}

// Has an effect only if kora_racad_disengage_incremental is on; otherwise incremental timing keeps
// its state throughout.
void KORA_RACAD_MGR::enable_incr_timing(bool on) {
    if (m_disengage_incremental) KORA_DESIGN::Get()->m_tdb_api->m_tdc_incr->set_incremental_timing(on);
}

// Saved delays follow the edits made meanwhile: a deleted edge is forgotten, and a copied one gets
// those of the edge that it copies.

void KORA_RACAD_MGR::tdb_callback_deprecated_edge_delete(TDB_EDGE* edge) {
    m_orig_clock_skews.erase(int(edge->get_id()));
}

void KORA_RACAD_MGR::tdb_callback_edge_delete(TDB_EDGE* edge, TDB_NETLIST*) {
    tdb_callback_deprecated_edge_delete(edge);
}

void KORA_RACAD_MGR::tdb_callback_edge_was_marked_as_duplicate(const TDB_EDGE* existing, TDB_EDGE* target) {
    const TDB_NODE* keeper = existing->get_dst_node();
    // Delays are saved for clock edges into keepers only, so a copy of another kind of edge has
    // nothing to take over.
    if (!keeper || !keeper->is_keeper()) return;
    if (existing->deprecated_get_edge_fanin_type() != TDB_EDGE_FANIN_TYPE_CLOCK) return;
    kora_require(target->get_dst_node()->is_keeper(), "target_edge->get_dst_node()->is_keeper()");
    kora_require(target->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK,
                 "target_edge->deprecated_get_edge_fanin_type() == TDB_EDGE_FANIN_TYPE_CLOCK");
    copy_saved_delays(existing, target);
}

void KORA_RACAD_MGR::copy_saved_delays(const TDB_EDGE* from, const TDB_EDGE* to) {
    const auto saved = m_orig_clock_skews.find(int(from->get_id()));
    // If the source edge has no saved delays, the target's entry is left as it is.
    if (saved != m_orig_clock_skews.end()) m_orig_clock_skews[int(to->get_id())] = saved->second;
}

// Reduces four delays to one number, the one farthest from zero. Delays of 120, 100, 110 and 90
// give 120, and -30, -50, -40 and -45 give -50.
int KORA_RACAD_MGR::get_clock_skew_delay(KORA_TDB_4_DELAY delays) const {
    const auto [smallest, largest] =
        std::minmax({delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall});
    // With both signs present there is no common direction, and the skew counts as zero: 20 and
    // -10 among the four give 0.
    if (largest > 0 && smallest < 0) return 0;
    return std::abs(largest) > std::abs(smallest) ? largest : smallest;
}

// Appends to out without clearing it. A register that has no cell in the timing netlist adds
// nothing, which callers see as having no clock edge.
void KORA_RACAD_MGR::get_clock_edge(CDB_ATOM_NODE* flop, std::vector<TDB_EDGE*>& out) {
    const TDB_NETLIST_CELL* cell = m_tdb_netlist->get_cell_from_atom_node_id(flop->get_id());
    if (!cell) return;
    for (const unsigned node_id : cell->get_node_ids()) {
        const TDB_NODE* node = m_tdb_netlist->get_node(node_id);
        if (!node || !node->is_keeper()) continue;
        for (TDB_EDGE_ITER i = node->begin_clock_edges(); i; ++i) out.push_back(*i);
    }
}

void KORA_RACAD_MGR::set_edge_delays(TDB_EDGE* edge, const KORA_TDB_4_DELAY& delays) {
    edge->set_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
}

// Zero while the skews are not applied, even if the clock edge has a delay of its own at that
// time.
int KORA_RACAD_MGR::get_flop_racad_skew(CDB_ATOM_NODE* flop) {
    if (!s_racad_is_enabled || !s_kora_racad_mgr_instance) return 0;
    return s_kora_racad_mgr_instance->get_flop_skew(flop);
}

void KORA_RACAD_MGR::show_flop_racad_skew(CDB_ATOM_NODE* flop) {
    if (s_kora_racad_mgr_instance) s_kora_racad_mgr_instance->show_flop_skew(flop);
}

void KORA_RACAD_MGR::set_flop_racad_skew(CDB_ATOM_NODE* flop, int skew, CDB_ATOM_NODE* reference) {
    if (s_racad_is_enabled && s_kora_racad_mgr_instance) {
        s_kora_racad_mgr_instance->set_flop_skew(flop, skew, reference);
    }
}

int KORA_RACAD_MGR::get_flop_skew(CDB_ATOM_NODE* flop) {
    kora_require(flop->is_ff(), "flop->is_ff()");
    std::vector<TDB_EDGE*> clk_edges;
    get_clock_edge(flop, clk_edges);
    const TDB_EDGE* edge = get_only_edge(clk_edges, "clk_edges.size() == 1");
    return edge ? get_clock_skew_delay(get_edge_delays(edge)) : 0;
}

void KORA_RACAD_MGR::show_flop_skew(CDB_ATOM_NODE* flop) {
    kora_require(flop->is_ff(), "flop->is_ff()");
    std::vector<TDB_EDGE*> clk_edges;
    get_clock_edge(flop, clk_edges);
    // Lists each clock edge, so unlike get_flop_skew it accepts a register with several. It prints
    // the max_rise delay, not the combined value.
    for (const TDB_EDGE* edge : clk_edges) {
        kora_msg_debug("Clock %s: skew %d", edge->get_src_node()->get_string_name(0).c_str(),
                       get_edge_delays(edge).max_rise);
    }
}

// Gives the register's clock edge the same skew in all four delays. The saved original delays are
// not touched by this, so removing the skews later still brings back the old values.
void KORA_RACAD_MGR::set_flop_skew(CDB_ATOM_NODE* flop, int skew, CDB_ATOM_NODE* reference) {
    kora_require(flop->is_ff(), "flop->is_ff()");
    std::vector<TDB_EDGE*> clk_edges;
    get_clock_edge(flop, clk_edges);
    TDB_EDGE* edge = get_only_edge(clk_edges, "clk_edges.size() == 1");
    if (!edge) return;
    set_edge_delays(edge, {skew, skew, skew, skew});
    if (!reference) return;
    kora_require(reference->is_ff(), "flop->is_ff()");
    std::vector<TDB_EDGE*> org_clk_edges;
    get_clock_edge(reference, org_clk_edges);
    const TDB_EDGE* org_edge = get_only_edge(org_clk_edges, "org_clk_edges.size() == 1");
    // The register also takes over the reference's saved delays. A new register whose edge is not
    // in the map would otherwise keep its skew after remove_racad.
    if (org_edge) copy_saved_delays(org_edge, edge);
}
