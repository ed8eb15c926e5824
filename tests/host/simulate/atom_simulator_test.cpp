/*
 * Checks ATOM_SIMULATOR against circuits whose answers are known by arithmetic or from a plain
 * model. It works on 64 independent runs at once: each signal is a 64-bit word with one bit for
 * each run. A test builds a netlist, makes a simulator from it, sets inputs, calls run_cycle where
 * there are clocks to run, and reads outputs, which also react to inputs between cycles. The last
 * tests are about find_difference, which compares an earlier simulator with a netlist and names an
 * output and a cycle that differ.
 */
#include "host/simulate/atom_simulator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "host/atoms/cut.h"
#include "host/common/cfg.h"
#include "host/samples/atom_design.h"

namespace {

// A signal that is 1 in all 64 runs.
constexpr uint64_t ALL = ~uint64_t(0);
constexpr int RUNS = 64;

// A number on a bus of pins, in each run.
using NUMBERS = std::vector<uint64_t>;

std::string bit_name(const std::string& name, int bit) {
    return name + "[" + std::to_string(bit) + "]";
}

// Equal seeds give equal numbers, since the standard fixes what mt19937_64 yields. width has to
// stay below 64, as a shift by 64 is undefined.
NUMBERS make_numbers(int width, unsigned seed) {
    std::mt19937_64 random(seed);
    NUMBERS numbers;
    for (int run = 0; run < RUNS; ++run) numbers.push_back(random() & ((1ull << width) - 1));
    return numbers;
}

// Turns one number for each run into one word for each pin. If run 3 has the number 5, bit 3 is
// set in the words of pins 0 and 2 and clear in that of pin 1.
void set_inputs(ATOM_SIMULATOR& simulator, const std::string& name, int width, const NUMBERS& numbers) {
    for (int bit = 0; bit < width; ++bit) {
        uint64_t values = 0;
        for (int run = 0; run < RUNS; ++run) values |= (numbers[run] >> bit & 1) << run;
        simulator.set_input(bit_name(name, bit), values);
    }
}

NUMBERS get_outputs(ATOM_SIMULATOR& simulator, const std::string& name, int width) {
    NUMBERS numbers(RUNS);
    for (int bit = 0; bit < width; ++bit) {
        const uint64_t values = simulator.get_output(bit_name(name, bit));
        for (int run = 0; run < RUNS; ++run) numbers[run] |= (values >> run & 1) << bit;
    }
    return numbers;
}

class BOTH_GROUPS : public testing::TestWithParam<DEV_FAMILY_ENUM> {};
INSTANTIATE_TEST_SUITE_P(ATOM_SIMULATOR, BOTH_GROUPS, testing::Values(DEV_FAMILY_ZANDOR, DEV_FAMILY_KELVO),
                         [](const auto& info) {
                             return info.param == DEV_FAMILY_ZANDOR ? "ZANDOR" : "KELVO";
                         });

TEST_P(BOTH_GROUPS, counter_counts_and_adder_adds) {
    ATOM_DESIGN d(GetParam());
    const ATOM_SIGNAL clk = d.clock("clk", 1000);
    // The registers are made with open inputs, because the adder needs their outputs before its
    // own sums exist; the loop below closes the circle.
    const ATOM_BUS count = d.regs("count", ATOM_BUS(8), {clk});
    const ATOM_BUS next = d.adder("next", count, d.inputs("step", 8));
    for (int i = 0; i < 8; ++i) d.connect(count[i].atom(), DB_DATAIN, next[i]);
    d.outputs("y", count);

    ATOM_SIMULATOR simulator(d.netlist());
    const NUMBERS steps = make_numbers(8, 1);
    set_inputs(simulator, "step", 8, steps);
    // Outputs are read before the cycle runs, so cycle 0 sees the zeros that registers start with.
    // With a step of 100, cycle 3 shows 300 % 256 = 44.
    for (uint64_t cycle = 0; cycle < 5; ++cycle, simulator.run_cycle()) {
        const NUMBERS counts = get_outputs(simulator, "y", 8);
        for (int run = 0; run < RUNS; ++run) ASSERT_EQ(counts[run], (cycle * steps[run]) % 256);
    }
}

TEST(ATOM_SIMULATOR, shared_mode_adds_three_numbers) {
    ATOM_DESIGN d(DEV_FAMILY_KELVO);
    const ATOM_BUS a = d.inputs("a", 6), b = d.inputs("b", 6), c = d.inputs("c", 6);
    ATOM_SIGNAL carry = ATOM_SIGNAL::gnd(), share = ATOM_SIGNAL::gnd();
    for (int i = 0; i < 6; ++i) {
        // The low half holds A ^ B ^ C, the high half their majority.
        CDB_ATOM_NODE* cell = d.arith(bit_name("s", i), 0x0000171700006969, {a[i], b[i], c[i]}, carry, share);
        carry = cell->get_output_term_by_type(DB_COUT);
        // The majority of the three bits counts double, so it goes to the next cell, which adds it
        // to its own XOR and the carry. With 1 + 1 + 1 the XOR gives 1 and the majority 2, which
        // makes 3.
        share = cell->get_output_term_by_type(DB_SHAREOUT);
        d.output(bit_name("y", i), cell);
    }
    ATOM_SIMULATOR simulator(d.netlist());
    const NUMBERS x = make_numbers(6, 1), y = make_numbers(6, 2), z = make_numbers(6, 3);
    set_inputs(simulator, "a", 6, x);
    set_inputs(simulator, "b", 6, y);
    set_inputs(simulator, "c", 6, z);
    const NUMBERS sums = get_outputs(simulator, "y", 6);
    // What leaves bit 5 is dropped: 63 + 63 + 63 is 189, of which 61 remains.
    for (int run = 0; run < RUNS; ++run) EXPECT_EQ(sums[run], (x[run] + y[run] + z[run]) % 64);
}

TEST(ATOM_SIMULATOR, arithmetic_masks_may_hold_two_operands) {
    cfg_set_value("zandor_arith_physical_lutmask", "off");
    ATOM_DESIGN d;
    // By complements 0x5555 is A itself and 0x3333 is B, so the two halves hold the operands and
    // the cell adds them with its carry input.
    CDB_ATOM_NODE* low = d.arith("low", 0x33335555, {d.input("a"), d.input("b")}, d.input("c"));
    d.output("sum", low);
    // With an empty mask this cell adds nothing to its carry input, so its output shows the carry
    // of the first.
    d.output("carry", d.arith("high", 0, {}, low->get_output_term_by_type(DB_COUT)));
    ATOM_SIMULATOR simulator(d.netlist());
    // The low eight runs go through all eight combinations of a, b and c.
    simulator.set_input("a", 0xF0);
    simulator.set_input("b", 0xCC);
    simulator.set_input("c", 0xAA);
    EXPECT_EQ(simulator.get_output("sum"), 0xF0u ^ 0xCC ^ 0xAA);
    EXPECT_EQ(simulator.get_output("carry"), 0xE8u);
    cfg_set_value("zandor_arith_physical_lutmask", "");
}

// Inputs as bits of a number, A lowest.
struct LOOKUP_CASE {
    const char* name;
    DEV_FAMILY_ENUM family;
    unsigned long long mask;
    bool is_extended;
    std::function<bool(bool a, bool b, bool c, bool d, bool e, bool f, bool g, bool h)> function;
};

class LOOKUP : public testing::TestWithParam<LOOKUP_CASE> {};
INSTANTIATE_TEST_SUITE_P(
    ATOM_SIMULATOR, LOOKUP,
    testing::Values(
        LOOKUP_CASE{"and", DEV_FAMILY_ZANDOR, 0x1111111111111111, false,
                    [](bool a, bool b, bool, bool, bool, bool, bool, bool) { return a && b; }},
        LOOKUP_CASE{"not_f", DEV_FAMILY_KELVO, 0xFFFFFFFF00000000, false,
                    [](bool, bool, bool, bool, bool, bool f, bool, bool) { return !f; }},
        // F gates, E chooses between C and G at the place of C.
        LOOKUP_CASE{"kelvo_extended", DEV_FAMILY_KELVO, 0x000000000F0F0F0F, true,
                    [](bool, bool, bool c, bool, bool e, bool f, bool g, bool) { return f && (e ? c : g); }},
        // H chooses between the place of C and, in the other half, that of D, where G comes in.
        LOOKUP_CASE{"zandor_extended", DEV_FAMILY_ZANDOR, 0x00FF00FF0F0F0F0F, true,
                    [](bool, bool, bool c, bool, bool, bool, bool g, bool h) { return h ? c : g; }}),
    [](const auto& info) { return info.param.name; });

// The mask bit that is read has the inverted inputs as its number. In the case named and, 0x1111
// has the bits whose two lowest number bits are 0, which is where A and B are both 1. In not_f the
// upper 32 bits are set, and they belong to F at 0.
TEST_P(LOOKUP, masks_are_addressed_by_complements) {
    ATOM_DESIGN d(GetParam().family);
    const ATOM_BUS in = d.inputs("in", GetParam().is_extended ? 8 : 6);
    CDB_ATOM_NODE* lut =
        GetParam().is_extended ? d.extended_lut("f", GetParam().mask, in) : d.lut("f", GetParam().mask, in);
    d.output("y", lut);
    ATOM_SIMULATOR simulator(d.netlist());
    for (unsigned i = 0; i < 1u << in.size(); ++i) {
        bool v[8] = {};
        for (size_t k = 0; k < in.size(); ++k) {
            v[k] = i >> k & 1;
            simulator.set_input(bit_name("in", int(k)), v[k] ? ALL : 0);
        }
        const bool expected = GetParam().function(v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]);
        ASSERT_EQ(simulator.get_output("y"), expected ? ALL : 0) << "inputs " << i;
    }
}

