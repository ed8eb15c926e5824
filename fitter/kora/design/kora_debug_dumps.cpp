// The debug views that go to files.
#include <fstream>

#include "fitter/kora/design/kora_debug_text.h"
#include "fitter/kora/h/kora_debug.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_delay.h"
#include "fitter/kora/h/kora_verilog.h"
#include "host/atoms/cut.h"
#include "host/common/cmp.h"
#include "host/common/fio.h"
#include "host/common/gen.h"
#include "host/fitter/kora_labmgr_interface.h"

namespace {

// Raised by DUMP_FILE, one counter for each kind of dump. They start from 0 in a new process, so a
// later run in the same directory writes over the earlier files.
int s_kora_debug_dump_tdb_graph_cnt = 0;
int s_kora_debug_dump_clock_skews_cnt = 0;
int s_kora_debug_dump_ic_delay_cnt = 0;
int s_kora_debug_dump_labs_cnt = 0;

// The next file of a kind. It says at its end whether it was written.
class DUMP_FILE {
public:
    // The number goes up before it is used, and also when the file can't be opened: the first
    // graph dump goes to kora_dump_tdb_graph_1.txt.
    DUMP_FILE(const char* stem, int& counter)
        : m_name(stl_sprintf("%s_%d.txt", stem, ++counter)), m_file(m_name) {}
    ~DUMP_FILE() {
        // Closing flushes the buffer and can fail, so the test of the stream must come after it. A
        // file that never opened fails here too.
        m_file.close();
        kora_msg_debug(m_file ? "Wrote file %s" : "Cannot write file %s", m_name.c_str());
    }

    bool is_open() const { return m_file.is_open(); }
    void add_line(const std::string& line) { m_file << line << '\n'; }

private:
    // Must stay declared before m_file: members are built in this order, and the stream opens with
    // this name.
    std::string m_name;
    std::ofstream m_file;
};

template <typename CALL>
void for_each_edge(const CALL& call) {
    const TDB_NETLIST* graph = kora_get_tdb_netlist();
    // Ids run from 0 up to the edge count, and a null edge is a gap to step over. Without a graph
    // the loop doesn't start, which leaves the caller's file empty.
    for (unsigned id = 0; graph && id < graph->get_edge_count(); ++id) {
        if (const TDB_EDGE* edge = graph->get_edge(id)) call(*edge);
    }
}

KORA_TDB_4_DELAY delays_of(const TDB_EDGE& edge) {
    KORA_TDB_4_DELAY delays;
    edge.get_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
    return delays;
}

// The graph dump passes on null nodes, so they need a text of their own.
std::string name_of(const TDB_NODE* node) {
    return node ? node->get_string_name(0) : "NIL";
}

template <typename TERM>
std::string numbers_of(const TERM* term) {
    // Atom id, usage and port index: atom 12 with usage 5 and index 0 reads "12/5:0".
    return stl_sprintf("%u/%u:%u", term->get_my_node()->get_id(), term->get_any_usage_as(),
                       term->get_port_index());
}

}  // namespace

void kora_dump_tdb_graph() {
    DUMP_FILE file("kora_dump_tdb_graph", s_kora_debug_dump_tdb_graph_cnt);
    for_each_edge([&](const TDB_EDGE& edge) {
        const KORA_TDB_4_DELAY delays = delays_of(edge);
        const TDB_NODE* src = edge.get_src_node();
        // A source without fanin is marked instead of named, but its id still stands in the first
        // pair of brackets. A null source skips the fanin test and comes out as "NIL".
        const std::string src_name = src && src->fanin_edges_size() == 0 ? "(dangling)" : name_of(src);
        file.add_line(stl_sprintf("EDGE %-3d  delay: %d %d %d %d   (%d -> %d)  (%s -> %s)", edge.get_id(),
                                  delays.max_rise, delays.max_fall, delays.min_rise, delays.min_fall,
                                  int(edge.get_src_node_id()), int(edge.get_dst_node_id()), src_name.c_str(),
                                  name_of(edge.get_dst_node()).c_str()));
    });
}

void kora_dump_clock_skews() {
    DUMP_FILE file("kora_dump_clock_skews", s_kora_debug_dump_clock_skews_cnt);
    const TDB_NETLIST* graph = kora_get_tdb_netlist();
    // The file is already open, so a missing graph still leaves an empty one and its message.
    if (!graph) return;
    graph->for_each_node([&](const TDB_NODE& node) {
        if (!node.is_keeper()) return;
        for (TDB_EDGE_ITER edge = node.begin_clock_edges(); edge; ++edge) {
            const KORA_TDB_4_DELAY delays = delays_of(**edge);
            // These columns alternate maximum and minimum for rise, then for fall, unlike the
            // graph dump with both maxima first.
            file.add_line(stl_sprintf("EDGE %d  Skews: %d %d %d %d  %s", (*edge)->get_id(), delays.max_rise,
                                      delays.min_rise, delays.max_fall, delays.min_fall,
                                      name_of((*edge)->get_src_node()).c_str()));
        }
    });
}

void kora_dump_ic_delays() {
    DUMP_FILE file("kora_dump_ic_delay", s_kora_debug_dump_ic_delay_cnt);
    for_each_edge([&](const TDB_EDGE& edge) {
        // Interconnect runs from an output terminal to an input terminal. Edges through a cell, or
        // to and from buried nodes, lack one of the two.
        if (!edge.get_src_oterm() || !edge.get_dst_iterm()) return;
        file.add_line(stl_sprintf(
            "EDGE: %-5d delay: [%s] (%s -> %s)", edge.get_id(), kora_get_delay_columns(edge).c_str(),
            numbers_of(edge.get_src_oterm()).c_str(), numbers_of(edge.get_dst_iterm()).c_str()));
    });
}

void kora_dump_labs(bool with_slots) {
    KORA_LABMGR_INTERFACE* labs = kora_get_lab_mgr();
    // Checked before the file is made, so that a missing LAB manager neither uses up a number nor
    // leaves an empty file.
    if (!labs) return;
    DUMP_FILE file("dump_labs", s_kora_debug_dump_labs_cnt);
    const auto add_line = [&](const std::string& line) {
        // If the file can't be opened, the lines go to the debug messages instead. The cast gives
        // both arms of the conditional the type void.
        file.is_open() ? file.add_line(line) : void(kora_msg_debug("%s", line.c_str()));
    };
    for (int lab = 0; lab < labs->num_labs(); ++lab) {
        const std::string heading = kora_get_lab_heading(*labs, lab);
        if (heading.empty()) continue;
        add_line(heading);
        // A LAB that can't be modified gets its heading line alone, even with slots asked for.
        if (!with_slots || !labs->is_lab_modifiable(lab)) continue;
        for (const std::string& line : kora_get_slot_lines(labs->get_lab_slots(lab))) add_line(line);
    }
}

void kora_dump_atom_netlist(const char* file) {
    CDB_CHIP_DB_ENTRY* chip = kora_get_chip_db();
    if (chip && chip->get_atom_netlist()) {
        CUT_ATOM_DUMPER(chip).dump_atom_netlist(FIO_PATH(file), chip->get_atom_netlist(), true);
    } else {
        kora_msg_debug(chip ? "Cannot get ATOM_NETLIST" : "Cannot get CHIP_DB");
    }
}

void kora_dump_verilog(CDB_ATOM_NODE* atom, unsigned levels, const char* suffix) {
    KORA_VERILOG(atom, levels, /*index=*/-1).write_verilog(suffix, "dbg", nullptr);
}
