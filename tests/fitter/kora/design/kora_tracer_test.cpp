/*
 * Builds small netlists, opens a session on them and checks which nodes its timing lists and in
 * what order. One test compares the list with the inputs of each table, one asks for it right
 * after a long run of edits, and one uses very deep and circular logic. Each test finishes its
 * design and calls begin_stage before it opens the session.
 */
#include "fitter/kora/design/kora_tracer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>

#include "host/common/cfg.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"

namespace {

// From the registers towards the end points, so that an edit's effect is known when later drivers are tried.
TEST(KORA_TRACER_TEST, lists_critical_drivers_from_start_to_end) {
    ATOM_DESIGN design;
    make_atom_sample(design, 1000, 3);
    design.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);
    // One map serves both the listing and the checks below, so that they judge by the same
    // margins.
    const KORA_TDB_API::WNS_MAP map = session.timing()->get_wns_map();
    // A limit of 0 stands for no limit, while 300 keeps out the nodes with a larger margin.
    for (const int limit : {0, 300}) {
        std::vector<TDB_NODE*> nodes;
        session.timing()->get_post_dfs_nodes(nodes, limit, &map);
        std::map<TDB_NODE*, size_t> order;
        for (TDB_NODE* node : nodes) {
            ASSERT_TRUE(node->get_oterm());
            // The size is read before the insertion, so positions count 0, 1, 2 and so on. A node
            // that is there already makes emplace return false.
            ASSERT_TRUE(order.emplace(node, order.size()).second) << "listed twice";
            const int margin = session.timing()->get_node_min_margin(node, map, true);
            ASSERT_LE(margin, limit > 0 ? limit : INT_MAX);
        }
        // What drives a table comes before it, unless its way there was cut off.
        for (TDB_NODE* node : nodes) {
            CDB_ATOM_NODE* atom = node->get_oterm()->get_my_node();
            // Only tables are held to the order: a register can feed itself through logic, and
            // then no order would suit both sides.
            if (!atom->is_lcell_comb()) continue;
            for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
                if (limit > 0 && session.timing()->get_min_margin(iterm, map) > limit) continue;
                TDB_NODE* source = session.timing()->get_iterm_source_tdb_node(iterm);
                // A source that is not in the list has no position to compare and passes.
                const auto found = order.find(source);
                ASSERT_TRUE(found == order.end() || found->second < order[node]);
            }
        }
        // The ranges do not overlap, more than 700 nodes without a limit and fewer than 400 with
        // one, so a limit without effect would fail here.
        EXPECT_GT(nodes.size(), limit == 0 ? 700u : 10u);
        EXPECT_LT(nodes.size(), limit == 0 ? 1500u : 400u);
    }
}

// Edits that are still queued make nodes when the end points are asked for.
TEST(KORA_TRACER_TEST, walks_a_graph_that_grows_at_the_start) {
    // Set before the session opens, and put back only after the inner block has destroyed it.
    cfg_set_value("kora_use_tdc_taint", "on");
    {
        ATOM_DESIGN design;
        const ATOM_CONTROLS controls = {design.clock("clk", 1000)};
        CDB_ATOM_NODE* first = design.reg("first", design.input("in"), controls);
        CDB_ATOM_NODE* last = design.reg("last", first, controls);
        design.output("out", last);
        design.begin_stage(KORA_POST_APL_BLE);
        KORA_SESSION session(KORA_POST_APL_BLE);
        // Each pass copies the newest register and hands the copy the data input of "last", so at
        // the end "first" is the copy that drives it. Nothing asks for timing inside the loop,
        // which would work off the queue early.
        for (int i = 0; i < 1000; ++i) {
            first = session.amu()
                        ->dup_oterm(first->get_own_oterm(), {last->get_input_term_by_type(DB_DATAIN)})
                        ->get_my_node();
        }
        std::vector<TDB_NODE*> nodes;
        session.timing()->get_post_dfs_nodes(nodes, 0, nullptr);
        EXPECT_TRUE(std::count(nodes.begin(), nodes.end(),
                               session.timing()->get_tdb_node_from_oterm(first->get_own_oterm())));
    }
    cfg_set_value("kora_use_tdc_taint", "");
}

TEST(KORA_TRACER_TEST, logic_may_be_deep_or_run_in_a_circle) {
    constexpr int DEPTH = 60'000;  // more than the program's stack could take
    ATOM_DESIGN design;
    const ATOM_CONTROLS controls = {design.clock("clk", 1000)};
    CDB_ATOM_NODE* first = design.reg("first", design.input("in"), controls);
    CDB_ATOM_NODE* deep = first;
    // Each inverter takes the one before it, so the path to "deep_end" crosses exactly DEPTH
    // tables.
    for (int i = 0; i < DEPTH; ++i) deep = design.lut("deep" + std::to_string(i), "!A", {deep});
    design.output("out", design.reg("deep_end", deep, controls));
    CDB_ATOM_NODE* left = design.lut("left", "A & B", {first});
    CDB_ATOM_NODE* right = design.lut("right", "!A", {left});
    // "left" has to exist before "right" can read it, so the circle is closed afterwards through
    // the second input.
    design.connect(left, DB_DATAB, right);
    design.output("circle_out", design.reg("circle_end", right, controls));
    design.begin_stage(KORA_POST_APL_BLE);
    KORA_SESSION session(KORA_POST_APL_BLE);

    DEBUG_LINES lines;
    // The circle counts as depth 2, since "left" and "right" are each counted once however often
    // the path could go round.
    session.timing()->show_endpoint_depth_histogram();
    EXPECT_THAT(lines.take(), testing::ElementsAre("Endpoint Depth Histogram", "------------------------",
                                                   "DEPTH: 60000  CNT: 1    ", "DEPTH: 2      CNT: 1    ",
                                                   "DEPTH: 0      CNT: 2    "));  // the two output pins

    std::vector<TDB_NODE*> nodes;
    session.timing()->get_post_dfs_nodes(nodes, 0, nullptr);
    // At least the inverters and the two tables of the circle; registers and pins may add to that.
    EXPECT_GE(nodes.size(), DEPTH + 2u);
    std::vector<CDB_ATOM_NODE*> registers, cells;
    session.timing()->get_dfs_nodes_acorss_flop(registers, true);
    session.timing()->get_dfs_nodes_acorss_flop(cells, false);
    // With true only registers are listed: "first", "deep_end" and "circle_end". With false the
    // tables join them, 60000 inverters and the two of the circle, which makes DEPTH + 5.
    EXPECT_EQ(registers.size(), 3u);
    EXPECT_EQ(registers[0], first);
    EXPECT_EQ(cells.size(), DEPTH + 5u);
}

}  // namespace
