// The tricks "mdup", "move", "dup", "rdup" and "bdup", as the apply engine drives them.
#include "fitter/kora/h/kora_mdup.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "fitter/kora/dup/kora_dup_soln.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_bdup.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_roller.h"
#include "host/common/khd.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"
#include "tests/scratch_folder.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

using POINT = KORA_GRID_POINT;
using NAMES = std::vector<std::string>;
constexpr POINT WEST{3, 10}, MIDDLE{11, 10}, EAST{19, 10}, FAR{25, 25};

// Runs a trick through the whole apply engine with run(), or asks it with get_solutions() and
// propose() what it would offer, without carrying it out. Cells are placed first, then begin()
// opens the stage; settings and locks may change between two calls.
struct TRICK_SCENE : KORA_LAB_SCENE {
    // The clock is never met and has no skews, so that every gain counts as it is.
    TRICK_SCENE() : KORA_LAB_SCENE(/*period=*/200) { cfg_set_value("kora_apply_use_racad", "off"); }

    // A region of a single point keeps the cell where it is, so that gains have to come from the
    // cell under test.
    CDB_ATOM_NODE* locked_ff(POINT at, ATOM_SIGNAL data = {}) {
        CDB_ATOM_NODE* cell = ff(at, data);
        d.confine({cell}, at.x, at.y, at.x, at.y);  // holds before there are LABs too
        return cell;
    }

    // What the trick gains on the worst paths.
    int run(KORA_SOLN_GENERATOR&& trick) {
        // The gain is the rise of the worst slack, so positive is better. Each run also checks
        // with find_fault that the result is sound, whatever else the test expects.
        const int before = wns();
        DEBUG_LINES debug;
        KORA_APPLY().apply_crit_paths(&trick, nullptr);
        lines = debug.take();
        EXPECT_EQ(find_fault(), "");
        return wns() - before;
    }

    KORA_APPLY_SOLNS get_solutions(KORA_SOLN_GENERATOR& trick, CDB_ATOM_NODE* driver, CDB_ATOM_ITERM* crit) {
        KORA_APPLY apply;
        apply.m_wns_map = timing()->get_wns_map();
        KORA_APPLY_SOLNS solns;
        const auto record = trick.visit_driver(&apply, driver->get_own_oterm(), crit);
        // A null record means that the trick refuses the driver, which counts as no solutions.
        if (!record) return solns;
        record->m_oterm = driver->get_own_oterm();
        record->m_iterm = crit;
        trick.generate_solutions(&apply, record.get(), solns);
        // The apply object ends here, before the solutions do. The callers read only names, counts
        // and LABs from them and don't implement them.
        return solns;
    }
    NAMES propose(KORA_SOLN_GENERATOR&& trick, CDB_ATOM_NODE* driver, CDB_ATOM_NODE* load) {
        NAMES names;
        for (const auto& soln : get_solutions(trick, driver, data_input(load))) names.push_back(soln->name());
        return names;
    }

    std::vector<std::string> lines;
};

// A register with a load at home and one far in the east: it can be moved, and copied.
struct FORK_SCENE : TRICK_SCENE {
    FORK_SCENE() : driver(ff(WEST)), near(locked_ff(WEST, driver)), far(locked_ff(EAST, driver)) {}
    // Members are initialized in this order, and near and far are connected to driver, so driver
    // has to stay first.
    CDB_ATOM_NODE *driver, *near, *far;
};

KORA_MDUP mdup(int mode = KORA_MOVE_OR_DUP, bool verbose = false) {
    return KORA_MDUP(mode, verbose);
}

}  // namespace

// These tests run at two stages, the first of which has no LABs yet.
class Tricks : public testing::TestWithParam<KORA_STRATEGY_TYPE> {};
INSTANTIATE_TEST_SUITE_P(Stages, Tricks, testing::Values(KORA_POST_APL_BLE, KORA_POST_QUENCH));

