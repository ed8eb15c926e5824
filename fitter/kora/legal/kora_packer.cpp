// The packer's frame: settings, the slot model, single slots, and what forbids to touch a LAB.
#include "fitter/kora/h/kora_packer.h"

#include <fstream>
#include <iostream>
#include <nlohmann/json.hpp>
#include <span>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/legal/kora_lab_question.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// The settings are read once, during static initialisation, and the constructor copies them into
// members. A setting changed later has no effect on packers built after that.
const int s_use_repack = cfg_get_int_value("kora_packer_use_repack", 1);
const int s_allow_carry_repack = cfg_get_int_value("kora_packer_allow_carry_repack", 0);
const int s_allow_slm_repack = cfg_get_int_value("kora_packer_allow_slm_repack", 0);
const int s_check_feasible = cfg_get_int_value("kora_packer_check_feasible", 1);
const int s_a2c_lab_check = cfg_get_int_value("kora_packer_a2c_lab_check", 1);
const int s_pr_lab_check = cfg_get_int_value("kora_packer_pr_lab_check", 0);

constexpr int WHOLE_LAB = 1;         // for the last two; any other value means an ALE
constexpr int FEASIBILITY_MODE = 4;  // of the checker

// Does the test hold for an atom in every `step`-th slot?
template <typename TEST>
bool any_atom(std::span<CDB_ATOM_NODE* const> slots, int step, TEST test) {
    // The step selects the kind of slot: 1 visits every slot, half an ALE visits both LUT
    // positions, and a whole ALE visits only the first LUT of each. Free slots are skipped, so the
    // test never gets a null.
    for (size_t slot = 0; slot < slots.size(); slot += step) {
        if (slots[slot] && test(slots[slot])) return true;
    }
    return false;
}

const char* get_kind_label(const CDB_ATOM_NODE* atom) {
    if (atom->is_lcell_comb()) return "(LUT)";
    return atom->is_ff() ? "(FF) " : "(?)  ";
}

}  // namespace

// Members are initialised in the order of their declaration, so m_design must be declared before
// those that read from it, and m_frag_per_ale before m_half_ale. A placement fixup turns the
// repack off whatever the setting says.
KORA_PACKER::KORA_PACKER()
    : m_design(KORA_DESIGN::Get()),
      m_tdb_api(m_design->m_tdb_api),
      m_lab_mgr(m_design->m_lab_mgr),
      m_allow_carry_repack(s_allow_carry_repack),
      m_allow_slm_repack(s_allow_slm_repack),
      m_check_feasible(s_check_feasible),
      m_a2c_lab_check(s_a2c_lab_check == WHOLE_LAB),
      m_pr_lab_check(s_pr_lab_check == WHOLE_LAB),
      m_use_repack(m_design->m_is_place_fixup ? 0 : s_use_repack),
      m_lut_max_data_ports(m_design->get_lut_max_data_ports()),
      m_bles_per_lab(m_lab_mgr->num_bles_per_lab()),
      m_ales_per_lab(m_lab_mgr->num_ales_per_lab()),
      m_frag_per_ale(m_lab_mgr->num_frags_per_ale()),
      m_half_ale(m_frag_per_ale / 2) {
    // The slot arithmetic rests on these sizes: 10 ALEs of 6 slots make 60, and half an ALE is 3
    // slots with its LUT in the first.
    kora_require(m_bles_per_lab == LBLK_SLOTS_PER_LAB, "m_bles_per_lab == 60");
    kora_require(m_ales_per_lab == LBLK_ALES_PER_LAB, "m_ales_per_lab == 10");
    kora_require(m_frag_per_ale == LBLK_FRAGS_PER_ALE, "m_frag_per_ale == 6");
}

// Starts a request on an idle packer. The checks hold only after cleanup(), so each init() needs
// its finish() or cleanup() on every path before the next one. Without atoms all slots start free,
// and callers may then overwrite m_slots with a LAB's present contents.
void KORA_PACKER::init(const KORA_SLOTS* atoms, int lab) {
    kora_require(m_slot == 0, "m_slot == 0");
    kora_require(m_lab_id == -1, "m_lab_id == -1");
    kora_require(!m_fail, "m_fail == false");
    kora_require(!m_too_many_lab_lines, "m_too_many_lab_lines == false");
    kora_require(m_slots.empty(), "m_slots.empty()");
    kora_require(m_remaining.empty(), "m_remaining.empty()");
    m_slots.assign(m_bles_per_lab, nullptr);
    m_lab_id = lab;
    if (!atoms) return;

    const bool keeps_ales = m_allow_carry_repack || m_allow_slm_repack;
    kora_require(!keeps_ales || int(atoms->size()) == m_bles_per_lab, "(int)atoms->size() == m_bles_per_lab");
    // Preserved ALEs close up towards slot 0. If ALE 0 is not preserved but ALE 1 is, the atoms of
    // slots 6 to 11 go to 0 to 5. m_slot also advances over empty slots, which keeps the layout
    // inside the ALE; other atoms wait in m_remaining.
    for (int slot = 0; slot < int(atoms->size()); ++slot) {
        CDB_ATOM_NODE* atom = (*atoms)[slot];
        if (keeps_ales && preserve_alm(*atoms, slot - slot % m_frag_per_ale)) {
            if (atom) assign_slot(atom, m_slot, -1);
            ++m_slot;
        } else if (atom) {
            m_remaining.push_back(atom);
        }
    }
}

