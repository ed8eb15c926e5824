// Trials by the thousand, each of them undone, as a long run makes them by the million: neither memory
// nor the design may show any of them.
#include <gtest/gtest.h>
#include <malloc.h>

#include <fstream>
#include <string>

#include "host/common/cfg.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/design/kora_random_edits.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

constexpr int ATOMS = 120;
constexpr int FIRST_TRIALS = 3000;  // until all tables have the size that they need
constexpr int TRIALS = 12000;
// The second run as a whole may grow by 40 * 12000 = 480000 bytes; 48 bytes lost in each trial
// would make 576000 and fail.
constexpr long MAX_GROWTH = 40;  // bytes for each trial

struct CASE {
    const char* name;
    KORA_STRATEGY_TYPE stage;
    bool uses_taint;
};

class KORA_SOAK : public testing::TestWithParam<CASE> {};

// Skips word by word to the label "Rss:" and takes the number behind it, in kilobytes. When the
// file cannot be opened or lacks the label the result is 0, which the caller rules out before it
// compares.
long get_resident_bytes() {
    malloc_trim(0);  // what is free in the heap does not count
    std::ifstream file("/proc/self/smaps_rollup");
    std::string word;
    while (file >> word && word != "Rss:") {
    }
    long kilobytes = 0;
    file >> kilobytes;
    return kilobytes * 1024;
}

TEST_P(KORA_SOAK, undone_trials_leave_nothing) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer keeps freed memory for a while.";
#endif
    cfg_set_value("kora_use_tdc_taint", GetParam().uses_taint ? "on" : "");
    ATOM_DESIGN design;
    make_atom_sample(design, ATOMS, 1);
    KORA_RANDOM_EDITS::add_box(design);
    design.begin_stage(GetParam().stage);
    KORA_SESSION session(GetParam().stage);
    KORA_RANDOM_EDITS edits(1);
    KORA_CTREE* ctree = session.amu()->ctree();
    const auto run_trials = [&](int count) {
        for (int trial = 0; trial < count; ++trial) {
            KORA_CTREE_MARKER* marker = ctree->get_marker();
            // The count is drawn once, when the loop starts, and lies between 1 and 4.
            for (size_t i = edits.below(4) + 1; i > 0; --i) edits.edit();
            // Asked before the way back, so that the undo starts from a state whose timing has
            // been worked out.
            session.timing()->get_wns_map();
            ctree->goto_marker(marker);
            ctree->free_marker(marker);
        }
        // Undoing a rolled input does not tell timing either, so this has to come before the
        // snapshots are compared and the slacks checked.
        edits.tell_timing_of_rolled_inputs();
    };
    // Taken ahead of both runs, so the comparison covers all 15000 trials, while memory is
    // measured from the end of the first 3000.
    const KORA_SNAPSHOT before = take_snapshot();
    run_trials(FIRST_TRIALS);
    const long bytes = get_resident_bytes();
    ASSERT_GT(bytes, 0);
    run_trials(TRIALS);
    EXPECT_LT(get_resident_bytes() - bytes, MAX_GROWTH * TRIALS);
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    EXPECT_TRUE(session.timing()->check_slack());
}

INSTANTIATE_TEST_SUITE_P(STAGES, KORA_SOAK,
                         testing::Values(CASE{"before_labs", KORA_POST_APL_BLE, false},
                                         CASE{"in_labs", KORA_POST_QUENCH, false},
                                         CASE{"before_labs_taint", KORA_POST_APL_BLE, true},
                                         CASE{"in_labs_taint", KORA_POST_QUENCH, true}),
                         [](const testing::TestParamInfo<CASE>& info) {
                             return std::string(info.param.name);
                         });

}  // namespace