TEST_P(Tricks, MoveBringsARegisterBetweenItsEnds) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(FAR, s.locked_ff({8, 10}));
    s.locked_ff({12, 10}, ff);
    s.begin(GetParam());
    // The longer wire ran from column 8 to 25 and over 15 rows; from (10,10) both ends are 2
    // columns away. That saves 17 - 2 = 15 columns and 15 rows.
    EXPECT_EQ(s.run(mdup(KORA_MOVE_ONLY, /*verbose=*/true)), 15 * 40 + 15 * 50);
    EXPECT_EQ(s.point_of(ff), (POINT{10, 10}));
    EXPECT_THAT(s.lines, Contains(HasSubstr("NEW BEST MOVE [10,10]")));
    EXPECT_THAT(s.lines, Contains(HasSubstr("CHECK OK")));
    EXPECT_THAT(s.lines, Not(Contains(HasSubstr("Mismatch"))));
}

TEST_P(Tricks, DupGivesAFarLoadItsOwnDriver) {
    for (const bool is_lut : {false, true}) {
        TRICK_SCENE s;
        CDB_ATOM_NODE* driver = is_lut ? s.lut(WEST, {s.locked_ff(EAST)}) : s.ff(WEST);
        // One row away, this load needs 350 ps. Once the far load has its copy, this wire is the
        // worst, and the gain is 940 - 350 = 590 ps, or 16 * 40 - 50. For the LUT, the wire from
        // EAST to it is in the worst path before and after, so it cancels out.
        CDB_ATOM_NODE* near = s.locked_ff({3, 11}, driver);
        CDB_ATOM_NODE* far = s.locked_ff(EAST, driver);
        s.begin(GetParam());
        // The path to the near load is left as the worst.
        EXPECT_EQ(s.run(mdup(KORA_DUP_ONLY, /*verbose=*/true)), 16 * 40 - 50);
        EXPECT_EQ(driver_of(near), driver);
        EXPECT_EQ(s.point_of(driver), WEST);
        EXPECT_EQ(s.point_of(driver_of(far)), EAST);
        EXPECT_THAT(s.lines, Contains(HasSubstr("NEW BEST DUP [19,10]")));
    }
}

// The load is a LUT: the model doesn't foresee that a copy may be packed with a register.
TEST_P(Tricks, ACopyGetsTheMarginThatWasPredicted) {
    for (const bool is_lut : {false, true}) {
        TRICK_SCENE s;
        CDB_ATOM_NODE* source = s.locked_ff({19, 16});
        CDB_ATOM_NODE* driver = is_lut ? s.lut(WEST, {source}) : s.ff({13, 16}, source);
        // A load at the driver's own point stays with the original, so that a copy doesn't take
        // over all the loads.
        s.locked_ff(s.point_of(driver), driver);
        s.locked_ff(EAST, s.lut(EAST, {driver}));
        s.begin(GetParam());
        EXPECT_GT(s.run(mdup(KORA_DUP_ONLY, /*verbose=*/true)), 0);
        EXPECT_THAT(s.lines, Contains(HasSubstr("CHECK OK")));
        EXPECT_THAT(s.lines, Not(Contains(HasSubstr("Mismatch"))));
    }
}

TEST_P(Tricks, NothingLeavesItsRegion) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(FAR, s.locked_ff({1, 1}));
    s.locked_ff({20, 1}, ff);
    s.d.confine({ff}, 15, 15, 28, 28);
    s.begin(GetParam());
    // (15,15) is the region's nearest corner to the source. Compared with FAR it saves 10 columns
    // and 10 rows on the longer wire.
    EXPECT_EQ(s.run(mdup()), 10 * 40 + 10 * 50);
    EXPECT_EQ(s.point_of(ff), (POINT{15, 15}));
}

TEST_P(Tricks, RdupTakesTheLoadsAroundTheCriticalOne) {
    FORK_SCENE s;
    CDB_ATOM_NODE* beside = s.locked_ff({15, 10}, s.driver);
    s.begin(GetParam());
    // The copy serves columns 15 and 19 and so stands at 17, 2 columns from both. The far wire
    // shrinks from 16 columns to 2, while the near load stays with the original.
    EXPECT_EQ(s.run(KORA_RDUP(KORA_DUP_ONLY)), 14 * 40);
    EXPECT_EQ(driver_of(beside), driver_of(s.far));
    EXPECT_EQ(s.point_of(driver_of(s.far)), (POINT{17, 10}));
    EXPECT_THAT(s.lines, Contains(HasSubstr("ACCEPT RDUP")));
}

