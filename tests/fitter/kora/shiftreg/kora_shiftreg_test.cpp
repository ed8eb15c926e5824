/*
 * Checks the conversion of register chains into LUTRAM, from finding candidates through grouping
 * them into buses to replacing them. A test changes settings, starts a design if the default one
 * does not fit, and adds chains, which take the controls as they are at that moment. Then search()
 * shows the candidates without replacing them, or convert() runs the pass and reads the shapes of
 * the buses from its messages. Calling start() replaces the design and resets the controls, so
 * whatever a test prepares in either has to come after it.
 */
#include "fitter/kora/h/kora_shiftreg.h"

#include <fstream>
#include <random>

#include "fitter/kora/shiftreg/kora_shiftreg_replacer.h"
#include "fitter/kora/shiftreg/kora_shiftreg_search.h"
#include "host/atoms/cut.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "host/fitter/a2c.h"
#include "tests/fitter/kora/support/kora_pass_fixture.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Pair;
using testing::StartsWith;

class Shiftreg : public KORA_PASS_FIXTURE {
protected:
    // The default is that no extra registers stay at the ends, so that depths in the tests follow
    // from the lengths alone.
    Shiftreg() {
        keep_extra(0, 0);
        start();
    }

    void start(DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR, int period = 3000) {
        new_design(family, period);
        options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, true);
        controls = {clk};
    }
    HDB_NAMESPACE* options() { return d->facade()->get_global_options(); }
    // The counts are fixed numbers here, so the choice by placement has to be off.
    static void keep_extra(int in_front, int behind) {
        set("kora_shift_reg_placement_aware_extra_regs", "off");
        set("kora_shift_reg_forward_extra_regs", std::to_string(in_front));
        set("kora_shift_reg_back_extra_regs", std::to_string(behind));
    }

    // Segments of these lengths in a row, each with an output. Open `data`: a new input.
    ATOMS chain(const std::vector<int>& lengths, ATOM_SIGNAL data = {}, const std::string& scope = "") {
        // The number goes on across start(), so names of chains do not repeat within a test.
        const std::string name = scope + "c" + std::to_string(m_chains++) + "_";
        if (data.is_open()) data = d->input(name + "in");
        ATOMS dffs;
        for (const int length : lengths) {
            const std::string segment = name + std::to_string(dffs.size());
            for (const ATOM_SIGNAL& dff : d->reg_chain(segment, data, length, controls))
                dffs.push_back(at({10, 10}, dff.atom()));
            // The output gives the last register of the segment a second load, which makes it a
            // tap, and the same signal feeds the next segment.
            d->output(segment + "_out", data = dffs.back());
        }
        return dffs;
    }

    // Each takes an ALE of its own.
    ATOMS wide_luts(int count) {
        const ATOM_BUS pins = d->inputs("x", 6);
        ATOMS luts;
        for (int i = 0; i < count; ++i)
            luts.push_back(at({10, 10}, d->lut("wide" + std::to_string(i), "A & B & C & D & E & F", pins)));
        return luts;
    }

    // Tap distance and number of taps of each candidate.
    std::vector<std::pair<int, int>> search() {
        // Calls begin() itself, so the design has to be complete by then. The order of the
        // candidates is part of what tests compare.
        begin();
        const KORA_SHIFTREG::SETTINGS settings;
        std::vector<std::pair<int, int>> shapes;
        for (const auto& candidate : KORA_SHIFTREG_SEARCH(settings).find_best_shift_registers())
            shapes.emplace_back(candidate.m_tap_distance, candidate.get_number_of_taps());
        return shapes;
    }

    // Depth and width of each bus that was replaced.
    std::vector<std::pair<int, int>> convert() {
        // Begins only if the test has not, because some tests change the timing between the start
        // of the stage and the pass.
        if (!KORA_DESIGN::Get()) begin();
        DEBUG_LINES debug;
        run<KORA_SHIFTREG>();
        lines = debug.take();
        std::vector<std::pair<int, int>> buses;
        for (const std::string& line : lines) {
            int depth = 0, width = 0;
            // Counts a line only if both numbers were read; the other messages stay in `lines` for
            // the test to look at.
            if (std::sscanf(line.c_str(), "Inferred shift register of depth %d, width %d", &depth, &width) ==
                2)
                buses.emplace_back(depth, width);
        }
        return buses;
    }

    // Read by chain() for each segment it makes; changing it leaves earlier chains as they are.
    ATOM_CONTROLS controls;
    std::vector<std::string> lines;

