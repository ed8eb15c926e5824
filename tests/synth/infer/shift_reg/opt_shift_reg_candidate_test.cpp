// How a candidate is broken, split and converted.

#include "host/gates/gate_functions.h"
#include "host/synth/fv_hints.h"
#include "host/synth/rdb_report.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_choice_records.h"
#include "synth/infer/infer_timing_map.h"
#include "synth/infer/shift_reg/opt_shift_reg_inference.h"
#include "tests/synth/infer/shift_reg/shift_reg_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Chains may touch logic. Shift registers of 24 bits are large enough.
struct CANDIDATE_DESIGN : CHAIN_DESIGN {
    // The family limit is lowered to 24 bits before any search, and the case tables below count on
    // it: a remainder of 16 bits is given up, one of 24 bits is kept.
    explicit CANDIDATE_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_MORPA) : CHAIN_DESIGN(family) {
        cfg_set_value("infer_ignore_leave_reg_out_dsp_ram", "on");
        run.family.min_shift_bits = 24;
        opt_ram_get_ram_block_info_for_family(mlab, m20k, large, &run.family);
    }

    // One chain for each digit, which counts the gates before it. Each gate makes it more critical.
    OPT_SHIFT_REG_CANDIDATE& timed_candidate(const std::string& gates, const std::vector<int>& runs,
                                             int period = 4000) {
        // A path between registers takes 150 ps, so a chain without gates has exactly the
        // threshold as its slack and is not critical. At a period of 4000 that is 3850; one gate
        // of 200 ps leaves 3650, which is below it.
        cfg_set_value("opt_tds_sr_slack_threshold", std::to_string(period - 150).c_str());
        sutil_set_clock_period(clk.driver(), period);
        // All chains have the same runs, so they end up in one candidate that is as wide as the
        // string is long. Only digits are valid here.
        for (size_t bit = 0; bit < gates.size(); ++bit)
            chain("r" + std::to_string(bit), runs, {gates[bit] - '0'});
        OPT_SHIFT_REG_CANDIDATE& candidate = find_candidate();
        // Questions about timing need this state first; one of them aborts without it, as a test
        // below shows.
        candidate.is_timing_critical_prepare_state();
        return candidate;
    }

    // Candidates and resource counts get plain pointers to these, so the design must outlive their
    // use.
    std::unique_ptr<OPT_RAM_BLOCK_INFO> mlab, m20k, large;
};

// Timing