// The LUT stands on the straight way, so that moving it alone gains nothing, and it holds its registers.
TEST_P(Tricks, BdupTakesALutAndItsRegistersToTheLoad) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* first = s.ff({3, 10});
    CDB_ATOM_NODE* second = s.ff({3, 10});
    CDB_ATOM_NODE* lut = s.lut({3, 10}, {first, second});
    CDB_ATOM_NODE* load = s.lut(EAST, {lut});
    s.locked_ff(EAST, load);
    s.begin(GetParam());
    for (CDB_ATOM_NODE* cell : {lut, load}) KORA_ROLLER::do_roll(cell);  // or pins alone would be gain enough
    // The wire to the load falls from 940 to 180 ps, and the registers stay beside their LUT.
    // Nothing else uses the three cells, so the originals themselves end up in the east.
    EXPECT_GE(s.run(KORA_BDUP()), 940 - 180);
    for (CDB_ATOM_NODE* cell : {first, second, lut}) EXPECT_EQ(s.point_of(cell), EAST);
    EXPECT_THAT(s.lines, Contains(HasSubstr("ACCEPT BI-DUP")));
}

TEST(Bdup, PullsNoMoreRegistersOnceACriticalOneCannotFollow) {
    TRICK_SCENE s;
    // The locked register is the farther one, with 390 ps of wire against 350, so it is the more
    // critical input. Once it can't follow, trying the free one would be useless and would show as
    // a second TRY MOVE.
    CDB_ATOM_NODE* lut = s.lut({3, 11}, {s.locked_ff({2, 10}), s.ff(WEST)});
    s.d.freeze_lab_of(s.locked_ff({19, 11}, lut));
    s.begin();
    KORA_ROLLER::do_roll(lut);
    EXPECT_EQ(s.run(KORA_BDUP()), 0);
    EXPECT_THAT(s.lines, Contains(HasSubstr("TRY MOVE")).Times(1));
}

TEST(Bdup, LeavesNoTraceWhenACriticalRegisterCannotFollow) {
    TRICK_SCENE s;
    // Both registers are equally far from the LUT, so the free one may already have moved when the
    // locked one fails, and then has to be put back.
    CDB_ATOM_NODE* lut = s.lut({3, 11}, {s.ff(WEST), s.locked_ff(WEST)});
    s.d.freeze_lab_of(s.locked_ff({19, 11}, lut));
    CDB_ATOM_NODE* behind_lut = s.lut(WEST, {s.lut(WEST, s.pins(0, 1))});
    CDB_ATOM_NODE* end = s.ff(WEST, behind_lut);
    s.begin();
    KORA_ROLLER::do_roll(lut);
    const KORA_SNAPSHOT before = take_snapshot();
    EXPECT_EQ(s.run(KORA_BDUP()), 0);
    EXPECT_THAT(s.lines, Contains(HasSubstr("REJECT BI-DUP")));
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    // A LUT fed by another LUT has no register to pull along.
    EXPECT_THAT(s.propose(KORA_BDUP(), behind_lut, end), IsEmpty());
}

TEST(Mdup, MovesAPackedPairAsOne) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(FAR, {s.locked_ff(WEST)});
    CDB_ATOM_NODE* ff = s.packed_ff(lut);
    CDB_ATOM_NODE* load = s.locked_ff(EAST, ff);
    s.begin();
    // The pair is offered from either half. With the setting off, no move of one half takes its
    // place.
    EXPECT_THAT(s.propose(mdup(), ff, load), ElementsAre("HALF-ALE MOVE"));
    EXPECT_THAT(s.propose(mdup(), lut, ff), ElementsAre("HALF-ALE MOVE"));
    cfg_set_value("kora_move_half_ale", "off");
    EXPECT_THAT(s.propose(mdup(), ff, load), IsEmpty());
    cfg_set_value("kora_move_half_ale", "");
    EXPECT_GE(s.run(mdup()), 1400);
    EXPECT_TRUE(s.timing()->is_atom_regpacked(ff));
}

