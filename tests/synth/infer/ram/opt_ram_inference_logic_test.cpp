/*
 * Checks that RAM gates can be turned into registers and gates that behave the same, and which
 * messages appear when they cannot. Most tests build a design from a RAM_PLAN and pass it to
 * rebuild(), which simulates the design as it was against the design after conversion. The others
 * look at messages, counters and the number of registers left. The last tests cover the limits on
 * registers, which apply to the sum over all gates and not to one gate at a time.
 */
#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/synth/mif.h"
#include "host/synth/sutil_device.h"
#include "tests/synth/infer/ram/ram_outcome.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Of the two about registers, MANY_REGISTERS lets the conversion go on, while TOO_MANY_REGISTERS
// stops it.
constexpr unsigned NO_LATCH_CONTENTS = 276000, NO_SUCH_PORTS = 276001, MANY_REGISTERS = 276002,
                   TOO_MANY_REGISTERS = 276003;

// Gives an empty string if the gates became logic that works as before, and otherwise a text that
// tells which step failed.
std::string rebuild(RAM_DESIGN& d) {
    // Has to be made first, because the conversion changes the netlist that it is built from.
    GATE_SIMULATOR before(d.netlist());
    if (!convert_to_logic(d)) return "refused";
    if (count_gates(d, CDB_SGATE_SYNCHRONOUS_RAM_ENUM) > 0) return "a gate is left";
    return find_difference(before, d.netlist(), 800);
}

class RandomRamAsLogic : public testing::TestWithParam<unsigned> {};

TEST_P(RandomRamAsLogic, WorksAsBefore) {
    // Each parameter covers its own range of seeds: 2 runs seeds 80 to 119, and the parameters 0
    // to 5 together run 0 to 239.
    constexpr unsigned SEEDS = 40;
    for (unsigned seed = GetParam() * SEEDS; seed < (GetParam() + 1) * SEEDS; ++seed) {
        const RAM_PLAN plan = RAM_PLAN::random(seed);
        if (plan.is_register_bank) continue;
        RAM_DESIGN d;
        CDB_SGATE_RAM* gate = plan.build(d);
        if (seed % 4 == 0) {
            gate->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
            // The AND is one for a single pattern out of 16, so written contents can survive for a
            // while between two clears.
            d.and_gate(d.inputs("wipe", 4)).connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_CLEAR, 0));
        }
        // A second clock matters only if both ports write; a port that only reads does not cause a
        // refusal.
        const bool has_two_write_clocks =
            plan.a.writes && plan.b.writes && plan.b.write_clock != plan.a.write_clock;
        EXPECT_EQ(rebuild(d), has_two_write_clocks ? "refused" : "") << seed << ": " << plan.describe();
    }
}
INSTANTIATE_TEST_SUITE_P(, RandomRamAsLogic, testing::Range(0u, 6u));

TEST(RamAsLogic, LetsPortBWinAndHonoursASingleByteEnable) {
    RAM_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk");
    auto port = [&](const std::string& p) {
        return GATE_RAM_PORT{
            d.inputs("w" + p, 1), d.inputs("d" + p, 2), d.input("we" + p), clock, d.inputs("r" + p, 1), 2,
            d.inputs("be" + p, 1)};
    };
    // One address bit means two words, so both ports will often write the same word and the order
    // of the writes shows.
    CDB_SGATE_RAM* gate = d.ram("mem", port("a"), port("b"));
    d.outputs("q", GATE_DESIGN::read_data(gate, CDB_RAM_PORT_B));
    EXPECT_EQ(rebuild(d), "");
}

TEST(RamAsLogic, SpreadsByteEnablesOverAWordThatTheyDoNotDivide) {
    RAM_DESIGN d;
    RAM_PLAN{.width = 7, .a = {.byte_enables = 3}}.build(d);
    EXPECT_EQ(rebuild(d), "");
}

TEST(RamAsLogic, KeepsBytesAndWidthsThatBlocksMayNotHave) {
    // These settings limit what may become a block. Conversion to logic has to ignore them, even
    // for a port B with byte enables and words of twice the width.
    cfg_set_value("kis_infer_mixed_width_and_byte_enabled_rams", "off");
    cfg_set_value("kis_infer_true_dual_port_rams", "off");
    RAM_DESIGN d;
    RAM_PLAN{.b = {.byte_enables = 2, .write_wider = 1, .read_wider = 1}}.build(d);
    EXPECT_EQ(rebuild(d), "");
}

