/*
 * Runs ROM inference on small designs and checks which tables and RAM gates become memory
 * instances, what the initialization files hold, how timing and formal verification limit the
 * choice, and how gates that are not taken become multiplexers. A test builds its design, changes
 * options or wiring, then calls infer, or find_roms or convert for a single stage. Shapes are
 * written as address bits and data bits, so "4 8" is 16 words of 8 bits.
 */
#include "synth/infer/rom/opt_rom_inference.h"

#include <fstream>

#include "host/common/fio.h"
#include "host/synth/mif.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "tests/synth/infer/rom/rom_fixture.h"
#include "tests/synth/infer/support/fv_session.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using SHAPES = std::vector<std::string>;

// The cast is unchecked, so q must come straight from a flip-flop.
CDB_SGATE_DFF* as_dff(GATE_SIGNAL q) {
    return static_cast<CDB_SGATE_DFF*>(q.gate());
}

void start_at_one(GATE_SIGNAL q) {
    as_dff(q)->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN | CDB_SGATE_DFF::POWER_UP_VALUE);
}

TEST(RomInference, TakesOnlyTablesThatMayAndCanGoIntoABlock) {
    // Each case changes a table of 16 words of 8 bits, or of 2 bits, which is too small, with output registers.
    struct CASE {
        const char* name;
        int width;
        std::function<void(ROM_DESIGN&, const GATE_BUS& q)> change;
        SHAPES expected;
    };
    const auto option = [](const char* name, ACF_VARIABLE_TYPE_ENUM option, int value) {
        return [=](ROM_DESIGN& d, const GATE_BUS&) { d.run.set_option(name, option, value); };
    };
    // Gives bit 0 a control that the other registers lack, so that it drops out and seven bits
    // remain.
    const auto first_register_gets = [](unsigned position) {
        return [=](ROM_DESIGN& d, const GATE_BUS& q) { d.connect(q[0], position, d.input("x")); };
    };
    // A single unsuitable bit is dropped and the rest still make a ROM of seven bits. The MLAB
    // style on bit 7 splits the table into two ROMs instead, and lets even the 16 bits of the
    // second one pass, as it does for the small table of 32 bits. The M10K style does not lift the
    // size limit for a table.
    const CASE cases[] = {
        {"plain", 8, [](auto&, auto&) {}, {"4 8"}},
        {"option off", 8, option("", ACF_ROM_INFERENCE, false), {}},
        {"option not set",
         8,
         [](auto& d, auto&) { d.facade()->get_global_options()->unset_own_options(); },
         {"4 8"}},
        {"logic style of the registers", 8, option("t_q", ACF_RAMSTYLE, ACF_VALUE_LOGIC), {}},
        {"logic style of registers behind inversions",
         8,
         [](auto& d, auto& q) {
             // The inversions are pushed first, so the option, which is set by name, has to reach
             // registers that now sit behind them.
             for (GATE_SIGNAL bit : q) sutil_not_gate_push(bit.gate(), d.netlist());
             d.run.set_option("t_q", ACF_RAMSTYLE, ACF_VALUE_LOGIC);
         },
         {}},
        {"option off for the registers", 8, option("t_q", ACF_ROM_INFERENCE, false), {}},
        {"option off for a register behind an inversion",
         8,
         [](auto& d, auto& q) {
             sutil_not_gate_push(q[7].gate(), d.netlist());
             d.run.set_option("t_q[7]", ACF_ROM_INFERENCE, false);
         },
         {"4 7"}},
        {"a bit with a style of its own", 8, option("t_q[7]", ACF_RAMSTYLE, ACF_VALUE_MLAB), {"4 7", "4 1"}},
        {"family without ROMs", 8, [](auto& d, auto&) { d.run.family.infers_block_roms = false; }, {}},
        {"too small", 2, [](auto&, auto&) {}, {}},
        {"small, any size", 2, option("", ACF_ANY_ROM_SIZE, true), {"4 2"}},
        {"small, MLAB", 2, option("t_q", ACF_RAMSTYLE, ACF_VALUE_MLAB), {"4 2"}},
        {"small, M10K", 2, option("t_q", ACF_RAMSTYLE, ACF_VALUE_M10K), {}},
        {"a bit with a clear", 8, first_register_gets(CDB_SGATE_DFF::CLEAR), {"4 7"}},
        {"a bit with a second clear", 8, first_register_gets(CDB_SGATE_DFF::CLEAR_2), {"4 7"}},
        {"a bit with a synchronous clear", 8, first_register_gets(CDB_SGATE_DFF::SYNC_CLEAR), {"4 7"}},
        {"a bit with an enable", 8, first_register_gets(CDB_SGATE_DFF::ENABLE), {"4 7"}},
        {"a preserved bit", 8, [](auto&, auto& q) { as_dff(q[0])->set_preserved(true); }, {"4 7"}},
        {"a bit that gates a clock",
         8,
         [](auto& d, auto& q) {
             d.output("gated", d.reg("gated", d.input("x"), {d.and_gate({d.clk, q[0]})}));
         },
         {"4 7"}},
        {"a bit that starts at one", 8, [](auto&, auto& q) { start_at_one(q[0]); }, {"4 7"}},
        {"a bit without a name",
         8,
         [](auto&, auto& q) { q[0].gate()->get_iterm(0)->get_source()->get_my_node()->set_name(""); },
         {"4 7"}},
        {"a bit that is read early",
         8,
         [](auto& d, auto& q) { d.output("early", q[0].gate()->get_iterm(0)->get_source()); },
         {"4 7"}},
        {"a bit that only enables a register",
         8,
         [](auto& d, auto& q) {
             // With any size allowed, bit 0 could form a ROM of one bit, so its size is not what
             // keeps it out.
             d.run.set_option("", ACF_ANY_ROM_SIZE, true);
             // Takes the table's output from the data input before the next line puts a pin there.
             // In the other order the enable would get the pin.
             d.connect(q[0], CDB_SGATE_DFF::ENABLE, q[0].gate()->get_iterm(0)->get_source());
             d.connect(q[0], CDB_SGATE_DFF::DATA, d.input("x"));
         },
         {"4 7"}},
    };
    for (const CASE& c : cases) {
        ROM_DESIGN d;
        c.change(d, d.registered_table("t", 4, c.width));
        EXPECT_EQ(d.infer(), c.expected) << c.name;
        EXPECT_EQ(d.run.find_difference(), "") << c.name;
    }
}

