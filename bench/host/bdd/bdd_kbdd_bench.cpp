#include <benchmark/benchmark.h>

#include <random>

#include "host/bdd/bdd_kbdd.h"

namespace {

// A problem as resynthesis has it: a manager of its own, a function of some inputs made of small
// lookup tables, its cofactors and quantifications, all gone at the end.
void small_problem(benchmark::State& state) {
    const int inputs = static_cast<int>(state.range(0));
    std::mt19937 random(1);
    for (auto _ : state) {
        BDD_KBDD_MGR mgr(100, 50000, 1000, false, false);
        mgr.disable_reorder();
        BDD_KBDD cone = mgr.ithvar(0);
        for (int i = 0; i + 2 < inputs; i += 2) {
            const BDD_KBDD a = mgr.ithvar(i + 1), b = mgr.ithvar(i + 2);
            cone = random() % 2 ? (cone & a) | ((!cone) & b) : (cone ^ a) & (b | !a);
        }
        BDD_KBDD upper = mgr.true_bdd();
        for (int v = 0; v < inputs; ++v) {
            const BDD_KBDD lower = cone.ForAll(mgr.ithvar(v));
            upper &= lower | cone.Exist(mgr.ithvar(v));
            benchmark::DoNotOptimize(lower == (lower & cone));
        }
        benchmark::DoNotOptimize(upper.support_size());
    }
}
BENCHMARK(small_problem)->Arg(6)->Arg(12);

void manager_alone(benchmark::State& state) {
    for (auto _ : state) {
        BDD_KBDD_MGR mgr(100, 50000, 1000, false, false);
        benchmark::DoNotOptimize(mgr.ithvar(0));
    }
}
BENCHMARK(manager_alone);

// The middle bits of a product have large diagrams in every order.
void multiplier(benchmark::State& state) {
    const int bits = static_cast<int>(state.range(0));
    int size = 0;
    for (auto _ : state) {
        BDD_KBDD_MGR mgr(100, 50000, 1000, false, false);
        std::vector<BDD_KBDD> sum(2 * bits, mgr.false_bdd());
        for (int i = 0; i < bits; ++i) {
            BDD_KBDD carry = mgr.false_bdd();
            for (int k = 0; i + k < 2 * bits; ++k) {
                const BDD_KBDD a = k < bits ? mgr.ithvar(i) & mgr.ithvar(bits + k) : mgr.false_bdd();
                const BDD_KBDD b = sum[i + k];
                sum[i + k] = a ^ b ^ carry;
                carry = (a & b) | (carry & (a | b));
            }
        }
        size = sum[bits - 1].size();
    }
    state.counters["nodes"] = size;
}
BENCHMARK(multiplier)->Arg(6)->Arg(8)->Arg(10)->Unit(benchmark::kMillisecond);

}  // namespace
