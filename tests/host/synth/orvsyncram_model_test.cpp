/*
 * Checks the model of a clocked RAM with one or more ports, bit by bit, including the bits that
 * can't be known. A test builds a bench from one of two parameter sets plus changes, writes words
 * through port A and reads them after chosen edges. Read data first lands in a latch and may then
 * pass an output register, and many cases depend on which of the two an edge, an enable or a clear
 * reaches. The last test checks that bad parameters give a reason instead of a model.
 */
#include <gmock/gmock.h>

#include "host/synth/mif.h"
#include "tests/host/synth/model_bench.h"
#include "tests/scratch_folder.h"

namespace {

using PARAMETERS = MODEL_BENCH::PARAMETERS;

// Four words of 8 bits at one port.
const PARAMETERS SINGLE_PORT = {
    {"OPERATION_MODE", "SINGLE_PORT"}, {"WIDTH_A", 8}, {"WIDTHAD_A", 2}, {"NUMWORDS_A", 4}};

// Port A writes four words of 8 bits, port B reads them.
const PARAMETERS DUAL_PORT = {{"OPERATION_MODE", "DUAL_PORT"},
                              {"WIDTH_A", 8},
                              {"WIDTHAD_A", 2},
                              {"NUMWORDS_A", 4},
                              {"WIDTH_B", 8},
                              {"WIDTHAD_B", 2},
                              {"NUMWORDS_B", 4}};

// Entries of `more` replace those of the same name, so a test can take DUAL_PORT and still change
// its operation mode.
MODEL_BENCH make(const PARAMETERS& parameters, const PARAMETERS& more = {}) {
    return MODEL_BENCH(CDB_SGATE_COMPONENT_ORVSYNCRAM, parameters, more);
}

// The edge of clock0 also reads, so q_a or q_b may change during a write. Address and data stay on
// the ports afterwards.
void write(MODEL_BENCH& ram, const std::string& address, const std::string& data) {
    ram.set("wren_a", "1").set("address_a", address).set("data_a", data).clock({"clock0"}).set("wren_a", "0");
}

TEST(orvsyncram_model, reads_back_what_it_wrote) {
    MODEL_BENCH ram = make(SINGLE_PORT);
    write(ram, "01", "10100101");
    EXPECT_EQ(ram.get("q_a"), "10100101") << "new data, at the same edge";
    write(ram, "10", "00001111");
    EXPECT_EQ(ram.set("address_a", "01").get("q_a"), "00001111") << "nothing moves without a clock";
    EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "10100101");
    // This word was never written and starts as zeros.
    EXPECT_EQ(ram.set("address_a", "11").clock({"clock0"}).get("q_a"), "00000000");
}

// The word holds 00110101; its lower half is replaced by 1010 while it is read.
TEST(orvsyncram_model, read_of_the_word_that_its_own_port_writes) {
    const struct {
        const char* mode;
        const char* expected;
    } CASES[] = {{"NEW_DATA_NO_NBE_READ", "XXXX1010"},
                 {"NEW_DATA_WITH_NBE_READ", "00111010"},
                 {"OLD_DATA", "00110101"},
                 {"DONT_CARE", "0011XXXX"}};
    // Byte enable "01" lets only the lower 4 bits of 11001010 through, so the word becomes
    // 00111010 in each mode. The modes differ only in what the writing edge shows: unknown or old
    // bits in the upper half, and new, old or unknown ones in the lower half.
    for (const auto& c : CASES) {
        MODEL_BENCH ram =
            make(SINGLE_PORT, {{"WIDTH_BYTEENA_A", 2}, {"READ_DURING_WRITE_MODE_PORT_A", c.mode}});
        // The byte enables are not driven yet, and both halves are written.
        write(ram, "01", "00110101");
        ram.set("byteena_a", "01");
        write(ram, "01", "11001010");
        EXPECT_EQ(ram.get("q_a"), c.expected) << c.mode;
        // A second edge without a write reads the stored word, which shows that the X was only in
        // the output.
        EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "00111010") << c.mode;
    }
}

