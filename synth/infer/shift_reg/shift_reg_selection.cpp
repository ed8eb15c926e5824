/*
 * Picks the chains of a netlist, either from a ranking or in one pass over the registers. The
 * ranking hands out the start with the highest promise, the exact search measures what is really
 * there, and the chain is accepted or its start goes back with the lower metric. Accepted chains
 * are marked at once, so each later search sees which registers are gone. The single pass neither
 * ranks nor marks, and has the search do its middle check instead.
 */
#include "synth/infer/shift_reg/shift_reg_selection.h"

#include <functional>
#include <map>
#include <optional>

#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_estimate.h"
#include "synth/infer/shift_reg/shift_reg_tap_search.h"

namespace {

// The registers that may begin a chain, by the metric that they promise: the best first, and equal ones in the
// order of entering.
class RANKING {
public:
    // The estimates come in the order of the registers' numbers, so the index must also count
    // those left out for having no tap size.
    explicit RANKING(const SHIFT_REG_REGISTERS& registers) : m_letdowns(registers.size()) {
        for (int index = 0; const SHIFT_REG_ESTIMATE& estimate : shift_reg_estimate_taps(registers)) {
            if (estimate.tap_size > 0)
                m_ranks.emplace(compute_metric(estimate.tap_size, estimate.tap_count), index);
            ++index;
        }
    }

    // When taken, the metric is what was promised; when handed to reinsert, it is what the search
    // found.
    struct ENTRY {
        int metric;
        int index;
    };

    // The entry is removed, so a register competes again only through reinsert.
    std::optional<ENTRY> take_best() {
        while (!m_ranks.empty()) {
            const auto [metric, index] = *m_ranks.begin();
            m_ranks.erase(m_ranks.begin());
            const LETDOWNS& letdowns = m_letdowns[index];
            // Say a register was passed 64 times, the last time with metric 40, and is ranked at
            // 100. It goes back at 40 without a search. When it comes up again, 40 is not above 40
            // and it is handed out. A new rank is always lower than the old one, so the loop ends.
            if (letdowns.count < MANY_LETDOWNS || metric <= letdowns.last_metric) return ENTRY{metric, index};
            m_ranks.emplace(letdowns.last_metric, index);
        }
        return std::nullopt;
    }

    // The search from the register found less than it promised.
    void reinsert(ENTRY entry, const SHIFT_REG_TAP_SEARCH& search) {
        m_ranks.emplace(entry.metric, entry.index);
        const CDB_SGATE_NODE* dff = search.get_last_dff();
        // Goes back from the end over all registers of the chain found: 4 taps at distance 3 make
        // 12 steps. The gate reached after the last step is not looked up, so it need not be a
        // register.
        for (int left = search.get_tap_distance() * search.get_number_of_taps(); left > 0; --left) {
            LETDOWNS& letdowns = m_letdowns[SHIFT_REG_REGISTERS::get_index(dff)];
            // The count grows over all searches, while the metric is that of the latest one.
            letdowns = {letdowns.count + 1, entry.metric};
            dff = shift_reg_get_previous(dff);
        }
    }

private:
    // When a chain has lost its end to another, all its registers promise too much, and a search from each would
    // take quadratic time. One that so many such searches have passed is ranked behind them without its own.
    static constexpr int MANY_LETDOWNS = 64;
    struct LETDOWNS {
        int count = 0;
        int last_metric = 0;
    };

