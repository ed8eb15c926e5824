// Whole passes.
#include <gmock/gmock.h>

#include "host/common/khd.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/retime/retiming.h"
#include "tests/restart_with_settings.h"
#include "tests/scratch_folder.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsSupersetOf;

// Four bits pass `first` levels of logic, a rank of registers, and `second` levels. Each level mixes
// neighbouring bits. Pins at the first and last level hold the outer registers.
void add_pipeline(ATOM_DESIGN& d, const std::string& name, const ATOM_CONTROLS& controls, int first,
                  int second) {
    // Each rank holds four registers. With the cut and the "_out" rank there are 12, the number
    // that later tests expect to see collected.
    ATOM_BUS bus = d.regs(name + "_in", d.inputs(name, 4), controls);
    // The pin reaches all the tables of level 0, even those whose equation has no C. It has no
    // register to give up, so the "_in" rank cannot move forward over them.
    const ATOM_SIGNAL holder = d.input(name + "_holder");
    for (int level = 0; level < first + second; ++level) {
        // The cut goes in ahead of the level numbered `first`. With 1 and 7 it feeds level 1, and
        // levels 1 to 7 lie behind it.
        if (level == first) bus = d.regs(name + "_cut", bus, controls);
        ATOM_BUS next;
        for (size_t i = 0; i < bus.size(); ++i) {
            // The last bit wraps round to bit 0, so each signal feeds two tables, and a register
            // is free to go only when both have been crossed.
            next.push_back(d.lut(stl_sprintf("%s_%d_%zu", name.c_str(), level, i),
                                 i % 2 ? "A | B | C" : "(A&!B) | (!A&B)",
                                 {bus[i], bus[(i + 1) % bus.size()], level == 0 ? holder : ATOM_SIGNAL()}));
        }
        bus = next;
    }
    // These pins see the last level without a register, which keeps the "_out" rank from moving
    // back over it.
    d.outputs(name + "_tap", bus);
    d.outputs(name + "_y", d.regs(name + "_out", bus, controls));
}

class UnevenPipeline : public testing::TestWithParam<std::tuple<KORA_STRATEGY_TYPE, bool>> {};

// The forward case has one level before the cut and seven behind it, so only a forward move evens
// them out. The backward case is the mirror image.
TEST_P(UnevenPipeline, IsBalanced) {
    const auto [stage, forward] = GetParam();
    RETIMING_LINES lines;
    set({{"kora_run_pre_apl_retime", "on"}, {"kora_run_early_retime", "on"}, {"kora_run_late_retime", "on"}});
    constexpr int PERIOD = 500;
    ATOM_DESIGN d;
    add_pipeline(d, "p", {d.clock("clk", PERIOD), d.input("enable"), d.input("clear")}, forward ? 1 : 7,
                 forward ? 7 : 1);
    RETIMING_STAGE r(d, stage);
    // Slack is the period less the longest delay, so this difference is the delay itself.
    const int before = PERIOD - r.worst_slack();

    r.algorithm.Run();

    const int after = PERIOD - r.worst_slack();
    std::cout << "The period fell from " << before << " to " << after << " ps\n";
    // Counted in levels, 5/7 is about 0.71 and passes, while 6/7 is about 0.86 and fails.
    EXPECT_LT(after, before * 3 / 4);  // seven levels have become four or five
    EXPECT_THAT(lines.take(), Contains(HasSubstr(forward ? "FwdSucess" : "BwdSucess")));
    EXPECT_EQ(r.find_fault(), "");
}

// Three stages times two directions give six cases.
INSTANTIATE_TEST_SUITE_P(, UnevenPipeline,
                         testing::Combine(testing::Values(KORA_PRE_APL_BLE, KORA_POST_APL_BLE,
                                                          KORA_POST_QUENCH),
                                          testing::Bool()));

