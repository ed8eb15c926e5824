/*
 * Translates lookup-table masks into decision-diagram functions and back, and keeps the list of
 * variables over which the functions are written. `expand_node` reads a table, creating or
 * updating a variable for each signal it meets, with margin and delays; `save_solution` turns the
 * variables and a root function into a `KORA_SOLN`. A variable's id is its index in `m_var_list`
 * and also its number in the solution. Masks can be made only after a table with a connected input
 * has been read, since that is when the polarity of table inputs is learnt.
 */
#include "fitter/kora/resyn/kora_vars.h"

#include <algorithm>
#include <climits>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/resyn/kora_soln.h"
#include "host/atoms/cdb_lutmask.h"

std::unique_ptr<BDD_KBDD_MGR> kora_make_bdd_mgr() {
    auto bdd_mgr = std::make_unique<BDD_KBDD_MGR>(100, 50000, 1000, false, false);  // size hints
    // `create_mask_recur` compares only the top variable of a function with the next one in the
    // support, so the variable order must not change.
    bdd_mgr->disable_reorder();
    return bdd_mgr;
}

std::vector<int> kora_get_support(const BDD_KBDD& fn) {
    std::vector<int> support;
    fn.build_support(&support);
    return support;
}

// `wns_map` may be null: `read_input` then gives each signal a margin of zero and no delays.
KORA_VARS::KORA_VARS(const TDC_WNS_MAP* wns_map, BDD_KBDD_MGR* bdd_mgr, int verbose, bool vemo_compat)
    : m_tdb(KORA_DESIGN::Get()->m_tdb_api),
      m_wns_map(wns_map),
      m_bdd_mgr(bdd_mgr),
      m_lut_max_data_ports(KORA_DESIGN::Get()->get_lut_max_data_ports()),
      m_vemo_compat(vemo_compat),
      m_verbose(verbose) {}

bool KORA_VARS::is_plain_lut(const CDB_ATOM_NODE* atom) {
    if (!atom->is_lcell_comb() || atom->is_lcell_hsadder()) return false;
    if (KORA_DESIGN::is_in_arithmetic_mode(atom) || KORA_DESIGN::is_in_extended_mode(atom)) return false;
    const auto is_connected = [atom](int port) {
        const CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(port));
        return iterm && iterm->is_connected();
    };
    // An open pin has a value on the device, but none here.
    const CDB_LUTMASK mask(CDB_LUTMASK::max_num_inputs, atom->get_lutmask());
    for (int i = 0; i < CDB_LUTMASK::max_num_inputs; ++i) {
        // An open pin does no harm where the mask ignores it, that is, where both values of that
        // input select the same bits.
        if (!mask.is_independent_of(i) && !is_connected(DB_DATAA + i)) return false;
    }
    return !is_connected(DB_DATAG);
}

// Variables

KORA_RESYN_VAR* KORA_VARS::find_var(const CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* iterm) {
    // The boundary port is part of the key, so one source that arrives through two ports has two
    // variables.
    const int boundary_port_id = KORA_DESIGN::Get()->get_boundary_port_id(iterm);
    for (KORA_RESYN_VAR& var : m_var_list) {
        if (var.oterm == source && var.boundary_port_id == boundary_port_id) return &var;
    }
    return nullptr;
}

KORA_RESYN_VAR* KORA_VARS::find_var(const CDB_ATOM_NODE* driver) {
    for (KORA_RESYN_VAR& var : m_var_list) {
        // New tables have no output terminal yet and are passed over. Where a driver has several
        // variables, the first is returned, and `can_expand` depends on that.
        if (var.oterm && var.oterm->get_my_node() == driver) return &var;
    }
    return nullptr;
}

