#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "fitter/kora/h/kora_tdb_delay.h"
#include "host/common/db_ports.h"
#include "host/fitter/fitter_host.h"
#include "host/fitter/vpr_facade.h"
#include "host/timing/tdc.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NETLIST;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class KORA_ANNO;
class KORA_TRACKER;
class PTI_DELAY_ANNOTATOR;
class TDB_EDGE;
class TDB_NETLIST;
class TDB_NODE;
template <typename T>
class AMM_ATOM_ATTR_SPARSE;

// The engine's only way to the host's timing graph and incremental timing. Answers slacks,
// margins and estimated delays in ps, and keeps the graph in step with every netlist edit.
//
// INT_MAX stands for unconstrained or no answer. A margin is how far a node's slack lies above
// the worst of its pair of clocks in a given WNS map. Operations that fill a caller's vector
// append to it.
//
// Edits reach the graph in one of two ways, fixed for the call: mirrored one by one, or, in taint
// mode, queued and worked in by the next question that needs them.
class KORA_TDB_API {
public:
    using WNS_MAP = TDC_WNS_MAP;

    enum TIMING_DONT_TOUCH_REASON {
        TIMING_DT_NONE = 0,
        TIMING_DT_FLAGGED_NODE = 1,
        TIMING_DT_MAX_SKEW = 2,
        TIMING_DT_ENGINE_VETO = 3,
    };

    KORA_TDB_API(CDB_ATOM_NETLIST* netlist, KORA_STRATEGY_TYPE stage);
    ~KORA_TDB_API();  // the design view must still be there

    // The worst slack of each pair of clocks, and sums over its negative slacks.
    WNS_MAP get_wns_map();
    int get_wns_cost(const WNS_MAP& map) const;
    int get_real_wns_sum(const WNS_MAP& map) const;
    bool compare_wns_map(const WNS_MAP& a, const WNS_MAP& b) const;  // same pairs, same slacks
    void get_wns_domains(std::vector<TDC_INCR_WNS_DOMAIN>& out);

    // Margins. With `update` false the node query is a pure read, safe on worker threads.
    int get_node_min_margin(TDB_NODE* node, const WNS_MAP& map, bool update) const;
    int get_min_margin(CDB_ATOM_ITERM* iterm, const WNS_MAP& map) const;
    int get_min_margin(CDB_ATOM_OTERM* oterm, const WNS_MAP& map) const;
    int get_atom_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const;
    int get_ff_input_margin(CDB_ATOM_NODE* ff, const WNS_MAP& map) const;
    int get_iterms_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const;
    int get_oterms_min_margin(CDB_ATOM_NODE* atom, const WNS_MAP& map) const;

    // The most critical nodes and terminals.
    void get_min_margin_nodes(std::vector<TDB_NODE*>& out, TDC_INCR_WNS_DOMAIN* domain);
    void get_crit_range_nodes(int range, std::vector<std::pair<TDB_NODE*, int>>& out);
    CDB_ATOM_OTERM* get_critical_oterm(CDB_ATOM_NODE* atom, TDB_NODE** node, const WNS_MAP& map) const;
    CDB_ATOM_ITERM* get_critical_iterm(TDB_NODE* driver, TDB_NODE** node, const WNS_MAP& map);
    CDB_ATOM_ITERM* get_critical_iterm(CDB_ATOM_OTERM* driver, TDB_NODE** node, const WNS_MAP& map);
    TDB_NODE* get_critical_fanout(TDB_NODE* node, const std::map<TDB_NODE*, int>& set) const;
    TDB_NODE* get_critical_fanin(TDB_NODE* node, const std::map<TDB_NODE*, int>& set) const;
    void get_timing_endpoints(std::vector<TDB_NODE*>& out);

    // Slacks.
    int get_min_slack(CDB_ATOM_ITERM* iterm) const;
    int get_min_slack(CDB_ATOM_OTERM* oterm) const;
    int get_min_slack(CDB_ATOM_NODE* atom) const;
    int get_min_input_slack(CDB_ATOM_NODE* atom) const;
    int get_min_output_slack(CDB_ATOM_NODE* atom) const;
    int get_node_wns_cost(TDB_NODE* node) const;
    int get_wns_cost(CDB_ATOM_ITERM* iterm) const;
    int get_wns_cost(CDB_ATOM_OTERM* oterm) const;
    int get_node_real_wns_sum(TDB_NODE* node, bool update) const;
    int get_real_wns_sum(CDB_ATOM_ITERM* iterm, bool update) const;
    int get_real_wns_sum(CDB_ATOM_OTERM* oterm, bool update) const;
    void nodes_update_slack(const std::vector<TDB_NODE*>& nodes);

    // Clock domains.
    bool has_domain(TDB_NODE* node, TDC_INCR_WNS_DOMAIN* domain, bool update) const;
    bool ff_in_domain(CDB_ATOM_NODE* ff, TDC_INCR_WNS_DOMAIN* domain, bool update) const;
    bool nodes_are_part_of_same_subdomain(CDB_ATOM_OTERM* a, CDB_ATOM_OTERM* b) const;
    bool is_vx4_enabled() const;
    bool node_has_max_skew(TDB_NODE* node) const;

