/*
 * Runs the map program as a user would and judges it by its exit code, its output and the netlist
 * it dumps. Good runs are tried for three families and for an extreme setting; the others break a
 * setting, the engine, the folder for temporary files or an option, and expect exit code 1 with a
 * message that names the trouble.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host/run/run_program.h"
#include "tests/scratch_folder.h"

namespace {

using testing::HasSubstr;

class MAP_FAMILY : public testing::TestWithParam<const char*> {};
// The values become parts of test names, so they may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(ALL, MAP_FAMILY, testing::Values("teska", "zandor", "6"),
                         [](const auto& info) { return info.param; });

TEST_P(MAP_FAMILY, lists_memories_and_refusals_and_makes_the_same_netlist_every_time) {
    const SCRATCH_FOLDER folder;
    const std::string options = std::string("--size 10000 --seed 3 --family ") + GetParam() + " --dump ";
    const PROGRAM_RESULT result = run_program("map", options + folder / "first");
    EXPECT_EQ(result.exit_code, 0);
    for (const char* text : {"gates, seed 3", "uninferred due to", "saved", "Checked", "first cycles"})
        EXPECT_THAT(result.output, HasSubstr(text));
    EXPECT_THAT(result.output, testing::ContainsRegex("orvsyncram +[0-9]+ x [0-9]+ "));
    EXPECT_THAT(folder.read("first"), testing::StartsWith("clk: input\n"));
    run_program("map", options + folder / "second");
    // Compared as a truth value, since a failed EXPECT_EQ would print both dumps in full.
    EXPECT_TRUE(folder.read("first") == folder.read("second"));
}

// Under the sanitizers an overflow ends the run.
TEST(MAP, takes_the_largest_number_for_a_setting) {
    // 2147483647 is the largest 32-bit int, so adding even 1 to it in an int would overflow.
    const PROGRAM_RESULT result = run_program("map", "--size 1000 --seed 61 --family zandor",
                                              "infer_shift_reg_extra_input_regs = 2147483647");
    EXPECT_EQ(result.exit_code, 0) << result.output;
}

// The value is only looked at while the engine works.
TEST(MAP, vouches_for_nothing_after_an_error) {
    const PROGRAM_RESULT result =
        run_program("map", "--size 1000", "infer_shift_reg_extra_input_regs = many");
    EXPECT_EQ(result.exit_code, 1);
    // The results are still printed after the bad value is met, but the line with Checked has to
    // be missing.
    EXPECT_THAT(result.output, testing::AllOf(HasSubstr("is 'many'"), HasSubstr("saved")));
    EXPECT_THAT(result.output, testing::Not(HasSubstr("Checked")));
}

TEST(MAP, says_when_its_engine_is_missing) {
    const PROGRAM_RESULT result = run_program_without_engine("map");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_THAT(result.output, testing::MatchesRegex("Error: can't load the engine.*libmemfold.so.*"));
}

TEST(MAP, says_when_it_has_no_place_for_memory_files) {
    const PROGRAM_RESULT result = run_command("TMPDIR=/proc '" BIN_DIR "/map'");  // nobody can write there
    EXPECT_EQ(result.exit_code, 1);
    // The pattern has to match the whole output, so one line is all that may come.
    EXPECT_THAT(result.output, testing::MatchesRegex("Error: can't make the folder '/proc/[^\n]*\n"));
}

TEST(MAP, refuses_bad_options_with_one_message) {
    const std::pair<const char*, const char*> CASES[] = {
        {"--size 10", "Error: --size is '10', but must be a number from 1000 to 1000000\n"},
        {"--family kelvo", "Error: --family is 'kelvo', but must be one of teska, zandor, 6\n"},
        {"--dump /no/such/folder/file",
         "Error: can't write '/no/such/folder/file': No such file or directory\n"},
    };
    for (const auto& [options, message] : CASES) {
        const PROGRAM_RESULT result = run_program("map", options);
        EXPECT_EQ(result.exit_code, 1) << options;
        EXPECT_EQ(result.output, message);
    }
}

}  // namespace
