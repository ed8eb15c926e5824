#pragma once

#include <map>
#include <optional>
#include <vector>

#include "fitter/kora/h/kora_packer.h"
#include "host/timing/tdc.h"

class CDB_ATOM_ITERM;
class KORA_TRIAL;
template <typename T>
class AMM_ATOM_ATTR_SPARSE;

// Makes a LAB legal again after a change has put atoms into it that have no slot yet, without letting
// timing get worse. It packs them into free slots, or bumps the least critical occupants to other LABs.
// When that fails it spends some of what the caller's change has gained, and may move the new atoms out.
//
// Made on the stack. An operation that answers false has changed nothing, unless it says otherwise.
class KORA_BLEGAL {
public:
    // Atoms with a value other than 0 in `no_bump`, which may be null, keep their LAB.
    explicit KORA_BLEGAL(AMM_ATOM_ATTR_SPARSE<int>* no_bump);

    // `depth`: how often a bumped atom may bump in turn, plus one. `orig` and `orig_local` are the WNS map
    // and the cost of the critical input from before the caller's change. Without `orig` no gain is spent;
    // `crit` may be null too.
    bool legalize(int lab, int depth, CDB_ATOM_ITERM* crit, const TDC_WNS_MAP* orig, int orig_local);
    // The LABs are the map's keys. Those before one that fails stay legalised.
    bool legalize_multi(const std::map<int, int>& labs, int depth, const TDC_WNS_MAP* orig);

    // Gives an atom a slot in the LAB, without bumping and without a look at timing.
    bool try_pack(int lab, CDB_ATOM_NODE* atom);
    // Moves a register into a free slot of another LAB where its margin is above `cur_margin`.
    bool improve_loc(CDB_ATOM_NODE* ff, int cur_lab, const TDC_WNS_MAP& map, int cur_margin);

    // Whether a LAB that is not legalised bears the new sources of its atoms. Unlike the design view's
    // check_legal it takes no frozen LAB on trust: the atoms of one stay, but their sources may change.
    static bool check_rewired_lab(int lab);

    static void show_slots(const KORA_SLOTS& slots);  // debug lines, for developers

    int m_max_moves = 20;  // LABs tried for each atom that moves
    int m_verbosity = 1;   // 0 to 2

private:
    // An atom to place, or a register with the LUT that it is packed with. The most critical comes first.
    struct KORA_ATOM_MARGIN {
        CDB_ATOM_NODE* atom;
        CDB_ATOM_NODE* partner;
        int margin;

        bool operator<(const KORA_ATOM_MARGIN& other) const;
    };
    using RECORDS = std::vector<KORA_ATOM_MARGIN>;

    // Occupants that leave a LAB together. The least critical group comes first.
    struct KORA_BUMP_PAIR {
        CDB_ATOM_NODE* atom;
        int slot;
    };
    struct KORA_BUMP_GROUP {
        int index;
        int margin;
        std::vector<KORA_BUMP_PAIR> atoms;

        bool operator<(const KORA_BUMP_GROUP& other) const;
        KORA_ATOM_MARGIN as_record() const;  // of one atom, or of a register and its LUT
    };
    using GROUPS = std::vector<KORA_BUMP_GROUP>;
    enum BUMP_MODE { BUMP_ONE = 1, BUMP_TWO = 2 };

    // Sums of negative slacks: over all pairs of clocks, and at the critical input. Higher is better.
    struct COSTS {
        int wns = 0;
        int local = 0;

        auto operator<=>(const COSTS&) const = default;
    };

    // The two passes.
    RECORDS place_strictly(int lab, const std::vector<CDB_ATOM_NODE*>& atoms, int depth);
    bool place_relaxed(int lab, const RECORDS& records, int depth);
    bool bump_or_move_out(int lab, const KORA_ATOM_MARGIN& rec, int depth, bool try_bump);
    static void update_best(COSTS costs, std::optional<KORA_TRIAL>& best, COSTS& best_costs);
    RECORDS get_new_atoms(const std::vector<CDB_ATOM_NODE*>& atoms) const;
    CDB_ATOM_NODE* get_packing_partner(CDB_ATOM_NODE* atom) const;
    static bool already_seen(const RECORDS& records, const CDB_ATOM_NODE* atom);
    std::vector<CDB_ATOM_NODE*> get_slotless_atoms(int lab) const;

