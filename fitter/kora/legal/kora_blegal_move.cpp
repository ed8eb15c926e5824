// Moving atoms to other LABs.
#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_loc_eval.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// The LABs of the best locations that the evaluator has recorded, best first.
std::vector<int> get_best_labs(KORA_LOC_EVAL& eval, int max_count) {
    std::vector<KORA_LOC_SOLN>& locs = eval.m_best;
    const auto end = locs.begin() + std::clamp(max_count, 0, int(locs.size()));
    std::partial_sort(locs.begin(), end, locs.end());
    std::vector<int> labs;
    for (auto loc = locs.begin(); loc != end; ++loc) labs.push_back(loc->lab);
    return labs;
}

}  // namespace

// Realises one bump group: the record takes its room, and its atoms go to other LABs.
bool KORA_BLEGAL::move_group(const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec,
                             const KORA_BUMP_GROUP& group, int lab, int depth, bool* stop) {
    const int size = int(group.atoms.size());
    show("Try bump group %d with %d elements", group.index, size);
    KORA_SLOTS packed;
    if (!legal_after_bump(lab, slots, rec, group, &packed, stop)) {
        show("Cluster %d still illegal after bumping these elements.", lab);
        return false;
    }
    KORA_TRIAL trial;
    if (!implement_slots(lab, packed, m_pack_roll, /*check=*/true)) return false;

    const auto move_alone = [&](const KORA_BUMP_PAIR& bumped) {
        return move_one({bumped.atom, nullptr, group.margin}, depth, "bump");
    };
    const bool ok = rec.partner ? move_one(group.as_record(), depth, "bump")
                                : std::ranges::all_of(group.atoms, move_alone);
    if (ok) trial.keep();
    if (m_verbosity != 0) {
        kora_msg_debug("  Bump %s (group %d with %d elements)", ok ? "succeeded" : "failed", group.index,
                       size);
    }
    return ok;
}

// Into the best other LAB that takes the record within the timing rule.
bool KORA_BLEGAL::move_one(const KORA_ATOM_MARGIN& rec, int depth, const char* what) {
    const int id = rec.atom->get_id();
    m_tdb->update_timing_graph();
    CDB_ATOM_OTERM* oterm = m_tdb->get_critical_oterm(rec.atom, nullptr, *m_base_wns_map);
    // A cell of a carry chain is nowhere of use but between its neighbours.
    if (!oterm || m_design->is_lcell_part_of_a_chain(rec.atom)) return false;
    show("Try %s for atom %d", what, id);
    for (const int lab : get_target_labs(rec, oterm)) {
        if (!move_to_target(lab, rec, depth - 1)) continue;
        show("Bump for atom %d succeeded, new cluster %d", id, lab);
        return true;
    }
    show("Bump for atom %d failed", id);
    return false;
}

// The best of the LABs where the record is not expected to become worse than the worst path.
std::vector<int> KORA_BLEGAL::get_target_labs(const KORA_ATOM_MARGIN& rec, CDB_ATOM_OTERM* oterm) const {
    KORA_LOC_EVAL eval(oterm, *m_base_wns_map, /*no_dup=*/true, /*verbose=*/false);
    eval.set_orig_margin(-1);
    eval.want_only_best(m_max_moves);
    if (rec.partner) {
        CDB_ATOM_OTERM* lut_oterm = nullptr;
        CDB_ATOM_ITERM* data = nullptr;
        kora_require(m_tdb->is_ff_regpacked(rec.atom, &lut_oterm, &data), "ret");
        kora_require(lut_oterm->get_my_node() == rec.partner, "lut_oterm->get_my_node() == atom2");
        eval.eval_regpack(lut_oterm, data, &m_skip_labs);
    } else {
        eval.eval_locs(nullptr, nullptr, KORA_MOVE_OR_DUP, &m_skip_labs);
    }
    return get_best_labs(eval, m_max_moves);
}

bool KORA_BLEGAL::move_to_target(int lab, const KORA_ATOM_MARGIN& rec, int depth) {
    KORA_TRIAL trial;
    move_without_slot(rec.atom, lab);
    if (rec.partner) move_without_slot(rec.partner, lab);
    if (!check_timing() || !bump_legalize_recur(lab, rec, depth, /*top=*/false)) return false;
    trial.keep();
    return true;
}

// Moves half ALEs out, least critical first, until the LAB is legal.
bool KORA_BLEGAL::recover_orig_lab(int lab) {
    KORA_TRIAL trial;
    for (const KORA_BUMP_GROUP& group : get_bump_candidates2(m_lab_mgr->get_lab_slots(lab))) {
        if (!move_one(group.as_record(), /*depth=*/1, "bump") || !m_design->check_legal(lab, /*verbosity=*/0))
            continue;
        trial.keep();
        return true;
    }
    return false;
}

bool KORA_BLEGAL::try_pack(int lab, CDB_ATOM_NODE* atom) {
    KORA_SLOTS packed;
    bool stop = false;
    return m_packer.pack3(lab, m_lab_mgr->get_lab_slots(lab), atom, nullptr, &packed, &stop) &&
           implement_slots(lab, packed, /*roll=*/false, /*check=*/false);
}

bool KORA_BLEGAL::improve_loc(CDB_ATOM_NODE* ff, int cur_lab, const TDC_WNS_MAP& map, int cur_margin) {
    CDB_ATOM_OTERM* oterm = ff->get_output_term_by_type(DB_REG_OUT);
    if (m_max_improve_loc < 1 || !oterm) return false;
    KORA_LOC_EVAL eval(oterm, map, /*no_dup=*/true, /*verbose=*/false);
    eval.want_only_best(m_max_improve_loc);
    const KORA_LOC_EVAL::SKIP_LABS own_lab = {{cur_lab, 1}};
    eval.eval_locs(nullptr, nullptr, KORA_MOVE_OR_DUP, &own_lab);

    KORA_TRIAL trial;
    for (const int lab : get_best_labs(eval, m_max_improve_loc)) {
        move_without_slot(ff, lab);
        const int margin = get_margin(ff, map);
        if (margin <= cur_margin) continue;
        trial.go_back();
        if (!move_into_free_slot(lab, ff)) continue;
        trial.keep();
        kora_msg_debug("ImproveLoc succeeded: margin = %d", margin);
        return true;
    }
    trial.drop();
    kora_msg_debug("ImproveLoc failed: margin = %d", get_margin(ff, map));
    return false;
}

// The LAB whose slot the register leaves gets its signal from outside then, and must bear that.
bool KORA_BLEGAL::move_into_free_slot(int lab, CDB_ATOM_NODE* ff) {
    int old_ale = -1;
    const int old_lab = m_lab_mgr->get_atom_lab(ff, &old_ale, nullptr);
    const bool must_stay_legal = old_ale != -1 && m_design->check_legal(old_lab, /*verbosity=*/0);
    KORA_TRIAL trial;
    if (!try_pack(lab, ff) || (must_stay_legal && !m_design->check_legal(old_lab, /*verbosity=*/0)))
        return false;
    trial.keep();
    return true;
}
