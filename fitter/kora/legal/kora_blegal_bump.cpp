// Placing one record in a LAB, at the cost of occupants if need be.
#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"

namespace {

// The register positions of half an ALE, counted from its LUT.
constexpr int FIRST_FF = 1, SECOND_FF = 2;

// Null when the atom has no such input. Two registers share a control signal when the answers are
// equal.
const CDB_ATOM_OTERM* get_source(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE type) {
    const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(type);
    return iterm ? iterm->get_source(CDB_TRAVERSE::FLAT) : nullptr;
}

// The registers of a LAB that use one control signal, or one pair of clock and enable.
class KORA_CCE_INFO {
public:
    void add(int slot) {
        // Two slots are enough to remember: with a third register the answer is no, wherever it
        // sits.
        if (m_count < 2) m_slots[m_count] = slot;
        ++m_count;
    }
    // One bump group takes them all: a single register, or the first ones of both halves of an ALE.
    bool can_be_bumped() const {
        if (m_count != 2) return m_count < 2;
        // Relies on slots being added in rising order, as both callers do. If an ALE had six
        // slots, 7 and 10 would pass, as 7 % 6 is 1 and 7 + 3 is 10, while 7 and 13 would not.
        return m_slots[0] % LBLK_FRAGS_PER_ALE == FIRST_FF &&
               m_slots[1] == m_slots[0] + LBLK_FRAGS_PER_ALE / 2;
    }

private:
    int m_count = 0;
    int m_slots[2] = {};  // of the first two
};

// Registers with the same clear or none are not in the way. Those with another clear must all go
// in one bump, or there is no room.
bool has_room_for_sync_clear(const KORA_SLOTS& slots, const CDB_ATOM_NODE* ff) {
    const CDB_ATOM_OTERM* clear = get_source(ff, DB_SCLR);
    if (!clear) return true;
    KORA_CCE_INFO others;
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        if (!slots[slot] || !slots[slot]->is_ff()) continue;
        const CDB_ATOM_OTERM* other = get_source(slots[slot], DB_SCLR);
        if (other && other != clear) others.add(slot);
    }
    return others.can_be_bumped();
}

bool has_room_for_clock_and_enable(const KORA_SLOTS& slots, const CDB_ATOM_NODE* ff) {
    constexpr size_t PAIRS_PER_LAB = 3;
    const auto get_pair = [](const CDB_ATOM_NODE* atom) {
        return std::pair(get_source(atom, DB_CLOCK), get_source(atom, DB_ENA));
    };
    const auto own = get_pair(ff);
    std::map<std::pair<const CDB_ATOM_OTERM*, const CDB_ATOM_OTERM*>, KORA_CCE_INFO> others;
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        if (!slots[slot] || !slots[slot]->is_ff()) continue;
        const auto pair = get_pair(slots[slot]);
        // Registers with the same pair are left out, since the new one adds nothing to what they
        // use already.
        if (pair != own) others[pair].add(slot);
    }
    // Two other pairs leave room for this one as the third. With three, one must vanish in a
    // single bump. With four, no single bump would be enough.
    if (others.size() != PAIRS_PER_LAB) return others.size() < PAIRS_PER_LAB;
    return std::ranges::any_of(others, [](const auto& entry) { return entry.second.can_be_bumped(); });
}

}  // namespace

// The reverse of the order of records: the largest margin comes first, as its atoms can best
// afford to move. Margins 30, -5 and 30 at indices 0, 1 and 2 are tried as 0, 2, 1.
bool KORA_BLEGAL::KORA_BUMP_GROUP::operator<(const KORA_BUMP_GROUP& other) const {
    return margin != other.margin ? margin > other.margin : index < other.index;
}

// For groups from add_bump3, where a pair is a register followed by its own LUT. The pairs of
// add_bump2 are unrelated atoms, which move_group moves one by one.
KORA_BLEGAL::KORA_ATOM_MARGIN KORA_BLEGAL::KORA_BUMP_GROUP::as_record() const {
    return {atoms[0].atom, atoms.size() == 2 ? atoms[1].atom : nullptr, margin};
}

