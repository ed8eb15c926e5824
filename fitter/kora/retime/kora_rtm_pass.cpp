#include "fitter/kora/retime/kora_rtm_pass.h"

#include <algorithm>

#include "fitter/kora/retime/kora_rtm_move.h"
#include "fitter/kora/retime/kora_rtm_wire.h"

KORA_RTM_PASS::KORA_RTM_PASS(KORA_RTM_CONTEXT& context)
    : m_context(context),
      m_registry(context),
      m_ranking(context, m_registry),
      m_history(context.design->m_amm),
      m_queue(context, m_registry, m_history) {
    m_context.counters = {};
    m_context.iteration = 0;
    m_context.wns = {};  // so that the first refresh measures every register
    m_context.tdb_api->increm_update_timing();
}

KORA_RTM_PASS::~KORA_RTM_PASS() {
    m_context.tdb_api->track_changed_flops(false);
}

bool KORA_RTM_PASS::CollectFlops() {
    m_registry.CollectFlops();
    const unsigned queue_size = KORA_RTM_QUEUE::GetQueueSize(m_context.settings, m_registry.size());
    kora_rtm_printf(MSG_D_LEVEL_1, "Queue size set to %d.", queue_size);
    m_ranking.SetQueueSize(queue_size);
    m_context.tdb_api->track_changed_flops(true);
    return queue_size > 0;
}

void KORA_RTM_PASS::Run() {
    while (RunIteration()) {
    }
    check_atom_in_lab(m_context);
    m_context.tdb_api->track_changed_flops(false);
    if (m_context.settings.along_wire) RetimeFlopsAlongWire();
}

bool KORA_RTM_PASS::RunIteration() {
    ++m_context.iteration;
    m_ranking.GetRetimeFlops(m_context.wns.Update(), m_last_move_kept);
    m_context.tdb_api->reset_changed_flops();
    const std::vector<RTM_PAIR> pairs = m_queue.RefreshFlops(m_ranking);
    m_last_move_kept = TryMoves(pairs);
    m_registry.SweepAndDeleteRTMFlops();

    if (pairs.empty()) {
        kora_rtm_printf(MSG_D_LEVEL_1, "Stopping since no further improvement can be done.");
        return false;
    }
    if (m_context.counters.non_crit_accepts >= unsigned(m_context.settings.max_non_crit_accepts)) {
        kora_rtm_printf(MSG_D_LEVEL_1,
                        "Stopping on reaching threshold for continuous non-critical acceptances.");
        return false;
    }
    return true;
}

// Until one is kept.
bool KORA_RTM_PASS::TryMoves(const std::vector<RTM_PAIR>& pairs) {
    return std::ranges::any_of(pairs, [&](const RTM_PAIR& pair) {
        return KORA_RTM_MOVE(m_context, m_registry, m_history, pair).Try();
    });
}

void KORA_RTM_PASS::RetimeFlopsAlongWire() {
    m_ranking.GetRetimeFlops(m_context.wns.Update(), /*last_move_kept=*/true);
    m_ranking.SetQueueSize(SIZE_MAX);
    std::vector<const KORA_RTM_FLOP*> flops;  // first all of them: slides change the order
    while (const KORA_RTM_FLOP* flop = m_ranking.Next()) flops.push_back(flop);
    KORA_RTM_WIRE wire(m_context);
    for (const KORA_RTM_FLOP* flop : flops) wire.MoveFlopLocation(*flop);
}