    // Registers whose timing changed since the last reset, by atom id. The records stay the
    // gateway's and the engine's, valid until the next of these calls; null: any may have changed.
    void track_changed_flops(bool on);
    void reset_changed_flops();
    const std::map<int, CDB_ATOM_NODE*>* get_changed_flops();
    const std::map<int, CDB_ATOM_NODE*>* get_changed_req_flops();

    // Walks over the timing graph; see KORA_TRACER.
    void get_post_dfs_nodes(std::vector<TDB_NODE*>& out, int limit, const WNS_MAP* map);
    void get_dfs_nodes_acorss_flop(std::vector<CDB_ATOM_NODE*>& out, bool registers_only);
    void show_endpoint_depth_histogram();

    // From terminals to nodes and edges, and along them. Null when there is none.
    TDB_NODE* get_tdb_node_from_oterm(CDB_ATOM_OTERM* oterm) const;
    TDB_NODE* get_tdb_node_from_iterm(CDB_ATOM_ITERM* iterm) const;
    TDB_NODE* get_hookup_node_from_oterm(CDB_ATOM_OTERM* oterm) const;
    TDB_NODE* get_iterm_source_tdb_node(CDB_ATOM_ITERM* iterm) const;
    TDB_EDGE* get_input_ic_edge(TDB_NODE* node) const;  // none from the clock network
    TDB_EDGE* get_input_ic_edge_clk_ok(TDB_NODE* node) const;
    TDB_EDGE* get_fwd_cell_edge(TDB_NODE* node) const;
    TDB_EDGE* get_labout_edge(TDB_NODE* node) const;
    void get_fanout_ic_edges(TDB_NODE* node, std::vector<TDB_EDGE*>& out) const;
    void get_all_fanout_ic_edges(TDB_NODE* node, std::vector<TDB_EDGE*>& out) const;
    void get_fanout_nodes(CDB_ATOM_OTERM* oterm, std::vector<TDB_NODE*>& out) const;

    // Clocks.
    bool is_node_in_clock_network(TDB_NODE* node) const;
    bool is_driven_by_clock_network(TDB_NODE* node) const;
    bool iterm_is_clock(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) const;
    bool iterm_is_clock(CDB_ATOM_ITERM* iterm) const;
    bool any_iterm_is_clock(CDB_ATOM_NODE* atom) const;
    bool any_oterm_is_clock(CDB_ATOM_NODE* atom) const;
    bool is_clock_path(CDB_ATOM_NODE* atom) const;

    // Whether a register and the LUT that feeds it share an ALE's dedicated path. Out-pointers
    // may be null.
    bool is_regpack_connection(CDB_ATOM_ITERM* iterm, bool allow_chain) const;
    bool is_ff_regpacked(CDB_ATOM_NODE* ff, CDB_ATOM_OTERM** lut_oterm, CDB_ATOM_ITERM** data_iterm) const;
    bool is_lut_regpacked(CDB_ATOM_NODE* lut, CDB_ATOM_ITERM** ff_iterm, CDB_ATOM_OTERM** ff_oterm) const;
    bool is_atom_regpacked(CDB_ATOM_NODE* atom) const;

    // Delay estimates.
    int get_fdi_delay(const KORA_DELAY_HINT& hint);
    int get_fdi_delay_rf(const KORA_DELAY_HINT& hint, int& rise, int& fall);
    int get_fdi_delay2(const KORA_DELAY_HINT& hint, TDB_NODE* node);  // with the node's stored delta
    void set_fdi(int x1, int y1, int x2, int y2, int delay);
    bool has_fdi() const;  // some delays were set by hand, and need not grow with distance
    int get_intra_lab_delay();
    int get_max_intra_lab_delay();
    void get_fdi_cell_delay(FDI_CELL_DELAY_TYPE type, FDI_CELL_DELAY_SUBTYPE subtype,
                            KORA_TDB_CELL_DELAY& out, bool swap);
    const std::vector<int>& get_comb_max_delays();

