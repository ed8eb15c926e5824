#pragma once

#include <climits>
#include <optional>
#include <span>
#include <vector>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_log_file.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/cfg.h"
#include "host/fitter/futil_convex_hull.h"

class KORA_AMU;
class KORA_DESIGN;
class KORA_TDB_API;

// Improves the timing of registers by geometry alone, before there are LABs. It places each register between
// its ends, gives a critical register one copy for each group of loads that stand far from the others, places
// again, and at last may put registers back on their LUTs and merge copies that ended up together.
//
// It takes no markers: a move that does not pay is undone by moving back, and every copy is final.
class KORA_TEPA_DUP : public KORA_ALGORITHM_BASE {
public:
    KORA_TEPA_DUP(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override;
    int Run() override;

private:
    // Distances are in grid steps, margins and slacks in ps.
    struct SETTINGS {
        bool enabled = cfg_is_on("kora_tepa_dup", false);
        bool dump = cfg_is_on("kora_tepa_dup_dump", false);

        bool move_ffs = cfg_is_on("kora_tepa_dup_move_ffs", true);
        bool dont_move_tepa_ffs = cfg_is_on("kora_tepa_dup_dont_move_tepa_ffs", true);
        bool dont_move_packed_ffs = cfg_is_on("kora_tepa_dup_dont_move_packed_ffs", false);
        bool only_move_simple_ffs = cfg_is_on("kora_tepa_dup_only_move_simple_ffs", false);
        bool convex_hull_ff_placement = cfg_is_on("kora_tepa_dup_convex_hull_ff_placement", true);
        bool binary_ff_placement = cfg_is_on("kora_tepa_dup_binary_ff_placement", true);
        // This step has no moves to make. Its setting is read so that it doesn't pass for a misspelt one.
        bool row_column_ff_placement = cfg_is_on("kora_tepa_dup_row_column_ff_placement", false);
        bool snap_to_source_location = cfg_is_on("kora_tepa_dup_snap_to_source_location", false);
        int placement_delta = cfg_get_int_value("kora_tepa_dup_placement_delta", 40);  // first binary step
        int move_margin = cfg_get_int_value("kora_tepa_dup_move_margin", 500);         // gain worth unpacking

        bool duplicate_ffs = cfg_is_on("kora_tepa_dup_debug_duplicate_ffs", true);
        bool dont_duplicate_tepa_ffs = cfg_is_on("kora_tepa_dup_dont_duplicate_tepa_ffs", true);
        bool dont_duplicate_packed_ffs = cfg_is_on("kora_tepa_dup_dont_duplicate_packed_ffs", false);
        bool only_duplicate_simple_ffs = cfg_is_on("kora_tepa_dup_only_duplicate_simple_ffs", false);
        int max_k_groups = cfg_get_int_value("kora_tepa_dup_max_k_groups", 5);
        int min_separation = cfg_get_int_value("kora_tepa_dup_min_separation", 8);        // of two groups
        int duplicate_margin = cfg_get_int_value("kora_tepa_dup_duplicate_margin", 500);  // above the worst

        bool repack_ffs = cfg_is_on("kora_tepa_dup_repack_ffs", false);
        int repack_margin = cfg_get_int_value("kora_tepa_dup_repack_margin", 0);
        int repack_slack = cfg_get_int_value("kora_tepa_dup_repack_slack", 0);  // what a repack may cost
        bool remerge_ffs = cfg_is_on("kora_tepa_dup_remerge_ffs", false);

        void show() const;
    };

    // A load of the register in hand. Those of one carry chain sort together, the most critical first.
    struct ITERM_INFO {
        CDB_ATOM_ITERM* m_iterm;
        unsigned m_chain_id;
        int m_slack;

        bool operator<(const ITERM_INFO& other) const;
    };
    using INFOS = std::vector<ITERM_INFO>;

    // Loads that stand together and are to have one driver.
    struct K_GROUP {
        explicit K_GROUP(KORA_GRID_POINT location) : m_location(location) {}

        KORA_GRID_POINT m_location;
        bool m_pruned = false;              // empty, or too near an earlier group
        CDB_ATOM_OTERM* m_oterm = nullptr;  // the driver, once there is one
        std::vector<CDB_ATOM_ITERM*> m_destinations;
    };
    using GROUPS = std::vector<K_GROUP>;

    // On a register that is not to be duplicated, or not again. No atom has it outside the duplication.
    static constexpr int HANDLED = CDB_TEMP1_FLAG;

    // The flow.
    void take_census_and_round();
    void duplicate_registers();
    void init_pipeline_registers_vec();
    void report(const char* label);
    void print_statistics() const;

    // What a register is and how it is doing; INT_MAX is unconstrained.
    static bool is_sync_iterm(const CDB_ATOM_ITERM* iterm);
    static CDB_ATOM_NODE* get_timed_source(const CDB_ATOM_ITERM* iterm);  // if synchronous and not global
    static CDB_ATOM_RANGE<CDB_ATOM_FANOUT_ITERATOR<>> get_loads(const CDB_ATOM_NODE* ff, CDB_TRAVERSE mode);
    static int count_loads(const CDB_ATOM_NODE* atom, CDB_TRAVERSE mode);
    static KORA_GRID_POINT get_location(const CDB_ATOM_NODE* ff);  // it must have a placement
    static bool is_fanout_ff(const CDB_ATOM_NODE* atom);
    static bool is_packed_ff(const CDB_ATOM_NODE* ff);
    static bool has_secondary_signals(const CDB_ATOM_NODE* ff);
    bool is_off_limits(CDB_ATOM_NODE* atom, bool spare_tepa) const;
    bool dont_move_flop(CDB_ATOM_NODE* atom) const;
    bool dont_duplicate_flop(CDB_ATOM_NODE* ff) const;
    int get_min_slack(CDB_ATOM_ITERM* iterm) const;
    int get_min_slack(const CDB_ATOM_NODE* atom) const;
    void get_netlist_slack_limit(int margin);
    void print_min_slack(const char* label) const;
    int dump_flop(const char* label, const CDB_ATOM_NODE* ff);

    // Placing. Each step answers whether it is worth another round.
    void place_flops();
    bool place_flop(CDB_ATOM_NODE* ff, int round);
    bool convex_hull_place_flop(CDB_ATOM_NODE* ff, int round);
    bool binary_place_flop(CDB_ATOM_NODE* ff);
    void move_flop(CDB_ATOM_NODE* ff, KORA_GRID_POINT to);
    void snap_to_source_location(const CDB_ATOM_NODE* ff, KORA_GRID_POINT* point) const;
    static std::optional<KORA_GRID_POINT> get_lut_location(const CDB_ATOM_NODE* ff);

    // The best point for a register between some of its ends; none when none of them has a place and a slack.
    void add_fanin_points(const CDB_ATOM_NODE* ff);
    void add_load_point(const CDB_ATOM_NODE* ff, CDB_ATOM_ITERM* load);
    void add_hull_point(KORA_GRID_POINT end, int slack, int delay);
    std::optional<KORA_GRID_POINT> get_hull_centre();
    const std::vector<CDB_ATOM_ITERM*>& get_dst_iterm_vec(CDB_ATOM_ITERM* load);  // valid until the next call
    std::optional<KORA_GRID_POINT> get_centroid(const CDB_ATOM_NODE* ff,
                                                std::span<CDB_ATOM_ITERM* const> loads, bool with_fanins);
    std::optional<KORA_GRID_POINT> get_centroid(const CDB_ATOM_NODE* ff, CDB_ATOM_ITERM* load);

    // Duplicating.
    bool duplicate_all_registers_as_necessary(GROUPS& groups, INFOS& infos);
    bool duplicate_register_as_necessary(GROUPS& groups, CDB_ATOM_NODE* ff, INFOS& infos);
    static unsigned get_chain_id(const CDB_ATOM_NODE* atom);
    int init_k_groups(GROUPS& groups, int k, CDB_ATOM_NODE* ff, const INFOS& infos);
    static K_GROUP* get_nearest_k_group(GROUPS& groups, KORA_GRID_POINT point);
    bool assign_destinations_and_recalculate_centroids(GROUPS& groups, const CDB_ATOM_NODE* ff,
                                                       const INFOS& infos);
    int prune_k_groups(GROUPS& groups) const;
    bool duplicate_register(GROUPS& groups, CDB_ATOM_NODE* ff);
    void dump_k_groups(const GROUPS& groups);

    // Tidying up.
    void repack_flops();
    bool repack_flop(CDB_ATOM_NODE* ff);
    bool try_repack(CDB_ATOM_NODE* ff, const CDB_ATOM_NODE* lut, bool dump);
    void remerge_flops();
    bool can_remerge(CDB_ATOM_NODE* keeper, CDB_ATOM_NODE* other) const;
    static bool ffs_are_equal(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b);

    const SETTINGS m_settings;
    KORA_DESIGN* m_design;  // these four outlive the algorithm
    KORA_AMU* m_amu;
    KORA_TDB_API* m_tdb;
    CDB_ATOM_NETLIST* m_netlist;

    FUTIL_CONVEX_HULL m_convex_hull;
    KORA_LOG_FILE m_dump_file;
    int m_netlist_slack_limit = INT_MAX;               // registers above it are not critical
    std::vector<CDB_ATOM_NODE*> m_pipeline_registers;  // those that feed registers, downstream ones first
    std::vector<CDB_ATOM_ITERM*> m_dst_iterms;

    int m_total_registers = 0;  // this and the next two: before any duplication
    int m_fanout_registers = 0;
    int m_tepa_registers = 0;
    int m_touched_registers = 0;     // that were split
    int m_duplicated_registers = 0;  // their copies
    int m_registers_unpacked = 0;
    int m_registers_repacked = 0;
    int m_remerged_registers = 0;
};
