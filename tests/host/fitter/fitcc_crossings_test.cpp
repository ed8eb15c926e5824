/*
 * Checks which registers FITCC_CROSSINGS takes to hear another clock, or to be heard by one. The
 * first test holds a fixed design against a table of expected answers. The second lets one object
 * follow random edits and compares it with a new object built from the netlist as it then is. In
 * both, the design is built and begin_stage called before the first FITCC_CROSSINGS is made.
 */
#include "host/fitter/fitcc_crossings.h"

#include <gtest/gtest.h>

#include <random>

#include "host/samples/atom_design.h"

namespace {

TEST(FitccCrossings, SeesThroughTables) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL a = d.input("a"), clk = d.clock("clk", 1000), other_clk = d.clock("other_clk", 1000);
    const auto logic = [&](const char* name, const ATOM_BUS& inputs) { return d.lut(name, "A & B", inputs); };

    // Both registers sample the same pin, but far runs on other_clk. The cells below bring its
    // signal to clk registers in different ways.
    const ATOM_SIGNAL near = d.reg("near", a, {clk}), far = d.reg("far", a, {other_clk});
    const ATOM_SIGNAL inner = logic("inner", {near, a}), mixed = logic("mixed", {far, inner});
    const ATOM_SIGNAL meeting = d.reg("meeting", mixed, {clk});
    // far reaches the clear here and the enable of "enabled". The table below expects the enable
    // to count as hearing another clock and the clear not to.
    const ATOM_SIGNAL plain = d.reg("plain", inner, {.clock = clk, .clear = far});
    const ATOM_SIGNAL falling = d.reg("falling", plain, {!clk});
    // An inverted clock is still the same clock, whether inverted at the pin or by a table in
    // front of it.
    const ATOM_SIGNAL inverted_clock = d.reg("inverted_clock", plain, {d.lut("inverted_clk", "!A", {clk})});
    const ATOM_SIGNAL enabled = d.reg("enabled", plain, {.clock = clk, .enable = far});
    // The memory itself runs on other_clk, so its reader on clk hears another clock.
    const ATOM_BUS memory = d.outputs_of(d.ram("ram", other_clk, far, {far}, {far}), DB_PORT_B_DATA_OUT, 1);
    const ATOM_SIGNAL behind_ram = d.reg("behind_ram", memory[0], {clk});
    // This one runs on clk, and far enters by the last list alone. The reader still hears far, so
    // that input is seen through as a table's would be.
    const ATOM_SIGNAL lutram = d.lutram("lutram", clk, plain, {plain}, {far});
    const ATOM_SIGNAL behind_lutram = d.reg("behind_lutram", lutram, {clk});
    d.begin_stage(KORA_PRE_APL_BLE);

    struct ROW {
        ATOM_SIGNAL ff;
        bool hears_other, is_heard_by_other;
    };
    const ROW rows[] = {
        {near, false, false},   {far, false, true},        {meeting, true, false},
        {plain, false, false},  {falling, false, false},   {inverted_clock, false, false},
        {enabled, true, false}, {behind_ram, true, false}, {behind_lutram, true, false},
    };
    FITCC_CROSSINGS crossings(d.netlist(), d.utility());
    for (const auto& [ff, hears_other, is_heard_by_other] : rows) {
        SCOPED_TRACE(ff.atom()->get_string_hpath());
        EXPECT_EQ(crossings.hears_other_clock(ff.atom()), hears_other);
        EXPECT_EQ(crossings.is_heard_by_other_clock(ff.atom()), is_heard_by_other);
    }
    // The question is about a signal and the registers behind the cell it enters. Behind mixed
    // stands meeting on clk: far is foreign to it, inner carries near from the same clock, and the
    // pin has no clock.
    EXPECT_TRUE(crossings.is_foreign_to_listeners(far.driver(), mixed.atom()));
    EXPECT_FALSE(crossings.is_foreign_to_listeners(inner.driver(), mixed.atom()));
    EXPECT_FALSE(crossings.is_foreign_to_listeners(a.driver(), mixed.atom()));
}

