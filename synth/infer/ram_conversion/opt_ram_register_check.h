#pragma once

class CDB_SGATE_NODE;
class OPT_RAM_CANDIDATE;

// Questions about the registers that a memory block would absorb.

// They are still as recognition found them. Other memories may have been converted since.
bool are_all_registers_in_netlist(const OPT_RAM_CANDIDATE& ram);
// The first read-address register whose power-up value is not the one of the family's blocks, or null.
CDB_SGATE_NODE* get_first_uninitializable_addr_reg(const OPT_RAM_CANDIDATE& ram);
