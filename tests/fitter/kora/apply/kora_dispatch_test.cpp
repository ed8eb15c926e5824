// Each flow, through the function that the host calls: its steps, and that the design is the better for it.
#include <gmock/gmock.h>

#include <filesystem>

#include "host/atoms/cga.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "ktl/ktl_enum_type.h"
#include "tests/fitter/kora/support/checked_stage.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/temporary_settings.h"
#include "tests/scratch_folder.h"

namespace {

// One clock, and all logic before the first of three registers: retiming has work to do.
void make_unbalanced_pipeline(ATOM_DESIGN& design) {
    const ATOM_CONTROLS controls = {design.clock("clk", 1000)};
    // Registers a and b start the logic, so the path through the eight LUTs begins and ends at a
    // register of the same clock.
    ATOM_SIGNAL signal = design.reg("a", design.input("in"), controls);
    const ATOM_SIGNAL other = design.reg("b", design.input("other"), controls);
    // The LUTs form one chain: f0 is an OR, f1 an AND, and so on up to f7, and each takes b as its
    // second input. All eight levels lie before the first q register, and none lies between the q
    // registers.
    for (int i = 0; i < 8; ++i)
        signal = design.lut("f" + std::to_string(i), i % 2 ? "A & B" : "A | B", {signal, other});
    design.output("out", design.reg_chain("q", signal, 3, controls).back());
}

// The steps of a stage, as its reports of fmax tell them.
std::string run_and_list_steps(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage) {
    // Each pair holds the start of a line of output and the short name that the expectations use.
    // No start is the beginning of another, so a line adds at most one name.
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
    // The names are found in the reports of fmax, so these must be on before the stage runs.
    cfg_set_value("report_fmax_per_phase", "on");
    std::string list;
    for (const std::string& line : run_checked_stage(design, stage)) {
        for (const auto& [start, step] : steps) {
            // The names are joined in the order of the output, with one space between them and
            // repeats kept: a list such as "late tricks tns tricks". A stage that reports no step
            // gives an empty string, which is what the rows with "" expect.
            if (line.starts_with(start)) list += (list.empty() ? "" : " ") + std::string(step);
        }
    }
    return list;
}

struct FLOW_STEPS {
    std::string settings;
    const char* steps;
};

// Runs one stage once for each row and compares the whole list of steps, so a step too many fails
// as well as one that is left out. The order within the list counts too.
void expect_steps(KORA_STRATEGY_TYPE stage, const std::vector<FLOW_STEPS>& rows) {
    const SCRATCH_FOLDER folder;
    // Some rows make the stage write dump_labs_ files. With the scratch folder as the working
    // folder, they don't land where the tests were started.
    std::filesystem::current_path(folder.path());
    for (const FLOW_STEPS& row : rows) {
        // The settings are in force from before the design is built until the end of the row, and
        // each row gets a design of its own. No row sees what an earlier one did to the netlist.
        const TEMPORARY_SETTINGS settings(row.settings);
        ATOM_DESIGN design;
        make_unbalanced_pipeline(design);
        design.begin_stage(stage);
        EXPECT_EQ(run_and_list_steps(design, stage), row.steps) << row.settings;
    }
}

TEST(KORA_DISPATCH, steps_of_the_interleave) {
    // Retiming is off in these rows. With a minimum success rate of -1 the tricks run all the
    // same, where the second row, which leaves the rate alone, gets none. One iteration keeps the
    // lists short. The comma at the end lets a row append its own settings.
    const std::string always = "kora_domain_max_iter=1,kora_rtm_min_success_rate=-1,";
    // Flow 2 gives "tricks tns tricks", and a critical range of 0 takes away the tns step together
    // with the tricks after it. The last row sets kora_domain_max_iter a second time: the later
    // value, 3, counts, and the tricks run three times.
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
    // The switches of the stage overrule the general one: kora_run_apl_flow=1 yields no steps once
    // kora_run_post_apl_flow is 0 or kora_run_post_ble is off. The early duplication shows as
    // "early" or, with kora_early_rdup_use_qdup, as "qdup". The last row shows that the interleave
    // can run in this stage too.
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
    // Without settings, late duplication is the one step. Flow 4 adds "tricks tns tricks", but
    // together with kora_run_post_quench_flow=2 it ends after the first tricks, so the setting for
    // the stage wins over the general one. Flow 33 adds one more round of tns and tricks than flow
    // 4. The last row has a dump on either side of the step.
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
    // The same flow that brings tricks after quench does nothing after clustering.
    expect_steps(KORA_POST_CLUSTER, {{"kora_run_flow=1", ""}});
}

TEST(KORA_DISPATCH, steps_after_quench_with_retiming) {
    // Late duplication is switched off here to keep "late" out of the lists, which then show just
    // how retiming, tricks and tns follow one another.
    const std::string late = "kora_run_late_retime=on,kora_run_rdup=0,kora_post_quench_tricks=roll,";
    const std::string tns = late + "kora_post_quench_tns_tricks=roll,kora_post_quench_crit_range=100,";
    const std::string last = "kora_post_quench_retime_cr3=200,";
    // The ranges decide where retiming comes. With cr0=100 and cr1=0 it precedes the tricks; with
    // cr3=200 it follows them and brings a second run of tricks, unless cr1=0 drops both. With tns
    // in the script, retiming comes twice, before tns and after the next tricks;
    // kora_roll_crit_range=400 leaves just the first, now with tricks of its own before tns.
    expect_steps(
        KORA_POST_QUENCH,
        {{late + "kora_post_quench_retime_cr0=100,kora_post_quench_retime_cr1=0", "retime tricks"},
         {late + last, "tricks retime tricks"},
         {late + last + "kora_post_quench_retime_cr1=0", "tricks"},
         {tns + last, "tricks retime tns tricks retime tricks"},
         {tns + last + "kora_roll_crit_range=400", "tricks retime tricks tns tricks"},
         {tns + last + "kora_roll_crit_range=400,kora_post_quench_retime_cr1=0", "tricks tns tricks"}});
}

TEST(KORA_DISPATCH, steps_after_routing) {
    // This flag, and not another stage, selects the flow after routing: the rows below still run
    // KORA_POST_QUENCH. It is set once, ahead of all the rows.
    SNAPBUILD_OP::set_place_fixup(true);
    const std::string own = "kora_run_post_route_flow=0,kora_post_route_tricks=roll,";
    // Flow 4 stops at "late tricks" here, while after quench it goes on to "tns tricks". The
    // second row switches the flow after routing off and gets that longer list back, so the stage
    // then falls back on its usual flow.
    expect_steps(
        KORA_POST_QUENCH,
        {{"kora_run_flow=4", "late tricks"},
         {"kora_run_flow=4,kora_run_post_route=off", "late tricks tns tricks"},
         {"kora_run_post_route_flow=1,kora_post_route_run_rdup=off", "tricks"},
         {own + "kora_post_route_dump_labs=1", "dump tricks dump"},
         {own + "kora_post_route_tns_tricks=move,kora_post_route_crit_range=50", "tricks tns tricks"},
         {own + "kora_post_route_retime_cr1=400", "tricks"},
         {own + "kora_post_route_retime_cr1=400,kora_run_late_retime=on", "tricks retime tricks"}});
    // With the flag set, the stage after placement keeps its own flow, which has no steps at 0
    // iterations. Once that flow is switched off, the one after routing takes its place, as its
    // "late tricks" shows.
    expect_steps(KORA_POST_APL_BLE, {{"kora_domain_max_iter=0", ""},
                                     {"kora_domain_max_iter=0,kora_run_post_ble=off", "late tricks"}});
    expect_steps(KORA_POST_LEGALISER, {{"", "late tricks"}});
}

// Runs the flow after routing, without tricks, on a design that shows each preparation. Names those that were made.
std::string run_and_list_preparations(DEV_FAMILY_ENUM family) {
    ATOM_DESIGN d(family);
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    // The two registers have the same input and clock and sit side by side at (3, 4), so the
    // second is redundant and can be merged into the first.
    CDB_ATOM_NODE* original = d.reg("r", x, {clk});
    CDB_ATOM_NODE* copy = d.reg("r_DUPLICATE", x, {clk});
    // An input serves as the clock of this register, and its pulse width is set to wide, so that a
    // reset to none can be noticed afterwards.
    CDB_ATOM_NODE* pulsed = d.reg("pulsed", x, {/*a local clock=*/x});
    cga_current_interface()->set_enum_data(pulsed, CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_WIDE);
    d.outputs("y", {original, copy, pulsed});
    d.put(original, 3, 4, 10);
    d.put(copy, 3, 4, 11);
    d.put(pulsed, 4, 4, 1);
    d.begin_stage(KORA_POST_QUENCH);
    // The merge may remove the copy from the netlist, so its id is read beforehand. Afterwards the
    // id is looked up, and the pointer isn't touched.
    const unsigned copy_id = copy->get_id();
    run_checked_stage(d, KORA_POST_QUENCH);

    // The stage has ended by now. A new session gives access to the placement and the constraints
    // as the stage left them.
    const KORA_SESSION session(KORA_POST_QUENCH);
    // Holds in each row, whatever was prepared: the register that remains is still at index 10 of
    // (3, 4).
    EXPECT_EQ(original->get_location_index(), session.design()->m_place_info->get_global_id(0, 3, 4, 10));
    int x1, y1, x2, y2;
    std::string made;
    if (!d.netlist()->find_atom(copy_id)) made += "merge ";
    if (KORA_DESIGN::get_pulse_width(pulsed).get() == TDC_PULSE_WIDTH_NONE) made += "pulse ";
    // Whether there is a constraint is all that counts. The corners are filled in because the call
    // asks for them, and nobody reads them.
    if (session.design()->get_atom_location_constraint(original, &x1, &y1, &x2, &y2)) made += "region ";
    return made;
}

TEST(KORA_DISPATCH, each_preparation_after_routing_has_its_switch) {
    // A row without a family uses DEV_FAMILY_ZANDOR. In DEV_FAMILY_KELVO no region is made.
    // Switching off the full reroute also stops the merge, unless kora_post_route_pre_merge is
    // turned on explicitly. The names come in the order in which they are checked, each with a
    // space after it, so the expected strings end in a space.
    const struct {
        const char* settings;
        const char* made;
        DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR;
    } rows[] = {
        {"", "merge pulse region "},
        {"", "merge pulse ", DEV_FAMILY_KELVO},
        {"kora_post_route_pre_merge=off", "pulse region "},
        {"kora_post_route_full_reroute=off", "pulse region "},
        {"kora_post_route_full_reroute=off,kora_post_route_pre_merge=on", "merge pulse region "},
        {"kora_post_route_reset_local_clock_tbff=off", "merge region "},
        {"kora_post_route_infer_clock_region_constraints=off", "merge pulse "},
    };
    SNAPBUILD_OP::set_place_fixup(true);
    // Without this the tricks would run too, and a change in the netlist could no longer be put
    // down to a preparation.
    cfg_set_value("kora_run_post_route_flow", "0");
    for (const auto& row : rows) {
        const TEMPORARY_SETTINGS settings(row.settings);
        EXPECT_EQ(run_and_list_preparations(row.family), row.made) << row.settings;
    }
}

TEST(KORA_DISPATCH, the_flows_in_labs_have_the_placed_chip_loaded) {
    // Stands in for the lab manager and counts the calls of load_lchip, without doing the work of
    // loading.
    struct LABS : FITTER_LABMGR {
        using FITTER_LABMGR::FITTER_LABMGR;
        MOCK_METHOD(void, load_lchip, (), (override));
    };
    // The chip is loaded once both after quench and after routing, and
    // kora_post_route_use_lchip=off prevents it in the latter.
    const struct {
        bool is_place_fixup;
        const char* settings;
        int loads;
    } rows[] = {{false, "", 1}, {true, "", 1}, {true, "kora_post_route_use_lchip=off", 0}};
    for (const auto& row : rows) {
        const TEMPORARY_SETTINGS settings(row.settings);
        SNAPBUILD_OP::set_place_fixup(row.is_place_fixup);
        ATOM_DESIGN design;
        design.output("y", design.input("x"));
        design.begin_stage(KORA_POST_QUENCH);
        LABS labs(design.utility());
        // The expectation must be in place before the flow starts. It is verified when labs goes
        // out of scope at the end of each row, so a count of 0 is checked as strictly as a count
        // of 1.
        EXPECT_CALL(labs, load_lchip).Times(row.loads);
        KORA_DESIGN::Init(KORA_POST_QUENCH);  // the stage takes this view over
        // The mock has to be put into the view after Init and before the call of kora, which then
        // works with it in place of the design's own manager.
        KORA_DESIGN::Get()->m_lab_mgr = &labs;
        kora(KORA_POST_QUENCH);
    }
}

TEST(KORA_DISPATCH, no_flow_runs_in_a_family_that_the_tricks_dont_know) {
    cfg_set_value("kora_run_flow", "1");
    // The first entry spells out std::pair because the type of the list is deduced from it; the
    // others are converted. In the last family even late duplication, which runs without any
    // settings elsewhere, stays away.
    for (const auto& [family, steps] : {std::pair(DEV_FAMILY_TESKA, "late tricks"),
                                        {DEV_FAMILY_MORPA, "late tricks"},
                                        {DEV_FAMILY_ULVIN_34, ""}}) {
        ATOM_DESIGN design(family);
        make_unbalanced_pipeline(design);
        design.begin_stage(KORA_POST_QUENCH);
        EXPECT_EQ(run_and_list_steps(design, KORA_POST_QUENCH), steps) << family;
    }
}

TEST(KORA_DISPATCH, the_interleave_spares_a_pair_of_clocks_on_which_retiming_has_stalled) {
    const TEMPORARY_SETTINGS settings(
        "kora_run_early_retime=on,kora_domain_max_iter=1,kora_interleave_tricks=move");
    // With a minimum rate of 0 a pair of clocks can count as stalled; with -1 it can't. The same
    // design is run both ways, so the difference in the result comes from the rate alone.
    for (const bool can_stall : {true, false}) {
        cfg_set_value("kora_rtm_min_success_rate", can_stall ? "0" : "-1");
        ATOM_DESIGN d;
        make_unbalanced_pipeline(d);
        // On the other clock a move would gain, and retiming has no register that it may take.
        const ATOM_CONTROLS controls = {d.clock("second", 500)};
        // The register and the LUT form a loop. The register is therefore made without an input,
        // and gets it from connect once the LUT exists.
        CDB_ATOM_NODE* toggle = d.reg("toggle", {}, controls);
        CDB_ATOM_NODE* far = d.lut("far", "A & !B", {d.input("go"), toggle});
        d.connect(toggle, DB_DATAIN, far);
        d.output("toggled", toggle);
        d.set_grid(30, 30);
        // The two ends are 25 - 2 = 23 columns apart, far enough for a move to pay.
        d.place(toggle, 2, 2);
        d.place(far, 25, 25);
        d.begin_stage(KORA_POST_APL_BLE);
        EXPECT_NE(run_and_list_steps(d, KORA_POST_APL_BLE), "") << "the first pair has its turn";
        // Equality with can_stall tests both directions: the distance must still be 23 if the pair
        // was spared, and must differ from 23 if the tricks had their turn. It doesn't matter
        // which of the two atoms moved.
        EXPECT_EQ(far->get_x() - toggle->get_x() == 23, can_stall);
    }
}

TEST(KORA_DISPATCH, an_illegal_lab_can_be_made_an_error) {
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    ATOM_DESIGN design;
    CDB_ATOM_NODE* lut = design.lut("f", "!A", {design.input("a")});
    design.output("y", lut);
    design.begin_stage(KORA_POST_QUENCH);
    FITTER_LABMGR* labs = design.fitter()->get_lab_mgr();
    // Puts a LUT where a register belongs, which makes the lab illegal before the stage starts.
    labs->add_atom_to_slot(lut, labs->get_atom_lab(lut, nullptr, nullptr), 0, /*a register's fragment=*/1);
    cfg_set_value("kora_dispatch_check_legal", "3");
    // The check ends the process, so kora runs in a child process, and the test looks for
    // "all_legal" in what that prints to its error output.
    EXPECT_DEATH(kora(KORA_POST_QUENCH), "all_legal");
}

// The names of the solutions that a stage tries.
std::set<std::string> run_and_list_tries(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage) {
    std::set<std::string> tried;
    for (const std::string& line : run_checked_stage(design, stage)) {
        // Takes the word after "TRY ", which is 4 characters long. In a line that starts with "TRY
        // MOVE " the next space is at 8, and 8 - 4 = 4 characters give "MOVE". Without a second
        // space the rest of the line is taken. The set drops repeats and the order of the tries.
        if (line.starts_with("TRY ")) tried.insert(line.substr(4, line.find(' ', 4) - 4));
    }
    return tried;
}

TEST(KORA_DISPATCH, the_word_of_a_script_decides_between_moves_and_copies) {
    const std::pair<const char*, std::set<std::string>> rows[] = {{"move", {"HALF-ALE", "MOVE"}},
                                                                  {"dup", {"DUP"}}};
    // Late duplication is off, so that copies can come from the script alone. The critical range
    // gives the tns step paths to work on.
    const TEMPORARY_SETTINGS settings("kora_run_rdup=0,kora_post_quench_crit_range=300");
    for (const auto& [script, tried] : rows) {
        cfg_set_value("kora_post_quench_tns_tricks", script);
        ATOM_DESIGN design;
        make_atom_sample(design, 600, 2);
        design.begin_stage(KORA_POST_QUENCH);
        // The sets must be equal: a script with "move" may try no copy, and one with "dup" no
        // move.
        EXPECT_EQ(run_and_list_tries(design, KORA_POST_QUENCH), tried);
    }
}

TEST(KORA_DISPATCH, only_the_script_for_the_worst_paths_works_on_their_ends) {
    const std::pair<const char*, bool> rows[] = {
        {"kora_post_quench_tricks=move", true},
        {"kora_post_quench_tns_tricks=move,kora_post_quench_crit_range=100", false}};
    for (const auto& [script, end_moves] : rows) {
        const TEMPORARY_SETTINGS settings(script);
        ATOM_DESIGN d(DEV_FAMILY_KELVO);
        const ATOM_BUS chain = d.reg_chain("r", d.input("in"), 2, {d.clock("clk", 500)});
        d.output("out", chain[1]);
        d.set_grid(30, 30);
        d.place(chain[0].atom(), 2, 2);
        d.place(chain[1].atom(), 20, 20);
        // With the first register locked, the path between the two can be shortened by moving its
        // end, chain[1], and in no other way that moves a register.
        d.lock(chain[0].atom());
        d.begin_stage(KORA_POST_QUENCH);
        run_checked_stage(d, KORA_POST_QUENCH);
        // Column 20 is where the end was placed. The script for the worst paths must take it to
        // another column, and the tns script must leave it there.
        EXPECT_EQ(chain[1].atom()->get_x() != 20, end_moves) << script;
    }
}

// The register has about 1,700 ps more to spare before it than behind it.
TEST(KORA_DISPATCH, early_duplication_is_more_choosy_than_late) {
    const TEMPORARY_SETTINGS settings("kora_run_rdup=3,kora_rdup_max_fanout=2");
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        ATOM_DESIGN d;
        const ATOM_CONTROLS controls = {d.clock("clk", 1000)};
        const ATOM_BUS chain = d.reg_chain("r", d.input("in"), 2, controls);
        // Four registers load the last one of the chain, twice the maximum fanout of 2 that is set
        // above, and they are placed 18 columns and rows away from it.
        const ATOM_BUS loads = d.regs("load", ATOM_BUS(4, chain.back()), controls);
        d.outputs("out", loads);
        d.set_grid(30, 30);
        for (const ATOM_SIGNAL& reg : chain) d.place(reg.atom(), 2, 2);
        for (const ATOM_SIGNAL& reg : loads) d.place(reg.atom(), 20, 20);
        d.begin_stage(stage);
        const auto takes_register = testing::Contains(testing::MatchesRegex("Created .* clusters"));
        // Both stages get the same design and settings. The line about created clusters must
        // appear after quench and must not appear after placement.
        EXPECT_EQ(testing::Value(run_checked_stage(d, stage), takes_register), stage == KORA_POST_QUENCH);
    }
}

