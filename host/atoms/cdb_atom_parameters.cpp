/*
 * Looks up and stores an atom's parameters in a vector kept sorted by type, then id, so that both
 * operations can use a binary search.
 */
#include "host/atoms/cdb_atom_parameters.h"

#include <algorithm>
#include <utility>

static std::pair<CDB_ATOM_PARAMETERS::TYPE, int> get_key(const CDB_ATOM_PARAMETERS::ENTRY& entry) {
    return {entry.type, entry.id};
}

const CDB_ATOM_PARAMETERS::VALUE* CDB_ATOM_PARAMETERS::find(TYPE type, int id) const {
    const auto i = std::ranges::lower_bound(m_entries, std::pair(type, id), {}, &get_key);
    return i != m_entries.end() && get_key(*i) == std::pair(type, id) ? &i->value : nullptr;
}

// Replaces an existing value or inserts at the search position, which preserves the order: id 5
// goes between ids 2 and 7 of the same type. Inserting may move entries, so pointers from earlier
// lookups must not be kept.
void CDB_ATOM_PARAMETERS::set(TYPE type, int id, VALUE value) {
    const auto i = std::ranges::lower_bound(m_entries, std::pair(type, id), {}, &get_key);
    if (i != m_entries.end() && get_key(*i) == std::pair(type, id)) {
        i->value = std::move(value);
    } else {
        m_entries.insert(i, {type, id, std::move(value)});
    }
}
