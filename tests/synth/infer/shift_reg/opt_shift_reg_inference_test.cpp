// Which chains are found, and which of them make a shift register.

#include <filesystem>

#include "host/gates/cdb_sgate_wysiwyg.h"
#include "host/gates/gate_functions.h"
#include "synth/infer/infer_timing_map.h"
#include "synth/infer/shift_reg/shift_reg_estimate.h"
#include "synth/infer/shift_reg/shift_reg_neighbours.h"
#include "tests/scratch_folder.h"
#include "tests/synth/infer/shift_reg/shift_reg_fixture.h"
#include "tests/synth/infer/support/fv_session.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* NO_MARGINS = "infer_ignore_leave_reg_out_dsp_ram";

// The cast is not checked, so q must be the output of a register.
CDB_SGATE_DFF* as_dff(GATE_SIGNAL q) {
    return static_cast<CDB_SGATE_DFF*>(q.gate());
}

// Taps

TEST(TapSearch, FindsTapsAtEqualDistances) {
    // Runs are the numbers of registers between loads, and the two results belong to the current
    // and the earlier search. A shape reads as width, taps and distance.
    struct CASE {
        std::vector<int> runs;
        SHAPES best, earlier;
    };
    // The search wants many bits in memory. For runs of 10 and 4 it takes blocks of 10 and 3 with
    // one register between them, 13 bits, where the earlier search finds 3 taps of 4, 12 bits.
    // Runs of 8 and five times 4 make 28 registers, which 7 taps of 4 cover in full. In 12, 2, 12
    // the middle is too short, and the outer two share one shift register.
    const CASE cases[] = {
        {{2}, {}, {}},
        {{3}, {"1 1 3"}, {"1 1 3"}},
        {{8, 8, 8}, {"1 3 8"}, {"1 3 8"}},
        {{8, 4, 4, 4, 4, 4}, {"1 7 4"}, {"1 7 4"}},
        {{4, 8, 4}, {"1 4 4"}, {"1 4 4"}},
        {{4, 6, 1}, {"1 1 6", "1 1 3"}, {"1 2 4"}},  // a register stays between two blocks
        {{10, 4}, {"1 1 10", "1 1 3"}, {"1 3 4"}},
        {{12, 2, 12}, {"2 1 12"}, {"2 1 12"}},
    };
    for (const CASE& c : cases) {
        for (bool is_earlier : {false, true}) {
            cfg_set_value("opt_shift_reg_old_version", is_earlier ? "on" : "off");
            CHAIN_DESIGN d;
            // Without this the family's minimum size would refuse such short chains, and the
            // search couldn't be seen.
            d.allow_any_size();
            d.chain("r", c.runs);
            EXPECT_EQ(d.infer(), is_earlier ? c.earlier : c.best)
                << testing::PrintToString(c.runs) << is_earlier;
        }
    }
}

// The size is the distance and the count the number of taps that a chain could have if it began at
// the given register.
TEST(TapSearch, EstimatesWhatEachRegisterCouldBegin) {
    struct CASE {
        std::vector<int> runs;
        int start, size, count;
    };
    // In three runs of 8, register 4 is 4 away from the next tap and has 20 registers left, hence
    // 5 taps of 4. Register 6 is only 2 away, too near for a tap, so the answer is -1 for both
    // numbers. The five runs of the last line have 40 registers: 10 taps of 4 from the start, 9
    // from register 4 and 7 from register 12.
    const CASE cases[] = {
        {{8, 8, 8}, 0, 8, 3},        {{8, 8, 8}, 4, 4, 5},
        {{8, 8, 8}, 6, -1, -1},      {{8, 4}, 0, 4, 3},
        {{4, 6}, 0, 4, 2},           {{6, 4}, 0, 6, 1},
        {{6, 3}, 0, 6, 1},           {{4, 8, 16, 4, 8}, 0, 4, 10},
        {{4, 8, 16, 4, 8}, 4, 4, 9}, {{4, 8, 16, 4, 8}, 12, 4, 7},  // on the trail of the first
    };
    for (const CASE& c : cases) {
        CHAIN_DESIGN d;
        const GATE_BUS chain = d.chain("r", c.runs);
        SHIFT_REG_SETTINGS settings;
        settings.determine_family_settings(d.facade());
        const INFER_CONTEXT context = d.run.get_context();
        // The estimates are stored by the index of the register, so each one has to be looked up
        // through get_index.
        const auto estimates = shift_reg_estimate_taps(SHIFT_REG_REGISTERS(context, settings, false));
        const SHIFT_REG_ESTIMATE found = estimates[SHIFT_REG_REGISTERS::get_index(chain[c.start].gate())];
        EXPECT_EQ(std::pair(found.tap_size, found.tap_count), std::pair(c.size, c.count))
            << testing::PrintToString(c.runs) << " from " << c.start;
    }
}

