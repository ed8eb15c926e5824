#include "fitter/kora/retime/kora_rtm_legalizer.h"

#include <algorithm>

#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_packer.h"
#include "host/fitter/kora_labmgr_interface.h"
#include "host/fitter/lblk_lab.h"

namespace {

constexpr int NO_LAB = KORA_RTM_CONTEXT::NO_LAB;
constexpr int BUMP_DEPTH = 1;
constexpr int LARGE_ANNO_DELTA = 300;  // ps

}  // namespace

// Places

void KORA_RTM_LEGALIZER::PlaceFlop(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref) {
    KORA_RTM_EDITOR::PLACE place = m_editor.GetPlace(ref);
    if (place.lab != NO_LAB) return PlaceLabFlop(src, ff, ref, place.lab);
    if (!m_state.forward() && m_context.stage != KORA_PRE_APL_BLE) place = GetBackwardPlace(src, ref);
    m_editor.SetPoint(ff, place);
}

// At the driver, or with moves along wires a little way from the cell towards it.
KORA_RTM_EDITOR::PLACE KORA_RTM_LEGALIZER::GetBackwardPlace(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ref) const {
    CDB_ATOM_NODE* driver = src->get_my_node();
    const KORA_RTM_EDITOR::PLACE here = m_editor.GetPlace(ref);
    if (!m_context.settings.along_wire || cdb_is_hierarchical(driver))
        return driver->is_ble() ? m_editor.GetPlace(driver) : here;

    const KORA_RTM_EDITOR::PLACE there = m_editor.GetPlace(driver);
    const int distance = std::abs(there.x - here.x) + std::abs(there.y - here.y);
    const std::int64_t reach = std::max(m_context.settings.wire_distance, -1);  // -1: none of the way
    if (driver->is_ble() && distance <= std::max<std::int64_t>(reach, 0)) return there;
    if (!driver->is_ble() && distance <= std::max<std::int64_t>(2 * reach, 0)) return here;
    const float t = float((reach + 1.0) / distance);
    return {int(float(here.x) * (1 - t) + float(there.x) * t),
            int(float(here.y) * (1 - t) + float(there.y) * t)};
}

void KORA_RTM_LEGALIZER::PlaceLabFlop(CDB_ATOM_OTERM* src, CDB_ATOM_NODE* ff, CDB_ATOM_NODE* ref, int lab) {
    const bool is_packed = !m_state.forward() && KORA_PACKER().pack_ff_with_driver(src, ff, ref);
    if (!is_packed) {
        m_amu.set_location(ff, NO_LAB, ref->get_x(), ref->get_y(), /*anno=*/false);
        m_amu.add_atom_to_lab(ff, lab, /*ale=*/-1, /*frag=*/-1);
    }
    if (m_state.forward()) return;
    m_context.Debug(is_packed ? "Pack with driver succeeded" : "Pack with driver failed");
    m_amu.annotate_atom(ff, /*in=*/true, /*out=*/true, /*undo_only=*/false);
}

void KORA_RTM_LEGALIZER::ResetAnnoDelta(CDB_ATOM_OTERM* src, CDB_ATOM_ITERM* input) {
    CDB_ATOM_NODE* driver = src->get_my_node();
    if (driver->is_ble()) return;
    if (m_context.stage == KORA_POST_LEGALISER || m_context.stage == KORA_POST_QUENCH) {
        if (m_context.GetLab(driver) == NO_LAB) m_amu.set_annotation_delta(input, 0, 0);
    } else if (m_context.stage == KORA_POST_APL_BLE && m_context.settings.early_reset_anno) {
        TDB_NODE* node = m_context.tdb_api->get_tdb_node_from_iterm(input);
        if (!node || driver->is_ram() || driver->is_lutram()) return;
        if (std::abs(m_context.tdb_api->get_annotation_delta(node, false)) >= LARGE_ANNO_DELTA)
            m_amu.set_annotation_delta(input, 0, 0);
    }
}

// Single LABs

bool KORA_RTM_LEGALIZER::IsLegal(int lab) const {
    return lab == NO_LAB || KORA_BLEGAL::check_rewired_lab(lab);
}

bool KORA_RTM_LEGALIZER::Legalize(int lab, bool with_set_limit) const {
    KORA_BLEGAL legalizer(/*no_bump=*/nullptr);
    if (with_set_limit) legalizer.m_max_moves = m_context.settings.legal_max_moves;
    return legalizer.legalize(lab, BUMP_DEPTH, /*crit=*/nullptr, &m_context.wns.map(), /*orig_local=*/0);
}

