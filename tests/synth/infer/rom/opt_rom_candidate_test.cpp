/*
 * Checks a ROM candidate from its cost estimate and rank to its conversion into a memory instance,
 * or its return to plain logic when the design has changed meanwhile. Two tests fill the run's
 * candidate list with find_roms, one goes through infer, and one builds its candidate by hand.
 * Conversions are judged by instance parameters, remaining gates, messages and a comparison of
 * behaviour.
 */
#include "synth/infer/rom/opt_rom_candidate.h"

#include "host/common/cmp.h"
#include "host/synth/rdb_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/rom/opt_rom_inference.h"
#include "synth/infer/rom/rom_slices.h"
#include "tests/synth/infer/rom/rom_fixture.h"

namespace {

using testing::ElementsAre;

TEST(RomCandidate, CountsBitsOnlyAndAQuarterOfThemAsRegisters) {
    ROM_DESIGN d;
    d.registered_table("large", 10, 8);
    d.registered_table("small", 4, 8);
    d.run.find_roms();
    ASSERT_EQ(d.run.candidates.size(), 2u);
    const OPT_RAM_BLOCK_CANDIDATE &large = *d.run.candidates[0], &small = *d.run.candidates[1];
    int blocks = 0, registers = 0;
    // The large table has 1024 words of 8 bits. Its 8192 bits need two blocks of 4608, or 9216
    // bits; a port one bit wide does not raise that to eight blocks. The registers are 8192 / 4 =
    // 2048.
    EXPECT_DOUBLE_EQ(large.get_min_memory_utilization(4608, /*max_port_width=*/1, blocks, registers),
                     8192 / 9216.0);
    EXPECT_EQ(blocks, 2);
    EXPECT_EQ(registers, 2048);
    EXPECT_TRUE(small.is_more_timing_critical_than_other(&large));
    EXPECT_FALSE(large.is_more_timing_critical_than_other(&small));
    // The order must be strict, as a sort with it would need: no candidate ranks before itself.
    EXPECT_FALSE(small.is_more_timing_critical_than_other(&small));
}

TEST(RomCandidate, BecomesTheFamilysInstanceAndTellsTheUser) {
    for (const auto& [family, type] : {std::pair(DEV_FAMILY_TESKA, CDB_SGATE_COMPONENT_ORVSYNCRAM_2),
                                       std::pair(DEV_FAMILY_6, CDB_SGATE_COMPONENT_ORVSYNCRAM)}) {
        RDB_REPORT report;
        ROM_DESIGN d(family);
        d.facade()->set_report(&report);
        auto* ram = d.rom_gate("u|g", d.inputs("a", 4), 8, {d.clk});
        ram->get_instance_name()->set_option(ACF_RAMSTYLE, ACF_VALUE_M_RAM);
        d.outputs("y", d.regs("q", d.read_data(ram), {d.clk, d.input("enable")}));
        d.infer();
        EXPECT_THAT(d.run.get_values(
                        {"OPERATION_MODE", "NUMWORDS_A", "OUTDATA_REG_A", "RAM_BLOCK_TYPE", "INIT_FILE"}),
                    ElementsAre("ROM 16 UNREGISTERED MEGARAM " + ram->get_mif_filename()));
        EXPECT_EQ(d.run.get_instances()[0]->get_component_type(), type);
        const MSG_SINK::ENTRY& info = d.run.said.entries().back();
        EXPECT_EQ(info.text, "Inferred orvsyncram megafunction from the following design logic: \"u|g~ram\"");
        EXPECT_EQ(info.sub_messages.size(), 7u);
        EXPECT_EQ(d.run.count_said("initializes to GND"), 0);
        EXPECT_EQ(report.get_current_folder()->get_folders().at(0)->get_tables().at(0)->get_rows().size(),
                  8u);
        EXPECT_EQ(d.run.find_difference(), "");
    }
}

// Inference always moves the output registers; a candidate also converts with its registers where they are.
TEST(RomCandidate, WithItsAddressRegistersWarnsOfItsPowerUp) {
    for (bool has_output_registers : {false, true}) {
        ROM_DESIGN d;
        const GATE_BUS data = d.table("t", d.regs("r", d.inputs("a", 4), {d.clk, d.input("read")}), 8);
        // These output registers differ in clock and enable from the address registers, hence the
        // second clock, CLOCK1, below.
        d.outputs("y", has_output_registers ? d.regs("q", data, {d.input("clk1"), d.input("show")}) : data);
        OPT_ROM_SLICES slices;
        for (GATE_SIGNAL bit : data) {
            find_rom_slice(infer_as_wide_mux(bit.gate()), slices);
            // Points the slice at its own list of address register inputs. Slices are held by
            // pointer, so moving the vector into the candidate leaves this pointer valid.
            slices.back()->m_actual_address_iterm_vec = &slices.back()->m_address_reg_d_iterm_vec;
        }
        d.run.candidates.push_back(new OPT_ROM_CANDIDATE(std::move(slices), d.run.get_context(),
                                                         static_cast<OPT_ROM_INFERENCE*>(d.run.roms.get())));
        d.run.convert();
        EXPECT_THAT(d.run.get_values({"OUTDATA_REG_A"}),
                    ElementsAre(has_output_registers ? "CLOCK1" : "UNREGISTERED"));
        EXPECT_EQ(d.run.count_gates(CDB_SGATE_DFF_ENUM), 0);
        EXPECT_EQ(d.run.count_said("initializes to GND"), 1);
        EXPECT_EQ(d.run.find_difference(4000), "");
    }
}

TEST(RomCandidate, StaysLogicWhenARegisterHasGone) {
    ROM_DESIGN d;
    const GATE_BUS q = d.registered_table("t", 4, 8);
    d.run.find_roms();
    // The twin loads the same data on the same clock and takes over the readers of q[3], so
    // behaviour stays the same while the register that the candidate found loses its use. This has
    // to happen between finding and converting.
    d.reg("twin", q[3].gate()->get_iterm(CDB_SGATE_DFF::DATA)->get_source(), {d.clk})
        .driver()
        ->adopt_fanouts(q[3].driver(), false);
    d.run.convert();
    EXPECT_THAT(d.run.get_instances(), testing::IsEmpty());
    EXPECT_EQ(d.run.count_said("Its name is top|t_q[3]"), 1);
    EXPECT_EQ(d.run.roms->get_rom_blocks_created(), 0);
    EXPECT_EQ(d.run.find_difference(), "");
}

}  // namespace
