// Where atoms and LABs are, and what a LAB accepts.
#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"
#include "host/fitter/snapbuild_op.h"
#include "host/fitter/vpr_facade.h"

namespace {

// The fragments of an ALE: each half has a LUT position, and then two register positions.
enum { FIRST_LUT = 0, SECOND_LUT = 3, SECOND_HALF_FF = 4 };
constexpr int MAX_INPUTS_OF_HALF = 5;  // a LUT with more fills its ALE

// A position in the LABs. Each part stays -1 until it is known, and is_known must hold before the
// parts are used as indexes.
struct SLOT {
    int lab = -1, ale = -1, frag = -1;
    bool is_known() const { return lab != -1 && ale != -1 && frag != -1; }
};

SLOT slot_of(KORA_LABMGR_INTERFACE* lab_mgr, CDB_ATOM_NODE* atom) {
    SLOT slot;
    slot.lab = lab_mgr->get_atom_lab(atom, &slot.ale, &slot.frag);
    return slot;
}

// The slots of a LAB lie in one flat list, ALE after ALE. With 6 fragments per ALE, fragment 3 of
// ALE 2 is slot 2 * 6 + 3 = 15. The slot must be known; the result is null if that position is
// empty.
CDB_ATOM_NODE* atom_in_same_ale(KORA_LABMGR_INTERFACE* lab_mgr, const SLOT& slot, int frag) {
    return lab_mgr->get_lab_slots(slot.lab)[slot.ale * lab_mgr->num_frags_per_ale() + frag];
}

// The top bit of the id is masked off before indexing, so 0x80000005 and 5 lead to the same block.
// Callers must rule out NO_GID first, as it names no block.
const DYGR_PLACE_BLOCK& place_block(const DYGR_PLACE_INFO* place_info, unsigned gid) {
    return place_info->get_blocks()[gid & 0x7FFFFFFF];
}

// The terminal's own periphery location comes first, then its atom's point, then that of its slot.
bool get_terminal_location(const DYGR_PLACE_INFO* place_info, bool has_periphery_location, float periphery_x,
                           float periphery_y, const CDB_ATOM_NODE* atom, int* x, int* y) {
    if (has_periphery_location) {
        *x = int(periphery_x);
        *y = int(periphery_y);
        return true;
    }
    // From here on the atom is needed, so a terminal without one has no location unless the
    // periphery gave it.
    if (!atom) return false;
    if (atom->get_eplace_location(x, y)) return true;
    if (atom->get_location_index() == KORA_DESIGN::NO_GID) return false;
    const DYGR_PLACE_BLOCK& block = place_block(place_info, atom->get_location_index());
    // A negative coordinate means that the block has no usable place, which is reported as no
    // location.
    if (block.x < 0 || block.y < 0) return false;
    *x = block.x;
    *y = block.y;
    return true;
}

// Does nothing for an atom without a block id, and nothing for a block that is no candidate, so it
// can be called on any atom that may have changed.
void veto_if_candidate(const CDB_ATOM_NODE* atom) {
    const unsigned gid = atom->get_location_index();
    if (gid != KORA_DESIGN::NO_GID && SNAPBUILD_OP::is_candidate_for_routing_preservation(gid)) {
        SNAPBUILD_OP::set_veto_routing_preservation(gid);
    }
}

}  // namespace

int KORA_DESIGN::GetAtomClusterID(CDB_ATOM_NODE* atom, int* ale, int* frag) const {
    return m_lab_mgr->get_atom_lab(atom, ale, frag);
}

// Differs from GetAtomClusterID in giving -1 also for a LAB that the manager calls not real. The
// ALE and fragment are still passed on from the manager in that case, so go by the return value.
int KORA_DESIGN::get_real_lab_id(CDB_ATOM_NODE* atom, int* ale, int* frag) const {
    const int lab = m_lab_mgr->get_atom_lab(atom, ale, frag);
    return lab != -1 && m_lab_mgr->is_not_real_lab(lab) ? -1 : lab;
}

