/*
 * Runs RAM inference on small generated designs and checks what the RAM gates turn into and
 * whether the design still works as before. For the two tables, a RAM_PLAN builds the gate, an
 * optional CHANGE alters the gate, its surroundings or a setting, and one test compares the
 * outcome: a kind of block, a message number or nothing. Later tests build designs by hand, or
 * stop after recognize() to inspect candidates and collected refusals. A change must run between
 * build and inference, because it finds gates by the names that the plan gave them.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "tests/synth/infer/ram/ram_outcome.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

using GATE = CDB_SGATE_SYNCHRONOUS_RAM;
using CHANGE = std::function<void(RAM_DESIGN&, GATE*)>;
// The same plan can end differently in the two families: a port that reads at its own write
// address becomes SINGLE_PORT in OLDER (OneAddressOldData) but DUAL_PORT in MODERN
// (OneAddressButNoOldData).
constexpr DEV_FAMILY_ENUM MODERN = DEV_FAMILY_TESKA, OLDER = DEV_FAMILY_6;
constexpr int MLAB = CDB_RAM_BLOCK_LUTRAM;

// The lambda copies both arguments because it runs long after this function has returned. The
// option is set on the gate's own instance name, not on that of the hierarchy.
CHANGE option(ACF_VARIABLE_TYPE_ENUM option, int value) {
    return [=](RAM_DESIGN&, GATE* gate) { gate->get_instance_name()->set_option(option, value); };
}
// Only the two pointers are copied, so both strings must live as long as the table does, as
// literals do.
CHANGE setting(const char* name, const char* value) {
    return [=](RAM_DESIGN&, GATE*) { cfg_set_value(name, value); };
}
// Works for a port of any width: the loop asks for bit after bit and ends at the first index for
// which the gate returns null.
CHANGE grounded(DB_INPUT_PORT_TYPE port) {
    return [=](RAM_DESIGN&, GATE* gate) {
        for (unsigned i = 0; CDB_SGATE_ITERM* bit = gate->get_iterm_by_type(port, i); ++i) bit->set_gnd();
    };
}
// The register is looked up when the change runs, so the plan must have made it: out_a[1] needs an
// output register, address_a[1] an address register.
CHANGE powers_up_to_one(const char* reg) {
    return [=](RAM_DESIGN& d, GATE*) { set_power_up_one(find_gate(d, reg)); };
}
// Drives one input of a single register. In OutputWithSecondClear only out_a[1] gets the second
// clear, so its controls no longer match those of the other output bits.
CHANGE connects(const char* reg, CDB_SGATE_DFF::POSITION position, const char* source) {
    return [=](RAM_DESIGN& d, GATE*) {
        GATE_DESIGN::connect(find_gate(d, reg), position, find_gate(d, source));
    };
}
// Each with a gate of its own for the one enable, as front ends leave it.
void read_only_while_writing(RAM_DESIGN& d, GATE* gate) {
    const GATE_SIGNAL we = find_gate(d, "we_a"), enable = find_gate(d, "en0");
    // The write enable becomes we_a AND en0, the same function that the output registers get
    // below, so the port reads only in cycles in which it also writes.
    d.and_gate({we, enable}).connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0));
    // Four is the width of a plan without byte enables. The AND gates are equal in function but
    // are separate gates, so inference has to compare what they compute.
    for (int bit = 0; bit < 4; ++bit)
        GATE_DESIGN::connect(find_gate(d, "out_a[" + std::to_string(bit) + "]"), CDB_SGATE_DFF::ENABLE,
                             d.and_gate({we, enable}));
}
// With the write enable at one, only byte enables can still hold back a write. That is why
// AlwaysWrittenWhereRead is refused with 276009, while AlwaysWrittenButOnlyInSomeBytes becomes a
// DUAL_PORT.
void write_always(RAM_DESIGN&, GATE* gate) {
    gate->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0)->set_vcc();
}
// Sets the mode and drives the clear port as well, from a new input of the design, so that the
// clear depends on a live signal.
void clear_contents(RAM_DESIGN& d, GATE* gate) {
    gate->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
    d.input("wipe").connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0));
}
// This flag also makes RamGate skip the comparison by simulation, so a row that uses it is checked
// by its outcome alone.
void give_up_behavior(RAM_DESIGN&, GATE* gate) {
    gate->set_no_rw_check(true);
}

// One row of a table. The members with defaults stand last, so a row can stop after its plan and
// then runs in MODERN without a change.
struct CASE {
    const char* name;
    // Holds one word for each result, separated by spaces: "DUAL_PORT 276007" means that one
    // reader got a block and the other was refused. An empty string means a refusal without a
    // message.
    const char* outcome;
    RAM_PLAN plan;
    DEV_FAMILY_ENUM family = MODERN;
    CHANGE change = nullptr;
};

// The base of many rows. Its output register is what makes it acceptable: the empty plan in
// NoReadRegister is refused with 276007.
const RAM_PLAN SIMPLE = {.a = {.output = PLAIN}};

// Makes a true dual port in which each port has one address for reading and writing. The ports
// come by value, so shared constants such as BYPASSED stay as they are.
RAM_PLAN two_ports(BEHAVIORS behavior, RAM_PLAN::PORT a = {.output = PLAIN},
                   RAM_PLAN::PORT b = {.output = PLAIN}) {
    // Here 0 stands for the write address of port A and 1 for that of port B. Whatever the caller
    // put into reads_at is overwritten; rows with crossed ports therefore spell out their plan.
    a.reads_at = 0;
    b.reads_at = 1;
    // Two byte enables over 16 bits give bytes of eight. Only port A decides the width, so a plan
    // with byte enables must give them to port A.
    return {.width = a.byte_enables ? 16 : 4, .a = a, .b = b, .behavior = behavior};
}

// Changes a copy of the plan. The rows that use it expect BIDIR_DUAL_PORT, which shows that asking
// for an MLAB does not prevent another block when the MLAB cannot do the job.
RAM_PLAN in_mlab(RAM_PLAN plan) {
    plan.block_type = MLAB;
    return plan;
}

// Port A is the only writer and both ports read. Each reader is judged by itself, so this one gate
// gives two results, such as "MLAB DUAL_PORT" when only the first reader fits the requested block.
RAM_PLAN two_readers(RAM_PLAN::PORT b, int block_type = CDB_RAM_BLOCK_AUTO) {
    b.writes = false;
    return {
        .a = {.output = PLAIN}, .b = b, .behavior = {{{OLD, FREE}, {NEW, FREE}}}, .block_type = block_type};
}

// Every reason that a gate can be given. Its write registers are its own, so they never differ.
const CASE REFUSED[] = {
    {"OptionOff", "276015", SIMPLE, MODERN, option(ACF_RAM_INFERENCE, 0)},
    {"RomOptionOff",
     "276015",
     {.a = {.writes = false, .output = PLAIN}, .contents_wider = 0},
     MODERN,
     option(ACF_ROM_INFERENCE, 0)},
    {"TooSmall", "276004", SIMPLE, MODERN, option(ACF_ANY_RAM_SIZE, 0)},
    {"OneWord", "276004", {.address_bits = 0, .a = {.output = PLAIN}, .block_type = CDB_RAM_BLOCK_M20K}},
    {"ReadInOneWord", "276004", {.a = {.read_wider = 3, .output = PLAIN}}},
    {"WrittenInOneWord", "276004", {.a = {.write_wider = 3, .output = PLAIN}}},
    {"OnePortOfOneWord", "276004",
     two_ports(behaving(NEW), {.output = PLAIN}, {.write_wider = 3, .read_wider = 3, .output = PLAIN})},
    {"StyleLogic", "276006", SIMPLE, MODERN, option(ACF_RAMSTYLE, ACF_VALUE_LOGIC)},
    {"NeverWritten", "276016", {.a = {.writes = false, .output = PLAIN}}},
    {"NoWriteClock", "276016", SIMPLE, MODERN, grounded(DB_PORT_A_WRITE_CLOCK)},
    {"ContentsClear", "276017", {.a = {.output = PLAIN}, .contents_wider = 0}, MODERN, clear_contents},
    {"Strict",
     "",
     {.a = {.output = ON_CLOCK_1}, .block_type = MLAB},
     MODERN,
     option(ACF_STRICT_RAM_RECOGNITION, 1)},
    {"StrictInABlock", "", {.a = {.output = ON_CLOCK_1}}, MODERN, option(ACF_STRICT_RAM_RECOGNITION, 1)},
    {"NoReadRegister", "276007", {}},
    {"OutputStartsAtOne", "276007", SIMPLE, MODERN, powers_up_to_one("out_a[1]")},
    {"AddressStartsAtOne", "276007", {.a = {.address = PLAIN}}, MODERN, powers_up_to_one("address_a[1]")},
    {"OutputIsAClock", "276007", SIMPLE, MODERN,
     [](RAM_DESIGN& d, GATE*) { d.output("late", d.reg("late", d.input("x"), {find_gate(d, "out_a[1]")})); }},
    {"OutputWithSecondClear", "276007", SIMPLE, MODERN,
     connects("out_a[1]", CDB_SGATE_DFF::CLEAR_2, "d_a[0]")},
    {"ConstantAddress", "276007", {}, MODERN, grounded(DB_PORT_A_READ_ADDRESS)},
    {"ClearNotEmulated",
     "276007",
     {.a = {.output = CLEARED}},
     MODERN,
     setting("rtl_disallow_ram_clear_emulation", "on")},
    {"EnableNotAllowed",
     "276007",
     {.a = {.output = ENABLED}},
     OLDER,
     setting("rtl_disallow_data_output_clock_enable", "on")},
    {"AddressEnable", "276008", {.a = {.address = ENABLED}}, OLDER},
    {"OwnAddressEnable",
     "276008",
     {.a = {.address = ENABLED, .address_in_gate = true, .output = PLAIN}},
     OLDER},
    {"ReadOnlyWhileWriting",
     "276009",
     {.a = {.reads_at = 0, .output = ENABLED}},
     OLDER,
     read_only_while_writing},
    {"AlwaysWrittenWhereRead", "276009", {.a = {.reads_at = 0, .output = ENABLED}}, OLDER, write_always},
    {"TwoPortsCleared", "276008", two_ports(behaving(NEW), {.output = CLEARED})},
    {"TwoPortsOneRegistered", "276007", two_ports(behaving(NEW), {})},
    {"TwoPortsOldData", "276009", two_ports(behaving(OLD))},
    {"MixedOldDataThatBlocksLack", "276009", two_ports(behaving(FREE, OLD)), MODERN,
     [](RAM_DESIGN& d, GATE*) { d.family_info.ram_can_do_tdp_mixed_ports_old_data = false; }},
    {"NewDataOfSomeBytes", "276010", two_ports(behaving(NEW), {.byte_enables = 2, .output = PLAIN}), OLDER},
    {"MlabNewData", "276009", {.a = {.output = PLAIN}, .behavior = behaving(NEW), .block_type = MLAB}},
    {"MlabByteEnables",
     "276011",
     {.width = 16, .a = {.byte_enables = 2, .output = PLAIN}, .block_type = MLAB}},
    {"MlabOwnClear",
     "276011",
     {.a = {.address = CLEARED, .address_in_gate = true}, .behavior = behaving(FREE), .block_type = MLAB}},
    {"MlabRomOfTwoWidths",
     "276011",
     {.a = {.writes = false, .read_wider = 1}, .contents_wider = 0, .block_type = MLAB}},
    {"ContentsNotZero", "276013", {.a = {.output = PLAIN}, .contents_wider = 0}, OLDER},
    {"FourAddresses", "276012", {.a = {.output = PLAIN}, .b = {.output = PLAIN}, .behavior = behaving(NEW)}},
    {"WritesOnlyWordZero", "276012", two_ports(behaving(NEW)), MODERN, grounded(DB_PORT_B_WRITE_ADDRESS)},
    {"QuadPortOnOtherClock",
     "276012",
     {.a = {.output = ON_CLOCK_1}, .b = {.output = PLAIN}, .behavior = behaving(FREE)}},
    {"ReadersWithOwnRegisters", "276007", two_readers({.address = PLAIN, .address_in_gate = true})},
    // These have no message.
    {"OddBytes", "", {.width = 6, .a = {.byte_enables = 2, .output = PLAIN}}},
    {"BytesOfTheWiderPort", "",
     two_ports(behaving(NEW), {.byte_enables = 2, .output = PLAIN},
               {.byte_enables = 2, .write_wider = 1, .read_wider = 1, .output = PLAIN})},
    {"TwoPortsTwoWidths", "",
     two_ports(behaving(OLD), {.output = PLAIN}, {.write_wider = 1, .read_wider = 1, .output = PLAIN}),
     OLDER},
    {"TwoWidthsSwitchedOff", "",
     two_ports(behaving(NEW), {.output = PLAIN}, {.write_wider = 1, .read_wider = 1, .output = PLAIN}),
     MODERN, setting("kis_infer_true_dual_port_rams", "off")},
    {"RomBehindAddress", "", {.a = {.writes = false, .address = PLAIN}, .contents_wider = 0}},
};

// The design has its own multiplexers that show the written data when the port reads what it
// writes. Inference can absorb them only if address, clock, data and all bits match; the
// PassThrough rows near the end of the table each break one of these and expect 276007.
const RAM_PLAN::PORT BYPASSED = {.reads_at = 0, .output = PLAIN, .own_pass_through = true};
// Such a port either reads or writes in a cycle, and its output holds while it writes. These
// constants must stay above ACCEPTED, which copies them while it is initialised.
const RAM_PLAN::REGISTERS WHILE_NOT_WRITING = {.exist = true, .enable = RAM_PLAN::NOT_WRITING};

// Not every row ends in a block. Some are close relatives of an accepted row that differ in one
// detail and expect a message number, so that the border between the two is tested from both
// sides.
const CASE ACCEPTED[] = {
    {"Simple", "DUAL_PORT", SIMPLE},
    {"SmallButAskedFor",
     "DUAL_PORT",
     {.a = {.output = PLAIN}, .block_type = CDB_RAM_BLOCK_M20K},
     MODERN,
     option(ACF_ANY_RAM_SIZE, 0)},
    {"OneAddressOldData", "SINGLE_PORT", {.a = {.reads_at = 0, .output = PLAIN}}, OLDER},
    {"AlwaysWrittenButOnlyInSomeBytes",
     "DUAL_PORT",
     {.width = 16, .a = {.byte_enables = 2, .reads_at = 0, .output = ENABLED}},
     OLDER,
     write_always},
    {"OneAddressButNoOldData", "DUAL_PORT", {.a = {.reads_at = 0, .output = PLAIN}}},
    {"OwnPassThrough", "SINGLE_PORT", {.a = BYPASSED}},
    {"OwnPassThroughOfDelayedData", "SINGLE_PORT", {.a = BYPASSED, .behavior = behaving(DELAYED)}},
    {"OwnAndOutputRegisters",
     "DUAL_PORT",
     {.a = {.address = PLAIN, .address_in_gate = true, .output = PLAIN}}},
    {"OutputGatesAClockBehindALatch", "DUAL_PORT", SIMPLE, MODERN,
     [](RAM_DESIGN& d, GATE*) {
         // The latch is open while clk is low, so the gating signal stands still while clk is
         // high. Without the latch, a read output that reaches a clock is refused, as
         // OutputIsAClock shows.
         const GATE_SIGNAL clk = find_gate(d, "clk0"), gate = d.latch("gate", find_gate(d, "out_a[1]"), !clk);
         d.output("gated", d.reg("gated", d.input("x"), {d.and_gate({clk, gate})}));
     }},
    {"OutputOnOtherClock",
     "DUAL_PORT",
     {.a = {.address = PLAIN, .output = ON_CLOCK_1}, .behavior = behaving(FREE)}},
    {"Rom",
     "ROM",
     {.a = {.writes = false, .read_wider = 1, .address = PLAIN, .output = ENABLED}, .contents_wider = 0}},
    {"RomWithoutWriteClock",
     "ROM",
     {.a = {.output = PLAIN}, .contents_wider = 0},
     MODERN,
     grounded(DB_PORT_A_WRITE_CLOCK)},
    {"BytesPassedWithoutTheirParameters",
     "DUAL_PORT",
     {.width = 16, .a = {.byte_enables = 2, .output = PLAIN}, .behavior = behaving(NEW)},
     MODERN,
     setting("kis_infer_mixed_width_and_byte_enabled_rams", "off")},
    {"Mlab", "MLAB", {.a = {.output = CLEARED}, .block_type = MLAB}},
    {"MlabWithoutCheckAsOnceMeant",
     "276009",
     {.block_type = MLAB},
     MODERN,
     [](RAM_DESIGN& d, GATE* gate) {
         // The gate is the one of MlabWithoutCheck, which becomes an MLAB. The setting below is
         // the only difference and turns the outcome into 276009.
         give_up_behavior(d, gate);
         cfg_set_value("old_no_rw_check_interpretation", "on");
     }},
    {"MlabWithoutCheck", "MLAB", {.block_type = MLAB}, MODERN, give_up_behavior},
    {"MlabSwitchedOff",
     "DUAL_PORT",
     {.a = {.output = PLAIN}, .block_type = MLAB},
     MODERN,
     setting("opt_disable_mlab_inference", "on")},
    {"TwoPorts", "BIDIR_DUAL_PORT", two_ports(behaving(NEW, NEW))},
    {"TwoPortsBehindAddresses", "BIDIR_DUAL_PORT",
     two_ports(behaving(NEW), {.address = PLAIN}, {.address = PLAIN, .output = ENABLED})},
    {"TwoPortsOldDataBehindAddresses", "BIDIR_DUAL_PORT",
     two_ports(behaving(OLD, OLD), {.address = PLAIN}, {.address = PLAIN})},
    {"TwoPortsCrossedBehindAddresses",
     "BIDIR_DUAL_PORT",
     {.a = {.reads_at = 1, .address = PLAIN, .output = PLAIN},
      .b = {.reads_at = 0, .address = PLAIN, .output = PLAIN},
      .behavior = behaving(OLD, OLD)}},
    {"TwoPortsMixedOldData", "BIDIR_DUAL_PORT", two_ports(behaving(OLD, OLD), BYPASSED, BYPASSED)},
    {"TwoPortsOfTwoWidthsNotInMlab", "BIDIR_DUAL_PORT",
     in_mlab(
         two_ports(behaving(NEW), {.output = PLAIN}, {.write_wider = 1, .read_wider = 1, .output = PLAIN}))},
    {"TwoPortsWithBytesNotInMlab", "BIDIR_DUAL_PORT",
     in_mlab(two_ports(behaving(NEW), {.byte_enables = 2, .output = PLAIN}))},
    {"TwoPortsThatReadOrWrite", "BIDIR_DUAL_PORT",
     two_ports(behaving(OLD), {.output = WHILE_NOT_WRITING}, {.output = WHILE_NOT_WRITING})},
    {"TwoWritersOneReader", "BIDIR_DUAL_PORT", two_ports(behaving(OLD, OLD), {.reads = false}), OLDER},
    {"TwoWritersOneThatReadsOrWrites", "BIDIR_DUAL_PORT",
     two_ports(behaving(OLD, OLD), {.output = WHILE_NOT_WRITING}, {.reads = false})},
    {"TwoPortsOwnPassThrough", "BIDIR_DUAL_PORT", two_ports(behaving(OLD), BYPASSED, BYPASSED)},
    {"CrossedPorts",
     "BIDIR_DUAL_PORT",
     {.a = {.reads_at = 1, .output = PLAIN},
      .b = {.reads_at = 0, .output = PLAIN},
      .behavior = behaving(FREE, NEW)}},
    {"FourAddresses",
     "QUAD_PORT",
     {.a = {.output = PLAIN}, .b = {.output = PLAIN}, .behavior = behaving(FREE)}},
    {"OnlyPortB",
     "DUAL_PORT",
     {.a = {.writes = false, .reads = false},
      .b = {.write_wider = 1, .read_wider = 2, .output = PLAIN},
      .behavior = {{{FREE, FREE}, {FREE, NEW}}},
      .contents_wider = 0}},
    {"AReadsWhatBWrites",
     "DUAL_PORT",
     {.a = {.writes = false, .output = PLAIN},
      .b = {.reads = false, .write_wider = 1},
      .behavior = behaving(FREE, NEW)}},
    {"BReadsWhatAWrites", "DUAL_PORT", {.a = {.reads = false}, .b = {.writes = false, .output = PLAIN}}},
    {"TwoReaders", "DUAL_PORT DUAL_PORT", two_readers({.output = PLAIN})},
    {"OneReaderLeft", "DUAL_PORT 276007", two_readers({})},
    {"OneReaderNotInMlab", "MLAB DUAL_PORT", two_readers({.output = PLAIN}, MLAB)},
    {"NoSecondTry", "MLAB 276009", two_readers({.output = PLAIN}, MLAB), MODERN,
     setting("opt_ram_retry_rejected_mlab", "off")},
    // The user's multiplexers stay outside, and with them the registers.
    {"PassThroughOfAllBytes",
     "276007",
     {.width = 16, .a = {.byte_enables = 2, .reads_at = 0, .output = PLAIN, .own_pass_through = true}}},
    {"PassThroughAtOtherAddress", "276007", {.a = {.output = PLAIN, .own_pass_through = true}}},
    {"PassThroughOnOtherClock",
     "276007",
     {.a = {.reads_at = 0, .output = ON_CLOCK_1, .own_pass_through = true}}},
    {"PassThroughOfOtherData",
     "276007",
     {.a = BYPASSED},
     MODERN,
     [](RAM_DESIGN& d, GATE* gate) {
         // The multiplexers were built with the old data bit, so from here on they pass on a bit 1
         // that is not the one being stored.
         d.input("other").connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_DATA, 1));
     }},
    {"PassThroughOfSomeBits",
     "276007",
     {.a = BYPASSED},
     MODERN,
     [](RAM_DESIGN& d, GATE* gate) {
         // Bit 1 now takes the read data directly, while the other bits still come through their
         // multiplexers.
         GATE_DESIGN::connect(find_gate(d, "out_a[1]"), CDB_SGATE_DFF::DATA, GATE_DESIGN::read_data(gate)[1]);
         // The multiplexer of bit 1 drives nothing any more. It has to go before inference looks
         // at what the read data feeds.
         d.netlist()->sweep();
     }},
    {"PassThroughOfCrossedPorts",
     "276007",
     {.a = {.reads_at = 1, .output = PLAIN, .own_pass_through = true},
      .b = {.reads_at = 0, .output = PLAIN, .own_pass_through = true},
      .behavior = behaving(FREE, OLD)}},
    {"PassThroughOfNewData",
     "276007",
     {.a = BYPASSED, .behavior = behaving(NEW)},
     MODERN,
     [](RAM_DESIGN&, GATE*) { KHD_ROOT::get()->set_refuses_bypass(true); }},
};

class RamGate : public testing::TestWithParam<CASE> {};

// Both tables run through this one body, so refused gates must pass the same checks of the
// finished design as accepted ones.
TEST_P(RamGate, BecomesWhatItCanAndWorksAsBefore) {
    const CASE& c = GetParam();
    RAM_DESIGN d(c.family);
    GATE* gate = c.plan.build(d);
    // Rows without a change hold an empty function, and calling that would throw.
    if (c.change) c.change(d, gate);
    EXPECT_EQ(infer_outcome(d), c.outcome);
    // Holds for refused rows too: whatever the outcome, no synchronous RAM gate may be left in the
    // netlist.
    EXPECT_EQ(count_gates(d, CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 0);
    // The simulator does not know that the user has given up what is read during a write.
    if (!gate->get_no_rw_check()) {
        // An empty string means that the simulation found no difference from the design before
        // inference.
        EXPECT_EQ(d.difference(), "");
    }
}

// The row's name becomes part of the test's name, so it may hold only letters and digits and must
// be unique within its table.
const auto BY_NAME = [](const auto& info) { return std::string(info.param.name); };
INSTANTIATE_TEST_SUITE_P(Refused, RamGate, testing::ValuesIn(REFUSED), BY_NAME);
INSTANTIATE_TEST_SUITE_P(Accepted, RamGate, testing::ValuesIn(ACCEPTED), BY_NAME);

TEST(RamGateRefusal, OfAFileInAFamilyThatTakesNone) {
    RAM_DESIGN d(DEV_FAMILY_ULVIN_34);
    // Each bit of the contents is zero, so the refusal with 276013 comes from the file being there
    // and not from what it holds.
    d.set_contents(SIMPLE.build(d), [](unsigned, unsigned) { return false; });
    EXPECT_EQ(infer_outcome(d), "276013");
}

TEST(RamGateRefusal, OfTwoWriteClocksInAFamilyWithOneFailsSynthesis) {
    RAM_DESIGN d;
    two_ports(behaving(FREE), {.output = PLAIN}, {.write_clock = 1, .output = ON_CLOCK_1}).build(d);
    // No refusal is reported as an outcome. The failure shows only among the messages, with the
    // number that the logic tests expect for a gate whose ports registers cannot imitate.
    EXPECT_EQ(infer_outcome(d), "");
    EXPECT_THAT(d.message_ids(), ElementsAre(276001));
}

TEST(RamGateRefusal, WaitsForTheHostThatKeepsCandidates) {
    RAM_DESIGN d;
    RAM_PLAN().build(d, "u|first")->get_instance_name()->set_location(new MSG_TEXT_LOCATION_SCHEMA("u.v", 7));
    SIMPLE.build(d, "good");
    RAM_PLAN{.a = {.writes = false}}.build(d, "second");
    d.recognize();
    d.recognize();  // takes no gate twice, and forgets the first run's messages
    // Only "good" has a read register and is written, so it is the one candidate, even after two
    // runs.
    EXPECT_EQ(d.candidates.size(), 1u);
    // Refusals are collected but not posted, so a host can still decide whether to report them.
    EXPECT_THAT(d.message_ids(), ElementsAre());

    // Posting happens here: one summary with a sub-message for each refused gate, in the order in
    // which the gates were built.
    opt_report_uninferred_rams(*d.inferencer.get_uninferred_ram_msg_list());
    const MSG_SINK::ENTRY& summary = d.posted.entries().back();
    EXPECT_EQ(summary.text, "Found 2 instances of uninferred RAM logic");
    // This has to be an ASSERT, because the lines below index the sub-messages and would read past
    // the end if one were missing.
    ASSERT_EQ(summary.sub_messages.size(), 2u);
    EXPECT_EQ(summary.sub_messages[0].text,
              "RAM logic \"u|first\" is uninferred due to asynchronous read logic");
    EXPECT_EQ(summary.sub_messages[0].line, 7);
    EXPECT_THAT(summary.sub_messages[1].text, HasSubstr("\"second\""));
}

TEST(RamGateRefusal, IsTracedWhenItHasNoMessage) {
    // The trace is asked for with both settings, the verbose switch and the debug level, before
    // anything is recognized.
    cfg_set_value("opt_ram_verbose", "on");
    cfg_set_value("msg_debug_level", "2");
    RAM_DESIGN d(OLDER);
    // behaving(OLD) speaks only about a port reading its own writes. Reading at one port during a
    // write at the other stays free, which the trace calls "don't care".
    two_ports(behaving(OLD), {.output = PLAIN}, {.write_clock = 1, .output = ON_CLOCK_1})
        .build(d)
        ->get_instance_name()
        ->set_option(ACF_STRICT_RAM_RECOGNITION, 1);
    d.recognize();
    // Other trace lines may appear as well; only these texts have to be among them, in any order.
    EXPECT_THAT(
        d.posted.take_texts(),
        testing::IsSupersetOf({"___Converting SYNC RAM mem to Megafunction",
                               "read b during write a behavior = don't care", "Strict RAM recognition is on",
                               "Rejected because we on b is NOT gnd and splitting is allowed.",
                               "RAM mem uninferred because STRICT_RAM_RECOGNITION is ON"}));
}

// An integer as an index has more bits than the words need.
TEST(RamWithWideAddress, GetsABlockForTheWordsThatExist) {
    // Zero marks a row that sets no depth, so that every word the address can reach counts as
    // existing.
    constexpr unsigned ALL = 0;
    // With 64 words, six address bits are enough, and widths from 20 to 36 bits all give a block.
    // Without a stated depth, 20 bits still work but 31 and more are refused as 276004. Widths of
    // 31, 32 and 36 lie around the size of an integer, where a shift or a word count could
    // overflow.
    const struct {
        unsigned words;
        int address_bits;
        const char* outcome;
        int read_wider = 0;
    } CASES[] = {{64, 20, "DUAL_PORT"}, {64, 31, "DUAL_PORT"},  {64, 32, "DUAL_PORT"},
                 {64, 36, "DUAL_PORT"}, {ALL, 20, "DUAL_PORT"}, {ALL, 31, "276004"},
                 {ALL, 32, "276004"},   {ALL, 36, "276004"},    {64, 32, "DUAL_PORT", 1}};
    for (const auto& c : CASES) {
        SCOPED_TRACE(std::to_string(c.address_bits) + " bits, words: " + std::to_string(c.words));
        RAM_DESIGN d;
        const GATE_SIGNAL clock = d.input("clk"), beyond = d.input("beyond");
        // Only the low bits are inputs of their own; the rest share the one signal "beyond". For
        // the last row the read address has 6 - 1 = 5 low bits and is filled up to 32 - 1 = 31
        // bits.
        const auto make_address = [&](const char* name, int wider) {
            GATE_BUS address = d.inputs(name, 6 - wider);
            address.resize(c.address_bits - wider, beyond);
            return address;
        };
        GATE* gate = d.ram("mem", {make_address("wa", 0), d.inputs("d", 4), d.input("we"), clock,
                                   make_address("ra", c.read_wider), 4 << c.read_wider});
        d.outputs("q", d.regs("out", GATE_DESIGN::read_data(gate), {clock}));
        if (c.words != ALL) {
            // Depths count words of the port's own width: 64 written words of 4 bits are 32 read
            // words of 8 bits, the same 256 bits.
            gate->set_actual_read_depth(c.words >> c.read_wider);
            gate->set_actual_write_depth(c.words);
            // A word holds the low bits of its own number, so word 5 has bits 0 and 2 set and a
            // read from a neighbouring word is noticed.
            d.set_contents(gate, [](unsigned word, unsigned bit) { return word >> bit & 1; });
        }
        EXPECT_EQ(infer_outcome(d), c.outcome);
        // The remaining checks expect 64 words, which a row without a depth does not have.
        if (c.words == ALL) continue;
        // The space at the end keeps a longer number such as 640 from matching.
        EXPECT_THAT(d.parameters(), HasSubstr("NUMWORDS_A=64 "));
        EXPECT_EQ(d.difference(), "");
    }
}

TEST(RamGateCounters, TellGatesFromBanksAndLogic) {
    RAM_DESIGN d;
    SIMPLE.build(d, "block");
    RAM_PLAN{.a = {.output = PLAIN}, .block_type = MLAB}.build(d, "mlab");
    RAM_PLAN{.a = {.output = PLAIN}, .is_register_bank = true}.build(d, "bank");
    RAM_PLAN().build(d, "logic");
    // The counters go on from these values: 40 + 2 for "block" and "mlab", 70 + 1 for "bank".
    // "logic" has no read register and counts as the one converted gate.
    d.inferencer.reset_numbers_of_ram_blocks_created(40, 70);
    d.infer();
    EXPECT_EQ(d.inferencer.get_vrfx_ram_blocks_created(), 42);
    EXPECT_EQ(d.inferencer.get_rtl_ram_blocks_created(), 71);
    EXPECT_EQ(d.inferencer.get_vrfx_ram_blocks_converted(), 1);
}

// Which of two kinds of register becomes the read register, and whether the other one goes into the block too.
TEST(RamReadRegister, IsTheOneThatNeedsLeastLogic) {
    // With plain registers on both sides the behavior decides: OLD takes the output, FREE takes
    // both, NEW and DELAYED take the address. The other rows show that a different clock, an
    // enable or a clear can overrule this, as when an address on clock 1 leaves the output even
    // for NEW.
    const struct {
        RAM_PLAN::REGISTERS address, output;
        CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior;
        const char* choice;
    } CASES[] = {{PLAIN, PLAIN, OLD, "output"},      {PLAIN, PLAIN, FREE, "both"},
                 {PLAIN, PLAIN, NEW, "address"},     {PLAIN, PLAIN, DELAYED, "address"},
                 {PLAIN, ENABLED, OLD, "output"},    {PLAIN, ON_CLOCK_1, OLD, "address"},
                 {ON_CLOCK_1, PLAIN, NEW, "output"}, {ON_CLOCK_1, ON_CLOCK_1, OLD, "address"},
                 {CLEARED, PLAIN, FREE, "output"},   {CLEARED, ON_CLOCK_1, OLD, "address"},
                 {PLAIN, CLEARED, FREE, "address"}};
    for (const auto& c : CASES) {
        RAM_DESIGN d;
        const RAM_PLAN plan = {.a = {.address = c.address, .output = c.output},
                               .behavior = behaving(c.behavior)};
        plan.build(d);
        // Stops before any block is built, because the choice is read from the candidate.
        d.recognize();
        const OPT_RAM_CANDIDATE& ram = d.candidate();
        // The flag is asked first. Only without it does a clock on the output signals mean that
        // the output registers go into the block along with the address registers.
        const char* choice = ram.m_use_data_out_dffs_as_read_address_dffs        ? "output"
                             : ram.m_data_out_a_dff_signals.is_clock_connected() ? "both"
                                                                                 : "address";
        EXPECT_STREQ(choice, c.choice) << plan.describe();
    }
}

// Registers behind a simple dual port, each made by the function from its bit of the read data.
std::string infer_with_outputs(
    const std::function<GATE_SIGNAL(RAM_DESIGN&, GATE_SIGNAL data, GATE_SIGNAL clock, int bit)>& add) {
    RAM_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk");
    const GATE_BUS data = GATE_DESIGN::read_data(
        d.ram("mem", {d.inputs("wa", 3), d.inputs("d", 2), d.input("we"), clock, d.inputs("ra", 3), 2}));
    // The callbacks find these inputs by name, so they must exist before add() is called on the
    // next line.
    d.inputs("x", 2);
    d.outputs("q", {add(d, data[0], clock, 0), add(d, data[1], clock, 1)});
    const std::string outcome = infer_outcome(d);
    // Joining the two strings lets one comparison check both: the result equals "DUAL_PORT" only
    // if the simulation found no difference.
    return outcome + d.difference();
}

TEST(RamOutputRegisters, MustAllTakeTheirBitAloneAndAlike) {
    auto x = [](RAM_DESIGN& d, int i) { return GATE_SIGNAL(find_gate(d, "x[" + std::to_string(i) + "]")); };
    auto name = [](int bit) { return "r" + std::to_string(bit); };
    EXPECT_EQ(
        infer_with_outputs([&](auto& d, auto data, auto clock, int bit) {
            return d.reg(name(bit), data, {clock, d.and_gate({x(d, 0), x(d, 1)})});  // copies of one enable
        }),
        "DUAL_PORT");
    EXPECT_EQ(infer_with_outputs([&](auto& d, auto data, auto clock, int bit) {
                  // Bit 0 is enabled by x[0] alone and bit 1 by x[0] AND x[1], so one read enable
                  // cannot serve both.
                  return d.reg(name(bit), data, {clock, d.and_gate({x(d, 0), x(d, bit)})});
              }),
              "276007");
    EXPECT_EQ(infer_with_outputs([&](auto& d, auto data, auto clock, int bit) {
                  const GATE_SIGNAL enable = d.and_gate({x(d, 0), x(d, 1)});
                  // The enables have the same source but opposite polarity.
                  return d.reg(name(bit), data, {clock, bit ? !enable : enable});
              }),
              "276007");
    EXPECT_EQ(infer_with_outputs([&](auto& d, auto data, auto clock, int bit) {
                  // Only bit 1 is stored inverted, so the registers do not take the read data
                  // alike.
                  return d.reg(name(bit), bit ? !data : data, {clock});
              }),
              "276007");
    EXPECT_EQ(infer_with_outputs([&](auto& d, auto data, auto clock, int bit) {
                  // The read data also goes around the register into the XOR gate, so the value
                  // before the register is still needed outside.
                  return d.xor_gate({d.reg(name(bit), data, {clock}), data});
              }),
              "276007");
}

TEST(RamAddressRegisters, ThatFeedSomeGateTwiceAreLeftAloneWhenBehaviorIsFree) {
    // The design is the same in both rounds; only the behavior differs, and with it the outcome.
    for (const auto& [behavior, outcome] : {std::pair(OLD, "DUAL_PORT"), {FREE, "276007"}}) {
        RAM_DESIGN d;
        RAM_PLAN{.a = {.address = PLAIN}, .behavior = behaving(behavior)}.build(d);
        const GATE_SIGNAL bit = find_gate(d, "address_a[0]");
        // One register bit drives both inputs of the same gate, besides addressing the memory.
        d.output("y", d.and_gate({bit, bit}));
        EXPECT_EQ(infer_outcome(d), outcome);
    }
}

// Both ports of a true dual port show what they write, and hold their output while they are not enabled.
enum FLAW { NO_FLAW, SECOND_ENABLE, ACTS_WHILE_DISABLED, OTHER_SELECT, INVERTED_WRITE, UNEQUAL_ENABLES };
// The bool picks one of two shapes. Without it, one multiplexer feeds a register that has an
// enable. With it, three multiplexers feed a register that is clocked in each cycle and holds its
// value by taking it back.
class EnabledPassThrough : public testing::TestWithParam<std::tuple<bool, FLAW>> {};

TEST_P(EnabledPassThrough, BecomesAReadEnableUnlessItHasAFlaw) {
    const auto [has_three_muxes, flaw] = GetParam();
    const bool acts_while_disabled = flaw == ACTS_WHILE_DISABLED;
    RAM_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk");
    const std::string names[] = {"a", "b"};
    // Filled in the first loop, because the gate needs both ports at once; the logic behind the
    // read data can follow only after that.
    GATE_RAM_PORT ports[2];
    GATE_SIGNAL enables[2], selects[2];  // of the pass-through logic
    const GATE_SIGNAL other = d.input("other");
    for (int p : {0, 1}) {
        // Each port has a half of the words, so that they never write the same.
        GATE_BUS address = d.inputs("address_" + names[p], 2);
        // The top address bit is the port's number: port a has words 0 to 3 and port b words 4 to
        // 7.
        address.push_back(GATE_SIGNAL::constant(p));
        enables[p] = d.input("en_" + names[p]);
        const GATE_SIGNAL writes = d.input("w_" + names[p]);
        // The multiplexer takes its second argument while the select is zero. A disabled port thus
        // writes nothing, unless the flaw turns that constant into a one and it writes all the
        // time it is disabled.
        const GATE_SIGNAL we = has_three_muxes
                                   ? d.reg("we_" + names[p], writes, {clock})
                                   : d.mux(enables[p], GATE_SIGNAL::constant(acts_while_disabled), writes);
        // With one multiplexer the plain write request is enough, because the register's enable
        // already covers the disabled cycles. With three, the select must be the registered signal
        // that the gate itself uses.
        selects[p] = flaw == OTHER_SELECT ? other : has_three_muxes ? we : writes;
        // Writes now happen just when the multiplexer shows the read data, so the pass-through no
        // longer belongs to the write.
        const GATE_SIGNAL gate_we = flaw == INVERTED_WRITE ? !we : we;
        ports[p] = {address, d.inputs("d_" + names[p], 2), gate_we, clock, address, 2};
    }
    GATE* gate = d.ram("mem", ports[0], ports[1]);
    for (CDB_RAM_PORT_ENUM p : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
        // The ports use separate halves of the words, so what one reads during a write of the
        // other cannot matter.
        gate->set_read_during_write(p, CDB_RAM_PORT_ENUM(1 - p), FREE);
        const GATE_BUS read = GATE_DESIGN::read_data(gate, p), &written = ports[p].write_data;
        const GATE_SIGNAL own_enable = has_three_muxes ? GATE_SIGNAL() : enables[p];
        // The written data is only a first connection. The registers must exist before the
        // multiplexers, which take q back as an input, and the loop below then replaces their
        // data.
        const GATE_BUS q =
            d.regs("r_" + names[p], written, {clock, flaw == SECOND_ENABLE ? other : own_enable});
        const GATE_SIGNAL enable_of_written = flaw == UNEQUAL_ENABLES ? other : enables[p];
        // While disabled, the register should keep its value; swapping the two bits makes it
        // change instead.
        const GATE_BUS held = acts_while_disabled ? GATE_BUS{q[1], q[0]} : q;
        for (int bit : {0, 1}) {
            // The outer multiplexer chooses between read and written data, and each inner one
            // holds q while the port is disabled. An enable for the whole register exists only if
            // both inner ones use the same signal.
            GATE_DESIGN::connect(q[bit], CDB_SGATE_DFF::DATA,
                                 has_three_muxes ? d.mux(selects[p], d.mux(enables[p], q[bit], read[bit]),
                                                         d.mux(enable_of_written, held[bit], written[bit]))
                                                 : d.mux(selects[p], read[bit], written[bit]));
        }
        d.outputs("q_" + names[p], q);
    }
    // Each flaw must prevent the block, and the comparison below must still pass, since a refused
    // gate has to keep working too.
    EXPECT_EQ(infer_outcome(d), flaw != NO_FLAW ? "276007" : "BIDIR_DUAL_PORT");
    EXPECT_EQ(d.difference(), "");
}
// UNEQUAL_ENABLES is left out here: the shape with one multiplexer does not use it, so that
// combination would have no flaw and get a block.
INSTANTIATE_TEST_SUITE_P(, EnabledPassThrough,
                         testing::Combine(testing::Bool(),
                                          testing::Values(NO_FLAW, SECOND_ENABLE, ACTS_WHILE_DISABLED,
                                                          OTHER_SELECT, INVERTED_WRITE)));
INSTANTIATE_TEST_SUITE_P(WithThreeMuxes, EnabledPassThrough,
                         testing::Values(std::tuple(true, UNEQUAL_ENABLES)));

}  // namespace
