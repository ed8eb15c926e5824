/*
 * Checks the places and margins that KORA_LOC_EVAL records for moving or copying an atom. Scenes
 * put registers and LUTs on a grid; evaluate() takes a WNS map and builds an evaluator on it,
 * eval_locs, eval_regpack or eval_regpack2 fills m_best, and find_best picks the move (false) or
 * the copy (true). expect_exact() carries recorded moves out and compares the timer's margin with
 * the prediction. Cells are placed before begin() opens the stage, and limits such as
 * set_orig_margin come before the search.
 */
#include "fitter/kora/h/kora_loc_eval.h"

#include <gmock/gmock.h>

#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/snapbuild_op.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/kora_lab_scene.h"
#include "tests/restart_with_settings.h"

namespace {

using POINT = KORA_GRID_POINT;
// WEST and EAST share a row and lie 16 columns apart. The expected numbers below fit a wire of 300
// ps between LABs plus 40 a column and 50 a row, so this one takes 300 + 16 * 40 = 940 ps, against
// 180 ps inside a LAB.
constexpr POINT WEST{3, 10}, EAST{19, 10}, SOUTH{11, 2}, FAR{25, 25};

struct EVAL_SCENE : KORA_LAB_SCENE {
    KORA_LOC_EVAL evaluate(CDB_ATOM_NODE* atom) {
        // Taken before anything moves and kept in the scene, so that expect_exact measures against
        // the same map. Another call replaces it.
        wns_map = timing()->get_wns_map();
        return KORA_LOC_EVAL(atom->get_own_oterm(), wns_map, /*no_dup=*/false, /*verbose=*/false);
    }

    // Moves the atoms to each place that was recorded, but for those where a new packing would come of it.
    void expect_exact(const KORA_LOC_EVAL& eval, const std::vector<CDB_ATOM_NODE*>& atoms) {
        ASSERT_GT(eval.m_best.size(), 5u);
        for (const KORA_LOC_SOLN& loc : eval.m_best) {
            // Scoped to one pass of the loop, so the trial ends before the next place is tried,
            // also when continue cuts the pass short.
            const KORA_TRIAL undone;
            for (CDB_ATOM_NODE* atom : atoms)
                KORA_AMU::Get()->set_location(atom, loc.lab, loc.x, loc.y, true);
            int margin = INT_MAX;
            for (CDB_ATOM_NODE* atom : atoms)
                margin = std::min(margin, timing()->get_atom_min_margin(atom, wns_map));
            if (loc.lab == -1 && is_packable({loc.x, loc.y})) continue;
            ASSERT_EQ(loc.margin, margin) << POINT{loc.x, loc.y};
        }
    }
    static bool is_packable(POINT point) { return point == WEST || point == EAST || point == SOUTH; }

    TDC_WNS_MAP wns_map;
};

// A register with one load far in the east and many at home, which lie 600 ps above the worst.
struct HIGH_FANOUT_SCENE : EVAL_SCENE {
    HIGH_FANOUT_SCENE() {
        driver = ff(WEST);
        ff({15, 10}, driver);
        for (int i = 0; i < 39; ++i) ff(WEST, driver, 2 + i / 2 * 3 + (i % 2 ? 2 : 0));
        begin();
    }
    // Scoring only the far load sends the driver all the way to column 15. Scoring the home loads
    // too stops it at column 9, with 6 columns of wire to either side. The scene must offer a
    // move, as find_best may return null.
    POINT find_best_move(bool scores_all = false) {
        KORA_LOC_EVAL eval = evaluate(driver);
        if (scores_all) eval.score_all_fanout();
        eval.eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr);
        return {eval.find_best(false)->x, eval.find_best(false)->y};
    }
    CDB_ATOM_NODE* driver;
};

}  // namespace

class LocEvalPredicts : public testing::TestWithParam<KORA_STRATEGY_TYPE> {};
INSTANTIATE_TEST_SUITE_P(Stages, LocEvalPredicts, testing::Values(KORA_POST_APL_BLE, KORA_POST_QUENCH));

