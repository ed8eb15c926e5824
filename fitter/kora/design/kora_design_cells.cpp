// What an atom is, and what may be done to it.
#include "fitter/kora/h/amm_atom_attr.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_inst_asgn_mgr.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/amm.h"
#include "host/atoms/cga.h"
#include "host/common/khd.h"
#include "host/fitter/a2c.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// A terminal that exists but drives nothing does not count as used, nor does a port without a
// terminal. The overload for inputs asks for a connection in the same way.
bool is_used(const CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port) {
    const CDB_ATOM_OTERM* oterm = atom->get_output_term_by_type(port);
    return oterm && oterm->has_fanout(CDB_TRAVERSE::LOCAL);
}

bool is_used(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(port);
    return iterm && iterm->is_connected();
}

// The mask's values for a LUT whose only input is at `port`: when the pin is low, and when it is
// high (masks are indexed by the complements of their inputs).
struct SINGLE_INPUT_FUNCTION {
    // A high pin gives index 0, so when_high is bit 0. A low pin sets its own index bit: for a
    // port two places after DB_DATAA that is index 1 << 2, so when_low is bit 4. The other pins
    // are unconnected and their index bits stay 0.
    SINGLE_INPUT_FUNCTION(const CDB_ATOM_NODE* lut, DB_INPUT_PORT_TYPE port)
        : when_low(lut->get_lutmask() >> (1 << (port - DB_DATAA)) & 1), when_high(lut->get_lutmask() & 1) {}
    bool when_low, when_high;
};

// Reasons against an operation that don't count for moving and duplicating.
constexpr unsigned long long REASONS_THAT_ALLOW_MOVES = 0xFull << 25;

}  // namespace

bool KORA_DESIGN::is_tepa_reg(const CDB_ATOM_NODE* atom) {
    return atom->is_ff() && atom->get_phys_impl() == DEV_PHYS_IMPL_TEPA;
}

bool KORA_DESIGN::is_bypass_reg(const CDB_ATOM_NODE* atom) {
    bool is_bypass = false;
    // The value counts only if the lookup succeeds; otherwise the register is taken as not
    // bypassed.
    return atom->is_ff() && cga_current_interface()->get_bool_data(atom, CGA_FF_BYPASS, &is_bypass) &&
           is_bypass;
}

// Read off the connections and not off a stored mode, so rewiring a carry, sum or share port can
// change the answer.
bool KORA_DESIGN::is_in_arithmetic_mode(const CDB_ATOM_NODE* atom) {
    return atom->is_lcell_comb() &&
           (is_used(atom, DB_COUT) || is_used(atom, DB_SUM_OUT) || is_used(atom, DB_SHAREOUT) ||
            is_used(atom, DB_CIN) || is_used(atom, DB_SHAREIN));
}

bool KORA_DESIGN::is_in_extended_mode(const CDB_ATOM_NODE* atom) {
    return atom->is_lcell_comb() && atom->test_bit(CDB_ATOM_BITS_EXTENDED_LUT);
}

// Gives up at the second connected input. The one that is left must be a data pin, so a LUT fed by
// its carry-in alone doesn't qualify. port may be null, and is written only when the result is
// true.
bool KORA_DESIGN::is_single_input_comb(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE* port) {
    if (!atom->is_lcell_comb()) return false;
    const CDB_ATOM_ITERM* only = nullptr;
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (!iterm->is_connected()) continue;
        if (only) return false;
        only = iterm;
    }
    if (!only) return false;
    const DB_INPUT_PORT_TYPE usage = only->get_any_usage_as();
    if (usage < DB_DATAA || usage > DB_DATAF) return false;
    if (port) *port = usage;
    return true;
}

bool KORA_DESIGN::is_inverter(const CDB_ATOM_NODE* atom) {
    DB_INPUT_PORT_TYPE port;
    if (!is_single_input_comb(atom, &port)) return false;
    const SINGLE_INPUT_FUNCTION function(atom, port);
    // Both values are needed: a mask that gives the same value for low and high ignores its input
    // and is neither an inverter nor a buffer.
    return function.when_low && !function.when_high;
}

bool KORA_DESIGN::is_buffer(const CDB_ATOM_NODE* atom) {
    DB_INPUT_PORT_TYPE port;
    // A LUT in arithmetic or extended mode is no buffer, even if its mask would pass the input
    // through.
    if (!is_single_input_comb(atom, &port) || is_in_arithmetic_mode(atom) || is_in_extended_mode(atom))
        return false;
    const SINGLE_INPUT_FUNCTION function(atom, port);
    return !function.when_low && function.when_high;
}

bool KORA_DESIGN::is_constant(const CDB_ATOM_NODE* atom, bool* value) {
    if (!atom->is_lcell_comb() || atom->get_number_of_fanin() != 0) return false;
    const unsigned long long mask = atom->get_lutmask();
    // The mask must be all zeros or all ones over its full width: 0xFFFFFFFF, with just the low 32
    // bits set, is not taken as a constant one.
    if (mask != 0 && ~mask != 0) return false;
    if (value) *value = mask != 0;
    return true;
}