// The partner is what sits at the other LUT position of the same ALE: fragment 0 pairs with 3.
// Null means that the atom is no LUT, has no known LUT position, or has an empty position
// opposite.
CDB_ATOM_NODE* KORA_DESIGN::get_partner_lut(CDB_ATOM_NODE* atom) const {
    if (!atom->is_lcell_comb()) return nullptr;
    const SLOT slot = slot_of(m_lab_mgr, atom);
    if (!slot.is_known() || (slot.frag != FIRST_LUT && slot.frag != SECOND_LUT)) return nullptr;
    return atom_in_same_ale(m_lab_mgr, slot, slot.frag == FIRST_LUT ? SECOND_LUT : FIRST_LUT);
}

CDB_ATOM_NODE* KORA_DESIGN::get_partner_ff(CDB_ATOM_NODE* atom) const {
    if (!atom->is_ff()) return nullptr;
    const SLOT slot = slot_of(m_lab_mgr, atom);
    if (!slot.is_known()) return nullptr;
    // Registers pair within their half: 1 with 2, and 4 with 5. Fragments 0 and 3 are LUT
    // positions and have no partner here. The table covers fragments 0 to 5 and must grow if an
    // ALE gets more.
    static const int partner_frags[] = {-1, 2, 1, -1, 5, 4};  // by fragment
    const int frag = partner_frags[slot.frag];
    return frag == -1 ? nullptr : atom_in_same_ale(m_lab_mgr, slot, frag);
}

CDB_ATOM_NODE* KORA_DESIGN::get_other_lut(CDB_ATOM_NODE* atom) const {
    const SLOT slot = slot_of(m_lab_mgr, atom);
    if (!slot.is_known()) return nullptr;
    const int frags = m_lab_mgr->num_frags_per_ale();
    const int half = frags / 2;
    // Rounds down to the start of the atom's own half, then steps to the other half, wrapping at
    // the end of the ALE. With 6 fragments, fragment 4 gives (4 - 1 + 3) % 6 = 0 and fragment 1
    // gives 3. So this works from a register too, not just from a LUT.
    return atom_in_same_ale(m_lab_mgr, slot, (slot.frag - slot.frag % half + half) % frags);
}

// Gives the register fragments that a LUT output can feed. Outside the zandor group these are both
// registers of the LUT's half, so LUT 3 gives 4 and 5. ff2 may be null if the caller wants one
// answer.
void KORA_DESIGN::get_ff_ale_frags(CDB_ATOM_OTERM* lut_out, int lut_frag, int* ff1, int* ff2) const {
    kora_require(lut_frag == FIRST_LUT || lut_frag == SECOND_LUT, "(lut_frag == 0) || (lut_frag == 3)");
    if (!dev_is_zandor_group(get_internal_family_enum())) {
        *ff1 = lut_frag + 1;
        if (ff2) *ff2 = lut_frag + 2;
        return;
    }
    // The register now depends on the cell. More than five connected data inputs lead to fragment
    // 4 whatever the LUT position. Otherwise the sum output takes the first register of the half
    // and another output the second: at LUT 3, that is 4 or 5.
    CDB_ATOM_NODE* lut = lut_out->get_my_node();
    kora_require(lut->is_lcell_comb(), "lut->is_lcell_comb()");
    // Here each output of a cell has a dedicated wire to just one register.
    if (num_connected_data_ports(lut) > MAX_INPUTS_OF_HALF) {
        *ff1 = SECOND_HALF_FF;
    } else {
        *ff1 = lut_frag + (lut_out->is_used_as(DB_SUM_OUT) ? 1 : 2);
    }
    // There is a single choice in this family, so both results name the same register.
    if (ff2) *ff2 = *ff1;
}

