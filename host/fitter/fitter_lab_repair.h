#pragma once

#include <map>
#include <vector>

#include "host/fitter/fitter_ble_points.h"
#include "host/timing/tdc_times.h"

class FITCC_DESIGN;
class FITTER_LABMGR;
class TDC_ACCESSORIES;

// Wins back the slack that filling the LABs cost. Points know no capacity, so the builder pushes cells aside,
// and only afterwards does timing show whether those were the right ones. A cell that was pushed onto a path
// worse than any before gets a better LAB, if need be the place of a cell with time to spare.
// This is no optimiser: where all cells got the LAB at their point, or no worst slack fell, nothing moves.
class FITTER_LAB_REPAIR {
public:
    // Before the LABs are filled: notes points and worst slacks.
    FITTER_LAB_REPAIR(const FITCC_DESIGN& design, FITTER_LABMGR& lab_mgr, TDC_ACCESSORIES& timing);

    void run();  // once they are filled and their delays are written; keeps delays and points in step

private:
    // Cells that move as one: a LUT with the registers on its dedicated paths, or one register.
    using GROUP = std::vector<CDB_ATOM_NODE*>;

    std::vector<CDB_ATOM_NODE*> find_late_cells() const;  // that were pushed aside, the worst first
    bool improve(const GROUP& group);
    // Into the LAB, which `rival` (may be empty) leaves for it. Undone unless both end above the margin.
    bool try_move(const GROUP& group, int lab, const GROUP& rival, int margin);
    bool seat_rival(const GROUP& rival, int vacated_lab, int margin);

    std::vector<int> get_labs_in_reach(const GROUP& group) const;  // of its point, the nearest first
    // Those that are allowed and promise more than the margin, the best first.
    std::vector<int> rank_labs(const GROUP& group, const std::vector<int>& labs, int margin);
    bool may_be_in(const GROUP& group, int lab) const;
    std::vector<GROUP> get_rivals(const GROUP& group, int lab, int margin) const;  // most to spare first
    GROUP get_group(CDB_ATOM_NODE* cell) const;  // empty for cells that stay: carry chains and LUTRAM

    // How far a slack lies above the worst that its clocks had before; negative = late.
    int get_margin(unsigned node) const;
    int get_margin(const CDB_ATOM_NODE* cell) const;
    int get_margin(const GROUP& group) const;
    // Of one cell of the group, if its connections got the model's delays now.
    int predict_margin(const CDB_ATOM_NODE* cell, const GROUP& group) const;
    void update_timing(const GROUP& cells);

    int get_lab(const CDB_ATOM_NODE* cell) const;

    const FITCC_DESIGN& m_design;
    FITTER_LABMGR& m_lab_mgr;
    CDB_ATOM_NETLIST* m_netlist;
    TDB_NETLIST& m_graph;
    TDC_TIMES& m_times;
    FITTER_BLE_POINTS m_points;                     // before the filling
    std::map<TDC_TIMES::PAIR, int> m_worst_slacks;  // likewise
};
