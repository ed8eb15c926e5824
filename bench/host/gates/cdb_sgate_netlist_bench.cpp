/*
 * Times the basic operations on a gate netlist: making and deleting it, walking it, sweeping it,
 * isolating unread registers and simulating it. Most designs come from the same generator with
 * seed 1, so runs of one size see the same gates. Operations that use up their design get a new
 * one in each iteration, and the others share one made ahead of the loop.
 */
#include "host/gates/cdb_sgate_netlist.h"

#include <benchmark/benchmark.h>

#include "host/gates/gate_functions.h"
#include "host/samples/gate_samples.h"
#include "host/simulate/gate_simulator.h"

namespace {

void build_and_delete(benchmark::State& state) {
    for (auto _ : state) {
        // The design goes out of scope at the end of each iteration, so its deletion is timed
        // together with its making.
        GATE_DESIGN design;
        fill_with_samples(design, 1, state.range(0));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Visits each gate and the driver of each of its inputs.
void walk(benchmark::State& state) {
    GATE_DESIGN design;
    fill_with_samples(design, 1, state.range(0));
    for (auto _ : state) {
        unsigned sum = 0;
        for (const CDB_SGATE_NODE* node : design.netlist()->nodes()) {
            for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
                const CDB_SGATE_OTERM* source = rtl_get_iterm_source(node->get_iterm(i));
                // An input without a driver gives null and adds nothing. The sum of the ids gives
                // the walk a result, so the compiler cannot drop the loop.
                if (source) sum += source->get_my_node()->get_id();
            }
        }
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void sweep_nothing(benchmark::State& state) {
    GATE_DESIGN design;
    fill_with_samples(design, 1, state.range(0));
    // One design serves all iterations: what the first sweep may remove is gone for those after
    // it.
    for (auto _ : state) design.netlist()->sweep();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// A memory of registers, 8 bits to a word, of which nothing is read any more.
void isolate_register_bank(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // Held by pointer so that the design can be deleted while the clock is paused; a plain
        // local would be destroyed only after timing had resumed.
        auto design = std::make_unique<GATE_DESIGN>();
        GATE_SITE site(*design, "bank", design->input("clk"));
        site.address_width = state.range(0);
        GATE_BUS data;
        // The sample hands over its output bits through this callback during build, and they are
        // the starting points of the timed loop below.
        site.outputs = [&data](const std::string&, const GATE_BUS& q) { data = q; };
        find_gate_sample("register_bank_with_hold")->build(site);
        state.ResumeTiming();
        for (GATE_SIGNAL bit : data) opt_isolate_orphaned_gates_and_record_dffs(bit.driver(), nullptr);
        state.PauseTiming();
        design.reset();
        state.ResumeTiming();
    }
    // Counts register bits: an address width of 8 gives 8 << 8 = 2048 of them, a width of 16 gives
    // 524288.
    state.SetItemsProcessed(state.iterations() * (8 << state.range(0)));
}

void simulate_a_cycle(benchmark::State& state) {
    GATE_DESIGN design;
    fill_with_samples(design, 1, state.range(0));
    GATE_SIMULATOR simulator(design.netlist());
    for (auto _ : state) simulator.run_cycle();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void sizes(benchmark::internal::Benchmark* bench) {
    bench->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(build_and_delete)->Apply(sizes);
BENCHMARK(walk)->Apply(sizes);
BENCHMARK(sweep_nothing)->Apply(sizes);
// The count is fixed because building the bank is not timed: left to itself, the library would
// repeat the long setup until the timed part alone had added up to enough.
BENCHMARK(isolate_register_bank)->Arg(8)->Arg(12)->Arg(16)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(simulate_a_cycle)->Apply(sizes);

}  // namespace
