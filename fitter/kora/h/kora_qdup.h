#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "fitter/kora/h/kora_kcluster.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"

// Splits the loads of high-fanout drivers by where they stand, before there are LABs: the driver goes to the
// middle of the first cluster, and each other cluster gets a copy in its middle. Timing only chooses the
// drivers; every copy is final.
class KORA_QDUP : public KORA_ALGORITHM_BASE {
public:
    using LOADS = std::vector<CDB_ATOM_ITERM*>;

    struct KORA_QDUP_DRIVER {
        CDB_ATOM_OTERM* oterm;
        KORA_BBOX bbox;  // of its loads when it was chosen

        bool operator<(const KORA_QDUP_DRIVER& other) const;  // the larger box first, then by atom id
    };
    using DRIVERS = std::vector<KORA_QDUP_DRIVER>;

    KORA_QDUP(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override;
    int Run() override;

    // Splits registers, or with `comb` LUTs, that have more than `max_fanout` loads; when that is 0 or less,
    // drivers whose loads are spread wider than the trigger distance. With `maxfan` the user's limits for
    // single drivers count too. True: a copy was made.
    bool run_early_qdup(int max_fanout, bool comb, bool maxfan);

    // Geometry of a cluster. `slide` goes from (x, y) towards the driver, in grid steps, as far as the box
    // of loads and point keeps within the slide limits. A limit of 0 is none.
    static void get_driver_loc(const LOADS& loads, float& x, float& y);
    static bool ok_dist(const KORA_BBOX& box, int dist, int half_perim);
    void slide(const LOADS& loads, float driver_x, float driver_y, float x, float y, float& out_x,
               float& out_y) const;

private:
    using OTERMS = std::vector<CDB_ATOM_OTERM*>;
    using ADJACENCY = std::unordered_map<CDB_ATOM_OTERM*, OTERMS>;

    // Choosing the drivers of a pass. `max_fanout` of ok_qdup is the driver's own limit, 0 for none.
    bool get_qdup_oterms(DRIVERS& drivers, int max_fanout, bool maxfan);
    bool ok_qdup(CDB_ATOM_OTERM* oterm, int max_fanout) const;
    static bool has_location_constraint(CDB_ATOM_NODE* node);
    void show_driver(CDB_ATOM_OTERM* oterm, int margin, bool pass) const;
    void order_maxfan_drivers(const DRIVERS& drivers, DRIVERS* ordered) const;
    static void order_adj_list_recur(CDB_ATOM_OTERM* oterm, const ADJACENCY* successors,
                                     std::unordered_set<CDB_ATOM_OTERM*>* visited, OTERMS* order);

    // Splitting one driver. The clusterings answer whether there are at least two clusters.
    bool run_qdup(const KORA_QDUP_DRIVER& driver);
    bool is_too_near(const std::vector<CDB_ATOM_NODE*>& atoms, float x, float y) const;
    unsigned get_num_clusters(const KORA_QDUP_DRIVER& driver) const;
    bool cluster_fanout_wrapper(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters);
    static bool cluster_fanout(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters);
    bool k_cluster_fanout(const KORA_QDUP_DRIVER& driver, std::vector<LOADS>& clusters, unsigned k,
                          KORA_KCLUSTER::METHOD method);

    // Distances are in grid steps, margins in ps.
    const bool m_early_hff_dup = cfg_is_on("kora_early_hff_dup", false);               // Run does anything
    const int m_qdup_skip_margin = cfg_get_int_value("kora_qdup_skip_margin", 10000);  // of registers
    const int m_cdup_skip_margin = cfg_get_int_value("kora_cdup_skip_margin", 1000);   // of LUTs
    const int m_trigger_dist = cfg_get_int_value("kora_qdup_trigger_dist", 0);
    const int m_cluster_dist = cfg_get_int_value("kora_qdup_cluster_dist", 0);  // least between two copies
    const int m_slide_dist = cfg_get_int_value("kora_qdup_slide_dist", 0);
    const int m_slide_bbox = 0;
    const int m_iter = cfg_get_int_value("kora_qdup_iter", 1);
    const int m_cluster_method = cfg_get_int_value("kora_qdup_cluster_method", 0);
    const bool m_verbose = cfg_is_on("kora_qdup_verbosity", false);
    const bool m_report_fmax = cfg_is_on("report_fmax_per_phase", false);
    bool m_only_comb = cfg_is_on("kora_qdup_only_comb", false);  // a run may set these two anew
    bool m_only_ff = cfg_is_on("kora_qdup_only_ff", false);

    KORA_TDB_API* m_tdb;              // the design view's
    KORA_TDB_API::WNS_MAP m_wns_map;  // at the start of the pass
    KORA_KCLUSTER m_kcluster;
    std::unordered_map<CDB_ATOM_OTERM*, int> m_maxfan_limits;  // of all ever chosen for their own limit
    int m_num_added = 0;                                       // in this pass
};
