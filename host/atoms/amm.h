#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cga.h"
#include "host/common/gen.h"
#include "ktl/ktl_callback.h"

class HDB_NAMESPACE;

// One link, as plain data: what drives an input. `describe` fills it, `connect` makes the link again.
class AMM_CONNECTION {
public:
    CDB_ATOM_NODE* src_atom = nullptr;
    DB_OUTPUT_PORT_TYPE src_port_type = DB_MAX_OUTPUT_PORT_TYPE;
    unsigned short src_port_index = 0;
    CDB_ATOM_OTERM* driver = nullptr;
    int boundary_port_id = -1;
    // The input to connect: a port of an atom, which makes the terminal when it is missing ...
    CDB_ATOM_NODE* dst_atom = nullptr;
    DB_INPUT_PORT_TYPE dst_port_type = DB_MAX_INPUT_PORT_TYPE;
    DB_INPUT_PORT_TYPE dst_port_usage = DB_MAX_INPUT_PORT_TYPE;
    unsigned short dst_port_index = 0;
    CDB_ATOM_ITERM* iterm = nullptr;  // ... or, without dst_atom, this terminal
    // Constants, read when there is no driver.
    bool is_vcc = false;
    bool is_gnd = false;
    bool is_inverted = false;
};

// Observer of created and deleted atoms, and of new links.
class AMM_CALLBACK_INTERFACE : public KTL::OBSERVER_BASE {
public:
    virtual void create_atom_callback(CDB_ATOM_NODE*) {}  // the atom is complete; a copy is linked
    virtual void delete_atom_callback(CDB_ATOM_NODE*) {}  // the atom can still be asked everything
    virtual void link_callback(CDB_ATOM_ITERM*) {}        // an input of an atom made earlier has a new driver
    virtual ~AMM_CALLBACK_INTERFACE() = default;
};

// Edits the placed netlist, at once, and tells its observers of created and deleted atoms and of new
// links. It tells nobody else: timing and placement are kept up to date by whoever edits.
class AMM_ATOM_MOD_UTILITY : public KTL::CALLBACK_MGR_BASE {
public:
    // For attach_or_detach.
    enum CALLBACK_KIND : unsigned { ATOM_CREATED = 0, ATOM_DELETED = 1, INPUT_LINKED = 2 };

    explicit AMM_ATOM_MOD_UTILITY(HDB_NAMESPACE* names);

    // A lookup table, register or LUTRAM (by atom type) with this output, in the template's netlist
    // and partition, named after it. A lookup table has its six inputs, all open.
    CDB_ATOM_NODE* create_atom(int atom_type, DB_OUTPUT_PORT_TYPE output, CDB_ATOM_NODE* tmpl,
                               const char* text);
    // The same cell with the same inputs, without loads and without a place. False for hierarchical atoms.
    bool duplicate_atom(CDB_ATOM_NODE* atom, CDB_ATOM_NODE** copy, int = 0);
    void delete_atom(CDB_ATOM_NODE* atom, bool = true);  // it must not drive anything

    // Links
    void describe(CDB_ATOM_ITERM* iterm, AMM_CONNECTION* connection) const;
    void connect(const AMM_CONNECTION* connection, CDB_ATOM_ITERM** out);
    void disconnect(CDB_ATOM_ITERM* iterm, AMM_CONNECTION* out);
    // Give loads another driver, with all else that their links carry. Always true, and no driver is
    // ever deleted for it.
    bool change_source(const std::vector<CDB_ATOM_ITERM*>& loads, CDB_ATOM_OTERM* driver,
                       bool* deleted_driver);
    bool move_load(CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver, bool* deleted_driver);

    // Cell data
    bool is_gnd_lcell(const CDB_ATOM_NODE* atom) const;  // a lookup table without inputs that gives 0
    void set_lutmask(CDB_ATOM_NODE* atom, unsigned long long mask, int, bool);
    void set_enum_data(CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, int value);
    void set_int_parameter(CDB_ATOM_NODE* atom, int id, int value);
    void set_string_parameter(CDB_ATOM_NODE* atom, int id, const std::string& value);
    void set_iname_parameter(CDB_ATOM_NODE* atom, int id, unsigned value);
    void set_enum_parameter(CDB_ATOM_NODE* atom, int id, int value);
    void set_content_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value);
    void set_config_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value);

    // Stand around a series of edits. Edits take effect at once here, so nothing is left to do.
    void set_mode(bool) {}
    void finish() {}

private:
    void link(CDB_ATOM_ITERM* load, CDB_ATOM_OTERM* driver);
    CDB_ATOM_NODE* make_atom_like(CDB_ATOM_NODE* tmpl, int atom_type, const std::string& name);
    HDB_INSTANCE_NAME* take_name(HDB_INSTANCE_NAME* scope, const std::string& base);
    void give_name_back(HDB_INSTANCE_NAME* name);

    HDB_NAMESPACE* m_names;
    // Names live as long as the design, and hours of trial copies would pile them up: those of deleted
    // atoms are given out again, found by their scope and their text without its running number.
    std::map<std::pair<HDB_INSTANCE_NAME*, std::string>, std::vector<HDB_INSTANCE_NAME*>> m_free_names;
    // Ids of names that a memory goes by: these outlive the atom that had them, and no other may take them.
    std::unordered_set<unsigned> m_memory_names;
};

// Register of the named attributes that callers hang on atoms. It does not own them.
class AMM_ATOM_MOD_MANAGER {
public:
    static AMM_ATOM_MOD_MANAGER* get(bool);  // never null
    void register_attribute(GEN_ATTR<CDB_ATOM_NODE>* attribute);
    void remove_attribute(GEN_ATTR<CDB_ATOM_NODE>* attribute);
    void dump(std::ostream& out, const CDB_ATOM_NODE* atom) const;  // what all attributes say of an atom

private:
    std::vector<GEN_ATTR<CDB_ATOM_NODE>*> m_attributes;  // in order of registration
};
