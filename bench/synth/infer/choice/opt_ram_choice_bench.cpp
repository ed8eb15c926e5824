/*
 * Times the choice of a block type for many RAM candidates that compete for a limited device.
 * Candidates are made anew with the clock paused, from a fixed seed, so every iteration decides
 * the same case. Only the choice and the deletion of the candidates are timed.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "host/synth/sutil_device.h"
#include "tests/synth/infer/support/sized_candidate.h"

namespace {

// A device with blocks for about half of the candidates, so that every stage has work.
void choose_among(benchmark::State& state) {
    const int count = int(state.range(0));
    const std::string device = "B" + std::to_string(count);
    // For 100 candidates there are 25 blocks of each of the two memory kinds, 50 in all. Registers
    // are unlimited in effect.
    SUTIL_DEVICE::add_device(DEV_FAMILY_TESKA, device,
                             {{DEV_MLAB, count / 4}, {DEV_MEDIUM_RAM_BLOCK, count / 4}, {DEV_FF, INT_MAX}});
    for (auto _ : state) {
        state.PauseTiming();
        GATE_DESIGN design(DEV_FAMILY_TESKA, device);
        // Seeded inside the loop, so that each iteration gets the same depths and widths.
        std::mt19937 random(1);
        OPT_CANDIDATES candidates;
        for (int i = 0; i < count; ++i) {
            // The remainder is taken before the shift: depths are powers of two from 16 to 512,
            // and widths run from 1 to 40.
            const int depth = 16 << random() % 6, width = 1 + random() % 40;
            const std::string name = "memory" + std::to_string(i);
            candidates.push_back(
                i % 2 ? make_sized_candidate<OPT_SINGLE_PORT_RAM_CANDIDATE>(design, depth, width, name)
                            .release()
                      : make_sized_candidate(design, depth, width, name).release());
        }
        state.ResumeTiming();
        choose_blocks(design, candidates);
        // Happens before the design goes out of scope at the end of the iteration.
        for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) delete candidate;
    }
}
BENCHMARK(choose_among)->Arg(100)->Arg(10'000)->Unit(benchmark::kMillisecond);

}  // namespace
