// Collapsing the critical cone of a root into one function.
#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/resyn/kora_resyn.h"

bool KORA_RESYN::do_expand(CDB_ATOM_NODE* root) {
    if (m_verbose) KORA_VARS::show_lut_config(root, "ROOT NODE");
    m_expand_nodes = {root};
    BDD_KBDD fn = m_vars->expand_node(root);
    const int partition = KORA_DESIGN::Get()->get_partition_id(root);
    while (m_expand_cnt < m_max_expand) {
        KORA_RESYN_VAR* var = find_var_to_expand(kora_get_support(fn), partition);
        if (!var || !collapse(*var, fn)) break;
    }
    adjust_var_timing(root);
    clear_fanouts();
    m_div->m_fn.m_lower = m_div->m_fn.m_upper = fn;
    return !(m_area_mode && m_expand_cnt == 0) && m_vars->m_timing_complete;
}

// The signal that arrives last, the first of equals.
KORA_RESYN_VAR* KORA_RESYN::find_var_to_expand(const std::vector<int>& support, int partition) const {
    KORA_RESYN_VAR* best = nullptr;
    for (const int id : support) {
        KORA_RESYN_VAR& var = get_var(id);
        if (!can_expand(var, partition)) continue;
        kora_require(var.oterm->has_fanout(CDB_TRAVERSE::LOCAL), "oterm->has_fanout(CDB_TRAVERSE::LOCAL)");
        kora_require(var.oterm == var.oterm->get_my_node()->get_output_term_by_type(DB_COMB_OUT),
                     "oterm == node->get_output_term_by_type(::DB_COMB_OUT)");
        if (!best || var.margin + var.dtb < best->margin + best->dtb) best = &var;
    }
    return best;
}

bool KORA_RESYN::can_expand(const KORA_RESYN_VAR& var, int partition) const {
    if (var.expanded || var.via_shared || !var.oterm->is_used_as(DB_COMB_OUT)) return false;
    CDB_ATOM_NODE* lut = var.oterm->get_my_node();
    // A table enters the cone once, though a loop or a second boundary port may lead to it again; and it does
    // so by its first variable, which is the one that the proof replaces.
    if (std::ranges::count(m_expand_nodes, lut) != 0 || m_vars->find_var(lut) != &var) return false;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    return design->get_partition_id(lut) == partition && kora_have_same_region(lut, m_expand_nodes[0]) &&
           design->lab_is_modifiable(lut) && !is_node_driven_by_locally_routed_clock(lut) &&
           contains_resynth_lut(lut) && check_node_driven_by_clock(lut, /*show_refusal=*/true) &&
           (!m_area_mode || good_area_expand(var.oterm));
}

// The table must go when it is collapsed, and the cone must still fit one table.
bool KORA_RESYN::good_area_expand(CDB_ATOM_OTERM* oterm) const {
    if (oterm->get_number_of_fanout(CDB_TRAVERSE::LOCAL) != 1) return false;
    int var_cnt = int(m_vars->m_var_list.size()) - m_expand_cnt - 1;
    for (CDB_ATOM_ITERM* iterm : oterm->get_my_node()->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
        if (source && !m_vars->find_var(source, iterm)) ++var_cnt;
    }
    const bool is_good = var_cnt <= m_num_data_ports;
    if (m_verbose) {
        kora_msg_debug("If expand %s expect var_cnt = %d (%s)", KORA_DESIGN::Get()->get_name(oterm).c_str(),
                       var_cnt, is_good ? "good" : "bad");
    }
    return is_good;
}

// Puts the variable's table in its place. False, with the function as it was, when that makes it too large;
// the table's inputs have become variables all the same.
bool KORA_RESYN::collapse(KORA_RESYN_VAR& var, BDD_KBDD& fn) {
    CDB_ATOM_NODE* lut = var.oterm->get_my_node();
    const bool has_other_loads = var.uses < var.fanout;
    const BDD_KBDD collapsed = fn.Compose(m_vars->expand_node(lut, var, has_other_loads), var.id);
    if (collapsed.support_size() > m_max_vars) return false;
    if (m_div->div_cover(collapsed, collapsed).m_literals > m_max_literals) return false;

    fn = collapsed;
    var.expanded = true;
    m_expand_nodes.push_back(lut);
    if (m_verbose) KORA_VARS::show_lut_config(lut, "EXPAND NODE");
    if (has_other_loads) ++m_kept_cnt;
    ++m_expand_cnt;
    return true;
}

// Gives each signal the margin that it would have if it went straight to a table at the root's place, and
// that table cost nothing.
void KORA_RESYN::adjust_var_timing(CDB_ATOM_NODE* root) {
    for (KORA_RESYN_VAR& var : m_vars->m_var_list) {
        if (var.expanded) continue;
        const int wire = m_place_fixup ? std::max(var.ic_rise, var.ic_fall)
                                       : get_fdi_delay(var.oterm->get_my_node(), root, var.iterm);
        var.margin += var.dtb - wire;
    }
}

int KORA_RESYN::get_fdi_delay(CDB_ATOM_NODE* src, CDB_ATOM_NODE* dst, CDB_ATOM_ITERM* iterm) const {
    if (m_vemo_compat) return 0;
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_DELAY_HINT hint{.iterm = iterm};
    if (design->m_strategy != KORA_PRE_APL_BLE &&
        !(src->get_eplace_location(&hint.x1, &hint.y1) && dst->get_eplace_location(&hint.x2, &hint.y2))) {
        return m_intra_lab_delay;
    }
    if (m_fix_fdi_query) {
        hint.src_lab = design->get_real_lab_id(src, &hint.src_ale, nullptr);
        hint.dst_lab = design->get_real_lab_id(dst, &hint.dst_ale, nullptr);
    }
    return m_tdb->get_fdi_delay(hint);
}

void KORA_RESYN::clear_fanouts() {
    for (KORA_RESYN_VAR& var : m_vars->m_var_list) var.uses = 0;
}
