#pragma once

#include <array>
#include <iosfwd>
#include <nlohmann/json_fwd.hpp>
#include <vector>

class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;

// The checker of LABs: given atoms in slots and atoms that still need one, does a LAB hold them?
// It looks at these atoms and their connections only, and gives the same answer to the same question.
//
// A LAB has 10 ALEs of 6 fragments; slot = ALE * 6 + fragment. Fragments 0 and 3 take a LUT or
// LUTRAM atom, 1 and 2 the registers of the first half, 4 and 5 those of the second.
inline constexpr int LBLK_ALES_PER_LAB = 10;
inline constexpr int LBLK_FRAGS_PER_ALE = 6;
inline constexpr int LBLK_FRAGS_PER_HALF = LBLK_FRAGS_PER_ALE / 2;
inline constexpr int LBLK_SLOTS_PER_LAB = LBLK_ALES_PER_LAB * LBLK_FRAGS_PER_ALE;
inline constexpr int LBLK_LUTS_PER_LAB = LBLK_SLOTS_PER_LAB / LBLK_FRAGS_PER_HALF;
inline constexpr int LBLK_REGISTERS_PER_LAB = LBLK_SLOTS_PER_LAB - LBLK_LUTS_PER_LAB;
inline constexpr int LBLK_CLOCK_ENABLES_PER_LAB = 3;  // pairs of clock and clock enable

// Why a LAB was refused. A data input is a LUT's data input or a register's data or synchronous data
// input that is driven by a signal which is not global.
enum LBLK_ILLEGALITY_REASON {
    LBLK_NOT_ILLEGAL,
    LBLK_WRONG_POSITION,          // LUT on a register's position, register on a LUT's, or neither of both
    LBLK_LUT_NEEDS_WHOLE_ALE,     // a LUT of six data inputs or in extended mode has a neighbour
    LBLK_TOO_MANY_LUT_INPUTS,     // both LUTs of an ALE together
    LBLK_TOO_MANY_ALE_INPUTS,     // sources that enter the ALE
    LBLK_LUTRAM_WITH_LOGIC,       // LUTRAM beside LUTs or registers
    LBLK_TOO_MANY_CLOCK_ENABLES,  // pairs of clock and clock enable
    LBLK_TOO_MANY_CLOCKS,
    LBLK_TOO_MANY_ASYNC_CLEARS,
    LBLK_TOO_MANY_SYNC_CLEARS,
    LBLK_TOO_MANY_SYNC_LOADS,
    LBLK_CHAIN_BROKEN,        // neighbours of a carry chain stand apart
    LBLK_NO_FREE_SLOT,        // an atom was left without a slot
    LBLK_TOO_MANY_LAB_LINES,  // sources that enter the LAB
};

inline constexpr std::array<const char*, 14> LBLK_ILLEGALITY_REASON_NAMES = {
    "none",
    "atom at a wrong position",
    "LUT needs the whole ALE",
    "too many LUT inputs in an ALE",
    "too many ALE inputs",
    "LUTRAM together with logic",
    "too many pairs of clock and clock enable",
    "too many clocks",
    "too many asynchronous clears",
    "too many synchronous clears",
    "too many synchronous loads",
    "carry chain broken",
    "no free slot",
    "too many LAB line inputs",
};

// How to check. One flag lets the checker give slots to atoms that have none; no other field matters here.
inline constexpr int LBLK_MAY_PLACE_FLAG = 7;
struct LBLK_OPTS {
    int mode;  // 2 full check, 4 feasibility only
    bool flag[26];
    unsigned short a, b;
};

struct LBLK_STATS {};

// Atoms that share one half of an ALE; each may be null.
struct LBLK_HALF_ALE {
    CDB_ATOM_NODE* lut;
    CDB_ATOM_NODE* ff1;
    CDB_ATOM_NODE* ff2;
};

// One question to the checker.
class LBLK_TX_ON_ATOMS {
public:
    void place(int slot, CDB_ATOM_NODE* atom);  // an atom that has its slot
    void add_group(const LBLK_HALF_ALE& group) { m_groups.push_back(group); }
    void add_loose(CDB_ATOM_NODE* atom) { m_loose.push_back(atom); }  // an atom for any free slot

    const std::array<CDB_ATOM_NODE*, LBLK_SLOTS_PER_LAB>& get_placed() const { return m_placed; }
    const std::vector<LBLK_HALF_ALE>& get_groups() const { return m_groups; }
    const std::vector<CDB_ATOM_NODE*>& get_loose() const { return m_loose; }

private:
    std::array<CDB_ATOM_NODE*, LBLK_SLOTS_PER_LAB> m_placed{};
    std::vector<LBLK_HALF_ALE> m_groups;
    std::vector<CDB_ATOM_NODE*> m_loose;
    [[no_unique_address]] LBLK_STATS m_stats;
};

// One ALE and the rules that hold within it.
class LBLK_ALE {
public:
    static void initialize() {}

    LBLK_ALE() = default;
    explicit LBLK_ALE(CDB_ATOM_NODE* const* frags);  // its six fragments

    // Takes the atoms at slots 0 to 5 of the question, which asks for nothing else.
    bool apply(LBLK_TX_ON_ATOMS& tx, LBLK_OPTS opts);
    bool is_legal() const;

    // Register data inputs that are wired to a LUT inside the ALE.
    std::vector<CDB_ATOM_ITERM*> get_dedicated_connections() const;
    bool is_dedicated(const CDB_ATOM_ITERM* iterm) const;  // is it one of them?
    // The LUT position beside the input's register is empty, so data can pass through it.
    bool can_ff_use_wirelut(CDB_ATOM_ITERM* iterm) const;

private:
    std::array<CDB_ATOM_NODE*, LBLK_FRAGS_PER_ALE> m_atoms{};
};

// The checker for one LAB; a new object for each question.
class LBLK_LAB {
public:
    // Places the groups, then the loose atoms, each at the lowest slots that the rules of its ALE and of
    // carry chains allow, with a dedicated path if it can have one, and tests every rule. Atoms that have a
    // slot keep it.
    bool apply(LBLK_TX_ON_ATOMS& tx, LBLK_OPTS opts);
    // A quick test without placing: may accept what `apply` refuses, never the reverse.
    bool check_only(const LBLK_TX_ON_ATOMS& tx, const LBLK_OPTS& opts, LBLK_ILLEGALITY_REASON& reason);

    // What the last `apply` made: 60 slots, and why it refused (empty when it did not).
    const std::vector<CDB_ATOM_NODE*>& get_atoms() const { return m_atoms; }
    const std::vector<LBLK_ILLEGALITY_REASON>& get_illegality_reasons() const { return m_reasons; }
    const LBLK_ALE* begin_ales() const { return m_ales.data(); }
    const LBLK_ALE* end_ales() const { return m_ales.data() + m_ales.size(); }

    nlohmann::json toJson(CDB_ATOM_NETLIST* netlist) const;

private:
    std::vector<CDB_ATOM_NODE*> m_atoms = std::vector<CDB_ATOM_NODE*>(LBLK_SLOTS_PER_LAB);
    std::array<LBLK_ALE, LBLK_ALES_PER_LAB> m_ales;  // the same atoms
    std::vector<LBLK_ILLEGALITY_REASON> m_reasons;
};

std::ostream& operator<<(std::ostream& out, const LBLK_LAB& lab);