TEST(TimingBreak, IsTheBestThatTheRegistersAllow) {
    // A cost of 0 is a real result, when a candidate is split without spending registers, so a
    // failed break needs a value that no cost can have.
    constexpr int NO_BREAK = -1;
    // The budget is the number of registers that may be spent, and the cost is how many of them
    // were. Each shape reads as width, taps and distance, so 4 1 8 is four chains with one tap
    // after 8 registers.
    struct CASE {
        const char* name;
        const char* gates;
        std::vector<int> runs;
        int budget, cost;
        SHAPES after;
        int port_width = 0;
        int period = 4000;
        const char* setting = "";
        const char* value = "";
    };
    // Breaking by depth takes 2 registers per chain and tap, breaking by width takes whole chains.
    // For 1110 with 10 registers depth costs 4 * 2 = 8, and a budget of 7 prevents it. For 10000
    // both cost 10 and width wins. For 1110000 with 4 registers, taking the 3 critical chains
    // would leave 4 * 4 = 16 bits, below 24, so all 28 go. With a port width of 6, five critical
    // and five other chains fill 83 % of a port each and are split for nothing; 4 of 5 is only 80
    // %.
    const CASE cases[] = {
        {"nothing critical", "0000", {10}, 999, NO_BREAK, {"4 1 10"}},
        {"depth", "1110", {10}, 999, 8, {"4 1 8"}},
        {"no registers", "1110", {10}, 7, NO_BREAK, {"4 1 10"}},
        {"width is as cheap", "10000", {10}, 999, 10, {"4 1 10"}},
        {"too shallow for depth", "11000000", {4}, 999, 8, {"6 1 4"}},
        {"the rest is too small", "1110000", {4}, 999, 28, {}},
        {"all critical", "2110000000", {4}, 999, 12, {"7 1 4"}},
        {"the most critical", "2110000000", {4}, 11, 4, {"9 1 4"}},
        {"all critical is too many", "21100", std::vector(17, 4), 999, 68, {"4 17 4"}},
        {"depth with taps", "11", {8, 8, 8}, 999, 12, {"6 1 6"}},
        {"no depth with taps",
         "11",
         {8, 8, 8},
         999,
         48,
         {},
         0,
         4000,
         "infer_allow_perform_depth_break_for_multi_tap",
         "off"},
        {"depth and width", "1010101010", {10}, 999, 0, {"5 1 10", "5 1 10"}, 6},
        {"80 % of a port is too little", "10101010", {10}, 999, 16, {"8 1 8"}, 5},
        {"no depth and width",
         "1010101010",
         {10},
         999,
         20,
         {"10 1 8"},
         6,
         4000,
         "infer_check_depth_plus_width_break",
         "off"},
        {"advanced, 90 %",
         "1111111110",
         {24},
         999,
         216,
         {"1 1 24"},
         0,
         4000,
         "opt_ram_advanced_time_breaking",
         "on"},
        {"advanced, all", "1111", {10}, 999, 8, {"4 1 8"}, 0, 4000, "opt_ram_advanced_time_breaking", "on"},
        {"advanced, shallow", "111111", {6}, 999, 36, {}, 0, 4000, "opt_ram_advanced_time_breaking", "on"},
        {"fast clock", "0000", {11}, 999, 44, {}, 0, 3333},
        {"slow clock", "0000", {11}, 999, NO_BREAK, {"4 1 11"}, 0, 3334},
        {"fast clock, deep", "0000", {12}, 999, NO_BREAK, {"4 1 12"}, 0, 3333},
        {"fast clock, any depth",
         "0000",
         {12},
         999,
         48,
         {},
         0,
         3333,
         "infer_check_depth_for_req_critical",
         "off"},
    };
    // A new design for each case is needed because breaking and converting change the netlist for
    // good.
    for (const CASE& c : cases) {
        cfg_set_value(c.setting, c.value);
        CANDIDATE_DESIGN d;
        OPT_SHIFT_REG_CANDIDATE& candidate = d.timed_candidate(c.gates, c.runs, c.period);
        // The method takes what it spends out of this number, so the cost is the difference to the
        // budget.
        int left = c.budget;
        bool keep = true;
        // It is set only when the candidate is split in two, which the cases show by two shapes.
        OPT_RAM_BLOCK_CANDIDATE* part = nullptr;
        const bool is_broken = candidate.try_heuristic_config_and_update_ndffs(left, keep, d.run.candidates,
                                                                               &part, c.port_width);
        EXPECT_EQ(is_broken ? c.budget - left : NO_BREAK, c.cost) << c.name;
        EXPECT_EQ(part != nullptr, c.after.size() == 2) << c.name;
        // In a split the critical chains move to the new part, and the old candidate keeps those
        // that are not critical.
        EXPECT_TRUE(!part || (part->is_timing_critical() && !candidate.is_timing_critical())) << c.name;
        // The break may have cleared keep, which sends the whole candidate to registers; then no
        // shape is expected.
        if (is_broken) candidate.set_implement_in_block_ram(keep, nullptr);
        EXPECT_EQ(d.convert(), c.after) << c.name;
        // The setting is put back, since the next case may rely on the default.
        cfg_set_value(c.setting, "");
    }
}

