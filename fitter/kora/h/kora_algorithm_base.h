#pragma once

#include <cstddef>
#include <functional>
#include <mutex>

#include "host/timing/tdc.h"

class KORA_STRATEGY;

// The value that stands for every pair of clocks.
inline constexpr TDC_INCR_WNS_DOMAIN KORA_ALL_DOMAINS{};

// What an algorithm's `type` answers.
enum KORA_ALGORITHM_TYPE : int {
    KORA_ALGORITHM_RETIME = 0,
    KORA_ALGORITHM_DISPATCH = 1,
    KORA_ALGORITHM_UNIT = 2,
    KORA_ALGORITHM_SHIFTREG = 3,
    KORA_ALGORITHM_REGPACK = 4,
    KORA_ALGORITHM_PLACEMENT = 5,  // of registers, with duplication or by convex hull
    KORA_ALGORITHM_QDUP = 6,
};

// One step of a stage, for one pair of clocks or for all. A stage makes all its algorithms before the
// first one runs: a constructor reads settings, and leaves the design to `Run`.
class KORA_ALGORITHM_BASE {
public:
    // The name is a static text. The strategy outlives the algorithm.
    KORA_ALGORITHM_BASE(const char* name, KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);
    virtual ~KORA_ALGORITHM_BASE();
    KORA_ALGORITHM_BASE(const KORA_ALGORITHM_BASE&) = delete;
    KORA_ALGORITHM_BASE& operator=(const KORA_ALGORITHM_BASE&) = delete;

    virtual int type() const = 0;
    virtual float SuccessRate() const { return 0; }  // share of the tried moves that were kept
    virtual int Run() = 0;

    int Execute();  // `Run` between the two debug lines below
    int Prelude();
    int Postlude();

    const char* name() const { return m_name; }
    const TDC_INCR_WNS_DOMAIN& domain() const { return m_domain; }

    // Calls body(i, a, b) for each i below n, on several threads that end with the loop. A body writes
    // only to its own result, holds m_mutex for whatever it shares, and never edits the netlist.
    void KoraParallelTask(std::function<void(size_t, int, bool)> body, size_t n, int a, bool b);

protected:
    KORA_STRATEGY* m_stgy;  // null only for the tester of single commands
    TDC_INCR_WNS_DOMAIN m_domain;
    std::mutex m_mutex;
    const char* m_name;
    int m_num_threads;
};
