/*
 * Checks the duplication of registers with many or widely spread loads, in two layers. The first
 * tests form a single cluster from the loads of one output under a limit on fanout or spread. The
 * others run the whole pass, or just its choice of registers, and look at who drives which loads
 * afterwards, what moves, and whether a refused copy is taken back entirely. The helpers cluster()
 * and is_chosen() open a stage themselves if the test has not done so.
 */
#include "fitter/kora/h/kora_hfs.h"

#include "fitter/kora/dup/kora_hfs_cluster.h"
#include "host/common/hdb.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/restart_with_settings.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class HfsCluster : public KORA_PASS_FIXTURE {
protected:
    ATOMS cluster(int fanout_limit, int bbox_limit) {
        if (!KORA_DESIGN::Get()) begin();
        // The null stands for stale content: do_cluster has to drop it, or the loop below would
        // call a method on it.
        std::vector<CDB_ATOM_ITERM*> loads = {nullptr};
        const bool formed =
            KORA_HFS_CLUSTER(1).do_cluster(ff->get_single_oterm(), fanout_limit, bbox_limit, loads);
        // A cluster that is not formed must come back as an empty list.
        EXPECT_EQ(formed, !loads.empty());
        ATOMS atoms;
        for (const CDB_ATOM_ITERM* load : loads) atoms.push_back(load->get_my_node());
        return atoms;
    }

    CDB_ATOM_NODE* ff = source({1, 1});
};

TEST_F(HfsCluster, GrowsFromTheLastLoadUntilALimitStopsIt) {
    CDB_ATOM_NODE *far = sink({20, 28}, ff), *left = sink({17, 20}, ff), *right = sink({23, 20}, ff),
                  *fits = sink({20, 24}, ff), *seed = sink({20, 20}, ff);
    // Five loads are within a limit of 5, so there is nothing to split off. A limit of 0 means
    // none, and then all loads come in the order of their distance from the seed: 0, 3, 3, 4 and
    // 8.
    EXPECT_THAT(cluster(5, 0), IsEmpty());
    EXPECT_THAT(cluster(-1, 0), IsEmpty());
    EXPECT_THAT(cluster(0, 0), ElementsAre(seed, left, right, fits, far));
    EXPECT_THAT(cluster(3, 0), ElementsAre(seed, left, right));
    DEBUG_LINES lines;
    // Seed and left span 3 columns; with right it would be 23 - 17 = 6, which is over the limit of
    // 5.
    EXPECT_THAT(cluster(0, 5), ElementsAre(seed, left));
    EXPECT_THAT(lines.take(), testing::IsSupersetOf({"HFS fanout: 5  fanout_limit: 0  bbox_limit: 5",
                                                     "Cluster - fanout: 2  bbox: 3.0000  [17,20] - [20,20]",
                                                     "  Cluster: fanout: 2  bbox: 3.00)"}));
}

TEST_F(HfsCluster, NoLimitKeepsOutBlocksOrPartsTheLoadsOfAnAtom) {
    CDB_ATOM_NODE* pin = at({59, 59}, d->output("y", ff));
    sink({30, 30}, ff);
    CDB_ATOM_NODE* lut = at({20, 20}, d->lut("both", "A & B", {ff, ff}));
    // Three loads come back despite the limit of 2. The output pin is taken although the sink at
    // (30, 30) is nearer to the LUT, and the LUT's two inputs stay together.
    EXPECT_THAT(cluster(2, 0), ElementsAre(pin, lut, lut));
}

TEST_F(HfsCluster, ABoundaryWeighsWhatIsBehindIt) {
    d->enter("box");
    const ATOMS inner = {sink({20, 20}, ff), sink({22, 20}, ff), sink({39, 20}, ff)};
    d->leave();
    sinks({50, 50}, ff, 3);
    CDB_ATOM_NODE* seed = sink({20, 20}, ff);
    // The boundary weighs 3 for the cells behind it. With the seed that makes 4, too many for a
    // limit of 3 but not for 4, where the cluster has just two entries.
    EXPECT_THAT(cluster(3, 0), ElementsAre(seed));
    EXPECT_EQ(cluster(4, 0).size(), 2u);
    EXPECT_EQ(KORA_HFS_CLUSTER::get_fanout_bbox(ff->get_single_oterm()), 60);
    // With these two unplaced, the boundary lies at column (20 + 22) / 2 = 21, so the spread to
    // (50, 50) is 29 + 30 = 59 and no longer 30 + 30 = 60.
    for (CDB_ATOM_NODE* atom : {inner[2], seed}) atom->set_placement(-1, -1);
    EXPECT_EQ(KORA_HFS_CLUSTER::get_fanout_bbox(ff->get_single_oterm()), 59);
}

TEST_F(HfsCluster, TakesWholeLabsAndCountsInThem) {
    std::vector<ATOMS> labs;
    for (const int y : {10, 12, 30}) labs.push_back(sinks({2, y}, ff, 3));
    begin(KORA_POST_QUENCH);
    EXPECT_THAT(cluster(9, 0), IsEmpty());
    // LABs are not split, so a limit of 8 admits two of them with six loads: the last one, in row
    // 30, and the one in row 12, which is nearer to it than row 10. One load of each LAB leads the
    // list and the rest follow LAB by LAB.
    EXPECT_THAT(cluster(8, 0),
                ElementsAre(labs[2][0], labs[1][0], labs[2][1], labs[2][2], labs[1][1], labs[1][2]));
}

