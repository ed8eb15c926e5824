/*
 * Runs the optimization steps that belong to the fitter stage named by the strategy. Run turns
 * away devices that are not supported and then hands control to one flow: for a single domain,
 * after BLE placement, after quench or after routing. A flow reads its scripts and ranges from the
 * settings, lets a numbered built-in flow replace some of them, and alternates the scripts with
 * rdup and retiming. Scripts reach the engine through apply_tricks, which gives their generators
 * to a fresh KORA_APPLY. What one step leaves for the next is in the process-wide KORA_DESIGN and
 * its timing database.
 */
#include "fitter/kora/h/kora_dispatch.h"

#include "fitter/kora/apply/kora_trick_script.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_hfs.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_qdup.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_retime.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"
#include "host/fitter/kora_labmgr_interface.h"

// The scripts of a flow: one for the worst paths, and one for all within a range of them.
struct KORA_DISPATCH::SCRIPTS {
    // Without settings both scripts are empty and the range is -1, which makes apply_tricks and
    // apply_tns_tricks return at once.
    SCRIPTS(const char* tricks_key, const char* tns_tricks_key, const char* tns_range_key)
        : tricks(cfg_get_value(tricks_key, "")),
          tns_tricks(cfg_get_value(tns_tricks_key, "")),
          tns_range(cfg_get_int_value(tns_range_key, -1)) {}

    // Replaces the configured scripts but respects a configured range: 50 stays 50, and 0 stays 0
    // and keeps the second script off. Only -1, the mark of an unset range, becomes 200. Without
    // with_tns the second script and its range stay as configured.
    void use_resynthesis(bool with_tns) {
        tricks = "resyn -bob -mi 100";
        if (!with_tns) return;
        tns_tricks = "resyn -mi 100";
        if (tns_range == -1) tns_range = 200;
    }

    std::string tricks;
    std::string tns_tricks;
    int tns_range;  // ps; above 0 runs the second script
};

namespace {

// Given a null domain, KORA_APPLY asks the timing database for the domains and works through them
// itself.
constexpr TDC_INCR_WNS_DOMAIN* EACH_DOMAIN = nullptr;
constexpr int WORST_PATHS = 0;  // as a critical range

KORA_TDB_API& timing() {
    return *KORA_DESIGN::Get()->m_tdb_api;
}

// The number of a flow: that of its own setting, unless that is -1.
int read_flow(const char* key, const char* fallback_key) {
    // A setting of 0 is a choice too: with 0 here and 2 in the fallback the flow is 0, while -1
    // here gives 2. With neither set it is 0.
    const int flow = cfg_get_int_value(key, -1);
    return flow != -1 ? flow : cfg_get_int_value(fallback_key, 0);
}

// The level decides what comes of the check. At 1 the result has no consequence here, at 2 the
// labs are dumped before the check, and at 3 an illegal lab fails the requirement.
void check_labs(int level) {
    enum { NO_CHECK = 0, WITH_DUMP = 2, FATAL = 3 };
    if (level == NO_CHECK) return;
    if (level == WITH_DUMP) kora_dump_labs(/*with_slots=*/true);
    const bool all_legal = KORA_DESIGN::Get()->check_legal_labs();
    kora_require(all_legal || level != FATAL, "all_legal");
}

// The roller is declared before the engine that uses it, as the engine holds only a pointer to it
// during the pass.
void roll_each_table_once() {
    KORA_ROLLER roller;
    KORA_APPLY().apply_post_dfs(&roller);
}

void roll_within(int crit_range, bool use_new_tns) {
    KORA_ROLLER roller;
    KORA_APPLY().apply_tns(&roller, crit_range, /*max_iter=*/1, use_new_tns);
}

// Makes a routed design one that the tricks can work on.
void prepare_routed_design() {
    KORA_DESIGN* design = KORA_DESIGN::Get();
    if (cfg_is_on("kora_post_route_use_lchip", true)) design->m_lab_mgr->load_lchip();
    // Unless it is set, merging follows the design: it is done when the whole route is to be
    // redone. The other steps here are on by default.
    if (cfg_is_on("kora_post_route_pre_merge", design->m_post_route_full_reroute))
        design->merge_router_duplicates();
    if (cfg_is_on("kora_post_route_reset_local_clock_tbff", true))
        design->reset_pulse_width(/*local_clocks=*/true);
    if (dev_is_zandor_group(design->get_internal_family_enum()) &&
        cfg_is_on("kora_post_route_infer_clock_region_constraints", true))
        design->infer_clock_region_constraints();
}

}  // namespace