TEST(Mdup, ACopyIsStillOfferedBesideThePairsMove) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(WEST, s.pins(0, 1));
    CDB_ATOM_NODE* ff = s.packed_ff(lut);
    s.ff(WEST, lut, 1);  // the other register of the half ALE
    s.ff(WEST, ff);
    CDB_ATOM_NODE* far = s.ff(EAST, ff);
    s.begin();
    EXPECT_THAT(s.propose(mdup(), ff, far), ElementsAre("HALF-ALE MOVE", "DUP"));
    EXPECT_THAT(s.propose(mdup(KORA_DUP_ONLY), ff, far), ElementsAre("DUP"));
    // A locked LUT can't go along, so the register is offered alone. The partner check below has
    // the same effect on this half ALE, which holds a third cell.
    s.labs()->set_locked_atom(lut, true);
    EXPECT_THAT(s.propose(mdup(), ff, far), ElementsAre("MOVE", "DUP"));
    s.labs()->set_locked_atom(lut, false);
    cfg_set_value("kora_half_ale_check_partner", "on");
    EXPECT_THAT(s.propose(mdup(), ff, far), ElementsAre("MOVE", "DUP"));
}

TEST(Mdup, ACopyLeavesAPackedRegisterToItsLut) {
    TRICK_SCENE s;
    cfg_set_value("kora_dup_dist_threshold", "16");
    CDB_ATOM_NODE* lut = s.lut(WEST, {s.locked_ff({19, 12})});
    CDB_ATOM_NODE* packed = s.packed_ff(lut);
    CDB_ATOM_NODE* far = s.locked_ff(EAST, lut);
    s.begin();
    EXPECT_GT(s.run(mdup(KORA_DUP_ONLY)), 0);
    EXPECT_EQ(driver_of(packed), lut);
    EXPECT_NE(driver_of(far), lut);
}

// The copy takes the timed load and leaves the other, and a LAB has only one synchronous clear.
TEST(Mdup, ACopyLeavesTheLabsOfItsLoadsLegalFrozenOrNot) {
    for (const auto& [port, is_frozen] :
         {std::pair(DB_ENA, false), {DB_SCLR, false}, {DB_ENA, true}, {DB_SCLR, true}}) {
        TRICK_SCENE s;
        CDB_ATOM_NODE* driver = s.ff(WEST);
        s.locked_ff(WEST, driver);
        CDB_ATOM_NODE* timed = s.ff(EAST);
        const ATOM_SIGNAL untimed_clock = s.pins(5, 1)[0];
        // This register ties the LAB's synchronous clear to the original driver. A copy that took
        // over DB_SCLR of the timed register would bring a second clear into the LAB, so no gain
        // is allowed then; an enable has no such conflict.
        s.ff(EAST, {}, s.ANY_SLOT, {.clock = untimed_clock, .sync_clear = driver});
        s.d.connect(timed, port, driver);
        if (is_frozen) s.d.freeze_lab_of(timed);
        s.begin();
        EXPECT_EQ(s.run(mdup(KORA_DUP_ONLY)) > 0, port == DB_ENA) << is_frozen;
    }
}

TEST(Mdup, ACopyTakesNoPortOfAPartition) {
    FORK_SCENE s;
    KHD_ROOT::get()->get_partition_model("")->add_partition(s.far->get_instance_name(), false);
    s.begin();
    EXPECT_THAT(s.propose(mdup(), s.driver, s.far), ElementsAre("MOVE", "DUP"));
    // Being in a partition doesn't yet bar the copy; the boundary port does.
    data_input(s.far)->set_boundary_port_id(1);
    EXPECT_THAT(s.propose(mdup(), s.driver, s.far), ElementsAre("MOVE"));
}

TEST(Mdup, AMoveEndsTheSharingOfAMask) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(FAR, {s.locked_ff(WEST)}, 0);
    CDB_ATOM_NODE* partner = s.lut(FAR, s.pins(0, 1), 3);
    s.locked_ff(WEST, lut);
    s.begin();
    for (CDB_ATOM_NODE* cell : {lut, partner}) s.labs()->restore_slm_data(cell, {});
    cfg_set_value("kora_mdup_allow_slm", "off");
    EXPECT_EQ(s.run(mdup()), 0);
    cfg_set_value("kora_mdup_allow_slm", "");
    EXPECT_GT(s.run(mdup()), 0);
    // Only one LUT has reason to move, but a mask is shared by two, so the partner left behind
    // must lose the mark as well.
    for (CDB_ATOM_NODE* cell : {lut, partner}) EXPECT_FALSE(s.labs()->lut_is_slm(cell));
}

