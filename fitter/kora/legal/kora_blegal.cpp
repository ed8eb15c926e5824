// The legaliser's two passes and the timing rule that holds in them.
#include "fitter/kora/h/kora_blegal.h"

#include <climits>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"
#include "fitter/kora/legal/kora_lab_question.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// Finds places for the atoms that a change has left in a LAB without a slot, in two passes. The
// strict pass holds timing to its state on entry and collects the records that it could not place.
// If the caller gave an earlier timing map, the relaxed pass retries just those against that map,
// and may also move them out to other LABs. One trial spans both passes, so a failure undoes them
// together. The base that check_timing compares with is kept in members, so init_timing, and later
// relax_timing, must run before any placing.
const bool s_recover_orig = cfg_is_on("kora_legal_recover_orig", false);
const bool s_pack_roll = cfg_is_on("kora_legal_pack_roll", true);
const int s_max_improve_loc = cfg_get_int_value("kora_rtm_max_improve_loc", 5);
const bool s_multi_sort_by_margin = cfg_is_on("kora_multi_sort_by_margin", true);
const int s_multi_pre_update = cfg_get_int_value("kora_multi_pre_update", 1);
const bool s_check_ff_feasible = cfg_is_on("kora_legal_check_ff_feasible", true);

// The values of m_multi_pre_update that have an effect; with any other, legalize_multi starts
// without an update.
enum { PRE_UPDATE_GRAPH = 1, PRE_UPDATE_TIMING = 2 };

// The most critical LAB comes first.
struct KORA_LAB_MARGIN {
    int lab;
    int margin;

    // The LAB number breaks ties, so that the order is the same in every run: margin -50 in LAB 7
    // precedes margin 20 in LAB 3, which precedes margin 20 in LAB 7.
    bool operator<(const KORA_LAB_MARGIN& other) const {
        return std::pair(margin, lab) < std::pair(other.margin, other.lab);
    }
};

const char* get_outcome(bool ok) {
    return ok ? "succeeded" : "failed";
}

}  // namespace

// Smallest margin first; equal margins go by atom id and not by address, which could differ
// between runs.
bool KORA_BLEGAL::KORA_ATOM_MARGIN::operator<(const KORA_ATOM_MARGIN& other) const {
    return std::pair(margin, atom->get_id()) < std::pair(other.margin, other.atom->get_id());
}

// The list of atoms not to bump is optional, and get_bump tests it for null. Adding m_half_ale to
// a slot in the first half of an ALE gives the same position in the second.
KORA_BLEGAL::KORA_BLEGAL(AMM_ATOM_ATTR_SPARSE<int>* no_bump)
    : m_design(KORA_DESIGN::Get()),
      m_tdb(m_design->m_tdb_api),
      m_lab_mgr(m_design->m_lab_mgr),
      m_no_bump(no_bump),
      m_recover_orig(s_recover_orig),
      m_pack_roll(s_pack_roll),
      m_max_improve_loc(s_max_improve_loc),
      m_multi_sort_by_margin(s_multi_sort_by_margin),
      m_multi_pre_update(s_multi_pre_update),
      m_check_ff_feasible(s_check_ff_feasible),
      m_bles_per_lab(m_lab_mgr->num_bles_per_lab()),
      m_frag_per_ale(m_lab_mgr->num_frags_per_ale()),
      m_half_ale(m_frag_per_ale / 2) {}

// True when each slotless atom has found a place, here or in another LAB. Without `orig` there is
// only the strict pass. Without `crit`, `orig_local` must be below INT_MAX, or the relaxed rule
// could not be met.
bool KORA_BLEGAL::legalize(int lab, int depth, CDB_ATOM_ITERM* crit, const TDC_WNS_MAP* orig,
                           int orig_local) {
    const std::vector<CDB_ATOM_NODE*> atoms = get_slotless_atoms(lab);
    // With nothing to place, timing plays no part; the question is only whether the LAB bears its
    // signals as they are now.
    if (atoms.empty()) return check_rewired_lab(lab);

    init_timing(crit, orig, orig_local);
    // What the strict pass has placed stays in force while the relaxed pass works on the rest, and
    // goes with it if that fails.
    KORA_TRIAL trial;
    const RECORDS failed = place_strictly(lab, atoms, depth);
    bool ok = failed.empty();
    kora_msg_debug("Legalize to preserve timing %s", get_outcome(ok));
    if (!ok && orig) {
        ok = place_relaxed(lab, failed, depth);
        kora_msg_debug("Legalize with relaxed timing %s", get_outcome(ok));
    }
    if (ok) trial.keep();

    // All this belongs to one call: a LAB that was hopeless for these atoms may suit the next
    // ones, and the two pointers are the caller's.
    m_skip_labs.clear();
    m_pack_fail_count = 0;
    m_crit_iterm = nullptr;
    m_orig_wns_map = nullptr;
    return ok;
}

