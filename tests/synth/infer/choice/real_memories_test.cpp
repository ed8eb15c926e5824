// RAMs, ROMs and shift registers from recognition through the choice to conversion, held against the simulator.

#include <gmock/gmock.h>

#include <bit>
#include <random>
#include <sstream>

#include "host/common/cfg.h"
#include "host/common/msg_errors.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "tests/synth/infer/choice/small_device.h"
#include "tests/synth/infer/support/inference_run.h"
#include "tests/synth/infer/support/random_ram.h"

namespace {

constexpr DEV_FAMILY_ENUM TESKA = DEV_FAMILY_TESKA, MORPA = DEV_FAMILY_MORPA;
// So many registers that they don't limit the choice, which leaves the blocks to decide.
constexpr int PLENTY = 1000000;

// Memories are described as "r8x4", depth times width: a ROM (o), a RAM (r), one that doesn't care about
// collisions (d), a single port (s), a true dual port (t), chains of registers (c), or a bank of them (b) that may hold
// its words by multiplexers (h) or have a single port (p). Their candidates come in the order ROMs, RAMs, chains.
class MEMORIES {
public:
    // Each word is split at its letter and its x: stoi stops at the x, so "r16x4" gives 'r', 16
    // and 4. The options admit any size, as memories of 8x2 must become candidates too.
    MEMORIES(const DEVICE& device, const std::string& memories) : design(device.family, add_device(device)) {
        for (const auto option : {ACF_ANY_RAM_SIZE, ACF_ANY_ROM_SIZE, ACF_ANY_SHIFT_REGISTER_SIZE})
            run.set_option("", option, true);
        std::istringstream words(memories);
        for (std::string word; words >> word;)
            add(word[0], std::stoi(word.substr(1)), std::stoi(word.substr(word.find('x') + 1)));
    }

    // Finds the memories and fills run.candidates in the order ROMs, RAMs, chains, on which the
    // strings of expected decisions rely. Without the vector nothing is collected, so there is
    // nothing to choose and convert() may follow directly.
    void recognize(bool with_vector = true) {
        OPT_CANDIDATES* vector = with_vector ? &run.candidates : nullptr;
        run.roms->set_vec_of_block_ram_candidates(vector);
        run.shift_registers->set_vec_of_block_ram_candidates(vector);
        m_rams.set_vec_of_block_ram_candidates(vector);
        const INFER_CONTEXT c = run.get_context();
        run.find_roms();
        m_rams.infer_ram_blocks(c.elab_info, c.netlist, c.facade, c.hierarchy, c.family_info, c.messages,
                                /*mux_only=*/false);
        // Only chains from the description count here; a test that builds its own must call
        // find_shift_registers() itself.
        if (m_has_chains) run.find_shift_registers();
    }

    // Returns a character for each candidate: S, M or L for a small, medium or large block, and
    // '-' for one that is left to logic.
    std::string decide() {
        recognize();
        run.choose();
        return describe_decisions(run.candidates);
    }

    // Needs recognize() first, and choose() too if there are candidates. The RAMs are converted by
    // the same m_rams that found them, after what run converts, and the sweep comes last, when the
    // old gates have been replaced.
    void convert() {
        run.convert();
        const INFER_CONTEXT c = run.get_context();
        EXPECT_TRUE(m_rams.convert_ram_nodes(c.elab_info, c.netlist, c.facade, c.hierarchy, c.family_info,
                                             /*skip_device_limit=*/false));
        c.netlist->prepare_for_use();
        c.netlist->sweep();
    }

