/*
 * Holds the process's one set of accessories and hands out its parts, or null while there is none.
 * On construction a set fills the graph from the atom netlist and puts the times, clocks, taint
 * manager and retiming utility on top of it. Constraints of nodes are kept beside these by node
 * id.
 */
#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/rtm.h"
#include "host/timing/tdb_builder.h"
#include "host/timing/tdc.h"
#include "host/timing/tdc_times.h"

namespace {

std::unique_ptr<TDC_ACCESSORIES> current;

}  // namespace

void tdc_create_accessories(CDB_ATOM_NETLIST* netlist, CMP_FACADE*) {
    if (current) MSG_INTERNAL_ERROR::report("!tdc_get_accessories()", "TDC", __FILE__, __LINE__);
    current = std::make_unique<TDC_ACCESSORIES>(netlist);
}

void tdc_delete_accessories() {
    current.reset();
}

TDC_ACCESSORIES* tdc_get_accessories() {
    return current.get();
}

TDC_CLOCK_UTIL* tdc_get_clock_util() {
    return current ? current->get_clock_util() : nullptr;
}

TDC_ATOM_NETLIST_TAINT_MANAGER* tdc_get_atom_netlist_taint_manager() {
    return current ? current->get_taint_manager() : nullptr;
}

// Parts are given references to earlier ones, so the order of the members in the class matters:
// they are built in that order and destroyed in reverse.
TDC_ACCESSORIES::TDC_ACCESSORIES(CDB_ATOM_NETLIST* netlist)
    : m_netlist(netlist),
      m_graph(std::make_unique<TDB_NETLIST>()),
      m_times(std::make_unique<TDC_TIMES>(*m_graph)),
      m_clocks(std::make_unique<TDC_CLOCK_UTIL>(*m_times)),
      m_taint(std::make_unique<TDC_ATOM_NETLIST_TAINT_MANAGER>(netlist, *m_graph)) {
    TDB_BUILDER(*m_graph).build(*netlist);
    create_rtm_utility();
}

// Defined here, where the types that the header only declares are complete, as the unique_ptr
// members need for deletion.
TDC_ACCESSORIES::~TDC_ACCESSORIES() = default;

void TDC_ACCESSORIES::refresh() {
    m_times->update();
}

bool TDC_ACCESSORIES::is_same_clock_subdomain(CDB_ATOM_OTERM* a, CDB_ATOM_OTERM* b) const {
    if (!a || !b || !a->get_my_node()->is_ff() || !b->get_my_node()->is_ff()) return false;
    const CDB_ATOM_ITERM* clock_a = a->get_my_node()->get_input_term_by_type(DB_CLOCK);
    const CDB_ATOM_ITERM* clock_b = b->get_my_node()->get_input_term_by_type(DB_CLOCK);
    if (!clock_a || !clock_b) return false;
    // Two clock inputs without a driver do not count as sharing one, although their null sources
    // would compare equal.
    const CDB_ATOM_OTERM* driver = clock_a->get_source(CDB_TRAVERSE::FLAT);
    return driver && driver == clock_b->get_source(CDB_TRAVERSE::FLAT) &&
           clock_a->is_inverted() == clock_b->is_inverted();
}

void TDC_ACCESSORIES::create_rtm_utility() {
    m_rtm_utility = std::make_unique<RTM_UTILITY>(*m_graph, *m_times);
}

void TDC_ACCESSORIES::discard_rtm_utility() {
    m_rtm_utility.reset();
}

void TDC_ACCESSORIES::set_node_constraint(TDB_NODE* node, bool max_skew, bool may_change) {
    m_constraints[node->get_id()] = {max_skew, may_change};
}

TDC_ACCESSORIES::CONSTRAINT TDC_ACCESSORIES::get_constraint(const TDB_NODE* node) const {
    // A null node, or one without an entry, gets the defaults: no max skew, and it may change.
    const auto found = node ? m_constraints.find(node->get_id()) : m_constraints.end();
    return found == m_constraints.end() ? CONSTRAINT() : found->second;
}