TEST_F(HfsCluster, SurvivesAnOrderWithCycles) {
    ATOMS loads;
    for (int i = 0; i < 60; ++i) loads.push_back(sink({2, 59 - i % 59}, ff));
    begin(KORA_POST_QUENCH);
    // Every second load loses its LAB and all get the same placement, so loads located by a LAB
    // are mixed with loads that have only a placement.
    for (size_t i = 0; i < loads.size(); ++i) {
        if (i % 2) KORA_AMU::Get()->remove_atom_from_lab(loads[i]);
        loads[i]->set_placement(5, 5);
    }
    // The order is left open; what counts is that each load comes back exactly once.
    EXPECT_THAT(cluster(0, 0), testing::UnorderedElementsAreArray(loads));
}

class Hfs : public KORA_PASS_FIXTURE {
protected:
    Hfs() { set("kora_rdup_max_fanout", "4"); }

    // A register with time to spare at its input, four loads beside it and four far away.
    void make_design() {
        new_design();
        ff = reg({2, 2}, d->input("x"));
        for (int y = 0; y < 4; ++y) sink({2, 3 + y}, ff);
        for (int y = 0; y < 4; ++y) far = sink({2, 40 + y}, ff);
    }
    int run_hfs() {
        return gain_of([] { KORA_HFS().run_hfs_rdup(/*strict=*/false); });
    }
    bool is_chosen(bool strict = false) {
        if (!KORA_DESIGN::Get()) begin();
        std::vector<KORA_HFS::KORA_HFS_DRIVER> drivers;
        // Only the first driver is looked at, so the register must also head the list.
        return KORA_HFS().get_rdup_oterms(drivers, strict) && drivers[0].oterm->get_my_node() == ff;
    }

    CDB_ATOM_NODE* ff = nullptr;
    // The last of the far loads, kept so that a test can unplace it.
    CDB_ATOM_NODE* far = nullptr;
};

TEST_F(Hfs, AFarClusterGetsACopyNearIt) {
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        for (const char* taint : {"off", "on"}) {
            SCOPED_TRACE(testing::Message() << stage << " " << taint);
            set("kora_use_tdc_taint", taint);
            make_design();
            begin(stage);
            DEBUG_LINES lines;
            EXPECT_GE(run_hfs(), 1000);
            // Eight loads at four per cluster make two clusters, and one of them stays with the
            // register.
            EXPECT_EQ(ff->get_single_oterm()->get_number_of_fanout(CDB_TRAVERSE::FLAT), 4);
            EXPECT_EQ(where(ff), (POINT{2, 2}));
            EXPECT_THAT(lines.take(), Contains("Created 2 clusters"));
        }
    }
}

TEST_F(Hfs, ACopyThatIsNotKeptLeavesNoTrace) {
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"no room to move", [&] { d->confine({ff}, 2, 2, 2, 2); }},
        {"refused by the edit layer", [&] { ff->set_modifiable(false); }},
        {"frozen LAB", [&] { d->freeze_lab_of(ff); }},
        {"only clustering", [&] { set("kora_rdup_move", "0"); }},
    };
    if (!restart_with_settings("kora_rdup_ignore_dont_touch = on")) return;
    for (const auto& [name, restrict] : cases) {
        SCOPED_TRACE(name);
        make_design();
        restrict();
        begin(KORA_POST_QUENCH);
        // Taken after the stage has begun, so that only what the pass itself changes can show up
        // as a difference.
        const KORA_SNAPSHOT before = take_snapshot();
        run_hfs();
        EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
    }
}

// Clusters take whole LABs, but can't see who shares one with a load behind a boundary.
TEST_F(Hfs, SendsNoSecondSignalIntoALabWithoutAFreeLine) {
    set("kora_rdup_max_fanout", "1");
    // The register's own signal already enters the LAB at (2, 40). Beside it, 42 other lines leave
    // room for the signal of a copy and 43 do not, whether the LAB is frozen or not.
    for (const auto& [other_lines, is_frozen] : {std::pair(42, false), {43, false}, {42, true}, {43, true}}) {
        new_design();
        ff = reg({2, 2}, d->input("x"));
        CDB_ATOM_NODE* outside = sink({2, 40}, ff);
        if (is_frozen) d->freeze_lab_of(outside);
        d->enter("box");
        sink({2, 40}, ff);
        sink({2, 58}, ff);
        d->leave();
        // Each LUT brings up to five inputs of its own: for 42 lines, eight LUTs take 5 and the
        // ninth takes 2.
        for (int line = 0; line < other_lines; line += 5) {
            const std::string name = "filler" + std::to_string(line);
            at({2, 40}, d->lut(name, "A", d->inputs(name + "_in", std::min(5, other_lines - line))));
        }
        begin(KORA_POST_QUENCH);
        run_hfs();
        // The register has three loads in all, so 3 means that nothing was split off.
        EXPECT_EQ(ff->get_single_oterm()->get_number_of_fanout(CDB_TRAVERSE::FLAT),
                  other_lines == 43 ? 3 : 1);
    }
}

