/*
 * Times the timing engine on large generated designs, both from scratch and after single edits. A
 * design is built once for a size and shared by the benchmarks of that size, so those that rewire
 * or duplicate put the netlist back as it was. An edit goes into the netlist first and is then
 * told to the incremental timing, and the question for the worst slacks makes the engine bring
 * itself up to date. Registration goes by size, which keeps the number of builds low.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "host/timing/rtm.h"
#include "host/timing/tdc_times.h"
#include "tests/host/timing/timing_design.h"

namespace {

// Groups of 16 registers with six levels of eight tables behind them, which feed the registers of
// the next group. All registers are on one clock and one enable.
class LARGE_DESIGN : public TIMING_DESIGN {
public:
    explicit LARGE_DESIGN(int size) {
        CDB_ATOM_OTERM* clk = clock("clk", 3000);
        CDB_ATOM_OTERM* enable = out(reg("enable", nullptr, clk));
        // Side of the square of places on which the groups are laid out. A size of 10,000 gives
        // 156 groups and a side of 12 + 1 = 13; the added 1 makes up for rounding down and keeps
        // the side above zero for small sizes.
        const int side = int(std::sqrt(size / 64)) + 1;
        // The first group has no group before it, so all its registers read the enable.
        std::vector<CDB_ATOM_OTERM*> level = {enable};
        for (int group = 0; group < size / 64; ++group) {
            const std::string name = std::to_string(group) + "_";
            // Captures level by reference, so the same lambda draws from whichever row is current
            // when it is called.
            const auto any_output = [&] { return level[m_random() % level.size()]; };
            std::vector<CDB_ATOM_OTERM*> next;
            const auto place = [&](CDB_ATOM_NODE* atom) {
                // The 64 atoms of a group share one place, row by row: group 14 on a side of 13
                // gets x = 1 + 1 = 2 and y = 1 + 1 = 2.
                atom->set_placement(float(1 + group % side), float(1 + group / side));
                next.push_back(out(atom));
            };
            for (int i = 0; i < 16; ++i) {
                m_registers.push_back(reg("r" + name + std::to_string(i), any_output(), clk));
                m_registers.back()->add_input_term(DB_ENA)->link(enable);
                place(m_registers.back());
            }
            for (int i = 0; i < 48; ++i) {
                // Starts a new row every 8 tables: the atoms placed since the last switch become
                // the drivers, and next is emptied for the new row. At i = 0 these are the 16
                // registers, at i = 8 the first 8 tables. Tables thus read only the row before
                // them, and no loop can arise.
                if (i % 8 == 0) level = std::exchange(next, {});
                const std::vector<CDB_ATOM_OTERM*> inputs = {any_output(), any_output(), any_output(),
                                                             any_output()};
                m_tables.push_back(lut("t" + name + std::to_string(i), inputs));
                place(m_tables.back());
            }
            // The sixth row of tables is still in next here; it drives the registers of the
            // following group.
            level = next;
        }
        // Comes after the last atom and connection, when the netlist is complete.
        start();
        // The first question is asked here, so that the benchmarks time updates and not the first
        // calculation.
        incr().get_wns_map();
    }

    CDB_ATOM_NODE* any_table() { return m_tables[m_random() % m_tables.size()]; }
    CDB_ATOM_NODE* any_register() { return m_registers[m_random() % m_registers.size()]; }

private:
    // Default seed, so a size gives the same design in every process. The picks of any_table and
    // any_register continue the same sequence.
    std::mt19937 m_random;
    std::vector<CDB_ATOM_NODE*> m_registers;
    std::vector<CDB_ATOM_NODE*> m_tables;
};

// One design at a time: they are large, and timing is one to a process.
LARGE_DESIGN& get_design(int size) {
    static std::unique_ptr<LARGE_DESIGN> design;
    static int current_size = 0;
    if (current_size != size) {
        // The old design has to go first: make_unique alone would build the new one while the old
        // still existed. References from earlier calls with another size end here.
        design.reset();
        design = std::make_unique<LARGE_DESIGN>(size);
        current_size = size;
    }
    return *design;
}

void full_analysis(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    for (auto _ : state) {
        // A new object in each iteration, beside the design's own incremental timing, so nothing
        // is carried over from the last analysis. The clock has the period the constructor used
        // and must be known before the update.
        TDC_TIMES times(design.graph());
        times.add_clock(3000, design.netlist().find_atom(1)->get_output_term_by_type(DB_PIN_OUT));
        times.full_update();
        benchmark::DoNotOptimize(times.get_slack_orders().size());
    }
}

void move_and_ask(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    for (auto _ : state) {
        CDB_ATOM_NODE* atom = design.any_table();
        // Changes y every time: a table at y = 7 goes to 1, at its next turn to 2, then back to 1.
        // A fixed target would turn later moves into no change at all.
        atom->set_placement(atom->get_x(), atom->get_y() == 1 ? 2 : 1);
        for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
            TDB_EDGE* edge = *design.node(iterm)->begin_fanin();
            // Asked for after the move, since the delay has to reflect the new place. The one
            // value is used for all four delays of the edge.
            const int delay =
                PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(edge->get_src_oterm(), iterm);
            edge->set_4_delays(delay, delay, delay, delay);
        }
        // Asking after each move makes an iteration pay for its own update, instead of letting
        // edits pile up.
        benchmark::DoNotOptimize(design.incr().get_wns_map());
    }
}

void re_source(LARGE_DESIGN& design, CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver) {
    // The netlist gets its new connection first; then the timing drops the old edge of the load
    // and takes the new one.
    design.utility().change_source({load}, driver, nullptr);
    design.incr().disconnect(load);
    design.incr().connect(driver, load);
    benchmark::DoNotOptimize(design.incr().get_wns_map());
}

void re_source_and_ask(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    for (auto _ : state) {
        CDB_ATOM_NODE* atom = design.any_table();
        CDB_ATOM_ITERM* load = design.input(atom, DB_DATAB);
        // Must be read before the first change, as the netlist no longer knows it afterwards.
        CDB_ATOM_OTERM* old_driver = load->get_source(CDB_TRAVERSE::LOCAL);
        // The new driver already feeds the same table through another input, so it lies ahead of
        // the table and the edit cannot close a loop.
        re_source(design, load, design.input(atom, DB_DATAA)->get_source(CDB_TRAVERSE::LOCAL));
        // Puts the connection back, so an iteration is two edits and two questions and leaves the
        // design as it found it.
        re_source(design, load, old_driver);
    }
}

// A table that feeds itself, as a latch does, must not slow down edits elsewhere.
void re_source_beside_a_latch(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    CDB_ATOM_NODE* latch = design.any_table();
    CDB_ATOM_ITERM* feedback = design.input(latch, DB_DATAB);
    CDB_ATOM_OTERM* old_driver = feedback->get_source(CDB_TRAVERSE::LOCAL);
    // Closes the loop from the table's output to its own input. This lies outside the timed loop,
    // which is the one in re_source_and_ask.
    re_source(design, feedback, design.out(latch));
    re_source_and_ask(state);
    // Opens the loop again; the design is shared, and the benchmarks after this one would
    // otherwise run with the latch in it.
    re_source(design, feedback, old_driver);
}

// A register on the clock and enable of all others.
void duplicate_register_and_ask(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    for (auto _ : state) {
        CDB_ATOM_NODE* reg = design.any_register();
        CDB_ATOM_NODE* copy = nullptr;
        design.utility().duplicate_atom(reg, &copy);
        // The copy gets its delays before the incremental timing is told of it in the next step.
        PTI_DELAY_ANNOTATOR(nullptr).rebuild_netlist_for_atoms({copy}, {}, 2);
        design.incr().duplicate_output(design.out(reg), design.out(copy));
        benchmark::DoNotOptimize(design.incr().get_wns_map());
        // The timing lets go of the copy while the atom still exists; only then is it deleted from
        // the netlist. Without the deletion the design would grow with each iteration.
        design.incr().delete_atom(copy);
        design.utility().delete_atom(copy);
        benchmark::DoNotOptimize(design.incr().get_wns_map());
    }
}

void worst_nodes(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    // Taken once, ahead of the loop, so that only the search for the nodes is timed.
    const TDC_WNS_MAP map = design.incr().get_wns_map();
    std::vector<TDB_NODE*> nodes;
    for (auto _ : state) {
        // Clearing keeps the capacity, so later iterations seldom have to allocate.
        nodes.clear();
        design.incr().get_min_margin_nodes(nodes, nullptr, map);
    }
}

void clock_skews(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    RTM_UTILITY& utility = *tdc_get_accessories()->get_rtm_utility();
    for (auto _ : state) {
        utility.prepare();
        utility.compute_skews();
    }
    // Runs after the timed loop and asks for the slacks once more, so that work left over from the
    // skews is not charged to the next benchmark on this design.
    utility.prepare();
    design.incr().get_wns_map();
}

// As after a placement: all cells, connections and delays, and the question after it.
void annotate_all(benchmark::State& state) {
    LARGE_DESIGN& design = get_design(int(state.range(0)));
    for (auto _ : state) {
        U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
        U2B2_DIRECTOR().work(nullptr, args);
        benchmark::DoNotOptimize(design.incr().get_wns_map());
    }
}

// Registers all benchmarks of one size together. The library runs them in this order by default,
// so get_design builds 3 designs for the 24 runs; going function by function would change the
// size, and rebuild, at nearly every run.
void run_all(int size) {
    const std::pair<const char*, void (*)(benchmark::State&)> all[] = {
        {"full_analysis", full_analysis},
        {"move_and_ask", move_and_ask},
        {"re_source_and_ask", re_source_and_ask},
        {"re_source_beside_a_latch", re_source_beside_a_latch},
        {"duplicate_register_and_ask", duplicate_register_and_ask},
        {"worst_nodes", worst_nodes},
        {"clock_skews", clock_skews},
        {"annotate_all", annotate_all},
    };
    for (const auto& [name, run] : all)
        benchmark::RegisterBenchmark(name, run)->Arg(size)->Unit(benchmark::kMicrosecond);
}

// The comma expression registers everything while statics are initialised, before main runs the
// benchmarks. No design is built at that point, since get_design makes it on first use.
const bool is_registered = (run_all(10'000), run_all(100'000), run_all(1'000'000), true);

}  // namespace
