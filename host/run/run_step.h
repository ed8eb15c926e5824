#pragma once

#include <chrono>
#include <string>
#include <thread>

// A step of a program's work, from construction to destruction. One that takes more than a few seconds
// tells the user that it is running.
class RUN_STEP {
public:
    explicit RUN_STEP(const std::string& what);

    double get_seconds() const;  // so far

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    std::jthread m_watch;
};
