/*
 * Spoils a small legal placement in one way per case and matches the message that find_fault
 * returns. DESIGN puts a few cells at fixed slots, then locks, freezes and confines some of them
 * before the stage begins. Each case gets a new DESIGN, and the check object is built before the
 * change, so find_fault is asked about a placement altered after that. The last test runs the
 * check on a generated sample after each of three stages and expects no fault.
 */
#include "host/fitter/fitter_placement_check.h"

#include <gmock/gmock.h>

#include "host/fitter/fitter_labmgr.h"
#include "host/samples/atom_design.h"
#include "host/samples/atom_sample.h"

namespace {

struct DESIGN {
    DESIGN() {
        // The carry chain fills slots 0, 3 and 6. An ALE has six slots, so sum[2] starts at
        // position 0 of ALE 1, and slot 1 of the other LABs is position 1 of ALE 0.
        for (int i = 0; i < 3; ++i) design.put(sum[i].atom(), 2, 2, 3 * i);
        design.put(plain, 3, 3, 1);
        design.put(locked, 4, 4, 1);
        design.put(frozen, 5, 5, 1);
        design.put(confined, 7, 7, 1);
        design.put(lutram, 9, 9, 0);
        design.lock(locked);
        design.freeze_lab_of(frozen);
        design.confine({confined}, 7, 7, 8, 8);
        design.begin_stage(KORA_POST_QUENCH);
    }

    FITTER_LABMGR* labs() { return design.fitter()->get_lab_mgr(); }
    void move(CDB_ATOM_NODE* cell, float x, float y, int ale, int frag) {
        // The slot and the coordinates are set separately, so a move has to do both. Changing the
        // coordinates alone is what the case "not at the point of its LAB" does.
        labs()->add_atom_to_slot(cell, labs()->fetch_lab_id_at_location(x, y, 0), ale, frag);
        cell->set_placement(x, y);
    }

    ATOM_DESIGN design;
    CDB_ATOM_NODE* clock = design.clock("clk", 2000);
    ATOM_BUS sum = design.adder("sum", design.inputs("a", 3), design.inputs("b", 3));
    CDB_ATOM_NODE* plain = design.reg("plain", sum[0], {clock});
    CDB_ATOM_NODE* locked = design.reg("locked", sum[1], {clock});
    CDB_ATOM_NODE* frozen = design.reg("frozen", sum[2], {clock});
    CDB_ATOM_NODE* confined = design.reg("confined", plain, {clock});
    CDB_ATOM_NODE* lutram = design.lutram("lutram", clock, plain, {locked}, {frozen});
};

TEST(FITTER_PLACEMENT_CHECK, names_the_rule_that_is_broken) {
    // MatchesRegex compares the whole message, so the empty pattern accepts only an empty message.
    // Moving confined to (8, 8) is legal because the upper corner still belongs to its region.
    const std::pair<const char*, void (*)(DESIGN&)> CASES[] = {
        {"", [](DESIGN& d) { d.move(d.plain, 8, 8, 4, 2); }},
        {"", [](DESIGN& d) { d.move(d.confined, 8, 8, 4, 2); }},
        {".*plain is in no LAB", [](DESIGN& d) { d.labs()->remove_atom_from_lab(d.plain); }},
        {".*confined has no slot", [](DESIGN& d) { d.move(d.plain, 7, 7, 0, 1); }},
        {".*plain is not at the point of its LAB", [](DESIGN& d) { d.plain->set_placement(4, 3); }},
        {".*plain is off the grid", [](DESIGN& d) { d.plain->set_placement(400, 3); }},
        {".*locked has the location index of .*plain",
         [](DESIGN& d) {
             for (CDB_ATOM_NODE* cell : {d.plain, d.locked}) cell->set_location_index(0, 77777);
         }},
        {".*sum.2. is torn from its carry chain", [](DESIGN& d) { d.move(d.sum[2].atom(), 2, 3, 0, 0); }},
        {"LAB .* carry chain broken", [](DESIGN& d) { d.move(d.sum[2].atom(), 2, 2, 5, 0); }},
        {"LAB .* atom at a wrong position", [](DESIGN& d) { d.move(d.plain, 3, 3, 0, 0); }},
        {".*locked is locked, but has moved", [](DESIGN& d) { d.move(d.locked, 4, 4, 0, 2); }},
        {"LAB .* is frozen, but has changed", [](DESIGN& d) { d.move(d.plain, 5, 5, 3, 1); }},
        {".*confined is outside its region", [](DESIGN& d) { d.move(d.confined, 10, 10, 0, 1); }},
        {".*lutram is in a LAB that can't hold LUTRAM", [](DESIGN& d) { d.move(d.lutram, 10, 10, 0, 0); }},
    };
    for (const auto& [expected, change] : CASES) {
        DESIGN design;
        const FITTER_PLACEMENT_CHECK check;
        change(design);
        EXPECT_THAT(check.find_fault(), testing::MatchesRegex(expected));
    }
}

TEST(FITTER_PLACEMENT_CHECK, passes_what_the_placer_makes) {
    ATOM_DESIGN design;
    make_atom_sample(design, 5000, 1);
    for (const KORA_STRATEGY_TYPE stage : {KORA_PRE_APL_BLE, KORA_POST_APL_BLE, KORA_POST_QUENCH}) {
        design.begin_stage(stage);
        EXPECT_EQ(FITTER_PLACEMENT_CHECK().find_fault(), "") << stage;
    }
}

}  // namespace
