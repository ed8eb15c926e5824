#pragma once

#include <cstdlib>
#include <span>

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
