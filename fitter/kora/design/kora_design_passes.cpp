// Passes over all LABs: before the tricks run, and when their result goes back to the host.
#include <map>
#include <set>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_bbox.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/common/cfg.h"
#include "host/common/hdb.h"
#include "host/fitter/a2c.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_design.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/snapbuild_op.h"

namespace {

using CLOCK_AND_ENABLE = std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*>;

// Calls call(register, its clock and enable) for each clocked register of the LAB, in slot order.
template <typename CALL>
void for_each_clocked_ff(KORA_LABMGR_INTERFACE* lab_mgr, int lab, const CALL& call) {
    for (CDB_ATOM_NODE* atom : lab_mgr->get_lab_slots(lab)) {
        // A fresh pair for each atom: std::pair starts both pointers at null, so nothing of the
        // previous register carries over into the call.
        CLOCK_AND_ENABLE pair;
        if (atom && KORA_DESIGN::get_clken(atom, pair)) call(atom, pair);
    }
}

// Clears every register of the listed pairs, not just the one that caused the conflict, because a
// pair shares one width. This takes a second walk, as the conflict may show up in a later slot
// than registers of the same pair that were already passed.
void reset_pulse_widths(KORA_LABMGR_INTERFACE* lab_mgr, int lab, const std::set<CLOCK_AND_ENABLE>& pairs) {
    if (pairs.empty()) return;
    kora_msg_debug("Reset pulse widths for lab %d", lab);
    for_each_clocked_ff(lab_mgr, lab, [&](CDB_ATOM_NODE* ff, const CLOCK_AND_ENABLE& pair) {
        if (pairs.count(pair)) KORA_DESIGN::clear_pulse_width(ff);
    });
}

// Calls call(atom, driver) for each input of the LAB's atoms that is on a global signal.
template <typename CALL>
void for_each_global_input(KORA_LABMGR_INTERFACE* lab_mgr, int lab, const CALL& call) {
    for (CDB_ATOM_NODE* atom : lab_mgr->get_lab_slots(lab)) {
        if (!atom) continue;
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
            // An input that is not global, or is global without a driver, becomes null here and is
            // left out. An atom with two driven global inputs leads to two calls.
            CDB_ATOM_OTERM* source =
                KORA_DESIGN::is_global_signal(iterm) ? iterm->get_source(CDB_TRAVERSE::FLAT) : nullptr;
            if (source) call(atom, source);
        }
    }
}

// Goes by the end of the unit name alone, so a register that merely happens to be named this way
// matches too. merge_ale_registers still compares the inputs before anything is removed.
bool is_router_duplicate(const CDB_ATOM_NODE* ff) {
    return ff->get_instance_name()->get_unit_name().ends_with("DUPLICATE");
}

// The same signal, as the pin sees it: constants have no source, so their bits must agree too.
bool have_same_signal(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) {
    return a->get_source(CDB_TRAVERSE::LOCAL) == b->get_source(CDB_TRAVERSE::LOCAL) &&
           a->is_connected() == b->is_connected() && a->is_inverted() == b->is_inverted();
}

// Null stands for an empty slot, which callers must test for; an index outside the LAB breaks the
// requirement.
CDB_ATOM_NODE* atom_at(const std::vector<CDB_ATOM_NODE*>& slots, int slot) {
    kora_require(slot >= 0 && size_t(slot) < slots.size(), "slot < slots.size()");
    return slots[slot];
}

}  // namespace

// Brings a LAB and its atoms to one location. After clustering the location flows from the atoms
// to the LAB as their mean; at the other stages that get past the first test it flows from the LAB
// to its atoms.
void KORA_DESIGN::load_clusters(KORA_STRATEGY_TYPE stage) {
    if (stage == KORA_POST_APL_BLE || stage == KORA_PRE_APL_BLE) return;
    const bool labs_follow_atoms = stage == KORA_POST_CLUSTER;
    if (!labs_follow_atoms && cfg_is_on("kora_use_lchip", true)) m_lab_mgr->load_lchip();

    std::vector<CDB_ATOM_NODE*> atoms;
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        atoms.clear();
        // New atoms count as much as those that already have a slot: both go into the mean and
        // both are moved at the end.
        m_lab_mgr->get_lab_new_atoms(lab, atoms);
        for (CDB_ATOM_NODE* atom : m_lab_mgr->get_lab_slots(lab)) {
            if (atom) atoms.push_back(atom);
        }
        float x = 0, y = 0;
        if (labs_follow_atoms) {
            int count = 0;
            for (const CDB_ATOM_NODE* atom : atoms) {
                // Atoms without a valid position have no say in the mean but still receive it.
                // Atoms at (2, 4), (4, 8) and (-1, 3) put the LAB at (3, 6), and then all three
                // are placed there. Being a negated test, it drops NaN coordinates as well.
                if (!(atom->get_x() >= 0 && atom->get_y() >= 0)) continue;
                x += atom->get_x();
                y += atom->get_y();
                ++count;
            }
            // With no positioned atom there is no mean: leaving here avoids a division by zero and
            // keeps the LAB and its atoms as they are.
            if (count == 0) continue;
            x /= count;
            y /= count;
            m_lab_mgr->set_lab_location(lab, x, y, 0.0f);
        } else if (!m_lab_mgr->get_lab_location(lab, &x, &y, nullptr)) {
            // A LAB without a location has nothing to pass on, so its atoms keep their own
            // placement.
            continue;
        }
        for (CDB_ATOM_NODE* atom : atoms) atom->set_placement(x, y);
    }
}