TEST(Retiming, RunsOnlyWhereItIsSwitchedOn) {
    RETIMING_LINES lines;
    const struct {
        KORA_STRATEGY_TYPE stage;
        const char* setting;
        // The rows with 6, binary 110, take the lowest bit for pass 1: that pass is off and pass 3
        // is on.
        const char* mask;
        int placer_pass;
        bool runs;
    } rows[] = {
        {KORA_PRE_APL_BLE, "kora_run_pre_apl_retime", "", 1, true},
        {KORA_PRE_APL_BLE, "kora_run_early_retime", "", 1, false},
        {KORA_POST_APL_BLE, "kora_run_early_retime", "", 1, true},
        {KORA_POST_APL_BLE, "kora_run_early_retime", "", 2, false},
        {KORA_POST_APL_BLE, "kora_run_early_retime", "6", 1, false},
        {KORA_POST_APL_BLE, "kora_run_early_retime", "6", 3, true},
        {KORA_POST_APL_BLE, "kora_run_late_retime", "", 1, false},
        {KORA_POST_QUENCH, "kora_run_late_retime", "", 2, true},
        {KORA_POST_QUENCH, "kora_run_early_retime", "", 1, false},
    };
    // Each row switches on a single setting and clears it at the end, or it would still be on for
    // the next row.
    for (const auto& row : rows) {
        set({{row.setting, "on"}, {"kora_early_retime_run_mask", row.mask}});
        ATOM_DESIGN d;
        add_pipeline(d, "p", {d.clock("clk", 500)}, 1, 5);
        RETIMING_STAGE r(d, row.stage);
        r.context.design->m_vpr_facade->set_pass_number(row.placer_pass);
        // The result is 1 whether or not the pass was switched on, so the success rate and the
        // message have to tell the two apart.
        EXPECT_EQ(r.algorithm.Run(), 1);
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        EXPECT_EQ(r.algorithm.SuccessRate() > 0, row.runs);
        // The count must be 0 or 1 for each row, which works because take() also empties the
        // collected lines.
        EXPECT_EQ(std::ranges::count(lines.take(), "KORA Retime disabled."), !row.runs);
        set({{row.setting, ""}});
    }
}

TEST(Retiming, SaysOnceThatItLeavesReconfigurablePartitionsAlone) {
    if (!restart_with_settings("kora_run_early_retime = on")) return;  // once in a process
    RETIMING_LINES lines;
    ATOM_DESIGN d;
    CDB_ATOM_NODE* ff = d.reg("r", d.input("x"), {d.clock("clk", 500)});
    d.output("y", ff);
    // This is the design's only register, so a pass that leaves the partition alone has none to
    // work on.
    KHD_ROOT::get()->get_partition_model("")->add_partition(ff->get_instance_name(), /*is_pr=*/true);
    RETIMING_STAGE r(d, KORA_POST_APL_BLE);
    r.algorithm.Run();
    // A second pass in the same process finds no registers either, and says so again, but must not
    // repeat the remark about partitions.
    KORA_RETIME(&r.strategy, KORA_ALL_DOMAINS).Run();
    EXPECT_THAT(lines.take(),
                AllOf(Contains(HasSubstr("partial reconfiguration partitions are not")).Times(1),
                      Contains("No flops in design!").Times(2)));
}

TEST(Retiming, CountsWhatItDid) {
    RETIMING_LINES lines;
    set({{"kora_run_early_retime", "on"}});
    ATOM_DESIGN d;
    add_pipeline(d, "p", {d.clock("clk", 500)}, 1, 5);
    RETIMING_STAGE r(d, KORA_POST_APL_BLE);
    // Taken before the pass, since the reported number of added registers is the difference from
    // this.
    const int registers = r.count_registers();
    r.algorithm.Run();

    const std::vector<std::string> texts = lines.take();
    const auto count = [&](const char* part) {
        return int(std::ranges::count_if(texts, [&](auto& text) { return text.find(part) != text.npos; }));
    };
    // Without their first letter the words match forward and backward moves alike.
    const int kept = count("wdSucess"), tried = kept + count("wdFailed");
    EXPECT_FLOAT_EQ(r.algorithm.SuccessRate(), float(kept) / float(tried));
    // The pipeline has no control but its clock, so nothing needs folding and the inverters are
    // the only tables added.
    EXPECT_THAT(
        texts,
        IsSupersetOf<std::string>(
            {"Collected 12 retime-able flops.", "Queue size set to 12.",
             "Stopping since no further improvement can be done.", stl_sprintf("Num Moves Tried: %d", tried),
             stl_sprintf("Fmax improving moves: %d [%.2f%%]", count("](1)"), 100.0 * count("](1)") / tried),
             stl_sprintf("Num Flops Added: %d", r.count_registers() - registers),
             stl_sprintf("Num LUTs Added: %zu", r.atoms_named("~RTINV").size())}));
}

