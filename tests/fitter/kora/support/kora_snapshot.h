#pragma once

#include <map>
#include <string>

// All that an undo must bring back, as readable facts: links, cell data, places, LAB slots, delays,
// slacks, margins and the worst slack of each pair of clocks. Atoms that wait for their deletion
// count as gone.
using KORA_SNAPSHOT = std::map<std::string, std::string>;

KORA_SNAPSHOT take_snapshot();

// "" when they are equal, else the first facts that differ.
std::string compare_snapshots(const KORA_SNAPSHOT& expected, const KORA_SNAPSHOT& actual);