// A LAB has one width for each pair of clock and enable, at most two pairs with wide pulses and one
// with extra wide ones. What goes beyond that loses its width.
void KORA_DESIGN::reset_pulse_widths_that_lab_cannot_hold(int lab) {
    std::map<CLOCK_AND_ENABLE, int> widths;
    std::set<CLOCK_AND_ENABLE> pairs_to_reset;
    int wide = 0, extra_wide = 0;
    for_each_clocked_ff(m_lab_mgr, lab, [&](CDB_ATOM_NODE* ff, const CLOCK_AND_ENABLE& pair) {
        const int width = get_pulse_width(ff).get();
        const auto [known, is_new] = widths.emplace(pair, width);
        // The first register seen of a pair sets the pair's width and counts towards the limits;
        // later ones just have to match it. With three wide pairs, the third raises wide to 3 and
        // is reset. A pair seen first as wide and then with no width is reset as well. Thanks to
        // the &&, a counter moves for its own width only.
        const bool is_too_much = is_new ? (width == TDC_PULSE_WIDTH_EXTRA_WIDE && ++extra_wide > 1) ||
                                              (width == TDC_PULSE_WIDTH_WIDE && ++wide > 2)
                                        : width != known->second;
        if (is_too_much) pairs_to_reset.insert(pair);
    });
    reset_pulse_widths(m_lab_mgr, lab, pairs_to_reset);
}

// With local_clocks set, clears the pairs that use a pulse width on a clock that is not global;
// otherwise cuts each LAB down to what it can hold. Unmodifiable LABs are left alone in both
// modes.
void KORA_DESIGN::reset_pulse_width(bool local_clocks) {
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        if (!m_lab_mgr->is_lab_modifiable(lab)) continue;
        if (!local_clocks) {
            reset_pulse_widths_that_lab_cannot_hold(lab);
            continue;
        }
        std::set<CLOCK_AND_ENABLE> pairs_to_reset;
        for_each_clocked_ff(m_lab_mgr, lab, [&](CDB_ATOM_NODE* ff, const CLOCK_AND_ENABLE& pair) {
            // One register with a width and a local clock is enough to clear its whole pair.
            if (get_pulse_width(ff).get() != TDC_PULSE_WIDTH_NONE &&
                !is_global_signal(ff->get_input_term_by_type(DB_CLOCK))) {
                pairs_to_reset.insert(pair);
            }
        });
        reset_pulse_widths(m_lab_mgr, lab, pairs_to_reset);
    }
}

// Turns LAB locations and slots into the location indices of the atoms, vetoes routing
// preservation at the places affected, and then brings pulse widths and dedicated-disable marks in
// line with the result.
void KORA_DESIGN::assign_gid() {
    if (m_post_route_full_reroute && cfg_is_on("kora_invalidate_unmodifiable_labs", true)) {
        for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
            // Modifiable LABs without LUTRAM are left to the second loop, which does the veto
            // while it assigns indices. Unmodifiable LABs are skipped there, and it handles just
            // combinational cells and registers, so the rest needs the veto here.
            if (m_lab_mgr->is_lab_modifiable(lab) && !has_lutram(lab)) continue;
            for (const CDB_ATOM_NODE* atom : m_lab_mgr->get_lab_slots(lab)) {
                if (atom && atom->get_location_index() != NO_GID) {
                    SNAPBUILD_OP::set_veto_routing_preservation(atom->get_location_index());
                }
            }
        }
    }
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        int x = 0, y = 0;
        if (!m_lab_mgr->is_lab_modifiable(lab) || !get_lab_location(lab, &x, &y)) continue;
        const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr->get_lab_slots(lab);
        for (size_t slot = 0; slot < slots.size(); ++slot) {
            CDB_ATOM_NODE* atom = slots[slot];
            if (!atom || (!atom->is_lcell_comb() && !atom->is_ff())) continue;
            const unsigned old_gid = atom->get_location_index();
            const unsigned gid = m_place_info->get_global_id(0, x, y, int(slot));
            if (gid == NO_GID) continue;  // a script may put a LAB beside the grid
            if (gid != old_gid) {
                // The index without its top bit is the position in the block table, whose entry
                // supplies the element type.
                atom->set_location_index(m_place_info->get_blocks()[gid & 0x7FFFFFFF].get_element_enum(),
                                         gid);
                SNAPBUILD_OP::set_veto_routing_preservation(gid);
                // Both ends of a move are vetoed: the place that the atom gets and the one it
                // leaves. An atom that had no index before leaves nothing behind.
                if (old_gid != NO_GID) SNAPBUILD_OP::set_veto_routing_preservation(old_gid);
            } else if (m_post_route_full_reroute) {
                // The atom stays where it was, so its place needs a veto only for a full reroute.
                SNAPBUILD_OP::set_veto_routing_preservation(old_gid);
            }
        }
    }
    // Must come before infer_dedicated_disable, which passes over registers without a pulse width:
    // in the other order it could mark inputs of registers that lose their width right after.
    reset_pulse_width(false);
    infer_dedicated_disable();
    repair_sdata_dedicated_disable();
}

