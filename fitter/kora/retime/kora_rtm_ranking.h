#pragma once

#include <map>
#include <set>
#include <vector>

#include "fitter/kora/retime/kora_rtm_registry.h"

// The registers whose two sides are uneven enough for a move, best first, and a cursor that walks them.
//
// A kept move often changes the worst slack, and with it every margin. Registers of one pair of clocks keep
// their order then, so each pair has a sorted group that outlasts the change, and the walk merges the groups
// as far as it gets. Only registers between several pairs are measured anew.
class KORA_RTM_RANKING {
public:
    KORA_RTM_RANKING(KORA_RTM_CONTEXT& context, KORA_RTM_REGISTRY& registry);
    ~KORA_RTM_RANKING();
    KORA_RTM_RANKING(const KORA_RTM_RANKING&) = delete;

    // Brings records, costs and order up to date, and puts the cursor before the best register. After
    // moves that were all undone there is nothing to do, and the walk goes on unless it is at its end.
    void GetRetimeFlops(KORA_RTM_WNS::CHANGE change, bool last_move_kept);

    KORA_RTM_FLOP* Next();                                   // null at the end
    void SetQueueSize(size_t size) { m_queue_size = size; }  // the walk ends after so many

private:
    using FLOPS = std::vector<KORA_RTM_FLOP*>;
    using GROUP = std::set<KORA_RTM_FLOP*, KORA_RTM_FLOP_PTR_LT>;
    struct HEAD {
        GROUP::const_iterator next, end;
    };

    FLOPS RefreshChangedAtoms(bool last_move_kept);
    bool GetChangedFlops(FLOPS& flops);
    void Rank(FLOPS flops);
    void ComputeCost(KORA_RTM_FLOP& flop, bool update) const;
    void Remove(KORA_RTM_FLOP* flop);
    HEAD* FindBestHead();
    void Rewind();

    KORA_RTM_CONTEXT& m_context;
    KORA_RTM_REGISTRY& m_registry;

    // A record leaves both before its costs or its validity change. The order of the groups decides nothing.
    std::map<const int*, GROUP> m_groups;                        // by the records' worst_slack()
    std::set<KORA_RTM_FLOP*, KORA_RTM_FLOP_PTR_ID_CMP> m_mixed;  // of several pairs, ranked or not

    std::vector<HEAD> m_heads;  // of the groups, once the walk has begun
    size_t m_cursor = 0;        // registers walked
    size_t m_queue_size = SIZE_MAX;
};
