#pragma once

#include <optional>
#include <unordered_set>
#include <vector>

#include "fitter/kora/retime/kora_rtm_history.h"
#include "fitter/kora/retime/kora_rtm_ranking.h"

// Finds the moves to try next: those of the first register in the ranking, from its cursor on, that has any.
class KORA_RTM_QUEUE {
public:
    KORA_RTM_QUEUE(KORA_RTM_CONTEXT& context, const KORA_RTM_REGISTRY& registry,
                   const KORA_RTM_HISTORY& history)
        : m_context(context), m_registry(registry), m_history(history) {}

    static unsigned GetQueueSize(const KORA_RTM_SETTINGS& settings, size_t flops);

    std::vector<RTM_PAIR> RefreshFlops(KORA_RTM_RANKING& ranking);  // best first; none at the ranking's end

private:
    using OUTPUTS = std::vector<CDB_ATOM_OTERM*>;
    using VISITED = std::unordered_set<const CDB_ATOM_OTERM*>;

    // The registers of a move: those that decide its margin on their critical side, and the least margin
    // that any has to spare on the other.
    struct MOVERS {
        std::vector<KORA_RTM_FLOP*> contenders;
        int spare_margin = INT_MAX;
    };

    OUTPUTS GetFanoutNodes(KORA_RTM_FLOP& flop) const;
    std::vector<unsigned> FindCriticalLuts(const KORA_RTM_FLOP& flop) const;
    OUTPUTS GetFaninNode(const KORA_RTM_FLOP& flop) const;
    std::optional<RTM_PAIR> ProcessNode(CDB_ATOM_OTERM* output, bool forward, VISITED& visited) const;
    KORA_RTM_FLOP* GetFlop(const CDB_ATOM_NODE* atom) const;
    bool AddFaninFlops(const CDB_ATOM_OTERM* output, MOVERS& movers) const;
    bool AddFanoutFlops(const CDB_ATOM_OTERM* output, MOVERS& movers) const;
    bool AddsFlopsInVain(const OUTPUTS& cells, const KORA_RTM_FLOP& flop) const;  // when moved back
    void Print(const std::vector<RTM_PAIR>& pairs) const;

    KORA_RTM_CONTEXT& m_context;
    const KORA_RTM_REGISTRY& m_registry;
    const KORA_RTM_HISTORY& m_history;
};
