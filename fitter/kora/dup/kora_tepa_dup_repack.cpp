// Tidying up: registers go back onto their LUTs, and equal registers at one point become one.
#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_convex_hull.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_tepa_dup.h"

namespace {

// Each move can shift the slack of connected registers, so a repack refused in one round may pass
// in the next; the cap ends the rounds even if registers still move.
constexpr int MAX_REPACK_ROUNDS = 4;

bool inputs_are_equal(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) {
    // A missing input matches only another missing one, and an unconnected input only another
    // unconnected one.
    if (!a || !b) return a == b;
    if (!a->is_connected() || !b->is_connected()) return a->is_connected() == b->is_connected();
    // Behind a hierarchy boundary there may be no driver: then only the same pin is the same signal.
    const auto get_driver = [](const CDB_ATOM_ITERM* input) {
        const CDB_ATOM_OTERM* driver = input->get_source(CDB_TRAVERSE::FLAT);
        return driver ? driver : input->get_source(CDB_TRAVERSE::LOCAL);
    };
    // Constants match by value, whatever drives them, so this must come before the comparison of
    // drivers.
    if (a->is_vcc_or_gnd() && b->is_vcc_or_gnd()) return a->is_logical_vcc() == b->is_logical_vcc();
    return get_driver(a) == get_driver(b) && a->is_inverted() == b->is_inverted() &&
           KORA_DESIGN::is_global_signal(a) == KORA_DESIGN::is_global_signal(b);
}

bool may_merge(CDB_ATOM_NODE* ff) {
    return !KORA_DESIGN::Get()->is_atom_dont_touch(ff, AMM_OP_MERGE_REGISTERS, /*slm_is_dont_touch=*/true,
                                                   nullptr);
}

bool may_power_up_either_way(const CDB_ATOM_NODE* ff) {
    return cut_cga_get_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, /*when_unset=*/false);
}

}  // namespace

void KORA_TEPA_DUP::repack_flops() {
    if (!m_settings.repack_ffs) return;
    bool changed = true;
    for (int round = 0; changed && round < MAX_REPACK_ROUNDS; ++round) {
        // try_repack judges by this limit, so it is set anew before each round.
        get_netlist_slack_limit(m_settings.repack_margin);
        changed = false;
        for (CDB_ATOM_NODE* atom : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
            if (atom->is_ff()) changed |= repack_flop(atom);
        }
    }
    kora_msg_debug("TEPA_DUP: number_of_registers_repacked = %d", m_registers_repacked);
}

// Onto the LUT that feeds it, or else onto the only one that it feeds.
bool KORA_TEPA_DUP::repack_flop(CDB_ATOM_NODE* ff) {
    if (dont_move_flop(ff) || KORA_DESIGN::is_tepa_reg(ff)) return false;
    const CDB_ATOM_NODE* driver = kora_get_lut_atom(ff);
    if (driver && try_repack(ff, driver, /*dump=*/true)) {
        // A LUT with other loads does not make a packed pair, as in is_packed_ff, so the move
        // stands but is not counted.
        m_registers_repacked += count_loads(driver, CDB_TRAVERSE::FLAT) == 1;
        return true;
    }
    if (count_loads(ff, CDB_TRAVERSE::FLAT) != 1) return false;
    const CDB_ATOM_NODE* load = (*get_loads(ff, CDB_TRAVERSE::FLAT).begin())->get_my_node();
    if (!load->is_lcell_comb() || !try_repack(ff, load, /*dump=*/false)) return false;
    ++m_registers_repacked;
    return true;
}

