#include "host/common/cfg.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fstream>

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
        EXPECT_EQ(cfg_is_on("some_setting", false), row.is_on_by_default_off);
        EXPECT_EQ(cfg_is_on("some_setting", true), row.is_on_by_default_on);
        EXPECT_EQ(cfg_get_int_value("some_setting", 7), row.int_value);
        EXPECT_EQ(cfg_get_double_value("some_setting", 0.5), row.double_value);
        EXPECT_EQ(cfg_get_value("some_setting", "none"), row.text);
    }
}

TEST(CFG, empty_text_unsets) {
    cfg_set_value("some_setting", "5");
    cfg_set_value("some_setting", "");
    EXPECT_EQ(cfg_get_int_value("some_setting", 7), 7);
    EXPECT_EQ(cfg_get_value("some_setting", "none"), "none");
}

TEST(CFG, settings_file) {
    const std::string path = testing::TempDir() + "cfg_test_settings";
    std::ofstream(path) << "# a comment\n\n  tricks = roll ; mdup -mi 30 = 1  \nlevel=4\n";
    setenv("HOST_SETTINGS_FILE", path.c_str(), 1);
    EXPECT_EQ(cfg_get_value("tricks", ""), "roll ; mdup -mi 30 = 1");
    EXPECT_EQ(cfg_get_int_value("level", 0), 4);
    std::remove(path.c_str());
}

TEST(CFG, unreadable_settings_file_ends_the_process) {
    setenv("HOST_SETTINGS_FILE", "/no/such/file", 1);
    EXPECT_EXIT(cfg_is_on("any", false), testing::ExitedWithCode(EXIT_FAILURE),
                "/no/such/file.*cannot be read");
}

}  // namespace
