/*
 * Gives a region's ports and inner nets their Verilog names. Construction first finds the region's
 * boundary, then fixes input names from pads or from the inputs themselves, and output names from
 * the driving cells. Later lookups try those fixed input ports before they derive a name from the
 * current driver. Output ports and inner nets get their names from the same function, so a net
 * that leaves the region is spelled like its port.
 */
#include "fitter/kora/design/kora_verilog_nets.h"

#include <algorithm>
#include <cctype>
#include <span>
#include <string_view>

#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/wys.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"

namespace {

// Those without a digit, as a name that has one is escaped anyway. The last line is simulators' own.
constexpr std::string_view KEYWORDS =
    " always and assign automatic begin buf case casex casez cell cmos config deassign default defparam"
    " design disable edge else end endcase endconfig endfunction endgenerate endmodule endprimitive"
    " endspecify endtable endtask event for force forever fork function generate genvar if ifnone incdir"
    " include initial inout input instance integer join large liblist library localparam macromodule medium"
    " module nand negedge nmos nor noshowcancelled not or output parameter pmos posedge primitive pulldown"
    " pullup pulsestyle_ondetect pulsestyle_onevent rcmos real realtime reg release repeat rnmos rpmos rtran"
    " scalared showcancelled signed small specify specparam table task time tran tri triand trior trireg"
    " unsigned use uwire vectored wait wand while wire wor xnor xor"
    " bool logic wone wreal ";
constexpr std::string_view FIXED_NETS = " gnd vcc unconnected devclrn devpor devoe ";

// The added spaces make only whole entries match: "if" is found as " if ", not inside "ifnone". So
// each list must begin and end with a space.
bool is_among(const std::string& word, std::string_view words) {
    return words.find(" " + word + " ") != std::string_view::npos;
}

// An empty name is safe to index, as name[0] is then the terminator, and it counts as needing an
// escape. A leading "_" or "$" is escaped too, though both are plain further on.
bool needs_escape(const std::string& name) {
    const auto is_plain = [](unsigned char c) { return std::isalpha(c) || c == '_' || c == '$'; };
    return !std::isalpha(static_cast<unsigned char>(name[0])) || !std::ranges::all_of(name, is_plain) ||
           is_among(name, KEYWORDS);
}

// Escaping changes no name: "\a " is the same as "a". Nor does it hide a "`" from the preprocessor.
bool can_name_port(const std::string& name) {
    const auto is_numbered = [&](std::string_view prefix) {
        // The index is at most the string's length, so a bare "U" reads the terminator and passes,
        // while "U7" is refused.
        return name.starts_with(prefix) && std::isdigit(static_cast<unsigned char>(name[prefix.size()]));
    };
    const auto can_be_escaped = [](unsigned char c) { return std::isgraph(c) && c != '`'; };
    // The character test also shuts out spaces, without which "gnd vcc" would match across two
    // entries of the list.
    return !name.empty() && std::ranges::all_of(name, can_be_escaped) && !is_among(name, FIXED_NETS) &&
           !is_numbered("I_") && !is_numbered("O_") && !is_numbered("U");
}

std::string verilog_name(const std::string& name, const std::string& suffix) {
    // The suffix must stand before the closing space, which ends an escaped name: "a[1]" with "_3"
    // becomes "\a[1]_3 ".
    return needs_escape(name) ? "\\" + name + suffix + " " : name + suffix;
}

const CDB_WYSIWYG_PORT_MAP& get_oterm_port_map(const CDB_ATOM_OTERM* oterm) {
    const auto ports = kora_get_cell_ports(oterm->get_my_node());
    const auto found = std::ranges::find_if(ports, [&](const CDB_WYSIWYG_PORT_MAP& port) {
        // The direction is tested first because the cast would let an input port's type number
        // pass for an output's.
        return port.direction == KORA_CELL_OUTPUT && oterm->is_used_as(DB_OUTPUT_PORT_TYPE(port.port_type));
    });
    kora_require(found != ports.end(), "index < max_ports");
    return *found;
}

}  // namespace

