/*
 * Runs the fit program as a user would and judges it by its exit code, its printed text and the
 * netlist it dumps. Options go on the command line, while settings are handed over as the text of
 * a settings file. Successful runs are checked for better clocks and repeatable results. The
 * failing ones cover a missing engine, bad options and settings, and output that can't be written.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "tests/host/run/run_program.h"
#include "tests/scratch_folder.h"

namespace {

using testing::HasSubstr;

// The gain of each clock in per cent.
std::vector<double> get_gains(const std::string& report) {
    std::vector<double> gains;
    std::istringstream lines(report);
    for (std::string line; std::getline(lines, line);) {
        // The number starts at the last sign in the line, so a loss stays negative, and stod stops
        // at the first character that is no longer part of it. A clock line without any sign would
        // make substr throw.
        if (line.starts_with("  clk")) gains.push_back(std::stod(line.substr(line.find_last_of("+-"))));
    }
    return gains;
}

class FIT_FAMILY : public testing::TestWithParam<const char*> {};
// The family's name becomes part of the test's name, so it must be unique and consist of
// characters that GoogleTest accepts there.
INSTANTIATE_TEST_SUITE_P(ALL, FIT_FAMILY, testing::Values("zandor", "teska", "kelvo", "morpa"),
                         [](const auto& info) { return info.param; });

TEST_P(FIT_FAMILY, gets_faster_clocks_and_the_same_netlist_every_time) {
    const SCRATCH_FOLDER folder;
    const std::string options = std::string("--size 1000 --seed 3 --family ") + GetParam() + " --dump ";
    const PROGRAM_RESULT result = run_program("fit", options + folder / "first");
    EXPECT_EQ(result.exit_code, 0);
    for (const char* text :
         {"1000 atoms, seed 3", "LABs", "Registers", "WNS", "TNS", "in the LABs", "Checked"})
        EXPECT_THAT(result.output, HasSubstr(text));
    // One clock with more than 5 per cent is enough; the others may gain less.
    EXPECT_THAT(get_gains(result.output), testing::Contains(testing::Gt(5))) << result.output;
    run_program("fit", options + folder / "second");
    // Two empty dumps would be equal too, so the first must be shown to hold something.
    EXPECT_NE(folder.read("first"), "");
    // Comparing inside EXPECT_TRUE keeps two whole netlists out of the failure message.
    EXPECT_TRUE(folder.read("first") == folder.read("second"));
}

TEST(FIT, the_users_file_overrides_the_flow_and_its_misspelt_names_are_told) {
    const SCRATCH_FOLDER folder;
    run_program("fit", "--size 1000 --dump " + folder / "built_in");
    const PROGRAM_RESULT result =
        run_program("fit", "--size 1000 --dump " + folder / "own",
                    "kora_post_quench_tricks =\nkora_run_late_retime = off\nkora_regpak = on\n");
    EXPECT_EQ(result.exit_code, 0);
    // A different netlist shows that the settings took effect, and the misspelt third one costs a
    // warning but not the exit code.
    EXPECT_FALSE(folder.read("own") == folder.read("built_in"));
    EXPECT_THAT(result.output, testing::EndsWith(".\nWarning: nothing read the setting 'kora_regpak': "
                                                 "it is misspelt, or has no effect in this run\n"));
}

TEST(FIT, shows_the_timing_reports_that_a_script_asks_for) {
    const SCRATCH_FOLDER folder;
    // The temporary stream is closed at the end of this statement, so the script is complete on
    // disk before the program starts.
    std::ofstream(folder / "script") << "report_timing\n";
    const PROGRAM_RESULT result =
        run_program("fit", "--size 100", "kora_run_unit_script = " + folder / "script");
    EXPECT_THAT(result.output, HasSubstr("report_timing: worst path from clock"));
    EXPECT_THAT(run_program("fit", "--size 100").output, testing::Not(HasSubstr("Info")));
}

// Under the sanitizers an overflow ends the run.
TEST(FIT, takes_the_largest_number_for_a_setting) {
    std::string settings;
    // This is the largest signed 32-bit number, so adding even 1 to it in an int would overflow.
    for (const std::string name : {"kora_talvi_lut_input", "kora_rdup_max_fanout"})
        settings += name + " = 2147483647\n";
    const PROGRAM_RESULT result = run_program("fit", "--size 120", settings + "kora_run_pre_apl_retime = on");
    EXPECT_EQ(result.exit_code, 0) << result.output;
}

TEST(FIT, says_when_its_engine_is_missing) {
    const PROGRAM_RESULT result = run_program_without_engine("fit");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_THAT(result.output, testing::MatchesRegex("Error.*Can't load.*libkora.so.*"));
}

TEST(FIT, bad_options_get_one_message) {
    const struct {
        const char* options;
        const char* message;
    } rows[] = {
        {"--size 0", "Error: --size is '0', but must be a number from 100 to 1000000\n"},
        {"--size 12x", "Error: --size is '12x', but must be a number from 100 to 1000000\n"},
        {"--size 99999999999", "Error: --size is '99999999999', but must be a number from 100 to 1000000\n"},
        {"--seed -1", "Error: --seed is '-1', but must be a number from 0 to 2147483647\n"},
        {"--seed", "Error: option --seed needs a value\n"},
        {"--family none", "Error: --family is 'none', but must be one of zandor, teska, kelvo, morpa\n"},
        {"--speed 3", "Error: unknown option '--speed'; --help shows the options\n"},
        {"--dump /no/such/folder/file",
         "Error: can't write '/no/such/folder/file': No such file or directory\n"},
    };
    // The whole output is compared, so a second message or any part of a report would fail the
    // row. The value is quoted as it was typed, even where it is too large for an int.
    for (const auto& row : rows) {
        const PROGRAM_RESULT result = run_program("fit", row.options);
        EXPECT_EQ(result.exit_code, 1) << row.options;
        EXPECT_EQ(result.output, row.message);
    }
}

// The disk may be full long after the options were looked at.
TEST(FIT, a_dump_that_cant_be_finished_is_a_failure) {
    // On Linux this device can be opened like a file but refuses each write for lack of space. The
    // check of the options therefore passes, and the error comes when the netlist is written.
    const PROGRAM_RESULT result = run_program("fit", "--size 100 --dump /dev/full");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_THAT(result.output, HasSubstr("Can't write the netlist to /dev/full"));
}

TEST(FIT, an_error_that_the_engine_posts_is_a_failure) {
    const SCRATCH_FOLDER folder;
    std::ofstream(folder / "settings") << "kora_dump_netlist = on\n";
    // Nobody can write files there.
    const PROGRAM_RESULT result = run_command("cd /proc && HOST_SETTINGS_FILE=" + folder / "settings" +
                                              " '" BIN_DIR "/fit' --size 100");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_THAT(result.output, HasSubstr("Can't write the netlist to Early_kora.pre.atom"));
    // A successful run prints this word, so its absence shows that the run did not carry on to its
    // usual end after the error.
    EXPECT_THAT(result.output, testing::Not(HasSubstr("Checked")));
}

TEST(FIT, a_bad_setting_ends_it_before_it_begins) {
    const PROGRAM_RESULT result = run_program("fit", "", "msg_debug_level = high\n");
    EXPECT_EQ(result.exit_code, 1);
    // Comparing the whole output shows that no part of a report was printed before the program
    // gave up.
    EXPECT_EQ(result.output,
              "Error: setting 'msg_debug_level' is 'high', "
              "but must be a number from -2147483648 to 2147483647: its default holds\n");
}

}  // namespace