// Synchronous controls obey the enable, so sync_clear without it changes nothing, and sync_clear
// wins over sync_load.
TEST(ATOM_SIMULATOR, register_controls) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000);
    d.output("y", d.reg("q", d.input("data"),
                        {clk, d.input("enable"), d.input("clear"), d.input("sync_clear"),
                         d.input("sync_load"), d.input("sync_data")}));
    ATOM_SIMULATOR simulator(d.netlist());
    // Rows build on each other: the register enters each with the value that the row before left.
    // The rows with just data and enable set it to 1 again, so that a 0 in the next row has to
    // come from the control under test.
    const struct {
        const char* high;  // inputs at 1, the others are at 0
        // Read when the inputs are set but the clock has not run yet; clear is the one control
        // that shows here, as it doesn't wait for the clock.
        bool before_clock;
        bool after_clock;
    } steps[] = {
        {"data", false, false},
        {"data enable", false, true},
        {"", true, true},
        {"enable sync_load sync_data", true, true},
        {"data enable sync_load", true, false},
        {"data enable", false, true},
        {"data sync_clear", true, true},
        {"data enable sync_clear sync_load sync_data", true, false},
        {"data enable", false, true},
        {"data enable clear", false, false},
        {"", false, false},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.high);
        // Spaces around each name keep data from being found in sync_data, and clear in
        // sync_clear.
        const std::string high = std::string(" ") + step.high + " ";
        for (const char* input : {"data", "enable", "clear", "sync_clear", "sync_load", "sync_data"})
            simulator.set_input(input,
                                high.find(std::string(" ") + input + " ") != std::string::npos ? ALL : 0);
        EXPECT_EQ(simulator.get_output("y"), step.before_clock ? ALL : 0);
        simulator.run_cycle();
        EXPECT_EQ(simulator.get_output("y"), step.after_clock ? ALL : 0);
    }
}

