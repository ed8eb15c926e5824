/*
 * Writes the settings to a scratch file, runs this program again for the current test alone, and
 * turns the exit status of that process into an expectation.
 */
#include "tests/restart_with_settings.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/scratch_folder.h"

bool restart_with_settings(const std::string& lines) {
    if (getenv("TEST_IS_RESTARTED")) return true;
    const SCRATCH_FOLDER folder;
    const std::string file = folder / "settings";
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the child starts.
    std::ofstream(file) << lines << '\n';
    const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string filter = std::string("--gtest_filter=") + test->test_suite_name() + "." + test->name();
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");

    const pid_t child = fork();
    if (child == 0) {
        setenv("TEST_IS_RESTARTED", "1", 1);
        setenv("HOST_SETTINGS_FILE", file.c_str(), 1);
        execl(program.c_str(), program.c_str(), filter.c_str(), nullptr);
        // Reached only when execl fails; _exit leaves the buffers and exit handlers copied from
        // the parent alone.
        _exit(127);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "with the settings " << lines;
    return false;
}