// Tries the cheapest way first: packing as it is, then bumping one occupant, then two. A bump
// leads through move_group, move_one and move_to_target back to here for another LAB, with depth
// one less. So depth 1 allows one bump whose atoms must fit at once in their new LAB, and depth 0
// allows no bump.
bool KORA_BLEGAL::bump_legalize_recur(int lab, const KORA_ATOM_MARGIN& rec, int depth, bool top) {
    // Only this record is placed here, so a target with other slotless atoms would be left with
    // them. The top LAB is exempt because its records are placed one after another.
    if (!top && !m_multi_mode && has_other_new_atoms(lab, rec)) {
        show("Bump target cluster %d has new_atoms, bailout", lab);
        return false;
    }
    show("Enter bump_legalize_recur() atom: %d  cluster: %d   depth: %d", rec.atom->get_id(), lab, depth);
    const KORA_SLOTS slots = m_lab_mgr->get_lab_slots(lab);  // a copy: the LAB's own follow each trial
    if (pack_at_once(lab, slots, rec)) return true;
    if (depth <= 0) return false;
    // Comes after the packing attempt because it judges only whether a bump could help; it spares
    // trying each group in vain.
    if (rec.atom->is_ff() && m_check_ff_feasible && !check_ff_feasible(lab, slots, rec.atom)) return false;

    // A record with a partner has no candidates in the first mode, so for it the work begins with
    // the second.
    const bool ok = bump(lab, slots, rec, depth, BUMP_ONE) || bump(lab, slots, rec, depth, BUMP_TWO);
    show("Exit bump_legalize_recur() atom: %d  cluster: %d   depth: %d  success: %d", rec.atom->get_id(), lab,
         depth, ok);
    return ok;
}

// Are the LAB's new atoms any others than exactly those of the record?
bool KORA_BLEGAL::has_other_new_atoms(int lab, const KORA_ATOM_MARGIN& rec) const {
    const std::vector<CDB_ATOM_NODE*> atoms = get_slotless_atoms(lab);
    const auto is_other = [&](const CDB_ATOM_NODE* atom) { return atom != rec.atom && atom != rec.partner; };
    // The count matters too: if the LAB has no slotless atoms, or just one of a pair, there is no
    // stranger among them, yet the record does not match.
    return atoms.size() != (rec.partner ? 2u : 1u) || std::ranges::any_of(atoms, is_other);
}

bool KORA_BLEGAL::pack_at_once(int lab, const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec) {
    KORA_SLOTS packed;
    bool is_hopeless = false;
    if (!m_packer.pack3(lab, slots, rec.atom, rec.partner, &packed, &is_hopeless)) {
        show("Immediate pack3 fails");
        // The count runs over all LABs until legalize resets it. Once it has passed the limit, a
        // single failed packing is enough to keep a LAB out of later target searches.
        if (is_hopeless || ++m_pack_fail_count > m_max_pack_fails) m_skip_labs[lab] = 1;
        return false;
    }
    // The packing fits but may cost too much timing. The LAB is then not marked to be skipped,
    // since it may still do for another record.
    if (!implement_slots(lab, packed, m_pack_roll, /*check=*/true)) return false;
    show("Immediate pack3 succeeds");
    return true;
}

bool KORA_BLEGAL::bump(int lab, const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec, int depth,
                       BUMP_MODE mode) {
    for (const KORA_BUMP_GROUP& group : get_bump_candidates(slots, rec, mode)) {
        bool stop = false;
        if (move_group(slots, rec, group, lab, depth, &stop)) return true;
        // Ends only this mode's groups; bump_legalize_recur still goes on to the other mode. A
        // group that fails without setting the flag just gives way to the next.
        if (stop) break;
    }
    return false;
}

// False when no bump group can free the control signals that the register needs.
bool KORA_BLEGAL::check_ff_feasible(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* ff) const {
    const DEV_FAMILY_ENUM family = m_design->get_internal_family_enum();
    // The limits checked below are applied to these two families only; on others the register goes
    // on to the bump attempts.
    if (family != DEV_FAMILY_MORPA && family != DEV_FAMILY_KELVO) return true;
    if (!has_room_for_sync_clear(slots, ff)) {
        show("Quick reject lab %d due to infeasible SCLR", lab);
        return false;
    }
    if (!has_room_for_clock_and_enable(slots, ff)) {
        show("Quick reject lab %d due to infeasible CLK/CLK-EN", lab);
        return false;
    }
    return true;
}

// The groups whose slots would suit the record, least critical first.
KORA_BLEGAL::GROUPS KORA_BLEGAL::get_bump_candidates(const KORA_SLOTS& slots, const KORA_ATOM_MARGIN& rec,
                                                     BUMP_MODE mode) const {
    GROUPS groups;
    if (!rec.partner) {
        const bool is_ff = rec.atom->is_ff();
        const int ff_frag = dev_is_zandor_group(m_design->get_internal_family_enum()) ? SECOND_FF : FIRST_FF;
        // Takes one ALE per step and looks at the same position in both halves. If an ALE had six
        // slots, a register counted from FIRST_FF would look at slots 1 and 4, then 7 and 10, and
        // a LUT at 0 and 3, then 6 and 9.
        for (int slot = is_ff ? ff_frag : 0; slot < m_bles_per_lab; slot += m_frag_per_ale) {
            if (mode == BUMP_TWO) {
                add_bump2(slots, slot, slot + m_half_ale, is_ff, groups);
                continue;
            }
            add_bump(slots, slot, is_ff, groups);
            add_bump(slots, slot + m_half_ale, is_ff, groups);
        }
    } else if (mode == BUMP_TWO) {
        // The output of the record's own LUT decides which register slot belongs to each LUT slot.
        CDB_ATOM_OTERM* lut_out = rec.partner->get_output_term_by_type(DB_COMB_OUT);
        for (int slot = 0; slot < m_bles_per_lab; slot += m_half_ale) add_bump3(slots, slot, lut_out, groups);
    }
    std::sort(groups.begin(), groups.end());
    return groups;
}

