#include "host/atoms/wys.h"

#include <array>
#include <vector>

#include "host/atoms/cdb_atom_kind.h"
#include "host/atoms/cdb_atom_node.h"

using PORT_MAP = std::vector<CDB_WYSIWYG_PORT_MAP>;

static constexpr int INPUT = 0, OUTPUT = 1;  // directions

static constexpr int WYSIWYG_TYPES = CDB_WYSIWYG_BOX + 1;
static constexpr int WRITTEN_PINS = 256;  // of a hierarchical atom, which has as many as are connected

static PORT_MAP make_port_map(const CDB_ATOM_KIND& kind) {
    PORT_MAP map;
    const auto add = [&](const auto& ports, int direction) {
        for (const auto& port : ports) {
            map.push_back(
                {port.cell_type, direction, kind.has_fixed_slots ? int(port.width) : WRITTEN_PINS, false});
        }
    };
    add(kind.inputs, INPUT);
    add(kind.outputs, OUTPUT);
    return map;
}

static const PORT_MAP& get_ports(CDB_WYSIWYG_TYPE type) {
    static const std::array<PORT_MAP, WYSIWYG_TYPES> maps = [] {
        std::array<PORT_MAP, WYSIWYG_TYPES> result;
        for (const CDB_ATOM_KIND* kind :
             {&CDB_ATOM_KIND::LCELL, &CDB_ATOM_KIND::LUTRAM, &CDB_ATOM_KIND::MAC, &CDB_ATOM_KIND::RAM,
              &CDB_ATOM_KIND::IO, &CDB_ATOM_KIND::HIERARCHICAL}) {
            result[kind->wysiwyg_type] = make_port_map(*kind);
        }
        // Registers are written with their clock first, not in slot order.
        for (int port : {DB_CLOCK, DB_DATAIN, DB_RESERVED_0, DB_SLOAD, DB_SCLR, DB_ACLR, DB_ENA}) {
            result[CDB_WYSIWYG_FF].push_back({port, INPUT, 1, false});
        }
        result[CDB_WYSIWYG_FF].push_back({DB_REG_OUT, OUTPUT, 1, false});
        return result;
    }();
    return maps[type];
}

bool CDB_WYSIWYG_PORT_MAP::get_default_value(int) const {
    return direction == INPUT &&
           (port_type == DB_ENA || port_type == DB_OE || port_type == DB_ENA0 || port_type == DB_ENA1);
}

const CDB_WYSIWYG_PORT_MAP* WYS_INFO::get_port_map(CDB_WYSIWYG_TYPE type, int) {
    return get_ports(type).data();
}

int WYS_INFO::get_port_map_size(CDB_WYSIWYG_TYPE type, int) {
    return get_ports(type).size();
}

const char* WYS_INFO::get_wysiwyg_string_name(CDB_WYSIWYG_TYPE type, DEV_FAMILY_ENUM) {
    static constexpr const char* NAMES[WYSIWYG_TYPES] = {"lut_cell", "dffeas",  "lutram_cell", "dsp_cell",
                                                         "ram_cell", "io_cell", "box_cell"};
    return NAMES[type];
}

// Blocks seldom use all bits of their buses, and an unknown bit would make the whole result unknown.
bool WYS_INFO::has_explicit_default_values(CDB_WYSIWYG_TYPE type, int) {
    return type == CDB_WYSIWYG_MAC || type == CDB_WYSIWYG_RAM || type == CDB_WYSIWYG_LUTRAM;
}

const char* DBS_TRANSLATOR::get_debug_string_name(int basic_type) {
    switch (basic_type) {
        case CDB_ATOM_BASIC_LCELL:
            return "LUT";
        case CDB_ATOM_BASIC_REGISTER:
            return "FF";
        case CDB_ATOM_BASIC_LUTRAM:
            return "LUTRAM";
        case CDB_ATOM_BASIC_MAC:
            return "DSP";
        case CDB_ATOM_BASIC_BLACKBOX:
            return "BLACKBOX";
        case CDB_ATOM_BASIC_RAM:
            return "RAM";
        case CDB_ATOM_BASIC_IO:
            return "IO";
        case CDB_ATOM_BASIC_BOUNDARY:
            return "PORT";
    }
    return "UNKNOWN";
}