// The atom stays in its LAB, where the legaliser is free to put it elsewhere.
void KORA_RTM_LEGALIZER::LeaveSlot(CDB_ATOM_NODE* atom, int lab) {
    m_editor.TakeOutOfLab(atom);
    m_amu.add_atom_to_lab(atom, lab, /*ale=*/-1, /*frag=*/-1);
}

void KORA_RTM_LEGALIZER::ScheduleLegalizeLab(int lab) {
    if (m_labs_to_legalize.emplace(lab, 1).second) m_context.Debug("Schedule legalization of lab %d", lab);
}

bool KORA_RTM_LEGALIZER::LegalizeDirtyLabs(const KORA_RTM_ATOMS& atoms) {
    std::map<int, int> seen = std::exchange(m_labs_to_legalize, {});
    if (seen.empty()) return true;
    KORA_BLEGAL legalizer(/*no_bump=*/nullptr);
    legalizer.m_max_moves = m_context.settings.legal_max_moves;
    if (!legalizer.legalize_multi(seen, BUMP_DEPTH, &m_context.wns.map())) return false;

    for (const CDB_ATOM_NODE* atom : atoms) {
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
            const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            if (!source || iterm->is_used_as(DB_CLOCK)) continue;
            const int lab = m_context.GetLab(source->get_my_node());
            if (seen.emplace(lab, 1).second && !IsLegal(lab)) return false;
        }
    }
    return true;
}

bool KORA_RTM_LEGALIZER::LegalizeDemux(int lab, CDB_ATOM_NODE* ff) {
    if (Legalize(lab, /*with_set_limit=*/false)) return true;
    if (!ff || !m_context.settings.demux_recover) return false;
    LeaveSlot(ff, lab);
    return Legalize(lab, /*with_set_limit=*/false);
}

bool KORA_RTM_LEGALIZER::CheckRewiredLabs() const {
    for (CDB_ATOM_NODE* atom : m_editor.new_atoms()) {
        if (m_context.GetLab(atom) != NO_LAB && !kora_may_be_at(atom, *kora_get_placement(atom)))
            return false;
    }
    std::set<int> labs;
    for (CDB_ATOM_NODE* atom : m_editor.rewired_atoms()) labs.insert(m_context.GetLab(atom));
    labs.erase(NO_LAB);
    return std::ranges::all_of(labs, [&](int lab) {
        KORA_RTM_ATOMS without_slot;
        m_context.design->m_lab_mgr->get_lab_new_atoms(lab, without_slot);
        return without_slot.empty() && IsLegal(lab);
    });
}

// Forward moves

bool KORA_RTM_LEGALIZER::LegalizeFwdRetime(CDB_ATOM_NODE* cell, CDB_ATOM_NODE* ff) {
    const int lab = m_context.GetLab(cell);
    if (!ff || lab == NO_LAB) return true;
    m_amu.annotate_atom(ff, /*in=*/true, /*out=*/true, /*undo_only=*/false);
    m_amu.annotate_atom(cell, /*in=*/true, /*out=*/false, /*undo_only=*/false);
    if (m_context.settings.defer_legal) {
        ScheduleLegalizeLab(lab);
        return true;
    }
    if (!Legalize(lab, /*with_set_limit=*/true)) return false;
    std::set<int> seen{NO_LAB, lab};
    return std::ranges::all_of(m_state.m_swapped_luts, [&](CDB_ATOM_NODE* lut) {
        const int other_lab = m_context.GetLab(lut);
        return !seen.insert(other_lab).second || Legalize(other_lab, /*with_set_limit=*/true);
    });
}

bool KORA_RTM_LEGALIZER::LegalizeBypassedFlop(CDB_ATOM_NODE* cell, CDB_ATOM_NODE* ff) {
    const int cell_lab = m_context.GetLab(cell);
    const int lab = m_context.GetLab(ff);
    if (cell_lab == NO_LAB || lab == cell_lab || IsLegal(lab)) return true;
    m_context.Debug("Orig lab illegal after forward bypass");
    if (!m_context.settings.bypass_recover) return false;
    LeaveSlot(ff, lab);
    if (m_context.settings.defer_legal) {
        ScheduleLegalizeLab(lab);
        return true;
    }
    if (!Legalize(lab, /*with_set_limit=*/false)) return false;
    m_context.Debug("Recovered by breaking up ALM");
    return true;
}

// Backward moves