bool KORA_DESIGN::is_gnd_lcell(const CDB_ATOM_NODE* atom) const {
    return m_amm->is_gnd_lcell(atom);
}

// Looks for a loop of two atoms: the LUT reads a flip-flop that has an input driven by this same
// LUT. Whichever input of the flip-flop closes the loop, it counts.
bool KORA_DESIGN::is_qfbk_lut(CDB_ATOM_NODE* lut) {
    for (const CDB_ATOM_ITERM* iterm : lut->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (!source || !source->get_my_node()->is_ff()) continue;
        for (const CDB_ATOM_ITERM* ff_iterm : source->get_my_node()->iterms()) {
            const CDB_ATOM_OTERM* ff_source = ff_iterm->get_source(CDB_TRAVERSE::FLAT);
            if (ff_source && ff_source->get_my_node() == lut) return true;
        }
    }
    return false;
}

bool KORA_DESIGN::is_duplicable_oterm(const CDB_ATOM_OTERM* oterm) {
    return oterm->get_port_type() == DB_COMB_OUT || oterm->get_port_type() == DB_REG_OUT;
}

// Null has two meanings: no output has fanout, or more than one has.
CDB_ATOM_OTERM* KORA_DESIGN::single_oterm(CDB_ATOM_NODE* atom) {
    CDB_ATOM_OTERM* single = nullptr;
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (!oterm->has_fanout(CDB_TRAVERSE::LOCAL)) continue;
        if (single) return nullptr;
        single = oterm;
    }
    return single;
}

// Rejects an atom that uses another output. The terminal returned may itself be without fanout, or
// null if the atom has none of this type.
CDB_ATOM_OTERM* KORA_DESIGN::single_comb_out(CDB_ATOM_NODE* atom) {
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (oterm->get_port_type() != DB_COMB_OUT && oterm->has_fanout(CDB_TRAVERSE::LOCAL)) return nullptr;
    }
    return atom->get_output_term_by_type(DB_COMB_OUT);
}

// DB_MAX_INPUT_PORT_TYPE means no single answer: the terminal has no usage or several.
DB_INPUT_PORT_TYPE KORA_DESIGN::get_iterm_single_usage(const CDB_ATOM_ITERM* iterm) {
    return iterm->end_usage() - iterm->begin_usage() == 1 ? *iterm->begin_usage() : DB_MAX_INPUT_PORT_TYPE;
}

CDB_ATOM_ITERM* KORA_DESIGN::get_equiv_iterm(CDB_ATOM_NODE* node, CDB_ATOM_ITERM* old_iterm) const {
    CDB_ATOM_ITERM* iterm = find_equiv_iterm(node, old_iterm);
    // A miss is an error only for a flip-flop whose old input was connected. In the other cases
    // the caller gets null and has to deal with it.
    kora_require(iterm || !node->is_ff() || !cdb_is_connected(old_iterm),
                 "iterm || !::cdb_is_connected(old_iterm)");
    return iterm;
}

CDB_ATOM_ITERM* KORA_DESIGN::find_equiv_iterm(CDB_ATOM_NODE* node, CDB_ATOM_ITERM* old_iterm) const {
    CDB_ATOM_ITERM* iterm = node->get_input_term_by_type(old_iterm->get_port_type());
    // A flip-flop can have the same input under another port type, so it gets a second search by
    // usage. That needs the old terminal to have exactly one usage. For a LUT the first result
    // stands, null or not.
    if (iterm || !node->is_ff()) return iterm;
    const DB_INPUT_PORT_TYPE usage_type = get_iterm_single_usage(old_iterm);
    kora_require(usage_type != DB_MAX_INPUT_PORT_TYPE, "usage_type != DB_MAX_INPUT_PORT_TYPE");
    return node->get_input_term_by_type(usage_type);
}

bool KORA_DESIGN::is_global_signal(const CDB_ATOM_ITERM* iterm) {
    enum { NO_GLOBAL_TYPE = 0, COUNTS_AS_LOCAL = 3 };
    return iterm->get_global_type() != NO_GLOBAL_TYPE && iterm->get_global_type() != COUNTS_AS_LOCAL;
}

bool KORA_DESIGN::is_oterm_dont_touch(CDB_ATOM_OTERM* oterm, e_AMM_ATOM_MOD_OPS op,
                                      GEN_BITSET<unsigned long long>* allowed) const {
    GEN_BITSET<unsigned long long> reasons;
    // Reasons are collected for a move only; for other operations a refusal by the host is final.
    const bool host_allows = m_fitcc_env->get_atom_mod_drc()->atom_mod_allowed_for_operation(
        oterm, op, nullptr, op == AMM_OP_MOVE ? &reasons : nullptr, nullptr, false);
    if (!host_allows) {
        if (op != AMM_OP_MOVE) return true;
        // Clears bits 25 to 28. If nothing else is left, the refusal is dropped and the assignment
        // manager decides below.
        reasons.bits() &= ~REASONS_THAT_ALLOW_MOVES;
        // The remaining reasons must all be in the caller's set, and a null or empty set accepts
        // none. With bits 3 and 30 left and only bit 3 allowed, the oterm stays untouchable.
        if (reasons.any()) return !allowed || !allowed->any() || (reasons.bits() & ~allowed->bits()) != 0;
    }
    return !m_inst_asgn_mgr->is_operation_allowed(oterm);
}