private:
    int m_chains = 0;
};

// Searching

TEST_F(Shiftreg, TapsAreAtEqualDistances) {
    // A distance of 8 is the least that counts here. In {18, 9, 9, 9} there are 45 registers,
    // which make 5 taps of 9, so a place without an output can be a tap as well. In {16, 10} the
    // second segment loses its first register and keeps 9.
    const std::pair<std::vector<int>, std::vector<std::pair<int, int>>> cases[] = {
        {{7}, {}},
        {{8}, {{8, 1}}},
        {{9, 9, 9}, {{9, 3}}},
        {{18, 9, 9, 9}, {{9, 5}}},
        {{9, 18, 9}, {{9, 4}}},
        {{16, 8, 8, 8, 8}, {{8, 5}, {8, 6}}},  // from the middle of the first segment, then from its start
        {{16, 8}, {{15, 1}}},  // three short taps count less than one long one that ignores the second
        {{16, 10}, {{16, 1}, {9, 1}}},  // the register behind a candidate starts none
        {{16, 7}, {{16, 1}}},
    };
    for (const auto& [lengths, expected] : cases) {
        start();
        chain(lengths);
        EXPECT_EQ(search(), expected) << testing::PrintToString(lengths);
    }
}

// The change hits register 6 of 12. What remains on either side is shorter than 8, so a broken
// chain shows as no candidate at all, and an unbroken one as a candidate.
TEST_F(Shiftreg, ARegisterThatDoesMoreBreaksAChain) {
    CDB_ATOM_NODE* dff = nullptr;
    const auto connect = [&](DB_INPUT_PORT_TYPE port, ATOM_SIGNAL signal) { d->connect(dff, port, signal); };
    const std::tuple<const char*, bool, std::function<void()>> cases[] = {
        {"idle clear and load", false,
         [&] { connect(DB_SCLR, ATOM_SIGNAL::gnd()), connect(DB_SLOAD, ATOM_SIGNAL::gnd()); }},
        {"clear", true, [&] { connect(DB_ACLR, d->input("x")); }},
        {"synchronous clear", true, [&] { connect(DB_SCLR, d->input("x")); }},
        {"second load", true, [&] { d->output("y", dff); }},
        {"fed at another input", true,
         [&] { connect(DB_SDATA, driver_of(dff)), connect(DB_DATAIN, d->input("x")); }},
        {"constant clear", true, [&] { connect(DB_SCLR, ATOM_SIGNAL::vcc()); }},
        {"load", true, [&] { connect(DB_SLOAD, d->input("x")), connect(DB_SDATA, d->input("y")); }},
        {"enable", true, [&] { connect(DB_ENA, d->input("x")); }},
        {"other edge", true, [&] { connect(DB_CLOCK, !ATOM_SIGNAL(clk)); }},
        {"region", true, [&] { d->confine({dff}, 1, 1, 30, 30); }},
        {"partition", true,
         [&] {
             KHD_ROOT::get()->get_partition_model("")->add_partition(dff->get_instance_name(), false);
             dff->set_partition_id(1);
         }},
        {"not wanted", true,
         [&] { dff->get_instance_name()->set_option(ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_OFF); }},
        {"logic", true, [&] { dff->get_instance_name()->set_option(ACF_RAMSTYLE, ACF_VALUE_LOGIC); }},
        {"dont touch", true, [&] { begin(), forbid(dff, AMM_OP_MERGE_REGISTERS); }},
    };
    for (const auto& [name, breaks, change] : cases) {
        start();
        dff = chain({12})[6];
        change();
        EXPECT_EQ(search().empty(), breaks) << name;
    }
}

