// What inner loops ask the view, whose cost must not grow with the design, and its passes over all LABs.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"

namespace {

// The design is fetched before the loop, so that making it is not timed. A question must return a
// value, which DoNotOptimize keeps the compiler from discarding together with the work behind it.
template <typename QUESTION>
void ask(benchmark::State& state, const QUESTION& question) {
    KORA_BENCH_DESIGN& design = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_QUENCH);
    for (auto _ : state) benchmark::DoNotOptimize(question(design));
}

// The register is drawn anew for each question, so the small cost of the draw is included.
void ask_whether_an_atom_may_change(benchmark::State& state) {
    ask(state, [](KORA_BENCH_DESIGN& design) {
        return design.view()->is_atom_dont_touch(design.any_ff(), AMM_OP_MOVE, true, nullptr);
    });
}

void ask_where_an_atom_is(benchmark::State& state) {
    ask(state, [](KORA_BENCH_DESIGN& design) {
        // One LUT for all three questions, since each any_lut() draws another.
        CDB_ATOM_NODE* lut = design.any_lut();
        int x = 0, y = 0, x1, y1, x2, y2;
        design.view()->get_oterm_location(lut->get_own_oterm(), &x, &y);
        design.view()->get_atom_location_constraint(lut, &x1, &y1, &x2, &y2);
        return design.view()->get_partner_lut(lut) ? x : y;
    });
}

void check_a_lab(benchmark::State& state) {
    ask(state, [](KORA_BENCH_DESIGN& design) { return design.view()->check_legal(design.any_lab(), 0); });
}

// The passes edit the view itself: from the second iteration on they work on what the first one
// left. The returned true only satisfies ask(), which needs a value.
void run_passes(benchmark::State& state) {
    ask(state, [](KORA_BENCH_DESIGN& design) {
        design.view()->load_clusters(KORA_POST_QUENCH);
        design.view()->merge_router_duplicates();
        design.view()->assign_gid();
        return true;
    });
}

// Size by size, since a large design takes long to make.
const bool is_registered = [] {
    // Both sizes use the same names; the library appends the argument, as in "check_a_lab/10000",
    // which tells them apart.
    for (const int atoms : {10000, 1000000}) {
        benchmark::RegisterBenchmark("ask_whether_an_atom_may_change", ask_whether_an_atom_may_change)
            ->Arg(atoms);
        benchmark::RegisterBenchmark("ask_where_an_atom_is", ask_where_an_atom_is)->Arg(atoms);
        benchmark::RegisterBenchmark("check_a_lab", check_a_lab)->Arg(atoms);
        benchmark::RegisterBenchmark("run_passes", run_passes)->Arg(atoms)->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