TEST_P(LocEvalPredicts, TheMarginThatAMoveGives) {
    enum CASE { REGISTER, PACKED_REGISTER, PACKED_LUT, LUT_WITH_MORE_INPUTS, LUT_WITH_MORE_LOADS };
    for (const CASE kind :
         {REGISTER, PACKED_REGISTER, PACKED_LUT, LUT_WITH_MORE_INPUTS, LUT_WITH_MORE_LOADS}) {
        SCOPED_TRACE(kind);
        EVAL_SCENE s;
        CDB_ATOM_NODE* atom = s.ff(WEST);
        if (kind != REGISTER)
            atom = s.lut(FAR, {atom, kind == LUT_WITH_MORE_INPUTS ? s.ff(SOUTH) : s.pins(0, 1)[0]});
        if (kind == REGISTER) atom = s.ff(FAR, atom);
        if (kind == PACKED_REGISTER) atom = s.packed_ff(atom);
        if (kind == PACKED_LUT) s.packed_ff(atom);
        if (kind == LUT_WITH_MORE_LOADS) s.ff(SOUTH, atom);
        CDB_ATOM_NODE* load = s.ff(EAST, atom);
        s.begin(GetParam());
        KORA_LOC_EVAL eval = s.evaluate(atom);
        eval.set_orig_margin(-5000);  // bad places too
        eval.eval_locs(data_input(load), nullptr, KORA_MOVE_OR_DUP, nullptr);
        s.expect_exact(eval, {atom});
    }
}

TEST(LocEval, PredictsTheMarginOfAPairFromEitherSide) {
    EVAL_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(FAR, {s.ff(WEST)});
    CDB_ATOM_NODE* ff = s.packed_ff(lut);
    s.ff(EAST, ff);
    s.begin();
    // One LAB is withheld from the register's search but not from the LUT's, hence the sizes below
    // differ by one. Leftovers from eval_locs would upset that count, so it also shows that
    // eval_regpack drops them.
    const KORA_LOC_EVAL::SKIP_LABS skip = {{s.lab_at(SOUTH), 1}};
    KORA_LOC_EVAL from_ff = s.evaluate(ff), from_lut = s.evaluate(lut);
    from_ff.set_orig_margin(0);
    from_ff.eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr);  // to be dropped
    from_ff.eval_regpack(lut->get_own_oterm(), data_input(ff), &skip);
    from_lut.eval_regpack2(ff->get_own_oterm(), data_input(ff), nullptr);
    s.expect_exact(from_ff, {lut, ff});
    s.expect_exact(from_lut, {lut, ff});
    EXPECT_EQ(from_ff.m_best.size() + 1, from_lut.m_best.size());
    // eval_regpack is for the register's evaluator, eval_regpack2 for the LUT's. A death test runs
    // its statement in a child process, so from_lut keeps its results here, and those make the
    // eval_locs below die.
    EXPECT_DEATH(from_lut.eval_regpack(lut->get_own_oterm(), data_input(ff), nullptr),
                 "get_my_node.. == m_atom");
    EXPECT_DEATH(from_lut.eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr), "m_best.empty");

    for (CDB_ATOM_NODE* locked : {lut, ff}) {
        s.labs()->set_locked_atom(locked, true);
        from_ff.eval_regpack(lut->get_own_oterm(), data_input(ff), nullptr);
        EXPECT_EQ(from_ff.find_best(false), nullptr);
        s.labs()->set_locked_atom(locked, false);
    }
}

