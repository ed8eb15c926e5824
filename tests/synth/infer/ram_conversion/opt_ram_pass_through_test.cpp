// Pass-through logic and clear emulation, case by case. Random RAMs cover their mixtures.

#include <gmock/gmock.h>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

using testing::Contains;

constexpr auto NEW = CDB_RAM_READ_NEW_DATA, DELAYED = CDB_RAM_READ_DELAYED_NEW_DATA,
               ANY = CDB_RAM_READ_DONT_CARE;
// The enable is an index, not a level: 0 picks the signal en0.
constexpr RAM_PLAN::REGISTERS PLAIN = {.exist = true}, ENABLED = {.exist = true, .enable = 0},
                              CLEARED = {.exist = true, .clear = true};

// The report has one row per added register bit, so its length can be held against the sums below.
size_t count_pass_through_registers(RAM_DESIGN& d) {
    return d.report_rows(RDB_SYNTH_REGISTERS_ADDED_FOR_PASS_THROUGH_LOGIC).size();
}

TEST(RamPassThrough, KeepsTheFunctionWithFewRegisters) {
    // The sums count register bits. A default RAM has 4-bit words and 3 address bits, so a
    // comparison takes 1 bit for the write enable, 3 + 3 for the two addresses and 4 for the data,
    // 11 in all; where reader and writer share an address, 1 + 4 is enough. NEW data behind
    // address registers adds one bit per address bit of that port: 3 as a rule, 2 for the wide
    // port B of the last case.
    const struct {
        const char* what;
        RAM_PLAN plan;
        // A wide write of 8 bits has 2 address bits. The read's lowest address bit can pick 4 of
        // the 8 data bits before they are stored, which costs 1 + (2 + 2) + 4. If the read address
        // can stall, the pick has to wait until after the registers, so all bits are kept: 1 + (2
        // + 3) + 8.
        size_t registers;
        // Matters where blocks differ: the same plan costs 3 bits by default but 3 + 1 + 4 on
        // DEV_FAMILY_6, where logic has to supply a port's own new data.
        DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA;
    } CASES[] = {
        {"enable, two addresses, data", {.a = {.address = PLAIN}}, 1 + 6 + 4},
        {"one address needs no comparison", {.a = {.reads_at = 0, .address = PLAIN}}, 1 + 4},
        {"a stalled address does", {.a = {.reads_at = 0, .address = ENABLED}}, 1 + 6 + 4},
        {"the gate's own address registers", {.a = {.address = PLAIN, .address_in_gate = true}}, 1 + 6 + 4},
        {"pending writes", {.a = {.address = PLAIN}, .behavior = {{{NEW}}}}, 3 + 1 + 6 + 4},
        {"the block shows its own writes",
         {.a = {.reads_at = 0, .address = PLAIN}, .behavior = {{{NEW}}}},
         3},
        {"an old one does not",
         {.a = {.reads_at = 0, .address = PLAIN}, .behavior = {{{NEW}}}},
         3 + 1 + 4,
         DEV_FAMILY_6},
        {"read enable", {.a = {.output = ENABLED}, .behavior = {{{NEW}}}}, 1 + 6 + 4},
        {"a clear beats new data", {.a = {.output = CLEARED}, .behavior = {{{NEW}}}}, 1 + 6 + 4},
        {"one byte enable", {.width = 8, .a = {.byte_enables = 1, .address = PLAIN}}, 1 + 6 + 8 + 1},
        {"an idle address bit", {.a = {.address = PLAIN}, .idle_read_bits = 1}, 1 + 6 + 4},
        {"wide write, chosen first", {.a = {.write_wider = 1, .address = PLAIN}}, 1 + 4 + 4},
        {"wide write, stalled", {.a = {.write_wider = 1, .address = ENABLED}}, 1 + 5 + 8},
        {"wide read", {.a = {.read_wider = 2, .address = PLAIN}}, 1 + 4 + 4},
        {"two ports, two widths, byte enables",
         {.width = 8,
          .a = {.byte_enables = 1, .reads_at = 0, .address = PLAIN},
          .b = {.byte_enables = 2, .write_wider = 1, .read_wider = 1, .reads_at = 1, .address = PLAIN},
          .behavior = {{{DELAYED, DELAYED}, {DELAYED, NEW}}}},
         2 + (1 + 5 + 16 + 2) + (1 + 5 + 8 + 1)},
    };
    for (const auto& c : CASES) {
        SCOPED_TRACE(c.what);
        RAM_DESIGN d(c.family);
        d.cycles = 6000;  // two ports seldom meet in one byte
        c.plan.build(d);
        d.infer();
        EXPECT_EQ(d.message_ids(), (std::vector<unsigned>{PASS_THROUGH, INFERRED}));
        EXPECT_EQ(count_pass_through_registers(d), c.registers);
        EXPECT_EQ(d.difference(), "");
    }
}

