/*
 * Builds small circuits with ATOM_DESIGN and checks that the netlist, the places and the
 * restrictions come out as asked. Each test adds cells first and then, where places matter, calls
 * begin_stage, after which the device, the LABs and the constraints can be asked about the cells.
 * Behaviour is checked by simulation: two netlists count as equal when find_difference returns an
 * empty string.
 */
#include "host/samples/atom_design.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/common/hdb.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/fitter/lblk_lab.h"
#include "host/simulate/atom_simulator.h"
#include "host/timing/tdc.h"

namespace {

constexpr unsigned NO_INDEX = 0xFFFFFFFF;

TEST(ATOM_DESIGN, signals_cross_boxes) {
    // The same circuit in one netlist, and with its middle in a box in a box.
    const auto make = [](ATOM_DESIGN& d, bool has_boxes) {
        const ATOM_SIGNAL clk = d.clock("clk", 1000), a = d.input("a"), b = d.input("b");
        if (has_boxes) d.enter("outer");
        const ATOM_SIGNAL first = d.reg("first", a, {clk});
        if (has_boxes) d.enter("inner");
        const ATOM_SIGNAL second = d.reg("second", d.lut("f", "A & !B", {first, b}), {clk});
        if (has_boxes) d.leave();
        const ATOM_SIGNAL third = d.reg("third", d.lut("g", "A | B", {second, b}), {clk});
        if (has_boxes) d.leave();
        d.output("y", third);
        d.output("z", second);
        return first;
    };
    auto flat = std::make_unique<ATOM_DESIGN>();
    make(*flat, false);
    const int flat_size = flat->netlist()->size(CDB_TRAVERSE::FLAT);
    // The simulator is used after its design is destroyed, so it can't lean on that netlist any
    // more.
    ATOM_SIMULATOR before(flat->netlist());
    flat.reset();

    ATOM_DESIGN boxed;
    const ATOM_SIGNAL first = make(boxed, true);
    // FLAT looks through the boxes, so neither they nor their pins add to the count.
    EXPECT_EQ(boxed.netlist()->size(CDB_TRAVERSE::FLAT), flat_size);
    EXPECT_EQ(boxed.netlist()->size(CDB_TRAVERSE::LOCAL), 6);  // five pins and a box
    EXPECT_EQ(first.atom()->get_instance_name()->get_short_hpath(0), "outer|first");
    EXPECT_EQ(find_difference(before, boxed.netlist()), "");

    // A signal has one pin for each boundary, however many loads there are behind it; clocks stay global.
    CDB_ATOM_NODE* box = nullptr;
    for (CDB_ATOM_NODE* atom : boxed.netlist()->nodes(CDB_TRAVERSE::LOCAL))
        if (atom->is_box()) box = atom;
    // clk, a and b enter the box; b counts once although g reads it there and f one box deeper.
    EXPECT_EQ(box->get_number_of_fanin(), 3);
    int global_pins = 0;
    for (const CDB_ATOM_ITERM* iterm : box->iterms()) global_pins += iterm->get_global_type() != 0;
    EXPECT_EQ(global_pins, 1);
}

TEST(ATOM_DESIGN, stages_find_their_places) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* lut = d.lut("f", "!A", {x});
    CDB_ATOM_NODE* packed = d.reg("packed", lut, {clk});
    CDB_ATOM_NODE* alone = d.reg("alone", packed, {clk});
    CDB_ATOM_NODE* ram = d.ram("ram", clk, alone, {x}, {packed});
    CDB_ATOM_NODE* dsp = d.dsp("dsp", {packed}, {alone});
    CDB_ATOM_NODE* lutram = d.lutram("lutram", clk, packed, {alone}, {alone});
    d.output("y", d.reg("last", lutram, {clk}));
    d.place(alone, 5.25f, 7);
    const FITCC_DEVICE* device = nullptr;
    // device is null until the loop sets it, so this may be called only after begin_stage and the
    // line that fetches the device.
    const auto type_at = [&](const CDB_ATOM_NODE* atom) {
        int px = -1, py = -1;
        atom->get_eplace_location(&px, &py);
        return device->get_physical_location_type(px, py, 0);
    };