// The cheaper way wins here too. Four chains of 10 lose both ends for 8 registers. Of ten chains
// of 3 only the worst goes, for 3 registers, and 9 * 3 = 27 bits remain. Seven critical chains of
// 4 would cost all 28 bits, so there is no break.
TEST(TimingBreak, TheSmallestTakesTheEndsOrTheWorstChains) {
    struct CASE {
        const char* gates;
        int distance, cost;
        const char* after;
    };
    const CASE cases[] = {{"1111", 10, 8, "4 1 8"},
                          {"2100000000", 3, 3, "9 1 3"},
                          {"1111111", 4, 28, "7 1 4"}};  // all chains: it stays whole
    for (const CASE& c : cases) {
        CANDIDATE_DESIGN d;
        OPT_SHIFT_REG_CANDIDATE& candidate = d.timed_candidate(c.gates, {c.distance});
        EXPECT_EQ(candidate.get_n_regs_of_min_break(), c.cost);
        // A price equal to all bits is no break but a dissolution, so the candidate must say that
        // it can't be broken.
        EXPECT_EQ(candidate.can_break_for_timing(), c.cost < candidate.get_n_bits());
        candidate.break_for_timing();
        // Only a break by depth shortens the distance and ends the attempts. After a break by
        // width the candidate may be tried again.
        EXPECT_EQ(candidate.stop_trying_to_improve_candidate(), candidate.get_tap_distance() < c.distance);
        EXPECT_THAT(d.convert(), ElementsAre(c.after));
    }
}

// The candidate has 10 * 6 = 60 registers. The same numbers are put to both rules: 3, 10 and 59
// pass only the advanced one, and 4, 10 and 60 pass it only once the old variant of it is switched
// off.
TEST(TimingBreak, ByDepthIsAdvisedByEitherRule) {
    CANDIDATE_DESIGN d;
    const OPT_SHIFT_REG_CANDIDATE& candidate = d.timed_candidate("0000000000", {6});
    EXPECT_FALSE(candidate.should_do_for_depth_breaking(3, 10, 59, /*advanced=*/false));
    EXPECT_TRUE(candidate.should_do_for_depth_breaking(3, 10, 59, /*advanced=*/true));
    EXPECT_FALSE(candidate.should_do_for_depth_breaking(4, 10, 60, /*advanced=*/true));
    cfg_set_value("opt_ram_advanced_time_breaking_old", "off");
    EXPECT_TRUE(candidate.should_do_for_depth_breaking(4, 10, 60, /*advanced=*/true));
}

TEST(TimingBreak, TimesShortenedChainsAfterTheHostsMapHasGone) {
    CANDIDATE_DESIGN d;
    OPT_SHIFT_REG_CANDIDATE& candidate = d.timed_candidate("1111", {10});
    int worst_slack = 0;
    // The caller owns the map that this call hands out. Deleting it here means that the later
    // break can't look up slacks in it.
    delete d.run.shift_registers->get_timing_info(&worst_slack);
    cfg_set_value("opt_tds_sr_slack_threshold", "9999");
    // The candidate from the first search is still used after this second one, so a search must
    // leave earlier candidates alive.
    d.run.find_shift_registers();
    EXPECT_TRUE(candidate.is_timing_critical());
    candidate.break_for_timing();
    EXPECT_FALSE(candidate.is_timing_critical());
}

// Of the two bus chains only bus[1] has a gate before it. When criticality is shared both must go,
// 2 * 3 = 6 registers, otherwise just one, 3 registers. A break by depth would take 5 * 2 = 10 and
// is never the cheapest.
TEST(Criticality, OfOneBitHoldsForItsBus) {
    for (bool is_shared : {true, false}) {
        cfg_set_value("infer_make_all_bits_in_one_bus_same_critical", is_shared ? "on" : "off");
        CANDIDATE_DESIGN d;
        d.allow_any_size();
        // The character at index 4 is the bit number, which serves as the number of gates.
        for (const char* name : {"bus[0]", "bus[1]"}) d.chain(name, {3}, {.gates_before = name[4] - '0'});
        EXPECT_EQ(d.timed_candidate("000", {3}).get_n_regs_of_min_break(), is_shared ? 6 : 3);
    }
}

