#pragma once

#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "fitter/kora/h/kora_netlist.h"
#include "host/atoms/wys.h"

// The ports of an atom's cell in the order of writing, and their directions.
std::span<const CDB_WYSIWYG_PORT_MAP> kora_get_cell_ports(const CDB_ATOM_NODE* atom);
enum KORA_CELL_DIRECTION { KORA_CELL_INPUT = 0, KORA_CELL_OUTPUT = 1 };

// The names of a region's nets in Verilog. The ports are fixed at construction; a signal that enters
// through one of them keeps its name whichever input takes it after an edit.
class KORA_VERILOG_NETS {
public:
    // All bits of one output port of a cell.
    struct WIRE {
        std::string m_name;
        int m_width;

        auto operator<=>(const WIRE&) const = default;
    };
    using WIRES = std::set<WIRE>;

    KORA_VERILOG_NETS(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels);

    KORA_NETLIST::ATOM_SET get_atoms() const { return m_netlist.get_enclosed_nodes(); }
    const std::vector<std::string>& get_input_ports() const { return m_input_names; }
    const WIRES& get_output_ports() const { return m_output_ports; }

    static WIRE get_oterm_wire(const CDB_ATOM_OTERM* oterm);
    // The net that a driven input of one of these atoms takes.
    std::string get_net(CDB_ATOM_ITERM* iterm, const KORA_NETLIST::ATOM_SET& atoms) const;

private:
    struct INPUT {
        const CDB_ATOM_OTERM* source;  // at construction
        std::string name;
    };

    void create_input_ports();
    void create_output_ports();

    KORA_NETLIST m_netlist;
    std::vector<std::string> m_input_names;                       // in boundary order, each once
    std::map<const CDB_ATOM_ITERM*, INPUT> m_input_ports;         // of each boundary input
    std::map<const CDB_ATOM_OTERM*, std::string> m_source_ports;  // the first port that each signal takes
    WIRES m_output_ports;
};
