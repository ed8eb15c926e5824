// Delays: estimates, and what is written onto the graph.
#include <climits>

#include "fitter/kora/h/kora_anno.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

// Supplies delay estimates and controls what gets written onto the graph's edges. Estimates come
// from m_anno or, for cell and LUT delays, from the chip's delay facade, converted from seconds to
// whole picoseconds. Requests to annotate an atom reach m_anno only while the taint queue is
// empty; otherwise the atom is queued and update_timing_graph estimates it after the rebuild.
// Annotation deltas are kept by m_anno and can be read and put back around a trial change.
int KORA_TDB_API::get_fdi_delay(const KORA_DELAY_HINT& hint) {
    return m_anno->get_fdi_delay(hint, nullptr, nullptr);
}

int KORA_TDB_API::get_fdi_delay_rf(const KORA_DELAY_HINT& hint, int& rise, int& fall) {
    return m_anno->get_fdi_delay(hint, &rise, &fall);
}

int KORA_TDB_API::get_fdi_delay2(const KORA_DELAY_HINT& hint, TDB_NODE* node) {
    return m_anno->get_fdi_delay2(hint, node);
}

void KORA_TDB_API::set_fdi(int x1, int y1, int x2, int y2, int delay) {
    m_anno->set_fdi(x1, y1, x2, y2, delay);
}

bool KORA_TDB_API::has_fdi() const {
    return m_anno->has_fdi();
}

int KORA_TDB_API::get_intra_lab_delay() {
    return m_anno->get_intra_lab_delay();
}

int KORA_TDB_API::get_max_intra_lab_delay() {
    return m_anno->get_max_intra_lab_delay();
}

// The facade's order is mapped to that of KORA_TDB_CELL_DELAY, where 0 to 3 are minimum and 4 to 7
// maximum delays, as annotate_cell_edge reads them. Value 0 goes to entry 0, or to entry 3 with
// swap; value 1 goes to 2, or to 1. Swapping never crosses between the halves. The conversion cuts
// off fractions: 250.7 ps becomes 250.
void KORA_TDB_API::get_fdi_cell_delay(FDI_CELL_DELAY_TYPE type, FDI_CELL_DELAY_SUBTYPE subtype,
                                      KORA_TDB_CELL_DELAY& out, bool swap) {
    static const int entries[8] = {0, 2, 1, 3, 4, 6, 5, 7};
    static const int swapped_entries[8] = {3, 1, 2, 0, 7, 5, 6, 4};  // for an inverting function
    float seconds[8] = {};
    KORA_DESIGN::Get()->m_vpr_facade->get_cell_delays(type, subtype, seconds);
    for (int i = 0; i < 8; ++i) out.delay[(swap ? swapped_entries : entries)[i]] = int(seconds[i] * 1e12f);
}

// Filled on first use and kept for the life of this object, so a later change in the facade's
// delays isn't seen. Entry i holds the facade's answer for i, in picoseconds.
const std::vector<int>& KORA_TDB_API::get_comb_max_delays() {
    if (m_comb_max_delays.empty()) {
        const KORA_DESIGN* design = KORA_DESIGN::Get();
        for (int i = 0; i < design->get_lut_max_data_ports(); ++i) {
            m_comb_max_delays.push_back(int(design->m_vpr_facade->get_max_comb_delay(i) * 1e12f));
        }
    }
    return m_comb_max_delays;
}

// While atoms are queued the graph may still lead to terminals that are gone. The queue's atoms get
// new estimates when it is worked in, so the atom joins them.
bool KORA_TDB_API::defer_annotation(CDB_ATOM_NODE* atom) {
    if (m_new_atoms.empty()) return false;
    add_new_atom(atom);
    return true;
}

void KORA_TDB_API::annotate_edge_delays(CDB_ATOM_NODE* atom) {
    if (!defer_annotation(atom)) m_anno->annotate_edge_delays(atom);
}

// When the call is deferred, iterm and no_notify are dropped: update_timing_graph later annotates
// the atom with a null iterm and no_notify false.
void KORA_TDB_API::annotate_input_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_ITERM* iterm, bool no_notify) {
    if (!defer_annotation(atom)) m_anno->annotate_input_edge_delays(atom, iterm, no_notify);
}

void KORA_TDB_API::annotate_output_edge_delays(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm,
                                               const std::vector<CDB_ATOM_ITERM*>* loads) {
    if (!defer_annotation(atom)) m_anno->annotate_output_edge_delays(atom, oterm, loads);
}

// The timer is told once, after all eight delays are in place, so it doesn't start from a
// half-written edge.
void KORA_TDB_API::annotate_cell_edge(TDB_EDGE* edge, const KORA_TDB_CELL_DELAY& delays) {
    for (int i = 0; i < 4; ++i) edge->set_delay(delays.delay[4 + i], TDB_MAXIMUM, KORA_CELL_DELAY_EDGES[i]);
    for (int i = 0; i < 4; ++i) edge->set_delay(delays.delay[i], TDB_MINIMUM, KORA_CELL_DELAY_EDGES[i]);
    m_tdc_incr->node_delay_changed(edge->get_dst_node());
}

void KORA_TDB_API::inherit_iterm_delay(CDB_ATOM_ITERM* from, CDB_ATOM_ITERM* to) {
    m_tdc_incr->inherit_input_delay(from, to);
}

// Gives the largest of the four delays, leaving out entries at INT_MAX, which count as not set:
// 310, 290, INT_MAX and 120 give 310. INT_MAX comes back when there is no node, no edge or no set
// delay, so callers must test for it before adding.
int KORA_TDB_API::get_annotated_delay(CDB_ATOM_ITERM* iterm) const {
    TDB_NODE* node = get_tdb_node_from_iterm(iterm);
    const TDB_EDGE* edge = node ? get_input_ic_edge_clk_ok(node) : nullptr;
    if (!edge) return INT_MAX;
    int largest = INT_MIN;
    for (const TDB_MAXMIN maxmin : {TDB_MAXIMUM, TDB_MINIMUM}) {
        for (const TDB_DELAY_EDGE delay_edge : {TDB_RISE, TDB_FALL}) {
            const int delay = edge->get_delay(maxmin, delay_edge);
            if (delay != INT_MAX) largest = std::max(largest, delay);
        }
    }
    return largest == INT_MIN ? INT_MAX : largest;
}

int KORA_TDB_API::get_annotation_delta(TDB_NODE* node, bool) const {
    return m_anno->get_annotation_delta(node);
}

void KORA_TDB_API::set_annotation_delta(TDB_NODE* node, int delta, bool) {
    m_anno->set_annotation_delta(node, delta);
}

void KORA_TDB_API::set_annotation_delta(TDB_NODE* node, int rise, int fall, bool) {
    m_anno->set_annotation_delta(node, rise, fall);
}

// Without current annotation this returns a default-built delta and the setter below does nothing,
// so a save and restore pair can be used in either mode.
KORA_TDB_4_DELAY KORA_TDB_API::get_full_annotation_delta(TDB_NODE* node) const {
    KORA_TDB_4_DELAY delta;
    if (m_anno->uses_current_annotation()) m_anno->get_edge_delta(node, delta);
    return delta;
}

void KORA_TDB_API::set_full_annotation_delta(TDB_NODE* node, const KORA_TDB_4_DELAY& delta) {
    if (m_anno->uses_current_annotation()) m_anno->save_edge_delta(node, delta);
}
