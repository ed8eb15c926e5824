#include "synth/infer/shift_reg/opt_shift_reg_inference.h"

#include "bench/synth/infer/inference_bench.h"
#include "host/synth/ssc_timing.h"

namespace {

void infer_shift_registers(benchmark::State& state, void (*build)(GATE_DESIGN&, size_t)) {
    time_inference(state, DEV_FAMILY_MORPA, build, [](const INFER_CONTEXT& c) {
        OPT_SHIFT_REG_INFERENCE inference;
        inference.recognize_shift_registers(c.elab_info, c.netlist, c.facade, c.hierarchy, c.family_info,
                                            c.messages,
                                            /*honour_critical_clock=*/true, /*no_timing=*/false);
    });
}

// A hundred gates each: 10,000 chains in a million.
void add_chains(GATE_DESIGN& d, size_t gates, const std::string& separator, GATE_SIGNAL clock) {
    for (int i = 0; d.gate_count() < gates; ++i) {
        const std::string name = "u" + std::to_string(i) + separator;
        d.output(name + "y", d.reg_chain(name + "r", d.input(name + "d"), 98, {clock}).back());
    }
}

// Alike, but each in a hierarchy of its own.
void separate_chains(GATE_DESIGN& d, size_t gates) {
    add_chains(d, gates, "|", d.input("clock"));
}
BENCHMARK_CAPTURE(infer_shift_registers, separate, separate_chains)->Apply(up_to_a_million);

void one_timed_bus(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock");
    sutil_set_clock_period(clock.driver(), 5000);
    add_chains(d, gates, "_", clock);
}
BENCHMARK_CAPTURE(infer_shift_registers, timed_bus, one_timed_bus)->Apply(up_to_a_million);

void one_long_chain(GATE_DESIGN& d, size_t gates) {
    d.output("y", d.reg_chain("r", d.input("d"), gates, {d.input("clock")}).back());
}
BENCHMARK_CAPTURE(infer_shift_registers, long, one_long_chain)->Apply(up_to_a_million);

// Runs of 4 and 8 in turn: the estimate from each of them reaches to the end.
GATE_SIGNAL add_uneven_runs(GATE_DESIGN& d, size_t gates, GATE_SIGNAL data, GATE_SIGNAL clock) {
    const GATE_SIGNAL other_clock = d.input("other_clock");
    for (int i = 0; d.gate_count() < gates; ++i) {
        const std::string name = "r" + std::to_string(i);
        data = d.reg_chain(name, data, i % 2 ? 8 : 4, {clock}).back();
        d.output(name + "_y", d.reg(name + "_tap", data, {other_clock}));
    }
    return data;
}

void uneven_taps(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock");
    add_uneven_runs(d, gates, d.input("d"), clock);
}
BENCHMARK_CAPTURE(infer_shift_registers, uneven_taps, uneven_taps)->Apply(up_to_a_million);

void uneven_ring(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock");
    const GATE_BUS run = d.reg_chain("first", GATE_SIGNAL::gnd(), 4, {clock});
    d.connect(run[0], CDB_SGATE_DFF::DATA, add_uneven_runs(d, gates, run.back(), clock));
}
BENCHMARK_CAPTURE(infer_shift_registers, uneven_ring, uneven_ring)->Apply(up_to_a_million);

// The plain run at the end is taken first, and then every estimate before it is too high.
void lost_end(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock");
    const GATE_SIGNAL tap = add_uneven_runs(d, gates / 2, d.input("d"), clock);
    d.output("y", d.reg_chain("end", tap, gates / 2, {clock}).back());
}
BENCHMARK_CAPTURE(infer_shift_registers, lost_end, lost_end)->Apply(up_to_a_million);

// The chain can't go on at any of the many loads of its last register.
void wide_end(GATE_DESIGN& d, size_t gates) {
    const GATE_SIGNAL clock = d.input("clock");
    const GATE_SIGNAL last = d.reg_chain("r", d.input("d"), gates / 2, {clock}).back();
    d.outputs("y", d.regs("load", GATE_BUS(gates / 2, last), {clock}));
}
BENCHMARK_CAPTURE(infer_shift_registers, wide_end, wide_end)->Apply(up_to_a_million);

}  // namespace