    // The timing rule.
    void init_timing(CDB_ATOM_ITERM* crit, const TDC_WNS_MAP* orig, int orig_local);
    void relax_timing();
    COSTS get_costs() const;
    int get_local_cost() const;
    bool check_timing();
    int get_margin(CDB_ATOM_NODE* atom, const TDC_WNS_MAP& map) const;
    int get_lab_margin(int lab, const TDC_WNS_MAP& map) const;

    // Making room in a LAB. `top`: the record is one of the LAB's own new atoms.
    bool bump_legalize_recur(int lab, const KORA_ATOM_MARGIN& rec, int depth, bool top);
    bool has_other_new_atoms(int lab, const KORA_ATOM_MARGIN& rec) const;
    bool pack_at_once(int lab, const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec);
    bool bump(int lab, const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec, int depth, BUMP_MODE mode);
    bool check_ff_feasible(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* ff) const;
    GROUPS get_bump_candidates(const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec, BUMP_MODE mode) const;
    GROUPS get_bump_candidates2(const KORA_SLOTS& slots) const;
    CDB_ATOM_NODE* get_bump(const KORA_SLOTS& slots, int slot, bool is_ff, int& margin) const;
    void add_bump(const KORA_SLOTS& slots, int slot, bool is_ff, GROUPS& groups) const;
    void add_bump2(const KORA_SLOTS& slots, int slot1, int slot2, bool is_ff, GROUPS& groups) const;
    void add_bump3(const KORA_SLOTS& slots, int lut_slot, CDB_ATOM_OTERM* lut_out, GROUPS& groups) const;
    bool legal_after_bump(int lab, KORA_SLOTS slots, const KORA_ATOM_MARGIN& rec,
                          const KORA_BUMP_GROUP& group, KORA_SLOTS* out_slots, bool* stop);

    // Applying slots. LUTs with a new neighbour get their inputs rolled, which `check` holds to the rule.
    bool implement_slots(int lab, const KORA_SLOTS& slots, bool roll, bool check);
    static void move_without_slot(CDB_ATOM_NODE* atom, int lab);
    void move_into_slots(int lab, const KORA_SLOTS& current, const KORA_SLOTS& wanted);
    std::vector<CDB_ATOM_NODE*> get_roll_vec(const KORA_SLOTS& current, const KORA_SLOTS& wanted) const;

    // Moving atoms to other LABs.
    bool move_one(const KORA_ATOM_MARGIN& rec, int depth, const char* what);
    bool move_to_target(int lab, const KORA_ATOM_MARGIN& rec, int depth);
    bool move_group(const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec, const KORA_BUMP_GROUP& group,
                    int lab, int depth, bool* stop);
    bool recover_orig_lab(int lab);
    std::vector<int> get_target_labs(const KORA_ATOM_MARGIN& rec, CDB_ATOM_OTERM* oterm) const;
    bool move_into_free_slot(int lab, CDB_ATOM_NODE* ff);

    void show(const char* format, ...) const __attribute__((format(printf, 2, 3)));  // at verbosity 2

    KORA_DESIGN* m_design;
    KORA_TDB_API* m_tdb;
    KORA_LABMGR_INTERFACE* m_lab_mgr;
    AMM_ATOM_ATTR_SPARSE<int>* m_no_bump;
    KORA_PACKER m_packer;

    // Timing during one call of legalize.
    CDB_ATOM_ITERM* m_crit_iterm = nullptr;
    TDC_WNS_MAP m_wns_map;                        // when the call began
    const TDC_WNS_MAP* m_orig_wns_map = nullptr;  // the caller's
    const TDC_WNS_MAP* m_base_wns_map = nullptr;  // one of the two: margins are taken against it
    int m_orig_local_cost = 0;
    int m_base_wns_cost = 0;  // what trials are compared with
    int m_base_local_cost = 0;
    bool m_relaxed = false;
    bool m_timing_failed = false;  // some trial broke the rule

    // What bounds the search of one call.
    std::map<int, int> m_skip_labs;  // the keys are targets no more
    int m_pack_fail_count = 0;
    int m_max_pack_fails = 20;  // after these, each LAB that fails is skipped
    bool m_multi_mode = false;  // targets may have new atoms of their own

    // Settings and dimensions.
    bool m_recover_orig;
    bool m_pack_roll;
    int m_max_improve_loc;
    bool m_multi_sort_by_margin;
    int m_multi_pre_update;
    bool m_check_ff_feasible;
    int m_bles_per_lab;
    int m_frag_per_ale;
    int m_half_ale;
};
