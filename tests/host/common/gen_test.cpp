/*
 * Checks small general helpers: profile bins, the thread limit, symbols, bit sets and formatted
 * text.
 */
#include "host/common/gen.h"

#include <gtest/gtest.h>

#include <climits>

namespace {

TEST(GEN, nested_profile_bins) {
    GEN_PROFILE_BIN* outer = GEN_PROFILE_BINS::open_with_tag("KORA", "all", INT_MAX, nullptr);
    // The elapsed time can be read while the bin is still open, and it must not go down once a
    // nested bin has come and gone.
    const double before = outer->get_elapsed(1, 0);
    { const KTL_PROFILER inner("INFER", "part", -1, 1); }
    EXPECT_GE(before, 0.0);
    EXPECT_GE(outer->get_elapsed(1, 0), before);
    GEN_PROFILE_BINS::close();
}

TEST(GEN, thread_limit) {
    EXPECT_GE(PUT_PROCESSOR_MANAGER::get_max_threads(INT_MAX), 1);
    EXPECT_EQ(PUT_PROCESSOR_MANAGER::get_max_threads(1), 1);
    // A limit of 0 still allows one thread.
    EXPECT_EQ(PUT_PROCESSOR_MANAGER::get_max_threads(0), 1);
}

TEST(GEN, symbols_are_equal_by_text_and_kind) {
    // The text lies in a buffer of its own, so equality can't come from comparing addresses.
    const std::string text = "LOCKED";
    EXPECT_EQ(KSYM::use(text.c_str(), 4), KSYM::use("LOCKED", 4));
    EXPECT_FALSE(KSYM::use("LOCKED", 4) == KSYM::use("LOCKED", 3));
    EXPECT_FALSE(KSYM::use("LOCKED", 4) == KSYM::use("OPEN", 4));
    EXPECT_STREQ(KSYM::use("LOCKED", 4).get_text(), "LOCKED");
}

TEST(GEN, bit_sets) {
    // 31 is the highest bit of an unsigned, and 63 below is that of an unsigned long long.
    enum KIND { FIRST, LAST = 31 };
    GEN_ENUM_FLAG<KIND, unsigned> first, last;
    first.set(FIRST, true);
    last.set(LAST, true);
    EXPECT_TRUE(last.test(LAST));
    EXPECT_FALSE(first.intersects(last));
    last.set(FIRST, true);
    EXPECT_TRUE(first.intersects(last));
    first.set(FIRST, false);
    EXPECT_TRUE(first.empty());

    GEN_BITSET<unsigned long long> reasons;
    EXPECT_FALSE(reasons.any());
    reasons.set(63);
    EXPECT_TRUE(reasons.test(63));
    EXPECT_EQ(reasons.bits(), 1ull << 63);
}

TEST(GEN, formatted_text_of_any_length) {
    // 3000 characters are far more than a small fixed buffer would hold.
    EXPECT_EQ(stl_sprintf("%s-%d", std::string(3000, 'a').c_str(), 5), std::string(3000, 'a') + "-5");
}

}  // namespace