TEST(RomInference, OrdersRomsAndLetsNarrowSlicesJoin) {
    ROM_DESIGN d;
    const GATE_BUS a = d.inputs("a", 7);
    const auto add = [&](const std::string& name, const GATE_BUS& data) {
        d.outputs(name + "_y", d.regs(name + "_q", data, {d.clk}));
    };
    // a[3] and a[1] both occur in the six address bits of wide and reversed, but not in those of
    // apart or gate, so this slice can join only the former.
    add("narrow", d.table("narrow", {a[3], a[1]}, 1));
    add("apart", d.table("apart", {a[0], a[1], a[2], a[6]}, 5));
    add("wide", d.table("wide", {a[0], a[1], a[2], a[3], a[4], a[5]}, 2));
    add("reversed", d.table("reversed", {a[5], a[4], a[3], a[2], a[1], a[0]}, 1));
    add("gate", d.read_data(d.rom_gate("gate", {a[0], a[1], a[2]}, 9)));
    // The RAM gate comes first, then the deepest table. Two bits of wide, one of reversed and one
    // of narrow make its width of 4, although reversed lists the address the other way round. The
    // address of apart includes a[6], which wide lacks, so its five bits need a ROM of their own.
    EXPECT_THAT(d.infer(), ElementsAre("3 9", "6 4", "4 5"));
    EXPECT_EQ(d.run.count_gates(CDB_SGATE_DFF_ENUM), 0);
    EXPECT_EQ(d.run.roms->get_rom_blocks_created(), 3);
    EXPECT_EQ(d.run.find_difference(), "");
}

// 64 words behind an address that reaches further.
GATE_BUS add_wide_rom(ROM_DESIGN& d, int address_bits) {
    GATE_BUS address = d.inputs("a", 6);
    // The added address bits are all the same pin, so an address is either within the 64 words or
    // beyond them.
    address.resize(address_bits, d.input("beyond"));
    CDB_SGATE_RAM* gate = d.ram("g", {.read_address = address, .read_width = 8});
    gate->set_actual_read_depth(64);
    // Each word holds its own number: word 37 reads 00100101. The top two bits stay zero, since
    // the last word is 63.
    d.set_contents(gate, [](unsigned word, unsigned bit) { return word >> bit & 1; });
    return d.read_data(gate);
}