    // Those with a block become instances, the others logic, and all do what they did.
    void expect_to_work() {
        const std::string decisions = describe_decisions(run.candidates);
        convert();
        // For "--MSL" that is 5 - 2 = 3 instances. No RAM gate may be left over, whether it went
        // to a block or to logic.
        EXPECT_EQ(run.get_instances().size(), decisions.size() - std::ranges::count(decisions, '-'));
        EXPECT_EQ(run.count_gates(CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0);
        EXPECT_EQ(run.find_difference(), "");
    }

    // Bits `first` and up of a 16x4 bank get another reader, with a register behind it or without.
    void read_bank(const std::string& bank, int first, bool is_registered) {
        const std::string name = bank + "_reader";
        const GATE_BUS address = design.inputs(name + "_a", 4);
        for (int bit = first; bit < 4; ++bit) {
            // Word 12, bit 2 of bank "b1" is the register "b112[2]", the number of the word
            // following the name of the bank directly.
            const std::string index = "[" + std::to_string(bit) + "]";
            GATE_BUS words;
            for (int word = 0; word < 16; ++word) words.push_back(find(bank + std::to_string(word) + index));
            GATE_SIGNAL q = design.wide_mux(name + index, address, words);
            // The clock of the bank itself, so that the new reader can pass for another read port
            // of the same memory. Without the register it is plain logic.
            if (is_registered) q = design.reg(name + "_q" + index, q, {find(bank + "_clk0")});
            design.output(name + "_y" + index, q);
        }
    }

    // Returns null if no node has the name. The callers here use the result at once, so they must
    // ask for names that exist.
    CDB_SGATE_NODE* find(const std::string& name) {
        for (CDB_SGATE_NODE* node : design.netlist()->nodes()) {
            if (node->get_name() == name) return node;
        }
        return nullptr;
    }

    // Must be declared before run, which is initialized with it.
    GATE_DESIGN design;
    INFERENCE_RUN run{design};
    // ROMs and RAMs in the order of the description, not of the candidates. Chains have no gate
    // and are left out.
    std::vector<CDB_SGATE_RAM*> gates;

private:
    void add(char kind, int depth, int width) {
        // The number counts all memories and not those of a kind: "r16x4 o16x4" makes "r1" and
        // "o2". Tests use these names to set options and to find registers.
        const std::string name = kind + std::to_string(++m_count);
        if (kind == 'c') return add_chains(name, depth, width);
        // The depth must be a power of two, as only its trailing zeros are counted: 16 gives 4
        // address bits. Chains, whose length is free, have returned before this.
        RAM_PLAN plan = {.address_bits = std::countr_zero(unsigned(depth)), .width = width};
        (kind == 's' ? plan.a.address : plan.a.output).exist = true;
        plan.is_register_bank = kind == 'b' || kind == 'h' || kind == 'p';
        plan.holds_by_mux = kind == 'h';
        if (kind == 'o') return add_rom(name, plan.address_bits, width);
        if (kind == 'd') plan.behavior[0][0] = CDB_RAM_READ_DONT_CARE;
        if (kind == 's') plan.behavior[0][0] = CDB_RAM_READ_DELAYED_NEW_DATA;
        if (kind == 's' || kind == 't' || kind == 'p') plan.a.reads_at = 0;
        // Two readers, A at 0 and B at 1, each sharing a port with a write. No collision matters,
        // whichever the ports.
        if (kind == 't') {
            plan.b = {.reads_at = 1, .output = {.exist = true}};
            for (auto& reader : plan.behavior) reader.fill(CDB_RAM_READ_DONT_CARE);
        }
        gates.push_back(plan.build(design, name));
    }

    void add_rom(const std::string& name, int address_bits, int width) {
        CDB_SGATE_SYNCHRONOUS_RAM* gate =
            design.ram(name, {.read_address = design.inputs(name + "_a", address_bits), .read_width = width});
        design.set_contents(gate, [this](unsigned, unsigned) { return m_random() % 2; });
        design.outputs(name + "_y",
                       design.regs(name + "_q", design.read_data(gate), {design.input(name + "_clk")}));
        gates.push_back(gate);
    }

    // Between registers of another clock, which no chain takes.
    void add_chains(const std::string& name, int length, int width) {
        // Tells recognize() to look for shift registers.
        m_has_chains = true;
        const GATE_SIGNAL clock = design.input(name + "_clk"), other = design.input(name + "_other");
        // With the registers at both ends on another clock, c12x4 has exactly 12 registers in each
        // of its 4 chains; on the same clock the ends could join them.
        GATE_BUS data = design.regs(name + "_in", design.inputs(name + "_d", width), {other});
        for (int bit = 0; bit < width; ++bit)
            data[bit] = design.reg_chain(name + "_" + std::to_string(bit), data[bit], length, {clock}).back();
        design.outputs(name + "_y", design.regs(name + "_out", data, {other}));
    }

    // Kept from recognition to conversion, which both have to use the same object.
    OPT_RAM_INFERENCE m_rams;
    // Seeded by default, so the same description gets the same ROM contents each time. The
    // comparison of two circuits as text depends on that.
    std::mt19937 m_random;
    int m_count = 0;
    bool m_has_chains = false;
};

// The device lists its family, its small, medium and large blocks, and its registers. The expected
// string has a character per candidate, as decide() returns it.
struct CASE {
    const char* name;
    DEVICE device;
    const char* memories;
    const char* expected;
};

// A ROM of 42 bits exceeds the 40 of an M20K port and a true dual port of 21 exceeds 20, so each
// takes both blocks. Two single ports can share an M4K: 4 + 3 = 7 bits beat the 6 of r8x6, but 2 +
// 3 = 5 don't, and then both go to logic. The 43 chains of the last case would need two blocks
// beside the RAM, so some are shed to fit in one.
const CASE CASES[] = {
    {"M512_M4K_MRAM", {DEV_FAMILY_6, 1, 1, 1, PLENTY}, "o16x3 r16x2 r16x4 r16x5 r16x6", "--MSL"},
    {"MLAB_M9K_M144K", {DEV_FAMILY_60, 1, 1, 1, PLENTY}, "o8x3 d16x2 r16x4 r8x5 r16x6", "-SM-L"},
    {"MLAB_RHO", {DEV_FAMILY_50, 1, 1, 0, PLENTY}, "d8x3 r16x4 r8x5", "SM-"},
    {"MLAB_PHI_M10K", {DEV_FAMILY_8, 1, 1, 0, PLENTY}, "r8x3 r64x2 r16x4", "-MS"},
    {"MLAB_TAU_M20K", {TESKA, 1, 2, 0, PLENTY}, "o16x3 r8x3 t8x2 r16x4 r8x5", "--MSM"},
    {"a_rom_keeps_its_block", {TESKA, 0, 1, 0, PLENTY}, "o32x4 r8x3", "M-"},
    {"a_rom_wider_than_a_port_needs_two", {TESKA, 0, 2, 0, PLENTY}, "o16x42 r8x3", "M-"},
    {"a_wide_true_dual_port_needs_two", {TESKA, 0, 2, 0, PLENTY}, "t8x21 r8x5", "M-"},
    {"a_pair_shares_a_block", {DEV_FAMILY_6, 0, 1, 0, PLENTY}, "s8x4 r8x6 s8x3", "M-M"},
    {"a_pair_goes_together", {DEV_FAMILY_6, 0, 1, 0, PLENTY}, "s8x2 r8x6 s8x3", "-M-"},
    {"two_clocks_need_two_blocks", {TESKA, 0, 2, 0, PLENTY}, "s8x4 r8x6 s8x3", "MM-"},
    {"chains_in_each_place", {MORPA, 1, 1, 0, PLENTY}, "r8x3 c12x4 c10x4 c5x3", "-SM-"},
    {"chains_shed_a_block", {MORPA, 0, 2, 0, PLENTY}, "r8x6 c6x43", "MM"},
};

class SmallDevice : public testing::TestWithParam<CASE> {};

TEST_P(SmallDevice, HoldsWhatIsChosenAndTheRestIsLogic) {
    MEMORIES m(GetParam().device, GetParam().memories);
    EXPECT_EQ(m.decide(), GetParam().expected);
    EXPECT_TRUE(fits(m.run.candidates, GetParam().device));
    m.expect_to_work();
}

// With 99 medium blocks nothing has to be turned away, so the choice must not alter the circuit.
// Of the expected string only the length is used, as the number of memories.
TEST_P(SmallDevice, MadeLargeGivesTheSameCircuitWithAndWithoutTheVector) {
    std::string texts[2];
    for (const bool with_vector : {false, true}) {
        MEMORIES m({GetParam().device.family, 0, 99, 0, PLENTY}, GetParam().memories);
        m.recognize(with_vector);
        if (with_vector) m.run.choose();
        m.convert();
        EXPECT_EQ(m.run.get_instances().size(), strlen(GetParam().expected));
        texts[with_vector] = m.design.text();
    }
    EXPECT_EQ(texts[0], texts[1]);
}

// The names become parts of test names, so they must be unique and have only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(, SmallDevice, testing::ValuesIn(CASES), [](const auto& c) { return c.param.name; });

// A RAM for MLABs is an instance before the choice, and no candidate.
TEST(Ramstyles, CountInTheBlocksThatTheyName) {
    // For a chain the option on one register, "c2_0[5]", is enough. In the fifth case r1 has used
    // up the only MLAB, so the string covers just the other two RAMs and r8x3 goes to logic. A ROM
    // for MLABs remains a candidate: it gets S if an MLAB is free, and '-' in the last case, where
    // r1 took it, although nine M20Ks are idle.
    const struct {
        DEVICE device;
        const char* memories;
        std::map<std::string, ACF_ENUM_VALUE_ENUM> ramstyles;
        const char* expected;
    } CASES[] = {
        {{TESKA, 1, 1, 0, PLENTY}, "r16x4 r8x3", {{"r1", ACF_VALUE_M20K}}, "MS"},
        {{TESKA, 1, 1, 0, PLENTY}, "o16x4 r8x3", {{"o1", ACF_VALUE_M20K}}, "MS"},
        {{MORPA, 1, 1, 0, PLENTY}, "r8x3 c40x1", {{"c2_0[5]", ACF_VALUE_M20K}}, "SM"},
        {{DEV_FAMILY_6, 0, 1, 1, PLENTY}, "r16x6 r16x2", {{"r1", ACF_VALUE_M4K}}, "ML"},
        {{TESKA, 1, 1, 0, PLENTY}, "r16x4 r8x3 r8x4", {{"r1", ACF_VALUE_MLAB}}, "-M"},
        {{TESKA, 1, 9, 0, PLENTY}, "o16x4 r8x3", {{"o1", ACF_VALUE_MLAB}}, "SM"},
        {{TESKA, 1, 9, 0, PLENTY}, "r16x4 o16x4", {{"r1", ACF_VALUE_MLAB}, {"o2", ACF_VALUE_MLAB}}, "-"},
    };
    for (const auto& c : CASES) {
        MEMORIES m(c.device, c.memories);
        // Has to precede decide(), since recognition already acts on the style.
        for (const auto& [name, ramstyle] : c.ramstyles) m.run.set_option(name, ACF_RAMSTYLE, ramstyle);
        EXPECT_EQ(m.decide(), c.expected) << c.memories;
    }
}

// Which no MLAB can do, but it is no reason to need more blocks than there are.
TEST(OutputsThatIdleAt0, NeedAnM20K) {
    // With an MLAB, r16x5 moves there and leaves the M20K to the first RAM. Without one, both want
    // the only block and the larger one wins.
    for (const auto& [mlabs, expected] : {std::pair{1, "MS"}, {0, "-M"}}) {
        MEMORIES m({TESKA, mlabs, 1, 0, PLENTY}, "r16x4 r16x5");
        m.gates[0]->set_force_to_zero(true);
        EXPECT_EQ(m.decide(), expected);
    }
}

TEST(WordsThatDoNotExist, TakeNoBlockFromOtherMemories) {
    MEMORIES m({TESKA, 0, 2, 0, PLENTY}, "r8x5");
    const GATE_SIGNAL clock = m.design.input("clk");
    const GATE_BUS address = m.design.inputs("a", 32);
    CDB_SGATE_RAM* gate = m.design.ram(
        "wide", {address, m.design.inputs("d", 4), m.design.input("we"), clock, address, /*read_width=*/4});
    // 32 address bits alone would mean 4G words. With 8 real ones the RAM needs a single block,
    // and r8x5 gets the other.
    gate->set_actual_read_depth(8);
    gate->set_actual_write_depth(8);
    m.design.outputs("y", m.design.regs("q", GATE_DESIGN::read_data(gate), {clock}));
    EXPECT_EQ(m.decide(), "MM");
}

// The 64 registers of a bank stand in the design until nothing but blocks reads them.
TEST(RegisterBank, LeavesItsRegistersToOthersOnce) {
    struct READER {
        const char* bank;
        int first_bit;
        bool is_registered;
    };
    // The first part of each sum is what stays anyway: 4 + 2 = 6 output registers, and 64 more
    // where logic reads the bank. The rest is the room for logic: r16x2 needs 16 * 2 = 32, so with
    // 31 it is not turned away, even if the blocks don't suffice. In "they come back once" both
    // readers of b2 go to logic, but its 64 registers count once: 8 outputs of the t, 4 of the
    // bank and 4 of the reader make the 16.
    const struct {
        const char* why;
        DEVICE device;
        const char* memories;
        std::vector<READER> more_readers;
        const char* expected;
    } CASES[] = {
        {"a RAM takes their place", {TESKA, 0, 1, 0, 6 + 32}, "b16x4 r16x2", {}, "M-"},
        {"and needs room", {TESKA, 0, 1, 0, 6 + 31}, "b16x4 r16x2", {}, "MM"},
        {"they read themselves", {TESKA, 0, 1, 0, 6 + 32}, "h16x4 r16x2", {}, "M-"},
        {"logic reads them too", {TESKA, 0, 1, 0, 64 + 6 + 31}, "b16x4 r16x2", {{"b1", 0, false}}, "MM"},
        {"half of them have two readers", {TESKA, 0, 2, 0, 8 + 31}, "b16x4 r16x2", {{"b1", 2, true}}, "MMM"},
        {"they come back once", {TESKA, 0, 1, 0, 16 + 64}, "t16x4 b16x4", {{"b2", 0, true}}, "M--"},
        {"logic keeps those of a pair",
         {DEV_FAMILY_6, 0, 1, 0, 128 + 14},
         "p16x4 r64x6 p16x4",
         {{"p1", 0, false}, {"p3", 0, false}},
         "-M-"},
    };
    for (const auto& c : CASES) {
        MEMORIES m(c.device, c.memories);
        // The readers must be there before recognition, which makes those with a register
        // candidates of their own.
        for (const auto& [bank, first_bit, is_registered] : c.more_readers)
            m.read_bank(bank, first_bit, is_registered);
        EXPECT_EQ(m.decide(), c.expected) << c.why;
    }
}

// An MLAB is made at once, and takes the registers that the bank was to have behind its data.
TEST(RegisterBank, MayLoseItsOutputRegistersBeforeTheChoice) {
    MEMORIES m({TESKA, 9, 1, 0, PLENTY}, "b16x4");
    GATE_RAM_PORT port = {.write_address = m.design.inputs("a", 4),
                          .write_data = m.design.inputs("d", 2),
                          .write_enable = m.design.input("we"),
                          .write_clock = m.find("b1_clk0"),
                          .read_width = 2};
    // The MLAB reads at the address held in the bank's b1_out_a nodes. Grounding what they fed
    // before leaves the MLAB as their only load, so it can take them in.
    for (const std::string bit : {"[0]", "[1]", "[2]", "[3]"}) {
        port.read_address.push_back(m.find("b1_out_a" + bit));
        m.find("b1_q_a" + bit)->get_iterm(0)->set_gnd();  // no other load
    }
    CDB_SGATE_RAM* gate = m.design.ram("mlab", port);
    gate->set_ram_block_type(CDB_RAM_BLOCK_LUTRAM);
    gate->set_read_during_write(CDB_RAM_PORT_A, CDB_RAM_PORT_A, CDB_RAM_READ_DONT_CARE);
    m.design.outputs("y", GATE_DESIGN::read_data(gate));
    m.decide();
    m.convert();
    // The one instance is the MLAB; the bank has lost its output registers and stays logic.
    EXPECT_EQ(m.run.get_instances().size(), 1u);
    EXPECT_EQ(m.run.find_difference(), "");
}

class RandomMemories : public testing::TestWithParam<int> {};

TEST_P(RandomMemories, FitTheDeviceAndWork) {
    // The parameter is both the seed and the index of the family below, so each run repeats the
    // same memories.
    std::mt19937 random(GetParam());
    const auto below = [&](int n) { return int(random() % n); };
    int turned_away = 0;
    for (int round = 0; round < 6; ++round) {
        const DEV_FAMILY_ENUM family = std::array{MORPA, MORPA, DEV_FAMILY_6, DEV_FAMILY_60}[GetParam()];
        // The draws within the braces happen from left to right, which keeps the sequence fixed.
        // There is at least one medium block, and a large one only outside MORPA.
        const DEVICE device = {family, below(3), 1 + below(2), family == MORPA ? 0 : below(2), PLENTY};
        std::string memories;
        for (int i = 0; i < 6; ++i) {
            // Only MORPA reaches the two c at the end, so a third of its memories are chains.
            const char kind = "orsdcc"[below(family == MORPA ? 6 : 4)];
            // Chains are 6 to 13 long, the others 8 or 16 deep, as add() needs powers of two.
            const int depth = kind == 'c' ? 6 + below(8) : 8 << below(2);
            // One in six is 41 to 44 wide and so exceeds a port of 40 bits; the others have 2 to
            // 6.
            const int width = below(6) == 0 ? 41 + below(4) : 2 + below(5);
            memories += kind + std::to_string(depth) + "x" + std::to_string(width) + " ";
        }
        MEMORIES m(device, memories);
        const std::string decisions = m.decide();
        SCOPED_TRACE(memories + decisions);
        EXPECT_TRUE(fits(m.run.candidates, device));
        m.expect_to_work();
        turned_away += std::ranges::count(decisions, '-');
    }
    // Over the six rounds something must have been turned away, or the devices were too roomy to
    // test the choice.
    EXPECT_GT(turned_away, 0);
}

INSTANTIATE_TEST_SUITE_P(, RandomMemories, testing::Range(0, 4));

// 41 chains of 600 fill two blocks, and so do the 40 that fit one port.
TEST(ChainsByPlainArithmetic, ShedUntilABlockIsReallyFree) {
    cfg_set_value("opt_resource_aware_use_ram_info", "off");
    // 40 * 600 = 24000 bits are more than the 20480 of an M20K, so shedding down to the width of a
    // port isn't enough. How many chains remain is left open; they only have to fit.
    const DEVICE device = {MORPA, 0, 1, 0, PLENTY};
    MEMORIES m(device, "c600x41");
    m.decide();
    EXPECT_TRUE(fits(m.run.candidates, device));
}

// Three need five blocks, and two of them three.
TEST(ChainsDeeperThanABlock, ShedNoMoreThanTheyMust) {
    // A chain of 17000 is longer than the 16384 words that an M20K holds at one bit each. By bits
    // alone all three would fit, as 51000 is less than 3 * 20480, so the real number of blocks has
    // to be counted.
    MEMORIES m({MORPA, 0, 3, 0, PLENTY}, "c17000x3");
    EXPECT_EQ(m.decide(), "M");
    EXPECT_EQ(m.run.candidates[0]->get_data_width(), 2);
}

TEST(ChainsOfTwoHierarchies, SplitOnlyWhereABlockIsLeft) {
    cfg_set_value("infer_split_shift_registers_by_hierarchy", "on");
    // Each chain is one bit wide, so a larger minimum would rule out the split.
    cfg_set_value("infer_sr_split_min_width", "1");
    // The RAM takes one block. With two, the chains stay together in the other; the third allows a
    // candidate for each hierarchy.
    for (const int blocks : {2, 3}) {
        MEMORIES m({MORPA, 0, blocks, 0, PLENTY}, "r8x6");
        const GATE_SIGNAL clock = m.design.input("clk"), other = m.design.input("other");
        for (const std::string name : {"nameless", "u|chain"}) {
            const GATE_SIGNAL first = m.design.reg(name + "_in", m.design.input(name + "_d"), {other});
            const GATE_BUS chain = m.design.reg_chain(name, first, 24, {clock});
            if (name == "nameless") chain[0].gate()->set_instance_name(nullptr);  // goes with any hierarchy
            m.design.output(name + "_y", m.design.reg(name + "_out", chain.back(), {other}));
        }
        m.recognize();
        // The description has no chains, so recognize() didn't look for these.
        m.run.find_shift_registers();
        m.run.choose();
        EXPECT_EQ(describe_decisions(m.run.candidates), blocks == 2 ? "MM" : "MMM");
    }
}

TEST(ChainsWithUnreadEnds, DoNotHoldMoreRegistersThanTheDesign) {
    MEMORIES m({MORPA, 0, 1, 0, PLENTY}, "");
    const GATE_SIGNAL first = m.design.reg("first", m.design.input("a"), {m.design.input("other")});
    const GATE_SIGNAL clock = m.design.input("clk");
    // The results are dropped, so nothing reads the last registers. Both chains start from the
    // same register.
    for (const char* name : {"p", "q"}) m.design.reg_chain(name, first, 24, {clock});
    m.run.find_shift_registers();
    m.run.choose();
    ASSERT_EQ(describe_decisions(m.run.candidates), "M");
    // 2 chains * 24 registers, without any added for the unread ends.
    EXPECT_EQ(m.run.candidates[0]->get_n_regs_in_netlist(), 48);
}

TEST(MissingMemoryFile, IsOneErrorWhereverTheMemoryGoes) {
    // Only one block is there for two memories, so the one without its file may land in the block
    // or in logic, and is tried in different sizes and kinds.
    for (const char* memories : {"o16x4 r8x2", "o8x2 r16x4", "r16x4 r8x2", "r8x2 r16x4"}) {
        MEMORIES m({TESKA, 0, 1, 0, PLENTY}, memories);
        m.gates[0]->set_mif_filename("nowhere.mif");
        // The count runs on across cases, so only the difference tells. Choice and conversion
        // together may report the file once.
        const unsigned errors_before = msg_get_error_count();
        m.decide();
        m.convert();
        EXPECT_EQ(msg_get_error_count(), errors_before + 1) << memories;
        EXPECT_EQ(m.run.count_said("Can't initialize memory"), 1) << memories;
    }
}

}  // namespace
