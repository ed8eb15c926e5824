// Each kind of edit as a trial makes it: marker, edit, undo, marker freed. The cost must be that of what the
// edit touches, whatever the size of the design.
#include <benchmark/benchmark.h>

#include "bench/fitter/kora/kora_bench_design.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cga.h"

namespace {

// A register gives its DATAIN, any other atom its DATAA; callers use the result unchecked, so the
// atom must have that input.
CDB_ATOM_ITERM* data(CDB_ATOM_NODE* atom) {
    return atom->get_input_term_by_type(atom->is_ff() ? DB_DATAIN : DB_DATAA);
}

// The disconnect fills in the link that the connect then reads, so the two must run in this order
// on the same object.
void relink(KORA_AMU* amu, CDB_ATOM_ITERM* iterm) {
    KORA_AMU_CONNECTION link;
    amu->disconnect_iterm(iterm, &link, false);
    link.dst_atom = nullptr;
    amu->connect_iterm(&link, true);
}

// One load or none: a driver without fanout gives an empty list, and the duplicate is then asked
// for without loads to take over.
std::vector<CDB_ATOM_ITERM*> first_load(CDB_ATOM_OTERM* driver) {
    CDB_ATOM_ITERM* load = driver->get_first_fanout(CDB_TRAVERSE::LOCAL);
    if (!load) return {};
    return {load};
}

// The table that passes its input A through unchanged, the simplest logic a new LUT can have.
CDB_LUTMASK buffer() {
    CDB_LUTMASK mask;
    mask.set_equation("A", true);
    return mask;
}

// A plain function pointer, so the lambdas below can capture nothing: an edit finds its atoms
// through the design it is given.
struct EDIT {
    const char* name;
    void (*make)(KORA_BENCH_DESIGN&);
};

// The atoms are drawn anew at each call, so a run covers many places in the design. "nothing"
// gives the cost of the marker and the draw-free loop alone, to be subtracted from the other
// results.
const EDIT EDITS[] = {
    {"nothing", [](KORA_BENCH_DESIGN&) {}},
    {"relink_input", [](KORA_BENCH_DESIGN& d) { relink(d.amu(), data(d.any_lut())); }},
    {"relink_clock",
     [](KORA_BENCH_DESIGN& d) { relink(d.amu(), d.any_ff()->get_input_term_by_type(DB_CLOCK)); }},
    {"delete_input",
     [](KORA_BENCH_DESIGN& d) { d.amu()->disconnect_iterm(data(d.any_lut()), nullptr, true); }},
    {"change_source",
     [](KORA_BENCH_DESIGN& d) {
         // Kept in a variable, because another any_lut() would draw another LUT, while the test
         // and the edit must concern the same input.
         CDB_ATOM_ITERM* iterm = data(d.any_lut());
         // A block's output goes with its last load, which this edit could not undo.
         if (d.amu()->is_lonely_oterm(iterm->get_source(CDB_TRAVERSE::LOCAL), 1)) return;
         d.amu()->change_iterms_source({iterm}, d.any_ff()->get_own_oterm());
     }},
    {"roll_input",
     [](KORA_BENCH_DESIGN& d) {
         // The source must be that of the very input being rolled, hence one draw for both
         // arguments.
         CDB_ATOM_ITERM* iterm = data(d.any_lut());
         d.amu()->roll_connect(iterm->get_source(CDB_TRAVERSE::LOCAL), -1, iterm, true, true, 0);
     }},
    {"invert_input",
     [](KORA_BENCH_DESIGN& d) { d.amu()->invert_iterm(d.any_ff()->get_input_term_by_type(DB_CLOCK)); }},
    {"move_all_loads",
     [](KORA_BENCH_DESIGN& d) {
         d.amu()->move_all_loads(d.any_lut()->get_own_oterm(), d.any_ff()->get_own_oterm());
     }},
    {"duplicate_lut",
     [](KORA_BENCH_DESIGN& d) {
         // The load handed over has to be one of this driver's own, so both come from a single
         // draw.
         CDB_ATOM_OTERM* driver = d.any_lut()->get_own_oterm();
         d.amu()->dup_oterm(driver, first_load(driver));
     }},
    {"duplicate_register",
     [](KORA_BENCH_DESIGN& d) {
         CDB_ATOM_OTERM* driver = d.any_ff()->get_own_oterm();
         d.amu()->dup_oterm(driver, first_load(driver));
     }},
    {"create_lut", [](KORA_BENCH_DESIGN& d) { d.amu()->create_comb_node(d.any_lut(), "NEW", buffer()); }},
    {"create_register", [](KORA_BENCH_DESIGN& d) { d.amu()->create_ff_node(d.any_ff(), "NEW"); }},
    {"create_and_delete",
     [](KORA_BENCH_DESIGN& d) { d.amu()->delete_node(d.amu()->create_ff_node(d.any_ff(), "NEW")); }},
    {"set_mask", [](KORA_BENCH_DESIGN& d) { d.amu()->set_lutmask(d.any_lut(), 5); }},
    {"set_parameter",
     [](KORA_BENCH_DESIGN& d) { d.amu()->set_enum_data(d.any_ff(), CGA_FF_PULSE_WIDTH, 3); }},
    {"rotate_pin", [](KORA_BENCH_DESIGN& d) { d.amu()->set_iport(data(d.any_lut()), DB_DATAF); }},
    {"set_location",
     [](KORA_BENCH_DESIGN& d) {
         // The target is the place of a register drawn at random, so the distance of the move
         // varies from one iteration to the next.
         const CDB_ATOM_NODE* other = d.any_ff();
         d.amu()->set_location(d.any_lut(), -1, other->get_x(), other->get_y(), true);
     }},
    {"move_to_lab", [](KORA_BENCH_DESIGN& d) { d.amu()->move_to_lab(d.any_lut(), d.any_lab(), -1, -1); }},
    {"leave_lab", [](KORA_BENCH_DESIGN& d) { d.amu()->remove_atom_from_lab(d.any_ff()); }},
    {"annotate", [](KORA_BENCH_DESIGN& d) { d.amu()->annotate_atom(d.any_lut(), true, true, false); }},
    {"set_cell_delay",
     [](KORA_BENCH_DESIGN& d) {
         KORA_TDB_API* timing = d.timing();
         d.amu()->annotate_cell_edge(
             timing->get_fwd_cell_edge(timing->get_tdb_node_from_iterm(data(d.any_lut()))), {});
     }},
};

// Going back to the marker in each iteration means that the next one starts from the same netlist,
// and that the shared design can serve the next kind of edit. The undo is therefore part of the
// time.
void try_edit(benchmark::State& state, const EDIT& edit, int atoms) {
    KORA_BENCH_DESIGN& design = KORA_BENCH_DESIGN::get(atoms, KORA_POST_QUENCH);
    KORA_AMU* amu = design.amu();
    for (auto _ : state) {
        // The marker has to be taken before the edit, and may be freed only after the return to
        // it.
        KORA_CTREE_MARKER* marker = amu->ctree()->get_marker();
        edit.make(design);
        amu->ctree()->goto_marker(marker);
        amu->ctree()->free_marker(marker);
    }
}

// Registers while statics are initialised, before main. The sizes form the outer loop, so that in
// the order of registration the design is made twice in all and not again for each edit.
const bool s_are_registered = [] {
    for (const int atoms : {10'000, 1'000'000}) {
        for (const EDIT& edit : EDITS) {
            const std::string name = std::string(edit.name) + "/" + std::to_string(atoms);
            benchmark::RegisterBenchmark(name.c_str(), try_edit, edit, atoms);
        }
    }
    return true;
}();

}  // namespace
