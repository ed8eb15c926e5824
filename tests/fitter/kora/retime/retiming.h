#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "fitter/kora/h/kora_retime.h"
#include "fitter/kora/h/kora_strategy.h"
#include "fitter/kora/retime/kora_rtm_move.h"
#include "fitter/kora/retime/kora_rtm_queue.h"
#include "host/fitter/fitter_placement_check.h"
#include "host/samples/atom_design.h"
#include "host/simulate/atom_simulator.h"
#include "tests/fitter/kora/support/debug_lines.h"
#include "tests/fitter/kora/support/kora_session.h"

using SETTINGS = std::initializer_list<std::pair<const char*, const char*>>;
void set(SETTINGS settings);

// A design at a stage, with all that retiming needs around it and what its result is held against.
class RETIMING_STAGE {
public:
    RETIMING_STAGE(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage);

    // "" while the design computes what it did, from `first_cycle` on, and is legally placed.
    std::string find_fault(int first_cycle = 0);
    int worst_slack();
    KORA_RTM_ATOMS atoms_named(const std::string& part);  // of those that have it in their names
    int count_registers();

    ATOM_DESIGN& design;
    ATOM_SIMULATOR before;
    FITTER_PLACEMENT_CHECK placement;
    KORA_SESSION session;
    KORA_STRATEGY strategy;
    KORA_RETIME algorithm;
    KORA_RTM_CONTEXT context;  // not the algorithm's own: for parts of a pass that a test runs
};

// Single moves, whatever the queue would think of them. In a design without a declared clock, every move
// that can be made is kept.
class RETIMING_MOVES : public RETIMING_STAGE {
public:
    explicit RETIMING_MOVES(ATOM_DESIGN& design, KORA_STRATEGY_TYPE stage = KORA_POST_APL_BLE);

    bool can_try(CDB_ATOM_NODE* cell, bool forward);  // it has only movable registers on that side
    bool move(CDB_ATOM_NODE* cell, bool forward);
    bool forward(CDB_ATOM_NODE* cell) { return move(cell, true); }
    bool backward(CDB_ATOM_NODE* cell) { return move(cell, false); }
    void refresh();

    KORA_RTM_REGISTRY registry;
    KORA_RTM_RANKING ranking;
    KORA_RTM_HISTORY history;

private:
    KORA_RTM_FLOP* find_flop(CDB_ATOM_NODE* cell, bool forward);
};

// The lines of the retiming channel up to the reports of single moves. Made before anything else.
class RETIMING_LINES : public DEBUG_LINES {
public:
    RETIMING_LINES() { cfg_set_value("kora_rtm_debug_msg", "on"); }
};

// So many tables in a row, each of which also takes `side`, when that is given.
ATOM_SIGNAL add_logic(ATOM_DESIGN& design, const std::string& name, ATOM_SIGNAL input, int depth,
                      ATOM_SIGNAL side = {});