TEST(TapSearch, GoesRoundARingOfEqualRunsOnce) {
    CHAIN_DESIGN d;
    d.allow_any_size();
    const GATE_BUS ring = d.chain("r", {5, 5, 5});
    // This closes the ring, so no register is a natural beginning and the search must stop by
    // itself after one round.
    d.connect(ring[0], CDB_SGATE_DFF::DATA, ring.back());
    d.run.find_shift_registers();
    d.run.convert();
    ASSERT_THAT(d.run.get_values({"NUMBER_OF_TAPS", "TAP_DISTANCE"}), ElementsAre("3 5"));
    const CDB_SGATE_COMPONENT* instance = d.run.get_instances()[0];
    // The ring must be closed outside the memory: the last of the three taps, number 2, feeds the
    // input again.
    EXPECT_EQ(instance->get_port_iterm("shiftin", 0)->get_source(), instance->get_port_oterm("taps", 2));
}

// Such a chain never leaves its first value, so there is nothing to simulate.
TEST(TapSearch, TakesNoEnableThatATapDrivesForTheNextData) {
    CHAIN_DESIGN d;
    d.allow_any_size();
    const GATE_BUS chain = d.chain("r", {20});
    // All registers now wait for the last one of their own chain, so the enable depends on the
    // data that is shifted.
    for (GATE_SIGNAL q : chain) d.connect(q, CDB_SGATE_DFF::ENABLE, chain.back());
    d.run.find_shift_registers();
    d.run.convert();
    EXPECT_THAT(d.run.get_values({"NUMBER_OF_TAPS", "TAP_DISTANCE"}), ElementsAre("1 20"));
}

// The chain has 19 registers. The M20K part covers two runs of 6 and the MLAB part 5 registers of
// the first run, since one register stays between two blocks. The styles of r[12] and r[13] agree,
// so they don't cut each other off.
TEST(TapSearch, EndsAChainWhereItsRamstyleChanges) {
    CHAIN_DESIGN d;
    d.allow_any_size();
    d.chain("r", {6, 6, 6, 1});
    d.run.set_option("r[2]", ACF_RAMSTYLE, ACF_VALUE_MLAB);
    d.run.set_option("r[12]", ACF_RAMSTYLE, ACF_VALUE_M20K);
    d.run.set_option("r[13]", ACF_RAMSTYLE, ACF_VALUE_M20K);
    EXPECT_THAT(d.infer(), ElementsAre("1 2 6", "1 1 5"));
    EXPECT_THAT(d.run.get_values({"RAM_BLOCK_TYPE"}), ElementsAre("M20K", "MLAB"));
}

// The minimum is lowered to 1 to reach a chain of a single register. It must be refused for a
// reason of the family and not upset the search.
TEST(TapSearch, SurvivesADistanceOfOne) {
    cfg_set_value("opt_shift_reg_min_tap_distance", "1");
    CHAIN_DESIGN d;
    d.allow_any_size();
    d.chain("r", {1}, {.gates_before = 1});
    EXPECT_THAT(d.infer(), IsEmpty());
    EXPECT_EQ(d.run.count_said("Rejected 0 for size, 1 for family constraints"), 1);
}

// Looking at all loads behind it from each of its registers would take minutes.
TEST(TapSearch, TakesAVeryLongChainOrRefusesItQuickly) {
    // All loads hang on the last register, so a search that visits them again from each register
    // would take 100,000 * 200,000 steps.
    constexpr int LENGTH = 100'000, LOADS = 200'000;
    for (bool may_clear : {true, false}) {
        CHAIN_DESIGN d;
        // The chain has a clear, so this flag decides between taking it and refusing it; both ways
        // must be quick.
        d.run.family.shift_reg_aclr_ok = may_clear;
        const GATE_SIGNAL last = d.chain("r", {LENGTH}, {}, {.clear = d.input("clear")}).back();
        d.outputs("y", d.regs("load", GATE_BUS(LOADS, last), {d.clk}));
        d.run.find_shift_registers();
        d.run.convert();
        // The loads and two other registers remain in both cases. The chain itself remains only
        // when it is refused.
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_DFF_ENUM), LOADS + 2 + (may_clear ? 0 : LENGTH));
    }
}

