#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host/run/run_program.h"
#include "tests/scratch_folder.h"

namespace {

using testing::HasSubstr;

TEST(MAP, shows_the_netlist_and_the_memories_in_it) {
    const SCRATCH_FOLDER folder;
    const std::string options = "--size 20000 --seed 3 --family 6";
    const PROGRAM_RESULT result = run_program("map", options + " --dump " + folder / "dump");
    EXPECT_EQ(result.exit_code, 0);
    for (const char* text : {"gates, seed 3", "dff", "synchronous ram", "Memories", "Near misses"}) {
        EXPECT_THAT(result.output, HasSubstr(text));
    }
    EXPECT_THAT(folder.read("dump"), testing::StartsWith("clk: input\n"));
    EXPECT_EQ(run_program("map", options).output, result.output);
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
