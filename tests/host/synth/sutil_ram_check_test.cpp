/*
 * Checks the legality rules for RAM shapes and whether two RAM cells may share one block. The
 * first two tests run tables of cases through a checker built from a family and a block type. The
 * last one builds cells in a netlist, compares their terminals directly, then packages both into
 * slice descriptions and lets the packing checker compare those. A cell has to be set up before it
 * is packaged, and packaged again when it changes.
 */
#include "host/synth/sutil_ram_check.h"

#include <gtest/gtest.h>

#include <bit>

#include "host/samples/gate_design.h"

namespace {

TEST(sutil_ram_check, bytes_have_the_sizes_of_the_block) {
    // A legal row has width equal to enables times size, and a size that the block offers: 10 = 2
    // x 5 fails on DEV_FAMILY_6 until M20K is named. 0 = 0 x 8 satisfies the product but is still
    // refused.
    const struct {
        DEV_FAMILY_ENUM family;
        int block;
        int width, enables, size;
        bool is_legal;
    } CASES[] = {
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 32, 4, 8, true},
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 10, 2, 5, true},
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 12, 2, 6, false},
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 33, 4, 8, false},  // a bit is left over
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 8, 1, 8, true},
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_AUTO, 0, 0, 8, false},
        {DEV_FAMILY_TESKA, CDB_RAM_BLOCK_LUTRAM, 16, 2, 8, false},
        {DEV_FAMILY_6, CDB_RAM_BLOCK_AUTO, 18, 2, 9, true},
        {DEV_FAMILY_6, CDB_RAM_BLOCK_AUTO, 10, 2, 5, false},
        {DEV_FAMILY_6, CDB_RAM_BLOCK_M20K, 10, 2, 5, true},
        {DEV_FAMILY_6, CDB_RAM_BLOCK_M512, 16, 2, 8, false},
        {DEV_FAMILY_8, CDB_RAM_BLOCK_AUTO, 20, 2, 10, true},
        {DEV_FAMILY_60, CDB_RAM_BLOCK_AUTO, 20, 2, 10, false},
    };
    for (const auto& c : CASES) {
        EXPECT_EQ(
            SUTIL_RAM_LEGALITY_CHECKER(c.family, c.block).byte_enable_is_legal(c.width, c.enables, c.size),
            c.is_legal)
            << c.family << " " << c.block << " " << c.width;
    }
}

TEST(sutil_ram_check, ports_of_different_shape) {
    // Ports of different width must hold the same number of bits: 64 x 8 = 16 x 32 = 512 passes,
    // with widths 4 times apart. A factor of 32 passes too, but 3 and 64 do not, nor do byte
    // enables. With equal widths the depths may differ, even with byte enables, as 64 x 8 against
    // 32 x 8 shows.
    const struct {
        int block;
        int read_depth, write_depth, read_width, write_width;
        bool has_byte_enables;
        bool is_legal;
    } CASES[] = {
        {CDB_RAM_BLOCK_AUTO, 64, 16, 8, 32, false, true},
        {CDB_RAM_BLOCK_AUTO, 16, 512, 32, 1, false, true},
        {CDB_RAM_BLOCK_AUTO, 16, 1024, 64, 1, false, false},  // more than 32 times
        {CDB_RAM_BLOCK_AUTO, 48, 16, 8, 24, false, false},    // three times
        {CDB_RAM_BLOCK_AUTO, 16, 24, 12, 8, false, false},    // no multiple
        {CDB_RAM_BLOCK_AUTO, 64, 32, 8, 32, false, false},    // different contents
        {CDB_RAM_BLOCK_AUTO, 64, 16, 8, 32, true, false},
        {CDB_RAM_BLOCK_LUTRAM, 64, 16, 8, 32, false, false},
        {CDB_RAM_BLOCK_AUTO, 64, 32, 8, 8, true, true},  // an address bit is idle
        {CDB_RAM_BLOCK_AUTO, 64, 32, 0, 8, false, false},
    };
    // Bits needed for the highest address, depth - 1: 64 gives 6, 48 also gives 6, 24 gives 5. A
    // depth of 0 would wrap around and give 32.
    const auto get_address_width = [](unsigned depth) { return std::bit_width(depth - 1); };
    for (const auto& c : CASES) {
        EXPECT_EQ(SUTIL_RAM_LEGALITY_CHECKER(DEV_FAMILY_TESKA, c.block)
                      .mixed_width_ram_is_legal(c.read_depth, c.write_depth, c.read_width, c.write_width,
                                                get_address_width(c.read_depth),
                                                get_address_width(c.write_depth), c.has_byte_enables),
                  c.is_legal)
            << c.read_width << " " << c.write_width << " " << c.block;
    }
}

