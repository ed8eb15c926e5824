/*
 * Tests the pass that moves registers to better places, gives far groups of loads their own
 * copies, and can then repack registers with LUTs or merge equal ones. A test builds a small
 * placed netlist around the register ff, switches steps on or off through option(), and runs the
 * pass. It then checks the slack gain, the change in register count, the final places, or the text
 * in the debug lines and tepa_dup.dmp. Expected gains follow from a delay of 300 plus 40 per
 * column and 50 per row, or 180 at zero distance.
 */
#include "fitter/kora/h/kora_tepa_dup.h"

#include "host/common/khd.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

using CASES = std::vector<std::pair<const char*, std::function<void()>>>;

class TepaDup : public KORA_PASS_FIXTURE {
protected:
    // The pass is off by default, so without this every test would see an unchanged design.
    TepaDup() { set("kora_tepa_dup", "on"); }

    static void option(const std::string& name, const std::string& value) {
        set(("kora_tepa_dup_" + name).c_str(), value);
    }
    // Returns the slack gained, not the number of changes.
    int run_pass() { return run<KORA_TEPA_DUP>(); }

    // A register 30 rows off the straight way between its neighbours.
    void make_detour() {
        // Both neighbours lie in row 10 and the register in row 40, so each leg wastes 30 rows, or
        // 1500 of delay. Column 20 is already midway.
        ff = reg(AWAY, source({10, 10}));
        sink({30, 10}, ff);
    }
    // A register with an untimed input, and two loads at each of these points.
    ATOMS make_star(const std::vector<POINT>& points) {
        // The untimed input leaves the output side alone to decide, so copies can sit right at
        // their loads.
        ff = reg({30, 30}, d->input("x"));
        ATOMS loads;
        for (const POINT point : points) loads.push_back(sinks(point, ff, 2)[0]);
        return loads;
    }
    int count_copies() {
        if (!KORA_DESIGN::Get()) begin();
        const int before = count();
        run_pass();
        // Counts registers, so a merge makes the result negative.
        return count() - before;
    }

    static constexpr POINT AWAY{20, 40};
    CDB_ATOM_NODE* ff = nullptr;
};

TEST_F(TepaDup, IsOffByDefaultButTellsItsSettings) {
    set("kora_tepa_dup", "");
    option("dump", "on");
    make_detour();
    begin();
    DEBUG_LINES lines;
    // The settings are printed even though the pass does nothing else, and asking for a dump does
    // not create the file.
    EXPECT_EQ(run_pass(), 0);
    EXPECT_FALSE(std::filesystem::exists("tepa_dup.dmp"));
    const std::vector<std::string> shown = lines.take();
    ASSERT_EQ(shown.size(), 20u);
    EXPECT_EQ(shown[0], "TEPA_DUP_INI kora_tepa_dup = 0");
    EXPECT_EQ(shown[12], "TEPA_DUP_INI kora_tepa_dup_move_margin = 500");
}

// Placing

TEST_F(TepaDup, EitherStepTakesARegisterOffItsDetour) {
    for (const char* other_step : {"binary_ff_placement", "convex_hull_ff_placement"}) {
        new_design();
        make_detour();
        // With one step off, the other has to find the whole gain by itself. The option is put
        // back on at the end of the round, or the second round would run with both off.
        option(other_step, "off");
        EXPECT_EQ(run_pass(), 30 * 50) << other_step;
        EXPECT_EQ(where(ff), (POINT{20, 10}));
        option(other_step, "on");
    }
}

TEST_F(TepaDup, TheHullDrawsARegisterToItsCriticalSide) {
    option("binary_ff_placement", "off");
    ff = reg(AWAY, source({10, 10}));
    sink({34, 10}, inverter({30, 10}, ff));
    EXPECT_GT(run_pass(), 0);
    // The path goes on through the inverter to a load four columns further, so the output side has
    // less slack. An even split between 10 and 30 would stop at 20; the register must go well past
    // it.
    EXPECT_GT(where(ff).x, 24);
}

