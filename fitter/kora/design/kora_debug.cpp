/*
 * Prints atoms, their timing, LABs and clock skews as debug messages, and answers a few lookups
 * and legality questions. Atoms are found by id along a chain from the framework's facade to the
 * chip database to the netlist, and a missing link there gives null. The by-id views resolve the
 * atom and pass it to the views that take a pointer. Text for delays, LAB headings and slots is
 * built as strings first, so that the dump files can share it. The fmax, netlist skew and legality
 * calls go through KORA_DESIGN::Get() and need KORA_DESIGN::Init to have run.
 */
#include "fitter/kora/h/kora_debug.h"

#include <cmath>
#include <cstring>
#include <span>

#include "fitter/kora/design/kora_debug_text.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/wys.h"
#include "host/common/cmp.h"
#include "host/fitter/fitcc_env.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// Atom ids are unsigned, so small negative numbers can stand for a missing id or a tied input in
// the same column.
constexpr int NO_ID = -1;
constexpr int TIED_TO_VCC = -2;
constexpr int TIED_TO_GND = -3;

template <typename TERM>
std::string port_name_of(const TERM* term) {
    std::string name;
    term->get_wysiwyg_port_name(name);
    return name;
}

int source_id_of(const CDB_ATOM_ITERM* iterm) {
    const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
    return source ? int(source->get_my_node()->get_id()) : NO_ID;
}

int id_of(const TDB_NODE* node) {
    return node ? int(node->get_id()) : NO_ID;
}

// The caller passes its own words for a LUT and a flip-flop, since headings and slot lines write
// them differently. Other atoms fall back to the database's name for their basic type.
const char* kind_of(const CDB_ATOM_NODE* atom, const char* if_lut, const char* if_ff) {
    if (atom->is_lcell_comb()) return if_lut;
    return atom->is_ff() ? if_ff : DBS_TRANSLATOR::get_debug_string_name(atom->get_basic_type());
}

void show_heading(const CDB_ATOM_NODE* atom, bool with_place) {
    // A negative coordinate means unplaced, and then both print as -1: (3, -1) shows as [-1, -1],
    // while (3.6, 2.0) shows as [4, 2].
    const bool is_placed = with_place && atom->get_x() >= 0 && atom->get_y() >= 0;
    kora_msg_debug("Atom: %d  (%s)  %s [%d, %d] {", atom->get_id(), kind_of(atom, "LUT", "FF"),
                   KORA_DESIGN::get_name(atom).c_str(), is_placed ? int(std::round(atom->get_x())) : -1,
                   is_placed ? int(std::round(atom->get_y())) : -1);
}

// A buried node has no terminal that could tell otherwise.
bool belongs_to(const TDB_NODE* node, const CDB_ATOM_NODE* atom) {
    // Each terminal that the node has must sit on this atom. A node with neither passes, a null
    // node fails.
    return node && (!node->get_iterm() || node->get_iterm()->get_my_node() == atom) &&
           (!node->get_oterm() || node->get_oterm()->get_my_node() == atom);
}

// Shows the fanout edges that stay in the atom, that is the delays through the cell, and leaves
// out edges whose end node has a terminal on another atom.
void show_edges_within(const TDB_NODE* node, const CDB_ATOM_NODE* atom) {
    for (TDB_EDGE_ITER edge = node->begin_fanout(); edge; ++edge) {
        if (!belongs_to((*edge)->get_dst_node(), atom)) continue;
        kora_msg_debug("      Edge %10d: dst_node: %10d : [%s]", (*edge)->get_id(),
                       (*edge)->get_dst_node_id(), kora_get_delay_columns(**edge).c_str());
    }
    // Closes the brace that the caller opened with its "Node" line, so that line must be printed
    // first.
    kora_msg_debug("    }");
}

// The views dereference their atom, so a failed lookup must stop here. "Not Found" also covers a
// missing netlist, as the lookup gives null for both.
void show_by_id(unsigned id, void (*show)(CDB_ATOM_NODE*)) {
    if (CDB_ATOM_NODE* atom = kora_get_atom_by_id(id)) return show(atom);
    kora_msg_debug("Not Found");
}

}  // namespace