    // Writing delays onto the graph. The bool of the delta operations has no effect.
    void annotate_edge_delays(CDB_ATOM_NODE* atom);
    void annotate_input_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_ITERM* iterm, bool no_notify);
    void annotate_output_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm,
                                     const std::vector<CDB_ATOM_ITERM*>* loads);
    void annotate_cell_edge(TDB_EDGE* edge, const KORA_TDB_CELL_DELAY& delays);
    void inherit_iterm_delay(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to);
    int get_annotated_delay(CDB_ATOM_ITERM* iterm) const;
    int get_annotation_delta(TDB_NODE* node, bool) const;
    void set_annotation_delta(TDB_NODE* node, int delta, bool);
    void set_annotation_delta(TDB_NODE* node, int rise, int fall, bool);
    // The whole delta, for whoever must put it back exactly. Zeros outside current-annotation mode.
    KORA_TDB_4_DELAY get_full_annotation_delta(TDB_NODE* node) const;
    void set_full_annotation_delta(TDB_NODE* node, const KORA_TDB_4_DELAY& delta);

    // The edit layer tells of each edit after the netlist has changed (deletions: before).
    void install_timing_graph(CDB_ATOM_OTERM* oterm);
    void connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load);
    void connect(TDB_NODE* source, CDB_ATOM_ITERM* load);
    void connect(CDB_ATOM_OTERM* driver, TDB_NODE* source, CDB_ATOM_ITERM* load);
    void disconnect(CDB_ATOM_ITERM* load);
    void disconnect_alt(CDB_ATOM_ITERM* load);
    void move_load(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load);
    void move_tdb_load(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load);
    void move_nodes(CDB_ATOM_OTERM* driver, const std::vector<TDB_NODE*>& nodes);
    void dup_oterm(CDB_ATOM_OTERM* orig, CDB_ATOM_OTERM* dup);
    void dup_iterm_connection(CDB_ATOM_ITERM* new_iterm, CDB_ATOM_ITERM* template_iterm);
    void delete_atom(CDB_ATOM_NODE* atom);
    void delete_iterm(CDB_ATOM_ITERM* iterm);
    void update_ale_delays(const std::pair<int, int>& lab_ale);  // in both modes

    // Taint mode: queues the atoms that an edit concerns. A queued atom may be deleted before the
    // queue is worked in. An output is queued for loads that came or went, which must be queued too: its
    // other loads are not looked at.
    void add_new_atom(CDB_ATOM_NODE* atom);
    void add_new_oterm(CDB_ATOM_OTERM* oterm);
    void add_new_iterm(CDB_ATOM_ITERM* iterm);

    // Timing updates.
    void update_timing_graph();  // works in what taint mode has queued
    void end_history();          // no edit up to here will be undone
    void full_update_timing(bool reannotate);
    void increm_update_timing();
    void set_preserve_tainting(bool on);
    void update_clock_network();

    // Reports and debug views.
    void show_fmax(const char* label);
    void show_fmax_crit_path(const char* label);
    void run_sta_tcl_cmd(const std::string& cmd);
    bool check_slack();
    void show_graph();
    void show_path(TDB_NODE* node, const std::map<TDB_NODE*, int>& on_path);
    void show_node_slacks(TDB_NODE* node);
    void show_ic_graph();

    TDB_NETLIST* m_tdb_netlist = nullptr;  // the host's; never null
    TDC_INCR* m_tdc_incr = nullptr;        // owned
    // Atoms that timing forbids to change; owned, filled once, at construction.
    AMM_ATOM_ATTR_SPARSE<TIMING_DONT_TOUCH_REASON>* m_dont_touch = nullptr;
    bool m_use_tdc_taint = false;  // taint mode; the edit layer asks it before each edit

private:
    KORA_TDB_API(const KORA_TDB_API&) = delete;
    KORA_TDB_API& operator=(const KORA_TDB_API&) = delete;

    // Forgets deleted atoms in the taint queue; defined with the queue.
    class DELETION_OBSERVER;

    void run_full_u2b2(AMM_ATOM_ATTR_SPARSE<int>* seen);
    void collect_timing_dont_touch_atoms(CDB_ATOM_NETLIST* netlist);
    TIMING_DONT_TOUCH_REASON is_node_dont_touch(const std::unordered_set<int>& flagged, int node_id) const;
    void require_no_pending_changes() const;
    bool defer_annotation(CDB_ATOM_NODE* atom);
    CDB_ATOM_ITERM* get_most_critical(const std::vector<TDB_NODE*>& loads, TDB_NODE** node,
                                      const WNS_MAP& map) const;
    int get_node_real_slack(TDB_NODE* node) const;

    std::unique_ptr<KORA_ANNO> m_anno;
    std::unique_ptr<AMM_ATOM_ATTR_SPARSE<int>> m_seen;  // atoms whose cells the gateway built
    std::unique_ptr<KORA_TRACKER> m_tracker;
    std::unique_ptr<PTI_DELAY_ANNOTATOR> m_delay_annotator;
    std::map<int, CDB_ATOM_NODE*> m_changed_req_flops;
    std::vector<int> m_comb_max_delays;

    // The taint queue, by atom id; null for an atom that was deleted meanwhile.
    std::map<unsigned, CDB_ATOM_NODE*> m_new_atoms;
    std::set<unsigned> m_edited_atoms;  // those of them that are more than the driver of an edited input
    std::unique_ptr<DELETION_OBSERVER> m_deletion_observer;  // taint mode only

    bool m_track_changed_flops = false;
    bool m_slm_present = false;  // taint mode only
    bool m_report_fmax_per_phase = false;
    bool m_no_show_fmax = false;
    bool m_disable_incr_timing_for_taint = false;
};

void kora_run_sta_tcl_cmd(const char* cmd);