TEST(RamAsLogic, HasNoRegistersForWordsThatDoNotExist) {
    for (int words : {5, 4}) {
        RAM_DESIGN d;
        CDB_SGATE_RAM* gate = RAM_PLAN{.contents_wider = 0}.build(d);
        gate->set_actual_read_depth(words);
        gate->set_actual_write_depth(words);
        EXPECT_EQ(rebuild(d), "");
        // Only existing words cost registers: 5 words of 4 bits take 20 and 4 words take 16,
        // although the address could reach eight. The plan has no read registers that would add to
        // the count.
        EXPECT_EQ(count_gates(d, CDB_SGATE_DFF_ENUM), words * 4);
    }
}

TEST(RamAsLogic, TracesWhereTheBitsOfMixedWidthsLie) {
    cfg_set_value("msg_debug_level", "2");
    RAM_DESIGN d;
    CDB_SGATE_RAM* gate = RAM_PLAN{.a = {.read_wider = 1}, .contents_wider = 1}.build(d);
    // Three read words of 8 bits and six written words of 4 bits cover the same 24 bits, so the
    // last written words, 6 and 7, do not exist.
    gate->set_actual_read_depth(3);
    gate->set_actual_write_depth(6);
    EXPECT_EQ(rebuild(d), "");
    EXPECT_THAT(
        d.posted.take_texts(),
        testing::IsSupersetOf({"index = 25 from bit_index = 3 and data_index = 2",
                               "bit_index = 7 while actual write depth 6 and corr_bit_index 3",
                               "r data width = 8  w data width = 4  r data depth = 4  w data depth = 8"}));
}

// Reading a word, changing it and writing it back must not close a loop of gates.
TEST(RamAsLogic, MayWriteWhatItReads) {
    RAM_DESIGN d;
    // None of the behaviors is NEW. Showing new data would make the read depend on the write data,
    // which here depends on the read.
    const RAM_PLAN plan = {
        .a = {.reads_at = 0}, .b = {.reads_at = 1}, .behavior = {{{FREE, FREE}, {OLD, OLD}}}};
    CDB_SGATE_RAM* gate = plan.build(d);
    (!GATE_DESIGN::read_data(gate)[0]).connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_DATA, 0));
    GATE_DESIGN::read_data(gate, CDB_RAM_PORT_B)[1].connect(gate->get_iterm_by_type(DB_PORT_A_WRITE_DATA, 1));
    EXPECT_EQ(rebuild(d), "");
    EXPECT_FALSE(GATE_CIRCUIT(d.netlist()).has_loops);
}

TEST(RamAsLogic, NamesAFileThatIsMissingOrDoesNotFit) {
    for (bool exists : {false, true}) {
        RAM_DESIGN d;
        CDB_SGATE_RAM* gate = RAM_PLAN{.a = {.read_wider = 1}, .contents_wider = 2}.build(d);
        if (!exists) gate->set_mif_filename("nowhere.mif");
        EXPECT_TRUE(convert_to_logic(d));
        // An ASSERT, because the next line uses the message that was found without testing it for
        // null.
        ASSERT_THAT(d.message_ids(), ElementsAre(BAD_FILE));
        EXPECT_THAT(d.find_message(BAD_FILE)->text, HasSubstr(gate->get_mif_filename()));
        // A bad file does not stop the conversion: all 8 words of 4 bits still become registers.
        EXPECT_EQ(count_gates(d, CDB_SGATE_DFF_ENUM), 32);
    }
}

TEST(RamAsLogic, ReportsEachGateThatCannotBeBuiltAndBuildsTheOthers) {
    RAM_DESIGN d;
    CDB_SGATE_RAM* latches = d.asynchronous_ram(
        "latches", {d.inputs("wa", 1), d.inputs("d", 1), d.input("we"), {}, d.inputs("ra", 1), 1});
    d.outputs("q", GATE_DESIGN::read_data(latches));
    d.set_contents(latches, [](unsigned, unsigned) { return true; });
    RAM_PLAN{.b = {.write_clock = 1}}.build(d, "clocks");
    RAM_PLAN{.a = {.read_wider = 1}, .b = {}}.build(d, "widths");
    RAM_PLAN{.b = {}, .behavior = behaving(NEW, OLD)}.build(d, "behaviors");
    RAM_PLAN().build(d, "good");

    EXPECT_FALSE(convert_to_logic(d));
    // The order is not that of building: the RAM made of latches was built first but is reported
    // last.
    EXPECT_THAT(d.message_ids(), ElementsAre(NO_SUCH_PORTS, NO_SUCH_PORTS, NO_SUCH_PORTS, NO_LATCH_CONTENTS));
    EXPECT_EQ(d.posted.entries().back().text, "Cannot synthesize initialized RAM logic \"latches\"");
    EXPECT_EQ(d.inferencer.get_vrfx_ram_blocks_converted(), 1);
    // "clocks", "widths" and "behaviors" stay in the netlist as they were; only "good" was
    // converted.
    EXPECT_EQ(count_gates(d, CDB_SGATE_SYNCHRONOUS_RAM_ENUM), 3);
}

