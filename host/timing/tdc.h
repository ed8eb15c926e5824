#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "host/timing/tdb.h"

// What the timing engine answers: slacks for each pair of clocks, kept up to date over edits.
// Times are picoseconds; INT_MAX stands for unconstrained.

class CDB_ATOM_NETLIST;
class CMP_FACADE;
class RTM_UTILITY;
class TDC_ACCESSORIES;
class TDC_ATOM_NETLIST_TAINT_MANAGER;
class TDC_CLOCK_UTIL;
class TDC_TIMES;

// Set-up, once the netlist stands; clocks come next. One set of accessories exists at a time.
void tdc_create_accessories(CDB_ATOM_NETLIST* netlist, CMP_FACADE* facade);
void tdc_delete_accessories();

// Null before set-up.
TDC_ACCESSORIES* tdc_get_accessories();
TDC_CLOCK_UTIL* tdc_get_clock_util();
TDC_ATOM_NETLIST_TAINT_MANAGER* tdc_get_atom_netlist_taint_manager();

// A pair of clocks. -1 in one place of a question stands for any clock there.
struct TDC_INCR_WNS_DOMAIN {
    int id1 = -1;    // launches
    int id2 = -1;    // latches
    int clock = -1;  // launches
    int spare = -1;

    bool is_valid() const { return id1 != -1 || id2 != -1; }  // false = all pairs
    friend bool operator<(const TDC_INCR_WNS_DOMAIN& a, const TDC_INCR_WNS_DOMAIN& b) {
        return a.id1 != b.id1 ? a.id1 < b.id1 : a.id2 < b.id2;
    }
    friend bool operator==(const TDC_INCR_WNS_DOMAIN& a, const TDC_INCR_WNS_DOMAIN& b) {
        return a.id1 == b.id1 && a.id2 == b.id2;
    }
};

struct TDC_INCR_DOMAIN_VALUES {
    int slack = 0;
    int real_slack = 0;  // the same here
};

using TDC_WNS_MAP = std::map<TDC_INCR_WNS_DOMAIN, TDC_INCR_DOMAIN_VALUES>;

struct TDC_CLOCK_INFO {
    int id;
    int tmin;  // shortest period that the clock's own paths allow; 0 when not asked for
    std::string name;
};

// The clocks. Ids count from 0 in order of creation.
class TDC_CLOCK_UTIL {
public:
    explicit TDC_CLOCK_UTIL(TDC_TIMES& times) : m_times(times) {}

    int create_clock(const std::string& name, int period, CDB_ATOM_OTERM* source);
    std::vector<TDC_CLOCK_INFO> get_clocks(bool with_tmin);
    std::string get_clock_name(int id) const { return m_names[id]; }
    int get_clock_period(int id) const;
    std::vector<int> get_node_clocks(TDB_NODE* node);  // that reach a node of the clock network

private:
    TDC_TIMES& m_times;
    std::vector<std::string> m_names;  // by id
};

// Collects the atoms that were edited without a word to the graph, and rebuilds it around them.
class TDC_ATOM_NETLIST_TAINT_MANAGER {
public:
    TDC_ATOM_NETLIST_TAINT_MANAGER(CDB_ATOM_NETLIST* netlist, TDB_NETLIST& graph)
        : m_netlist(netlist), m_graph(graph) {}

    // The atom was created, changed or deleted. Its object is not read now.
    void indicate_that_atom_netlist_is_modified(unsigned atom_id) { m_reports.insert(atom_id); }
    bool tdc_reflects_atom_netlist_exactly() const { return m_reports.empty(); }
    void rebuild();

    // An annotation clears the reports of its atoms, unless they are to be preserved.
    void set_preserving(bool on) { m_is_preserving = on; }
    void clear_report(unsigned atom_id);

private:
    CDB_ATOM_NETLIST* m_netlist;
    TDB_NETLIST& m_graph;
    std::set<unsigned> m_reports;
    bool m_is_preserving = false;
};

// The process's timing: the graph with its times, the clocks, the retiming utility.
class TDC_ACCESSORIES {
public:
    explicit TDC_ACCESSORIES(CDB_ATOM_NETLIST* netlist);
    ~TDC_ACCESSORIES();

    TDB_NETLIST* get_tdb_netlist() const { return m_graph.get(); }
    CDB_ATOM_NETLIST* get_atom_netlist() const { return m_netlist; }
    TDC_TIMES& get_times() const { return *m_times; }
    TDC_CLOCK_UTIL* get_clock_util() const { return m_clocks.get(); }
    TDC_ATOM_NETLIST_TAINT_MANAGER* get_taint_manager() const { return m_taint.get(); }
    void refresh();

    // Reports, as messages.
    void report_fmax(const std::string& label, bool);
    void report_critical_path(const std::string& label, bool);
    void run_tcl_command(const std::string& command);  // "report_timing" prints the critical paths

    // Both are register outputs on the same clock signal and edge.
    bool is_same_clock_subdomain(CDB_ATOM_OTERM* a, CDB_ATOM_OTERM* b) const;

    RTM_UTILITY* get_rtm_utility() const { return m_rtm_utility.get(); }  // null when there is none
    void create_rtm_utility();
    void discard_rtm_utility();