// Confines the atoms on a global signal to the box that the signal's LABs already span. It takes
// two passes over the LABs because a box is final only after the last LAB has been added.
void KORA_DESIGN::infer_clock_region_constraints() {
    std::map<CDB_ATOM_OTERM*, KORA_BBOX> boxes;
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        float x = 0, y = 0;
        if (!m_lab_mgr->get_lab_location(lab, &x, &y, nullptr)) continue;
        for_each_global_input(m_lab_mgr, lab,
                              [&](CDB_ATOM_NODE*, CDB_ATOM_OTERM* source) { boxes[source].add_point(x, y); });
    }
    // Rounds to the nearest grid position. If LABs at (3.0, 5.2) and (7.6, 9.5) share a signal,
    // its region runs from (3, 5) to (8, 10).
    const auto rounded = [](float v) { return int(v + 0.5); };
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        for_each_global_input(m_lab_mgr, lab, [&](const CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* source) {
            const auto found = boxes.find(source);
            // A signal seen only in LABs without a location has no box, and its atoms get no
            // constraint for it.
            if (found == boxes.end()) return;
            const KORA_BBOX& box = found->second;
            const FMAIN_LOCKED_CONSTRAINT locked(rounded(box.llx()), rounded(box.lly()), rounded(box.urx()),
                                                 rounded(box.ury()));
            // Added once per global input, so an atom on both a global clock and a global reset
            // gets a constraint for each.
            m_fitcc_design->add_atom_location_constraint(
                int(atom->get_id()), FMAIN_LOCATION_CONSTRAINT(locked, FMAIN_CLOCK_REGION),
                FMAIN_CLOCK_REGION);
        });
    }
}

void KORA_DESIGN::merge_router_duplicates() {
    int count = 0;
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        if (!m_lab_mgr->is_lab_modifiable(lab)) continue;
        // By index: merging takes registers out of these slots.
        const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr->get_lab_slots(lab);
        for (size_t slot = 0; slot < slots.size(); ++slot) {
            CDB_ATOM_NODE* atom = slots[slot];
            // A duplicate that fails a check in merge_ale_registers stays in place and is not
            // counted.
            if (atom && atom->is_ff() && is_router_duplicate(atom) && merge_ale_registers(atom)) ++count;
        }
    }
    kora_msg_debug("Merged %d router duplicated registers", count);
}

// Moves the loads of ff to its partner register and deletes ff, if the two are interchangeable.
// All checks come before the first edit, so a false result means that the netlist is untouched.
bool KORA_DESIGN::merge_ale_registers(CDB_ATOM_NODE* ff) {
    if (!ff || is_atom_dont_touch(ff, AMM_OP_MERGE_REGISTERS, true, nullptr)) return false;
    CDB_ATOM_NODE* partner = get_partner_ff(ff);
    if (!partner || !kora_have_same_region(ff, partner)) return false;
    CDB_ATOM_OTERM* ff_out = single_oterm(ff);
    // The loop below walks the inputs of ff only, so an extra input on the partner would go
    // unnoticed without comparing the counts.
    if (!ff_out || partner->get_number_of_fanin() != ff->get_number_of_fanin()) return false;
    CDB_ATOM_OTERM* partner_out = single_oterm(partner);
    if (!partner_out || is_oterm_dont_touch(partner_out, AMM_OP_MERGE_REGISTERS, nullptr)) return false;
    for (CDB_ATOM_ITERM* iterm : ff->iterms()) {
        const CDB_ATOM_ITERM* equivalent = find_equiv_iterm(partner, iterm);
        if (!equivalent || !have_same_signal(iterm, equivalent)) return false;
    }
    std::vector<CDB_ATOM_ITERM*> loads;
    get_local_loads(ff_out, loads);
    // In this order, an undo estimates all delays with the register back in its LAB.
    KORA_AMU* amu = KORA_AMU::Get();
    // The loads move first, since ff must drive nothing by the time it is deleted.
    amu->change_iterms_source(loads, partner_out);
    amu->annotate_atom(ff, /*in=*/true, /*out=*/false, /*undo_only=*/true);
    amu->remove_atom_from_lab(ff);
    amu->delete_node(ff);
    return true;
}

