// Each flow, through the function that the host calls: its steps, and that the design is the better for it.
#include <gmock/gmock.h>

#include <filesystem>

#include "fitter/kora/h/kora.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/temporary_settings.h"
#include "tests/scratch_folder.h"

namespace {

// One clock, and all logic before the first of three registers: retiming has work to do.
void make_unbalanced_pipeline(ATOM_DESIGN& design) {
    const ATOM_CONTROLS controls = {design.clock("clk", 1000)};
    ATOM_SIGNAL signal = design.reg("a", design.input("in"), controls);
    const ATOM_SIGNAL other = design.reg("b", design.input("other"), controls);
    for (int i = 0; i < 8; ++i)
        signal = design.lut("f" + std::to_string(i), i % 2 ? "A & B" : "A | B", {signal, other});
    design.output("out", design.reg_chain("q", signal, 3, controls).back());
}

// The steps of a stage, as its reports of fmax tell them.
std::string run_and_list_steps(KORA_STRATEGY_TYPE stage) {
    const std::pair<const char*, const char*> steps[] = {
        {"Before KORA_APPLY::apply_crit_paths:", "tricks"},
        {"Before KORA_APPLY::apply_tns:", "tns"},
        {"Before KORA_APPLY::apply_post_dfs:", "preroll"},
        {"Before retime:", "retime"},
        {"Before early qdup:", "qdup"},
        {"Before early rdup:", "early"},
        {"Before late rdup:", "late"},
        {"Wrote file dump_labs_", "dump"},
    };
    DEBUG_LINES lines;
    cfg_set_value("report_fmax_per_phase", "on");
    EXPECT_EQ(kora(stage), 1);
    std::string list;
    for (const std::string& line : lines.take()) {
        for (const auto& [start, step] : steps) {
            if (line.starts_with(start)) list += (list.empty() ? "" : " ") + std::string(step);
        }
    }
    return list;
}

struct FLOW_STEPS {
    std::string settings;
    const char* steps;
};

void expect_steps(KORA_STRATEGY_TYPE stage, const std::vector<FLOW_STEPS>& rows) {
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    for (const FLOW_STEPS& row : rows) {
        const TEMPORARY_SETTINGS settings(row.settings);
        ATOM_DESIGN design;
        make_unbalanced_pipeline(design);
        design.begin_stage(stage);
        EXPECT_EQ(run_and_list_steps(stage), row.steps) << row.settings;
    }
}

TEST(KORA_DISPATCH, steps_of_the_interleave) {
    const std::string always = "kora_domain_max_iter=1,kora_rtm_min_success_rate=-1,";
    expect_steps(KORA_PRE_APL_BLE,
                 {{always, ""},
                  {"kora_run_interleave_flow=1", ""},  // retiming is off, and so has no success
                  {always + "kora_run_interleave_flow=1", "tricks"},
                  {always + "kora_run_interleave_flow=1,kora_run_pre_apl=off", ""},
                  {always + "kora_run_interleave_flow=2", "tricks tns tricks"},
                  {always + "kora_run_interleave_flow=2,kora_interleave_crit_range=0", "tricks"},
                  {always + "kora_interleave_tns_tricks=move,kora_interleave_crit_range=50", "tns"},
                  {always + "kora_interleave_tricks=roll,kora_domain_max_iter=3", "tricks tricks tricks"}});
}

TEST(KORA_DISPATCH, steps_after_placement) {
    expect_steps(
        KORA_POST_APL_BLE,
        {{"", ""},
         {"kora_run_apl_flow=1,kora_run_rdup=1", "tricks early tns tricks"},
         {"kora_run_apl_flow=1,kora_run_post_apl_flow=0", ""},
         {"kora_run_apl_flow=1,kora_run_post_ble=off", ""},
         {"kora_apl_ble_tricks=mdup,kora_run_rdup=3,kora_early_rdup_use_qdup=on", "tricks qdup"},
         {"kora_run_rdup=3,kora_early_rdup_use_hfs=off", ""},
         {"kora_domain_max_iter=1,kora_rtm_min_success_rate=-1,kora_run_interleave_flow=1", "tricks"}});
}

TEST(KORA_DISPATCH, steps_after_quench) {
    expect_steps(KORA_POST_QUENCH, {{"", "late"},
                                    {"kora_run_rdup=0", ""},
                                    {"kora_late_rdup_use_hfs=off", ""},
                                    {"kora_run_flow=1,kora_run_post_quench=off", ""},
                                    {"kora_run_flow=4,kora_run_post_quench_flow=2", "late tricks"},
                                    {"kora_run_flow=3,kora_dispatch_pre_roll=1", "preroll late tricks"},
                                    {"kora_run_flow=4", "late tricks tns tricks"},
                                    {"kora_run_flow=33", "late tricks tns tricks tns tricks"},
                                    {"kora_run_flow=1,kora_post_quench_retime_cr3=100", "late tricks tricks"},
                                    {"kora_post_quench_tricks=roll;no_trick", "late"},
                                    {"kora_dispatch_check_legal=2", "dump late dump"}});
    expect_steps(KORA_POST_CLUSTER, {{"kora_run_flow=1", ""}});
}

TEST(KORA_DISPATCH, steps_after_quench_with_retiming) {
    const std::string late = "kora_run_late_retime=on,kora_run_rdup=0,kora_post_quench_tricks=roll,";
    const std::string tns = late + "kora_post_quench_tns_tricks=roll,kora_post_quench_crit_range=100,";
    const std::string last = "kora_post_quench_retime_cr3=200,";
    expect_steps(
        KORA_POST_QUENCH,
        {{late + "kora_post_quench_retime_cr0=100,kora_post_quench_retime_cr1=0", "retime tricks"},
         {late + last, "tricks retime tricks"},
         {tns + last, "tricks retime tns tricks retime tricks"},
         {tns + last + "kora_roll_crit_range=400", "tricks retime tricks tns tricks"},
         {tns + last + "kora_roll_crit_range=400,kora_post_quench_retime_cr1=0", "tricks tns tricks"}});
}

TEST(KORA_DISPATCH, steps_after_routing) {
    SNAPBUILD_OP::set_place_fixup(true);
    const std::string own = "kora_run_post_route_flow=0,kora_post_route_tricks=roll,";
    expect_steps(
        KORA_POST_QUENCH,
        {{"kora_run_flow=4", "late tricks"},
         {"kora_run_flow=4,kora_run_post_route=off", "late tricks tns tricks"},
         {"kora_run_post_route_flow=1,kora_post_route_run_rdup=off", "tricks"},
         {own + "kora_post_route_dump_labs=1", "dump tricks dump"},
         {own + "kora_post_route_tns_tricks=move,kora_post_route_crit_range=50", "tricks tns tricks"},
         {own + "kora_post_route_retime_cr1=400", "tricks"},
         {own + "kora_post_route_retime_cr1=400,kora_run_late_retime=on", "tricks retime tricks"}});
}

TEST(KORA_DISPATCH, an_illegal_lab_can_be_made_an_error) {
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    ATOM_DESIGN design;
    CDB_ATOM_NODE* lut = design.lut("f", "!A", {design.input("a")});
    design.output("y", lut);
    design.begin_stage(KORA_POST_QUENCH);
    FITTER_LABMGR* labs = design.fitter()->get_lab_mgr();
    labs->add_atom_to_slot(lut, labs->get_atom_lab(lut, nullptr, nullptr), 0, /*a register's fragment=*/1);
    cfg_set_value("kora_dispatch_check_legal", "3");
    EXPECT_DEATH(kora(KORA_POST_QUENCH), "all_legal");
}

// The names of the solutions that a stage tries.
std::set<std::string> run_and_list_tries(KORA_STRATEGY_TYPE stage) {
    DEBUG_LINES lines;
    EXPECT_EQ(kora(stage), 1);
    std::set<std::string> tried;
    for (const std::string& line : lines.take()) {
        if (line.starts_with("TRY ")) tried.insert(line.substr(4, line.find(' ', 4) - 4));
    }
    return tried;
}

TEST(KORA_DISPATCH, the_word_of_a_script_decides_between_moves_and_copies) {
    const std::pair<const char*, std::set<std::string>> rows[] = {{"move", {"HALF-ALE", "MOVE"}},
                                                                  {"dup", {"DUP"}}};
    const TEMPORARY_SETTINGS settings("kora_run_rdup=0,kora_post_quench_crit_range=300");
    for (const auto& [script, tried] : rows) {
        cfg_set_value("kora_post_quench_tns_tricks", script);
        ATOM_DESIGN design;
        make_atom_sample(design, 600, 2);
        design.begin_stage(KORA_POST_QUENCH);
        EXPECT_EQ(run_and_list_tries(KORA_POST_QUENCH), tried);
    }
}

struct FLOW {
    const char* name;
    KORA_STRATEGY_TYPE stage;
    const char* settings;
    std::set<std::string> tried;  // names of solutions
    bool is_place_fixup = false;
};

int get_wns_cost(KORA_STRATEGY_TYPE stage) {
    const KORA_SESSION session(stage);
    return session.timing()->get_wns_cost(session.timing()->get_wns_map());
}

class KORA_FLOW : public testing::TestWithParam<std::tuple<FLOW, DEV_FAMILY_ENUM>> {};

TEST_P(KORA_FLOW, gains_and_keeps_function_and_placement) {
    const auto& [flow, family] = GetParam();
    const TEMPORARY_SETTINGS settings(flow.settings);
    cfg_set_value("kora_apply_cfi_check", "2");
    cfg_set_value("kora_apply_use_racad", "off");  // the gain is measured without skews
    cfg_set_value("kora_pre_apl_ble_clear_placement", "off");
    ATOM_DESIGN design(family);
    make_atom_sample(design, 600, 2);
    design.begin_stage(flow.stage);
    SNAPBUILD_OP::set_place_fixup(flow.is_place_fixup);
    ATOM_SIMULATOR before(design.netlist());
    const int cost_before = get_wns_cost(flow.stage);
    const FITTER_PLACEMENT_CHECK check;

    EXPECT_THAT(run_and_list_tries(flow.stage), testing::IsSupersetOf(flow.tried));
    EXPECT_EQ(check.find_fault(), "");
    EXPECT_EQ(find_difference(before, design.netlist()), "");
    EXPECT_GT(get_wns_cost(flow.stage), cost_before);
}

const FLOW FLOWS[] = {
    {"interleave_before_placement",
     KORA_PRE_APL_BLE,
     "kora_run_interleave_flow=2,kora_run_pre_apl_retime=on,kora_rtm_min_success_rate=-1,kora_domain_max_"
     "iter=2",
     {"RESYN"}},
    {"interleave_after_placement",
     KORA_POST_APL_BLE,
     "kora_run_interleave_flow=1,kora_run_early_retime=on,kora_rtm_min_success_rate=-1,kora_domain_max_iter="
     "2",
     {"RESYN"}},
    {"after_placement", KORA_POST_APL_BLE, "kora_run_apl_flow=1,kora_run_rdup=3", {"RESYN"}},
    {"after_quench_2", KORA_POST_QUENCH, "kora_run_flow=2", {"MOVE", "RESYN"}},
    {"after_quench_3",
     KORA_POST_QUENCH,
     "kora_run_flow=3,kora_dispatch_pre_roll=1,kora_run_late_retime=on",
     {"MOVE", "RESYN"}},
    {"after_quench_33", KORA_POST_QUENCH, "kora_run_flow=33,kora_post_quench_new_tns=off", {"MOVE", "RESYN"}},
    {"after_quench_queued_timing",
     KORA_POST_QUENCH,
     "kora_run_flow=4,kora_use_tdc_taint=on",
     {"MOVE", "RESYN"}},
    {"after_routing", KORA_POST_QUENCH, "", {"MOVE", "RESYN"}, /*is_place_fixup=*/true},
};

INSTANTIATE_TEST_SUITE_P(flows, KORA_FLOW,
                         testing::Combine(testing::ValuesIn(FLOWS),
                                          testing::Values(DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO)),
                         [](const auto& info) {
                             return std::get<FLOW>(info.param).name +
                                    ("_family_" + std::to_string(std::get<1>(info.param)));
                         });

}  // namespace
