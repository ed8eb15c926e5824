/*
 * Gives the parts of a retiming pass their margins, parallel loops and debug output, all through
 * the one algorithm and timing database that the context refers to.
 */
#include "fitter/kora/retime/kora_rtm_context.h"

int KORA_RTM_CONTEXT::s_min_lut_delay = INT_MAX;

KORA_RTM_CONTEXT::KORA_RTM_CONTEXT(KORA_ALGORITHM_BASE& algorithm, KORA_STRATEGY_TYPE stage, int num_threads)
    : algorithm(algorithm),
      stage(stage),
      num_threads(num_threads),
      settings(stage),
      device(KORA_RTM_DEVICE::Create(design->get_internal_family_enum())) {
    // All contexts share this minimum. If no delay was found it stays INT_MAX, and the next
    // context looks again.
    if (s_min_lut_delay != INT_MAX) return;
    for (const int delay : tdb_api->get_comb_max_delays()) s_min_lut_delay = std::min(s_min_lut_delay, delay);
}

int KORA_RTM_CONTEXT::GetMargin(CDB_ATOM_ITERM* iterm) const {
    // Edits may have changed the netlist since the last query, so the graph is brought up to date
    // before the margin is read.
    tdb_api->update_timing_graph();
    return tdb_api->get_min_margin(iterm, wns.map());
}

int KORA_RTM_CONTEXT::GetMargin(CDB_ATOM_OTERM* oterm) const {
    tdb_api->update_timing_graph();
    return tdb_api->get_min_margin(oterm, wns.map());
}

int KORA_RTM_CONTEXT::GetMargin(CDB_ATOM_NODE* atom) const {
    tdb_api->update_timing_graph();
    return tdb_api->get_atom_min_margin(atom, wns.map());
}

void KORA_RTM_CONTEXT::ForEachInParallel(size_t count, const std::function<void(size_t)>& body) const {
    algorithm.KoraParallelTask([&](size_t i, int, bool) { body(i); }, count, 0, false);
}

void KORA_RTM_CONTEXT::Debug(const char* format, ...) const {
    va_list args;
    va_start(args, format);
    kora_rtm_msg()->vprintf(settings.debug_level, format, args);
    va_end(args);
}
