/*
 * Carries out one planned duplication: a copy of a driver takes over the given loads at the given
 * location. The constructor only stores the plan, implement() changes the netlist and the
 * placement, and the destructor gives up the Verilog writer together with the flag that commit()
 * sets.
 */
#include "fitter/kora/dup/kora_dup_soln.h"

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_trial.h"
#include "fitter/kora/h/kora_verilog_hooks.h"

namespace {

const bool s_kora_dup_alm_merge = cfg_is_on("kora_dup_alm_merge", true);
const bool s_kora_dup_move_partner = cfg_is_on("kora_dup_move_partner", false);

}  // namespace

KORA_DUP_SOLN::KORA_DUP_SOLN(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads,
                             const KORA_LOC_SOLN& loc, const KORA_LOC_EVAL& eval, bool check, bool rdup)
    : m_dup_oterm(oterm), m_loads(loads), m_loc(loc), m_rdup(rdup) {
    kora_require(!m_loads.empty(), "!m_loads.empty()");
    // The evaluation is stored only on request, so an empty m_eval tells implement() to skip the
    // check.
    if (check) m_eval = eval;
}

KORA_DUP_SOLN::~KORA_DUP_SOLN() {
    kora_delete_verilog_writer(m_writer, m_committed);
}

std::vector<int> KORA_DUP_SOLN::get_aux_legalize_labs() {
    std::vector<int> labs = KORA_DUP_UTIL::get_load_labs(m_loads);
    // The target LAB is left out because lab_to_legalize() already reports it: loads in LABs 4, 7
    // and 4 with target 7 give just 4.
    std::erase(labs, m_loc.lab);
    return labs;
}

bool KORA_DUP_SOLN::implement() {
    KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_AMU* amu = KORA_AMU::Get();
    CDB_ATOM_NODE* atom = m_dup_oterm->get_my_node();
    m_writer = kora_get_verilog_writer(atom);

    const CDB_ATOM_OTERM* copy_oterm = amu->dup_oterm(m_dup_oterm, m_loads);
    if (!copy_oterm) return false;
    CDB_ATOM_NODE* copy = copy_oterm->get_my_node();
    // A LAB of -1 means that the copy joins none and gets only its coordinates.
    if (m_loc.lab != -1) amu->add_atom_to_lab(copy, m_loc.lab, /*ale=*/-1, /*frag=*/-1);
    amu->set_location(copy, /*lab=*/-1, float(m_loc.x), float(m_loc.y), /*anno=*/true);
    if (m_eval) m_eval->check(copy);

    // A twin that the router made for more outputs is of no use once loads have left.
    if (design->m_is_place_fixup && s_kora_dup_alm_merge) {
        design->merge_ale_registers(design->get_partner_ff(atom));
    }
    if (s_kora_dup_move_partner) move_partner(atom);
    kora_write_post_verilog(m_writer, false);
    return true;
}

// Lets the packer choose the slot of the other register of the half ALE anew.
void KORA_DUP_SOLN::move_partner(CDB_ATOM_NODE* node) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    CDB_ATOM_NODE* partner = design->get_partner_ff(node);
    if (!partner || !design->ok_move(partner)) return;
    const int lab = design->GetAtomClusterID(partner, nullptr, nullptr);
    KORA_TRIAL trial;
    // With -1 for ALE and fragment the partner stays in its LAB without a fixed slot; the trial is
    // kept only if try_pack() succeeds.
    KORA_AMU::Get()->move_to_lab(partner, lab, /*ale=*/-1, /*frag=*/-1);
    if (KORA_BLEGAL(/*no_bump=*/nullptr).try_pack(lab, partner)) trial.keep();
}
