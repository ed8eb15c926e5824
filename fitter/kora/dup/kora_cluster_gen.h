#pragma once

#include <functional>
#include <queue>
#include <vector>

#include "ktl/ktl_bbox_2d.h"

class CDB_ATOM_NODE;
class KORA_DESIGN;
class KORA_LABMGR_INTERFACE;

// The other LABs to which an atom in a LAB could go: those within a radius, nearest first, or by a setting
// those that suit its connections, best first. Whether they have room is not asked.
//
// It looks no farther than it is asked, so no atom may move while it lives.
class KORA_CLUSTER_GEN {
public:
    using BOX = KTL::BBOX_2D<int>;  // of grid points
    using BOX_TEST = std::function<bool(const BOX&)>;

    // `partner`, if any, goes along. LABs in a box that `is_of_use` refuses may be left out; it is asked as late
    // as the order allows, so it may grow stricter with each LAB given.
    KORA_CLUSTER_GEN(CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner, BOX_TEST is_of_use = nullptr);

    bool next_loc(int* x, int* y, int* lab);  // false at the end

private:
    struct KORA_CLUSTER_DIST {
        int lab;
        float dist;  // or the rank of its point
        float x, y;

        bool operator>(const KORA_CLUSTER_DIST& other) const {
            return dist != other.dist ? dist > other.dist : lab > other.lab;
        }
    };
    struct BOX_DIST {
        BOX box;
        float dist;  // no LAB in it is nearer

        bool operator>(const BOX_DIST& other) const { return dist > other.dist; }
    };
    template <typename T>
    using NEAREST_FIRST = std::priority_queue<T, std::vector<T>, std::greater<>>;

    void init();
    bool find_next();
    bool is_worth_asking(const BOX_DIST& entry) const;
    void add_box_if_near(const BOX& box);
    void open_box(const BOX_DIST& entry);
    void add_lab_if_near(int lab);
    void add_labs_by_hull();

    // Where the atoms may be.
    void get_region_constraint(int* xmin, int* ymin, int* xmax, int* ymax) const;
    bool is_in_region(int x, int y) const;

    // What a LAB may hold.
    bool takes_atoms(int lab) const;
    bool ok_lab(int lab, int region_id) const;
    bool ok_pulse_width(CDB_ATOM_NODE* atom, int lab) const;

    KORA_DESIGN* m_design;
    KORA_LABMGR_INTERFACE* m_lab_mgr;
    CDB_ATOM_NODE* m_atom;
    CDB_ATOM_NODE* m_partner;
    BOX_TEST m_is_of_use;
    int m_max_distance;
    bool m_use_convex_hull;

    int m_src_lab = -1;
    float m_src_x = -1, m_src_y = -1;
    int m_region_id = -1;                                    // of the lock of both atoms
    int m_xmin = -1, m_ymin = -1, m_xmax = -1, m_ymax = -1;  // -1: no limit
    const std::vector<BOX>* m_polygons[2] = {};              // null: the limits say all

    NEAREST_FIRST<KORA_CLUSTER_DIST>
        m_locs;                       // found, but neither tested for their contents nor given out yet
    NEAREST_FIRST<BOX_DIST> m_boxes;  // yet to be looked into
};
