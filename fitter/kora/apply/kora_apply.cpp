// One try: a change is made, judged by timing, made legal, and kept or undone.
#include "fitter/kora/h/kora_apply.h"

#include <cstdint>
#include <string_view>

#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/common/cfg.h"

namespace {

// Solutions named ROLL do not advance it, so a slack check around one of them sees the number of
// the try before.
int kora_apply_try_cnt = 0;  // numbers the trial lines of all engines

// Stands for a cost or margin that was not measured, either because timing does not judge the try
// or because the input has no timing node.
constexpr int UNSET = -1;
constexpr int NO_LAB = -1;
constexpr int PLACE_FIXUP_MAX_BOB = 8;
constexpr int UNDO_CHECK_IS_FATAL = 2;
constexpr int CHECK_SLACK_AT_END_ONLY = 1;

}  // namespace

// The timing and atom managers are read through m_design, so the class must declare m_design ahead
// of them, whatever the order of this list. A m_max_bob of 0 means that try_batch collects
// solutions without a limit.
KORA_APPLY::KORA_APPLY()
    : m_design(KORA_DESIGN::Get()),
      m_tdb(m_design->m_tdb_api),
      m_amu(m_design->m_amm),
      m_dfs_fix(cfg_is_on("kora_apply_dfs_fix", true)),
      m_max_bob(
          cfg_get_int_value("kora_apply_max_bob", m_design->m_is_place_fixup ? PLACE_FIXUP_MAX_BOB : 0)),
      m_dup_incremental(cfg_is_on("kora_dup_incremental", true)),
      m_cfi_check(cfg_get_int_value("kora_apply_cfi_check", 0)),
      m_tns_only_neg(cfg_get_int_value("kora_tns_only_neg", 1)),
      m_use_bump_blacklist(cfg_is_on("kora_use_bump_blacklist", true)),
      m_check_slack(cfg_get_int_value("kora_apply_check_slack", 0)),
      m_check_slack_ie(cfg_get_int_value("kora_apply_check_slack_ie", 0)),
      m_check_slack_mod(cfg_get_int_value("kora_apply_check_slack_mod", 0)),
      m_check_slack_start(cfg_get_int_value("kora_apply_check_slack_start", 0)),
      m_max_accept(cfg_get_int_value("kora_apply_max_accept", 0)),
      m_use_racad(dev_is_zandor_group(m_design->get_internal_family_enum()) &&
                  cfg_is_on("kora_apply_use_racad", true)) {}

KORA_APPLY::~KORA_APPLY() = default;

// Saves the timing, makes the change, has it judged, and then keeps or undoes it. With finish off,
// the change stays in place whatever the verdict, and undoing or committing it falls to the
// caller, as in test_first_solution. When the limit on accepted changes is reached, it returns
// false before anything is saved or touched.
bool KORA_APPLY::implement(KORA_APPLY_SOLN* soln, bool finish, bool no_check, bool nested) {
    if (m_max_accept > 0 && m_accept_cnt >= m_max_accept) return false;

    // Must come before the change is made, since the verdict and the undo check both compare with
    // these values.
    save_timing(soln, no_check);
    const bool is_silent = std::string_view(soln->name()) == "ROLL";
    if (!is_silent) {
        kora_msg_debug("---");
        kora_msg_debug("TRY %s %d (margin %+d  area %+d) Atom: %d", soln->name(), ++kora_apply_try_cnt,
                       soln->get_margin(), soln->get_area(), soln->m_oterm->get_my_node()->get_id());
    }
    check_slack(/*at_end=*/false);

    // Opened ahead of the change, so that it also spans what the legaliser does in judge. If the
    // solution can't be made at all, judge is not called.
    KORA_TRIAL trial;
    const bool accepted = soln->implement() && judge(soln, no_check);
    if (!no_check && !is_silent) msg(soln, accepted);

    if (!finish) {
        trial.keep();
    } else if (accepted) {
        soln->commit();
        ++m_accept_cnt;
        count_turn(soln);
        trial.keep();
        // Atoms are freed only now, and timing must have heard of it before the next trick asks.
        no_check ? m_tdb->update_timing_graph() : load_wns_map();
    } else {
        trial.drop();
        refresh_timing();
        // A try that timing does not judge has saved nothing to compare with.
        if (m_cfi_check != 0 && !no_check) check_undo_cost(soln);
    }
    // A nested call runs inside a change of its caller, whose entries may still be in the tree, so
    // only an outermost finished try can demand that it is empty.
    if (finish && !nested) require_empty_change_tree();
    check_slack(/*at_end=*/true);
    return accepted;
}

