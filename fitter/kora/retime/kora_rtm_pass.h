#pragma once

#include "fitter/kora/retime/kora_rtm_queue.h"

// The work of one retiming pass on the design: tries the moves of the best ranked register, and starts from
// the top again whenever one is kept. While it lives it observes the netlist; nobody else may edit it.
class KORA_RTM_PASS {
public:
    explicit KORA_RTM_PASS(KORA_RTM_CONTEXT& context);
    ~KORA_RTM_PASS();

    bool CollectFlops();  // false: there is none to look at
    void Run();
    bool RunIteration();  // one step of that: the moves of one register. False: the pass is over.

private:
    bool TryMoves(const std::vector<RTM_PAIR>& pairs);
    void RetimeFlopsAlongWire();

    KORA_RTM_CONTEXT& m_context;
    KORA_RTM_REGISTRY m_registry;
    KORA_RTM_RANKING m_ranking;
    KORA_RTM_HISTORY m_history;
    KORA_RTM_QUEUE m_queue;
    bool m_last_move_kept = true;
};
