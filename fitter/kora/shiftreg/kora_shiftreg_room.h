#pragma once

#include <vector>

#include "fitter/kora/h/kora_grid_point.h"

// How many more LUTRAM atoms the device can hold. They get their LABs only after this stage, when it is too
// late to have the registers back, so each counts against the point at which it stands.
class KORA_SHIFTREG_ROOM {
public:
    KORA_SHIFTREG_ROOM();  // less the atoms that the design has

    int get_room(CDB_ATOM_NODE* like) const;  // for atoms with the location constraints of this one
    void take(KORA_GRID_POINT point, int atoms);

private:
    int m_nx = 0, m_ny = 0;
    std::vector<int> m_room;  // at x * m_ny + y; below 0 where atoms have to spread to other points
    int m_total = 0;
};
