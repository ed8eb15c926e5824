/*
 * Checks, with exact figures in picoseconds, how connection delays follow from places and from the
 * kind of connection, how a rotated table input changes its delay, and how the delays of cells
 * reach the edges of the timing graph and stay right when an atom changes. DESIGN and CELLS each
 * build a small netlist. Tests that read edges or slacks call start() first and then look at the
 * graph, while tests that only use delay() or the callbacks ask PTI_DEM directly and need no
 * start(). PLACES is found by the delay model without being passed to it, for as long as the
 * object lives.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/host/timing/timing_design.h"

namespace {

// Answers in the place of a fitter.
class PLACES : public PTI_PLACES {
public:
    struct SLOT {
        int lab, slot;
    };
    std::map<const CDB_ATOM_NODE*, SLOT> slots;
    std::map<int, std::pair<int, int>> labs;
    const CDB_ATOM_NODE* pin = nullptr;  // at the periphery, at 7, 0
    CDB_ATOM_ITERM* dedicated = nullptr;

    // The object registers itself here and takes itself out in the destructor, so a later test in
    // the same process does not reach a dead object.
    PLACES() { set(this); }
    ~PLACES() override { set(nullptr); }

    bool get_lab_slot(const CDB_ATOM_NODE* atom, int* lab, int* slot) override {
        const auto found = slots.find(atom);
        // False means the fitter knows no LAB for this atom. The delay then comes from another
        // source: the periphery, the placement of the atom or its location index.
        if (found == slots.end()) return false;
        *lab = found->second.lab;
        *slot = found->second.slot;
        return true;
    }
    bool get_lab_location(int lab, int* x, int* y) override {
        // Each LAB number used in slots needs an entry in labs, since at() throws for an unknown
        // one.
        std::tie(*x, *y) = labs.at(lab);
        return true;
    }
    bool get_periphery_location(CDB_ATOM_ITERM* iterm, int* x, int* y) override {
        return get_pin_location(iterm->get_my_node(), x, y);
    }
    bool get_periphery_location(CDB_ATOM_OTERM* oterm, int* x, int* y) override {
        return get_pin_location(oterm->get_my_node(), x, y);
    }
    bool get_index_location(unsigned index, int* x, int* y) override {
        *x = *y = int(index);
        return true;
    }
    bool is_dedicated(CDB_ATOM_ITERM* load) override { return load == dedicated; }

private:
    bool get_pin_location(const CDB_ATOM_NODE* atom, int* x, int* y) const {
        if (atom != pin) return false;
        *x = 7;
        *y = 0;
        return true;
    }
};

struct DESIGN : TIMING_DESIGN {
    // The members are initialised in the order of their declaration, and each takes outputs of
    // earlier ones, so they can't be reordered freely. The path runs from in through f to r, and r
    // feeds both carry cells.
    CDB_ATOM_OTERM* clk = clock("clk", 1000);
    CDB_ATOM_NODE* in = pin("in");
    CDB_ATOM_NODE* f = lut("f", {out(in)});
    CDB_ATOM_NODE* r = reg("r", out(f), clk);
    CDB_ATOM_NODE* cell = arith("cell", out(r), out(r), nullptr);
    CDB_ATOM_NODE* next_cell = arith("next_cell", out(r), out(r), cell);

    int delay(CDB_ATOM_ITERM* load) {
        return PTI_DEM::get_instance(nullptr, 0)
            ->get_connection_delay(load->get_source(CDB_TRAVERSE::FLAT), load);
    }
};

TEST(PTI_DEM, placement_points) {
    DESIGN d;
    CDB_ATOM_ITERM* data = d.input(d.r, DB_DATAIN);
    // Without places the delay depends on the kind of connection alone: 60 from the table to its
    // register, 400 from the pin to the table, 10 along the carry chain.
    EXPECT_EQ(d.delay(data), 60);  // both unplaced
    EXPECT_EQ(d.delay(d.input(d.f, DB_DATAA)), 400);
    EXPECT_EQ(d.delay(d.input(d.next_cell, DB_CIN)), 10);
    d.f->set_placement(2, 3);
    // One placed end is not enough for a distance, so the delay stays as it was with none.
    EXPECT_EQ(d.delay(data), 60);
    d.r->set_placement(2, 3);
    EXPECT_EQ(d.delay(data), 60);  // dedicated
    d.r->set_placement(2.4f, 3);
    EXPECT_EQ(d.delay(data), 180);  // one place, two points
    d.r->set_placement(4, 0);
    // Distance costs 40 for each column and 50 for each row on top of 300. From 2, 3 to 4, 0 that
    // is two columns and three rows, hence 530.
    EXPECT_EQ(d.delay(data), 300 + 40 * 2 + 50 * 3);
}

TEST(PTI_DEM, places_of_the_fitter) {
    DESIGN d;
    PLACES places;
    CDB_ATOM_ITERM* data = d.input(d.r, DB_DATAIN);
    places.pin = d.in;
    places.labs = {{5, {4, 4}}, {6, {8, 8}}};
    places.slots = {{d.f, {5, 0}}, {d.r, {5, 1}}};
    d.r->set_placement(1, 1);  // a LAB counts first
    // Both atoms are in LAB 5, so this is a local connection in spite of their different slots.
    EXPECT_EQ(d.delay(data), 180);
    places.dedicated = data;
    EXPECT_EQ(d.delay(data), 60);
    // Only the one load named in dedicated is affected. This connection runs from the pin at 7, 0
    // to LAB 5 at 4, 4, so it gets 300 + 120 + 200 = 620.
    EXPECT_EQ(d.delay(d.input(d.f, DB_DATAA)), 300 + 40 * 3 + 50 * 4);
    places.dedicated = nullptr;
    places.slots[d.r] = {6, 0};
    EXPECT_EQ(d.delay(data), 300 + 90 * 4);
    places.slots.erase(d.r);
    // With neither a slot nor a placement, since -1, -1 counts as none, the location index is
    // asked. PLACES maps index 6 to 6, 6, which is two columns and two rows from LAB 5.
    d.r->set_placement(-1, -1);
    d.r->set_location_index(0, 6);
    EXPECT_EQ(d.delay(data), 300 + 90 * 2);
}

TEST(PTI_DEM, what_a_caller_supposes) {
    struct SUPPOSED : PTI_DEM::CONNECTION_CALLBACKS {
        short x2 = 3;
        bool dedicated = false;
        // Three states: -1 gives no answer, so the coordinates decide; 0 and 1 answer no and yes.
        int same_cluster = -1;
        bool get_pin_locations(short* x1, short* y1, short* x2_out, short* y2, CDB_ATOM_ITERM*,
                               int) override {
            *x1 = *y1 = *y2 = 1;
            *x2_out = x2;
            return true;
        }
        bool get_dedicated(bool* out, CDB_ATOM_ITERM*, int) override {
            *out = dedicated;
            return true;
        }
        bool get_assume_same_cluster(bool* out, CDB_ATOM_ITERM*, int) override {
            *out = same_cluster == 1;
            return same_cluster != -1;
        }
    };
    DESIGN d;
    SUPPOSED supposed;
    const auto get = [&] {
        // This overload returns seconds for rise and fall apart. The factor is the float nearest
        // to 1e12, and rounding is needed because the product is rarely a whole number.
        const PTI_CONNECTION_DELAY delay =
            PTI_DEM::get_instance(nullptr, 0)->get_connection_delay(d.input(d.r, DB_DATAIN), supposed, -1);
        // As the engine turns seconds into picoseconds.
        return int(std::round((delay.max_rise + delay.max_fall) * 0.5f * 999999995904.0f));
    };
    // The cases build on one another, as each changes one field and keeps the rest. Here x goes
    // from 1 to 3 in the same row: 300 + 2 * 40.
    EXPECT_EQ(get(), 380);
    supposed.x2 = 1;
    EXPECT_EQ(get(), 180);
    supposed.same_cluster = 0;
    // The coordinates are equal, but the caller denies a common cluster, so the base of 300 is due
    // with no distance added.
    EXPECT_EQ(get(), 300);
    supposed.dedicated = true;
    EXPECT_EQ(get(), 60);
    supposed.dedicated = false;
    supposed.x2 = -1;
    EXPECT_EQ(get(), 60);  // a place is unknown
}

TEST(PTI_DEM_MISC, pin_that_serves_an_input) {
    DESIGN d;
    d.start();
    CDB_ATOM_ITERM* input = d.input(d.f, DB_DATAA);
    const auto get_delay = [&] { return (*d.node(input)->begin_fanout())->get_max_delay(); };
    // DB_MAX_INPUT_PORT_TYPE stands for no saved rotation, both when read here and when saved
    // below. The input then counts as the port it is on.
    EXPECT_EQ(PTI_DEM_MISC::get_saved_pin_rotation(input), DB_MAX_INPUT_PORT_TYPE);
    EXPECT_EQ(PTI_DEM_MISC::get_rotated_lut_input(input, 25), DB_DATAA);
    EXPECT_EQ(get_delay(), 245);
    PTI_DEM_MISC::save_pin_rotation(input, DB_DATAF);
    EXPECT_EQ(PTI_DEM_MISC::get_rotated_lut_input(input, 25), DB_DATAF);
    // The edge shows the new delay although the test calls no update between saving and reading.
    EXPECT_EQ(get_delay(), 48);
    PTI_DEM_MISC::save_pin_rotation(input, DB_MAX_INPUT_PORT_TYPE);
    EXPECT_EQ(get_delay(), 245);
}

// Timing may hear late, or never, that a terminal went; the next one often has its address.
TEST(PTI_DEM_MISC, pin_is_forgotten_with_its_input) {
    DESIGN d;
    d.start();
    for (int i = 0; i < 10; ++i) {
        CDB_ATOM_NODE* table = d.utility().create_atom(CDB_ATOM_TYPE_LCELL, DB_COMB_OUT, d.f, "NEW");
        CDB_ATOM_ITERM* input = d.input(table, DB_DATAA);
        // A rotation left behind by the table of an earlier round would show up here as soon as
        // the allocator hands out the same address again.
        ASSERT_EQ(PTI_DEM_MISC::get_saved_pin_rotation(input), DB_MAX_INPUT_PORT_TYPE) << i;
        PTI_DEM_MISC::save_pin_rotation(input, DB_DATAF);
        d.utility().delete_atom(table);
    }
}

TEST(CSU_TABLE_TIMING_MODEL, kinds_of_connections) {
    const CSU_TABLE_TIMING_MODEL<CSU_ATOM_NETLIST_TYPES> model;
    const struct {
        CSU_IC_TIMING_ELEMENT element;
        int delay;
    } rows[] = {{{306, 0, 306, 2}, 10},  {{306, 252, 306, 273}, 10}, {{306, 9, 59, 20}, 60},
                {{306, 8, 59, 20}, 60},  {{306, 9, 59, 32}, 400},    {{59, 10, 59, 20}, 400},
                {{59, 10, 306, 12}, 400}};
    // The rows expect the same three delays, 10, 60 and 400, that placement_points expects of
    // unplaced connections.
    for (const auto& row : rows) EXPECT_EQ(model.get_ic_delay(row.element, nullptr).delay, row.delay);
}

// Delays through cells, read off the edges.
struct CELLS : TIMING_DESIGN {
    CDB_ATOM_OTERM* clk = clock("clk", 9000);
    CDB_ATOM_NODE* r = reg("r", nullptr, clk);
    CDB_ATOM_NODE* cell = arith("cell", out(r), out(r), nullptr);
    CDB_ATOM_NODE* memory = ram("memory", {out(r)}, clk);
    CDB_ATOM_NODE* mac = dsp("mac", {out(r)}, clk);

    std::vector<int> delays(CDB_ATOM_ITERM* iterm) {
        std::vector<int> all;
        // The order of the edges matters, because callers compare the whole list.
        for (TDB_EDGE_ITER i = node(iterm)->begin_fanout(); i; ++i) all.push_back((*i)->get_max_delay());
        return all;
    }
    // Reads only the first edge into the node.
    int delay_to(CDB_ATOM_OTERM* oterm) { return (*node(oterm)->begin_fanin())->get_max_delay(); }
};

TEST(TDB_BUILDER, cell_delays) {
    CELLS d;
    d.start();
    EXPECT_EQ(d.delays(d.input(d.cell, DB_DATAB)), (std::vector<int>{238, 238}));
    EXPECT_EQ(d.delays(d.input(d.cell, DB_CIN)), (std::vector<int>{60, 15}));  // to the sum, to the carry
    EXPECT_EQ(d.delays(d.input(d.memory, DB_DATAIN)), std::vector<int>{150});
    EXPECT_EQ(d.delay_to(d.out(d.memory)), 700);
    EXPECT_EQ(d.delays(d.input(d.r, DB_CLOCK)), std::vector<int>{0});
}

TEST(U2B2_DIRECTOR, configured_dsp_block) {
    CELLS d;
    CDB_ATOM_NODE* behind = d.reg("behind", d.out(d.mac), d.clk);
    d.start();
    CDB_ATOM_ITERM* input = d.input(d.mac, DB_AX);
    const unsigned id = d.node(input)->get_id();
    EXPECT_EQ(d.slack(d.input(behind, DB_DATAIN)), 9000 - 120 - 400 - 1800 - 400 - 50);  // through the block

    const struct {
        // Bits 0 to 2 switch on the input registers of levels 0 to 2. The block takes 1800 in all,
        // 600 for each stage. The first register in use sets the input figure, 50 + 600 * level,
        // and the last one sets the output figure, 120 plus the stages behind it. For 6, levels 1
        // and 2 are on: 50 + 600 = 650 and 120 + 600 = 720.
        int levels;  // bit 3: the outputs
        int in, out;
    } rows[] = {{1, 50, 1920}, {2, 650, 1320}, {4, 1250, 720}, {8, 1850, 120}, {6, 650, 720}, {15, 50, 120}};
    CUT_MAC_UNIFIED_UTIL util;
    for (const auto& row : rows) {
        for (int level = 0; level < 3; ++level) {
            util.set_input_port_clock(d.mac, DB_AX,
                                      row.levels >> level & 1 ? CDB_MAC_CLK_0 : CDB_MAC_CLK_NONE, level);
        }
        util.set_output_port_clock(d.mac, DB_RESULTA, row.levels & 8 ? CDB_MAC_CLK_0 : CDB_MAC_CLK_NONE);
        U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
        U2B2_DIRECTOR().work(nullptr, args);
        EXPECT_EQ(d.delays(input), std::vector<int>{row.in}) << row.levels;
        EXPECT_EQ(d.delay_to(d.out(d.mac)), row.out) << row.levels;
        // The path now ends at a register in the block, and another one starts there, so each
        // slack holds only its own part of the 1800.
        EXPECT_EQ(d.slack(input), 9000 - 120 - 400 - row.in);
        EXPECT_EQ(d.slack(d.input(behind, DB_DATAIN)), 9000 - row.out - 400 - 50);
    }
    // The cell was reworked six times, yet the node has to keep its id.
    EXPECT_EQ(d.node(input)->get_id(), id);
}

// Its cell is still there, with edges to the atoms that are annotated.
TEST(U2B2_DIRECTOR, beside_an_atom_deleted_without_a_word) {
    DESIGN d;
    d.start();
    CDB_ATOM_ITERM* load = d.input(d.r, DB_DATAIN);
    // Only the netlist changes here and in the next two calls; the engine still holds the cell of
    // f and its edge to r.
    d.utility().change_source({load}, d.out(d.in), nullptr);
    d.utility().disconnect(d.input(d.f, DB_DATAA), nullptr);
    d.utility().delete_atom(d.f);
    U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
    args.only_listed = true;
    // Only r is listed, so the director has to cope with the stale neighbour while it annotates r.
    args.atom_ids.insert(d.r->get_id());
    U2B2_DIRECTOR().work(nullptr, args);
    EXPECT_EQ((*d.node(load)->begin_fanin())->get_src_oterm(), d.out(d.in));
}

// An atom without a word to timing gets its cell from the director, and its report is cleared.
TEST(U2B2_DIRECTOR, unknown_atom) {
    CELLS d;
    d.start();
    CDB_ATOM_NODE* atom = d.utility().create_atom(CDB_ATOM_TYPE_REGISTER, DB_REG_OUT, d.r, "NEW");
    atom->add_input_term(DB_DATAIN)->link(d.out(d.r));
    atom->add_input_term(DB_CLOCK)->link(d.clk);
    TDC_ATOM_NETLIST_TAINT_MANAGER& taint = *tdc_get_atom_netlist_taint_manager();
    // With preserve the report has to survive the director's work; without it the report is
    // cleared. Both rounds must give the atom its right slack.
    for (const bool preserve : {true, false}) {
        taint.indicate_that_atom_netlist_is_modified(atom->get_id());
        d.incr().set_preserve_tainting(preserve);
        U2B2_DIRECTOR_ARGS args = U2B2_DIRECTOR_ARGS::get_default_args();
        args.only_listed = true;
        args.atom_ids.insert(atom->get_id());
        args.atom_ids.insert(99999);  // deleted meanwhile
        U2B2_DIRECTOR().work(nullptr, args);
        EXPECT_EQ(taint.tdc_reflects_atom_netlist_exactly(), !preserve);
        EXPECT_EQ(d.slack(d.input(atom, DB_DATAIN)), 9000 - 120 - 400 - 50);
    }
}

}  // namespace
