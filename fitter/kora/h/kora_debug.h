#pragma once

#include <vector>

class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class CDB_CHIP_DB_ENTRY;
class TDB_NODE;
struct TDC_INCR_WNS_DOMAIN;

// Views of the design as debug text or files, mostly for use from a debugger. None changes the design.

// Lookups; null when there is none.
int kora_get_atom_id(CDB_ATOM_NODE* atom);
CDB_CHIP_DB_ENTRY* kora_get_chip_db();
CDB_ATOM_NETLIST* kora_get_atom_netlist();
CDB_ATOM_NODE* kora_get_atom_by_id(unsigned id);
TDB_NODE* kora_get_tdb_node_by_id(int id);

// An atom with its terminals, with its timing nodes and edges, or with its loads.
void kora_show_atom(CDB_ATOM_NODE* atom);
void kora_show_atom_timing(CDB_ATOM_NODE* atom);
void kora_show_atom_fanout(CDB_ATOM_NODE* atom);
void kora_show_atom_by_id(unsigned id);
void kora_show_atom_timing_by_id(unsigned id);
void kora_show_atom_fanout_by_id(unsigned id);

// LABs. `slots` has null for an empty slot.
void kora_show_lab_slots(const std::vector<CDB_ATOM_NODE*>& slots);
void kora_show_lab_by_id(int lab);

// Single values. All but the first need the design view.
void kora_show_lutmask(CDB_ATOM_NODE* atom);
void kora_show_oterm_name(CDB_ATOM_OTERM* oterm);
void kora_show_iterm_name(CDB_ATOM_ITERM* iterm);
void kora_show_fmax();
void kora_show_flop_clock_skew(CDB_ATOM_NODE* flop);
void kora_show_netlist_clock_skew(TDC_INCR_WNS_DOMAIN* domain);

// Questions.
bool kora_atom_was_retimed(CDB_ATOM_NODE* atom);
bool kora_is_ble_netlist_legal();
bool kora_is_lab_legal(int lab);

// Numbered files in the current directory; each kind counts from 1.
void kora_dump_tdb_graph();
void kora_dump_clock_skews();
void kora_dump_ic_delays();
void kora_dump_labs(bool with_slots);

void kora_dump_atom_netlist(const char* file);
void kora_dump_verilog(CDB_ATOM_NODE* atom, unsigned levels, const char* suffix);