TEST(RomInference, MakesRoomOnlyForTheWordsThatExist) {
    // 2^32 or 2^36 words do not fit in a 32-bit count, so the depth has to come from the gate and
    // not from the width of its address.
    for (int address_bits : {20, 32, 36}) {
        ROM_DESIGN d;
        d.outputs("y", d.regs("q", add_wide_rom(d, address_bits), {d.clk}));
        d.infer();
        EXPECT_THAT(d.run.get_values({"NUMWORDS_A"}), ElementsAre("64")) << address_bits;
        EXPECT_EQ(d.run.find_difference(), "") << address_bits;
    }
}

TEST(RomInference, MakesMultiplexersOnlyForTheWordsThatExist) {
    // A full multiplexer for 28 address bits would have 2^28 data inputs for each output bit,
    // where 64 words need 64.
    for (int address_bits : {7, 28, 32}) {
        ROM_DESIGN d;
        d.outputs("y", add_wide_rom(d, address_bits));  // without a register it gets no block
        EXPECT_THAT(d.infer(), IsEmpty()) << address_bits;
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0) << address_bits;
        EXPECT_EQ(d.run.find_difference(), "") << address_bits;
    }
}

TEST(RomInference, TakesARamGateOnlyWhenItIsARomThatIsWanted) {
    struct CASE {
        const char* name;
        int width;
        std::function<void(ROM_DESIGN&, CDB_SGATE_SYNCHRONOUS_RAM*)> change;
        size_t candidates;
    };
    // Unlike a table, a gate is taken or left as a whole, so one unsuitable register refuses all 8
    // bits. Two more answers differ from those for tables: with the option not set a gate is left
    // alone, and the M10K style lets a gate of only 32 bits through.
    const CASE cases[] = {
        {"plain", 8, [](auto&, auto*) {}, 1},
        {"option not set", 8, [](auto& d, auto*) { d.facade()->get_global_options()->unset_own_options(); },
         0},
        {"no file", 8, [](auto&, auto* ram) { ram->set_mif_filename(""); }, 0},
        {"written", 8, [](auto&, auto* ram) { ram->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0)->set_vcc(); },
         0},
        {"two ports", 8, [](auto&, auto* ram) { ram->set_true_dual_port(true); }, 0},
        {"logic style", 8, [](auto& d, auto*) { d.run.set_option("g", ACF_RAMSTYLE, ACF_VALUE_LOGIC); }, 0},
        {"too small", 2, [](auto&, auto*) {}, 0},
        {"small, any size", 2, [](auto& d, auto*) { d.run.set_option("g", ACF_ANY_ROM_SIZE, true); }, 1},
        {"small, a style", 2, [](auto& d, auto*) { d.run.set_option("g", ACF_RAMSTYLE, ACF_VALUE_M10K); }, 1},
        {"a register has an enable of its own", 8,
         [](auto& d, auto* ram) {
             d.connect(ram->get_oterm(5)->get_fanout(0)->get_my_node(), CDB_SGATE_DFF::ENABLE, d.input("x"));
         },
         0},
        {"a register has a reserved control", 8,
         [](auto& d, auto* ram) {
             d.connect(ram->get_oterm(5)->get_fanout(0)->get_my_node(), CDB_SGATE_DFF::RESERVED_6,
                       d.input("x"));
         },
         0},
        {"a register starts at one", 8,
         [](auto&, auto* ram) { start_at_one(ram->get_oterm(5)->get_fanout(0)->get_my_node()); }, 0},
    };
    for (const CASE& c : cases) {
        ROM_DESIGN d;
        auto* ram = d.rom_gate("g", d.inputs("a", 4), c.width);
        d.outputs("y", d.regs("q", d.read_data(ram), {d.clk}));
        // The registers must exist by now, since some cases reach them through the gate's
        // fan-outs.
        c.change(d, ram);
        d.run.find_roms();
        d.run.find_roms();  // must not take the gate again
        EXPECT_EQ(d.run.candidates.size(), c.candidates) << c.name;
        EXPECT_EQ(opt_ram_node_already_a_candidate(ram, &d.run.candidates), c.candidates > 0) << c.name;
    }
}