TEST(Mdup, ProposesOnlyWhatIsAllowed) {
    // Each rule is applied after begin(), to a scene that otherwise offers both. A ban on
    // AMM_OP_MOVE takes away the copy but leaves the move, and a physical implementation set on
    // one load is enough to bar its driver.
    const struct {
        const char* what;
        void (*forbid)(FORK_SCENE&);
        NAMES names;
    } cases[] = {
        {"nothing", [](FORK_SCENE&) {}, {"MOVE", "DUP"}},
        {"locked", [](FORK_SCENE& s) { s.labs()->set_locked_atom(s.driver, true); }, {}},
        {"frozen", [](FORK_SCENE& s) { s.labs()->set_lab_modifiable(s.lab_at(WEST), false); }, {}},
        {"tepa", [](FORK_SCENE& s) { s.driver->set_phys_impl(DEV_PHYS_IMPL_TEPA); }, {}},
        {"tepa load", [](FORK_SCENE& s) { s.near->set_phys_impl(DEV_PHYS_IMPL_TEPA); }, {}},
        {"bypass",
         [](FORK_SCENE& s) { cga_current_interface()->set_bool_data(s.driver, CGA_FF_BYPASS, true); },
         {}},
        {"dont touch",
         [](FORK_SCENE& s) { FITCC_ENV::s_env->get_atom_mod_drc()->forbid(s.driver, AMM_OP_MOVE, 3); },
         {"MOVE"}},
        {"not modifiable", [](FORK_SCENE& s) { s.driver->set_modifiable(false); }, {"MOVE"}},
        {"kora_disable_reg_dup", [](FORK_SCENE&) { cfg_set_value("kora_disable_reg_dup", "on"); }, {"MOVE"}},
        {"kora_disable_flop_dup", [](FORK_SCENE&) { cfg_set_value("kora_disable_flop_dup", "on"); }, {}},
        {"kora_dup_dist_threshold",
         [](FORK_SCENE&) { cfg_set_value("kora_dup_dist_threshold", "16"); },
         {"MOVE"}},
    };
    for (const auto& c : cases) {
        FORK_SCENE s;
        s.begin();
        c.forbid(s);
        EXPECT_EQ(s.propose(mdup(), s.driver, s.far), c.names) << c.what;
        // The label doubles as the name of the setting, so this resets the kora_ rows before the
        // next case. The other rows pass their plain label here too.
        cfg_set_value(c.what, "");
    }
}

TEST(Mdup, TakesNoDriverOfAClockOrOfAnOutputEnable) {
    enum USE { DATA, CLOCK, OUTPUT_ENABLE };
    for (const USE use : {DATA, CLOCK, OUTPUT_ENABLE}) {
        TRICK_SCENE s;
        CDB_ATOM_NODE* lut = s.lut(FAR, {s.ff(WEST), use == CLOCK ? s.clock : s.pins(0, 1)[0]});
        CDB_ATOM_NODE* load = s.ff(WEST, lut);
        if (use == CLOCK) s.ff(WEST, {}, s.ANY_SLOT, {.clock = lut});
        if (use == OUTPUT_ENABLE) s.d.connect(s.d.output("tristate", load), DB_OE, lut);
        s.begin();
        KORA_APPLY apply;
        apply.m_wns_map = s.timing()->get_wns_map();
        const auto record = mdup().visit_driver(&apply, lut->get_own_oterm(), data_input(load));
        // The refusal has to come from visit_driver, before solutions are made. The data load is
        // there in all three cases, so the clock or output enable beside it decides.
        EXPECT_EQ(record != nullptr, use == DATA) << use;
    }
}

TEST(Mdup, LeavesChainsAlone) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* sum = s.d.adder("sum", {s.ff(WEST)}, {s.ff(WEST)})[0].atom();
    s.d.put(sum, FAR.x, FAR.y, 6);
    s.locked_ff(WEST, sum);
    s.begin();
    // The adder would gain by coming to WEST, where its sources and its load stand, so its staying
    // put is a refusal and not a want of gain.
    s.run(mdup());
    EXPECT_EQ(s.point_of(sum), FAR);
}

