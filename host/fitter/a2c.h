#pragma once

#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/atoms/amm.h"
#include "host/atoms/cdb_atom_netlist.h"
#include "host/common/gen.h"
#include "ktl/ktl_hash_lite.h"

// The LUT pins or register positions that the user's directives leave to a terminal.
struct A2C_MAPPING {
    std::vector<int> positions;

    bool empty() const { return positions.empty(); }
};

// The user's directives on which positions serve an atom's terminals, and texts attached to atoms.
// Hears of deleted atoms itself and forgets them.
class A2C_INTERFACE final : private AMM_CALLBACK_INTERFACE {
public:
    static A2C_INTERFACE* get_instance();            // null until somebody made it
    static A2C_INTERFACE* get_or_create_instance();  // lives as long as the FITTER_HOST

    bool atom_has_a2c_constraints(unsigned atom_id) const;  // some terminal has a mapping
    const A2C_MAPPING& get_atom_mapping(const CDB_ATOM_ITERM* iterm) const;
    const A2C_MAPPING& get_atom_mapping(const CDB_ATOM_OTERM* oterm) const;
    void set_atom_mapping(const CDB_ATOM_ITERM* iterm, const A2C_MAPPING& mapping);
    void set_atom_mapping(const CDB_ATOM_OTERM* oterm, const A2C_MAPPING& mapping);

    void set_atom_metadata(unsigned atom_id, KSYM name, KSYM value);
    const KSYM* get_atom_metadata(unsigned atom_id, KSYM name) const;  // null when there is none

private:
    friend class FITTER_HOST;
    struct ATOM {
        // By port type and index; no empty mappings.
        std::map<std::pair<int, int>, A2C_MAPPING> inputs;
        std::map<std::pair<int, int>, A2C_MAPPING> outputs;
        std::vector<std::pair<KSYM, KSYM>> texts;
    };

    explicit A2C_INTERFACE(AMM_ATOM_MOD_UTILITY* amu);
    static void delete_instance();
    void delete_atom_callback(CDB_ATOM_NODE* atom) override;

    std::unordered_map<unsigned, ATOM> m_atoms;  // by atom id
};

// An input terminal by name, so that the directives of one compile fit the atoms of the next.
struct CDB_ATOM_LOGICAL_PORT {
    explicit CDB_ATOM_LOGICAL_PORT(const CDB_ATOM_ITERM* iterm)
        : atom_id(iterm->get_my_node()->get_id()),
          port_type(iterm->get_port_type()),
          port_index(iterm->get_port_index()) {}

    bool operator==(const CDB_ATOM_LOGICAL_PORT&) const = default;

    unsigned atom_id;
    unsigned port_type;
    unsigned short port_index;
};

template <>
struct KTL_OPS<CDB_ATOM_LOGICAL_PORT> {
    static unsigned hash(const CDB_ATOM_LOGICAL_PORT& key) {
        const unsigned atom = key.atom_id + 16838897;
        const unsigned port = (atom << 8) + atom + key.port_type;
        return (port << 8) + port + key.port_index;
    }
    static bool equal(const CDB_ATOM_LOGICAL_PORT& a, const CDB_ATOM_LOGICAL_PORT& b) { return a == b; }
};

// The directives of the previous compile.
class A2C_DIRECTIVES {
public:
    // The default mapping, which is empty, when there is none.
    const A2C_MAPPING& get_atom_mapping(const CDB_ATOM_ITERM* iterm) const {
        const auto* found = m_mappings.find(CDB_ATOM_LOGICAL_PORT(iterm));
        return found ? found->value : m_default;
    }
    void set_atom_mapping(const CDB_ATOM_ITERM* iterm, const A2C_MAPPING& mapping) {
        m_mappings[CDB_ATOM_LOGICAL_PORT(iterm)] = mapping;
    }

private:
    KTL_HASH_LITE<CDB_ATOM_LOGICAL_PORT, A2C_MAPPING> m_mappings;
    A2C_MAPPING m_default;
};
