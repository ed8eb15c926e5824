// Random circuits against the simulator. RETIME_SEEDS in the environment asks for more of them.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "fitter/kora/retime/kora_rtm_pass.h"
#include "tests/fitter/kora/retime/random_circuit.h"
#include "tests/fitter/kora/retime/retiming.h"
#include "tests/fitter/kora/support/kora_snapshot.h"
#include "tests/scratch_folder.h"

namespace {

// One parameter of the suite. The name also becomes the name of the test, and the settings go to
// cfg_set_value before a circuit is built.
struct CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    KORA_STRATEGY_TYPE stage;
    std::vector<std::pair<const char*, const char*>> settings = {};
};

// The index of a row gives its range of seeds, so a row inserted in the middle gives those below
// it other circuits. One added at the end leaves the rest as they were.
const CASE CASES[] = {
    {"zandor", DEV_FAMILY_ZANDOR, KORA_POST_APL_BLE},
    {"kelvo", DEV_FAMILY_KELVO, KORA_POST_APL_BLE},
    {"teska_unplaced", DEV_FAMILY_TESKA, KORA_PRE_APL_BLE, {{"zandor_arith_physical_lutmask", "off"}}},
    {"morpa_unplaced", DEV_FAMILY_MORPA, KORA_PRE_APL_BLE},
    {"zandor_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH},
    {"kelvo_in_labs", DEV_FAMILY_KELVO, KORA_POST_QUENCH},
    {"folding_all", DEV_FAMILY_KELVO, KORA_POST_APL_BLE, {{"kora_rtm_demux_all", "on"}}},
    {"folding_all_in_labs", DEV_FAMILY_TESKA, KORA_POST_QUENCH, {{"kora_rtm_demux_all", "on"}}},
    {"legalising_at_once",
     DEV_FAMILY_MORPA,
     KORA_POST_QUENCH,
     {{"kora_rtm_defer_legal", "off"},
      {"kora_rtm_defer_bwd_legal", "off"},
      {"kora_rtm_demux_recover", "on"}}},
    {"better_places",
     DEV_FAMILY_ZANDOR,
     KORA_POST_APL_BLE,
     {{"kora_rtm_dup_bwd_flops", "on"},
      {"kora_retime_convex_hull_place_flops", "on"},
      {"kora_retime_along_wire", "on"},
      {"kora_wire_retime_distant", "1"},
      {"kora_min_fanout_flopterm_caching", "1"},
      {"kora_flop_free_threshold", "0"}}},
    {"taint_mode", DEV_FAMILY_KELVO, KORA_POST_APL_BLE, {{"kora_use_tdc_taint", "on"}}},
    {"taint_mode_in_labs", DEV_FAMILY_ZANDOR, KORA_POST_QUENCH, {{"kora_use_tdc_taint", "on"}}},
    {"dumping",
     DEV_FAMILY_TESKA,
     KORA_POST_APL_BLE,
     {{"kora_rtm_dump_verilog", "on"}, {"kora_rtm_early_reset_anno", "on"}}},
};

class RandomCircuits : public testing::TestWithParam<CASE> {
protected:
    void SetUp() override {
        for (const auto& [name, value] : GetParam().settings) cfg_set_value(name, value);
        cfg_set_value("kora_rtm_cost_check", "on");
        // Files written under relative paths, as a dump may be, land in the scratch folder.
        std::filesystem::current_path(m_folder.path());
    }

    // Each case has circuits of its own.
    static auto seeds() {
        const char* wanted = std::getenv("RETIME_SEEDS");
        // The third row has index 2, so it starts at 200000 and by default ends at 200029. More
        // than 100000 seeds would run into the next row's range. A RETIME_SEEDS that is not a
        // number counts as 0 and gives no circuits, which fails the minimum counts in the tests.
        const unsigned first = 100000 * unsigned(&find_case() - CASES);
        return std::views::iota(first, first + (wanted ? std::atoi(wanted) : 30));
    }
    // Returns the row inside CASES, since the parameter is a copy and would give no index. The
    // names are compared as pointers, not as text, which works because the copy keeps the pointer
    // of its row.
    static const CASE& find_case() { return *std::ranges::find(CASES, GetParam().name, &CASE::name); }

private:
    SCRATCH_FOLDER m_folder;
};

// Up to twelve random moves pile up in one design. After a kept move the design is compared with
// the circuit as it was before the first one, so a fault that two moves make together shows as
// well.
TEST_P(RandomCircuits, EveryMoveKeepsTheFunctionOrLeavesNoTrace) {
    int kept[2][2] = {};  // by chain or not, and direction
    for (const unsigned seed : seeds()) {
        ATOM_DESIGN d(GetParam().family);
        make_random_circuit(d, seed, /*period=*/0);
        RETIMING_MOVES r(d, GetParam().stage);
        // The seed of the circuit also picks the moves, so the seed and step in the trace are
        // enough to repeat a failure.
        std::mt19937 random(seed);
        for (int step = 0; step < 12; ++step) {
            // Collected anew at each step, because a move changes which cells have registers on
            // the side it needs.
            std::vector<std::pair<CDB_ATOM_NODE*, bool>> moves;
            for (CDB_ATOM_NODE* atom : d.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
                for (const bool forward : {false, true}) {
                    if (atom->is_lcell_comb() && r.can_try(atom, forward)) moves.emplace_back(atom, forward);
                }
            }
            // This also keeps the modulo below from dividing by zero.
            if (moves.empty()) break;
            const auto [cell, forward] = moves[random() % moves.size()];
            SCOPED_TRACE(testing::Message()
                         << "seed " << seed << ", step " << step << ", " << (forward ? "forward" : "backward")
                         << " across " << cell->get_string_hpath());
            const bool is_chain = KORA_DESIGN::is_in_arithmetic_mode(cell);
            const KORA_SNAPSHOT snapshot = take_snapshot();
            if (r.move(cell, forward)) {
                ++kept[is_chain][forward];
                ASSERT_EQ(r.find_fault(), "");
            } else {
                // A refused move has to put back what it had changed by then, so the whole
                // snapshot is compared and not just the function.
                ASSERT_EQ(compare_snapshots(snapshot, take_snapshot()), "");
            }
        }
    }
    // Without these minimums the test would pass even if the moves were all refused. Moves across
    // chains are rarer, so one in each direction is enough.
    EXPECT_GT(std::min(kept[0][0], kept[0][1]), 10);
    EXPECT_GT(std::min(kept[1][0], kept[1][1]), 0);
}

TEST_P(RandomCircuits, APassKeepsTheFunctionAndNeverLosesTime) {
    unsigned kept = 0;
    for (const unsigned seed : seeds()) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        ATOM_DESIGN d(GetParam().family);
        make_random_circuit(d, seed, /*period=*/500);
        RETIMING_STAGE r(d, GetParam().stage);
        KORA_RTM_PASS pass(r.context);
        // No registers to move, so this circuit says nothing about the pass.
        if (!pass.CollectFlops()) continue;
        for (bool goes_on = true; goes_on;) {
            // Slack above zero may be spent, but not below zero. From 40 the limit is 0, so ending
            // at 10 passes; from -120 the result must be -120 or better.
            const int slack = std::min(r.worst_slack(), 0);
            const unsigned kept_before = r.context.counters.moves_succeeded;
            const KORA_SNAPSHOT snapshot = take_snapshot();
            goes_on = pass.RunIteration();
            // Turns an endless exchange of moves into a failure instead of a test that hangs.
            ASSERT_LT(r.context.iteration, 300);
            ASSERT_GE(r.worst_slack(), slack);
            // An iteration that counted a successful move is judged by the function and placement;
            // one without any must leave the state exactly as it was.
            ASSERT_EQ(r.context.counters.moves_succeeded > kept_before
                          ? r.find_fault()
                          : compare_snapshots(snapshot, take_snapshot()),
                      "");
        }
        pass.Run();  // what follows the moves
        ASSERT_EQ(r.find_fault(), "");
        kept += r.context.counters.moves_succeeded;
    }
    EXPECT_GT(kept, 5u);
}

// Two tables in a loop with the worst path, round which a register can go for ever. When the circuits change,
// look for a new seed with MAX_CROSSINGS_WITHOUT_GAIN out of reach: one in a few thousand has such a loop.
TEST(RandomCircuit, WithALoopComesToAnEnd) {
    ATOM_DESIGN d(DEV_FAMILY_KELVO);
    make_random_circuit(d, 14663, /*period=*/500);
    RETIMING_STAGE r(d, KORA_POST_APL_BLE);
    KORA_RTM_PASS pass(r.context);
    pass.CollectFlops();
    while (pass.RunIteration()) ASSERT_LT(r.context.iteration, 300);
}

INSTANTIATE_TEST_SUITE_P(, RandomCircuits, testing::ValuesIn(CASES),
                         [](const auto& info) { return info.param.name; });

}  // namespace