// A design with two clocks, of which "slow" has the worse slack.
class TwoClocks : public testing::Test {
protected:
    TwoClocks() {
        set({{"kora_run_early_retime", "on"}});
        add_pipeline(d, "fast", {d.clock("fast", 900)}, 1, 5);
        add_pipeline(d, "slow", {d.clock("slow", 300)}, 1, 9);
        // The stage is built last because it works on the finished design, hence the optional. It
        // is declared after the design, so it is also destroyed before it.
        r.emplace(d, KORA_POST_APL_BLE);
        r->session.timing()->get_wns_domains(domains);
    }

    RETIMING_LINES lines;
    ATOM_DESIGN d;
    std::optional<RETIMING_STAGE> r;
    std::vector<TDC_INCR_WNS_DOMAIN> domains;
};

TEST_F(TwoClocks, APassForOneLeavesTheOtherAlone) {
    const TDC_WNS_MAP before = r->session.timing()->get_wns_map();
    // Index 0 is "fast" and index 1 is "slow", as the warning expected for index 1 in a later test
    // shows.
    KORA_RETIME(&r->strategy, domains[0]).Run();
    const TDC_WNS_MAP after = r->session.timing()->get_wns_map();
    EXPECT_GT(after.at(domains[0]).slack, before.at(domains[0]).slack);
    // Exact equality is meant: a pass for "fast" may not shift the other clock at all.
    EXPECT_EQ(after.at(domains[1]).slack, before.at(domains[1]).slack);
    // Only the 12 registers of "fast" count, out of 24 in the design.
    EXPECT_THAT(lines.take(), Contains("Collected 12 retime-able flops."));
}

TEST_F(TwoClocks, APairIsGivenUpAfterAFruitlessPass) {
    // Four passes for "fast" come before one for "slow".
    for (const int i : {0, 0, 0, 0, 1})
        r->strategy.append(std::make_unique<KORA_RETIME>(&r->strategy, domains[i]));
    r->strategy.Run();
    const auto passes = std::ranges::count(lines.take(), "KORA Retiming Statistics:");
    EXPECT_GE(passes, 2);
    // At most four of the five may run, so at least one for "fast" is skipped. The last check
    // shows that giving up "fast" does not take "slow" with it.
    EXPECT_LE(passes, 4);
    EXPECT_GT(r->strategy.algorithms().back()->SuccessRate(), 0);
}

TEST_F(TwoClocks, AVerySlowOneIsSkippedWithAWarning) {
    set({{"kora_rtm_deep_critical_thre", "2"}});
    KORA_RETIME slow(&r->strategy, domains[1]);
    slow.Run();
    EXPECT_EQ(slow.SuccessRate(), 0);
    const std::vector<std::string> texts = lines.take();
    // A period of 300 ps is 1000000 / 300 = 3333.33 MHz.
    EXPECT_THAT(texts, Contains(AllOf(HasSubstr("WARNING: Clock: 'slow', FMax: "),
                                      HasSubstr("is unlikely to meet the 3333.333333 MHz constraint."))));
    EXPECT_THAT(texts, Contains("No flops in design!"));
}