// The same, with the read at the other port.
TEST(orvsyncram_model, read_of_the_word_that_the_other_port_writes) {
    const struct {
        const char* read_clock;
        const char* mode;
        const char* expected;
    } CASES[] = {{"CLOCK0", "OLD_DATA", "00110101"},
                 {"CLOCK0", "DONT_CARE", "0011XXXX"},
                 {"CLOCK1", "OLD_DATA", "0011XXXX"}};  // two clocks: no promise
    for (const auto& c : CASES) {
        MODEL_BENCH ram = make(DUAL_PORT, {{"WIDTH_BYTEENA_A", 2},
                                           {"ADDRESS_REG_B", c.read_clock},
                                           {"READ_DURING_WRITE_MODE_MIXED_PORTS", c.mode}});
        write(ram, "01", "00110101");
        ram.set("byteena_a", "01").set("wren_a", "1").set("data_a", "11001010").set("address_b", "01");
        // Both clocks have their edge at one instant, yet with CLOCK1 as the read clock even
        // OLD_DATA gives unknown bits. The upper half isn't written and so stays known.
        EXPECT_EQ(ram.clock({"clock0", "clock1"}).get("q_b"), c.expected) << c.read_clock << c.mode;
        ram.set("wren_a", "0").clock({"clock0", "clock1"});
        EXPECT_EQ(ram.get("q_b"), "00111010") << c.read_clock << c.mode;
    }
}

TEST(orvsyncram_model, each_port_follows_its_own_clock) {
    MODEL_BENCH ram = make(DUAL_PORT, {{"ADDRESS_REG_B", "CLOCK1"}});
    ram.set("address_b", "10");
    write(ram, "10", "11110000");
    // write() gives an edge to clock0 only, so the read address 10 has not been taken in yet.
    EXPECT_EQ(ram.get("q_b"), "00000000");
    EXPECT_EQ(ram.clock({"clock1"}).get("q_b"), "11110000");
}

TEST(orvsyncram_model, ports_of_different_width_share_one_row_of_bits) {
    const PARAMETERS dual = {{"OPERATION_MODE", "DUAL_PORT"}};
    MODEL_BENCH narrow = make(dual, {{"WIDTH_A", 8}, {"WIDTHAD_A", 1}, {"WIDTH_B", 4}, {"WIDTHAD_B", 2}});
    write(narrow, "1", "11000101");
    // Word 1 of port A covers bits 8 to 15. For port B, with 4 bits a word, these are word 2 with
    // the lower half 0101 and word 3 with the upper half 1100.
    EXPECT_EQ(narrow.set("address_b", "10").clock({"clock0"}).get("q_b"), "0101");
    EXPECT_EQ(narrow.set("address_b", "11").clock({"clock0"}).get("q_b"), "1100");

    // A wide read during a narrow write: only the bits that are written are unknown.
    MODEL_BENCH wide = make(dual, {{"WIDTH_A", 4}, {"WIDTHAD_A", 2}, {"WIDTH_B", 8}, {"WIDTHAD_B", 1}});
    write(wide, "10", "0110");
    wide.set("address_b", "1");
    // Word 3 of 4 bits is the upper half of the wide word 1, which port B reads at this same edge.
    write(wide, "11", "1001");
    EXPECT_EQ(wide.get("q_b"), "XXXX0110");
    EXPECT_EQ(wide.clock({"clock0"}).get("q_b"), "10010110");
}

TEST(orvsyncram_model, each_enable_holds_its_own_part) {
    MODEL_BENCH ram = make(DUAL_PORT);
    write(ram, "01", "00000001");
    write(ram, "10", "00000010");
    ram.set("address_b", "01").clock({"clock0"});
    // The read enable holds the latch but not the address register, which takes in 10 at this
    // edge. The stalled read below depends on that.
    ram.set("address_b", "10").set("rden_b", "0").clock({"clock0"});
    EXPECT_EQ(ram.get("q_b"), "00000001") << "without a read enable the latch keeps its word";
    ram.set("address_b", "11").set("rden_b", "1").set("addressstall_b", "1").clock({"clock0"});
    EXPECT_EQ(ram.get("q_b"), "00000010") << "stalled: the address from the edge before is read";
    // Port B points at word 2 again, so the last read would show 11111111 if the disabled clock
    // had let the write through.
    ram.set("addressstall_b", "0").set("address_b", "10").set("clocken0", "0");
    write(ram, "10", "11111111");
    ram.set("clocken0", "1").clock({"clock0"});
    EXPECT_EQ(ram.get("q_b"), "00000010") << "without a clock enable nothing is written";
}

TEST(orvsyncram_model, output_register_has_its_own_clock_and_enable) {
    MODEL_BENCH ram = make(SINGLE_PORT, {{"OUTDATA_REG_A", "CLOCK1"}});
    write(ram, "01", "00000111");
    // The write has put 00000111 into the latch, but the output register has had no enabled edge
    // yet.
    EXPECT_EQ(ram.set("clocken1", "0").clock({"clock1"}).get("q_a"), "00000000");
    // The edge of a write alone doesn't count as a read; the edge below, with wren_a at 0, does.
    EXPECT_FALSE(ram.get_model()->has_been_read());
    // Both clocks at once: the register takes what the latch had before.
    ram.set("clocken1", "1").set("address_a", "10").clock({"clock0", "clock1"});
    // The same edge reads word 2, which is 0, into the latch. A register that took the new value
    // would show zeros.
    EXPECT_EQ(ram.get("q_a"), "00000111");
    EXPECT_TRUE(ram.get_model()->has_been_read());
}

