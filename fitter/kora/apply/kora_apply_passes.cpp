// The passes over the design: which drivers are offered to a trick, and for how long.
#include "fitter/kora/apply/kora_apply_pass.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_profile_bin.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"

namespace {

// With this limit the fifth stalled sweep is the last, since the loop goes on while the count is 0
// to 4.
constexpr int MAX_STALLS = 4;

}  // namespace

// Repeats a sweep while it accepts something and no more than `max_stalls` sweeps, in a row or not, have
// left the worst slacks as they were.
bool KORA_APPLY::sweep_while_gaining(int max_stalls, const std::function<bool()>& sweep) {
    // Tells whether a sweep accepted something, even if none of them improved the worst slacks.
    bool any = false;
    for (int stalls = 0; stalls <= max_stalls;) {
        const int cost_before = get_wns_cost();
        if (!sweep()) break;
        any = true;
        // The cost must rise to count as a gain, so an equal one is a stall too. A gain does not
        // reset the count: stalls spread over a long run add up and end it as surely as stalls in
        // a row.
        if (get_wns_cost() <= cost_before) ++stalls;
    }
    return any;
}

// The worst paths

void KORA_APPLY::apply_crit_paths(KORA_SOLN_GENERATOR* gen, TDC_INCR_WNS_DOMAIN* domain) {
    apply_crit_paths(GENERATORS{gen}, domain);
}

void KORA_APPLY::apply_crit_paths(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain) {
    if (m_use_racad) KORA_RACAD_MGR::apply_racad(/*prepare=*/false);
    load_wns_map();  // with the skews, or the first try would be judged against timing without them
    m_tdb->show_fmax_crit_path("Before KORA_APPLY::apply_crit_paths");
    check_slack(/*at_end=*/true);
    apply_domains(gens, domain);
    m_tdb->show_fmax_crit_path("After KORA_APPLY::apply_crit_paths");
    // Taken away only after the second report, so that both reports show the timing under the same
    // conditions.
    if (m_use_racad) KORA_RACAD_MGR::remove_racad();
}

// With a null domain, the list of domains is fetched once and each one is worked on until its
// sweeps stop paying, before the next has its turn.
void KORA_APPLY::apply_domains(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain) {
    const KORA_PROFILE_BIN bin("kora_apply_domains", "kora_opto");
    if (domain) {
        apply_crit_paths_outer(gens, domain);
        return;
    }
    std::vector<TDC_INCR_WNS_DOMAIN> domains;
    m_tdb->get_wns_domains(domains);
    for (TDC_INCR_WNS_DOMAIN& each : domains) apply_crit_paths_outer(gens, &each);
}

bool KORA_APPLY::apply_crit_paths_outer(const GENERATORS& gens, TDC_INCR_WNS_DOMAIN* domain) {
    return sweep_while_gaining(MAX_STALLS, [&] {
        bool changed = false;
        // The compound assignment calls the function whatever changed holds, so a success of one
        // trick does not keep the later ones from their turn in the same sweep.
        for (KORA_SOLN_GENERATOR* gen : gens) changed |= apply_crit_paths_inner(gen, domain);
        return changed;
    });
}

// Each pass accepts one change at most, since another path may be the worst after it.
bool KORA_APPLY::apply_crit_paths_inner(KORA_SOLN_GENERATOR* gen, TDC_INCR_WNS_DOMAIN* domain) {
    // The marks last for this call only. The next trick, or the same one in the next sweep, starts
    // with no driver marked.
    const PASS pass(*this, gen, PASS::RUN);
    int passes = 0;
    // A limit of 0 or less means none. With a limit of 4 the loop ends after the fourth accepted
    // change, and a round that accepts nothing ends it earlier.
    while (gen->m_max_passes <= 0 || passes < gen->m_max_passes) {
        get_drivers(domain);
        if (!(gen->m_greedy ? try_drivers(/*no_check=*/false) : try_batch())) break;
        ++passes;
    }
    return passes > 0;
}

// All paths within a range of the worst

void KORA_APPLY::apply_tns(KORA_SOLN_GENERATOR* gen, int crit_range, int max_iter, bool use_new) {
    apply_tns(GENERATORS{gen}, crit_range, max_iter, use_new);
}

