/*
 * Pins down what GATE_SIMULATOR answers for logic, registers, latches and RAMs. A test builds a
 * GATE_DESIGN, constructs a simulator from its netlist, sets inputs by name and compares the text
 * of an output, highest bit first, with x for an unknown bit. set_input() acts without a clock, so
 * reading an output right after it shows what is asynchronous, while run_cycle() takes the clock
 * through a rise and a fall. Inputs and stored bits last from step to step, so the order of the
 * steps matters.
 */
#include "host/simulate/gate_simulator.h"

#include <gmock/gmock.h>

#include <bitset>

#include "host/gates/gate_functions.h"
#include "host/samples/gate_design.h"

namespace {

// Sets inputs, given as {"name", value} in turn, runs a cycle and answers the output y.
using INPUTS = std::vector<std::pair<const char*, uint64_t>>;

// Inputs that are not named keep their values from earlier calls, and the named ones are set in
// the order given.
std::string run(GATE_SIMULATOR& sim, const INPUTS& inputs) {
    for (const auto& [name, value] : inputs) sim.set_input(name, value);
    sim.run_cycle();
    return sim.get_output("y");
}

// Cuts off the upper bits, which also yields two's complement: -7 with a width of 5 becomes 11001.
// The width may be 1 to 64.
std::string bits(uint64_t value, int width) {
    return std::bitset<64>(value).to_string().substr(64 - width);
}

TEST(GATE_SIMULATOR, computes_logic_and_operators) {
    GATE_DESIGN d;
    const GATE_BUS a = d.inputs("a", 3), b = d.inputs("b", 3);
    // The empty signal counts as 1 here, so the AND depends on a[0] and !a[1] alone.
    d.output("and", d.and_gate({a[0], !a[1], {}}));
    d.output("or", d.or_gate({a[0], a[1], b[0]}));
    d.output("xor", !d.xor_gate({a[0], a[1], a[2]}));
    d.output("empty", d.and_gate({}));
    d.output("mux", d.mux(b[0], a[0], a[1]));
    // Five data inputs meet eight select values: 3 picks the constant 1, and 5, 6 and 7 have to
    // give 0.
    d.output("part", d.wide_mux("part", a, {b[0], b[1], b[2], GATE_SIGNAL::vcc(), b[0]}));
    d.outputs("decoder", d.decoder("decoder", a));
    d.outputs("sum", d.arithmetic("sum", CDB_SGATE_OPERATOR::ADDER, a, b, 4));
    d.outputs("product", d.arithmetic("product", CDB_SGATE_OPERATOR::MULTIPLIER, a, b, 6));
    const GATE_BUS difference = d.arithmetic("difference", CDB_SGATE_OPERATOR::SUBTRACTOR, a, b, 5);
    // The bits of the bus share one gate, so bit 0 is enough to reach it. Results run from -4 - 3
    // = -7 to 3 + 4 = 7, which fits in 5 signed bits.
    static_cast<CDB_SGATE_OPERATOR*>(difference[0].gate())->set_signed(true);
    d.outputs("difference", difference);

    GATE_SIMULATOR sim(d.netlist());
    for (int x = 0; x < 8; ++x) {
        for (int y = 0; y < 8; ++y) {
            sim.set_input("a", x);
            sim.set_input("b", y);
            const int signed_x = x < 4 ? x : x - 8, signed_y = y < 4 ? y : y - 8;
            const bool data[] = {bool(y & 1), bool(y & 2), bool(y & 4), true,
                                 bool(y & 1), false,       false,       false};
            const std::pair<const char*, std::string> EXPECTED[] = {
                {"and", bits((x & 3) == 1, 1)},
                {"or", bits((x & 3) || (y & 1), 1)},
                {"xor", bits(std::bitset<3>(x).count() % 2 == 0, 1)},
                {"empty", "1"},
                {"mux", bits(y & 1 ? x >> 1 & 1 : x & 1, 1)},
                {"part", bits(data[x], 1)},
                {"decoder", bits(1 << x, 8)},
                {"sum", bits(x + y, 4)},
                {"product", bits(x * y, 6)},
                {"difference", bits(signed_x - signed_y, 5)},
            };
            for (const auto& [name, value] : EXPECTED)
                EXPECT_EQ(sim.get_output(name), value) << name << x << y;
        }
    }
}

TEST(GATE_SIMULATOR, gives_a_register_its_controls_in_order_of_priority) {
    GATE_DESIGN d;
    GATE_SIGNAL q =
        d.reg("q", d.input("data"), {d.input("clk"), d.input("en"), d.input("clr"), d.input("sclr")});
    static_cast<CDB_SGATE_DFF*>(q.gate())->set_power_up_flags(5);
    d.output("y", q);
    GATE_SIMULATOR sim(d.netlist());
    EXPECT_EQ(sim.get_output("y"), "1") << "power-up";
    // An enable of 0 beats the synchronous clear, which in turn beats the data: with en, sclr and
    // data all 1 the register takes 0.
    EXPECT_EQ(run(sim, {{"en", 0}, {"sclr", 1}}), "1") << "holds whatever the synchronous clear says";
    EXPECT_EQ(run(sim, {{"en", 1}}), "0");
    EXPECT_EQ(run(sim, {{"data", 1}}), "0");
    EXPECT_EQ(run(sim, {{"sclr", 0}}), "1");
    // No cycle runs before the next check, because the asynchronous clear must not wait for an
    // edge.
    sim.set_input("clr", 1);
    EXPECT_EQ(sim.get_output("y"), "0") << "at once";
    EXPECT_EQ(run(sim, {}), "0") << "as long as it lasts";
    sim.set_input("clr", 0);
    EXPECT_EQ(sim.get_output("y"), "0");
}

TEST(GATE_SIMULATOR, stores_what_was_there_before_the_edge) {
    GATE_DESIGN d;
    GATE_SIGNAL clk = d.input("clk");
    // Each register has the clock itself for data, so sampling too late would show: a rising edge
    // must store 0 and a falling one 1. That holds for the clock behind an AND gate too.
    d.output("rising", d.reg("r", clk, {clk}));
    d.output("falling", d.reg("f", clk, {!clk}));
    d.output("gated", d.reg("g", clk, {d.and_gate({clk, GATE_SIGNAL::vcc()})}));
    // A counter whose second bit has the first one for a clock.
    GATE_SIGNAL low = d.reg("low", {}, {clk}), high = d.reg("high", {}, {!low});
    // high is clocked when low falls. The count is 01 after cycle 1, 10 after cycle 2, when low
    // falls, and 00 again after cycle 4.
    d.connect(low, CDB_SGATE_DFF::DATA, !low);
    d.connect(high, CDB_SGATE_DFF::DATA, !high);
    d.outputs("count", {low, high});

    GATE_SIMULATOR sim(d.netlist());
    for (int cycle = 1; cycle <= 6; ++cycle) {
        sim.run_cycle();
        EXPECT_EQ(sim.get_output("rising"), "0");
        EXPECT_EQ(sim.get_output("gated"), "0");
        EXPECT_EQ(sim.get_output("falling"), "1");
        EXPECT_EQ(sim.get_output("count"), bits(cycle % 4, 2));
    }
}

TEST(GATE_SIMULATOR, lets_a_pulse_that_clears_itself_reach_all_that_it_clears_and_clocks) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk"), one = GATE_SIGNAL::vcc();
    const GATE_SIGNAL first = d.reg("first", one, {clk}), pulse = d.reg("pulse", d.input("a"), {clk});
    const GATE_SIGNAL last = d.reg("last", one, {clk}), clocked = d.reg("clocked", one, {pulse});
    // pulse clears itself too, so it is gone as soon as it has acted. first and last were made
    // before and after it, so handling registers one by one and dropping the clear midway could
    // leave one of them set.
    for (const GATE_SIGNAL reg : {first, pulse, last}) d.connect(reg, CDB_SGATE_DFF::CLEAR, pulse);
    d.outputs("y", {first, pulse, last, clocked});
    GATE_SIMULATOR sim(d.netlist());
    EXPECT_EQ(run(sim, {}), "0101");
    // From the left these are clocked, last, pulse and first. The edge raises pulse, which clears
    // three of them, while clocked keeps the 1 from that short rise.
    EXPECT_EQ(run(sim, {{"a", 1}}), "1000");
    EXPECT_EQ(run(sim, {{"a", 0}}), "1101");
}

