#pragma once

#include <utility>
#include <vector>

class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class FITCC_DEVICE;

// The points of all placed LUTs and registers, so that cells which lose theirs get them back.
class FITTER_BLE_POINTS {
public:
    void save(CDB_ATOM_NETLIST* netlist);
    std::pair<float, float> get(const CDB_ATOM_NODE* atom) const;  // as saved; negative = none

    // Places every LUT and register that has no point: where it was, or, when it is new, amid the cells
    // that it is connected to. Cells connected to nothing placed go to the middle of the device.
    void restore(CDB_ATOM_NETLIST* netlist, const FITCC_DEVICE& device) const;

private:
    std::vector<std::pair<float, float>> m_points;  // by atom id
};