// The move stays when the register is not critical afterwards, or lost little.
bool KORA_TEPA_DUP::try_repack(CDB_ATOM_NODE* ff, const CDB_ATOM_NODE* lut, bool dump) {
    const KORA_GRID_POINT here = get_location(ff), goal = kora_get_grid_point(lut).value_or(here);
    if (goal == here || !kora_may_be_at(ff, goal)) return false;
    const int old_slack = get_min_slack(ff);
    move_flop(ff, goal);
    const int new_slack = get_min_slack(ff);
    // Both tests must hold for the move to be undone. With limit -400 and repack_slack 30, going
    // from -410 to -435 stays, since -435 is not below -440; -450 goes back. A register that ends
    // at -400 or above stays however much it lost. The subtraction is in 64 bits so that it cannot
    // overflow.
    if (new_slack < m_netlist_slack_limit && new_slack < int64_t(old_slack) - m_settings.repack_slack) {
        move_flop(ff, here);
        return false;
    }
    if (dump) {
        m_dump_file.printf("Repack %6d (%d,%d) -> (%d,%d), ff_slack=%6d new_slack%6d\n", ff->get_id(), here.x,
                           here.y, goal.x, goal.y, old_slack, new_slack);
    }
    return true;
}

void KORA_TEPA_DUP::remerge_flops() {
    if (!m_settings.remerge_ffs) return;
    std::vector<CDB_ATOM_NODE*> twins;
    for (CDB_ATOM_NODE* ff : m_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        // Equal registers share the driver of their data input, so the fanout of that driver
        // yields the candidates and no search over all pairs is needed.
        const CDB_ATOM_ITERM* data = ff->is_ff() ? ff->get_input_term_by_type(DB_DATAIN) : nullptr;
        const CDB_ATOM_OTERM* driver = data ? data->get_source(CDB_TRAVERSE::FLAT) : nullptr;
        if (!driver || !ff->get_single_oterm() || is_off_limits(ff, m_settings.dont_duplicate_tepa_ffs))
            continue;

        // First all of them, each once: a merge changes the driver's loads, and may delete the driver.
        twins.clear();
        for (const CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::FLAT)) {
            if (load->is_used_as(DB_DATAIN) && can_remerge(ff, load->get_my_node()))
                twins.push_back(load->get_my_node());
        }
        for (CDB_ATOM_NODE* twin : twins) {
            // The loads move to the kept register before the twin is deleted; a twin without an
            // output has none to move.
            if (CDB_ATOM_OTERM* q = twin->get_single_oterm())
                m_amu->move_all_loads(q, ff->get_single_oterm());
            m_amu->delete_node(twin);
            ++m_remerged_registers;
        }
        // is_off_limits asks m_tdb about the next register, so the timing graph has to follow the
        // netlist edits first.
        m_tdb->update_timing_graph();
    }
    kora_msg_debug("TEPA_DUP: m_remerged_registers = %d", m_remerged_registers);
}

// A register for which is_tepa_reg holds can merge only into another such register, and not at all
// when dont_duplicate_tepa_ffs is set.
bool KORA_TEPA_DUP::can_remerge(CDB_ATOM_NODE* keeper, CDB_ATOM_NODE* other) const {
    // The register with the smaller id is kept. That rules out merging one with itself, and a pair
    // can merge in one direction only: with ids 12, 30 and 45, register 12 can take both others.
    // Equal placement means a real point here, since remerge_flops has already rejected an
    // unplaced keeper.
    return other->get_id() > keeper->get_id() && kora_get_placement(other) == kora_get_placement(keeper) &&
           other->get_parent_netlist() == keeper->get_parent_netlist() &&
           m_design->get_partition_id(other) == m_design->get_partition_id(keeper) &&
           kora_have_same_region(keeper, other) && ffs_are_equal(keeper, other) &&
           may_power_up_either_way(other) == may_power_up_either_way(keeper) &&
           !is_off_limits(other, m_settings.dont_duplicate_tepa_ffs || !KORA_DESIGN::is_tepa_reg(keeper)) &&
           may_merge(keeper) && may_merge(other);
}

bool KORA_TEPA_DUP::ffs_are_equal(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) {
    if (!a->is_ff() || !b->is_ff() || a->get_ordered_input_count() != b->get_ordered_input_count())
        return false;
    // All ordered inputs must match, not just the data; the equal counts make each slot valid in
    // both registers.
    for (unsigned slot = 0; slot < a->get_ordered_input_count(); ++slot) {
        if (!inputs_are_equal(a->get_ordered_input_term(slot), b->get_ordered_input_term(slot))) return false;
    }
    return true;
}
