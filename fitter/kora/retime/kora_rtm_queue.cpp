#include "fitter/kora/retime/kora_rtm_queue.h"

#include <algorithm>

#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

constexpr unsigned ANY_CELL_BUT_INVERTER = ALLOW_ARITH | ALLOW_EXT | REJECT_INVERTER;

bool HasAsynchClearLink(const KORA_RTM_FLOP* flop) {
    const CDB_ATOM_ITERM* clear = flop->m_atom->get_input_term_by_type(DB_ACLR);
    return clear && clear->is_connected();
}

}  // namespace

unsigned KORA_RTM_QUEUE::GetQueueSize(const KORA_RTM_SETTINGS& settings, size_t flops) {
    const auto share = std::uint64_t(double(unsigned(settings.flop_range) * flops) * 0.01);
    const auto size = std::min<std::uint64_t>(share, unsigned(settings.max_queue_size));
    const unsigned floor = settings.max_non_crit_accepts;
    return unsigned(size < floor ? std::min<std::uint64_t>(flops, floor) : size);
}

std::vector<RTM_PAIR> KORA_RTM_QUEUE::RefreshFlops(KORA_RTM_RANKING& ranking) {
    std::vector<RTM_PAIR> pairs;
    VISITED visited_forward, visited_backward;
    while (pairs.empty()) {
        KORA_RTM_FLOP* flop = ranking.Next();
        if (!flop) break;
        const bool forward = flop->in_margin() > flop->out_margin();
        VISITED& visited = forward ? visited_forward : visited_backward;
        for (CDB_ATOM_OTERM* output : forward ? GetFanoutNodes(*flop) : GetFaninNode(*flop)) {
            if (!visited.insert(output).second) continue;
            if (const std::optional<RTM_PAIR> pair = ProcessNode(output, forward, visited))
                pairs.push_back(*pair);
        }
    }
    std::sort(pairs.begin(), pairs.end());
    Print(pairs);
    return pairs;
}

// The outputs of the tables that the register's most critical paths enter.
KORA_RTM_QUEUE::OUTPUTS KORA_RTM_QUEUE::GetFanoutNodes(KORA_RTM_FLOP& flop) const {
    if (!flop.m_critical_luts) flop.m_critical_luts = FindCriticalLuts(flop);
    OUTPUTS outputs;
    for (const unsigned id : *flop.m_critical_luts) {
        CDB_ATOM_NODE* lut = m_context.design->m_atom_netlist->find_atom(id);
        if (!lut || !IsRetimableComb(m_context, lut, ANY_CELL_BUT_INVERTER)) continue;
        CDB_ATOM_OTERM* output =
            HasLoads(GetCombOut(lut)) ? GetCombOut(lut) : lut->get_output_term_by_type(DB_SUM_OUT);
        if (output) outputs.push_back(output);
    }
    return outputs;
}

// The threads only read timing: the test for what may be touched fills a cache, and is left to the caller.
std::vector<unsigned> KORA_RTM_QUEUE::FindCriticalLuts(const KORA_RTM_FLOP& flop) const {
    const KORA_RTM_SETTINGS& settings = m_context.settings;
    if (flop.m_q->has_fanout_greater_than(settings.flop_dup_max_fanout, CDB_TRAVERSE::LOCAL)) return {};

    constexpr unsigned NONE = 0;
    const KORA_RTM_ITERMS loads = GetLoads(flop.m_q);
    std::vector<unsigned> ids(loads.size(), NONE);
    const auto look_at = [&](size_t i) {
        if (!loads[i]->get_my_node()->is_lcell_comb()) return;
        TDB_NODE* node = m_context.tdb_api->get_tdb_node_from_iterm(loads[i]);
        if (m_context.tdb_api->get_node_min_margin(node, m_context.wns.map(), /*update=*/false) ==
            flop.out_margin())
            ids[i] = loads[i]->get_my_node()->get_id();
    };
    if (std::ssize(loads) > settings.parallel_threshold_fanout) {
        m_context.ForEachInParallel(loads.size(), look_at);
    } else {
        for (size_t i = 0; i < loads.size(); ++i) look_at(i);
    }
    std::erase(ids, NONE);
    return ids;
}

// The output of the table from which the register's most critical path comes.
KORA_RTM_QUEUE::OUTPUTS KORA_RTM_QUEUE::GetFaninNode(const KORA_RTM_FLOP& flop) const {
    if (flop.m_crit_pin == ASYNCH_CLEAR) return {};
    CDB_ATOM_OTERM* source = GetItermSource(flop.GetCriticalInput());
    if (!source || !IsRetimableComb(m_context, source->get_my_node(), ANY_CELL_BUT_INVERTER)) return {};
    return {source};
}

