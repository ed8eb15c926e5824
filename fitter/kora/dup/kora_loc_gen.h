#pragma once

#include <vector>

class CDB_ATOM_ITERM;
class CDB_ATOM_OTERM;

// The grid points at which to try a driver that is in no LAB: those of the box around its sources and its
// critical load. Of a large box, the points of these and an even sample.
class KORA_LOC_GEN {
public:
    KORA_LOC_GEN(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* crit);

    bool next_loc(int* x, int* y);  // only points that can hold a cell; false at the end

private:
    struct POINT {
        int x = -1, y = -1;
    };

    void init(CDB_ATOM_ITERM* crit);
    void get_fanin_iterms(CDB_ATOM_OTERM* oterm);
    void get_search_limits();
    void apply_region_constraints(CDB_ATOM_OTERM* oterm);
    POINT get_point(int index) const;

    std::vector<POINT> m_ends;  // of the critical load, then of the sources
    POINT m_min, m_max;         // corners of the box
    int m_next = 0;
    int m_first_sample = 0;  // the positions before it are the ends
    int m_end = 0;
    float m_step = 1;  // points of the box for each sample
};