TEST_F(TepaDup, DumpsEachStep) {
    option("dump", "on");
    ff = reg({12, 10}, source({10, 10}));
    sink({30, 10}, ff);
    begin();
    // Taken before the pass, as the base for the numbers expected in the dump.
    const int slack = KORA_DESIGN::Get()->m_tdb_api->get_min_output_slack(ff);
    run_pass();
    const auto line = [&](const char* format, auto... values) {
        return HasSubstr(stl_sprintf(format, values...));
    };
    // From column 12 the load at 30 costs 300 + 18 * 40 = 1020. Moving to the middle, column 20,
    // takes 8 * 40 = 320 off the longer leg, after which the binary step finds nothing to add.
    // Rounds count down, and the missing round 1 shows that placing stops early once there is
    // nothing to gain.
    EXPECT_THAT(
        folder.read("tepa_dup.dmp"),
        testing::AllOf(
            line("\nTEPA_PLACE Round = 3, slack_limit = %d\n", slack + 500),
            line("\nBefore: FF  %6d: ( 12,  10) : %s\nSRC ", ff->get_id(), ff->get_string_hpath().c_str()),
            line("     ( 30,  10) : %6d +  1020 =%6d : ", slack, slack + 1020),
            line("Placed: Min Slack = %d\nPlaced: Slack Delta = +320,  Ok\n\n", slack + 320),
            line("Place Flop %d, slack = %d: %d, true\n", ff->get_id(), slack, slack + 320),
            line("Binary Place %d, slack = %d: %d, false\n", ff->get_id(), slack + 320, slack + 320),
            Not(HasSubstr("TEPA_PLACE Round = 1")), Not(HasSubstr("TEPA_DUP Round = 1")),
            HasSubstr("\nTEPA_DUP Round = 5\n")));

    // Only a kept move along x shows one more than its slack.
    option("convex_hull_ff_placement", "off");
    option("placement_delta", "1");
    // One column short of the middle, so that the binary step has a single move left to make.
    KORA_DESIGN::Get()->set_atom_location(ff, 19, 10, /*force=*/true);
    run_pass();
    // Column 19 is 7 * 40 = 280 better than the first place and column 20 is 320 better; the extra
    // one for a move along x makes 321.
    EXPECT_THAT(folder.read("tepa_dup.dmp"), line("slack = %d: %d, true\n", slack + 280, slack + 321));
}

TEST_F(TepaDup, AMoveThatDoesNotPayIsUndoneAndTheLastRoundGoesHalfTheWay) {
    // The hull's centre lies towards the load, but any move loses the dedicated path.
    option("dump", "on");
    option("binary_ff_placement", "off");
    option("snap_to_source_location", "on");
    option("min_separation", "100");
    CDB_ATOM_NODE* lut = inverter({10, 10}, source({10, 10}));
    ff = reg({20, 10}, lut);
    sink({36, 10}, ff);
    EXPECT_EQ(run_pass(), 0);
    EXPECT_EQ(where(ff), (POINT{20, 10}));
    // Column 15 is halfway between the register at 20 and its LUT at 10. The try is logged as an
    // error and taken back, so gain and place stay as they were.
    EXPECT_THAT(folder.read("tepa_dup.dmp"),
                testing::AllOf(HasSubstr("Round = 0, "), HasSubstr(",  Error\n"), HasSubstr("( 15,  10)")));
}

TEST_F(TepaDup, APackedRegisterLeavesItsLutOnlyForMoreThanTheMargin) {
    option("convex_hull_ff_placement", "off");
    option("placement_delta", "10");
    for (const auto& [margin, moves] : {std::pair("400", false), std::pair("399", true)}) {
        // Unpacking is worth 400 here. A margin of 400 is not exceeded and holds the register,
        // while 399 lets it go.
        new_design();
        option("move_margin", margin);
        ff = reg({10, 10}, inverter({10, 10}, source({10, 10})));
        sink({58, 10}, ff);
        DEBUG_LINES lines;
        run_pass();
        EXPECT_EQ(where(ff).x > 20, moves);
        // The design has three registers, the source, ff and the sink, so one unpacked register is
        // a third.
        EXPECT_THAT(lines.take(), Contains(moves ? "TEPA_DUP: registers_unpacked = 33.333333%"
                                                 : "TEPA_DUP: registers_unpacked = 0.000000%"));
    }
}

