#pragma once

#include <cstdlib>
#include <span>
#include <vector>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/lblk_lab.h"

class FITTER_LABMGR;

// What the placer's steps and their referee all ask about cells and LABs.

using FITTER_CELLS = std::span<CDB_ATOM_NODE* const>;

inline bool fitter_belongs_in_lab(const CDB_ATOM_NODE* atom) {
    return atom->is_ble() || atom->is_lutram();
}
inline bool fitter_has_point(const CDB_ATOM_NODE* atom) {
    return atom->get_x() >= 0 && atom->get_y() >= 0;
}

// Offers accept(x, y) the points at most `reach` steps away, the nearest first, until it answers true.
template <typename ACCEPT>
void fitter_find_point_around(int x, int y, int reach, ACCEPT accept) {
    for (int distance = 0; distance <= reach; ++distance) {
        for (int dx = -distance; dx <= distance; ++dx) {
            const int dy = distance - std::abs(dx);
            if (accept(x + dx, y - dy) || (dy != 0 && accept(x + dx, y + dy))) return;
        }
    }
}

// Carry chains and LUTRAM keep the place that they got.
bool fitter_stays_in_lab(const CDB_ATOM_NODE* atom);

// Where some cells sit, to put them back there.
class FITTER_SEATS {
public:
    FITTER_SEATS(FITTER_LABMGR& lab_mgr, FITTER_CELLS cells);  // null stands for no cell
    void vacate() const;
    void restore() const;

private:
    struct SEAT {
        CDB_ATOM_NODE* cell;
        int lab = -1, ale = -1, frag = -1;
    };
    FITTER_LABMGR& m_lab_mgr;
    std::vector<SEAT> m_seats;
};

// Lets the checker find slots.
inline constexpr LBLK_OPTS FITTER_MAY_PLACE = [] {
    LBLK_OPTS opts{};
    opts.flag[LBLK_MAY_PLACE_FLAG] = true;
    return opts;
}();

// Asks the checker whether the LAB takes these atoms besides its own, and if so gives them their slots.
// Without any it tells whether the LAB is legal.
bool fitter_add_to_lab(FITTER_LABMGR& lab_mgr, int lab, LBLK_TX_ON_ATOMS new_atoms);
bool fitter_add_to_lab(FITTER_LABMGR& lab_mgr, int lab, FITTER_CELLS cells);  // wherever there is room