// Searching from every run would take minutes.
TEST(TapSearch, TakesLongRingsAndChainsThatLostTheirEndQuickly) {
    constexpr int RUNS = 10'000;
    for (bool is_ring : {true, false}) {
        CHAIN_DESIGN d;
        d.allow_any_size();
        std::vector<int> runs(RUNS, 4);
        // The ring alternates runs of 8 and 4, so 5,000 pairs of 12 make 60,000 registers, all of
        // which fit taps at distance 4.
        for (int i = 0; is_ring && i < RUNS; i += 2) runs[i] = 8;
        // The long last run is as large as all runs before it, 40,000 registers. It is taken
        // first, and the short runs before it lose their end.
        if (!is_ring) runs.push_back(4 * RUNS);
        const GATE_BUS chain = d.chain("r", runs);
        if (is_ring) d.connect(chain[0], CDB_SGATE_DFF::DATA, chain.back());
        d.run.find_shift_registers();
        std::vector<int> bits;
        for (const auto* candidate : d.run.candidates) bits.push_back(candidate->get_n_bits());
        // One register stays between the two blocks, so 39,999 are left for taps of 4, of which
        // 39,996 can be used.
        EXPECT_EQ(bits, is_ring ? std::vector{6 * RUNS} : (std::vector{4 * RUNS, 4 * RUNS - 4}));
    }
}

// Registers

using CHANGE = std::function<void(CHAIN_DESIGN&, const GATE_BUS& chain)>;

// The values are captured by copy, because the function that is returned is called after this one
// has ended.
CHANGE option(const char* name, ACF_VARIABLE_TYPE_ENUM option, int value) {
    return [=](CHAIN_DESIGN& d, const GATE_BUS&) { d.run.set_option(name, option, value); };
}

// The change is made at r[2] of a chain of 20. If that register can't be part of a chain, the
// longest rest is r[3] to r[19], hence 17.
TEST(ChainRegisters, OneThatDoesNotFitCutsTheChain) {
    const auto pin_at = [](unsigned position) {
        return [=](CHAIN_DESIGN& d, const GATE_BUS& r) { d.connect(r[2], position, d.input("x")); };
    };
    const auto power_up = [](unsigned flags) {
        return [=](CHAIN_DESIGN&, const GATE_BUS& r) { as_dff(r[2])->set_power_up_flags(flags); };
    };
    // In a family whose blocks begin with anything, which either capability says.
    const auto start_lost = [&](bool RTL_FAMILY_INFO::*capability, unsigned flags) {
        // The member pointer and the flags are copied into the inner function, which outlives the
        // call of the outer one.
        return [=](CHAIN_DESIGN& d, const GATE_BUS& r) {
            d.run.family.*capability = true;
            as_dff(r[2])->set_power_up_flags(flags);
        };
    };
    constexpr unsigned NOBODY_CARES = CDB_SGATE_DFF::POWER_UP_KNOWN | CDB_SGATE_DFF::POWER_UP_DONT_CARE;
    // With inverted data r[2] itself is fit and can begin the new chain, so 18 are left instead of
    // 17. Where the last register drives a clear or a register on another clock, just that one
    // stays outside, hence 19. A start at zero matters only in families whose blocks begin with
    // anything.
    const std::tuple<const char*, CHANGE, int> cases[] = {
        {"starts at zero", power_up(CDB_SGATE_DFF::POWER_UP_KNOWN), 20},
        {"starts at zero, blocks don't care",
         start_lost(&RTL_FAMILY_INFO::power_up_dont_care, CDB_SGATE_DFF::POWER_UP_KNOWN), 17},
        {"starts at zero, blocks uninitialized",
         start_lost(&RTL_FAMILY_INFO::ram_powers_up_uninitialized, CDB_SGATE_DFF::POWER_UP_KNOWN), 17},
        {"starts at anything", start_lost(&RTL_FAMILY_INFO::power_up_dont_care, NOBODY_CARES), 20},
        {"starts at one", power_up(CDB_SGATE_DFF::POWER_UP_KNOWN | CDB_SGATE_DFF::POWER_UP_VALUE), 17},
        {"another clock", pin_at(CDB_SGATE_DFF::CLOCK), 17},
        {"an enable", pin_at(CDB_SGATE_DFF::ENABLE), 17},
        {"a clear", pin_at(CDB_SGATE_DFF::CLEAR), 17},
        {"a second clear", pin_at(CDB_SGATE_DFF::CLEAR_2), 17},
        {"a synchronous clear", pin_at(CDB_SGATE_DFF::SYNC_CLEAR), 17},
        {"inverted data", [](auto& d, auto& r) { d.connect(r[2], CDB_SGATE_DFF::DATA, !r[1]); }, 18},
        {"preserved", [](auto&, auto& r) { as_dff(r[2])->set_preserved(true); }, 17},
        {"bound, which is ignored", [](auto&, auto& r) { as_dff(r[2])->set_bound(true); }, 20},
        {"off", option("r[2]", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_OFF), 17},
        {"always", option("r[2]", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_ALWAYS), 17},
        {"auto", option("r[2]", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_AUTO), 20},
        {"logic style", option("r[2]", ACF_RAMSTYLE, ACF_VALUE_LOGIC), 17},
        {"no name", [](auto&, auto& r) { r[0].gate()->set_instance_name(nullptr); }, 20},
        {"drives a clear",
         [](auto& d, auto& r) {
             d.output("y", d.reg("cleared", d.input("x"), {.clock = d.clk, .clear = r.back()}));
         },
         19},
        {"heard by another clock",
         [](auto& d, auto& r) { d.output("y", d.reg("other", r.back(), {d.input("x")})); }, 19},
    };
    for (const auto& [name, change, distance] : cases) {
        CHAIN_DESIGN d;
        d.allow_any_size();
        // The chain is built first and then changed, so that the change finds its pins connected.
        change(d, d.chain("r", {20}));
        EXPECT_THAT(d.infer(), ElementsAre("1 1 " + std::to_string(distance))) << name;
    }
}

