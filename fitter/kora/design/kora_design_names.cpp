// Names, partitions, properties of registers, and connections across hierarchy boundaries.
#include <unordered_set>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "host/atoms/cga.h"
#include "host/common/acf.h"
#include "host/common/hdb.h"
#include "host/fitter/dev_device.h"
#include "host/fitter/fitcc_env.h"
#include "host/timing/tdb.h"

namespace {

// The name of the terminal's timing node, or one made of atom and port.
template <typename TERM>
std::string get_terminal_name(TERM* term, TDB_NODE* node) {
    if (node) return node->get_string_name(0);
    const CDB_ATOM_NODE* atom = term->get_my_node();
    // A hierarchical atom is named without its port, so all its terminals share one name here.
    if (cdb_is_hierarchical(atom)) return KORA_DESIGN::get_name(atom);
    std::string port;
    term->get_wysiwyg_port_name(port);
    return KORA_DESIGN::get_name(atom) + "/" + port;
}

// An option that is not set counts as limited, so the caller goes on to look for a number.
bool fanout_is_unlimited(const HDB_INSTANCE_NAME* name) {
    const auto* option = HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(name, ACF_NO_FANOUT_LIMIT, true);
    return option && option->get_value();
}

// Null when no limit is set.
const HDB_DERIVED_OPTION<HDB_INT>* get_fanout_limit(const HDB_INSTANCE_NAME* name) {
    return HDB_DERIVED_OPTION<HDB_INT>::get_single_option(name, ACF_MAX_FANOUT, true);
}

// Whether some atom that drives this one or that it drives is a register of the given kind.
bool has_neighbour(CDB_ATOM_NODE* atom, bool (*is_wanted)(const CDB_ATOM_NODE*)) {
    // Looks both ways, first at the loads of each output and then at the source of each input, and
    // stops at the first match. Inputs without a source are passed over.
    for (CDB_ATOM_OTERM* oterm : atom->oterms()) {
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
            if (is_wanted(load->get_my_node())) return true;
        }
    }
    for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (source && is_wanted(source->get_my_node())) return true;
    }
    return false;
}

// Whether routing to this load passes a point that few signals can pass. The numbers are the device's
// codes for kinds of periphery cells, their ports, sites and implementations; our devices have none of them.
bool is_behind_choke_point(const CDB_ATOM_NODE* atom, int port, int location_type, int impl) {
    // For a register, the port and the location decide, and its choke kind is not consulted. Other
    // atoms go by choke kind: kind 4 needs a matching port and kind 5 nothing more, while the rest
    // also depend on location or implementation.
    if (atom->is_ff()) return port == DB_DATAIN && location_type == 0x2AD;
    switch (atom->get_choke_kind()) {
        case 1:
            return port == DB_OE && location_type == 0x2AD;
        case 2:
            return (port == 550 || port == 551) && impl == 442 &&
                   (location_type == 0x2F2 || location_type == 0x28B || location_type == 0x28E);
        case 3:
            return port == 543 && location_type == 0x2A5 && (impl == 454 || impl == 458);
        case 4:
            return port == 569;
        case 5:
            return true;
        default:
            return false;
    }
}

}  // namespace

std::string KORA_DESIGN::get_name(const CDB_ATOM_NODE* atom) {
    return atom->get_instance_name()->get_hpath_to_root();
}

std::string KORA_DESIGN::get_name(CDB_ATOM_OTERM* oterm) const {
    // A null terminal is allowed and gets this fixed name, so callers can print an output that
    // does not exist yet.
    if (!oterm) return "NewLut";
    return get_terminal_name(oterm, m_tdb_api->get_tdb_node_from_oterm(oterm));
}

std::string KORA_DESIGN::get_name(CDB_ATOM_ITERM* iterm) const {
    return get_terminal_name(iterm, m_tdb_api->get_tdb_node_from_iterm(iterm));
}

// Without a boundary port manager there are no ids, and -1 is returned. The setters drop the id
// silently in that case, so a value set then cannot be read back.
int KORA_DESIGN::get_boundary_port_id(CDB_ATOM_ITERM* iterm) const {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    return manager ? manager->get_boundary_port_id(iterm) : -1;
}

int KORA_DESIGN::get_boundary_port_id(CDB_ATOM_OTERM* oterm) const {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    return manager ? manager->get_boundary_port_id(oterm) : -1;
}

void KORA_DESIGN::set_boundary_port_id(CDB_ATOM_ITERM* iterm, int id) {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    if (manager) manager->set_boundary_port_id(iterm, id);
}

