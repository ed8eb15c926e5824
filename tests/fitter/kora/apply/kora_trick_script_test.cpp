/*
 * Tests how a script text becomes a list of tricks. The helper parses a script and renders the
 * type and three settings of each trick, so that a table row can compare a whole list at once. One
 * test covers scripts that are accepted without a message, another those that are refused with
 * exactly one. The test between them applies parsed tricks to a small design, to show that a
 * parsed limit takes effect.
 */
#include "fitter/kora/apply/kora_trick_script.h"

#include <gmock/gmock.h>

#include "fitter/kora/h/kora_bdup.h"
#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_res.h"
#include "fitter/kora/h/kora_roller.h"
#include "tests/fitter/kora/apply/scripted_trick.h"
#include "tests/fitter/kora/support/trick_fixture.h"
#include "tests/posted_messages.h"

namespace {

std::string describe(const std::string& script) {
    std::string text;
    for (const auto& trick : kora_parse_trick_script(script)) {
        // `typeid` of this reference gives the dynamic type. The match is exact, so a class
        // derived from one of those listed would show as "?".
        const KORA_SOLN_GENERATOR& gen = *trick;
        text += typeid(gen) == typeid(KORA_MDUP)     ? "MDUP"
                : typeid(gen) == typeid(KORA_RDUP)   ? "RDUP"
                : typeid(gen) == typeid(KORA_BDUP)   ? "BDUP"
                : typeid(gen) == typeid(KORA_ROLLER) ? "ROLL"
                : typeid(gen) == typeid(KORA_RES)    ? "RES"
                                                     : "?";
        text +=
            stl_sprintf("(%d,%s,%d)", gen.m_min_gain, gen.m_greedy ? "greedy" : "batch", gen.m_max_passes);
    }
    return text;
}

// The rows fix the lenient side of the parser: "rolling" counts as "roll", "12ps" is read as 12,
// the first of two -mi wins, and an option without a number leaves its setting at 0.
TEST(KORA_TRICK_SCRIPT, builds_a_trick_for_each_piece) {
    const PATHS design({0});
    const std::pair<const char*, const char*> rows[] = {
        {"", ""},
        {"\"", ""},
        {" ; ;", ""},
        {"roll ; mdup -mi 30 ; resyn -bob -ma 4", "ROLL(0,greedy,0)MDUP(30,greedy,0)RES(0,batch,4)"},
        {"\"rdup -ma 2;bdup;\"", "RDUP(0,greedy,2)BDUP(0,greedy,0)"},
        {"  rolling fast -mi -5 -mi 7", "ROLL(-5,greedy,0)"},
        {"move -mi 12ps; dup -ml x", "MDUP(12,greedy,0)MDUP(0,greedy,0)"},
        {"roll ; mdup -mi", "ROLL(0,greedy,0)MDUP(0,greedy,0)"},
        {"mdup -ma -bob -mi 5", "MDUP(5,batch,0)"},
    };
    POSTED_MESSAGES messages;
    for (const auto& [script, tricks] : rows) EXPECT_EQ(describe(script), tricks) << script;
    EXPECT_THAT(messages.entries(), testing::IsEmpty());
}

class KORA_RESYN_SCRIPT : public TRICK_FIXTURE {};

// The inner table stays for its other load, so the two that replace the root are one more than before.
TEST_F(KORA_RESYN_SCRIPT, limits_the_tables_that_may_be_added) {
    ATOM_BUS x;
    for (int i = 0; i < 7; ++i) x.push_back(launch("x" + std::to_string(i)));
    // A second load, latched as "other" below, keeps this table in the design.
    CDB_ATOM_NODE* inner = near(d.lut("inner", "A & B & C & D", {launch("late", 30, 30), x[0], x[1], x[2]}));
    CDB_ATOM_NODE* root = near(d.lut("root", "A & B & C & D & E", {inner, x[3], x[4], x[5], x[6]}));
    latch("y", root);
    latch("other", inner);
    begin();
    // The refused trick goes first, while the design is unchanged. The temporary list owns the
    // trick and lives until `apply` has returned.
    EXPECT_FALSE(apply(std::move(*kora_parse_trick_script("resyn -ml 0")[0]), root));
    EXPECT_TRUE(apply(std::move(*kora_parse_trick_script("resyn -ml 1")[0]), root));
    EXPECT_EQ(count_luts(), 3);
}

// One bad piece voids the script, the good ones before it included. 4294967297 is 2^32 + 1 and
// would pass for 1 if cut to 32 bits.
TEST(KORA_TRICK_SCRIPT, a_fault_is_named_and_no_trick_runs) {
    const PATHS design({0});
    const std::pair<const char*, const char*> rows[] = {
        {"roll ; %n%s%1!s! ; mdup", "\"%n%s%1!s!\" is no trick"},
        {"-bob mdup", "\"-bob\" is no trick"},
        {"roll ; resyn -ml 4294967297", "-ml is followed by \"4294967297\""},
    };
    POSTED_MESSAGES messages;
    for (const auto& [script, fault] : rows) {
        EXPECT_EQ(describe(script), "") << script;
        EXPECT_THAT(messages.take_texts(), testing::ElementsAre(testing::AllOf(testing::HasSubstr(script),
                                                                               testing::HasSubstr(fault))));
    }
}

}  // namespace
