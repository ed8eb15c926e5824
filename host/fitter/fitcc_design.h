#pragma once

#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "host/atoms/amm.h"
#include "ktl/ktl_bbox_2d.h"

// Who set a location constraint; FMAIN_IN_FORCE also asks for what all of them amount to.
enum FMAIN_CONSTRAINT_SOURCE {
    FMAIN_REGION_LOCK = 0x100,
    FMAIN_IN_FORCE = 0x4000,  // as a stored source: the user's box
    FMAIN_CLOCK_REGION = 0x8000,
};

// A box of grid points, all corners inclusive. Empty (minimum above maximum) when constraints
// contradict each other.
class FMAIN_LOCKED_CONSTRAINT {
public:
    FMAIN_LOCKED_CONSTRAINT() = default;
    FMAIN_LOCKED_CONSTRAINT(int xmin, int ymin, int xmax, int ymax)
        : m_xmin(xmin), m_ymin(ymin), m_xmax(xmax), m_ymax(ymax) {}

    int get_xmin() const { return m_xmin; }
    int get_ymin() const { return m_ymin; }
    int get_xmax() const { return m_xmax; }
    int get_ymax() const { return m_ymax; }
    auto operator<=>(const FMAIN_LOCKED_CONSTRAINT&) const = default;

private:
    int m_xmin = -1, m_ymin = -1, m_xmax = -1, m_ymax = -1;
};

// A lock into a region, named by its id.
class FMAIN_FLOATING_CONSTRAINT {
public:
    FMAIN_FLOATING_CONSTRAINT() = default;
    explicit FMAIN_FLOATING_CONSTRAINT(int region) : m_region(region) {}

    bool has_constraint() const { return m_region != -1; }
    int get_pavrel_id() const { return m_region; }
    auto operator<=>(const FMAIN_FLOATING_CONSTRAINT&) const = default;

private:
    int m_region = -1;
};

// All constraints on the place of one atom, as a value.
class FMAIN_LOCATION_CONSTRAINT {
public:
    FMAIN_LOCATION_CONSTRAINT() = default;
    FMAIN_LOCATION_CONSTRAINT(const FMAIN_LOCKED_CONSTRAINT& box, int source) : m_boxes{{source, box}} {}
    FMAIN_LOCATION_CONSTRAINT(const FMAIN_FLOATING_CONSTRAINT& lock, int source)
        : m_regions{{source, lock}} {}
    auto operator<=>(const FMAIN_LOCATION_CONSTRAINT&) const = default;

    // False, `out` untouched, when there is none from that source. FMAIN_IN_FORCE stands for all
    // sources: the common part of all boxes and of the fixed region, if there is one. Without a box
    // there is no locked constraint: callers then look at the region.
    bool get_locked_constraint(int source, FMAIN_LOCKED_CONSTRAINT* out) const;
    bool get_floating_constraint(int source, FMAIN_FLOATING_CONSTRAINT* out) const;
    // The box that all of them amount to, also for a region alone; none when nothing restricts the atom.
    std::optional<KTL::BBOX_2D<int>> get_bounds() const;

    void add(const FMAIN_LOCATION_CONSTRAINT& other);

private:
    std::vector<std::pair<int, FMAIN_LOCKED_CONSTRAINT>> m_boxes;  // with their sources
    std::vector<std::pair<int, FMAIN_FLOATING_CONSTRAINT>> m_regions;
};

// What the fitter keeps for each atom. Hears of deleted atoms itself and forgets them.
class FITCC_DESIGN final : private AMM_CALLBACK_INTERFACE {
public:
    explicit FITCC_DESIGN(AMM_ATOM_MOD_UTILITY* amu);

    void insert_atom(CDB_ATOM_NODE*, bool) {}  // a new atom starts without constraints
    void delete_atom_no_free(CDB_ATOM_NODE* atom, bool);
    void copy_atom_location_constraints(CDB_ATOM_NODE* from, CDB_ATOM_NODE* to, bool, bool);

    // Valid until the atom's constraints change.
    const FMAIN_LOCATION_CONSTRAINT& get_atom_location_constraint(int atom_id) const;
    void add_atom_location_constraint(int atom_id, const FMAIN_LOCATION_CONSTRAINT& constraint, int source);
    bool may_be_at(int atom_id, int x, int y) const;  // no constraint speaks against it

private:
    void delete_atom_callback(CDB_ATOM_NODE* atom) override;

    std::unordered_map<int, FMAIN_LOCATION_CONSTRAINT> m_constraints;  // by atom id; no empty ones
};

// A region of the device to which atoms may be locked.
class FMAIN_SNIPA_REGION {
public:
    explicit FMAIN_SNIPA_REGION(const std::vector<KTL::BBOX_2D<int>>& shapes);

    // The corners of all its rectangles together, inclusive.
    int get_origin_x() const { return m_bounds.x1; }
    int get_origin_y() const { return m_bounds.y1; }
    int get_origin_second_corner_x() const { return m_bounds.x2; }
    int get_origin_second_corner_y() const { return m_bounds.y2; }
    const KTL::BBOX_2D<int>& get_bounds() const { return m_bounds; }
    const std::vector<KTL::BBOX_2D<int>>& get_shapes() const { return m_shapes; }
    bool contains(int x, int y) const;

private:
    std::vector<KTL::BBOX_2D<int>> m_shapes;
    KTL::BBOX_2D<int> m_bounds;
};

class FMAIN_SNIPA_REGION_LIST {
public:
    // Ids count from 0. A floating region has no fixed place yet and restricts nothing.
    void add_region(int region, const std::vector<KTL::BBOX_2D<int>>& shapes, bool floating);

    bool is_floating(int region) const;                  // also true for an unknown id
    const FMAIN_SNIPA_REGION* get_xr(int region) const;  // null for an unknown id

private:
    struct ENTRY {
        FMAIN_SNIPA_REGION region;
        bool is_floating;
    };
    std::map<int, ENTRY> m_regions;
};
