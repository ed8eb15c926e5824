/*
 * Checks the helpers that inference uses to look at gates and to prepare RAMs. The first tests ask
 * questions of small hand-made netlists: which style applies, whether two signals exclude each
 * other, whether a multiplexer can be a bypass. The later ones rewrite a RAM and compare the
 * netlist with a simulator made beforehand, so a rewrite passes only if the behaviour is
 * unchanged.
 */
#include "synth/infer/infer_utility.h"

#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/simulate/gate_simulator.h"
#include "synth/infer/infer_bypass_mux.h"
#include "tests/posted_messages.h"
#include "tests/synth/infer/support/random_ram.h"

namespace {

using testing::ElementsAre;

void set_style(GATE_SIGNAL gate, ACF_ENUM_VALUE_ENUM style) {
    gate.gate()->get_instance_name()->set_option(ACF_RAMSTYLE, style);
}

TEST(Ramstyle, OfAMultiplexerComesFromTheNearestThatHasOne) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk");
    const GATE_BUS words = d.regs("word", d.inputs("d", 2), {clk});
    const GATE_SIGNAL mux = d.wide_mux("mux", {d.input("a")}, words);
    const GATE_SIGNAL q = d.reg("q", mux, {clk});
    auto style = [&] { return get_ramstyle(mux.gate(), d.hierarchy()); };

    // A style on word 1 has no effect here, while the same call on word 0 does: the first data
    // input speaks for the words.
    set_style(words[1], ACF_VALUE_M4K);
    EXPECT_EQ(style(), ACF_VALUE_AUTO);
    set_style(words[0], ACF_VALUE_M9K);
    EXPECT_EQ(style(), ACF_VALUE_M9K);
    set_style(q, ACF_VALUE_M512);
    EXPECT_EQ(style(), ACF_VALUE_M512);
    // Through an inverted connection the register no longer counts as the output of the
    // multiplexer, so the style falls back from M512 to the M9K of word 0.
    GATE_DESIGN::connect(q, CDB_SGATE_DFF::DATA, !mux);
    EXPECT_EQ(style(), ACF_VALUE_M9K);
    // `set_style` goes through the instance name, so the multiplexer needs one before it can carry
    // a style. Its own style then wins over that of the words.
    mux.gate()->set_instance_name(d.facade()->get_namespace()->get_name("mux"));
    set_style(mux, ACF_VALUE_MLAB);
    EXPECT_EQ(style(), ACF_VALUE_MLAB);
}

TEST(ExclusiveSignals, AreFoundThroughOneGateEach) {
    GATE_DESIGN d;
    const GATE_SIGNAL w = d.input("w"), x = d.input("x"), y = d.input("y");
    const GATE_SIGNAL gnd = GATE_SIGNAL::gnd(), vcc = GATE_SIGNAL::vcc();
    const GATE_BUS decoded = d.decoder("decoder", {x});
    // Two signals are exclusive if they can't be 1 together. The multiplexers pass x at w = 1 and
    // y at w = 0, so they exclude each other; with the first select inverted, both pass data at w
    // = 0. In the OR case w = 0, x = 1, y = 1 makes both sides 1.
    const struct {
        const char* name;
        GATE_SIGNAL a, b;
        bool are_exclusive;
    } CASES[] = {
        {"inverse", w, !w, true},
        {"same", w, w, false},
        {"opposite literals", d.and_gate({w, x}), d.and_gate({y, !w, vcc}), true},
        {"equal literals", d.and_gate({w, x}), d.and_gate({w, y}), false},
        {"inverted AND", !d.and_gate({w, x}), d.and_gate({!w, y}), false},
        {"OR", d.or_gate({w, x}), d.and_gate({!w, y}), false},
        {"multiplexers", d.mux(w, gnd, x), d.mux(w, y, gnd), true},
        {"multiplexers on inverse selects", d.mux(!w, gnd, x), d.mux(w, y, gnd), false},
        {"multiplexer that is an OR", d.mux(w, vcc, x), d.mux(w, y, gnd), false},
        {"two outputs of one gate", d.and_gate({decoded[0], w}), d.and_gate({!decoded[1], w}), false}};
    for (const auto& c : CASES) {
        // The OR gate merely provides two inputs to hand over, since the check works on inputs and
        // not on outputs.
        const CDB_SGATE_NODE* both = d.or_gate({c.a, c.b}).gate();
        EXPECT_EQ(infer_check_for_excl_signals(both->get_iterm(0), both->get_iterm(1)), c.are_exclusive)
            << c.name;
    }
}

