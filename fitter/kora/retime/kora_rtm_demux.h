#pragma once

#include <array>
#include <unordered_map>

#include "fitter/kora/retime/kora_rtm_editor.h"
#include "fitter/kora/retime/kora_rtm_flop.h"
#include "host/atoms/cdb_lutmask.h"

// Folds synchronous controls of one register into a lookup table in front of its data input, so that it can
// move with registers that have others. A control takes those of lower precedence with it: the enable all,
// the clear the load. The table is merged with one that drives it where the two fit into one.
class KORA_RTM_DEMUX {
public:
    struct RESULT {
        CDB_ATOM_NODE* lut = nullptr;  // that drives the data input now; null when none was needed
        bool merged = false;           // it has replaced another table
    };

    KORA_RTM_DEMUX(const KORA_RTM_CONTEXT& context, KORA_RTM_EDITOR& editor, const KORA_RTM_FLOP& flop)
        : m_context(context), m_editor(editor), m_flop(flop) {}

    // The highest control that has to go for the register to lose the pins of this mask. A load always has
    // to: its data would not pass the logic that is crossed. MAX_INPUT_PINS: none.
    static KORA_RTM_PIN GetDemuxPin(const KORA_RTM_PINS& pins, unsigned mask);

    RESULT DeMux(KORA_RTM_PIN demux_pin);

private:
    // One input of a table that is being built.
    struct LutInput {
        int input;  // its letter before the rotation
        int margin = INT_MAX;
        KORA_AMU_CONNECTION link = {};  // without a driver when the input is not used
    };
    using LUT_INPUTS = std::array<LutInput, CDB_LUTMASK::max_num_inputs>;
    using TABLES = std::array<CDB_ATOM_NODE*, MAX_INPUT_PINS>;

    void TakeSynchDataAsData();
    TABLES MeasureInputs(const KORA_RTM_PINS& pins);
    CDB_ATOM_NODE* CreateLUT(KORA_RTM_PINS pins, KORA_RTM_PIN demux_pin);
    void AdjustMask(CDB_LUTMASK& mask, CDB_ATOM_ITERM* iterm, bool when_absent, LutInput& input);
    CDB_ATOM_NODE* MergeLUT(CDB_ATOM_NODE* rtmux, CDB_ATOM_NODE* driver_lut);
    CDB_ATOM_NODE* RotateLUT(CDB_ATOM_NODE* lut);
    CDB_ATOM_NODE* BuildTable(CDB_ATOM_NODE* tmpl, const char* name, CDB_LUTMASK mask, LUT_INPUTS inputs);
    static void RotateInputs(LUT_INPUTS& inputs, CDB_LUTMASK& mask);
    static LUT_INPUTS GetUnusedInputs();
    void Use(CDB_ATOM_ITERM* iterm, LutInput& input) const;

    const KORA_RTM_CONTEXT& m_context;
    KORA_RTM_EDITOR& m_editor;
    const KORA_RTM_FLOP& m_flop;
    std::unordered_map<const CDB_ATOM_OTERM*, int> m_margins;  // of all signals that a table may get
};