TEST(orvsyncram_model, address_clear_shows_word_zero) {
    MODEL_BENCH ram = make(SINGLE_PORT, {{"ADDRESS_ACLR_A", "CLEAR0"}});
    write(ram, "00", "10000001");
    write(ram, "01", "11110000");
    // The clear sets the address register to 0 and the word there shows at once, which is why
    // aclr0 counts as combinational below. aclr1 is not used by this instance and doesn't.
    EXPECT_EQ(ram.set("aclr0", "1").get("q_a"), "10000001") << "without a clock";
    // Port A still has address 01, but an edge during the clear can't load it. The first edge
    // after the clear does.
    EXPECT_EQ(ram.clock({"clock0"}).set("aclr0", "0").get("q_a"), "10000001");
    EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "11110000");
    EXPECT_TRUE(ram.get_model()->is_combinational(ram.get_model()->find_input("aclr0", 0)));
    EXPECT_FALSE(ram.get_model()->is_combinational(ram.get_model()->find_input("aclr1", 0)));
}

TEST(orvsyncram_model, output_clear_means_the_last_register) {
    // Without an output register the clear empties the latch, otherwise the register. Either way
    // the stored word survives and the next edge brings it back.
    for (const char* output : {"UNREGISTERED", "CLOCK0"}) {
        MODEL_BENCH ram = make(SINGLE_PORT, {{"OUTDATA_REG_A", output}, {"OUTDATA_ACLR_A", "CLEAR1"}});
        write(ram, "01", "11110000");
        EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "11110000") << output;
        EXPECT_EQ(ram.set("aclr1", "1").set("aclr1", "0").get("q_a"), "00000000") << output;
        EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "11110000") << output;
    }
}

TEST(orvsyncram_model, power_up_contents) {
    KTL_BOOL_VECTOR bits(4 * 2);  // two words of 4 bits, 0011 and 1000
    // Bit b of word w is at b * 2 + w: 0 and 2 are bits 0 and 1 of word 0, 7 is bit 3 of word 1.
    for (unsigned one : {0u, 2u, 7u}) bits.assign(one, one, true);
    const SCRATCH_FOLDER folder;
    const std::string file = folder / "power_up.mif";
    ASSERT_TRUE(sutil_write_mif(file, 4, 2, bits));

    // The file is narrower than the port, and shorter than the memory.
    MODEL_BENCH ram = make(SINGLE_PORT, {{"INIT_FILE", file}, {"power_up_uninitialized", "true"}});
    // The output starts as zeros even though the memory is marked as uninitialized.
    EXPECT_EQ(ram.get("q_a"), "00000000") << "before the first read";
    EXPECT_FALSE(ram.get_model()->has_been_read());
    // The two words of the file lie side by side in word 0 of the port, 1000 above 0011. The file
    // has no bits for the later words, so they are unknown until written.
    EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "10000011");
    EXPECT_TRUE(ram.get_model()->has_been_read());
    EXPECT_EQ(ram.set("address_a", "01").clock({"clock0"}).get("q_a"), "XXXXXXXX");
    write(ram, "01", "01010101");
    EXPECT_EQ(ram.get("q_a"), "01010101");
}

TEST(orvsyncram_model, two_ports_write_one_word) {
    MODEL_BENCH ram = make(DUAL_PORT, {{"OPERATION_MODE", "BIDIR_DUAL_PORT"}});
    ram.set("wren_a", "1").set("address_a", "01").set("data_a", "00001111");
    ram.set("wren_b", "1").set("address_b", "01").set("data_b", "00110011").clock({"clock0"});
    ram.set("wren_a", "0").set("wren_b", "0").clock({"clock0"});
    // 00001111 and 00110011 agree in the two highest and the two lowest bits; the four between
    // differ.
    EXPECT_EQ(ram.get("q_a"), "00XXXX11") << "known only where both wrote the same";
    EXPECT_EQ(ram.get("q_b"), "00XXXX11");
}