void KORA_APPLY::apply_tns(const GENERATORS& gens, int crit_range, int max_iter, bool use_new) {
    load_wns_map();
    m_tdb->show_fmax_crit_path("Before KORA_APPLY::apply_tns");
    apply_tns_outer(gens, crit_range, max_iter, use_new);
    m_tdb->show_fmax_crit_path("After KORA_APPLY::apply_tns");
}

// A round without a change breaks out before it is counted, so the result is true exactly when the
// first round accepted something. With max_iter at 1, each trick gets one turn.
bool KORA_APPLY::apply_tns_outer(const GENERATORS& gens, int crit_range, int max_iter, bool use_new) {
    const KORA_PROFILE_BIN bin("KORA_APPLY::apply_tns_outer");
    int iterations = 0;
    for (; iterations < max_iter; ++iterations) {
        bool changed = false;
        for (KORA_SOLN_GENERATOR* gen : gens)
            changed |= use_new ? apply_tns_inner_new(gen, crit_range) : apply_tns_inner(gen, crit_range);
        if (!changed) break;
    }
    return iterations > 0;
}

bool KORA_APPLY::apply_tns_inner(KORA_SOLN_GENERATOR* gen, int crit_range) {
    const PASS pass(*this, gen, PASS::RUN);
    ATOM_FLAGS seen("seen", m_amu);  // over all sweeps: a source is offered once
    bool changed = false;
    while (sweep_nodes(crit_range, seen)) changed = true;
    return changed;
}

// Works in two steps, since accepted changes can delete atoms: the inputs in range are first
// recorded as atom, port and index, and only then are tricks tried. The result is false once a
// sweep accepts nothing, which ends the loop of the caller.
bool KORA_APPLY::sweep_nodes(int crit_range, ATOM_FLAGS& seen) {
    for (const CDB_ATOM_ITERM* iterm : get_inputs_in_range(crit_range))
        add_candidate(iterm->get_my_node(), iterm->get_port_type(), iterm->get_port_index());

    bool changed = false;
    for (const CANDIDATE& input : m_cands) {
        if (!is_worth_work(input.iterm(), crit_range)) continue;
        visit_register(input.iterm());
        changed |= try_drivers(/*no_check=*/false);
        // The source is offered only now, as a record made earlier could lead to deleted atoms.
        if (input.iterm()) visit_source(input.iterm(), seen);
        changed |= try_drivers(/*no_check=*/false);
    }
    clear_candidates();
    return changed;
}

// One pass spans all the sweeps, so a source marked in an early sweep is left out when a later one
// gathers its candidates. The flags in sweep_sources, by contrast, start afresh with each sweep.
bool KORA_APPLY::apply_tns_inner_new(KORA_SOLN_GENERATOR* gen, int crit_range) {
    const PASS pass(*this, gen, PASS::RUN);
    return sweep_while_gaining(MAX_STALLS, [&] { return sweep_sources(crit_range); });
}

bool KORA_APPLY::sweep_sources(int crit_range) {
    ATOM_FLAGS seen("seen", m_amu);
    // Leads each critical input back to the atom that drives it, across the hierarchy. Three
    // critical inputs fed by one atom give one candidate, because the atom is flagged when it is
    // first added. Inputs without a driver, or with one that is not a BLE, are passed over.
    for (const CDB_ATOM_ITERM* iterm : get_inputs_in_range(crit_range)) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        CDB_ATOM_NODE* atom = source ? source->get_my_node() : nullptr;
        if (!atom || !atom->is_ble()) continue;
        if (is_marked(atom) || get_attr(atom, seen)) continue;
        add_candidate(atom, source->get_port_type(), source->get_port_index());
        seen.set(atom, 1);
    }

    bool changed = false;
    for (const CANDIDATE& source : m_cands) {
        // An earlier candidate's change may have deleted this atom.
        if (!source.oterm()) continue;
        // Spares the look at its loads, none of which has less slack.
        if (m_tns_only_neg && m_tdb->get_real_wns_sum(source.oterm(), /*update=*/true) == 0) continue;
        // The load is picked anew from the current map, as the input that brought the source into
        // the list may no longer be its most critical one, or may be gone.
        CDB_ATOM_ITERM* iterm = m_tdb->get_critical_iterm(source.oterm(), nullptr, m_wns_map);
        if (!is_worth_work(iterm, crit_range)) continue;
        visit_driver(source.oterm(), iterm);
        changed |= try_drivers(/*no_check=*/false);
    }
    clear_candidates();
    return changed;
}