// What the flow after quench is to do: its settings, some of which a built-in flow overrides. Ranges are in
// ps, and a step runs when its range is above 0.
struct KORA_DISPATCH::POST_QUENCH_PLAN {
    // The members below have read their settings before this body runs, so pre_roll is valid here
    // and whatever a flow assigns wins over the configured value. A flow number without a branch,
    // such as 0, leaves the settings as they are.
    explicit POST_QUENCH_PLAN(bool retimes) {
        const int flow = read_flow("kora_run_post_quench_flow", "kora_run_flow");
        if (flow == 1) {
            scripts.tricks = "roll ; mdup ; resyn -bob -ma 4";
        } else if (flow == 2) {
            scripts.tricks = "roll ; mdup -mi 30 ; bdup ; resyn -bob -ma 4";
        } else if (flow == 3) {
            // Rolling is part of this script only if the pre-roll step is on.
            scripts.tricks =
                pre_roll ? "roll ; mdup -mi 30 ; resyn -bob -ma 4" : "mdup -mi 30 ; resyn -bob -ma 4";
            // Both ranges are for retiming designs. In run_post_quench the round for the roll
            // range uses up the moved registers, so the last round follows only if that one did
            // not run.
            if (retimes) last_retime_range = 200;
            if (retimes) roll_range = 400;
        } else if (flow == 4 || flow == 33) {
            scripts.tricks = "roll ; mdup -mi 30 ; resyn -bob -ma 4";
            scripts.tns_tricks = "roll ; move -mi 30";
            scripts.tns_range = 100;
            // The one difference from flow 4: a further round of the first script.
            if (flow == 33) roll_range = 400;
        }
    }

    SCRIPTS scripts{"kora_post_quench_tricks", "kora_post_quench_tns_tricks", "kora_post_quench_crit_range"};
    int check_level = cfg_get_int_value("kora_dispatch_check_legal", 0);
    bool pre_roll = cfg_get_int_value("kora_dispatch_pre_roll", 0) != 0;
    int roll_range = cfg_get_int_value("kora_roll_crit_range", 0);
    bool use_new_tns = cfg_is_on("kora_post_quench_new_tns", true);
    // Unless set otherwise, only the main retiming has a range above 0: the three defaults are 0,
    // 400 and 0.
    int first_retime_range = cfg_get_int_value("kora_post_quench_retime_cr0", 0);
    int main_retime_range = cfg_get_int_value("kora_post_quench_retime_cr1", 400);
    int last_retime_range = cfg_get_int_value("kora_post_quench_retime_cr3", 0);
};

