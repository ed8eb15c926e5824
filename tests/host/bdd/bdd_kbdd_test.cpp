/*
 * Checks the diagrams against a second, simpler account of the same functions. A function of six
 * variables fits into a 64-bit truth table, so each operation runs side by side with plain bit
 * operations, and get_table reads the diagram back for comparison. Equal tables must also mean
 * equal handles, since a reduced and ordered diagram is unique for its function. The fixture gives
 * each test a fresh manager, and handles can only be combined within one manager. The tests with
 * more variables do without tables and look at garbage collection, sizes and depth.
 */
#include "host/bdd/bdd_kbdd.h"

#include <gtest/gtest.h>

#include <climits>
#include <random>

namespace {

// Six is the most that TABLE can hold, since 2^6 = 64 is its number of bits. The loops up to 64
// rest on the same number.
constexpr int VARIABLES = 6;
using TABLE = std::uint64_t;  // bit i: the value for the variables' values in i

// Bit i of the result is bit number variable of i. For variable 0 the low byte is 0xAA, for
// variable 1 it is 0xCC.
TABLE get_variable_table(int variable) {
    TABLE table = 0;
    for (int i = 0; i < 64; ++i) table |= TABLE(i >> variable & 1) << i;
    return table;
}

TABLE get_cofactor_table(TABLE table, int variable, bool value) {
    TABLE cofactor = 0;
    for (int i = 0; i < 64; ++i) {
        // Entry i is taken from the entry where the variable is forced to the given value, so the
        // result no longer depends on it. With variable 0 and true, entries 0 and 1 both come from
        // entry 1.
        const int j = value ? i | 1 << variable : i & ~(1 << variable);
        cofactor |= (table >> j & 1) << i;
    }
    return cofactor;
}

// If-then-else for all 64 entries at once.
TABLE choose(TABLE condition, TABLE a, TABLE b) {
    return (condition & a) | (~condition & b);
}

// Reads the function off the diagram, and checks that it is ordered and reduced.
TABLE get_table(const BDD_KBDD& bdd, BDD_KBDD_MGR& mgr) {
    // Ends the recursion. Constants have level INT_MAX, so the level checks below also hold for a
    // node whose children are constants. Nothing is remembered between branches, which is
    // affordable because six variables give at most 64 paths.
    if (bdd.is_constant()) return bdd == mgr.true_bdd() ? ~TABLE(0) : 0;
    EXPECT_LT(bdd.level(), bdd.high_child().level());
    EXPECT_LT(bdd.level(), bdd.low_child().level());
    // A node with two equal children would be redundant, and the same function would then have two
    // diagrams.
    EXPECT_NE(bdd.high_child(), bdd.low_child());
    return choose(get_variable_table(bdd.variable()), get_table(bdd.high_child(), mgr),
                  get_table(bdd.low_child(), mgr));
}

// A variable matters exactly when its two cofactors differ. The list is ascending, and
// build_support is compared with it element by element, so it must keep that order too.
std::vector<int> get_support(TABLE table) {
    std::vector<int> variables;
    for (int v = 0; v < VARIABLES; ++v) {
        if (get_cofactor_table(table, v, true) != get_cofactor_table(table, v, false)) variables.push_back(v);
    }
    return variables;
}

class BDD : public testing::Test {
protected:
    BDD_KBDD_MGR m_mgr{100, 50000, 1000, false, false};
};

TEST_F(BDD, random_formulas_against_truth_tables) {
    // The fixed seed makes each run take the same steps, so a step number printed on failure can
    // be reached again.
    std::mt19937_64 random(1);
    struct PAIR {
        BDD_KBDD bdd;
        TABLE table;
    };
    std::vector<PAIR> pairs;
    // The variables are first asked for out of order, so nothing may rest on their being created
    // in ascending order. With the two entries that follow, the pool has 8 members and is filled
    // up to 40 with true.
    for (const int v : {3, 0, 5, 1, 4, 2}) pairs.push_back({m_mgr.ithvar(v), get_variable_table(v)});
    pairs.push_back({m_mgr.nithvar(1), ~get_variable_table(1)});
    pairs.push_back({m_mgr.false_bdd(), 0});
    while (pairs.size() < 40) pairs.push_back({m_mgr.true_bdd(), ~TABLE(0)});

    for (int step = 0; step < 30000; ++step) {
        const PAIR &f = pairs[random() % 40], &g = pairs[random() % 40], &h = pairs[random() % 40];
        const int v = random() % VARIABLES;
        const bool value = random() % 2;
        const TABLE if_true = get_cofactor_table(f.table, v, true);
        const TABLE if_false = get_cofactor_table(f.table, v, false);
        PAIR made;
        switch (random() % 10) {
            case 0:
                made = {f.bdd & g.bdd, f.table & g.table};
                break;
            case 1:
                made = {f.bdd | g.bdd, f.table | g.table};
                break;
            case 2:
                made = {f.bdd ^ g.bdd, f.table ^ g.table};
                break;
            case 3:
                made = {!f.bdd, ~f.table};
                break;
            case 4:
                made = {f.bdd.Ite(g.bdd, h.bdd), choose(f.table, g.table, h.table)};
                break;
            case 5:
                // Putting g in place of v picks the cofactor for true where g is true and the one
                // for false elsewhere.
                made = {f.bdd.Compose(g.bdd, v), choose(g.table, if_true, if_false)};
                break;
            case 6:
                // Constraining to a single literal gives the plain cofactor, which the table can
                // supply.
                made = {f.bdd.Constrain(value ? m_mgr.ithvar(v) : m_mgr.nithvar(v)),
                        value ? if_true : if_false};
                break;
            case 7:
                // Quantifying joins the two cofactors: OR here, where one value of v is enough,
                // and AND in the next case, where both values must do.
                made = {f.bdd.Exist(m_mgr.ithvar(v)), if_true | if_false};
                break;
            case 8:
                made = {f.bdd.ForAll(m_mgr.ithvar(v)), if_true & if_false};
                break;
            case 9: {  // any function, which keeps the formulas from ending in constants
                made = {m_mgr.false_bdd(), random()};
                for (int i = 0; i < 64; ++i) {
                    // Each set bit becomes a cube of all six variables, and the cubes are joined
                    // by OR. Bit 5, binary 000101, gives the cube with variables 0 and 2 true and
                    // the others false.
                    if (!(made.table >> i & 1)) continue;
                    BDD_KBDD cube = m_mgr.true_bdd();
                    for (int k = 0; k < VARIABLES; ++k)
                        cube &= i >> k & 1 ? m_mgr.ithvar(k) : m_mgr.nithvar(k);
                    made.bdd |= cube;
                }
            }
        }
        ASSERT_EQ(get_table(made.bdd, m_mgr), made.table) << step;
        for (const PAIR& other : pairs) {
            // Equality and node number must both tell functions apart exactly as the tables do, so
            // a function and its negation need different numbers. One function implies another
            // when its table has no bit outside the other's.
            ASSERT_EQ(made.bdd == other.bdd, made.table == other.table);
            ASSERT_EQ(made.bdd.implies(other.bdd), (made.table & ~other.table) == 0);
            ASSERT_EQ(made.bdd.node_number() == other.bdd.node_number(), made.table == other.table);
        }
        std::vector<int> support;
        made.bdd.build_support(&support);
        ASSERT_EQ(support, get_support(made.table));
        ASSERT_EQ(made.bdd.support_size(), static_cast<int>(support.size()));
        // This must come last: f, g and h refer to members of the pool, and one of them may be
        // overwritten here.
        pairs[random() % 40] = made;
    }
}

// Much garbage, while one function is held: it must neither change nor move.
TEST_F(BDD, garbage_collection_spares_what_a_handle_reaches) {
    const int bits = 10;
    // The last carry is dropped, so the sum counts modulo 1024: a = 1000 and b = 147 also give
    // 123. Each pair a, b thus has exactly one sum, and the functions for two different sums never
    // overlap.
    const auto make_sum_is = [&](int sum) {  // a + b == sum, bits of a and b taking turns
        BDD_KBDD carry = m_mgr.false_bdd(), result = m_mgr.true_bdd();
        for (int i = 0; i < bits; ++i) {
            const BDD_KBDD a = m_mgr.ithvar(2 * i), b = m_mgr.ithvar(2 * i + 1);
            const BDD_KBDD bit = a ^ b ^ carry;
            result &= sum >> i & 1 ? bit : !bit;
            carry = (a & b) | (carry & (a | b));
        }
        return result;
    };
    const BDD_KBDD held = make_sum_is(123);
    const int number = held.node_number(), size = held.size();
    // The second round builds functions again whose handles were dropped during the first.
    for (int round = 0; round < 2; ++round) {
        for (int sum = 0; sum < 1 << bits; ++sum) {
            const BDD_KBDD other = make_sum_is(sum);
            ASSERT_EQ(other == held, sum == 123);
            ASSERT_EQ((other & held) == m_mgr.false_bdd(), sum != 123);
        }
    }
    EXPECT_EQ(held.node_number(), number);
    EXPECT_EQ(held.size(), size);
}

TEST_F(BDD, sizes_are_those_without_complemented_edges) {
    EXPECT_EQ(m_mgr.true_bdd().size(), 1);
    EXPECT_EQ(m_mgr.ithvar(7).size(), 3);
    BDD_KBDD parity = m_mgr.false_bdd();
    for (int v = 0; v < 10; ++v) parity = parity ^ m_mgr.ithvar(v);
    // Parity needs one node for the top variable and two for each of the other nine, 19 in all,
    // plus the two constants: 21.
    EXPECT_EQ(parity.size(), 2 * 10 - 1 + 2);
}

TEST_F(BDD, empty_handles) {
    // A handle without a manager equals a default one but is not the function false. Assignment
    // has to work both ways, from empty to a function and back.
    BDD_KBDD empty(nullptr, 0);
    const BDD_KBDD copy = empty;
    EXPECT_EQ(copy, BDD_KBDD());
    EXPECT_NE(copy, m_mgr.false_bdd());
    empty = m_mgr.ithvar(0);
    EXPECT_EQ(empty, m_mgr.ithvar(0));
    empty = copy;
    EXPECT_EQ(empty, copy);
}

TEST_F(BDD, constants_and_levels) {
    EXPECT_EQ(m_mgr.true_bdd().variable(), -1);
    EXPECT_EQ(m_mgr.true_bdd().level(), INT_MAX);
    EXPECT_EQ(m_mgr.ithvar(3).variable(), 3);
    EXPECT_EQ(m_mgr.ithvar(3).level(), 3);
}

TEST_F(BDD, functions_of_several_thousand_variables) {
    BDD_KBDD parity = m_mgr.false_bdd();
    // Going from the last variable to the first puts each new variable on top of the diagram built
    // so far. The operations below then have to reach down through 5000 levels.
    for (int v = 4999; v >= 0; --v) parity = parity ^ m_mgr.ithvar(v);
    EXPECT_EQ(parity.support_size(), 5000);
    EXPECT_EQ(!!parity, parity);
    EXPECT_EQ(parity.Constrain(m_mgr.ithvar(4999)), !parity.Constrain(m_mgr.nithvar(4999)));
}

TEST_F(BDD, functions_of_two_managers_do_not_mix) {
    BDD_KBDD_MGR other(100, 50000, 1000, false, false);
    EXPECT_DEATH(m_mgr.ithvar(0) & other.ithvar(0), "functions of one manager");
}

}  // namespace
