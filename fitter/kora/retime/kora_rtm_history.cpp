#include "fitter/kora/retime/kora_rtm_history.h"

#include <tuple>

#include "fitter/kora/h/kora_require.h"

namespace {

constexpr int MAX_CROSSINGS_WITHOUT_GAIN = 8;

}  // namespace

bool RTM_PAIR::operator<(const RTM_PAIR& other) const {
    return std::tuple(margin, -imbalance, lut()->get_id()) <
           std::tuple(other.margin, -other.imbalance, other.lut()->get_id());
}

std::ostream& operator<<(std::ostream& out, const RTM_LUT_INFO& info) {
    if (info.failed_move) return out << "Move Failed!\n";
    return out << "{ " << info.margin << ", " << info.imbalance << ", " << info.forward << " }\n";
}

KORA_RTM_HISTORY::KORA_RTM_HISTORY(AMM_ATOM_MOD_UTILITY* amm)
    : m_was_crossed_forward("Retimed LUT Status", amm),
      m_forward("Forward Retime Failure Info", amm),
      m_backward("Backward Retime Failure Info", amm) {}

bool KORA_RTM_HISTORY::IsClosed(const CDB_ATOM_NODE* lut, bool forward) const {
    const auto crossings = m_crossings.find(lut->get_id());
    if (crossings != m_crossings.end() && crossings->second >= MAX_CROSSINGS_WITHOUT_GAIN) return true;
    bool was_forward = false;
    if (m_was_crossed_forward.get(lut, &was_forward) && was_forward != forward) return true;
    RTM_LUT_INFO info;
    return GetRetimeLUTInfo(lut, forward, &info) && info.failed_move;
}

bool KORA_RTM_HISTORY::IsWorthTrying(const RTM_PAIR& pair) const {
    RTM_LUT_INFO last;
    if (!GetRetimeLUTInfo(pair.lut(), pair.forward, &last)) return true;
    return pair.margin < last.margin || (pair.margin == last.margin && pair.imbalance > last.imbalance);
}

void KORA_RTM_HISTORY::SetRetimeLUTInfo(const RTM_PAIR& pair) {
    tries(pair.forward).set(pair.lut(), {pair.margin, pair.imbalance, pair.forward});
}

void KORA_RTM_HISTORY::SetFailedMove(const CDB_ATOM_NODE* lut, bool forward) {
    RTM_LUT_INFO info;
    const bool found = GetRetimeLUTInfo(lut, forward, &info);
    kora_require(found && !info.failed_move, "found && !prev_info.failed_move()");
    info.failed_move = true;
    tries(forward).set(lut, info);
}

void KORA_RTM_HISTORY::SetRetimedLUT(const CDB_ATOM_NODE* lut, bool forward) {
    m_was_crossed_forward.set(lut, forward);
    tries(forward).erase(lut);
    ++m_crossings[lut->get_id()];
}

bool KORA_RTM_HISTORY::GetRetimeLUTInfo(const CDB_ATOM_NODE* lut, bool forward, RTM_LUT_INFO* info) const {
    return (forward ? m_forward : m_backward).get(lut, info);
}
