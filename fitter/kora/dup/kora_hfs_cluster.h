#pragma once

#include <unordered_map>
#include <vector>

#include "fitter/kora/h/kora_bbox.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_OTERM;

// Cuts one cluster out of a driver's loads: those around the last of them, until there are too many or their
// box is too large. The loads of one LAB stay together and count as one. It changes nothing.
class KORA_HFS_CLUSTER {
public:
    explicit KORA_HFS_CLUSTER(int verbose) : m_verbose(verbose) {}

    // False, with `loads` empty, when the driver keeps within the fanout limit as it is. The box limit is a
    // half-perimeter; a limit of 0 is none. All loads must be placed.
    bool do_cluster(CDB_ATOM_OTERM* oterm, int fanout_limit, int bbox_limit,
                    std::vector<CDB_ATOM_ITERM*>& loads);

    static float get_fanout_bbox(CDB_ATOM_OTERM* oterm);  // half-perimeter around the placed loads

private:
    struct KORA_HFS_LOAD {
        CDB_ATOM_ITERM* iterm;
        float dist = 0;  // from the seed
        float x = 0, y = 0;
        int weight = 1;  // the loads that it stands for, when it is on a hierarchy boundary
        int atom_id;
        int lab_id;
        bool exempt = false;  // taken first, whatever the limits

        bool is_taken_after(const KORA_HFS_LOAD& other) const;
    };
    struct KORA_HFS_CL {
        std::vector<KORA_HFS_LOAD> loads;
        KORA_BBOX box;
        int fanout = 0;
    };

    void init(CDB_ATOM_OTERM* oterm, int fanout_limit, int bbox_limit);
    static KORA_HFS_LOAD describe_load(CDB_ATOM_ITERM* iterm, int driver_partition);
    static bool get_center_of_mass(CDB_ATOM_ITERM* iterm, float& x, float& y, unsigned& count);
    bool sort_loads();
    bool add_load(KORA_HFS_CL& cl, const KORA_HFS_LOAD& load, int& cur_atom_id, int& cur_lab_id) const;
    void add_lab_iterm_to_loads(std::vector<CDB_ATOM_ITERM*>& loads) const;
    static void show_cluster(const KORA_HFS_CL& cl);

    std::vector<KORA_HFS_LOAD> m_loads;  // each one that is in no LAB, and the first of each LAB
    std::unordered_map<int, std::vector<CDB_ATOM_ITERM*>> m_lab_loads;  // by LAB, all but the first
    int m_fanout_limit = 0;                                             // in entries of m_loads
    int m_bbox_limit = 0;
    int m_verbose;
};
