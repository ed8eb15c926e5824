#pragma once

#include <vector>

#include "fitter/kora/h/kora_loc_eval.h"

// The tricks "mdup", "dup" and "move". They gain where a LUT or register stands far from the load that
// waits for it: by moving it, together with its partner when it is packed, or by a copy that takes over the
// loads around the critical one.
class KORA_MDUP : public KORA_SOLN_GENERATOR {
public:
    KORA_MDUP(int mode, bool verbose);  // a KORA_DUP_MODE

    std::unique_ptr<KORA_APPLY_DRIVER> visit_driver(KORA_APPLY* apply, CDB_ATOM_OTERM* oterm,
                                                    CDB_ATOM_ITERM* crit) override;
    // At most a move, and then at most a copy.
    void generate_solutions(KORA_APPLY* apply, KORA_APPLY_DRIVER* driver, KORA_APPLY_SOLNS& out) override;

    // For the tricks that are built on this one.
    int m_dup_dist_threshold;          // a copy takes the loads so many grid steps around the critical one
    bool m_ignore_dont_touch = false;  // copy such drivers too
    bool m_rdup = false;               // a copy takes loads of any kind, and is called "RDUP"
    bool m_no_high_fanout = false;     // score every load, however many there are
    bool m_tweak_inputs = false;       // the registers that feed the driver will follow it

private:
    using LOADS = std::vector<CDB_ATOM_ITERM*>;

    // The other half of a packed LUT and register, and the input that joins the two.
    struct PARTNER {
        CDB_ATOM_OTERM* oterm = nullptr;
        CDB_ATOM_ITERM* link = nullptr;
    };

    bool ok_dup(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) const;
    bool ok_dup_src(CDB_ATOM_OTERM* oterm) const;
    bool ok_dup_dst(CDB_ATOM_ITERM* iterm) const;
    bool check_tdb_graph(CDB_ATOM_NODE* lut) const;
    bool may_copy(CDB_ATOM_OTERM* oterm) const;
    bool ok_endpoint(KORA_APPLY* apply, CDB_ATOM_ITERM* crit) const;
    bool ok_half_ale(CDB_ATOM_ITERM* data) const;
    PARTNER get_partner(CDB_ATOM_NODE* atom) const;  // none unless the two may move together

    // `dup_loads` are the real loads of the copy; `local_loads` lead to them from the driver's netlist.
    void get_dup_loads(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* crit, LOADS& dup_loads, LOADS& local_loads,
                       const TDC_WNS_MAP& map) const;
    void get_local_dup_loads(CDB_ATOM_OTERM* oterm, LOADS& dup_loads, LOADS& local_loads) const;
    bool may_go_to_copy(CDB_ATOM_ITERM* load) const;
    void show_driver(CDB_ATOM_NODE* atom) const;

    KORA_DESIGN* m_design;
    KORA_TDB_API* m_tdb;
    int m_mode;
    bool m_verbose;

    // Settings.
    bool m_move_half_ale;
    bool m_check_partner;
    bool m_move_endpoint;
    int m_endpoint_offset;
    int m_endpoint_max_tie;
    bool m_disable_reg_dup;
    bool m_allow_slm;
    bool m_disable_flop_dup;
};
