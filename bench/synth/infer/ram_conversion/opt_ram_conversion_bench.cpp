/*
 * Builds a design with a given number of RAMs, lets inference collect the block RAM candidates,
 * and times only their conversion. The candidate list links the two steps, so the inferencer must
 * be given it before it runs.
 */
#include <benchmark/benchmark.h>

#include "host/common/cmp.h"
#include "host/common/msg.h"
#include "host/samples/gate_design.h"
#include "host/synth/rdb_report.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/opt_ram_block_candidate.h"
#include "synth/infer/ram/opt_ram_inference.h"

namespace {

// So many RAMs behind the same address registers, each of which gets pass-through logic and shadow registers.
void convert_rams(benchmark::State& state) {
    GATE_DESIGN d;
    RDB_REPORT report;
    d.facade()->set_report(&report);
    const GATE_SIGNAL clock = d.input("clk");
    GATE_RAM_PORT port = {d.inputs("wa", 8), d.inputs("d", 8), {}, clock, {}, 8};
    port.read_address = d.regs("address", d.inputs("ra", 8), {.clock = clock, .clear = d.input("clear")});
    for (int i = 0; i < state.range(0); ++i) {
        const std::string number = std::to_string(i);
        port.write_enable = d.input("we" + number);
        d.outputs("q" + number, d.read_data(d.ram("mem" + number, port)));
    }

    // Drops message output, so that printing does not count in the timing.
    MSG_SINK::set([](const MSG_SINK::ENTRY&) {});
    std::list<MSG_POST*> messages;
    OPT_CANDIDATES candidates;
    OPT_RAM_INFERENCE inferencer;
    inferencer.set_vec_of_block_ram_candidates(&candidates);
    inferencer.infer_ram_blocks(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(),
                                rtl_get_family_info(DEV_FAMILY_TESKA), &messages, /*mux_only=*/false);
    for (auto _ : state) opt_convert_candidates(candidates);
    // Has to be read before the loop below frees the posts, which this function owns.
    state.counters["instances"] = messages.size();
    for (MSG_POST* message : messages) delete message;
}

// One iteration only, because the candidates are built outside the timed loop and a second round
// would meet ones already converted.
BENCHMARK(convert_rams)->Arg(100)->Arg(1000)->Arg(10'000)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
