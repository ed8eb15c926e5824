#pragma once

#include "ktl/ktl_hash_set_lite.h"

class CDB_ATOM_NODE;

// The atoms that a pass changed in ways that the timing graph does not follow by itself. One
// re-annotation at the end of the pass brings their cells, connections and delays in line.
class KORA_CHANGED_ATOMS {
public:
    void note(const CDB_ATOM_NODE* atom);  // also tells the host's taint manager
    void run_full_u2b2() const;            // does nothing when no atom was noted

private:
    KTL_HASH_SET_LITE<unsigned, KTL_OPS<unsigned>> m_ids;
};