KORA_RESYN_VAR& KORA_VARS::find_or_create_input_var(CDB_ATOM_ITERM* iterm, int margin,
                                                    const KORA_CONE_DELAY& delay, bool via_shared) {
    // A variable stands for the plain value of its source, so an inverted input could not be
    // expressed.
    kora_require(!iterm->is_inverted(), "!flag_iterm->is_inverted()");
    CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
    if (KORA_RESYN_VAR* var = find_var(source, iterm)) {
        // A signal may enter the cone by several paths. The smallest margin and the largest delays
        // are kept, each on its own, so they need not come from the same path.
        var->margin = std::min(var->margin, margin);
        var->dtb = std::max(var->dtb, delay.dtb);
        var->ic_rise = std::max(var->ic_rise, delay.ic_rise);
        var->ic_fall = std::max(var->ic_fall, delay.ic_fall);
        // Reads through a table that stays in the design do not count. `collapse` compares this
        // number with `fanout`: with 2 uses out of 3 loads, the source's table has another reader
        // and must be kept.
        var->uses += !via_shared;
        return *var;
    }

    KORA_RESYN_VAR& var = m_var_list.emplace_back();
    static_cast<KORA_CONE_DELAY&>(var) = delay;
    var.iterm = iterm;
    var.oterm = source;
    var.boundary_port_id = KORA_DESIGN::Get()->get_boundary_port_id(iterm);
    var.id = int(m_var_list.size()) - 1;
    var.bdd = m_bdd_mgr->ithvar(var.id);
    var.margin = margin;
    var.via_shared = via_shared;
    var.uses = !via_shared;
    var.fanout = source->get_number_of_fanout(CDB_TRAVERSE::LOCAL);
    // One missing timing source is enough to make `do_expand` return false.
    if (!m_tdb->get_iterm_source_tdb_node(iterm)) m_timing_complete = false;
    return var;
}

// `oterm` stays null, which is how `save_solution` tells a new table from a signal. Signals must
// not be added after this, because the solution numbers all signals first: after signals 0 and 1
// and table 2, a signal with id 3 would become number 2 there.
KORA_RESYN_VAR* KORA_VARS::add_new_lut_var(const BDD_KBDD& fn, int margin) {
    KORA_RESYN_VAR& var = m_var_list.emplace_back();
    var.id = int(m_var_list.size()) - 1;
    var.bdd = fn;
    var.margin = margin;
    return &var;
}

// Timing

int KORA_VARS::get_min_margin(CDB_ATOM_ITERM* iterm) const {
    TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(iterm);
    if (!node) return 0;
    const int margin = m_tdb->get_node_min_margin(node, *m_wns_map, /*update=*/true);
    // Delays are added to margins later, which would overflow with INT_MAX.
    return margin == INT_MAX ? LARGE_MARGIN : margin;
}

// The wire to an input and the way on through its table.
KORA_CONE_DELAY KORA_VARS::tim_get_stage_delay(CDB_ATOM_ITERM* iterm) const {
    if (m_vemo_compat) return {.dtb = KORA_VEMO_LUT_DELAY};
    KORA_CONE_DELAY stage;
    const TDB_NODE* node = m_tdb->get_tdb_node_from_iterm(iterm);
    if (!node) return stage;
    // `dtb` collects the slowest way through cell and wire, while the rise and fall figures cover
    // the wire alone. A wire of 200 and a cell of 86 give a `dtb` of 286.
    if (const TDB_EDGE_ITER cell = node->begin_fanout()) stage.dtb += (*cell)->get_max_delay();
    if (const TDB_EDGE_ITER wire = node->begin_fanin()) {
        int min_rise, min_fall;
        (*wire)->get_4_delays(stage.ic_rise, min_rise, stage.ic_fall, min_fall);
        stage.dtb += (*wire)->get_max_delay();
    }
    return stage;
}

// From masks to functions

