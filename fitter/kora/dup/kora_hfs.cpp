#include "fitter/kora/h/kora_hfs.h"

#include <algorithm>

#include "fitter/kora/dup/kora_dup_util.h"
#include "fitter/kora/dup/kora_hfs_cluster.h"
#include "fitter/kora/h/kora_apply.h"
#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/h/kora_trial.h"

namespace {

// How much more margin, in ps, a register must have at its inputs than at its output.
constexpr int STRICT_MARGIN_GAP = 2500;
constexpr int MARGIN_GAP = 1000;

// The copy begins where the register is, and in its LAB if it has one. Until then its delays are those of
// an unplaced atom.
void place_beside(CDB_ATOM_NODE* copy, CDB_ATOM_NODE* ff) {
    const int lab = KORA_DESIGN::Get()->GetAtomClusterID(ff, nullptr, nullptr);
    KORA_AMU::Get()->set_location(copy, /*lab=*/-1, ff->get_x(), ff->get_y(), /*anno=*/true);
    KORA_AMU::Get()->add_atom_to_lab(copy, lab, /*ale=*/-1, /*frag=*/-1);
}

}  // namespace

KORA_HFS::KORA_HFS()
    : m_ignore_dont_touch(KORA_RDUP::get_ignore_dont_touch()), m_dup_any(KORA_RDUP::get_dup_any()) {}

void KORA_HFS::run_hfs_rdup(bool strict) {
    std::vector<KORA_HFS_DRIVER> drivers;
    if (!get_rdup_oterms(drivers, strict)) return;
    for (const KORA_HFS_DRIVER& driver : drivers) {
        int count = 1;
        while (split_off_cluster(driver)) ++count;
        kora_msg_debug("Created %d clusters", count);
        if (m_move == MOVE_REGISTER_TOO) place_flop(driver.oterm);
    }
    KORA_DESIGN::Get()->m_tdb_api->update_timing_graph();
}

bool KORA_HFS::get_rdup_oterms(std::vector<KORA_HFS_DRIVER>& drivers, bool strict) const {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    KORA_TDB_API* tdb = design->m_tdb_api;
    const KORA_TDB_API::WNS_MAP wns_map = tdb->get_wns_map();
    const auto has_margin_gap = [&](CDB_ATOM_OTERM* oterm) {
        const int64_t before = tdb->get_ff_input_margin(oterm->get_my_node(), wns_map);
        return before - tdb->get_min_margin(oterm, wns_map) >= (strict ? STRICT_MARGIN_GAP : MARGIN_GAP);
    };
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::FLAT)) {
        if (!atom->is_ff() || KORA_DESIGN::is_tepa_reg(atom)) continue;
        CDB_ATOM_OTERM* oterm = KORA_DESIGN::single_oterm(atom);
        if (!oterm) continue;
        const int limit = m_max_fanout > 0 ? m_max_fanout : design->get_max_fanout(oterm, /*with_node=*/true);
        const bool is_overloaded = limit > 0 && oterm->has_fanout_greater_than(limit, CDB_TRAVERSE::FLAT) &&
                                   (!m_use_hfs || has_margin_gap(oterm));
        const bool is_candidate =
            is_overloaded ||
            (m_max_fanout_bbox > 0 && KORA_HFS_CLUSTER::get_fanout_bbox(oterm) > float(m_max_fanout_bbox));
        if (is_candidate && ok_rdup(oterm)) drivers.push_back({oterm, limit});
    }
    return !drivers.empty();
}

bool KORA_HFS::ok_rdup(CDB_ATOM_OTERM* oterm) const {
    if (!KORA_DUP_UTIL::is_copyable_driver(oterm) || !KORA_DUP_UTIL::has_splittable_loads(oterm))
        return false;
    if (KORA_DESIGN::Get()->m_tdb_api->is_clock_path(oterm->get_my_node())) return false;
    if (!m_dup_any && !KORA_DUP_UTIL::drives_memory(oterm)) return false;
    return m_ignore_dont_touch ||
           !KORA_DESIGN::Get()->is_atom_dont_touch(oterm->get_my_node(), AMM_OP_MOVE,
                                                   /*slm_is_dont_touch=*/true, nullptr);
}

bool KORA_HFS::place_flop(CDB_ATOM_OTERM* oterm) {
    KORA_MDUP move(KORA_MOVE_ONLY, /*verbose=*/false);
    return KORA_APPLY().apply_one_trick(&move, oterm, /*nested=*/true);
}

bool KORA_HFS::split_off_cluster(const KORA_HFS_DRIVER& driver) const {
    std::vector<CDB_ATOM_ITERM*> loads;
    if (!KORA_HFS_CLUSTER(m_verbose).do_cluster(driver.oterm, driver.fanout_limit, m_bbox_limit, loads))
        return false;
    // The last cluster is the register's own: a copy for it would leave the register without work.
    const bool is_last = int(loads.size()) == driver.oterm->get_number_of_fanout(CDB_TRAVERSE::LOCAL);
    return m_move != MOVE_NOTHING && !is_last && try_copy(driver.oterm, loads);
}

bool KORA_HFS::try_copy(CDB_ATOM_OTERM* oterm, const std::vector<CDB_ATOM_ITERM*>& loads) {
    KORA_TRIAL trial;
    CDB_ATOM_OTERM* copy = KORA_AMU::Get()->dup_oterm(oterm, loads);
    if (!copy) return false;
    place_beside(copy->get_my_node(), oterm->get_my_node());
    if (!place_flop(copy)) return false;
    // A LAB with loads on both sides of a boundary may now need a line for the register and one for its copy.
    if (!std::ranges::all_of(KORA_DUP_UTIL::get_load_labs(loads), KORA_BLEGAL::check_rewired_lab))
        return false;
    kora_msg_debug("Loads: %d  Dup: %s", int(loads.size()), KORA_DESIGN::Get()->get_name(copy).c_str());
    trial.keep();
    return true;
}
