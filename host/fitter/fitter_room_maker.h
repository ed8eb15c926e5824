#pragma once

#include <optional>
#include <vector>

#include "host/fitter/fitter_cells.h"
#include "host/fitter/lblk_cell.h"

class FITCC_DESIGN;
class FITCC_DEVICE;

// Finds room for cells that no LAB takes any more. Each goes where the fewest others have to leave for it, and
// these look for room in turn. Registers leave where few others share their clock and enable, so equal ones
// come together. A LAB gets dearer with each cell that forces its way in, which ends quarrels.
class FITTER_ROOM_MAKER {
public:
    FITTER_ROOM_MAKER(const FITCC_DEVICE& device, const FITCC_DESIGN& design, FITTER_LABMGR& lab_mgr);

    // The cells' points tell where they want to be. Those that find no room stay without a LAB.
    void place(FITTER_CELLS cells);

private:
    using CELLS = std::vector<CDB_ATOM_NODE*>;

    // The registers of a LAB with one clock and enable. It takes few such pairs.
    struct FLOCK {
        LBLK_CELL::SIGNAL clock, enable;
        CELLS registers;
    };
    struct LAB {
        double price = 0;                          // in registers that have to leave
        std::optional<std::vector<FLOCK>> flocks;  // the largest first; none while they aren't known
    };

    int find_lab(CDB_ATOM_NODE* cell);  // the cheapest; -1 = none
    // Puts the cell into the LAB and answers which others had to leave for it. Nothing when it can't be there
    // or that is too dear; the LAB is left in disorder then.
    std::optional<CELLS> force_in(CDB_ATOM_NODE* cell, int lab, double too_dear);
    void add_most(FITTER_CELLS cells, int lab, double too_dear, CELLS& leaving);
    int count_in_the_way(const LBLK_CELL& cell, int lab);  // at least so many have to leave
    const std::vector<FLOCK>& get_flocks(int lab);

    const FITCC_DEVICE& m_device;
    const FITCC_DESIGN& m_design;
    FITTER_LABMGR& m_lab_mgr;
    std::vector<LAB> m_labs;
    size_t m_tries = 0;  // of cells in LABs
};
