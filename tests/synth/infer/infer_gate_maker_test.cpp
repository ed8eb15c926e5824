/*
 * Checks how inference rewires gates: connecting a signal to an input that already has a source,
 * and putting a multiplexer between an output and its loads.
 */
#include "synth/infer/infer_gate_maker.h"

#include <gtest/gtest.h>

#include "host/samples/gate_design.h"

namespace {

TEST(InferSignal, ReplacesWhateverTheInputHad) {
    GATE_DESIGN d;
    const GATE_SIGNAL a = d.input("a");
    CDB_SGATE_NODE* gate = d.and_gate({!a, GATE_SIGNAL::gnd(), a, a}).gate();
    CDB_SGATE_ITERM* load = gate->get_iterm(1);

    INFER_SIGNAL(a.driver()).connect(load);
    EXPECT_TRUE(rtl_iterms_have_same_source(load, gate->get_iterm(2)));
    (!INFER_SIGNAL(gate->get_iterm(0))).connect(load);
    // Input 0 reads !a and the extra negation cancels that, so the load carries plain a again,
    // like input 2.
    EXPECT_TRUE(rtl_iterms_have_same_source(load, gate->get_iterm(2)));

    CDB_SGATE_ITERM* from_outside = gate->get_iterm(3);
    from_outside->disconnect_from_source(2);
    from_outside->set_parent_input(gate->get_iterm(0));
    INFER_SIGNAL(from_outside).connect(load);
    EXPECT_EQ(load->get_parent_input(), gate->get_iterm(0));
    EXPECT_EQ(load->get_source(), nullptr);
}

TEST(InferGateMaker, AMultiplexerBehindAnOutputMayBeChosenByIt) {
    GATE_DESIGN d;
    const GATE_SIGNAL old = d.reg("r", d.input("a"), {d.input("clk")});
    const CDB_SGATE_NODE* load = d.and_gate({!old}).gate();
    // The register output also selects the multiplexer. That one connection has to stay on the
    // register while the AND gate moves over, or the multiplexer would select itself.
    CDB_SGATE_OTERM* mux =
        INFER_GATE_MAKER(d.netlist(), old.gate()).mux_behind(old.driver(), old.driver(), INFER_SIGNAL::gnd());

    EXPECT_EQ(load->get_iterm(0)->get_source(), mux);
    EXPECT_TRUE(load->get_iterm(0)->is_inverted());
    EXPECT_TRUE(mux->has_fanout_exactly(1));
    EXPECT_STREQ(mux->get_my_node()->get_name(), "r~mux");
}

}  // namespace