bool KORA_RTM_LEGALIZER::LegalizeBwdRetime(CDB_ATOM_OTERM* out, bool immediate) {
    CDB_ATOM_NODE* cell = out->get_my_node();
    const int lab = m_context.GetLab(cell);
    if (lab == NO_LAB) {
        kora_require(m_context.stage != KORA_POST_QUENCH, "m_stgy->stgy() != KORA_POST_QUENCH");
        return true;
    }
    m_amu.annotate_atom(out, /*in=*/false, /*out=*/true, /*undo_only=*/false);
    if (!immediate && m_context.settings.defer_bwd_legal) {
        ScheduleLegalizeLab(lab);
        return true;
    }
    if (immediate && !ImproveUnlessGood(m_state.GetRetimedFlops(), lab)) return false;

    bool is_legal = Legalize(lab, /*with_set_limit=*/true) || RetryWithCell(cell, lab);
    if (is_legal && !CheckFanoutLegal({out})) {
        m_context.Debug("Fanout became illegal");
        is_legal = false;
    }
    ReportCostAfterLegalize();
    return is_legal;
}

bool KORA_RTM_LEGALIZER::RetryWithCell(CDB_ATOM_NODE* cell, int lab) {
    if (m_context.design->is_lcell_part_of_a_chain(cell)) return false;
    m_context.Debug("DUDE: Blegal fails at backwards legalize");
    m_context.Debug("DUDE: Try again with comb");
    LeaveSlot(cell, lab);
    const bool is_legal = Legalize(lab, /*with_set_limit=*/true);
    m_context.Debug(is_legal ? "DUDE: With comb succeeds" : "DUDE: With comb fails");
    return is_legal;
}

bool KORA_RTM_LEGALIZER::LegalizeBwdDefer(const KORA_RTM_ATOMS& new_flops) {
    if (m_labs_to_legalize.empty()) return true;
    if (!ImproveUnlessGood(m_context.settings.bwd_legalize_fix ? new_flops : m_state.GetRetimedFlops(),
                           NO_LAB))
        return false;
    const bool is_legal = LegalizeDirtyLabs(new_flops);
    ReportCostAfterLegalize();
    return is_legal;
}

// Legalising is dear and gains no time: unless the move pays already, its registers first look for better
// LABs than `lab`. False: it still doesn't pay.
bool KORA_RTM_LEGALIZER::ImproveUnlessGood(const KORA_RTM_ATOMS& registers, int lab) const {
    if (m_state.IsCostImproved()) return true;
    KORA_BLEGAL legalizer(/*no_bump=*/nullptr);
    const int threshold = m_state.InitialFlopMinMargin();
    for (CDB_ATOM_NODE* ff : registers) {
        const int margin = m_context.GetMargin(ff);
        if (margin > threshold) continue;
        m_context.Debug("Try to improve ff margin (%d <= %d)", margin, threshold);
        if (!legalizer.improve_loc(ff, lab, m_context.wns.map(), threshold)) break;
    }
    if (m_state.IsCostImproved()) return true;
    m_context.Debug("BAIL before blegal");
    return false;
}

void KORA_RTM_LEGALIZER::ReportCostAfterLegalize() const {
    if (kora_rtm_msg_enabled(m_context.settings.debug_level) && !m_state.IsCostImproved())
        m_context.Debug("Cost worse after legalize");
}

bool KORA_RTM_LEGALIZER::CheckFanoutLegal(const KORA_RTM_CHAIN& chain) const {
    const int own_lab = m_context.GetLab(chain[0]->get_my_node());
    if (own_lab == NO_LAB) return true;
    std::set<int> labs;
    for (const CDB_ATOM_OTERM* out : chain) {
        for (const CDB_ATOM_ITERM* load : out->fanout(CDB_TRAVERSE::FLAT))
            labs.insert(m_context.GetLab(load->get_my_node()));
    }
    for (CDB_ATOM_NODE* lut : m_state.m_swapped_luts) labs.insert(m_context.GetLab(lut));
    labs.erase(own_lab);
    return std::ranges::all_of(labs, [&](int lab) { return IsLegal(lab); });
}

// Each two cells of a chain are the halves of one ALE.
bool KORA_RTM_LEGALIZER::CheckCarryChainLegaliztion(const KORA_RTM_CHAIN& chain) {
    for (size_t i = 0; i + 1 < chain.size(); i += 2) {
        LBLK_TX_ON_ATOMS tx;
        tx.place(0, chain[i]->get_my_node());
        tx.place(LBLK_FRAGS_PER_ALE / 2, chain[i + 1]->get_my_node());
        if (!LBLK_ALE().apply(tx, LBLK_OPTS{})) return false;
    }
    return true;
}

void check_atom_in_lab(const KORA_RTM_CONTEXT& context) {
    if (context.stage != KORA_POST_QUENCH) return;
    for (CDB_ATOM_NODE* atom : context.design->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        if (!atom->is_ble() || context.GetLab(atom) != NO_LAB) continue;
        if (KORA_DESIGN::is_tepa_reg(atom) || !KORA_DESIGN::single_oterm(atom)) continue;
        kora_require(false,
                     stl_sprintf("Atom: '%s' is floating.", KORA_DESIGN::get_name(atom).c_str()).c_str());
    }
}
