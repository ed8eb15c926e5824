#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>

// Times in picoseconds at one end of the paths of a clock, for a rising and a falling node.
struct TDC_TIME {
    int clock;
    int at[2];
    bool operator==(const TDC_TIME&) const = default;
};

inline int tdc_clamp(std::int64_t time) {
    return int(std::clamp<std::int64_t>(time, INT_MIN, INT_MAX));
}
