#include "fitter/kora/retime/kora_rtm_registry.h"

#include <algorithm>

namespace {

KORA_RTM_ATOMS GetRegisters(const KORA_RTM_CONTEXT& context) {
    KORA_RTM_ATOMS atoms;
    for (CDB_ATOM_NODE* atom : context.design->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        if (atom->is_ff()) atoms.push_back(atom);
    }
    return atoms;
}

// Each pair of clocks has many passes, and the timing cells are walked much faster than the atoms.
KORA_RTM_ATOMS GetRegistersIn(const KORA_RTM_CONTEXT& context, TDC_INCR_WNS_DOMAIN domain) {
    KORA_TDB_API* timing = context.tdb_api;
    timing->increm_update_timing();
    KORA_RTM_ATOMS atoms;
    timing->m_tdb_netlist->for_each_cell([&](const TDB_NETLIST_CELL& cell) {
        if (cell.get_kind() == TDB_NETLIST_CELL::REGISTER) atoms.push_back(cell.get_atom());
    });
    context.ForEachInParallel(atoms.size(), [&](size_t i) {
        const bool is_in_box = atoms[i]->get_parent_netlist() != context.design->m_atom_netlist;
        if (is_in_box || !timing->ff_in_domain(atoms[i], &domain, /*update=*/false)) atoms[i] = nullptr;
    });
    std::erase(atoms, nullptr);
    return atoms;
}

}  // namespace

KORA_RTM_REGISTRY::KORA_RTM_REGISTRY(KORA_RTM_CONTEXT& context) : m_context(context) {
    attach_or_detach_observers(true);
}

KORA_RTM_REGISTRY::~KORA_RTM_REGISTRY() {
    attach_or_detach_observers(false);
}

void KORA_RTM_REGISTRY::attach_or_detach_observers(bool attach) {
    m_context.design->m_amm->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, attach);
    m_context.design->m_amm->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_CREATED, this, attach);
}

void KORA_RTM_REGISTRY::CollectFlops() {
    const TDC_INCR_WNS_DOMAIN domain = m_context.algorithm.domain();
    for (CDB_ATOM_NODE* atom :
         domain.is_valid() ? GetRegistersIn(m_context, domain) : GetRegisters(m_context))
        CreateFlop(atom);
    kora_rtm_printf(MSG_D_LEVEL_1, "Collected %d retime-able flops.", int(size()));
}

KORA_RTM_FLOP* KORA_RTM_REGISTRY::CreateFlop(CDB_ATOM_NODE* atom) {
    auto flop = std::make_unique<KORA_RTM_FLOP>(atom);
    if (!flop->m_is_valid) return nullptr;
    if (m_free_slots.empty()) {
        m_free_slots.push_back(unsigned(m_flop_table.size()));
        m_flop_table.emplace_back();
    }
    const unsigned slot = m_free_slots.back();
    m_free_slots.pop_back();
    m_flop_map.make(atom->get_id()) = slot;
    m_flop_table[slot] = std::move(flop);
    return m_flop_table[slot].get();
}

KORA_RTM_FLOP* KORA_RTM_REGISTRY::FindRecord(const CDB_ATOM_NODE* atom) const {
    const unsigned* slot = m_flop_map.find(atom->get_id());
    return slot ? m_flop_table[*slot].get() : nullptr;
}

KORA_RTM_FLOP* KORA_RTM_REGISTRY::GetFlop(const CDB_ATOM_NODE* atom) const {
    KORA_RTM_FLOP* flop = FindRecord(atom);
    return flop && flop->m_is_valid ? flop : nullptr;
}

KORA_RTM_FLOP* KORA_RTM_REGISTRY::GetOrCreateFlop(CDB_ATOM_NODE* atom) {
    return FindRecord(atom) ? GetFlop(atom) : CreateFlop(atom);
}

std::vector<KORA_RTM_FLOP*> KORA_RTM_REGISTRY::GetFlops() const {
    std::vector<KORA_RTM_FLOP*> flops;
    flops.reserve(size());
    for (const std::unique_ptr<KORA_RTM_FLOP>& flop : m_flop_table) {
        if (flop && flop->m_is_valid) flops.push_back(flop.get());
    }
    return flops;
}

void KORA_RTM_REGISTRY::NoteModified(KORA_RTM_FLOP* flop) {
    flop->m_is_modified = true;
    m_changed_atoms.insert(flop->m_atom);
}

KORA_RTM_FLOP* KORA_RTM_REGISTRY::RefreshFlop(CDB_ATOM_NODE* atom) {
    if (KORA_RTM_FLOP* flop = FindRecord(atom)) flop->Refresh();
    return GetOrCreateFlop(atom);
}

CDB_ATOM_NODE* KORA_RTM_REGISTRY::FindExistingFlop(CDB_ATOM_OTERM* driver, const KORA_RTM_FLOP& model,
                                                   const KORA_RTM_ITERMS& excluded_data_inputs) {
    const auto fits = [&](CDB_ATOM_NODE* atom) {
        if (!atom || !atom->is_ff() || GetItermSource(GetDataIn(atom)) != driver) return false;
        return !std::ranges::count(excluded_data_inputs, GetDataIn(atom)) &&
               model.IsEqual(atom, /*ignore_data=*/true);
    };
    const int min_fanout = m_context.settings.min_fanout_caching;
    const bool is_cached =
        min_fanout >= 0 && driver->has_fanout_greater_than(min_fanout, CDB_TRAVERSE::LOCAL);
    if (is_cached) {
        for (const unsigned id : m_driver_flops[driver]) {
            CDB_ATOM_NODE* atom = m_context.design->m_atom_netlist->find_atom(id);
            if (fits(atom)) return atom;
        }
    }
    for (const CDB_ATOM_ITERM* load : driver->fanout(CDB_TRAVERSE::LOCAL)) {
        if (!load->is_used_as(DB_DATAIN) || !fits(load->get_my_node())) continue;
        if (is_cached) m_driver_flops[driver].insert(load->get_my_node()->get_id());
        return load->get_my_node();
    }
    return nullptr;
}

void KORA_RTM_REGISTRY::SweepAndDeleteRTMFlops() {
    if (std::ssize(m_retired_flops) > m_context.settings.flop_free_threshold) m_retired_flops.clear();
}

void KORA_RTM_REGISTRY::create_atom_callback(CDB_ATOM_NODE* atom) {
    if (atom->is_lcell_comb()) ++m_context.counters.luts_added;
    if (!atom->is_ff()) return;
    ++m_context.counters.flops_added;
    m_changed_atoms.insert(atom);
}

void KORA_RTM_REGISTRY::delete_atom_callback(CDB_ATOM_NODE* atom) {
    if (atom->is_lcell_comb()) --m_context.counters.luts_added;
    if (!atom->is_ff()) return;
    --m_context.counters.flops_added;
    m_changed_atoms.erase(atom);
    const unsigned* slot = m_flop_map.find(atom->get_id());
    if (!slot) return;
    KORA_RTM_FLOP* flop = m_retired_flops.emplace_back(std::move(m_flop_table[*slot])).get();
    m_free_slots.push_back(*slot);
    m_flop_map.erase(atom->get_id());
    if (m_on_expiry) m_on_expiry(flop);
    flop->m_is_expired = true;
}