BDD_KBDD KORA_VARS::expand_node(CDB_ATOM_NODE* lut, const KORA_CONE_DELAY& behind, bool via_shared) {
    BDD_KBDD inputs[CDB_LUTMASK::max_num_inputs];  // empty for an open one
    for (int i = 0; i < m_lut_max_data_ports; ++i) {
        const auto port = DB_INPUT_PORT_TYPE(DB_DATAA + i);
        CDB_ATOM_ITERM* iterm = lut->get_input_term_by_type(port);
        if (!iterm || !iterm->is_connected()) continue;
        // Must precede `get_lut_bdd_fn`, which asks for the polarity at connected inputs.
        save_are_lut_inputs_inverted(lut, port);
        inputs[i] = read_input(iterm, behind, via_shared);
    }
    return get_lut_bdd_fn(lut->get_lutmask(), inputs, m_lut_max_data_ports);
}

BDD_KBDD KORA_VARS::read_input(CDB_ATOM_ITERM* iterm, const KORA_CONE_DELAY& behind, bool via_shared) {
    // A constant becomes part of the function and takes up no variable.
    if (iterm->is_vcc_or_gnd())
        return iterm->is_logical_vcc() ? m_bdd_mgr->true_bdd() : m_bdd_mgr->false_bdd();
    if (!m_wns_map) return find_or_create_input_var(iterm, /*margin=*/0, {}, via_shared).bdd;
    const KORA_CONE_DELAY stage = tim_get_stage_delay(iterm);
    // `behind` covers the way from this table's output to the cone's output, so the sums run from
    // the signal to the end of the cone: 300 behind and a stage of 286 make 586.
    const KORA_CONE_DELAY delay{behind.dtb + stage.dtb, behind.ic_rise + stage.ic_rise,
                                behind.ic_fall + stage.ic_fall};
    return find_or_create_input_var(iterm, get_min_margin(iterm), delay, via_shared).bdd;
}

void KORA_VARS::save_are_lut_inputs_inverted(const CDB_ATOM_NODE* lut, DB_INPUT_PORT_TYPE port) {
    // The first connected input that is read settles the polarity for all tables.
    if (m_active_high.has_value()) return;
    m_active_high = lut->is_input_active_high(port);
    const DEV_FAMILY_ENUM family = KORA_DESIGN::Get()->get_internal_family_enum();
    const bool is_known_low = family == DEV_FAMILY_8 || family == DEV_FAMILY_KELVO ||
                              family == DEV_FAMILY_MORPA || family == DEV_FAMILY_56;
    kora_require(!is_known_low || !*m_active_high, "m_active_high == 0");
}

bool KORA_VARS::are_lut_inputs_inverted() const {
    kora_require(m_active_high.has_value(), "(m_active_high == 1) || (m_active_high == 0)");
    return !*m_active_high;
}

// The function of the lowest 2^count bits of a mask. The last input chooses between their halves; where it
// is open, either half counts.
BDD_KBDD KORA_VARS::get_lut_bdd_fn(unsigned long long mask, const BDD_KBDD* inputs, int count) const {
    if (count == 0) return mask & 1 ? m_bdd_mgr->true_bdd() : m_bdd_mgr->false_bdd();
    // Mask 1000 over two inputs splits into 00 and 10. The upper half is the first input itself,
    // so with active-high inputs the result is the AND of both; with active-low ones it is the AND
    // of their complements. With six inputs `half` is 32, which keeps the shifts within the 64
    // bits.
    const int half = 1 << (count - 1);
    const unsigned long long lower_bits = mask & ((1ull << half) - 1);
    const unsigned long long upper_bits = mask >> half & ((1ull << half) - 1);
    const BDD_KBDD lower = get_lut_bdd_fn(lower_bits, inputs, count - 1);
    // Equal halves mean that the input has no influence, so it must not enter the support.
    if (upper_bits == lower_bits) return lower;
    const BDD_KBDD upper = get_lut_bdd_fn(upper_bits, inputs, count - 1);
    const BDD_KBDD& input = inputs[count - 1];
    if (input == BDD_KBDD()) return lower | upper;
    return are_lut_inputs_inverted() ? input.Ite(lower, upper) : input.Ite(upper, lower);
}