TEST(ChainRegisters, StayWhereTheUserOrTheFamilyWantsThem) {
    const CHANGE nothing = [](auto&, auto&) {};
    const CHANGE speed = [](auto& d, auto&) { d.facade()->set_optimization_technique(ACF_VALUE_SPEED); };
    const CHANGE critical = [](auto& d, auto&) { set_critical_clock(d.clk.driver()); };
    // Both changes are copied into the result and run in order, so the second one wins where they
    // touch the same thing.
    const auto both = [](CHANGE a, CHANGE b) { return [=](auto& d, auto& r) { a(d, r), b(d, r); }; };
    struct CASE {
        CHANGE change;
        const char* setting;
        const char* value;
        int distance;  // 0 for no chain
    };
    // The chain has 64 registers and a clear, which makes the cases about clears matter. A minimum
    // distance of 65 is one too many. Optimizing for speed keeps chains in registers, unless the
    // user asks for inference on the chain, a clock period is given, or the global option keeps
    // shift registers. With merging by user option off, the wish on r[9] doesn't cut the chain.
    const CASE cases[] = {
        {nothing, "", "", 64},
        {nothing, "rtl_dont_allow_clear_for_shift_register", "on", 0},
        {option("", ACF_SHIFT_REGISTER_CLEAR, false), "", "", 0},
        {nothing, "opt_shift_reg_min_tap_distance", "65", 0},
        {critical, "", "", 0},
        {critical, "opt_shift_reg_old_version", "on", 0},
        {critical, "opt_shift_reg_ignore_synth_critical_clock", "on", 64},
        {[](auto&, auto& r) { as_dff(r[0])->set_bound(true); }, "opt_shift_reg_ignore_compatible_registers",
         "off", 63},
        {[](auto& d, auto& r) { d.connect(r[0], CDB_SGATE_DFF::RESERVED_6, d.input("x")); }, "", "", 63},
        {option("r[9]", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_ALWAYS),
         "opt_shift_reg_merge_based_on_user_option", "off", 64},
        {speed, "", "", 0},
        {speed, "opt_ram_ra_increase_dffs_for_speed", "on", 64},
        {both(speed, option("r", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_ALWAYS)), "", "", 64},
        {both(speed, [](auto& d, auto&) { sutil_set_clock_period(d.clk.driver(), 5000); }), "", "", 64},
        {both(speed,
              [](auto& d, auto&) {
                  d.facade()->get_global_options()->set_option(ACF_SHIFT_REGISTER_SPEED,
                                                               ACF_VALUE_KEEP_SHIFT_REGISTERS);
              }),
         "", "", 64},
    };
    for (const CASE& c : cases) {
        cfg_set_value(c.setting, c.value);
        CHAIN_DESIGN d;
        d.allow_any_size();
        c.change(d, d.chain("r", {64}, {}, {.clear = d.input("clear")}));
        d.run.find_shift_registers();
        // An empty list counts as distance 0. The depth equals the distance because the chain has
        // a single tap.
        EXPECT_EQ(d.run.candidates.empty() ? 0 : d.run.candidates[0]->get_ram_depth(), c.distance)
            << &c - cases;
        cfg_set_value(c.setting, "");
    }
}

// With the check on, two registers of the 70 stay outside and 68 are left.
TEST(ChainRegisters, OfASynchroniserStayWhenAsked) {
    cfg_set_value("opt_shift_reg_ignore_compatible_registers", "off");
    for (bool is_ignored : {true, false}) {
        cfg_set_value("opt_shift_reg_ignore_synchronizers", is_ignored ? "on" : "off");
        CHAIN_DESIGN d;
        d.chain("r", {70}, {}, {d.input("other_clock")});
        EXPECT_EQ(d.find_candidate().get_tap_distance(), is_ignored ? 70 : 68);
    }
}

