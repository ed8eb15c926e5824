// Adding an atom, or a LUT with its register, to the free slots of a LAB.
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_trial.h"
#include "fitter/kora/legal/kora_lab_question.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// Does the driver have a load in the LAB besides the two atoms?
bool has_other_load_in(int lab, CDB_ATOM_OTERM* driver, const CDB_ATOM_NODE* ff, const CDB_ATOM_NODE* ref) {
    return std::ranges::any_of(driver->fanout(CDB_TRAVERSE::FLAT), [&](const CDB_ATOM_ITERM* load) {
        CDB_ATOM_NODE* atom = load->get_my_node();
        return atom != ff && atom != ref &&
               KORA_DESIGN::Get()->GetAtomClusterID(atom, nullptr, nullptr) == lab;
    });
}

}  // namespace

bool KORA_PACKER::pack3(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* a1, CDB_ATOM_NODE* a2,
                        KORA_SLOTS* out_slots, bool* too_many_lab_lines) {
    *too_many_lab_lines = false;
    if (m_pr_lab_check && has_pr_created_atom(slots)) return false;
    if (m_a2c_lab_check && has_a2c_port_map(slots)) return false;
    if (!check_feasible(slots, a1, a2)) return false;

    CDB_ATOM_NODE* lut = nullptr;
    CDB_ATOM_NODE* ff = nullptr;
    bool paired = false;
    if (!check_half_ale(a1, a2, &lut, &ff, paired)) return false;
    return add_one_atom(lab, slots, lut, ff, out_slots, paired, too_many_lab_lines) ||
           pack_one_atom(lab, slots, lut, ff, out_slots);
}

// Tells LUT and register apart; false when there is neither.
bool KORA_PACKER::check_half_ale(CDB_ATOM_NODE* atom1, CDB_ATOM_NODE* atom2, CDB_ATOM_NODE** lut,
                                 CDB_ATOM_NODE** ff, bool& paired) {
    kora_require(!atom2 || atom2->is_lcell_comb(), "atom2->is_lcell_comb()");
    paired = atom2 && flop_get_paired_lut(atom1) == atom2;
    *lut = atom1->is_lcell_comb() ? atom1 : atom2;
    *ff = atom1->is_ff() ? atom1 : nullptr;
    return *lut || *ff;
}

bool KORA_PACKER::add_one_atom(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                               KORA_SLOTS* out_slots, bool pair, bool* too_many_lab_lines) {
    init(nullptr, lab);
    m_slots = slots;
    const bool ok =
        pair ? pack_lut_ff_pair(lab, slots, lut, ff, /*try_loose=*/false) : add_loose(lab, lut, ff);
    *too_many_lab_lines = m_too_many_lab_lines;
    return finish(ok, out_slots);
}

bool KORA_PACKER::pack_lut_ff_pair(int lab, const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                                   bool try_loose) {
    kora_require(lut && ff && lut->is_lcell_comb() && ff->is_ff(),
                 "lut && ff && lut->is_lcell_comb() && ff->is_ff()");
    const auto add_half_ale = [&](bool ff_second, bool dedicated) {
        return add_one_lut_ff_core(slots, lut, ff, nullptr, lab, /*group=*/true, ff_second, dedicated);
    };
    return add_half_ale(/*ff_second=*/true, /*dedicated=*/true) ||
           add_half_ale(/*ff_second=*/false, /*dedicated=*/false) || (try_loose && add_loose(lab, lut, ff));
}

// Lets the checker choose any free slots; either atom may be null.
bool KORA_PACKER::add_loose(int lab, CDB_ATOM_NODE* atom1, CDB_ATOM_NODE* atom2) {
    return add_one_lut_ff_core(m_slots, atom1, atom2, nullptr, lab, /*group=*/false, /*ff_second=*/false,
                               /*dedicated=*/false);
}

