/*
 * Dumps a region of the atom netlist around some seed atoms as one Verilog module. KORA_VERILOG
 * owns the nets object, which supplies atoms, ports and wire names; each write_verilog call builds
 * a fresh MODULE on it, which streams ports, wires and then an instance with its defparams per
 * atom. The ports of a cell become connection texts, gathered in m_connections until the instance
 * is printed. An input bit resolves to a constant, to a net with an optional "!", or to what an
 * open pin reads. Written paths are remembered until delete_files removes them.
 */
#include "fitter/kora/h/kora_verilog.h"

#include <algorithm>
#include <cctype>
#include <list>

#include "fitter/kora/design/kora_verilog_nets.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_ofile.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cut.h"
#include "host/common/fio.h"
#include "host/common/gen.h"
#include "host/fitter/dev_device.h"

namespace {

using WIRES = KORA_VERILOG_NETS::WIRES;
using PORT = CDB_WYSIWYG_PORT_MAP;

constexpr const char* TAB = "    ";
constexpr const char* GND = "gnd";
constexpr const char* VCC = "vcc";
constexpr const char* UNCONNECTED = "unconnected";

constexpr int FF_AS_DFFEAS_TRAIT = 121;

// Port types of the cell catalogue, most of them of cells that have no builder here.
constexpr int OPEN_AT_VCC[] = {0,   4,   8,   12,  13,  14,  15,  16,  17,  18,  32,  41,  42,
                               46,  57,  69,  70,  72,  76,  88,  89,  100, 101, 103, 108, 171,
                               172, 179, 181, 210, 215, 225, 282, 283, 284, 373, 389};
constexpr int OPEN_AT_GND[] = {1,   2,   7,   20,  26,  27,  30,  31,  33,  35,  36,  39,  40,  58,  66,
                               67,  68,  71,  73,  74,  77,  86,  87,  90,  94,  98,  99,  106, 107, 169,
                               170, 180, 182, 183, 184, 185, 186, 188, 191, 192, 204, 208, 209, 219, 242,
                               251, 252, 253, 257, 271, 273, 279, 291, 293, 297, 302, 372, 387, 388};
constexpr int OPEN_BY_PARAMETER = 190;  // at VCC when this parameter of the atom is true:
constexpr int OPEN_LEVEL_PARAMETER = 45;
constexpr int INPUTS_NEVER_WRITTEN[] = {3, 51};
constexpr int OUTPUTS_NEVER_WRITTEN[] = {1, 253, 254, 255, 261, 263, 264, 524};
constexpr int OUTPUTS_ALWAYS_WRITTEN[] = {511, 512};
// These inputs are tied to nets of the same name, which write_wires declares.
constexpr std::pair<int, const char*> DEVICE_WIDE_INPUTS[] = {{52, "devclrn"}, {53, "devpor"}, {54, "devoe"}};

bool is_among(int type, std::span<const int> types) {
    return std::ranges::find(types, type) != types.end();
}

const char* level(bool high) {
    return high ? VCC : GND;
}

std::string join(const std::vector<std::string>& texts, const char* separator) {
    std::string all;
    // The first text is recognised by its address, not its value, so equal texts still get their
    // separator. An empty list gives an empty string.
    for (const std::string& text : texts) all += (&text == &texts.front() ? "" : separator) + text;
    return all;
}

std::string node_name(const CDB_ATOM_NODE* atom) {
    return stl_sprintf("U%d", atom->get_id());
}

// The cell's pin takes the complement of the signal: so do a LUT's data pins and a register's "clrn".
bool is_active_low(const CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE type) {
    return (atom->is_ff() && type == DB_ACLR) || !atom->is_input_active_high(type);
}

// What an open pin reads; "" when that is not known.
const char* get_hardcoded_default_value(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE type) {
    // The special cases come before the tables, so they win over them. An open clear reads vcc on
    // a register, whose clear is active low, and gnd on other atoms.
    if (type == DB_ACLR) return level(atom->is_ff());
    if (type == DB_OE) return level(atom->is_pin() && !atom->test_bit(CDB_ATOM_BITS_OE_DISABLED));
    if (type == OPEN_BY_PARAMETER) return level(cut_cga_get_bool_data(atom, OPEN_LEVEL_PARAMETER, false));
    if (type == DB_SDATA && atom->is_ff()) {
        // Where it can be loaded, open data loads 0.
        const CDB_ATOM_ITERM* load = atom->get_input_term_by_type(DB_SLOAD);
        if (load && load->is_connected()) return GND;
    }
    return is_among(type, OPEN_AT_VCC) ? VCC : is_among(type, OPEN_AT_GND) ? GND : "";
}

const char* get_open_value(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE type, const PORT& port, int bit) {
    const bool is_output_enable = type == DB_OE && atom->is_pin();
    // The default in the port's catalogue entry wins where the cell type has explicit ones.
    // Registers and the output enable of pins are exempt and go by the rules above.
    if (!atom->is_ff() && !is_output_enable &&
        WYS_INFO::has_explicit_default_values(atom->get_wysiwyg_type(), 1))
        return level(port.get_default_value(bit));
    return get_hardcoded_default_value(atom, type);
}

bool is_port_ignored(const CDB_ATOM_NODE* atom, const PORT& port) {
    // The two fixed lists overrule the flags of the port and the atom, and a type in the first
    // would be left out even if it were in the second.
    if (is_among(port.port_type, OUTPUTS_NEVER_WRITTEN)) return true;
    if (is_among(port.port_type, OUTPUTS_ALWAYS_WRITTEN)) return false;
    return port.is_unwritten || atom->is_output_hidden(DB_OUTPUT_PORT_TYPE(port.port_type));
}

std::string get_value_text(const CUT_ATOM_PARAMETER& parameter) {
    const std::string& text = parameter.string_value;
    // Tested by name before the type is looked at: a LUT mask gets 64 bits whatever the number of
    // its digits.
    if (parameter.name == WYS_DV_LCELL_LUT_MASK) return "64'h" + text;
    switch (parameter.type) {
        case CUT_ATOM_PARAMETER::INTEGER:
            return std::to_string(parameter.int_value);
        case CUT_ATOM_PARAMETER::STRING:
            return '"' + text + '"';
        case CUT_ATOM_PARAMETER::HEXADECIMAL:
            // A hexadecimal digit holds four bits: "00FF" becomes 16'h00FF. Binary text below has
            // one bit per digit, so "101" becomes 3'b101.
            return std::to_string(4 * text.size()) + "'h" + text;
        case CUT_ATOM_PARAMETER::BOOLEAN:
            return parameter.bool_value ? "true" : "false";
        case CUT_ATOM_PARAMETER::BINARY:
            return std::to_string(text.size()) + "'b" + text;
    }
    MSG_INTERNAL_ERROR::report("Unknown parameter type!", "KORA");
}

// One module: the region as it is at the moment.
class MODULE {
public:
    MODULE(const KORA_VERILOG_NETS& nets, std::ostream& out)
        : m_nets(nets),
          m_atoms(nets.get_atoms()),
          m_out(out),
          m_family(KORA_DESIGN::Get()->get_internal_family_enum()),
          m_ff_as_dffeas(DEV_FAMILY_MANAGER().test_trait_of(m_family, FF_AS_DFFEAS_TRAIT)) {}

