// Records, their ranking, and the moves that are found for them.
#include <gmock/gmock.h>

#include <sstream>

#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/retime/retiming.h"

namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Checks which registers get a record, how the records are ranked, and which moves of a register
// across a neighbouring table are offered. Most tests build a small netlist, hand it to
// RETIMING_MOVES, which holds the context, registry, ranking and history, and read the result by
// walking the ranking or by asking a KORA_RTM_QUEUE for pairs. A walk runs the ranking to its end,
// so refresh() has to come before the next one. The last tests replay many moves and compare the
// ranking that is kept up to date with one computed anew.
const ATOM_SIGNAL OPEN, HIGH = ATOM_SIGNAL::vcc(), LOW = ATOM_SIGNAL::gnd();

TEST(Records, AreMadeOnlyForRegistersThatMayMove) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    // Gives the register a load, so that a missing fanout cannot be why it gets no record. Only
    // the row named unused goes without one.
    const auto used = [&](const std::string& name, ATOM_SIGNAL data, const ATOM_CONTROLS& controls) {
        CDB_ATOM_NODE* ff = d.reg(name, data, controls);
        d.output(name + "_out", ff);
        return ff;
    };
    CDB_ATOM_NODE* divider = d.reg("divider", x, {clk});
    CDB_ATOM_NODE* fixed = used("fixed", x, {clk});
    fixed->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    d.enter("box");
    CDB_ATOM_NODE* boxed = d.reg("boxed", x, {clk});
    d.leave();
    d.output("z", boxed);
    // Controls are listed as clock, enable, clear, synchronous clear, synchronous load and load
    // data. Thus always_loads may move although its data input is open, because the constant load
    // takes x, whereas nothing_to_load has a load signal but no data for it.
    const std::pair<CDB_ATOM_NODE*, bool> rows[] = {
        {used("idle_controls", x, {clk, HIGH, LOW, LOW, LOW}), true},
        {used("always_loads", OPEN, {clk, OPEN, OPEN, OPEN, HIGH, x}), true},
        {used("no_data", OPEN, {clk}), false},
        {used("constant_data", HIGH, {clk}), false},
        {used("never_enabled", x, {clk, LOW}), false},
        {used("always_cleared", x, {clk, OPEN, HIGH}), false},
        {used("always_cleared_at_the_edge", x, {clk, OPEN, OPEN, HIGH}), false},
        {used("nothing_to_load", x, {clk, OPEN, OPEN, OPEN, x}), false},
        {used("no_clock", x, {LOW}), false},
        {used("samples_the_clock", clk, {clk}), false},
        {d.reg("unused", x, {clk}), false},
        {fixed, false},
        {boxed, false},
    };
    d.output("y", d.reg("divided", x, {divider}));
    RETIMING_MOVES r(d);
    for (const auto& [ff, may_move] : rows)
        EXPECT_EQ(r.registry.GetFlop(ff) != nullptr, may_move) << ff->get_string_hpath();
}

// The enable has three tables in front of it and the data none. With nothing behind the register
// the input side is the worse one, and the enable is its critical pin. With eight tables behind,
// the output side is worse and the pin stays DATA, although the enable is still the slower input.
TEST(Records, CountControlsOnlyWhenTheInputSideIsTheCriticalOne) {
    for (const int depth_behind : {0, 8}) {
        ATOM_DESIGN d;
        const ATOM_SIGNAL clk = d.clock("clk", 1000), start = d.reg("start", d.input("x"), {clk});
        CDB_ATOM_NODE* ff = d.reg("ff", start, {clk, add_logic(d, "enable", start, 3)});
        d.output("y", d.reg("end", add_logic(d, "behind", ff, depth_behind), {clk}));
        RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
        const KORA_RTM_FLOP* flop = r.registry.GetFlop(ff);
        EXPECT_EQ(flop->m_crit_pin, depth_behind == 0 ? ENABLE : DATA);
        EXPECT_EQ(flop->in_margin(), r.context.GetMargin(flop->GetCriticalInput()));
        EXPECT_EQ(flop->out_margin(), r.context.GetMargin(flop->m_q));
        // A record that has not been through the cost computation prints a placeholder instead of
        // numbers.
        EXPECT_EQ(KORA_RTM_FLOP(ff).CostStr(), "[NA]");
    }
}

