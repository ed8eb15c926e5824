/*
 * Tests the division of a function, given by a lower and an upper bound, by a divisor that becomes
 * a new variable. set_function() loads a function into the fixture's divider; the tests then try
 * or carry out divisions and compare the cover, the bounds and the counts in m_fn. Two tests work
 * on random functions from a fixed seed: one puts the divisors back in and expects the old
 * function, the other sets the search for the best divisor against a plain trial of the
 * candidates.
 */
#include "fitter/kora/resyn/kora_div.h"

#include <gtest/gtest.h>

#include <random>

namespace {

class KORA_DIV_TEST : public testing::Test {
protected:
    // Equal bounds leave no freedom. update_cover() has to follow, since the cover and its counts
    // are worked out from the bounds.
    void set_function(const BDD_KBDD& fn) {
        div.m_fn.m_lower = div.m_fn.m_upper = fn;
        div.update_cover();
    }

    BDD_KBDD make_random_sum(int vars, int cubes) {
        BDD_KBDD sum = mgr.false_bdd();
        for (int i = 0; i < cubes; ++i) {
            BDD_KBDD cube = mgr.true_bdd();
            // Draws with replacement, so a cube can have fewer than four literals, or be false
            // when a variable comes both ways.
            for (int k = 0; k < 4; ++k)
                cube &= random() % 2 ? mgr.ithvar(random() % vars) : mgr.nithvar(random() % vars);
            sum |= cube;
        }
        return sum;
    }

    BDD_KBDD_MGR mgr{100, 50000, 1000, false, false};
    KORA_DIV div{&mgr};
    const BDD_KBDD a = mgr.ithvar(0), b = mgr.ithvar(1), c = mgr.ithvar(2), x = mgr.ithvar(3);
    std::mt19937 random{1};
};

TEST_F(KORA_DIV_TEST, covers_and_their_sizes) {
    const BDD_KBDD zero = mgr.false_bdd(), one = mgr.true_bdd();
    // Freedom between the bounds goes into a smaller cover: a is enough between a & b and a, and c
    // between a & b & c and (a & b) | c. True is one cube without literals.
    const struct {
        BDD_KBDD lower, upper, cover;
        int cubes, literals;
    } cases[] = {
        {zero, zero, zero, 0, 0},    {one, one, one, 1, 0},
        {zero, one, zero, 0, 0},     {a & b, a & b, a & b, 1, 2},
        {a & b, a, a, 1, 1},         {a | b, a | b, a | b, 2, 2},
        {a ^ b, a ^ b, a ^ b, 2, 4}, {a & b & c, (a & b) | c, c, 1, 1},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(&expected - cases);
        const KORA_DIV_COVER result = div.div_cover(expected.lower, expected.upper);
        EXPECT_EQ(result.m_cover, expected.cover);
        EXPECT_EQ(result.m_cubes, expected.cubes);
        EXPECT_EQ(result.m_literals, expected.literals);
    }
}

TEST_F(KORA_DIV_TEST, a_division_replaces_the_variables_of_a_factor) {
    set_function((a & b) | (a & c));
    const int literals = div.m_fn.m_literals;
    int support = 0;
    // The result is the saving: (a & b) | (a & c) has 4 literals and a & x has 2. This trial
    // leaves m_fn alone; the division below changes it.
    EXPECT_EQ(div.div_eval_divisor(b | c, 3, &support), literals - 2);
    EXPECT_EQ(support, 2);
    EXPECT_EQ(div.m_fn.m_literals, literals);

    div.div_do_division(b | c, 3);
    EXPECT_EQ(div.m_fn.m_cover, a & x);
    EXPECT_EQ(div.m_fn.m_support, (std::vector{0, 3}));
}

// Far more covers than the cache has slots. Small bounds keep their freedom, large ones give it up.
TEST_F(KORA_DIV_TEST, random_divisions_keep_the_function) {
    int with_freedom = 0, too_large = 0;
    for (int round = 0; round < 100; ++round) {
        const int vars = round % 2 ? 8 : 15;
        const BDD_KBDD fn = make_random_sum(vars, 2 * vars);
        // The second divisor may read the variable of the first. The check must therefore put
        // second back before first, or that variable would remain.
        const BDD_KBDD first = make_random_sum(vars, 3), second = make_random_sum(vars + 1, 3);
        set_function(fn);
        div.div_do_division(first, vars);
        div.div_do_division(second, vars + 1);
        const KORA_DIV_FN& result = div.m_fn;
        ASSERT_EQ(result.m_cover.Compose(second, vars + 1).Compose(first, vars), fn) << round;
        ASSERT_TRUE(result.m_lower.implies(result.m_cover) && result.m_cover.implies(result.m_upper));
        const bool is_large = std::max(result.m_lower.size(), result.m_upper.size()) >= 256;
        ASSERT_FALSE(is_large && result.m_lower != result.m_upper);
        with_freedom += result.m_lower != result.m_upper;
        too_large += is_large;
    }
    EXPECT_GT(with_freedom, 10);
    EXPECT_GT(too_large, 10);
}

// Small numbers, so that a light variable often ties with a heavy one that comes after it.
TEST_F(KORA_DIV_TEST, the_search_for_a_divisor_leaves_out_none_that_could_win) {
    int with_gain = 0;
    for (int round = 0; round < 1000; ++round) {
        const int new_var = 8;
        set_function(make_random_sum(new_var, 5));
        std::vector<KORA_DIV_CHOICE> choices;
        for (const int var : div.m_fn.m_support) choices.push_back({var, int(1 + random() % 3)});

        KORA_DIV_KNOCK expected;
        for (const auto& [var, weight] : choices) {
            for (const BDD_KBDD& divisor : div.get_functions_without(div.m_fn.m_cover, var)) {
                const int score = weight * div.div_eval_divisor(divisor, new_var);
                // Strictly greater, so the first of equal scores wins, and the search must settle
                // ties the same way.
                if (score > expected.m_score) expected = {divisor, var, score};
            }
        }
        const KORA_DIV_KNOCK found = div.div_find_knock(div.m_fn.m_cover, choices, new_var);
        ASSERT_EQ(found.m_score, expected.m_score) << round;
        ASSERT_EQ(found.m_var, expected.m_var) << round;
        ASSERT_EQ(found.m_divisor, expected.m_divisor) << round;
        with_gain += found.m_score > 0;
    }
    EXPECT_GT(with_gain, 500);
}

}  // namespace
