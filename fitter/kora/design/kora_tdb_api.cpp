// Life of the timing gateway, the taint queue, and timing updates.
#include "fitter/kora/h/kora_tdb_api.h"

#include "fitter/kora/design/kora_tracker.h"
#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_anno.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"
#include "host/timing/pti.h"
#include "host/timing/tdb_delay_memory.h"

// The queue must report a deleted atom's id, but never touch its object.
class KORA_TDB_API::DELETION_OBSERVER : public AMM_CALLBACK_INTERFACE {
public:
    // The queue is held by reference, so it has to outlive the observer. Attaching here means that
    // deletions are seen from construction on.
    DELETION_OBSERVER(std::map<unsigned, CDB_ATOM_NODE*>& queue, AMM_ATOM_MOD_UTILITY* amu) : m_queue(queue) {
        amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
    }

    // The key stays and only the pointer goes null: with atoms 7 and 9 queued, deleting 7 leaves 7
    // with null and 9 as it was. update_timing_graph can then still report id 7 without reading a
    // dead object. An atom that isn't queued is ignored.
    void delete_atom_callback(CDB_ATOM_NODE* atom) override {
        const auto found = m_queue.find(atom->get_id());
        if (found != m_queue.end()) found->second = nullptr;
    }

private:
    std::map<unsigned, CDB_ATOM_NODE*>& m_queue;
};

// The order of the steps counts. The timing netlist is checked before the timer and the tracker
// are built on it, and the dont-touch scan comes after both m_tdc_incr and m_dont_touch exist,
// since it asks the one and fills the other.
KORA_TDB_API::KORA_TDB_API(CDB_ATOM_NETLIST* netlist, KORA_STRATEGY_TYPE stage)
    : m_use_tdc_taint(cfg_is_on("kora_use_tdc_taint", false)),
      m_report_fmax_per_phase(cfg_is_on("report_fmax_per_phase", false)),
      m_no_show_fmax(cfg_is_on("kora_no_show_fmax", false)),
      m_disable_incr_timing_for_taint(cfg_is_on("kora_disable_incr_timing_for_taint", false)) {
    m_tdb_netlist = tdc_get_accessories()->get_tdb_netlist();
    kora_require(m_tdb_netlist, "m_tdb_netlist");
    FITCC_ENV* env = FITAPI_FITCC::get_ptr_to_fitcc_env();
    CMP_FACADE* cmp = env->get_cmp();
    AMM_ATOM_MOD_UTILITY* amu = env->get_algorithm_independent_amu();
    m_tdc_incr = TDC_INCR::create_tdc_incr(netlist, m_tdb_netlist, cmp);
    m_anno = std::make_unique<KORA_ANNO>(stage);
    m_tracker = std::make_unique<KORA_TRACKER>(m_tdb_netlist);
    m_delay_annotator = std::make_unique<PTI_DELAY_ANNOTATOR>(cmp);

    const bool is_ble_stage = stage == KORA_POST_APL_BLE || stage == KORA_PRE_APL_BLE;
    if (m_use_tdc_taint) {
        m_slm_present = KORA_DESIGN::is_slm_present(netlist);
        m_deletion_observer = std::make_unique<DELETION_OBSERVER>(m_new_atoms, amu);
        // The graph parts a connection late, when its ends may have moved. With no model to estimate
        // it after an undo, its old delay must come back whatever the places were then.
        if (!m_anno->has_model()) m_tdb_netlist->get_memory()->ignore_places();
    } else if (is_ble_stage ||
               (cfg_is_on("kora_u2b2_all_stage", true) && !SNAPBUILD_OP::is_recompile_place_fixup_kora())) {
        // This exists only when the taint queue is off. BLE stages get it whatever
        // kora_u2b2_all_stage says; other stages need that setting and must not be a recompile
        // fixup. Its presence also decides which closing step the destructor takes.
        m_seen = std::make_unique<AMM_ATOM_ATTR_SPARSE<int>>("seen", amu);
    }
    m_dont_touch = new AMM_ATOM_ATTR_SPARSE<TIMING_DONT_TOUCH_REASON>("Timing Dont-touch", amu);
    collect_timing_dont_touch_atoms(netlist);

    if (stage == KORA_POST_APL_BLE && cfg_is_on("kora_tdb_preserve_taint", true) &&
        cmp->get_family() != DEV_FAMILY_MORPA) {
        m_tdc_incr->set_preserve_tainting(true);
    }
}

