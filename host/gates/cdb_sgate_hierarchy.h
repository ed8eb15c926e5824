#pragma once

#include "host/gates/cdb_sgate_netlist.h"

class HDB_NAMESPACE;

// What synthesis asks about a block of the design hierarchy.
class CDB_HIERARCHY_BASE {
public:
    virtual ~CDB_HIERARCHY_BASE() = default;
    HDB_INSTANCE_NAME* get_instance_name() const { return m_instance_name; }

    // A block can be the root of a name space of its own; none is in a normal run.
    bool uses_namespace() const { return m_namespace != nullptr; }
    HDB_NAMESPACE* get_namespace() const { return m_namespace; }
    void set_namespace(HDB_NAMESPACE* name_space) { m_namespace = name_space; }

protected:
    explicit CDB_HIERARCHY_BASE(HDB_INSTANCE_NAME* name) : m_instance_name(name) {}

private:
    HDB_INSTANCE_NAME* m_instance_name;
    HDB_NAMESPACE* m_namespace = nullptr;
};

// One block of the design hierarchy with its netlist, which it owns.
class CDB_SGATE_HIERARCHY : public CDB_HIERARCHY_BASE {
public:
    explicit CDB_SGATE_HIERARCHY(HDB_INSTANCE_NAME* name) : CDB_HIERARCHY_BASE(name), m_netlist(this) {}
    CDB_SGATE_NETLIST* get_netlist() { return &m_netlist; }

private:
    CDB_SGATE_NETLIST m_netlist;
};