// The last of the 12 registers feeds the data input of a memory and has to stay, which leaves 11.
TEST_F(Shiftreg, TheDataInRegisterOfALutramStays) {
    const ATOM_BUS address = d->inputs("address", 2);
    const ATOM_BUS dffs = d->reg_chain("r", d->input("x"), 12, controls);
    d->output("y", d->lutram("memory", clk, dffs.back(), address, address));
    EXPECT_THAT(search(), ElementsAre(Pair(11, 1)));
}

TEST_F(Shiftreg, RingsComeToAnEnd) {
    set("kora_shiftreg_debug", "on");
    // A ring can be closed only after its registers exist, so it starts on a constant that is then
    // replaced. This one has no tap at all.
    const ATOM_BUS dead = d->reg_chain("dead", ATOM_SIGNAL::gnd(), 9, controls);
    d->connect(dead.front().atom(), DB_DATAIN, dead.back());
    // A ring with one tap, which also feeds a chain of its own length.
    const ATOMS ring = chain({40}, ATOM_SIGNAL::gnd());
    d->connect(ring.front(), DB_DATAIN, ring.back());
    chain({40}, ring.back());
    // A chain of 40 is too long for one column and is cut into two pieces of 20, each a register
    // and a column of 19. The ring and the chain behind it together make 4 columns.
    EXPECT_THAT(convert(), ElementsAre(Pair(19, 4)));
    EXPECT_THAT(lines, IsSupersetOf({StartsWith("Found loop of single-fanout registers containing DFF "),
                                     StartsWith("Detected loop at DFF "), StartsWith("Found loop at ")}));
}

TEST_F(Shiftreg, StopsAtBoundaries) {
    const ATOMS outer = chain({40});
    d->enter("box");
    const ATOMS inner = chain({40}, outer.back());
    d->leave();
    chain({40}, inner.back());
    // The chains before and behind the box give two columns each. Those inside add none, and the
    // three are not taken for one chain of 120.
    EXPECT_THAT(convert(), ElementsAre(Pair(19, 4)));

    start();
    d->enter("box");
    // The chain itself is outside the box, and only its enable comes from within.
    controls.enable = d->lut("enable", "A", {d->input("x")});
    d->leave();
    chain({40});
    EXPECT_THAT(convert(), IsEmpty());
    EXPECT_THAT(lines,
                Contains("Clock-enable connection across partition boundaries. Skip this shift-register"));
}

// Grouping

TEST_F(Shiftreg, ABusHasOneShapeOneInstanceAndOneSetOfControls) {
    set("rtl_report_shift_registers_found", "on");
    // Six kinds of chain are made twice, and each kind differs from the first in one respect:
    // length, instance, number of taps, an option or the enable. Two of a kind merge, so six buses
    // come out.
    const ATOM_SIGNAL enable = d->input("enable");
    for (int i = 0; i < 2; ++i) {
        chain({30}), chain({29}), chain({30}, {}, "u|"), chain({30, 30});
        chain({30})[0]->get_instance_name()->set_option(ACF_ANY_SHIFT_REGISTER_SIZE, true);
        controls.enable = enable;
        chain({30});
        controls.enable = {};
    }
    // A register in front of each column stays, so 30 gives a depth of 29 and 29 gives 28. The
    // pair with two taps makes 4 columns.
    EXPECT_THAT(convert(),
                ElementsAre(Pair(29, 4), Pair(29, 2), Pair(29, 2), Pair(29, 2), Pair(29, 2), Pair(28, 2)));
    EXPECT_THAT(lines, Contains(StartsWith("shift register merging: current bit = ")).Times(6));
    EXPECT_THAT(lines,
                Contains(StartsWith("Created 6 out of 6 candidate shift registers. Rejected 0 for size")));
    // The sixth file has 2 data columns and two addresses of 5 bits, 12 in all. Its 32 words are
    // the next power of two above 28.
    EXPECT_THAT(folder.read("db/+top/mifs/kora_created_mif_5.mif"), StartsWith("WIDTH=12;\nDEPTH=32;\n"));
}

