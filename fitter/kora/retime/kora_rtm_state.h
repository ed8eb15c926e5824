#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "fitter/kora/h/kora_trial.h"
#include "fitter/kora/retime/kora_rtm_context.h"
#include "fitter/kora/retime/kora_rtm_history.h"

class KORA_VERILOG;

// Timing at one moment of a move. Higher is better throughout.
struct KORA_RTM_STATE_COST {
    int m_wns_cost;
    int m_flop_min_margin;  // of the registers: at first those that go, later those that came
    int m_comb_min_margin;  // of the outputs of the cells crossed

    bool IsAtLeastAsGoodAs(const KORA_RTM_STATE_COST& other) const;
};

// The ledger of one move: its cells and registers, and the snapshots of timing that were good enough to keep.
// When it ends, it undoes all edits since the last of those, and enters the outcome into the pass's history
// and counters.
//
// In this order: AddFlop, BeginOperation, edits and SaveCost, Finalize. A move that gives up leaves out
// Finalize, and is not tried again.
class KORA_RTM_STATE {
public:
    using FLOPS = std::vector<KORA_RTM_FLOP*>;
    using UNIQUE_FLOPS = std::set<KORA_RTM_FLOP*, KORA_RTM_FLOP_PTR_ID_CMP>;

    KORA_RTM_STATE(KORA_RTM_CONTEXT& context, KORA_RTM_HISTORY& history, bool forward,
                   CDB_ATOM_OTERM* driver);
    ~KORA_RTM_STATE();
    KORA_RTM_STATE(const KORA_RTM_STATE&) = delete;

    // The cells that are crossed, each with the registers that cross it, once each and in the order given.
    void AddDriver(CDB_ATOM_OTERM* driver) { m_rtm_flops[driver]; }
    void AddFlop(CDB_ATOM_OTERM* driver, KORA_RTM_FLOP* flop);
    const FLOPS& rtm_flops(CDB_ATOM_OTERM* driver) const;
    const UNIQUE_FLOPS& unique_flops() const { return m_unique_flops; }
    bool CheckPartition() const;  // they are all in one
    bool AllPowerUpDontCare() const { return m_all_power_up_dont_care; }

    void BeginOperation();  // takes the first snapshot
    void AddRetimedFlop(CDB_ATOM_NODE* ff);
    void AddReusedFlop(CDB_ATOM_NODE* ff) { m_reused_flops.push_back(ff); }
    KORA_RTM_ATOMS GetRetimedFlops() const;  // that the move has made, and not deleted again

    // Snapshots are compared with the last one kept. One that is not kept undoes nothing yet.
    bool SaveCost();
    bool IsCostImproved() const;
    int InitialFlopMinMargin() const;
    bool Finalize();  // true: the move is kept

    bool forward() const { return m_forward; }
    bool wns_changed() const { return m_wns_changed; }  // by what is kept, or else by the last try

    KORA_RTM_ITERMS m_reused_flop_loads;  // inputs of the cells that took a register which was there
    KORA_RTM_ATOMS m_swapped_luts;        // extended tables whose signals traded places

private:
    KORA_RTM_STATE_COST MeasureCost() const;
    void RecordSuccess();
    void RecordFailure();
    KORA_RTM_ATOMS GetNeighbourhood() const;

    KORA_RTM_CONTEXT& m_context;
    KORA_RTM_HISTORY& m_history;
    CDB_ATOM_NODE* m_lut;  // by which the history knows the move
    bool m_forward;

    std::map<CDB_ATOM_OTERM*, FLOPS, OTERM_LT> m_rtm_flops;
    UNIQUE_FLOPS m_unique_flops;
    bool m_all_power_up_dont_care = true;
    int m_domain_id = KORA_RTM_FLOP::NO_DOMAIN;  // of the first register, when cycles are counted
    KORA_RTM_ATOMS m_retimed_flops;
    KORA_RTM_ATOMS m_reused_flops;

    std::vector<KORA_RTM_STATE_COST> m_saved_costs;  // oldest first
    bool m_wns_changed = false;
    bool m_finalized = false;
    bool m_operation_succeeded = false;
    std::unique_ptr<KORA_VERILOG> m_vl;  // null unless moves are dumped

    // The edits since the last kept snapshot. While it lives, no atom that the move deleted is freed.
    std::unique_ptr<KORA_TRIAL> m_trial;
};