TEST(GATE_SIMULATOR, lets_a_ripple_counter_clear_itself) {
    GATE_DESIGN d;
    GATE_BUS bits;
    // Each bit is clocked by the fall of the one before it, hence the inverted signal as the next
    // clock.
    for (GATE_SIGNAL clock = d.input("clk"); bits.size() < 4; clock = !bits.back()) {
        bits.push_back(d.reg("bit" + std::to_string(bits.size()), GATE_SIGNAL::gnd(), {clock}));
        d.connect(bits.back(), CDB_SGATE_DFF::DATA, !bits.back());
    }
    // Bits 3 and 1 make 8 + 2 = 10. The tenth cycle turns 1001 into 1010, and the clear ends
    // itself when these bits drop. The fall of bit 1 also clocks bit 2, which must still end at 0.
    const GATE_SIGNAL is_ten = d.and_gate({bits[3], bits[1]});
    for (const GATE_SIGNAL bit : bits) d.connect(bit, CDB_SGATE_DFF::CLEAR, is_ten);
    d.outputs("y", bits);
    GATE_SIMULATOR sim(d.netlist());
    for (int i = 0; i < 9; ++i) sim.run_cycle();
    EXPECT_EQ(sim.get_output("y"), "1001");
    sim.run_cycle();
    EXPECT_EQ(sim.get_output("y"), "0000");
}

