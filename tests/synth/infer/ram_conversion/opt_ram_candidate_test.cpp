/*
 * Tests the bookkeeping of RAM candidates: how many bits and blocks they claim, how two
 * single-port candidates act as a packed pair, and how a whole list is converted. Most tests use
 * candidates of a given size without a real RAM behind them, and set public fields directly to
 * reach a state. The last one recognizes real gates in a design, refuses one candidate, and
 * follows the rest through conversion.
 */
#include <gtest/gtest.h>

#include "host/common/cfg.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "tests/synth/infer/support/ram_design.h"
#include "tests/synth/infer/support/sized_candidate.h"

namespace {

using SINGLE_PORT = OPT_SINGLE_PORT_RAM_CANDIDATE;

// Small and large are freed on return. Candidates get only a raw pointer to the medium one, so the
// caller must keep the result alive as long as they use it.
std::unique_ptr<OPT_RAM_BLOCK_INFO> make_m9k() {
    std::unique_ptr<OPT_RAM_BLOCK_INFO> small, medium, large;
    opt_ram_get_ram_block_info_for_family(small, medium, large, rtl_get_family_info(DEV_FAMILY_14));
    return medium;
}

TEST(RamCandidate, CountsBlocksByTheTypeOrByBitsAlone) {
    GATE_DESIGN d;
    const auto m9k = make_m9k();
    // 300 words of 20 bits are 6000 bits, which fit the 9216 bits of one block. By shape they do
    // not: an M9K that is 512 words deep is 18 bits wide, so two are needed, and the utilization
    // halves from about 0.65 to 0.33.
    for (const int blocks : {2, 1}) {
        cfg_set_value("opt_resource_aware_use_ram_info", blocks == 2 ? "on" : "off");
        const auto ram = make_sized_candidate(d, 300, 20);
        ram->set_ram_block_info(m9k.get());
        int n_blocks = 0, n_bits = 0;
        EXPECT_DOUBLE_EQ(ram->get_min_memory_utilization(n_blocks, n_bits), 6000.0 / 9216 / blocks);
        EXPECT_DOUBLE_EQ(ram->get_min_memory_utilization(), 6000.0 / 9216 / blocks);
        EXPECT_EQ(std::pair(n_blocks, n_bits), std::pair(blocks, 6000));
        // Without block information the bits alone count against 9216, whatever the setting says.
        ram->set_ram_block_info(nullptr);
        EXPECT_DOUBLE_EQ(ram->get_min_memory_utilization(), 6000.0 / 9216);
    }
}

TEST(RamCandidate, SaysWhetherCollisionsMatter) {
    GATE_DESIGN d;
    const auto ram = make_sized_candidate<SINGLE_PORT>(d, 16, 4);
    // Has no effect yet, since the behavior between two ports counts only for a true dual-port
    // RAM.
    ram->m_tdp_mixed_rdw_a_to_b = CDB_RAM_READ_OLD_DATA;
    EXPECT_TRUE(ram->is_read_during_write_dont_care());
    ram->m_is_true_dual_port = true;
    EXPECT_FALSE(ram->is_read_during_write_dont_care());
    ram->m_pass_through_needed = true;  // logic sees to it
    EXPECT_TRUE(ram->is_read_during_write_dont_care());
}

TEST(RamCandidate, RefusesQuestionsThatMakeNoSense) {
    GATE_DESIGN d;
    const auto ram = make_sized_candidate(d, 16, 4);
    // Read and write widths now differ, 4 against 8, so there is no single data width to answer
    // with.
    ram->m_write_data_width = 8;
    // Death tests run the call in a child process, so the candidate is still usable for the next
    // one.
    EXPECT_DEATH(ram->get_data_width(), "m_read_data_width == m_write_data_width");
    EXPECT_DEATH(ram->reset_packing(), "Only sp rams can be packed");
    EXPECT_DEATH(ram->break_least_util(), "Cannot break ROM or RAM candidates into pieces");
}

TEST(SinglePortRamCandidate, APairCountsAsOneBlock) {
    GATE_DESIGN d;
    const auto m9k = make_m9k();
    // The pair has 256 * 24 = 6144 bits and takes one block, so both settings must agree.
    for (const char* use_ram_info : {"on", "off"}) {
        cfg_set_value("opt_resource_aware_use_ram_info", use_ram_info);
        const auto a = make_sized_candidate<SINGLE_PORT>(d, 256, 8, "a"),
                   b = make_sized_candidate<SINGLE_PORT>(d, 256, 16, "b");
        a->set_ram_block_info(m9k.get());
        b->set_ram_block_info(m9k.get());
        a->pack_with_and_make_representative(b.get());

        int n_blocks = 0, n_bits = 0;
        EXPECT_DOUBLE_EQ(a->get_min_memory_utilization(n_blocks, n_bits), 256.0 * 24 / 9216);
        EXPECT_EQ(std::pair(n_blocks, n_bits), std::pair(1, 256 * 24));
        // The partner still answers for its own 256 * 16 bits, not for the pair.
        EXPECT_DOUBLE_EQ(b->get_min_memory_utilization(), 256.0 * 16 / 9216);
        // The block is charged to the representative alone, so adding up all candidates does not
        // count it twice.
        EXPECT_EQ(a->get_n_blocks_used(9216, 36), 1);
        EXPECT_EQ(b->get_n_blocks_used(9216, 36), 0);
    }
}

TEST(SinglePortRamCandidate, ThePartnerFollowsItsRepresentative) {
    GATE_DESIGN d;
    const auto a = make_sized_candidate<SINGLE_PORT>(d, 16, 4, "a"),
               b = make_sized_candidate<SINGLE_PORT>(d, 16, 4, "b");
    // Must be put together before packing, because the representative's own name changes to that
    // of the pair.
    const std::string names = "( " + a->get_hier_name() + " , " + b->get_hier_name() + " ) ";
    a->pack_with_and_make_representative(b.get());
    EXPECT_EQ(a->get_hier_name(), names);
    EXPECT_TRUE(b->is_represented() && !a->is_represented());

    // Decisions made on the representative have to reach the partner.
    a->set_implement_in_block_ram(false, "MIN MEM UTIL");
    a->set_assigned_to_mlab();
    a->set_assigned_to_large_ram();
    EXPECT_TRUE(!b->get_implement_in_block_ram() && b->is_assigned_to_mlab() &&
                b->is_assigned_to_large_ram());
    // A decision made on the partner is ignored: the earlier reason stays, and the representative
    // is not changed.
    b->set_implement_in_block_ram(true, nullptr);
    EXPECT_EQ(b->get_reason(), "MIN MEM UTIL");
    EXPECT_FALSE(a->get_implement_in_block_ram());

    // A candidate that is already in a pair cannot start another.
    EXPECT_DEATH(b->pack_with_and_make_representative(a.get()), "!is_packed_with_other_sp");
    a->reset_packing();
    // Back to its own 16 * 4 bits instead of the 128 of the pair.
    EXPECT_EQ(a->get_n_bits(), 64);
}

TEST(CandidateVector, ConvertsTheMarkedAndDeletesAll) {
    RAM_DESIGN d;
    const RAM_PLAN plan = {.a = {.output = {true}}};
    const auto* first = plan.build(d, "first");
    plan.build(d, "second");
    // A bank of registers becomes a candidate too, but has no RAM gate, hence three candidates and
    // two gates below.
    RAM_PLAN{.a = {.output = {true}}, .is_register_bank = true}.build(d, "bank");
    // Has no registers at its read side, so it is not recognized.
    const auto* asynchronous = RAM_PLAN().build(d, "asynchronous");
    d.recognize();
    ASSERT_EQ(d.candidates.size(), 3u);
    EXPECT_EQ(opt_get_candidate_ram_gates(&d.candidates).size(), 2u);
    EXPECT_TRUE(opt_ram_node_already_a_candidate(first, &d.candidates));
    EXPECT_FALSE(opt_ram_node_already_a_candidate(asynchronous, &d.candidates));
    EXPECT_FALSE(opt_ram_node_already_a_candidate(first, nullptr));

    // Refused before the conversion, so two of the three candidates become instances.
    d.candidates[1]->set_implement_in_block_ram(false, "Timing");
    opt_convert_candidates(d.candidates);
    // The vector keeps its length but holds null pointers, so later loops over it have to expect
    // them.
    EXPECT_EQ(d.candidates, OPT_CANDIDATES(3));
    d.convert();  // meets only nulls
    EXPECT_EQ(d.instances().size(), 2u);
    EXPECT_EQ(d.inferencer.get_vrfx_ram_blocks_created(), 1);
    EXPECT_EQ(d.inferencer.get_rtl_ram_blocks_created(), 1);
    EXPECT_EQ(d.difference(), "");
}

}  // namespace
