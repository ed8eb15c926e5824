/*
 * Prints a point as "[x,y]", so a failed comparison shows its coordinates.
 */
#pragma once

#include <ostream>

#include "fitter/kora/h/kora_grid_point.h"

inline std::ostream& operator<<(std::ostream& out, KORA_GRID_POINT point) {
    return out << '[' << point.x << ',' << point.y << ']';
}
