/*
 * Times the recognition of RAMs in gate netlists and the rebuilding of a RAM as logic. Several
 * builders produce netlists for the same recognition run: a mix of samples, and cases where many
 * memories share an address or an enable and so have to be told apart or grouped. Each builder
 * adds memories until the wanted gate count is reached, and the result goes through the two steps
 * of the inference, which collect candidates and messages for the benchmark to delete.
 */
#include <benchmark/benchmark.h>

#include "host/common/cfg.h"
#include "host/common/msg.h"
#include "host/samples/gate_samples.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/ram/opt_ram_inference.h"

namespace {

using BUILD = void (*)(GATE_DESIGN&, size_t gate_count);

void add_samples(GATE_DESIGN& design, size_t gate_count) {
    fill_with_samples(design, 1, gate_count);
}

// Banks of one large memory: they all hang on the same address registers.
void add_on_one_address(GATE_DESIGN& design, size_t gate_count, const char* sample) {
    const GATE_SIGNAL clock = design.input("clk");
    // Made once, ahead of the loop, so that every memory hangs on the same four registers.
    const GATE_BUS address = design.regs("address", design.inputs("a", 4), {clock});
    // The count is checked only between memories, so the last one may take the design past it. The
    // number i serves to keep names distinct.
    for (int i = 0; design.gate_count() < gate_count; ++i) {
        GATE_SITE site(design, "m" + std::to_string(i), clock);
        // The old callback is copied into pins before it is replaced. Calling site.inputs from
        // inside the lambda would call the lambda itself without end.
        site.inputs = [&, pins = site.inputs](const std::string& port, int width) {
            // Matches any port whose name ends this way, so a bank's read and write addresses both
            // get the shared registers. The width is not looked at: such ports must be 4 bits
            // wide.
            return port.ends_with("address") ? address : pins(port, width);
        };
        find_gate_sample(sample)->build(site);
    }
}

void add_gates_on_one_address(GATE_DESIGN& design, size_t gate_count) {
    add_on_one_address(design, gate_count, "single_port");
}

void add_banks_on_one_address(GATE_DESIGN& design, size_t gate_count) {
    add_on_one_address(design, gate_count, "register_bank");
}

// Banks that differ in nothing but their write address and data.
void add_banks_with_one_enable(GATE_DESIGN& design, size_t gate_count) {
    const GATE_SIGNAL clock = design.input("clk");
    const GATE_BUS address = design.inputs("a", 4), enable = design.inputs("we", 1);
    for (int i = 0; design.gate_count() < gate_count; ++i) {
        GATE_SITE site(design, "m" + std::to_string(i), clock);
        site.inputs = [&, pins = site.inputs](const std::string& port, int width) {
            // Only these two ports are shared; any other, the write address and data among them,
            // gets pins of its own from the old callback.
            return port == "read_address" ? address : port == "write_enable" ? enable : pins(port, width);
        };
        find_gate_sample("register_bank")->build(site);
    }
}

// One wide bank, each bit of which is read with an enable of its own.
void add_slices_with_own_enables(GATE_DESIGN& design, size_t gate_count) {
    const GATE_SIGNAL clock = design.input("clk"), write_enable = design.input("we");
    const GATE_BUS address = design.inputs("ra", 4);
    GATE_BUS enables = design.decoder("decoder", design.inputs("wa", 4));
    // Gates each word's enable with the common write enable, once for all slices, so the slices
    // have their write side in common.
    for (GATE_SIGNAL& enable : enables) enable = design.and_gate({enable, write_enable});
    for (int i = 0; design.gate_count() < gate_count; ++i) {
        const std::string name = "m" + std::to_string(i);
        const GATE_SIGNAL data = design.input(name + "_d");
        GATE_BUS words;
        // One register per word, all on the same data bit. The size of words, read before the
        // push, numbers them: m0_0, m0_1 and so on.
        for (GATE_SIGNAL enable : enables)
            words.push_back(design.reg(name + "_" + std::to_string(words.size()), data, {clock, enable}));
        const GATE_SIGNAL bit = design.wide_mux(name, address, words);
        // The read register has its own enable, which is what keeps the slices from being read as
        // one wide word.
        design.output(name + "_y", design.reg(name + "_q", bit, {clock, design.input(name + "_enable")}));
    }
}

void recognise(benchmark::State& state, BUILD build) {
    GATE_DESIGN d;
    build(d, state.range(0));
    RTL_FAMILY_INFO* family = rtl_get_family_info(DEV_FAMILY_TESKA);
    MSG_SINK::set([](const MSG_SINK::ENTRY&) {});
    std::list<MSG_POST*> messages;
    OPT_CANDIDATES candidates;
    OPT_RAM_INFERENCE ram;
    // Has to be set before the two steps run, as both work with this list. The list and its
    // candidates belong to the benchmark.
    ram.set_vec_of_block_ram_candidates(&candidates);
    for (auto _ : state) {
        // Synchronous RAMs are looked for first, and the blocks are inferred after that by the
        // same object, on the netlist as the first step leaves it.
        ram.find_sync_ram(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), family);
        ram.infer_ram_blocks(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), family, &messages,
                             false);
    }
    state.counters["candidates"] = candidates.size();
    // Deleted by hand, while the design still exists; the lists hold bare pointers and would free
    // nothing.
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) delete candidate;
    for (MSG_POST* message : messages) delete message;
}

// The argument counts the bits of the RAM.
void rebuild_as_logic(benchmark::State& state) {
    GATE_DESIGN d;
    GATE_SITE site(d, "mem", d.input("clk"));
    site.address_width = 10;
    // Ten address bits give 1024 words, so the width is the bit count divided by 1024, rounded
    // down: 10,000 bits give a width of 9, and 1,000,000 give 976.
    site.data_width = state.range(0) / 1024;
    find_gate_sample("unregistered_read")->build(site);
    cfg_set_value("opt_skip_device_size_tests", "on");
    for (auto _ : state) {
        OPT_RAM_INFERENCE().convert_ram_nodes(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(),
                                              rtl_get_family_info(DEV_FAMILY_TESKA), false);
    }
}

// Each run changes the design.
void once_at_each_size(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Iterations(1)->Unit(benchmark::kMillisecond);
}

// The second argument becomes part of the benchmark's name, and the third is passed on as build.
BENCHMARK_CAPTURE(recognise, samples, add_samples)->Apply(once_at_each_size);
BENCHMARK_CAPTURE(recognise, gates_on_one_address, add_gates_on_one_address)->Apply(once_at_each_size);
BENCHMARK_CAPTURE(recognise, banks_on_one_address, add_banks_on_one_address)->Apply(once_at_each_size);
BENCHMARK_CAPTURE(recognise, banks_with_one_enable, add_banks_with_one_enable)->Apply(once_at_each_size);
BENCHMARK_CAPTURE(recognise, slices_with_own_enables, add_slices_with_own_enables)->Apply(once_at_each_size);
BENCHMARK(rebuild_as_logic)->Apply(once_at_each_size);

}  // namespace
