/*
 * Builds a netlist of long register chains and times one run of the shift register conversion over
 * it. The design is its own, not the shared one, and a temporary folder serves as project
 * directory until the end. Only the conversion is timed, and only once, since it changes the
 * design; the count of remaining atoms shows how much it replaced.
 */
#include <benchmark/benchmark.h>

#include <filesystem>

#include "bench/fitter/kora/kora_bench_design.h"
#include "fitter/kora/h/kora_shiftreg.h"
#include "host/common/fio.h"
#include "host/common/hdb.h"

namespace {

// A design of nothing but shift registers: buses of four chains of 25, each bus with an enable of its own.
void convert_shift_registers(benchmark::State& state) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "kora_shiftreg_bench";
    std::filesystem::create_directory(folder);
    gen_set_project_dir_path(folder);
    ATOM_DESIGN design;
    design.facade()->get_global_options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, true);
    cfg_set_value("kora_shift_reg_placement_aware_extra_regs", "off");
    const ATOM_SIGNAL clock = design.clock("clk", 2000);
    const ATOM_SIGNAL data = design.input("x");
    // Four chains of 25 make 100 registers, so 10,000 gives 100 buses. The two LUTs of each bus
    // come on top.
    for (int bus = 0; bus < state.range(0) / 100; ++bus) {
        const std::string name = "bus" + std::to_string(bus);
        const ATOM_CONTROLS controls = {clock, design.lut(name + "_enable", "A", {data})};
        ATOM_BUS ends;
        for (const char* bit : {"a", "b", "c", "d"})
            ends.push_back(design.reg_chain(name + bit, data, 25, controls).back());
        // Reads the last register of all four chains, so that none of them ends without a load.
        design.lut(name + "_all", "A & B & C & D", ends);
    }
    design.begin_stage(KORA_POST_APL_BLE);
    // Declared after the design, so it is destroyed before it.
    const KORA_SESSION session(KORA_POST_APL_BLE);
    for (auto _ : state) KORA_SHIFTREG(nullptr, KORA_ALL_DOMAINS).Run();
    state.SetItemsProcessed(state.range(0));
    state.counters["atoms_left"] = design.netlist()->size(CDB_TRAVERSE::FLAT);
    std::filesystem::remove_all(folder);
}
BENCHMARK(convert_shift_registers)
    ->Arg(10'000)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