TEST_F(Shiftreg, OrItsChainsStandTogether) {
    set("kora_shift_reg_placement_aware_merge", "on");
    set("opt_disable_shift_reg_across_hierarchies", "on");
    set("opt_max_shift_reg_tap_distance_to_combine", "32");
    // Moves just the two ends; the registers between them stay at the place that chain() gave
    // them.
    const auto add = [&](int length, const char* scope, POINT from, POINT to) {
        const ATOMS dffs = chain({length}, {}, scope);
        at(from, dffs.front()), at(to, dffs.back());
    };
    // The ends of the first two have the same midpoint, (20, 20), though they run in different
    // directions. The midpoint of the third is 2.5 rows away and that of the fourth 2.5 columns.
    add(33, "a|", {10, 10}, {30, 30});
    add(33, "b|", {34, 26}, {6, 14});
    add(33, "a|", {10, 10}, {30, 35});
    add(33, "a|", {15, 10}, {30, 30});
    // Two of these three share a bus. The one left over would replace 31 registers, one less than
    // the 32 that a bus needs by default.
    for (const char* scope : {"a|", "b|", "a|"}) add(32, scope, {10, 10}, {30, 30});
    EXPECT_THAT(convert(), ElementsAre(Pair(32, 2), Pair(32, 1), Pair(32, 1), Pair(31, 2)));
}

// Replacing

TEST_F(Shiftreg, RunsOnlyWhereItIsAllowed) {
    // These run after start() and before the chain is made, because the first of them replaces the
    // design.
    const std::function<void()> cases[] = {[&] { start(DEV_FAMILY_KELVO); },
                                           [&] { options()->unset_option(ACF_SHIFT_REGISTER_CONVERSION); },
                                           [&] { set("kora_shiftreg", "off"); }};
    for (const auto& disallow : cases) {
        start();
        disallow();
        chain({40});
        convert();
        // The pass has to leave before it prints anything, so this differs from a search that
        // found nothing.
        EXPECT_THAT(lines, IsEmpty());
    }
}

