#pragma once

#include <unordered_set>

#include "host/gates/cdb_sgate.h"

// Registers that must stay registers: bound ones, and those that bring a signal into another
// clock domain. Built by sutil_ssc_build_comp_reg_info.
class CDB_SGATE_COMPATIBLE_REGISTERS {
public:
    bool oterm_has_constraint(CDB_SGATE_OTERM* q, bool ignore_synchronizers) const;
    void add_synchronizer(const CDB_SGATE_NODE* dff) { m_synchronizers.insert(dff); }

private:
    std::unordered_set<const CDB_SGATE_NODE*> m_synchronizers;
};

// All gates of one hierarchy block, in the order of adding. It owns them, also those that
// sweep takes out: these stay readable objects until the netlist itself goes.
class CDB_SGATE_NETLIST {
public:
    // A walk over the gates that are stored when it begins. Edits during the walk are fine:
    // it skips what is swept meanwhile and does not visit what is added.
    class RANGE;
    RANGE nodes() const;

    void add_node(CDB_SGATE_NODE* node, bool);

    // Takes out every gate from which no path of loads leads to an output pin, a preserved
    // register or a device cell. Input pins stay.
    void sweep();
    // Drops derived data. Call it after edits, before sweep.
    void prepare_for_use();

    int get_netlist_number() const { return m_number; }  // different for each netlist of the process
    CDB_SGATE_HIERARCHY* get_hierarchy() const { return m_hierarchy; }

    // Null until sutil_ssc_build_comp_reg_info builds the record.
    CDB_SGATE_COMPATIBLE_REGISTERS* get_compatible_registers() const { return m_compatible_registers.get(); }
    void set_compatible_registers(std::unique_ptr<CDB_SGATE_COMPATIBLE_REGISTERS> record);

    static bool formal_verification_is_on();
    static void set_formal_verification(bool on);

    ~CDB_SGATE_NETLIST();
    CDB_SGATE_NETLIST(const CDB_SGATE_NETLIST&) = delete;
    CDB_SGATE_NETLIST& operator=(const CDB_SGATE_NETLIST&) = delete;

private:
    friend class CDB_SGATE_HIERARCHY;
    explicit CDB_SGATE_NETLIST(CDB_SGATE_HIERARCHY* hierarchy);

    CDB_SGATE_HIERARCHY* m_hierarchy;
    int m_number;
    std::vector<std::unique_ptr<CDB_SGATE_NODE>> m_slots;  // null where a gate was swept
    std::vector<std::unique_ptr<CDB_SGATE_NODE>> m_swept;
    std::unique_ptr<CDB_SGATE_COMPATIBLE_REGISTERS> m_compatible_registers;
};

class CDB_SGATE_NETLIST::RANGE {
public:
    class ITERATOR {
    public:
        ITERATOR(const CDB_SGATE_NETLIST* netlist, size_t slot, size_t end)
            : m_netlist(netlist), m_slot(slot), m_end(end) {
            skip_empty();
        }
        CDB_SGATE_NODE* operator*() const { return m_netlist->m_slots[m_slot].get(); }
        ITERATOR& operator++() {
            ++m_slot;
            skip_empty();
            return *this;
        }
        bool operator==(const ITERATOR& other) const { return m_slot == other.m_slot; }

    private:
        void skip_empty() {
            while (m_slot < m_end && !m_netlist->m_slots[m_slot]) ++m_slot;
        }
        const CDB_SGATE_NETLIST* m_netlist;
        size_t m_slot;
        size_t m_end;
    };

    explicit RANGE(const CDB_SGATE_NETLIST* netlist) : m_netlist(netlist), m_end(netlist->m_slots.size()) {}
    ITERATOR begin() const { return {m_netlist, 0, m_end}; }
    ITERATOR end() const { return {m_netlist, m_end, m_end}; }

private:
    const CDB_SGATE_NETLIST* m_netlist;
    size_t m_end;
};

inline CDB_SGATE_NETLIST::RANGE CDB_SGATE_NETLIST::nodes() const {
    return RANGE(this);
}
