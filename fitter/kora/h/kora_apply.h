#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_soln_generator.h"
#include "host/timing/tdc.h"

class KORA_DESIGN;
class KORA_TDB_API;
class TDB_NODE;

// Drives tricks over the design: chooses the drivers, tries each proposed change, times it, makes its LAB
// legal, and keeps it or undoes it without a trace. A change is kept when the sum of the worst negative
// slacks does not fall and its critical input gains.
//
// Made on the stack for one run. A solution may run an engine of its own while it is being tried.
class KORA_APPLY : public AMM_CALLBACK_INTERFACE {
public:
    using GENERATORS = std::vector<KORA_SOLN_GENERATOR*>;

    KORA_APPLY();
    ~KORA_APPLY() override;
    KORA_APPLY(const KORA_APPLY&) = delete;
    KORA_APPLY& operator=(const KORA_APPLY&) = delete;

    // Passes over the design; no marker may live. The worst paths of a pair of clocks (null: of each pair):
    void apply_crit_paths(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain);
    void apply_crit_paths(KORA_SOLN_GENERATOR* gen, TDC_INCR_WNS_DOMAIN* domain);
    // All within `crit_range` ps of the worst: node by node, or with `use_new` driver by driver.
    void apply_tns(const GENERATORS& gens, int crit_range, int max_iter, bool use_new);
    void apply_tns(KORA_SOLN_GENERATOR* gen, int crit_range, int max_iter, bool use_new);
    // Each nearly critical driver once, inputs first, without a look at the timing that results.
    void apply_post_dfs(KORA_SOLN_GENERATOR* gen);

    // One driver; true when a solution was accepted. `nested`: the caller holds a marker, as that of
    // apply_one always may. `no_check`: timing does not judge.
    bool apply_one_trick(KORA_SOLN_GENERATOR* gen, CDB_ATOM_OTERM* oterm, bool nested);
    bool apply_one(KORA_SOLN_GENERATOR* gen, CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm, bool no_check);

    // For the tester: the first solution for one atom, and the same for each atom at a partition boundary
    // (or for all) with a verdict on whether acceptance and undo were right.
    void unit_apply(KORA_SOLN_GENERATOR* gen, CDB_ATOM_NODE* atom, bool no_check);
    void apply_khd_test(KORA_SOLN_GENERATOR* gen, bool all);

    // For tricks.
    bool is_marked(CDB_ATOM_NODE* atom) const;        // tried in this run of passes; false outside one
    void add_to_bump_blacklist(CDB_ATOM_NODE* atom);  // it keeps its LAB until this run of passes ends
    TDC_WNS_MAP m_wns_map;                            // as the latest try that timing judged has left it

    void delete_atom_callback(CDB_ATOM_NODE* atom) override;

private:
    using ATOM_FLAGS = AMM_ATOM_ATTR_SPARSE<int>;
    class PASS;

    // A terminal that waits for its turn while accepted changes may delete it or its atom.
    struct CANDIDATE {
        CDB_ATOM_NODE* atom;  // null once it is deleted
        int port;
        int index;

        CDB_ATOM_ITERM* iterm() const;  // null when it is gone
        CDB_ATOM_OTERM* oterm() const;
    };

    // One try. Without `finish` the change stays, whatever the verdict, and the caller undoes or commits it.
    bool implement(KORA_APPLY_SOLN* soln, bool finish, bool no_check, bool nested);
    void save_timing(KORA_APPLY_SOLN* soln, bool no_check);
    bool judge(KORA_APPLY_SOLN* soln, bool no_check);
    bool check_improved(KORA_APPLY_SOLN* soln, bool check_min_gain);
    bool legalize(KORA_APPLY_SOLN* soln);
    void refresh_timing();
    void load_wns_map();
    int get_wns_cost() const;
    int get_local_cost(CDB_ATOM_ITERM* iterm) const;
    std::optional<int> get_margin(CDB_ATOM_ITERM* iterm, const TDC_WNS_MAP& map) const;
    void msg(KORA_APPLY_SOLN* soln, bool accepted);
    void check_undo_cost(KORA_APPLY_SOLN* soln);
    void check_slack(bool at_end);
    static void require_empty_change_tree();

