#pragma once

#include <string>

#include "host/common/dev.h"
#include "synth/infer/opt_ram_block_candidate.h"

// A device with so many blocks of each class, and what the choice made of it.
struct DEVICE {
    DEV_FAMILY_ENUM family;
    int small, medium, large, registers;
};

std::string add_device(const DEVICE& device);  // answers its name

// A letter for each candidate: Large, Medium, Small, or - for registers.
std::string describe_decisions(const OPT_CANDIDATES& candidates);
// The candidates take no more blocks of a class than the device has.
bool fits(const OPT_CANDIDATES& candidates, const DEVICE& device);
