#pragma once

#include <span>
#include <utility>
#include <vector>

#include "host/fitter/fitter_cells.h"

class FITCC_DESIGN;
class FITCC_DEVICE;

// Puts the cells of a placed netlist into LABs: each into the nearest one that takes it and that its
// constraints allow; critical cells choose first, unless that leaves a confined cell without room. Cells that find
// none make others give way (FITTER_ROOM_MAKER). Made for one design and one call.
class FITTER_LAB_BUILDER {
public:
    FITTER_LAB_BUILDER(const FITCC_DEVICE& device, const FITCC_DESIGN& design, FITTER_LABMGR& lab_mgr);

    // Makes a LAB for each grid point of a LAB type and fills them. Each cell gets the point of its LAB,
    // LUTRAM atoms also the id of their slot. Returns the number of cells for which there was no room.
    int build(CDB_ATOM_NETLIST* netlist);

private:
    // Cells that want to sit together: a LUT with up to two registers that it feeds, or one cell alone.
    struct GROUP {
        std::vector<CDB_ATOM_NODE*> cells;
        float x, y;  // where they want to be
    };
    using CELLS = FITTER_CELLS;

    enum KIND { LUT_POSITION, REGISTER_POSITION };
    struct LAB {
        int x, y;
        int free[2] = {LBLK_LUTS_PER_LAB, LBLK_REGISTERS_PER_LAB};  // positions of each kind, at most
        bool has_lutram = false;
        int refusals = 0;  // since cells last picked it, whether or not it then took them
    };

    void make_empty_labs();
    void place_confined_cells();  // those with the least choice first
    // `critical` is a beginning of `cells`; `choice` the number of LABs that each may go to, at most.
    void place_cells(CELLS cells, CELLS critical, int choice);
    void make_room();  // for the cells that are left over
    int finish();      // writes points and ids; returns the number of cells without a LAB

    // The steps of place_cells, hardest cells first. Each leaves what it can't place to the next.
    void place_lutrams(CELLS candidates);
    void place_chains(CELLS candidates);
    void place_chain_registers(CELLS candidates);
    void place_pairs(CELLS candidates);
    void place_rest(CELLS candidates);

    void place_run(CELLS luts);  // of one chain, in the order of the carries
    void place_groups(const std::vector<GROUP>& groups);
    void place_in_lab(int lab, std::span<const GROUP* const> groups, std::vector<const GROUP*>& left_over);

    // Offers the cells to one LAB after the other, from the nearest on, until accept(lab) is true.
    template <typename ACCEPT>
    bool find_lab(float x, float y, CELLS cells, ACCEPT accept);
    bool may_take(int lab, CELLS cells) const;  // a quick test
    void note_taken(int lab, CELLS cells);
    bool add_to_lab(int lab, CELLS cells);
    int get_choice(const CDB_ATOM_NODE* cell) const;  // the LABs that its constraints allow, at most
    bool is_in_lab(const CDB_ATOM_NODE* atom) const;

    const FITCC_DEVICE& m_device;
    const FITCC_DESIGN& m_design;
    FITTER_LABMGR& m_lab_mgr;
    std::vector<CDB_ATOM_NODE*> m_cells;         // all that belong into LABs, most critical first
    std::vector<LAB> m_labs;                     // by LAB number
    std::vector<int> m_lab_at;                   // by x * ny + y; -1 = none
    std::vector<std::pair<int, int>> m_offsets;  // from one grid point to all others, shortest first
    std::vector<int> m_full_offsets[2];  // by x * ny + y: offsets at the beginning that lead to full LABs
    int m_max_refusals = 0;              // a LAB that refused so many cells in a row is asked no more
};
