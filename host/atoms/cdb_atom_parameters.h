#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "ktl/ktl_bool_vector.h"

class CDB_RAM_SLICE_INFO;

// All parameters of one atom, by type and id. Few atoms have more than two, so a sorted list holds them.
class CDB_ATOM_PARAMETERS {
public:
    enum TYPE : int {
        BOOL,
        ENUM,
        INT,
        STRING,
        INAME,
        CONTENT_BITS,
        CONFIG_BITS,
        MAC_INPUT_CLOCK,  // by port type
        MAC_OUTPUT_CLOCK,
        MAC_SETTING,
        RAM_SLICE,
    };
    using VALUE = std::variant<int, std::string, KTL_BOOL_VECTOR, std::shared_ptr<const CDB_RAM_SLICE_INFO>>;
    struct ENTRY {
        TYPE type;
        int id;
        VALUE value;
    };

    // Null when nothing was set.
    template <class T>
    const T* get(TYPE type, int id) const {
        const VALUE* value = find(type, id);
        return value ? &std::get<T>(*value) : nullptr;
    }
    void set(TYPE type, int id, VALUE value);
    const std::vector<ENTRY>& get_entries() const { return m_entries; }  // in order of type and id

private:
    const VALUE* find(TYPE type, int id) const;

    std::vector<ENTRY> m_entries;
};
