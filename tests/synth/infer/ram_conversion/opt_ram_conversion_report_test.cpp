/*
 * Checks what RAM conversion tells the user: messages with their order, text and source position,
 * rows in report tables, hints for verification, and black box assignments. Each test builds a
 * small RAM from a plan, runs inference, and reads these back from the design. Where a test must
 * interfere between recognition and conversion, it calls the two steps itself instead of the
 * combined one. Some switches are global to the process, such as formal verification and parallel
 * synthesis, so they are set before the run that should see them.
 */
#include <gmock/gmock.h>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/synth/fv_hints.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

using testing::HasSubstr;
using IDS = std::vector<unsigned>;
using ROWS = std::vector<std::vector<std::string>>;

constexpr auto DELAYED = CDB_RAM_READ_DELAYED_NEW_DATA, ANY = CDB_RAM_READ_DONT_CARE;
constexpr RAM_PLAN::REGISTERS PLAIN = {.exist = true};
constexpr int MRAM = CDB_RAM_BLOCK_MRAM;

TEST(RamConversionReport, WarnsOfWhatChanges) {
    // Each row gives a plan, the exact message ids in the order they are issued, and a family
    // where it is not the default. Neighboring rows often differ in one property, which shows what
    // triggers the extra warning: without initial contents, for example, the first plan yields
    // only the inferred message.
    const struct {
        RAM_PLAN plan;
        IDS ids;
        DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA;
    } CASES[] = {
        {{.a = {.reads_at = 0, .address = PLAIN}, .behavior = {{{DELAYED}}}, .contents_wider = 0},
         {SINGLE_PORT_POWER_UP, INFERRED}},
        {{.a = {.reads_at = 0, .address = PLAIN}, .behavior = {{{DELAYED}}}}, {INFERRED}},
        {{.a = {.output = {.exist = true, .clock = 1}}, .behavior = {{{ANY}}}}, {INFERRED}},
        {{.a = {.output = {.exist = true, .clock = 1}}, .block_type = CDB_RAM_BLOCK_LUTRAM},
         {LUTRAM_DUAL_CLOCK, LUTRAM_INFERRED}},
        // An M-RAM loses old data that the other port shows, unless pass-through logic replaces it.
        {{.a = {.output = PLAIN}, .block_type = MRAM}, {MRAM_POWER_UP, CHANGED, INFERRED}, DEV_FAMILY_6},
        {{.a = {.reads_at = 0, .output = PLAIN}, .b = {.reads_at = 1, .output = PLAIN}, .block_type = MRAM},
         {MRAM_POWER_UP, CHANGED, INFERRED},
         DEV_FAMILY_6},
        {{.a = {.reads_at = 0, .output = PLAIN}, .block_type = MRAM},
         {MRAM_POWER_UP, INFERRED},
         DEV_FAMILY_6},
        {{.a = {.output = PLAIN}, .behavior = {{{ANY}}}, .block_type = MRAM},
         {MRAM_POWER_UP, INFERRED},
         DEV_FAMILY_6},
        {{.a = {.address = PLAIN}, .block_type = MRAM},
         {PASS_THROUGH, MRAM_POWER_UP, INFERRED},
         DEV_FAMILY_6},
        {{.a = {.output = {.exist = true, .clock = 1}}, .block_type = MRAM},
         {DUAL_CLOCK, MRAM_POWER_UP, INFERRED},
         DEV_FAMILY_6},
        {{.a = {.writes = false, .address = PLAIN},
          .b = {.writes = false, .address = PLAIN},
          .contents_wider = 0},
         {ROM_CHANGED, INFERRED}},
    };
    for (const auto& c : CASES) {
        RAM_DESIGN d(c.family);
        c.plan.build(d);
        d.infer();
        EXPECT_EQ(d.message_ids(), c.ids) << c.plan.describe();
    }
}

