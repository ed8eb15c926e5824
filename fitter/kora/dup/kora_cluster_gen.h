#pragma once

#include <queue>
#include <vector>

class CDB_ATOM_NODE;
class FMAIN_SNIPA_REGION;
class KORA_DESIGN;
class KORA_LABMGR_INTERFACE;

// The other LABs to which an atom in a LAB could go: those within a radius, nearest first, or by a setting
// those that suit its connections, best first. Whether they have room is not asked.
//
// It looks no farther than it is asked, so no atom may move while it lives.
class KORA_CLUSTER_GEN {
public:
    KORA_CLUSTER_GEN(CDB_ATOM_NODE* atom, CDB_ATOM_NODE* partner);  // `partner`, if any, goes along

    bool next_loc(int* x, int* y, int* lab);  // false at the end
    // Neither the LAB given last nor any to come is fewer grid steps from the atom.
    int get_min_distance() const { return m_min_distance; }

private:
    struct KORA_CLUSTER_DIST {
        int lab;
        float dist;  // or the rank of its point
        float x, y;

        bool operator>(const KORA_CLUSTER_DIST& other) const {
            return dist != other.dist ? dist > other.dist : lab > other.lab;
        }
    };

    void init();
    bool find_next();
    void add_ring(int radius);
    void add_lab_if_near(int lab);
    void add_labs_by_hull();

    // Where the atoms may be.
    void get_region_constraint(int* xmin, int* ymin, int* xmax, int* ymax) const;
    const FMAIN_SNIPA_REGION* get_region_polygon(CDB_ATOM_NODE* atom) const;  // null: the box says all
    bool is_in_region(int x, int y) const;

    // What a LAB may hold.
    bool takes_atoms(int lab) const;
    bool ok_lab(int lab, int region_id) const;
    bool ok_pulse_width(CDB_ATOM_NODE* atom, int lab) const;

    KORA_DESIGN* m_design;
    KORA_LABMGR_INTERFACE* m_lab_mgr;
    CDB_ATOM_NODE* m_atom;
    CDB_ATOM_NODE* m_partner;
    int m_max_distance;
    bool m_use_convex_hull;

    int m_src_lab = -1;
    float m_src_x = -1, m_src_y = -1;
    int m_region_id = -1;                                    // of the lock of both atoms
    int m_xmin = -1, m_ymin = -1, m_xmax = -1, m_ymax = -1;  // -1: no limit
    const FMAIN_SNIPA_REGION* m_polygons[2] = {};

    // Found, but neither tested for their contents nor given out yet; the first on top.
    std::priority_queue<KORA_CLUSTER_DIST, std::vector<KORA_CLUSTER_DIST>, std::greater<>> m_locs;
    int m_next_ring = 0;  // the rings of grid points around the atom that are yet to be looked at
    int m_last_ring = -1;
    int m_min_distance = 0;
};
