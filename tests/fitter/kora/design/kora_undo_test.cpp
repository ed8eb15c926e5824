// Random edits, with markers taken, visited and freed in any order, across branches: at each marker
// everything must be as it was when the marker was taken. The clock skews of retiming come and go meanwhile.
#include <gmock/gmock.h>

#include <cstdio>
#include <cstdlib>

#include "host/common/cfg.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/design/kora_random_edits.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

using testing::AllOf;
using testing::Contains;
using testing::Not;

constexpr int ATOMS = 120;
constexpr int STEPS = 250;

// The snapshot belongs to the moment at which the marker was taken; the step only names the marker
// in the history.
struct MARK {
    KORA_CTREE_MARKER* marker;
    int step;
    KORA_SNAPSHOT snapshot;
};

// The markers that live; freed at the end, also when the test stops at a difference.
struct MARKS : std::vector<MARK> {
    // Runs before the session is destroyed, because run_random_edits declares its marks after the
    // session. An earlier call of free_all leaves the list empty, so nothing is freed twice.
    ~MARKS() { free_all(); }
    void free_all() {
        for (const MARK& mark : *this) KORA_AMU::Get()->ctree()->free_marker(mark.marker);
        clear();
    }
};

// TAINT and PLACE_FIXUP each turn on one switch in the test body, and MIRRORED leaves both off.
enum MODE { MIRRORED, TAINT, PLACE_FIXUP };

struct CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    KORA_STRATEGY_TYPE stage;
    MODE mode;
};

class KORA_UNDO : public testing::TestWithParam<CASE> {};

// Each record describes itself, although the atoms that it was about have come and gone since.
void expect_readable_history(const KORA_CTREE* ctree) {
    DEBUG_LINES lines;
    ctree->show_tree();
    EXPECT_THAT(lines.take(), AllOf(Contains("  (you are here)"), Not(Contains(""))));
}

// One seed drives both the sample and the edits, so a failing run can be repeated from its number.
void run_random_edits(unsigned seed, const CASE& info) {
    ATOM_DESIGN design(info.family);
    make_atom_sample(design, ATOMS, seed);
    KORA_RANDOM_EDITS::add_box(design);
    design.begin_stage(info.stage);
    KORA_SESSION session(info.stage);
    KORA_RANDOM_EDITS edits(seed);
    KORA_CTREE* ctree = session.amu()->ctree();
    MARKS marks;
    std::string history;
    const auto note = [&](int step, const std::string& what) {
        history += "\n" + std::to_string(step) + " " + what;
    };
    // Removal is also called when no skews are applied, but they are applied only while they are
    // off.
    const auto switch_skews = [](bool on) {
        on ? KORA_RACAD_MGR::apply_racad(false) : KORA_RACAD_MGR::remove_racad();
    };
    // Skews are taken off for the snapshot and put back after it, because they come and go
    // independently of the markers. A marker taken without skews can so be compared after a visit
    // with skews on.
    const auto snapshot = [&] {
        edits.tell_timing_of_rolled_inputs();
        const bool has_skews = KORA_RACAD_MGR::s_racad_is_enabled;
        switch_skews(false);
        const KORA_SNAPSHOT facts = take_snapshot();
        switch_skews(has_skews);
        return facts;
    };
    const auto take_mark = [&](int step) {
        // A braced list is evaluated from left to right, so the marker is taken before its
        // snapshot.
        marks.push_back({ctree->get_marker(), step, snapshot()});
        note(step, "take marker");
    };
    // The list is never empty from here on, as the loop frees a marker only while another remains;
    // picking one at random needs that.
    take_mark(0);
    for (int step = 1; step <= STEPS; ++step) {
        // A choice whose further condition fails ends in the last branch. With six markers, for
        // example, choice 0 makes an edit instead of a seventh marker.
        const size_t choice = edits.below(10);
        if (choice == 0 && marks.size() < 6) {
            take_mark(step);
        } else if (choice == 1) {
            const MARK& mark = marks[edits.below(marks.size())];
            note(step, "go to the marker of step " + std::to_string(mark.step));
            // The marker stays alive and can be visited again. Edits that follow start from its
            // state, which is how branches come about.
            ctree->goto_marker(mark.marker);
            const std::string difference = compare_snapshots(mark.snapshot, snapshot());
            ASSERT_TRUE(difference.empty()) << difference << "\nsteps:" << history;
            ASSERT_TRUE(session.timing()->check_slack()) << "steps:" << history;
        } else if (choice == 2 && marks.size() > 1) {
            const size_t index = edits.below(marks.size());
            note(step, "free the marker of step " + std::to_string(marks[index].step));
            // Erasing the entry does not free the marker, so it is freed first.
            ctree->free_marker(marks[index].marker);
            marks.erase(marks.begin() + index);
        } else if (choice == 3 && edits.below(3) == 0) {
            switch_skews(!KORA_RACAD_MGR::s_racad_is_enabled);
            note(step, "switch the clock skews of retiming");
        } else {
            note(step, edits.edit());
        }
    }
    // Has to come before the markers are freed, since the tree is expected to be empty after that.
    expect_readable_history(ctree);
    const KORA_SNAPSHOT last = snapshot();
    // Freeing markers may drop records but must not change the netlist, so the state before and
    // after is compared.
    marks.free_all();
    switch_skews(false);
    EXPECT_TRUE(ctree->is_empty());
    const std::string difference = compare_snapshots(last, snapshot());
    ASSERT_TRUE(difference.empty()) << difference << "\nafter the last marker was freed; steps:" << history;
}

// UNDO_SEEDS=17-500 runs other seeds than the first few.
TEST_P(KORA_UNDO, markers_bring_back_everything) {
    unsigned seed = 1, last_seed = 3;
    // Both numbers are needed, so a single seed is given as 17-17. With 17 alone last_seed would
    // stay 3 and the loop would not run.
    if (const char* seeds = std::getenv("UNDO_SEEDS")) std::sscanf(seeds, "%u-%u", &seed, &last_seed);
    // Every case sets both switches, to off as well as on, so that it does not inherit them from
    // the case before.
    cfg_set_value("kora_use_tdc_taint", GetParam().mode == TAINT ? "on" : "");
    SNAPBUILD_OP::set_place_fixup(GetParam().mode == PLACE_FIXUP);
    // An ASSERT in run_random_edits leaves only that function, so the loop has to ask for the
    // failure itself to stop at the first bad seed.
    for (; seed <= last_seed && !HasFatalFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        run_random_edits(seed, GetParam());
    }
    SNAPBUILD_OP::set_place_fixup(false);
}

// The names become parts of test names, for which gtest demands that they are unique and made of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    STAGES, KORA_UNDO,
    testing::Values(CASE{"zandor_unplaced", DEV_FAMILY_ZANDOR, KORA_PRE_APL_BLE, MIRRORED},
                    CASE{"zandor_before_labs", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, MIRRORED},
                    CASE{"zandor_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH, MIRRORED},
                    CASE{"kelvo_before_labs", DEV_FAMILY_KELVO, KORA_POST_APL_BLE, MIRRORED},
                    CASE{"morpa_in_labs", DEV_FAMILY_MORPA, KORA_POST_QUENCH, MIRRORED},
                    CASE{"zandor_before_labs_taint", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE, TAINT},
                    CASE{"morpa_in_labs_taint", DEV_FAMILY_MORPA, KORA_POST_QUENCH, TAINT},
                    CASE{"zandor_place_fixup", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH, PLACE_FIXUP}),
    [](const testing::TestParamInfo<CASE>& info) { return std::string(info.param.name); });

}  // namespace
