#pragma once

class CDB_SGATE_NETLIST;
class CDB_SGATE_OTERM;

// The outputs of a memory block glitch when its clock ticks, those of a register don't. So a register stays outside
// when a clock, an asynchronous clear or the enable of a latch hears it, directly or through logic.

// Looks at the whole netlist. The answers hold for the registers that are there now.
void infer_find_async_drivers(const CDB_SGATE_NETLIST* netlist);
bool infer_must_not_glitch(const CDB_SGATE_OTERM* q);