// Without a clear 32 registers are needed, with a clear 8. If the fitter does no conversion of its
// own, 8 are enough without a clear as well.
TEST(ChainRegisters, InTeskaMustBeManyUnlessTheFitterCannotConvertThem) {
    struct CASE {
        int length;
        bool has_clear, fitter_converts;
        size_t candidates;
    };
    for (const CASE c : {CASE{31, false, true, 0},
                         {32, false, true, 1},
                         {7, true, true, 0},
                         {8, true, true, 1},
                         {8, false, false, 1}}) {
        CHAIN_DESIGN d(DEV_FAMILY_TESKA);
        d.allow_any_size();
        d.facade()->get_global_options()->set_option(ACF_SHIFT_REGISTER_CONVERSION, c.fitter_converts);
        // Three registers are added for those that stay at the ends, so that the length in the
        // case is what the search can use.
        d.chain("r", {c.length + 3}, {}, {.clear = c.has_clear ? d.input("clear") : GATE_SIGNAL()});
        d.run.find_shift_registers();
        // Two registers at the input, and one at the output, are too near the pins.
        EXPECT_EQ(d.run.candidates.size(), c.candidates) << c.length;
    }
}

// Neighbours

// How many registers of a chain stay outside next to each kind of gate.
struct MARGINS {
    const char* name;
    DEV_FAMILY_ENUM family;
    const char* setting;
    std::vector<int> before;  // pin, logic, adder, RAM, multiplier cell
    std::vector<int> behind;  // pin, logic, multiplier, RAM, clock
};

// Each kind of gate is put at one end of a chain of its own, while the other end gets something
// fixed. The number of registers that stay outside is the length less the distance found.
class ChainNeighbours : public testing::TestWithParam<MARGINS> {
protected:
    static constexpr int LENGTH = 80;

    static GATE_SIGNAL make_source(CHAIN_DESIGN& d, int kind) {
        const GATE_SIGNAL pin = d.input("d");
        if (kind == 0) return pin;
        if (kind == 1) return d.and_gate({pin});
        if (kind == 2) return d.arithmetic("sum", CDB_SGATE_OPERATOR::ADDER, {pin}, {pin}, 1)[0];
        if (kind == 3) return d.ram("ram", {.read_address = {pin}, .read_width = 1});
        auto* cell = new CDB_SGATE_WYSIWYG(nullptr, CDB_SGATE_WYSIWYG::MAC);
        // The netlist takes the cell over, so it is not deleted here.
        d.netlist()->add_node(cell, true);
        return new CDB_SGATE_OTERM(cell);
    }

    static void make_load(CHAIN_DESIGN& d, int kind, GATE_SIGNAL q) {
        if (kind == 0) d.output("y", q);
        if (kind == 1) d.and_gate({q});
        if (kind == 2) d.arithmetic("product", CDB_SGATE_OPERATOR::MULTIPLIER, {q}, {q}, 1);
        if (kind == 3) d.ram("ram", {.read_address = {q}, .read_width = 1});
        // The chain's last register serves as a clock here, not as data.
        if (kind == 4) d.reg("ticked", d.input("x"), {q});
    }

    static int count_left_out(CHAIN_DESIGN& d, GATE_SIGNAL source,
                              const std::function<void(GATE_SIGNAL)>& load) {
        // A bare chain is used, so nothing stands at its ends but the given source and load.
        load(d.reg_chain("r", source, LENGTH, {d.clk}).back());
        return LENGTH - d.find_candidate().get_tap_distance();
    }
};

TEST_P(ChainNeighbours, KeepRegistersNextToThem) {
    cfg_set_value(GetParam().setting, "on");
    std::vector<int> before, behind;
    // The load is the same fixed register for all five sources, so differences come from the
    // source alone. The second loop feeds all chains from a constant for the same reason.
    for (int kind = 0; kind < 5; ++kind) {
        CHAIN_DESIGN d(GetParam().family);
        before.push_back(
            count_left_out(d, make_source(d, kind), [&](GATE_SIGNAL q) { d.fixed_reg("end", q); }));
    }
    for (int kind = 0; kind < 5; ++kind) {
        CHAIN_DESIGN d(GetParam().family);
        behind.push_back(
            count_left_out(d, GATE_SIGNAL::vcc(), [&](GATE_SIGNAL q) { make_load(d, kind, q); }));
    }
    EXPECT_EQ(before, GetParam().before);
    EXPECT_EQ(behind, GetParam().behind);
}

