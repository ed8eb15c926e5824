// One root of "resyn": by the number of signals in its cone, and by the size of the design around it, which must
// not matter.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_res.h"
#include "fitter/kora/h/kora_trial.h"

namespace {

KORA_APPLY_SOLNS propose(KORA_RES& trick, KORA_APPLY& apply, CDB_ATOM_NODE* root) {
    KORA_APPLY_DRIVER driver;
    driver.m_oterm = root->get_own_oterm();
    KORA_APPLY_SOLNS solns;
    trick.generate_solutions(&apply, &driver, solns);
    return solns;
}

// A row of tables, each with two new signals, that the latest signal passes from end to end.
CDB_ATOM_NODE* add_cone(ATOM_DESIGN& d, int signals) {
    const char* const equations[] = {"(A & B) | (!A & C)", "(A & !B) | (!A & B & C)", "(A | B) & !C"};
    CDB_ATOM_NODE* clk = d.clock("cone_clk", 1000);
    const ATOM_BUS x = d.regs("cone_x", d.inputs("cone_in", signals), {clk});
    ATOM_SIGNAL last = x[0];
    for (int i = 1; i < signals; i += 2) {
        last = d.lut("cone_f" + std::to_string(i), equations[i % 3],
                     {last, x[i], x[i + 1 < signals ? i + 1 : 1]});
        d.place(last.atom(), 2, 2);
    }
    for (int i = 0; i < signals; ++i) d.place(x[i].atom(), i == 0 ? 12 : 2, 2);
    d.output("cone_out", d.reg("cone_y", last, {clk}));
    return last.atom();
}

// Planned, then built, proven and undone.
void one_root(benchmark::State& state) {
    ATOM_DESIGN d;
    make_atom_sample(d, int(state.range(1)), 1);
    CDB_ATOM_NODE* root = add_cone(d, int(state.range(0)));
    d.begin_stage(KORA_POST_APL_BLE);
    const KORA_SESSION session(KORA_POST_APL_BLE);
    KORA_RES trick(-1, /*area_mode=*/false);
    KORA_APPLY apply;
    apply.m_wns_map = session.timing()->get_wns_map();
    propose(trick, apply, root);  // the first root has the trick look at the whole design
    for (auto _ : state) {
        apply.m_wns_map = session.timing()->get_wns_map();
        const KORA_APPLY_SOLNS solns = propose(trick, apply, root);
        KORA_TRIAL trial;
        if (solns.empty() || !solns[0]->implement()) return state.SkipWithError("no solution");
    }
}
BENCHMARK(one_root)
    ->ArgNames({"signals", "atoms"})
    ->ArgsProduct({{8, 12, 15}, {1000}})
    ->Args({12, 100000})
    ->Iterations(300)
    ->Unit(benchmark::kMicrosecond);

// The plan alone, for the tables of a sample design as they come.
void any_root(benchmark::State& state) {
    KORA_BENCH_DESIGN& d = KORA_BENCH_DESIGN::get(int(state.range(0)), KORA_POST_APL_BLE);
    KORA_RES trick(-1, /*area_mode=*/false);
    KORA_APPLY apply;
    apply.m_wns_map = d.timing()->get_wns_map();
    propose(trick, apply, d.any_lut());
    int solutions = 0;
    for (auto _ : state) solutions += int(propose(trick, apply, d.any_lut()).size());
    state.counters["solutions"] = benchmark::Counter(solutions, benchmark::Counter::kAvgIterations);
}
BENCHMARK(any_root)->ArgName("atoms")->Arg(10000)->Arg(100000)->Iterations(300)->Unit(
    benchmark::kMicrosecond);

}  // namespace
