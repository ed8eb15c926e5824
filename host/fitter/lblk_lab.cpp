/*
 * Decides whether one LAB can hold a set of atoms and finds slots for those that have none. Both
 * entry points read the question into LBLK_CELL values through a CELL_READER; `apply` lays them
 * out in an ARRANGEMENT, fixed slots first, while `check_only` merely counts them. The search
 * tests the rules of the ALE and of the carry chain before it keeps a cell, and `check_supply`
 * tests what the whole LAB shares. Placing is greedy: an atom that got a slot is not moved for a
 * later one, so the order of groups and loose atoms can decide the outcome.
 */
#include "host/fitter/lblk_lab.h"

#include <algorithm>
#include <cstdint>
#include <nlohmann/json.hpp>
#include <ostream>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/lblk_cell.h"

namespace {

constexpr int MAX_CLOCKS = 2;
constexpr int MAX_ASYNC_CLEARS = 2;
constexpr int MAX_SYNC_CLEARS = 1;
constexpr int MAX_SYNC_LOADS = 1;
constexpr int MAX_LAB_LINES = 44;

// Counts distinct pointers.
class POINTER_SET {
public:
    // The table has at least twice as many entries as pointers to come, so a probe always meets an
    // empty one and ends. A power of two lets `find` wrap with a mask: for 100 pointers the size
    // goes 64, 128, 256.
    explicit POINTER_SET(size_t max_size) {
        size_t size = 64;
        while (size < 2 * max_size) size *= 2;
        m_table.resize(size);
    }
    void insert(const void* pointer) {
        const void*& entry = find(pointer);
        // Counts a pointer that was absent, so it must run before the entry is filled.
        m_size += !entry;
        entry = pointer;
    }
    bool contains(const void* pointer) { return find(pointer); }
    int size() const { return m_size; }

private:
    // Answers the entry that holds the pointer, or else the empty one where it belongs, so
    // `insert` can write through the reference. Plain linear probing is enough because no entry is
    // ever removed.
    const void*& find(const void* pointer) {
        const size_t mask = m_table.size() - 1;
        // The low bits of the product depend on the low bits of the pointer alone, which alignment
        // makes alike; the bits from 32 up mix in more of them.
        size_t i = (reinterpret_cast<std::uintptr_t>(pointer) * 0x9E3779B97F4A7C15ull >> 32) & mask;
        while (m_table[i] && m_table[i] != pointer) i = (i + 1) & mask;
        return m_table[i];
    }

