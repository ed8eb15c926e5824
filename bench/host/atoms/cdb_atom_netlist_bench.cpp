/*
 * Measures the atom netlist on its own, in time and in memory, on a synthetic design. The walks
 * only read. The edits put back in the same iteration what they took or made, which lets them
 * share one cached design per size with the walks. Building has a design of its own in each
 * iteration, as its release is timed too.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <limits>
#include <memory>
#include <random>

#include "host/atoms/amm.h"
#include "host/common/hdb.h"

namespace {

// Registers and lookup tables of two to six inputs, in instances of a hundred atoms.
struct DESIGN {
    // Declared before amu, which is given its address, and so also destroyed after it.
    HDB_NAMESPACE names;
    CDB_ATOM_NETLIST netlist;
    AMM_ATOM_MOD_UTILITY amu{&names};
    // Entry 0 is the clock and entry i the output of atom i, as each atom adds exactly one.
    std::vector<CDB_ATOM_OTERM*> drivers;

    explicit DESIGN(int atoms) {
        // A fixed seed, so that a given size yields the same design every time.
        std::mt19937 random(1);
        CDB_ATOM_NODE* clock = netlist.create_atom(CDB_ATOM_TYPE_IO, names.get_name("clock"));
        drivers.push_back(clock->add_output_term(DB_PIN_OUT));
        for (int i = 1; i < atoms; ++i) {
            const std::string scope = "block" + std::to_string(i / 100) + "|";
            // Remainders 0 and 1 become registers and 2 to 4 lookup tables, hence two registers in
            // five atoms.
            const bool is_ff = i % 5 < 2;
            const std::string name = (is_ff ? "pipe[" : "sum~") + std::to_string(i) + (is_ff ? "]" : "");
            CDB_ATOM_NODE* atom = netlist.create_atom(is_ff ? CDB_ATOM_TYPE_REGISTER : CDB_ATOM_TYPE_LCELL,
                                                      names.get_name(scope + name));
            // Most signals stay near, as they do in real designs.
            const auto any_driver = [&] {
                // Nine draws in ten reach back over the last 1000 drivers at most, the tenth over
                // all of them.
                const std::size_t reach =
                    random() % 10 ? std::min<std::size_t>(drivers.size(), 1000) : drivers.size();
                // Counts back from the latest driver. Only outputs made earlier can be chosen, so
                // the logic has no loops, and the clock ensures that there is at least one.
                return drivers[drivers.size() - 1 - random() % reach];
            };
            if (is_ff) {
                atom->add_input_term(DB_CLOCK)->link(drivers[0]);
                atom->add_input_term(DB_DATAIN)->link(any_driver());
            } else {
                // The remainder is 2, 3 or 4 on this branch, which gives four, five or six inputs.
                const int inputs = 2 + i % 5;
                for (int k = 0; k < inputs; ++k) {
                    atom->add_input_term(DB_INPUT_PORT_TYPE(DB_DATAA + k))->link(any_driver());
                }
            }
            drivers.push_back(atom->add_output_term(is_ff ? DB_REG_OUT : DB_COMB_OUT));
        }
    }
};

// The design of the last size asked for, shared by the benchmarks that leave it as it was.
DESIGN& get_design(int atoms) {
    static std::unique_ptr<DESIGN> design;
    static int size = 0;
    if (size != atoms) {
        // Frees the old design before the new one is made, so that two large ones are not in
        // memory together.
        design.reset();
        design = std::make_unique<DESIGN>(atoms);
        size = atoms;
    }
    return *design;
}

void sizes(benchmark::internal::Benchmark* b) {
    b->Arg(10'000)->Arg(100'000)->Arg(1'000'000);
}

void build_and_free(benchmark::State& state) {
    double bytes = std::numeric_limits<double>::max();  // the least: process-wide tables grow in leaps
    for (auto _ : state) {
        // Both counters are needed: the first covers blocks in the heap, the second those so large
        // that malloc maps them separately.
        const std::size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        // Goes out of scope at the end of the iteration, after the second reading, so freeing
        // counts for time but not for bytes.
        const DESIGN design(state.range(0));
        const std::size_t after = mallinfo2().uordblks + mallinfo2().hblkhd;
        bytes = std::min(bytes, double(after - before));
    }
    state.counters["bytes_per_atom"] = bytes / state.range(0);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(build_and_free)->Apply(sizes)->Unit(benchmark::kMillisecond);

void walk_atoms(benchmark::State& state) {
    const DESIGN& design = get_design(state.range(0));
    for (auto _ : state) {
        int registers = 0;
        for (const CDB_ATOM_NODE* atom : design.netlist.nodes(CDB_TRAVERSE::FLAT)) registers += atom->is_ff();
        benchmark::DoNotOptimize(registers);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(walk_atoms)->Apply(sizes)->Unit(benchmark::kMillisecond);

void walk_links(benchmark::State& state) {
    const DESIGN& design = get_design(state.range(0));
    // Counts the loads that lead back to their driver. It serves as the number of items and keeps
    // the compiler from dropping the walk.
    long links = 0;
    for (auto _ : state) {
        for (const CDB_ATOM_NODE* atom : design.netlist.nodes(CDB_TRAVERSE::FLAT)) {
            for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
                for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
                    links += load->get_source(CDB_TRAVERSE::FLAT) == oterm;
                }
            }
        }
    }
    state.SetItemsProcessed(links);
}
BENCHMARK(walk_links)->Apply(sizes)->Unit(benchmark::kMillisecond);

// Takes loads from the clock, which has two fifths of the atoms as loads, and gives them back.
void move_load_of_large_driver(benchmark::State& state) {
    DESIGN& design = get_design(state.range(0));
    CDB_ATOM_OTERM* clock = design.drivers[0];
    std::vector<CDB_ATOM_ITERM*> loads;
    // Collected before any move, since moving a load changes the fanout being walked. The
    // remainder by 97 picks about one load in a hundred, so that they lie spread over the list.
    for (CDB_ATOM_ITERM* load : clock->fanout(CDB_TRAVERSE::LOCAL)) {
        if (load->get_my_node()->get_id() % 97 == 0) loads.push_back(load);
    }
    std::size_t next = 0;
    for (auto _ : state) {
        CDB_ATOM_ITERM* load = loads[next++ % loads.size()];
        design.amu.move_load(load, design.drivers[1], nullptr);
        design.amu.move_load(load, clock, nullptr);
    }
}
BENCHMARK(move_load_of_large_driver)->Apply(sizes);

void disconnect_and_connect(benchmark::State& state) {
    DESIGN& design = get_design(state.range(0));
    std::mt19937 random(2);
    for (auto _ : state) {
        // Leaves out entry 0, the clock, whose atom has no input to take below; all other atoms
        // have at least two.
        CDB_ATOM_NODE* atom = design.drivers[1 + random() % (design.drivers.size() - 1)]->get_my_node();
        CDB_ATOM_ITERM* iterm = *atom->iterms().begin();
        // Carries the link from the disconnect to the connect, which restores it from there.
        AMM_CONNECTION connection;
        design.amu.disconnect(iterm, &connection);
        design.amu.connect(&connection, nullptr);
    }
}
BENCHMARK(disconnect_and_connect)->Apply(sizes);

void create_and_delete(benchmark::State& state) {
    DESIGN& design = get_design(state.range(0));
    for (auto _ : state) {
        // The inner call runs first and its atom is deleted at once, so the netlist has its old
        // size after each iteration.
        design.amu.delete_atom(design.amu.create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT,
                                                      design.drivers[1]->get_my_node(), "BENCH"));
    }
}
BENCHMARK(create_and_delete)->Apply(sizes);

void duplicate_and_delete(benchmark::State& state) {
    DESIGN& design = get_design(state.range(0));
    std::mt19937 random(3);
    for (auto _ : state) {
        CDB_ATOM_NODE* copy = nullptr;
        // The draw includes entry 0, so the clock's atom may be copied as well.
        design.amu.duplicate_atom(design.drivers[random() % design.drivers.size()]->get_my_node(), &copy);
        design.amu.delete_atom(copy);
    }
}
BENCHMARK(duplicate_and_delete)->Apply(sizes);

}  // namespace