// Only the keys of `labs` are used. A failure ends the run but does not undo the LABs finished
// before it, whose trials have been kept; a caller that wants all or nothing needs a trial around
// the call.
bool KORA_BLEGAL::legalize_multi(const std::map<int, int>& labs, int depth, const TDC_WNS_MAP* orig) {
    if (labs.empty()) return true;
    if (m_multi_pre_update == PRE_UPDATE_TIMING) m_tdb->increm_update_timing();
    if (m_multi_pre_update == PRE_UPDATE_GRAPH) m_tdb->get_wns_map();

    const bool by_margin = m_multi_sort_by_margin && labs.size() > 1 && orig;
    std::vector<KORA_LAB_MARGIN> order;
    // When margins are not wanted all are 0, and the LABs come in the order of their numbers.
    for (const auto& [lab, unused] : labs) order.push_back({lab, by_margin ? get_lab_margin(lab, *orig) : 0});
    std::sort(order.begin(), order.end());

    kora_msg_debug("Begin legalize of %d labs", int(order.size()));
    // LABs later in the order still hold their own slotless atoms. This flag lets
    // bump_legalize_recur use them as targets all the same, as their turn is yet to come.
    m_multi_mode = true;
    const bool ok = std::ranges::all_of(order, [&](const KORA_LAB_MARGIN& entry) {
        kora_msg_debug("Lab: %d  Margin: %d", entry.lab, entry.margin);
        return legalize(entry.lab, depth, nullptr, orig, 0);
    });
    m_multi_mode = false;
    return ok;
}

bool KORA_BLEGAL::check_rewired_lab(int lab) {
    KORA_DESIGN* design = KORA_DESIGN::Get();
    // A LAB that passes is accepted at once if it is modifiable or holds LUTRAM. Any other must
    // also pass a rebuild of its present slots in a scratch LAB.
    if (!design->check_legal(lab, /*verbosity=*/0)) return false;
    if (design->m_lab_mgr->is_lab_modifiable(lab) || design->has_lutram(lab)) return true;
    LBLK_TX_ON_ATOMS question = kora_make_lab_question(design->m_lab_mgr->get_lab_slots(lab));
    LBLK_LAB checked;
    return design->apply_tx_to_lab(checked, question, lab);
}

// Answers the records that found no place.
KORA_BLEGAL::RECORDS KORA_BLEGAL::place_strictly(int lab, const std::vector<CDB_ATOM_NODE*>& atoms,
                                                 int depth) {
    kora_msg_debug("Try legalize cluster %d to preserve timing (%d new atoms)", lab, int(atoms.size()));
    RECORDS failed;
    // The margins are taken once, before the first placement, so the order does not follow the
    // changes that placing makes.
    for (const KORA_ATOM_MARGIN& rec : get_new_atoms(atoms)) {
        // A failure does not end the loop: the more records fit here, the fewer are left to the
        // relaxed pass.
        const bool ok = bump_legalize_recur(lab, rec, depth, /*top=*/true);
        kora_msg_debug("  Atom %d %s.", rec.atom->get_id(), get_outcome(ok));
        if (!ok) failed.push_back(rec);
    }
    return failed;
}