TEST(ATOM_SIMULATOR, pulse_that_clears_itself_reaches_all_that_it_clears_and_clocks) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), one = ATOM_SIGNAL::vcc();
    CDB_ATOM_NODE* first = d.reg("first", one, {clk});
    CDB_ATOM_NODE* pulse = d.reg("pulse", d.input("a"), {clk});
    CDB_ATOM_NODE* last = d.reg("last", one, {clk});
    // The pulse clears itself too, so it is gone by the time the cycle ends. One of the other two
    // registers was made before it and one after, so that the order of creation can't hide a
    // missed clear.
    for (CDB_ATOM_NODE* reg : {first, pulse, last}) d.connect(reg, DB_ACLR, pulse);
    d.outputs("y", {first, pulse, last, d.reg("clocked", one, {pulse})});
    ATOM_SIMULATOR simulator(d.netlist());
    // Bits from the lowest: first, pulse, last, clocked. With a at 1 the pulse rises, clocks the
    // fourth register to 1 and clears the rest, which gives 0b1000; in the next cycle first and
    // last are set again and clocked stays, which gives 0b1101.
    const std::pair<uint64_t, uint64_t> rows[] = {{0, 0b0101}, {ALL, 0b1000}, {0, 0b1101}};
    for (const auto& [a, expected] : rows) {
        simulator.set_input("a", a);
        simulator.run_cycle();
        EXPECT_EQ(get_outputs(simulator, "y", 4), NUMBERS(RUNS, expected));
    }
}

