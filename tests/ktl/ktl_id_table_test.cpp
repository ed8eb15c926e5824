/*
 * Compares the id table with a std::map while entries come and go, and checks that entries keep
 * their address and that a walk follows the order of the ids.
 */
#include "ktl/ktl_id_table.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

namespace {

// Entries come in the order of their ids, or late, and go in any order.
TEST(KTL_ID_TABLE, behaves_like_a_map) {
    std::mt19937 random(1);
    KTL_ID_TABLE<std::string> table;
    std::map<unsigned, std::string> model;
    std::map<unsigned, const std::string*> places;
    unsigned last = 0;
    for (int step = 0; step < 20000; ++step) {
        // Three of four ids are new and rising; the others fall anywhere up to last and may hit a
        // present, an erased or a skipped id.
        const unsigned id = random() % 4 ? ++last : random() % (last + 1);
        table.make(id) = model[id] = std::to_string(step);
        places[id] = &table[id];
        while (model.size() > 300) {  // mostly new ones, which leaves pages with few entries
            // More than 300 different ids exist here, so last is at least 300 and the subtraction
            // can't wrap around.
            auto victim = model.lower_bound(random() % 4 ? last - random() % 200 : random() % (last + 1));
            if (victim == model.end()) victim = model.begin();
            table.erase(victim->first);
            EXPECT_EQ(table.find(victim->first), nullptr);
            places.erase(victim->first);
            model.erase(victim);
        }
    }
    std::vector<std::string> expected, found;
    for (const auto& [id, value] : model) {
        expected.push_back(value);
        EXPECT_EQ(table.find(id), places[id]);
    }
    table.for_each([&](const std::string& value) { found.push_back(value); });
    // Both lists are compared in order, so for_each must go by rising id.
    EXPECT_EQ(found, expected);
    EXPECT_EQ(table.find(last + 5000), nullptr);
    EXPECT_EQ(table.make(last + 1), "");
}

}  // namespace