bool KORA_BLEGAL::place_relaxed(int lab, const RECORDS& records, int depth) {
    relax_timing();
    kora_msg_debug("Try legalize with relaxed timing (%d atoms)", int(records.size()));
    // Bumps that failed for lack of room would fail again.
    const bool try_bump = m_timing_failed;
    if (!try_bump) kora_msg_debug("Skip bump-legalize because no previous timing failure.");
    for (const KORA_ATOM_MARGIN& rec : records) {
        if (!bump_or_move_out(lab, rec, depth, try_bump)) return false;
    }
    // What moved out may now drive the LAB from outside.
    if (m_design->check_legal(lab, /*verbosity=*/0) || (m_recover_orig && recover_orig_lab(lab))) return true;
    kora_msg_debug("Orig lab became illegal after move-out");
    return false;
}

// Tries both from the same state, and leaves the netlist with the better result.
bool KORA_BLEGAL::bump_or_move_out(int lab, const KORA_ATOM_MARGIN& rec, int depth, bool try_bump) {
    const int id = rec.atom->get_id();
    std::optional<KORA_TRIAL> best;  // begun at the best result so far
    COSTS best_costs;
    if (try_bump) {
        // This trial ends with the block, so the move-out starts from the same state as the bump
        // did. The marker in `best` still leads back to the bump's result.
        const KORA_TRIAL undone;
        if (bump_legalize_recur(lab, rec, depth, /*top=*/true)) {
            update_best(get_costs(), best, best_costs);
            kora_msg_debug("  Atom %d bump-legalize succeeded (local: %d  wns: %d).", id, best_costs.local,
                           best_costs.wns);
        } else {
            kora_msg_debug("  Atom %d bump-legalize failed.", id);
        }
    }

    kora_msg_debug("Try move-out atom %d with relaxed timing", id);
    // move_one takes one off the depth for the target LAB, so with depth 2 it gets 3 here and the
    // target is tried with 2.
    if (move_one(rec, depth + 1, "move-out")) {
        const COSTS costs = get_costs();
        update_best(costs, best, best_costs);
        kora_msg_debug("  Atom %d move-out succeeded (local: %d  wns: %d).", id, costs.local, costs.wns);
    } else {
        kora_msg_debug("  Atom %d move-out failed.", id);
    }

    if (!best) return false;
    // If the bump was better or the move-out failed, this jumps to the other branch of the change
    // tree. Keeping then ends the trial there.
    best->go_back();
    best->keep();
    return true;
}

void KORA_BLEGAL::update_best(COSTS costs, std::optional<KORA_TRIAL>& best, COSTS& best_costs) {
    // On a tie the earlier result stays: a move-out must beat a successful bump, not just equal
    // it.
    if (best && costs <= best_costs) return;
    // Needed before emplace, which destroys the old trial: one still alive would jump back to the
    // old best and lose the state to be recorded.
    if (best) best->keep();  // ends it without going there
    best.emplace();
    best_costs = costs;
}

std::vector<CDB_ATOM_NODE*> KORA_BLEGAL::get_slotless_atoms(int lab) const {
    std::vector<CDB_ATOM_NODE*> atoms;
    m_lab_mgr->get_lab_new_atoms(lab, atoms);
    return atoms;
}

// In the order of placing. A register and its LUT count as packed while both are without a slot.
KORA_BLEGAL::RECORDS KORA_BLEGAL::get_new_atoms(const std::vector<CDB_ATOM_NODE*>& atoms) const {
    RECORDS records;
    for (CDB_ATOM_NODE* atom : atoms) {
        if (already_seen(records, atom)) continue;
        const int margin = get_margin(atom, m_wns_map);
        CDB_ATOM_NODE* partner = atoms.size() > 1 ? get_packing_partner(atom) : nullptr;
        if (!partner || already_seen(records, partner)) {
            records.push_back({atom, nullptr, margin});
            continue;
        }
        // A pair is as critical as its worse half: margins 40 and -10 give -10. The swap then puts
        // the register first, on which get_target_labs relies.
        const int pair_margin = std::min(margin, get_margin(partner, m_wns_map));
        if (!atom->is_ff()) std::swap(atom, partner);
        records.push_back({atom, partner, pair_margin});
    }
    std::sort(records.begin(), records.end());
    return records;
}

