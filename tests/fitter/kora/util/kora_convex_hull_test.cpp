/*
 * Checks the pass that moves a register into line with its driver and its loads. A test builds a
 * small design in the fixture, either lets `run` do the whole pass or begins a session and calls
 * the placing functions itself, and then compares where the cells stand. The cases cover the
 * distance gained, the choice between two ends, what happens to the LUT packed with a register,
 * cells that have to stay, undoing a move and the dump file.
 */
#include "fitter/kora/h/kora_convex_hull.h"

#include "fitter/kora/h/kora_trial.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

class ConvexHull : public KORA_PASS_FIXTURE {
protected:
    // Switched on for the whole fixture, so that a case in which nothing moves shows a refusal and
    // not a pass that is off.
    ConvexHull() { set("kora_convex_hull_placement", "on"); }

    // A register 30 rows off the straight way between its neighbours; or behind a LUT of its own, far from its
    // loads alone.
    void make_detour(bool packed) {
        // Unpacked, the source stands at (10,10) and the sinks at (30,10), so the register at
        // (20,40) is 30 rows off their common row. Packed, source, LUT and register all stand at
        // (20,40), so the loads alone pull.
        ATOM_SIGNAL data = source(packed ? AWAY : POINT{10, 10});
        if (packed) data = lut = inverter(AWAY, data);
        ff = reg(AWAY, data);
        sinks({30, 10}, ff, 3);
    }

    static constexpr POINT AWAY{20, 40};
    CDB_ATOM_NODE* lut = nullptr;
    CDB_ATOM_NODE* ff = nullptr;
};

TEST_F(ConvexHull, TakesARegisterOffItsDetourOnlyWhenSwitchedOn) {
    make_detour(/*packed=*/false);
    set("kora_convex_hull_placement", "");
    EXPECT_EQ(run<KORA_CONVEX_HULL>(), 0);
    set("kora_convex_hull_placement", "on");
    // From row 40 to row 10 are 30 rows, counted at 50 each, so the gain is 1500. Column 20 is
    // halfway between 10 and 30 and does not change.
    EXPECT_EQ(run<KORA_CONVEX_HULL>(), 30 * 50);
    EXPECT_EQ(where(ff), (POINT{20, 10}));
}

TEST_F(ConvexHull, StandsNearerToTheMoreCriticalEnd) {
    ff = reg(AWAY, source({10, 10}));
    sink({30, 10},
         inverter({30, 10}, ff));  // the LUT and its dedicated path take 305 ps: four columns each way
    // Halfway between the ends is column 20. Four columns towards the sink shorten that side by
    // four and lengthen the source side by four, which makes up for the slower sink path and gives
    // column 24.
    run<KORA_CONVEX_HULL>();
    EXPECT_EQ(where(ff), (POINT{24, 10}));
}

TEST_F(ConvexHull, TheActionDecidesOnThePartner) {
    for (const auto& [action, ff_moves, lut_moves] :
         {std::tuple(KORA_PACKED_MOVE_BOTH, true, true), std::tuple(KORA_PACKED_MOVE_ALONE, true, false),
          std::tuple(KORA_PACKED_MOVE_NOTHING, false, false)}) {
        SCOPED_TRACE(action);
        // A new design for each action, since a register that has already moved would leave the
        // next action nothing to decide. It has to come before make_detour, which sets `ff` and
        // `lut` again.
        new_design();
        make_detour(/*packed=*/true);
        begin();
        EXPECT_EQ(kora_get_packed_atom(ff), lut);
        EXPECT_EQ(kora_get_packed_atom(lut), ff);
        gain_of([&] { kora_convex_hull_place_atoms({ff}, action); });
        EXPECT_EQ(where(ff) != AWAY, ff_moves);
        // A LUT that moves has to end on the register's own place, so that the pair stays
        // together; otherwise it keeps its old place.
        EXPECT_EQ(where(lut), lut_moves ? where(ff) : AWAY);
    }
}

TEST_F(ConvexHull, ALutThatMustStayIsLeftBehind) {
    make_detour(/*packed=*/true);
    // The adder takes the register on two of its inputs and drives a second register, which nine
    // sinks pull towards (59,1). The adder is not forbidden and still has to stay, while its
    // register leaves without it.
    CDB_ATOM_NODE* sum = at(AWAY, d->adder("sum", {source({10, 10}), source({10, 10})}, {ff, ff})[0].atom());
    CDB_ATOM_NODE* sum_ff = reg(AWAY, sum->get_output_term_by_type(DB_SUM_OUT));
    sinks({59, 1}, sum_ff, 9);
    begin();
    // Just the LUT is held here, so its partner `ff` is still free to move.
    forbid(lut);
    run<KORA_CONVEX_HULL>();
    EXPECT_EQ(where(lut), AWAY);
    EXPECT_EQ(where(sum), AWAY);
    EXPECT_NE(where(sum_ff), AWAY);
}

