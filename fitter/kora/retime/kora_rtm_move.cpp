// What forward and backward moves have in common.
#include "fitter/kora/retime/kora_rtm_move.h"

#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/retime/kora_rtm_rules.h"

KORA_RTM_MOVE::KORA_RTM_MOVE(KORA_RTM_CONTEXT& context, KORA_RTM_REGISTRY& registry,
                             KORA_RTM_HISTORY& history, const RTM_PAIR& pair)
    : m_context(context),
      m_registry(registry),
      m_flop(pair.flop),
      m_is_chain(pair.lut_out->is_used_as(DB_SUM_OUT)),
      m_cells(m_is_chain ? GetChain(pair.lut_out) : KORA_RTM_CHAIN{pair.lut_out}),
      m_lut_id(int(pair.lut()->get_id())),
      m_state(context, history, pair.forward, pair.lut_out),
      m_editor(context),
      m_legalizer(context, m_state, m_editor) {
    history.SetRetimeLUTInfo(pair);
    for (CDB_ATOM_OTERM* out : m_cells) m_state.AddDriver(out);
}

bool KORA_RTM_MOVE::Try() {
    if (m_state.forward()) return m_is_chain ? ForwardRetimeCC() : ForwardRetimeComb();
    return m_is_chain ? BackwardRetimeCC() : BackwardRetimeComb();
}

// Notes what the register has to lose to be like `ref`, which it becomes when there is none. False: it can't.
bool KORA_RTM_MOVE::AddFlop(CDB_ATOM_OTERM* out, KORA_RTM_FLOP* flop, KORA_RTM_FLOP*& ref) {
    kora_require(!KORA_RTM_FLOP::IsExpired(flop), "!KORA_RTM_FLOP::IsExpired(rtm_flop)");
    const KORA_RTM_SETTINGS& settings = m_context.settings;
    m_state.AddFlop(out, flop);
    if (!ref) ref = flop;
    if (!kora_have_same_region(ref->m_atom, flop->m_atom)) return false;
    const unsigned differences = ref->GetDifferences(*flop, /*ignore_data=*/m_state.forward());
    if (differences != 0 && settings.disable_demux) return false;
    m_demux_mask |= differences;
    if (settings.demux_all && !settings.disable_demux) m_demux_mask |= flop->pins().GetSynchControls();
    if (!m_state.forward()) m_demux_mask |= flop->pins().GetDrivenBy(out);
    return !(m_demux_mask & KORA_RTM_FIXED_PINS);
}

// Takes a snapshot of the move as it is, and others of better places for its registers.
void KORA_RTM_MOVE::SaveCosts() {
    bool is_kept = m_state.SaveCost();
    if (m_context.settings.convex_hull_place_flops) {
        kora_convex_hull_place_atoms(m_state.GetRetimedFlops(), KORA_PACKED_MOVE_BOTH);
        is_kept |= m_state.SaveCost();
    }
    if (!is_kept && m_context.stage == KORA_POST_APL_BLE) DupExistingFlops();
}

bool KORA_RTM_MOVE::Conclude() {
    SaveCosts();
    const bool is_kept = m_state.Finalize();
    const int changed = m_state.wns_changed();
    if (!is_kept) return Fail(stl_sprintf("Did not improve timing(%d).", changed).c_str());
    if (m_is_chain) {
        m_context.Debug("%sSucessCC[%8d][%3d](%d)", direction(), m_lut_id, int(m_cells.size()), changed);
    } else {
        m_context.Debug("%sSucess[%8d](%d)", direction(), m_lut_id, changed);
    }
    return true;
}

bool KORA_RTM_MOVE::Fail(const char* reason) const {
    m_context.Debug("%sFailed%s[%8d]: %s", direction(), m_is_chain ? "CC" : "", m_lut_id, reason);
    return false;
}
