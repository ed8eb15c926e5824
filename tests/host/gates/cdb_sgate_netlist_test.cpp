/*
 * Checks three promises of the gate netlist: a walk stays correct while gates are added and swept,
 * a sweep removes just what leads to no root, and registers that cross clocks are recorded. The
 * first two compare the netlist with a list that stored_gates took earlier, so the order of the
 * gates is tested as well. The last builds the record through sutil_ssc_build_comp_reg_info and
 * asks it about single registers.
 */
#include "host/gates/cdb_sgate_netlist.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/common/gen.h"
#include "host/gates/gate_functions.h"
#include "host/samples/gate_design.h"

namespace {

std::vector<CDB_SGATE_NODE*> stored_gates(CDB_SGATE_NETLIST* netlist) {
    std::vector<CDB_SGATE_NODE*> gates;
    for (CDB_SGATE_NODE* node : netlist->nodes()) gates.push_back(node);
    return gates;
}

// Sweeps and additions before, at and behind the place where the walk is.
TEST(CDB_SGATE_NETLIST, a_walk_neither_skips_nor_repeats_while_gates_come_and_go) {
    for (unsigned seed = 0; seed < 50; ++seed) {
        std::mt19937 random(seed);
        GATE_DESIGN d;
        GATE_SIGNAL clk = d.input("clk");
        int count = 0;
        auto add_register = [&] {
            d.output(stl_sprintf("y%d", count), d.reg(stl_sprintf("r%d", count), clk, {clk}));
            ++count;
        };
        for (int i = 0; i < 40; ++i) add_register();

        // Gates added during the walk are not put into this list, so the walk must end without
        // visiting them.
        std::vector<CDB_SGATE_NODE*> expected = stored_gates(d.netlist());
        size_t visited = 0;
        for (CDB_SGATE_NODE* node : d.netlist()->nodes()) {
            ASSERT_LT(visited, expected.size());
            ASSERT_EQ(node, expected[visited]) << "seed " << seed;
            ++visited;
            if (random() % 3 == 0) add_register();
            if (random() % 3 != 0) continue;
            CDB_SGATE_NODE* pin = expected[random() % expected.size()];
            CDB_SGATE_NODE* dff = nullptr;
            rtl_get_iterm_source(pin->get_iterm(0), &dff);
            // Only an output pin still fed by a register will do. Once cut off it stays in the
            // list, but is passed over if drawn again.
            if (!opt_is_io(pin) || !dff) continue;
            pin->get_iterm(0)->disconnect_from_source(2);
            d.netlist()->sweep();
            auto gone = std::find(expected.begin(), expected.end(), dff);
            // Removing a gate that was already visited shifts the rest down by one. With 5 visited
            // and index 2 removed, the next gate moves from index 5 to 4. This includes the gate
            // the walk stands on, which the sweep may remove too.
            if (gone - expected.begin() < static_cast<long>(visited)) --visited;
            expected.erase(gone);
        }
        EXPECT_EQ(visited, expected.size());
    }
}

TEST(CDB_SGATE_NETLIST, sweep_takes_what_leads_to_no_root_and_keeps_it_readable) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk"), a = d.input("a");
    d.input("unused");
    GATE_SIGNAL used = d.reg("used", d.xor_gate({a, clk}), {clk});
    d.output("y", used);
    GATE_SIGNAL preserved = d.reg("preserved", d.and_gate({a, used}), {clk});
    // No output reads this register, so the flag alone makes it a root and keeps the gate in front
    // of it.
    static_cast<CDB_SGATE_DFF*>(preserved.gate())->set_preserved(true);
    // Drivers that are made after their loads, and one of them feeds back.
    GATE_SIGNAL first = d.or_gate({a, used}), early = d.reg("early", {}, {clk});
    d.output("z", early);
    d.connect(early, CDB_SGATE_DFF::DATA, d.xor_gate({early, d.reg("late", first, {clk})}));
    // Two registers that feed only each other.
    GATE_SIGNAL left = d.reg("left", {}, {clk}), right = d.reg("right", left, {clk});
    GATE_SIGNAL loop = d.and_gate({a, !right});
    d.connect(left, CDB_SGATE_DFF::DATA, loop);

    std::vector<CDB_SGATE_NODE*> expected = stored_gates(d.netlist());
    // The unused input stays in the expected list: a sweep takes gates, but not input pins.
    for (GATE_SIGNAL gone : {left, right, loop}) std::erase(expected, gone.gate());
    const unsigned id = left.gate()->get_id();
    d.netlist()->prepare_for_use();
    d.netlist()->sweep();

    EXPECT_EQ(stored_gates(d.netlist()), expected);
    // The swept gates are still read through the old pointers. They keep their id and name but
    // lose their connections to other gates.
    EXPECT_EQ(left.gate()->get_id(), id);
    EXPECT_STREQ(left.gate()->get_name(), "left");
    EXPECT_FALSE(left.gate()->has_fanout());
    EXPECT_FALSE(left.gate()->get_iterm(CDB_SGATE_DFF::CLOCK)->is_connected());
    EXPECT_TRUE(left.gate()->get_iterm(CDB_SGATE_DFF::CLEAR)->is_gnd()) << "constants stay tied";
}

TEST(CDB_SGATE_NETLIST, knows_registers_that_cross_clocks) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk"), other = d.input("other");
    GATE_SIGNAL sender = d.reg("sender", d.input("a"), {other});
    const GATE_BUS chain = d.reg_chain("s", sender, 3, {clk});
    GATE_SIGNAL bound = d.reg("bound", chain[2], {clk});
    static_cast<CDB_SGATE_DFF*>(bound.gate())->set_bound(true);
    d.output("y", bound);

    sutil_ssc_build_comp_reg_info(d.facade(), d.hierarchy(), d.netlist(), false, true);
    CDB_SGATE_COMPATIBLE_REGISTERS* record = d.netlist()->get_compatible_registers();
    ASSERT_NE(record, nullptr);
    // The first flag is the answer with synchronizers counted, the second without them. The first
    // two registers of the chain are constrained only as synchronizers, while the bound register
    // is constrained either way.
    struct {
        GATE_SIGNAL dff;
        bool is_constrained, without_synchronizers;
    } const CASES[] = {{sender, false, false},
                       {chain[0], true, false},
                       {chain[1], true, false},
                       {chain[2], false, false},
                       {bound, true, true}};
    for (const auto& c : CASES) {
        EXPECT_EQ(record->oterm_has_constraint(c.dff.driver(), false), c.is_constrained);
        EXPECT_EQ(record->oterm_has_constraint(c.dff.driver(), true), c.without_synchronizers);
    }
    // Preparing the netlist drops the record, so it has to be built again before the next
    // question.
    d.netlist()->prepare_for_use();
    EXPECT_EQ(d.netlist()->get_compatible_registers(), nullptr);
}

}  // namespace