// Without gates a chain has a slack of 1800 - 150 = 1650, which is enough; with a gate it has 1450
// and is critical. The two critical candidates must come first, and of the other two the smaller
// one, 30 before 50.
TEST(Criticality, OrdersCandidatesBySlackThenBySize) {
    CANDIDATE_DESIGN d;
    sutil_set_clock_period(d.clk.driver(), 1800);
    d.chain("large", {50});
    d.chain("critical", {40}, {.gates_before = 1});
    d.chain("worst", {35}, {.gates_before = 1, .gates_behind = 1});
    d.chain("small", {30});
    d.run.find_shift_registers();
    OPT_CANDIDATES& candidates = d.run.candidates;
    // The comparison aborts on purpose when the state of the candidates isn't prepared. The check
    // runs in a child process, so the test itself goes on.
    EXPECT_DEATH(candidates[1]->is_more_timing_critical_than_other(candidates[2]),
                 "SHOULD INITIALIZE STATE FIRST");
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) candidate->is_timing_critical_prepare_state();
    std::ranges::sort(candidates, &OPT_RAM_BLOCK_CANDIDATE::is_more_timing_critical_than_other);
    // Conversion follows the order of the list, so the shapes show how it was sorted.
    EXPECT_THAT(d.convert(), ElementsAre("1 1 35", "1 1 40", "1 1 30", "1 1 50"));
}

// Gates are put next to the ends of chains after the candidate was made, as if the logic around it
// had changed. Each chain then gives up the registers near the gates, and chains of unequal length
// must part.
TEST(Trimming, GroupsChainsByWhatIsLeftOfThem) {
    struct CASE {
        int distance;
        bool is_depth_broken;
        SHAPES after;
    };
    // From 12 registers, the chain with gates on one side keeps 10 and the one with gates on both
    // sides 8, so the two of 10 share a candidate. After a break by depth all start from 10; one
    // side then costs 1 register or 2, and both cost 3, which leaves 7.
    const CASE cases[] = {{5, false, {"1 1 5"}},
                          {12, false, {"1 1 12", "2 1 10", "1 1 8"}},
                          {12, true, {"1 1 10", "1 1 9", "1 1 8", "1 1 7"}}};
    for (const CASE& c : cases) {
        CANDIDATE_DESIGN d;
        d.allow_any_size();
        std::vector<GATE_BUS> chains;
        for (const char* name : {"plain", "in", "out", "both"}) chains.push_back(d.chain(name, {c.distance}));
        OPT_SHIFT_REG_CANDIDATE& candidate = d.find_candidate();
        candidate.is_timing_critical_prepare_state();
        if (c.is_depth_broken) candidate.break_for_timing();
        for (int bit : {1, 3}) {
            // After a break by depth the first register is already outside the candidate, so the
            // gates must go before the second one to touch what is left.
            const int first = c.is_depth_broken;
            // The source has to be read before the pin is connected anew, or the gates would be
            // fed by nothing but themselves.
            CDB_SGATE_OTERM* source = sutil_get_dff_data(chains[bit][first].gate())->get_source();
            d.connect(chains[bit][first], CDB_SGATE_DFF::DATA, d.through_gates(source, 2));
        }
        for (int bit : {2, 3}) {
            // For the same reason the last register inside is the one before last after a break.
            const GATE_SIGNAL last = chains[bit].end()[c.is_depth_broken ? -2 : -1];
            d.connect(last.driver()->get_fanout(0)->get_my_node(), CDB_SGATE_DFF::DATA,
                      d.through_gates(last, 2));
        }
        // This starts with the opposite of the expected answer, so the check fails if the method
        // doesn't write it.
        bool all_removed = true;
        EXPECT_TRUE(candidate.update_for_critical_components(d.run.candidates, 0, all_removed));
        EXPECT_FALSE(all_removed);
        for (OPT_RAM_BLOCK_CANDIDATE* part : d.run.candidates) {
            // A second pass must find nothing more to trim, neither in the old candidate nor in
            // the parts split from it.
            EXPECT_FALSE(part->update_for_critical_components(d.run.candidates, 0, all_removed));
        }
        EXPECT_EQ(d.convert(), c.after);
    }
}

// Here no chain stays in the candidate: it is empty, uses no memory and is no longer critical.
// What remains of the chains, two of 10 registers, is still converted.
TEST(Trimming, MayLeaveNothing) {
    CANDIDATE_DESIGN d;
    OPT_SHIFT_REG_CANDIDATE& candidate = d.timed_candidate("22", {12});
    bool all_removed = false;
    EXPECT_TRUE(candidate.update_for_critical_components(d.run.candidates, 0, all_removed));
    EXPECT_TRUE(all_removed);
    EXPECT_FALSE(candidate.is_timing_critical());
    EXPECT_EQ(candidate.get_min_memory_utilization(), 0);
    EXPECT_THAT(d.convert(), ElementsAre("2 1 10"));
}