TEST(orvsyncram_model, quad_port_reads_and_writes_at_different_addresses) {
    MODEL_BENCH ram =
        make(DUAL_PORT, {{"OPERATION_MODE", "QUAD_PORT"}, {"WIDTHAD2_A", 2}, {"WIDTHAD2_B", 2}});
    // In this mode reads use address2_a and address2_b, while writes go to address_a and
    // address_b.
    ram.set("address2_a", "10").set("address2_b", "01");
    ram.set("wren_b", "1").set("address_b", "10").set("data_b", "11000011").clock({"clock0"});
    ram.set("wren_b", "0");
    write(ram, "01", "01111110");
    EXPECT_EQ(ram.get("q_a"), "11000011");
    // Port B needs one more edge, since its word was written at the last one.
    EXPECT_EQ(ram.clock({"clock0"}).get("q_b"), "01111110");
}

TEST(orvsyncram_model, words_that_do_not_exist) {
    MODEL_BENCH ram = make({{"WIDTH_A", 2}, {"WIDTHAD_A", 2}, {"NUMWORDS_A", 3}});
    // Two address bits reach 4 words, but only 3 exist. The write to address 3 must not land in
    // another word, so the loop reads them all.
    write(ram, "11", "11");
    for (const char* address : {"11", "00", "01", "10"}) {
        EXPECT_EQ(ram.set("address_a", address).clock({"clock0"}).get("q_a"), "00") << address;
    }
}

TEST(orvsyncram_model, unknown_inputs_spread_no_further_than_they_must) {
    MODEL_BENCH ram = make(SINGLE_PORT);
    write(ram, "00", "00000001");
    write(ram, "10", "00000010");
    // An unknown address bit makes the whole word unknown, although words 0 and 2 agree in their
    // upper six bits.
    EXPECT_EQ(ram.set("address_a", "X0").clock({"clock0"}).get("q_a"), "XXXXXXXX");
    write(ram, "X0", "00000011");  // nobody knows which word
    // Word 0 is either the old 00000001 or the new 00000011, so only bit 1 is unknown. By the same
    // rule word 2 becomes 0000001X.
    EXPECT_EQ(ram.set("address_a", "00").clock({"clock0"}).get("q_a"), "000000X1");
    ram.set("address_a", "10")
        .set("data_a", "00000110")
        .set("wren_a", "X")
        .clock({"clock0"})
        .set("wren_a", "0");
    // Word 2 is 0000001X without the write and 00000110 with it. Bit 1 is 1 in both, bit 2
    // differs, and bit 0 was unknown before.
    EXPECT_EQ(ram.clock({"clock0"}).get("q_a"), "00000X1X");
}

TEST(megafunction_model, bad_instances_are_refused_with_a_reason) {
    const struct {
        CDB_SGATE_COMPONENT_TYPE type;
        PARAMETERS parameters;
        const char* reason;
    } CASES[] = {
        {CDB_SGATE_COMPONENT_MULT, {}, "no model"},
        {CDB_SGATE_COMPONENT_ORVSYNCRAM, {{"WIDTHAD_A", 2}}, "WIDTH_A is missing"},
        {CDB_SGATE_COMPONENT_ORVSYNCRAM, {{"WIDTH_A", "wide"}, {"WIDTHAD_A", 2}}, "not \"wide\""},
        {CDB_SGATE_COMPONENT_ORVSYNCRAM_2, {{"OPERATION_MODE", "DUAL"}}, "\"DUAL_PORT\""},
        {CDB_SGATE_COMPONENT_ORVSYNCRAM_2,
         {{"WIDTH_A", 8}, {"WIDTHAD_A", 2}, {"WIDTH_BYTEENA_A", 3}},
         "byte enables"},
        {CDB_SGATE_COMPONENT_ORVSYNCRAM_2,
         {{"WIDTH_A", 8}, {"WIDTHAD_A", 2}, {"INIT_FILE", "none.mif"}},
         "none.mif"},
        {CDB_SGATE_COMPONENT_ORVDPRAM,
         {{"WIDTH", 2}, {"WIDTHAD", 2}, {"INDATA_REG", "UNREGISTERED"}},
         "INDATA_REG"},
        {CDB_SGATE_COMPONENT_LPM_ROM, {{"LPM_WIDTH", 2}, {"LPM_WIDTHAD", 2}}, "LPM_FILE is missing"},
        {CDB_SGATE_COMPONENT_ORVSHIFT_TAPS, {{"WIDTH", 2}, {"TAP_DISTANCE", 3}}, "NUMBER_OF_TAPS is missing"},
    };
    // A refused instance leaves the model null, so set(), clock() and get() must not be called on
    // such a bench. The reasons are fragments, matched anywhere in the error text.
    for (const auto& c : CASES) {
        const MODEL_BENCH bench(c.type, c.parameters);
        EXPECT_FALSE(bench.get_model()) << c.reason;
        EXPECT_THAT(bench.get_error(), testing::HasSubstr(c.reason));
    }
}

}  // namespace