// A bus needs a depth of 8 and 32 replaced registers: 9 by 4 gives 8 * 4 = 32, while 9 by 3 gives
// 24. More than 32 deep is cut into equal pieces: 71 makes three of 23, each a register and a
// column of 22. Extra registers come off first, so 20 with 2 and 2 leaves 16 and a depth of 15.
// Negative counts act as 0.
TEST_F(Shiftreg, LengthAndWidthDecideTheShapeOfTheLutram) {
    const struct {
        int length, width, in_front, behind;
        int depth, columns, address_bits;  // 0: not replaced
    } cases[] = {
        {9, 4, 0, 0, 8, 4, 3},   {9, 3, 0, 0, 0, 0, 0},   {8, 9, 0, 0, 0, 0, 0},     {10, 4, 0, 0, 9, 4, 4},
        {33, 1, 0, 0, 32, 1, 5}, {34, 1, 0, 0, 16, 2, 4}, {71, 1, 0, 0, 22, 3, 5},   {20, 4, 2, 2, 15, 4, 4},
        {12, 9, 2, 2, 0, 0, 0},  {20, 4, 30, 0, 0, 0, 0}, {20, 4, -3, -3, 19, 4, 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        start();
        keep_extra(c.in_front, c.behind);
        for (int bit = 0; bit < c.width; ++bit) chain({c.length});
        const auto buses = convert();
        EXPECT_EQ(buses.empty() ? std::pair(0, 0) : buses[0], std::pair(c.depth, c.columns));
        // The LUTRAM holds two addresses besides the data, so that it needs no counter of logic.
        const int lutrams = c.columns + 2 * c.address_bits;
        EXPECT_EQ(count(&CDB_ATOM_NODE::is_lutram), lutrams);
        // A length of 71 loses 3 * 22 registers and gains 3 + 2 * 5 LUTRAM atoms: 71 - 66 + 13 =
        // 18.
        EXPECT_EQ(count(), c.length * c.width - c.depth * c.columns + lutrams);
    }
}

// Of 75 registers 3 stay in front and 1 behind. The 71 between make three pieces of 23 and leave
// 2, one for either end. So 4, 27 and 50 feed the columns, and 5 to 26, 28 to 49 and 51 to 72 go.
TEST_F(Shiftreg, ExtraRegistersAndWhatThePiecesLeaveOverStayAtBothEnds) {
    keep_extra(3, 1);
    std::vector<unsigned> ids;
    for (const CDB_ATOM_NODE* dff : chain({75})) ids.push_back(dff->get_id());
    convert();
    std::vector<size_t> staying;
    for (size_t i = 0; i < ids.size(); ++i) {
        // Looked up by number, since the pointers of replaced registers are no longer valid.
        if (d->netlist()->find_atom(ids[i])) staying.push_back(i);
    }
    EXPECT_THAT(staying, ElementsAre(0, 1, 2, 3, 4, 27, 50, 73, 74));
}

TEST_F(Shiftreg, TheLutramTakesOverClockEnableAndPlace) {
    start(DEV_FAMILY_TESKA);
    controls = {!ATOM_SIGNAL(clk), !ATOM_SIGNAL(d->input("enable"))};
    const ATOMS dffs = chain({33});
    // With the first register at (10, 10), the middle between the ends is (11.5, 15), and the
    // LUTRAM is expected next to it at (12, 15).
    at({13, 20}, dffs.back());
    CDB_ATOM_NODE* load = sink({20, 20}, dffs.back());
    convert();
    const CDB_ATOM_NODE* lutram = driver_of(load);
    // Numbers 0 to 9 are the two addresses of 5 bits, so 10 is the first data column.
    EXPECT_THAT(lutram->get_string_hpath(), HasSubstr("sr_lutram10"));
    EXPECT_EQ(where(lutram), (POINT{12, 15}));
    EXPECT_EQ(CUT_RAM_UTIL::get_mif_filename(lutram), folder / "db/+top/mifs/kora_created_mif_0.mif");
    EXPECT_TRUE(KORA_DESIGN::is_global_signal(lutram->get_input_term_by_type(DB_CLK1)));
    const CDB_ATOM_NODE* datain = driver_of(lutram, DB_PORTA_DATAIN);
    // The data input is not fed by the first register directly: an atom stands between them, and
    // that one has the lock.
    EXPECT_EQ(driver_of(datain), dffs.front());
    EXPECT_STREQ(A2C_INTERFACE::get_instance()
                     ->get_atom_metadata(datain->get_id(), KSYM::use("RETIMER_NO_TOUCH", 4))
                     ->get_text(),
                 "LOCKED");
    begin(KORA_POST_QUENCH);
    gain_of([] {});
}

TEST_F(Shiftreg, OneFamilyLocksTheDataInRegistersUnlessEmulationWantsThemFree) {
    set("use_ale_ff_for_lutram_datain_in_emulation_flow", "on");
    for (const auto& [family, emulates, locks] :
         {std::tuple(DEV_FAMILY_ZANDOR, false, false), std::tuple(DEV_FAMILY_TESKA, false, true),
          std::tuple(DEV_FAMILY_TESKA, true, false)}) {
        start(family);
        if (emulates) options()->set_option(ACF_EMULATION_LOCKS, false);
        CDB_ATOM_NODE* load = inverter({20, 20}, chain({33}).back());
        convert();
        EXPECT_EQ(KORA_DESIGN::is_tepa_reg(driver_of(driver_of(load, DB_DATAA), DB_PORTA_DATAIN)), locks);
    }
}

// Both candidates have two taps at distance 10, and both reach into the segment of 12.
TEST_F(Shiftreg, ARegisterGoesIntoOneColumnOnly) {
    set("kora_shift_reg_min_register_num", "8");
    // Built from the back, so that the chain of 10 can be put in front afterwards. Counted from
    // the input, one candidate has its taps at 10 and 20 and the other at 22 and 32, so registers
    // 13 to 20 belong to both.
    const ATOMS behind = chain({12, 10}, ATOM_SIGNAL::gnd());
    d->connect(behind.front(), DB_DATAIN, chain({10}).back());
    EXPECT_THAT(search(), ElementsAre(Pair(10, 2), Pair(10, 2)));
    // Three columns and not four, because the second bus to be made can no longer have the
    // registers they share.
    EXPECT_THAT(convert(), ElementsAre(Pair(9, 3)));
}

TEST_F(Shiftreg, AChainMayEnableItself) {
    const ATOMS dffs = chain({20, 20});
    // Register 19 ends the first segment and is a tap anyway, so driving the enables adds a load
    // but does not break the chain.
    for (CDB_ATOM_NODE* dff : dffs) d->connect(dff, DB_ENA, !ATOM_SIGNAL(dffs[19]));
    EXPECT_THAT(convert(), ElementsAre(Pair(19, 2)));
}

TEST_F(Shiftreg, KeepsToRegionsAndLeavesClocksToRegisters) {
    // The number is that of the buses expected. In the last four cases the end of the chain
    // controls a register or a latch, and a LUTRAM output must not take its place there.
    const std::pair<std::function<void(const ATOMS&)>, size_t> cases[] = {
        {[&](const ATOMS& dffs) { d->confine(dffs, 1, 1, 30, 30); }, 1},
        {[&](const ATOMS& dffs) { d->confine(dffs, 20, 20, 30, 30); }, 0},  // where they are not
        {[&](const ATOMS& dffs) { d->confine(dffs, 10, 10, 10, 30); }, 0},  // a column without LUTRAM
        {[&](const ATOMS& dffs) { d->output("y", d->reg("divided", d->input("x"), {dffs.back()})); }, 0},
        {[&](const ATOMS& dffs) {
             d->output("y", d->reg("r", d->input("x"), {clk, {}, dffs.back()}));
         },
         0},
        {[&](const ATOMS& dffs) {
             d->output("y", d->reg("r", d->input("x"), {inverter({9, 9}, dffs.back())}));
         },
         0},
        {[&](const ATOMS& dffs) {
             // Input C is the table's own output, so the value is held while A is low and the
             // chain acts as the gate of a latch. The loop can be closed only once the table
             // exists.
             CDB_ATOM_NODE* latch = d->lut("latch", "(A & B) | (!A & C)", {dffs.back(), d->input("x")});
             d->connect(at({9, 9}, latch), DB_DATAC, latch);
         },
         0},
    };
    for (const auto& [restrict, buses] : cases) {
        start();
        restrict(chain({33}));
        EXPECT_EQ(convert().size(), buses);
    }
}

// Each bus needs 11 LUTRAM atoms. The region has two LABs for 20 each, the device 30.
TEST_F(Shiftreg, MakesNoMoreLutramThanThereIsRoomFor) {
    // A bus has 1 data column and two addresses of 5 bits. Two LABs hold 40 atoms, enough for 3
    // buses of 11; thirty hold 600, enough for 54.
    for (const auto& [is_confined, chains, buses] : {std::tuple(true, 5, 3u), std::tuple(false, 56, 54u)}) {
        start();
        d->set_grid(12, 12);
        ATOMS dffs;
        for (int i = 0; i < chains; ++i) {
            // A scope of its own keeps each chain from merging with the others, so the number of
            // buses is the number of chains that found room.
            for (CDB_ATOM_NODE* dff : chain({33}, {}, "u" + std::to_string(i) + "|")) dffs.push_back(dff);
        }
        if (is_confined) d->confine(dffs, 3, 10, 11, 10);
        EXPECT_EQ(convert().size(), buses);
        begin(KORA_POST_QUENCH);
        gain_of([] {});
    }
}

// The region has seven LABs, of which two can be LUTRAM. A narrow bus takes more room than its registers did.
TEST_F(Shiftreg, LeavesANearlyFullRegionItsLabsUnlessABusFreesMore) {
    // As separate buses, 11 LUTRAM atoms replace 32 registers each. Eight chains in one bus need 8
    // + 10 = 18 atoms for 256 registers, so only the shared addresses make it worth a LAB.
    const struct {
        int chains, luts;
        bool as_one_bus;
        size_t buses;
    } cases[] = {{8, 0, false, 0}, {8, 0, true, 1}, {4, 0, true, 1}, {4, 60, true, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        start();
        ATOMS cells;
        for (int i = 0; i < c.chains; ++i) {
            const std::string scope = c.as_one_bus ? "" : "u" + std::to_string(i) + "|";
            for (CDB_ATOM_NODE* dff : chain({33}, {}, scope)) cells.push_back(at({i % 2 ? 5 : 9, 10}, dff));
        }
        for (CDB_ATOM_NODE* lut : wide_luts(c.luts)) cells.push_back(lut);
        d->confine(cells, 3, 10, 10, 10);
        EXPECT_EQ(convert().size(), c.buses);
        // Packing has to succeed with what the pass left, whether or not it converted something.
        EXPECT_TRUE(d->fitter()->build_labs());
    }
}

// The tables need 76 or 73 of the 90 LABs, and LUTRAM for all buses would take 12. It adds registers without an
// enable, which no LAB takes that has registers with three others.
TEST_F(Shiftreg, LeavesANearlyFullDeviceItsLabs) {
    // A bus of one chain of 40 has 2 columns and 10 address bits, so 20 buses need 240 atoms.
    // Three chains of 74 make 9 columns, and with 10 address bits 12 buses need 228. At 20 atoms
    // for a LAB both come to 12 LABs.
    const struct {
        int buses, chains, length, luts;
        size_t converted;
    } cases[] = {{20, 1, 40, 756, 19}, {12, 3, 74, 730, 12}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        start();
        d->set_grid(12, 12);
        for (int i = 0; i < c.buses; ++i) {
            // Different enables keep the buses apart, which is also what makes their registers
            // hard to pack together.
            controls.enable = d->input("enable" + std::to_string(i));
            for (int k = 0; k < c.chains; ++k) chain({c.length});
        }
        wide_luts(c.luts);
        EXPECT_EQ(convert().size(), c.converted);
        EXPECT_TRUE(d->fitter()->build_labs());
    }
}

TEST_F(Shiftreg, AFileThatCannotBeWrittenLeavesTheRegisters) {
    // The first obstacle is a file where the folder should be, the second a folder where the file
    // should be. They fail at different steps of writing.
    for (const char* obstacle : {"db", "db/+top/mifs/kora_created_mif_0.mif/file"}) {
        std::filesystem::remove_all("db");
        // Made absolute first, because "db" alone has no parent path to create.
        std::filesystem::create_directories(std::filesystem::absolute(obstacle).parent_path());
        std::ofstream{obstacle};
        start();
        chain({33});
        EXPECT_THAT(convert(), IsEmpty());
        EXPECT_THAT(lines, Contains(StartsWith("Can't write the memory-initialization file")));
        // Equal numbers show that the pass gave up before it removed a register or left a new atom
        // behind.
        EXPECT_EQ(d->netlist()->size(CDB_TRAVERSE::FLAT), d->atom_count());
    }
}

TEST(ShiftregExtraRegs, AreTheStagesThatTheWiresNeed) {
    using EXTRA = KORA_SHIFTREG_REPLACER::EXTRA_REGS;
    EXPECT_EQ(KORA_SHIFTREG_REPLACER::count_extra_regs(100, -300, 1000), (EXTRA{0, 2}));
    EXPECT_EQ(KORA_SHIFTREG_REPLACER::count_extra_regs(1000, 50, 1000), (EXTRA{2, 0}));
    // The last argument does not fit into an int, so the calculation has to be wider than that.
    EXPECT_EQ(KORA_SHIFTREG_REPLACER::count_extra_regs(1000, 0, INT_MAX + 500ll), (EXTRA{0, 1}));
}

TEST_F(Shiftreg, RegistersStayToBridgeLongWires) {
    set("kora_shift_reg_placement_aware_extra_regs", "");
    set("kora_shiftreg_debug", "on");
    set("kora_shift_reg_use_racad", "off");
    for (int bit = 0; bit < 3; ++bit) {
        // The registers stand two columns apart, from 1 to 59. That gives the centre at 30 and the
        // width of 58 in the message below.
        for (int x = 1; CDB_ATOM_NODE * dff : chain({30})) at({x, 10}, dff), x += 2;
    }
    // Of 30 registers 7 stay in front and 8 behind. One of the remaining 15 feeds the column,
    // which leaves a depth of 14.
    EXPECT_THAT(convert(), ElementsAre(Pair(14, 3)));
    EXPECT_THAT(lines, IsSupersetOf({"width=3 depth=29 center=[30,10] box=[58,0]", "worst-case-delay[1]=380",
                                     " NRI=7 NRO=8 Ti=1460 To=-1460 WCDAR=380 i_wire=1460 i_margin=380"}));
}

TEST_F(Shiftreg, FewerRegistersStayWhereTheyHaveTimeToSpare) {
    set("kora_shift_reg_placement_aware_extra_regs", "");
    for (const char* racad : {"on", "off"}) {
        SCOPED_TRACE(racad);
        set("kora_shift_reg_use_racad", racad);
        start();
        for (int bit = 0; bit < 3; ++bit) chain({30});
        at({38, 38}, chain({2}).back());  // the worst path, from which the others have their margins
        // One extra register and the one that feeds the column stay: 30 - 2 = 28.
        EXPECT_THAT(convert(), ElementsAre(Pair(28, 3)));
    }
}

TEST_F(Shiftreg, ABusWithoutTimeStays) {
    set("kora_shift_reg_placement_aware_extra_regs", "");
    set("kora_shift_reg_min_register_num", "8");
    for (const int wire : {200, 0, -200}) {
        start();
        chain({30});
        begin();
        // Comes after begin(), which makes the timing interface, and before convert(), which then
        // does not begin again. The lower minimum set above is needed because a lone chain of 30
        // replaces 29 registers at most.
        KORA_DESIGN::Get()->m_tdb_api->set_fdi(10, 10, 10, 10, wire);
        EXPECT_EQ(convert().empty(), wire <= 0) << wire;
    }
}

// Trees of segments with mixed lengths and controls: candidates overlap, feed each other and enable each other.
TEST_F(Shiftreg, RandomTreesComputeTheSame) {
    std::mt19937 random(1);
    set("kora_shift_reg_min_register_num", "4");
    size_t buses = 0;
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        start();
        set("kora_use_tdc_taint", round % 2 ? "on" : "off");
        set("kora_shift_reg_min_tap_distance", std::to_string(round % 5));
        keep_extra(random() % 2, random() % 2);
        // Has to follow keep_extra(), which turns this setting off.
        if (round % 3 == 0) set("kora_shift_reg_placement_aware_extra_regs", "on");
        ATOM_BUS signals = d->inputs("x", 2);
        for (int i = 0; i < 12; ++i) {
            // A new enable stays in force for the chains that follow until another is drawn. It
            // may come from the end of an earlier chain.
            if (random() % 5 == 0)
                controls.enable = random() % 2 ? signals[1] : !signals[random() % signals.size()];
            const int lengths[] = {2, 4, 4, 6, 8, 12, 24, 36};
            // Taking the data from one of the last two signals lets chains continue each other or
            // branch, which makes the trees.
            signals.push_back(
                chain({lengths[random() % 8]}, signals[signals.size() - 1 - random() % 2]).back());
        }
        buses += convert().size();
    }
    // More than two buses a round on average, so the test can't pass by converting next to
    // nothing.
    EXPECT_GT(buses, 150u);
}

TEST_F(Shiftreg, ChangesASampleDesign) {
    set("kora_shift_reg_placement_aware_extra_regs", "");
    new_sample(4000, 1);
    // The sample replaces the design that start() had prepared, so the option has to be set again.
    options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, true);
    const int registers = count();
    EXPECT_THAT(convert(), testing::Not(IsEmpty()));
    // More registers have to go than LUTRAM atoms come in, since the count includes both.
    EXPECT_LT(count(), registers);
    begin(KORA_POST_QUENCH);
    gain_of([] {});
}

}  // namespace