TEST(GATE_SIMULATOR, lets_a_latch_follow_and_hold) {
    GATE_DESIGN d;
    d.output("y", d.latch("l", d.input("data"), d.input("en"), d.input("clr")));
    GATE_SIMULATOR sim(d.netlist());
    EXPECT_EQ(run(sim, {{"data", 1}}), "0");
    EXPECT_EQ(run(sim, {{"en", 1}}), "1");
    // en is named before data, so the latch is shut when data drops. The other way round it would
    // follow to 0.
    EXPECT_EQ(run(sim, {{"en", 0}, {"data", 0}}), "1");
    EXPECT_EQ(run(sim, {{"clr", 1}}), "0");
}

// No read controls are given, so the read data follows raddr without a clock.
GATE_RAM_PORT make_port(GATE_DESIGN& d, const std::string& prefix, int address_width, int data_width) {
    return {d.inputs(prefix + "waddr", address_width),
            d.inputs(prefix + "data", data_width),
            d.input(prefix + "we"),
            d.input("clk"),
            d.inputs(prefix + "raddr", address_width),
            data_width};
}

TEST(GATE_SIMULATOR, shows_a_word_that_is_being_written_as_the_gate_says) {
    const std::pair<CDB_RAM_READ_DURING_WRITE_BEHAVIOR, const char*> CASES[] = {
        {CDB_RAM_READ_OLD_DATA, "01"},
        {CDB_RAM_READ_NEW_DATA, "10"},
        {CDB_RAM_READ_DELAYED_NEW_DATA, "01"},
        {CDB_RAM_READ_DONT_CARE, "xx"}};
    for (const auto& [behavior, expected] : CASES) {
        GATE_DESIGN d;
        CDB_SGATE_SYNCHRONOUS_RAM* ram = d.ram("ram", make_port(d, "", 2, 2));
        ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, behavior);
        d.outputs("y", d.read_data(ram));
        GATE_SIMULATOR sim(d.netlist());
        run(sim, {{"we", 1}, {"waddr", 3}, {"data", 1}});
        // Prepares a write of 10 over the 01 in word 3 but runs no edge, so y shows what the gate
        // promises while the write is pending.
        for (const auto& [name, value] : INPUTS{{"raddr", 3}, {"data", 2}}) sim.set_input(name, value);
        EXPECT_EQ(sim.get_output("y"), expected) << behavior;
        sim.set_input("raddr", 2);
        EXPECT_EQ(sim.get_output("y"), "00") << "another word";
        sim.set_input("raddr", 3);
        EXPECT_EQ(run(sim, {{"we", 0}, {"data", 0}}), "01") << "the write was taken back";
    }
}