    std::vector<const void*> m_table;
    int m_size = 0;
};

// Do the registers have more than `limit` different values of what `get` answers?
template <typename GET>
bool has_more_than(int limit, const std::vector<LBLK_CELL>& cells, bool none_counts, GET get) {
    using VALUE = decltype(get(cells[0]));
    // Holds `limit` values at most, since the function returns before it would store one more. A
    // limit above this size needs a larger array.
    VALUE values[LBLK_CLOCK_ENABLES_PER_LAB];  // the highest limit
    int count = 0;
    for (const LBLK_CELL& cell : cells) {
        if (cell.kind != LBLK_CELL::REGISTER) continue;
        const VALUE value = get(cell);
        // With limit 2, registers with the values a, b, a, c pass the second a as known and end
        // the loop at c.
        if ((!none_counts && value == VALUE()) || std::find(values, values + count, value) != values + count)
            continue;
        if (count == limit) return true;
        values[count++] = value;
    }
    return false;
}

// Counts the distinct sources that come from outside. A source with many loads takes one line, and
// one driven by an atom of the same question takes none.
bool has_too_many_lab_lines(const std::vector<LBLK_CELL>& cells) {
    size_t inputs = 0;
    for (const LBLK_CELL& cell : cells) inputs += cell.source_count;
    // Distinct sources can't outnumber inputs, so the sets are built only from 45 inputs on.
    if (inputs <= MAX_LAB_LINES) return false;

    // All members must be known before the first source is judged, since a driver may stand later
    // in the list than its load.
    POINTER_SET members(cells.size());
    for (const LBLK_CELL& cell : cells) members.insert(cell.atom);
    POINTER_SET lines(inputs);
    for (const LBLK_CELL& cell : cells) {
        for (int i = 0; i < cell.source_count; ++i) {
            if (!members.contains(cell.sources[i]->get_my_node())) lines.insert(cell.sources[i]);
        }
    }
    return lines.size() > MAX_LAB_LINES;
}

// What a LAB can't supply its atoms with, wherever they sit in it.
void check_supply(const std::vector<LBLK_CELL>& cells, std::vector<LBLK_ILLEGALITY_REASON>& reasons) {
    const auto refuse_if = [&](bool broken, LBLK_ILLEGALITY_REASON reason) {
        if (broken) reasons.push_back(reason);
    };
    // Signals compare by driver and inversion, so a clock and its inverse count as two. Registers
    // without the signal use up nothing.
    const auto has_more_signals = [&](int limit, LBLK_CELL::SIGNAL LBLK_CELL::*signal) {
        return has_more_than(limit, cells, false, [signal](const LBLK_CELL& cell) { return cell.*signal; });
    };
    const auto get_clock_enable = [](const LBLK_CELL& cell) { return std::pair(cell.clock, cell.enable); };
    // None counts here: registers with neither clock nor enable take one of the three pairs. One
    // clock with four different enables breaks this rule although it keeps the limit on clocks.
    refuse_if(has_more_than(LBLK_CLOCK_ENABLES_PER_LAB, cells, true, get_clock_enable),
              LBLK_TOO_MANY_CLOCK_ENABLES);
    refuse_if(has_more_signals(MAX_CLOCKS, &LBLK_CELL::clock), LBLK_TOO_MANY_CLOCKS);
    refuse_if(has_more_signals(MAX_ASYNC_CLEARS, &LBLK_CELL::async_clear), LBLK_TOO_MANY_ASYNC_CLEARS);
    refuse_if(has_more_signals(MAX_SYNC_CLEARS, &LBLK_CELL::sync_clear), LBLK_TOO_MANY_SYNC_CLEARS);
    refuse_if(has_more_signals(MAX_SYNC_LOADS, &LBLK_CELL::sync_load), LBLK_TOO_MANY_SYNC_LOADS);
    refuse_if(has_too_many_lab_lines(cells), LBLK_TOO_MANY_LAB_LINES);
}

// The cells of half an ALE: LUT, first and second register; null where it is empty.
using HALF = std::array<const LBLK_CELL*, LBLK_FRAGS_PER_HALF>;

const CDB_ATOM_OTERM* get_packing_source(const LBLK_CELL& ff) {
    const CDB_ATOM_ITERM* input = ff.atom->get_input_term_by_type(DB_DATAIN);
    return input ? lblk_get_packing_source(input) : nullptr;
}

// In some families a LUT of six inputs reaches one register only, the first of the second half.
bool is_dedicated_in_second_half_only(const HALF& cells) {
    // Asks about a LUT at fragment 0. If its partner is fragment 4 or 5 even then, the first half
    // has no dedicated path for it. Only the first register is looked at, and it must be fed by
    // the LUT of this same group.
    const CDB_ATOM_OTERM* source = cells[0] && cells[1] ? get_packing_source(*cells[1]) : nullptr;
    return source && source->get_my_node() == cells[0]->atom &&
           lblk_get_paired_frags(source, 0)[0] > LBLK_FRAGS_PER_HALF;
}

// A LAB being filled.
class ARRANGEMENT {
public:
    // Tests no rule, which is why `apply` checks every ALE and chain again after placing.
    void put(int slot, const LBLK_CELL* cell) { m_slots[slot] = cell; }