// A single delay set by hand, between points that don't exist, makes the search look at every LAB.
TEST(LocEval, PassingOverBoxesLosesNothing) {
    ATOM_DESIGN d;
    make_atom_sample(d, 2000, 5);
    d.begin_stage(KORA_POST_QUENCH);
    const KORA_SESSION session(KORA_POST_QUENCH);
    const TDC_WNS_MAP wns = session.timing()->get_wns_map();
    const auto search_all = [&](bool wants_few) {
        std::vector<std::tuple<unsigned, bool, int, int>> found;
        for (CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
            // Takes every third atom with an output. The choices by 2 and by 5 below vary
            // independently of this: atom 6 looks for gain with count 7, atom 9 for room with
            // count 1.
            CDB_ATOM_OTERM* driver = atom->get_id() % 3 ? nullptr : atom->get_own_oterm();
            if (!driver) continue;
            const bool for_room = atom->get_id() % 2;
            KORA_LOC_EVAL eval(driver, wns, /*no_dup=*/for_room, /*verbose=*/false);
            if (for_room) eval.set_orig_margin(-1);
            const int count = std::array{1, 7, INT_MAX, 2, 1}[atom->get_id() % 5];
            if (wants_few) eval.want_only_best(count);
            const std::vector dup_loads = {driver->get_first_fanout(CDB_TRAVERSE::FLAT)};
            CDB_ATOM_OTERM* lut = nullptr;
            if (CDB_ATOM_ITERM* link = nullptr; session.timing()->is_ff_regpacked(atom, &lut, &link)) {
                eval.eval_regpack(lut, link, nullptr);
            } else {
                eval.eval_locs(nullptr, &dup_loads, KORA_MOVE_OR_DUP, nullptr);
            }
            std::sort(eval.m_best.begin(), eval.m_best.end());
            int taken[2] = {};  // moves and copies
            for (const KORA_LOC_SOLN& loc : eval.m_best) {
                // The full search may keep more than was asked for, so both runs are cut to the
                // first count moves and the first count copies. With count 2, the third of a kind
                // finds 2 in taken and is left out.
                if (taken[loc.dup]++ < count)
                    found.emplace_back(atom->get_id(), loc.dup, loc.lab, loc.margin);
            }
        }
        return found;
    };
    // Has to run before set_fdi, which changes the session's delays for whatever follows.
    const auto quick = search_all(/*wants_few=*/true);
    session.timing()->set_fdi(999, 999, 999, 999, 0);
    EXPECT_GT(quick.size(), 2000u);
    EXPECT_TRUE(quick == search_all(/*wants_few=*/false));
}

TEST(LocEval, RecordsTheKindsThatModeAndLoadsAllow) {
    const struct {
        int mode;
        size_t dup_loads;
        bool finds_move, finds_dup;
    } cases[] = {
        {KORA_MOVE_OR_DUP, 1, true, true},  {KORA_MOVE_OR_DUP, 0, true, false},
        {KORA_MOVE_OR_DUP, 2, true, false}, {KORA_DUP_ONLY, 1, false, true},
        {KORA_DUP_ONLY, 2, false, false},   {KORA_MOVE_ONLY, 1, true, false},
    };
    EVAL_SCENE s;
    CDB_ATOM_NODE* ff = s.ff(WEST);
    std::vector<CDB_ATOM_ITERM*> loads = {data_input(s.ff(EAST, ff)), data_input(s.ff(WEST, ff))};
    s.begin();
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        KORA_LOC_EVAL eval = s.evaluate(ff);
        // The list starts with the far load. Two loads are all the register has, and a copy that
        // took both would leave the original none, so no copy is expected then.
        const std::vector dup_loads(loads.begin(), loads.begin() + c.dup_loads);
        eval.eval_locs(loads[0], &dup_loads, c.mode, nullptr);
        const KORA_LOC_SOLN* move = eval.find_best(false);
        const KORA_LOC_SOLN* dup = eval.find_best(true);
        // The best move stands midway, 8 columns nearer to the far load: 320 ps. The copy stands
        // in the far load's LAB and turns a wire of 940 ps into one of 180.
        EXPECT_EQ(move ? move->margin : 0, c.finds_move ? 8 * 40 : 0);
        EXPECT_EQ(dup ? dup->margin : 0, c.finds_dup ? 940 - 180 : 0);
        // Up to the middle a copy is no better than a move.
        for (const KORA_LOC_SOLN& loc : eval.m_best) EXPECT_FALSE(loc.dup && c.finds_move && loc.x <= 11);
    }
}