// The comparison of random inputs begins only with the first read.
TEST(RamPassThrough, ShowsWordZeroBeforeTheFirstRead) {
    const RAM_PLAN::PORT narrow = {.reads_at = 0, .address = PLAIN};
    const RAM_PLAN::PORT wide = {.write_wider = 2, .read_wider = 2, .reads_at = 1, .address = PLAIN};
    const RAM_PLAN PLANS[] = {
        {.a = {.write_wider = 2, .address = PLAIN}},
        {.a = {.write_wider = 2, .address = ENABLED}},
        {.a = {.read_wider = 2, .address = PLAIN}},
        {.a = narrow, .b = wide, .behavior = {{{DELAYED, DELAYED}, {DELAYED, DELAYED}}}},
        // Shadow registers alone.
        {.a = {.read_wider = 2, .address = CLEARED}, .behavior = {{{ANY}}}},
        {.a = {.write_wider = 2, .address = CLEARED}, .behavior = {{{ANY}}}},
    };
    for (RAM_PLAN plan : PLANS) {
        for (const int file_wider : {0, 2}) {
            plan.contents_wider = file_wider;
            SCOPED_TRACE(plan.describe());
            RAM_DESIGN d;
            plan.build(d);
            d.infer();
            // With no instance the comparisons below would prove nothing about the conversion.
            ASSERT_EQ(d.instances().size(), 1u);
            GATE_SIMULATOR after(d.netlist());
            // No clock has run yet. Registers without a stated start value come up as 1, so added
            // logic that counts on an unstated 0 would show another value.
            after.power_up(/*unstated=*/SIM_1);  // the added logic leaves nothing to luck
            // Zeros alone could come from a cleared register as well as from word zero.
            EXPECT_THAT(after.get_output("q_a"), Contains('1'));
            EXPECT_EQ(after.get_output("q_a"), d.before->get_output("q_a"));
            EXPECT_EQ(after.get_output("q_b"), d.before->get_output("q_b"));
            EXPECT_EQ(d.difference(), "");
        }
    }
}

TEST(RamPassThrough, IsLeftOutWhenTheUserForbidsIt) {
    RAM_DESIGN d;
    d.facade()->get_global_options()->set_option(ACF_RAM_PASS_THROUGH_LOGIC, 0);
    RAM_PLAN{.a = {.address = PLAIN}}.build(d);
    d.infer();
    EXPECT_EQ(d.message_ids(), (std::vector<unsigned>{NO_PASS_THROUGH, INFERRED}));
    // The RAM is converted all the same, and here a difference is the expected result.
    EXPECT_THAT(find_difference(*d.before, d.netlist()), testing::HasSubstr("instead of"));
}

TEST(RamPassThrough, NoWarningWhenNothingWasBuilt) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.reads_at = 0, .address = PLAIN}, .behavior = {{{DELAYED}}}}.build(d);
    d.recognize();
    // Forces the flag although the block already returns what the plan asks for. The message has
    // to follow from logic that was added, not from the flag.
    d.candidate().m_pass_through_needed = true;
    d.convert();
    EXPECT_EQ(d.message_ids(), std::vector<unsigned>{INFERRED});
    EXPECT_EQ(d.difference(), "");
}

