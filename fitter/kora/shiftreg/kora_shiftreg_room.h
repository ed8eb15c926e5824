#pragma once

#include <vector>

#include "fitter/kora/h/kora_grid_point.h"

// Whether the device and its regions can hold more LUTRAM. Cells get their LABs only after this stage, when it
// is too late to have the registers back, so each counts against the point at which it stands.
class KORA_SHIFTREG_ROOM {
public:
    struct CELLS {
        int lutrams = 0, luts = 0, registers = 0;  // below 0: so many fewer

        CELLS& operator+=(const CELLS& more);
    };

    KORA_SHIFTREG_ROOM();  // less the cells that the design has

    // For cells with the location constraints of `like`.
    bool can_take(CDB_ATOM_NODE* like, const CELLS& more) const;
    void take(KORA_GRID_POINT point, const CELLS& cells);

private:
    // The points that some cells may be at, and what stands there.
    struct AREA {
        int labs = 0;
        int lutram_sites = 0;  // of these
        int lutram_labs = 0;   // if the LUTRAM of no two points shares one
        CELLS cells;

        bool can_take(const CELLS& more) const;
    };

    void add_point(int x, int y, AREA& area) const;

    int m_nx = 0, m_ny = 0;
    std::vector<CELLS> m_cells;  // at x * m_ny + y
    AREA m_device;               // all of them
};