    // Each takes the lowest slots that the rules allow, by preference with a dedicated path, and
    // answers false when there are none.
    bool place_group(const HALF& cells) {
        if (is_dedicated_in_second_half_only(cells)) {
            // Odd halves are the second halves of the ALEs; half 1 covers slots 3 to 5. If none
            // fits, the loop over all halves may still find a place without the dedicated path.
            for (int half = 1; half < LBLK_LUTS_PER_LAB; half += 2) {
                if (place(cells, half)) return true;
            }
        }
        for (int half = 0; half < LBLK_LUTS_PER_LAB; ++half) {
            if (place(cells, half)) return true;
        }
        return false;
    }
    bool place_loose(const LBLK_CELL* cell) {
        if (cell->kind != LBLK_CELL::REGISTER) return place_group({cell, nullptr, nullptr});
        if (place_beside_lut(cell)) return true;
        for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
            // Multiples of 3 are LUT positions, so a register tries slots 1, 2, 4, 5, 7 and so on.
            if (slot % LBLK_FRAGS_PER_HALF != 0 && place_register(cell, slot)) return true;
        }
        return false;
    }

    LBLK_ILLEGALITY_REASON check_ale(int ale) const {
        return lblk_check_ale(&m_slots[ale * LBLK_FRAGS_PER_ALE]);
    }

    // Do the neighbours in the carry chain of a half's LUT stand right before and behind it?
    bool is_chain_whole(int half) const {
        const LBLK_CELL* cell = m_slots[half * LBLK_FRAGS_PER_HALF];
        if (!cell || !cell->is_arithmetic) return true;
        // A neighbour that has no slot yet breaks nothing; the pair is tested when the later one
        // is placed. For half 0 the expected place before it is -1, so a predecessor anywhere in
        // this LAB breaks the chain, and so does a successor of half 19.
        for (int other = 0; other < LBLK_LUTS_PER_LAB; ++other) {
            const LBLK_CELL* neighbour = m_slots[other * LBLK_FRAGS_PER_HALF];
            if (!neighbour) continue;
            if (other != half - 1 && neighbour->drives_chain_of(*cell)) return false;
            if (other != half + 1 && cell->drives_chain_of(*neighbour)) return false;
        }
        return true;
    }

    void copy_atoms(std::vector<CDB_ATOM_NODE*>& atoms) const {
        for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
            atoms[slot] = m_slots[slot] ? m_slots[slot]->atom : nullptr;
        }
    }

private:
    // Adds the cells to a half if their slots are free and the rules hold then.
    bool place(const HALF& cells, int half) {
        const LBLK_CELL** slots = &m_slots[half * LBLK_FRAGS_PER_HALF];
        // The rules need the other cells of the ALE as well, so the new cells are written first,
        // tested in place and taken back on failure. Restoring these three slots is enough, as
        // nothing else has changed.
        const HALF before = {slots[0], slots[1], slots[2]};
        for (int i = 0; i < LBLK_FRAGS_PER_HALF; ++i) {
            // Only the wanted slots must be free, so a register can join a half that already has a
            // LUT.
            if (cells[i] && before[i]) return false;
        }
        for (int i = 0; i < LBLK_FRAGS_PER_HALF; ++i) {
            if (cells[i]) slots[i] = cells[i];
        }
        if (check_ale(half / 2) == LBLK_NOT_ILLEGAL && is_chain_whole(half)) return true;
        std::copy(before.begin(), before.end(), slots);
        return false;
    }
    bool place_register(const LBLK_CELL* ff, int slot) {
        HALF cells{};
        // Slot 10, for example, is index 1 of half 3.
        cells[slot % LBLK_FRAGS_PER_HALF] = ff;
        return place(cells, slot / LBLK_FRAGS_PER_HALF);
    }
    // Where the register's data input becomes a dedicated connection.
    bool place_beside_lut(const LBLK_CELL* ff) {
        const CDB_ATOM_OTERM* source = get_packing_source(*ff);
        if (!source) return false;
        for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; slot += LBLK_FRAGS_PER_HALF) {
            // The LUT must have its slot by now; otherwise the loop finds nothing and
            // `place_loose` falls back to any register position.
            if (!m_slots[slot] || m_slots[slot]->atom != source->get_my_node()) continue;
            const int frag = slot % LBLK_FRAGS_PER_ALE;
            const std::array<int, 2> paired = lblk_get_paired_frags(source, frag);
            // `slot - frag` is the first slot of the LUT's ALE. A LUT at slot 9 has fragment 3, so
            // a paired fragment 4 means slot 6 + 4 = 10.
            return place_register(ff, slot - frag + paired[0]) || place_register(ff, slot - frag + paired[1]);
        }
        return false;
    }

    std::array<const LBLK_CELL*, LBLK_SLOTS_PER_LAB> m_slots{};
};