// Recognition takes no such LUTRAM today.
TEST(RamPassThrough, GivesALutramNewData) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.address = PLAIN}, .behavior = {{{NEW}}}}.build(d);
    d.recognize();
    OPT_RAM_CANDIDATE& ram = d.candidate();
    // Turns an ordinary candidate into a LUTRAM by hand. The flag sends it down the LUTRAM path,
    // and m_comp_signals1 takes over the control signals of the read address registers.
    ram.m_is_orvdpram = true;
    ram.m_comp_signals1 = ram.m_read_address_a_dff_signals;
    d.convert();
    EXPECT_EQ(d.message_ids(), (std::vector<unsigned>{LUTRAM_PASS_THROUGH, LUTRAM_INFERRED}));
    EXPECT_EQ(d.difference(), "");
}

TEST(RamClearEmulation, KeepsTheFunctionWithoutAClearPort) {
    // An asynchronous clear acts even while the enable holds the registers, so its replacement
    // must show during a stall as well.
    const RAM_PLAN::REGISTERS stalled = {.exist = true, .enable = 0, .clear = true};
    const RAM_PLAN PLANS[] = {
        {.a = {.output = CLEARED, .unused_bit = 1}},
        {.a = {.output = stalled}},
        {.a = {.address = stalled, .unused_bit = 1}},
        {.a = {.reads_at = 0, .address = CLEARED}, .behavior = {{{DELAYED}}}},
        {.width = 8, .a = {.byte_enables = 1, .address = CLEARED}},
        {.width = 16, .a = {.byte_enables = 2, .address = CLEARED}, .contents_wider = 0},
        {.a = {.read_wider = 1, .address = CLEARED}},
        {.a = {.address = CLEARED}, .is_register_bank = true},
        {.a = {.address = CLEARED}, .is_register_bank = true, .is_zeroed = true},
    };
    for (const RAM_PLAN& plan : PLANS) {
        SCOPED_TRACE(plan.describe());
        RAM_DESIGN d;
        plan.build(d);
        d.infer();
        // Finding clock0 shows that there is an instance; without one, the absence of aclr would
        // mean nothing.
        EXPECT_THAT(d.ports(),
                    testing::AllOf(testing::HasSubstr("clock0"), testing::Not(testing::HasSubstr("aclr"))));
        EXPECT_EQ(d.difference(), "");
    }
}

TEST(RamPassThrough, CopiesOfTheAddressWaitForStallAndReadEnable) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.address = {.exist = true, .enable = 0}}}.build(d);
    // The candidate's fields take input pins, not signals, so each input gets a gate whose pin 0
    // can be handed over.
    const GATE_SIGNAL stall = d.and_gate({d.input("moves")}), reads = d.and_gate({d.input("reads")});
    d.recognize();
    // The address registers lose their own enable, which leaves stall and read enable to hold the
    // copies.
    d.candidate().m_read_address_a_dff_signals.clock_enable_iterm = nullptr;
    d.candidate().m_port_b_address_stall_iterm = stall.gate()->get_iterm(0);
    d.candidate().m_read_enable_b_iterm = reads.gate()->get_iterm(0);
    d.convert();

    int copies = 0;
    for (CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (node->get_sgate_type() != CDB_SGATE_DFF_ENUM) continue;
        const auto get_driver = [](CDB_SGATE_NODE* gate, int input) {
            return gate->get_iterm(input)->get_source()->get_my_node();
        };
        // Copies are known by their data input, which a read address bit drives.
        if (!std::string_view(get_driver(node, CDB_SGATE_DFF::DATA)->get_name()).starts_with("ra_a"))
            continue;
        CDB_SGATE_NODE* enable = get_driver(node, CDB_SGATE_DFF::ENABLE);
        ASSERT_EQ(enable->get_sgate_type(), CDB_SGATE_COMB_ENUM);
        EXPECT_STREQ(get_driver(enable, 0)->get_name(), "reads");
        EXPECT_STREQ(get_driver(enable, 1)->get_name(), "moves");
        ++copies;
    }
    // One copy for each of the 3 address bits; the count also fails if the loop matched nothing.
    EXPECT_EQ(copies, 3);
}

}  // namespace
