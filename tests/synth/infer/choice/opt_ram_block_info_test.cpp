/*
 * Checks which RAM blocks a device family has, how many of them a memory takes, how well it fills
 * them and which blocks accept it. Blocks are looked up by family number. Memories come either as
 * candidates of a given depth and width or as groups of device cells, and several rules are tested
 * through both. The last tests cover how cells form such a group.
 */
#include "synth/infer/choice/opt_ram_block_info.h"

#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_device.h"
#include "synth/infer/choice/opt_ram_wysiwyg_group.h"
#include "tests/synth/infer/support/sized_candidate.h"

namespace {

// Holds the three block sizes of one family; a size that the family lacks stays null. is_known is
// the result of the lookup, which is expected to be true just when there is a medium block.
struct BLOCKS {
    explicit BLOCKS(int family) {
        RTL_FAMILY_INFO info = {};
        info.family = DEV_FAMILY_ENUM(family);
        is_known = opt_ram_get_ram_block_info_for_family(small, medium, large, &info);
    }
    std::unique_ptr<OPT_RAM_BLOCK_INFO> small, medium, large;
    bool is_known;
};

std::unique_ptr<CDB_SGATE_WYSIWYG_RAM_BLOCK> make_cell(int depth, int width_a, int width_b) {
    auto cell = std::make_unique<CDB_SGATE_WYSIWYG_RAM_BLOCK>(nullptr);
    cell->set_logical_depth(CDB_RAM_PORT_A, depth);
    // The last address is set apart from the logical depth because a cell may cover only part of a
    // memory; here it covers the whole, and tests narrow it afterwards.
    cell->set_last_address(CDB_RAM_PORT_A, depth - 1);
    cell->set_logical_width(CDB_RAM_PORT_A, width_a);
    cell->set_logical_width(CDB_RAM_PORT_B, width_b);
    return cell;
}

TEST(RamBlockInfo, EachFamilyHasItsBlocks) {
    // The second list has the bits of the small, medium and large block, with 0 for one that the
    // family lacks.
    const std::pair<std::vector<int>, std::vector<int>> CASES[] = {{{6, 34, 65}, {576, 4608, 589824}},
                                                                   {{17, 61}, {0, 4608, 0}},
                                                                   {{14, 18, 52, 58}, {0, 9216, 0}},
                                                                   {{60}, {320, 9216, 147456}},
                                                                   {{50}, {640, 9216, 0}},
                                                                   {{7, 35, 36, 59}, {640, 9216, 147456}},
                                                                   {{9, 15, 25, 45, 47, 56}, {640, 20480, 0}},
                                                                   {{8}, {640, 10240, 0}},
                                                                   {{1}, {0, 0, 0}}};
    for (const auto& [families, bits] : CASES) {
        for (int family : families) {
            const BLOCKS blocks(family);
            std::vector<int> found;
            for (const auto* type : {blocks.small.get(), blocks.medium.get(), blocks.large.get()}) {
                found.push_back(type ? type->get_bits() : 0);
                if (!type) continue;
                // Configurations begin with the widest, which must use every bit of the block and
                // sets the port width that the block reports.
                const OPT_RAM_BLOCK_CONFIGURATION widest = type->get_configurations().front();
                EXPECT_EQ(widest.depth * widest.width, type->get_bits());
                EXPECT_EQ(widest.width, type->get_max_port_width());
            }
            EXPECT_EQ(found, bits) << family;
            EXPECT_EQ(blocks.is_known, bits[1] > 0);
        }
    }
}

TEST(RamBlockInfo, CountsBlocksByBitsPortAndConfiguration) {
    const struct {
        // Shapes matter, not just bits. 300 x 20 needs two 9216-bit blocks, as 256 x 36 is too
        // shallow and 512 x 18 too narrow. 32768 x 8 would fit into 13 blocks of 20480 bits by its
        // bits alone, but takes 16. The wider port decides, so 8 and 64 bits take two blocks. A
        // count too large for an int is held at INT_MAX.
        int family, depth, width, other_width, blocks;
    } CASES[] = {{14, 256, 36, 36, 1},
                 {14, 300, 20, 20, 2},
                 {14, 8193, 1, 1, 2},
                 {45, 32768, 8, 8, 16},
                 {45, 512, 8, 64, 2},
                 {45, 1 << 30, 40, 40, 1 << 21},
                 {45, 1 << 30, 1 << 30, 1, INT_MAX}};
    for (const auto& c : CASES) {
        EXPECT_EQ(BLOCKS(c.family).medium->get_number_of_blocks_for_ram(c.depth, c.width, c.other_width),
                  c.blocks)
            << c.depth << " x " << c.width;
    }
    // 257 words no longer fit the shape of 256 x 36, which leaves 18 bits. Beyond the deepest
    // shape the answer is 1, not 0.
    EXPECT_EQ(BLOCKS(14).medium->get_max_port_width_for_depth(257), 18);
    EXPECT_EQ(BLOCKS(14).medium->get_max_port_width_for_depth(100000), 1);
}

TEST(RamBlockInfo, WiderPortOfATrueDualPortCannotHaveTheWidestShape) {
    GATE_DESIGN d;
    // Without the shape of 512 x 40, a block offers 20 bits to each port: 20 fit into one block,
    // while 21 or 32 on either port need two.
    for (const auto& [width_a, width_b, blocks] :
         {std::array{20, 20, 1}, {21, 21, 2}, {8, 32, 2}, {32, 8, 2}}) {
        const auto ram = make_sized_candidate(d, 64, width_a);
        ram->m_is_true_dual_port = true;
        ram->m_port_b_read_data_width = ram->m_port_b_write_data_width = width_b;
        EXPECT_EQ(BLOCKS(45).medium->get_number_of_blocks_for_ram(ram.get()), blocks)
            << width_a << " " << width_b;
    }
    // The same rule, asked through a device cell instead of a candidate.
    const auto cell = make_cell(64, 21, 21);
    cell->set_ram_mode(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_A, true);
    const OPT_RAM_WYSIWYG_GROUP group(cell.get());
    EXPECT_EQ(BLOCKS(45).medium->get_number_of_blocks_for_ram(&group), 2);
}

TEST(RamBlockInfo, UsesNoMoreWordsOfABlockThanTheUserAllows) {
    GATE_DESIGN d;
    const auto ram = make_sized_candidate(d, 1024, 20);
    EXPECT_EQ(BLOCKS(45).medium->get_number_of_blocks_for_ram(ram.get()), 1);
    // 1024 x 20 fills one block of 20480 bits exactly, but at 256 words per block the 1024 words
    // are spread over four.
    ram->m_maximum_depth = 256;
    EXPECT_EQ(BLOCKS(45).medium->get_number_of_blocks_for_ram(ram.get()), 4);
}

TEST(RamBlockInfo, UtilizationHoldsForHugeMemories) {
    GATE_DESIGN d;
    const auto ram = make_sized_candidate(d, 1 << 30, 40);
    // The true size of 2^30 x 40 bits doesn't fit an int and is held at INT_MAX. Utilization must
    // not be worked out from that value, which would give about 0.05: the memory fills 2^21 blocks
    // of 512 x 40 completely.
    EXPECT_EQ(ram->get_n_bits(), INT_MAX);
    EXPECT_DOUBLE_EQ(BLOCKS(45).medium->get_min_memory_utilization(ram.get()), 1);
}

TEST(RamBlockInfo, LargestModernBlockPrefersTrueDualPorts) {
    GATE_DESIGN d;
    const auto ram = make_sized_candidate(d, 2048, 36);
    // 2048 x 36 is 73728 bits, half of a block of 147456.
    EXPECT_DOUBLE_EQ(BLOCKS(60).large->get_min_memory_utilization(ram.get()), 0.5);
    // A true dual port counts a quarter more, 0.5 * 1.25 = 0.625. The setting below makes that
    // half more, 0.5 * 1.5 = 0.75, and is tested through a cell.
    ram->m_is_true_dual_port = true;
    EXPECT_DOUBLE_EQ(BLOCKS(60).large->get_min_memory_utilization(ram.get()), 0.625);

    cfg_set_value("opt_ram_tdp_to_ram_bias", "150");
    const auto cell = make_cell(2048, 36, 36);
    cell->set_ram_mode(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_A, true);
    const OPT_RAM_WYSIWYG_GROUP group(cell.get());
    EXPECT_DOUBLE_EQ(BLOCKS(60).large->get_min_memory_utilization(&group), 0.75);
}

TEST(RamBlockInfo, OnlySmallSinglePortsFitInHalf) {
    GATE_DESIGN d;
    const BLOCKS blocks(14);
    const auto fits = [&](int depth, int width) {
        return blocks.medium->can_fit_in_half(
            make_sized_candidate<OPT_SINGLE_PORT_RAM_CANDIDATE>(d, depth, width).get());
    };
    // Half a block of 9216 bits is 4608, which 256 x 18 fills exactly. 19 bits are too wide even
    // for 16 words, and at 1024 words there is room for 4 bits but not for 5.
    EXPECT_TRUE(fits(256, 18));
    EXPECT_FALSE(fits(16, 19));
    EXPECT_TRUE(fits(1024, 4));
    EXPECT_FALSE(fits(1024, 5));
    // 16 x 4 is small enough, so it is refused only because the candidate is not a single port.
    EXPECT_FALSE(blocks.medium->can_fit_in_half(make_sized_candidate(d, 16, 4).get()));
}

// One letter for each of: the MLABs of families 60, 7, 45 and 8, M512, M-RAM.
template <class TAKES>
std::string find_takers(TAKES takes) {
    std::string text;
    // The expected strings below depend on this order of families.
    for (int family : {60, 7, 45, 8, 6}) text += takes(*BLOCKS(family).small) ? 'y' : '-';
    return text + (takes(*BLOCKS(6).large) ? 'y' : '-');
}

TEST(RamBlockInfo, WhichBlocksTakeACandidate) {
    using RAM = OPT_RAM_CANDIDATE;
    // Each row changes one property of a 32 x 8 candidate that all six blocks take. A write depth
    // of 64 is too much for the MLAB of family 8, a read depth of 65 for all four MLABs, and 513
    // for the M512 as well. MLABs also refuse ports of unequal width, and the M-RAM refuses
    // initial contents.
    const std::pair<void (*)(RAM&), const char*> CASES[] = {
        {[](RAM&) {}, "yyyyyy"},
        {[](RAM& r) { r.m_ram_write_depth = 64; }, "yyy-yy"},
        {[](RAM& r) { r.m_ram_read_depth = 65; }, "----yy"},
        {[](RAM& r) { r.m_ram_read_depth = 513; }, "-----y"},
        {[](RAM& r) { r.m_is_true_dual_port = true; }, "-----y"},
        {[](RAM& r) { r.m_write_data_width = 16; }, "----yy"},
        {[](RAM& r) { r.m_read_during_write_behavior = CDB_RAM_READ_OLD_DATA; }, "--yyyy"},
        {[](RAM& r) { r.m_mif_filename = "a.mif"; }, "yyyyy-"}};
    GATE_DESIGN d;
    for (const auto& [change, takers] : CASES) {
        const auto ram = make_sized_candidate(d, 32, 8);
        change(*ram);
        EXPECT_EQ(find_takers([&](const auto& type) { return type.can_take_candidate(ram.get()); }), takers);
    }
}

TEST(RamBlockInfo, WhichBlocksTakeADeviceCell) {
    using CELL = CDB_SGATE_WYSIWYG_RAM_BLOCK;
    // The unchanged cell has 64 words, too many for the MLAB of family 8; ending it at address 31
    // brings that block back. The last two rows set their property on port B, so a check that
    // looked at port A alone would fail them.
    const std::pair<void (*)(CELL&), const char*> CASES[] = {
        {[](CELL&) {}, "yyy-yy"},
        {[](CELL& c) { c.set_last_address(CDB_RAM_PORT_A, 31); }, "yyyyyy"},
        {[](CELL& c) { c.set_logical_width(CDB_RAM_PORT_B, 4); }, "----yy"},
        {[](CELL& c) { c.set_ram_mode(CDB_RAM_FLAG_TRUE_DUAL_PORT, CDB_RAM_PORT_A, true); }, "-----y"},
        {[](CELL& c) { c.set_ram_mode(CDB_RAM_FLAG_MIXED_PORT_FEED_THROUGH, CDB_RAM_PORT_A, true); },
         "--y-yy"},
        {[](CELL& c) { c.set_ram_mode(CDB_RAM_FLAG_NOT_IN_MRAM, CDB_RAM_PORT_B, true); }, "yyy-y-"},
        {[](CELL& c) { c.set_mif_filename(CDB_RAM_PORT_B, "a.mif"); }, "yyy-y-"}};
    for (const auto& [change, takers] : CASES) {
        const auto cell = make_cell(64, 8, 8);
        change(*cell);
        const OPT_RAM_WYSIWYG_GROUP group(cell.get());
        EXPECT_EQ(find_takers([&](const auto& type) { return type.can_take_wysiwyg(&group); }), takers);
    }
}

std::vector<int> get_geometry(const OPT_RAM_WYSIWYG_GROUP& group) {
    return {group.get_depth(), group.get_width_a(), group.get_width_b()};
}

TEST(RamWysiwygGroup, AddsUpWidthsAndCountsOnlyTheFirstSlicesWords) {
    const auto first = make_cell(256, 8, 4), second = make_cell(256, 2, 1);
    first->set_last_address(CDB_RAM_PORT_A, 99);
    OPT_RAM_WYSIWYG_GROUP group(first.get());
    // A cell that is alone counts by its addresses, 0 to 99, and not by its logical depth of 256.
    EXPECT_EQ(get_geometry(group), (std::vector{100, 8, 4}));
    group.insert(second.get());
    // With a second slice the depth becomes 256, while the widths add up: 8 + 2 and 4 + 1.
    EXPECT_EQ(get_geometry(group), (std::vector{256, 10, 5}));

    CDB_SGATE_WYSIWYG generic(nullptr, CDB_SGATE_WYSIWYG::RAM);
    generic.get_generic()->set_param_int(WYS_RAM_DEPTH, 512);
    generic.get_generic()->set_param_int(WYS_RAM_FIRST_ADDRESS, 32);
    generic.get_generic()->set_param_int(WYS_RAM_LAST_ADDRESS, 63);
    generic.get_generic()->set_param_int(WYS_RAM_PORT_A_WIDTH, 3);
    generic.get_generic()->set_param_int(WYS_RAM_PORT_B_WIDTH, 6);
    // Of this cell only the widths count in the group, 10 + 3 and 5 + 6; neither its depth of 512
    // nor its address range changes the 256. Alone it has 63 - 32 + 1 = 32 words.
    group.insert(&generic);
    EXPECT_EQ(get_geometry(group), (std::vector{256, 13, 11}));
    EXPECT_EQ(get_geometry(OPT_RAM_WYSIWYG_GROUP(&generic)), (std::vector{32, 3, 6}));
}

TEST(RamWysiwygGroup, CellsMayDifferInTheirDataOnly) {
    GATE_DESIGN d;
    SUTIL_DEVICE device(d.facade());
    const GATE_SIGNAL x = d.input("x"), y = d.input("y");
    const auto make = [](GATE_SIGNAL address, GATE_SIGNAL data, int type) {
        auto cell = make_cell(16, 1, 1);
        address.connect(new CDB_SGATE_ITERM(cell.get(), DB_PORT_A_WRITE_ADDRESS, 0));
        data.connect(new CDB_SGATE_ITERM(cell.get(), DB_PORT_A_WRITE_DATA, 1));
        cell->set_ram_block_type(type);
        return cell;
    };
    // Has x on both inputs, so each cell compared with it below differs in just one respect.
    const auto first = make(x, x, CDB_RAM_BLOCK_M20K);
    // Starts a new group for each question, so one answer can't affect the next.
    const auto joins = [&](const auto& cell) {
        return OPT_RAM_WYSIWYG_GROUP(first.get())
            .belongs_to(cell.get(), rtl_get_family_info(DEV_FAMILY_TESKA), &device);
    };
    EXPECT_TRUE(joins(make(x, y, CDB_RAM_BLOCK_M20K)));
    EXPECT_FALSE(joins(make(y, x, CDB_RAM_BLOCK_M20K)));
    EXPECT_FALSE(joins(make(x, x, CDB_RAM_BLOCK_LUTRAM)));
}

}  // namespace
