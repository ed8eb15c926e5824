// The tester's commands for places and delays.
#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>

#include "fitter/kora/core/kora_unit.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/hdb.h"

namespace {

// False, with a message, when there is no name or no such file to read.
bool open_records(std::ifstream& file, const std::string* name, const char* command) {
    if (!name) {
        kora_msg_debug("Bad filename in %s", command);
        return false;
    }
    file.open(*name);
    file.peek();  // a folder opens, and fails only now
    if (file.is_open() && !file.bad()) return true;
    kora_msg_debug("Cannot read file %s", name->c_str());
    kora_msg_debug("Cannot open file in %s", command);
    return false;
}

// False, with a message, for a point beyond the device. A negative coordinate takes the place away.
bool place(CDB_ATOM_NODE* atom, float x, float y) {
    int nx = 0, ny = 0;
    KORA_DESIGN::Get()->get_nx_and_ny(&nx, &ny);
    if (std::lround(x) >= nx || std::lround(y) >= ny) {
        kora_msg_debug("Location %g %g is beyond the grid, which ends at %d %d", x, y, nx - 1, ny - 1);
        return false;
    }
    atom->set_placement(x, y);
    return true;
}

}  // namespace

void KORA_UNIT::set_loc() {
    const std::optional<float> x = nextTokenFloat(), y = nextTokenFloat();
    if (!x || !y) {
        kora_msg_debug("Bad x,y in set_loc");
        return;
    }
    if (CDB_ATOM_NODE* atom = nextTokenAtom("set_loc")) place(atom, *x, *y);
}

void KORA_UNIT::dump_locs() {
    for (CDB_ATOM_NODE* atom : get_atoms()) {
        if (!atom->get_eplace_location(nullptr, nullptr)) continue;
        kora_msg_debug("DUMPLOC: %.2f %.2f %s", atom->get_x(), atom->get_y(),
                       atom->get_instance_name()->get_short_hpath(0).c_str());
    }
}

// Records of x, y and name, up to the first that is none.
void KORA_UNIT::load_locs() {
    std::ifstream file;
    if (!open_records(file, nextToken(), "load_locs")) return;
    m_atom_names = get_atom_name_map();

    int count = 0;
    double x = 0, y = 0;
    for (std::string name; file >> x >> y >> name;) {
        if (!is_in_range(x) || !is_in_range(y)) continue;
        if (CDB_ATOM_NODE* atom = find_mapped_atom(name)) {
            count += place(atom, float(x), float(y));
        } else {
            kora_msg_debug("Atom not found in set_locs: %s", name.c_str());
        }
    }
    kora_msg_debug("Set %d locations", count);
}

// Records of two grid points and the delay from the first to the second, up to the first that is none.
void KORA_UNIT::load_fdi() {
    std::ifstream file;
    if (!open_records(file, nextToken(), "load_fdi")) return;
    for (long x1, y1, x2, y2, delay; file >> x1 >> y1 >> x2 >> y2 >> delay;) {
        if (std::ranges::all_of(std::array{x1, y1, x2, y2, delay}, is_in_range))
            m_tdb->set_fdi(int(x1), int(y1), int(x2), int(y2), int(delay));
    }
}

void KORA_UNIT::anno_ff() {
    const std::optional<int> delay = nextTokenInt();
    const TDB_NODE* node = delay ? nextTokenNode() : nullptr;
    if (!node) {
        kora_msg_debug(delay ? "Node not found in anno_ff" : "Bad delay in anno_ff");
        return;
    }
    for (TDB_EDGE_ITER edge = node->begin_fanin(); edge; ++edge) {
        const TDB_NODE* source = (*edge)->get_src_node();
        const bool is_sequential = source && source->get_kind() != 0;
        if (is_sequential) (*edge)->set_4_delays(*delay, *delay, *delay, *delay);
    }
}

void KORA_UNIT::annotate_ic_delays() {
    if (CDB_ATOM_NODE* atom = nextTokenAtom("annotate_ic_delays")) m_tdb->annotate_edge_delays(atom);
}
