#pragma once

#include <utility>
#include <vector>

class CDB_ATOM_NETLIST;
class CDB_CHIP_DB_ENTRY;
class FITCC_DEVICE;
class FITTER_LABMGR;

// The placer's work between the engine's stages.

// The points of all placed LUTs and registers, so that cells which lose theirs get them back.
class FITTER_BLE_POINTS {
public:
    void save(CDB_ATOM_NETLIST* netlist);
    // Places every LUT and register that has no point: where it was, or, when it is new, amid the
    // cells that it is connected to.
    void restore(CDB_ATOM_NETLIST* netlist, const FITCC_DEVICE& device);

private:
    std::vector<std::pair<float, float>> m_points;  // by atom id; negative = none
};

// Makes a LAB for each grid point of a LAB type and puts all LUTRAM atoms, LUTs and registers into the
// nearest one that takes them.
void fitter_build_labs(CDB_ATOM_NETLIST* netlist, const FITCC_DEVICE& device, FITTER_LABMGR& lab_mgr);

// Writes all delays anew, when there is a timing graph.
void fitter_annotate_delays(CDB_CHIP_DB_ENTRY* chip);