TEST_F(ConvexHull, RefusesWhatMayNotMove) {
    // Each row puts one obstacle in the way of a move that would otherwise pay. The two regions
    // contain (20,40) but not row 10, so the place the pass would like lies outside them. The "no
    // placement" row brings the delays up to date after it has taken the place away.
    const struct {
        const char* name;
        std::function<void()> restrict;
        bool is_packed = false;
    } cases[] = {
        {"dont touch", [&] { begin(), forbid(ff); }},
        {"fixed implementation", [&] { ff->set_phys_impl(DEV_PHYS_IMPL_TEPA); }},
        {"region", [&] { d->confine({ff}, 15, 35, 25, 45); }},
        {"its LUT's region", [&] { d->confine({lut}, 15, 35, 25, 45); }, /*is_packed=*/true},
        {"in a LAB", [&] { begin(KORA_POST_QUENCH); }},
        {"no placement", [&] { begin(), ff->set_placement(-1, -1), d->fitter()->annotate_delays(); }},
    };
    for (const auto& [name, restrict, is_packed] : cases) {
        SCOPED_TRACE(name);
        new_design();
        make_detour(is_packed);
        restrict();
        // Rows that act on a running session have begun it themselves. The others change the
        // design first, and the session begins here.
        if (!KORA_DESIGN::Get()) begin();
        // Read after the restriction, so that the row without a placement is compared with its
        // cleared place and not with (20,40).
        const POINT before = where(ff);
        kora_convex_hull_placement();
        EXPECT_EQ(where(ff), before);
    }
}

TEST_F(ConvexHull, AnEndWithoutPlacementCountsAtItsSlotOrNotAtAll) {
    CDB_ATOM_NODE* start = source({10, 10});
    ff = reg(AWAY, start);
    CDB_ATOM_NODE* ram = at({40, 10}, d->ram("ram", clk, ATOM_SIGNAL::vcc(), {ff}, {ff}));
    begin();
    POINT placed, by_slot, without;
    kora_convex_hull_get_new_location(ff, placed.x, placed.y, KORA_PACKED_MOVE_BOTH);
    // The RAM loses its placement first and its slot after that, so the three results differ in
    // nothing but what is known of this one end. With the slot left, the target must not change.
    ram->set_placement(-1, -1);
    kora_convex_hull_get_new_location(ff, by_slot.x, by_slot.y, KORA_PACKED_MOVE_BOTH);
    ram->set_location_index(0, KORA_DESIGN::NO_GID);
    kora_convex_hull_get_new_location(ff, without.x, without.y, KORA_PACKED_MOVE_BOTH);
    EXPECT_GT(placed.x, 20);
    EXPECT_EQ(by_slot, placed);
    // With the RAM out of the count, the driver at (10,10) is the one end left, and the target
    // falls onto it.
    EXPECT_EQ(without, where(start));
}

TEST_F(ConvexHull, MovesCanBeUndone) {
    make_detour(/*packed=*/true);
    begin();
    const KORA_SNAPSHOT before = take_snapshot();
    KORA_TRIAL trial;
    kora_convex_hull_place_atom(ff, KORA_PACKED_MOVE_BOTH);
    // Shows that there was something to undo; without a move the comparison below would hold for
    // nothing.
    EXPECT_NE(where(lut), AWAY);
    trial.drop();
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST_F(ConvexHull, DumpsAndKeepsToRetimedRegisters) {
    set("kora_convex_hull_dump", "on");
    set("kora_convex_hull_only_move_retimed_ffs", "on");
    make_detour(/*packed=*/false);
    // Two names carry the mark, in small and in capital letters, while `ff` has none and has to
    // stay in spite of its detour.
    CDB_ATOM_NODE* retimed = at(AWAY, d->reg("q~rtm1", source({10, 10}), {clk}));
    sink({30, 10}, retimed);
    d->output("untimed", at(AWAY, d->reg("p~RTM", d->input("p"), {clk})));
    run<KORA_CONVEX_HULL>();
    EXPECT_EQ(where(ff), AWAY);
    // The pattern has to match the whole file, so an entry for `ff` would break it. The move from
    // (20,40) to (20,10) is written as (0, -30), and a register that gets no new place shows
    // (-1,-1).
    EXPECT_THAT(folder.read("kora_convex_hull.dmp"),
                testing::MatchesRegex(" [0-9]+:\\(10,10\\) -> \\(20,10\\)\nMoved \\(0, -30\\) '.*q~rtm1'\n"
                                      " -> \\(-1,-1\\)\n"));
}

TEST_F(ConvexHull, KeepsASampleDesignSound) {
    new_sample(3000, 2);
    run<KORA_CONVEX_HULL>();
}

}  // namespace
