#pragma once

#include <cstdio>
#include <cstdlib>

// A broken promise inside the program: names the condition and ends the process.
class MSG_INTERNAL_ERROR {
public:
    [[noreturn]] static void report(const char* condition, const char* module, const char* source, int line) {
        std::fflush(stdout);  // what was printed before says how it came to this
        std::fprintf(stderr, "Internal Error: %s, %s, %d: %s\n", module, source, line, condition);
        std::fflush(stderr);
        std::abort();
    }
};
