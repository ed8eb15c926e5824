/*
 * Times whole optimisation passes over a placed design, and the clustering of random points by
 * itself. The passes of one size share a design and change it, so their order in the table is part
 * of what is measured. Each gets a single iteration, since a second would start from its own
 * result.
 */
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_hfs.h"
#include "fitter/kora/h/kora_qdup.h"
#include "fitter/kora/h/kora_tepa_dup.h"

namespace {

// Each pass runs once, on what the passes before it left; the time for an atom should not grow with their number.
void run_pass(benchmark::State& state, void (*pass)()) {
    // Set ahead of both the design and the pass, so that whatever either reads is in place.
    cfg_set_value("kora_tepa_dup", "on");
    cfg_set_value("kora_late_rdup_use_hfs", "off");
    cfg_set_value("kora_rdup_max_fanout", "50");
    KORA_BENCH_DESIGN& design = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_APL_BLE);
    // Asked for outside the loop, so that a timing update still due is not charged to the pass.
    design.timing()->get_wns_map();
    for (auto _ : state) pass();
    state.SetItemsProcessed(state.range(0));
}

// Size by size, so that each design is made once.
const bool s_is_registered = [] {
    const std::pair<const char*, void (*)()> passes[] = {
        {"late_duplication", [] { KORA_HFS().run_hfs_rdup(/*strict=*/false); }},
        {"early_duplication", [] { KORA_QDUP(nullptr, KORA_ALL_DOMAINS).run_early_qdup(20, false, false); }},
        {"convex_hull_placement", kora_convex_hull_placement},
        {"register_placement", [] { KORA_TEPA_DUP(nullptr, KORA_ALL_DOMAINS).Run(); }},
    };
    // With the passes as the outer loop, the design would be made for all twelve runs instead of
    // three times.
    for (const int atoms : {10'000, 100'000, 1'000'000}) {
        for (const auto& [name, pass] : passes)
            benchmark::RegisterBenchmark(name, run_pass, pass)
                ->Arg(atoms)
                ->Iterations(1)
                ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

void cluster_points(benchmark::State& state) {
    // The default seed gives the same points in every run, which keeps results comparable.
    std::mt19937 random;
    KORA_KCLUSTER::LOCATIONS locations(state.range(0));
    for (auto& [x, y] : locations) x = float(random() % 300), y = float(random() % 300);
    std::vector<unsigned> numbers;
    for (auto _ : state) KORA_KCLUSTER().run(KORA_KCLUSTER::KMEANS_BIPART, &locations, &numbers, 8);
}
BENCHMARK(cluster_points)->Arg(1'000)->Arg(10'000)->Unit(benchmark::kMillisecond);

}  // namespace
