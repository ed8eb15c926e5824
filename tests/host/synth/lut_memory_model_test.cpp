/*
 * Checks the models of a RAM that is read without a clock and of a ROM with optional registers
 * before and behind its words. Each test builds a bench, drives ports with texts of bits and
 * compares the output after chosen clock edges. The interesting cases are edges of two clocks at
 * one instant, where a register must take what stood before it.
 */
#include <gtest/gtest.h>

#include "host/synth/mif.h"
#include "tests/host/synth/model_bench.h"
#include "tests/scratch_folder.h"

namespace {

// Four words of 4 bits. Entries of `more` are set last and win.
MODEL_BENCH make_orvdpram(const MODEL_BENCH::PARAMETERS& more = {}) {
    return MODEL_BENCH(CDB_SGATE_COMPONENT_ORVDPRAM,
                       {{"WIDTH", 4}, {"WIDTHAD", 2}, {"NUMWORDS", 4}, {"LPM_FILE", "UNUSED"}}, more);
}

// Address and data stay on the ports afterwards; just the write enable goes back to 0.
void write(MODEL_BENCH& ram, const std::string& address, const std::string& data) {
    ram.set("wren", "1").set("wraddress", address).set("data", data).clock({"inclock"}).set("wren", "0");
}

TEST(orvdpram_model, reads_without_a_clock) {
    MODEL_BENCH ram = make_orvdpram();
    write(ram, "01", "1010");
    write(ram, "10", "0110");
    EXPECT_EQ(ram.set("rdaddress", "01").get("q"), "1010");
    EXPECT_EQ(ram.set("rdaddress", "10").get("q"), "0110");
    write(ram, "10", "1111");
    EXPECT_EQ(ram.get("q"), "1111") << "a new word shows right after the edge";
    ram.set("inclocken", "0");
    write(ram, "10", "0000");
    EXPECT_EQ(ram.get("q"), "1111");
    // A change of the read address reaches q at once, while data has to wait for an edge of
    // inclock.
    EXPECT_TRUE(ram.get_model()->is_combinational(ram.get_model()->find_input("rdaddress", 1)));
    EXPECT_FALSE(ram.get_model()->is_combinational(ram.get_model()->find_input("data", 0)));
}

TEST(orvdpram_model, output_register_gets_the_word_from_before_the_edge) {
    MODEL_BENCH ram = make_orvdpram({{"OUTDATA_REG", "OUTCLOCK"}, {"OUTDATA_ACLR", "ON"}});
    write(ram, "01", "1010");
    // The word changes from 1010 to 0101 at the very edge that loads the output register, so the
    // register gets 1010. The new word follows at the next enabled outclock.
    ram.set("rdaddress", "01").set("wren", "1").set("data", "0101").clock({"inclock", "outclock"});
    EXPECT_EQ(ram.get("q"), "1010");
    EXPECT_EQ(ram.set("outclocken", "0").clock({"outclock"}).get("q"), "1010");
    EXPECT_EQ(ram.set("outclocken", "1").clock({"outclock"}).get("q"), "0101");
    EXPECT_EQ(ram.set("aclr", "1").get("q"), "0000");
}

TEST(orvdpram_model, address_register_and_its_clear) {
    MODEL_BENCH ram = make_orvdpram({{"RDADDRESS_REG", "OUTCLOCK"}, {"RDADDRESS_ACLR", "ON"}});
    write(ram, "00", "0001");
    write(ram, "11", "1000");
    // The address register still holds 0, so q shows word 0 until outclock brings in 3.
    EXPECT_EQ(ram.set("rdaddress", "11").get("q"), "0001");
    EXPECT_EQ(ram.clock({"outclock"}).get("q"), "1000");
    // The clear sets the registered address to 0, not the output, so word 0 appears and stays
    // after the clear ends.
    EXPECT_EQ(ram.set("aclr", "1").set("aclr", "0").get("q"), "0001");
}

TEST(lpm_rom_model, registers_before_and_behind_the_words) {
    KTL_BOOL_VECTOR bits(2 * 4);  // word w holds w
    // Bit b of word w stands at b * 4 + w: 1 and 3 set bit 0 of words 1 and 3, 6 and 7 set bit 1
    // of words 2 and 3.
    for (unsigned one : {1u, 3u, 6u, 7u}) bits.assign(one, one, true);
    const SCRATCH_FOLDER folder;
    const std::string file = folder / "lpm_rom.mif";
    ASSERT_TRUE(sutil_write_mif(file, 2, 4, bits));

    const struct {
        const char* address;
        const char* output;
        const char* before;  // a clock, at address 2
        const char* after;   // one edge of both clocks
    } CASES[] = {{"UNREGISTERED", "UNREGISTERED", "10", "10"},
                 {"REGISTERED", "UNREGISTERED", "00", "10"},
                 {"UNREGISTERED", "REGISTERED", "00", "10"},
                 {"REGISTERED", "REGISTERED", "00", "00"}};
    // With both registers, the first edge loads address 2 while the output register still takes
    // word 0, so "10" needs a second edge. With one register or none, a single edge is enough.
    for (const auto& c : CASES) {
        MODEL_BENCH rom(CDB_SGATE_COMPONENT_LPM_ROM,
                        {{"LPM_WIDTH", 2}, {"LPM_WIDTHAD", 2}, {"LPM_NUMWORDS", 4}, {"LPM_FILE", file}},
                        {{"LPM_ADDRESS_CONTROL", c.address}, {"LPM_OUTDATA", c.output}});
        EXPECT_EQ(rom.set("address", "10").get("q"), c.before) << c.address << c.output;
        EXPECT_EQ(rom.clock({"inclock", "outclock"}).get("q"), c.after) << c.address << c.output;
        EXPECT_EQ(rom.clock({"inclock", "outclock"}).get("q"), "10") << c.address << c.output;
    }
}

}  // namespace