TEST_F(TepaDup, LeavesWhatMayNotMove) {
    // Each case blocks a move that would otherwise gain 1500. They run after make_detour() because
    // they change ff, and those that need an active design call begin() themselves. The region is
    // column 20 from row 40 upwards, so the register already has its best legal place.
    const CASES cases = {
        {"dont touch", [&] { begin(), forbid(ff); }},
        {"fixed implementation", [&] { ff->set_phys_impl(DEV_PHYS_IMPL_TEPA); }},
        {"region", [&] { d->confine({ff}, AWAY.x, AWAY.y, AWAY.x, 50); }},
        {"clock", [&] { begin_with_clock_from(ff); }},
        {"packed",
         [&] {
             d->connect(ff, DB_DATAIN, inverter(AWAY, d->input("y")));
             option("dont_move_packed_ffs", "on");
         }},
        {"not simple", [&] { d->connect(ff, DB_ENA, d->input("y")), option("only_move_simple_ffs", "on"); }},
        {"switched off", [&] { option("move_ffs", "off"); }},
    };
    for (const auto& [name, restrict] : cases) {
        new_design();
        make_detour();
        restrict();
        run_pass();
        EXPECT_EQ(where(ff), AWAY) << name;
    }
}

TEST_F(TepaDup, AConstantIsNoSignal) {
    option("only_move_simple_ffs", "on");
    option("dump", "on");
    make_detour();
    d->connect(ff, DB_ENA, ATOM_SIGNAL::vcc());
    // An enable tied high does not count against a simple register, so the full gain remains
    // although only simple ones may move.
    EXPECT_EQ(run_pass(), 30 * 50);
}

TEST_F(TepaDup, RoundsPlacementsButGivesNoneToWhatHasOnlyASlot) {
    CDB_ATOM_NODE* lut = d->lut("f", "A", {source({10, 10})});
    d->place(lut, 10.5f, 20.25f);
    ff = reg(AWAY, lut);
    CDB_ATOM_NODE* ram = at({50, 20}, d->ram("ram", clk, ATOM_SIGNAL::vcc(), {ff}, {ff}));
    begin();
    // Must be read before the placement is cleared below, since the last check needs the point.
    const POINT slot = where(ram);
    ram->set_placement(-1, -1);
    EXPECT_GT(run_pass(), 0);
    // Halves round up: 10.5 becomes 11, and 20.25 becomes 20.
    EXPECT_EQ(std::pair(lut->get_x(), lut->get_y()), std::pair(11.f, 20.f));
    EXPECT_EQ(ram->get_x(), -1);
    // The two distances add up to the direct one only if the register lies on a shortest way
    // between LUT and slot. The slot thus still counts as the location of the RAM, whose own
    // placement stays at -1.
    EXPECT_EQ(where(ff).distance_to(where(lut)) + where(ff).distance_to(slot), where(lut).distance_to(slot));
}

// Duplicating