// From functions to masks

unsigned long long KORA_VARS::create_mask(const BDD_KBDD& fn, const std::vector<int>& support) const {
    // `support[i]` becomes input i of the mask, so the list must follow the order of the diagram
    // and be no longer than the table has ports.
    unsigned long long mask = 0;
    create_mask_recur(fn, support, /*level=*/0, &mask, /*minterm=*/0);
    return mask;
}

void KORA_VARS::create_mask_recur(const BDD_KBDD& fn, const std::vector<int>& support, int level,
                                  unsigned long long* mask, int minterm) const {
    // By now every variable of the support has been decided and the function is a constant.
    if (level == m_lut_max_data_ports) {
        if (fn == m_bdd_mgr->true_bdd()) *mask |= 1ull << minterm;
        return;
    }
    // Where the function does not test this input, both branches go on with the same function,
    // which repeats the bits for either value.
    BDD_KBDD lower = fn, upper = fn;
    if (level < int(support.size()) && fn.variable() == support[level]) {
        lower = fn.low_child();
        upper = fn.high_child();
        if (are_lut_inputs_inverted()) std::swap(lower, upper);
    }
    create_mask_recur(lower, support, level + 1, mask, minterm);
    // Input `level` weighs 2^level in the bit's index. For the AND of inputs 0 and 1, active high,
    // bits 3, 7, 11 and so on are set; the higher inputs only repeat the pattern.
    create_mask_recur(upper, support, level + 1, mask, minterm + (1 << level));
}

std::unique_ptr<KORA_SOLN> KORA_VARS::save_solution(const BDD_KBDD& root_fn,
                                                    const std::vector<CDB_ATOM_NODE*>& cone, int area,
                                                    int margin) const {
    auto soln = std::make_unique<KORA_SOLN>(cone, area, margin, m_verbose);
    for (const KORA_RESYN_VAR& var : m_var_list) {
        if (var.oterm) {
            soln->add_input(var.oterm, var.iterm, var.boundary_port_id, var.margin, var.ic_rise, var.ic_fall);
        } else {
            add_lut(soln.get(), var.bdd, var.margin);
        }
    }
    // The root goes last because `KORA_SOLN` takes its last table as the new root. No new table
    // reads it, so its margin ranks nothing.
    add_lut(soln.get(), root_fn, /*margin=*/0);
    return soln;
}

void KORA_VARS::add_lut(KORA_SOLN* soln, const BDD_KBDD& fn, int margin) const {
    // The same list orders the table's inputs and the bits of its mask, which keeps the two in
    // step.
    const std::vector<int> support = kora_get_support(fn);
    soln->add_lut(support, create_mask(fn, support), margin);
}

// Debug views

void KORA_VARS::show_support(const BDD_KBDD& fn) const {
    std::string line;
    for (const int id : kora_get_support(fn)) {
        CDB_ATOM_OTERM* source = m_var_list[id].oterm;
        // A new table has no name yet and is shown by its id.
        line += " " + (source ? KORA_DESIGN::Get()->get_name(source) : std::to_string(id));
    }
    kora_msg_debug("%s", line.c_str());
}

void KORA_VARS::show_lut_config(CDB_ATOM_NODE* lut, const char* label) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    if (label) kora_msg_debug("%s %s", label, design->get_name(lut).c_str());
    kora_msg_debug("  LUTMASK: %s",
                   CDB_LUTMASK::get_string_value(lut->get_lutmask(), CDB_LUTMASK::max_num_inputs).c_str());
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) {
        kora_msg_debug("  Iterm: %s", design->get_name(iterm).c_str());
        CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
        kora_msg_debug("  Src oterm: %s", source ? design->get_name(source).c_str() : "NIL");
    }
}
