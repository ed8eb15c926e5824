#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/gen.h"

enum e_AMM_ATOM_MOD_OPS {
    AMM_OP_RETIME = 5,
    AMM_OP_MOVE = 7,             // also duplicating, remerging, and checking a roll
    AMM_OP_MERGE_REGISTERS = 8,  // also shift-register conversion
    AMM_OP_COLLAPSE_LUT = 10,
    AMM_OP_DSP_REGPACK = 39,
    AMM_OP_RESYNTHESISE = 42,
};

// Which operations may touch an atom: all, unless the atom is not modifiable, the operation was forbidden or
// the atom is a guarded register. Reasons are bits 0 to 63; 25 to 28 do not count for AMM_OP_MOVE.
//
// Guarded registers may be moved, but not retimed, merged or put into a block: the hardware could fail while every
// simulation agrees. They are
// - those that another clock hears, straight or through tables;
// - those that drive an output pin, straight or through one table, or nothing but output pins, through any tables;
// - those that can be cleared at any time, if a register or block that isn't cleared with them reads them, straight or
//   through one table. Every clear can begin at any time, unless a register of their clock without a clear drives it;
// - first stages, which
//   - hear another clock, or are alone in hearing some input pin, straight or through tables;
//   - take their data straight from an input pin, as no other register of their clock does;
//   - drive one register and nothing else, and take their data from an input pin, straight or through tables;
//   - drive one register and nothing else, and read one that can be cleared at any time without them, straight or
//     through one table;
//   - or end a reset: their data are constant, and they have an asynchronous clear;
// - second stages: a register that is the only load of a first one.
// Stages may not be copied either, nor may registers of the third kind if their clear can also end at any time. Several
// registers that share an input pin may: it must change with their clock, or they could disagree before any copy.
// Boundaries of boxes don't count, nor do inverters beside a pin or between stages.
class FITCC_ATOM_MOD_DRC {
public:
    // May the operation touch the atom of this output? Each pointer may be null; a refusal sets at
    // least one bit in `reasons`.
    bool atom_mod_allowed_for_operation(CDB_ATOM_OTERM* oterm, e_AMM_ATOM_MOD_OPS op, std::string* text,
                                        GEN_BITSET<unsigned long long>* reasons,
                                        std::vector<std::string>* messages, bool) const;
    void forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, int reason);

    void set_guarding(bool is_guarding) { m_is_guarding = is_guarding; }  // on from the start
    bool may_be_copied(const CDB_ATOM_NODE* atom) const;                  // as far as guarding goes

private:
    bool is_guarded(const CDB_ATOM_NODE* atom) const;

    bool m_is_guarding = true;
    std::map<std::pair<unsigned, e_AMM_ATOM_MOD_OPS>, unsigned long long> m_forbidden;  // atom id, to reasons
};

class FITCC_ATOM_DUP_UTIL final {
public:
    virtual bool can_duplicate(CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port);  // in the first slot
};

// Atoms that partial reconfiguration made: none here.
class FITCC_KHD_PR_UTILITY {
public:
    static FITCC_KHD_PR_UTILITY* get_existing_instance();
    bool is_created_by_pr(CDB_ATOM_NODE*) const { return false; }
};
