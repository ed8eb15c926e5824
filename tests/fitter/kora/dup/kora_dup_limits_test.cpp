// What holds for every trick and pass that moves or copies cells: each alone gains on one design, respects
// what the user has forbidden, and does the same every time.
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_bdup.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_hfs.h"
#include "fitter/kora/h/kora_qdup.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_tepa_dup.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

void apply(KORA_SOLN_GENERATOR&& trick) {
    KORA_APPLY().apply_crit_paths(&trick, nullptr);
}

struct METHOD {
    const char* name;
    KORA_STRATEGY_TYPE stage;
    void (*run)();
    int gain;               // ps, with nothing forbidden
    int gain_by_moves = 0;  // where copies are forbidden: tricks may still move such cells
};

void PrintTo(const METHOD& method, std::ostream* out) {
    *out << method.name;
}

// The gains on the design below. A LUT that gets a new slot is rolled, which gives its input a faster pin.
constexpr int COPY_AT_LUT = 300 + 40 * 40 - 180;
constexpr int REGISTER_HALF_WAY = 1070;
constexpr int FASTER_PIN = 245 - 48;
constexpr int LUT_AT_LOAD = FASTER_PIN + 350 - 180 - 50;
constexpr int BOTH_MOVED = 1275;

const METHOD METHODS[] = {
    {"mdup", KORA_POST_QUENCH, [] { apply(KORA_MDUP(KORA_MOVE_OR_DUP, /*verbose=*/false)); },
     COPY_AT_LUT + LUT_AT_LOAD + 50, BOTH_MOVED},
    {"move", KORA_POST_QUENCH, [] { apply(KORA_MDUP(KORA_MOVE_ONLY, /*verbose=*/false)); }, BOTH_MOVED,
     BOTH_MOVED},
    {"dup", KORA_POST_QUENCH, [] { apply(KORA_MDUP(KORA_DUP_ONLY, /*verbose=*/false)); }, COPY_AT_LUT},
    {"rdup", KORA_POST_QUENCH, [] { apply(KORA_RDUP(KORA_MOVE_OR_DUP)); }, COPY_AT_LUT, REGISTER_HALF_WAY},
    {"bdup", KORA_POST_QUENCH, [] { apply(KORA_BDUP()); }, LUT_AT_LOAD, LUT_AT_LOAD},
    {"late_duplication", KORA_POST_QUENCH, [] { KORA_HFS().run_hfs_rdup(/*strict=*/false); }, COPY_AT_LUT},
    {"early_duplication", KORA_POST_APL_BLE,
     [] { KORA_QDUP(nullptr, KORA_ALL_DOMAINS).run_early_qdup(1, /*comb=*/false, /*maxfan=*/false); },
     COPY_AT_LUT},
    {"register_placement", KORA_POST_APL_BLE, [] { KORA_TEPA_DUP(nullptr, KORA_ALL_DOMAINS).Run(); },
     COPY_AT_LUT},
    {"hull_placement", KORA_POST_APL_BLE, kora_convex_hull_placement, REGISTER_HALF_WAY},
};

class DupLimits : public KORA_PASS_FIXTURE, public testing::WithParamInterface<METHOD> {
protected:
    DupLimits() {
        set("kora_apply_use_racad", "off");
        set("kora_tepa_dup", "on");
        set("kora_rdup_max_fanout", "1");
        new_design(DEV_FAMILY_ZANDOR, /*period=*/200);
    }

    // A register in the west has a load beside it, and one far in the east behind a LUT of its own.
    void make_fork(bool in_box = false) {
        const ATOM_SIGNAL pin = d->input("x");
        if (in_box) d->enter("box");
        ff = reg({3, 10}, pin);
        ends = {sink({3, 11}, ff)};
        lut = inverter({43, 10}, ff);
        ends.push_back(sink({43, 11}, lut));
        if (in_box) d->leave();
        for (CDB_ATOM_NODE* end : ends)
            d->confine({end}, where(end).x, where(end).y, where(end).x, where(end).y);
    }
    void begin_stage() { begin(GetParam().stage); }
    int run_method() { return gain_of(GetParam().run); }
    void expect_no_change() {
        const KORA_SNAPSHOT before = take_snapshot();
        run_method();
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    }
    int count_cells() { return count() + count(&CDB_ATOM_NODE::is_lcell_comb); }

    CDB_ATOM_NODE *ff = nullptr, *lut = nullptr;
    ATOMS ends;
};
INSTANTIATE_TEST_SUITE_P(Methods, DupLimits, testing::ValuesIn(METHODS), testing::PrintToStringParamName());

TEST_P(DupLimits, Gains) {
    make_fork();
    begin_stage();
    EXPECT_EQ(run_method(), GetParam().gain);
}

// Before there are LABs no cell has a slot to be locked in, but a register can be of the kind that stays.
TEST_P(DupLimits, LeavesLockedCellsAlone) {
    make_fork();
    if (GetParam().stage == KORA_POST_APL_BLE) ff->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    for (CDB_ATOM_NODE* cell : {ff, lut}) d->lock(cell);
    begin_stage();
    expect_no_change();
}

TEST_P(DupLimits, CopiesNothingThatIsNotToBeTouched) {
    make_fork();
    begin_stage();
    for (CDB_ATOM_NODE* cell : {ff, lut}) forbid(cell);
    const int cells = count_cells();
    EXPECT_EQ(run_method(), GetParam().gain_by_moves);
    EXPECT_EQ(count_cells(), cells);
}

TEST_P(DupLimits, KeepsCellsAndTheirCopiesInTheirRegion) {
    make_fork();
    d->confine({ff}, 1, 1, 9, 20);
    d->confine({lut}, 43, 10, 43, 10);
    begin_stage();
    EXPECT_LT(run_method(), GetParam().gain);
    for (const CDB_ATOM_NODE* atom : d->netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        EXPECT_TRUE(!atom->is_ff() || atom == ends[1] || where(atom).x <= 9) << where(atom);
    }
}

TEST_P(DupLimits, WorksWithinABoxAndKeepsCopiesInIt) {
    make_fork(/*in_box=*/true);
    begin_stage();
    EXPECT_EQ(run_method(), GetParam().gain);
    EXPECT_TRUE(std::ranges::none_of(d->netlist()->nodes(CDB_TRAVERSE::LOCAL), &CDB_ATOM_NODE::is_ff));
}

TEST_P(DupLimits, LeavesAReadOnlyBoxAlone) {
    make_fork(/*in_box=*/true);
    begin_stage();
    ff->get_parent_netlist()->set_modifiable(false);
    expect_no_change();
}

TEST_P(DupLimits, GivesEqualResultsOnASample) {
    set("kora_late_rdup_use_hfs", "off");
    set("kora_rdup_max_fanout", "6");
    for (const char* file : {"first", "second"}) {
        new_sample(600, 2);
        begin_stage();
        d->dump("before");
        run_method();
        d->dump(file);
    }
    EXPECT_TRUE(folder.read("first") == folder.read("second"));
    EXPECT_FALSE(folder.read("first") == folder.read("before"));
}

}  // namespace
