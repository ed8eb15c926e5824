// From drivers to tried solutions, and tricks on a single driver.
#include <algorithm>
#include <tuple>

#include "fitter/kora/apply/kora_apply_pass.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// A driver's mark counts its turns in one run of passes. Without a limit, tables that bump each other's cells would
// be rebuilt by turns for ever. So would a register go to and fro whose moves help its input and its output by turns.
// The prediction of margins doesn't rule that out: it is wrong for a register in a loop, and the legaliser may put
// the register elsewhere than it was meant to go.
constexpr int ALL_TURNS = 100;

int get_turns(CDB_ATOM_NODE* atom, const AMM_ATOM_ATTR_SPARSE<int>& marks) {
    int turns = 0;
    return marks.get(atom, &turns) ? turns : 0;
}

unsigned atom_id_of(const CDB_ATOM_OTERM* oterm) {
    return oterm->get_my_node()->get_id();
}

// Stable, so that ties don't depend on the standard library.
template <typename T>
void sort_owned(std::vector<std::unique_ptr<T>>& items, bool (*comes_first)(T*, T*)) {
    std::ranges::stable_sort(items, comes_first, &std::unique_ptr<T>::get);
}

}  // namespace

bool kora_cmp_solns(KORA_APPLY_SOLN* a, KORA_APPLY_SOLN* b) {
    if (a->get_margin() != b->get_margin()) return a->get_margin() > b->get_margin();
    return std::tuple(a->get_area(), atom_id_of(a->m_oterm)) <
           std::tuple(b->get_area(), atom_id_of(b->m_oterm));
}

bool kora_cmp_drivers(KORA_APPLY_DRIVER* a, KORA_APPLY_DRIVER* b) {
    return std::tuple(a->get_rank(), atom_id_of(a->m_oterm)) <
           std::tuple(b->get_rank(), atom_id_of(b->m_oterm));
}

bool KORA_APPLY::get_attr(CDB_ATOM_NODE* atom, const ATOM_FLAGS& attr) {
    int value = 0;
    return attr.get(atom, &value) && value != 0;
}

bool KORA_APPLY::is_marked(CDB_ATOM_NODE* atom) const {
    return m_marked && get_turns(atom, *m_marked) >= ALL_TURNS;
}

void KORA_APPLY::get_drivers(TDC_INCR_WNS_DOMAIN* domain) {
    ATOM_FLAGS seen("seen", m_amu);
    std::vector<TDB_NODE*> nodes;
    m_tdb->get_min_margin_nodes(nodes, domain);
    for (TDB_NODE* node : nodes) visit_node(node, seen);
    sort_owned(m_drivers, kora_cmp_drivers);
}

void KORA_APPLY::visit_node(TDB_NODE* node, ATOM_FLAGS& seen) {
    CDB_ATOM_ITERM* iterm = node->get_iterm();
    if (!iterm) return;
    visit_register(iterm);
    visit_source(iterm, seen);
}

// A register is worked on through its own critical input.
void KORA_APPLY::visit_register(CDB_ATOM_ITERM* iterm) {
    CDB_ATOM_NODE* atom = iterm->get_my_node();
    if (!atom->is_ff() || is_marked(atom)) return;
    if (CDB_ATOM_OTERM* oterm = KORA_DESIGN::single_oterm(atom)) visit_driver(oterm, iterm);
}

void KORA_APPLY::visit_source(CDB_ATOM_ITERM* iterm, ATOM_FLAGS& seen) {
    CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
    if (!source || is_marked(source->get_my_node()) || get_attr(source->get_my_node(), seen)) return;
    visit_driver(source, iterm);
    seen.set(source->get_my_node(), 1);
}

void KORA_APPLY::visit_driver(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) {
    if (!oterm->get_my_node()->get_parent_netlist()->is_modifiable()) return;
    std::unique_ptr<KORA_APPLY_DRIVER> driver = m_gen->visit_driver(this, oterm, iterm);
    if (!driver) return;
    driver->m_oterm = oterm;
    driver->m_iterm = iterm;
    driver->m_rank = int(m_drivers.size());
    m_drivers.push_back(std::move(driver));
}

void KORA_APPLY::generate_solutions(KORA_APPLY_DRIVER* driver) {
    const int lab = m_design->GetAtomClusterID(driver->m_oterm->get_my_node(), nullptr, nullptr);
    KORA_APPLY_SOLNS solns;
    m_gen->generate_solutions(this, driver, solns);
    for (std::unique_ptr<KORA_APPLY_SOLN>& soln : solns) {
        soln->m_oterm = driver->m_oterm;
        soln->m_iterm = driver->m_iterm;
        soln->m_apply = this;
        soln->m_gen_lab = lab;
        m_solns.push_back(std::move(soln));
    }
}