// Pending work is finished before anything is freed: either the marked atoms get their delays
// written by the host, or the queue is worked in. The second path can still use m_tdc_incr, so the
// deletes must stay last.
KORA_TDB_API::~KORA_TDB_API() {
    if (m_seen) {
        run_full_u2b2(m_seen.get());
    } else {
        update_timing_graph();
    }
    delete m_tdc_incr;
    delete m_dont_touch;
}

// Has the host write the delays of all atoms that the engine made.
void KORA_TDB_API::run_full_u2b2(AMM_ATOM_ATTR_SPARSE<int>* seen) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const bool with_ffs = cfg_is_on("kora_u2b2_ff", true);
    U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
    args.only_listed = true;
    for (const CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        int is_seen = 0;
        if (!atom->is_lcell_comb() && !(with_ffs && atom->is_ff())) continue;
        if (!seen->get(atom, &is_seen) || is_seen == 0) continue;
        args.atom_ids.insert(atom->get_id());
    }
    if (args.atom_ids.empty()) return;
    U2B2_DIRECTOR director;
    kora_msg_debug("Run full u2b2 on %d atoms", int(args.atom_ids.size()));
    director.work(design->m_chip_db_entry, args);
}

// Brings the graph in line with the queued edits: report them, put SLM data aside, rebuild, put
// the data back, then estimate delays for what was rebuilt. With an empty queue it returns at
// once, so callers can use it freely before a query.
void KORA_TDB_API::update_timing_graph() {
    if (m_new_atoms.empty()) return;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    TDC_ATOM_NETLIST_TAINT_MANAGER* taint_mgr = tdc_get_atom_netlist_taint_manager();
    // Both members are emptied before the work starts. An atom queued meanwhile lands in a fresh
    // queue for the next call and can't disturb the loops over this one.
    const std::map<unsigned, CDB_ATOM_NODE*> queue = std::exchange(m_new_atoms, {});
    const std::set<unsigned> edited = std::exchange(m_edited_atoms, {});

    std::vector<std::pair<CDB_ATOM_NODE*, std::vector<KSYM>>> slm_records;
    for (const auto& [id, atom] : queue) {
        // The queue also holds drivers that add_new_oterm put there without marking them as
        // edited, and those aren't reported. A deleted atom has a null pointer here, but its id is
        // reported all the same if it was edited.
        if (edited.contains(id)) taint_mgr->indicate_that_atom_netlist_is_modified(id);
        if (!m_slm_present || !atom || !atom->is_lcell_comb() || !design->lut_is_slm(atom)) continue;
        slm_records.emplace_back(atom, std::vector<KSYM>());
        // SLM data is collected before the rebuild and handed back right after it. The record is
        // added first so that the data goes straight into its place in the list.
        design->m_lab_mgr->take_slm_data(atom, &slm_records.back().second);
    }
    if (design->m_is_place_fixup) {
        for (const auto& [id, atom] : queue) {
            if (atom && atom->is_ff()) KORA_DESIGN::clear_pulse_width(atom);
        }
    }

    std::map<int, CDB_ATOM_NODE*> changed_registers;
    if (m_disable_incr_timing_for_taint) {
        tdc_get_accessories()->refresh();
        if (m_track_changed_flops) {
            // A copy is kept because the list is set again after the full update below. Deleted
            // atoms are taken out of it, as their pointers no longer lead anywhere: with 12 and 15
            // changed and 15 deleted, only 12 is put back.
            changed_registers = *m_tdc_incr->get_changed_registers();
            for (const auto& [id, atom] : queue) {
                if (!atom) changed_registers.erase(int(id));
            }
        }
        // Incremental timing stays off through the rebuild and the annotation, until the full
        // update below has run.
        m_tdc_incr->set_incremental_timing(false);
    }
    design->m_fitcc_env->incremental_taint_rebuild();
    kora_require(taint_mgr->tdc_reflects_atom_netlist_exactly(),
                 "taint_mgr->tdc_reflects_atom_netlist_exactly()");
    for (const auto& [atom, data] : slm_records) design->m_lab_mgr->restore_slm_data(atom, data);

    // With current annotation the whole-graph pass writes no delay, and would replace the deltas that an
    // undo needs.
    if (m_disable_incr_timing_for_taint && !m_anno->uses_current_annotation()) {
        m_anno->annotate_edge_delays();
    } else {
        for (const auto& [id, atom] : queue) {
            if (!atom) continue;
            m_anno->annotate_input_edge_delays(atom, nullptr, false);
            // Outputs are estimated only for edited atoms. A driver that was queued merely because
            // of its loads gets new input delays and no more.
            if (edited.contains(id)) m_anno->annotate_output_edge_delays(atom, nullptr, nullptr);
        }
    }
    // In the incremental case no timing is propagated here. That is left to the caller, as
    // increm_update_timing does right after this method.
    if (!m_disable_incr_timing_for_taint) return;
    m_tdc_incr->full_timing_update();
    m_tdc_incr->set_incremental_timing(true);
    if (m_track_changed_flops) m_tdc_incr->set_changed_registers(changed_registers);
}

