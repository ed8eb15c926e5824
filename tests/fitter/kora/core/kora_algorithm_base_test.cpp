/*
 * Tests the wrapper that announces a run and the parallel loop of the algorithm base class.
 * `COUNTER` derives from that class to reach the loop, and it records how often each index was
 * visited and by which threads. The tests compare these records for loops of several lengths and
 * with threading turned off.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "host/common/gen.h"
#include "tests/fitter/kora/support/debug_lines.h"

namespace {

class COUNTER : public KORA_ALGORITHM_BASE {
public:
    COUNTER() : KORA_ALGORITHM_BASE("Counter", nullptr, KORA_ALL_DOMAINS) {}
    int type() const override { return KORA_ALGORITHM_QDUP; }
    int Run() override { return 7; }

    // How often each index was visited with the arguments given.
    std::vector<int> count_visits(size_t n) {
        std::vector<int> visits(n);
        const auto visit = [&](size_t i, int a, bool b) {
            // Needs no lock, as each index has its own element. A repeated visit gives 2, and
            // wrong arguments give 0.
            visits[i] += a == 42 && b;
            // The pause keeps one thread from finishing the loop before others have joined in.
            std::this_thread::sleep_for(std::chrono::microseconds(200));
            // The set is shared by the threads, and inserting into it is not thread-safe.
            const std::lock_guard lock(m_mutex);
            threads.insert(std::this_thread::get_id());
        };
        KoraParallelTask(visit, n, 42, true);
        return visits;
    }

    std::set<std::thread::id> threads;
};

// A thread that was joined may stay listed for a moment.
bool is_only_thread() {
    // Polls for about a second before giving up.
    for (int tries = 0; tries < 1000; ++tries) {
        const std::filesystem::directory_iterator tasks("/proc/self/task");
        if (std::distance(begin(tasks), end(tasks)) == 1) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return false;
}

TEST(KORA_ALGORITHM_BASE, announces_its_run_and_hands_on_the_result) {
    DEBUG_LINES lines;
    EXPECT_EQ(COUNTER().Execute(), 7);
    EXPECT_THAT(lines.take(), testing::ElementsAre("Starting Counter", "Done running Counter"));
}

TEST(KORA_ALGORITHM_BASE, the_parallel_loop_visits_each_index_once_and_leaves_no_thread) {
    COUNTER counter;
    // A short loop follows the long one, to show that nothing is left over from it.
    for (const size_t n : {0, 1, 500, 3}) {
        EXPECT_EQ(counter.count_visits(n), std::vector<int>(n, 1));
        EXPECT_TRUE(is_only_thread());
    }
    // `threads` has gathered the ids of all four loops by now.
    EXPECT_EQ(counter.threads.size() > 1, PUT_PROCESSOR_MANAGER::get_max_threads(2) > 1);
}

TEST(KORA_ALGORITHM_BASE, a_short_loop_starts_no_thread) {
    COUNTER counter;
    counter.count_visits(8);
    EXPECT_THAT(counter.threads, testing::ElementsAre(std::this_thread::get_id()));
}

TEST(KORA_ALGORITHM_BASE, the_parallel_loop_can_be_kept_on_one_thread) {
    cfg_set_value("kora_run_multi_thread", "off");
    COUNTER counter;
    EXPECT_EQ(counter.count_visits(500), std::vector<int>(500, 1));
    EXPECT_THAT(counter.threads, testing::ElementsAre(std::this_thread::get_id()));
}

}  // namespace