// It has no address: no memory block could read it.
TEST(RomInference, LeavesASingleWordAsLogic) {
    for (bool is_gate : {false, true}) {
        ROM_DESIGN d;
        // Rules out size as the reason for refusal, since a single word of 8 bits is small.
        d.run.set_option("", ACF_ANY_ROM_SIZE, true);
        d.outputs("y",
                  d.regs("q", is_gate ? d.read_data(d.rom_gate("t", {}, 8)) : d.table("t", {}, 8), {d.clk}));
        EXPECT_THAT(d.infer(), IsEmpty()) << is_gate;
    }
}

TEST(RomInference, LpmRomTakesInRegistersWithoutEnableOrClear) {
    struct CASE {
        bool address_enable, output_clear, is_first_select_inverted, starts_at_one;
        const char* expected;
        // There are four address registers and eight output registers, and each group is taken in
        // or left as a whole. One inverted select, or one register that starts at one, keeps all
        // four address registers outside.
        int registers_left;
    };
    const CASE cases[] = {{false, false, false, false, "16 REGISTERED REGISTERED", 0},
                          {true, false, false, false, "16 UNREGISTERED REGISTERED", 4},
                          {false, true, false, false, "16 REGISTERED UNREGISTERED", 8},
                          {false, false, true, false, "16 UNREGISTERED REGISTERED", 4},
                          {false, false, false, true, "16 UNREGISTERED REGISTERED", 4}};
    for (const CASE& c : cases) {
        ROM_DESIGN d(DEV_FAMILY_6);
        d.use_lpm_roms();
        const auto pin_if = [&](bool wanted) { return wanted ? d.input("x") : GATE_SIGNAL(); };
        GATE_BUS address = d.regs("r", d.inputs("a", 4), {d.clk, pin_if(c.address_enable)});
        if (c.is_first_select_inverted) address[0] = !address[0];
        // address[0] is still the register itself here, as as_dff needs, because no case also
        // inverts it.
        if (c.starts_at_one) start_at_one(address[0]);
        d.outputs("y",
                  d.regs("q", d.table("t", address, 8), {.clock = d.clk, .clear = pin_if(c.output_clear)}));
        d.infer();
        EXPECT_THAT(d.run.get_values({"LPM_NUMWORDS", "LPM_ADDRESS_CONTROL", "LPM_OUTDATA"}),
                    ElementsAre(c.expected));
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_DFF_ENUM), c.registers_left);
        EXPECT_EQ(d.run.count_said("Inferred lpm_rom megafunction"), 1);
        EXPECT_EQ(d.run.roms->get_rom_blocks_created(), 0);
        EXPECT_EQ(d.run.find_difference(), "") << c.expected;
    }
}

// The deeper ROM is converted first.
TEST(RomInference, LpmRomsInARowShareTheRegistersBetweenThem) {
    // Table u has five address bits. With 4 for t, u is the deeper ROM and is converted first;
    // with 7, t is. So the registers between them can be claimed first as address registers in one
    // run and as output registers in the other.
    for (int first_address_width : {4, 7}) {
        ROM_DESIGN d(DEV_FAMILY_6);
        d.use_lpm_roms();
        d.run.set_option("", ACF_ANY_ROM_SIZE, true);
        const GATE_BUS between = d.regs("r", d.table("t", d.inputs("a", first_address_width), 5), {d.clk});
        d.outputs("y", d.table("u", between, 4));
        EXPECT_EQ(d.infer().size(), 2u);
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_DFF_ENUM), 0);
        EXPECT_EQ(d.run.find_difference(), "");
    }
}

TEST(RomInference, AStateMachineMayAddressItself) {
    for (bool has_lpm_roms : {false, true}) {
        ROM_DESIGN d;
        if (has_lpm_roms) d.use_lpm_roms();
        // Ground is a placeholder. The next state comes from a table that reads these registers,
        // so the loop can be closed only once both exist.
        const GATE_BUS state = d.regs("state", GATE_BUS(4, GATE_SIGNAL::gnd()), {d.clk});
        GATE_BUS address = d.regs("r", d.inputs("a", 2), {d.clk});
        address.insert(address.end(), state.begin(), state.end());
        const GATE_BUS next = d.table("t", address, 4);
        for (int bit = 0; bit < 4; ++bit) d.connect(state[bit], CDB_SGATE_DFF::DATA, next[bit]);
        d.outputs("y", state);
        // Two registered pins and four state bits make six address bits. The state registers stand
        // on both sides of the same ROM.
        EXPECT_THAT(d.infer(), ElementsAre("6 4"));
        EXPECT_EQ(d.run.find_difference(), "");
    }
}

