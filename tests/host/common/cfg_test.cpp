/*
 * Checks how settings are stored and how their text is read as a switch, an integer, a double or
 * plain text. Values come from cfg_set_value or from the file named by HOST_SETTINGS_FILE, which
 * the file tests set before their first lookup. Each reader takes a default from its caller, and
 * that default holds when the setting is unset or its text does not fit the type asked for.
 */
#include "host/common/cfg.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tests/scratch_folder.h"

namespace {

TEST(CFG, value_or_default) {
    const struct {
        const char* text;
        bool is_on_by_default_off;
        bool is_on_by_default_on;
        int int_value;
        double double_value;
    } rows[] = {
        {"on", true, true, 7, 0.5},
        {"TRUE", true, true, 7, 0.5},
        {"Off", false, false, 7, 0.5},
        {"0", false, false, 0, 0.0},
        {"1", true, true, 1, 1.0},
        {"-12", false, true, -12, -12.0},
        {"+3", false, true, 3, 3.0},
        {"2.25", false, true, 2, 2.25},
        {"fast", false, true, 7, 0.5},
        {"inf", false, true, 7, 0.5},
        {"99999999999", false, true, 7, 99999999999.0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        cfg_set_value("some_setting", row.text);
        // Asking with both defaults shows whether the text decided: "on" gives true twice, while
        // "fast" just returns the default. A number other than 0 and 1 is no switch either. As an
        // integer, "2.25" is cut to 2 and "99999999999" is out of range, though it is a valid
        // double.
        EXPECT_EQ(cfg_is_on("some_setting", false), row.is_on_by_default_off);
        EXPECT_EQ(cfg_is_on("some_setting", true), row.is_on_by_default_on);
        EXPECT_EQ(cfg_get_int_value("some_setting", 7), row.int_value);
        EXPECT_EQ(cfg_get_double_value("some_setting", 0.5), row.double_value);
        EXPECT_EQ(cfg_get_value("some_setting", "none"), row.text);
    }
}

TEST(CFG, empty_text_unsets) {
    cfg_set_value("some_setting", "5");
    // Setting empty text brings the defaults back, for numbers and for plain text alike.
    cfg_set_value("some_setting", "");
    EXPECT_EQ(cfg_get_int_value("some_setting", 7), 7);
    EXPECT_EQ(cfg_get_value("some_setting", "none"), "none");
}

TEST(CFG, settings_file) {
    const SCRATCH_FOLDER folder;
    const std::string path = folder / "settings";
    // Only the first equals sign splits a line, so the value of tricks keeps its own. Spaces
    // around name and value are dropped, and blank lines and comments are skipped.
    std::ofstream(path) << "# a comment\n\n  tricks = roll ; mdup -mi 30 = 1  \nlevel=4\n";
    setenv("HOST_SETTINGS_FILE", path.c_str(), 1);
    EXPECT_EQ(cfg_get_value("tricks", ""), "roll ; mdup -mi 30 = 1");
    EXPECT_EQ(cfg_get_int_value("level", 0), 4);
}

TEST(CFG, a_bad_settings_file_ends_the_process) {
    const SCRATCH_FOLDER folder;
    const std::string path = folder / "settings";
    setenv("HOST_SETTINGS_FILE", path.c_str(), 1);
    const auto expect_message = [&](const std::string& message) {
        // The lookup runs in a child process, which lets the test go on after each exit and try
        // the next bad file.
        EXPECT_EXIT(cfg_get_int_value("level", 0), testing::ExitedWithCode(EXIT_FAILURE),
                    "^Error: settings file .*" + message + "\n$");
    };
    expect_message("can't be read");
    std::ofstream(path) << "level = 4\nlevel 5\n";
    expect_message("line 2 is not \"name = value\"");
    std::filesystem::remove(path);
    // A directory at that path exists but can't be read as a file, and gets the same message as a
    // missing one.
    std::filesystem::create_directory(path);
    expect_message("can't be read");
}

TEST(CFG, a_bad_value_is_told_once_and_its_default_holds) {
    const SCRATCH_FOLDER folder;
    const std::string path = folder / "settings";
    std::ofstream(path) << "level = high\nfactor = x2\ncheck = yes\nfine = 3\n";
    setenv("HOST_SETTINGS_FILE", path.c_str(), 1);
    // A good value is read first: the bad ones in the same file don't count until someone asks for
    // them.
    EXPECT_EQ(cfg_get_int_value("fine", 0), 3);
    EXPECT_FALSE(cfg_has_bad_value());
    testing::internal::CaptureStderr();
    // The second round must return the same defaults without adding to the captured text.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(cfg_get_int_value("level", 7), 7);
        EXPECT_EQ(cfg_get_double_value("factor", 0.5), 0.5);
        EXPECT_TRUE(cfg_is_on("check", true));
    }
    EXPECT_EQ(
        testing::internal::GetCapturedStderr(),
        "Error: setting 'level' is 'high', but must be a number from -2147483648 to 2147483647: its default "
        "holds\n"
        "Error: setting 'factor' is 'x2', but must be a number: its default holds\n"
        "Error: setting 'check' is 'yes', but must be on or off: its default holds\n");
    EXPECT_TRUE(cfg_has_bad_value());
}

}  // namespace