// Same answer as get_ff_ale_frags, but in slots of the LAB. With 6 fragments per ALE, LUT slot 15
// is fragment 3 of the ALE that starts at slot 12; fragments 4 and 5 then become slots 16 and 17.
void KORA_DESIGN::get_ff_lab_slots(CDB_ATOM_OTERM* lut_out, int lut_slot, int* slot1, int* slot2) const {
    const int frag_per_ale = m_lab_mgr->num_frags_per_ale();
    kora_require(lut_slot >= 0 && lut_slot < m_lab_mgr->num_bles_per_lab(),
                 "(lut_slot >= 0) && (lut_slot < (int)m_lab_mgr->num_bles_per_lab())");
    // The slot must start a half of an ALE. With 6 fragments that leaves remainders 0 and 3, the
    // two LUT positions that get_ff_ale_frags accepts.
    kora_require(lut_slot % (frag_per_ale / 2) == 0, "(lut_slot % (frag_per_ale / 2)) == 0");
    int frag1 = -1, frag2 = -1;
    get_ff_ale_frags(lut_out, lut_slot % frag_per_ale, &frag1, &frag2);
    const int ale_slot = lut_slot - lut_slot % frag_per_ale;
    *slot1 = ale_slot + frag1;
    if (slot2) *slot2 = ale_slot + frag2;
}

int KORA_DESIGN::num_connected_data_ports(CDB_ATOM_NODE* atom) const {
    int count = 0;
    for (int i = 0; i < m_lut_max_data_ports; ++i) {
        // Relies on the data port types following DB_DATAA without a gap, for m_lut_max_data_ports
        // values.
        const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
        if (iterm && iterm->is_connected()) ++count;
    }
    return count;
}

bool KORA_DESIGN::has_connected_data_port(CDB_ATOM_NODE* atom) const {
    return num_connected_data_ports(atom) > 0;
}

// Despite its return type the result is 0 or 1, since a register has one data input. The cheap
// comparison of its source with the LUT comes before the search through the ALEs. A null register
// or LUT gives 0.
int KORA_DESIGN::numLutFFDedicatedConnections(const LBLK_LAB& lab, CDB_ATOM_NODE* flop,
                                              CDB_ATOM_NODE* lut) const {
    if (!flop || !lut) return 0;
    kora_require(flop->is_ff() && lut->is_lcell_comb(), "flop->is_ff() && lut->is_lcell_comb()");
    // Only a register's data input can be one; most questions end at its source.
    const CDB_ATOM_ITERM* data = flop->get_input_term_by_type(DB_DATAIN);
    const CDB_ATOM_OTERM* source = data ? data->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    if (!source || source->get_my_node() != lut) return 0;
    return std::any_of(lab.begin_ales(), lab.end_ales(),
                       [data](const LBLK_ALE& ale) { return ale.is_dedicated(data); });
}

bool KORA_DESIGN::has_lutram(int lab) const {
    for (const CDB_ATOM_NODE* atom : m_lab_mgr->get_lab_slots(lab)) {
        if (atom && atom->is_lutram()) return true;
    }
    return false;
}

// Rounds to the nearest grid point by adding a half before cutting off: 6.4 gives 6 and 6.5 gives
// 7. If the LAB has no location, x and y are left as they were.
bool KORA_DESIGN::get_lab_location(int lab, int* x, int* y) const {
    float lab_x = 0, lab_y = 0;
    if (!m_lab_mgr->get_lab_location(lab, &lab_x, &lab_y, nullptr)) return false;
    *x = int(lab_x + 0.5);
    *y = int(lab_y + 0.5);
    return true;
}

bool KORA_DESIGN::get_iterm_location(CDB_ATOM_ITERM* iterm, int* x, int* y) const {
    float px = 0, py = 0;
    // px and py count just when this is true; otherwise get_terminal_location falls back to the
    // atom, then to its block.
    const bool at_periphery = GetPeripheryItermLocation(iterm, &px, &py);
    return get_terminal_location(m_place_info, at_periphery, px, py, iterm->get_my_node(), x, y);
}

