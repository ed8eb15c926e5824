#pragma once

#include <cstdint>
#include <iosfwd>
#include <map>

#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/retime/kora_rtm_flop.h"

// One move that is worth a try.
struct RTM_PAIR {
    CDB_ATOM_OTERM* lut_out;  // of a carry chain: the first cell's sum
    KORA_RTM_FLOP* flop;      // the best ranked of the registers that move
    int margin;               // the smaller of those before and behind them
    std::int64_t imbalance;
    bool forward;

    CDB_ATOM_NODE* lut() const { return lut_out->get_my_node(); }
    bool operator<(const RTM_PAIR& other) const;  // is tried before the other
};

// The last try across one table in one direction.
struct RTM_LUT_INFO {
    int margin = INT_MAX;
    std::int64_t imbalance = INT_MAX;
    bool forward = false;
    bool failed_move = false;  // the move can't be made, as opposed to: it gained nothing
};
std::ostream& operator<<(std::ostream& out, const RTM_LUT_INFO& info);  // a whole line

// What a pass has tried, so that it comes to an end: it never goes back across a table, doesn't repeat a move
// that can't be made, and repeats one that gained nothing only when more is to be gained. Nor does it let
// registers circle in a loop for ever, each move as good as the last.
class KORA_RTM_HISTORY {
public:
    explicit KORA_RTM_HISTORY(AMM_ATOM_MOD_UTILITY* amm);

    bool IsClosed(const CDB_ATOM_NODE* lut, bool forward) const;  // whatever the margins
    bool IsWorthTrying(const RTM_PAIR& pair) const;

    void SetRetimeLUTInfo(const RTM_PAIR& pair);  // before each try
    void SetFailedMove(const CDB_ATOM_NODE* lut, bool forward);
    void SetRetimedLUT(const CDB_ATOM_NODE* lut, bool forward);
    void NoteGain() { m_crossings.clear(); }  // the worst slacks have improved

private:
    bool GetRetimeLUTInfo(const CDB_ATOM_NODE* lut, bool forward, RTM_LUT_INFO* info) const;
    AMM_ATOM_ATTR_SPARSE<RTM_LUT_INFO>& tries(bool forward) { return forward ? m_forward : m_backward; }

    AMM_ATOM_ATTR_SPARSE<bool> m_was_crossed_forward;
    AMM_ATOM_ATTR_SPARSE<RTM_LUT_INFO> m_forward;
    AMM_ATOM_ATTR_SPARSE<RTM_LUT_INFO> m_backward;
    std::map<unsigned, int> m_crossings;  // kept moves since the last gain, by the table's id
};
