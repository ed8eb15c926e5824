#pragma once

class CDB_ATOM_NETLIST;

// The fine placement of atoms. Boxes and their ports have none, and an atom with a location index needs none.

// True when all atoms of the compilation are placed; else a message names the first that is not.
bool check_ble_placement();

// Hands the atoms back to the placer, unplaced. One on row or column 0 stays.
void clear_ble_placement(CDB_ATOM_NETLIST* netlist);
