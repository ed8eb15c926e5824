/*
 * Keeps the algorithms of a stage in the order they were appended and executes them one after
 * another. The position of the running one is a member, so that an algorithm can ask during its
 * turn how the retiming before it went. The switch that skips the stage and the rate that marks a
 * stall are read once, at construction.
 */
#include "fitter/kora/h/kora_strategy.h"

#include <cerrno>
#include <cmath>
#include <cstdlib>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/common/cfg.h"

namespace {

const char* name_of(KORA_STRATEGY_TYPE type) {
    switch (type) {
        case KORA_POST_APL_BLE:
            return "KORA::Post APL BLE";
        case KORA_POST_CLUSTER:
            return "KORA::Post Cluster";
        case KORA_POST_LEGALISER:
            return "KORA::Post Legalizer";
        case KORA_POST_QUENCH:
            return "KORA::Post Quench";
        case KORA_PRE_APL_BLE:
            return "KORA::Pre APL BLE";
    }
    return "Unknown";
}

float read_min_success_rate() {
    constexpr float DEFAULT_RATE = 0.3f;
    const std::string text = cfg_get_value("kora_rtm_min_success_rate", "");
    if (text.empty()) return DEFAULT_RATE;

    char* rest = nullptr;
    errno = 0;
    const float rate = std::strtof(text.c_str(), &rest);
    // "1e50" fails by ERANGE, "inf" and "nan" by isfinite. errno is cleared above because strtof
    // sets it only on an error.
    if (rest != text.c_str() && errno != ERANGE && std::isfinite(rate)) return rate;
    MSG_W message(nullptr);
    message.fill_args(
        "The setting kora_rtm_min_success_rate is \"%1!s!\", which is no number: its default "
        "holds/KORA_BAD_SUCCESS_RATE",
        text.c_str());
    message.post();
    return DEFAULT_RATE;
}

}  // namespace

KORA_STRATEGY::KORA_STRATEGY(KORA_STRATEGY_TYPE type, EMPTY_TAG)
    : m_type(type),
      m_no_op(cfg_is_on("kora_no_op", false)),
      m_min_success_rate(read_min_success_rate()),
      m_name(name_of(type)) {}

KORA_STRATEGY::~KORA_STRATEGY() = default;

void KORA_STRATEGY::append(std::unique_ptr<KORA_ALGORITHM_BASE> algorithm) {
    m_algorithms.push_back(std::move(algorithm));
}

int KORA_STRATEGY::Run() {
    if (m_no_op) {
        kora_msg_debug("Skipping KORA Optimizations");
        return 1;
    }
    for (m_index = 0; m_index < m_algorithms.size(); ++m_index) m_algorithms[m_index]->Execute();
    return 1;
}

bool KORA_STRATEGY::retiming_has_stalled(const TDC_INCR_WNS_DOMAIN& domain) const {
    // Walks back from the algorithm before the running one; the nearest retiming decides alone, so
    // one on another domain answers false. Testing before the decrement ends the loop at 0 without
    // wrapping the unsigned index.
    for (unsigned i = m_index; i-- > 0;) {
        const KORA_ALGORITHM_BASE& earlier = *m_algorithms[i];
        if (earlier.type() != KORA_ALGORITHM_RETIME) continue;
        return earlier.domain() == domain && earlier.SuccessRate() <= m_min_success_rate;
    }
    return false;
}
