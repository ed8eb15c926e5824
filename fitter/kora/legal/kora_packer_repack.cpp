// The repack of a LAB whose free slots don't take an atom: the LUTs stay, but for one that may move up to
// another with the same inputs, and all registers are placed anew.
#include <algorithm>
#include <utility>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_packer.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"

namespace {

constexpr int MAX_HALF_ALE_INPUTS = 5;  // a wider LUT has its ALE to itself
constexpr int SMALL_LUT_INPUTS = 4;     // two of them can share an ALE without an input in common

// The drivers of a LUT's data inputs, one for each input.
std::vector<const CDB_ATOM_OTERM*> get_data_sources(const CDB_ATOM_NODE* lut, int num_ports) {
    std::vector<const CDB_ATOM_OTERM*> sources;
    for (int i = 0; i < num_ports; ++i) {
        const CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
        const CDB_ATOM_OTERM* source = iterm ? iterm->get_source(CDB_TRAVERSE::FLAT) : nullptr;
        if (source) sources.push_back(source);
    }
    return sources;
}

}  // namespace

bool KORA_PACKER::pack_one_atom(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                                KORA_SLOTS* out_slots) {
    if (!pack_atom_sanity_check(slots, lut)) return false;
    init(nullptr, lab);
    ORIG_SLOTS orig;
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        if (!slots[slot]) continue;
        orig[slots[slot]] = slot;
        if (is_lut_slot(slot)) assign_slot(slots[slot], slot, -1);
    }
    const bool has_luts = (lut && add_loose(lab, lut, nullptr)) || pack_ale_lut(lab, lut);
    return finish(has_luts && pack_lab_flops(lab, slots, ff, orig), out_slots);
}

bool KORA_PACKER::pack_atom_sanity_check(const KORA_SLOTS& atoms, CDB_ATOM_NODE* lut) const {
    const auto refuse = [this](const char* reason) {
        if (m_debug) kora_msg_debug("%s", reason);
        return false;
    };
    if (!m_use_repack) return false;
    if (!m_allow_carry_repack && has_carry(atoms)) return refuse("Has carry chain, skip");
    if (has_clock_path(atoms)) return refuse("Has clock path, skip");
    if (has_unmoveable_atom(atoms)) return refuse("Has unmoveable atom, skip");
    if (has_pr_created_atom(atoms)) return refuse("Has pr created atom, skip");
    if (has_a2c_port_map(atoms)) return refuse("Has a2c constraints, skip");
    if (!m_allow_slm_repack && has_slm(atoms)) return refuse("Has slm, skip");
    return !lut || !dev_is_zandor_group(m_design->get_internal_family_enum()) ||
           lut->get_output_term_by_type(DB_COMB_OUT);
}

int KORA_PACKER::count_inputs(CDB_ATOM_NODE* atom) const {
    return atom ? m_design->num_connected_data_ports(atom) : 0;
}

// Where the settings let their LAB be repacked, cells of a chain and LUTs that share a mask still keep their slot.
bool KORA_PACKER::is_anchored(CDB_ATOM_NODE* lut) const {
    return lut && (m_design->is_lcell_part_of_a_chain(lut) || m_design->lut_is_slm(lut));
}

// Gives `lut`, which may be null, the slot of a five-input LUT that can join another one in its ALE.
bool KORA_PACKER::pack_ale_lut(int lab, CDB_ATOM_NODE* lut) {
    std::vector<int> lonely_slots;
    find_lut5_small_sibling(m_slots, lonely_slots, /*max_small=*/0);
    const int inputs = count_inputs(lut);
    const bool needs_whole_ale = inputs > MAX_HALF_ALE_INPUTS;
    const int max_sibling_inputs = inputs <= SMALL_LUT_INPUTS ? SMALL_LUT_INPUTS : SMALL_LUT_INPUTS - 1;
    for (const int lonely : lonely_slots) {
        const int best =
            find_best_share_lut(m_slots, m_slots[lonely], max_sibling_inputs, /*exclude=*/nullptr);
        if (best == -1 || (needs_whole_ale && is_anchored(m_slots[get_sibling_lut_slot(best)]))) continue;
        const KORA_SLOTS before = m_slots;
        CDB_ATOM_NODE* displaced = std::exchange(m_slots[best], lut);
        CDB_ATOM_NODE* sibling =
            needs_whole_ale ? std::exchange(m_slots[get_sibling_lut_slot(best)], nullptr) : nullptr;
        if (add_loose(lab, displaced, sibling)) return true;
        m_slots = before;
    }
    return false;
}

// The slots of five-input LUTs whose neighbour has at most `max_small` inputs.
void KORA_PACKER::find_lut5_small_sibling(const KORA_SLOTS& slots, std::vector<int>& out,
                                          int max_small) const {
    for (int first = 0; first < m_bles_per_lab; first += m_frag_per_ale) {
        const int first_inputs = count_inputs(slots[first]);
        const int second_inputs = count_inputs(slots[first + m_half_ale]);
        if (first_inputs == MAX_HALF_ALE_INPUTS && second_inputs <= max_small) {
            out.push_back(first);
        } else if (second_inputs == MAX_HALF_ALE_INPUTS && first_inputs <= max_small) {
            out.push_back(first + m_half_ale);
        }
    }
}

