#pragma once

#include <climits>

#include "host/common/cfg.h"
#include "host/common/msg.h"
#include "host/fitter/fitter_host.h"

// The settings of one retiming pass, read when it is made. Margins are in ps, distances in grid steps.
struct KORA_RTM_SETTINGS {
    explicit KORA_RTM_SETTINGS(KORA_STRATEGY_TYPE stage);

    // When it runs.
    bool run_pre_apl = cfg_is_on("kora_run_pre_apl_retime", false);
    bool run_early = cfg_is_on("kora_run_early_retime", false);
    bool run_late = cfg_is_on("kora_run_late_retime", false);
    int early_run_mask = cfg_get_int_value("kora_early_retime_run_mask", 1);      // bit 0: first placer pass
    int deep_critical_ns = cfg_get_int_value("kora_rtm_deep_critical_thre", 40);  // slower clocks are left

    // Which registers it looks at, and for how long.
    int crit_range = cfg_get_int_value("kora_rtm_crit_range", 0);     // largest margin; 0: any
    int flop_range = cfg_get_int_value("kora_retime_flop_range", 5);  // per cent of all registers
    int max_queue_size = cfg_get_int_value("kora_retime_max_queue_size", INT_MAX);
    int max_non_crit_accepts = cfg_get_int_value("kora_retime_max_non_crit_accepts", 250);
    int flop_dup_max_fanout = cfg_get_int_value("kora_flop_dup_max_fanout", 1000);  // of a forward move

    // What a move may do.
    bool ignore_initial_state;
    bool disable_carry_chain = cfg_is_on("kora_rtm_disable_carry_chain", false);
    bool check_lut_inputs = cfg_is_on("kora_rtm_check_lut_inputs", false);
    bool create_inv_luts = cfg_is_on("kora_rtm_create_inv_luts", true);  // only before there are LABs
    bool dup_bwd_flops = cfg_is_on("kora_rtm_dup_bwd_flops", false);
    bool convex_hull_place_flops = cfg_is_on("kora_retime_convex_hull_place_flops", false);  // early only

    // Folding synchronous controls into logic.
    bool disable_demux = cfg_is_on("kora_rtm_disable_demux", false);
    bool demux_all = cfg_is_on("kora_rtm_demux_all", false);  // also those that the registers share
    bool freeze_lut_count = cfg_is_on("kora_rtm_freeze_lut_count", false);
    int fanout_threshold = cfg_get_int_value("kora_retime_fanout_threshold", 100);  // of a backward move
    bool fix_skip_ff = cfg_is_on("kora_rtm_fix_skip_ff", true);

    // Legalisation.
    int legal_max_moves = cfg_get_int_value("kora_rtm_legal_max_moves", 100);
    bool defer_legal = cfg_is_on("kora_rtm_defer_legal", true);
    bool defer_bwd_legal = cfg_is_on("kora_rtm_defer_bwd_legal", true);
    bool bwd_legalize_fix = cfg_is_on("kora_rtm_bwd_legalize_fix", true);
    bool bypass_recover = cfg_is_on("kora_rtm_bypass_recover", true);
    bool demux_recover = cfg_is_on("kora_rtm_demux_recover", false);
    bool early_reset_anno = cfg_is_on("kora_rtm_early_reset_anno", false);

    // Sliding along wires.
    bool along_wire = cfg_is_on("kora_retime_along_wire", false);
    int wire_distance = cfg_get_int_value("kora_wire_retime_distant", 8);
    int wire_margin_diff = cfg_get_int_value("kora_wire_retime_margin_diff", 100);

    // Speed; none of these changes the result.
    bool single_core = cfg_is_on("kora_single_core", false);
    int parallel_threshold_fanout = cfg_get_int_value("kora_parallel_threshold_fanout", 10);
    int min_fanout_caching = cfg_get_int_value("kora_min_fanout_flopterm_caching", 5000);  // below 0: never
    int flop_free_threshold = cfg_get_int_value("kora_flop_free_threshold", 1000);

    // Debugging.
    MSG_D_LEVEL debug_level = cfg_is_on("kora_rtm_debug_msg", false) ? MSG_D_LEVEL_2 : MSG_D_LEVEL_3;
    bool cost_check = cfg_is_on("kora_rtm_cost_check", false);
    bool check_slack_discontinuity = cfg_is_on("kora_check_slack_discontinuity", false);
    bool dump_verilog = cfg_is_on("kora_rtm_dump_verilog", false);
};