INSTANTIATE_TEST_SUITE_P(
    Families, ChainNeighbours,
    testing::Values(MARGINS{"teska", DEV_FAMILY_TESKA, "", {3, 2, 3, 4, 4}, {2, 2, 3, 4, 3}},
                    MARGINS{"morpa", DEV_FAMILY_MORPA, "", {1, 0, 1, 2, 2}, {1, 1, 2, 3, 2}},
                    MARGINS{"pins_ignored",
                            DEV_FAMILY_MORPA,
                            "opt_shift_reg_skip_io_check",
                            {0, 0, 1, 2, 2},
                            {1, 1, 2, 3, 2}},
                    MARGINS{"no_margins", DEV_FAMILY_TESKA, NO_MARGINS, {1, 0, 1, 0, 1}, {0, 0, 1, 0, 1}}),
    [](const auto& info) { return info.param.name; });

TEST(ChainEnds, KnowTheirTestPins) {
    CHAIN_DESIGN d;
    const GATE_BUS r = d.reg_chain("r", d.input("d"), 2, {d.clk});
    d.output("y", r[1]);
    // The answers are asked for twice, before and after the options are set, so they are computed
    // anew at each call.
    const auto answers = [&] {
        return std::vector{check_dff_input_assignment(r[0].gate()), check_dff_input_assignment(r[1].gate()),
                           check_dff_output_assignment(r[0].gate()),
                           check_dff_output_assignment(r[1].gate())};
    };
    // Pins alone are not enough: without the options no register counts as a test register.
    EXPECT_THAT(answers(), testing::Each(false));
    d.run.set_option("", ACF_REGISTER_TEST_ON_INPUTS, true);
    d.run.set_option("", ACF_REGISTER_TEST_ON_OUTPUTS, true);
    // Each option concerns just the register next to its kind of pin, the first one for inputs and
    // the last one for outputs.
    EXPECT_THAT(answers(), ElementsAre(true, false, false, true));
}

// A chain of 9 gives its last register to the adder and keeps 8. Its partner of 9 without an adder
// is shortened as well, so they stay together as 2 chains of 8. The pair of 3 would keep only 2
// registers, which is too few, and is the one rejected for size.
TEST(ChainEnds, GiveTheirLastRegisterToAnAdderWhenAsked) {
    cfg_set_value(NO_MARGINS, "on");
    cfg_set_value("opt_check_shift_register_destinations", "on");
    CHAIN_DESIGN d;
    d.allow_any_size();
    for (int length : {9, 3}) {
        const std::string name = "r" + std::to_string(length);
        const GATE_SIGNAL q = d.chain(name + "a", {length}).back();
        d.outputs(name + "_sum",
                  d.arithmetic(name, CDB_SGATE_OPERATOR::ADDER, {q}, {d.input(name + "_x")}, 2));
        d.chain(name + "b", {length});
    }
    d.chain("other", {6});
    EXPECT_THAT(d.infer(), ElementsAre("2 1 8", "1 1 6"));
    EXPECT_EQ(d.run.count_said("Created 2 out of 3 candidate shift registers. Rejected 1 for size"), 1);
}

// Groups

TEST(ChainGroups, JoinChainsOfOneShapeAndOneWish) {
    CHAIN_DESIGN d;
    // Two taps after 32 registers each: a chain adds 2 to the data width. The two chains here and
    // the one called late make the 6 that is expected, although late comes after all the others.
    d.chains("a", 2, {32, 32});
    d.chain("other_taps", {64});
    d.chain("other_enable", {32, 32}, {}, {.enable = d.input("enable")});
    d.chain("other_clock", {32, 32}, {}, {d.input("clk2")});
    d.chain("other_edge", {32, 32}, {}, {!d.clk});
    d.chain("any_size", {32, 32});
    d.run.set_option("any_size", ACF_ANY_SHIFT_REGISTER_SIZE, true);
    d.chain("always", {32, 32});
    d.run.set_option("always", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_ALWAYS);
    d.chain("other_style", {32, 32});
    d.run.set_option("other_style", ACF_RAMSTYLE, ACF_VALUE_M20K);
    d.chain("u|elsewhere", {32, 32});
    d.chain("late", {32, 32});
    // One bit fewer than the 64 that other_taps has, which makes the difference between found and
    // refused.
    d.chain("too_small", {63});
    d.run.find_shift_registers();
    std::vector<std::string> found;
    for (const OPT_RAM_BLOCK_CANDIDATE* candidate : d.run.candidates) {
        // The exclamation mark stands for a wish that the user made binding, so the test sees that
        // it isn't spread to other groups.
        found.push_back(candidate->get_hier_name() + " " + std::to_string(candidate->get_data_width()) +
                        (candidate->has_to_go_to_block_ram() ? "!" : ""));
    }
    EXPECT_THAT(found, ElementsAre("top|other_taps[0] 1", "top|a0[0] 6", "top|other_enable[0] 2",
                                   "top|other_clock[0] 2", "top|other_edge[0] 2", "top|any_size[0] 2",
                                   "top|always[0] 2!", "top|other_style[0] 2", "top|u|elsewhere[0] 2"));
}

