#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "host/fitter/fitter_host.h"

// The algorithms of one stage, in the order in which they run. Made, run once and destroyed while the
// design view lives.
class KORA_STRATEGY {
public:
    using ALGORITHMS = std::vector<std::unique_ptr<KORA_ALGORITHM_BASE>>;
    enum EMPTY_TAG { EMPTY };

    explicit KORA_STRATEGY(KORA_STRATEGY_TYPE type);    // with the algorithms of that stage
    KORA_STRATEGY(KORA_STRATEGY_TYPE type, EMPTY_TAG);  // with none, for an algorithm that runs on its own
    ~KORA_STRATEGY();
    KORA_STRATEGY(const KORA_STRATEGY&) = delete;
    KORA_STRATEGY& operator=(const KORA_STRATEGY&) = delete;

    void append(std::unique_ptr<KORA_ALGORITHM_BASE> algorithm);
    int Run();  // always 1

    KORA_STRATEGY_TYPE stgy() const { return m_type; }
    const std::string& name() const { return m_name; }
    const ALGORITHMS& algorithms() const { return m_algorithms; }

    // The last retiming before the running algorithm worked on this pair of clocks, and its success rate
    // was at most the minimum: more work on the pair is not worth its time.
    bool retiming_has_stalled(const TDC_INCR_WNS_DOMAIN& domain) const;

private:
    KORA_STRATEGY_TYPE m_type;
    bool m_no_op;
    float m_min_success_rate;
    unsigned m_index = 0;  // of the running algorithm
    std::string m_name;
    ALGORITHMS m_algorithms;
};
