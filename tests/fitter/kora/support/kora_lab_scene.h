#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_grid_point.h"
#include "host/fitter/fitter_labmgr.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/kora_session.h"
#include "tests/fitter/kora/support/print_point.h"

// A design with one clock whose cells are put into LABs by hand, on a grid of 30 by 30. Columns 6, 14 and 22
// have no LABs. Paths from and to pins are not timed.
//
// A connection takes 60 ps into a packed register, 180 ps within a LAB, else 300 ps and 40 for each column and
// 50 for each row. A path from a register to a register takes 170 ps more than its connections and LUTs.
class KORA_LAB_SCENE {
public:
    using POINT = KORA_GRID_POINT;
    static constexpr int ANY_SLOT = -1;  // the lowest free one where it is packed with nothing

    explicit KORA_LAB_SCENE(int period = 500, DEV_FAMILY_ENUM family = DEV_FAMILY_ZANDOR);

    // Cells. A LUT gives the parity of its inputs; a register without data takes that of a pin.
    CDB_ATOM_NODE* lut(POINT at, const ATOM_BUS& inputs, int slot = ANY_SLOT);
    CDB_ATOM_NODE* ff(POINT at, ATOM_SIGNAL data = {}, int slot = ANY_SLOT, ATOM_CONTROLS controls = {});
    CDB_ATOM_NODE* packed_ff(CDB_ATOM_NODE* lut);                 // of up to five inputs
    CDB_ATOM_NODE* put(CDB_ATOM_NODE* cell, POINT at, int slot);  // one that was made in `d`
    ATOM_BUS pins(int first, int count);  // input pins, made when they are first asked for
    // Untimed LUTs of one input in all LUT positions that are left.
    std::vector<CDB_ATOM_NODE*> fill_with_luts(POINT at);

    // Gives each cell without a load an output pin, and starts the engine. With `open_labs`, all others are
    // frozen.
    void begin(KORA_STRATEGY_TYPE stage = KORA_POST_QUENCH, const std::vector<POINT>& open_labs = {});

    FITTER_LABMGR* labs() { return d.fitter()->get_lab_mgr(); }
    KORA_TDB_API* timing() { return m_session->timing(); }
    int lab_at(POINT at) { return labs()->fetch_lab_id_at_location(float(at.x), float(at.y), 0); }
    static POINT point_of(const CDB_ATOM_NODE* atom) { return *kora_get_placement(atom); }
    int slot_of(const CDB_ATOM_NODE* atom);  // -1: none
    int wns() { return timing()->get_wns_cost(timing()->get_wns_map()); }
    void bring(CDB_ATOM_NODE* atom, POINT to);  // into that LAB, without a slot

    // "" when the placement is legal and the circuit computes what it did at the beginning.
    std::string find_fault();

    ATOM_DESIGN d;
    CDB_ATOM_NODE* const clock;

private:
    int find_free_slot(POINT at, int first, int step) const;  // -1: none

    ATOM_BUS m_pins;
    std::vector<CDB_ATOM_NODE*> m_cells;
    std::map<std::tuple<int, int, int>, CDB_ATOM_NODE*> m_seats;  // by x, y and slot
    std::optional<ATOM_SIMULATOR> m_circuit;
    std::optional<FITTER_PLACEMENT_CHECK> m_placement;
    std::optional<KORA_SESSION> m_session;
};

inline CDB_ATOM_ITERM* data_input(const CDB_ATOM_NODE* cell) {
    return cell->get_input_term_by_type(cell->is_ff() ? DB_DATAIN : DB_DATAA);
}

inline CDB_ATOM_NODE* driver_of(const CDB_ATOM_NODE* cell) {
    return data_input(cell)->get_source(CDB_TRAVERSE::FLAT)->get_my_node();
}
