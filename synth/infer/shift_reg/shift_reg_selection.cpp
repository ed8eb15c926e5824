#include "synth/infer/shift_reg/shift_reg_selection.h"

#include <functional>
#include <map>

#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_estimate.h"
#include "synth/infer/shift_reg/shift_reg_tap_search.h"

namespace {

// From metric to register, the best first, and equal ones in the order of entering.
using RANKING = std::multimap<int, int, std::greater<int>>;

RANKING rank_registers(const SHIFT_REG_REGISTERS& registers) {
    RANKING ranking;
    for (int index = 0; const SHIFT_REG_ESTIMATE& estimate : shift_reg_estimate_taps(registers)) {
        if (estimate.tap_size > 0)
            ranking.emplace(compute_metric(estimate.tap_size, estimate.tap_count), index);
        ++index;
    }
    return ranking;
}

void trace_rejection(const char* cause) {
    infer_msg_debug(" Register will not be processed: - %s", cause);
}

void trace_comparison(const SHIFT_REG_TAP_SEARCH& search, int metric, int stored) {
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
    if (registers.is_used(dff)) {
        if (verbose) infer_msg_debug("Register %s is already used", dff->get_string_hpath().c_str());
        return nullptr;
    }
    if (verbose) {
        infer_msg_debug("Processing register: %s. Stored best solution metric %d",
                        dff->get_string_hpath().c_str(), stored);
    }
    SHIFT_REG_TAP_SEARCH search(registers, dff);
    if (!search.find_shift_register(/*skip_middle_check=*/true, /*allow_adjust=*/false)) {
        if (verbose) trace_rejection("structure rejected");
        return nullptr;
    }
    const int metric = compute_metric(search.get_tap_distance(), search.get_number_of_taps());
    if (verbose) trace_comparison(search, metric, stored);
    if (metric < stored) {
        ranking.emplace(metric, index);
        return nullptr;
    }
    auto chain = search.make_chain();
    chain->m_ramstyle = search.get_ramstyle();
    return chain;
}

}  // namespace

OPT_SHIFT_REG_CHAINS find_best_shift_registers(SHIFT_REG_REGISTERS& registers) {
    OPT_SHIFT_REG_CHAINS chains;
    for (RANKING ranking = rank_registers(registers); !ranking.empty(); ranking.erase(ranking.begin())) {
        const auto [stored, index] = *ranking.begin();
        auto chain = try_register(registers, index, stored, ranking);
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
        if (!dff->has_fanout()) continue;
        if (verbose) infer_msg_debug("Processing register: %s", dff->get_string_hpath().c_str());
        const bool is_critical = registers.has_critical_clock(dff);
        SHIFT_REG_TAP_SEARCH search(registers, dff);
        if (!is_critical && search.find_shift_register(/*skip_middle_check=*/false, /*allow_adjust=*/true)) {
            chains.push_back(search.make_chain());
            if (verbose) trace_chain(*chains.back());
        } else if (verbose) {
            trace_rejection(is_critical ? "critical oterm" : "structure rejected");
        }
    }
    return chains;
}