// Blocks. An MLAB has 640 bits, 20 wide up to 32 words and 10 wide up to 64.

TEST(LeastUsedBlock, IsShedWithItsChains) {
    struct CASE {
        int width, taps, distance;
        double utilization;
        int blocks_removed, registers_added, width_after;
    };
    // Memory is 20 bits wide per block up to 32 words. Of 24 chains the second block holds 4, so 4
    // * 16 = 64 bits are shed. With several taps each chain takes one column per tap: 7 chains
    // with 3 taps need 21 columns, and to free the one in the second block a whole chain of 3 * 8
    // = 24 registers must go. One chain with 25 taps fills two blocks alone, so the price is all
    // 100 bits. At 100 words even 8 columns need two blocks.
    const CASE cases[] = {
        {12, 1, 16, 192 / 640.0, 1, 192, 12},  // one block
        {24, 1, 16, 64 / 640.0, 1, 64, 20},    //
        {40, 1, 16, 0.5, 1, 320, 20},          // the last block is full
        {7, 3, 8, 24 / 640.0, 1, 24, 6},       // a whole chain for one tap
        {3, 14, 8, 112 / 640.0, 1, 112, 2},    //
        {2, 25, 4, 100 / 640.0, 1, 100, 1},    //
        {1, 25, 4, 100 / 1280.0, 2, 100, 1},   // no chain would be left
        {8, 1, 100, 800 / 1280.0, 2, 800, 8},  // depth alone takes two blocks
    };
    for (bool uses_block_type : {true, false}) {
        cfg_set_value("opt_resource_aware_use_ram_info", uses_block_type ? "on" : "off");
        for (const CASE& c : cases) {
            SCOPED_TRACE(&c - cases);
            CANDIDATE_DESIGN d;
            d.chains("r", c.width, std::vector(c.taps, c.distance));
            OPT_SHIFT_REG_CANDIDATE& candidate = d.find_candidate();
            candidate.set_ram_block_info(d.mlab.get());
            int blocks = 0, registers = 0;
            // The estimate only asks; the break below must come to the same blocks and registers.
            EXPECT_DOUBLE_EQ(candidate.get_min_memory_utilization(blocks, registers), c.utilization);
            EXPECT_EQ(std::pair(blocks, registers), std::pair(c.blocks_removed, c.registers_added));
            // If shedding the block would leave no chain, the answer is no, and the width stays as
            // it was.
            EXPECT_EQ(candidate.can_break(1), c.width_after < c.width);
            candidate.break_least_util(blocks, registers);
            EXPECT_EQ(std::pair(blocks, registers), std::pair(c.blocks_removed, c.registers_added));
            EXPECT_EQ(candidate.get_shift_reg_width(), c.width_after);
        }
    }
}

TEST(BreakForSpeed, TakesTheEndsTheLastBlockOrAll) {
    struct CASE {
        int width, taps, distance;
        bool uses_block_type;
        int cost;
        SHAPES after;
    };
    // For 22 chains the ends cost 22 * 2 = 44 registers and the two chains in the second block 2 *
    // 16 = 32; which one is taken depends on the setting. For 24 chains the ends cost 48, less
    // than the 4 * 16 = 64 in the second block. In the last case the price is everything, 11 * 2 *
    // 16 = 352.
    const CASE cases[] = {{22, 1, 16, true, 44, {"22 1 14"}},
                          {22, 1, 16, false, 32, {"20 1 16"}},
                          {24, 1, 16, false, 48, {"24 1 14"}},
                          {11, 2, 16, true, 352, {}}};
    for (const CASE& c : cases) {
        cfg_set_value("opt_resource_aware_use_ram_info", c.uses_block_type ? "on" : "off");
        CANDIDATE_DESIGN d;
        d.chains("r", c.width, std::vector(c.taps, c.distance));
        OPT_SHIFT_REG_CANDIDATE& candidate = d.find_candidate();
        candidate.set_ram_block_info(d.mlab.get());
        EXPECT_EQ(candidate.get_n_regs_of_min_break_for_speed(), c.cost);
        int registers = 0;
        bool changed = false;
        candidate.try_min_breaking(registers, changed);
        EXPECT_EQ(registers, c.cost);
        // If the attempt found no break worth keeping, changed is false and the candidate goes to
        // registers as a whole.
        candidate.set_implement_in_block_ram(changed, nullptr);
        EXPECT_EQ(d.convert(), c.after);
    }
}