    for (const KORA_STRATEGY_TYPE stage : {KORA_PRE_APL_BLE, KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        SCOPED_TRACE(stage);
        d.begin_stage(stage);
        device = FITCC_ENV::s_env->get_device();
        EXPECT_EQ(type_at(x.atom()), DEV_LOCATION_PIN);
        EXPECT_EQ(type_at(ram), DEV_LOCATION_RAM);
        EXPECT_EQ(type_at(dsp), DEV_LOCATION_DSP);
        EXPECT_EQ(type_at(lutram), DEV_LOCATION_LUTRAM_LAB);
        for (const CDB_ATOM_NODE* atom : {x.atom(), ram, dsp, lutram})
            EXPECT_NE(atom->get_location_index(), NO_INDEX);
        for (const CDB_ATOM_NODE* atom : {lut, packed, alone})
            EXPECT_EQ(atom->get_location_index(), NO_INDEX);
        // The LUT feeds only this register, and both share one place at every stage.
        EXPECT_TRUE(lut->get_x() == packed->get_x() && lut->get_y() == packed->get_y());
        EXPECT_GT(lut->get_x(), 0);
        // The fractional place survives until KORA_POST_QUENCH, where the cell sits on a whole
        // grid place. 5.25 has an exact binary form, so a test for equality works.
        EXPECT_EQ(alone->get_x(), stage == KORA_POST_QUENCH ? 5 : 5.25f);
        // A negative LAB number means that the atom is in no LAB, which holds until the last
        // stage.
        EXPECT_EQ(d.fitter()->get_lab_mgr()->get_atom_lab(lut, nullptr, nullptr) >= 0,
                  stage == KORA_POST_QUENCH);
    }
    EXPECT_EQ(tdc_get_clock_util()->get_clock_period(0), 1000);
}

TEST(ATOM_DESIGN, a_grid_has_room_for_what_is_there) {
    // The first five rows ask for a lot of one kind of cell, the last for all kinds at once, so
    // that a grid sized for just one kind would show.
    const struct {
        int pins, rams, dsps, lutrams, registers;
    } rows[] = {
        {620, 0, 0, 0, 0},  {0, 19, 0, 0, 0},   {0, 0, 60, 0, 0},
        {0, 0, 0, 1801, 0}, {0, 0, 0, 0, 5000}, {1500, 50, 100, 2000, 2000},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        ATOM_DESIGN d;
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
        d.inputs("in", row.pins);
        for (int i = 0; i < row.rams; ++i) d.ram("ram" + std::to_string(i), clk, x, {x}, {x});
        for (int i = 0; i < row.dsps; ++i) d.dsp("dsp" + std::to_string(i), {x}, {x});
        for (int i = 0; i < row.lutrams; ++i) d.lutram("lutram" + std::to_string(i), clk, x, {x}, {x});
        d.reg_chain("r", x, row.registers, {clk});
        d.begin_stage(KORA_POST_QUENCH);
        EXPECT_EQ(FITTER_PLACEMENT_CHECK().find_fault(), "");
    }

    ATOM_DESIGN d;
    CDB_ATOM_NODE* far = d.lut("far", "A", {d.input("x")});
    // This design needs little room, but the grid still has to reach out to this place.
    d.put(far, 40, 33, 0);
    d.begin_stage(KORA_POST_QUENCH);
    EXPECT_GE(d.fitter()->get_lab_mgr()->get_atom_lab(far, nullptr, nullptr), 0);
}

TEST(ATOM_DESIGN, bits_of_a_mask_belong_to_inputs_at_0) {
    constexpr uint64_t MASK = 0x9D3C71E8A5264BF0;
    for (const DEV_FAMILY_ENUM family : {DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO}) {
        ATOM_DESIGN d(family);
        d.output("y", d.lut("f", MASK, d.inputs("x", 6)));
        ATOM_SIMULATOR simulator(d.netlist());
        for (int k = 0; k < 6; ++k) {
            uint64_t input = 0;  // in run i of 64: 0 where i has bit k
            // Run 5 is 0b101, so x[0] and x[2] are 0 there and the others 1. The complements of
            // the inputs spell 5 again, the LUT reads bit 5 of the mask, and over all runs the
            // output equals the mask itself.
            for (int i = 0; i < 64; ++i) input |= uint64_t(~i >> k & 1) << i;
            simulator.set_input("x[" + std::to_string(k) + "]", input);
        }
        EXPECT_EQ(simulator.get_output("y"), MASK);
    }
}

TEST(ATOM_DESIGN, cells_keep_slots_and_restrictions) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x");
    CDB_ATOM_NODE* lut = d.lut("f", "!A", {x});
    CDB_ATOM_NODE* reg = d.reg("q", lut, {clk});
    d.output("y", reg);
    CDB_ATOM_NODE* memory = d.lutram("m", clk, x, {x}, {x});
    d.put(lut, 3, 4, 9);
    d.put(reg, 3, 4, 10);
    d.put(memory, 5, 4, 15);
    d.lock(reg);
    d.freeze_lab_of(lut);
    d.confine({lut, reg}, 2, 2, 4, 8);
    d.begin_stage(KORA_POST_QUENCH);

    FITTER_LABMGR* labs = d.fitter()->get_lab_mgr();
    int ale, frag;
    const int lab = labs->get_atom_lab(reg, &ale, &frag);
    EXPECT_EQ(lab, labs->fetch_lab_id_at_location(3, 4, 0));
    // An ALE has 6 slots, so slot 10 is ale 1, frag 4.
    EXPECT_EQ(ale * 6 + frag, 10);
    EXPECT_EQ(labs->get_lab_slots(lab)[9], lut);
    EXPECT_EQ(memory->get_location_index(),
              FITCC_ENV::s_env->get_device()->get_place_info().get_global_id(0, 5, 4, 15));
    EXPECT_TRUE(labs->is_locked_atom(reg));
    EXPECT_FALSE(labs->is_locked_atom(lut));
    // Freezing goes for the whole LAB, which both cells share, while the lock above holds only
    // reg.
    EXPECT_FALSE(labs->is_lab_modifiable(lab));
    FITCC_DESIGN* constraints = FITCC_ENV::s_env->get_design();
    // The upper limits themselves are allowed: x may go up to 4 and y up to 8, so (4, 8) is in and
    // (5, 8) is out.
    EXPECT_TRUE(constraints->may_be_at(int(lut->get_id()), 4, 8));
    EXPECT_FALSE(constraints->may_be_at(int(lut->get_id()), 5, 8));
}

}  // namespace