    void write(const char* name) {
        write_ports(name);
        write_wires();
        for (CDB_ATOM_NODE* atom : m_atoms) {
            write_node_instance(atom);
            write_node_params(atom);
        }
        m_out << "endmodule\n";
    }

private:
    void write_ports(const char* module_name) {
        std::vector<std::string> lines;
        for (const std::string& name : m_nets.get_input_ports()) lines.push_back(TAB + name);
        for (const auto& wire : m_nets.get_output_ports()) lines.push_back(TAB + wire.m_name);
        m_out << "module " << module_name << " (\n" << join(lines, ",\n") << ");\n";
        for (const std::string& name : m_nets.get_input_ports()) m_out << "input    " << name << ";\n";
        declare("output    ", m_nets.get_output_ports());
    }

    void write_wires() {
        // Starts from the output ports because they are declared twice, as "output" and again as
        // "wire", which Verilog allows in this style of port list.
        WIRES wires = m_nets.get_output_ports();
        for (const CDB_ATOM_NODE* atom : m_atoms) {
            for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
                // An output without fanout gets no wire; connect_output passes over such outputs
                // in the same way, so no undeclared name is used.
                if (oterm->has_fanout(CDB_TRAVERSE::FLAT))
                    wires.insert(KORA_VERILOG_NETS::get_oterm_wire(oterm));
            }
        }
        declare("wire ", wires);
        m_out << "wire gnd;\nwire vcc;\nwire unconnected;\n\n"
                 "assign gnd = 1'b0;\nassign vcc = 1'b1;\nassign unconnected = 1'bx;\n\n";
        // A tri1 net that nobody drives is pulled to 1, so the device-wide inputs read 1 unless
        // something outside drives them.
        for (const auto& [type, net] : DEVICE_WIDE_INPUTS) m_out << "tri1 " << net << ";\n";
        m_out << "\n";
    }