// Marks the data input of a pulse-width register that is fed by its neighbour in the same ALE.
// Without an A2C instance or directives from an earlier run there is nothing to go by, and it does
// nothing.
void KORA_DESIGN::infer_dedicated_disable() {
    if (!cfg_is_on("kora_infer_dedicated_disable", true) || !A2C_INTERFACE::get_instance()) return;
    const A2C_DIRECTIVES* directives = SNAPBUILD_OP::get_previous_a2c_directives();
    if (!directives) return;
    // Driver first, register second. Both directions are listed because either of the two
    // neighbours may feed the other.
    static const std::pair<int, int> frags_and_partners[] = {{1, 2}, {2, 1}, {4, 5}, {5, 4}};
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        if (!m_lab_mgr->is_lab_modifiable(lab)) continue;
        const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr->get_lab_slots(lab);
        for (int ale = 0; ale < m_lab_mgr->num_ales_per_lab(); ++ale) {
            // With six frags per ALE, for example, ALE 2 would start at slot 12 and its pairs
            // would be slots 13 and 14, and 16 and 17.
            const int ale_slot = ale * m_lab_mgr->num_frags_per_ale();
            for (const auto& [frag, partner_frag] : frags_and_partners) {
                CDB_ATOM_NODE* driver = atom_at(slots, ale_slot + frag);
                if (!driver) continue;
                CDB_ATOM_NODE* ff = atom_at(slots, ale_slot + partner_frag);
                if (!ff || get_pulse_width(ff).get() == TDC_PULSE_WIDTH_NONE) continue;
                CDB_ATOM_ITERM* data = ff->get_input_term_by_type(DB_DATAIN);
                if (!data) data = ff->get_input_term_by_type(DB_RESERVED_0);
                const CDB_ATOM_OTERM* source = data ? data->get_source(CDB_TRAVERSE::FLAT) : nullptr;
                if (!source || source->get_my_node() != driver) continue;
                // The earlier directives must know this input, and an input that already carries
                // metadata keeps it.
                if (directives->get_atom_mapping(data).empty() || has_a2c_metadata(data)) continue;
                kora_msg_debug("Infer dedicated-disable for iterm %s", get_name(data).c_str());
                set_a2c_metadata(data);
            }
        }
    }
}

// Two neighbouring registers fed by the same SDATA source must agree on the mark. If just one of
// them has it, the other gets it too; a mark is never taken away here.
void KORA_DESIGN::repair_sdata_dedicated_disable() {
    if (!cfg_is_on("kora_repair_sdata_dedicated_disable", true)) return;
    for (int lab = 0; lab < m_lab_mgr->num_labs(); ++lab) {
        if (!m_lab_mgr->is_lab_modifiable(lab)) continue;
        const std::vector<CDB_ATOM_NODE*>& slots = m_lab_mgr->get_lab_slots(lab);
        for (int ale = 0; ale < m_lab_mgr->num_ales_per_lab(); ++ale) {
            // First frag of each neighbouring pair: 1 goes with 2, and 4 with 5.
            for (const int frag : {1, 4}) {
                const int slot = ale * m_lab_mgr->num_frags_per_ale() + frag;
                const CDB_ATOM_NODE* ff1 = atom_at(slots, slot);
                const CDB_ATOM_NODE* ff2 = atom_at(slots, slot + 1);
                if (!ff1 || !ff2) continue;
                CDB_ATOM_ITERM* sdata1 = ff1->get_input_term_by_type(DB_SDATA);
                CDB_ATOM_ITERM* sdata2 = ff2->get_input_term_by_type(DB_SDATA);
                if (!sdata1 || !sdata2) continue;
                const CDB_ATOM_OTERM* source = sdata1->get_source(CDB_TRAVERSE::FLAT);
                if (!source || source != sdata2->get_source(CDB_TRAVERSE::FLAT)) continue;
                const bool is_marked1 = has_a2c_metadata(sdata1);
                // Equal marks, both set or both missing, need no repair. Past this line exactly
                // one is set, so testing the first is enough to find the other.
                if (is_marked1 == has_a2c_metadata(sdata2)) continue;
                CDB_ATOM_ITERM* unmarked = is_marked1 ? sdata2 : sdata1;
                kora_msg_debug("Repair dedicated-disable at iterm %s", get_name(unmarked).c_str());
                set_a2c_metadata(unmarked);
            }
        }
    }
}
