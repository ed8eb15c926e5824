#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class FITTER_LABMGR;

// The referee of the current FITTER_HOST's placement. Made when a stage begins, it notes what must stay;
// asked after the stage, it names the first rule that is broken:
//  - no two atoms have one location index, and cells are on the grid and within their regions;
//  - once there are LABs: each cell sits in a slot and at the point of its LAB, every LAB is legal, carry
//    chains leave a LAB only where they did, and locked atoms and frozen LABs are as they were.
class FITTER_PLACEMENT_CHECK {
public:
    FITTER_PLACEMENT_CHECK();

    std::string find_fault() const;  // "" when there is none

private:
    using SEAT = std::pair<int, int>;  // LAB and slot

    std::string find_shared_index() const;
    std::string check_point(const CDB_ATOM_NODE* cell) const;
    std::string check_seat(const CDB_ATOM_NODE* cell) const;
    std::string check_lab(int lab) const;
    std::string find_moved_locked_atom() const;

    SEAT get_seat(const CDB_ATOM_NODE* atom) const;
    bool takes_carry_from_other_lab(const CDB_ATOM_NODE* cell) const;
    std::vector<unsigned> get_slot_ids(int lab) const;  // 0 for an empty slot

    CDB_ATOM_NETLIST* m_netlist;
    FITTER_LABMGR* m_labs;

    // As they were; atoms by id, since they may be gone.
    std::map<unsigned, SEAT> m_locked_atoms;
    std::map<int, std::vector<unsigned>> m_frozen_labs;
    std::set<unsigned> m_run_starts;  // cells at which the placer took a chain into another LAB
    std::set<unsigned> m_strays;      // cells that were outside their regions already
};