// Files

TEST(RomFile, HoldsTheWordsOfTheTable) {
    ROM_DESIGN d;
    // This name has a slash and a space, neither of which may turn up in the file name checked
    // below.
    d.hierarchy()->get_instance_name()->get_schema()->set_name_string("../odd name");
    d.run.set_option("", ACF_ANY_ROM_SIZE, true);
    const GATE_SIGNAL one = GATE_SIGNAL::vcc(), zero = GATE_SIGNAL::gnd();
    const GATE_BUS a = d.inputs("a", 2);
    // With a[0] as the low address bit, main is one at address 1. The selects of swapped are
    // exchanged, so its entry 1 falls on address 2. The third bit reads a[1] alone and is
    // inverted, so it is one at addresses 0 and 1. With main as the rightmost digit, address 1
    // holds 101 and address 2 holds 010.
    const GATE_BUS data = {d.wide_mux("main", a, {zero, one, zero, zero}),
                           d.wide_mux("swapped", {a[1], a[0]}, {zero, one, zero, zero}),
                           !d.wide_mux("narrow", {a[1]}, {zero, one})};
    d.outputs("y", d.regs("q", data, {d.clk}));
    d.registered_table("other", 1, 1);
    d.infer();
    const std::vector<std::string> files = d.run.get_values({"INIT_FILE"});
    ASSERT_EQ(files.size(), 2u);
    EXPECT_NE(files[0], files[1]);
    EXPECT_THAT(files[0], testing::MatchesRegex("synth_mif/[^/ ]+"));
    std::ifstream file(gen_get_project_dir_path() + "/" + files[0]);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}),
              "WIDTH=3;\nDEPTH=4;\n\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\n\nCONTENT BEGIN\n"
              "\t0 : 100;\n\t1 : 101;\n\t2 : 010;\n\t3 : 000;\nEND;\n");
}

TEST(RomFile, ThatCannotBeWrittenLeavesTheLogic) {
    for (bool has_lpm_roms : {false, true}) {
        ROM_DESIGN d;
        if (has_lpm_roms) d.use_lpm_roms();
        d.registered_table("t", 4, 8);
        // A plain file with the folder's name keeps the folder from being made. The temporary
        // stream closes at the end of the statement, so the file is there before inference starts.
        std::ofstream(gen_get_project_dir_path() + "/synth_mif") << "no folder";
        const std::string before = d.text();
        EXPECT_THAT(d.infer(), IsEmpty());
        EXPECT_EQ(d.text(), before);
        EXPECT_EQ(d.run.count_said("Can't initialize memory \"top|t0\""), 1);
        EXPECT_EQ(d.run.roms->get_rom_blocks_created(), 0);
    }
}

// Back to multiplexers

TEST(UninferredRom, ReadsAFileOfEitherSide) {
    struct CASE {
        int read_width, write_width, file_width;
    };
    // The file has the word width of either the read or the write side. {1, 4, 4} reads single
    // bits out of words of four, and {8, 2, 2} gathers four words of two for each read.
    for (const CASE c : {CASE{2, 0, 2}, {1, 4, 4}, {8, 2, 2}, {8, 2, 8}}) {
        constexpr int BITS = 64;
        ROM_DESIGN d;
        // Exact because the widths are powers of two: width 2 gives 32 words and 5 address bits.
        // Width 0 would divide by zero, so the write side tests for it before calling.
        const auto address_width = [](int width) { return std::countr_zero(unsigned(BITS / width)); };
        auto* ram = d.ram("g", {.write_address = GATE_BUS(c.write_width ? address_width(c.write_width) : 0),
                                .write_data = GATE_BUS(c.write_width),
                                .read_address = d.inputs("a", address_width(c.read_width)),
                                .read_width = c.read_width,
                                .read_controls = {d.clk, d.input("enable")}});
        KTL_BOOL_VECTOR bits(BITS);
        for (int i = 0; i < BITS; ++i) bits.assign(i, i, d.random() % 2);
        ASSERT_TRUE(sutil_write_mif("g.mif", c.file_width, BITS / c.file_width, bits));
        ram->set_mif_filename("g.mif");
        d.outputs("y", d.read_data(ram));
        // No search for ROMs has run, so the gate is not a candidate and has to end up as
        // multiplexers.
        d.run.convert();
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0);
        EXPECT_EQ(d.run.find_difference(), "") << c.read_width << " " << c.file_width;
    }
}

