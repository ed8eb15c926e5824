#pragma once

#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "fitter/kora/h/kora_tdb_delay.h"
#include "host/fitter/fitter_host.h"
#include "host/timing/pti.h"

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;
class TDB_EDGE;
class TDB_NETLIST;
class TDB_NODE;

// Estimates the delay of connections, also of trial ones, and writes estimates onto the timing
// graph. In current-annotation mode it keeps, for each load, how far the real delay lies from
// the estimate, and adds that to later estimates.
class KORA_ANNO {
public:
    explicit KORA_ANNO(KORA_STRATEGY_TYPE stage);
    ~KORA_ANNO();

    // Fills a hint for a connection as it stands, with -1 for what is unknown.
    static KORA_DELAY_HINT describe_connection(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* load);

    // Estimates, in ps. Without any model for a connection the answer is 0.
    int get_ic_delay(const KORA_DELAY_HINT& hint, KORA_TDB_4_DELAY& out);
    int get_fdi_delay(const KORA_DELAY_HINT& hint, int* rise, int* fall);  // pointers may be null
    int get_fdi_delay2(const KORA_DELAY_HINT& hint, TDB_NODE* node);       // with the node's delta
    void set_fdi(int x1, int y1, int x2, int y2, int delay);               // the first value stays
    bool has_fdi() const { return !m_fdi.empty(); }
    bool has_model() const { return m_use_talvi || m_pti_dem; }
    int get_intra_lab_delay();
    int get_max_intra_lab_delay() const { return m_max_intra_lab; }
    void init_talvi_timing_model();
    int get_talvi_delay(CDB_ATOM_ITERM* iterm);

    // Writes estimates onto interconnect edges: of one atom's inputs (null: all) or outputs
    // (null: all outputs, all loads), of both, or of the whole graph.
    void annotate_input_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_ITERM* iterm, bool no_notify);
    void annotate_output_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm,
                                     const std::vector<CDB_ATOM_ITERM*>* loads);
    void annotate_edge_delays(CDB_ATOM_NODE* atom);
    void annotate_edge_delays();
    void annotate_edge(TDB_EDGE* edge, int max_rise, int max_fall, int min_rise, int min_fall,
                       bool no_notify);

    // Stored deltas of load nodes. Outside current-annotation mode they read 0 and nothing is
    // written, except that saving and reading a whole edge delta is an internal error there.
    int get_annotation_delta(TDB_NODE* node) const;
    void set_annotation_delta(TDB_NODE* node, int delta);
    void set_annotation_delta(TDB_NODE* node, int rise, int fall);
    void save_edge_delta(TDB_NODE* node, const KORA_TDB_4_DELAY& delta);
    void get_edge_delta(TDB_NODE* node, KORA_TDB_4_DELAY& out) const;
    void clear_edge_deltas(CDB_ATOM_NODE* atom);
    void inherit_edge_delta(CDB_ATOM_OTERM* from, CDB_ATOM_OTERM* to);
    void inherit_edge_delta(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to);

    bool uses_current_annotation() const { return m_use_curr_anno; }

private:
    using GRID_POINT = std::pair<int, int>;

    KORA_ANNO(const KORA_ANNO&) = delete;
    KORA_ANNO& operator=(const KORA_ANNO&) = delete;

    // False: there is no estimate, and an edge keeps its delays.
    bool estimate_edge(CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* load, KORA_DELAY_HINT& hint,
                       KORA_TDB_4_DELAY& out, int& summary);
    bool estimate(const KORA_DELAY_HINT& hint, KORA_TDB_4_DELAY& out, int& summary);
    bool estimate_with_model(const KORA_DELAY_HINT& hint, KORA_TDB_4_DELAY& out, int& summary);
    bool annotate_connection(TDB_EDGE* edge, CDB_ATOM_OTERM* source, CDB_ATOM_ITERM* load, bool no_notify);
    void write_edge(TDB_EDGE* edge, const KORA_TDB_4_DELAY& delays, bool no_notify);
    bool may_annotate(const CDB_ATOM_NODE* source, const CDB_ATOM_NODE* load) const;
    void get_edges_to(const std::vector<CDB_ATOM_ITERM*>& loads, std::vector<TDB_EDGE*>& out) const;
    void require_equal_rise_and_fall(const KORA_TDB_4_DELAY& delta) const;
    KORA_TDB_4_DELAY get_delta(const TDB_NODE* node) const;
    KORA_TDB_4_DELAY& delta_of(const TDB_NODE* node);

    TDB_NETLIST* m_tdb_netlist = nullptr;                                            // the host's
    std::unique_ptr<CSU_TABLE_TIMING_MODEL<CSU_ATOM_NETLIST_TYPES>> m_timing_model;  // stage 16 only
    PTI_DEM* m_pti_dem = nullptr;                             // the host's; may be null
    std::map<std::pair<GRID_POINT, GRID_POINT>, int> m_fdi;   // exact delays between two points
    std::unordered_map<unsigned, KORA_TDB_4_DELAY> m_deltas;  // by node id; zeros for others
    std::size_t m_next_clean_up = 1000;                       // deltas at which those of dead nodes go
    int m_family = 0;
    int m_max_intra_lab = 0;
    int m_talvi_lut_input = -1;
    bool m_use_curr_anno = false;  // current-annotation mode
    bool m_use_talvi = false;      // before placement: estimates by the kinds of atoms and pins only
    bool m_preserve_tepa = false;  // connections of registers that may not move keep their delays
    bool m_anno_4_delays = false;  // estimates differ in rise and fall, minimum and maximum
    bool m_anno_rf = false;        // place-fixup, but not before placement: estimates differ in rise and fall
    bool m_anno_use_min_delta = false;  // adds deltas to the minimum delays, too
    bool m_show_anno = false;
};