TEST(ATOM_SIMULATOR, ripple_counter_may_clear_itself) {
    ATOM_DESIGN d;
    ATOM_BUS bits;
    // Each bit is clocked by the inverse of the one below, so it turns when that falls from 1 to
    // 0, as in counting up.
    for (ATOM_SIGNAL clock = d.clock("clk", 1000); bits.size() < 4; clock = !bits.back()) {
        const std::string name = "bit" + std::to_string(bits.size());
        bits.push_back(d.reg(name, ATOM_SIGNAL::gnd(), {clock}));
        d.connect(bits.back().atom(), DB_DATAIN, d.lut(name + "_next", "!A", {bits.back()}));
    }
    // Ten is 0b1010, and counting up from 0 it is the first number with bits 3 and 1 set.
    const ATOM_SIGNAL is_ten = d.lut("is_ten", "A&B", {bits[3], bits[1]});
    for (const ATOM_SIGNAL& bit : bits) d.connect(bit.atom(), DB_ACLR, is_ten);
    d.outputs("y", bits);
    ATOM_SIMULATOR simulator(d.netlist());
    for (int i = 0; i < 9; ++i) simulator.run_cycle();
    EXPECT_EQ(get_outputs(simulator, "y", 4), NUMBERS(RUNS, 9));
    // The count reaches ten for a moment and clears itself. As bit 1 falls in this, bit 2 gets a
    // clock edge with 1 at its input, and still has to end at 0.
    simulator.run_cycle();
    EXPECT_EQ(get_outputs(simulator, "y", 4), NUMBERS(RUNS, 0));
}

TEST(ATOM_SIMULATOR, clocks_may_be_inverted_gated_or_made) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000);
    const ATOM_SIGNAL gate = d.input("gate");
    // Adds a register that turns over at each rising edge of clock, and hence halves its rate.
    const auto add_divider = [&](const std::string& name, ATOM_SIGNAL clock) {
        CDB_ATOM_NODE* half = d.reg(name, {}, {clock});
        d.connect(half, DB_DATAIN, d.lut(name + "_next", "!A", {half}));
        d.output(name + "_out", half);
        return half;
    };
    CDB_ATOM_NODE* half = add_divider("half", clk);
    add_divider("quarter", half);
    add_divider("gated", d.lut("gated_clk", "A & B", {clk, gate}));
    // A register on the other edge sees the new value half a cycle later.
    d.output("late", d.reg("late_reg", half, {!clk}));

    ATOM_SIMULATOR simulator(d.netlist());
    for (unsigned cycle = 1; cycle <= 16; ++cycle) {
        simulator.set_input("gate", cycle % 3 ? ALL : 0);
        simulator.run_cycle();
        // The edges that got through: after 7 cycles 7 - 2 = 5, an odd number, so the output is 1.
        const unsigned gated = cycle - cycle / 3;
        EXPECT_EQ(simulator.get_output("half_out"), cycle % 2 ? ALL : 0);
        // half rises in the odd cycles, so after 3 cycles there were 2 rises and this output is 0
        // again.
        EXPECT_EQ(simulator.get_output("quarter_out"), (cycle + 1) / 2 % 2 ? ALL : 0);
        EXPECT_EQ(simulator.get_output("gated_out"), gated % 2 ? ALL : 0);
        EXPECT_EQ(simulator.get_output("late"), simulator.get_output("half_out"));
    }
}