TEST(RamConversionReport, AGateWithoutInstanceNameIsNamedBelowItsBlock) {
    RAM_DESIGN d;
    CDB_SGATE_NODE* gate = RAM_PLAN{.a = {.address = PLAIN}}.build(d);
    // Forces the report to fall back on the name of the gate itself.
    gate->set_instance_name(nullptr);
    d.recognize();
    // Set between the two steps, because conversion reads it from the candidate and this plan
    // alone would not lead to the warning.
    d.candidate().m_changed_functionality = RTL_RAM_CHANGED_READ_DURING_WRITE;
    d.convert();
    ASSERT_EQ(d.message_ids(), (IDS{PASS_THROUGH, CHANGED, INFERRED}));
    // The leading bar stands for the top level, as the gate has no hierarchy above it.
    EXPECT_THAT(d.find_message(CHANGED)->text, HasSubstr("\"|mem~ram\""));
    EXPECT_EQ(d.report_rows(RDB_SYNTH_REGISTERS_ADDED_FOR_PASS_THROUGH_LOGIC).at(0),
              (ROWS::value_type{"mem_ram_bypass", "mem~ram"}));
}

TEST(RamConversionReport, MessagesPointAtTheSource) {
    RAM_DESIGN d;
    // The position is attached to the instance name, so it must be there before inference issues
    // its messages.
    RAM_PLAN{.a = {.address = PLAIN}}.build(d)->get_instance_name()->set_location(
        new MSG_TEXT_LOCATION_SCHEMA("ram.v", 12));
    d.infer();
    for (unsigned id : {PASS_THROUGH, INFERRED}) {
        ASSERT_TRUE(d.find_message(id));
        EXPECT_EQ(d.find_message(id)->file, "ram.v");
        EXPECT_EQ(d.find_message(id)->line, 12);
    }
}

// Each family has its own answer, also within one process.
TEST(RamConversionReport, WarnsWhenAddressRegistersLoseTheirPowerUpValue) {
    // The first family comes back at the end, so an answer remembered from an earlier family would
    // be caught.
    for (DEV_FAMILY_ENUM family : {DEV_FAMILY_TESKA, DEV_FAMILY_6, DEV_FAMILY_TESKA}) {
        RAM_DESIGN d(family);
        CDB_SGATE_RAM* gate = RAM_PLAN{.a = {.address = PLAIN}, .behavior = {{{ANY}}}}.build(d);
        // Finds the register through the gate, as the source of read address bit 1, which is the
        // bit that the warning has to name.
        CDB_SGATE_NODE* reg = gate->get_iterm_by_type(DB_PORT_A_READ_ADDRESS, 1)->get_source()->get_my_node();
        // Known without the value flag means a power-up of 0, which the message shows as GND.
        static_cast<CDB_SGATE_DFF*>(reg)->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);
        d.infer();
        const MSG_SINK::ENTRY* warning = d.find_message(ADDRESS_POWER_UP);
        // An assertion, so that the text below is examined only when the warning matches the
        // family.
        ASSERT_EQ(warning != nullptr, family == DEV_FAMILY_6);
        if (!warning) continue;
        EXPECT_THAT(warning->text,
                    testing::AllOf(HasSubstr("address_a[1]"), HasSubstr("mem"), HasSubstr("GND")));
    }
}

