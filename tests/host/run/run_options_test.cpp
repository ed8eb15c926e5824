/*
 * Starts both programs with an output that can't take their text, and expects exit code 1 and just
 * the error message.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host/run/run_program.h"

namespace {

class OUTPUT : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(ALL, OUTPUT, testing::Values("fit", "map"),
                         [](const auto& info) { return info.param; });

TEST_P(OUTPUT, that_cant_be_written_is_a_failure) {
    // Writes to /dev/full fail for lack of space, and >&- starts the program with its output
    // closed.
    for (const char* arguments : {"--help >/dev/full", "--size 1000 >/dev/full", "--size 1000 >&-"}) {
        // In parentheses, so that errors still arrive here.
        const PROGRAM_RESULT result =
            run_command(std::string("('" BIN_DIR "/") + GetParam() + "' " + arguments + ")");
        EXPECT_EQ(result.exit_code, 1) << arguments;
        EXPECT_EQ(result.output, "Error: can't write all of the output\n") << arguments;
    }
}

}  // namespace
