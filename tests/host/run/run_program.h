/*
 * Runs the built programs through the shell and hands back their exit code and output. Both
 * run_program functions prepare a scratch folder that lasts until the command has ended, then
 * leave the rest to run_command.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "tests/scratch_folder.h"

struct PROGRAM_RESULT {
    int exit_code;
    std::string output;  // errors too
};

inline PROGRAM_RESULT run_command(const std::string& command) {
    PROGRAM_RESULT result;
    std::FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    char text[4096];
    while (const size_t size = std::fread(text, 1, sizeof text, pipe)) result.output.append(text, size);
    const int status = pclose(pipe);
    // A program killed by a signal has no exit code; -1 can't be mistaken for one, as those go
    // from 0 to 255.
    result.exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return result;
}

// In an empty folder, which must stay empty.
inline PROGRAM_RESULT run_program(const std::string& program, const std::string& options,
                                  const std::string& settings = "") {
    const SCRATCH_FOLDER folder;
    std::ofstream(folder / "settings") << settings;
    std::filesystem::create_directory(folder / "current");
    const PROGRAM_RESULT result =
        run_command("cd " + folder / "current" + " && HOST_SETTINGS_FILE=../settings '" BIN_DIR "/" +
                    program + "' " + options);
    EXPECT_TRUE(std::filesystem::is_empty(folder / "current"));
    return result;
}

inline PROGRAM_RESULT run_program_without_engine(const std::string& program) {
    const SCRATCH_FOLDER folder;
    std::filesystem::create_directory(folder / "bin");
    std::filesystem::copy(BIN_DIR "/" + program, folder / "bin");
    // The copy runs from a folder that holds nothing else, so no engine lies beside it.
    return run_command(folder / "bin" + "/" + program);
}
