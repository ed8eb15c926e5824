#pragma once

#include <unordered_set>

#include "synth/infer/opt_ram_block_candidate.h"

// The registers that RAMs were recognised from. They stand in the design, and leave it once nothing but memory
// blocks reads them.
class OPT_RAM_REGISTER_BANKS {
public:
    // As if all marked candidates became blocks. Those that will share one are not paired yet.
    explicit OPT_RAM_REGISTER_BANKS(const OPT_CANDIDATES& cands);

    int get_n_leaving() const { return int(m_leaving.size()); }
    // Bits of the candidate that cost no register when it is turned away: theirs stays anyway, or there is none.
    int count_staying(const OPT_RAM_BLOCK_CANDIDATE* cand) const;
    void keep(const OPT_RAM_BLOCK_CANDIDATE* cand);  // it was turned away

private:
    std::unordered_set<const CDB_SGATE_NODE*> m_leaving;
};
