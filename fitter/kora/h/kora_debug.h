#pragma once

#include <vector>

class CDB_ATOM_NODE;

// Views of the design as debug text, also for use from a debugger.

void kora_show_lab_slots(const std::vector<CDB_ATOM_NODE*>& slots);
