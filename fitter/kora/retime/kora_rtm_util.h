#pragma once

#include <set>
#include <vector>

#include "fitter/kora/h/kora_msg.h"
#include "host/atoms/cdb_atom_netlist.h"

// What all files of retiming share: their debug channel, and short ways to ask the netlist. Retiming
// never looks across a hierarchy boundary unless it says so.

KORA_MSG* kora_rtm_msg();
bool kora_rtm_msg_enabled(MSG_D_LEVEL level);
bool kora_rtm_printf(MSG_D_LEVEL level, const char* format, ...) __attribute__((format(printf, 2, 3)));

using KORA_RTM_ITERMS = std::vector<CDB_ATOM_ITERM*>;
using KORA_RTM_ATOMS = std::vector<CDB_ATOM_NODE*>;
using KORA_RTM_CHAIN = std::vector<CDB_ATOM_OTERM*>;  // the sum outputs of a carry chain, first cell first

inline CDB_ATOM_OTERM* GetItermSource(const CDB_ATOM_ITERM* iterm) {  // null also for no terminal
    return iterm ? iterm->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
}
inline bool HasLoads(const CDB_ATOM_OTERM* oterm) {  // false also for no terminal
    return oterm && oterm->has_fanout(CDB_TRAVERSE::LOCAL);
}
inline bool IsDataInput(const CDB_ATOM_ITERM* iterm) {  // of a lookup table: A to H
    return iterm->get_any_usage_as() >= DB_DATAA && iterm->get_any_usage_as() <= DB_DATAH;
}
inline bool CanInvert(const CDB_ATOM_ITERM* iterm) {
    return iterm->get_my_node()->can_invert_input(iterm->get_port_type());
}
inline CDB_ATOM_OTERM* GetCombOut(const CDB_ATOM_NODE* lut) {
    return lut->get_output_term_by_type(DB_COMB_OUT);
}
inline CDB_ATOM_OTERM* GetRegOut(const CDB_ATOM_NODE* ff) {
    return ff->get_output_term_by_type(DB_REG_OUT);
}
inline CDB_ATOM_ITERM* GetDataIn(const CDB_ATOM_NODE* ff) {
    return ff->get_input_term_by_type(DB_DATAIN);
}

bool IsDontTouch(CDB_ATOM_NODE* atom);  // retiming may not change it, or its LAB

// Copies, which hold while the netlist is edited.
KORA_RTM_ITERMS GetLoads(const CDB_ATOM_OTERM* oterm);
KORA_RTM_ITERMS GetDrivenInputs(const CDB_ATOM_NODE* lut);  // data inputs that have a source

struct NODE_ID_LT {
    bool operator()(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) const {
        return a->get_id() < b->get_id();
    }
};
using KORA_RTM_ATOM_SET = std::set<CDB_ATOM_NODE*, NODE_ID_LT>;

struct OTERM_LT {  // by atom id, port and index
    bool operator()(const CDB_ATOM_OTERM* a, const CDB_ATOM_OTERM* b) const;
};