TEST(Retiming, ACriticalRangeLeavesOtherPathsAlone) {
    set({{"kora_run_early_retime", "on"}});
    // A range of 1 must leave the easy pipeline as it is, while 0 sets no such limit and lets its
    // registers move.
    for (const int range : {1, 0}) {
        ATOM_DESIGN d;
        const ATOM_CONTROLS controls{d.clock("clk", 500)};
        add_pipeline(d, "easy", controls, 1, 5);
        const ATOM_SIGNAL stuck = d.reg("stuck", d.input("x"), controls);
        const ATOM_SIGNAL deep = add_logic(d, "deep", stuck, 20, d.input("side"));
        // The pin on `deep` keeps "end" from moving back, so the critical path cannot be shortened
        // from that side.
        d.outputs("y", {deep, d.reg("end", deep, controls)});
        RETIMING_STAGE r(d, KORA_POST_APL_BLE);
        r.algorithm.RunCritRange(range);
        EXPECT_EQ(std::ranges::any_of(
                      r.atoms_named("~RTM"),
                      [](auto* ff) { return ff->get_string_hpath().find("easy") != std::string::npos; }),
                  range == 0);
    }
}

TEST(Retiming, StopsAfterManyMovesThatGainNothing) {
    RETIMING_LINES lines;
    set({{"kora_run_early_retime", "on"},
         {"kora_retime_max_non_crit_accepts", "3"},
         {"kora_retime_flop_range", "100"}});
    ATOM_DESIGN d;
    // With 50000 ps for at most eight levels nothing is critical, so moves that are accepted count
    // towards the limit of 3.
    const ATOM_CONTROLS controls{d.clock("clk", 50000)};
    for (int i = 0; i < 5; ++i) add_pipeline(d, "p" + std::to_string(i), controls, 1, 3 + i);
    RETIMING_STAGE r(d, KORA_POST_APL_BLE);
    r.algorithm.Run();
    EXPECT_THAT(lines.take(),
                Contains("Stopping on reaching threshold for continuous non-critical acceptances."));
}

// Threads join only loops over tens of thousands of registers.
TEST(Retiming, ThreadsDontChangeTheResult) {
    set({{"kora_retime_max_non_crit_accepts", "10"}});
    SCRATCH_FOLDER folder;
    for (const char* threads : {"off", "on"}) {
        set({{"kora_run_multi_thread", threads}, {"kora_run_pre_apl_retime", "on"}});
        ATOM_DESIGN d;
        const ATOM_CONTROLS controls{d.clock("clk", 500)};
        // The chain is there only to make the loops long enough for threads to join. The pipeline
        // behind it gives the pass something to move.
        d.output("y", d.reg_chain("filler", d.input("x"), 30000, controls).back());
        add_pipeline(d, "p", controls, 1, 6);
        d.begin_stage(KORA_PRE_APL_BLE);
        KORA_SESSION session(KORA_PRE_APL_BLE);
        KORA_STRATEGY strategy(KORA_PRE_APL_BLE, KORA_STRATEGY::EMPTY);
        // There is one clock, so the first entry of the map is its domain.
        KORA_RETIME algorithm(&strategy, session.timing()->get_wns_map().begin()->first);
        algorithm.Run();
        EXPECT_GT(algorithm.SuccessRate(), 0);
        d.dump(folder / threads);
    }
    // Comparing inside EXPECT_TRUE keeps a failure from printing two dumps of over 30000
    // registers.
    EXPECT_TRUE(folder.read("off") == folder.read("on"));
}

TEST(Retiming, RespectsLocksFrozenLabsAndRegionsOfTheSample) {
    set({{"kora_run_early_retime", "on"},
         {"kora_run_late_retime", "on"},
         {"kora_retime_along_wire", "on"},
         {"kora_retime_max_non_crit_accepts", "40"}});
    ATOM_DESIGN d;
    make_atom_sample(d, 600, 2);
    // Both stages work on the same design, so the second starts from what the first one left.
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        RETIMING_STAGE r(d, stage);
        r.algorithm.Run();
        EXPECT_GT(r.algorithm.SuccessRate(), 0);
        EXPECT_EQ(r.find_fault(), "");
    }
}

}  // namespace
