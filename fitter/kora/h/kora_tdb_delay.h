#pragma once

#include "host/timing/tdb.h"

class CDB_ATOM_ITERM;

// The four delays of an interconnect or clock edge in ps, in the order of the timing graph.
struct KORA_TDB_4_DELAY {
    int max_rise = 0;
    int min_rise = 0;
    int max_fall = 0;
    int min_fall = 0;

    bool operator==(const KORA_TDB_4_DELAY&) const = default;
};

// The eight delays of a cell edge in ps: entries 0 to 3 are minima, 4 to 7 maxima, each group in
// the order below.
inline constexpr TDB_DELAY_EDGE KORA_CELL_DELAY_EDGES[] = {TDB_RISE_TO_RISE, TDB_FALL_TO_RISE,
                                                           TDB_RISE_TO_FALL, TDB_FALL_TO_FALL};
struct KORA_TDB_CELL_DELAY {
    int delay[8] = {};

    bool operator==(const KORA_TDB_CELL_DELAY&) const = default;
};

inline KORA_TDB_CELL_DELAY get_cell_delays(const TDB_EDGE* edge) {
    KORA_TDB_CELL_DELAY delays;
    for (int i = 0; i < 4; ++i) delays.delay[i] = edge->get_delay(TDB_MINIMUM, KORA_CELL_DELAY_EDGES[i]);
    for (int i = 0; i < 4; ++i) delays.delay[4 + i] = edge->get_delay(TDB_MAXIMUM, KORA_CELL_DELAY_EDGES[i]);
    return delays;
}

// Asks for the delay of a connection, which may be a trial one. -1 stands for unknown or none.
struct KORA_DELAY_HINT {
    int x1 = -1, y1 = -1;  // grid point of the driver
    int x2 = -1, y2 = -1;  // grid point of the load
    int src_lab = -1;      // a LAB takes the place of the grid point given
    int dst_lab = -1;
    int src_ale = -1;
    int dst_ale = -1;
    CDB_ATOM_ITERM* iterm = nullptr;  // the load; required
    bool skip_regpack = false;        // don't look whether the connection is packed now
};