// Reads the atoms of a question. The cells keep their address while no more are read than foreseen.
class CELL_READER {
public:
    explicit CELL_READER(const LBLK_TX_ON_ATOMS& tx) {
        // ARRANGEMENT keeps raw pointers to the cells, so the vector must not grow beyond this.
        // Two groups and five loose atoms reserve 60 + 6 + 5 = 71 cells.
        m_cells.reserve(LBLK_SLOTS_PER_LAB + LBLK_FRAGS_PER_HALF * tx.get_groups().size() +
                        tx.get_loose().size());
    }
    const LBLK_CELL* read(CDB_ATOM_NODE* atom) { return atom ? &m_cells.emplace_back(atom) : nullptr; }
    const std::vector<LBLK_CELL>& get_cells() const { return m_cells; }

private:
    std::vector<LBLK_CELL> m_cells;
};

}  // namespace

void LBLK_TX_ON_ATOMS::place(int slot, CDB_ATOM_NODE* atom) {
    // Slots run from 0 to 59. A second atom for the same slot replaces the first, and null empties
    // it.
    if (slot < 0 || slot >= LBLK_SLOTS_PER_LAB) {
        MSG_INTERNAL_ERROR::report("slot >= 0 && slot < LBLK_SLOTS_PER_LAB", "LBLK");
    }
    m_placed[slot] = atom;
}

bool LBLK_LAB::apply(LBLK_TX_ON_ATOMS& tx, LBLK_OPTS opts) {
    m_reasons.clear();
    const auto add_reason = [this](LBLK_ILLEGALITY_REASON reason) {
        // Several ALEs or atoms can break the same rule; a reason is kept once, in the order of
        // discovery.
        const bool is_new = std::find(m_reasons.begin(), m_reasons.end(), reason) == m_reasons.end();
        if (reason != LBLK_NOT_ILLEGAL && is_new) m_reasons.push_back(reason);
    };

    CELL_READER reader(tx);
    ARRANGEMENT lab;
    // The fixed atoms go in before any search, so that it sees their slots as taken.
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) lab.put(slot, reader.read(tx.get_placed()[slot]));
    const bool may_place = opts.flag[LBLK_MAY_PLACE_FLAG];
    for (const LBLK_HALF_ALE& group : tx.get_groups()) {
        const HALF cells = {reader.read(group.lut), reader.read(group.ff1), reader.read(group.ff2)};
        // A group is placed whole or not at all. After a failure the loop goes on, so the
        // remaining atoms still get slots and further reasons are gathered.
        if (!may_place || !lab.place_group(cells)) add_reason(LBLK_NO_FREE_SLOT);
    }
    for (CDB_ATOM_NODE* atom : tx.get_loose()) {
        const LBLK_CELL* cell = reader.read(atom);
        if (!may_place || !lab.place_loose(cell)) add_reason(LBLK_NO_FREE_SLOT);
    }

    // The ALEs below are built from `m_atoms`, so this copy has to come first. An atom without a
    // slot is missing from it but still counts in the LAB-wide tests, which go by the cells.
    lab.copy_atoms(m_atoms);
    for (int ale = 0; ale < LBLK_ALES_PER_LAB; ++ale) {
        m_ales[ale] = LBLK_ALE(&m_atoms[ale * LBLK_FRAGS_PER_ALE]);
        add_reason(lab.check_ale(ale));
    }
    for (int half = 0; half < LBLK_LUTS_PER_LAB; ++half) {
        if (!lab.is_chain_whole(half)) add_reason(LBLK_CHAIN_BROKEN);
    }
    const std::vector<LBLK_CELL>& cells = reader.get_cells();
    const auto is_lutram = [](const LBLK_CELL& cell) { return cell.kind == LBLK_CELL::LUTRAM; };
    if (std::any_of(cells.begin(), cells.end(), is_lutram) &&
        !std::all_of(cells.begin(), cells.end(), is_lutram)) {
        add_reason(LBLK_LUTRAM_WITH_LOGIC);
    }
    check_supply(cells, m_reasons);
    return m_reasons.empty();
}