CDB_ATOM_NODE* KORA_BLEGAL::get_packing_partner(CDB_ATOM_NODE* atom) const {
    CDB_ATOM_OTERM* partner_out = nullptr;
    // The second query runs only if the first says no, so a register yields its LUT and a LUT its
    // register.
    const bool is_packed = m_tdb->is_ff_regpacked(atom, &partner_out, nullptr) ||
                           m_tdb->is_lut_regpacked(atom, nullptr, &partner_out);
    return is_packed ? partner_out->get_my_node() : nullptr;
}

bool KORA_BLEGAL::already_seen(const RECORDS& records, const CDB_ATOM_NODE* atom) {
    return std::ranges::any_of(
        records, [atom](const KORA_ATOM_MARGIN& rec) { return rec.atom == atom || rec.partner == atom; });
}

// The strict rule: timing stays as good as the caller's change has made it.
void KORA_BLEGAL::init_timing(CDB_ATOM_ITERM* crit, const TDC_WNS_MAP* orig, int orig_local) {
    m_orig_wns_map = orig;
    m_orig_local_cost = orig_local;
    m_crit_iterm = crit;
    m_timing_failed = false;
    m_relaxed = false;
    m_wns_map = m_tdb->get_wns_map();
    // The base is the map stored on entry, so it stands still while the edits change timing.
    m_base_wns_map = &m_wns_map;
    m_base_wns_cost = m_tdb->get_wns_cost(m_wns_map);
    m_base_local_cost = get_local_cost();
}

// The relaxed rule: timing stays as good as before that change, and the critical input better.
void KORA_BLEGAL::relax_timing() {
    m_relaxed = true;
    m_base_wns_map = m_orig_wns_map;
    m_base_wns_cost = m_tdb->get_wns_cost(*m_orig_wns_map);
    m_base_local_cost = m_orig_local_cost;
}

KORA_BLEGAL::COSTS KORA_BLEGAL::get_costs() const {
    return {m_tdb->get_wns_cost(m_tdb->get_wns_map()), get_local_cost()};
}

int KORA_BLEGAL::get_local_cost() const {
    // INT_MAX equals the strict base, which is taken the same way, so without a critical input
    // only the overall cost decides.
    return m_crit_iterm ? m_tdb->get_wns_cost(m_crit_iterm) : INT_MAX;
}

bool KORA_BLEGAL::check_timing() {
    const COSTS costs = get_costs();
    // With a base of -20, a local cost of -20 passes the strict rule, but the relaxed one asks for
    // -19 or more.
    const bool local_holds = m_relaxed ? costs.local > m_base_local_cost : costs.local >= m_base_local_cost;
    if (costs.wns >= m_base_wns_cost && local_holds) return true;
    // Stays set until the next init_timing; place_relaxed reads it to decide whether bumping is
    // worth another try.
    m_timing_failed = true;
    return false;
}

int KORA_BLEGAL::get_margin(CDB_ATOM_NODE* atom, const TDC_WNS_MAP& map) const {
    m_tdb->update_timing_graph();  // an undo may have queued atoms
    return m_tdb->get_atom_min_margin(atom, map);
}

int KORA_BLEGAL::get_lab_margin(int lab, const TDC_WNS_MAP& map) const {
    std::vector<CDB_ATOM_NODE*> atoms = m_lab_mgr->get_lab_slots(lab);
    m_lab_mgr->get_lab_new_atoms(lab, atoms);
    // A LAB without atoms keeps INT_MAX and so sorts last; empty slots are null and are passed
    // over.
    int margin = INT_MAX;
    for (CDB_ATOM_NODE* atom : atoms) {
        if (atom) margin = std::min(margin, get_margin(atom, map));
    }
    return margin;
}

void KORA_BLEGAL::show(const char* format, ...) const {
    if (m_verbosity <= 1) return;
    va_list args;
    va_start(args, format);
    // The finished text goes through "%s" so that a percent sign in it is not taken for a format
    // again.
    kora_msg_debug("%s", stl_vsprintf(format, args).c_str());
    va_end(args);
}

void KORA_BLEGAL::show_slots(const KORA_SLOTS& slots) {
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        if (slots[slot]) kora_msg_debug("Slot %d  Atom %d", slot, slots[slot]->get_id());
    }
}
