// What one try costs: it must not grow with the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_apply.h"

namespace {

// Moves a LUT without a look at LABs: into the next column, or back. It claims to save area, so that it is
// accepted unless the worst slack suffers; or it is said to have failed once it was timed.
class SHIFT : public KORA_SOLN_GENERATOR {
public:
    explicit SHIFT(bool fails) : m_fails(fails) {}
    void generate_solutions(KORA_APPLY*, KORA_APPLY_DRIVER*, KORA_APPLY_SOLNS& out) override {
        out.push_back(std::make_unique<SOLN>(m_fails));
    }

private:
    struct SOLN : KORA_APPLY_SOLN {
        explicit SOLN(bool fails) : fails(fails) {}
        const char* name() override { return "SHIFT"; }
        int get_area() override { return -1; }
        bool implement() override {
            CDB_ATOM_NODE* lut = m_oterm->get_my_node();
            KORA_AMU::Get()->set_location(lut, /*lab=*/-1, float(int(lut->get_x()) ^ 1), lut->get_y(),
                                          /*anno=*/true);
            KORA_DESIGN::Get()->m_tdb_api->get_wns_map();
            return !fails;
        }
        bool fails;
    };

    bool m_fails;
};

void try_shift(benchmark::State& state) {
    KORA_BENCH_DESIGN& design = KORA_BENCH_DESIGN::get(int(state.range(1)), KORA_POST_APL_BLE);
    SHIFT trick(/*fails=*/!state.range(0));
    KORA_APPLY engine;
    double accepted = 0;
    for (auto _ : state)
        accepted += engine.apply_one_trick(&trick, design.any_lut()->get_own_oterm(), /*nested=*/false);
    state.counters["share_accepted"] = benchmark::Counter(accepted, benchmark::Counter::kAvgIterations);
}
BENCHMARK(try_shift)
    ->ArgNames({"accept", "atoms"})
    ->ArgsProduct({{0, 1}, {10'000, 1'000'000}})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