// Leaves the atoms and reasons of the last `apply` untouched and reports one reason only, the
// first in the order of the tests.
bool LBLK_LAB::check_only(const LBLK_TX_ON_ATOMS& tx, const LBLK_OPTS&, LBLK_ILLEGALITY_REASON& reason) {
    CELL_READER reader(tx);
    for (CDB_ATOM_NODE* atom : tx.get_placed()) reader.read(atom);
    for (const LBLK_HALF_ALE& group : tx.get_groups()) {
        for (CDB_ATOM_NODE* atom : {group.lut, group.ff1, group.ff2}) reader.read(atom);
    }
    for (CDB_ATOM_NODE* atom : tx.get_loose()) reader.read(atom);

    int luts = 0;
    int registers = 0;
    for (const LBLK_CELL& cell : reader.get_cells()) {
        if (cell.kind == LBLK_CELL::REGISTER) {
            ++registers;
        } else {
            // A LUT that needs the whole ALE blocks both of its LUT positions. Eight of these and
            // five ordinary ones take 16 + 5 = 21 of 20 and are refused.
            luts += cell.needs_whole_ale ? 2 : 1;
        }
    }
    std::vector<LBLK_ILLEGALITY_REASON> reasons;
    if (luts > LBLK_LUTS_PER_LAB || registers > LBLK_REGISTERS_PER_LAB) reasons.push_back(LBLK_NO_FREE_SLOT);
    check_supply(reader.get_cells(), reasons);
    reason = reasons.empty() ? LBLK_NOT_ILLEGAL : reasons.front();
    return reasons.empty();
}

nlohmann::json LBLK_LAB::toJson(CDB_ATOM_NETLIST*) const {
    nlohmann::json slots = nlohmann::json::array();
    // Empty slots are left out, so a reader must go by the slot number and not by the index in the
    // array.
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
        const CDB_ATOM_NODE* atom = m_atoms[slot];
        if (atom)
            slots.push_back({{"slot", slot}, {"atom", atom->get_id()}, {"name", atom->get_string_hpath()}});
    }
    nlohmann::json reasons = nlohmann::json::array();
    // The enum value is the index into the table of names, so both must keep the same order.
    for (const LBLK_ILLEGALITY_REASON reason : m_reasons)
        reasons.push_back(LBLK_ILLEGALITY_REASON_NAMES[reason]);
    return {{"slots", slots}, {"illegality_reasons", reasons}};
}

std::ostream& operator<<(std::ostream& out, const LBLK_LAB& lab) {
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) {
        const CDB_ATOM_NODE* atom = lab.get_atoms()[slot];
        if (atom)
            out << "Slot " << slot << "  Atom " << atom->get_id() << "  " << atom->get_string_hpath() << '\n';
    }
    for (const LBLK_ILLEGALITY_REASON reason : lab.get_illegality_reasons()) {
        out << "Illegal: " << LBLK_ILLEGALITY_REASON_NAMES[reason] << '\n';
    }
    return out;
}
