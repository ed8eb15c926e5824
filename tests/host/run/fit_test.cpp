#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "tests/host/run/run_program.h"
#include "tests/scratch_folder.h"

namespace {

using testing::HasSubstr;

TEST(FIT, reports_device_use_and_timing) {
    const SCRATCH_FOLDER folder;
    const std::string options = "--size 2000 --seed 3 --family morpa";
    const PROGRAM_RESULT result = run_program("fit", options + " --dump " + folder / "dump");
    EXPECT_EQ(result.exit_code, 0);
    for (const char* text : {"2000 atoms, seed 3", "LABs", "Registers", "WNS", "TNS", "clk_fast"})
        EXPECT_THAT(result.output, HasSubstr(text));
    EXPECT_NE(folder.read("dump"), "");
    EXPECT_EQ(run_program("fit", options).output, result.output);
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
    for (const auto& row : rows) {
        const PROGRAM_RESULT result = run_program("fit", row.options);
        EXPECT_EQ(result.exit_code, 1) << row.options;
        EXPECT_EQ(result.output, row.message);
    }
}

// The disk may be full long after the options were looked at.
TEST(FIT, a_dump_that_cant_be_finished_is_a_failure) {
    const PROGRAM_RESULT result = run_program("fit", "--size 100 --dump /dev/full");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_THAT(result.output, HasSubstr("Can't write the netlist to /dev/full"));
}

TEST(FIT, a_bad_setting_ends_it_before_it_begins) {
    const SCRATCH_FOLDER folder;
    const std::string path = folder / "settings";
    std::ofstream(path) << "msg_debug_level = high\n";
    setenv("HOST_SETTINGS_FILE", path.c_str(), 1);
    const PROGRAM_RESULT result = run_program("fit", "");
    unsetenv("HOST_SETTINGS_FILE");
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_EQ(result.output,
              "Error: setting 'msg_debug_level' is 'high', "
              "but must be a number from -2147483648 to 2147483647: its default holds\n");
}

}  // namespace