// Nothing else tells it from an ordinary LUT.
TEST(Mdup, LeavesTheLutThatTakesTheLastCarryAlone) {
    for (const bool takes_carry : {false, true}) {
        TRICK_SCENE s;
        CDB_ATOM_NODE* sum = s.d.adder("sum", s.pins(0, 1), s.pins(1, 1))[0].atom();
        s.d.put(sum, FAR.x, FAR.y, 0);
        CDB_ATOM_NODE* lut = s.lut(FAR, {s.ff(WEST)}, 3);
        if (takes_carry) s.d.connect(lut, DB_CIN, sum->get_output_term_by_type(DB_COUT));
        CDB_ATOM_NODE* load = s.ff(WEST, lut);
        s.begin();
        EXPECT_EQ(s.propose(mdup(), lut, load), takes_carry ? NAMES{} : NAMES{"MOVE"});
    }
}

TEST(Mdup, MovesAnEndpointUnlessManyAreAsLate) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* source = s.ff(WEST);
    CDB_ATOM_NODE* end = s.ff(EAST, source);
    for (int i = 0; i < 9; ++i) s.ff(EAST, source);
    s.ff({18, 10}, source);
    s.begin();
    // Ten registers in the east are equally late, and the one at column 18 is 40 ps earlier. An
    // offset of 39 ps leaves it out, and ten are let through; at 40 it counts as the eleventh and
    // the move is dropped. A limit of 9 is too low for the ten, while -1 lets them pass.
    const struct {
        const char *setting, *value;
        NAMES names;
    } cases[] = {
        {"kora_endpoint_offset", "39", {"MOVE"}}, {"kora_endpoint_offset", "40", {}},
        {"kora_endpoint_max_tie", "9", {}},       {"kora_endpoint_max_tie", "-1", {"MOVE"}},
        {"kora_dup_move_endpoint", "off", {}},
    };
    for (const auto& [setting, value, names] : cases) {
        cfg_set_value(setting, value);
        // An endpoint is offered as its own driver, with its own data input as the critical one.
        EXPECT_EQ(s.propose(mdup(), end, end), names) << setting << " " << value;
        cfg_set_value(setting, "");
    }
}

TEST(Mdup, TriesNoEndpointThatIsAsLateAsOneThatFailed) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* source = s.ff(WEST);
    s.d.lock(source);
    for (int i = 0; i < 3; ++i) s.ff(EAST, source);
    s.begin();
    KORA_MDUP too_demanding = mdup(KORA_MOVE_ONLY);
    // More than the whole wire of 940 ps, so the try has to fail. The other two endpoints are just
    // as late as the first, so one TRY MOVE is all there may be.
    too_demanding.m_min_gain = 5000;
    s.run(std::move(too_demanding));
    EXPECT_THAT(s.lines, Contains(HasSubstr("TRY MOVE")).Times(1));
}

TEST(Mdup, ACopyTakesAllLoadsBehindABoundary) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* driver = s.ff(WEST);
    CDB_ATOM_NODE* near = s.locked_ff(WEST, driver);
    s.d.enter("box");
    CDB_ATOM_NODE* far = s.locked_ff(EAST, driver);
    CDB_ATOM_NODE* promoted = s.locked_ff({15, 10}, driver);
    s.d.leave();
    s.begin();
    KORA_MDUP trick = mdup(KORA_DUP_ONLY);
    // Both loads in the box change their driver, so both their LABs need legalizing, not just that
    // of the critical one.
    EXPECT_THAT(s.get_solutions(trick, driver, data_input(far)).at(0)->get_aux_legalize_labs(),
                ElementsAre(s.lab_at(EAST), s.lab_at({15, 10})));
    // The copy feeds both loads in the box and so stands midway, at column 17, as RDUP would put
    // it: 16 - 2 = 14 columns are saved. The near load lies outside the box and stays.
    EXPECT_EQ(s.run(mdup(KORA_DUP_ONLY)), 14 * 40);
    EXPECT_THAT(s.lines, Contains(HasSubstr("KHD Promote")));
    EXPECT_EQ(driver_of(near), driver);
    EXPECT_NE(driver_of(far), driver);
    EXPECT_EQ(driver_of(promoted), driver_of(far));
}

