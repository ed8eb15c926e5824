#include <gtest/gtest.h>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

namespace {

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
        CDB_ATOM_NODE* start = put(design.reg("start", design.input("in"), {clock}), 4, 3);
        pushed = put(design.lut("pushed", "!A", {start}), 2, 3);
        put(design.reg("end", pushed, {clock}), 4, 3);
        for (const ATOM_SIGNAL& sum : design.adder("sum", design.inputs("a", 20), design.inputs("b", 20)))
            put(sum.atom(), 2, 3);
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
    void add_long_path(CDB_ATOM_NODE* path_clock) {
        CDB_ATOM_NODE* from = put(design.reg("from", design.input("other"), {path_clock}), 1, 1);
        put(design.reg("to", from, {path_clock}), 13, 13);
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock;
    CDB_ATOM_NODE* pushed;
};

TEST(LabRepair, GivesAPushedCellTheNearestLabInWhichItIsNotLate) {
    const struct {
        const char* name;
        void (*prepare)(SCENE&);
        float x;
        int gain;  // of the first clock, against the points
    } cases[] = {
        {"there is room", [](SCENE&) {}, 3, 80},
        {"an idle cell makes way", [](SCENE& s) { s.fill_lab_at(3, 3); }, 3, 80},
        {"but not out of its region", [](SCENE& s) { s.design.confine(s.fill_lab_at(3, 3), 3, 3, 3, 3); }, 4,
         520},
        {"its own region holds it", [](SCENE& s) { s.design.confine({s.pushed}, 1, 1, 2, 9); }, 1, -80},
        {"it is not late", [](SCENE& s) { s.add_long_path(s.clock); }, 1, 0},
        {"another clock is worse", [](SCENE& s) { s.add_long_path(s.design.clock("clk2", 1000)); }, 3, 80},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        SCENE scene;
        test.prepare(scene);
        scene.design.begin_stage(KORA_POST_APL_BLE);
        const int before = get_worst_slacks().front();
        scene.design.begin_stage(KORA_POST_QUENCH);
        EXPECT_EQ(std::pair(scene.pushed->get_x(), scene.pushed->get_y()), std::pair(test.x, 3.f));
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
        design.fitter()->annotate_delays();
        EXPECT_EQ(get_worst_slacks(), after);
    }
}

}  // namespace
