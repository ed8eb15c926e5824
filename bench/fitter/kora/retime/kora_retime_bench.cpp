// What a move costs, which must not grow with the design, and the costs of all registers on several threads.
#include <benchmark/benchmark.h>

#include <chrono>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_retime.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/retime/kora_rtm_pass.h"

namespace {

// What a retiming run needs, in order of dependence. Members are initialised as declared: the
// strategy needs the design in place, the algorithm takes the address of the strategy, and the
// context is built from the algorithm. Moving a declaration would pass on an object not yet
// constructed.
struct RETIMING {
    RETIMING(int atoms, KORA_STRATEGY_TYPE stage, int threads)
        : design(KORA_BENCH_DESIGN::get(atoms, stage)),
          strategy(stage, KORA_STRATEGY::EMPTY),
          algorithm(&strategy, KORA_ALL_DOMAINS),
          context(algorithm, stage, threads) {}

    KORA_BENCH_DESIGN& design;
    KORA_STRATEGY strategy;
    KORA_RETIME algorithm;
    KORA_RTM_CONTEXT context;
};

// The first steps of a pass. Each counts with the search for its moves and the ranking before that.
void make_moves(benchmark::State& state, KORA_STRATEGY_TYPE stage) {
    constexpr int STEPS = 1500;
    RETIMING r(int(state.range(0)), stage, 1);
    KORA_RTM_PASS pass(r.context);
    pass.CollectFlops();
    pass.RunIteration();  // ranks all registers

    const KORA_RTM_COUNTERS& counters = r.context.counters;
    // Index 0 is for refused moves and 1 for kept ones, so that is_kept can serve as the index.
    double microseconds[2] = {}, steps[2] = {};  // of refused and kept moves
    for (auto _ : state) {
        for (bool goes_on = true; goes_on && r.context.iteration < STEPS;) {
            // A copy, because counters refers to the live values that the next step changes.
            const unsigned kept_before = counters.moves_succeeded;
            const auto start = std::chrono::steady_clock::now();
            goes_on = pass.RunIteration();
            const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
            // A step counts as refused whenever the number of kept moves did not rise, even if it
            // was the last and found nothing more to do.
            const bool is_kept = counters.moves_succeeded > kept_before;
            microseconds[is_kept] += time.count();
            ++steps[is_kept];
        }
    }
    state.counters["kept"] = steps[1];
    // The lower bound of 1 avoids a division by zero: no kept moves give 0, while 1200
    // microseconds over 300 moves give 4.
    state.counters["kept_us"] = microseconds[1] / std::max(steps[1], 1.0);
    state.counters["refused"] = steps[0];
    state.counters["refused_us"] = microseconds[0] / std::max(steps[0], 1.0);
}

// As at the beginning of a pass.
void refresh_all_costs(benchmark::State& state, bool with_ranking) {
    cfg_set_value("kora_run_multi_thread", state.range(1) > 1 ? "on" : "off");
    RETIMING r(int(state.range(0)), KORA_POST_APL_BLE, int(state.range(1)));
    KORA_RTM_REGISTRY registry(r.context);
    KORA_RTM_RANKING ranking(r.context, registry);
    // Registers and slacks must be there before the loop, as the costs are computed from both.
    registry.CollectFlops();
    r.context.wns.Update();
    const std::vector<KORA_RTM_FLOP*> flops = registry.GetFlops();
    for (auto _ : state) {
        if (with_ranking) {
            ranking.GetRetimeFlops(KORA_RTM_WNS::NEW_PAIRS, true);
        } else {
            // One index stands for one register, so the work is shared out by register among the
            // threads of the context.
            r.context.ForEachInParallel(flops.size(),
                                        [&](size_t i) { flops[i]->ComputeCostInt(r.context.wns, false); });
        }
    }
    state.counters["registers"] = double(registry.size());
}

// One iteration, because make_moves runs up to its limit of steps within it; a second would find
// the limit reached and do nothing.
void sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kMillisecond);
}

// Wall-clock time, since the processor time of the calling thread would leave out what the other
// threads do.
void threads(benchmark::internal::Benchmark* benchmark) {
    benchmark->Args({1'000'000, 1})->Args({1'000'000, 8})->UseRealTime()->Unit(benchmark::kMillisecond);
}

// In this order the last early run leaves a design of a million atoms at the stage that the cost
// benchmarks ask for, which spares making another.
BENCHMARK_CAPTURE(make_moves, in_labs, KORA_POST_QUENCH)->Apply(sizes);
BENCHMARK_CAPTURE(make_moves, early, KORA_POST_APL_BLE)->Apply(sizes);
BENCHMARK_CAPTURE(refresh_all_costs, alone, false)->Apply(threads);
BENCHMARK_CAPTURE(refresh_all_costs, with_ranking, true)->Apply(threads);

}  // namespace