// Copies m_wns_map as it stands and does not refresh it, so callers load the map before they try a
// solution.
void KORA_APPLY::save_timing(KORA_APPLY_SOLN* soln, bool no_check) {
    m_saved_wns_map = m_wns_map;
    m_saved_wns_cost = get_wns_cost();
    m_saved_local_cost = no_check ? UNSET : get_local_cost(soln->m_iterm);
    m_saved_margin = no_check ? UNSET : get_margin(soln->m_iterm, m_wns_map).value_or(UNSET);
}

// The verdict on a change that was made.
bool KORA_APPLY::judge(KORA_APPLY_SOLN* soln, bool no_check) {
    // Timing comes first, so that a change without a gain never reaches the legaliser. Without the
    // check, legality alone decides.
    if (!no_check) return check_improved(soln, /*check_min_gain=*/true) && legalize(soln);
    if (m_dfs_fix) m_tdb->get_wns_map();  // brings the timing graph up to date
    return legalize(soln);
}

// Two hurdles: the global cost must not fall, and the solution must then improve something near
// its input. It also reloads m_wns_map, which later steps read.
bool KORA_APPLY::check_improved(KORA_APPLY_SOLN* soln, bool check_min_gain) {
    refresh_timing();
    // A higher cost is better: going from -500 to -520 is refused here, while staying at -500 goes
    // on to the local tests.
    if (get_wns_cost() < m_saved_wns_cost) return false;

    // Measured against the worst slacks of before, so that it rises when the input itself gains.
    const std::optional<int> margin = get_margin(soln->m_iterm, m_saved_wns_map);
    const int local_cost = get_local_cost(soln->m_iterm);
    // One of these is enough. A solution that saves area passes even if its local cost falls,
    // though the minimum gain below still applies to it.
    const bool improves = local_cost > m_saved_local_cost ||
                          (local_cost == m_saved_local_cost && m_gen->neutral_ok()) || soln->get_area() < 0 ||
                          (m_gen->use_local_margin() && margin && *margin > m_saved_margin);
    if (!improves) return false;
    // The minimum gain is waived for an input without a margin. With a minimum of 50, a margin
    // going from 100 to 140 gains 40 and is refused.
    if (!check_min_gain || m_gen->m_min_gain <= 0 || !margin) return true;
    // Widened before subtracting, because the difference of two ints may not fit in an int.
    return std::int64_t(*margin) - m_saved_margin >= m_gen->m_min_gain;
}

// Up to three kinds of lab are looked at: the one the driver was in when the solution was
// generated, the rewired ones, and the one to be legalised. The first two are only checked, and
// they come first so that a failure there spares the legaliser's work.
bool KORA_APPLY::legalize(KORA_APPLY_SOLN* soln) {
    const int lab = soln->lab_to_legalize();
    const int gen_lab = soln->m_gen_lab;
    if (gen_lab != NO_LAB && gen_lab != lab && !m_design->check_legal(gen_lab, /*verbosity=*/0)) return false;
    for (const int other : soln->get_aux_legalize_labs()) {
        if (other != lab && other != gen_lab && !KORA_BLEGAL::check_rewired_lab(other)) return false;
    }
    if (lab == NO_LAB) return true;

    // The blacklist pointer is null until add_to_bump_blacklist has been called with the feature
    // on.
    KORA_BLEGAL legaliser(m_bump_blacklist.get());
    if (!legaliser.legalize(lab, /*depth=*/1, soln->m_iterm, &m_saved_wns_map, m_saved_local_cost))
        return false;
    // The legaliser has a timing rule of its own, and its word holds.
    if (!check_improved(soln, /*check_min_gain=*/false)) kora_msg_debug("** Timing worse after legalize");
    return true;
}

void KORA_APPLY::load_wns_map() {
    m_wns_map = m_tdb->get_wns_map();
}

void KORA_APPLY::refresh_timing() {
    if (!m_dup_incremental) m_tdb->full_update_timing(/*reannotate=*/false);
    load_wns_map();
}

int KORA_APPLY::get_wns_cost() const {
    return m_tdb->get_wns_cost(m_wns_map);
}

// Without an input the cost is 0 before and after, so such a solution can't pass by a local gain,
// only as neutral or by its area.
int KORA_APPLY::get_local_cost(CDB_ATOM_ITERM* iterm) const {
    return iterm ? m_tdb->get_wns_cost(iterm) : 0;
}

