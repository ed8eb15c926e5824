#pragma once

#include <vector>

#include "fitter/kora/h/kora_bbox.h"
#include "ktl/ktl_bbox_2d.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;

// Where the loads of a driver stand, and whether they may be split. A load on a hierarchy boundary stands amid
// the loads behind it.
class KORA_DUP_UTIL {
public:
    // False when the load has no position.
    static bool get_iterm_loc(CDB_ATOM_ITERM* load, float& x, float& y);
    static bool get_hier_loc(CDB_ATOM_ITERM* load, float& x, float& y);  // of a load on a boundary

    // There must be loads, and each must have a position.
    static void get_center_of_mass(const std::vector<CDB_ATOM_ITERM*>& loads, float& x, float& y);

    // Adds the loads in the driver's own netlist; stops, with false, at one that has no position.
    static bool get_fanout_bbox(CDB_ATOM_OTERM* oterm, KORA_BBOX& box);
    static KORA_BBOX get_load_bbox(const std::vector<CDB_ATOM_ITERM*>& loads);  // of those that have one
    // Each LAB once, with those of the loads behind boundaries.
    static std::vector<int> get_load_labs(const std::vector<CDB_ATOM_ITERM*>& loads);

    // What any copy needs: a placed driver that can be copied and is in no carry chain, and loads that are
    // all placed, on an ordinary net, and neither enable a pin nor lie behind a routing choke point.
    static bool is_copyable_driver(CDB_ATOM_OTERM* oterm);
    static bool has_splittable_loads(CDB_ATOM_OTERM* oterm);
    static bool drives_memory(const CDB_ATOM_OTERM* oterm);  // a RAM block or LUTRAM

    // The host's rectangles of the fixed region that the atom is locked into; null for a plain rectangle.
    static const std::vector<KTL::BBOX_2D<int>>* get_region_polygon(CDB_ATOM_NODE* node);
};