// Queued edits go in first, so that the full pass covers them. When all edge delays are written
// anew, incremental timing is off from before the first write until the full update is done.
void KORA_TDB_API::full_update_timing(bool reannotate) {
    update_timing_graph();
    tdc_get_accessories()->refresh();
    if (reannotate) {
        m_tdc_incr->set_incremental_timing(false);
        m_anno->annotate_edge_delays();
    }
    m_tdc_incr->full_timing_update();
    if (reannotate) m_tdc_incr->set_incremental_timing(true);
}

void KORA_TDB_API::increm_update_timing() {
    update_timing_graph();
    m_tdc_incr->incremental_timing_update();
}

void KORA_TDB_API::set_preserve_tainting(bool on) {
    kora_require(!m_use_tdc_taint, "!m_use_tdc_taint");
    m_tdc_incr->set_preserve_tainting(on);
}

void KORA_TDB_API::update_clock_network() {
    m_tdc_incr->update_clock_network();
}

// Queued edits aren't worked in here; the timer is merely told whether there are none.
void KORA_TDB_API::end_history() {
    m_tdc_incr->end_history(m_new_atoms.empty());
}

// Guards const queries, which can't work the queue in themselves: the caller has to run an update
// before asking.
void KORA_TDB_API::require_no_pending_changes() const {
    kora_require(m_new_atoms.empty(), "m_new_atoms.empty()");
}

// Works in two passes: edges first yield a set of flagged node ids, then each atom is marked if
// one of its nodes is in that set or is held back by the timer.
void KORA_TDB_API::collect_timing_dont_touch_atoms(CDB_ATOM_NETLIST* netlist) {
    constexpr unsigned EDGE_IS_FLAGGED = 0x3;
    std::unordered_set<int> flagged;
    for (unsigned id = 0; id < m_tdb_netlist->get_edge_count(); ++id) {
        const TDB_EDGE* edge = m_tdb_netlist->get_edge(id);
        if (!edge) continue;
        const TDB_NODE* src = edge->get_src_node();
        const TDB_NODE* dst = edge->get_dst_node();
        if (!src || !dst) continue;
        // A flagged edge, or a dont-touch destination, holds both ends. A dont-touch source holds
        // itself, and the destination too unless it is marked for source only: for an edge from 4
        // to 9 that gives {4} with the mark and {4, 9} without.
        if ((edge->get_flags() & EDGE_IS_FLAGGED) || (dst->get_flags() & TDB_NODE_DONT_TOUCH)) {
            flagged.insert({int(src->get_id()), int(dst->get_id())});
        } else if (src->get_flags() & TDB_NODE_DONT_TOUCH) {
            flagged.insert(int(src->get_id()));
            if (!(src->get_flags() & TDB_NODE_FOR_SOURCE_ONLY)) flagged.insert(int(dst->get_id()));
        }
    }
    for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
        const TDB_NETLIST_CELL* cell = m_tdb_netlist->get_cell_from_atom_node_id(atom->get_id());
        if (!cell) continue;
        for (const unsigned node_id : cell->get_node_ids()) {
            const TIMING_DONT_TOUCH_REASON reason = is_node_dont_touch(flagged, int(node_id));
            if (reason == TIMING_DT_NONE) continue;
            // The first node with a reason settles it for the atom, so the stored reason depends
            // on node order.
            m_dont_touch->set(atom, reason);
            break;
        }
    }
}

// The order of the tests is the priority of the reasons: a flagged node that also has a max skew
// is reported as flagged.
KORA_TDB_API::TIMING_DONT_TOUCH_REASON KORA_TDB_API::is_node_dont_touch(
    const std::unordered_set<int>& flagged, int node_id) const {
    if (flagged.count(node_id)) return TIMING_DT_FLAGGED_NODE;
    TDB_NODE* node = m_tdb_netlist->get_node(node_id);
    if (m_tdc_incr->node_has_max_skew(node)) return TIMING_DT_MAX_SKEW;
    if (!m_tdc_incr->node_may_change(node)) return TIMING_DT_ENGINE_VETO;
    return TIMING_DT_NONE;
}