// Chains of that length in the hierarchies u, v, u, v, w. All may cross hierarchies but those that are named.
SHAPES infer_in_hierarchies(int length, const std::vector<std::string>& kept_apart) {
    CHAIN_DESIGN d;
    d.allow_any_size();
    // The wish for the whole design is set first, and the names that are passed in are exceptions
    // to it.
    d.run.set_option("", ACF_SHIFT_REGISTER_MERGE, ACF_VALUE_ALWAYS);
    for (const char* name : {"u|a", "v|b", "u|c", "v|d", "w|e"}) d.chain(name, {length});
    for (const std::string& name : kept_apart)
        d.run.set_option(name, ACF_SHIFT_REGISTER_MERGE, ACF_VALUE_OFF);
    return d.infer();
}

TEST(ChainGroups, CrossHierarchiesOnlyWhenBothMay) {
    EXPECT_THAT(infer_in_hierarchies(5, {}), ElementsAre("5 1 5"));
    // The chains c and d may not leave their hierarchies, but a and b are there to join them, and
    // a and b may cross. So four come together, while e, from a third hierarchy, may not join a
    // group that holds c and d.
    EXPECT_THAT(infer_in_hierarchies(5, {"u|c[3]", "v|d[3]"}), ElementsAre("4 1 5", "1 1 5"));
    // Only a is bound to its hierarchy, so it keeps c with it and the other three join.
    EXPECT_THAT(infer_in_hierarchies(5, {"u|a"}), ElementsAre("2 1 5", "3 1 5"));
}

// The limit includes its own value: at distance 5 chains stay in their hierarchies, at 6 they may
// be combined across them.
TEST(ChainGroups, CanBeKeptInTheirHierarchiesUpToADistance) {
    cfg_set_value("opt_disable_shift_reg_across_hierarchies", "on");
    cfg_set_value("opt_max_shift_reg_tap_distance_to_combine", "5");
    EXPECT_THAT(infer_in_hierarchies(5, {}), ElementsAre("2 1 5", "2 1 5", "1 1 5"));
    EXPECT_THAT(infer_in_hierarchies(6, {}), ElementsAre("5 1 6"));
}

// Timing. With relaxed slacks a path between registers takes 150 ps and each gate 200; 1650 must be left.

TEST(ChainTiming, RejectsCriticalChainsWhenTheyAreNotKept) {
    cfg_set_value(NO_MARGINS, "on");
    cfg_set_value("opt_shift_reg_keep_critical", "off");
    struct CASE {
        int period, gates_before, gates_behind, gates_at_enable;
        const char* setting;
        const char* value;
        bool is_kept;
    };
    // A path with one gate leaves 2000 - 150 - 200 = 1650, just enough; a second gate leaves 1450
    // and makes the chain critical, be it before, behind or at the enable. A threshold of 1450
    // accepts that again. As a ratio it is 1450 / 2000 = 72.5 %, which passes at 72 and fails at
    // 73.
    const CASE cases[] = {
        {2000, 1, 1, 1, "", "", true},
        {2000, 2, 1, 1, "", "", false},
        {2000, 1, 2, 1, "", "", false},
        {2000, 1, 1, 2, "", "", false},
        {2000, 2, 2, 2, "opt_timing_driven_shift_registers", "off", true},
        {2000, 2, 2, 2, "opt_tds_sr_slack_threshold", "1450", true},
        {2000, 2, 2, 2, "opt_tds_sr_relaxed_slacks", "off", true},
        {2000, 2, 2, 2, "opt_shift_reg_slack_ratio_threshold", "72", true},
        {2000, 2, 2, 2, "opt_shift_reg_slack_ratio_threshold", "73", false},
    };
    for (const CASE& c : cases) {
        cfg_set_value(c.setting, c.value);
        CHAIN_DESIGN d;
        sutil_set_clock_period(d.clk.driver(), c.period);
        // The enable comes from a register, so its path to the chain is timed like that of the
        // data.
        const GATE_SIGNAL enable = d.through_gates(d.fixed_reg("enable", d.input("e")), c.gates_at_enable);
        d.chain("r", {32, 32}, {c.gates_before, c.gates_behind}, {.enable = enable});
        d.run.find_shift_registers();
        EXPECT_EQ(d.run.candidates.size(), c.is_kept) << &c - cases;
        // The count of the message is 1 or 0, so it can be compared with the flag.
        EXPECT_EQ(d.run.count_said("1 for timing"), !c.is_kept) << &c - cases;
        cfg_set_value(c.setting, "");
    }
}

