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

    // At which the worst path would just be in time.
    double get_megahertz() const { return 1e6 / (period - wns); }
};

// For a design at any stage; clocks without paths are left out.
std::vector<CLOCK_TIMING> measure_timing(ATOM_DESIGN& design);

struct FIT_RESULT {
    std::vector<CLOCK_TIMING> clocks;
    int luts;
    int registers;
};
FIT_RESULT measure_fit(ATOM_DESIGN& design);

void print_device_use(ATOM_DESIGN& design);  // once it is in LABs
void print_comparison(const FIT_RESULT& before, const FIT_RESULT& after);
