#include "fitter/kora/h/kora_tdb_api.h"

#include <benchmark/benchmark.h>

#include <random>

#include "host/common/cfg.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "tests/fitter/kora/design/kora_session.h"

namespace {

class LARGE_DESIGN {
public:
    explicit LARGE_DESIGN(int size) {
        make_atom_sample(m_design, size, 1);
        m_design.begin_stage(KORA_POST_APL_BLE);
        for (CDB_ATOM_NODE* atom : m_design.netlist()->nodes(CDB_TRAVERSE::LOCAL)) {
            if (atom->is_ff()) m_registers.push_back(atom);
            if (atom->is_lcell_comb() && !KORA_DESIGN::is_in_arithmetic_mode(atom)) m_tables.push_back(atom);
        }
        m_session = std::make_unique<KORA_SESSION>(KORA_POST_APL_BLE);
        m_map = timing()->get_wns_map();
    }

    KORA_TDB_API* timing() { return m_session->timing(); }
    KORA_AMU* amu() { return m_session->amu(); }
    const KORA_TDB_API::WNS_MAP& map() { return m_map; }
    CDB_ATOM_NODE* any_table() { return m_tables[m_random() % m_tables.size()]; }
    CDB_ATOM_NODE* any_register() { return m_registers[m_random() % m_registers.size()]; }

private:
    ATOM_DESIGN m_design;
    std::unique_ptr<KORA_SESSION> m_session;  // goes before the design
    KORA_TDB_API::WNS_MAP m_map;
    std::mt19937 m_random;
    std::vector<CDB_ATOM_NODE*> m_registers;
    std::vector<CDB_ATOM_NODE*> m_tables;
};

// One design at a time: they are large, and the engine's objects are one to a process.
LARGE_DESIGN& get_design(const benchmark::State& state, bool taint) {
    static std::unique_ptr<LARGE_DESIGN> design;
    static std::pair<std::int64_t, bool> current;
    if (current != std::pair(state.range(0), taint)) {
        design.reset();
        cfg_set_value("kora_use_tdc_taint", taint ? "on" : "off");
        current = {state.range(0), taint};
        design = std::make_unique<LARGE_DESIGN>(int(state.range(0)));
    }
    return *design;
}

void estimate(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(state, false);
    for (auto _ : state) {
        const KORA_DELAY_HINT hint = {
            3, 4, 5, 6, -1, -1, -1, -1, design.any_table()->get_input_term_by_type(DB_DATAA), false};
        benchmark::DoNotOptimize(design.timing()->get_fdi_delay(hint));
    }
}

void margin(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(state, false);
    for (auto _ : state) {
        benchmark::DoNotOptimize(design.timing()->get_atom_min_margin(design.any_register(), design.map()));
    }
}

void move_and_ask(benchmark::State& state, bool taint) {
    LARGE_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        CDB_ATOM_NODE* atom = design.any_table();
        design.amu()->set_ble_location(atom, int(atom->get_x()), atom->get_y() == 1 ? 2 : 1);
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

void re_source_and_ask(benchmark::State& state, bool taint) {
    LARGE_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        CDB_ATOM_ITERM* load = design.any_table()->get_input_term_by_type(DB_DATAA);
        CDB_ATOM_OTERM* driver = load->get_source(CDB_TRAVERSE::LOCAL);
        design.amu()->change_iterms_source({load}, design.any_register()->get_own_oterm());
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
        design.amu()->change_iterms_source({load}, driver);
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

void duplicate_and_ask(benchmark::State& state, bool taint) {
    LARGE_DESIGN& design = get_design(state, taint);
    for (auto _ : state) {
        CDB_ATOM_OTERM* copy = design.amu()->dup_oterm(design.any_register()->get_own_oterm(), {});
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
        design.amu()->delete_node(copy->get_my_node());
        benchmark::DoNotOptimize(design.timing()->get_wns_map());
    }
}

// All delays estimated anew.
void full_update(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(state, false);
    for (auto _ : state) design.timing()->full_update_timing(true);
}

// Edits that the graph follows at once, and queued ones.
void run_all(int size) {
    const auto add = [size](const char* name, auto run, auto... mode) {
        benchmark::RegisterBenchmark(name, run, mode...)->Arg(size)->Unit(benchmark::kMicrosecond);
    };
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

const bool is_registered = (run_all(10'000), run_all(100'000), run_all(1'000'000), true);

}  // namespace