// Uses the ranking up, as Next() is called until it returns null. With costs the names also carry
// the cost text, so a comparison notices a stale cost even where the order is right.
std::vector<std::string> walk(KORA_RTM_RANKING& ranking, bool with_costs = false) {
    std::vector<std::string> names;
    while (const KORA_RTM_FLOP* flop = ranking.Next())
        names.push_back(flop->m_atom->get_string_hpath() + (with_costs ? flop->CostStr() : ""));
    return names;
}

// Registers between rows of tables of given lengths. Those at the ends of the rows may not move.
class Rows : public testing::Test {
protected:
    // Chains a fixed register, the tables before, the movable register, the tables behind and
    // another fixed register. Tables are numbered from the start of each chain: with six before,
    // the one next to the register is _a5, and the first one behind is _b0.
    CDB_ATOM_NODE* add_row(const std::string& name, int before, int behind) {
        CDB_ATOM_NODE* ff = d.reg(name, add_logic(d, name + "_a", fixed(name + "_start", x), before), {clk});
        d.output(name + "_y", fixed(name + "_end", add_logic(d, name + "_b", ff, behind)));
        return ff;
    }
    // A register with this physical implementation gets no record, so only the middle of a row can
    // be ranked. It takes the clock that clk holds at the time of the call.
    CDB_ATOM_NODE* fixed(const std::string& name, ATOM_SIGNAL data) {
        CDB_ATOM_NODE* ff = d.reg(name, data, {clk});
        ff->set_phys_impl(DEV_PHYS_IMPL_TEPA);
        return ff;
    }
    // Each move on offer, as its direction and cell.
    std::vector<std::string> get_moves(RETIMING_MOVES& r) {
        r.refresh();
        // The queue is new on each call while the history belongs to r, so what one call offers
        // differs from the last only through the history or the netlist.
        KORA_RTM_QUEUE queue(r.context, r.registry, r.history);
        std::vector<std::string> moves;
        // Pairs come in batches, and an empty batch means that the ranking has nothing more to
        // offer.
        for (auto pairs = queue.RefreshFlops(r.ranking); !pairs.empty();
             pairs = queue.RefreshFlops(r.ranking)) {
            for (const RTM_PAIR& pair : pairs)
                moves.push_back((pair.forward ? "forward " : "backward ") + pair.lut()->get_string_hpath());
        }
        return moves;
    }

    // The design must be declared first, as clk and x are made from it. clk is not const: a test
    // may assign another clock, which then applies to the rows added later.
    ATOM_DESIGN d;
    ATOM_SIGNAL clk = d.clock("clk", 100000), x = d.input("x");
};

TEST_F(Rows, TheMostCriticalComeFirstThenTheMostUneven) {
    add_row("less_critical", 4, 0);
    add_row("even", 6, 6);
    add_row("less_uneven", 3, 6);
    add_row("twin", 6, 1);
    add_row("younger_twin", 1, 6);
    RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
    // The deeper side decides first: 6 for the twins and less_uneven, 4 for less_critical. Among
    // equals the difference counts, 5 for the twins against 3, and then the order of creation. The
    // row even is as critical but has nothing to gain, so it is left out.
    EXPECT_THAT(walk(r.ranking),
                ElementsAre("top|twin", "top|younger_twin", "top|less_uneven", "top|less_critical"));

    // The narrow range drops less_critical, whose worst side is two tables shorter, and keeps the
    // three registers with a side of six.
    r.context.settings.crit_range = 1;
    r.refresh();
    EXPECT_EQ(walk(r.ranking).size(), 3u);
    r.ranking.SetQueueSize(2);
    r.refresh();
    EXPECT_EQ(walk(r.ranking).size(), 2u);
}

TEST_F(Rows, MovesGoTowardsTheCriticalSideWhereOnlyRegistersStandInTheWay) {
    add_row("ahead", 1, 7);
    add_row("back", 6, 1);
    CDB_ATOM_NODE* shared = add_row("other_load", 5, 1);
    // The table in front now has a second load, which would see its value a cycle early if the
    // register moved back over it.
    d.output("tap", GetItermSource(GetDataIn(shared)));
    CDB_ATOM_NODE* twice = add_row("two_pins", 5, 1);
    // The same table now drives both the data and the enable of the register, so it does not feed
    // the data alone.
    d.connect(twice, DB_ENA, GetItermSource(GetDataIn(twice)));
    // The first table behind gets a second input straight from a pin. A forward move needs a
    // register on every input of the table.
    d.connect(GetLoads(GetRegOut(add_row("other_input", 1, 5)))[0]->get_my_node(), DB_DATAB, x);
    RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
    EXPECT_THAT(get_moves(r), ElementsAre("forward top|ahead_b0", "backward top|back_a5"));
}