    // From drivers to tried solutions.
    void visit_driver(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm);
    void visit_register(CDB_ATOM_ITERM* iterm);
    void visit_source(CDB_ATOM_ITERM* iterm, ATOM_FLAGS& seen);
    void visit_node(TDB_NODE* node, ATOM_FLAGS& seen);
    void get_drivers(TDC_INCR_WNS_DOMAIN* domain);
    void generate_solutions(KORA_APPLY_DRIVER* driver);
    bool generate_for(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm);
    bool try_drivers(bool no_check);
    bool try_batch();
    bool try_solns(bool no_check);
    bool try_unmarked(bool no_check, bool nested);
    void count_turn(const KORA_APPLY_SOLN* soln);  // was accepted; the atoms that it replaced still live
    void sort_solutions();
    void free_solutions() { m_solns.clear(); }
    void free_drivers() { m_drivers.clear(); }
    void clear_bump_blacklist() { m_bump_blacklist.reset(); }
    static bool get_attr(CDB_ATOM_NODE* atom, const ATOM_FLAGS& attr);

    // The passes. They answer whether anything was accepted.
    void apply_domains(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain);
    bool apply_crit_paths_outer(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain);
    bool apply_crit_paths_inner(KORA_SOLN_GENERATOR* gen, TDC_INCR_WNS_DOMAIN* domain);
    bool apply_tns_outer(const GENERATORS& gens, int crit_range, int max_iter, bool use_new);
    bool apply_tns_inner(KORA_SOLN_GENERATOR* gen, int crit_range);
    bool apply_tns_inner_new(KORA_SOLN_GENERATOR* gen, int crit_range);
    bool sweep_nodes(int crit_range, ATOM_FLAGS& seen);
    bool sweep_sources(int crit_range);
    void apply_post_dfs_inner(KORA_SOLN_GENERATOR* gen);
    bool apply_khd_test_atom(CDB_ATOM_NODE* atom, bool all);
    bool test_first_solution(bool in_boundary, bool out_boundary);
    bool sweep_while_gaining(int max_stalls, const std::function<bool()>& sweep);
    std::vector<CDB_ATOM_ITERM*> get_inputs_in_range(int crit_range);
    bool is_worth_work(CDB_ATOM_ITERM* iterm, int crit_range) const;

    // Candidates. The engine observes deletions while it has any.
    void add_candidate(CDB_ATOM_NODE* atom, int port = 0, int index = 0);
    void clear_candidates();

    KORA_DESIGN* m_design;
    KORA_TDB_API* m_tdb;
    AMM_ATOM_MOD_UTILITY* m_amu;

    KORA_SOLN_GENERATOR* m_gen = nullptr;          // of the running pass
    std::unique_ptr<ATOM_FLAGS> m_marked;          // likewise; null where a pass marks nothing
    std::unique_ptr<ATOM_FLAGS> m_bump_blacklist;  // made on first use
    KORA_APPLY_SOLNS m_solns;                      // pending
    std::vector<std::unique_ptr<KORA_APPLY_DRIVER>> m_drivers;
    std::vector<CANDIDATE> m_cands;
    std::unordered_multimap<const CDB_ATOM_NODE*, size_t> m_cands_of_atom;  // positions in m_cands

    // Timing before the latest try. The last two are -1 when it was not judged by timing.
    TDC_WNS_MAP m_saved_wns_map;
    int m_saved_wns_cost = 0;
    int m_saved_margin = 0;
    int m_saved_local_cost = 0;
    int m_accept_cnt = 0;

    // Settings.
    bool m_dfs_fix;
    int m_max_bob;
    bool m_dup_incremental;
    int m_cfi_check;
    int m_tns_only_neg;
    bool m_use_bump_blacklist;
    int m_check_slack;
    int m_check_slack_ie;
    int m_check_slack_mod;
    int m_check_slack_start;
    int m_max_accept;
    bool m_use_racad;
};

// The orders in which solutions and drivers are tried: true when `a` comes first.
bool kora_cmp_solns(KORA_APPLY_SOLN* a, KORA_APPLY_SOLN* b);
bool kora_cmp_drivers(KORA_APPLY_DRIVER* a, KORA_APPLY_DRIVER* b);
