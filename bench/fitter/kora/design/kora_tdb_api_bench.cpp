/*
 * Times questions to the timing view, and what it costs to bring the view up to date after an
 * edit. Two benchmarks only read: a delay estimate and the margin of a register. The "ask" ones
 * make an edit through the AMU and then fetch the map of worst slacks, so that work put off by the
 * edit is counted too; they run with the taint mode off and on. All draw on the shared design,
 * which is made again whenever size or mode changes.
 */
#include "fitter/kora/h/kora_tdb_api.h"

#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"

namespace {

// The mode is part of what identifies the shared design, so a call with the other mode discards
// the present one.
KORA_BENCH_DESIGN& get_design(const benchmark::State& state, bool taint) {
    return KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_APL_BLE, taint);
}

void estimate(benchmark::State& state) {
    KORA_BENCH_DESIGN& design = get_design(state, false);
    for (auto _ : state) {
        const KORA_DELAY_HINT hint = {
            3, 4, 5, 6, -1, -1, -1, -1, design.any_lut()->get_input_term_by_type(DB_DATAA), false};
        benchmark::DoNotOptimize(design.timing()->get_fdi_delay(hint));
    }
}

void margin(benchmark::State& state) {
    KORA_BENCH_DESIGN& design = get_design(state, false);
    // Fetched once, as nothing in the loop edits the design; its cost stays out of the result.
    const KORA_TDB_API::WNS_MAP map = design.timing()->get_wns_map();
    for (auto _ : state) {
        benchmark::DoNotOptimize(design.timing()->get_atom_min_margin(design.any_ff(), map));
    }
}

// The move is not undone. A LUT at y = 1 goes to 2 and one at any other y, say 7, goes to 1, so y
// changes in every iteration.
void move_and_ask(benchmark::State& state, bool taint) {
    KORA_BENCH_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        CDB_ATOM_NODE* atom = design.any_lut();
        design.amu()->set_ble_location(atom, int(atom->get_x()), atom->get_y() == 1 ? 2 : 1);
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

void re_source_and_ask(benchmark::State& state, bool taint) {
    KORA_BENCH_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        CDB_ATOM_ITERM* load = design.any_lut()->get_input_term_by_type(DB_DATAA);
        // Read before the change, after which the load no longer leads to its former driver. An
        // iteration thus holds two edits and two updates.
        CDB_ATOM_OTERM* driver = load->get_source(CDB_TRAVERSE::LOCAL);
        design.amu()->change_iterms_source({load}, design.any_ff()->get_own_oterm());
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
        design.amu()->change_iterms_source({load}, driver);
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

void duplicate_and_ask(benchmark::State& state, bool taint) {
    KORA_BENCH_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        // The copy gets no loads and is deleted again below, so the design does not grow with the
        // number of iterations.
        CDB_ATOM_OTERM* copy = design.amu()->dup_oterm(design.any_ff()->get_own_oterm(), {});
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
        design.amu()->delete_node(copy->get_my_node());
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

// All delays estimated anew.
void full_update(benchmark::State& state) {
    KORA_BENCH_DESIGN& design = get_design(state, false);
    for (auto _ : state) design.timing()->full_update_timing(true);
}

// Edits that the graph follows at once, and queued ones.
void run_all(int size) {
    // The pack is empty for functions that take the state alone, and holds the taint mode for the
    // others.
    const auto add = [size](const char* name, auto run, auto... mode) {
        benchmark::RegisterBenchmark(name, run, mode...)->Arg(size)->Unit(benchmark::kMicrosecond);
    };
    // All runs without taint come before those with it, so each size needs two designs;
    // alternating the modes would make a new one at every change.
    add("estimate", estimate);
    add("margin", margin);
    add("move_and_ask", move_and_ask, false);
    add("re_source_and_ask", re_source_and_ask, false);
    add("duplicate_and_ask", duplicate_and_ask, false);
    add("full_update", full_update);
    add("move_and_ask/queued", move_and_ask, true);
    add("re_source_and_ask/queued", re_source_and_ask, true);
    add("duplicate_and_ask/queued", duplicate_and_ask, true);
}

// The comma operator runs the sizes from left to right and leaves true as the value.
const bool is_registered = (run_all(10'000), run_all(100'000), run_all(1'000'000), true);

}  // namespace
