// The registers at a cell's inputs become one at its output.
#include <algorithm>

#include "fitter/kora/retime/kora_rtm_move.h"
#include "fitter/kora/retime/kora_rtm_power_up.h"
#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

bool Feeds(const CDB_ATOM_NODE* cell, const CDB_ATOM_NODE* ff) {
    return std::ranges::any_of(ff->iterms(), [&](const CDB_ATOM_ITERM* iterm) {
        return GetItermSource(iterm) && GetItermSource(iterm)->get_my_node() == cell;
    });
}

}  // namespace

bool KORA_RTM_MOVE::ForwardRetimeComb() {
    CDB_ATOM_OTERM* out = m_cells[0];
    if (!CollectFaninFlops(out, nullptr) || m_state.unique_flops().empty())
        return Fail("Flops at fanin are not compatible.");
    if (!IsRetimableComb(m_context, out->get_my_node(), ALLOW_EXT | REJECT_INVERTER) ||
        WouldComeBack(out->get_my_node(), m_flop->pins()))
        return Fail("LUT is not retimeable.");
    if (!m_state.CheckPartition()) return Fail("Flops and LUT not in the same partition");
    return CrossForward(m_state.rtm_flops(out));
}

bool KORA_RTM_MOVE::ForwardRetimeCC() {
    for (CDB_ATOM_OTERM* out : m_cells) {
        if (!CollectFaninFlops(out, m_flop)) return Fail("Flops at fanin are not compatible.");
    }
    if (!CheckChain(m_context, m_cells)) return Fail("This is not a retimeable carry-chain.");
    if (!m_state.CheckPartition()) return Fail("Flops and chain not in the same partition");
    return CrossForward({m_state.unique_flops().begin(), m_state.unique_flops().end()});
}

bool KORA_RTM_MOVE::CollectFaninFlops(CDB_ATOM_OTERM* out, KORA_RTM_FLOP* ref) {
    const CDB_ATOM_NODE* cell = out->get_my_node();
    return std::ranges::all_of(GetDrivenInputs(cell), [&](const CDB_ATOM_ITERM* input) {
        const CDB_ATOM_NODE* ff = GetItermSource(input)->get_my_node();
        return AddFlop(out, m_registry.GetFlop(ff), ref) && (m_is_chain || !Feeds(cell, ff));
    });
}

bool KORA_RTM_MOVE::CrossForward(const KORA_RTM_STATE::FLOPS& flops) {
    m_state.BeginOperation();
    for (KORA_RTM_FLOP* flop : flops) {
        if (!DeMuxFlop(flop, m_demux_mask, /*legalize=*/true)) return Fail("Demux failed.");
    }

    KORA_RTM_CHAIN_VALUES chain;
    KORA_RTM_ATOMS cells;
    for (CDB_ATOM_OTERM* out : m_cells) {
        CDB_ATOM_NODE* new_flop = nullptr;
        if (!MoveForward(out, chain, new_flop)) return Fail("Could not move the flop forward.");
        // The template of the new registers goes last.
        if (out == m_cells.back() && !HasLoads(m_flop->m_q)) m_editor.DeleteAtom(m_flop->m_atom);
        if (!m_legalizer.LegalizeFwdRetime(out->get_my_node(), new_flop)) return Fail("Could not legalize.");
        cells.push_back(out->get_my_node());
    }
    if (!m_legalizer.LegalizeDirtyLabs(cells) || !m_legalizer.CheckRewiredLabs())
        return Fail("Could not legalize2.");
    return Conclude();
}

// `new_flop` stays null for a sum that nothing uses.
bool KORA_RTM_MOVE::MoveForward(CDB_ATOM_OTERM* out, KORA_RTM_CHAIN_VALUES& chain, CDB_ATOM_NODE*& new_flop) {
    KORA_RTM_POWER_UP power_up(m_context, m_state, m_editor);
    bool keep_inverted = false;
    if (!power_up.CanBeIgnored(m_flop->pins()) && !power_up.AdjustMaskFwd(out, chain, keep_inverted))
        return false;
    if (HasLoads(out)) {
        new_flop = InsertRegisterBehind(out, keep_inverted);
    } else if (!m_is_chain) {
        return false;  // its last load went with a table that was merged or removed
    }
    return std::ranges::all_of(GetDrivenInputs(out->get_my_node()),
                               [&](CDB_ATOM_ITERM* input) { return BypassFlop(input); });
}

CDB_ATOM_NODE* KORA_RTM_MOVE::InsertRegisterBehind(CDB_ATOM_OTERM* out, bool is_inverted) {
    CDB_ATOM_NODE* ff = m_editor.CreateRegister(m_flop->m_atom);
    const KORA_RTM_ITERMS loads = GetLoads(out);  // only now: a sum may be one of the controls just copied
    m_editor.Connect(out, ff, DB_DATAIN);
    m_editor.MoveLoads(loads, GetRegOut(ff));
    m_legalizer.PlaceFlop(out, ff, out->get_my_node());
    m_state.AddRetimedFlop(ff);
    if (is_inverted) m_editor.InvertIterms({GetDataIn(ff)});
    return ff;
}

// Gives the input the data of the register that drives it.
bool KORA_RTM_MOVE::BypassFlop(CDB_ATOM_ITERM* input) {
    CDB_ATOM_NODE* cell = input->get_my_node();
    CDB_ATOM_NODE* ff = GetItermSource(input)->get_my_node();
    const KORA_RTM_PINS pins(ff);
    kora_require(pins.MovesWith(m_flop->pins()), "the registers that move are alike");
    if (CDB_ATOM_OTERM* data = pins.GetSource(DATA)) {
        m_editor.MoveLoads({input}, data);
    } else {
        m_editor.Connect(m_editor.Describe(pins[DATA]), cell, input->get_port_type());  // a constant
    }
    if (HasLoads(GetRegOut(ff))) return m_legalizer.LegalizeBypassedFlop(cell, ff);
    if (ff != m_flop->m_atom) m_editor.DeleteAtom(ff);
    return true;
}
