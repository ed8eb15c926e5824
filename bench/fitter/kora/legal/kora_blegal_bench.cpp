// Legalising a LAB for one new LUT, and undoing it: the cost must not grow with the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_trial.h"

namespace {

// A LUT and the LAB it is to enter, found beforehand so that the search is not timed.
struct MOVE {
    CDB_ATOM_NODE* lut;
    int lab;
};

// Moves of LUTs into the LAB to their right, which either has room or not.
std::vector<MOVE> find_moves(KORA_BENCH_DESIGN& d, bool has_room) {
    KORA_LABMGR_INTERFACE* labs = d.view()->m_lab_mgr;
    std::vector<MOVE> moves;
    // Ends at 200 moves or after 100,000 draws, whichever comes first, so the list may be shorter
    // than 200.
    for (int tries = 0; tries < 100'000 && moves.size() < 200; ++tries) {
        CDB_ATOM_NODE* lut = d.any_lut();
        const int lab = labs->fetch_lab_id_at_location(lut->get_x() + 1, lut->get_y(), 0);
        if (!labs->is_lab_modifiable(lab) || d.view()->has_lutram(lab)) continue;
        bool stop = false;
        // Asks whether the LUT fits beside what the slots hold now. The answer is compared with
        // has_room, so one search serves both benchmarks.
        const bool fits = KORA_PACKER().pack3(lab, labs->get_lab_slots(lab), lut, nullptr, nullptr, &stop);
        if (fits == has_room) moves.push_back({lut, lab});
    }
    return moves;
}

void legalize(benchmark::State& state, bool has_room) {
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_QUENCH);
    const std::vector<MOVE> moves = find_moves(d, has_room);
    size_t next = 0;
    double successes = 0;
    for (auto _ : state) {
        // Starts over at the end of the list: with 200 moves, the 400 iterations try each one
        // twice.
        const auto [lut, lab] = moves.at(next++ % moves.size());
        // Must exist before the move, so that the move falls within the trial; it ends with the
        // iteration, which puts the undo into the measured time.
        const KORA_TRIAL undone;
        d.amu()->move_to_lab(lut, lab, -1, -1);
        successes += KORA_BLEGAL(nullptr).legalize(lab, 1, nullptr, nullptr, 0);
    }
    state.counters["success"] = {successes, benchmark::Counter::kAvgIterations};
}

// Both kinds are registered for one size before the next, so that they share a design.
[[maybe_unused]] const bool registered = [] {
    for (const int atoms : {10'000, 100'000, 1'000'000}) {
        for (auto* bench : {benchmark::RegisterBenchmark("legalize_with_room", legalize, true),
                            benchmark::RegisterBenchmark("legalize_with_bump", legalize, false)}) {
            bench->Arg(atoms)->Unit(benchmark::kMicrosecond)->Iterations(400);
        }
    }
    return true;
}();

}  // namespace
