/*
 * Tests the pass that splits a driver with many or widely spread loads into copies, each placed
 * amid its own group of loads. A test places loads around a register and calls split(), which runs
 * the pass and returns how many atoms it added; slack gain, drivers and places are then checked. A
 * test that must mark atoms calls begin() first, and split() then keeps that design. Settings
 * outlive new_design(), so loops can set an option before building the next design.
 */
#include "fitter/kora/h/kora_qdup.h"

#include "host/common/hdb.h"
#include "host/fitter/fitcc_env.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;

class QDup : public KORA_PASS_FIXTURE {
protected:
    // `each` loads in every corner of a square.
    ATOMS feed_corners(ATOM_SIGNAL signal, int each, int side = 40) {
        // One load stands for each corner, since its companions share the point. With side 40 the
        // order is (10,10), (10,50), (50,10), (50,50), and tests index by it.
        ATOMS firsts;
        for (const POINT corner : {POINT{10, 10}, {10, 10 + side}, {10 + side, 10}, {10 + side, 10 + side}})
            firsts.push_back(sinks(corner, signal, each)[0]);
        return firsts;
    }
    CDB_ATOM_NODE* free_reg(const char* name = "driver") {
        return at({30, 30}, d->reg(name, d->input(std::string(name) + "_in"), {clk}));
    }
    static void limit(CDB_ATOM_NODE* atom, int loads) {
        atom->get_instance_name()->set_option(ACF_MAX_FANOUT, loads);
    }

    // The number of copies made.
    int split(int max_fanout, bool comb = false, bool maxfan = false) {
        // Starting only when no design is active keeps marks made after an earlier begin(), and
        // lets a second split() go on from the result of the first.
        if (!KORA_DESIGN::Get()) begin();
        const int before = d->netlist()->size(CDB_TRAVERSE::FLAT);
        bool added = false;
        gain = gain_of(
            [&] { added = KORA_QDUP(nullptr, KORA_ALL_DOMAINS).run_early_qdup(max_fanout, comb, maxfan); });
        const int copies = d->netlist()->size(CDB_TRAVERSE::FLAT) - before;
        // The pass must report a change exactly when the netlist has grown.
        EXPECT_EQ(added, copies > 0);
        return copies;
    }
    std::vector<std::string> split_drivers(int max_fanout, bool maxfan) {
        DEBUG_LINES lines;
        split(max_fanout, /*comb=*/false, maxfan);
        std::vector<std::string> names;
        for (const std::string& line : lines.take()) {
            // Takes the single character before the last bar, so the registers compared here need
            // one-letter names.
            if (line.starts_with("Orig Driver: ")) names.push_back(line.substr(line.rfind('|') - 1, 1));
        }
        return names;
    }

    // Belongs to the latest split() and is overwritten by the next.
    int gain = 0;
};

TEST_F(QDup, GivesEachQuadrantADriverAmidItsLoads) {
    for (const char* taint : {"off", "on"}) {
        set("kora_use_tdc_taint", taint);
        new_design();
        CDB_ATOM_NODE* ff = free_reg();
        const ATOMS corners = feed_corners(ff, 3);
        DEBUG_LINES lines;
        // Twelve loads only reach a limit of 12. At 11 they exceed it, and three copies plus the
        // original serve the four corners.
        EXPECT_EQ(split(12), 0);
        EXPECT_EQ(split(11), 3);
        // A connection costs 300 plus 40 per column and 50 per row, or 180 at zero distance. Each
        // corner is 20 columns and 20 rows away, so 2100 falls to 180, a gain of 1920.
        EXPECT_EQ(gain, 300 + 20 * 40 + 20 * 50 - 180);
        EXPECT_EQ(driver_of(corners[0]), ff);
        for (const CDB_ATOM_NODE* load : corners) EXPECT_EQ(where(driver_of(load)), where(load));
        EXPECT_THAT(
            lines.take(),
            IsSupersetOf({"QDUP tdist=0 cdist=0 iter=1", "QDUP sdist=0 sbbox=0, only = ff",
                          "QDUP i=1  Found 1 candidates",
                          "Orig Loads: 12  sink_bbox: 80  net_bbox: 80  driver_loc: [30,30]",
                          "cvec[2]  Loads: 3      sink_bbox: 0      net_bbox: 0      driver_loc: [50,10]",
                          "QDUP i=1  Added 3 duplicates", "QDUP Added 3 duplicates"}));
    }
}

