#pragma once

#include <map>
#include <memory>

#include "host/common/dev.h"
#include "host/synth/ssc_timing.h"

using INFER_SLACKS = std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>;

// The slack in ps that an input needs to spare before it may feed a memory block of the family. What outputs
// and shift registers need are multiples of it.
int infer_get_block_input_slack(DEV_FAMILY_ENUM family);

// An inferencer's hold on the slack map that the host passes from one inferencer to the next, so that the
// netlist is analysed once. The map has one owner at a time: a map made here is ours until the host takes it.
class INFER_TIMING_MAP {
public:
    INFER_SLACKS* get() const { return m_map; }  // null when there is none
    // For the number that the analysis gives with the map.
    int* get_value_place() { return &m_timing_info_value; }

    // The host's side.
    void hand_in(INFER_SLACKS* map, int value);
    INFER_SLACKS* hand_out(int* value) const;

    // Call at the start of a run: whoever took the map since the last one may have deleted it.
    void forget_if_handed_out();
    INFER_SLACKS* make_empty();  // deletes the map before, as does the next
    void discard();

private:
    INFER_SLACKS* m_map = nullptr;
    int m_timing_info_value = 0;
    // The host's interface takes the map through a const operation.
    mutable std::unique_ptr<INFER_SLACKS> m_made_here;  // m_map, or null
    mutable bool m_is_handed_out = false;
};
