#pragma once

#include <climits>
#include <map>
#include <queue>
#include <span>
#include <vector>

#include "fitter/kora/h/kora_soln_generator.h"
#include "host/timing/tdc.h"

class CDB_ATOM_NODE;
class KORA_DESIGN;
class KORA_TDB_API;

// What the search for a better place may propose.
enum KORA_DUP_MODE : int { KORA_MOVE_OR_DUP = 0, KORA_DUP_ONLY = 1, KORA_MOVE_ONLY = 2 };

// A place for a driver or for a copy of it. The best one comes first, and of equal ones the oldest.
struct KORA_LOC_SOLN {
    bool dup;
    int lab;     // -1 before there are LABs
    int margin;  // predicted
    int x, y;
    int index;  // in the order of recording

    bool operator<(const KORA_LOC_SOLN& other) const {
        return margin != other.margin ? margin > other.margin : index < other.index;
    }
};

// Predicts, without an edit, the margins around one driver if it moved to another place, or if a copy there
// took over some of its loads, and records the places that beat the present one. Margins are in ps;
// INT_MAX is unconstrained.
//
// It serves one search, and holds for as long as the connections of the driver stay as they are.
class KORA_LOC_EVAL : public KORA_APPLY_DRIVER {
public:
    using SKIP_LABS = std::map<int, int>;  // the keys are never proposed

    // The map outlives the evaluator.
    KORA_LOC_EVAL(CDB_ATOM_OTERM* oterm, const TDC_WNS_MAP& wns, bool no_dup, bool verbose);

    // The less, the longer the detour that the driver makes between its most critical source and load.
    int get_rank() override { return m_potential; }

    // Before the search.
    void set_orig_margin(int margin);  // the margin to beat
    // Places that can't be among so many best ones of their kind, moves or copies, may be left out.
    void want_only_best(int count) { m_max_count = count; }
    void tweak_input_margins();  // all sources are registers, and will follow the driver
    void score_all_fanout() { m_high_fanout = false; }
    bool wants_dup() const { return !m_no_dup; }

    // The search, in a KORA_DUP_MODE. Each pointer may be null, but a driver in no LAB needs `crit`.
    void eval_locs(CDB_ATOM_ITERM* crit, const std::vector<CDB_ATOM_ITERM*>* dup_loads, int mode,
                   const SKIP_LABS* skip_labs);
    // In place of all that was found before: moves of a register together with the LUT that is packed with
    // it, and of a LUT together with its register.
    void eval_regpack(CDB_ATOM_OTERM* lut_oterm, CDB_ATOM_ITERM* ff_iterm, const SKIP_LABS* skip_labs);
    void eval_regpack2(CDB_ATOM_OTERM* ff_oterm, CDB_ATOM_ITERM* ff_iterm, const SKIP_LABS* skip_labs);

    const KORA_LOC_SOLN* find_best(bool dup) const;  // null: none; valid until the next search
    std::vector<KORA_LOC_SOLN> m_best;               // all that were recorded

    // After the edit: prints each predicted margin beside the real one. `placed` is the driver or its copy.
    void check(CDB_ATOM_NODE* placed) const;

private:
    struct PLACE {
        int x = -1, y = -1;
        int lab = -1, ale = -1;
        int dx = 0, dy = 0;  // not 0: stands for the best that any point up to (x + dx, y + dy) could give

        PLACE get_nearest_to(const PLACE& end) const;
    };
    // A constrained connection of the driver.
    struct KORA_EDGE {
        CDB_ATOM_ITERM* iterm;  // its load
        int margin;
        int delay;  // as estimated for the present places
        PLACE far_end;
        bool fixed = false;     // the far end moves along
        bool dup_load = false;  // a copy would take it over
    };
    using EDGES = std::vector<KORA_EDGE>;
    struct MARGINS {
        int dup = INT_MAX;
        int move = INT_MAX;
    };
    // What a place must beat to be recorded: at first the present one, later the last of enough good ones.
    class DEMAND {
    public:
        explicit DEMAND(int margin = INT_MAX) : m_margin(margin), m_best(margin) {}
        bool is_met_by(int margin) const { return margin > m_margin; }
        bool note(int margin, int max_count);  // of a recorded place; true: the best so far

    private:
        int m_margin;
        int m_best;
        std::priority_queue<int, std::vector<int>, std::greater<>> m_top_margins;  // at most max_count
    };

    // The present state.
    void get_fanin_edges();
    void get_fanout_edges();
    void add_edge(EDGES& edges, CDB_ATOM_ITERM* iterm, CDB_ATOM_NODE* far_atom, PLACE far_end) const;
    void refresh_timing_of_large_net(TDB_NODE* load) const;
    void init_margin();
    void compute_potential();
    void init_high_fanout_mode();
    PLACE get_place(CDB_ATOM_NODE* atom) const;
    static void sort_by_margin(EDGES& edges);

    // Delays, and how much they grow with the driver at another place.
    int get_delay(const PLACE& from, const PLACE& to, CDB_ATOM_ITERM* load) const;
    int get_fanin_delta(const KORA_EDGE& edge, const PLACE& place) const;
    int get_fanout_delta(const KORA_EDGE& edge, const PLACE& place) const;

    // One place. The models answer false as soon as it can't beat the present one.
    bool eval_loc(const PLACE& place, MARGINS& margins) const;
    bool eval_ff(const PLACE& place, MARGINS& margins) const;
    bool eval_comb(const PLACE& place, MARGINS& margins) const;
    bool eval_comb2(const PLACE& place, MARGINS& margins) const;
    int get_input_term(const KORA_EDGE& edge, const PLACE& place) const;
    void add_output(const KORA_EDGE& edge, const PLACE& place, MARGINS& margins) const;
    MARGINS compute_out_edge_delta(const PLACE& place) const;
    std::span<const KORA_EDGE> get_scored_fanout() const;
    bool check_ok(const MARGINS& margins) const;

    // All places.
    bool choose_kinds(const std::vector<CDB_ATOM_ITERM*>* dup_loads, int mode);
    void process_dup_loads(const std::vector<CDB_ATOM_ITERM*>& dup_loads);
    void eval_labs(const KORA_LOC_EVAL* partner, const SKIP_LABS* skip_labs);
    bool may_gain(const PLACE& place, const KORA_LOC_EVAL* partner, MARGINS& margins) const;
    void eval(const PLACE& place, const KORA_LOC_EVAL* partner);
    void eval_regpack_int(CDB_ATOM_OTERM* partner_oterm, CDB_ATOM_ITERM* link, const SKIP_LABS* skip_labs);
    void fix_edge(const CDB_ATOM_ITERM* link);
    void record(bool dup, const PLACE& place, int margin);

    void check_edge(CDB_ATOM_ITERM* iterm, int delta, int margin) const;

    KORA_DESIGN* m_design;
    KORA_TDB_API* m_tdb;
    const TDC_WNS_MAP* m_wns_map;
    CDB_ATOM_OTERM* m_driver;
    CDB_ATOM_NODE* m_atom;

    EDGES m_fanin;  // both most critical first
    EDGES m_fanout;
    int m_potential = 0;
    int m_orig_margin = INT_MAX;       // of the present place
    int m_min_fanin_margin = INT_MAX;  // before any tweak
    DEMAND m_move_demand, m_dup_demand;
    int m_max_count = INT_MAX;

    bool m_high_fanout = false;  // only the loads up to the following margin are scored
    long long m_hf_margin_limit = 0;
    bool m_no_dup;
    bool m_no_move = false;
    bool m_tweaked = false;
    bool m_verbose;
};