// For first_slot 12 the carry test looks at the LUT slots 12 and 15, while the SLM test looks at
// 12 alone.
bool KORA_PACKER::preserve_alm(const KORA_SLOTS& atoms, int first_slot) const {
    if (m_allow_slm_repack && atoms[first_slot] && m_design->lut_is_slm(atoms[first_slot])) return true;
    return m_allow_carry_repack && has_carry({atoms[first_slot], atoms[first_slot + m_half_ale]});
}

// Restores exactly what init() demands. It also clears m_too_many_lab_lines, so a caller who wants
// that flag has to read it before finish(), as add_one_atom does.
void KORA_PACKER::cleanup() {
    m_too_many_lab_lines = false;
    m_fail = false;
    m_lab_id = -1;
    m_slot = 0;
    m_slots.clear();
    m_remaining.clear();
}

// Ends a request, and hands out its slots when it succeeded.
bool KORA_PACKER::finish(bool ok, KORA_SLOTS* out_slots) {
    // The copy must come before cleanup(), which empties m_slots. On failure out_slots stays as it
    // was.
    if (ok && out_slots) *out_slots = m_slots;
    cleanup();
    return ok;
}

// Judges m_slots as they stand. An expected_count of 0 skips the count; otherwise 52 free slots
// out of 60 mean 8 atoms, and any other expectation is refused before the checker is asked.
bool KORA_PACKER::check_legal(int expected_count) {
    // After an overflow an atom is missing from m_slots, so a verdict on them would not cover the
    // whole request.
    if (m_fail) {
        if (m_debug) kora_msg_debug("Legal Group: 0 : Overcapacity");
        return false;
    }
    if (expected_count > 0 && expected_count != m_bles_per_lab - std::ranges::count(m_slots, nullptr)) {
        if (m_debug) kora_msg_debug("Legal Group: 0 : COUNT MISMATCH");
        return false;
    }
    LBLK_TX_ON_ATOMS tx = kora_make_lab_question(m_slots);
    LBLK_LAB lab;
    const bool is_legal = m_design->apply_tx_to_lab(lab, tx, m_lab_id);
    // Setting m_fail makes this verdict final: further calls, such as those for the next slots in
    // find_ff_slot, return false without asking the checker until cleanup().
    if (!is_legal && kora_has_too_many_lab_lines(lab)) m_too_many_lab_lines = m_fail = true;
    if (m_debug) show_verdict(lab, is_legal);
    return is_legal;
}

// Each illegal verdict overwrites lab.json in the working directory, so only the last one can be
// read there.
void KORA_PACKER::show_verdict(const LBLK_LAB& lab, bool is_legal) const {
    kora_msg_debug("Legal Group: %d", is_legal);
    if (is_legal) return;
    std::cout << lab;
    // Names may hold bytes that are no UTF-8.
    std::ofstream("lab.json")
        << lab.toJson(m_design->m_atom_netlist).dump(4, ' ', false, nlohmann::json::error_handler_t::replace);
}

// Asks whether the atoms could fit at all, with the present ones fixed at their slots and a1 and
// a2 free to go anywhere. Either may be null. Nothing is assigned, and with the setting off the
// answer is true.
bool KORA_PACKER::check_feasible(const KORA_SLOTS& slots, CDB_ATOM_NODE* a1, CDB_ATOM_NODE* a2) const {
    if (!m_check_feasible) return true;
    LBLK_TX_ON_ATOMS tx = kora_make_lab_question(slots);
    if (a1) tx.add_loose(a1);
    if (a2) tx.add_loose(a2);
    LBLK_OPTS opts = m_design->get_lblk_opts();
    opts.mode = FEASIBILITY_MODE;
    LBLK_ILLEGALITY_REASON reason = LBLK_NOT_ILLEGAL;
    return LBLK_LAB().check_only(tx, opts, reason);
}

bool KORA_PACKER::try_slot(CDB_ATOM_NODE* atom, int slot, int remaining_index) {
    if (m_slots[slot] || ale_has_pr_lut(slot) || ale_has_a2c_port_map(slot)) return false;
    m_slots[slot] = atom;
    const bool is_legal = check_legal(/*expected_count=*/0);
    // The atom is taken out again even when legal, because assign_slot requires a free slot and
    // does the bookkeeping. After a refusal m_slots is as before.
    m_slots[slot] = nullptr;
    if (is_legal) assign_slot(atom, slot, remaining_index);
    return is_legal;
}

