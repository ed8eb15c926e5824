#include "fitter/kora/retime/kora_rtm_wire.h"

#include "fitter/kora/h/kora_trial.h"

namespace {

constexpr int RESERVE = 10;     // ps of the imbalance that a slide leaves
constexpr int MAX_SCATTER = 2;  // grid steps between the critical loads of a forward slide

}  // namespace

void KORA_RTM_WIRE::MoveFlopLocation(const KORA_RTM_FLOP& flop) {
    if (m_context.stage == KORA_POST_APL_BLE && flop.pins().GetSynchControls()) return;
    const std::int64_t budget = flop.imbalance() - RESERVE;
    const std::optional<POINT> from = kora_get_placement(flop.m_atom);
    if (budget < m_context.settings.wire_margin_diff || !from) return;
    if (m_context.GetLab(flop.m_atom) != KORA_RTM_CONTEXT::NO_LAB) return;

    KORA_TRIAL trial;
    const bool forward = flop.out_margin() < flop.in_margin();
    if (!(forward ? FlopMoveForward(flop, budget, *from) : FlopMoveBackward(flop, budget, *from))) return;
    ++(forward ? m_context.counters.forward_along_wire : m_context.counters.backward_along_wire);
    KORA_TDB_API* timing = m_context.tdb_api;
    if (timing->get_wns_cost(timing->get_wns_map()) < timing->get_wns_cost(m_context.wns.map())) return;
    trial.keep();
    m_context.wns.Update();
}

bool KORA_RTM_WIRE::FlopMoveForward(const KORA_RTM_FLOP& flop, std::int64_t budget, POINT from) {
    if (!HasFarLoad(flop, from)) return false;  // the common case, and told without timing
    const int margin_diff = m_context.settings.wire_margin_diff;
    KORA_RTM_ITERMS near_critical;
    CDB_ATOM_ITERM* critical_load = nullptr;
    POINT target;
    for (CDB_ATOM_ITERM* load : flop.m_q->fanout(CDB_TRAVERSE::LOCAL)) {
        const std::int64_t gap = std::int64_t(m_context.GetMargin(load)) - flop.out_margin();
        if (std::abs(gap) >= 2 * std::int64_t(margin_diff)) continue;
        const std::optional<POINT> point = kora_get_placement(load->get_my_node());
        if (!point || (critical_load && point->distance_to(target) > MAX_SCATTER)) return false;
        if (gap == 0) {
            critical_load = load;
            target = *point;
        }
        near_critical.push_back(load);
    }
    if (!critical_load) return false;

    POINT to = Approach(from, target, kora_estimate_delay(from, target, critical_load), budget);
    if (IsNear(to, from)) return false;
    if (IsNear(to, target)) to = target;

    // Many other loads keep the register where it is, and the critical ones get a copy.
    CDB_ATOM_OTERM* q = flop.m_q;
    if (q->get_number_of_fanout(CDB_TRAVERSE::LOCAL) - std::ssize(near_critical) > margin_diff)
        q = m_context.amu->dup_oterm(q, near_critical);
    return q && PutAt(q->get_my_node(), to);
}

bool KORA_RTM_WIRE::FlopMoveBackward(const KORA_RTM_FLOP& flop, std::int64_t budget, POINT from) {
    CDB_ATOM_ITERM* input = flop.GetCriticalInput();
    const CDB_ATOM_OTERM* source = GetItermSource(input);
    const std::optional<POINT> target = source ? kora_get_placement(source->get_my_node()) : std::nullopt;
    if (!target) return false;

    POINT to = Approach(from, *target, kora_estimate_delay(*target, from, input), budget);
    if (IsNear(to, *target)) {
        to = *target;
    } else if (IsNear(to, from)) {
        return false;
    }
    return to != from && PutAt(flop.m_atom, to);
}

bool KORA_RTM_WIRE::HasFarLoad(const KORA_RTM_FLOP& flop, POINT from) const {
    return std::ranges::any_of(flop.m_q->fanout(CDB_TRAVERSE::LOCAL), [&](const CDB_ATOM_ITERM* load) {
        const std::optional<POINT> point = kora_get_placement(load->get_my_node());
        return point && !IsNear(*point, from);
    });
}

bool KORA_RTM_WIRE::PutAt(CDB_ATOM_NODE* ff, POINT point) const {
    if (!kora_may_be_at(ff, point)) return false;
    m_context.amu->set_ble_location(ff, point.x, point.y);
    return true;
}

// As far along a wire of this delay as the budget reaches.
KORA_RTM_WIRE::POINT KORA_RTM_WIRE::Approach(POINT from, POINT to, int delay, std::int64_t budget) {
    if (delay <= budget) return to;
    const float done = float(double(budget) / delay);
    const float left = float(double(delay - budget) / delay);
    // Rounding must not take a coordinate that both ends share off their line.
    const auto between = [&](int a, int b) {
        return std::clamp(int(float(a) * left + float(b) * done), std::min(a, b), std::max(a, b));
    };
    return {between(from.x, to.x), between(from.y, to.y)};
}