    void declare(const char* keyword, const WIRES& wires) {
        for (const auto& [name, width] : wires) {
            m_out << keyword;
            // A width of 8 gives "[7:0] "; a single bit is declared without a range.
            if (width > 1) m_out << "[" << width - 1 << ":0] ";
            m_out << name << ";\n";
        }
        m_out << "\n";
    }

    void write_node_instance(CDB_ATOM_NODE* atom) {
        // The list is shared by successive instances, so the connections of the previous one must
        // go first.
        m_connections.clear();
        for (const PORT& port : kora_get_cell_ports(atom)) {
            if (port.direction == KORA_CELL_INPUT) connect_input(atom, port);
            if (port.direction == KORA_CELL_OUTPUT) connect_output(atom, port);
        }
        const bool is_dffeas = atom->is_ff() && m_ff_as_dffeas;
        // The preset of a dffeas is active low, so vcc keeps it inactive.
        if (is_dffeas) connect("prn", VCC);
        m_out << (is_dffeas ? "dffeas"
                            : WYS_INFO::get_wysiwyg_string_name(atom->get_wysiwyg_type(), m_family))
              << " " << node_name(atom) << " (\n"
              << join(m_connections, ",\n") << ");\n\n";
    }

    void connect_input(CDB_ATOM_NODE* atom, const PORT& port) {
        if (is_among(port.port_type, INPUTS_NEVER_WRITTEN)) return;
        for (const auto& [type, net] : DEVICE_WIDE_INPUTS) {
            if (type == port.port_type) return connect(net, net);
        }
        const char* name = atom->get_input_port_name(DB_INPUT_PORT_TYPE(port.port_type));
        std::vector<std::string> bits;
        for (int bit = 0; bit < port.width; ++bit) bits.push_back(get_iterm_wire(atom, port, bit));
        if (port.width != 1) {
            // In a concatenation each bit must keep its place, so unknown ones are filled in:
            // three bits with the middle one unknown give "{ a ,unconnected ,c }". A port of width
            // 1 with nothing known is left out instead.
            std::ranges::replace(bits, std::string(), UNCONNECTED);
            connect(name, "{ " + join(bits, " ,") + " }");
        } else if (!bits[0].empty()) {
            connect(name, bits[0]);
        }
    }