TEST_F(Rows, MovesBackAddRegistersOnlyWhereAPathIsLateOrNearlyTheWorst) {
    const auto add_wide_row = [&](const std::string& name) {
        CDB_ATOM_NODE* last_table = GetItermSource(GetDataIn(add_row(name, 5, 1)))->get_my_node();
        // With a second input on the last table, a move back has to replace one register by two.
        d.connect(last_table, DB_DATAB, fixed(name + "_side", x));
    };
    add_row("worst", 9, 1);
    add_wide_row("in_time");
    // The row has the depth and period of in_time but is the worst one on its own clock, which is
    // why it is offered and in_time is not.
    clk = d.clock("met", 100000);
    add_wide_row("nearly_worst");
    // Paths of this clock are late, so the wide row is offered although a row of nine tables on
    // the same clock is worse.
    clk = d.clock("missed", 100);
    add_row("later", 9, 1);
    add_wide_row("late");
    RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
    EXPECT_THAT(get_moves(r), UnorderedElementsAre("backward top|worst_a8", "backward top|nearly_worst_a4",
                                                   "backward top|later_a8", "backward top|late_a4"));
}

TEST_F(Rows, AMoveIsOfferedAgainOnlyWhenMoreIsToBeGained) {
    CDB_ATOM_NODE* ff = add_row("row", 1, 7);
    RETIMING_MOVES r(d, KORA_PRE_APL_BLE);
    const RTM_PAIR pair = KORA_RTM_QUEUE(r.context, r.registry, r.history).RefreshFlops(r.ranking).at(0);
    EXPECT_EQ(pair.flop->m_atom, ff);
    // Stores an earlier attempt at the same move, described relative to the present numbers, and
    // tells whether the move is still offered. Margin counts first: if it was larger by 1 then,
    // the path is worse now and the move returns even with an imbalance 500 smaller. At equal
    // margin, the imbalance must have grown.
    const auto is_offered_after = [&](int margin_was_larger_by, int imbalance_was_smaller_by) {
        r.history.SetRetimeLUTInfo({pair.lut_out, pair.flop, pair.margin + margin_was_larger_by,
                                    pair.imbalance - imbalance_was_smaller_by, true});
        return !get_moves(r).empty();
    };
    EXPECT_FALSE(is_offered_after(0, 0));
    EXPECT_FALSE(is_offered_after(0, -1));
    EXPECT_FALSE(is_offered_after(-1, 500));
    EXPECT_TRUE(is_offered_after(0, 1));
    EXPECT_TRUE(is_offered_after(1, -500));

    // A recorded failure blocks the move whatever the numbers say. Marking the table as retimed
    // brings it back, and clearing the mark withdraws it again.
    r.history.SetFailedMove(pair.lut(), true);
    EXPECT_THAT(get_moves(r), ElementsAre());
    r.history.SetRetimedLUT(pair.lut(), true);
    EXPECT_THAT(get_moves(r), ElementsAre("forward top|row_b0"));
    r.history.SetRetimedLUT(pair.lut(), false);
    EXPECT_THAT(get_moves(r), ElementsAre());
}

TEST(History, IsListedWithATable) {
    ATOM_DESIGN d;
    CDB_ATOM_NODE* lut = d.lut("f", "A", {d.input("x")});
    KORA_RTM_HISTORY history(d.utility());
    const auto list = [lut] {
        std::ostringstream text;
        AMM_ATOM_MOD_MANAGER::get(false)->dump(text, lut);
        return text.str();
    };
    history.SetRetimeLUTInfo({GetCombOut(lut), nullptr, -200, 300, true});
    EXPECT_EQ(list(),
              "Retimed LUT Status : NA\n"
              "Forward Retime Failure Info : { -200, 300, 1 }\n\n"
              "Backward Retime Failure Info : NA\n");
    history.SetRetimedLUT(lut, true);
    // The last value is the direction, so this entry lands under Backward, and the forward one is
    // gone from the listing.
    history.SetRetimeLUTInfo({GetCombOut(lut), nullptr, 50, 7, false});
    EXPECT_EQ(list(),
              "Retimed LUT Status : 1\n"
              "Forward Retime Failure Info : NA\n"
              "Backward Retime Failure Info : { 50, 7, 0 }\n\n");
    history.SetFailedMove(lut, false);
    EXPECT_EQ(list(),
              "Retimed LUT Status : 1\n"
              "Forward Retime Failure Info : NA\n"
              "Backward Retime Failure Info : Move Failed!\n\n");
}

