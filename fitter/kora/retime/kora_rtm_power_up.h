#pragma once

#include <optional>

#include "fitter/kora/retime/kora_rtm_editor.h"
#include "fitter/kora/retime/kora_rtm_state.h"

// Registers power up at 0 and are cleared to 0, so they can cross a cell only when it gives 0 for zeros.
// This makes one cell so, by inverting signals around it; the circuit computes what it did.
//
// `chain` comes from the previous cell of a carry chain and goes on to the next. After a false answer the
// move must be undone.
class KORA_RTM_POWER_UP {
public:
    KORA_RTM_POWER_UP(const KORA_RTM_CONTEXT& context, KORA_RTM_STATE& state, KORA_RTM_EDITOR& editor)
        : m_context(context), m_state(state), m_editor(editor) {}

    // May registers with these pins cross any cell as it is?
    bool CanBeIgnored(const KORA_RTM_PINS& pins) const;

    // Inverts the output, and has the loads make up for it. A sum can't be inverted in its mask: then
    // `keep_inverted` asks for an inverter in front of the new register.
    bool AdjustMaskFwd(CDB_ATOM_OTERM* out, KORA_RTM_CHAIN_VALUES& chain, bool& keep_inverted);

    // Inverts inputs, in their drivers where that is possible. The others, as few as can be, are appended to
    // `inverter_set` and need an inverter in front of their new registers. Null: there may be none.
    bool AdjustMaskBwd(CDB_ATOM_NODE* cell, KORA_RTM_CHAIN_VALUES& chain, KORA_RTM_ITERMS* inverter_set);

private:
    std::optional<MASK_INPUTS> FindInversions(CDB_ATOM_NODE* cell, KORA_RTM_CHAIN_VALUES& chain,
                                              bool may_add_inverters) const;
    void InvertMask(CDB_ATOM_NODE* lut);
    KORA_RTM_ITERMS PushInversion(const KORA_RTM_ITERMS& loads);
    void AbsorbInversions(CDB_ATOM_NODE* lut, const KORA_RTM_ITERMS& inputs, KORA_RTM_ITERMS* marked);
    void SwapExtInputs(CDB_ATOM_NODE* lut, KORA_RTM_ITERMS* marked);

    const KORA_RTM_CONTEXT& m_context;
    KORA_RTM_STATE& m_state;
    KORA_RTM_EDITOR& m_editor;
    KORA_RTM_ATOM_SET m_neighbours;  // tables whose masks were changed, and that may be buffers now
};
