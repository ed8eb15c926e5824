#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/atoms/amm.h"
#include "host/common/hdb.h"

// A netlist with its names and edit utility, and short ways to make atoms in it.
struct SMALL_NETLIST {
    HDB_NAMESPACE names;
    std::unique_ptr<CDB_ATOM_NETLIST> netlist = std::make_unique<CDB_ATOM_NETLIST>();
    AMM_ATOM_MOD_UTILITY amu{&names};

    CDB_ATOM_NODE* make(int type, const std::string& name, CDB_ATOM_NETLIST* where = nullptr) {
        return (where ? where : netlist.get())->create_atom(type, names.get_name(name));
    }
    CDB_ATOM_NODE* lut(const std::string& name, const std::vector<CDB_ATOM_NODE*>& drivers = {}) {
        CDB_ATOM_NODE* atom = make(CDB_ATOM_TYPE_LCELL, name);
        atom->add_output_term(DB_COMB_OUT);
        for (unsigned i = 0; i < drivers.size(); ++i) {
            atom->add_input_term(DB_INPUT_PORT_TYPE(DB_DATAA + i))->link(out(drivers[i]));
        }
        return atom;
    }
    CDB_ATOM_NODE* pin(const std::string& name) {
        CDB_ATOM_NODE* atom = make(CDB_ATOM_TYPE_IO, name);
        atom->add_output_term(DB_PIN_OUT);
        return atom;
    }
    static CDB_ATOM_OTERM* out(CDB_ATOM_NODE* atom) { return atom->get_single_oterm(); }
    static CDB_ATOM_ITERM* in(CDB_ATOM_NODE* atom, int i = 0) {
        return atom->get_input_term_by_type(DB_INPUT_PORT_TYPE(DB_DATAA + i));
    }

    // A signal into a blackbox: its input pin, and the output on the far side. Makes the content.
    static CDB_ATOM_ITERM* pin_into(CDB_ATOM_BLACKBOX* box, CDB_ATOM_NODE* boundary, int index = 0) {
        CDB_ATOM_ITERM* iterm = box->add_input_term(DB_PIN_IN, index);
        cdb_hier_pair(iterm, boundary->add_output_term(DB_PIN_OUT));
        return iterm;
    }
    // A signal out of a blackbox: the input inside it, and its output pin on the far side.
    static CDB_ATOM_ITERM* pin_out_of(CDB_ATOM_BLACKBOX* box, CDB_ATOM_NODE* boundary, int index = 0) {
        CDB_ATOM_ITERM* iterm = boundary->add_input_term(DB_PIN_IN);
        cdb_hier_pair(iterm, box->add_output_term(DB_PIN_OUT, index));
        return iterm;
    }
};

// Names of atoms, or of the atoms of terminals, for comparing walks.
inline std::vector<std::string> names_of(const auto& range) {
    std::vector<std::string> names;
    for (auto* object : range) {
        if constexpr (requires { object->get_my_node(); }) {
            names.push_back(object->get_my_node()->get_instance_name()->get_unit_name());
        } else {
            names.push_back(object->get_instance_name()->get_unit_name());
        }
    }
    return names;
}