TEST(Mdup, WhatItHasMovedIsNotBumpedByItsNextMove) {
    TRICK_SCENE s;
    std::vector<CDB_ATOM_NODE*> luts;
    for (const POINT home : {FAR, POINT{20, 20}}) {
        luts.push_back(s.lut(home, {s.locked_ff(MIDDLE)}));
        s.locked_ff(MIDDLE, luts.back());
    }
    // Nineteen locked LUTs, in slots 0 to 54, leave one place for the two that want to come here.
    // As the locked ones can't give way, the second could only push out the first.
    for (int slot = 0; slot < 57; slot += 3) s.d.lock(s.lut(MIDDLE, s.pins(0, 1), slot));
    s.begin();
    // The worst path ran to FAR and back, 14 columns and 15 rows each way. In the end the worst is
    // that of the LUT one column beside MIDDLE, so 13 columns and 15 rows are saved each way.
    EXPECT_GE(s.run(mdup(KORA_MOVE_ONLY)), 2 * (13 * 40 + 15 * 50));
    EXPECT_EQ(s.point_of(luts[0]), MIDDLE);
    EXPECT_EQ(s.point_of(luts[1]).distance_to(MIDDLE), 1);
    // If the line is missing, find returns the end and the whole output is searched for bumps.
    const auto moved_out = std::ranges::find(s.lines, "Legalize with relaxed timing succeeded");
    EXPECT_THAT(std::vector(s.lines.begin(), moved_out), Not(Contains(HasSubstr("  Bump "))));
}

TEST(Rdup, IsForRegistersAndFeedsBlocksToo) {
    TRICK_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(WEST);
    CDB_ATOM_NODE* lut = s.lut(FAR, {ff});
    CDB_ATOM_NODE* load = s.ff(WEST, lut);
    CDB_ATOM_NODE* address = s.ff(WEST);
    CDB_ATOM_NODE* at_home = s.ff(WEST, address);
    CDB_ATOM_NODE* ram = s.d.ram("ram", s.clock, s.pins(0, 1)[0], {address}, s.pins(1, 1));
    s.d.place(ram, 22, 10);
    s.begin();
    EXPECT_THAT(s.propose(KORA_RDUP(KORA_MOVE_OR_DUP), lut, load), IsEmpty());
    CDB_ATOM_ITERM* crit = data_input(at_home)->get_next_fanout(CDB_TRAVERSE::LOCAL);  // the RAM's
    KORA_RDUP rdup(KORA_DUP_ONLY);
    KORA_MDUP dup = mdup(KORA_DUP_ONLY);
    // For the RAM's input RDUP offers a copy where MDUP offers none.
    EXPECT_EQ(s.get_solutions(rdup, address, crit).size(), 1u);
    EXPECT_EQ(s.get_solutions(dup, address, crit).size(), 0u);
}

TEST(Rdup, BySettingOnlyForRegistersOfMemoriesButEvenIfNotToBeTouched) {
    if (!restart_with_settings("kora_rdup_any = off\nkora_rdup_ignore_dont_touch = on")) return;
    for (const bool feeds_ram : {false, true}) {
        FORK_SCENE s;
        if (feeds_ram) s.d.ram("ram", s.clock, s.pins(0, 1)[0], {s.driver}, s.pins(1, 1));
        s.begin();
        // In ProposesOnlyWhatIsAllowed this ban costs the register its copy. Here a setting
        // overrides it for RDUP, so that feeding the RAM decides alone.
        FITCC_ENV::s_env->get_atom_mod_drc()->forbid(s.driver, AMM_OP_MOVE, 3);
        EXPECT_EQ(s.propose(KORA_RDUP(KORA_DUP_ONLY), s.driver, s.far), feeds_ram ? NAMES{"RDUP"} : NAMES{});
    }
}

