#pragma once

#include "host/timing/tdc.h"

class CDB_ATOM_NODE;

// Something that chooses the physical pins of a lookup table's inputs.
class KORA_ROLL_API {
public:
    virtual ~KORA_ROLL_API() = default;

    // True when a pin was changed. The margins that count are those of the map's pairs of clocks.
    virtual bool do_roll(CDB_ATOM_NODE* lut, const TDC_WNS_MAP& wns) = 0;
};
