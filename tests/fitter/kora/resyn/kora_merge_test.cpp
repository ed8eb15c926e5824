/*
 * Tests the merging of a table into the one table that it drives. On success merge() gives a new
 * table that stands in for both; when the two cannot be joined it gives null and must leave the
 * netlist as it was. Random cones are merged pin by pin and compared by value for every input,
 * while small circuits show the ports, the undoing by a trial and the reasons to refuse.
 */
#include "fitter/kora/h/kora_merge.h"

#include "fitter/kora/h/kora_trial.h"
#include "tests/fitter/kora/resyn/random_cones.h"
#include "tests/fitter/kora/support/kora_snapshot.h"

namespace {

class RANDOM_MERGES : public RANDOM_CONES {
protected:
    RANDOM_MERGES() : RANDOM_CONES(1, 10) {}
};

TEST_F(RANDOM_MERGES, keep_the_function) {
    std::vector<CDB_ATOM_NODE*> roots;
    while (roots.size() < 1000) roots.push_back(add_cone(2, /*shares_tables=*/true));
    begin(KORA_PRE_APL_BLE);
    const std::vector<uint64_t> before = simulate_all_inputs();
    const int luts = count_luts();
    int merges = 0;
    // root is a copy of the pointer and moves on to the merged table, because the old one is gone
    // after a merge. The remaining pins are then read from the new table.
    for (CDB_ATOM_NODE* root : roots) {
        for (int port = DB_DATAA; port <= DB_DATAF; ++port) {
            const CDB_ATOM_ITERM* iterm = input(root, DB_INPUT_PORT_TYPE(port));
            const CDB_ATOM_OTERM* source = iterm ? iterm->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
            CDB_ATOM_NODE* merged = source ? KORA_MERGE().merge(root, source->get_my_node()) : nullptr;
            if (!merged) continue;
            root = merged;
            ++merges;
        }
    }
    EXPECT_GT(merges, 1000);
    // Two tables go and one comes, so each merge saves exactly one.
    EXPECT_EQ(count_luts(), luts - merges);
    EXPECT_TRUE(simulate_all_inputs() == before);
    EXPECT_TRUE(timing()->check_slack());
}

class KORA_MERGE_TEST : public TRICK_FIXTURE {
protected:
    KORA_MERGE_TEST() {
        for (int i = 0; i < 7; ++i) x.push_back(launch("x" + std::to_string(i), 2 + i, 5));
    }
    CDB_ATOM_NODE* lut(const char* equation, const ATOM_BUS& inputs) {
        return near(d.lut("f" + std::to_string(d.atom_count()), equation, inputs));
    }

    ATOM_BUS x;
};

TEST_F(KORA_MERGE_TEST, six_signals_fit_and_keep_their_ports_and_undo_brings_both_tables_back) {
    // inner reads four signals and outer three besides it; x[0] is in both, which makes six.
    CDB_ATOM_NODE* inner = lut("A & B & C & D", {x[0], x[1], x[2], x[3]});
    CDB_ATOM_NODE* outer = lut("(A & B) | (C & !D)", {x[4], inner, x[5], x[0]});
    CDB_ATOM_NODE* ff = latch("y", outer);
    add_partition(ff);
    begin();
    input(outer, DB_DATAA)->set_boundary_port_id(3);
    const KORA_SNAPSHOT before = take_snapshot();
    {
        // No keep() follows, so the merge is undone at the closing brace. Until then the old
        // tables count as deleted, but their pointers can still be asked about.
        KORA_TRIAL trial;
        CDB_ATOM_NODE* merged = KORA_MERGE().merge(outer, inner);
        ASSERT_TRUE(merged);
        EXPECT_EQ(driver(ff, DB_DATAIN), merged);
        EXPECT_EQ(driver(merged, DB_DATAA), x[4].atom());
        EXPECT_EQ(input(merged, DB_DATAA)->get_boundary_port_id(), 3);
        EXPECT_TRUE(KORA_AMU::Get()->is_deleted_node(inner) && KORA_AMU::Get()->is_deleted_node(outer));
    }
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

TEST_F(KORA_MERGE_TEST, a_table_without_loads_is_merged_too) {
    CDB_ATOM_NODE* inner = lut("!A", {x[0]});
    CDB_ATOM_NODE* outer = lut("A & B", {inner, x[1]});
    begin();
    KORA_TRIAL trial;
    EXPECT_TRUE(KORA_MERGE().merge(outer, inner));
}

TEST_F(KORA_MERGE_TEST, refusals_change_nothing) {
    struct CASE {
        const char* why;
        CDB_ATOM_NODE* consumer;
        CDB_ATOM_NODE* driver;
    };
    std::vector<CASE> cases;
    // The driver goes last, so it sits on B after one other signal and on C after two; the
    // equation is chosen to match.
    const auto add = [&](const char* why, CDB_ATOM_NODE* inner, const ATOM_BUS& others) {
        ATOM_BUS inputs = others;
        inputs.push_back(inner);
        cases.push_back({why, lut(inputs.size() == 2 ? "A & !B" : "A | B | C", inputs), inner});
    };
    // Five signals and two more are one beyond what a table can take.
    add("seven signals", lut("A & B & C & D & E", {x[0], x[1], x[2], x[3], x[4]}), {x[5], x[6]});
    add("a register", launch("q"), {x[0]});
    add("extended", near(d.extended_lut("e", 0x1234, {x[0], x[1], x[2], x[3], x[4], x[5]})), {x[0]});
    add("the mask reads an open pin", lut("A | B", {x[0]}), {x[1]});
    for (const DB_INPUT_PORT_TYPE port : {DB_CIN, DB_DATAG}) {
        add("an input beyond the six", lut("!A", {x[0]}), {x[1]});
        // add() has just appended its case, so back() is the one to change.
        d.connect(cases.back().driver, port, port == DB_CIN ? ATOM_SIGNAL::gnd() : x[2]);
    }
    CDB_ATOM_NODE* twice = lut("!A", {x[0]});
    add("two inputs", twice, {x[1], twice});
    CDB_ATOM_NODE* shared = lut("!A", {x[0]});
    add("another load", shared, {x[1]});
    latch("other", shared);
    CDB_ATOM_NODE* foreign = lut("!A", {x[0]});
    add("another partition", foreign, {x[1]});
    add_partition(foreign);
    CDB_ATOM_NODE* confined = lut("!A", {x[0]});
    add("another region", confined, {x[1]});
    d.confine({confined}, 1, 1, 9, 9);
    cases.push_back({"not its driver", cases[0].consumer, foreign});
    begin();
    foreign->set_partition_id(1);

    // One snapshot serves all cases, so a trace left by any refusal is found at the end.
    const KORA_SNAPSHOT before = take_snapshot();
    for (const CASE& c : cases) EXPECT_FALSE(KORA_MERGE().merge(c.consumer, c.driver)) << c.why;
    EXPECT_EQ(compare_snapshots(before, take_snapshot()), "");
}

}  // namespace