// An overflow is not returned to the caller but kept in m_fail, which check_legal turns into a
// refusal. A remaining_index of -1 means that the atom does not come from m_remaining.
void KORA_PACKER::assign_slot(CDB_ATOM_NODE* atom, int slot, int remaining_index) {
    if (slot >= int(m_slots.size())) {
        if (m_debug) kora_msg_debug("ATOM %-8d   slot: %-3d <- OVERCAPACITY", atom->get_id(), slot);
        m_fail = true;
        return;
    }
    kora_require(!m_slots[slot], "m_slots[slot] == 0");
    // The entry is nulled, not erased, so the indices of the other remaining atoms stay valid.
    if (remaining_index != -1 && !m_remaining.empty()) m_remaining[remaining_index] = nullptr;
    m_slots[slot] = atom;
    if (m_debug) kora_msg_debug("ATOM %s %-8d   slot: %-3d", get_kind_label(atom), atom->get_id(), slot);
}

int KORA_PACKER::get_sibling_lut_slot(int slot) const {
    kora_require(is_lut_slot(slot), "sibling_slot != -1");
    // With 6 slots per ALE, 12 gives 15 and 15 gives 12.
    return slot % m_frag_per_ale == 0 ? slot + m_half_ale : slot - m_half_ale;
}

void KORA_PACKER::get_ff_slots(CDB_ATOM_OTERM* lut_out, int lut_slot, int* s1, int* s2) const {
    m_design->get_ff_lab_slots(lut_out, lut_slot, s1, s2);
}

// The LUT that works for this register alone.
CDB_ATOM_NODE* KORA_PACKER::flop_get_paired_lut(CDB_ATOM_NODE* ff) {
    kora_require(ff->is_ff(), "ff->is_ff()");
    const CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
    const CDB_ATOM_OTERM* source = data ? data->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    // With a second load, moving the LUT to suit this register would affect that load too, so such
    // a LUT doesn't count as paired.
    if (!source || source->has_fanout_greater_than(1, CDB_TRAVERSE::FLAT)) return nullptr;
    return source->get_my_node()->is_lcell_comb() ? source->get_my_node() : nullptr;
}

bool KORA_PACKER::has_carry(const KORA_SLOTS& atoms) const {
    return any_atom(atoms, 1, [&](CDB_ATOM_NODE* atom) { return m_design->is_lcell_part_of_a_chain(atom); });
}

// Only the first LUT slot of each ALE is asked, in line with preserve_alm.
bool KORA_PACKER::has_slm(const KORA_SLOTS& atoms) const {
    kora_require(int(atoms.size()) == m_bles_per_lab, "(int)atoms.size() == m_bles_per_lab");
    return any_atom(atoms, m_frag_per_ale, [&](CDB_ATOM_NODE* lut) { return m_design->lut_is_slm(lut); });
}

bool KORA_PACKER::has_unmoveable_atom(const KORA_SLOTS& atoms) const {
    return any_atom(atoms, 1, [&](CDB_ATOM_NODE* atom) { return !m_design->ok_move(atom); });
}

// Looks at LUT slots only. It takes a whole LAB or the single ALE from get_ale_of, since both
// begin at an ALE boundary.
bool KORA_PACKER::has_pr_created_atom(const KORA_SLOTS& atoms) const {
    return any_atom(atoms, m_half_ale, [&](CDB_ATOM_NODE* lut) { return m_design->is_pr_created_atom(lut); });
}

bool KORA_PACKER::has_a2c_port_map(const KORA_SLOTS& atoms) const {
    return any_atom(atoms, 1, KORA_DESIGN::has_a2c_port_map);
}

bool KORA_PACKER::has_clock_path(const KORA_SLOTS& atoms) const {
    return any_atom(atoms, 1, [&](CDB_ATOM_NODE* atom) { return m_tdb_api->any_oterm_is_clock(atom); });
}

// Slot 14 gives a copy of slots 12 to 17, indexed from 0.
KORA_SLOTS KORA_PACKER::get_ale_of(int slot) const {
    const auto first = m_slots.begin() + (slot - slot % m_frag_per_ale);
    return KORA_SLOTS(first, first + m_frag_per_ale);
}

// In whole-LAB mode this is false without a look at the ALE; pack3 then tests all the slots
// instead.
bool KORA_PACKER::ale_has_pr_lut(int slot) const {
    return !m_pr_lab_check && has_pr_created_atom(get_ale_of(slot));
}

bool KORA_PACKER::ale_has_a2c_port_map(int slot) const {
    return !m_a2c_lab_check && has_a2c_port_map(get_ale_of(slot));
}