TEST(DupSoln, FailsWhereTheEditLayerMakesNoCopy) {
    TRICK_SCENE s;
    const ATOM_SIGNAL sum = s.d.adder("sum", {s.ff(WEST)}, {s.ff(WEST)})[0];
    s.d.put(sum.atom(), WEST.x, WEST.y, 6);
    CDB_ATOM_ITERM* load = data_input(s.ff(EAST, sum));
    s.begin();
    const KORA_SNAPSHOT before = take_snapshot();
    const TDC_WNS_MAP wns = s.timing()->get_wns_map();
    const KORA_LOC_EVAL eval(sum.driver(), wns, /*no_dup=*/false, /*verbose=*/false);
    // Filled in by hand and given straight to the solution, past the tricks, which leave chains
    // alone. So the refusal has to come from implement(), which must return false and leave
    // nothing changed.
    const KORA_LOC_SOLN loc{true, s.lab_at(EAST), 100, EAST.x, EAST.y, 0};
    EXPECT_FALSE(KORA_DUP_SOLN(sum.driver(), {load}, loc, eval, /*check=*/false, /*rdup=*/false).implement());
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST(DupSoln, AfterRoutingMergesTheDriversTwinIntoIt) {
    SNAPBUILD_OP::set_place_fixup(true);
    FORK_SCENE s;
    // The twin is a second register in WEST without data, like the driver. After the run its load
    // hangs on the driver, although the copy was made for the far load.
    CDB_ATOM_NODE* load_of_twin = s.ff(WEST, s.ff(WEST, {}, 2));
    s.begin();
    EXPECT_EQ(s.run(mdup(KORA_DUP_ONLY)), 940 - 180);
    EXPECT_EQ(driver_of(load_of_twin), s.driver);
}

TEST(DupSoln, BySettingPacksTheDriversNeighbourAnewAndKeepsItsDumps) {
    if (!restart_with_settings("kora_dup_move_partner = on\nkora_verify_write_verilog = on")) return;
    const SCRATCH_FOLDER folder;
    std::filesystem::current_path(folder.path());
    FORK_SCENE s;
    CDB_ATOM_NODE* neighbour = s.ff(WEST, s.lut(WEST, s.pins(0, 1), 6), 2);
    s.begin();
    const auto count_dumps = [] {
        // directory_iterator throws when the folder is missing, so vdump must exist even when no
        // dump has been kept.
        return std::ranges::distance(std::filesystem::directory_iterator("vdump"));
    };
    KORA_MDUP too_demanding = mdup(KORA_DUP_ONLY);
    // Sets a bar above any gain this scene can give, to show that a rejected copy leaves the
    // neighbour in its slot and no dump behind. This run goes first, as the second one changes the
    // scene.
    too_demanding.m_min_gain = 5000;
    EXPECT_EQ(s.run(std::move(too_demanding)), 0);
    EXPECT_EQ(s.slot_of(neighbour), 2);
    EXPECT_EQ(count_dumps(), 0);
    EXPECT_EQ(s.run(mdup(KORA_DUP_ONLY)), 940 - 180);
    EXPECT_EQ(s.slot_of(neighbour), 8) << "beside its LUT";
    EXPECT_EQ(count_dumps(), 2);
}

class TricksOnASample : public testing::TestWithParam<std::tuple<KORA_STRATEGY_TYPE, bool>> {};
INSTANTIATE_TEST_SUITE_P(StagesAndTaint, TricksOnASample,
                         testing::Combine(testing::Values(KORA_POST_APL_BLE, KORA_POST_QUENCH),
                                          testing::Bool()));

TEST_P(TricksOnASample, GainAndKeepCircuitAndPlacementSound) {
    const auto [stage, taint] = GetParam();
    cfg_set_value("kora_use_tdc_taint", taint ? "on" : "off");
    ATOM_DESIGN d;
    make_atom_sample(d, 1000, 2);
    d.begin_stage(stage);
    // Built before the tricks run, so that their result can be simulated against the circuit as it
    // was.
    ATOM_SIMULATOR circuit(d.netlist());
    const FITTER_PLACEMENT_CHECK placement;
    const KORA_SESSION session(stage);
    const auto get_wns = [&] { return session.timing()->get_wns_cost(session.timing()->get_wns_map()); };
    const int first_wns = get_wns();

    KORA_BDUP bdup;
    KORA_RDUP rdup(KORA_MOVE_OR_DUP);
    KORA_MDUP dup = mdup(KORA_DUP_ONLY), move = mdup(KORA_MOVE_ONLY), both = mdup();
    // Each trick works on what the one before it left. The worst slack may not fall at any step,
    // but has to rise only over the whole chain, as a single trick may find nothing to gain.
    for (KORA_SOLN_GENERATOR* trick : KORA_APPLY::GENERATORS{&bdup, &dup, &rdup, &move, &both}) {
        const int wns = get_wns();
        KORA_APPLY().apply_crit_paths(trick, nullptr);
        KORA_APPLY().apply_tns(trick, 200, 1, true);
        EXPECT_GE(get_wns(), wns);
        ASSERT_EQ(placement.find_fault(), "");
    }
    EXPECT_GT(get_wns(), first_wns);
    EXPECT_EQ(find_difference(circuit, d.netlist(), 50), "");
}
