// The search for a better place, whose cost must be that of the driver's connections and not of the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/dup/kora_cluster_gen.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_loc_eval.h"

namespace {

// All of them up to the radius, which a search seldom needs.
void list_labs(benchmark::State& state) {
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_QUENCH);
    int x = 0, y = 0, lab = 0;
    double count = 0;
    for (auto _ : state) {
        for (KORA_CLUSTER_GEN gen(d.any_lut(), nullptr); gen.next_loc(&x, &y, &lab);) ++count;
    }
    state.counters["labs"] = {count, benchmark::Counter::kAvgIterations};
}

// Of the LUT's longest connection, in grid steps.
int get_reach(const CDB_ATOM_NODE* lut) {
    int reach = 0;
    const auto regard = [&](const CDB_ATOM_NODE* end) {
        reach = std::max(reach, kora_get_grid_point(lut)->distance_to(*kora_get_grid_point(end)));
    };
    for (const CDB_ATOM_ITERM* input : lut->iterms()) {
        if (const CDB_ATOM_OTERM* source = input->get_source(CDB_TRAVERSE::FLAT))
            regard(source->get_my_node());
    }
    for (const CDB_ATOM_ITERM* load : lut->get_own_oterm()->fanout(CDB_TRAVERSE::FLAT))
        regard(load->get_my_node());
    return reach;
}

// Any LUTs of a larger sample have longer connections, and what lies around them is seldom in the processor's
// cache. Those that are alike at all sizes show whether the work itself grows: their connections are of the
// usual lengths, and each is asked several times in a row.
std::vector<CDB_ATOM_NODE*> pick_luts(KORA_BENCH_DESIGN& d, bool alike) {
    constexpr size_t COUNT = 100'000, TIMES_IN_A_ROW = 20;
    constexpr int USUAL_REACH = 15;  // 98 % of the smallest sample
    std::vector<CDB_ATOM_NODE*> luts;
    while (luts.size() < COUNT) {
        CDB_ATOM_NODE* lut = d.any_lut();
        if (!alike || get_reach(lut) <= USUAL_REACH) luts.insert(luts.end(), alike ? TIMES_IN_A_ROW : 1, lut);
    }
    return luts;
}

struct QUESTION {
    const char* name;
    KORA_STRATEGY_TYPE stage;
    KORA_DUP_MODE mode;
    bool wants_gain;  // as a trick asks; else as the legaliser does, for the best that are not the worst path
};
constexpr QUESTION QUESTIONS[] = {
    {"evaluate_points", KORA_POST_APL_BLE, KORA_MOVE_ONLY, true},
    {"evaluate_labs_for_move", KORA_POST_QUENCH, KORA_MOVE_ONLY, true},
    {"evaluate_labs_for_move_or_copy", KORA_POST_QUENCH, KORA_MOVE_OR_DUP, true},
    {"evaluate_labs_for_room", KORA_POST_QUENCH, KORA_MOVE_ONLY, false},
};

void evaluate(benchmark::State& state, const QUESTION& question, bool alike) {
    constexpr int LEGALISER_TARGETS = 20;
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), question.stage);
    d.view()->init_marel_lutram_locations();  // once for a stage
    const TDC_WNS_MAP wns = d.timing()->get_wns_map();
    const std::vector<CDB_ATOM_NODE*> luts = pick_luts(d, alike);
    size_t next = 0;
    for (auto _ : state) {
        CDB_ATOM_OTERM* driver = luts[next++ % luts.size()]->get_own_oterm();
        KORA_LOC_EVAL eval(driver, wns, /*no_dup=*/false, /*verbose=*/false);
        if (!question.wants_gain) eval.set_orig_margin(-1);
        eval.want_only_best(question.wants_gain ? 1 : LEGALISER_TARGETS);
        const std::vector loads = {driver->get_first_fanout(CDB_TRAVERSE::FLAT)};
        eval.eval_locs(loads[0], &loads, question.mode, nullptr);
        benchmark::DoNotOptimize(eval.find_best(/*dup=*/false));
    }
}

[[maybe_unused]] const bool registered = [] {
    for (const int atoms : {10'000, 100'000, 1'000'000}) {
        for (const QUESTION& question : QUESTIONS) {
            for (const bool alike : {true, false}) {
                const std::string name = question.name + std::string(alike ? "/alike" : "/any");
                benchmark::RegisterBenchmark(name.c_str(), evaluate, question, alike)
                    ->Arg(atoms)
                    ->Unit(benchmark::kMicrosecond);
            }
        }
        benchmark::RegisterBenchmark("list_labs", list_labs)->Arg(atoms)->Unit(benchmark::kMicrosecond);
    }
    return true;
}();

}  // namespace
