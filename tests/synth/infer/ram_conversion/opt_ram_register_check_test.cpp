/*
 * Changes designs between recognition and conversion and checks that a RAM is refused once its
 * registers can no longer be absorbed. Candidates point at gates of the netlist, so a later change
 * can make them stale, and conversion has to check again before it touches anything. A refusal
 * must leave the netlist text as it was, create no block and give its reason. The last test lets
 * two candidates compete for the same registers.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

// One bit stands for all: a single register that cannot be absorbed has to refuse the whole RAM.
// Needs the candidate that recognize() makes.
CDB_SGATE_NODE* get_output_register(RAM_DESIGN& d) {
    return d.candidate().m_data_out_a_oterm_vec[1]->get_my_node();
}

// The node stays in the netlist but drives nothing; a new gate drives its former loads.
void take_loads(RAM_DESIGN& d, CDB_SGATE_NODE* node) {
    d.or_gate({}).driver()->adopt_fanouts(node->get_oterm(0), false);
}

// Gives the source of input 0 a second load, which would lose its value if that source went into a
// block.
void read_what_feeds(RAM_DESIGN& d, CDB_SGATE_NODE* node) {
    d.output("other", node->get_iterm(0)->get_source());
}

TEST(RamRegisterCheck, RefusesWhatChangedSinceRecognition) {
    const RAM_PLAN by_output = {.a = {.output = {true}}};
    const RAM_PLAN by_address = {.a = {.address = {true}}};
    const RAM_PLAN bypassed = {.a = {.reads_at = 0, .output = {true}, .own_pass_through = true}};
    const struct {
        RAM_PLAN plan;
        void (*change)(RAM_DESIGN&);
        const char* reason;
    } CASES[] = {
        {by_output, [](RAM_DESIGN& d) { take_loads(d, get_output_register(d)); },
         "Does dff exist: 0\tCan be used to infer ram: 1"},
        {by_output,
         [](RAM_DESIGN& d) { static_cast<CDB_SGATE_DFF*>(get_output_register(d))->set_preserved(true); },
         "Does dff exist: 1\tCan be used to infer ram: 0"},
        {by_output, [](RAM_DESIGN& d) { read_what_feeds(d, get_output_register(d)); },
         "has fanout more than 1"},
        {by_output, [](RAM_DESIGN& d) { d.connect(get_output_register(d), 0, d.input("x")); },
         "NOT MUX or RAM"},
        {by_output, [](RAM_DESIGN& d) { d.connect(get_output_register(d), 0, GATE_SIGNAL::gnd()); },
         "has no d input driver"},
        {bypassed,
         [](RAM_DESIGN& d) {
             // One gate further back: the second load goes on an input of the gate in front of the
             // register.
             read_what_feeds(d, get_output_register(d)->get_iterm(0)->get_source()->get_my_node());
         },
         "fanout > 1: 1"},
        {by_address,
         [](RAM_DESIGN& d) {
             // The pin belongs to the address register, so bit 2 of the read address now comes
             // from the new gate instead.
             take_loads(d, d.candidate().m_read_address_a_dff_d_iterm_vec[2]->get_my_node());
         },
         "Read address driven by node"},
        {by_address,
         [](RAM_DESIGN& d) {
             for (CDB_SGATE_OTERM* q : d.candidate().m_data_out_a_oterm_vec)
                 d.or_gate({}).driver()->adopt_fanouts(q, false);
         },
         "has NO outputs"},
    };
    cfg_set_value("msg_debug_level", "2");
    for (const auto& c : CASES) {
        SCOPED_TRACE(c.reason);
        RAM_DESIGN d;
        c.plan.build(d);
        d.recognize();
        c.change(d);
        // Taken after the change, so that only what conversion does can show.
        const std::string netlist = d.text();
        opt_convert_candidates(d.candidates);
        EXPECT_EQ(d.text(), netlist);
        EXPECT_EQ(d.inferencer.get_vrfx_ram_blocks_created(), 0);
        opt_report_uninferred_rams(*d.inferencer.get_uninferred_ram_msg_list());
        ASSERT_TRUE(d.find_message(UNINFERRED_SUMMARY));
        EXPECT_EQ(d.find_message(UNINFERRED_SUMMARY)->sub_messages.at(0).id, READ_IS_ASYNCHRONOUS);
        EXPECT_THAT(d.posted.take_texts(), testing::Contains(testing::HasSubstr(c.reason)));
    }
}

TEST(RamRegisterCheck, ASuppressedRefusalIsNotQueued) {
    MSG_INDEX::get_default_index()->suppress(READ_IS_ASYNCHRONOUS, true);
    RAM_DESIGN d;
    RAM_PLAN{.a = {.output = {true}}}.build(d);
    d.recognize();
    take_loads(d, get_output_register(d));
    d.convert();
    // Not even the summary appears, since no refusal was queued for it.
    EXPECT_THAT(d.message_ids(), testing::IsEmpty());
}

// The output registers of the first RAM are the address registers of the second: only one can have them.
TEST(RamRegisterCheck, TwoRamsNeverAbsorbTheSameRegisters) {
    for (const bool is_reversed : {false, true}) {
        RAM_DESIGN d;
        const GATE_SIGNAL clock = d.input("clk");
        const auto add_ram = [&](const std::string& name, const GATE_BUS& read_address) {
            return d.read_data(d.ram(name, {d.inputs(name + "_wa", 3), d.inputs(name + "_d", 3),
                                            d.input(name + "_we"), clock, read_address, 3}));
        };
        d.outputs("q", add_ram("second", d.regs("between", add_ram("first", d.inputs("ra", 3)), {clock})));
        d.recognize();
        ASSERT_EQ(d.candidates.size(), 2u);
        // Whichever candidate is converted first may take the shared registers, so both orders
        // must leave one instance and the same function.
        if (is_reversed) std::swap(d.candidates[0], d.candidates[1]);
        d.convert();
        EXPECT_EQ(d.instances().size(), 1u);
        EXPECT_EQ(d.difference(), "");
    }
}

}  // namespace
