#include <benchmark/benchmark.h>

#include "host/fitter/futil_convex_hull.h"
#include "host/samples/atom_design.h"

namespace {

// The best point for a driver whose loads spread over so many grid points each way.
void get_centroid(benchmark::State& state) {
    const int spread = int(state.range(0));
    for (auto _ : state) {
        FUTIL_CONVEX_HULL hull(40, 50);
        for (int i = 0; i < 50; ++i) {
            hull.first.add_node(i * 37 % spread * 40.0, i * 53 % spread * 50.0, -i * 7);
        }
        int x = -1, y = -1;
        hull.get_centroid(&x, &y);
        benchmark::DoNotOptimize(x + y);
    }
}
BENCHMARK(get_centroid)->Arg(10)->Arg(50)->Arg(200);

// The hundred best points for a LUT with near neighbours, on a device of so many grid points each way.
void get_next_points(benchmark::State& state) {
    ATOM_DESIGN design;
    const FITTER_HOST host(design.facade(), design.utility(), int(state.range(0)), int(state.range(0)));
    for (auto _ : state) {
        FUTIL_CONVEX_HULL hull(40, 50);
        for (int i = 0; i < 8; ++i) {
            (i % 2 ? hull.first : hull.second).add_node((10 + i * 3 % 7) * 40.0, (10 + i) * 50.0, -i * 70);
        }
        int x = -1, y = -1;
        for (int i = 0; i < 100; ++i) hull.get_next_point(&x, &y);
        benchmark::DoNotOptimize(x + y);
    }
}
BENCHMARK(get_next_points)->Arg(30)->Arg(300);

}  // namespace
