#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "host/bdd/bdd_kbdd.h"
#include "host/common/db_ports.h"
#include "host/timing/tdc.h"

class KORA_SOLN;
class KORA_TDB_API;

// What one level of lookup tables costs in vemo-compatible timing, whatever the pin and the wire.
inline constexpr int KORA_VEMO_LUT_DELAY = 86;

// A manager for one problem, in which variables stand in the order of their ids.
std::unique_ptr<BDD_KBDD_MGR> kora_make_bdd_mgr();
std::vector<int> kora_get_support(const BDD_KBDD& fn);  // ascending

// The way from an input of a cone to its output, in ps; of several ways, the most of each.
struct KORA_CONE_DELAY {
    int dtb = 0;      // through wires and tables
    int ic_rise = 0;  // through the wires alone
    int ic_fall = 0;
};

// A signal that enters a cone, or the output of a table that is yet to be built.
struct KORA_RESYN_VAR : KORA_CONE_DELAY {
    CDB_ATOM_ITERM* iterm = nullptr;  // where it was first met; null for a new table
    CDB_ATOM_OTERM* oterm = nullptr;  // its source; null for a new table
    int boundary_port_id = -1;        // a source that comes through two ports is two variables
    int id = 0;
    BDD_KBDD bdd;             // the variable itself; for a new table its function of other variables
    int margin = 0;           // ps
    bool via_shared = false;  // it was first met at a table that has loads outside the cone
    bool expanded = false;    // its table was collapsed into the cone
    int uses = 0;             // inputs that it feeds in the cone, but for those of tables that stay
    int fanout = 0;           // all that it feeds
};

// The bridge between lookup tables and decision diagrams for one cone: names its signals as variables,
// reads masks as functions and writes functions as masks. All signals are met before the first new table.
class KORA_VARS {
public:
    // An unconstrained margin, with room to add delays to it.
    static constexpr int LARGE_MARGIN = 0x3fffffff;

    // The manager and the map outlive the variables. Without a map, margins and delays stay 0.
    KORA_VARS(const TDC_WNS_MAP* wns_map, BDD_KBDD_MGR* bdd_mgr, int verbose, bool vemo_compat);
    explicit KORA_VARS(BDD_KBDD_MGR* bdd_mgr) : KORA_VARS(nullptr, bdd_mgr, 0, false) {}

    // Whether the mask and the connected inputs A to F say all about the cell's output. Only then is
    // expand_node's answer what the device computes.
    static bool is_plain_lut(const CDB_ATOM_NODE* atom);

    // The table's function. Its sources become variables, from input A on, or are counted again. `behind` is
    // the way from its output to that of the cone.
    BDD_KBDD expand_node(CDB_ATOM_NODE* lut, const KORA_CONE_DELAY& behind = {}, bool via_shared = false);
    KORA_RESYN_VAR* add_new_lut_var(const BDD_KBDD& fn, int margin);

    // The mask of a table with the i-th variable of the function's support on input i.
    unsigned long long create_mask(const BDD_KBDD& fn, const std::vector<int>& support) const;

    // The new tables, and after them one for `root_fn`, in place of the cone, which begins with its root.
    std::unique_ptr<KORA_SOLN> save_solution(const BDD_KBDD& root_fn, const std::vector<CDB_ATOM_NODE*>& cone,
                                             int area, int margin) const;

    // Null when there is none.
    KORA_RESYN_VAR* find_var(const CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm);
    KORA_RESYN_VAR* find_var(const CDB_ATOM_NODE* driver);  // the first

    void show_support(const BDD_KBDD& fn) const;
    static void show_lut_config(CDB_ATOM_NODE* lut, const char* label);

    std::deque<KORA_RESYN_VAR> m_var_list;  // by id; only grows, so variables keep their address
    bool m_timing_complete = true;          // each signal had a timing node and a connection to it

private:
    KORA_RESYN_VAR& find_or_create_input_var(CDB_ATOM_ITERM* iterm, int margin, const KORA_CONE_DELAY& delay,
                                             bool via_shared);
    BDD_KBDD read_input(CDB_ATOM_ITERM* iterm, const KORA_CONE_DELAY& behind, bool via_shared);
    int get_min_margin(CDB_ATOM_ITERM* iterm) const;
    KORA_CONE_DELAY tim_get_stage_delay(CDB_ATOM_ITERM* iterm) const;

    void save_are_lut_inputs_inverted(const CDB_ATOM_NODE* lut, DB_INPUT_PORT_TYPE port);
    bool are_lut_inputs_inverted() const;
    BDD_KBDD get_lut_bdd_fn(unsigned long long mask, const BDD_KBDD* inputs, int count) const;
    void create_mask_recur(const BDD_KBDD& fn, const std::vector<int>& support, int level,
                           unsigned long long* mask, int minterm) const;
    void add_lut(KORA_SOLN* soln, const BDD_KBDD& fn, int margin) const;

    KORA_TDB_API* m_tdb;
    const TDC_WNS_MAP* m_wns_map;
    BDD_KBDD_MGR* m_bdd_mgr;
    std::optional<bool> m_active_high;  // of data inputs, once the first connected one is met
    int m_lut_max_data_ports;
    bool m_vemo_compat;
    int m_verbose;
};