// Splits

TEST(HierarchySplit, MakesPartsThatFitWhatIsLeft) {
    constexpr int ON = ACF_VALUE_ALWAYS, OFF = ACF_VALUE_OFF, AUTO = ACF_VALUE_AUTO;
    // The counts are what the device has left before and after the split. The M20K that the
    // unsplit candidate occupied is given back, so that number can rise.
    struct CASE {
        const char* name;
        std::vector<std::pair<int, int>> hierarchies;  // width and merge option
        std::array<int, 3> before, after;              // MLABs, M20Ks, registers
        SHAPES parts;
        int distance = 8;
    };
    // Parts of fewer than 24 bits go to registers, others take an MLAB if they are at most 64
    // words deep. With 6, 2 and 1 chains of 8, the two small parts need 16 + 8 = 24 registers:
    // with 24 left the split works, with 23 the candidate stays whole. With one MLAB and no M20K
    // left, two parts still fit, because the second takes the block that the candidate gives back.
    // Widths 3, 7 and 8 merge to 18, while 9 more would exceed the 20 bits of an MLAB.
    const CASE cases[] = {
        {"one hierarchy", {{20, OFF}}, {9, 9, 99}, {9, 9, 99}, {"20 1 8"}},
        {"all on", {{16, ON}, {16, ON}}, {9, 9, 99}, {9, 9, 99}, {"32 1 8"}},
        {"on and off", {{4, ON}, {6, OFF}, {5, ON}}, {9, 9, 99}, {7, 10, 99}, {"9 1 8", "6 1 8"}},
        {"equal ones merge",
         {{20, AUTO}, {6, AUTO}, {6, AUTO}},
         {9, 9, 99},
         {7, 10, 99},
         {"20 1 8", "12 1 8"}},
        {"then all narrow ones",
         {{3, AUTO}, {7, AUTO}, {8, AUTO}, {9, AUTO}},
         {9, 9, 99},
         {7, 10, 99},
         {"18 1 8", "9 1 8"}},
        {"its own block counts", {{6, OFF}, {5, OFF}}, {1, 0, 99}, {0, 0, 99}, {"6 1 8", "5 1 8"}},
        {"too deep for MLABs", {{2, OFF}, {1, OFF}}, {9, 1, 99}, {9, 0, 99}, {"2 1 65", "1 1 65"}, 65},
        {"no blocks", {{6, OFF}, {5, OFF}}, {0, 0, 99}, {0, 0, 99}, {"11 1 8"}},
        {"several in registers", {{6, OFF}, {2, OFF}, {1, OFF}}, {9, 9, 24}, {8, 10, 0}, {"6 1 8"}},
        {"no registers", {{6, OFF}, {2, OFF}, {1, OFF}}, {9, 9, 23}, {9, 9, 23}, {"9 1 8"}},
        {"all in registers", {{2, OFF}, {2, OFF}}, {9, 9, 99}, {9, 9, 99}, {"4 1 8"}},
    };
    for (const CASE& c : cases) {
        // The chains are made by hand: the families of recognition turn auto into off.
        CANDIDATE_DESIGN d(DEV_FAMILY_KELVO);
        OPT_SHIFT_REG_CHAINS chains;
        for (size_t i = 0; i < c.hierarchies.size(); ++i) {
            const std::string hierarchy = "u" + std::to_string(i);
            d.run.set_option(hierarchy, ACF_SHIFT_REGISTER_MERGE, c.hierarchies[i].second);
            for (int bit = 0; bit < c.hierarchies[i].first; ++bit) {
                const GATE_BUS r = d.chain(hierarchy + "|r" + std::to_string(bit), {c.distance});
                chains.push_back(std::make_unique<OPT_SHIFT_REG_POTENTIAL_CANDIDATE>(
                    r[0].gate(), c.distance, std::vector{r.back().driver()}, d.run.get_context()));
            }
        }
        // The candidate takes over the chains. It is put into the list of the run below so that
        // conversion reaches it.
        auto* candidate =
            new OPT_SHIFT_REG_CANDIDATE(std::move(chains), d.run.get_context(),
                                        static_cast<OPT_SHIFT_REG_INFERENCE*>(d.run.shift_registers.get()));
        // The two counts stand in the same order as the two block types at the end.
        INFER_RESOURCE_COUNT_INFO counts = {
            {c.before[0], c.before[1]}, c.before[2], {d.mlab.get(), d.m20k.get()}};
        // A split that is refused must leave all counts untouched, so the answer can be read from
        // whether they differ.
        EXPECT_EQ(candidate->try_split_hierarchies(&d.run.candidates, &counts), c.after != c.before)
            << c.name;
        d.run.candidates.insert(d.run.candidates.begin(), candidate);
        EXPECT_THAT(c.after, ElementsAre(counts.m_ram_available[0], counts.m_ram_available[1],
                                         counts.m_dffs_available))
            << c.name;
        // Each MLAB that was used up must show as exactly one candidate assigned to it.
        EXPECT_EQ(std::ranges::count_if(d.run.candidates, &OPT_RAM_BLOCK_CANDIDATE::is_assigned_to_mlab),
                  c.before[0] - c.after[0])
            << c.name;
        EXPECT_EQ(d.convert(), c.parts) << c.name;
    }
}