// Registers may be outside the gate or its own.
TEST(GATE_SIMULATOR, promises_nothing_for_an_address_registered_while_its_word_was_written) {
    for (bool has_own_register : {false, true}) {
        GATE_DESIGN d;
        GATE_RAM_PORT port = make_port(d, "", 2, 1);
        if (has_own_register) {
            port.read_controls = {d.input("clk2")};
        } else {
            port.read_address = d.regs("r", port.read_address, {d.input("clk2")});
        }
        CDB_SGATE_SYNCHRONOUS_RAM* ram = d.ram("ram", port);
        ram->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, CDB_RAM_READ_DONT_CARE);
        d.outputs("y", d.read_data(ram));
        GATE_SIMULATOR sim(d.netlist());
        // clk2 rises in the same cycle as clk, so address 1 is stored at the very edge that writes
        // word 1.
        run(sim, {{"waddr", 1}, {"raddr", 1}, {"data", 1}, {"we", 1}});
        // Ending the write does not settle the value. The address has to be registered again while
        // its word is left alone.
        sim.set_input("we", 0);
        EXPECT_EQ(sim.get_output("y"), "x") << "until the next read";
        EXPECT_EQ(run(sim, {}), "1");
        EXPECT_EQ(run(sim, {{"waddr", 2}, {"we", 1}}), "1") << "another word is written";
    }
}

TEST(GATE_SIMULATOR, lays_ports_of_all_widths_into_one_row_of_bits) {
    GATE_DESIGN d;
    // Every port covers the same 16 bits: port A writes 4 words of 4 and reads 8 of 2, port B
    // writes 16 of 1 and reads 2 of 8.
    GATE_RAM_PORT a = {d.inputs("a", 2), d.inputs("data", 4), d.input("we"),
                       d.input("clk"),   d.inputs("ra", 3),   2,
                       d.inputs("be", 2)};
    GATE_RAM_PORT b = {d.inputs("b", 4), d.inputs("bdata", 1), d.input("bwe"),
                       d.input("clk"),   d.inputs("rb", 1),    8};
    CDB_SGATE_SYNCHRONOUS_RAM* ram = d.ram("ram", a, b);
    d.outputs("y", d.read_data(ram));
    d.outputs("z", d.read_data(ram, CDB_RAM_PORT_B));
    GATE_SIMULATOR sim(d.netlist());
    // Word 1 of four bits is bits 4 to 7 of the row, the upper half of the first word that port B
    // reads.
    run(sim, {{"a", 1}, {"data", 0b1101}, {"we", 1}, {"be", 3}});
    EXPECT_EQ(sim.get_output("z"), "11010000");
    // be = 1 lets the lower two data bits through, so bits 4 and 5 become 10, while bits 6 and 7,
    // which ra = 3 reads, stay 11.
    EXPECT_EQ(run(sim, {{"ra", 3}, {"data", 0b0010}, {"be", 1}}), "11") << "the upper byte is masked";
    EXPECT_EQ(run(sim, {{"ra", 2}}), "10");
    // Port A clears bits 4 to 7 while port B sets bit 6 at the same edge.
    run(sim, {{"be", 3}, {"data", 0}, {"b", 6}, {"bdata", 1}, {"bwe", 1}});
    EXPECT_EQ(sim.get_output("z"), "01000000") << "port B wins";

    // One word of depth leaves port A just word 0, so the write to word 1 is dropped.
    ram->set_actual_write_depth(1);
    GATE_SIMULATOR small(d.netlist());
    run(small, {{"a", 1}, {"data", 15}, {"we", 1}, {"be", 3}});
    EXPECT_EQ(small.get_output("z"), "00000000") << "words beyond the last take nothing";
}

TEST(GATE_SIMULATOR, keeps_the_words_of_a_ram_that_has_only_port_b) {
    GATE_DESIGN d;
    d.outputs("y", d.read_data(d.ram("ram", {}, make_port(d, "", 2, 2)), CDB_RAM_PORT_B));
    GATE_SIMULATOR sim(d.netlist());
    EXPECT_EQ(run(sim, {{"we", 1}, {"waddr", 3}, {"data", 1}, {"raddr", 3}}), "01");
}