TEST_F(TepaDup, EachFarGroupOfLoadsGetsADriver) {
    option("dump", "on");
    for (const char* taint : {"off", "on"}) {
        set("kora_use_tdc_taint", taint);
        new_design();
        const ATOMS loads = make_star({{10, 30}, {50, 30}, {30, 46}});
        begin();
        DEBUG_LINES lines;
        // All three groups start equally far off in delay: 20 columns or 16 rows both cost 800.
        // Each driver ends on its loads, so 1100 falls to 180.
        EXPECT_EQ(run_pass(), 300 + 800 - 180);
        for (const CDB_ATOM_NODE* load : loads) EXPECT_EQ(where(driver_of(load)), where(load));
        // One register with six loads makes seven. One in seven is 14.285714%, and the two copies
        // are 28.571429%.
        EXPECT_THAT(lines.take(),
                    IsSupersetOf({"TEPA_DUP: total_registers = 7", "TEPA_DUP: fanout_registers = 14.285714%",
                                  "TEPA_DUP: duplicated_registers = 28.571429%",
                                  "TEPA_DUP: average_duplicated_fanout = 3.000000"}));
        EXPECT_THAT(folder.read("tepa_dup.dmp"),
                    testing::AllOf(HasSubstr("k_group_location = ( 50,  30)\n"), HasSubstr("k = 3\n\n"),
                                   HasSubstr("Duped: Slack Delta = +920,  Ok\n\n")));
        // The pass marks atoms with this shared flag, and a mark left behind could mislead the
        // next user of it.
        for (const CDB_ATOM_NODE* atom : d->netlist()->nodes(CDB_TRAVERSE::FLAT))
            EXPECT_FALSE(atom->test_flags(CDB_TEMP1_FLAG));
    }
}

TEST_F(TepaDup, GroupsKeepTheirDistanceAndTheirNumber) {
    option("move_ffs", "off");
    // Groups 8 apart stay together and 9 apart are split. In the third case the ends are 9 apart
    // too, but 10, 13, 14 average about 12.3 and 16, 19 average 17.5, which is too near. Four
    // corners with three groups allowed give two copies.
    const struct {
        std::vector<POINT> loads;
        const char* max_groups;
        int copies;
    } cases[] = {
        {{{10, 10}, {18, 10}}, "5", 0},
        {{{10, 10}, {19, 10}}, "5", 1},
        {{{10, 10}, {13, 10}, {14, 10}, {16, 10}, {19, 10}}, "5", 0},  // their centres close in
        {{{5, 5}, {55, 5}, {5, 55}, {55, 55}}, "3", 2},
        {{{5, 5}, {55, 5}}, "1", 0},
    };
    for (const auto& c : cases) {
        new_design();
        option("max_k_groups", c.max_groups);
        const ATOMS loads = make_star(c.loads);
        EXPECT_EQ(count_copies(), c.copies) << &c - cases;
        // The original is left with the group of the last load, so the places agree with or
        // without a split.
        EXPECT_EQ(where(driver_of(loads.back())), where(ff));
    }
}

TEST_F(TepaDup, ACarryChainHasOneDriver) {
    ff = reg({30, 30}, d->input("x"));
    const ATOM_BUS sum = d->adder("sum", {ff, ff, ff}, {source({5, 5}), source({5, 5}), source({5, 5})});
    // Puts each sum bit and its load at rows 5, 25 and 45, far enough apart to invite a split.
    for (int y = 5; const ATOM_SIGNAL& bit : sum) sink({5, y}, bit), at({5, y}, bit.atom()), y += 20;
    // Even a copy that gains nothing would pass this margin, so the chain itself must be what
    // prevents one.
    option("duplicate_margin", "-1");
    EXPECT_EQ(count_copies(), 0);
}

TEST_F(TepaDup, LeavesWhatMayNotOrNeedNotBeCopied) {
    option("move_ffs", "off");
    const CASES cases = {
        {"dont touch", [&] { begin(), forbid(ff); }},
        {"fixed implementation", [&] { ff->set_phys_impl(DEV_PHYS_IMPL_TEPA); }},
        {"input is more critical",
         [&] {
             // The input now runs 29 rows and costs 300 + 1450 = 1750, against 1100 for each
             // output, so a copy cannot help the worst path.
             d->connect(ff, DB_DATAIN, source({30, 1}));
         }},
        {"another register is far worse",
         [&] {
             // This path crosses 58 columns and 58 rows and costs 5520, which dwarfs the 1100 at
             // ff.
             sink({59, 59}, source({1, 1}));
         }},
        {"packed",
         [&] {
             // The inverter shares the register's point, which makes the two a packed pair.
             d->connect(ff, DB_DATAIN, inverter({30, 30}, d->input("y")));
             option("dont_duplicate_packed_ffs", "on");
         }},
        {"not simple",
         [&] { d->connect(ff, DB_ENA, d->input("y")), option("only_duplicate_simple_ffs", "on"); }},
        {"switched off", [&] { option("debug_duplicate_ffs", "off"); }},
    };
    for (const auto& [name, restrict] : cases) {
        new_design();
        make_star({{10, 30}, {50, 30}});
        restrict();
        EXPECT_EQ(count_copies(), 0) << name;
    }
}

