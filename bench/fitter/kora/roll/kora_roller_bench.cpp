// One roll, as the legaliser asks for it, and its undo. The cost must not grow with the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_trial.h"

namespace {

void one_roll(benchmark::State& state) {
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_QUENCH);
    d.timing()->get_wns_map();
    for (auto _ : state) {
        const KORA_TRIAL trial;
        KORA_ROLLER::do_roll(d.any_lut());
    }
}
BENCHMARK(one_roll)->ArgName("atoms")->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);

}  // namespace
