// Random RAMs in the odd forms that are legal too, through the whole of inference.

#include <gtest/gtest.h>

#include <random>

#include "host/common/cfg.h"
#include "host/gates/gate_functions.h"
#include "tests/synth/infer/ram/ram_outcome.h"

namespace {

using GATE = CDB_SGATE_SYNCHRONOUS_RAM;

// The same gate without the terminals of the sides that it does not use.
GATE* without_unused_sides(GATE* old, const RAM_PLAN& plan) {
    const auto &a = plan.a, &b = plan.b;
    // The flags act as factors 0 and 1: an 8-bit read side that is not used gets width 0 and thus
    // no terminals.
    auto* gate = new GATE(
        "trimmed", a.reads * old->get_read_address_width(), a.writes * old->get_write_address_width(),
        a.reads * old->get_read_data_width(), a.writes * old->get_write_data_width(),
        b.reads * old->get_port_b_read_address_width(), b.writes * old->get_port_b_write_address_width(),
        b.reads * old->get_port_b_read_data_width(), b.writes * old->get_port_b_write_data_width(),
        old->get_byte_enable_width_a(), old->get_byte_enable_width_b());
    gate->set_instance_name(old->get_instance_name());
    old->get_netlist()->add_node(gate, true);
    gate->set_true_dual_port(old->is_true_dual_port());
    gate->set_ram_block_type(old->get_ram_block_type());
    gate->set_mif_filename(old->get_mif_filename());
    for (int p : {0, 1}) {
        for (int w : {0, 1})
            gate->set_read_during_write(CDB_RAM_PORT_ENUM(p), CDB_RAM_PORT_ENUM(w), plan.behavior[p][w]);
        const DB_OUTPUT_PORT_TYPE type = SGATE_RAM_PORTS[p].read_data;
        // Ends at the first index without a terminal, which is at once for a side of width 0.
        // Moving the fan-outs leaves the old gate without loads.
        for (unsigned i = 0; CDB_SGATE_OTERM* bit = gate->get_oterm_by_type(type, i); ++i)
            bit->adopt_fanouts(old->get_oterm_by_type(type, i), false);
    }
    // Counts the terminals of each type met so far. Positions in the two gates differ once sides
    // are left out, so the n-th terminal of a type is matched with the n-th of that type on the
    // old gate.
    std::map<DB_INPUT_PORT_TYPE, unsigned> next_bit;
    for (unsigned i = 0; i < gate->get_iterm_count(); ++i) {
        const DB_INPUT_PORT_TYPE type = gate->get_iterm(i)->get_port_type();
        sutil_copy_fanin(old->get_iterm_by_type(type, next_bit[type]++), gate->get_iterm(i));
    }
    // Comes last, because the inputs are still copied from the old gate above. Callers must go on
    // with the returned gate.
    old->get_netlist()->sweep();
    return gate;
}

// Ties an input of the gate, or of one of the registers, to a constant, or inverts it.
std::string disturb(RAM_DESIGN& d, GATE* gate, std::mt19937& random) {
    // Only connected inputs are collected, from the RAM gate and from registers. The list must not
    // be empty, or the modulo below would divide by zero.
    std::vector<CDB_SGATE_ITERM*> inputs;
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        for (unsigned i = 0; i < node->get_iterm_count() && (node == gate || sutil_is_a_dff(node)); ++i) {
            if (node->get_iterm(i)->get_source()) inputs.push_back(node->get_iterm(i));
        }
    }
    CDB_SGATE_ITERM* input = inputs[random() % inputs.size()];
    // The two ports must still never write one word at once.
    const auto [a, b] = SGATE_RAM_PORTS;
    const std::set KEEP_PORTS_APART = {a.write_enable, b.write_enable, a.write_address, b.write_address};
    // Changing a write enable or write address of a true dual-port gate could let both ports write
    // the same word, so one write enable, picked at random, is grounded instead of the chosen
    // input.
    if (gate->is_true_dual_port() && input->get_my_node() == gate &&
        KEEP_PORTS_APART.contains(input->get_port_type())) {
        gate->get_iterm_by_type(SGATE_RAM_PORTS[random() % 2].write_enable, 0)->set_gnd();
        return " one writer";
    }
    const unsigned how = random() % 3;
    how == 0 ? input->set_gnd() : how == 1 ? input->set_vcc() : input->set_inverted(!input->is_inverted());
    // The suffix tells what was done: 0 for GND, 1 for VCC and ! for a toggled inversion, picked
    // by the same number as the change itself.
    return std::string(" ") + input->get_my_node()->get_name() + "." +
           std::to_string(input->get_port_type()) + "=" + "01!"[how];
}

class OddRam : public testing::TestWithParam<unsigned> {};

