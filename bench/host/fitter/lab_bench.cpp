/*
 * Times the packing of atoms into LABs and the legality work on finished LABs. Both parts start
 * from the same sample netlist, made with a fixed seed and brought to a stage of the fitter.
 * Building puts the atoms back where they were before each timed build, while the LAB checks leave
 * the design alone and step through its LABs, one to an iteration.
 */
#include <benchmark/benchmark.h>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"

namespace {

void build_labs(benchmark::State& state) {
    ATOM_DESIGN design;
    make_atom_sample(design, int(state.range(0)), 1);
    design.begin_stage(KORA_POST_APL_BLE);
    // The positions are read once, before the first build, and put back in each iteration. Without
    // them a later build would start from whatever the one before it left behind.
    std::vector<std::pair<CDB_ATOM_NODE*, std::pair<float, float>>> points;
    for (CDB_ATOM_NODE* atom : design.netlist()->nodes(CDB_TRAVERSE::FLAT)) {
        points.push_back({atom, {atom->get_x(), atom->get_y()}});
    }
    for (auto _ : state) {
        state.PauseTiming();
        for (const auto& [atom, point] : points) atom->set_placement(point.first, point.second);
        design.fitter()->get_lab_mgr()->create_lab_database(0);
        design.fitter()->annotate_delays();
        state.ResumeTiming();
        if (!design.fitter()->build_labs()) state.SkipWithError("cells without a LAB");
    }
}
BENCHMARK(build_labs)->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

// One check after the other, through all LABs of the design.
template <typename CHECK>
void check_labs(benchmark::State& state, CHECK check) {
    ATOM_DESIGN design;
    make_atom_sample(design, int(state.range(0)), 1);
    design.begin_stage(KORA_POST_QUENCH);
    FITTER_LABMGR* labs = design.fitter()->get_lab_mgr();
    const LBLK_OPTS opts{2, {}, 0xFFFF, 0xFFFF};
    int lab = 0;
    for (auto _ : state) {
        // Filling the transaction is inside the timed loop, so the figures of apply and check_only
        // both contain it and can be compared with each other. Null slots are empty and are left
        // out.
        LBLK_TX_ON_ATOMS tx;
        const std::vector<CDB_ATOM_NODE*>& slots = labs->get_lab_slots(lab);
        for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
            if (slots[slot]) tx.place(slot, slots[slot]);
        }
        benchmark::DoNotOptimize(check(tx, opts));
        // Wraps round after the last LAB: with 3 LABs the order is 0, 1, 2, 0. The figure is thus
        // an average over LABs of differing content.
        lab = (lab + 1) % labs->num_labs();
    }
}

void apply(benchmark::State& state) {
    check_labs(state, [](LBLK_TX_ON_ATOMS& tx, const LBLK_OPTS& opts) { return LBLK_LAB().apply(tx, opts); });
}
BENCHMARK(apply)->Arg(10'000)->Arg(100'000)->Arg(1'000'000);

void check_only(benchmark::State& state) {
    check_labs(state, [](LBLK_TX_ON_ATOMS& tx, const LBLK_OPTS& opts) {
        LBLK_ILLEGALITY_REASON reason;
        return LBLK_LAB().check_only(tx, opts, reason);
    });
}
BENCHMARK(check_only)->Arg(10'000)->Arg(100'000)->Arg(1'000'000);

}  // namespace
