#pragma once

#include <span>

#include "host/atoms/wys.h"
#include "host/common/db_ports.h"

class CDB_ATOM_NODE;

// A port of a cell and the terminal slots that belong to it.
template <class TYPE>
struct CDB_ATOM_PORT {
    TYPE type;
    unsigned width;
    const char* name;
    TYPE cell_type = type;    // under which the cell catalogue knows the port
    unsigned first_slot = 0;  // filled in where the ports of a kind are listed
};

// What all atoms of a kind have in common: the cell and its ports, in slot order.
struct CDB_ATOM_KIND {
    CDB_WYSIWYG_TYPE wysiwyg_type;
    std::span<const CDB_ATOM_PORT<DB_INPUT_PORT_TYPE>> inputs;
    std::span<const CDB_ATOM_PORT<DB_OUTPUT_PORT_TYPE>> outputs;
    bool has_fixed_slots = true;  // false: slots grow with the pins

    // Null for a port that the kind does not have.
    const CDB_ATOM_PORT<DB_INPUT_PORT_TYPE>* find(DB_INPUT_PORT_TYPE type) const {
        return find(inputs, type);
    }
    const CDB_ATOM_PORT<DB_OUTPUT_PORT_TYPE>* find(DB_OUTPUT_PORT_TYPE type) const {
        return find(outputs, type);
    }

    static const CDB_ATOM_KIND LCELL, REGISTER, LUTRAM, MAC, RAM, IO, HIERARCHICAL;

private:
    template <class TYPE>
    static const CDB_ATOM_PORT<TYPE>* find(std::span<const CDB_ATOM_PORT<TYPE>> ports, TYPE type) {
        for (const CDB_ATOM_PORT<TYPE>& port : ports) {
            if (port.type == type) return &port;
        }
        return nullptr;
    }
};

// A new atom without name and netlist; null for a type that does not exist.
CDB_ATOM_NODE* cdb_make_atom(int atom_type);