// Of the five-input LUTs that share enough inputs with `lut5`, the slot of that with the smallest neighbour.
int KORA_PACKER::find_best_share_lut(const KORA_SLOTS& slots, CDB_ATOM_NODE* lut5, int max_sibling_inputs,
                                     CDB_ATOM_NODE* exclude) const {
    const int inputs = count_inputs(lut5);
    if (inputs != SMALL_LUT_INPUTS && inputs != MAX_HALF_ALE_INPUTS) return -1;
    const int need = inputs == MAX_HALF_ALE_INPUTS ? 2 : 1;  // inputs in common
    const std::vector<const CDB_ATOM_OTERM*> sources = get_data_sources(lut5, m_lut_max_data_ports);
    const auto is_shared = [&](const CDB_ATOM_OTERM* source) {
        return std::ranges::count(sources, source) != 0;
    };

    int best = -1;
    int best_count = m_lut_max_data_ports;
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        CDB_ATOM_NODE* other = slots[slot];
        if (other == lut5 || other == exclude || count_inputs(other) != MAX_HALF_ALE_INPUTS ||
            is_anchored(other))
            continue;
        if (std::ranges::count_if(get_data_sources(other, m_lut_max_data_ports), is_shared) < need) continue;
        const int count = count_inputs(slots[get_sibling_lut_slot(slot)]);
        if (count <= max_sibling_inputs && count < best_count) best = slot;
        best_count = std::min(best_count, count);
    }
    return best;
}

// Registers go beside their LUT, else back where they were; the checker places the rest at once.
bool KORA_PACKER::pack_lab_flops(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* ff,
                                 const ORIG_SLOTS& orig) {
    for (int slot = 0; slot < m_bles_per_lab; slot += m_half_ale) {
        kora_require(!m_slots[slot] || m_slots[slot]->is_lcell_comb(), "atom->is_lcell_comb()");
    }
    std::vector<CDB_ATOM_NODE*> flops;
    for (CDB_ATOM_NODE* atom : slots) {
        if (atom && atom->is_ff()) flops.push_back(atom);
    }
    if (ff) flops.push_back(ff);

    std::vector<CDB_ATOM_NODE*> unpaired;
    for (CDB_ATOM_NODE* flop : flops) {
        if (!pack_flop_with_lut(lab, slots, orig, flop)) unpaired.push_back(flop);
    }
    std::vector<CDB_ATOM_NODE*> float_atoms;
    for (CDB_ATOM_NODE* flop : unpaired) {
        if (!pack_flop_where_it_was(slots, orig, flop)) float_atoms.push_back(flop);
    }
    const size_t flop_packed =
        std::ranges::count_if(m_slots, [](const CDB_ATOM_NODE* atom) { return atom && atom->is_ff(); });
    kora_require(flops.size() == flop_packed + float_atoms.size(),
                 "flops.size() == flop_packed + float_atoms.size()");
    return add_one_lut_ff_core(m_slots, nullptr, nullptr, &float_atoms, lab, /*group=*/false,
                               /*ff_second=*/false, /*dedicated=*/false);
}

bool KORA_PACKER::pack_flop_with_lut(int lab, const KORA_SLOTS& slots, const ORIG_SLOTS& orig,
                                     CDB_ATOM_NODE* ff) {
    CDB_ATOM_NODE* lut = flop_get_paired_lut(ff);
    // Looked up each time, as LUTs move with their registers.
    const auto lut_slot = lut ? std::ranges::find(m_slots, lut) : m_slots.end();
    if (lut_slot == m_slots.end()) return false;
    if (pack_flop_where_it_was(slots, orig, ff)) return true;
    if (is_anchored(lut)) return false;
    *lut_slot = nullptr;
    if (pack_lut_ff_pair(lab, m_slots, lut, ff, /*try_loose=*/false)) return true;
    *lut_slot = lut;
    return false;
}

bool KORA_PACKER::pack_flop_where_it_was(const KORA_SLOTS& slots, const ORIG_SLOTS& orig, CDB_ATOM_NODE* ff) {
    const int slot = flop_lut_in_orig_location(slots, orig, ff);
    if (slot != -1) m_slots[slot] = ff;
    return slot != -1;
}

// The register's old slot, if it is free and no stranger has come into its half ALE; else -1.
int KORA_PACKER::flop_lut_in_orig_location(const KORA_SLOTS& slots, const ORIG_SLOTS& orig,
                                           CDB_ATOM_NODE* ff) const {
    const auto found = orig.find(ff);
    if (found == orig.end() || m_slots[found->second]) return -1;
    const int slot = found->second;
    const int base = slot - slot % m_half_ale;
    const int neighbour = slot == base + 1 ? base + 2 : base + 1;
    if (m_slots[base] != slots[base]) return -1;
    return !m_slots[neighbour] || m_slots[neighbour] == slots[neighbour] ? slot : -1;
}