// None for an input without a timing node.
std::optional<int> KORA_APPLY::get_margin(CDB_ATOM_ITERM* iterm, const TDC_WNS_MAP& map) const {
    TDB_NODE* node = iterm ? m_tdb->get_tdb_node_from_iterm(iterm) : nullptr;
    if (!node) return std::nullopt;
    return m_tdb->get_node_min_margin(node, map, /*update=*/true);
}

void KORA_APPLY::msg(KORA_APPLY_SOLN* soln, bool accepted) {
    if (!KORA_DESIGN::debug_messages_enabled()) return;  // would time a change that failed
    const int local_cost = get_local_cost(soln->m_iterm);
    const int cost = get_wns_cost();
    kora_msg_debug("%s %s  Local wns: %d (%+d)  Global wns: %d (%+d)  area: %+d",
                   accepted ? "ACCEPT" : "REJECT", soln->name(), local_cost, local_cost - m_saved_local_cost,
                   cost, cost - m_saved_wns_cost, soln->get_area());
}

// Expects m_wns_map to have been reloaded after the undo. Every difference is logged before the
// verdict, and only mode 2 turns one into a failed requirement.
void KORA_APPLY::check_undo_cost(KORA_APPLY_SOLN* soln) {
    bool ok = true;
    for (const auto& [domain, values] : m_wns_map) {
        const auto saved = m_saved_wns_map.find(domain);
        if (saved == m_saved_wns_map.end()) {
            kora_msg_debug("** Missing wns for domain %d-%d", domain.id1, domain.id2);
            ok = false;
        } else if (saved->second.slack != values.slack) {
            kora_msg_debug("** Wns mismatch for domain %d-%d (%d != %d)", domain.id1, domain.id2,
                           saved->second.slack, values.slack);
            ok = false;
        }
    }
    if (const int cost = get_local_cost(soln->m_iterm); cost != m_saved_local_cost) {
        kora_msg_debug("** Local wns mismatch (%d != %d)", cost, m_saved_local_cost);
        ok = false;
    }
    if (const auto margin = get_margin(soln->m_iterm, m_wns_map); margin && *margin != m_saved_margin) {
        kora_msg_debug("** Local margin mismatch (%d != %d)", *margin, m_saved_margin);
        ok = false;
    }
    if (!ok) kora_msg_debug("** Undo cost check failed");
    kora_require(ok || m_cfi_check != UNDO_CHECK_IS_FATAL, "ok");
}

// Mode 0 is off, mode 1 checks after a try only, and other values check before and after it. With
// a start of 200 and a modulus of 50, the checks fall on tries 200, 250, 300 and so on.
void KORA_APPLY::check_slack(bool at_end) {
    if (m_check_slack == 0 || (m_check_slack == CHECK_SLACK_AT_END_ONLY && !at_end)) return;
    if (kora_apply_try_cnt < m_check_slack_start) return;
    if (m_check_slack_mod > 0 && kora_apply_try_cnt % m_check_slack_mod != 0) return;

    if (m_tdb->check_slack()) {
        kora_msg_debug("Check-slack ok (try_cnt: %d)", kora_apply_try_cnt);
        return;
    }
    kora_msg_debug("** Slack discontinuity detected (try_cnt: %d) **", kora_apply_try_cnt);
    // Checking again after a full update tells a fault of the incremental update, which
    // disappears, from one that stays. With m_check_slack_ie set, the requirement below fails in
    // both cases.
    m_tdb->full_update_timing(/*reannotate=*/false);
    kora_msg_debug(m_tdb->check_slack() ? "** Discontinuity disappeared after full-update **"
                                        : "** Discontinuity still detected after full-update **");
    kora_require(!m_check_slack_ie, "!m_check_slack_ie");
}

void KORA_APPLY::require_empty_change_tree() {
    kora_require(KORA_AMU::Get()->ctree()->is_empty(), "KORA_AMU::Get()->ctree()->is_empty()");
}

// The flags are created on first use, and a legaliser made later is handed them.
void KORA_APPLY::add_to_bump_blacklist(CDB_ATOM_NODE* atom) {
    if (!m_use_bump_blacklist) return;
    if (!m_bump_blacklist) m_bump_blacklist = std::make_unique<ATOM_FLAGS>("bump_blacklist", m_amu);
    m_bump_blacklist->set(atom, 1);
}
