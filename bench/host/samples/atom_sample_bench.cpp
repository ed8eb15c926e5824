/*
 * Times the handling of sample atom netlists at growing sizes: making one, preparing it for a late
 * stage and comparing two simulations. The generator always gets seed 1, so a size stands for one
 * fixed design.
 */
#include <benchmark/benchmark.h>

#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/simulate/atom_simulator.h"

namespace {

// Cycles simulated in each comparison; the time of compare_netlists depends on it.
constexpr int SIMULATED_CYCLES = 100;

void make_design(benchmark::State& state) {
    for (auto _ : state) {
        ATOM_DESIGN design;
        make_atom_sample(design, int(state.range(0)), 1);
    }
}
BENCHMARK(make_design)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);

// From the netlist to the state before the last stage: fitter, timing graph, LABs.
void set_up_last_stage(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // A new design for each iteration, as begin_stage has to start from a bare netlist. Making
        // and deleting it fall in the paused stretches.
        auto design = std::make_unique<ATOM_DESIGN>();
        make_atom_sample(*design, int(state.range(0)), 1);
        state.ResumeTiming();
        design->begin_stage(KORA_POST_QUENCH);
        state.PauseTiming();
        design.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(set_up_last_stage)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);

void compare_netlists(benchmark::State& state) {
    ATOM_DESIGN design;
    make_atom_sample(design, int(state.range(0)), 1);
    // Both simulators read the same netlist. They are made once, so their setup stays out of the
    // figure.
    ATOM_SIMULATOR before(design.netlist()), after(design.netlist());
    for (auto _ : state) benchmark::DoNotOptimize(find_difference(before, after, SIMULATED_CYCLES));
}
BENCHMARK(compare_netlists)->RangeMultiplier(10)->Range(10000, 100000)->Unit(benchmark::kMillisecond);

}  // namespace