TEST(UninferredRom, WithoutItsFileIsAnErrorAndReadsOnes) {
    ROM_DESIGN d;
    auto* ram = d.rom_gate("g", d.inputs("a", 2), 3);
    ram->set_mif_filename("missing.mif");
    d.outputs("y", d.read_data(ram));
    d.run.convert();
    EXPECT_EQ(d.run.count_said("Can't initialize memory"), 1);
    EXPECT_EQ(GATE_SIMULATOR(d.netlist()).get_output("y"), "111");
}

// Timing

// Without other logic a path between registers takes 250 ps, and one through a table 750. A gate adds 300.
struct TIMED_DESIGN : ROM_DESIGN {
    TIMED_DESIGN(int period, int gates_before) {
        sutil_set_clock_period(clk.driver(), period);
        GATE_BUS address = regs("r", inputs("a", 4), {clk});
        // An AND of one input changes only the delay, so each turn adds 300 ps to the path into
        // select 2 of the table.
        for (int i = 0; i < gates_before; ++i) address[2] = and_gate({address[2]});
        outputs("y", regs("s", regs("q", table("t", address, 8), {clk}), {clk}));
    }
};

TEST(RomTiming, WantsSlackOnBothSides) {
    struct CASE {
        int period, gates_before;
        const char* rejection;
    };
    // Slack must be at least 325 at the input and 1625 at the output. A period of 1875 leaves 1875
    // - 250 = 1625 from q to s, and 1874 is one short. Three gates make the address path 750 + 900
    // = 1650, so 1975 leaves 325 and 1974 leaves 324.
    const CASE cases[] = {{1875, 0, nullptr},
                          {1874, 0, "rejected for timing on fanout dff top|s[0] of output register"},
                          {1975, 3, nullptr},
                          {1974, 3, "read address input operator top|t0: slack is 324"}};
    cfg_set_value("opt_rom_inference_verbose", "on");
    for (const CASE& c : cases) {
        TIMED_DESIGN d(c.period, c.gates_before);
        EXPECT_EQ(d.infer().size(), c.rejection ? 0u : 1u) << c.period;
        EXPECT_EQ(d.run.count_said(c.rejection ? c.rejection : "address width 4 is OKAY"), 1) << c.period;
    }
    // A period of 500 would miss both limits, with slacks of -250 and 250, so acceptance shows
    // that timing was ignored.
    cfg_set_value("opt_timing_driven_rom_inference", "off");
    EXPECT_EQ(TIMED_DESIGN(500, 0).infer().size(), 1u);
}

TEST(RomTiming, TimesAnLpmRomWithoutOutputRegistersAtItsAddress) {
    for (int period : {5000, 1000}) {
        ROM_DESIGN d(DEV_FAMILY_6);
        d.use_lpm_roms();
        sutil_set_clock_period(d.clk.driver(), period);
        // The enable keeps the address registers outside the memory, and the XOR gate below
        // separates the data from register q, so neither side has a register to take in.
        const GATE_BUS data = d.table("t", d.regs("r", d.inputs("a", 4), {d.clk, d.input("enable")}), 8);
        d.output("y", d.reg("q", d.xor_gate(data), {d.clk}));
        EXPECT_EQ(d.infer().size(), period == 5000 ? 1u : 0u);
    }
}

