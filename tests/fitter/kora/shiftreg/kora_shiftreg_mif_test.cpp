/*
 * Builds the memory content with which a LUTRAM counts its own addresses, writes it as a MIF file,
 * and compares both the text and what the host's reader makes of it.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_mif.h"

#include <gmock/gmock.h>

#include "host/synth/mif.h"
#include "tests/scratch_folder.h"

namespace {

TEST(ShiftregMif, HoldsTheNextAddressesAndLoadsInTheHostsReader) {
    // A word has two addresses of 4 bits and one data column, which starts at 0.
    constexpr int DEPTH = 9, BITS = 4, WIDTH = 2 * BITS + 1;
    const SCRATCH_FOLDER folder;
    std::vector<KTL_BOOL_VECTOR> columns;
    create_content(WIDTH, DEPTH, BITS, columns);
    ASSERT_TRUE(create_mif_file(folder / "counter.mif", BITS, columns));
    EXPECT_THAT(
        folder.read("counter.mif"),
        testing::AllOf(testing::StartsWith("WIDTH=9;\nDEPTH=16;\n\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\n\n"
                                           "CONTENT BEGIN\n\t15 :\t000001000;\n\t14 :\t"),
                       testing::EndsWith("\t0 :\t000011001;\nEND;\n")));

    SUTIL_MIF mif;
    std::string error;
    ASSERT_TRUE(sutil_read_mif(folder / "counter.mif", &mif, &error)) << error;
    for (unsigned address = 0; address < 16; ++address) {
        unsigned word = 0;
        for (int bit = 0; bit < WIDTH; ++bit) word |= mif.bits[address * WIDTH + bit] << bit;
        // At address 0 the word is 9 + 1 * 16 = 25, the 000011001 at the end of the file. Both
        // addresses wrap at 16, not at DEPTH.
        EXPECT_EQ(word, (address + DEPTH) % 16 + (address + 1) % 16 * 16) << address;
    }
    // This device can be opened but refuses the data, so the writer has to notice failed writes
    // too.
    EXPECT_FALSE(create_mif_file(FIO_PATH("/dev/full"), BITS, columns));
}

}  // namespace
