#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "fitter/kora/h/kora_algorithm_base.h"
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/retime/kora_rtm_device.h"
#include "fitter/kora/retime/kora_rtm_settings.h"
#include "fitter/kora/retime/kora_rtm_util.h"
#include "fitter/kora/retime/kora_rtm_wns.h"

struct KORA_RTM_COUNTERS {
    unsigned moves_tried = 0;
    unsigned moves_succeeded = 0;
    unsigned fmax_improving_moves = 0;
    unsigned non_crit_accepts = 0;  // kept moves in a row that touched no worst path
    int flops_added = 0;            // less those deleted
    int luts_added = 0;
    int forward_along_wire = 0;  // slides made, kept or not
    int backward_along_wire = 0;
};

// What all parts of one retiming pass share. It belongs to the algorithm, and outlives them.
struct KORA_RTM_CONTEXT {
    KORA_RTM_CONTEXT(KORA_ALGORITHM_BASE& algorithm, KORA_STRATEGY_TYPE stage, int num_threads);

    // Margins of the netlist as it is now, from `wns`.
    int GetMargin(CDB_ATOM_ITERM* iterm) const;
    int GetMargin(CDB_ATOM_OTERM* oterm) const;
    int GetMargin(CDB_ATOM_NODE* atom) const;

    // Is a register or a move with these margins worth a try?
    bool IsInCritRange(int margin) const { return settings.crit_range <= 0 || margin <= settings.crit_range; }
    bool IsUneven(std::int64_t imbalance) const { return imbalance > s_min_lut_delay; }

    int GetLab(CDB_ATOM_NODE* atom) const { return design->GetAtomClusterID(atom, nullptr, nullptr); }
    void ForEachInParallel(size_t count, const std::function<void(size_t)>& body) const;
    void Debug(const char* format, ...) const __attribute__((format(printf, 2, 3)));  // at the set level

    static constexpr int NO_LAB = -1;
    static int s_min_lut_delay;  // what a move shifts from one side to the other, at the least

    KORA_ALGORITHM_BASE& algorithm;
    const KORA_STRATEGY_TYPE stage;
    const int num_threads;
    KORA_DESIGN* const design = KORA_DESIGN::Get();
    KORA_TDB_API* const tdb_api = design->m_tdb_api;
    KORA_AMU* const amu = KORA_AMU::Get();

    KORA_RTM_SETTINGS settings;
    const std::unique_ptr<KORA_RTM_DEVICE> device;
    KORA_RTM_WNS wns;
    KORA_RTM_COUNTERS counters;
    int iteration = 0;
};
