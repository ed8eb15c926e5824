/*
 * Keeps the record of which atom sits in which LAB and slot, where the LABs are, and which marks
 * and data belong to an atom. Seats are stored twice, in a member table by atom id and in the
 * LABs' own lists, so every change of seat has to update both. LABs exist only after
 * create_lab_database; calls with a LAB number out of range do nothing or give an empty answer.
 * When an atom is deleted, a callback clears its seat first and then its other entries.
 */
#include "host/fitter/fitter_labmgr.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"
#include "host/fitter/lblk_cell.h"

namespace {

// A number for the grid point that a location rounds to.
long long get_grid_point(float x, float y) {
    // The x goes into the upper 32 bits: (2.6, 5.2) rounds to (3, 5) and gives 12884901893. A
    // negative y flips the upper half, but points still get different numbers.
    return (long long)(std::lround(x)) << 32 ^ std::lround(y);
}

// The atom id comes first, so an atom's inputs are neighbours in the ordered set and can be erased
// as one range.
std::tuple<unsigned, int, int> get_key(const CDB_ATOM_ITERM* iterm) {
    return {iterm->get_my_node()->get_id(), iterm->get_port_type(), iterm->get_port_index()};
}

}  // namespace

FITTER_LABMGR::FITTER_LABMGR(AMM_ATOM_MOD_UTILITY* amu) {
    // Without this the LABs would keep pointers to deleted atoms.
    amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
}

void FITTER_LABMGR::set_lab_modifiable(int lab, bool modifiable) {
    if (is_lab(lab)) m_labs[lab].is_modifiable = modifiable;
}

void FITTER_LABMGR::set_locked_atom(CDB_ATOM_NODE* atom, bool locked) {
    // The lock doesn't depend on a seat: it can be set for an atom in no LAB, and it outlasts
    // moves and a new LAB database.
    get_member(atom).is_locked = locked;
}

int FITTER_LABMGR::find_atom(const CDB_ATOM_NODE* atom, int* slot) const {
    const MEMBER member = find_member(atom);
    *slot = member.slot;
    return member.lab;
}

int FITTER_LABMGR::get_atom_lab(CDB_ATOM_NODE* atom, int* ale, int* frag) {
    const MEMBER member = find_member(atom);
    // Slot -1 needs its own case, since integer division would turn it into ALE 0.
    if (ale) *ale = member.slot < 0 ? -1 : member.slot / LBLK_FRAGS_PER_ALE;
    if (frag) *frag = member.slot < 0 ? -1 : member.slot % LBLK_FRAGS_PER_ALE;
    return member.lab;
}

void FITTER_LABMGR::add_atom_to_slot(CDB_ATOM_NODE* atom, int lab, int ale, int frag) {
    // Only -1 for both means membership without a slot; a mix of -1 and a valid number is ignored.
    const bool is_slotless = ale == -1 && frag == -1;
    const bool is_slot = ale >= 0 && ale < LBLK_ALES_PER_LAB && frag >= 0 && frag < LBLK_FRAGS_PER_ALE;
    if (!is_lab(lab) || !(is_slotless || is_slot)) return;

    // Comes after the checks, so a refused call leaves the atom where it was. It also empties the
    // atom's old slot, so adding it to the same slot again doesn't push it out of its own place.
    remove_atom_from_lab(atom);
    MEMBER& member = get_member(atom);
    member.lab = lab;
    if (is_slotless) {
        m_labs[lab].new_atoms.push_back(atom);
        return;
    }
    member.slot = short(ale * LBLK_FRAGS_PER_ALE + frag);
    CDB_ATOM_NODE*& place = m_labs[lab].slots[member.slot];
    // An atom that is pushed out of its slot stays a member of the LAB, as one without a slot.
    if (place) {
        get_member(place).slot = -1;
        m_labs[lab].new_atoms.push_back(place);
    }
    place = atom;
}

void FITTER_LABMGR::remove_atom_from_lab(CDB_ATOM_NODE* atom) {
    // Asked through find_member, so that an unknown atom doesn't get an entry just for being
    // removed.
    if (find_member(atom).lab == -1) return;
    MEMBER& member = get_member(atom);
    LAB& lab = m_labs[member.lab];
    if (member.slot >= 0) {
        lab.slots[member.slot] = nullptr;
    } else {
        std::erase(lab.new_atoms, atom);
    }
    member.lab = -1;
    member.slot = -1;
}

bool FITTER_LABMGR::is_locked_atom(CDB_ATOM_NODE* atom) {
    return find_member(atom).is_locked;
}

// The reference shows later changes of the slots, and create_lab_database ends its life. For an
// unknown LAB it is an empty list, which must not be indexed.
const std::vector<CDB_ATOM_NODE*>& FITTER_LABMGR::get_lab_slots(int lab) {
    static const std::vector<CDB_ATOM_NODE*> no_slots;
    return is_lab(lab) ? m_labs[lab].slots : no_slots;
}

void FITTER_LABMGR::get_lab_new_atoms(int lab, std::vector<CDB_ATOM_NODE*>& out) {
    if (!is_lab(lab)) return;
    const std::vector<CDB_ATOM_NODE*>& atoms = m_labs[lab].new_atoms;
    // Appends; what the caller already had in the list stays.
    out.insert(out.end(), atoms.begin(), atoms.end());
}