TEST_F(TepaDup, CopiesStayInTheirRegionAndOnTheirSideOfABoundary) {
    const ATOMS loads = make_star({{5, 30}});
    d->enter("box");
    const ATOMS inner = {sink({55, 25}, ff), sink({55, 35}, ff)};
    d->leave();
    d->confine({ff}, 20, 20, 40, 40);
    // The inner loads are 10 rows apart, enough for a group each, but they enter the box by one
    // connection. That leaves two groups and one copy.
    EXPECT_EQ(count_copies(), 1);
    EXPECT_EQ(driver_of(inner[0]), driver_of(inner[1]));
    EXPECT_EQ(driver_of(inner[0])->get_parent_netlist(), d->netlist());
    // The loads at columns 5 and 55 lie outside the region of columns 20 to 40, so each driver can
    // only come near the edge on its side.
    EXPECT_GT(where(driver_of(inner[0])).x, 35);
    EXPECT_LT(where(driver_of(loads[0])).x, 25);
}

TEST_F(TepaDup, APipelineIsSplitFromItsEnd) {
    // The first stage has one load until the second is split.
    CDB_ATOM_NODE* second = reg({30, 30}, reg({30, 30}, d->input("x")));
    const ATOMS loads = {sink({2, 30}, second), sink({58, 30}, second)};
    // Splitting just the second stage would leave 28 columns shared by two legs, at best 14 each:
    // 1420 falls to 860, a gain of 560. More than that needs two copies of the first stage as
    // well, which becomes possible once the second has two places.
    EXPECT_GE(run_pass(), 1000);
    EXPECT_NE(driver_of(driver_of(loads[0])), driver_of(driver_of(loads[1])));
}

// Tidying up

TEST_F(TepaDup, RepacksWhatCostsLittle) {
    option("repack_ffs", "on");
    option("placement_delta", "0");
    option("convex_hull_ff_placement", "off");
    option("dump", "on");
    // Going back two columns to the LUT costs 2 * 40 = 80, so an allowed loss of 80 permits it and
    // 79 does not. In the first case the region pins the register to its point instead.
    for (const auto& [allowed_loss, is_confined, repacks] :
         {std::tuple("80", true, false), {"79", false, false}, {"80", false, true}}) {
        new_design();
        option("repack_slack", allowed_loss);
        CDB_ATOM_NODE* lut = inverter({10, 10}, source({10, 10}));
        ff = reg({12, 10}, lut);
        sink({58, 10}, ff);
        if (is_confined) d->confine({ff}, 12, 10, 12, 10);
        // This register sits before its LUT rather than behind it. Its input is untimed, so it
        // joins the LUT in every case and accounts for the constant 1 in the count.
        CDB_ATOM_NODE* before_lut = reg({30, 30}, d->input("x"));
        sink({33, 30}, inverter({33, 30}, before_lut));
        DEBUG_LINES lines;
        run_pass();
        EXPECT_EQ(where(ff) == where(lut), repacks);
        EXPECT_EQ(where(before_lut), (POINT{33, 30}));
        EXPECT_THAT(lines.take(),
                    Contains("TEPA_DUP: number_of_registers_repacked = " + std::to_string(1 + repacks)));
    }
    EXPECT_THAT(folder.read("tepa_dup.dmp"), HasSubstr(" (12,10) -> (10,10), ff_slack="));
}