// The register without a name joins the chain of the top level, which makes a part of 2 chains
// beside the 3 of u.
TEST(HierarchySplit, PutsARegisterWithoutANameIntoTheTopLevel) {
    CANDIDATE_DESIGN d;
    d.chain("nameless", {24})[0].gate()->set_instance_name(nullptr);
    d.chains("u|r", 3, {24});
    d.chain("top_level", {24});
    INFER_RESOURCE_COUNT_INFO counts = {{2}, 0, {d.mlab.get(), d.m20k.get()}};
    OPT_CANDIDATES parts;
    EXPECT_TRUE(d.find_candidate().try_split_hierarchies(&parts, &counts));
    // The new parts were collected in a list of their own and must join that of the run, or they
    // would not be converted.
    d.run.candidates.insert(d.run.candidates.end(), parts.begin(), parts.end());
    EXPECT_THAT(d.convert(), ElementsAre("3 1 24", "2 1 24"));
}

// Conversion

GATE_SIGNAL make_copy(CHAIN_DESIGN& d, GATE_SIGNAL q) {
    return d.fixed_reg(std::string("copy_of_") + q.gate()->get_name(),
                       sutil_get_dff_data(q.gate())->get_source());
}

// What another memory does when it takes a register in: a copy of it gets the loads.
void take_away(CHAIN_DESIGN& d, GATE_SIGNAL q) {
    // The copy must be made first, since it reads the source from the data pin of q, which is gone
    // once q is removed.
    make_copy(d, q).driver()->adopt_fanouts(q.driver(), false);
    sutil_kill_orphaned_gates(q.driver(), d.netlist(), false);
}

