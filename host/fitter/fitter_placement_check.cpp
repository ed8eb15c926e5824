/*
 * Compares a placement with what was noted at the start of a stage and describes the first broken
 * rule in words. The constructor takes the notes, so it must run before the stage changes
 * anything; find_fault then reads the live netlist and LAB manager. It goes from shared location
 * indexes through the single cells and whole LABs to the locked atoms, and once a fault is found
 * the later checks are skipped.
 */
#include "host/fitter/fitter_placement_check.h"

#include <cmath>
#include <unordered_map>

#include "host/common/cmp.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/fitter_cells.h"
#include "host/fitter/fitter_host.h"
#include "host/fitter/fitter_labmgr.h"

namespace {

constexpr unsigned NO_INDEX = 0xFFFFFFFF;

std::pair<int, int> round_point(float x, float y) {
    // Cells and LABs are rounded alike, so they can be compared exactly; halves go away from zero,
    // 2.5 to 3.
    return {int(std::lround(x)), int(std::lround(y))};
}

bool is_stray(const CDB_ATOM_NODE* cell) {
    const auto [x, y] = round_point(cell->get_x(), cell->get_y());
    // A cell without a point is never a stray.
    return fitter_has_point(cell) && !FITCC_ENV::s_env->get_design()->may_be_at(int(cell->get_id()), x, y);
}

std::string describe(const CDB_ATOM_NODE* atom, const char* fault) {
    return atom->get_string_hpath() + " " + fault;
}

}  // namespace

FITTER_PLACEMENT_CHECK::FITTER_PLACEMENT_CHECK()
    : m_netlist(FITCC_ENV::s_env->get_chip_db_entry()->get_atom_netlist()),
      m_labs(FITTER_HOST::get()->get_lab_mgr()) {
    for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!fitter_belongs_in_lab(atom)) continue;
        // A locked atom that has no seat yet is noted with -1 for both, and must then stay without
        // one.
        if (m_labs->is_locked_atom(atom)) m_locked_atoms[atom->get_id()] = get_seat(atom);
        if (takes_carry_from_other_lab(atom)) m_run_starts.insert(atom->get_id());
        // Strays are excused only if the stage began before the LABs were loaded. Later, any cell
        // outside its region is a fault.
        if (!m_labs->is_loaded() && is_stray(atom)) m_strays.insert(atom->get_id());
    }
    for (int lab = 0; lab < m_labs->num_labs(); ++lab) {
        if (!m_labs->is_lab_modifiable(lab)) m_frozen_labs[lab] = get_slot_ids(lab);
    }
}

std::string FITTER_PLACEMENT_CHECK::find_fault() const {
    std::string fault = find_shared_index();
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (fault.empty() && fitter_belongs_in_lab(atom)) fault = check_point(atom);
        // Seats mean nothing before the LABs are loaded, so until then only the point is checked.
        if (fault.empty() && fitter_belongs_in_lab(atom) && m_labs->is_loaded()) fault = check_seat(atom);
    }
    for (int lab = 0; fault.empty() && lab < m_labs->num_labs(); ++lab) fault = check_lab(lab);
    return fault.empty() ? find_moved_locked_atom() : fault;
}

std::string FITTER_PLACEMENT_CHECK::find_shared_index() const {
    std::unordered_map<unsigned, const CDB_ATOM_NODE*> owners;
    for (const CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (atom->get_location_index() == NO_INDEX) continue;
        // For an index already taken, emplace keeps the first owner and returns it, so the message
        // can name both atoms.
        const auto [owner, is_first] = owners.emplace(atom->get_location_index(), atom);
        if (!is_first)
            return describe(atom, "has the location index of ") + owner->second->get_string_hpath();
    }
    return "";
}

// Before there are LABs a cell may be without a point: the placer gives it one.
std::string FITTER_PLACEMENT_CHECK::check_point(const CDB_ATOM_NODE* cell) const {
    if (!fitter_has_point(cell)) return "";
    const auto [x, y] = round_point(cell->get_x(), cell->get_y());
    if (!FITCC_ENV::s_env->get_device()->is_on_grid(x, y)) return describe(cell, "is off the grid");
    if (is_stray(cell) && !m_strays.contains(cell->get_id())) return describe(cell, "is outside its region");
    return "";
}