TEST(RegisterLimit, CountsAllGatesBeforeAnyIsBuilt) {
    constexpr int NONE = -1, UNKNOWN = 0;
    // A gate with n address bits needs 2 to the power n registers. The first rows need 16 + 8 =
    // 24, which passes a user limit of 24 but not 23. On a device with 16 registers 24 still pass,
    // while one more, from the gate without address bits, is too many.
    const struct {
        std::vector<int> address_bits;  // of gates that are one bit wide
        int user_limit, device_registers;
        bool skips_device;
        std::vector<unsigned> messages;
    } CASES[] = {{{4, 3}, 24, UNKNOWN, false, {}},
                 {{4, 3}, 23, UNKNOWN, true, {TOO_MANY_REGISTERS}},
                 {{4, 3}, NONE, 16, false, {}},
                 {{4, 3, 0}, NONE, 16, false, {TOO_MANY_REGISTERS}},
                 {{4, 3, 0}, NONE, 16, true, {}},
                 {{15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0}, NONE, UNKNOWN, false, {}},
                 {{15, 15}, NONE, UNKNOWN, false, {MANY_REGISTERS}},
                 {{30, 30, 30, 30}, NONE, UNKNOWN, true, {TOO_MANY_REGISTERS}}};
    // The sixteen gates of 15 down to 0 bits add up to 65535 and give no message; two of 15 bits
    // make 65536 and do. Four of 30 bits make 2 to the power 32, a sum that would wrap to zero in
    // 32 bits.
    for (const auto& c : CASES) {
        const std::string device = "D" + std::to_string(&c - CASES);
        SUTIL_DEVICE::add_device(DEV_FAMILY_TESKA, device,
                                 {{DEV_MEDIUM_RAM_BLOCK, 1}, {DEV_FF, c.device_registers}});
        GATE_DESIGN d(DEV_FAMILY_TESKA, device);
        d.hierarchy()->get_instance_name()->set_option(ACF_MAX_REGISTERS_FROM_RAM, c.user_limit);
        for (int bits : c.address_bits) {
            const std::string name = "m" + std::to_string(d.gate_count());
            d.outputs(name + "_q",
                      GATE_DESIGN::read_data(
                          d.ram(name, {.read_address = d.inputs(name + "_a", bits), .read_width = 1})));
        }
        POSTED_MESSAGES posted;
        OPT_RAM_INFERENCE inferencer;
        const bool is_built =
            inferencer.convert_ram_nodes(d.elaborate_info(), d.netlist(), d.facade(), d.hierarchy(),
                                         rtl_get_family_info(DEV_FAMILY_TESKA), c.skips_device);
        std::vector<unsigned> ids;
        for (const MSG_SINK::ENTRY& entry : posted.entries()) ids.push_back(entry.id);
        EXPECT_EQ(ids, c.messages) << device;
        EXPECT_EQ(is_built, ids != std::vector{TOO_MANY_REGISTERS}) << device;
        // All or nothing: once the sum is too large, not even the small gates are converted.
        EXPECT_EQ(inferencer.get_vrfx_ram_blocks_converted(), is_built ? std::ssize(c.address_bits) : 0)
            << device;
    }
}

TEST(RegisterLimit, CanBeSwitchedOff) {
    cfg_set_value("opt_skip_device_size_tests", "on");
    RAM_DESIGN d;
    // A limit of zero would forbid any register, so the conversion passes only because the setting
    // turns the user's limit off too.
    d.hierarchy()->get_instance_name()->set_option(ACF_MAX_REGISTERS_FROM_RAM, 0);
    RAM_PLAN().build(d);
    EXPECT_TRUE(convert_to_logic(d, /*skip_device_limit=*/false));
    EXPECT_THAT(d.message_ids(), ElementsAre());
}

}  // namespace