TEST_P(OddRam, WorksAsBefore) {
    constexpr unsigned SEEDS = 40;
    // Parameter p covers seeds 40p to 40p + 39, so parameters 0 to 5 cover 0 to 239 without
    // overlap.
    for (unsigned seed = GetParam() * SEEDS; seed < (GetParam() + 1) * SEEDS; ++seed) {
        // One generator per seed makes each case repeatable by itself. The number of draws
        // matters, so a new draw in the middle changes what later choices of the same seed turn
        // out to be.
        std::mt19937 random(seed + 1);
        RAM_PLAN plan = RAM_PLAN::random(seed);
        if (plan.is_register_bank) continue;
        const bool is_trimmed = random() % 2 && (plan.a.reads || plan.a.writes);
        plan.lacks_top_quarter = plan.feeds_back = false;
        // The width in which the contents are given must belong to a side that is still there: A's
        // read side if it reads, else its write side.
        if (is_trimmed && plan.contents_wider != RAM_PLAN::NONE)
            plan.contents_wider = plan.a.reads ? plan.a.read_wider : plan.a.write_wider;

        RAM_DESIGN d(random() % 2 ? DEV_FAMILY_TESKA : DEV_FAMILY_6);
        GATE* gate = plan.build(d);
        if (is_trimmed) gate = without_unused_sides(gate, plan);
        std::string what = std::to_string(seed) + ": " + plan.describe() + (is_trimmed ? " trimmed" : "");
        // A gate is either trimmed or disturbed, not both.
        if (!is_trimmed) what += disturb(d, gate, random);
        const char* SETTINGS[] = {"rtl_dont_check_raddr_reg_in_tdp_mode",
                                  "rtl_dont_fixup_raddr_reg_and_data_out_reg_selection",
                                  "rtl_disallow_data_output_clock_enable", "opt_ram_verbose"};
        // Writes "off" explicitly too, so no setting stays on from the previous seed. Each one is
        // on in about a quarter of the cases.
        for (const char* setting : SETTINGS) cfg_set_value(setting, random() % 4 == 0 ? "on" : "off");

        d.infer(/*with_vector=*/random() % 2);
        // An address register, or a read that shows new data, lets a write reach the outputs
        // without a further read clock, and the comparison has to know that.
        const bool sees_writes_at_once = plan.a.address.exist || plan.b.address.exist ||
                                         std::ranges::count(plan.behavior[0], NEW) > 0 ||
                                         std::ranges::count(plan.behavior[1], NEW) > 0;
        const std::string difference = d.difference(sees_writes_at_once);
        // What was tied off may leave too little to compare.
        if (difference.starts_with(TOO_LITTLE_COMPARED)) continue;
        // Carries the seed, the plan, the change and the family, which is what is needed to find
        // the failing case again.
        EXPECT_EQ(difference, "") << what << " in family " << d.family_info.family;
    }
}
INSTANTIATE_TEST_SUITE_P(, OddRam, testing::Range(0u, 6u));

// A linked list: the registers behind the data are those in front of the address.
TEST(RamThatAddressesItself, WorksAsBefore) {
    for (const auto behavior : {OLD, NEW, DELAYED}) {
        for (const int block_type : {CDB_RAM_BLOCK_AUTO, CDB_RAM_BLOCK_LUTRAM}) {
            RAM_DESIGN d;
            // Three data bits, so that each output register can drive one of the three read
            // address bits.
            GATE* gate = RAM_PLAN{.width = 3,
                                  .a = {.output = PLAIN},
                                  .behavior = behaving(behavior),
                                  .block_type = block_type}
                             .build(d);
            // Closes the loop: the output of each data register becomes the read address bit of
            // the same gate, replacing the pin from the plan.
            for (int bit = 0; bit < 3; ++bit) {
                GATE_SIGNAL(find_gate(d, "out_a[" + std::to_string(bit) + "]"))
                    .connect(gate->get_iterm_by_type(DB_PORT_A_READ_ADDRESS, bit));
            }
            d.infer();
            // No RAM gate may be left behind, whether it became an instance or logic.
            EXPECT_EQ(count_gates(d, CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0) << behavior << " " << block_type;
            EXPECT_EQ(d.difference(), "") << behavior << " " << block_type;
        }
    }
}

// Both RAMs would like to absorb the registers between them.
TEST(RamThatAddressesAnother, WorksAsBeforeWhicheverIsConvertedFirst) {
    // Six independent choices, one per bit, give 64 cases. Choice 5, binary 101, puts the index in
    // LUTRAM and builds the table first.
    for (unsigned choices = 0; choices < 64; ++choices) {
        auto is_chosen = [choices](int bit) { return (choices >> bit & 1) != 0; };
        auto block_type = [&](int bit) { return is_chosen(bit) ? CDB_RAM_BLOCK_LUTRAM : CDB_RAM_BLOCK_AUTO; };
        const RAM_PLAN index = {.a = {.output = PLAIN}, .block_type = block_type(0)};
        const RAM_PLAN table = {.behavior = behaving(is_chosen(1) ? FREE : OLD), .block_type = block_type(1)};
        RAM_DESIGN d;
        // The order of building is varied so that neither RAM is always met first.
        if (is_chosen(2)) table.build(d, "table");
        index.build(d, "index");
        if (!is_chosen(2)) table.build(d, "table");

        // Moves the loads of a pin over to the source, so whatever the pin fed is now fed by the
        // other RAM's register.
        auto drive = [&](const std::string& pin, const std::string& source) {
            find_gate(d, source)->get_oterm(0)->adopt_fanouts(find_gate(d, pin)->get_oterm(0), false);
        };
        // Without a common clock, the registers in between could not serve as address registers of
        // the table.
        drive("table_clk0", "index_clk0");
        for (const std::string bit : {"[0]", "[1]", "[2]"}) {
            drive("table_ra_a" + bit, "index_out_a" + bit);
            // Frees the register from its output pin, so that the table is what it feeds.
            if (is_chosen(3)) find_gate(d, "index_q_a" + bit)->get_iterm(0)->set_gnd();  // no other load
            if (is_chosen(4)) drive("table_d_a" + bit, "index_out_a" + bit);
        }
        d.infer(/*with_vector=*/is_chosen(5));
        // Either RAM may end up as logic, but not both.
        EXPECT_GE(d.instances().size(), 1u) << choices;
        EXPECT_EQ(count_gates(d, CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0) << choices;
        EXPECT_EQ(d.difference(), "") << choices;
    }
}

}  // namespace