std::optional<RTM_PAIR> KORA_RTM_QUEUE::ProcessNode(CDB_ATOM_OTERM* output, bool forward,
                                                    VISITED& visited) const {
    const OUTPUTS cells = output->is_used_as(DB_SUM_OUT) ? GetChain(output) : OUTPUTS{output};
    visited.insert(cells.begin(), cells.end());
    if (m_history.IsClosed(cells[0]->get_my_node(), forward)) return {};

    MOVERS movers;
    for (const CDB_ATOM_OTERM* cell : cells) {
        if (!(forward ? AddFaninFlops(cell, movers) : AddFanoutFlops(cell, movers))) return {};
    }
    const auto cleared = std::ranges::count_if(movers.contenders, HasAsynchClearLink);
    if (movers.contenders.empty() || (cleared != 0 && cleared != std::ssize(movers.contenders))) return {};

    KORA_RTM_FLOP* flop = *std::ranges::min_element(movers.contenders, KORA_RTM_FLOP_PTR_LT());
    const int margin = forward ? flop->out_margin() : flop->in_margin();
    const RTM_PAIR pair{cells[0], flop, margin, std::int64_t(movers.spare_margin) - margin, forward};
    if (!m_context.IsUneven(pair.imbalance) || !m_context.IsInCritRange(margin)) return {};
    if (!m_history.IsWorthTrying(pair)) return {};
    if (!forward && AddsFlopsInVain(cells, *flop)) return {};
    return pair;
}

// Behind wide multiplexers each move back multiplies the registers. Where the paths are in time, only the nearly
// worst are worth that: they hold back a clock that could be faster than it has to be.
bool KORA_RTM_QUEUE::AddsFlopsInVain(const OUTPUTS& cells, const KORA_RTM_FLOP& flop) const {
    constexpr int NEARLY_THE_WORST = 300;  // ps of margin
    if (flop.in_margin() < NEARLY_THE_WORST || m_context.tdb_api->get_min_slack(flop.m_atom) < 0)
        return false;
    size_t before = 0, after = 0;
    for (const CDB_ATOM_OTERM* cell : cells) {
        before += GetLoads(cell).size();
        after += GetDrivenInputs(cell->get_my_node()).size();
    }
    return after > before;
}

// With its margins up to date; null for an atom that is no movable register.
KORA_RTM_FLOP* KORA_RTM_QUEUE::GetFlop(const CDB_ATOM_NODE* atom) const {
    KORA_RTM_FLOP* flop = m_registry.GetFlop(atom);
    if (flop) flop->Follow(m_context.wns);
    return flop;
}

// False: something that is no movable register drives the cell.
bool KORA_RTM_QUEUE::AddFaninFlops(const CDB_ATOM_OTERM* output, MOVERS& movers) const {
    for (CDB_ATOM_ITERM* input : GetDrivenInputs(output->get_my_node())) {
        KORA_RTM_FLOP* flop = GetFlop(GetItermSource(input)->get_my_node());
        if (!flop) return false;
        if (m_context.GetMargin(input) != flop->out_margin()) continue;
        movers.contenders.push_back(flop);
        movers.spare_margin = std::min(movers.spare_margin, flop->in_margin());
    }
    return true;
}

// False: the output drives something that is no movable register, or a register twice.
bool KORA_RTM_QUEUE::AddFanoutFlops(const CDB_ATOM_OTERM* output, MOVERS& movers) const {
    for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::LOCAL)) {
        KORA_RTM_FLOP* flop = GetFlop(load->get_my_node());
        if (!flop || flop->pins().GetDrivenBy(output) != PinBit(get_pin_type(load))) return false;
        if (get_pin_type(load) == flop->m_crit_pin) movers.contenders.push_back(flop);
        movers.spare_margin = std::min(movers.spare_margin, flop->out_margin());
    }
    return true;
}

void KORA_RTM_QUEUE::Print(const std::vector<RTM_PAIR>& pairs) const {
    m_context.Debug("Found %d flops for retiming.", int(pairs.size()));
    if (!kora_rtm_printf(MSG_D_LEVEL_3, "Retime Flop List {")) return;
    for (const RTM_PAIR& pair : pairs) {
        kora_rtm_printf(MSG_D_LEVEL_3, "  LUT: %d, Flop: %d, Cost: %s", pair.lut()->get_id(), pair.flop->m_id,
                        pair.flop->CostStr().c_str());
    }
    kora_rtm_printf(MSG_D_LEVEL_3, "}");
}