bool FITTER_LABMGR::is_lab_modifiable(int lab) {
    return is_lab(lab) && m_labs[lab].is_modifiable;
}

bool FITTER_LABMGR::get_lab_location(int lab, float* x, float* y, float*) {
    // Leaves x and y as they were on failure, so callers must give them values first or check the
    // result.
    if (!is_lab(lab) || !m_labs[lab].has_location) return false;
    *x = m_labs[lab].x;
    *y = m_labs[lab].y;
    return true;
}

void FITTER_LABMGR::set_lab_location(int lab, float x, float y, float) {
    if (!is_lab(lab)) return;
    LAB& moved = m_labs[lab];
    if (moved.has_location) {
        const auto old = m_lab_at.find(get_grid_point(moved.x, moved.y));
        // The old point is freed only if it is still this LAB's. If LAB 2 was put on the point of
        // LAB 1, moving LAB 1 away must not erase LAB 2.
        if (old != m_lab_at.end() && old->second == lab) m_lab_at.erase(old);
    }
    moved.x = x;
    moved.y = y;
    moved.has_location = true;
    m_lab_at[get_grid_point(x, y)] = lab;
}

int FITTER_LABMGR::fetch_lab_id_at_location(float x, float y, float) {
    const auto found = m_lab_at.find(get_grid_point(x, y));
    return found == m_lab_at.end() ? -1 : found->second;
}

// Changing slots doesn't call this, so callers must do so before they rely on get_ale, which gives
// null until the first update. Later updates assign to the same object, so pointers to it stay
// valid.
void FITTER_LABMGR::update_ale(int lab, int ale) {
    if (!is_lab(lab) || ale < 0 || ale >= LBLK_ALES_PER_LAB) return;
    std::unique_ptr<LBLK_ALE>& built = m_labs[lab].ales[ale];
    if (!built) built = std::make_unique<LBLK_ALE>();
    *built = LBLK_ALE(&m_labs[lab].slots[ale * LBLK_FRAGS_PER_ALE]);
}

LBLK_ALE* FITTER_LABMGR::get_ale(int lab, int ale) {
    return is_lab(lab) && ale >= 0 && ale < LBLK_ALES_PER_LAB ? m_labs[lab].ales[ale].get() : nullptr;
}

void FITTER_LABMGR::create_lab_database(int count) {
    // Old LAB numbers would otherwise point into the new LABs, whose slots are empty.
    m_members.for_each([](MEMBER& member) {
        member.lab = -1;
        member.slot = -1;
    });
    m_lab_at.clear();
    m_labs = std::vector<LAB>(std::max(count, 0));
}

bool FITTER_LABMGR::has_a2c_metadata(CDB_ATOM_ITERM* iterm) {
    return m_disabled_inputs.contains(get_key(iterm));
}

void FITTER_LABMGR::set_a2c_metadata(CDB_ATOM_ITERM* iterm) {
    m_disabled_inputs.insert(get_key(iterm));
}

void FITTER_LABMGR::delete_a2c_metadata(CDB_ATOM_ITERM* iterm) {
    m_disabled_inputs.erase(get_key(iterm));
}

bool FITTER_LABMGR::lut_is_slm(CDB_ATOM_NODE* lut) {
    return m_slm_data.contains(lut->get_id());
}

void FITTER_LABMGR::take_slm_data(CDB_ATOM_NODE* lut, std::vector<KSYM>* out) {
    // Taking removes the entry, so lut_is_slm is false until restore_slm_data. A null `out` just
    // discards the data.
    const auto taken = m_slm_data.extract(lut->get_id());
    if (out) *out = taken ? taken.mapped() : std::vector<KSYM>();
}

void FITTER_LABMGR::restore_slm_data(CDB_ATOM_NODE* lut, const std::vector<KSYM>& data) {
    m_slm_data[lut->get_id()] = data;
}

int FITTER_LABMGR::get_rotation_mode(CDB_ATOM_NODE* lut, bool& count_lut_sources) {
    const int lab = find_member(lut).lab;
    // A LUT in no LAB is not fixed; the test for -1 also keeps it from being used as an index.
    const bool is_fixed = lab != -1 && !m_labs[lab].is_modifiable;
    if (is_fixed || CUT_LCELL_UTIL::is_arithmetic(lut) || lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT))
        return -1;
    count_lut_sources = true;
    return 0;
}

void FITTER_LABMGR::delete_atom_callback(CDB_ATOM_NODE* atom) {
    // Must come before the member entry is erased, which tells where the atom sits.
    remove_atom_from_lab(atom);
    const unsigned id = atom->get_id();
    m_members.erase(id);
    m_slm_data.erase(id);
    // Erases all keys of the atom: for id 7, from the lowest possible key of 7 up to, but without,
    // the lowest of 8.
    m_disabled_inputs.erase(m_disabled_inputs.lower_bound({id, INT_MIN, INT_MIN}),
                            m_disabled_inputs.lower_bound({id + 1, INT_MIN, INT_MIN}));
}

FITTER_LABMGR::MEMBER FITTER_LABMGR::find_member(const CDB_ATOM_NODE* atom) const {
    const MEMBER* member = m_members.find(atom->get_id());
    return member ? *member : MEMBER();
}

FITTER_LABMGR::MEMBER& FITTER_LABMGR::get_member(const CDB_ATOM_NODE* atom) {
    return m_members.make(atom->get_id());
}
