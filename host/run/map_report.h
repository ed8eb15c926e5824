#pragma once

#include <vector>

#include "host/samples/gate_samples.h"

struct GATE_COUNTS {
    long registers = 0;
    long ram_gates = 0;
    long ram_bits = 0;  // each would be a register without a memory block
    long other_gates = 0;
};
GATE_COUNTS count_gates(CDB_SGATE_NETLIST* netlist);
void print_savings(const GATE_COUNTS& before, const GATE_COUNTS& after);

// What was built into a sample design.
void print_samples(const std::vector<GATE_SAMPLE_PLACE>& places);
// The megafunctions that inference made, with the shape of each and the kind of memory block that it asks for.
void print_memories(CDB_SGATE_NETLIST* netlist);