TEST_F(Hfs, TheRegisterKeepsTheLastClusterAndMayFollowIt) {
    set("kora_rdup_max_fanout", "0");
    set("kora_rdup_max_fanout_bbox", "5");
    set("kora_rdup_move", "2");
    ff = reg({2, 2}, d->input("x"));
    CDB_ATOM_NODE* first = sink({40, 2}, ff);
    sink({2, 50}, ff);
    // Clusters grow from the last load, so the copy takes the one at (2, 50). The register is left
    // with the load at (40, 2) and moves towards it.
    EXPECT_GT(run_hfs(), 1000);
    EXPECT_EQ(driver_of(first), ff);
    EXPECT_GT(where(ff).x, 20);
    // The register, its copy and the two loads.
    EXPECT_EQ(count(), 4);
}

TEST_F(Hfs, AsksForAGapBetweenTheMargins) {
    // The loads are so many rows farther than the source: 50 ps each.
    for (const auto& [rows, loose, strict] : {std::tuple(19, false, false), std::tuple(20, true, false),
                                              std::tuple(49, true, false), std::tuple(50, true, true)}) {
        // The loose choice needs 20 rows, or 1000 ps, and the strict one 50 rows, or 2500 ps. One
        // row less on either side shows that these are the exact margins.
        new_design();
        ff = reg({2, 3}, source({2, 2}));
        sinks({2, 4 + rows}, ff, 5);
        set("kora_late_rdup_use_hfs", "on");
        EXPECT_EQ(is_chosen(/*strict=*/false), loose) << rows;
        EXPECT_EQ(is_chosen(/*strict=*/true), strict) << rows;
        set("kora_late_rdup_use_hfs", "off");
        // With the setting off no gap is asked for: even 19 rows pass the strict choice.
        EXPECT_TRUE(is_chosen(/*strict=*/true));
    }
}

TEST_F(Hfs, ChoosesByFanoutOrSpreadWhatMayBeCopied) {
    // The register has 8 loads in one column, from row 3 to row 43, so their spread is 40. A limit
    // must be exceeded to count: 7 and 39 are, while 8 and 40 are only reached. A limit of 0 is no
    // limit.
    const std::tuple<const char*, bool, std::function<void()>> cases[] = {
        {"as it is", true, [] {}},
        {"at the limit", false, [] { set("kora_rdup_max_fanout", "8"); }},
        {"no limit", false, [] { set("kora_rdup_max_fanout", "0"); }},
        {"own limit", true,
         [&] { set("kora_rdup_max_fanout", "0"), ff->get_instance_name()->set_option(ACF_MAX_FANOUT, 7); }},
        {"spread", true, [] { set("kora_rdup_max_fanout", "8"), set("kora_rdup_max_fanout_bbox", "39"); }},
        {"less spread", false,
         [] { set("kora_rdup_max_fanout", "8"), set("kora_rdup_max_fanout_bbox", "40"); }},
        {"clock", false, [&] { set("kora_rdup_max_fanout_bbox", "20"), begin_with_clock_from(ff); }},
        {"dont touch", false, [&] { begin(), forbid(ff); }},
        {"locked", false, [&] { d->lock(ff), begin(KORA_POST_QUENCH); }},
        {"unplaced load", false, [&] { begin(), far->set_placement(-1, -1); }},
        {"output enable", false, [&] { d->connect(d->output("tri", clk), DB_OE, ff); }},
    };
    for (const auto& [name, expected, change] : cases) {
        make_design();
        set("kora_rdup_max_fanout", "4");
        set("kora_rdup_max_fanout_bbox", "0");
        // Comes after both limits are reset, so that no case inherits the settings of the one
        // before. Cases that need an open stage call begin() themselves, and is_chosen() then
        // leaves it as it is.
        change();
        EXPECT_EQ(is_chosen(), expected) << name;
    }
}

TEST_F(Hfs, MayKeepToRegistersThatDriveMemories) {
    if (!restart_with_settings("kora_rdup_any = off")) return;
    make_design();
    EXPECT_FALSE(is_chosen());
    make_design();
    // The memory is all that differs from the design refused above.
    d->ram("ram", clk, ATOM_SIGNAL::vcc(), {ff}, {ff});
    EXPECT_TRUE(is_chosen());
}

TEST_F(Hfs, KeepsASampleDesignSound) {
    set("kora_late_rdup_use_hfs", "off");
    set("kora_rdup_max_fanout", "6");
    for (const KORA_STRATEGY_TYPE stage : {KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        new_sample(3000, 4);
        begin(stage);
        const int registers = count();
        EXPECT_GE(run_hfs(), 0);
        // More registers prove that copies were made, so the check on the gain is not passed by an
        // idle run.
        EXPECT_GT(count(), registers);
    }
}

}  // namespace