TEST(ATOM_SIMULATOR, latch_of_one_lut_holds_its_value) {
    ATOM_DESIGN d;
    // A opens the latch, B is the data and C, tied to the output on the next line, keeps the old
    // value.
    CDB_ATOM_NODE* latch = d.lut("latch", "(A & B) | (!A & C)", {d.input("open"), d.input("data")});
    d.connect(latch, DB_DATAC, latch);
    d.output("y", latch);
    ATOM_SIMULATOR simulator(d.netlist());
    simulator.set_input("data", 0xF0F0);
    EXPECT_EQ(simulator.get_output("y"), 0u);
    simulator.set_input("open", 0xFF00);
    // Runs 8 to 15 are open and take the data, 0xF0 there; the lower runs still hold 0.
    EXPECT_EQ(simulator.get_output("y"), 0xF000u);
    simulator.set_input("open", 0);
    simulator.set_input("data", 0);
    EXPECT_EQ(simulator.get_output("y"), 0xF000u);
}

TEST(ATOM_SIMULATOR, open_latch_takes_what_a_register_shows_after_the_edge) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL stored = d.reg("stored", d.input("data"), {d.clock("clk", 2000)});
    CDB_ATOM_NODE* latch = d.lut("latch", "(A & B) | (!A & C)", {d.input("open"), stored});
    d.connect(latch, DB_DATAC, latch);
    d.output("y", latch);
    ATOM_SIMULATOR simulator(d.netlist());
    simulator.set_input("data", 0xF0F0);
    simulator.set_input("open", 0xFF00);
    // The open latch has to follow the register after the edge. If it were worked out only before
    // the edge, it would still hold 0 when it closes below.
    simulator.run_cycle();
    simulator.set_input("open", 0);
    EXPECT_EQ(simulator.get_output("y"), 0xF000u);
}

TEST(ATOM_SIMULATOR, dsp_multiplies_after_its_register_stages) {
    const struct {
        const char* name;
        CDB_MAC_CLK_ENUM input, first, second, output;
        // The number of register stages that a product passes, and so the cycles until it shows.
        int latency;
    } rows[] = {
        {"none", CDB_MAC_CLK_NONE, CDB_MAC_CLK_NONE, CDB_MAC_CLK_NONE, CDB_MAC_CLK_NONE, 0},
        {"inputs", CDB_MAC_CLK_0, CDB_MAC_CLK_NONE, CDB_MAC_CLK_NONE, CDB_MAC_CLK_NONE, 1},
        {"pipelines", CDB_MAC_CLK_NONE, CDB_MAC_CLK_0, CDB_MAC_CLK_0, CDB_MAC_CLK_NONE, 2},
        {"all", CDB_MAC_CLK_0, CDB_MAC_CLK_0, CDB_MAC_CLK_0, CDB_MAC_CLK_0, 4},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        ATOM_DESIGN d;
        CDB_ATOM_NODE* dsp = d.dsp("dsp", d.inputs("a", 18), d.inputs("b", 18));
        d.connect(dsp, DB_CLOCK, d.clock("clk", 1000));
        CUT_MAC_UNIFIED_UTIL util;
        util.set_input_port_clock(dsp, DB_AX, row.input, 0);
        util.set_input_port_clock(dsp, DB_AY, row.input, 0);
        util.set_input_port_clock(dsp, DB_AX, row.first, 1);
        util.set_input_port_clock(dsp, DB_AX, row.second, 2);
        util.set_output_port_clock(dsp, DB_RESULTA, row.output);
        d.outputs("y", d.outputs_of(dsp, DB_RESULTA, 36));

        ATOM_SIMULATOR simulator(d.netlist());
        const NUMBERS a = make_numbers(18, 1), b = make_numbers(18, 2);
        set_inputs(simulator, "a", 18, a);
        set_inputs(simulator, "b", 18, b);
        // Registers start at 0, so the product stays 0 until it has come through all stages;
        // without any the loop is skipped.
        for (int cycle = 0; cycle < row.latency; ++cycle, simulator.run_cycle())
            ASSERT_EQ(get_outputs(simulator, "y", 36), NUMBERS(RUNS)) << "cycle " << cycle;
        const NUMBERS products = get_outputs(simulator, "y", 36);
        for (int run = 0; run < RUNS; ++run) ASSERT_EQ(products[run], a[run] * b[run]);
    }
}