TEST_F(QDup, RunTakesItsLimitsByThePlacersPass) {
    set("kora_flop_dup_max_fanout", "12");
    set("kora_pre_flop_dup_max_fanout", "11");
    set("kora_pre_comb_dup_max_fanout", "7");
    // Twelve register loads lie between the two register limits: 12 lets them be, 11 splits them.
    // The inverter's eight loads exceed 7, so it ends as four LUTs.
    feed_corners(free_reg(), 3);
    feed_corners(inverter({30, 30}, source({30, 30})), 2);
    begin();
    const int registers = count();
    FMAIN_ENV::get_vpr_facade()->set_pass_number(2);
    run<KORA_QDUP>();  // switched off
    set("kora_early_hff_dup", "on");
    FMAIN_ENV::get_vpr_facade()->set_pass_number(1);
    run<KORA_QDUP>();
    // One check covers both earlier runs, the one with the switch off and the one in pass 1.
    EXPECT_EQ(count(), registers);
    FMAIN_ENV::get_vpr_facade()->set_pass_number(2);
    run<KORA_QDUP>();
    EXPECT_EQ(count(), registers + 3);
    EXPECT_EQ(count(&CDB_ATOM_NODE::is_lcell_comb), 4);
}

TEST_F(QDup, SplitsBySpreadBeyondTheTriggerDistance) {
    feed_corners(free_reg(), 1, /*side=*/10);
    // A fanout limit of -1 asks for no split by itself, which leaves the spread as the only
    // reason. The loads form a square of side 10, so a trigger of 10 is not exceeded and 9 is.
    EXPECT_EQ(split(-1), 0);
    set("kora_qdup_trigger_dist", "10");
    EXPECT_EQ(split(-1), 0);
    set("kora_qdup_trigger_dist", "9");
    EXPECT_EQ(split(-1, /*comb=*/true), 0);
    EXPECT_EQ(split(-1), 3);
}

TEST_F(QDup, ClustersThatAreTooNearStayWithTheDriver) {
    CDB_ATOM_NODE* ff = free_reg();
    feed_corners(ff, 1, /*side=*/4);
    d->place(ff, 30.25f, 30.5f);
    set("kora_qdup_cluster_dist", "9");
    // Opposite corners are 4 + 4 = 8 apart. No group reaches a distance of 9, while at 8 just the
    // far corner may get its own driver.
    EXPECT_EQ(split(1), 0);
    // A refused split must not even round the driver's fractional place.
    EXPECT_EQ(std::pair(ff->get_x(), ff->get_y()), std::pair(30.25f, 30.5f));
    set("kora_qdup_cluster_dist", "8");
    EXPECT_EQ(split(1), 1);
}

TEST_F(QDup, FurtherPassesSplitTheCopies) {
    CDB_ATOM_NODE* ff = free_reg();
    for (int x = 1; x <= 8; ++x) sink({5 * x, 10}, ff);
    set("kora_qdup_iter", "9");
    // Eight loads at no more than two per driver need four drivers, the original and three copies.
    EXPECT_EQ(split(2), 3);
}

TEST_F(QDup, AnOwnLimitDecidesTheNumberOfClusters) {
    // Under method 0 a limit of 40 still tolerates 56 loads, and 57 bring a copy. With 60 loads
    // and a limit of 20, three drivers are needed, hence two copies; a negative limit asks for
    // none.
    for (const auto& [loads, own_limit, method, copies] :
         {std::tuple(56, 40, "0", 0), std::tuple(57, 40, "0", 1), std::tuple(60, 20, "0", 2),
          std::tuple(60, 20, "1", 1), std::tuple(60, 20, "2", 1), std::tuple(60, 20, "3", 2),
          std::tuple(60, 20, "9", 1), std::tuple(60, -20, "0", 0)}) {
        SCOPED_TRACE(testing::Message() << loads << " " << own_limit << " " << method);
        new_design();
        set("kora_qdup_cluster_method", method);
        CDB_ATOM_NODE* ff = free_reg();
        limit(ff, own_limit);
        // The integer division comes before the factor 20, so the loads fall into thirds at x =
        // 10, 30 and 50.
        for (int i = 0; i < loads; ++i) sink({10 + i * 3 / loads * 20, 10}, ff);
        // Without maxfan the atom's own limit is ignored, and 1000 is far above the fanout.
        EXPECT_EQ(split(1000), 0);
        EXPECT_EQ(split(1000, /*comb=*/false, /*maxfan=*/true), copies);
    }
}

TEST_F(QDup, WideDriversComeFirstAndOwnLimitsLastFromDownstreamUp) {
    CDB_ATOM_NODE* upstream = free_reg("u");
    CDB_ATOM_NODE* downstream = at({30, 30}, d->reg("d", upstream, {clk}));
    CDB_ATOM_NODE* ring = at({30, 30}, d->reg("r", d->input("x"), {clk}));
    d->connect(ring, DB_SCLR, ring);
    // The ring register feeds its own clear, so it has no place in a downstream order and is
    // expected last.
    for (CDB_ATOM_NODE* ff : {upstream, downstream, ring}) limit(ff, 2), feed_corners(ff, 1);
    feed_corners(free_reg("a"), 2, /*side=*/20);
    feed_corners(free_reg("b"), 2, /*side=*/30);
    feed_corners(free_reg("c"), 2, /*side=*/20);
    // Eight loads exceed 7, so a, b and c go first, the wider b leading and the equal a and c in
    // order of creation. Then d precedes u, because copies of d add loads to u.
    EXPECT_THAT(split_drivers(7, /*maxfan=*/true), ElementsAre("b", "a", "c", "d", "u", "r"));
}