TEST(LocEval, OfEqualPlacesTheNearestWinsAndLongerDetoursRankFirst) {
    EVAL_SCENE s;
    CDB_ATOM_NODE* lut = s.lut({11, 15}, {s.ff({3, 10})});
    CDB_ATOM_NODE* farther = s.lut({11, 20}, {s.ff({3, 10})});
    for (CDB_ATOM_NODE* atom : {lut, farther}) s.ff(EAST, atom);
    // Columns between the ends give the same total wire, but the LAB of either end would win by
    // its short local wire. Freezing both leaves a true tie, in which column 11 is nearest to the
    // LUT.
    s.d.freeze_lab_of(s.ff(WEST));
    s.d.freeze_lab_of(s.ff(EAST));
    s.begin();
    KORA_LOC_EVAL eval = s.evaluate(lut);
    eval.eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr);
    EXPECT_EQ(eval.find_best(false)->lab, s.lab_at({11, 10}));
    // Agrees with a direct wire of 940 ps less the way through the LUT, 2 * 300 + 640 + 2 * 250 =
    // 1740. The other LUT lies ten rows off the line, so its rank is lower still.
    EXPECT_EQ(eval.get_rank(), -300 - 2 * 5 * 50);
    EXPECT_LT(s.evaluate(farther).get_rank(), eval.get_rank());
}

TEST(LocEval, WhatIsUnconstrainedMayGoAnywhereButNeverGains) {
    EVAL_SCENE s;
    CDB_ATOM_NODE* lut = s.lut(WEST, s.pins(0, 2));
    s.begin(KORA_POST_QUENCH, {WEST, EAST, FAR});
    KORA_LOC_EVAL for_gain = s.evaluate(lut), for_room = s.evaluate(lut);
    // The untimed LUT has a margin of INT_MAX wherever it stands, which no place can exceed. With
    // -1 to beat, both LABs other than its own count.
    for_room.set_orig_margin(-1);
    for (KORA_LOC_EVAL* eval : {&for_gain, &for_room})
        eval->eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr);
    EXPECT_TRUE(for_gain.m_best.empty());
    ASSERT_EQ(for_room.m_best.size(), 2u);
    EXPECT_EQ(for_room.m_best[0].margin, INT_MAX);
}

TEST(LocEval, ScoresOnlyTheCriticalLoadsOfAHighFanoutDriver) {
    HIGH_FANOUT_SCENE s;
    EXPECT_EQ(s.find_best_move(), (POINT{15, 10}));
    EXPECT_EQ(s.find_best_move(/*scores_all=*/true), (POINT{9, 10}));
}

TEST(LocEval, AfterRoutingScoresAllLoadsTheFirstFourTimes) {
    SNAPBUILD_OP::set_place_fixup(true);
    HIGH_FANOUT_SCENE s;
    // Each call builds a new evaluator on the same scene, so the count of four outlasts the
    // evaluator.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(s.find_best_move(), (POINT{9, 10}));
    EXPECT_EQ(s.find_best_move(), (POINT{15, 10}));
}

TEST(LocEval, BySettingScoresOnlySoManyLoads) {
    if (!restart_with_settings("kora_loc_eval_hf_cutoff = 5000\nkora_loc_eval_max_edge_eval = 1")) return;
    EXPECT_EQ(HIGH_FANOUT_SCENE().find_best_move(), (POINT{15, 10}));
}

TEST(LocEval, TweakedALutGoesAsFarAsItsRegistersCanFollow) {
    EVAL_SCENE s;
    CDB_ATOM_NODE* source = s.ff(WEST, s.ff({3, 19}));
    CDB_ATOM_NODE* lut = s.lut(WEST, {source});
    s.ff(EAST, lut);
    s.begin();
    KORA_LOC_EVAL eval = s.evaluate(lut);
    // Moving the LUT alone gains nothing, as it stands beside its register. The tweak lets the
    // spare time at the register's own input count as room for the LUT: twelve columns use 120 +
    // 480 = 600 of the 615 ps, a thirteenth would need 640.
    eval.tweak_input_margins();
    eval.eval_locs(nullptr, nullptr, KORA_MOVE_ONLY, nullptr);
    // The register's input has 615 ps to spare; leaving the LAB costs 120 ps and each column 40.
    EXPECT_EQ(eval.find_best(false)->lab, s.lab_at({15, 10}));
    EXPECT_EQ(eval.find_best(false)->margin, 12 * 40);
}
