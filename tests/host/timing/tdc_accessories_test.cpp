/*
 * Checks the reports, clock questions, node constraints and register skews that hang on the global
 * timing accessories. Many of the tests use one design that misses its clock in front of register
 * b and has time to spare behind it, so that the expected figures follow from one sum of delays.
 * The accessories exist from start() until the design is destroyed, and a collector takes the
 * posted messages while it is in scope.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/common/msg.h"
#include "host/timing/rtm.h"
#include "tests/host/timing/timing_design.h"

namespace {

// Collects what is posted.
class MESSAGES {
public:
    std::vector<MSG_SINK::ENTRY> all;
    MESSAGES() {
        // The sink holds a pointer to this object, so the destructor has to take it out again.
        MSG_SINK::set([this](const MSG_SINK::ENTRY& entry) { all.push_back(entry); });
    }
    ~MESSAGES() { MSG_SINK::set(nullptr); }
};

// Five tables in a row before the register b, none behind it.
struct UNBALANCED : TIMING_DESIGN {
    CDB_ATOM_OTERM* clk = clock("clk", 2000);
    CDB_ATOM_NODE* a = reg("a", nullptr, clk);
    CDB_ATOM_NODE* b = nullptr;
    CDB_ATOM_NODE* c = nullptr;

    UNBALANCED() {
        CDB_ATOM_OTERM* last = out(a);
        for (int i = 0; i < 5; ++i) last = out(lut("f" + std::to_string(i), {last}));
        b = reg("b", last, clk);
        c = reg("c", out(b), clk);
    }
    // Paths run in a single clock pair here, so the first entry is the worst. The map must not be
    // empty.
    int worst_slack() { return incr().get_wns_map().begin()->second.slack; }
    // A skew is kept as the delay of the edge from the clock pin to the keeper.
    int skew(CDB_ATOM_NODE* atom) { return (*node(input(atom, DB_CLOCK))->begin_fanout())->get_max_delay(); }
};
// 2000 - 3455 = -1455: 120 out of a, five times 645 for a connection and a table, 60 to b and 50
// into it.
constexpr int WORST_SLACK = 2000 - (120 + 5 * (400 + 245) + 60 + 50);

TEST(TDC_ACCESSORIES, reports) {
    UNBALANCED d;
    d.clock("idle", 500);
    d.start();
    MESSAGES messages;
    TDC_ACCESSORIES& accessories = *tdc_get_accessories();
    accessories.report_fmax("After", true);
    ASSERT_EQ(messages.all.size(), 2u);
    // The fmax is 1000000 / 3455 = 289.44 MHz. A clock without paths is rated by its period:
    // 1000000 / 500 = 2000 MHz.
    EXPECT_EQ(messages.all[0].text, "After: clock clk: fmax 289.44 MHz, period 2000 ps, worst slack " +
                                        std::to_string(WORST_SLACK) + " ps");
    EXPECT_EQ(messages.all[1].text,
              "After: clock idle: fmax 2000.00 MHz, period 500 ps, worst slack no path");

    messages.all.clear();
    accessories.run_tcl_command("report_timing -npaths 10");
    ASSERT_EQ(messages.all.size(), 1u);
    const std::vector<MSG_SINK::ENTRY>& path = messages.all[0].sub_messages;
    // One node for a|q, two for each of the five tables, one for b|d. The last arrival is 120 +
    // 3225 + 60 = 3405, without the 50 that b needs.
    ASSERT_EQ(path.size(), 12u);
    EXPECT_EQ(path.front().text, "a|q: delay 0 ps, arrival 120 ps");
    EXPECT_EQ(path[1].text, "f0|dataa: delay 400 ps, arrival 520 ps");
    EXPECT_EQ(path.back().text, "b|d: delay 60 ps, arrival 3405 ps");

    messages.all.clear();
    accessories.run_tcl_command("exit");
    ASSERT_EQ(messages.all.size(), 1u);
    EXPECT_EQ(messages.all[0].type, MSG_POST_WARNING);
}

TEST(TDC_ACCESSORIES, clock_subdomains) {
    UNBALANCED d;
    CDB_ATOM_NODE* inverted = d.reg("inverted", nullptr, d.clk);
    d.input(inverted, DB_CLOCK)->set_inverted(true);
    d.start();
    const TDC_ACCESSORIES& accessories = *tdc_get_accessories();
    EXPECT_TRUE(accessories.is_same_clock_subdomain(d.out(d.a), d.out(d.b)));
    EXPECT_FALSE(accessories.is_same_clock_subdomain(d.out(d.a), d.out(inverted)));
    EXPECT_FALSE(accessories.is_same_clock_subdomain(d.out(d.a), d.clk));
}

TEST(TDC_ACCESSORIES, node_constraints) {
    UNBALANCED d;
    d.start();
    TDB_NODE* node = d.node(d.out(d.a));
    EXPECT_FALSE(d.incr().node_has_max_skew(node));
    EXPECT_TRUE(d.incr().node_may_change(node));
    // The first flag sets the maximum skew, the second whether the node may change.
    tdc_get_accessories()->set_node_constraint(node, true, false);
    EXPECT_TRUE(d.incr().node_has_max_skew(node));
    EXPECT_FALSE(d.incr().node_may_change(node));
}

TEST(RTM_UTILITY, skews_balance_a_register) {
    UNBALANCED d;
    d.start();
    RTM_UTILITY& utility = *tdc_get_accessories()->get_rtm_utility();
    utility.prepare();
    utility.compute_skews();
    utility.finish(true, 0);
    tdc_get_accessories()->discard_rtm_utility();
    EXPECT_EQ(tdc_get_accessories()->get_rtm_utility(), nullptr);
    // Only b has paths on both sides; c's input has 1430 ps to give, and half a period is the limit.
    EXPECT_EQ(d.skew(d.a), 0);
    EXPECT_EQ(d.skew(d.c), 0);
    // An even split would be (1430 + 1455) / 2, about 1442, which is over the limit. With 1000, b
    // ends at -455 and c at 430.
    EXPECT_EQ(d.skew(d.b), 1000);
    EXPECT_EQ(d.worst_slack(), WORST_SLACK + 1000);
}

TEST(RTM_UTILITY, a_design_that_meets_its_clock_gets_no_skews) {
    TIMING_DESIGN d;
    CDB_ATOM_OTERM* clk = d.clock("clk", 2000);
    CDB_ATOM_NODE* b = d.reg("b", d.out(d.lut("f", {d.out(d.reg("a", nullptr, clk))})), clk);
    d.reg("c", d.out(b), clk);
    d.start();
    // The slack is 2000 - 875 = 1125 at b and 1430 behind it. A skew could even them out, but
    // nothing fails, so nothing moves.
    const int slack = d.slack(d.input(b, DB_DATAIN));
    tdc_get_accessories()->get_rtm_utility()->compute_skews();
    EXPECT_EQ(d.slack(d.input(b, DB_DATAIN)), slack);
}

TEST(RTM_UTILITY, registers_that_may_not_move) {
    UNBALANCED d;
    d.b->set_phys_impl(DEV_PHYS_IMPL_TEPA);
    d.start();
    tdc_get_accessories()->get_rtm_utility()->compute_skews();
    EXPECT_EQ(d.skew(d.b), 0);
    EXPECT_EQ(d.worst_slack(), WORST_SLACK);
}

TEST(RTM_GENERIC_DATABASE, written_record_is_a_copy) {
    EXPECT_EQ(rtm_get_generic_rtm_db(), nullptr);
    {
        RTM_GENERIC_DATABASE db;
        db.c_cycle_counts["clk"] = 3;
        // db is gone after this block, so what is read below has to be a copy.
        rtm_write_to_generic_rtm_db(&db);
    }
    RTM_GENERIC_DATABASE* record = rtm_get_generic_rtm_db();
    record->c_cycle_counts["clk"] = 4;
    // Here the record is written onto itself, which must keep the 4.
    rtm_write_to_generic_rtm_db(record);
    EXPECT_EQ(rtm_get_generic_rtm_db()->c_cycle_counts["clk"], 4);
}

}  // namespace
