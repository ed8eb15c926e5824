#pragma once

#include <cstdio>
#include <cstdlib>
#include <source_location>

// A broken promise inside the program: names the condition and ends the process.
class MSG_INTERNAL_ERROR {
public:
    // Source and line are those of the call, unless others are given.
    [[noreturn]] static void report(const char* condition, const char* module,
                                    const char* source = std::source_location::current().file_name(),
                                    int line = std::source_location::current().line()) {
        std::fflush(stdout);  // what was printed before says how it came to this
        std::fprintf(stderr, "Internal Error: %s, %s, %d: %s\n", module, source, line, condition);
        std::fflush(stderr);
        std::abort();
    }
};
