#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/common/acf.h"
#include "host/common/dev.h"

class CDB_ATOM_NETLIST;
class HDB_ASSIGNMENT;
class HDB_INSTANCE_NAME;
class HDB_NAMESPACE;
class HDB_SECTION;
class RDB_REPORT;
struct HDB_CREATE_ASGN_INFO;

// The placed netlist of a compilation, which belongs to set-up code.
class CDB_CHIP_DB_ENTRY {
public:
    explicit CDB_CHIP_DB_ENTRY(CDB_ATOM_NETLIST* netlist) : m_netlist(netlist) {}
    CDB_ATOM_NETLIST* get_atom_netlist() const { return m_netlist; }

private:
    CDB_ATOM_NETLIST* m_netlist;
};

class CDB_DB_ENTRIES {
public:
    CDB_CHIP_DB_ENTRY* get_chip_db_entry() const { return m_chip_db_entry; }  // null until it is set

private:
    friend class CDB_CMP_ENTRY;
    CDB_CHIP_DB_ENTRY* m_chip_db_entry = nullptr;
};

// One compilation: family, device, names, options. Set-up code makes it before the netlists,
// which need its names, and deletes it after them. There is one at a time.
class CMP_FACADE {
public:
    CMP_FACADE(DEV_FAMILY_ENUM family, const std::string& device);
    ~CMP_FACADE();
    CMP_FACADE(const CMP_FACADE&) = delete;
    CMP_FACADE& operator=(const CMP_FACADE&) = delete;

    DEV_FAMILY_ENUM get_family() const { return m_family; }
    const std::string& get_device_name() const { return m_device; }  // "AUTO" for an automatic choice

    // The name space carries the options of the whole design: all three answer the same object.
    HDB_NAMESPACE* get_namespace() const { return m_namespace.get(); }
    HDB_NAMESPACE* get_global_options() const { return m_namespace.get(); }
    HDB_SECTION* get_sections() const;

    ACF_ENUM_VALUE_ENUM get_optimization_technique(const HDB_INSTANCE_NAME*) const { return m_technique; }
    void set_optimization_technique(ACF_ENUM_VALUE_ENUM technique) { m_technique = technique; }

    // The report of synthesis, which belongs to its maker; null in the fitter.
    RDB_REPORT* get_report() const { return m_report; }
    void set_report(RDB_REPORT* report) { m_report = report; }

    HDB_ASSIGNMENT* create_assignment(const HDB_CREATE_ASGN_INFO& info);  // never null
    const std::vector<std::unique_ptr<HDB_ASSIGNMENT>>& get_assignments() const { return m_assignments; }

private:
    friend class CDB_CMP_ENTRY;

    DEV_FAMILY_ENUM m_family;
    std::string m_device;
    std::unique_ptr<HDB_NAMESPACE> m_namespace;
    std::vector<std::unique_ptr<HDB_ASSIGNMENT>> m_assignments;
    CDB_DB_ENTRIES m_db_entries;
    ACF_ENUM_VALUE_ENUM m_technique{};
    RDB_REPORT* m_report = nullptr;
};

// The way to the current compilation.
class KCU_FRAMEWORK {
public:
    static KCU_FRAMEWORK* get_kcu_instance();
    CMP_FACADE* get_facade() const { return m_facade; }  // null when there is no compilation

private:
    friend class CMP_FACADE;
    CMP_FACADE* m_facade = nullptr;
};

// The databases of a compilation, found by its name space.
class CDB_CMP_ENTRY {
public:
    static CDB_DB_ENTRIES* get_db_entries(HDB_NAMESPACE* name_space);  // null for any other name space
    static void set_chip_db_entry(HDB_NAMESPACE* name_space, CDB_CHIP_DB_ENTRY* entry);
};
