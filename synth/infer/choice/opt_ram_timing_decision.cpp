#include "synth/infer/choice/opt_ram_timing_decision.h"

#include <set>

#include "host/common/cfg.h"
#include "synth/infer/choice/opt_ram_block_assignment.h"
#include "synth/infer/choice/opt_ram_resource_constraints.h"
#include "synth/infer/infer_report.h"

namespace {

constexpr int MIN_DEPTH_TO_BREAK_DOWN = 8;

struct OPT_COMPARE_SLACKS_FOR_BLOCK_CANDIDATES {
    bool operator()(const OPT_RAM_BLOCK_CANDIDATE* a, const OPT_RAM_BLOCK_CANDIDATE* b) const {
        return a->is_more_timing_critical_than_other(b);
    }
};
using CRITICAL_SET = std::multiset<OPT_RAM_BLOCK_CANDIDATE*, OPT_COMPARE_SLACKS_FOR_BLOCK_CANDIDATES>;

int get_share(const char* setting, int default_percentage, int count) {
    return infer_saturate(int64_t(cfg_get_int_value(setting, default_percentage) / 100.0 * count));
}

// A device that is nearly full gives more of the little that it has.
int get_share_of_free_registers(int64_t n_free, int n_device) {
    const bool is_too_full =
        cfg_get_int_value("opt_ram_ratio_for_too_full_design", 25) / 100.0 > double(n_free) / n_device;
    const int percentage =
        is_too_full ? cfg_get_int_value("opt_ram_ratio_of_available_regs_for_td_shreg_rec_too_full", 88)
                    : cfg_get_int_value("opt_ram_ratio_of_available_regs_for_td_shreg_rec", 70);
    return infer_saturate(int64_t(double(n_free) * percentage / 100.0));
}

void limit_budget(int& budget, int limit) {
    infer_msg_debug("Limiting n_dffs_available_for_tim from %d to %d", budget, limit);
    budget = limit;
}

CRITICAL_SET find_critical_candidates(const OPT_CANDIDATES& cands) {
    CRITICAL_SET critical;
    for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        if (cand->get_implement_in_block_ram() && cand->is_timing_critical_prepare_state() &&
            !cand->has_to_go_to_block_ram())
            critical.insert(cand);
    }
    return critical;
}

// What is still to be improved of a candidate that found a configuration, if anything.
OPT_RAM_BLOCK_CANDIDATE* apply_configuration(OPT_RAM_BLOCK_CANDIDATE* cand, bool keep,
                                             OPT_RAM_BLOCK_CANDIDATE* piece) {
    infer_msg_debug(MSG_D_LEVEL_3, " Reg constraint satisfied");
    if (!keep) {
        infer_msg_debug(MSG_D_LEVEL_3, " No breaking");
        cand->set_implement_in_block_ram(false, "Timing");
        return nullptr;
    }
    if (piece) return piece;
    infer_msg_debug(MSG_D_LEVEL_3, " Is broken");
    return !cand->stop_trying_to_improve_candidate() && cand->is_timing_critical() ? cand : nullptr;
}

// Returns the registers that are left.
int opt_ram_timing_decision_loop_refactored(OPT_CANDIDATES& cands, int n_dffs_available,
                                            const OPT_RAM_BLOCK_INFO* small) {
    CRITICAL_SET critical = find_critical_candidates(cands);
    infer_msg_debug(" Timing: Number of critical candidates %d", int(critical.size()));
    infer_msg_debug(" Timing: Number of available registers %ld", long(n_dffs_available));
    if (critical.empty()) infer_msg_debug(MSG_D_LEVEL_3, "it's empty!");
    infer_msg_debug(MSG_D_LEVEL_3, "Starting timing aware loop");
    const int width = small ? small->get_max_port_width() : 0;
    infer_msg_debug("RAM width used for depth/width breaking is %d", width);

    bool keep = false;
    while (n_dffs_available > 0 && !critical.empty()) {
        infer_msg_debug(MSG_D_LEVEL_3, " Registers left %d, critical candidates %d", n_dffs_available,
                        int(critical.size()));
        OPT_RAM_BLOCK_CANDIDATE* cand =
            critical.extract(critical.begin()).value();  // breaking changes its rank
        infer_msg_debug(MSG_D_LEVEL_3, " Most critical candidate %s", cand->get_string_name());
        OPT_RAM_BLOCK_CANDIDATE* piece = nullptr;
        if (cand->try_heuristic_config_and_update_ndffs(n_dffs_available, keep, cands, &piece, width)) {
            if (OPT_RAM_BLOCK_CANDIDATE* next = apply_configuration(cand, keep, piece)) critical.insert(next);
            continue;
        }
        infer_msg_debug(MSG_D_LEVEL_3, " No solution");
        if (!cfg_is_on("opt_ram_keep_going_when_no_solution", false)) break;
        infer_msg_debug(MSG_D_LEVEL_3,
                        "No solution for current candidate. Keep going to see if others fit (%d candidates "
                        "left, %d registers left)",
                        int(critical.size()), n_dffs_available);
    }
    return n_dffs_available;
}

