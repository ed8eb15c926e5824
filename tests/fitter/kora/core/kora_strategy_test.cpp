/*
 * Tests which algorithms a strategy lists for each stage and how it runs them. The list tests
 * write a strategy as a string of letters and clock numbers, and compare it under different
 * settings. One test runs the longest list on a sample design. The others fill an empty strategy
 * with `STEP` objects, which claim a success rate and note at their turn whether the strategy
 * regards retiming as stalled.
 */
#include "fitter/kora/h/kora_strategy.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/checked_stage.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/temporary_settings.h"
#include "tests/scratch_folder.h"

namespace {

// A letter for each algorithm, with the number of its clock if it has one.
std::string describe(const KORA_STRATEGY& strategy) {
    // A name that is not in this map makes `at` throw, so a new algorithm needs a letter here.
    const std::map<std::string, char> letters = {{"kora_retime", 'R'},      {"Flow Dispatch", 'D'},
                                                 {"Unit Tester", 'U'},      {"Flow ShiftReg", 'S'},
                                                 {"Flow RegPack", 'P'},     {"Flow TEPA Duplication", 'T'},
                                                 {"Flow Convex Hull", 'H'}, {"Flow QDUP", 'Q'}};
    std::string text;
    std::map<int, int> clocks;
    for (const auto& algorithm : strategy.algorithms()) {
        text += letters.at(algorithm->name());
        // Clocks are numbered in the order in which they first appear. `emplace` leaves a known
        // clock at its number, so the ids 7, 7, 4 would give 0, 0, 1.
        if (algorithm->domain().is_valid())
            text += std::to_string(clocks.emplace(algorithm->domain().id2, clocks.size()).first->second);
    }
    return text;
}

// Two iterations with two clocks give "R0D0R0D0R1D1R1D1": all rounds for one clock come before
// those for the next. In the second placer pass the S, T and H at the end of the list drop out.
TEST(KORA_STRATEGY, each_stage_has_its_list) {
    const struct {
        KORA_STRATEGY_TYPE stage;
        const char* settings;
        int placer_pass;
        const char* name;
        const char* list;
    } rows[] = {
        {KORA_PRE_APL_BLE, "kora_domain_max_iter=2", 1, "KORA::Pre APL BLE", "R0D0R0D0R1D1R1D1"},
        {KORA_PRE_APL_BLE, "kora_domain_max_iter=-1", 1, "KORA::Pre APL BLE", ""},
        {KORA_PRE_APL_BLE, "kora_run_unit_script=file", 1, "KORA::Pre APL BLE", "U"},
        {KORA_POST_APL_BLE, "kora_domain_max_iter=1", 1, "KORA::Post APL BLE", "PQR0D0R1D1DSTH"},
        {KORA_POST_APL_BLE, "kora_domain_max_iter=1", 2, "KORA::Post APL BLE", "PQR0D0R1D1D"},
        {KORA_POST_APL_BLE, "kora_run_early_interleave=off", 1, "KORA::Post APL BLE", "RD"},
        {KORA_POST_CLUSTER, "", 1, "KORA::Post Cluster", "D"},
        {KORA_POST_LEGALISER, "", 1, "KORA::Post Legalizer", "D"},
        {KORA_POST_QUENCH, "", 1, "KORA::Post Quench", "D"},
        {KORA_STRATEGY_TYPE(3), "", 1, "Unknown", "D"},
    };
    ATOM_DESIGN design;
    // Each chain has a path between two registers on its own clock, which gives the strategy two
    // clock domains to list.
    for (const std::string name : {"a", "b"})
        design.output(
            name + "_out",
            design.reg_chain(name, design.input(name + "_in"), 2, {design.clock(name + "_clk", 1000)})
                .back());
    design.begin_stage(KORA_POST_APL_BLE);
    const KORA_SESSION session(KORA_POST_APL_BLE);
    for (const auto& row : rows) {
        // Lasts for one row only, so no row sees the settings of another.
        const TEMPORARY_SETTINGS settings(row.settings);
        session.design()->m_vpr_facade->set_pass_number(row.placer_pass);
        const KORA_STRATEGY strategy(row.stage);
        EXPECT_EQ(strategy.name(), row.name);
        EXPECT_EQ(describe(strategy), row.list);
    }
    // The settings of the rows are gone here. Two clocks, 20 iterations by default and two
    // algorithms in each make 80.
    EXPECT_EQ(KORA_STRATEGY(KORA_PRE_APL_BLE).algorithms().size(), 2u * 20 * 2);
}

// Each algorithm meets what those before it have left, and was made before any of that happened.
TEST(KORA_STRATEGY, the_longest_list_keeps_function_and_placement_with_every_algorithm_on) {
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    const TEMPORARY_SETTINGS settings(
        "kora_regpack=on,kora_early_hff_dup=on,kora_run_early_retime=on,kora_rtm_min_success_rate=0,"
        "kora_domain_max_iter=2,kora_interleave_tricks=mdup,kora_run_apl_flow=1,kora_run_rdup=3,"
        "kora_shift_reg_placement_aware_merge=on,kora_tepa_dup=on,kora_convex_hull_placement=on");
    ATOM_DESIGN design;
    make_atom_sample(design, 600, 2);
    design.begin_stage(KORA_POST_APL_BLE);
    // An accepted solution shows that the run did change the design, so the checks of the stage
    // had something to examine.
    EXPECT_THAT(run_checked_stage(design, KORA_POST_APL_BLE),
                testing::Contains(testing::StartsWith("ACCEPT ")));
}

// The pairs differ in the second number only, so a stall has to be told apart by more than the
// first.
constexpr TDC_INCR_WNS_DOMAIN PAIR = {1, 1}, OTHER_PAIR = {1, 2};

// Claims a kind and a success rate, and asks at its turn whether retiming has stalled on its pair.
class STEP : public KORA_ALGORITHM_BASE {
public:
    STEP(KORA_STRATEGY* strategy, int type, TDC_INCR_WNS_DOMAIN domain, float rate, std::string& answers)
        : KORA_ALGORITHM_BASE("Step", strategy, domain), m_type(type), m_rate(rate), m_answers(answers) {}
    int type() const override { return m_type; }
    float SuccessRate() const override { return m_rate; }
    int Run() override {
        m_answers += m_stgy->retiming_has_stalled(m_domain) ? 'S' : '-';
        return 0;
    }

private:
    int m_type;
    float m_rate;
    // Refers to the string in `run_steps`, which is declared before the strategy and so outlives
    // the steps.
    std::string& m_answers;
};

// Each step asks before its own rate can count. If `rate` is at the minimum, the answers are
// "-SS--". The first step has no retiming before it, and the next two see the stall, which a
// dispatch with rate 1 doesn't end. The fourth asks about the other pair. The last asks about the
// first pair again and gets no stall, because the latest retiming was for the other pair.
std::string run_steps(float rate) {
    std::string answers;
    KORA_STRATEGY strategy(KORA_PRE_APL_BLE, KORA_STRATEGY::EMPTY);
    strategy.append(std::make_unique<STEP>(&strategy, KORA_ALGORITHM_RETIME, PAIR, rate, answers));
    strategy.append(std::make_unique<STEP>(&strategy, KORA_ALGORITHM_DISPATCH, PAIR, 1, answers));
    strategy.append(std::make_unique<STEP>(&strategy, KORA_ALGORITHM_DISPATCH, PAIR, 0, answers));
    strategy.append(std::make_unique<STEP>(&strategy, KORA_ALGORITHM_RETIME, OTHER_PAIR, 0, answers));
    strategy.append(std::make_unique<STEP>(&strategy, KORA_ALGORITHM_DISPATCH, PAIR, 0, answers));
    // The strategy returns 1 although each step returns 0, and it does so even when it is told to
    // run nothing.
    EXPECT_EQ(strategy.Run(), 1);
    return answers;
}

TEST(KORA_STRATEGY, retiming_has_stalled_at_or_below_the_minimum_success_rate) {
    // Holds the text, the minimum it should give and whether a message is due. A leading number is
    // enough, so "0.5 or so" gives 0.5. Text without a number, a value too large for a float and
    // "nan" fall back to 0.3 with a message.
    const std::tuple<const char*, float, bool> minimum_rates[] = {{"", 0.3f, false},
                                                                  {"0.5 or so", 0.5f, false},
                                                                  {"half", 0.3f, true},
                                                                  {"1e99", 0.3f, true},
                                                                  {"nan", 0.3f, true}};
    for (const auto& [text, minimum, warns] : minimum_rates) {
        POSTED_MESSAGES messages;
        cfg_set_value("kora_rtm_min_success_rate", text);
        EXPECT_EQ(run_steps(minimum), "-SS--") << text;
        EXPECT_THAT(messages.take_texts(), testing::Contains(testing::HasSubstr(text)).Times(int(warns)));
        // A rate just above the minimum is no stall, while the line above shows that an equal one
        // is.
        EXPECT_EQ(run_steps(minimum + 0.01f), "-----") << text;
    }
}

TEST(KORA_STRATEGY, can_be_told_to_run_nothing) {
    cfg_set_value("kora_no_op", "on");
    DEBUG_LINES lines;
    EXPECT_EQ(run_steps(0), "");
    EXPECT_THAT(lines.take(), testing::ElementsAre("Skipping KORA Optimizations"));
}

}  // namespace