// One question to the checker, whose choice goes into m_slots. A `group` is half an ALE, with the register
// at its first or second position; `dedicated` demands the direct path from the LUT.
bool KORA_PACKER::add_one_lut_ff_core(const KORA_SLOTS& slots, CDB_ATOM_NODE* lut, CDB_ATOM_NODE* ff,
                                      const std::vector<CDB_ATOM_NODE*>* others, int lab, bool group,
                                      bool ff_second, bool dedicated) {
    LBLK_TX_ON_ATOMS tx = kora_make_lab_question(slots);
    const auto add_if_given = [&](CDB_ATOM_NODE* atom) {
        if (atom) tx.add_loose(atom);
    };
    if (group) {
        tx.add_group(ff_second ? LBLK_HALF_ALE{lut, nullptr, ff} : LBLK_HALF_ALE{lut, ff, nullptr});
    } else {
        add_if_given(lut);
        add_if_given(ff);
    }
    if (others) std::ranges::for_each(*others, add_if_given);

    LBLK_OPTS opts = m_design->get_lblk_opts();
    opts.flag[LBLK_MAY_PLACE_FLAG] = true;
    LBLK_LAB checked;
    if (!checked.apply(tx, opts)) {
        if (kora_has_too_many_lab_lines(checked)) m_too_many_lab_lines = true;
        return false;
    }
    if (dedicated && m_design->numLutFFDedicatedConnections(checked, ff, lut) == 0) return false;
    if (lab == -1) return true;
    if (!m_lab_mgr->check_lab_lchip(lab, checked)) return false;

    const KORA_SLOTS& chosen = checked.get_atoms();
    for (int slot = 0; slot < int(chosen.size()); ++slot) {
        CDB_ATOM_NODE* atom = chosen[slot];
        if (!atom || !(others || atom == lut || atom == ff)) continue;
        if (others && slot < int(m_slots.size())) m_slots[slot] = nullptr;
        assign_slot(atom, slot, -1);
    }
    return true;
}

bool KORA_PACKER::pack_ff_with_driver(CDB_ATOM_OTERM* driver_out, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref) {
    CDB_ATOM_NODE* lut = driver_out->get_my_node();
    if (!lut || !lut->is_lcell_comb()) return false;
    int ale = -1, frag = -1;
    const int lab = m_lab_mgr->get_atom_lab(lut, &ale, &frag);
    if (lab == -1 || !m_lab_mgr->is_lab_modifiable(lab) || !is_lut_slot(frag)) return false;
    // Where the LUT's signal goes anyway, the register costs no wire more.
    const int ref_lab = m_lab_mgr->get_atom_lab(ref, nullptr, nullptr);
    if (ref_lab != lab && has_other_load_in(ref_lab, driver_out, ff, ref)) return false;
    // The register has constraints of its own, which need not be the LUT's.
    const std::optional<KORA_GRID_POINT> point = kora_get_placement(lut);
    if (!point || !kora_may_be_at(ff, *point)) return false;

    const int slot = find_ff_slot(lab, driver_out, ale * m_frag_per_ale + frag, ff);
    if (slot == -1) return false;

    KORA_TRIAL trial;
    KORA_AMU::Get()->add_atom_to_lab(ff, lab, slot / m_frag_per_ale, slot % m_frag_per_ale);
    KORA_AMU::Get()->set_location(ff, /*lab=*/-1, lut->get_x(), lut->get_y(), /*anno=*/false);
    // A LAB with new atoms is legalised later; any other must bear one more signal from outside as it is.
    std::vector<CDB_ATOM_NODE*> new_atoms;
    m_lab_mgr->get_lab_new_atoms(ref_lab, new_atoms);
    if (new_atoms.empty() && !m_design->check_legal(ref_lab, /*verbosity=*/0)) return false;
    trial.keep();
    return true;
}

// A slot that pairs with the LUT, else the lowest one of another half ALE; -1 when there is none.
int KORA_PACKER::find_ff_slot(int lab, CDB_ATOM_OTERM* driver_out, int lut_slot, CDB_ATOM_NODE* ff) {
    const KORA_SLOTS& slots = m_lab_mgr->get_lab_slots(lab);
    if (!check_feasible(slots, ff, nullptr)) return -1;

    int first = -1, second = -1;
    get_ff_slots(driver_out, lut_slot, &first, &second);
    std::vector<int> order = {first};
    if (second != first) order.push_back(second);
    for (int slot = 0; slot < m_bles_per_lab; ++slot) {
        if (!is_lut_slot(slot) && slot - slot % m_half_ale != lut_slot) order.push_back(slot);
    }

    init(nullptr, lab);
    m_slots = slots;
    const auto found = std::ranges::find_if(order, [&](int slot) { return try_slot(ff, slot, -1); });
    cleanup();
    return found == order.end() ? -1 : *found;
}