// Each LUT of the LAB with the register beside it, least critical first.
KORA_BLEGAL::GROUPS KORA_BLEGAL::get_bump_candidates2(const KORA_SLOTS& slots) const {
    GROUPS groups;
    for (int slot = 0; slot < m_bles_per_lab; slot += m_half_ale) {
        CDB_ATOM_OTERM* lut_out = slots[slot] ? slots[slot]->get_output_term_by_type(DB_COMB_OUT) : nullptr;
        // Here the occupant's own output picks the register slot; a half ALE without a LUT output
        // yields no group.
        if (lut_out) add_bump3(slots, slot, lut_out, groups);
    }
    std::sort(groups.begin(), groups.end());
    return groups;
}

// The slot's occupant if it is of that kind and may leave the LAB, else null.
CDB_ATOM_NODE* KORA_BLEGAL::get_bump(const KORA_SLOTS& slots, int slot, bool is_ff, int& margin) const {
    CDB_ATOM_NODE* atom = slots[slot];
    // `margin` is set only when an atom is returned. Cells of a chain are refused because they
    // depend on their place beside their neighbours.
    if (!atom || m_design->is_lcell_part_of_a_chain(atom)) return nullptr;
    // When a register is wanted, anything else is refused; when a LUT is wanted, only a
    // combinational cell that is not an SLM passes.
    if (is_ff ? !atom->is_ff() : !atom->is_lcell_comb() || m_design->lut_is_slm(atom)) return nullptr;
    int is_blacklisted = 0;
    if (m_no_bump) m_no_bump->get(atom, &is_blacklisted);
    if (is_blacklisted || m_tdb->is_clock_path(atom) || !m_design->ok_move(atom)) return nullptr;
    // Measured against the base in force, so the same occupant may rank differently in the strict
    // and in the relaxed pass.
    margin = get_margin(atom, *m_base_wns_map);
    return atom;
}

void KORA_BLEGAL::add_bump(const KORA_SLOTS& slots, int slot, bool is_ff, GROUPS& groups) const {
    int margin = 0;
    CDB_ATOM_NODE* atom = get_bump(slots, slot, is_ff, margin);
    // An atom packed with its partner is not taken alone, as that would part the two; add_bump3
    // offers such pairs whole.
    if (!atom || m_tdb->is_atom_regpacked(atom)) return;
    groups.push_back({int(groups.size()), margin, {{atom, slot}}});
}

void KORA_BLEGAL::add_bump2(const KORA_SLOTS& slots, int slot1, int slot2, bool is_ff, GROUPS& groups) const {
    GROUPS singles;
    add_bump(slots, slot1, is_ff, singles);
    add_bump(slots, slot2, is_ff, singles);
    // With only one candidate the group would be the same as one that the single mode has tried
    // already.
    if (singles.size() != 2) return;
    const int margin = std::min(singles[0].margin, singles[1].margin);
    groups.push_back({int(groups.size()), margin, {singles[0].atoms[0], singles[1].atoms[0]}});
}

// The half ALE that a LUT with this output and its register would take: one group if they are packed.
void KORA_BLEGAL::add_bump3(const KORA_SLOTS& slots, int lut_slot, CDB_ATOM_OTERM* lut_out,
                            GROUPS& groups) const {
    int ff_slot = lut_slot + FIRST_FF;
    if (lut_out) m_design->get_ff_lab_slots(lut_out, lut_slot, &ff_slot, nullptr);
    int lut_margin = 0, ff_margin = 0;
    CDB_ATOM_NODE* lut = get_bump(slots, lut_slot, /*is_ff=*/false, lut_margin);
    CDB_ATOM_NODE* ff = get_bump(slots, ff_slot, /*is_ff=*/true, ff_margin);
    // Both must be free to leave and belong together. The register goes first in the group, as
    // as_record expects.
    if (lut && ff && get_packing_partner(ff) == lut) {
        groups.push_back(
            {int(groups.size()), std::min(ff_margin, lut_margin), {{ff, ff_slot}, {lut, lut_slot}}});
        return;
    }
    // Unrelated neighbours become separate groups. Each frees just a part of the half ALE, and the
    // packer decides whether that is enough.
    if (ff) groups.push_back({int(groups.size()), ff_margin, {{ff, ff_slot}}});
    if (lut) groups.push_back({int(groups.size()), lut_margin, {{lut, lut_slot}}});
}