void KORA_DESIGN::set_boundary_port_id(CDB_ATOM_OTERM* oterm, int id) {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    if (manager) manager->set_boundary_port_id(oterm, id);
}

int KORA_DESIGN::get_partition_id(CDB_ATOM_NODE* atom) const {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    // Partitions are kept under the id of the atom, not its address, and again -1 stands for
    // having no manager.
    return manager ? manager->get_partition_id(atom->get_id()) : -1;
}

void KORA_DESIGN::set_partition_id(CDB_ATOM_NODE* atom, int id) {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    if (manager) manager->set_partition_id(atom->get_id(), id);
}

void KORA_DESIGN::check_bp_info() {
    FITCC_BOUNDARY_PORT_MANAGER* manager = m_fitcc_env->get_boundary_port_manager();
    if (manager) manager->check(0);
}

KTL_ENUM_TYPE<TDC_PULSE_WIDTH_ENUM> KORA_DESIGN::get_pulse_width(CDB_ATOM_NODE* ff) {
    // The setting exists for registers, so callers must test is_ff first; show_tbff relies on
    // get_clken for that.
    kora_require(ff->is_ff(), "ff->is_ff()");
    KTL_ENUM_TYPE<TDC_PULSE_WIDTH_ENUM> width;
    cga_current_interface()->get_enum_data(ff, CGA_FF_PULSE_WIDTH, width);
    return width;
}

// Resets two settings together, the width and its companion number. get_pulse_width reads just the
// first, so a companion left behind would not show there.
void KORA_DESIGN::clear_pulse_width(CDB_ATOM_NODE* ff) {
    cga_current_interface()->set_enum_data(ff, CGA_FF_PULSE_WIDTH, TDC_PULSE_WIDTH_NONE);
    cga_current_interface()->set_int_data(ff, CGA_FF_PULSE_WIDTH_COMPANION, 0);
}

// True means that the atom is a register whose clock has a source, so first is then not null. The
// enable is optional and second may be null even on success. On failure both are null, whatever
// the pair held before.
bool KORA_DESIGN::get_clken(CDB_ATOM_NODE* ff,
                            std::pair<CDB_ATOM_OTERM*, CDB_ATOM_OTERM*>& clock_and_enable) {
    clock_and_enable = {nullptr, nullptr};
    if (!ff->is_ff()) return false;
    const CDB_ATOM_ITERM* clock = ff->get_input_term_by_type(DB_CLOCK);
    clock_and_enable.first = clock ? clock->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    if (!clock_and_enable.first) return false;
    const CDB_ATOM_ITERM* enable = ff->get_input_term_by_type(DB_ENA);
    clock_and_enable.second = enable ? enable->get_source(CDB_TRAVERSE::FLAT) : nullptr;
    return true;
}

// Returns 0 for no limit, so callers must not read 0 as a ban on loads. Without with_node just the
// options of the terminal count; with it, those of its atom are consulted too.
int KORA_DESIGN::get_max_fanout(CDB_ATOM_OTERM* oterm, bool with_node) const {
    const HDB_INSTANCE_NAME* oterm_name = oterm->get_instance_name();
    if (fanout_is_unlimited(oterm_name)) return 0;
    if (!with_node) {
        const auto* limit = get_fanout_limit(oterm_name);
        return limit ? limit->get_value() : 0;
    }
    const HDB_INSTANCE_NAME* node_name = oterm->get_my_node()->get_instance_name();
    // Being unlimited on the atom outranks even a number on the terminal, so this test must come
    // before the limits are read. Otherwise the terminal's number goes first: 20 there and 50 on
    // the atom gives 20.
    if (fanout_is_unlimited(node_name)) return 0;
    if (const auto* limit = get_fanout_limit(oterm_name)) return limit->get_value();
    const auto* limit = get_fanout_limit(node_name);
    return limit ? limit->get_value() : 0;
}

// Steps from an output of a hierarchical atom to the matching input on its other side, and on to
// what drives that. Null if there is no matching input or it has no source.
CDB_ATOM_OTERM* KORA_DESIGN::get_leftside_driver(CDB_ATOM_OTERM* oterm) {
    kora_require(cdb_is_hierarchical(oterm->get_my_node()), "cdb_is_hierarchical(oterm->get_my_node())");
    const CDB_ATOM_ITERM* iterm = cdb_hier_get_equivalent_iterm(oterm);
    return iterm ? iterm->get_source(CDB_TRAVERSE::FLAT) : nullptr;
}

// An ordinary atom drives its output itself, so the terminal comes back unchanged. Just the
// hierarchical case can give null.
CDB_ATOM_OTERM* KORA_DESIGN::get_real_driver(CDB_ATOM_OTERM* oterm) {
    return cdb_is_hierarchical(oterm->get_my_node()) ? get_leftside_driver(oterm) : oterm;
}