// Makes the solutions of one driver pending. False: the trick does not take the driver.
bool KORA_APPLY::generate_for(CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) {
    visit_driver(oterm, iterm);
    if (m_drivers.empty()) return false;
    generate_solutions(m_drivers.front().get());
    free_drivers();
    return true;
}

// Driver by driver until a solution is accepted, which makes the other records stale.
bool KORA_APPLY::try_drivers(bool no_check) {
    const bool accepted = std::ranges::any_of(m_drivers, [&](const auto& driver) {
        generate_solutions(driver.get());
        return try_solns(no_check);
    });
    free_drivers();
    return accepted;
}

// The solutions of all drivers, best first, until one is accepted.
bool KORA_APPLY::try_batch() {
    for (const auto& driver : m_drivers) {
        generate_solutions(driver.get());
        if (m_max_bob > 0 && m_solns.size() > size_t(m_max_bob)) break;
    }
    sort_solutions();
    const bool accepted = try_solns(/*no_check=*/false);
    free_drivers();
    return accepted;
}

void KORA_APPLY::sort_solutions() {
    sort_owned(m_solns, kora_cmp_solns);
}

bool KORA_APPLY::try_solns(bool no_check) {
    const bool accepted = std::ranges::any_of(m_solns, [&](const auto& soln) {
        if (implement(soln.get(), /*finish=*/true, no_check, /*nested=*/false)) return true;
        m_marked->set(soln->m_oterm->get_my_node(), ALL_TURNS);
        return false;
    });
    free_solutions();
    return accepted;
}

void KORA_APPLY::count_turn(const KORA_APPLY_SOLN* soln) {
    if (!m_marked) return;
    CDB_ATOM_NODE* driver = soln->m_oterm->get_my_node();
    const int turns = get_turns(driver, *m_marked) + 1;
    m_marked->set(driver, m_gen->always_mark() ? ALL_TURNS : turns);

    // An atom that took the driver's place goes on with its count.
    if (!soln->m_iterm || soln->m_iterm->get_my_node() == driver) return;
    const CDB_ATOM_OTERM* source = soln->m_iterm->get_source(CDB_TRAVERSE::FLAT);
    if (!source) return;
    CDB_ATOM_NODE* heir = source->get_my_node();
    m_marked->set(heir, std::max(get_turns(heir, *m_marked), turns));
}

bool KORA_APPLY::try_unmarked(bool no_check, bool nested) {
    const bool accepted = std::ranges::any_of(
        m_solns, [&](const auto& soln) { return implement(soln.get(), /*finish=*/true, no_check, nested); });
    free_solutions();
    return accepted;
}

bool KORA_APPLY::apply_one_trick(KORA_SOLN_GENERATOR* gen, CDB_ATOM_OTERM* oterm, bool nested) {
    load_wns_map();
    CDB_ATOM_ITERM* iterm = m_tdb->get_critical_iterm(oterm, nullptr, m_wns_map);
    if (!iterm) return false;
    const PASS pass(*this, gen, PASS::SINGLE);
    return generate_for(oterm, iterm) && try_unmarked(/*no_check=*/false, nested);
}

bool KORA_APPLY::apply_one(KORA_SOLN_GENERATOR* gen, CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm,
                           bool no_check) {
    const PASS pass(*this, gen, PASS::SINGLE);
    load_wns_map();
    if (!generate_for(oterm, iterm)) return false;
    sort_solutions();
    return try_unmarked(no_check, /*nested=*/true);
}

void KORA_APPLY::unit_apply(KORA_SOLN_GENERATOR* gen, CDB_ATOM_NODE* atom, bool no_check) {
    m_tdb->full_update_timing(/*reannotate=*/true);
    load_wns_map();
    m_tdb->show_fmax_crit_path("Before KORA_APPLY::unit_apply");

    TDB_NODE* node = nullptr;
    CDB_ATOM_OTERM* oterm = m_tdb->get_critical_oterm(atom, &node, m_wns_map);
    CDB_ATOM_ITERM* iterm = oterm ? m_tdb->get_critical_iterm(node, nullptr, m_wns_map) : nullptr;
    if (!iterm) {
        kora_msg_debug(oterm ? "No iterm" : "No oterm");
        return;
    }
    const PASS pass(*this, gen, PASS::SINGLE);
    generate_for(oterm, iterm);
    if (m_solns.empty()) {
        kora_msg_debug("No solutions found");
        return;
    }
    m_solns.resize(1);
    try_unmarked(no_check, /*nested=*/false);
}
