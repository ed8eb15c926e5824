#pragma once

#include <map>

#include "fitter/kora/retime/kora_rtm_editor.h"
#include "fitter/kora/retime/kora_rtm_state.h"

// Gives the registers of one move their places, and makes the LABs that it touched legal again: at once, or,
// where several cells share them, when all have moved. Before there are LABs, everything is legal.
// After a false answer the move must be undone.
class KORA_RTM_LEGALIZER {
public:
    KORA_RTM_LEGALIZER(const KORA_RTM_CONTEXT& context, const KORA_RTM_STATE& state, KORA_RTM_EDITOR& editor)
        : m_context(context), m_state(state), m_editor(editor), m_amu(*context.amu) {}

    // A new register, fed by `src`, that belongs to the cell `ref`.
    void PlaceFlop(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref);
    // What was learnt of the input's wire from a pin or a block won't hold for one from a register.
    void ResetAnnoDelta(CDB_ATOM_OTERM* src, CDB_ATOM_ITERM* input);

    bool IsLegal(int lab) const;  // true for no LAB
    void ScheduleLegalizeLab(int lab);
    bool LegalizeDirtyLabs(const KORA_RTM_ATOMS& atoms);  // the scheduled ones; checks those that feed these

    // After folding controls. `ff` may have to leave its slot.
    bool LegalizeDemux(int lab, CDB_ATOM_NODE* ff);

    // After a forward move across one cell; `ff` may be null. Then for each register that the cell left.
    bool LegalizeFwdRetime(CDB_ATOM_NODE* cell, CDB_ATOM_NODE* ff);
    bool LegalizeBypassedFlop(CDB_ATOM_NODE* cell, CDB_ATOM_NODE* ff);

    // After a backward move across one cell, and then across a whole chain.
    bool LegalizeBwdRetime(CDB_ATOM_OTERM* out, bool immediate);
    static bool CheckCarryChainLegaliztion(const KORA_RTM_CHAIN& chain);
    bool LegalizeBwdDefer(const KORA_RTM_ATOMS& new_flops);
    bool CheckFanoutLegal(const KORA_RTM_CHAIN& chain) const;

    // The last word: wherever an input was rewired, the LAB is legal and each of its atoms has a slot; new
    // atoms are within their regions.
    bool CheckRewiredLabs() const;

private:
    void PlaceLabFlop(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref, int lab);
    KORA_RTM_EDITOR::PLACE GetBackwardPlace(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ref) const;
    bool Legalize(int lab, bool with_set_limit) const;
    bool RetryWithCell(CDB_ATOM_NODE* cell, int lab);
    void LeaveSlot(CDB_ATOM_NODE* atom, int lab);
    bool ImproveUnlessGood(const KORA_RTM_ATOMS& registers, int lab) const;
    void ReportCostAfterLegalize() const;

    const KORA_RTM_CONTEXT& m_context;
    const KORA_RTM_STATE& m_state;
    KORA_RTM_EDITOR& m_editor;
    KORA_AMU& m_amu;
    std::map<int, int> m_labs_to_legalize;  // the keys
};

// After quench, ends the process when a cell in use is in no LAB.
void check_atom_in_lab(const KORA_RTM_CONTEXT& context);