TEST(ATOM_SIMULATOR, dsp_clears_at_once_or_with_the_clock) {
    for (const bool clears_at_once : {false, true}) {
        ATOM_DESIGN d;
        CDB_ATOM_NODE* dsp = d.dsp("dsp", {d.input("a")}, {ATOM_SIGNAL::vcc()});
        d.connect(dsp, DB_CLOCK, d.clock("clk", 1000), 1);
        d.connect(dsp, DB_ENA, d.input("enable"), 1);
        d.connect(dsp, DB_ACLR, d.input("clear"), 1);
        CUT_MAC_UNIFIED_UTIL().set_output_port_clock(dsp, DB_RESULTA, CDB_MAC_CLK_1);
        CUT_MAC_UNIFIED_UTIL().set_clear_type(dsp,
                                              clears_at_once ? CUT_MAC_UNIFIED_UTIL::ASYNC_CLEAR_TYPE : 0);
        d.outputs("y", d.outputs_of(dsp, DB_RESULTA, 1));

        ATOM_SIMULATOR simulator(d.netlist());
        simulator.set_input("a", ALL);
        simulator.run_cycle();
        EXPECT_EQ(simulator.get_output("y[0]"), 0u);  // not enabled
        simulator.set_input("enable", ALL);
        simulator.run_cycle();
        EXPECT_EQ(simulator.get_output("y[0]"), ALL);
        simulator.set_input("clear", ALL);
        // No cycle has run since clear rose, so only the asynchronous kind shows 0 yet.
        EXPECT_EQ(simulator.get_output("y[0]"), clears_at_once ? 0 : ALL);
        simulator.run_cycle();
        EXPECT_EQ(simulator.get_output("y[0]"), 0u);
    }
}