TEST(GATE_SIMULATOR, stores_nothing_at_the_edge_that_ends_a_clear) {
    GATE_DESIGN d;
    const GATE_SIGNAL clk = d.input("clk"), one = GATE_SIGNAL::vcc();
    // is_awake starts at 0, so the clear is active until the first edge. q and the RAM must go by
    // the clear as it was before that edge and store nothing, which gives 00. The second edge
    // stores both ones.
    const GATE_SIGNAL clear = !d.reg("is_awake", one, {clk});
    CDB_SGATE_RAM* ram = d.ram("ram", {{one}, {one}, one, clk, {one}, 1});
    ram->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
    clear.connect(ram->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0));
    d.outputs("y", {d.reg("q", one, {.clock = clk, .clear = clear}), d.read_data(ram)[0]});
    GATE_SIMULATOR sim(d.netlist());
    for (const char* expected : {"00", "11"}) {
        sim.run_cycle();
        EXPECT_EQ(sim.get_output("y"), expected);
    }
}

TEST(GATE_SIMULATOR, starts_a_memory_with_its_file_and_clears_it_to_that) {
    GATE_DESIGN d;
    CDB_SGATE_SYNCHRONOUS_RAM* ram = d.ram("ram", make_port(d, "", 2, 2));
    // 0, 1, 3, 0
    d.set_contents(ram, [](unsigned word, unsigned bit) { return word == 2 || (word == 1 && bit == 0); });
    ram->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
    d.input("clr").driver()->insert_fanout(ram->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0));
    ram->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0)->set_inverted(false);
    d.outputs("y", d.read_data(ram));
    GATE_SIMULATOR sim(d.netlist());
    ASSERT_EQ(sim.get_error(), "");
    const char* const WORDS[] = {"00", "01", "11", "00"};
    for (int word = 0; word < 4; ++word) EXPECT_EQ(run(sim, {{"raddr", word}}), WORDS[word]);
    EXPECT_EQ(run(sim, {{"raddr", 2}, {"waddr", 2}, {"we", 1}}), "00");
    // we is still 1 and data 0, so the clear has to beat the write as well, and word 2 returns to
    // its initial 11, not to zeros.
    sim.set_input("clr", 1);
    EXPECT_EQ(sim.get_output("y"), "11");
    EXPECT_EQ(run(sim, {}), "11");

    ram->set_mif_filename("no such file");
    EXPECT_NE(GATE_SIMULATOR(d.netlist()).get_error(), "");
}

TEST(GATE_SIMULATOR, writes_an_asynchronous_ram_as_long_as_it_is_enabled) {
    GATE_DESIGN d;
    GATE_RAM_PORT port = make_port(d, "", 2, 2);
    port.write_clock = {};
    d.outputs("y", d.read_data(d.asynchronous_ram("ram", port)));
    GATE_SIMULATOR sim(d.netlist());
    // The addresses come before we, because a write without a clock starts as soon as we rises and
    // would hit word 0 first.
    for (const auto& [name, value] : INPUTS{{"waddr", 1}, {"raddr", 1}, {"we", 1}, {"data", 2}}) {
        sim.set_input(name, value);
    }
    EXPECT_EQ(sim.get_output("y"), "10");
    sim.set_input("data", 1);
    EXPECT_EQ(sim.get_output("y"), "01");
    sim.set_input("we", 0);
    sim.set_input("data", 3);
    EXPECT_EQ(sim.get_output("y"), "01");
}

TEST(GATE_SIMULATOR, refuses_a_register_with_a_missing_input_or_a_reserved_one_in_use) {
    GATE_DESIGN d;
    GATE_SIGNAL q = d.reg("q", d.input("a"), {d.input("clk")});
    EXPECT_EQ(GATE_SIMULATOR(d.netlist()).get_error(), "");
    d.connect(q, CDB_SGATE_DFF::SYNC_LOAD, d.input("load"));
    EXPECT_THAT(GATE_SIMULATOR(d.netlist()).get_error(), testing::HasSubstr("reserved"));
    // A constant 0 does not count as use, so the next error can come from the incomplete register
    // alone.
    d.connect(q, CDB_SGATE_DFF::SYNC_LOAD, GATE_SIGNAL::gnd());

    auto* incomplete = new CDB_SGATE_DFF(nullptr, true);
    d.netlist()->add_node(incomplete, true);
    EXPECT_THAT(GATE_SIMULATOR(d.netlist()).get_error(), testing::HasSubstr("no input 0"));
}

}  // namespace