TEST_F(QDup, OrdersALongPipelineOfOwnLimits) {
    const ATOM_BUS stages = d->reg_chain("s", d->input("x"), 100'000, {clk});
    d->facade()->get_global_options()->set_option(ACF_MAX_FANOUT, 5);
    begin();
    DEBUG_LINES lines;
    KORA_QDUP(nullptr, KORA_ALL_DOMAINS).run_early_qdup(1000, /*comb=*/false, /*maxfan=*/true);
    // A limit is enough to make a stage a candidate, even with one load. The last stage has no
    // load, which leaves 99999.
    EXPECT_THAT(lines.take(), Contains("QDUP i=1  Found 99999 candidates"));
}

TEST_F(QDup, RefusesDriversThatMustStay) {
    CDB_ATOM_NODE* ff = nullptr;
    // The lambdas take ff by reference and so act on the register of the current round. The margin
    // case stands last because its setting would carry over to later cases.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"dont touch", [&] { begin(), forbid(ff); }},
        {"kept for a limit that it does not have", [&] { begin(), forbid(ff, AMM_OP_MOVE, 17); }},
        {"region", [&] { d->confine({ff}, 1, 1, 59, 59); }},
        {"output enable", [&] { d->connect(d->output("tri", clk), DB_OE, ff); }},
        {"clock", [&] { begin_with_clock_from(ff); }},
        {"global net",
         [&] {
             for (CDB_ATOM_ITERM* load : ff->get_single_oterm()->fanout(CDB_TRAVERSE::LOCAL))
                 load->set_global_type(1);
         }},
        {"margin", [&] { set("kora_qdup_skip_margin", "-1"); }},
    };
    for (const auto& [name, restrict] : cases) {
        SCOPED_TRACE(name);
        new_design();
        feed_corners(ff = free_reg(), 2);
        restrict();
        EXPECT_EQ(split(2), 0);
        EXPECT_EQ(where(ff), (POINT{30, 30}));
    }
}

TEST_F(QDup, AnOwnLimitIsNoReasonToRefuse) {
    CDB_ATOM_NODE* ff = free_reg();
    limit(ff, 2);
    feed_corners(ff, 2);
    begin();
    // The same mark stops the split of a register without a limit of its own; here the limit of 2
    // overrides it.
    forbid(ff, AMM_OP_MOVE, 17);
    EXPECT_EQ(split(1000, /*comb=*/false, /*maxfan=*/true), 3);
}

TEST_F(QDup, TellsOfDriversThatMissOnlyTheMargin) {
    set("kora_qdup_verbosity", "on");
    set("kora_qdup_skip_margin", "-1");
    feed_corners(free_reg(), 1, /*side=*/20);
    DEBUG_LINES lines;
    EXPECT_EQ(split(2), 0);
    // Four loads on a 20 by 20 square give the density 4 / 400 = 0.01. The nearest load shares the
    // driver's point and the farthest is 20 + 20 = 40 away.
    EXPECT_THAT(lines.take(),
                Contains(testing::MatchesRegex("Fanout=4 min_slack=-[0-9]+ max_slack=[0-9]+ margin=0 "
                                               "density=0.010000 min_dist=0 max_dist=40 "
                                               "\\(skipped\\) -- .*driver")));
}

TEST_F(QDup, TheLoadsBehindABoundaryStayTogether) {
    CDB_ATOM_NODE* ff = free_reg();
    sinks({10, 10}, ff, 2);
    d->enter("box");
    const ATOMS inner = {sink({40, 50}, ff), sink({50, 40}, ff)};
    d->leave();
    EXPECT_EQ(split(2), 1);
    EXPECT_EQ(driver_of(inner[0]), driver_of(inner[1]));
    // Both inner loads hang on one connection into the box, so they move as one group to their
    // mean, (45,45).
    EXPECT_EQ(where(driver_of(inner[0])), (POINT{45, 45}));
}

TEST_F(QDup, SlidesTowardsTheDriverWithinItsLimit) {
    set("kora_qdup_slide_dist", "6");
    CDB_ATOM_NODE* ff = free_reg();
    sink({10, 10}, ff), sink({14, 10}, ff);
    begin();
    KORA_QDUP::LOADS loads;
    KORA_DESIGN::get_local_loads(ff->get_single_oterm(), loads);
    float x = 0, y = 0;
    KORA_QDUP(nullptr, KORA_ALL_DOMAINS).slide(loads, 30, 7, 12, 10, x, y);
    // The driver is at (30,7) and the group at (12,10). Column 16 is 6 from the farther load at
    // 10, and row 7 is already the driver's own.
    EXPECT_EQ(std::pair(x, y), std::pair(16.f, 7.f));
}

TEST_F(QDup, KeepsASampleDesignSound) {
    new_sample(3000, 3);
    set("kora_qdup_cluster_method", "3");
    EXPECT_GT(split(8), 0);
    // Works on the netlist that the register split has just changed.
    EXPECT_GT(split(2, /*comb=*/true), 0);
}

}  // namespace