// Columns that count hold the next addresses, so that a column of data delays by `depth` cycles.
TEST(ATOM_SIMULATOR, lutram_column_stands_for_registers) {
    constexpr int DEPTH = 5, ADDRESS_BITS = 3, WORDS = 8;
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), enable = d.input("enable");
    const ATOM_SIGNAL first = d.reg("first", d.input("x"), {clk, enable});
    d.output("expected", d.reg_chain("chain", first, DEPTH, {clk, enable}).back());

    // Addresses stay open at first, since they come from the columns themselves and are connected
    // once all exist.
    const ATOM_BUS open(ADDRESS_BITS);
    ATOM_BUS columns, write_address, read_address;
    // Columns 0 to 2 give the write address, 3 to 5 the read address and 6 holds the data.
    for (int column = 0; column <= 2 * ADDRESS_BITS; ++column) {
        unsigned long long contents = 0;
        // Word w of the write columns holds w + 5 and of the read columns w + 1, cut to three
        // bits: word 7 gives 12, which wraps to 4. The column of data starts empty, as the second
        // condition skips it.
        for (unsigned long long word = 0; word < WORDS && column < 2 * ADDRESS_BITS; ++word)
            contents |= ((word + (column < ADDRESS_BITS ? DEPTH : 1)) >> column % ADDRESS_BITS & 1) << word;
        const ATOM_SIGNAL data = d.reg(bit_name("data_in", column), first, {clk});
        columns.push_back(d.lutram(bit_name("column", column), clk, data, open, open, contents));
        if (column < ADDRESS_BITS)
            write_address.push_back(columns.back());
        else if (column < 2 * ADDRESS_BITS)
            read_address.push_back(columns.back());
    }
    for (const ATOM_SIGNAL& column : columns) {
        for (const DB_INPUT_PORT_TYPE port : {DB_ENA0, DB_ENA1}) d.connect(column.atom(), port, enable);
        const bool is_counter = column.atom() != columns.back().atom();
        // The counters must keep their contents, so only the last column is ever written.
        if (is_counter) d.connect(column.atom(), DB_WRITE_ENABLE, ATOM_SIGNAL::gnd());
        for (int bit = 0; bit < ADDRESS_BITS; ++bit) {
            d.connect(column.atom(), DB_WRITE_ADDRESS, write_address[bit], bit);
            d.connect(column.atom(), DB_READ_ADDRESS, read_address[bit], bit);
        }
    }
    d.output("actual", columns.back());

    ATOM_SIMULATOR simulator(d.netlist());
    std::mt19937_64 random(1);
    uint64_t seen = 0;
    for (int cycle = 0; cycle < 100; ++cycle, simulator.run_cycle()) {
        simulator.set_input("x", random());
        // Either of two random bits enables, so about three runs in four move on in a cycle.
        simulator.set_input("enable", random() | random());
        ASSERT_EQ(simulator.get_output("actual"), simulator.get_output("expected")) << "cycle " << cycle;
        seen |= simulator.get_output("actual");
    }
    // Each run has shown a 1 at least once, so the two outputs didn't agree merely by staying at
    // 0.
    EXPECT_EQ(seen, ALL);
}

// A register and a memory that copies it change at one moment, so nothing between them may clear a register.
TEST(ATOM_SIMULATOR, memories_change_together_with_registers) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000);
    const ATOM_SIGNAL original = d.reg("original", d.input("x"), {clk});
    const ATOM_SIGNAL copy = d.lutram("copy", clk, original, {{}}, {{}});
    const ATOM_SIGNAL never = d.lut("never", "(A & !B) | (!A & B)", {original, copy});
    // Holds 1 after its first clock edge unless never rises, however briefly, and clears it.
    d.output("y", d.reg("one", ATOM_SIGNAL::vcc(), {.clock = clk, .clear = never}));
    ATOM_SIMULATOR simulator(d.netlist());
    for (const uint64_t x : {ALL, uint64_t(0), ALL}) {
        simulator.set_input("x", x);
        simulator.run_cycle();
        EXPECT_EQ(simulator.get_output("y"), ALL);
    }
}

// What clears others may be cleared itself before the next edge: that they were cleared must not hang on a memory.
TEST(ATOM_SIMULATOR, memory_that_drives_nothing_is_no_difference) {
    ATOM_DESIGN d;
    const ATOM_SIGNAL clk = d.clock("clk", 1000), one = ATOM_SIGNAL::vcc();
    const ATOM_SIGNAL stop = d.reg("stop", d.input("x"), {.clock = clk, .clear = d.input("reset")});
    d.output("y", d.reg("q", one, {.clock = clk, .clear = stop}));
    ATOM_SIMULATOR before(d.netlist());
    d.lutram("idle", clk, stop, {{}}, {{}});
    EXPECT_EQ(find_difference(before, d.netlist()), "");
}

