#pragma once

#include <benchmark/benchmark.h>

#include <chrono>

#include "host/common/msg.h"
#include "host/samples/gate_design.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_context.h"

// Times one inferencer alone, on a design of the benchmark's size; making and deleting the design is left out.
// The counter is the number of instances that came of it.
template <class INFER>
void time_inference(benchmark::State& state, DEV_FAMILY_ENUM family, void (*build)(GATE_DESIGN&, size_t size),
                    INFER infer) {
    for (auto _ : state) {
        GATE_DESIGN d(family);
        build(d, state.range(0));
        std::list<MSG_POST*> messages;
        const auto start = std::chrono::steady_clock::now();
        infer({d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), rtl_get_family_info(family),
               &messages});
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
        state.counters["instances"] = messages.size();
        for (MSG_POST* message : messages) delete message;
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

inline void up_to_a_million(benchmark::internal::Benchmark* bench) {
    bench->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Iterations(1)->UseManualTime()->Unit(
        benchmark::kMillisecond);
}