KORA_DISPATCH::KORA_DISPATCH(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow Dispatch", strategy, domain),
      m_run_post_quench(cfg_is_on("kora_run_post_quench", true)),
      m_run_post_route(cfg_is_on("kora_run_post_route", true)),
      m_run_post_ble(cfg_is_on("kora_run_post_ble", true)),
      m_run_pre_apl(cfg_is_on("kora_run_pre_apl", true)) {}

bool KORA_DISPATCH::supported_family() {
    if (!timing().is_vx4_enabled()) {
        kora_msg_debug("Skip Kora because VX4 is not enabled.");
        return false;
    }
    const DEV_FAMILY_ENUM family = KORA_DESIGN::Get()->get_internal_family_enum();
    return dev_is_zandor_group(family) || family == DEV_FAMILY_KELVO || family == DEV_FAMILY_MORPA;
}

// The first branch that fits wins. A place fixup is asked about before the quench stage, so a
// fixup run at that stage takes the post-route flow unless that flow is switched off. The result
// is 1 whether a flow ran or was skipped.
int KORA_DISPATCH::Run() {
    if (!supported_family()) return 1;
    const KORA_STRATEGY_TYPE stage = m_stgy->stgy();
    if (stage == KORA_PRE_APL_BLE && m_run_pre_apl) {
        kora_require(m_domain.is_valid(), "m_domain.is_valid()");
        RunDomain();
    } else if (stage == KORA_POST_APL_BLE && m_run_post_ble) {
        m_domain.is_valid() ? RunDomain() : run_apl_ble();
    } else if (KORA_DESIGN::Get()->m_is_place_fixup && m_run_post_route) {
        run_post_route();
    } else if (stage == KORA_POST_QUENCH && m_run_post_quench) {
        // The flow works on clusters and slacks, so both are brought up to date first.
        KORA_DESIGN::Get()->load_clusters(KORA_POST_QUENCH);
        timing().full_update_timing(/*reannotate=*/true);
        run_post_quench();
    }
    return 1;
}

void KORA_DISPATCH::RunDomain() {
    // Nothing is tried on a domain once the strategy reports that its retiming has stalled.
    if (m_stgy->retiming_has_stalled(m_domain)) return;
    SCRIPTS scripts("kora_interleave_tricks", "kora_interleave_tns_tricks", "kora_interleave_crit_range");
    const int flow = cfg_get_int_value("kora_run_interleave_flow", 0);
    // Flow 2 with no range set runs the first script on the domain, then the second within 200 ps,
    // then the first again. Flow 1 replaces the first script only.
    if (flow == 1 || flow == 2) scripts.use_resynthesis(/*with_tns=*/flow == 2);

    apply_tricks(scripts.tricks, WORST_PATHS, &m_domain);
    apply_tns_tricks(scripts, &m_domain);
}

void KORA_DISPATCH::run_apl_ble() {
    SCRIPTS scripts("kora_apl_ble_tricks", "kora_apl_ble_tns_tricks", "kora_apl_ble_crit_range");
    if (read_flow("kora_run_post_apl_flow", "kora_run_apl_flow") == 1)
        scripts.use_resynthesis(/*with_tns=*/true);

    apply_tricks(scripts.tricks, WORST_PATHS, EACH_DOMAIN);
    // Placed between the scripts, so the second one, and the repeat of the first, see the netlist
    // that rdup leaves.
    run_rdup(EARLY);
    apply_tns_tricks(scripts, EACH_DOMAIN);
}

void KORA_DISPATCH::run_post_quench() {
    // This object only answers the question; the retiming itself is done by those that run_retime
    // makes.
    const bool retimes = KORA_RETIME(m_stgy, KORA_ALL_DOMAINS).runs_late_retime();
    const POST_QUENCH_PLAN plan(retimes);
    const auto run_tricks = [&] { apply_tricks(plan.scripts.tricks, WORST_PATHS, EACH_DOMAIN); };

    check_labs(plan.check_level);
    if (plan.pre_roll) roll_each_table_once();
    run_rdup(LATE);
    run_retime(plan.first_retime_range);
    run_tricks();

    // With retiming on, a further round is worth its time only for registers that moved since the last.
    bool has_moved = run_retime(plan.main_retime_range);
    if ((!retimes || has_moved) && plan.roll_range > 0) {
        // With retiming on, the round is just a repeat of the scripts, for the registers that have
        // moved.
        if (!retimes) roll_within(plan.roll_range, plan.use_new_tns);
        run_tricks();
        // These moves have now been worked on. For a retiming design this closes the last round
        // below, which stays open only if registers moved and this round did not run.
        has_moved = false;
    }
    apply_tns_tricks(plan.scripts, EACH_DOMAIN);
    if ((!retimes || has_moved) && plan.last_retime_range > 0) {
        // Retiming again is tied to the second script having had a range. The first script is
        // repeated in either case.
        if (plan.scripts.tns_range > 0) run_retime(plan.last_retime_range);
        run_tricks();
    }
    check_labs(plan.check_level);
}

void KORA_DISPATCH::run_post_route() {
    SCRIPTS scripts("kora_post_route_tricks", "kora_post_route_tns_tricks", "kora_post_route_crit_range");
    const int flow = cfg_get_int_value("kora_run_post_route_flow", 2);
    const bool dump_labs = cfg_get_int_value("kora_post_route_dump_labs", 0) != 0;
    if (flow == 1) scripts.tricks = "mdup -mi 100";
    if (flow == 2) scripts.tricks = "mdup -mi 100 ; resyn -bob";

    if (dump_labs) kora_dump_labs(/*with_slots=*/true);
    prepare_routed_design();
    // Flow 0 keeps the configured script and goes without rdup. The default is flow 2, which has
    // both a built-in script and rdup.
    if (flow != 0 && cfg_is_on("kora_post_route_run_rdup", true)) run_rdup(LATE);
    apply_tricks(scripts.tricks, WORST_PATHS, EACH_DOMAIN);
    // The range is -1 unless set, so by default there is neither retiming nor a second run of the
    // script.
    if (run_retime(cfg_get_int_value("kora_post_route_retime_cr1", -1)))
        apply_tricks(scripts.tricks, WORST_PATHS, EACH_DOMAIN);
    apply_tns_tricks(scripts, EACH_DOMAIN);
    if (dump_labs) kora_dump_labs(/*with_slots=*/true);
    // Comes last, when the steps above have finished changing the design.
    KORA_DESIGN::Get()->assign_gid();
}

// The range chooses the engine's method. Above 0, apply_tns works on all paths within it and the
// domain is not used; otherwise the worst paths of the given domain are worked on.
void KORA_DISPATCH::apply_tricks(const std::string& script, int crit_range, TDC_INCR_WNS_DOMAIN* domain) {
    const auto tricks = kora_parse_trick_script(script);
    // Covers an empty script as well as one with a fault, for which the parser has already warned.
    if (tricks.empty()) return;
    KORA_APPLY::GENERATORS gens;
    // Plain pointers: tricks owns the generators and must live until the engine has returned.
    for (const auto& trick : tricks) gens.push_back(trick.get());

    if (crit_range > 0) {
        KORA_APPLY().apply_tns(gens, crit_range, /*max_iter=*/1, /*use_new=*/true);  // always all pairs
    } else {
        KORA_APPLY().apply_crit_paths(gens, domain);
    }
}

// The second script, and then the first again for what it has opened up.
void KORA_DISPATCH::apply_tns_tricks(const SCRIPTS& scripts, TDC_INCR_WNS_DOMAIN* domain) {
    if (scripts.tns_range <= 0) return;
    apply_tricks(scripts.tns_tricks, scripts.tns_range, domain);
    apply_tricks(scripts.tricks, WORST_PATHS, domain);
}

// True only if the retiming ran and had some success. Callers take this as the sign that registers
// moved and that the scripts deserve another run.
bool KORA_DISPATCH::run_retime(int crit_range) {
    if (crit_range <= 0) return false;
    KORA_RETIME retime(m_stgy, KORA_ALL_DOMAINS);
    if (!retime.runs_late_retime()) return false;
    timing().show_fmax_crit_path("Before retime");
    retime.RunCritRange(crit_range);
    timing().show_fmax_crit_path("After retime");
    return retime.SuccessRate() > 0;
}

void KORA_DISPATCH::run_rdup(RDUP_PHASE phase) {
    // The default is LATE, so the call from run_apl_ble does nothing unless the setting asks for
    // the early phase or for both.
    const int wanted = cfg_get_int_value("kora_run_rdup", LATE);
    if (wanted != phase && wanted != BOTH) return;

    // In the early phase qdup goes before hfs, so with both switched on only qdup runs. With both
    // off the phase does nothing.
    if (phase == EARLY && cfg_is_on("kora_early_rdup_use_qdup", false)) {
        timing().show_fmax_crit_path("Before early qdup");
        KORA_QDUP(m_stgy, KORA_ALL_DOMAINS)
            .run_early_qdup(/*max_fanout=*/-1, /*comb=*/false, /*maxfan=*/false);
        timing().show_fmax_crit_path("After early qdup");
    } else if (phase == EARLY && cfg_is_on("kora_early_rdup_use_hfs", true)) {
        timing().show_fmax_crit_path("Before early rdup");
        KORA_HFS().run_hfs_rdup(/*strict=*/true);
        timing().show_fmax_crit_path("After early rdup");
    } else if (phase == LATE && cfg_is_on("kora_late_rdup_use_hfs", true)) {
        timing().show_fmax_crit_path("Before late rdup");
        KORA_HFS().run_hfs_rdup(/*strict=*/false);
        timing().show_fmax_crit_path("After late rdup");
    }
}
