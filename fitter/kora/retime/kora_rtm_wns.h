#pragma once

#include <map>

#include "host/timing/tdc.h"

// The worst slacks from which a pass measures all its margins. They follow the design between two moves,
// and stand still during one.
class KORA_RTM_WNS {
public:
    enum CHANGE { UNCHANGED, NEW_SLACKS, NEW_PAIRS };

    CHANGE Update();  // from the design's timing
    const TDC_WNS_MAP& map() const { return m_map; }
    unsigned version() const { return m_version; }  // counts the changes

    // Stays at its address and shows every update. Null for a pair of clocks that never had a slack.
    const int* GetWorstSlack(const TDC_INCR_WNS_DOMAIN& pair) const;

private:
    unsigned m_version = 0;
    TDC_WNS_MAP m_map;
    std::map<TDC_INCR_WNS_DOMAIN, int> m_worst_slacks;  // nothing is ever erased
};
