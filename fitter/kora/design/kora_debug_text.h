#pragma once

#include <string>
#include <vector>

class CDB_ATOM_NODE;
class KORA_LABMGR_INTERFACE;
class TDB_EDGE;
class TDB_NETLIST;

// What the debug views and the dump files have in common.

// Null, with a debug line, when the placer or its LAB manager is not there.
KORA_LABMGR_INTERFACE* kora_get_lab_mgr();
TDB_NETLIST* kora_get_tdb_netlist();  // may be null

// Lines without their ends. A LAB without a location has no heading: "".
std::string kora_get_lab_heading(KORA_LABMGR_INTERFACE& labs, int lab);
std::vector<std::string> kora_get_slot_lines(const std::vector<CDB_ATOM_NODE*>& slots);
std::string kora_get_delay_columns(const TDB_EDGE& edge);  // the maxima, then the minima, rise before fall