    std::multimap<int, int, std::greater<int>> m_ranks;  // from metric to register
    std::vector<LETDOWNS> m_letdowns;                    // by register
};

void trace_rejection(const char* cause) {
    infer_msg_debug(" Register will not be processed: - %s", cause);
}

void trace_comparison(const SHIFT_REG_TAP_SEARCH& search, int metric, int stored) {
    // Follows the choice in try_register: only a metric below the stored one sends the register
    // back, an equal or higher one is taken.
    const std::string relation = metric == stored
                                     ? "same as stored"
                                     : (metric < stored ? "< stored " : "> stored ") + std::to_string(stored);
    infer_msg_debug("  Found shift register with metric %d %s (tap distance %d, count %d). %s", metric,
                    relation.c_str(), search.get_tap_distance(), search.get_number_of_taps(),
                    metric < stored ? "Reinsert in map" : "Take it");
}

void trace_chain(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain) {
    infer_msg_debug(" 1bit wide shift register found. First dff %s - tap distance: %d - number of taps: %d",
                    chain.get_first_dff()->get_string_hpath().c_str(), chain.get_tap_distance(),
                    chain.get_number_of_taps());
}

// Null unless the register's chain is as good as was stored; a worse one goes back to compete again.
std::unique_ptr<OPT_SHIFT_REG_POTENTIAL_CANDIDATE> try_register(const SHIFT_REG_REGISTERS& registers,
                                                                int index, int stored, RANKING& ranking) {
    const bool verbose = registers.get_settings().verbose;
    CDB_SGATE_NODE* dff = registers.get_dff(index);
    // Marking a chain doesn't remove its registers from the ranking. They drop out here when their
    // turn comes.
    if (registers.is_used(dff)) {
        if (verbose) infer_msg_debug("Register %s is already used", dff->get_string_hpath().c_str());
        return nullptr;
    }
    if (verbose) {
        infer_msg_debug("Processing register: %s. Stored best solution metric %d",
                        dff->get_string_hpath().c_str(), stored);
    }
    SHIFT_REG_TAP_SEARCH search(registers, dff);
    // A start whose search fails is not put back, so it is out for good.
    if (!search.find_shift_register(/*skip_middle_check=*/true, /*allow_adjust=*/false)) {
        if (verbose) trace_rejection("structure rejected");
        return nullptr;
    }
    // The same formula as for the estimate, or the two numbers could not be compared.
    const int metric = compute_metric(search.get_tap_distance(), search.get_number_of_taps());
    if (verbose) trace_comparison(search, metric, stored);
    // Promised 96 and found 60, the register goes back at 60, and every start that still promises
    // more is tried before it. Taking it now could use up registers that a better chain needs.
    if (metric < stored) {
        ranking.reinsert({metric, index}, search);
        return nullptr;
    }
    auto chain = search.make_chain();
    chain->m_ramstyle = search.get_ramstyle();
    return chain;
}

}  // namespace

// Each round removes an entry, and one comes back only with a lower metric, so the loop ends. The
// marks must be set before the next entry is tried, as they are what keeps chains apart.
OPT_SHIFT_REG_CHAINS find_best_shift_registers(SHIFT_REG_REGISTERS& registers) {
    OPT_SHIFT_REG_CHAINS chains;
    RANKING ranking(registers);
    while (const std::optional<RANKING::ENTRY> best = ranking.take_best()) {
        auto chain = try_register(registers, best->index, best->metric, ranking);
        if (!chain) continue;
        registers.mark_used_registers(*chain);
        if (registers.get_settings().verbose) trace_chain(*chain);
        chains.push_back(std::move(chain));
    }
    return chains;
}

OPT_SHIFT_REG_CHAINS recognize_shift_registers_old(const SHIFT_REG_REGISTERS& registers) {
    const bool verbose = registers.get_settings().verbose;
    OPT_SHIFT_REG_CHAINS chains;
    for (int index = 0; index < registers.size(); ++index) {
        CDB_SGATE_NODE* dff = registers.get_dff(index);
        // Without a load there is nothing for a chain to go on to.
        if (!dff->has_fanout()) continue;
        if (verbose) infer_msg_debug("Processing register: %s", dff->get_string_hpath().c_str());
        const bool is_critical = registers.has_critical_clock(dff);
        SHIFT_REG_TAP_SEARCH search(registers, dff);
        // A critical clock rules out the start before any search is run. The registers are const
        // here: no chain is marked, and the outcome of one search doesn't alter the next.
        if (!is_critical && search.find_shift_register(/*skip_middle_check=*/false, /*allow_adjust=*/true)) {
            chains.push_back(search.make_chain());
            if (verbose) trace_chain(*chains.back());
        } else if (verbose) {
            trace_rejection(is_critical ? "critical oterm" : "structure rejected");
        }
    }
    return chains;
}