std::span<const CDB_WYSIWYG_PORT_MAP> kora_get_cell_ports(const CDB_ATOM_NODE* atom) {
    const CDB_WYSIWYG_TYPE type = atom->get_wysiwyg_type();
    return {WYS_INFO::get_port_map(type, 1), size_t(WYS_INFO::get_port_map_size(type, 1))};
}

KORA_VERILOG_NETS::KORA_VERILOG_NETS(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels) {
    // Both steps below walk the boundary lists that this fills.
    m_netlist.compute_boundary(seeds, levels);
    create_input_ports();
    create_output_ports();
}

// A port is named after the pad that feeds it, as long as that can't be taken for another net, and else
// after its input. Inputs that get one name from one pad share the port.
void KORA_VERILOG_NETS::create_input_ports() {
    std::map<std::string, const CDB_ATOM_OTERM*> pads;  // by the names given, without escapes
    for (const CDB_ATOM_ITERM* iterm : m_netlist.m_boundary_iterms) {
        const CDB_ATOM_NODE* atom = iterm->get_my_node();
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        // Index 0 gets no suffix, so a port's first bit reads "I_12_in" and its fourth
        // "I_12_in_3".
        const std::string suffix = iterm->get_port_index() ? stl_sprintf("_%d", iterm->get_port_index()) : "";
        std::string name = stl_sprintf(
            "I_%d_%s%s", atom->get_id(),
            atom->get_input_port_name(atom->get_cell_port(iterm->get_any_usage_as())), suffix.c_str());
        bool is_new = true;
        if (const CDB_ATOM_NODE* pad = source->get_my_node(); pad->is_io_pad()) {
            const std::string pad_name = pad->get_instance_name()->get_short_hpath(0);
            // Both forms are tested, since a suffix can create a clash: "I" passes alone, but with
            // "_5" it becomes "I_5".
            if (can_name_port(pad_name) && can_name_port(pad_name + suffix)) {
                // An existing entry stays as it is. If pad "a" with "_1" came first, another pad
                // called "a_1" finds a different source there and its input keeps the "I_" name.
                const auto [entry, is_inserted] = pads.emplace(pad_name + suffix, source);
                if (entry->second == source) {
                    name = verilog_name(pad_name, suffix);
                    is_new = is_inserted;
                }
            }
        }
        if (is_new) m_input_names.push_back(name);
        m_input_ports[iterm] = {source, name};
        // Only the first port of a signal is kept here, though the signal may enter by several.
        m_source_ports.emplace(source, name);
    }
}

void KORA_VERILOG_NETS::create_output_ports() {
    for (const CDB_ATOM_OTERM* oterm : m_netlist.m_boundary_oterms)
        m_output_ports.insert(get_oterm_wire(oterm));
}

KORA_VERILOG_NETS::WIRE KORA_VERILOG_NETS::get_oterm_wire(const CDB_ATOM_OTERM* oterm) {
    const CDB_ATOM_NODE* atom = oterm->get_my_node();
    const CDB_WYSIWYG_PORT_MAP& port = get_oterm_port_map(oterm);
    return {stl_sprintf("O_%d_%s", atom->get_id(),
                        atom->get_output_port_name(DB_OUTPUT_PORT_TYPE(port.port_type))),
            port.width};
}

std::string KORA_VERILOG_NETS::get_net(CDB_ATOM_ITERM* iterm, const KORA_NETLIST::ATOM_SET& atoms) const {
    const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
    const auto own = m_input_ports.find(iterm);
    // An input whose driver is unchanged keeps its own port, even if the signal's first port is
    // another one.
    if (own != m_input_ports.end() && own->second.source == source) return own->second.name;
    if (const auto other = m_source_ports.find(source); other != m_source_ports.end()) return other->second;
    if (!atoms.contains(source->get_my_node())) {
        // A boundary input whose driver was replaced outside the region.
        kora_require(own != m_input_ports.end(), "elem != m_internal_wires.end()");
        return own->second.name;
    }
    const WIRE wire = get_oterm_wire(source);
    // A port of width 1 is declared without a range, so only wider ones take an index, as in
    // "O_7_out[3]".
    return wire.m_width < 2 ? wire.m_name
                            : stl_sprintf("%s[%u]", wire.m_name.c_str(), source->get_port_index());
}
