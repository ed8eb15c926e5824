// Timing reports and debug views.
#include <climits>

#include "fitter/kora/h/kora_anno.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/common/cfg.h"
#include "host/common/fio.h"

namespace {

int kora_tdb_show_ic_graph_cnt = 0;  // numbers the dumps of the process

std::string name_of(const TDB_NODE* node) {
    return node ? node->get_string_name(0) : "NIL";
}

int id_of(const TDB_NODE* node) {
    return node ? int(node->get_id()) : -1;
}

}  // namespace

void KORA_TDB_API::show_fmax(const char* label) {
    if (m_no_show_fmax) return;
    TDC_ACCESSORIES* accessories = tdc_get_accessories();
    accessories->refresh();
    accessories->report_fmax(label ? label : "KORA", true);
}

void KORA_TDB_API::show_fmax_crit_path(const char* label) {
    if (!KORA_DESIGN::debug_messages_enabled() || !m_report_fmax_per_phase) return;
    show_fmax(label);
    if (cfg_is_on("kora_fmax_show_crit_path", false))
        tdc_get_accessories()->report_critical_path("KORA", true);
}

void KORA_TDB_API::run_sta_tcl_cmd(const std::string& cmd) {
    tdc_get_accessories()->refresh();
    tdc_get_accessories()->run_tcl_command(cmd);
}

void kora_run_sta_tcl_cmd(const char* cmd) {
    KORA_DESIGN::Get()->m_tdb_api->run_sta_tcl_cmd(cmd);
}

bool KORA_TDB_API::check_slack() {
    return m_tdc_incr->check_slack();
}

void KORA_TDB_API::show_graph() {
    // The margins below all come from one WNS map, so no change may be waiting when it is taken.
    require_no_pending_changes();
    const WNS_MAP map = m_tdc_incr->get_wns_map();
    for (unsigned id = 0; id < m_tdb_netlist->get_edge_count(); ++id) {
        const TDB_EDGE* edge = m_tdb_netlist->get_edge(id);
        if (!edge) continue;
        TDB_NODE* src = edge->get_src_node();
        TDB_NODE* dst = edge->get_dst_node();
        // An edge that ends at an input terminal is judged there. Any other edge, such as one
        // through a cell from input to output, is judged at its source, as is an edge without a
        // sink.
        TDB_NODE* judged = dst && dst->get_iterm() ? dst : src;
        // INT_MAX stands for "no margin" and is printed as INF. It covers edges with neither end
        // and those judged at a clock network node, for which the margin is not even asked.
        const int margin =
            !judged || is_node_in_clock_network(judged) ? INT_MAX : get_node_min_margin(judged, map, true);
        const std::string ends = "(" + std::to_string(id_of(src)) + " -> " + std::to_string(id_of(dst)) +
                                 ")  (" + name_of(src) + " -> " + name_of(dst) + ")";
        if (margin == INT_MAX) {
            kora_msg_debug("EDGE %-3d  delay: %-5d margin: INF    %s", id, edge->get_max_delay(),
                           ends.c_str());
        } else {
            kora_msg_debug("EDGE %-3d  delay: %-5d margin: %-5d  %s", id, edge->get_max_delay(), margin,
                           ends.c_str());
        }
    }
}

// Walks backwards from the node along the critical fanins until there is none left, printing the
// slack per clock domain pair on the way. The walk shrinks its own copy of the map, so the
// caller's stays as it was.
void KORA_TDB_API::show_path(TDB_NODE* node, const std::map<TDB_NODE*, int>& on_path) {
    kora_msg_debug("Path:");
    // A path through a loop ends where it would begin again.
    std::map<TDB_NODE*, int> left = on_path;
    while (node) {
        kora_msg_debug("Node: %s", name_of(node).c_str());
        kora_msg_debug("Slack:");
        show_node_slacks(node);
        // Erased before the next fanin is chosen, so that an edge from the node to itself does not
        // offer it again.
        left.erase(node);
        node = get_critical_fanin(node, left);
    }
}

void KORA_TDB_API::show_node_slacks(TDB_NODE* node) {
    for (const auto& [domain, values] : m_tdc_incr->get_node_domain_values(node, true)) {
        kora_msg_debug("Domain: %d-%d  Slack: %d", domain.id1, domain.id2, values.slack);
    }
}

void KORA_TDB_API::show_ic_graph() {
    // The counter goes up before use and also when the file cannot be opened: the first dump is
    // number 1, and a failed one leaves a gap.
    const std::string name = "kora_dump_edge_delays_" + std::to_string(++kora_tdb_show_ic_graph_cnt) + ".txt";
    FILE* file = FIO_FILE_SYSTEM::fopen(name, "w");
    if (!file) {
        kora_msg_debug("Cannot write file %s", name.c_str());
        return;
    }
    for (unsigned id = 0; id < m_tdb_netlist->get_edge_count(); ++id) {
        const TDB_EDGE* edge = m_tdb_netlist->get_edge(id);
        // Keeps only edges with both ends whose sink is an input terminal, that is connections
        // between atoms; edges through a cell end at an output and drop out.
        CDB_ATOM_ITERM* load = edge && edge->get_src_node() && edge->get_dst_node()
                                   ? edge->get_dst_node()->get_iterm()
                                   : nullptr;
        CDB_ATOM_OTERM* source = load ? load->get_source(CDB_TRAVERSE::FLAT) : nullptr;
        if (!source || !source->get_my_node()) continue;
        const KORA_DELAY_HINT hint = KORA_ANNO::describe_connection(source, load);
        const int estimate = m_anno->get_fdi_delay(hint, nullptr, nullptr);
        // The estimate comes first and the delay in the timing graph follows in brackets: "12 ->
        // 15  (3,4) -> (7,4)  410 (395)" was estimated at 410, while the edge carries 395.
        std::fprintf(file, "%d -> %d  (%d,%d) -> (%d,%d)  %d (%d)\n", source->get_my_node()->get_id(),
                     load->get_my_node()->get_id(), hint.x1, hint.y1, hint.x2, hint.y2, estimate,
                     edge->get_max_delay());
    }
    // The error flag must be read while the stream is still open. Closing flushes what is buffered
    // and can fail by itself, so both results decide which message is shown.
    const bool is_written = !std::ferror(file);
    if (std::fclose(file) == 0 && is_written) {
        kora_msg_debug("Wrote file %s", name.c_str());
    } else {
        kora_msg_debug("Cannot write file %s", name.c_str());
    }
}
