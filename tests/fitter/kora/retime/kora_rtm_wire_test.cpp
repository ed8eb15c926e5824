/*
 * Checks how a register slides along a wire to trade slack between its two sides, and when it has
 * to stay. A test places the register and its loads between columns 2 and 62 and then calls
 * slide(), which sets up timing on the finished netlist, tries one slide, and checks that the
 * worst slack has not dropped and the netlist is sound. The counters live in r, which is empty
 * until slide() has run.
 */
#include "fitter/kora/retime/kora_rtm_wire.h"

#include <gtest/gtest.h>

#include "tests/fitter/kora/retime/retiming.h"

namespace {

constexpr int ROW = 5, START = 2, END = 62;

// A register somewhere on a long straight wire between two others.
class Wire : public testing::Test {
protected:
    Wire() {
        d.set_grid(70, 12);
        start = put(d.reg("start", d.input("x"), {clk}), START);
    }
    CDB_ATOM_NODE* put(CDB_ATOM_NODE* atom, int x, int y = ROW) {
        d.place(atom, float(x), float(y));
        return atom;
    }
    void add_register(int x, ATOM_SIGNAL enable = {}) {
        ff = put(d.reg("ff", start, {clk, enable}), x);
        add_load(END);
    }
    void add_load(int x, int y = ROW) {
        // The atom count grows with each load, which keeps the names unique.
        const std::string name = "load" + std::to_string(d.atom_count());
        d.output(name + "_y", put(d.reg(name, ff, {clk}), x, y));
    }
    // Where the register ends up.
    int slide(KORA_STRATEGY_TYPE stage = KORA_POST_APL_BLE) {
        r.emplace(d, stage);
        const int slack = r->worst_slack();
        KORA_RTM_WIRE(r->context).MoveFlopLocation(*r->registry.GetFlop(ff));
        EXPECT_GE(r->worst_slack(), slack);
        EXPECT_EQ(r->find_fault(), "");
        // Drops the fraction, so a test for an exact position has to read get_x() itself.
        return int(ff->get_x());
    }
    int slides() { return r->context.counters.forward_along_wire + r->context.counters.backward_along_wire; }

    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 300);
    CDB_ATOM_NODE *start, *ff = nullptr;
    std::optional<RETIMING_MOVES> r;
};

TEST_F(Wire, ARegisterSlidesForwardByWhatItsInputHasToSpare) {
    add_register(22);
    // The register is 20 columns from the start and 40 from the end. It moves by about that
    // difference, past the midpoint at 32, rather than to the centre.
    EXPECT_NEAR(slide(), 40, 3);
    EXPECT_EQ(r->context.counters.forward_along_wire, 1);
}

TEST_F(Wire, ARegisterSlidesBackward) {
    add_register(42);
    EXPECT_NEAR(slide(), 24, 3);
    EXPECT_EQ(r->context.counters.backward_along_wire, 1);
}

TEST_F(Wire, AShortSlideIsNotWorthIt) {
    add_register(29);
    EXPECT_EQ(slide(), 29);
    EXPECT_EQ(slides(), 0);
}

TEST_F(Wire, ASlideThatLosesTimeIsUndoneExactly) {
    add_register(22);
    add_load(START);  // has time to spare only while the register is near
    // Puts a table next to the start in front of the second load, so that this path gets worse as
    // the register moves away.
    d.connect(GetLoads(GetRegOut(ff))[1]->get_my_node(), DB_DATAIN,
              put(add_logic(d, "back", ff, 1).atom(), START));
    d.place(ff, 22.25, ROW);
    slide();
    // The attempt is counted even though it is taken back.
    EXPECT_EQ(slides(), 1);
    EXPECT_EQ(ff->get_x(), 22.25);
}

TEST_F(Wire, CriticalLoadsThatLieApartKeepItWhereItIs) {
    add_register(22);
    // Two columns and one row between the critical loads are enough to prevent the slide.
    add_load(END - 2, ROW + 1);
    EXPECT_EQ(slide(), 22);
}

TEST_F(Wire, ManyOtherLoadsKeepTheRegisterAndTheCriticalOneGetsACopy) {
    add_register(22);
    for (int i = 0; i < 101; ++i) add_load(20);
    EXPECT_EQ(slide(), 22);
    ASSERT_EQ(r->atoms_named("ff~").size(), 1u);
    // The copy lands where the register itself goes when it has no other loads.
    EXPECT_NEAR(r->atoms_named("ff~")[0]->get_x(), 40, 3);
}

TEST_F(Wire, EarlyOnARegisterWithAnEnableStays) {
    add_register(22, d.input("enable"));
    EXPECT_EQ(slide(), 22);
}

TEST_F(Wire, ARegisterStaysInItsRegion) {
    add_register(22);
    // The slide would end near column 40. It is dropped altogether, not cut short at the edge of
    // the region.
    d.confine({ff}, 20, 1, 30, 10);
    EXPECT_EQ(slide(), 22);
}

TEST_F(Wire, ARegisterInALabStays) {
    add_register(22);
    slide(KORA_POST_QUENCH);
    EXPECT_EQ(slides(), 0);
}

}  // namespace
