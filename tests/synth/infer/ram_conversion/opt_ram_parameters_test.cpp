/*
 * Builds small RAM designs, infers RAM instances from them and compares the parameters, port
 * connections and messages with fixed text. A RAM_PLAN states how a RAM differs from the defaults,
 * build() puts it into a RAM_DESIGN, and infer() recognizes and converts it. Tests that must
 * change something in between call recognize() and convert() themselves. The full strings also fix
 * the order of parameters and ports, so a new or moved parameter breaks them even where the
 * circuit stays right.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "host/common/cfg.h"
#include "host/common/fio.h"
#include "tests/synth/infer/support/ram_design.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// A behavior table has one row per reading port and one column per writing port: {{NEW, ANY},
// {ANY, NEW}} gives each port its own new data and promises nothing about the other port's writes.
constexpr auto OLD = CDB_RAM_READ_OLD_DATA, NEW = CDB_RAM_READ_NEW_DATA,
               DELAYED = CDB_RAM_READ_DELAYED_NEW_DATA, ANY = CDB_RAM_READ_DONT_CARE;
constexpr RAM_PLAN::REGISTERS PLAIN = {.exist = true};

TEST(RamParameters, SimpleDualPortOnTwoClocks) {
    RAM_DESIGN d;
    // The output register on clock 1 turns into the block's read address register:
    // ADDRESS_REG_B=CLOCK1 with unregistered output data, and its enable en0 goes to clocken1. Two
    // byte enables over 16 bits give BYTE_SIZE=8; 3 address bits give 8 words.
    RAM_PLAN{.width = 16, .a = {.byte_enables = 2, .output = {.exist = true, .clock = 1, .enable = 0}}}
        .build(d)
        ->set_maximum_depth(4);
    d.infer();
    EXPECT_EQ(
        d.parameters(),
        "OPERATION_MODE=DUAL_PORT WIDTH_A=16 WIDTHAD_A=3 NUMWORDS_A=8 MAXIMUM_DEPTH=4 WIDTH_B=16 WIDTHAD_B=3 "
        "NUMWORDS_B=8 WIDTH_BYTEENA_A=2 BYTE_SIZE=8 ADDRESS_ACLR_A=NONE OUTDATA_REG_B=UNREGISTERED "
        "ADDRESS_ACLR_B=NONE OUTDATA_ACLR_B=NONE ADDRESS_REG_B=CLOCK1 INDATA_ACLR_A=NONE "
        "WRCONTROL_ACLR_A=NONE");
    EXPECT_EQ(d.ports(),
              "wren_a=we_a data_a=d_a[0] byteena_a=be_a[0] address_a=wa_a[0] clock0=clk0 address_b=ra_a[0] "
              "clock1=clk1 clocken1=en0");
    EXPECT_EQ(d.instances()[0]->get_component_type(), CDB_SGATE_COMPONENT_ORVSYNCRAM_2);
    EXPECT_EQ(d.message_ids(), (std::vector<unsigned>{DUAL_CLOCK, INFERRED}));
    // One sub-message for each parameter: the string above lists 17.
    EXPECT_EQ(d.find_message(INFERRED)->sub_messages.size(), 17u);
}

TEST(RamParameters, SinglePortOfAnOldFamily) {
    RAM_DESIGN d(DEV_FAMILY_6);
    // reads_at = 0 lets the port read at its own write address, so address_a alone is connected
    // and the mode is SINGLE_PORT.
    RAM_PLAN{.a = {.reads_at = 0, .output = PLAIN}, .block_type = CDB_RAM_BLOCK_M4K}.build(d);
    d.infer();
    EXPECT_EQ(d.parameters(),
              "OPERATION_MODE=SINGLE_PORT WIDTH_A=4 WIDTHAD_A=3 NUMWORDS_A=8 "
              "READ_DURING_WRITE_MODE_PORT_A=OLD_DATA "
              "OUTDATA_REG_A=UNREGISTERED ADDRESS_ACLR_A=NONE OUTDATA_ACLR_A=NONE INDATA_ACLR_A=NONE "
              "WRCONTROL_ACLR_A=NONE RAM_BLOCK_TYPE=M4K");
    EXPECT_EQ(d.ports(), "wren_a=we_a data_a=d_a[0] address_a=wa_a[0] clock0=clk0");
    EXPECT_EQ(d.instances()[0]->get_component_type(), CDB_SGATE_COMPONENT_ORVSYNCRAM);
}

TEST(RamParameters, TrueDualPortOfTwoWidths) {
    RAM_DESIGN d;
    // One step wider doubles port B's word to 8 bits and takes away an address bit: 4 words of 8
    // bits cover the same 32 bits as 8 words of 4.
    RAM_PLAN{.a = {.reads_at = 0, .output = PLAIN},
             .b = {.write_wider = 1, .read_wider = 1, .reads_at = 1, .output = PLAIN},
             .behavior = {{{NEW, ANY}, {ANY, NEW}}}}
        .build(d);
    d.infer();
    EXPECT_EQ(
        d.parameters(),
        "OPERATION_MODE=BIDIR_DUAL_PORT WIDTH_A=4 WIDTH_B=8 WIDTHAD_A=3 WIDTHAD_B=2 NUMWORDS_A=8 "
        "NUMWORDS_B=4 "
        "OUTDATA_REG_A=UNREGISTERED OUTDATA_REG_B=UNREGISTERED ADDRESS_REG_B=CLOCK0 INDATA_REG_B=CLOCK0 "
        "WRCONTROL_WRADDRESS_REG_B=CLOCK0 INDATA_ACLR_A=NONE WRCONTROL_ACLR_A=NONE ADDRESS_ACLR_A=NONE "
        "ADDRESS_ACLR_B=NONE OUTDATA_ACLR_B=NONE");
}

TEST(RamParameters, PortBHasTheWordsThatExistAndThatItReaches) {
    // Port B gets the smaller of the words it can address and the words that exist. The memory
    // holds 6 words of 4 bits, 24 bits in all. With 2 address bits and 4-bit words B reaches 4 of
    // the 6; with 8-bit words only 24 / 8 = 3 exist, though it could address 4. The last case
    // wants the same 3 where B's reach, 2^32 words, does not fit in 32 bits.
    const struct {
        int address_bits_a, address_bits_b, width_b;
        const char* expected;
    } CASES[] = {{3, 2, 4, "WIDTHAD_B=2 NUMWORDS_A=6 NUMWORDS_B=4 "},
                 {3, 2, 8, "WIDTHAD_B=2 NUMWORDS_A=6 NUMWORDS_B=3 "},
                 {33, 32, 8, "WIDTHAD_B=32 NUMWORDS_A=6 NUMWORDS_B=3 "}};
    for (const auto& c : CASES) {
        RAM_DESIGN d;
        const GATE_SIGNAL clock = d.input("clk");
        const GATE_BUS a = d.inputs("a", c.address_bits_a), b = d.inputs("b", c.address_bits_b);
        CDB_SGATE_RAM* gate = d.ram("mem", {a, d.inputs("da", 4), d.input("wa"), clock, a, 4},
                                    {b, d.inputs("db", c.width_b), d.input("wb"), clock, b, c.width_b});
        gate->set_actual_read_depth(6);
        gate->set_actual_write_depth(6);
        for (const auto port : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
            // No value is promised when a read meets a write, so the cases differ in widths and
            // depths alone.
            for (const auto writer : {CDB_RAM_PORT_A, CDB_RAM_PORT_B})
                gate->set_read_during_write(port, writer, ANY);
            d.outputs("y" + std::to_string(port),
                      d.regs("q" + std::to_string(port), d.read_data(gate, port), {clock}));
        }
        d.infer();
        EXPECT_THAT(d.parameters(), HasSubstr(c.expected));
    }
}

TEST(RamParameters, ATrueDualPortIsNoLutram) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.reads_at = 0, .output = PLAIN},
             .b = {.reads_at = 1, .output = PLAIN},
             .behavior = {{{NEW, ANY}, {ANY, NEW}}},
             .block_type = CDB_RAM_BLOCK_LUTRAM}
        .build(d);
    d.infer();
    // A request for LUTRAM that cannot be met does not stop the conversion: the type falls back to
    // AUTO, with a message ahead of the usual one.
    EXPECT_THAT(d.parameters(), EndsWith("RAM_BLOCK_TYPE=AUTO"));
    EXPECT_EQ(d.message_ids(), (std::vector<unsigned>{TRUE_DUAL_PORT_LUTRAM, INFERRED}));
}

TEST(RamParameters, Lutram) {
    RAM_DESIGN d;
    RAM_PLAN{.a = {.output = {.exist = true, .enable = 1, .clear = true}}, .block_type = CDB_RAM_BLOCK_LUTRAM}
        .build(d);
    d.infer();
    // Unlike a block, the LUTRAM keeps the register on its output: OUTDATA_REG=OUTCLOCK with an
    // unregistered read address. So the enable goes to outclocken, and the clear reaches aclr with
    // only OUTDATA_ACLR turned ON.
    EXPECT_EQ(d.parameters(),
              "WIDTH=4 WIDTHAD=3 NUMWORDS=8 WRADDRESS_REG=INCLOCK WRADDRESS_ACLR=OFF WRCONTROL_REG=INCLOCK "
              "WRCONTROL_ACLR=OFF RDADDRESS_REG=UNREGISTERED RDADDRESS_ACLR=OFF RDCONTROL_REG=UNREGISTERED "
              "RDCONTROL_ACLR=OFF INDATA_REG=INCLOCK INDATA_ACLR=OFF OUTDATA_REG=OUTCLOCK OUTDATA_ACLR=ON "
              "LPM_FILE=UNUSED RAM_BLOCK_TYPE=LUTRAM");
    EXPECT_EQ(d.ports(),
              "data=d_a[0] rdaddress=ra_a[0] wraddress=wa_a[0] wren=we_a inclock=clk0 outclock=clk0 "
              "outclocken=en1 aclr=clear");
    EXPECT_EQ(d.message_ids(), std::vector<unsigned>{LUTRAM_INFERRED});
    EXPECT_EQ(d.difference(), "");
}

TEST(RamParameters, FollowFromTheDesign) {
    // An enable of the output registers becomes the read enable rden_b. An enable of the address
    // registers becomes addressstall_b, inverted, because registers move when their enable is high
    // and a stall holds them when it is high. The layout of the initial file follows the wider
    // port, port_b for a wider read and port_a for a wider write, though contents_wider is 0 in
    // both.
    const struct {
        RAM_PLAN plan;
        const char* expected;  // among the parameters or ports
        DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA;
    } CASES[] = {
        {{.a = {.output = PLAIN}}, "MIXED_PORTS=OLD_DATA"},
        {{.width = 16, .a = {.byte_enables = 2, .output = PLAIN}, .behavior = {{{NEW}}}},
         "MIXED_PORTS=OLD_DATA"},  // of the bytes that are not written
        {{.a = {.output = {.exist = true, .enable = 0}}},
         "OLD_DATA RDCONTROL_REG_B=CLOCK0 wren_a=we_a data_a=d_a[0] rden_b=en0"},
        {{.width = 16, .a = {.byte_enables = 2, .output = {.exist = true, .enable = 0, .clear = true}}},
         "rden_b=en0 byteena_a=be_a[0]"},
        {{.a = {.read_wider = 1, .output = {.exist = true, .enable = 0}}}, "rden_b=en0"},
        {{.a = {.address = {.exist = true, .enable = 0}}}, "addressstall_b=!en0"},
        {{.a = {.address = PLAIN, .output = PLAIN}, .behavior = {{{ANY}}}}, "OUTDATA_REG_B=CLOCK0"},
        {{.a = {.read_wider = 1, .output = PLAIN}, .contents_wider = 0}, ".mif INIT_FILE_LAYOUT=port_b"},
        {{.a = {.write_wider = 1, .output = PLAIN}, .contents_wider = 0}, ".mif INIT_FILE_LAYOUT=port_a"},
        {{.a = {.reads_at = 0, .output = PLAIN},
          .b = {.write_wider = 1, .read_wider = 1, .reads_at = 1, .output = PLAIN},
          .behavior = {{{NEW, ANY}, {ANY, NEW}}},
          .contents_wider = 0},
         ".mif INIT_FILE_LAYOUT=port_b"},
        {{.a = {.output = PLAIN}, .contents_wider = 0}, "power_up_uninitialized=true", DEV_FAMILY_ZANDOR},
        {{.a = {.output = PLAIN}, .block_type = CDB_RAM_BLOCK_MRAM},
         "RAM_BLOCK_TYPE=MEGARAM wren_a",
         DEV_FAMILY_6},
        {{.a = {.writes = false, .output = PLAIN}, .contents_wider = 0}, "OPERATION_MODE=ROM"},
        {{.width = 8, .a = {.byte_enables = 1, .reads_at = 0, .address = PLAIN}, .behavior = {{{DELAYED}}}},
         "PORT_A=NEW_DATA_WITH_NBE_READ"},
        {{.width = 16,
          .a = {.reads_at = 0, .address = PLAIN},
          .b = {.byte_enables = 2, .reads_at = 1, .address = PLAIN},
          .behavior = {{{DELAYED, ANY}, {ANY, DELAYED}}}},
         "OUTDATA_ACLR_B=NONE READ_DURING_WRITE_MODE_PORT_B=NEW_DATA_WITH_NBE_READ"},
        {{.a = {.reads_at = 0, .output = PLAIN}, .b = {.reads_at = 1, .output = PLAIN}},
         "PORT_A=OLD_DATA READ_DURING_WRITE_MODE_PORT_B=OLD_DATA READ_DURING_WRITE_MODE_MIXED_PORTS=OLD_DATA",
         DEV_FAMILY_6},
        {{.a = {.output = PLAIN}, .b = {.output = PLAIN}, .behavior = {{{ANY, ANY}, {ANY, ANY}}}},
         "address_a=wa_a[0] address_b=wa_b[0] address2_a=ra_a[0] address2_b=ra_b[0]"},
    };
    for (const auto& c : CASES) {
        RAM_DESIGN d(c.family);
        c.plan.build(d);
        d.infer();
        // Joined by a space, so a fragment may span the last parameter and the first port, as
        // "RAM_BLOCK_TYPE=MEGARAM wren_a" does.
        EXPECT_THAT(d.parameters() + " " + d.ports(), HasSubstr(c.expected));
        EXPECT_EQ(d.difference(), "") << c.plan.describe();
    }
}

TEST(RamParameters, ClearsThatAreNotEmulatedGoToTheInstance) {
    for (const bool of_address : {true, false}) {
        RAM_DESIGN d;
        RAM_PLAN{.a = {.address = {.exist = true, .clear = true}}, .behavior = {{{ANY}}}}.build(d);
        d.recognize();
        OPT_RAM_CANDIDATE& ram = d.candidate();
        ram.m_emulate_read_address_clear = false;
        // Moves the clear from the address to the output registers and leaves null behind, so a
        // single clear reaches the instance: aclr0 for the address, aclr1 for the output.
        if (!of_address)
            ram.m_data_out_a_dff_signals.clear_iterm =
                std::exchange(ram.m_read_address_a_dff_signals.clear_iterm, nullptr);
        d.convert();
        EXPECT_THAT(d.parameters(),
                    HasSubstr(of_address ? "ADDRESS_ACLR_B=CLEAR0" : "OUTDATA_ACLR_B=CLEAR1"));
        EXPECT_THAT(d.ports(), EndsWith(of_address ? "aclr0=clear" : "aclr1=clear"));
    }
}

TEST(RamParameters, ForceToZeroNeedsTheFamily) {
    for (DEV_FAMILY_ENUM family : {DEV_FAMILY_TESKA, DEV_FAMILY_6}) {
        RAM_DESIGN d(family);
        RAM_PLAN{.a = {.output = PLAIN}}.build(d)->set_force_to_zero(true);
        d.infer();
        // Two booleans are compared, so this wants both parameters present on DEV_FAMILY_TESKA and
        // both absent on DEV_FAMILY_6.
        for (const char* parameter : {"RAM_BLOCK_TYPE=M20K", "ENABLE_FORCE_TO_ZERO=TRUE"})
            EXPECT_EQ(d.parameters().find(parameter) != std::string::npos, family == DEV_FAMILY_TESKA);
    }
}

TEST(RamParameters, ByteEnableWidthsCanBeLeftOut) {
    cfg_set_value("kis_infer_mixed_width_and_byte_enabled_rams", "off");
    RAM_DESIGN d;
    RAM_PLAN{.width = 16, .a = {.byte_enables = 2, .output = PLAIN}}.build(d);
    d.infer();
    // "BYTE" matches WIDTH_BYTEENA_A as well as BYTE_SIZE; SimpleDualPortOnTwoClocks gets both for
    // the same width and byte enables.
    EXPECT_THAT(d.parameters(), testing::AllOf(HasSubstr("DUAL_PORT"), Not(HasSubstr("BYTE"))));
}

TEST(RamParameters, AMissingFileIsAnErrorThatNamesIt) {
    RAM_DESIGN d;
    const std::string file =
        RAM_PLAN{.a = {.address = PLAIN}, .contents_wider = 0}.build(d)->get_mif_filename();
    d.recognize();
    // The file is there for recognition and gone for conversion, so conversion has to notice.
    // remove() returns false if there was no such file, and then the test would not show what it
    // claims.
    ASSERT_TRUE(std::filesystem::remove(gen_get_project_dir_path() + "/" + file));
    d.convert();
    ASSERT_TRUE(d.find_message(BAD_FILE));
    EXPECT_EQ(d.find_message(BAD_FILE)->type, MSG_POST_ERROR);
    EXPECT_THAT(d.find_message(BAD_FILE)->text, HasSubstr(file));
}

}  // namespace
