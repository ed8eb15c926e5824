#pragma once

#include "host/fitter/lblk_lab.h"

class CDB_ATOM_OTERM;

// What the rules of a LAB need to know of one atom, read from the netlist once for each question.
struct LBLK_CELL {
    // A signal as a control input sees it; no driver means none, also for an input tied to a constant.
    struct SIGNAL {
        const CDB_ATOM_OTERM* driver = nullptr;
        bool is_inverted = false;

        bool operator==(const SIGNAL&) const = default;
    };
    static constexpr int MAX_SOURCES = 8;
    enum KIND : char { LUT, REGISTER, LUTRAM, OTHER };

    explicit LBLK_CELL(CDB_ATOM_NODE* atom);

    bool drives_chain_of(const LBLK_CELL& next) const;  // the next cell of a carry chain

    CDB_ATOM_NODE* atom;
    KIND kind;
    bool is_arithmetic = false;
    bool needs_whole_ale = false;
    int source_count = 0;
    const CDB_ATOM_OTERM* sources[MAX_SOURCES];  // of its data inputs
    SIGNAL clock, enable, async_clear, sync_clear, sync_load;
    const CDB_ATOM_NODE* chain_drivers[2] = {};  // previous cells by carry and by shared arithmetic
};

// The LUT output that may be wired to this register input inside an ALE; null for any other input.
CDB_ATOM_OTERM* lblk_get_packing_source(const CDB_ATOM_ITERM* iterm);

// The register fragments that pair with a LUT at fragment 0 or 3; both may be the same.
std::array<int, 2> lblk_get_paired_frags(const CDB_ATOM_OTERM* lut_output, int lut_frag);

// The first rule that an ALE breaks. Null stands for an empty fragment.
LBLK_ILLEGALITY_REASON lblk_check_ale(const LBLK_CELL* const* frags);
