/*
 * Checks that pieces from the pool are zeroed, aligned to 8 bytes and don't overlap, and that room
 * left in a block is still used after a larger request.
 */
#include "ktl/ktl_mem_pool.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

TEST(KTL_MEM_POOL, pieces_are_zero_aligned_and_apart) {
    std::mt19937 random(1);
    KTL_MEM_POOL pool(256);
    std::map<char*, unsigned> pieces;
    for (int i = 0; i < 5000; ++i) {
        const unsigned size = random() % 50 ? 1 + random() % 60 : random() % 6000;
        char* piece = static_cast<char*>(pool.allocate(size));
        ASSERT_EQ(reinterpret_cast<std::uintptr_t>(piece) % 8, 0u);
        ASSERT_TRUE(std::all_of(piece, piece + size, [](char c) { return c == 0; }));
        // Dirties the piece, so a later one that overlaps it fails the check for zeros.
        std::memset(piece, 1, size);
        pieces[piece] = size;
    }
    char* end = nullptr;
    for (const auto& [piece, size] : pieces) {
        ASSERT_GE(piece, end);
        end = piece + size;
    }
}

TEST(KTL_MEM_POOL, a_large_piece_does_not_end_the_block_in_use) {
    KTL_MEM_POOL pool(512);
    char* first = static_cast<char*>(pool.allocate(10));
    pool.allocate(512);
    // The 10 bytes take up 16 because of the alignment.
    EXPECT_EQ(pool.allocate(8), first + 16);
}

TEST(KTL_MEM_POOL, room_left_in_the_former_block_is_used) {
    KTL_MEM_POOL pool(512);
    char* first = static_cast<char*>(pool.allocate(400));
    char* second = static_cast<char*>(pool.allocate(480));  // does not fit, opens a block
    // The first block has 112 bytes left and the second 32, so 104 fit only the first. That leaves
    // 8 there, and the next 32 exactly fill the second.
    EXPECT_EQ(pool.allocate(104), first + 400);
    EXPECT_EQ(pool.allocate(32), second + 480);
}

}  // namespace