bool KORA_DESIGN::is_atom_dont_touch(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, bool slm_is_dont_touch,
                                     GEN_BITSET<unsigned long long>* allowed) const {
    // One untouchable output blocks the whole atom, since its other outputs can't be changed
    // without it.
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (is_oterm_dont_touch(oterm, op, allowed)) return true;
    }
    if (slm_is_dont_touch && lut_is_slm(atom)) return true;
    KORA_TDB_API::TIMING_DONT_TOUCH_REASON reason;
    // The call needs somewhere to put the reason, but only its yes or no is used here.
    if (m_tdb_api->m_dont_touch->get(atom, &reason)) return true;
    if (!ok_move(atom)) return true;
    // Nothing else forbids the operation at this point. PR partitions matter to retiming alone,
    // and only while the setting is on.
    return op == AMM_OP_RETIME && m_disable_retime_in_pr && is_atom_in_pr_partition(atom);
}

// is_atom_dont_touch asks this for every operation, so a condition added here also blocks retiming
// and duplication, not just moves.
bool KORA_DESIGN::ok_move(CDB_ATOM_NODE* atom) const {
    return !is_pr_created_atom(atom) && !is_locked_atom(atom) && !has_a2c_port_map(atom) &&
           !is_tepa_reg(atom) && !is_bypass_reg(atom);
}

// The port type is tested first, so the host's utility is asked only about COMB_OUT and REG_OUT.
bool KORA_DESIGN::can_duplicate(CDB_ATOM_OTERM* oterm) const {
    return is_duplicable_oterm(oterm) &&
           m_fitcc_env->get_atom_dup_util()->can_duplicate(oterm->get_my_node(), oterm->get_port_type());
}

bool KORA_DESIGN::is_pr_created_atom(CDB_ATOM_NODE* atom) const {
    if (!atom->is_lcell_comb()) return false;
    // The atom's own bit answers first, so the PR utility has to exist only when a LUT without
    // that bit is asked about.
    if (atom->test_bit(CDB_ATOM_BITS_MADE_BY_PR)) return true;
    FITCC_KHD_PR_UTILITY* pr_util = FITCC_KHD_PR_UTILITY::get_existing_instance();
    kora_require(pr_util, "pr_util");
    return pr_util->is_created_by_pr(atom);
}

bool KORA_DESIGN::is_locked_atom(CDB_ATOM_NODE* atom) const {
    // Until the LABs are loaded, no atom counts as locked.
    return m_lab_mgr->is_loaded() && m_lab_mgr->is_locked_atom(atom);
}

bool KORA_DESIGN::lab_is_modifiable(CDB_ATOM_NODE* atom) const {
    const int lab = m_lab_mgr->get_atom_lab(atom, nullptr, nullptr);
    // -1 means that the atom is in no LAB, so there is no LAB to forbid a change.
    return lab == -1 || m_lab_mgr->is_lab_modifiable(lab);
}

bool KORA_DESIGN::is_atom_in_pr_partition(CDB_ATOM_NODE* atom) const {
    if (!m_has_pr_partition) return false;
    const KHD_PARTITION* partition =
        KHD_ROOT::get()->get_partition_model("")->find_partition(*atom->get_instance_name());
    while (partition && !partition->is_pr()) partition = partition->get_parent();
    // The loop climbed to the nearest PR partition or past the top, so a pointer that isn't null
    // means yes. An atom in a plain partition inside a PR one counts too.
    return partition;
}

bool KORA_DESIGN::lut_is_slm(CDB_ATOM_NODE* lut) const {
    return m_lab_mgr->lut_is_slm(lut);
}

// Having constraints is not enough: at least one output or input must have a mapping. Without an
// A2C instance the answer is false.
bool KORA_DESIGN::has_a2c_port_map(CDB_ATOM_NODE* atom) {
    const A2C_INTERFACE* a2c = A2C_INTERFACE::get_instance();
    if (!a2c || !a2c->atom_has_a2c_constraints(atom->get_id())) return false;
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        if (!a2c->get_atom_mapping(oterm).empty()) return true;
    }
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        if (!a2c->get_atom_mapping(iterm).empty()) return true;
    }
    return false;
}

// The LAB manager answers for this metadata; this and the three methods below pass straight on to
// it and add no checks.
bool KORA_DESIGN::has_a2c_metadata(CDB_ATOM_NODE* atom) const {
    return m_lab_mgr->has_a2c_metadata(atom);
}

bool KORA_DESIGN::has_a2c_metadata(CDB_ATOM_ITERM* iterm) const {
    return m_lab_mgr->has_a2c_metadata(iterm);
}

void KORA_DESIGN::set_a2c_metadata(CDB_ATOM_ITERM* iterm) {
    m_lab_mgr->set_a2c_metadata(iterm);
}

void KORA_DESIGN::delete_a2c_metadata(CDB_ATOM_ITERM* iterm) {
    m_lab_mgr->delete_a2c_metadata(iterm);
}
