// Both engines as the programs run them, at three sizes.
#include <benchmark/benchmark.h>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/msg.h"
#include "host/run/engine_file.h"
#include "host/run/fit_flow.h"
#include "host/run/program_settings.h"
#include "host/run/run_step.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/samples/gate_samples.h"
#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"

namespace {

// The sizes are 10,000, 100,000 and 1,000,000. A single iteration is set because fit and map make
// their design ahead of the loop and the engines work on it in place, so a second pass would not
// start from the same state.
void at_three_sizes(benchmark::internal::Benchmark* run) {
    run->RangeMultiplier(10)
        ->Range(10'000, 1'000'000)
        ->Iterations(1)
        ->UseRealTime()
        ->Unit(benchmark::kSecond);
}

// The counters are the engine's seconds in each stage.
void fit(benchmark::State& state) {
    const TEMPORARY_PROJECT_FOLDER folder;
    MSG_SINK::set([](const MSG_SINK::ENTRY&) {});
    cfg_set_program_values(FIT_SETTINGS);
    FITTER_KORA_LIB engine;
    // Opened before the design is made, so a missing engine ends the benchmark before the costly
    // setup.
    if (!engine.open(get_engine_path("libkora.so"))) return state.SkipWithError("no engine");
    ATOM_DESIGN design;
    make_atom_sample(design, int(state.range(0)), 1);
    for (auto _ : state) {
        for (const FIT_STAGE& stage : FIT_STAGES) {
            design.begin_stage(stage.number);
            // Made after begin_stage, so the stage's counter leaves out the preparation on the
            // host's side. The total time of the benchmark includes it.
            const RUN_STEP step(stage.name);
            engine.kora(stage.number);
            state.counters[stage.name] = step.get_seconds();
        }
    }
}
BENCHMARK(fit)->Apply(at_three_sizes);

void map(benchmark::State& state) {
    MSG_SINK::set([](const MSG_SINK::ENTRY&) {});
    cfg_set_program_values(MAP_SETTINGS);
    if (!SYNTH_INFER_LIB::open(get_engine_path("libmemfold.so"))) return state.SkipWithError("no engine");
    // The device is added before the design and grows with the gate count.
    add_device_for_samples(DEV_FAMILY_TESKA, size_t(state.range(0)));
    GATE_DESIGN design;
    fill_with_samples(design, 1, size_t(state.range(0)));
    for (auto _ : state) {
        synth_infer_memories(design.elaborate_info(), design.netlist(), design.facade(), design.hierarchy(),
                             rtl_get_family_info(DEV_FAMILY_TESKA));
    }
}
BENCHMARK(map)->Apply(at_three_sizes);

}  // namespace