int kora_get_atom_id(CDB_ATOM_NODE* atom) {
    return int(atom->get_id());
}

// The facade and the database entries may be missing and are checked; the framework instance
// itself must exist.
CDB_CHIP_DB_ENTRY* kora_get_chip_db() {
    const CMP_FACADE* facade = KCU_FRAMEWORK::get_kcu_instance()->get_facade();
    const CDB_DB_ENTRIES* entries = facade ? CDB_CMP_ENTRY::get_db_entries(facade->get_namespace()) : nullptr;
    return entries ? entries->get_chip_db_entry() : nullptr;
}

CDB_ATOM_NETLIST* kora_get_atom_netlist() {
    const CDB_CHIP_DB_ENTRY* chip = kora_get_chip_db();
    return chip ? chip->get_atom_netlist() : nullptr;
}

CDB_ATOM_NODE* kora_get_atom_by_id(unsigned id) {
    const CDB_ATOM_NETLIST* netlist = kora_get_atom_netlist();
    return netlist ? netlist->find_atom(id) : nullptr;
}

TDB_NETLIST* kora_get_tdb_netlist() {
    TDC_ACCESSORIES* timing = tdc_get_accessories();
    return timing ? timing->get_tdb_netlist() : nullptr;
}

TDB_NODE* kora_get_tdb_node_by_id(int id) {
    const TDB_NETLIST* graph = kora_get_tdb_netlist();
    return graph ? graph->get_node(unsigned(id)) : nullptr;
}

KORA_LABMGR_INTERFACE* kora_get_lab_mgr() {
    FMAIN_VPR_FACADE* placer = FMAIN_ENV::get_vpr_facade();
    KORA_LABMGR_INTERFACE* labs = placer ? placer->get_lab_mgr() : nullptr;
    // Tells the two causes apart: the placer facade is missing, or it is there but has no LAB
    // manager.
    if (!labs) kora_msg_debug(placer ? "No lab_mgr" : "No facade");
    return labs;
}

std::string kora_get_delay_columns(const TDB_EDGE& edge) {
    int max_rise = 0, min_rise = 0, max_fall = 0, min_fall = 0;
    // The arguments alternate maximum and minimum, while the columns below put both maxima first.
    // Keep the two orders apart when changing either.
    edge.get_4_delays(max_rise, min_rise, max_fall, min_fall);
    return stl_sprintf("%5d %5d %5d %5d", max_rise, max_fall, min_rise, min_fall);
}

void kora_show_atom(CDB_ATOM_NODE* atom) {
    // The graph is optional in this view: without it the terminals still print, with -1 as their
    // node id.
    const TDB_NETLIST* graph = kora_get_tdb_netlist();
    show_heading(atom, /*with_place=*/true);
    kora_msg_debug("  Iterms {");
    for (CDB_ATOM_ITERM* iterm : atom->iterms()) {
        // A tie is tested before the source is looked up: an input tied to VCC prints -2, one tied
        // to GND -3, and one with no source -1.
        const int source = iterm->is_logical_vcc()   ? TIED_TO_VCC
                           : iterm->is_logical_gnd() ? TIED_TO_GND
                                                     : source_id_of(iterm);
        kora_msg_debug("    %s  src: %d tdb_node_id: %d", port_name_of(iterm).c_str(), source,
                       graph ? id_of(graph->get_tdb_node_from_iterm(iterm)) : NO_ID);
    }
    kora_msg_debug("  }");
    kora_msg_debug("  Oterms {");
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        kora_msg_debug("    %s  num_fanout: %d tdb_node_id: %d", port_name_of(oterm).c_str(),
                       oterm->get_number_of_fanout(CDB_TRAVERSE::LOCAL),
                       graph ? id_of(graph->get_tdb_node_from_oterm(oterm)) : NO_ID);
    }
    kora_msg_debug("  }");
    kora_msg_debug("}");
}

