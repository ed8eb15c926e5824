#pragma once

#include <vector>

#include "host/samples/gate_samples.h"

// What a synthesis netlist is made of.
void print_gates(const std::string& title, CDB_SGATE_NETLIST* netlist);
// What was built into it.
void print_samples(const std::vector<GATE_SAMPLE_PLACE>& places);
// The megafunctions that inference made, with the kind of memory block that each is to take.
void print_memories(CDB_SGATE_NETLIST* netlist);