TEST_F(TepaDup, MergesOnlyEqualRegistersAtOnePoint) {
    option("remerge_ffs", "on");
    option("move_ffs", "off");
    CDB_ATOM_NODE *data = nullptr, *enable = nullptr, *twin = nullptr;
    const auto set_both = [&](DB_INPUT_PORT_TYPE port, ATOM_SIGNAL first, ATOM_SIGNAL second) {
        d->connect(ff, port, first);
        d->connect(twin, port, second);
    };
    // The registers start equal, and each case changes one thing that a merge must compare or
    // respect. The pointers are captured by reference because they are filled only after the table
    // is built.
    const std::tuple<const char*, bool, std::function<void()>> cases[] = {
        {"equal", true, [] {}},
        {"equal constants", true, [&] { set_both(DB_SCLR, ATOM_SIGNAL::gnd(), ATOM_SIGNAL::gnd()); }},
        {"data at two inputs", true, [&] { set_both(DB_ENA, data, data); }},
        {"the twin drives both", true, [&] { set_both(DB_DATAIN, twin, twin); }},
        {"other constants", false, [&] { set_both(DB_SCLR, ATOM_SIGNAL::gnd(), ATOM_SIGNAL::vcc()); }},
        {"inverted", false, [&] { set_both(DB_ENA, enable, !ATOM_SIGNAL(enable)); }},
        {"other enables", false, [&] { set_both(DB_ENA, enable, data); }},
        {"in a box", false,
         [&] {
             // Moves the twin away and puts an equal register inside the box on ff's point, so
             // only the boundary keeps the two apart.
             at({21, 20}, twin);
             d->enter("box");
             sink({22, 20}, reg({20, 20}, data));
             d->leave();
         }},
        {"one more input", false, [&] { d->connect(twin, DB_ENA, enable); }},
        {"an open input", false, [&] { set_both(DB_ENA, ATOM_SIGNAL(), enable); }},
        {"elsewhere", false,
         [&] {
             // One column is enough to prevent a merge.
             at({21, 20}, twin);
         }},
        {"power-up", false,
         [&] { cga_current_interface()->set_bool_data(twin, CGA_FF_POWER_UP_DONT_CARE, true); }},
        {"dont touch", false, [&] { begin(), forbid(twin); }},
        {"dont merge", false, [&] { begin(), forbid(ff, AMM_OP_MERGE_REGISTERS); }},
        {"another partition", false,
         [&] {
             KHD_ROOT::get()->get_partition_model("")->add_partition(twin->get_instance_name(), false);
             begin();
             // Needs the active design, hence begin() after the partition is added.
             KORA_DESIGN::Get()->set_partition_id(twin, 7);
         }},
        {"another region", false, [&] { d->confine({twin}, 9, 9, 22, 22); }},
    };
    for (const char* taint : {"off", "on"}) {
        set("kora_use_tdc_taint", taint);
        for (const auto& [name, merges, change] : cases) {
            SCOPED_TRACE(name);
            new_design();
            data = source({20, 20}), enable = source({20, 20});
            ff = reg({20, 20}, data), twin = reg({20, 20}, data);
            sink({22, 20}, ff);
            CDB_ATOM_NODE* load = sink({22, 20}, twin);
            // Comes before count_copies(), whose starting count therefore includes registers that
            // the case adds.
            change();
            // A merge removes one register, the twin, and its load must then hang on ff.
            EXPECT_EQ(count_copies(), -int(merges));
            EXPECT_EQ(driver_of(load) == ff, merges);
        }
    }
}

TEST_F(TepaDup, KeepsASampleDesignSoundAndGivesEqualResults) {
    for (const char* name : {"repack_ffs", "remerge_ffs", "snap_to_source_location"}) option(name, "on");
    option("min_separation", "3");
    for (const char* file : {"first", "second"}) {
        // Equal arguments rebuild the same sample, so two runs must give identical dumps. A result
        // that hung on memory addresses or leftover state would show up as a difference.
        new_sample(2000, 5);
        EXPECT_GE(run_pass(), 0);
        d->dump(file);
    }
    EXPECT_EQ(folder.read("first"), folder.read("second"));
}

}  // namespace
