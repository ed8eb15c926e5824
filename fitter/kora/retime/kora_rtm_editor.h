#pragma once

#include "fitter/kora/retime/kora_rtm_context.h"

// The small edits of which a move is made. It notes whose inputs it changes, so that their LABs can be
// checked in the end; it therefore lives no longer than the move's trial.
class KORA_RTM_EDITOR {
public:
    explicit KORA_RTM_EDITOR(const KORA_RTM_CONTEXT& context) : m_context(context), m_amu(*context.amu) {}

    // Links. A missing terminal is made, and a link that it had is given up.
    KORA_AMU_CONNECTION Describe(CDB_ATOM_ITERM* iterm) const;  // null counts as open
    void Connect(KORA_AMU_CONNECTION link, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port);
    void Connect(CDB_ATOM_OTERM* driver, CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port);
    void ExchangeLinks(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE a, DB_INPUT_PORT_TYPE b);
    void MoveLoads(const KORA_RTM_ITERMS& loads, CDB_ATOM_OTERM* driver);

    // Registers. A new one has the template's controls, and as yet no data and no place.
    CDB_ATOM_NODE* CreateRegister(CDB_ATOM_NODE* tmpl);
    void MergeFlops(CDB_ATOM_NODE* keep, CDB_ATOM_NODE* remove);
    void DeleteAtom(CDB_ATOM_NODE* atom);  // or table; its slot is free at once
    void TakeOutOfLab(CDB_ATOM_NODE* atom);

    // Places of new atoms, which have the region of their template.
    struct PLACE {
        int x = -1, y = -1;
        int lab = KORA_RTM_CONTEXT::NO_LAB;
    };
    PLACE GetPlace(CDB_ATOM_NODE* atom) const;                // none before the first placement
    void PlaceTable(CDB_ATOM_NODE* lut, const PLACE& place);  // in a LAB it still needs a slot
    void SetPoint(CDB_ATOM_NODE* atom, PLACE place);          // or the nearest in its region

    // Tables.
    CDB_ATOM_NODE* CreateTable(CDB_ATOM_NODE* tmpl, const char* name, const CDB_LUTMASK& mask);
    void InvertIterms(const KORA_RTM_ITERMS& iterms);   // by one new table for each source
    void GobbleBuffers(const KORA_RTM_ATOM_SET& luts);  // removes those that are buffers

    const KORA_RTM_ATOM_SET& rewired_atoms() const { return m_rewired_atoms; }
    const KORA_RTM_ATOMS& new_atoms() const { return m_new_atoms; }  // some may be deleted again

private:
    void NoteRewired(CDB_ATOM_ITERM* load);

    const KORA_RTM_CONTEXT& m_context;
    KORA_AMU& m_amu;
    KORA_RTM_ATOM_SET m_rewired_atoms;
    KORA_RTM_ATOMS m_new_atoms;
};
