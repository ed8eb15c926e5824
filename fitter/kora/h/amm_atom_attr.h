#pragma once

#include <ostream>

#include "host/atoms/amm.h"
#include "ktl/ktl_hash_lite.h"

// A named value for each atom, known to the host under its name. An atom that is deleted loses its
// value. The edit utility outlives the attribute.
template <typename T>
class AMM_ATOM_ATTR : public GEN_ATTR<CDB_ATOM_NODE>, public AMM_CALLBACK_INTERFACE {
public:
    AMM_ATOM_ATTR(const char* name, AMM_ATOM_MOD_UTILITY* amu) : GEN_ATTR(name) {
        AMM_ATOM_MOD_MANAGER::get(false)->register_attribute(this);
        amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
    }
    ~AMM_ATOM_ATTR() override { AMM_ATOM_MOD_MANAGER::get(false)->remove_attribute(this); }

    virtual bool get(const CDB_ATOM_NODE* atom, T* value) const = 0;  // false: no value, nothing written
    virtual void set(const CDB_ATOM_NODE* atom, const T& value) = 0;
    virtual void erase(const CDB_ATOM_NODE* atom) = 0;

    void dump(std::ostream& out, const CDB_ATOM_NODE* atom) const override {
        out << get_name() << " : ";
        T value{};
        if (get(atom, &value)) {
            out << value << std::endl;
        } else {
            out << "NA" << std::endl;
        }
    }

    void delete_atom_callback(CDB_ATOM_NODE* atom) override { erase(atom); }
};

// For values that few atoms have: the others cost nothing.
template <typename T>
class AMM_ATOM_ATTR_SPARSE : public AMM_ATOM_ATTR<T> {
public:
    using AMM_ATOM_ATTR<T>::AMM_ATOM_ATTR;

    bool get(const CDB_ATOM_NODE* atom, T* value) const override {
        const auto* entry = m_values.find(atom);
        if (entry) *value = entry->value;
        return entry;
    }
    void set(const CDB_ATOM_NODE* atom, const T& value) override { m_values[atom] = value; }
    void erase(const CDB_ATOM_NODE* atom) override { m_values.erase(atom); }

    int get_type() const override { return 0; }

private:
    KTL_HASH_LITE<const CDB_ATOM_NODE*, T> m_values;
};