bool KORA_BLEGAL::legal_after_bump(int lab, KORA_SLOTS slots, const KORA_ATOM_MARGIN& rec,
                                   const KORA_BUMP_GROUP& group, KORA_SLOTS* out_slots, bool* stop) {
    // Works on the parameter's own copy, so the question is put to the packer without an edit to
    // the netlist.
    for (const KORA_BUMP_PAIR& bumped : group.atoms) slots[bumped.slot] = nullptr;
    return m_packer.pack3(lab, slots, rec.atom, rec.partner, out_slots, stop);
}

// False only when the timing check fails, and then the moves and rolls are undone. If no LUT is to
// be rolled, the moves are made without a timing check, whatever `check` says, and it is left to
// the caller's trial to undo them.
bool KORA_BLEGAL::implement_slots(int lab, const KORA_SLOTS& slots, bool roll, bool check) {
    const KORA_SLOTS curr_slots = m_lab_mgr->get_lab_slots(lab);
    kora_require(curr_slots.size() == slots.size(), "curr_slots.size() == slots.size()");
    const std::vector<CDB_ATOM_NODE*> luts = roll ? get_roll_vec(curr_slots, slots) : KORA_SLOTS();
    if (luts.empty()) {
        move_into_slots(lab, curr_slots, slots);
        return true;
    }
    KORA_TRIAL trial;
    move_into_slots(lab, curr_slots, slots);
    // Rolling waits until all atoms are in their slots, since the pins of a LUT depend on the
    // neighbour it ends up with.
    for (CDB_ATOM_NODE* lut : luts) {
        // An extended LUT keeps its pins, but may have lost the direct path to its register like any other.
        if (!KORA_DESIGN::is_in_extended_mode(lut)) KORA_ROLLER::do_roll(lut);
    }
    if (check && !check_timing()) return false;
    trial.keep();
    return true;
}

void KORA_BLEGAL::move_without_slot(CDB_ATOM_NODE* atom, int lab) {
    // With -1 for both, the atom belongs to the LAB but has no slot, which makes it one of the new
    // atoms that get_slotless_atoms finds.
    KORA_AMU::Get()->move_to_lab(atom, lab, /*ale=*/-1, /*frag=*/-1);
}

// Occupants that are not wanted stay in the LAB without a slot.
void KORA_BLEGAL::move_into_slots(int lab, const KORA_SLOTS& current, const KORA_SLOTS& wanted) {
    // All leavers go before anyone enters, so that two atoms can trade slots: A in 0 and B in 3
    // both lose their slots first, and then B enters 0 and A enters 3. In one pass a slot could be
    // filled while still occupied.
    for (int slot = 0; slot < m_bles_per_lab; ++slot) {
        if (current[slot] && current[slot] != wanted[slot]) move_without_slot(current[slot], lab);
    }
    for (int slot = 0; slot < m_bles_per_lab; ++slot) {
        if (!wanted[slot] || wanted[slot] == current[slot]) continue;
        KORA_AMU::Get()->move_to_lab(wanted[slot], lab, slot / m_frag_per_ale, slot % m_frag_per_ale);
    }
}

// The LUTs that are new or get another neighbour in their ALE, with which they share input pins.
std::vector<CDB_ATOM_NODE*> KORA_BLEGAL::get_roll_vec(const KORA_SLOTS& current,
                                                      const KORA_SLOTS& wanted) const {
    std::vector<CDB_ATOM_NODE*> luts;
    for (int slot = 0; slot < m_bles_per_lab; slot += m_half_ale) {
        CDB_ATOM_NODE* lut = wanted[slot];
        if (!lut) continue;
        // A LUT not found gives the index past the end, m_bles_per_lab. That case must be tested
        // first below, as it has no old sibling slot to look up.
        const int old_slot = int(std::ranges::find(current, lut) - current.begin());
        const bool is_new = old_slot == m_bles_per_lab;
        // Compares neighbours and not slots: a LUT that moves to another ALE together with its
        // neighbour is not listed, but one that gains or loses a neighbour is, as null differs
        // from an atom.
        if (is_new ||
            current[m_packer.get_sibling_lut_slot(old_slot)] != wanted[m_packer.get_sibling_lut_slot(slot)])
            luts.push_back(lut);
    }
    return luts;
}
