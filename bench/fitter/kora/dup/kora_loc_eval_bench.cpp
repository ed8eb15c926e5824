// The search for a better place, whose cost must be that of the driver's connections and not of the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/dup/kora_cluster_gen.h"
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

// As a trick asks, for a place that gains; or as the legaliser does, for the best that are not the worst path.
void evaluate(benchmark::State& state, KORA_STRATEGY_TYPE stage, bool wants_gain) {
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), stage);
    d.view()->init_marel_lutram_locations();  // once for a stage
    const TDC_WNS_MAP wns = d.timing()->get_wns_map();
    for (auto _ : state) {
        CDB_ATOM_OTERM* driver = d.any_lut()->get_own_oterm();
        KORA_LOC_EVAL eval(driver, wns, /*no_dup=*/true, /*verbose=*/false);
        if (!wants_gain) eval.set_orig_margin(-1);
        eval.want_only_best(wants_gain ? 1 : 20);
        eval.eval_locs(driver->get_first_fanout(CDB_TRAVERSE::FLAT), nullptr, KORA_MOVE_ONLY, nullptr);
        benchmark::DoNotOptimize(eval.find_best(/*dup=*/false));
    }
}

[[maybe_unused]] const bool registered = [] {
    for (const int atoms : {10'000, 100'000, 1'000'000}) {
        for (auto* bench :
             {benchmark::RegisterBenchmark("evaluate_points", evaluate, KORA_POST_APL_BLE, true),
              benchmark::RegisterBenchmark("list_labs", list_labs),
              benchmark::RegisterBenchmark("evaluate_labs_for_gain", evaluate, KORA_POST_QUENCH, true),
              benchmark::RegisterBenchmark("evaluate_labs_for_room", evaluate, KORA_POST_QUENCH, false)}) {
            bench->Arg(atoms)->Unit(benchmark::kMicrosecond);
        }
    }
    return true;
}();

}  // namespace