void kora_show_atom_timing(CDB_ATOM_NODE* atom) {
    // The design pointer serves as a flag: without an instance the heading prints [-1, -1] for the
    // place.
    show_heading(atom, /*with_place=*/KORA_DESIGN::Get());
    const TDB_NETLIST* graph = kora_get_tdb_netlist();
    const TDB_NETLIST_CELL* cell = graph ? graph->get_cell_from_atom_node_id(atom->get_id()) : nullptr;
    if (!cell) {
        kora_msg_debug("No TDB_CELL found.");
        return;
    }
    // The cell lists its ids as inputs, then outputs, then buried nodes. With 7 ids, 4 inputs and
    // 1 output, the first 4 are inputs and the last 2, from index 5 on, are buried.
    const std::span<const unsigned> ids = cell->get_node_ids();
    kora_msg_debug("  Input Nodes {");
    for (const unsigned id : ids.first(cell->get_input_count())) {
        const TDB_NODE* node = graph->get_node(id);
        // The port name below comes from the iterm, so a node without one is passed over, as is a
        // null node.
        if (!belongs_to(node, atom) || !node->get_iterm()) continue;
        kora_msg_debug("    Node %d (%s) {", id, port_name_of(node->get_iterm()).c_str());
        show_edges_within(node, atom);
    }
    kora_msg_debug("  }");

    // Skips the outputs too, which get no section of their own in this view.
    const auto buried = ids.subspan(cell->get_input_count() + cell->get_output_count());
    if (!buried.empty()) {
        kora_msg_debug("  Burried Nodes {");
        for (const unsigned id : buried) {
            if (!graph->get_node(id)) continue;
            kora_msg_debug("    Node %d {", id);
            show_edges_within(graph->get_node(id), atom);
        }
        kora_msg_debug("  }");
    }
    kora_msg_debug("}");
}

void kora_show_atom_fanout(CDB_ATOM_NODE* atom) {
    show_heading(atom, /*with_place=*/KORA_DESIGN::Get());
    kora_msg_debug("  Oterms {");
    for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
        kora_msg_debug("    %s  num_fanout: %d {", port_name_of(oterm).c_str(),
                       oterm->get_number_of_fanout(CDB_TRAVERSE::LOCAL));
        // The loads are walked FLAT but counted LOCAL above, so the number of lines need not match
        // num_fanout.
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT))
            kora_msg_debug("      %d (%s)", load->get_my_node()->get_id(), port_name_of(load).c_str());
        kora_msg_debug("    }");
    }
    kora_msg_debug("  }");
    kora_msg_debug("}");
}

void kora_show_atom_by_id(unsigned id) {
    show_by_id(id, kora_show_atom);
}

void kora_show_atom_timing_by_id(unsigned id) {
    show_by_id(id, kora_show_atom_timing);
}

void kora_show_atom_fanout_by_id(unsigned id) {
    show_by_id(id, kora_show_atom_fanout);
}

std::string kora_get_lab_heading(KORA_LABMGR_INTERFACE& labs, int lab) {
    float x = 0, y = 0;
    // The empty string tells callers to skip this LAB.
    if (!labs.get_lab_location(lab, &x, &y, nullptr)) return "";
    // Adding 0.5 before the cut to int rounds a non-negative coordinate to the nearest whole
    // number: 11.6 gives 12 and 11.4 gives 11.
    return stl_sprintf("LAB: %d  LOC: %d %d  MODIFIABLE: %d", lab, int(x + 0.5), int(y + 0.5),
                       labs.is_lab_modifiable(lab));
}

