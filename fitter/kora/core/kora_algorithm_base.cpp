/*
 * Gives the algorithms a common frame: Execute logs the start, calls the algorithm's own Run and
 * logs the end. It also offers a loop that starts on the calling thread and brings in workers only
 * if it proves long. The constructor fixes the number of threads for that loop, which is 1 when
 * multithreading is switched off.
 */
#include "fitter/kora/h/kora_algorithm_base.h"

#include <tbb/blocked_range.h>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <chrono>
#include <climits>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/common/cfg.h"
#include "host/common/gen.h"

KORA_ALGORITHM_BASE::KORA_ALGORITHM_BASE(const char* name, KORA_STRATEGY* strategy,
                                         TDC_INCR_WNS_DOMAIN domain)
    : m_stgy(strategy),
      m_domain(domain),
      m_name(name),
      m_num_threads(cfg_is_on("kora_run_multi_thread", true) ? PUT_PROCESSOR_MANAGER::get_max_threads(INT_MAX)
                                                             : 1) {}

KORA_ALGORITHM_BASE::~KORA_ALGORITHM_BASE() = default;

int KORA_ALGORITHM_BASE::Execute() {
    Prelude();
    const int result = Run();
    // Not reached if Run throws, so the closing line in the log means that Run returned.
    Postlude();
    return result;
}

int KORA_ALGORITHM_BASE::Prelude() {
    kora_msg_debug("Starting %s", m_name);
    return 1;
}

int KORA_ALGORITHM_BASE::Postlude() {
    kora_msg_debug("Done running %s", m_name);
    return 1;
}

// Calls body once for each index below n. Past the first stretch, calls may overlap and come in
// any order, so body must not rely on the order or share unguarded state.
void KORA_ALGORITHM_BASE::KoraParallelTask(std::function<void(size_t, int, bool)> body, size_t n, int a,
                                           bool b) {
    // Starting and ending workers takes longer than most loops do: they join only one that proves long.
    constexpr auto TIME_ALONE = std::chrono::milliseconds(10);
    constexpr size_t INDICES_PER_LOOK = 8;  // at the clock
    const auto deadline = std::chrono::steady_clock::now() + TIME_ALONE;
    size_t next = 0;
    while (next < n) {
        body(next++, a, b);
        // The clock is read after every eighth index, so slow bodies can overrun the 10 ms. With
        // one thread the loop simply runs to its end.
        if (m_num_threads > 1 && next % INDICES_PER_LOOK == 0 && std::chrono::steady_clock::now() > deadline)
            break;
    }
    if (next == n) return;

    const auto run_range = [&](const tbb::blocked_range<size_t>& range) {
        for (size_t i = range.begin(); i != range.end(); ++i) body(i, a, b);
    };
    tbb::task_scheduler_handle scheduler(tbb::attach{});
    tbb::task_arena(m_num_threads).execute([&] {
        // Goes on from the first index not yet done: if 64 of 1000 are finished, the workers share
        // 64 to 999.
        tbb::parallel_for(tbb::blocked_range<size_t>(next, n), run_range);
    });
    // Waits for the workers to end. That fails, harmlessly, while the host has work of its own for them.
    tbb::finalize(scheduler, std::nothrow);
}