bool KORA_DESIGN::get_oterm_location(CDB_ATOM_OTERM* oterm, int* x, int* y) const {
    float px = 0, py = 0;
    const bool at_periphery = GetPeripheryOtermLocation(oterm, &px, &py);
    return get_terminal_location(m_place_info, at_periphery, px, py, oterm->get_my_node(), x, y);
}

bool KORA_DESIGN::GetPeripheryItermLocation(CDB_ATOM_ITERM* iterm, float* x, float* y) const {
    // With external ports switched off the facade is not asked, and the terminal is located
    // through its atom.
    return m_use_external_ports && m_vpr_facade->get_periphery_iterm_location(iterm, x, y);
}

bool KORA_DESIGN::GetPeripheryOtermLocation(CDB_ATOM_OTERM* oterm, float* x, float* y) const {
    return m_use_external_ports && m_vpr_facade->get_periphery_oterm_location(oterm, x, y);
}

void KORA_DESIGN::MapGidToLocation(unsigned gid, int* x, int* y) const {
    *x = *y = -1;
    // The outputs were already set to -1, so an atom without a block yields (-1, -1) instead of a
    // lookup with an id that is no index.
    if (gid == NO_GID) return;
    const DYGR_PLACE_BLOCK& block = place_block(m_place_info, gid);
    *x = block.x;
    *y = block.y;
}

void KORA_DESIGN::get_nx_and_ny(int* nx, int* ny) const {
    *nx = m_fitcc_env->get_device()->get_nx();
    *ny = m_fitcc_env->get_device()->get_ny();
}

// Stores the point and renews the delays on the atom's edges. An unchanged point ends the call
// early, which saves the annotation; force overrides that. Under KORA_PRE_APL_BLE the point is not
// stored at all, but the delays are still annotated.
void KORA_DESIGN::set_atom_location(CDB_ATOM_NODE* atom, int x, int y, bool force) {
    if (m_strategy != KORA_PRE_APL_BLE) {
        int old_x = 0, old_y = 0;
        if (!force && atom->get_eplace_location(&old_x, &old_y) && old_x == x && old_y == y) return;
        atom->set_placement(float(x), float(y));
    }
    // Must stay after set_placement, so that the new point is in place when the delays are
    // annotated.
    m_tdb_api->annotate_edge_delays(atom);
}

// Gives the box an atom is confined to. A locked constraint wins over a region. False means no
// fixed box, and then all four bounds are -1.
bool KORA_DESIGN::get_atom_location_constraint(CDB_ATOM_NODE* atom, int* x_min, int* y_min, int* x_max,
                                               int* y_max) const {
    *x_min = *y_min = *x_max = *y_max = -1;
    const FMAIN_LOCATION_CONSTRAINT& constraint =
        m_fitcc_design->get_atom_location_constraint(atom->get_id());
    FMAIN_LOCKED_CONSTRAINT box;
    if (constraint.get_locked_constraint(FMAIN_IN_FORCE, &box)) {
        *x_min = box.get_xmin();
        *y_min = box.get_ymin();
        *x_max = box.get_xmax();
        *y_max = box.get_ymax();
        return true;
    }
    FMAIN_FLOATING_CONSTRAINT lock;
    if (!constraint.get_floating_constraint(FMAIN_IN_FORCE, &lock)) return false;
    const FMAIN_SNIPA_REGION_LIST* regions = m_fitcc_env->get_snipa_region_list();
    // A region that is itself still floating has no settled corners, so it cannot bound the atom
    // yet.
    if (regions->is_floating(lock.get_pavrel_id())) return false;
    const FMAIN_SNIPA_REGION* region = regions->get_xr(lock.get_pavrel_id());
    *x_min = region->get_origin_x();
    *y_min = region->get_origin_y();
    *x_max = region->get_origin_second_corner_x();
    *y_max = region->get_origin_second_corner_y();
    return true;
}

