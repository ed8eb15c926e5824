/*
 * Checks the hash map against std::map under random operations, then the promises that users of
 * the tables may lean on: values keep their address while the table grows, and freed nodes are
 * used again. The last tests pin exact hash values and bucket counts.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "ktl/ktl_hash_lite.h"
#include "ktl/ktl_hash_set_lite.h"

namespace {

// Random operations on a hash map and on the model; keys are few enough to come again.
TEST(KTL_HASH_LITE, behaves_like_a_map) {
    std::mt19937 random(1);
    KTL_HASH_LITE<std::string, std::vector<int>> map;
    std::map<std::string, std::vector<int>> model;
    for (int step = 0; step < 20000; ++step) {
        const std::string key = "a name that needs memory of its own " + std::to_string(random() % 700);
        switch (random() % 8) {
            case 0:
            case 1:
                map.erase(key);
                model.erase(key);
                break;
            case 2:
                EXPECT_EQ(map.find(key) != nullptr, model.contains(key));
                break;
            default:
                map[key].push_back(step);
                model[key].push_back(step);
        }
        // Happens after steps 4999, 9999 and so on; what the map keeps for later use must not show
        // in its contents.
        if (step % 5000 == 4999) {
            const bool keep_buckets = random() % 2, keep_nodes = random() % 2;
            map.clear(keep_buckets, keep_nodes);
            model.clear();
        }
        ASSERT_EQ(map.size(), model.size());
        // The size is compared at each step, the whole contents only at every 500th, as that walks
        // the entire map.
        if (step % 500) continue;
        std::map<std::string, std::vector<int>> found;
        for (const auto& node : map) found[node.key] = node.value;
        ASSERT_EQ(found, model);
    }
}

TEST(KTL_HASH_LITE, values_stay_where_they_are_while_the_table_grows) {
    KTL_HASH_LITE<unsigned, int> map;
    // This reference is held across 900 insertions, so a table that moved its values while growing
    // would leave it dangling.
    int& first = map[7];
    EXPECT_EQ(first, 0);
    first = 5;
    for (unsigned key = 100; key < 1000; ++key) map[key] = 1;
    EXPECT_EQ(&map[7], &first);
    EXPECT_EQ(first, 5);
}

TEST(KTL_HASH_SET_LITE, erased_and_cleared_nodes_are_used_again) {
    KTL_HASH_SET_LITE<unsigned> set;
    // Gathers the address of each node seen. Three rounds of 40 keys would give up to 120
    // addresses if nodes were not taken again after clear and erase; 40 shows that they were.
    std::set<const void*> nodes;
    const auto fill = [&](unsigned from) {
        for (unsigned key = from; key < from + 40; ++key) {
            EXPECT_TRUE(set.insert(key));
            EXPECT_FALSE(set.insert(key));
            nodes.insert(set.find(key));
        }
    };
    fill(0);
    set.clear(true, true);
    EXPECT_EQ(set.find(0), nullptr);
    fill(1000);
    for (unsigned key = 1000; key < 1040; ++key) set.erase(key);
    fill(2000);
    EXPECT_EQ(nodes.size(), 40u);
    EXPECT_EQ(set.size(), 40u);
}

TEST(KTL_OPS, hashes) {
    EXPECT_EQ(KTL_OPS<std::string>::hash(""), 0u);
    EXPECT_EQ(KTL_OPS<std::string>::hash("a"), 97u);
    // Each character is added to shifted copies of the hash so far, and the sum is xored in: 97 ^
    // (3104 + 24 + 98) = 3323.
    EXPECT_EQ(KTL_OPS<std::string>::hash("ab"), 97u ^ ((97u << 5) + (97u >> 2) + 98u));
    // The character counts as signed, so it adds -1 and sets all bits, where an unsigned one would
    // give 255.
    EXPECT_EQ(KTL_OPS<std::string>::hash("\xff"), ~0u);
    EXPECT_EQ(KTL_OPS<int*>::hash(reinterpret_cast<int*>(0x600000010)), 0x20u ^ 3u);
}

TEST(KTL_HASH_SIZE, primes) {
    // The result is the smallest prime that is not below n: 9 gives 11, while 61 is prime and
    // stays.
    const std::pair<unsigned, unsigned> rows[] = {{0, 2},   {2, 2},   {4, 5},      {9, 11},
                                                  {60, 61}, {61, 61}, {7920, 7927}};
    for (const auto& [n, prime] : rows) EXPECT_EQ(ktl_hash_lite_get_next_prime(n), prime);
    // Half more than 61 is 91, and the next prime is 97. From 2 the size goes to 5, not just to 3.
    EXPECT_EQ(ktl_hash_lite_50_percent_increase_size(61), 97u);
    EXPECT_EQ(ktl_hash_lite_50_percent_increase_size(2), 5u);
}

}  // namespace