TEST(BypassMux, SeesOnlyPlainConnections) {
    GATE_DESIGN d;
    const GATE_SIGNAL s = d.input("s"), r = d.reg("r", s, {d.input("clk")});
    EXPECT_TRUE(INFER_BYPASS_MUX(d.mux(s, GATE_SIGNAL::gnd(), s).gate()).is_good_for_bypass());
    EXPECT_FALSE(INFER_BYPASS_MUX(d.mux(!s, s, s).gate()).is_good_for_bypass());
    EXPECT_FALSE(INFER_BYPASS_MUX(r.gate()).is_good_for_bypass());

    const GATE_SIGNAL output = d.mux(s, r, s);
    const INFER_BYPASS_MUX mux(output.gate());
    CDB_SGATE_NODE* found = nullptr;
    // Data input 1 is driven by the design input s, which is no register, so the search fails
    // there and succeeds on input 0.
    EXPECT_FALSE(mux.find_data_driver(1, found, infer_is_a_dff));
    EXPECT_TRUE(mux.find_data_driver(0, found, infer_is_a_dff));
    EXPECT_EQ(found, r.gate());
    // Closes the loop, so that the register is the sole load of the multiplexer. The second load
    // added below ends the direct connection, even without a condition on the node.
    GATE_DESIGN::connect(r, CDB_SGATE_DFF::DATA, output);
    EXPECT_TRUE(mux.find_bp_direct_connection_to_node(found, infer_is_a_dff));
    d.output("second_load", output);
    EXPECT_FALSE(mux.find_bp_direct_connection_to_node(found, nullptr));
    EXPECT_DEATH(mux.find_data_driver(2, found, nullptr), "Data port to mux can only be 0 or 1");
}

TEST(ReadAddressRegisters, LeaveTheGateWithoutChangingWhatItReads) {
    for (bool b_has_them : {true, false}) {
        GATE_DESIGN d;
        RAM_PLAN plan = {.a = {.address = {true, 0, 0, true}, .address_in_gate = true},
                         .b = {.address = {b_has_them, 1}, .address_in_gate = true},
                         .inverts_inputs = true};
        CDB_SGATE_SYNCHRONOUS_RAM* ram = plan.build(d);
        // The simulator has to be made before the extraction, as it is the reference for the
        // comparison.
        GATE_SIMULATOR before(d.netlist());
        std::vector<CDB_SGATE_OTERM*> registers;
        opt_extract_read_address_dffs_from_sync_ram(ram, d.netlist(), &registers);
        // Three registers come out for a port that has them: 3 + 3 = 6 with both ports, 3 with
        // port a alone.
        EXPECT_EQ(registers.size(), b_has_them ? 6u : 3u);
        EXPECT_TRUE(ram->get_iterm_by_type(DB_PORT_A_READ_CLOCK, 0)->is_gnd());
        EXPECT_EQ(find_difference(before, d.netlist()), "");
    }
}

class PreOptimization : public testing::TestWithParam<bool> {};

TEST_P(PreOptimization, RepairsByteEnablesOnlyWhenAskedTo) {
    cfg_set_value("infer_pre_optimize_rams", GetParam() ? "on" : "off");
    cfg_set_value("infer_fix_write_enable_on_be_ram", "on");
    cfg_set_value("msg_debug_level", "3");
    GATE_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk");
    const auto make_port = [&](const std::string& name) {
        const GATE_BUS be = d.inputs(name + "_be", 2), address = d.inputs(name + "_address", 2);
        // Four enables over 16 data bits cover 4 bits each. As neighbours are equal in pairs, two
        // enables of 8 bits do the same work, which is why the widths below go from 4 to 2.
        return GATE_RAM_PORT{address, d.inputs(name + "_data", 16), GATE_SIGNAL::vcc(), clock, address,
                             16,      {be[0], be[0], be[1], be[1]}};
    };
    CDB_SGATE_RAM* ram = d.ram("mem", make_port("a"), make_port("b"));
    d.outputs("qa", GATE_DESIGN::read_data(ram));
    d.outputs("qb", GATE_DESIGN::read_data(ram, CDB_RAM_PORT_B));
    GATE_SIMULATOR before(d.netlist());
    POSTED_MESSAGES posted;
    opt_pre_optimize_ram_nodes(d.netlist(), DEV_FAMILY_TESKA);

    EXPECT_EQ(ram->get_byte_enable_width_a(), GetParam() ? 2u : 4u);
    EXPECT_EQ(ram->get_byte_enable_width_b(), GetParam() ? 2u : 4u);
    EXPECT_EQ(find_difference(before, d.netlist()), "");
    // With the option off, the unchanged enable widths and the equal behaviour are the whole
    // expectation.
    if (!GetParam()) return;
    EXPECT_THAT(posted.take_texts(), ElementsAre("Write enable for port A/B was created and connected to RAM",
                                                 "Byte enables for port A/B were regrouped"));
}
INSTANTIATE_TEST_SUITE_P(, PreOptimization, testing::Bool());

}  // namespace
