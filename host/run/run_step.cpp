/*
 * Starts a watcher thread with each step, which names the step on stderr if it outlasts PATIENCE.
 */
#include "host/run/run_step.h"

#include <condition_variable>
#include <cstdio>
#include <mutex>

namespace {

constexpr std::chrono::seconds PATIENCE(3);

void tell_unless_ended_soon(std::stop_token ended, const std::string& what) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    // The predicate never holds, so the wait ends at the time limit, or at once when m_watch is
    // destroyed: std::jthread then requests a stop and joins.
    std::condition_variable_any().wait_for(lock, ended, PATIENCE, [] { return false; });
    if (!ended.stop_requested()) std::fprintf(stderr, "%s ...\n", what.c_str());
}

}  // namespace

RUN_STEP::RUN_STEP(const std::string& what) : m_watch(tell_unless_ended_soon, what) {}

double RUN_STEP::get_seconds() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - m_start).count();
}
