#pragma once

#include <string>
#include <vector>

class ATOM_DESIGN;

// How well the paths that end at registers of one clock meet its period. Times are picoseconds.
struct CLOCK_TIMING {
    std::string name;
    int period;
    int wns;        // worst slack of all paths, also a positive one
    long long tns;  // sum of all negative slacks, one for each end point
    int late_end_points;
    int end_points;
};

// For a design at any stage; clocks without paths are left out.
std::vector<CLOCK_TIMING> measure_timing(ATOM_DESIGN& design);

void print_device_use(ATOM_DESIGN& design);  // once it is in LABs
void print_timing(const std::string& title, const std::vector<CLOCK_TIMING>& clocks);
