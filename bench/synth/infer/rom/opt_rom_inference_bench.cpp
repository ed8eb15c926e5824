/*
 * Times ROM inference on registered constant tables, either many small ones or a single deep one.
 * The builders make each table from constant-input multiplexers and register its output, and
 * infer_roms hands the finished netlist to a fresh inference object.
 */
#include "synth/infer/rom/opt_rom_inference.h"

#include <benchmark/benchmark.h>

#include "bench/synth/infer/inference_bench.h"

namespace {

GATE_BUS add_table(GATE_DESIGN& d, const std::string& name, const GATE_BUS& address, int width) {
    GATE_BUS data, words(1 << address.size());
    for (int bit = 0; bit < width; ++bit) {
        // Word i holds (i + bit) % 3 here, so bit 0 runs 0, 1, 2, 0 and bit 1 runs 1, 2, 0, 1.
        for (size_t i = 0; i < words.size(); ++i) words[i] = GATE_SIGNAL::constant((i * 7 + bit) % 3);
        data.push_back(d.wide_mux(name, address, words));
    }
    return data;
}

void infer_roms(benchmark::State& state, void (*build)(GATE_DESIGN&, size_t)) {
    time_inference(state, DEV_FAMILY_TESKA, build, [](const INFER_CONTEXT& c) {
        OPT_ROM_INFERENCE inference;
        inference.infer_rom(c.elab_info, c.netlist, c.facade, c.hierarchy, c.family_info, c.messages);
    });
}

// By gates. All have one clock and one address bit in common, so that only the others tell them apart.
void many_roms(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock"), common = d.input("common");
    for (int i = 0; d.gate_count() < gates; ++i) {
        const std::string name = "rom" + std::to_string(i);
        GATE_BUS address = d.inputs(name + "_a", 3);
        address.insert(address.begin(), common);
        d.outputs(name + "_y", d.regs(name + "_q", add_table(d, name, address, 16), {clock}));
    }
}
BENCHMARK_CAPTURE(infer_roms, many, many_roms)->Apply(up_to_a_million);

// By bits.
void one_deep_rom(GATE_DESIGN& d, size_t bits) {
    // The depth is the next power of two above bits / 16: 1,000,000 bits give 62,500, so 16
    // address bits and 65,536 words.
    const GATE_BUS address = d.inputs("a", std::bit_width(bits / 16));
    d.outputs("y", d.regs("q", add_table(d, "rom", address, 16), {d.input("clock")}));
}
BENCHMARK_CAPTURE(infer_roms, deep, one_deep_rom)->Apply(up_to_a_million);

}  // namespace