// A design in which every edit below would be a fault.
class FIND_DIFFERENCE : public testing::Test {
protected:
    FIND_DIFFERENCE() {
        clk = d.clock("clk", 1000);
        other_clk = d.clock("other_clk", 1500);
        reset = d.input("reset");
        a = d.input("a");
        lut = d.lut("f", "(A & B) | (!A & C)", {a, d.input("b"), d.input("c")});
        reg = d.reg("q", lut, {.clock = clk, .clear = reset});
        d.output("y", d.reg("q2", reg, {clk}));
        // Nothing reads the RAM, yet its inputs are compared as outputs are, so a fault in reg
        // shows at its pins.
        ram = d.ram("ram", clk, reg, {}, {reg});
    }

    ATOM_DESIGN d;
    ATOM_SIGNAL clk, other_clk, reset, a;
    CDB_ATOM_NODE* lut;
    CDB_ATOM_NODE* reg;
    CDB_ATOM_NODE* ram;
};

TEST_F(FIND_DIFFERENCE, names_output_and_cycle) {
    const unsigned long long mask = lut->get_lutmask();
    // Edits and undos work on one design, so each undo must restore it in full or later rows fail.
    // Mask bit 56 is 0b111000, the entry for A, B and C at 1 and the unused inputs at 0.
    const struct {
        const char* what;
        std::function<void()> edit, undo;
        // Has to match the whole answer. A register on a wrong clock shows only after an edge, in
        // cycle 1 or later, while the clock pin of the RAM differs at once, in cycle 0.
        const char* answer;
    } rows[] = {
        {"nothing", [] {}, [] {}, ""},
        {"mask bit", [&] { d.utility()->set_lutmask(lut, mask ^ 1ull << 56, 0, true); },
         [&] { d.utility()->set_lutmask(lut, mask, 0, true); }, "ram\\|.* differs in cycle [1-9]"},
        {"clock of a register", [&] { d.connect(reg, DB_CLOCK, other_clk); },
         [&] { d.connect(reg, DB_CLOCK, clk); }, "ram\\|.* differs in cycle [1-9]"},
        {"clock of a block", [&] { d.connect(ram, DB_CLOCK, other_clk); },
         [&] { d.connect(ram, DB_CLOCK, clk); }, "ram\\|clk.* differs in cycle 0"},
        {"clear", [&] { d.connect(reg, DB_ACLR, ATOM_SIGNAL::gnd()); },
         [&] { d.connect(reg, DB_ACLR, reset); }, "ram\\|.* differs in cycle [1-9]"},
    };
    ATOM_SIMULATOR before(d.netlist());
    for (const auto& row : rows) {
        row.edit();
        EXPECT_THAT(find_difference(before, d.netlist()), testing::MatchesRegex(row.answer)) << row.what;
        row.undo();
    }
}

// Moving a register across an inverter changes what it starts with, and only that.
TEST(ATOM_SIMULATOR, moved_register_is_no_difference_but_its_first_value_is) {
    const auto make = [](ATOM_DESIGN& d, const char* equation, bool is_register_first) {
        const ATOM_SIGNAL clk = d.clock("clk", 1000), x = d.input("x"), one = ATOM_SIGNAL::vcc();
        d.output("y", is_register_first ? d.lut("f", equation, {d.reg("q", x, {clk}), one})
                                        : d.reg("q", d.lut("f", equation, {x, one}), {clk}));
    };
    // With A & B the LUT passes x on and both orders start at 0. With !A the LUT behind the
    // register starts at 1, but the register behind the LUT starts at 0, so cycle 0 differs.
    for (const char* equation : {"A & B", "!A"}) {
        SCOPED_TRACE(equation);
        auto design = std::make_unique<ATOM_DESIGN>();
        make(*design, equation, true);
        ATOM_SIMULATOR before(design->netlist());
        design.reset();
        ATOM_DESIGN moved;
        make(moved, equation, false);
        EXPECT_EQ(find_difference(before, moved.netlist()),
                  equation == std::string("!A") ? "y differs in cycle 0" : "");
        // The last argument leaves out cycle 0, and from then on the two agree.
        EXPECT_EQ(find_difference(before, moved.netlist(), 100, 1), "");
    }
}

}  // namespace