// Behind deep logic, and with loads all over the device: retiming would like to spread the logic over all
// registers, and duplication to give far loads a copy.
TEST(KORA_DISPATCH, synchronisers_stay_whole) {
    const TEMPORARY_SETTINGS settings(
        "kora_apply_use_racad=off,kora_run_early_retime=on,kora_run_late_retime=on,kora_run_rdup=3,"
        "kora_rdup_max_fanout=3,kora_post_quench_tricks=roll ; mdup ; rdup ; bdup ; resyn");
    ATOM_DESIGN d;
    const ATOM_SIGNAL pin = d.input("pin"), other_pin = d.input("other_pin");
    const ATOM_CONTROLS controls = {d.clock("clk", 500)}, other_controls = {d.clock("other_clk", 500)};
    const ATOM_SIGNAL begin = d.reg("begin", other_pin, other_controls);
    // Adds eight LUTs in a row behind a signal, with alternating functions and begin as the second
    // input of each. The name is a prefix and must differ from call to call.
    const auto add_logic = [&](const std::string& name, ATOM_SIGNAL signal) {
        for (int i = 0; i < 8; ++i)
            signal = d.lut(name + std::to_string(i), i % 2 ? "A & B" : "A | B", {signal, begin});
        return signal;
    };
    const ATOM_SIGNAL source = d.reg("source", add_logic("before", begin), other_controls);
    const ATOM_BUS from_pin = d.reg_chain("from_pin", pin, 2, controls);
    const ATOM_BUS from_clock = d.reg_chain("from_clock", source, 2, controls);
    for (int i = 0; i < 16; ++i) {
        const std::string name = "load" + std::to_string(i);
        // Even loads hang on from_clock and odd ones on from_pin, eight on each, well above the
        // maximum fanout of 3. The columns go 2, 2, 25, 25 and then repeat, so loads 0 and 2 pull
        // from_clock to both sides, and loads 1 and 3 do the same to from_pin.
        const ATOM_SIGNAL load =
            d.reg(name, add_logic(name + "_", i % 2 ? from_pin[1] : from_clock[1]), controls);
        d.place(load.atom(), float(i % 4 < 2 ? 2 : 25), float(2 + i));
        d.output(name + "_pin", load);
    }
    d.set_grid(30, 30);

    // The connections into and inside the three synchronisers. The fanout of their last registers
    // is free, so begin, from_pin[1] and from_clock[1] don't appear as drivers.
    const std::pair<ATOM_SIGNAL, ATOM_SIGNAL> links[] = {{other_pin, begin},
                                                         {pin, from_pin[0]},
                                                         {from_pin[0], from_pin[1]},
                                                         {source, from_clock[0]},
                                                         {from_clock[0], from_clock[1]}};
    // The stages work on the same design one after another, so each starts from what the one
    // before it has made.
    for (const KORA_STRATEGY_TYPE stage : {KORA_PRE_APL_BLE, KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        d.begin_stage(stage);
        run_checked_stage(d, stage, /*is_guarding=*/true);
        for (const auto& [driver, load] : links) {
            // A copy of the load would give the driver a second fanout, and logic or another
            // register in between would make its first fanout a different atom. The two checks
            // together rule out both.
            EXPECT_TRUE(driver.driver()->has_fanout_exactly(1)) << driver.atom()->get_string_hpath();
            EXPECT_EQ(driver.driver()->get_first_fanout(CDB_TRAVERSE::FLAT)->get_my_node(), load.atom());
        }
    }
}

// One row of the table of flows. The solutions in tried must be among those that the stage tries;
// others may occur as well.
struct FLOW {
    const char* name;
    KORA_STRATEGY_TYPE stage;
    const char* settings;
    std::set<std::string> tried;  // names of solutions
    bool is_place_fixup = false;
};

// Opens a session for this one reading and closes it on return, so that the reading after the
// stage sees the changed design and not an old view. A higher result is better.
int get_wns_cost(KORA_STRATEGY_TYPE stage) {
    const KORA_SESSION session(stage);
    return session.timing()->get_wns_cost(session.timing()->get_wns_map());
}

class KORA_FLOW : public testing::TestWithParam<std::tuple<FLOW, DEV_FAMILY_ENUM>> {};

TEST_P(KORA_FLOW, gains_and_keeps_function_and_placement) {
    const auto& [flow, family] = GetParam();
    const TEMPORARY_SETTINGS settings(flow.settings);
    // These values are set after those of the flow, and so hold for all flows.
    cfg_set_value("kora_apply_cfi_check", "2");
    cfg_set_value("kora_apply_use_racad", "off");  // the gain is measured without skews
    cfg_set_value("kora_pre_apl_ble_clear_placement", "off");
    ATOM_DESIGN design(family);
    make_atom_sample(design, 600, 2);
    design.begin_stage(flow.stage);
    SNAPBUILD_OP::set_place_fixup(flow.is_place_fixup);
    // Read with the stage and the flag already set up, so that both readings are taken under the
    // same conditions and differ by the work of the flow.
    const int cost_before = get_wns_cost(flow.stage);

    EXPECT_THAT(run_and_list_tries(design, flow.stage), testing::IsSupersetOf(flow.tried));
    EXPECT_GT(get_wns_cost(flow.stage), cost_before);
}

// The rows on the interleave use a minimum success rate of -1, so that the rounds go on even if
// retiming gains nothing. The last row needs no settings: its flag alone leads to the flow after
// routing.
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

// Each of the 8 flows runs in both families, which makes 16 tests.
INSTANTIATE_TEST_SUITE_P(flows, KORA_FLOW,
                         testing::Combine(testing::ValuesIn(FLOWS),
                                          testing::Values(DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO)),
                         [](const auto& info) {
                             // The name of the flow and the number of the family make up the name
                             // of the test. Names in FLOWS must therefore be unique and consist of
                             // letters, digits and underscores, as GoogleTest demands.
                             return std::get<FLOW>(info.param).name +
                                    ("_family_" + std::to_string(std::get<1>(info.param)));
                         });

}  // namespace