TEST(sutil_ram_check, cells_share_a_block_when_all_but_their_data_agrees) {
    GATE_DESIGN d;
    const GATE_SIGNAL clock = d.input("clk"), enable = d.input("we"), data = d.input("data");
    // Terminals are numbered as they are added, data first, so the clock is at position 1 with one
    // data bit and at 3 with three. Cells of different width can therefore match only by port and
    // signal, not by position.
    const auto make_cell = [&](const GATE_SIGNAL& write_enable, int data_width) {
        auto* cell = new CDB_SGATE_WYSIWYG_RAM_BLOCK(nullptr);
        d.netlist()->add_node(cell, true);
        unsigned position = 0;
        for (int i = 0; i < data_width; ++i) {
            data.connect(new CDB_SGATE_ITERM(cell, SGATE_RAM_PORTS[0].write_data, position++));
        }
        clock.connect(new CDB_SGATE_ITERM(cell, SGATE_RAM_PORTS[0].write_clock, position++));
        write_enable.connect(new CDB_SGATE_ITERM(cell, SGATE_RAM_PORTS[0].write_enable, position++));
        cell->set_ram_block_type(CDB_RAM_BLOCK_M20K);
        cell->set_last_address(CDB_RAM_PORT_A, 511);
        // Set for port B alone, which lets the checks below tell the two ports apart.
        cell->set_ram_mode(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_B, true);
        return cell;
    };
    CDB_SGATE_WYSIWYG_RAM_BLOCK* cell = make_cell(enable, 1);
    CDB_SGATE_WYSIWYG_RAM_BLOCK* wider = make_cell(enable, 3);

    const SUTIL_RAM_CHECKER_SGATE_PACKAGER packager(DEV_FAMILY_TESKA);
    EXPECT_TRUE(packager.all_non_datain_iterms_match(cell, wider));
    // The inverse of the same signal counts as a different write enable.
    EXPECT_FALSE(packager.all_non_datain_iterms_match(cell, make_cell(!enable, 1)));

    SUTIL_RAM_PACKING_CHECKER_SLICE_INFO a, b;
    packager.package_sgate_data(cell, a);
    packager.package_sgate_data(wider, b);
    DEV_BASIC_INFO device(1);
    const SUTIL_RAM_PACKING_CHECKER checker(&device, false);
    // a comes from a cell with one data bit and b from one with three; the width of the data does
    // not prevent sharing.
    EXPECT_TRUE(checker.are_ram_slices_compatible(a, b));
    EXPECT_EQ(a.get_block_type(), CDB_RAM_BLOCK_M20K);
    EXPECT_TRUE(a.ram_mode_is(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_B));
    EXPECT_FALSE(a.ram_mode_is(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_A));

    wider->set_last_address(CDB_RAM_PORT_A, 255);
    // b is filled again because its cell has changed: a last address of 255 against 511 now keeps
    // the two apart.
    packager.package_sgate_data(wider, b);
    EXPECT_FALSE(checker.are_ram_slices_compatible(a, b));
}

}  // namespace
