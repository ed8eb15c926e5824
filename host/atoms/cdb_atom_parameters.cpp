#include "host/atoms/cdb_atom_parameters.h"

#include <algorithm>
#include <utility>

static bool is_before(const CDB_ATOM_PARAMETERS::ENTRY& entry, std::pair<int, int> key) {
    return std::pair<int, int>(entry.type, entry.id) < key;
}

const CDB_ATOM_PARAMETERS::VALUE* CDB_ATOM_PARAMETERS::find(TYPE type, int id) const {
    const auto i =
        std::lower_bound(m_entries.begin(), m_entries.end(), std::pair<int, int>(type, id), is_before);
    return i != m_entries.end() && i->type == type && i->id == id ? &i->value : nullptr;
}

void CDB_ATOM_PARAMETERS::set(TYPE type, int id, VALUE value) {
    const auto i =
        std::lower_bound(m_entries.begin(), m_entries.end(), std::pair<int, int>(type, id), is_before);
    if (i != m_entries.end() && i->type == type && i->id == id) {
        i->value = std::move(value);
    } else {
        m_entries.insert(i, {type, id, std::move(value)});
    }
}
