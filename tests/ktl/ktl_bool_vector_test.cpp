/*
 * Puts the bit vector and a std::vector<bool> through the same 3000 random resizes and range
 * fills, and compares the size and every bit after each step.
 */
#include "ktl/ktl_bool_vector.h"

#include <gtest/gtest.h>

#include <random>

namespace {

TEST(KTL_BOOL_VECTOR, behaves_like_a_vector_of_bool) {
    std::mt19937 random(1);
    KTL_BOOL_VECTOR bits;
    std::vector<bool> model;
    for (int step = 0; step < 3000; ++step) {
        const bool value = random() % 2;
        if (random() % 3 == 0) {
            const unsigned size = random() % 200;
            bits.resize(size, value);
            model.resize(size, value);
        } else if (!model.empty()) {
            const unsigned a = random() % model.size(), b = random() % model.size();
            // The last index of assign is included, hence the + 1 on the model's end; when a
            // equals b, one bit is set.
            bits.assign(std::min(a, b), std::max(a, b), value);
            std::fill(model.begin() + std::min(a, b), model.begin() + std::max(a, b) + 1, value);
        }
        ASSERT_EQ(bits.size(), model.size());
        for (unsigned i = 0; i < model.size(); ++i) ASSERT_EQ(bits.get(i), model[i]) << step << " " << i;
    }
}

}  // namespace
