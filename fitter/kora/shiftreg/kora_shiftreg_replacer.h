#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "fitter/kora/h/kora_changed_atoms.h"
#include "fitter/kora/shiftreg/kora_shiftreg_candidate.h"
#include "fitter/kora/shiftreg/kora_shiftreg_lutram.h"
#include "fitter/kora/shiftreg/kora_shiftreg_room.h"

// Decides which registers of a group go into LUTRAM, and has it built. The LUTRAM stands at one point where
// the chains spanned a distance, so registers stay at both ends to carry the signals there and back.
class KORA_SHIFTREG_REPLACER {
public:
    struct EXTRA_REGS {
        int in_front = 0, behind = 0;
        bool operator==(const EXTRA_REGS&) const = default;
    };

    explicit KORA_SHIFTREG_REPLACER(const KORA_SHIFTREG::SETTINGS& settings) : m_settings(settings) {}

    // Notes skew and margin of these registers, with RACAD as retiming would leave them.
    void take_timing_snapshot(const std::vector<CDB_ATOM_NODE*>& dffs);
    void create_shift_reg_candidate(const KORA_SHIFTREG_GROUP& group);
    void run_full_u2b2() const { m_changed.run_full_u2b2(); }  // after the last group

    // From the time at which the data reach the LUTRAM, the time that is left behind it, and the time that one
    // stage has, all in ps. The last is above 0.
    static EXTRA_REGS count_extra_regs(int64_t in, int64_t out, int64_t stage_time);

private:
    using CHAINS = std::vector<KORA_DFF_CHAIN>;
    struct REGISTER_TIMING {
        int skew = 0, margin = 0;
    };

    std::vector<std::vector<CDB_ATOM_NODE*>> find_segments(const KORA_SHIFTREG_GROUP& group) const;
    bool is_worth_replacing(const CHAINS& chains) const;
    CHAINS split_long_chains(const CHAINS& chains) const;
    void replace_dff_chains(const CHAINS& chains, EXTRA_REGS extra);
    void replace_dff_chains_internal(const CHAINS& chains);

    // None when a stage has no time at all.
    std::optional<EXTRA_REGS> estimate_extra_regs(const CHAINS& chains) const;
    void get_skewed_delays(KORA_GRID_POINT lutram, const CHAINS& chains, int64_t& in, int64_t& out) const;
    int64_t get_worst_case_delay_after_racad(const CHAINS& chains) const;
    REGISTER_TIMING get_register_timing(const CDB_ATOM_NODE* dff) const;

    const KORA_SHIFTREG::SETTINGS& m_settings;
    std::unordered_map<unsigned, REGISTER_TIMING> m_register_timing;  // by atom id
    KORA_CHANGED_ATOMS m_changed;
    KORA_SHIFTREG_ROOM m_room;
    int m_mif_counter = 0;  // of the next file
};
