/*
 * Checks how cells that lost their place while LABs were built are moved to better ones. Each test
 * brings a design to KORA_POST_APL_BLE, where delays follow the wanted points, notes the worst
 * slacks, goes on to KORA_POST_QUENCH, where LABs are built and repaired, and compares. SCENE
 * supplies a small design with one cell that is sure to be pushed away, and each case changes it
 * before the stages begin.
 */
#include <gtest/gtest.h>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

namespace {

// Updates the timing in full first, so that the slacks reflect the delays of the current stage.
// There is one number per entry of the worst slacks, in their order.
std::vector<int> get_worst_slacks() {
    TDC_TIMES& times = tdc_get_accessories()->get_times();
    times.full_update();
    std::vector<int> slacks;
    for (const auto& [pair, slack] : times.get_worst_slacks()) slacks.push_back(slack);
    return slacks;
}

// A LUT between two registers at (4, 3) wants to be at (2, 3), where a carry chain takes all room. The builder
// pushes it to (1, 3), away from them.
struct SCENE {
    SCENE() {
        clock = design.clock("clk", 1000);
        start = put(design.reg("start", design.input("in"), {clock}), 4, 3);
        pushed = put(design.lut("pushed", "!A", {start}), 2, 3);
        end = put(design.reg("end", pushed, {clock}), 4, 3);
        put_chain("sum", 2, 3);
    }
    void put_chain(const std::string& name, int x, int y) {
        // Twenty bits, added to themselves, are enough to fill a LAB.
        const ATOM_BUS operand = design.inputs(name + "_in", 20);
        for (const ATOM_SIGNAL& sum : design.adder(name, operand, operand)) put(sum.atom(), x, y);
    }
    CDB_ATOM_NODE* put(CDB_ATOM_NODE* cell, int x, int y) {
        design.place(cell, float(x), float(y));
        return cell;
    }
    std::vector<CDB_ATOM_NODE*> fill_lab_at(int x, int y) {
        std::vector<CDB_ATOM_NODE*> luts;
        const ATOM_SIGNAL input = design.input("idle");
        for (int i = 0; i < 20; ++i)
            luts.push_back(put(design.lut("idle" + std::to_string(i), "!A", {input}), x, y));
        return luts;
    }
    // The path runs across the device, from (1, 1) to (13, 13). On the scene's own clock it
    // becomes the worst one, so the pushed LUT no longer counts as late; on another clock it
    // changes nothing for the LUT.
    void add_long_path(CDB_ATOM_NODE* path_clock) {
        CDB_ATOM_NODE* from = put(design.reg("from", design.input("other"), {path_clock}), 1, 1);
        put(design.reg("to", from, {path_clock}), 13, 13);
    }

    // The LAB at (1, 3) has no line left for the LUT's signal, which it needs.
    void use_all_lines() {
        const ATOM_BUS pins = design.inputs("line", 43);
        // Nine LUTs take the 43 pins, eight with five inputs each and the last with three;
        // std::min keeps the last group within the bus.
        for (int i = 0; i < 43; i += 5) {
            const ATOM_BUS inputs(pins.begin() + i, pins.begin() + std::min(i + 5, 43));
            put(design.lut("wide" + std::to_string(i), "A", inputs), 1, 3);
        }
        // The listener needs start in any case. With the pushed LUT in the same LAB its signal
        // stays local, but if the LUT left, it would have to come in over one more line.
        put(design.lut("listener", "A & B", {start, pushed}), 1, 3);
    }
    // The LUT is pushed to (2, 2) and loses 100 ps. Those at (3, 3) would lose only 80, but on the worst path of all.
    void add_critical_rivals() {
        // With (3, 2) and (2, 3) taken by chains, the region leaves the LUT only (2, 2) and the
        // rivals' LAB at (3, 3).
        put_chain("second", 3, 2);
        design.confine({pushed}, 2, 2, 3, 3);
        CDB_ATOM_NODE* fast = design.clock("fast", 500);
        CDB_ATOM_NODE* from = put(design.reg("from", design.input("other"), {fast}), 3, 8);
        std::vector<CDB_ATOM_NODE*> rivals;
        for (int i = 0; i < 20; ++i) {
            rivals.push_back(put(design.lut("rival" + std::to_string(i), "!A", {from}), 3, 3));
            put(design.reg("to" + std::to_string(i), rivals.back(), {fast}), 3, 1);
        }
        // A rival that makes way could only go to (4, 3), off the straight line between its
        // registers in column 3.
        design.confine(rivals, 3, 3, 4, 3);
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE *clock, *start, *pushed, *end;
};

// The gains follow from the distances to the registers at (4, 3). Measured from the wanted point
// (2, 3), a LUT at (1, 3) adds a column in each direction and loses 80 ps, while (3, 3) saves one
// in each direction and gains 80.
TEST(LabRepair, GivesAPushedCellTheNearestLabInWhichItIsNotLate) {
    const struct {
        const char* name;
        void (*prepare)(SCENE&);
        std::pair<float, float> point;
        int gain;  // of the first clock, against the points
    } cases[] = {
        {"there is room", [](SCENE&) {}, {3, 3}, 80},
        {"an idle cell makes way", [](SCENE& s) { s.fill_lab_at(3, 3); }, {3, 3}, 80},
        {"but not out of its region",
         [](SCENE& s) { s.design.confine(s.fill_lab_at(3, 3), 3, 3, 3, 3); },
         {4, 3},
         520},
        {"its own region holds it", [](SCENE& s) { s.design.confine({s.pushed}, 1, 1, 2, 9); }, {1, 3}, -80},
        {"nor at the cost of the worst slack", [](SCENE& s) { s.add_critical_rivals(); }, {2, 2}, -100},
        {"its register comes along", [](SCENE& s) { s.put(s.end, 2, 3); }, {3, 3}, 40},
        {"its LAB can't do without it", [](SCENE& s) { s.use_all_lines(); }, {1, 3}, -80},
        {"it is not late", [](SCENE& s) { s.add_long_path(s.clock); }, {1, 3}, 0},
        {"another clock is worse",
         [](SCENE& s) { s.add_long_path(s.design.clock("clk2", 1000)); },
         {3, 3},
         80},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        // Each case needs its own scene, since prepare and the stages change the design.
        SCENE scene;
        test.prepare(scene);
        scene.design.begin_stage(KORA_POST_APL_BLE);
        const int before = get_worst_slacks().front();
        scene.design.begin_stage(KORA_POST_QUENCH);
        EXPECT_EQ(std::pair(scene.pushed->get_x(), scene.pushed->get_y()), test.point);
        EXPECT_EQ(get_worst_slacks().front() - before, test.gain);
        EXPECT_EQ(FITTER_PLACEMENT_CHECK().find_fault(), "");
    }
}

// A fifth of the sample's cells can't stay at their points.
TEST(LabRepair, KeepsTheWorstSlacksOfTheSample) {
    for (const DEV_FAMILY_ENUM family : {DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO}) {
        ATOM_DESIGN design(family);
        make_atom_sample(design, 2000, 1);
        design.begin_stage(KORA_POST_APL_BLE);
        const int before = std::ranges::min(get_worst_slacks());
        design.begin_stage(KORA_POST_QUENCH);
        const std::vector<int> after = get_worst_slacks();
        EXPECT_GE(std::ranges::min(after), before);
        EXPECT_EQ(FITTER_PLACEMENT_CHECK().find_fault(), "");
        // Annotating all delays once more must not change a slack, so those that the repair left
        // behind already match the final LABs.
        design.fitter()->annotate_delays();
        EXPECT_EQ(get_worst_slacks(), after);
    }
}

}  // namespace