TEST(Recovery, ConvertsWhatOtherMemoriesHaveLeft) {
    struct CASE {
        const char* name;
        std::vector<int> runs;
        const char*
            losses;  // by chain: its first register, its last, a tap in the middle, or a copy of its last
        bool is_device_full;
        SHAPES after;
    };
    // Salvaged chains are one register shorter and form a shift register of their own if they
    // still have 24 bits: three of 8 do, two have only 16 and are dropped. The intact ones are
    // held to the same limit, so two of 9 with 18 bits are lost as well. Losses at both ends, or
    // at a tap in the middle, end the whole candidate. In a full design with losses at the first
    // registers only the larger group is kept.
    const CASE cases[] = {
        {"first", {9}, "fff.....", false, {"3 1 8", "5 1 9"}},
        {"last", {9}, ".....lll", false, {"3 1 8", "5 1 9"}},
        {"copied", {9}, ".....ccc", false, {"3 1 8", "5 1 9"}},
        {"all", {9}, "fff", false, {"3 1 8"}},
        {"too few to salvage", {9}, "ff...", false, {"3 1 9"}},
        {"too few left", {9}, "fff..", false, {"3 1 8"}},
        {"too short to salvage", {3}, "ffffffffffff........", false, {"8 1 3"}},
        {"with taps", {9, 9}, "fff..", false, {"2 2 9"}},
        {"both ends", {9}, "f....l", false, {}},
        {"middle", {9, 9}, "m....", false, {}},
        {"full, few first", {9}, "fff.....", true, {"5 1 9"}},
        {"full, most first", {9}, "fffff...", true, {"5 1 8"}},
        {"full, few last", {9}, "lll.....", true, {"5 1 9"}},
        {"full, most last", {9}, "lllll...", true, {"5 1 8", "3 1 9"}},
    };
    for (const CASE& c : cases) {
        CANDIDATE_DESIGN d;
        std::vector<GATE_SIGNAL> lost, copied;
        // The string sets the number of chains: its end stops the loop.
        for (int bit = 0; c.losses[bit]; ++bit) {
            const GATE_BUS r = d.chain("r" + std::to_string(bit), c.runs);
            if (c.losses[bit] == 'f') lost.push_back(r.front());
            if (c.losses[bit] == 'l') lost.push_back(r.back());
            if (c.losses[bit] == 'c') copied.push_back(r.back());
            // With two runs of 9 this is register 8, the first tap.
            if (c.losses[bit] == 'm') lost.push_back(r[c.runs[0] - 1]);
        }
        // The candidate has to exist before registers are taken away, since the losses must
        // surprise the conversion and not the search.
        OPT_SHIFT_REG_CANDIDATE& candidate = d.find_candidate();
        if (c.is_device_full) candidate.set_for_full_design();
        for (GATE_SIGNAL q : lost) take_away(d, q);
        // Unlike a register that is taken away, a copied one stays in its chain; the copy only
        // adds a second register with the same data.
        for (GATE_SIGNAL q : copied) d.output(std::string(q.gate()->get_name()) + "_y", make_copy(d, q));
        EXPECT_EQ(d.convert(), c.after) << c.name;
        EXPECT_EQ(d.run.shift_registers->get_shift_registers_created(), int(c.after.size())) << c.name;
    }
}

TEST(Conversion, TellsTheUserTheReportAndTheVerificationTool) {
    const auto hints = SYNTH::SUTIL::SHIFT_REGISTER_FV_HINT_MANAGER::get_instance();
    hints->set_enabled(true);
    // The parallel run must come first. The hint manager is shared by the whole process and keeps
    // its hints, so the one from the second run would break the expectation of none.
    for (bool is_parallel : {true, false}) {
        set_synthesis_running_in_parallel(is_parallel);
        RDB_REPORT report;
        CHAIN_DESIGN d(DEV_FAMILY_ZANDOR);
        d.facade()->set_report(&report);
        d.chains("u|r", 2, {16, 16});
        d.run.find_shift_registers();
        d.run.convert();
        EXPECT_THAT(d.run.get_values({"POWER_UP_STATE", "power_up_uninitialized", "RAM_BLOCK_TYPE"}),
                    ElementsAre("DONT_CARE true -"));
        EXPECT_EQ(d.run.find_difference(1600, /*settling_cycles=*/80), "");
        const MSG_SINK::ENTRY& info = d.run.said.entries().back();
        EXPECT_EQ(
            info.text,
            "Inferred orvshift_taps megafunction from the following design logic: \"u|r0[0]~shift_taps\"");
        EXPECT_EQ(info.sub_messages.size(), 5u);
        // There is one row for each register, 2 * 32 = 64.
        EXPECT_EQ(report.get_current_folder()->get_folders().at(0)->get_tables().at(0)->get_rows().size(),
                  64u);
        // This has to stop the test on failure, because the first hint is read behind the loop.
        ASSERT_EQ(hints->get_hints().size(), is_parallel ? 0u : 1u);
    }
    // With two runs of 16, each chain has taps after 16 and 32 registers.
    EXPECT_THAT(hints->get_hints()[0]->get_registers(),
                ElementsAre("u|r0_tap16", "u|r0_tap32", "u|r1_tap16", "u|r1_tap32"));
}

}  // namespace
