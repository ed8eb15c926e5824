#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

struct PROGRAM_RESULT {
    int exit_code;
    std::string output;  // errors too
};

inline PROGRAM_RESULT run_program(const std::string& program, const std::string& options) {
    PROGRAM_RESULT result;
    std::FILE* pipe = popen(("'" BIN_DIR "/" + program + "' " + options + " 2>&1").c_str(), "r");
    char text[4096];
    while (const size_t size = std::fread(text, 1, sizeof text, pipe)) result.output.append(text, size);
    const int status = pclose(pipe);
    result.exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return result;
}