// After any edits it must know each crossing that a look at the netlist as it is then finds.
TEST(FitccCrossings, MissesNothingAfterEdits) {
    // The fixed seed brings back the same designs and edits on each run, so a failure can be
    // repeated.
    std::mt19937 random(3);
    for (int round = 0; round < 40; ++round) {
        ATOM_DESIGN d;
        ATOM_BUS clocks = {d.clock("clk_0", 1000)};
        // Rounds 0, 4, 8 and so on have a single clock.
        if (round % 4) clocks.push_back(d.clock("clk_1", 1000));
        std::vector<CDB_ATOM_NODE*> cells;
        ATOM_BUS signals = d.inputs("a", 2);
        const auto any_signal = [&] { return signals[random() % signals.size()]; };
        for (int i = 0; i < 12; ++i) {
            const std::string number = std::to_string(i);
            // Cells 0, 3, 6 and 9 become registers and the rest tables. Inputs come from signals
            // made before, so the design starts without loops.
            cells.push_back(i % 3 ? d.lut("lut_" + number, "A & B", {any_signal(), any_signal()})
                                  : d.reg("reg_" + number, any_signal(), {clocks[random() % clocks.size()]}));
            signals.push_back(cells.back());
        }
        d.begin_stage(KORA_PRE_APL_BLE);

        AMM_ATOM_MOD_UTILITY* edits = d.utility();
        FITCC_CROSSINGS followed(d.netlist(), edits);
        // Asking before the first edit gives the object answers about the old netlist, which it
        // then has to keep up to date.
        followed.hears_other_clock(cells[0]);
        for (int step = 0; step < 30; ++step) {
            CDB_ATOM_NODE* cell = cells[random() % cells.size()];
            // Cells that still have readers stay. A deleted one must leave the list, because later
            // steps pick from it.
            if (!cell->has_fanout() && random() % 3 == 0) {
                edits->delete_atom(cell);
                std::erase(cells, cell);
                continue;
            }
            // This may be the cell itself or one behind it, so the edits can also make loops.
            CDB_ATOM_NODE* driver = cells[random() % cells.size()];
            CDB_ATOM_NODE* made = nullptr;
            if (random() % 3 == 0) {
                edits->duplicate_atom(cell, &made);
            } else if (random() % 3 == 0) {
                made = edits->create_atom(CDB_ATOM_TYPE_REGISTER, DB_REG_OUT, cell, "NEW");
            }
            if (made) cells.push_back(cell = made);
            if (cell->is_ff()) {
                AMM_CONNECTION clock{.driver = clocks[random() % clocks.size()].driver(),
                                     .dst_atom = cell,
                                     .dst_port_type = DB_CLOCK};
                edits->connect(&clock, nullptr);
            }
            AMM_CONNECTION data{.driver = driver->get_own_oterm(),
                                .dst_atom = cell,
                                .dst_port_type = cell->is_ff() ? DB_DATAIN : DB_DATAB};
            edits->connect(&data, nullptr);

            FITCC_CROSSINGS fresh(d.netlist(), edits);
            for (const CDB_ATOM_NODE* atom : cells) {
                if (atom->is_ff()) {
                    // On truth values this lets the followed object report a crossing that is
                    // gone, but not miss one that exists.
                    EXPECT_GE(followed.hears_other_clock(atom), fresh.hears_other_clock(atom));
                    EXPECT_GE(followed.is_heard_by_other_clock(atom), fresh.is_heard_by_other_clock(atom));
                    EXPECT_GE(followed.has_data_from_pin(atom), fresh.has_data_from_pin(atom));
                }
                for (const CDB_ATOM_NODE* signal : cells) {
                    EXPECT_GE(followed.is_foreign_to_listeners(signal->get_own_oterm(), atom),
                              fresh.is_foreign_to_listeners(signal->get_own_oterm(), atom));
                }
            }
        }
    }
}

}  // namespace