std::string FITTER_PLACEMENT_CHECK::check_seat(const CDB_ATOM_NODE* cell) const {
    const auto [lab, slot] = get_seat(cell);
    if (lab == -1) return describe(cell, "is in no LAB");
    // The atom's own record and the LAB's slot list must agree. The test for -1 has to come first,
    // as the slot is used as an index.
    if (slot == -1 || m_labs->get_lab_slots(lab)[slot] != cell) return describe(cell, "has no slot");

    // If the LAB has no location these stay at -1, and a cell at a real grid point is reported.
    float lab_x = -1, lab_y = -1;
    m_labs->get_lab_location(lab, &lab_x, &lab_y, nullptr);
    const auto [x, y] = round_point(lab_x, lab_y);
    if (round_point(cell->get_x(), cell->get_y()) != std::pair(x, y))
        return describe(cell, "is not at the point of its LAB");
    const int type = FITCC_ENV::s_env->get_device()->get_physical_location_type(x, y, 0);
    if (cell->is_lutram() && type != DEV_LOCATION_LUTRAM_LAB)
        return describe(cell, "is in a LAB that can't hold LUTRAM");
    // A chain may enter another LAB only at cells where it did so at the start; any new break is a
    // fault.
    if (takes_carry_from_other_lab(cell) && !m_run_starts.contains(cell->get_id()))
        return describe(cell, "is torn from its carry chain");
    return "";
}

std::string FITTER_PLACEMENT_CHECK::check_lab(int lab) const {
    const auto name = [lab] { return "LAB " + std::to_string(lab); };
    const auto frozen = m_frozen_labs.find(lab);
    if (frozen != m_frozen_labs.end() && frozen->second != get_slot_ids(lab))
        return name() + " is frozen, but has changed";

    // Legality is judged anew from the slots alone, with default options, and not from ALEs that
    // the LAB manager has stored.
    LBLK_TX_ON_ATOMS question;
    const std::vector<CDB_ATOM_NODE*>& slots = m_labs->get_lab_slots(lab);
    for (int slot = 0; slot < LBLK_SLOTS_PER_LAB; ++slot) question.place(slot, slots[slot]);
    LBLK_LAB checked;
    if (checked.apply(question, LBLK_OPTS{})) return "";
    // Relies on a refused apply leaving at least one reason, as front() needs one.
    return name() + " is illegal: " + LBLK_ILLEGALITY_REASON_NAMES[checked.get_illegality_reasons().front()];
}

std::string FITTER_PLACEMENT_CHECK::find_moved_locked_atom() const {
    for (const auto& [id, seat] : m_locked_atoms) {
        // Looked up by id, because a pointer noted at the start could belong to an atom deleted
        // since.
        const CDB_ATOM_NODE* atom = m_netlist->find_atom(id);
        if (!atom) return "atom " + std::to_string(id) + " is locked, but is gone";
        if (get_seat(atom) != seat) return describe(atom, "is locked, but has moved");
    }
    return "";
}

FITTER_PLACEMENT_CHECK::SEAT FITTER_PLACEMENT_CHECK::get_seat(const CDB_ATOM_NODE* atom) const {
    int slot = -1;
    const int lab = m_labs->find_atom(atom, &slot);
    return {lab, slot};
}

bool FITTER_PLACEMENT_CHECK::takes_carry_from_other_lab(const CDB_ATOM_NODE* cell) const {
    const CDB_ATOM_ITERM* carry = cell->is_lcell_comb() ? cell->get_input_term_by_type(DB_CIN) : nullptr;
    const CDB_ATOM_OTERM* source = carry ? carry->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    // Only the LABs are compared, so a chain may shift within one. Two cells in no LAB both have
    // -1 and count as together.
    return source && get_seat(source->get_my_node()).first != get_seat(cell).first;
}

std::vector<unsigned> FITTER_PLACEMENT_CHECK::get_slot_ids(int lab) const {
    std::vector<unsigned> ids;
    // Empty slots keep their position in the list, so a cell that merely changes slots in a frozen
    // LAB shows up: 12, 0, 15 differs from 0, 12, 15.
    for (const CDB_ATOM_NODE* atom : m_labs->get_lab_slots(lab)) ids.push_back(atom ? atom->get_id() : 0);
    return ids;
}
