#pragma once

#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/retime/kora_rtm_context.h"
#include "fitter/kora/retime/kora_rtm_flop.h"

// Slides registers along their wires, towards the side that is short of margin, without crossing any cell.
// A slide is kept unless the worst slacks get worse. Registers in LABs stay where they are.
class KORA_RTM_WIRE {
public:
    explicit KORA_RTM_WIRE(KORA_RTM_CONTEXT& context) : m_context(context) {}

    void MoveFlopLocation(const KORA_RTM_FLOP& flop);

private:
    using POINT = KORA_GRID_POINT;

    // `budget`: by how many ps the other side may get slower. False: nothing was moved.
    bool FlopMoveForward(const KORA_RTM_FLOP& flop, std::int64_t budget, POINT from);
    bool FlopMoveBackward(const KORA_RTM_FLOP& flop, std::int64_t budget, POINT from);

    bool HasFarLoad(const KORA_RTM_FLOP& flop, POINT from) const;
    bool PutAt(CDB_ATOM_NODE* ff, POINT point) const;
    static POINT Approach(POINT from, POINT to, int delay, std::int64_t budget);
    bool IsNear(POINT a, POINT b) const { return a.distance_to(b) <= m_context.settings.wire_distance; }

    KORA_RTM_CONTEXT& m_context;
};