// An empty slot takes one line; an occupied one takes two and one more for each iterm, so a LUT
// with 3 iterms fills 5 lines. Slot numbers are indexes into the vector, which is why null entries
// must stay in it.
std::vector<std::string> kora_get_slot_lines(const std::vector<CDB_ATOM_NODE*>& slots) {
    std::vector<std::string> lines;
    for (int slot = 0; slot < int(slots.size()); ++slot) {
        const CDB_ATOM_NODE* atom = slots[slot];
        if (!atom) {
            lines.push_back(stl_sprintf("SLOT %-2d : EMPTY", slot));
            continue;
        }
        lines.push_back(
            stl_sprintf("SLOT %-2d : Atom %d %s", slot, atom->get_id(), kind_of(atom, "(LUT)", "(FF) ")));
        lines.push_back("  Atom " + KORA_DESIGN::get_name(atom));
        for (const CDB_ATOM_ITERM* iterm : atom->iterms())
            lines.push_back(stl_sprintf("    %s  src: %d", port_name_of(iterm).c_str(), source_id_of(iterm)));
    }
    return lines;
}

void kora_show_lab_slots(const std::vector<CDB_ATOM_NODE*>& slots) {
    for (const std::string& line : kora_get_slot_lines(slots)) kora_msg_debug("%s", line.c_str());
}

void kora_show_lab_by_id(int lab) {
    KORA_LABMGR_INTERFACE* labs = kora_get_lab_mgr();
    // A missing LAB manager and a LAB without a location both end in an empty heading, so the
    // single test below also guards the uses of labs after it.
    const std::string heading = labs ? kora_get_lab_heading(*labs, lab) : "";
    if (heading.empty()) return;
    kora_msg_debug("%s\n", heading.c_str());
    if (labs->is_lab_modifiable(lab)) kora_show_lab_slots(labs->get_lab_slots(lab));
}

void kora_show_lutmask(CDB_ATOM_NODE* atom) {
    // Asks for the text at the full width of max_num_inputs, however many inputs the LUT uses.
    kora_msg_debug("LUTMASK: %s",
                   CDB_LUTMASK::get_string_value(atom->get_lutmask(), CDB_LUTMASK::max_num_inputs).c_str());
}

void kora_show_oterm_name(CDB_ATOM_OTERM* oterm) {
    if (oterm) kora_msg_debug("oterm name: %s\n", KORA_DESIGN::Get()->get_name(oterm).c_str());
}

void kora_show_iterm_name(CDB_ATOM_ITERM* iterm) {
    if (iterm) kora_msg_debug("iterm name: %s\n", KORA_DESIGN::Get()->get_name(iterm).c_str());
}

void kora_show_fmax() {
    KORA_DESIGN::Get()->m_tdb_api->show_fmax_crit_path("debug");
}

void kora_show_flop_clock_skew(CDB_ATOM_NODE* flop) {
    KORA_RACAD_MGR::show_flop_racad_skew(flop);
}

void kora_show_netlist_clock_skew(TDC_INCR_WNS_DOMAIN* domain) {
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    for (CDB_ATOM_NODE* atom : design->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        // An invalid domain means no filter, and then the flip-flops of all domains are shown. The
        // pointer itself must not be null.
        if (domain->is_valid() ? design->m_tdb_api->ff_in_domain(atom, domain, /*update=*/true)
                               : atom->is_ff())
            kora_show_flop_clock_skew(atom);
    }
}

// Judged by the name alone, so a renamed register is no longer recognised. Case doesn't matter but
// the tilde does: "q~rtm_3" matches and "q_rtm" doesn't. Null and atoms other than flip-flops give
// false.
bool kora_atom_was_retimed(CDB_ATOM_NODE* atom) {
    if (!atom || !atom->is_ff()) return false;
    const std::string name = KORA_DESIGN::get_name(atom);
    return strcasestr(name.c_str(), "~RTM") || strcasestr(name.c_str(), "~RTINV");  // "~RTMUX" too
}

bool kora_is_ble_netlist_legal() {
    const KORA_LABMGR_INTERFACE* labs = kora_get_lab_mgr();
    // The design is asked only once the LABs are loaded, so false can mean illegal LABs or none to
    // check.
    return labs && labs->is_loaded() && KORA_DESIGN::Get()->check_legal_labs();
}

bool kora_is_lab_legal(int lab) {
    return KORA_DESIGN::Get()->check_legal(lab, /*verbosity=*/2);
}