    // The bits of a port share one wire, and any of them may be the one that is used.
    void connect_output(const CDB_ATOM_NODE* atom, const PORT& port) {
        if (is_port_ignored(atom, port)) return;
        const auto type = DB_OUTPUT_PORT_TYPE(port.port_type);
        // The first output that is used as this type and has fanout supplies the wire, and the
        // search ends there.
        for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
            if (oterm->is_used_as(type) && oterm->has_fanout(CDB_TRAVERSE::FLAT))
                return connect(atom->get_output_port_name(type),
                               KORA_VERILOG_NETS::get_oterm_wire(oterm).m_name);
        }
        // An output that exists but drives nothing is written with empty brackets; one that the
        // atom lacks is not mentioned.
        if (atom->get_output_term_by_type(type)) connect(atom->get_output_port_name(type), "");
    }

    void connect(std::string port, const std::string& text) {
        // The cast matters: tolower is undefined for negative values, which a plain char can have.
        for (char& c : port) c = char(std::tolower(static_cast<unsigned char>(c)));
        m_connections.push_back(TAB + ("." + port + "(" + text + ")"));
    }

    // What one bit of an input port is connected to; "" when nothing is known.
    std::string get_iterm_wire(CDB_ATOM_NODE* atom, const PORT& port, int bit) const {
        // The reserved type is looked up as DB_SDATA, and the mapped type also decides the
        // polarity and the open value below.
        const auto type = port.port_type == DB_RESERVED_0 ? DB_SDATA : DB_INPUT_PORT_TYPE(port.port_type);
        CDB_ATOM_ITERM* iterm = atom->get_input_term_by_type(type, bit);
        // A constant is complemented for an active-low pin: logical vcc there gives true != true,
        // which is false, so gnd is written.
        if (iterm && iterm->is_vcc_or_gnd())
            return level(iterm->is_logical_vcc() != is_active_low(atom, type));
        // An open value is already what the pin itself reads, so it is returned without regard to
        // polarity.
        if (!iterm || !iterm->get_source(CDB_TRAVERSE::FLAT)) return get_open_value(atom, type, port, bit);
        // Two complements cancel. At a register's active-low clear an inverted signal is written
        // plain, while a signal that is not inverted gets the "!".
        return (iterm->is_inverted() != is_active_low(atom, type) ? "!" : "") +
               m_nets.get_net(iterm, m_atoms);
    }

    void write_node_params(const CDB_ATOM_NODE* atom) {
        CUT_UTIL util(m_family, nullptr);
        std::list<CUT_ATOM_PARAMETER> parameters;
        CUT_PARAMETER_UTIL(&util).get_parameter_list(atom, &parameters, true, false);
        // A parameter becomes one line of the form "defparam U12.name = value;", which refers to
        // the instance by the name that node_name gave it just before.
        for (const CUT_ATOM_PARAMETER& parameter : parameters)
            m_out << "defparam " << node_name(atom) << "." << parameter.name << " = "
                  << get_value_text(parameter) << ";\n";
        if (!parameters.empty()) m_out << "\n";
    }

    // Only a reference: the nets object must outlive the MODULE. The atoms below are a copy taken
    // at construction.
    const KORA_VERILOG_NETS& m_nets;
    const KORA_NETLIST::ATOM_SET m_atoms;
    std::ostream& m_out;
    // Must stay declared before m_ff_as_dffeas, whose initialiser reads it; members are
    // initialised in the order of declaration.
    const DEV_FAMILY_ENUM m_family;
    const bool m_ff_as_dffeas;
    std::vector<std::string> m_connections;  // of the instance being written
};

}  // namespace

KORA_VERILOG::KORA_VERILOG(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels, int index)
    : m_nets(std::make_unique<KORA_VERILOG_NETS>(seeds, levels)) {
    kora_require(!seeds.empty(), "!seeds.empty()");
    const unsigned id = seeds.front()->get_id();
    // An index of -1 means none. Atom 42 gives "0000000042" without an index and "007_0000000042"
    // with index 7, the zeros keeping the names in numeric order when sorted as text.
    m_name = index == -1 ? stl_sprintf("%010d", id) : stl_sprintf("%03d_%010d", index, id);
}

KORA_VERILOG::KORA_VERILOG(CDB_ATOM_NODE* seed, unsigned levels, int index)
    : KORA_VERILOG(std::vector{seed}, levels, index) {}

// Defaulted here, where KORA_VERILOG_NETS is a complete type, as deleting it through the smart
// pointer requires.
KORA_VERILOG::~KORA_VERILOG() = default;

void KORA_VERILOG::write_verilog(const char* suffix, const char* module_name, KORA_MSG* msg) {
    KORA_OFILE file("vdump", (m_name + "_" + suffix).c_str(), "v", msg);
    file.m_file << "//\n// File " << file.get_path() << " generated by KORA_VERILOG\n//\n";
    // Built anew for each dump, so that the atoms are fetched again from the nets object; the
    // suffix tells dumps of the same region apart.
    MODULE(*m_nets, file.m_file).write(module_name);
    m_files.push_back(file.get_path());
}

void KORA_VERILOG::delete_files() {
    // The results of the removals are ignored. As the list is emptied afterwards, a second call
    // does nothing until another dump is written.
    for (const std::string& path : m_files) osi_native_remove(path.c_str());
    m_files.clear();
}