    // Constraints on a node, for tests.
    void set_node_constraint(TDB_NODE* node, bool max_skew, bool may_change);
    bool node_has_max_skew(const TDB_NODE* node) const { return get_constraint(node).max_skew; }
    bool node_may_change(const TDB_NODE* node) const { return get_constraint(node).may_change; }

private:
    struct CONSTRAINT {
        bool max_skew = false;
        bool may_change = true;
    };

    CONSTRAINT get_constraint(const TDB_NODE* node) const;

    CDB_ATOM_NETLIST* m_netlist;
    std::unique_ptr<TDB_NETLIST> m_graph;
    std::unique_ptr<TDC_TIMES> m_times;
    std::unique_ptr<TDC_CLOCK_UTIL> m_clocks;
    std::unique_ptr<TDC_ATOM_NETLIST_TAINT_MANAGER> m_taint;
    std::unique_ptr<RTM_UTILITY> m_rtm_utility;
    std::map<unsigned, CONSTRAINT> m_constraints;  // by node id
};

// The door to the incremental engine. Questions include every edit, whether announced or not.
// While nothing is edited, any number of threads may ask.
// `update` = true lets a question work in pending changes first; false reads what was last computed.
class TDC_INCR {
public:
    // One exists at a time; the caller deletes it.
    static TDC_INCR* create_tdc_incr(CDB_ATOM_NETLIST* netlist, TDB_NETLIST* graph, CMP_FACADE* facade);
    virtual ~TDC_INCR() = default;

    // Updates. While incremental timing is off, changes pile up until a full update.
    virtual void full_timing_update() = 0;
    virtual void incremental_timing_update() = 0;
    virtual void set_incremental_timing(bool on) = 0;
    virtual void set_preserve_tainting(bool on) = 0;
    virtual void update_clock_network() = 0;

    // The worst slack of each pair of clocks that has a constrained path.
    virtual TDC_WNS_MAP get_wns_map() = 0;
    virtual void get_wns_domains(std::vector<TDC_INCR_WNS_DOMAIN>& out) = 0;
    // The nodes of the worst paths of a pair (null or invalid: of all), smallest slack first.
    virtual void get_min_margin_nodes(std::vector<TDB_NODE*>& out, TDC_INCR_WNS_DOMAIN* pair,
                                      const TDC_WNS_MAP& map) = 0;
    // Every node whose margin is within the range, with its margin, smallest first.
    virtual void get_crit_range_nodes(int range, std::vector<std::pair<TDB_NODE*, int>>& out) = 0;
    virtual void get_timing_endpoints(std::vector<TDB_NODE*>& out) = 0;

    // Single nodes. The margin is the distance to the worst slack of the map, over all pairs.
    virtual int get_node_margin(TDB_NODE* node, const TDC_WNS_MAP& map, bool update) = 0;
    virtual TDC_WNS_MAP get_node_domain_values(TDB_NODE* node, bool update) = 0;
    virtual bool node_has_domain(TDB_NODE* node, TDC_INCR_WNS_DOMAIN* pair, bool update) = 0;
    virtual void update_node_slacks(const std::vector<TDB_NODE*>& nodes) = 0;
    virtual bool is_node_in_clock_network(TDB_NODE* node) = 0;
    virtual bool node_has_max_skew(TDB_NODE* node) = 0;
    virtual bool node_may_change(TDB_NODE* node) = 0;
    virtual bool is_vx4_enabled() = 0;

    virtual bool check_slack() = 0;  // compares with times computed anew

    // The registers of which an input's slack changed, by atom id. Null while tracking is off.
    virtual void track_changed_registers(bool on) = 0;
    virtual void reset_changed_registers() = 0;
    virtual const std::map<int, CDB_ATOM_NODE*>* get_changed_registers() = 0;
    virtual void set_changed_registers(const std::map<int, CDB_ATOM_NODE*>& registers) = 0;

    // Edits of the atom netlist, mirrored after they were made there; the two deletions before.
    // No terminal may belong to a hierarchy atom.
    virtual void connect(CDB_ATOM_OTERM* driver, CDB_ATOM_ITERM* load) = 0;
    virtual void connect(TDB_NODE* source, CDB_ATOM_ITERM* load) = 0;
    virtual void disconnect(CDB_ATOM_ITERM* load) = 0;
    virtual void move_load(CDB_ATOM_OTERM* new_driver, CDB_ATOM_ITERM* load) = 0;
    virtual void duplicate_output(CDB_ATOM_OTERM* original, CDB_ATOM_OTERM* duplicate) = 0;
    virtual void copy_connection(CDB_ATOM_ITERM* new_iterm, CDB_ATOM_ITERM* template_iterm) = 0;
    virtual void inherit_input_delay(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to) = 0;
    virtual void delete_atom(CDB_ATOM_NODE* atom) = 0;
    virtual void delete_input(TDB_NODE* node, CDB_ATOM_ITERM* iterm) = 0;  // the node may be null
    virtual void node_delay_changed(TDB_NODE* destination) = 0;

    // None of the edits up to here will be undone, so delays of connections that they parted can go: now, or
    // after the next rebuild when the graph has not followed them all.
    virtual void end_history(bool is_followed) = 0;
};