bool is_deep_shift_register_without_taps(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    return cand->get_implement_in_block_ram() && !cand->has_to_go_to_block_ram() && cand->is_shift_reg() &&
           cand->get_ram_depth() >= MIN_DEPTH_TO_BREAK_DOWN && cand->get_number_of_taps() == 1;
}

void opt_ram_look_beyond_first_level(OPT_CANDIDATES& cands, int n_dffs_left) {
    for (bool has_changed = true; has_changed;) {
        has_changed = false;
        for (size_t i = 0, size = cands.size(); i < size; ++i) {  // pieces wait for the next pass
            OPT_RAM_BLOCK_CANDIDATE* cand = cands[i];
            if (!is_deep_shift_register_without_taps(cand)) continue;
            bool all_removed = false;
            has_changed |= cand->update_for_critical_components(cands, n_dffs_left, all_removed);
            if (all_removed) cand->set_implement_in_block_ram(false, "Break Down");
        }
    }
}

}  // namespace

int opt_ram_get_n_dffs_available_for_timing(const OPT_CANDIDATES& cands, int n_dffs_in_design,
                                            const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                            bool can_run_timing_analysis) {
    const int n_in_cands = opt_ram_count_regs_in_candidates(cands);
    const int n_device = constraints->get_device_regs();
    if (n_in_cands > n_dffs_in_design) INFER_FAIL("Number of registers overestimated.");
    const int64_t n_free = int64_t{n_device} - (n_dffs_in_design - n_in_cands);
    if (n_free < 0) {
        infer_msg_debug(" Number of dffs in design %ld", long(n_dffs_in_design));
        infer_msg_debug(" Number of dffs in candidates %ld", long(n_in_cands));
        infer_msg_debug(" Number of dffs in device %ld", long(n_device));
    }

    int budget = get_share_of_free_registers(n_free, n_device);
    if (cfg_is_on("opt_ram_limit_dff_increase", false)) {
        const int limit = get_share("opt_ram_dff_increase_limit_percentage", 25, n_dffs_in_design);
        if (budget > limit) limit_budget(budget, limit);
    }
    if ((can_run_timing_analysis || cfg_is_on("opt_ram_limit_dff_increase_absolute", false)) &&
        n_in_cands > get_share("opt_ram_dff_increase_limit_percentage_absolute", 10, n_dffs_in_design)) {
        limit_budget(budget, 0);
    }
    if (cfg_is_on("opt_ram_tds_ignore_device_size", false)) {
        budget = infer_saturate(2 * int64_t{n_in_cands});
        infer_msg_debug(
            "Ignoring device size for timing-driven shift-register inferencing. Allowing %d registers to not "
            "be inferred.",
            budget);
    }
    return budget;
}

void opt_ram_try_to_satisfy_timing(OPT_CANDIDATES& cands, int n_dffs_in_design,
                                   const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                   bool can_run_timing_analysis, const OPT_RAM_BLOCK_INFO* small) {
    const int budget = opt_ram_get_n_dffs_available_for_timing(cands, n_dffs_in_design, constraints,
                                                               can_run_timing_analysis);
    const int n_left = opt_ram_timing_decision_loop_refactored(cands, budget, small);
    if (cfg_is_on("opt_ram_look_beyond_first_level", false)) opt_ram_look_beyond_first_level(cands, n_left);
}