TEST_F(Rows, TheQueueHasAShareOfTheRegistersButNotFewerThanAPassMayWaste) {
    add_row("row", 1, 1);
    RETIMING_STAGE r(d, KORA_PRE_APL_BLE);
    KORA_RTM_SETTINGS& settings = r.context.settings;
    // The share is a twentieth: 500 of 10000. For 1000 that would be 50, so the lower bound of 250
    // applies, but the size does not exceed the number of registers, as 100 and 0 show.
    for (const auto& [flops, size] : {std::pair{10000, 500}, {1000, 250}, {100, 100}, {0, 0}})
        EXPECT_EQ(KORA_RTM_QUEUE::GetQueueSize(settings, flops), unsigned(size));
    settings.max_queue_size = 300;
    EXPECT_EQ(KORA_RTM_QUEUE::GetQueueSize(settings, 10000), 300u);
    // Without the lower bound only the share is left, and a twentieth of 10 rounds down to 0.
    settings.max_non_crit_accepts = 0;
    EXPECT_EQ(KORA_RTM_QUEUE::GetQueueSize(settings, 10), 0u);
}

// Computes the expected ranking with a registry of its own, so nothing kept between moves can leak
// into it. The sort is not stable, so the comparison itself must tell registers of equal cost
// apart for both lists to agree. Even registers are dropped because the ranking does not hold them
// either.
std::vector<std::string> rank_from_scratch(KORA_RTM_CONTEXT& context) {
    KORA_RTM_REGISTRY registry(context);
    registry.CollectFlops();
    std::vector<KORA_RTM_FLOP*> flops = registry.GetFlops();
    for (KORA_RTM_FLOP* flop : flops) flop->ComputeCostInt(context.wns, true);
    std::ranges::sort(flops, KORA_RTM_FLOP_PTR_LT());
    std::vector<std::string> names;
    for (const KORA_RTM_FLOP* flop : flops) {
        if (context.IsUneven(flop->imbalance()))
            names.push_back(flop->m_atom->get_string_hpath() + flop->CostStr());
    }
    return names;
}

class KeptRanking : public testing::TestWithParam<std::tuple<KORA_STRATEGY_TYPE, const char*>> {};

TEST_P(KeptRanking, EqualsOneMadeAnewAfterEveryMove) {
    const auto [stage, full_updates] = GetParam();
    set({{"kora_use_tdc_taint", full_updates}, {"kora_disable_incr_timing_for_taint", full_updates}});
    ATOM_DESIGN d;
    make_atom_sample(d, 500, 6);  // in its LABs, moves push other cells aside
    // Registers between two clocks.
    const ATOM_SIGNAL one = d.clock("one", 700), two = d.clock("two", 700);
    ATOM_SIGNAL signal = d.input("crossing");
    for (int i = 0; i < 8; ++i) {
        const std::string name = "crossing" + std::to_string(i);
        // The depths run 0, 5, 3, 1, 6, 4, 2, 0 and the clock changes after every second register,
        // so there are uneven registers both within a clock and at the crossings.
        signal = d.reg(name, add_logic(d, name + "_", signal, i * 5 % 7), {i % 4 < 2 ? one : two});
    }
    d.output("crossed", signal);
    RETIMING_MOVES r(d, stage);
    KORA_RTM_QUEUE queue(r.context, r.registry, r.history);

    while (r.context.counters.moves_succeeded < 40) {
        r.context.wns.Update();  // as a pass does: a refused move may leave timing to be brought up to date
        const std::vector<RTM_PAIR> pairs = queue.RefreshFlops(r.ranking);
        if (pairs.empty()) break;
        // A refused move goes straight to the next batch. Only the first pair of a batch is tried,
        // as a move that succeeds changes what the others were based on.
        if (!KORA_RTM_MOVE(r.context, r.registry, r.history, pairs[0]).Try()) continue;
        r.refresh();
        ASSERT_EQ(walk(r.ranking, true), rank_from_scratch(r.context));
        // The walk above has used the ranking up, so it is filled again for the queue.
        r.refresh();
    }
    // Guards against a run that passes because hardly any move was made.
    EXPECT_GT(r.context.counters.fmax_improving_moves, 3u);
}

INSTANTIATE_TEST_SUITE_P(, KeptRanking,
                         testing::Combine(testing::Values(KORA_POST_APL_BLE, KORA_POST_QUENCH),
                                          testing::Values("off", "on")));

}  // namespace