// Collects the loads beyond a boundary, passing through further boundaries until ordinary atoms
// are reached. Each entry of the stack is the next load to visit in one fan-out list. Results are
// appended, and what out already holds is kept.
void KORA_DESIGN::get_rightside_loads(CDB_ATOM_ITERM* iterm, std::vector<CDB_ATOM_ITERM*>& out) {
    kora_require(cdb_is_hierarchical(iterm->get_my_node()), "cdb_is_hierarchical(iterm->get_my_node())");
    // Depth first with a stack of its own: boundaries may nest deeply, and may form a loop.
    std::unordered_set<const CDB_ATOM_ITERM*> visited;
    std::vector<CDB_ATOM_ITERM*> next_loads;
    const auto enter = [&](const CDB_ATOM_ITERM* boundary) {
        // A boundary is entered once, even if several paths lead to it. This ends loops and keeps
        // its loads from being listed twice.
        if (!visited.insert(boundary).second) return;
        CDB_ATOM_OTERM* oterm = cdb_hier_get_equivalent_oterm(boundary);
        if (oterm && oterm->has_fanout(CDB_TRAVERSE::LOCAL)) {
            next_loads.push_back(oterm->get_first_fanout(CDB_TRAVERSE::LOCAL));
        }
    };
    enter(iterm);
    while (!next_loads.empty()) {
        CDB_ATOM_ITERM* load = next_loads.back();
        // Null marks the end of a fan-out list, so the walk returns to the list one level up.
        if (!load) {
            next_loads.pop_back();
            continue;
        }
        // The list must move on before enter is called. enter may push a new list, after which
        // back() is no longer this one, and the load would be visited again.
        next_loads.back() = load->get_next_fanout(CDB_TRAVERSE::LOCAL);
        if (cdb_is_hierarchical(load->get_my_node())) {
            enter(load);
        } else {
            out.push_back(load);
        }
    }
}

// Turns one load into the ordinary loads it stands for: itself, or those behind the boundary,
// which may be none. Appends to out like get_rightside_loads.
void KORA_DESIGN::get_real_loads(CDB_ATOM_ITERM* load, std::vector<CDB_ATOM_ITERM*>& out) {
    if (cdb_is_hierarchical(load->get_my_node())) {
        get_rightside_loads(load, out);
    } else {
        out.push_back(load);
    }
}

// Stays at this level of the hierarchy, so a boundary appears in the result as a load of its own.
// get_real_loads can resolve such an entry.
void KORA_DESIGN::get_local_loads(CDB_ATOM_OTERM* oterm, std::vector<CDB_ATOM_ITERM*>& out) {
    for (CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) out.push_back(load);
}

// Direction does not matter: a register of this kind that drives the atom counts as much as one it
// drives.
bool KORA_DESIGN::has_tepa_edge(CDB_ATOM_NODE* atom) {
    return has_neighbour(atom, is_tepa_reg);
}

bool KORA_DESIGN::has_bypass_edge(CDB_ATOM_NODE* atom) {
    return has_neighbour(atom, is_bypass_reg);
}

bool KORA_DESIGN::drives_oe_of_io(CDB_ATOM_OTERM* oterm) {
    for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
        // Both conditions must hold for the same load: an output enable of an atom that is no I/O
        // pad does not count.
        if (load->is_used_as(DB_OE) && load->get_my_node()->is_io_pad()) return true;
    }
    return false;
}

bool KORA_DESIGN::drives_routing_choke_point(CDB_ATOM_OTERM* oterm) const {
    const FITCC_DEVICE* device = m_fitcc_env->get_device();
    for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
        const CDB_ATOM_NODE* atom = load->get_my_node();
        int x = -1, y = -1;
        atom->get_eplace_location(&x, &y);
        const int location_type = device->get_physical_location_type(x, y, -1) & 0xFFFF;
        // Atoms without modes get 1, which matches none of the implementations that
        // is_behind_choke_point tests for.
        const int impl = atom->is_modal() ? atom->get_phys_impl() : 1;
        if (is_behind_choke_point(atom, load->get_port_type(), location_type, impl)) return true;
    }
    return false;
}

bool KORA_DESIGN::oterm_depends_on_iterm(CDB_ATOM_NODE* atom, CDB_ATOM_OTERM* oterm, CDB_ATOM_ITERM* iterm) {
    // An input whose usage range is empty has no effect on any output, so the atom is not asked
    // about it.
    return iterm->begin_usage() != iterm->end_usage() && atom->depends_on(oterm, iterm);
}
