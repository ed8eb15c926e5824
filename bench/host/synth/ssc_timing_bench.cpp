/*
 * Times a full timing analysis of a synthetic gate netlist. The netlist is built once, as a bank
 * of registers, a cloud of two-input gates and a second bank of registers, and each iteration
 * analyses it again into an empty slack map.
 */
#include "host/synth/ssc_timing.h"

#include <benchmark/benchmark.h>

#include <random>

#include "host/samples/gate_design.h"

namespace {

// Layers of gates between two banks of registers; a gate takes two signals of the layers before.
void build(GATE_DESIGN& d, int gates) {
    const GATE_SIGNAL clock = d.input("clock"), pin = d.input("pin");
    sutil_set_clock_period(clock.driver(), 5000);
    std::mt19937 random(1);
    GATE_BUS signals;
    for (int i = 0; i < gates / 10; ++i) signals.push_back(d.reg("r" + std::to_string(i), pin, {clock}));
    // A tenth of the gates goes to each bank and the rest to the cloud: for 10,000 it is 1000
    // registers, 8000 AND gates and 1000 registers.
    while (int(signals.size()) < gates * 9 / 10) {
        // Inputs come from the latest fifth of the gate count, 2000 signals for 10,000 gates,
        // which makes the logic deep. The first gates have only the 1000 registers to choose from.
        // The window must not be zero, as it is a divisor below, so the function needs at least 10
        // gates.
        const size_t window = std::min<size_t>(signals.size(), gates / 5);
        const auto pick = [&] { return signals[signals.size() - 1 - random() % window]; };
        signals.push_back(d.and_gate({pick(), pick()}));
    }
    // The second bank takes the newest signals, one each, so the paths end at the deep side of the
    // cloud.
    for (int i = 0; i < gates / 10; ++i)
        d.reg("e" + std::to_string(i), signals[signals.size() - 1 - i], {clock});
}

void analyse_timing(benchmark::State& state) {
    GATE_DESIGN d;
    build(d, state.range(0));
    for (auto _ : state) {
        // Filling and freeing this map is part of the timed work.
        std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO> slacks;
        int worst_slack = 0;
        sutil_ssc_perform_timing_analysis(d.facade(), d.hierarchy(), d.netlist(), &slacks, nullptr,
                                          &worst_slack, nullptr, true, nullptr, false);
        benchmark::DoNotOptimize(worst_slack);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(analyse_timing)->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

}  // namespace