int KORA_DESIGN::get_pavrel_id(CDB_ATOM_NODE* atom) const {
    FMAIN_FLOATING_CONSTRAINT lock;
    const FMAIN_LOCATION_CONSTRAINT& constraint =
        m_fitcc_design->get_atom_location_constraint(atom->get_id());
    // Asks for the constraint of kind FMAIN_REGION_LOCK, whereas get_atom_location_constraint asks
    // for the one in force, so the two may differ for one atom.
    return constraint.get_floating_constraint(FMAIN_REGION_LOCK, &lock) ? lock.get_pavrel_id() : -1;
}

// A location of the LUTRAM kind is open to a logic cell unless a LUTRAM atom sits there. Elsewhere
// it is enough that the location is a LAB. The point must lie on the device, as it indexes the
// grid directly.
bool KORA_DESIGN::can_lcell_go_to_location(int x, int y) {
    const FITCC_DEVICE* device = m_fitcc_env->get_device();
    // Just the low 16 bits of the value are compared as the type of the location.
    if ((device->get_physical_location_type(x, y, 0) & 0xFFFF) != DEV_LOCATION_LUTRAM_LAB)
        return device->is_lab(x, y);
    init_marel_lutram_locations();
    return !m_lutram_grid[x][y];
}

LBLK_OPTS KORA_DESIGN::get_lblk_opts() const {
    constexpr int FULL_CHECK = 2;
    LBLK_OPTS opts{
        FULL_CHECK,
        {true,  false, true,  true,  true,  false, true,  false, false, false, true,  false, true,
         false, false, false, false, false, false, false, true,  false, false, false, false, false},
        0xFFFF,
        0xFFFF};
    // Comes last, so that the LAB manager can override the defaults above. Those are given by
    // position, so their order must follow the members of LBLK_OPTS.
    m_lab_mgr->adjust_lblk_opts(opts);
    return opts;
}

// Applies the transaction and then lets the LAB manager judge the result, which needs the filled
// LAB. With lab_id -1 no particular LAB is meant and the second check is skipped. After a refusal
// by the manager, lab still holds the applied transaction, so callers should discard it.
bool KORA_DESIGN::apply_tx_to_lab(LBLK_LAB& lab, LBLK_TX_ON_ATOMS& tx, int lab_id) const {
    if (!lab.apply(tx, get_lblk_opts())) return false;
    if (lab_id == -1 || m_lab_mgr->check_lab_lchip(lab_id, lab)) return true;
    kora_msg_debug("REJECTED BY LCHIP!");
    return false;
}

void KORA_DESIGN::mark_ale_dirty(const std::pair<int, int>& lab_ale) {
    // Under other strategies the call has no effect, so callers need not test the strategy
    // themselves.
    if (m_strategy == KORA_POST_QUENCH) m_lab_mgr->mark_ale_dirty(lab_ale.first, lab_ale.second);
}

void KORA_DESIGN::veto_route_preservation(CDB_ATOM_NODE* atom) const {
    if (m_is_place_fixup) veto_if_candidate(atom);
}

// Applies the veto to the atoms that drive this one, not to the atom itself. It is limited to
// registers and LUTs that sit in a LAB that may be modified; other drivers keep their routing.
// Outside place fixup it does nothing.
void KORA_DESIGN::veto_fanin_route_preservation(CDB_ATOM_NODE* atom) const {
    if (!m_is_place_fixup) return;
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (!source) continue;
        CDB_ATOM_NODE* driver = source->get_my_node();
        if (!driver->is_ff() && !driver->is_lcell_comb()) continue;
        const int lab = m_lab_mgr->get_atom_lab(driver, nullptr, nullptr);
        if (lab != -1 && m_lab_mgr->is_lab_modifiable(lab)) veto_if_candidate(driver);
    }
}