TEST(RomTiming, UsesTheMapThatItIsGivenButNoneThatItGaveAway) {
    TIMED_DESIGN d(500, 0);
    d.run.find_roms();
    int worst_slack = 0;
    // Asking for the map hands it over, and the caller deletes it. The next search has to build a
    // new one, as the old pointer would lead to freed memory. The slack is 500 - 750 = -250.
    delete d.run.roms->get_timing_info(&worst_slack);
    EXPECT_EQ(worst_slack, -250);
    d.run.find_roms();
    EXPECT_THAT(d.run.candidates, IsEmpty());

    // An empty map holds no slack at all, so nothing speaks against the ROM that was just refused.
    INFER_SLACKS unconstrained;
    d.run.roms->set_timing_info(&unconstrained, 7);
    d.run.find_roms();
    EXPECT_EQ(d.run.candidates.size(), 1u);
    // This also takes the map back, which matters because it is a local variable that is destroyed
    // before d.
    EXPECT_EQ(d.run.roms->get_timing_info(&worst_slack), &unconstrained);
    EXPECT_EQ(worst_slack, 7);
}

TEST(RomTiming, GoesOnUntimedWhenTheAnalysisFails) {
    TIMED_DESIGN d(500, 0);
    const GATE_SIGNAL loop = d.and_gate({d.reg("before", d.input("x"), {d.clk}), GATE_SIGNAL::vcc()});
    // Replaces the constant on input 1 with the gate's own output, which closes a combinational
    // loop between two registers and makes the timing analysis fail.
    d.connect(loop, 1, loop);
    d.output("z", d.reg("behind", loop, {d.clk}));
    EXPECT_EQ(d.infer().size(), 1u);
    EXPECT_EQ(d.run.count_said("Couldn't use timing info for ROM inference"), 1);
    int worst_slack = 0;
    EXPECT_EQ(d.run.roms->get_timing_info(&worst_slack), nullptr);
}

TEST(RomInference, CountsEachCauseOfRejection) {
    TIMED_DESIGN d(500, 0);
    d.registered_table("good", 4, 8);
    d.registered_table("small", 2, 2);
    d.registered_table("tiny", 1, 2);
    // 64 words of 8 bits are not too small, but there is no register on either side, which gives
    // the one rejection for legality.
    d.outputs("z", d.table("unregistered", d.inputs("b", 6), 8));
    d.infer();
    // small and tiny fail the family's size rule, unregistered is not legal, and the design's own
    // table t misses timing. With good, that makes 2 + 1 + 1 + 1 = 5.
    EXPECT_EQ(
        d.run.count_said("Replaced 1 ROMs out of 5 potential ROMs. Rejected 2 for family requirement, 1 for "
                         "legality, 1 for timing, 0 for fv"),
        1);
    EXPECT_EQ(d.run.count_said("input threshold slack 325 and output threshold slack 1625"), 1);
}

TEST(RomInference, UnderFormalVerificationStaysInsideBlackBoxes) {
    ROM_DESIGN d;
    FV_SESSION fv(d);
    for (const std::string name : {"box|rom", "open|rom"}) {
        d.outputs(name + "_y",
                  d.regs(name + "_q", d.read_data(d.rom_gate(name, d.inputs(name + "_a", 8), 8)), {d.clk}));
    }
    d.registered_table("nameless", 4, 8);
    // Only box is a black box, so its ROM may be taken. The ROM in open and the table nameless are
    // the two refusals for formal verification.
    fv.make_black_box("box");
    d.facade()->get_namespace()->get_name("open")->set_location(new MSG_TEXT_LOCATION_SCHEMA("a.v", 12));
    d.run.find_roms();
    // The second search repeats its summary, but must not add the candidate, the suggestion or the
    // report rows again.
    d.run.find_roms();
    EXPECT_EQ(d.run.candidates.size(), 1u);
    EXPECT_EQ(d.run.count_said("ROM inference for design logic open|rom using"), 1);
    EXPECT_EQ(d.run.count_said("0 for timing, 2 for fv"), 2);
    EXPECT_EQ(fv.find(RDB_SYNTH_FV_SUGGESTED_ROM_INST)->get_rows(),
              (FV_SESSION::ROWS{{"open|rom", "256", "8", "orvsyncram", "a.v", "12"}}));
    EXPECT_EQ(fv.find(RDB_SYNTH_FV_BLACKBOX)->get_rows(), (FV_SESSION::ROWS{{"top|box", "ROM"}}));

    // What is refused as a ROM is no RAM either.
    OPT_RAM_INFERENCE rams;
    rams.set_vec_of_block_ram_candidates(&d.run.candidates);
    rams.infer_ram_blocks(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(), &d.run.family, nullptr,
                          /*mux_only=*/false);
    EXPECT_EQ(d.run.candidates.size(), 1u);
}

}  // namespace