TEST(ChainTiming, IsAMustForSpeedButNotForWhatTheUserAskedFor) {
    for (bool is_for_speed : {false, true}) {
        CHAIN_DESIGN d;
        if (is_for_speed) d.facade()->set_optimization_technique(ACF_VALUE_SPEED);
        sutil_set_clock_period(d.clk.driver(), 5000);
        const GATE_SIGNAL loop = d.and_gate({d.fixed_reg("before", d.input("x")), GATE_SIGNAL::vcc()});
        // The gate now feeds itself. This loop of logic without a register makes the timing
        // analysis fail.
        d.connect(loop, 1, loop);
        d.fixed_reg("behind", loop);
        d.chain("a", {64});
        d.chain("always", {64});
        d.run.set_option("always", ACF_SHIFT_REGISTER_INFERENCE, ACF_VALUE_ALWAYS);
        d.run.find_shift_registers();
        // For speed the chain a is refused because its timing is unknown, but the user's own wish
        // holds, so one candidate is left.
        EXPECT_EQ(d.run.candidates.size(), is_for_speed ? 1u : 2u);
        EXPECT_EQ(d.run.count_said("1 for failure to run timing analysis"), is_for_speed);
        int worst_slack = 0;
        // After a failed analysis there is no map, and callers have to expect null.
        EXPECT_EQ(d.run.shift_registers->get_timing_info(&worst_slack), nullptr);
    }
}

TEST(ChainTiming, ReplacesTheMapThatItIsGivenWhenItNeedsRequirements) {
    const SCRATCH_FOLDER folder;
    // The dump is written to the current folder, so the test moves to an empty one, where it can
    // be noticed.
    std::filesystem::current_path(folder.path());
    cfg_set_value("opt_shift_reg_dump_netlist_before_timing_update", "on");
    for (bool needs_requirements : {false, true}) {
        cfg_set_value("opt_sr_use_requirement_info", needs_requirements ? "on" : "off");
        CHAIN_DESIGN d;
        d.facade()->set_optimization_technique(ACF_VALUE_SPEED);
        sutil_set_clock_period(d.clk.driver(), 20'000);
        d.chain("r", {64});
        // The inference takes over this empty map. If no requirements are needed, it is used as it
        // is and nothing in it is critical.
        d.run.shift_registers->set_timing_info(new INFER_SLACKS, 0);
        // The chain has at most 20,000 - 150 = 19,850 left, less than the threshold of 20,000 +
        // 1650 = 21,650, so a new map makes it critical.
        EXPECT_EQ(d.find_candidate().is_timing_critical(), needs_requirements);
        EXPECT_EQ(d.run.count_said("threshold slack 21650. Slacks are relaxed"), 1);
        // A dump appears only when the map is computed anew.
        EXPECT_EQ(std::filesystem::is_empty(folder.path()), !needs_requirements);
        int worst_slack = 0;
        // The map belongs to the caller from here on, hence the unique pointer.
        const std::unique_ptr<INFER_SLACKS> slacks(d.run.shift_registers->get_timing_info(&worst_slack));
        EXPECT_EQ(slacks->empty(), !needs_requirements);
    }
}

TEST(ShiftRegInference, UnderFormalVerificationStaysInsideBlackBoxes) {
    CHAIN_DESIGN d;
    FV_SESSION fv(d);
    d.chains("open|r", 2, {16, 16});
    d.run.find_shift_registers();
    // No black box exists yet, so the table for them must not have been made by the first search.
    EXPECT_EQ(fv.find(RDB_SYNTH_FV_BLACKBOX), nullptr);
    d.chain("box|r", {64});
    // The box is marked before the second search, which then takes the chain inside it and still
    // leaves those in open alone.
    fv.make_black_box("box");
    EXPECT_THAT(d.find_candidate().get_hier_name(), "top|box|r[0]");
    EXPECT_EQ(d.run.count_said("design logic: open|r0[0] using the orvshift_taps"), 1);
    // Chains outside of black boxes are only suggested to the user. The row names the first
    // register, and 16 is the distance of its taps.
    EXPECT_EQ(fv.find(RDB_SYNTH_FV_SUGGESTED_SR_INST)->get_rows(),
              (FV_SESSION::ROWS{{"open|r0[0]", "2", "16", "2"}}));
    EXPECT_EQ(fv.find(RDB_SYNTH_FV_BLACKBOX)->get_rows(), (FV_SESSION::ROWS{{"top|box", "Shift Register"}}));
}

}  // namespace