TEST(RamConversionReport, NamesListsAndHintsPassThroughRegisters) {
    using HINT = SYNTH::SUTIL::RAM_BYPASS_FF_HINT;
    // There is one manager for the process, so its hints outlive each design and are still there
    // after the loop.
    const auto manager = SYNTH::SUTIL::RAM_BYPASS_FF_HINT_MANAGER::get_instance();
    manager->set_enabled(true);
    // The parallel round comes first, while the manager has no hints yet. It must add neither rows
    // nor hints; the second round then adds exactly one, and leaves the parallel switch off.
    for (const bool in_parallel : {true, false}) {
        set_synthesis_running_in_parallel(in_parallel);
        RAM_DESIGN d;
        // One data bit keeps the list short: one register for the enable and one for the write
        // data.
        RAM_PLAN{.width = 1, .a = {.reads_at = 0, .address = PLAIN}}.build(d, "u1|mem");
        d.infer();
        const ROWS rows = {{"u1|mem_ram_bypass", "u1|mem~ram"}, {"u1|mem_ram_bypass_1", "u1|mem~ram"}};
        EXPECT_EQ(d.report_rows(RDB_SYNTH_REGISTERS_ADDED_FOR_PASS_THROUGH_LOGIC),
                  in_parallel ? ROWS() : rows);
        ASSERT_EQ(manager->get_hints().size(), in_parallel ? 0u : 1u);
    }
    EXPECT_EQ(manager->get_hints()[0]->get_ram(), "u1|mem~ram");
    // The role of each register has to be right, not only its name, since the two differ only by a
    // suffix.
    EXPECT_THAT(manager->get_hints()[0]->get_registers(),
                testing::ElementsAre(std::pair("u1|mem_ram_bypass", HINT::ENABLE),
                                     std::pair("u1|mem_ram_bypass_1", HINT::WRITE_DATA)));
}

TEST(RamConversionReport, CompletesTheHintOfARegisterBank) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.output = PLAIN}, .is_register_bank = true}.build(d);
    d.recognize();
    // Fetched before the conversion, which then fills in this same object.
    const auto hint =
        SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER::get_instance()->get_hint(d.candidate().get_name_node(), false);
    d.convert();
    ASSERT_TRUE(hint && hint->is_valid());
    // The hint has to name the instance that was really created.
    EXPECT_EQ(hint->get_ram_name(), d.instances().at(0)->get_instance_name());
}

TEST(RamConversionReport, FormalVerificationMakesTheEntityABlackBox) {
    CDB_SGATE_NETLIST::set_formal_verification(true);
    RAM_DESIGN d;
    HDB_INSTANCE_NAME* entity = d.facade()->get_namespace()->get_name("u1");
    // Only u1 gets a source position. The u2 entity has none, so its row in the black box report
    // holds just the name.
    entity->set_location(new MSG_TEXT_LOCATION_SCHEMA("top.v", 7));
    RAM_PLAN{.a = {.output = PLAIN}}.build(d, "u1|mem");
    RAM_PLAN{.a = {.output = PLAIN}, .block_type = CDB_RAM_BLOCK_LUTRAM}.build(d, "u2|mem");
    // This RAM lies at the top level, which cannot become a black box, so it gets a warning
    // instead.
    RAM_PLAN{.a = {.output = PLAIN}}.build(d);
    d.infer(/*with_vector=*/false);

    // All messages about verification come before those about the inferred instances, and each
    // group follows the order in which the RAMs were built.
    EXPECT_EQ(d.message_ids(), (IDS{VERIFICATION, LUTRAM_VERIFICATION, TOP_IS_NO_BLACK_BOX, INFERRED,
                                    LUTRAM_INFERRED, INFERRED}));
    EXPECT_EQ(d.find_message(VERIFICATION)->line, 7);
    // All three RAMs get a suggested replacement, also the one at the top level, while only the
    // two entities below it are listed as black boxes.
    EXPECT_EQ(d.report_rows(RDB_SYNTH_FV_SUGGESTED_RAM_INST),
              (ROWS{{"u1|mem~ram", "ORVSYNCRAM"}, {"u2|mem~ram", "ORVDPRAM"}, {"mem~ram", "ORVSYNCRAM"}}));
    EXPECT_EQ(d.report_rows(RDB_SYNTH_FV_AUTO_BLACKBOX), (ROWS{{"u1", "top.v", "7"}, {"u2"}}));
    // One assignment per entity, none for the top level; the first has to point at the same name
    // object as above.
    ASSERT_EQ(d.facade()->get_assignments().size(), 2u);
    EXPECT_EQ(d.facade()->get_assignments()[0]->get_info().target, entity);
    EXPECT_EQ(d.facade()->get_assignments()[0]->get_info().value, "BLACKBOX");
}

}  // namespace
