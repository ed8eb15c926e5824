#pragma once

#include <cstdlib>
#include <optional>

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;

// A point of the device grid.
struct KORA_GRID_POINT {
    int x = 0, y = 0;

    bool operator==(const KORA_GRID_POINT&) const = default;
    int distance_to(KORA_GRID_POINT other) const { return std::abs(x - other.x) + std::abs(y - other.y); }
};

// The atom's placement, rounded. Only an atom that has one can be moved.
std::optional<KORA_GRID_POINT> kora_get_placement(const CDB_ATOM_NODE* atom);
// The same, or else the point of the slot that its location index names.
std::optional<KORA_GRID_POINT> kora_get_grid_point(const CDB_ATOM_NODE* atom);

bool kora_may_be_at(const CDB_ATOM_NODE* atom, KORA_GRID_POINT point);  // by its location constraints
// They have the same constraints: only then may one atom do the work of both.
bool kora_have_same_region(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b);
// The nearest point at which it may be; this one when there is none.
KORA_GRID_POINT kora_get_nearest_allowed(CDB_ATOM_NODE* atom, KORA_GRID_POINT point);

// What the connection into `load` would take between two points, in ps.
int kora_estimate_delay(KORA_GRID_POINT from, KORA_GRID_POINT to, CDB_ATOM_ITERM* load);