// Keeps the input nodes of the range and drops the margins, because is_worth_work looks each
// margin up again when the input's turn comes.
std::vector<CDB_ATOM_ITERM*> KORA_APPLY::get_inputs_in_range(int crit_range) {
    std::vector<std::pair<TDB_NODE*, int>> nodes;
    m_tdb->get_crit_range_nodes(crit_range, nodes);
    std::vector<CDB_ATOM_ITERM*> inputs;
    for (const auto& [node, margin] : nodes) {
        if (node->get_iterm()) inputs.push_back(node->get_iterm());
    }
    return inputs;
}

// Asked when an input's turn has come: changes accepted since the sweep began count.
bool KORA_APPLY::is_worth_work(CDB_ATOM_ITERM* iterm, int crit_range) const {
    const std::optional<int> margin = get_margin(iterm, m_wns_map);
    // The range includes its end: with 200, a margin of 200 is worked on and 201 is not. An input
    // without a margin is turned down.
    if (!margin || *margin > crit_range) return false;
    // With m_tns_only_neg set, a sum of exactly 0 is not enough; it must be negative.
    return !m_tns_only_neg || m_tdb->get_real_wns_sum(iterm, /*update=*/true) < 0;
}

// Each driver once

void KORA_APPLY::apply_post_dfs(KORA_SOLN_GENERATOR* gen) {
    load_wns_map();
    m_tdb->show_fmax_crit_path("Before KORA_APPLY::apply_post_dfs");
    apply_post_dfs_inner(gen);
    m_tdb->show_fmax_crit_path("After KORA_APPLY::apply_post_dfs");
}

void KORA_APPLY::apply_post_dfs_inner(KORA_SOLN_GENERATOR* gen) {
    const KORA_PROFILE_BIN bin("kora_apply_post_dfs", "kora_opto");
    const PASS pass(*this, gen, PASS::RUN);
    std::vector<TDB_NODE*> nodes;
    m_tdb->get_post_dfs_nodes(nodes, cfg_get_int_value("kora_apply_dfs_cr", 1600), &m_wns_map);
    kora_msg_debug("Found %d post-dfs nodes", int(nodes.size()));
    // The nodes are turned into candidates before the first trick is tried, so that no node
    // pointer is used after the netlist has begun to change. Nodes that are not outputs are left
    // out.
    for (const TDB_NODE* node : nodes) {
        if (const CDB_ATOM_OTERM* oterm = node->get_oterm())
            add_candidate(oterm->get_my_node(), oterm->get_port_type(), oterm->get_port_index());
    }

    int accepted = 0;
    for (const CANDIDATE& driver : m_cands) {
        if (driver.oterm()) visit_driver(driver.oterm(), nullptr);
        accepted += try_drivers(/*no_check=*/true);
    }
    clear_candidates();
    kora_msg_debug("Accepted %d post-dfs tricks", accepted);
}

// Candidates

CDB_ATOM_ITERM* KORA_APPLY::CANDIDATE::iterm() const {
    // Looks the terminal up at each call instead of keeping a pointer. A deleted atom has been set
    // to null by delete_atom_callback, and the result is then null.
    return atom ? atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(port), index) : nullptr;
}

CDB_ATOM_OTERM* KORA_APPLY::CANDIDATE::oterm() const {
    return atom ? atom->get_output_term_by_type(DB_OUTPUT_PORT_TYPE(port), index) : nullptr;
}

void KORA_APPLY::add_candidate(CDB_ATOM_NODE* atom, int port, int index) {
    // The first candidate of a list starts the reports of deleted atoms. Each list must end with
    // clear_candidates, or the next one would begin with old entries.
    if (m_cands.empty()) m_amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
    // The size before the push is the index that the new entry will have, so this line must stay
    // ahead of the next.
    m_cands_of_atom.emplace(atom, m_cands.size());
    m_cands.push_back({atom, port, index});
}

void KORA_APPLY::clear_candidates() {
    m_amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, false);
    m_cands.clear();
    m_cands_of_atom.clear();
}

// Blanks the entries of the atom rather than erasing them. Deletions arrive while a sweep is
// looping over m_cands, and erasing would invalidate that loop and shift the stored indices. An
// atom may have several entries, one for each recorded terminal.
void KORA_APPLY::delete_atom_callback(CDB_ATOM_NODE* atom) {
    const auto [first, last] = m_cands_of_atom.equal_range(atom);
    for (auto entry = first; entry != last; ++entry) m_cands[entry->second].atom = nullptr;
}
