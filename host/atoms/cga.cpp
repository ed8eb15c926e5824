/*
 * Stores typed values with an atom and reads them back, each addressed by a value type and an id.
 * Getters go through find(), which copes with an atom that has no parameters yet; setters create
 * the store on demand. Booleans, enums and instance name ids are all kept as int, so their getters
 * have to ask for int too, whatever type they hand out.
 */
#include "host/atoms/cga.h"

#include "host/atoms/cdb_atom_node.h"
#include "host/atoms/cdb_atom_parameters.h"
#include "ktl/ktl_enum_type.h"

using PARAMETERS = CDB_ATOM_PARAMETERS;

// Null when nothing was set.
template <class T>
static const T* find(const CDB_ATOM_NODE* atom, PARAMETERS::TYPE type, int id) {
    const PARAMETERS* parameters = atom->get_parameters();
    return parameters ? parameters->get<T>(type, id) : nullptr;
}

// STORED is the type in the store and must be named by the caller; T is deduced from the target,
// to which the value is converted.
template <class STORED, class T>
static bool read(const CDB_ATOM_NODE* atom, PARAMETERS::TYPE type, int id, T* value) {
    const STORED* stored = find<STORED>(atom, type, id);
    if (stored) *value = *stored;
    // Tells whether a value is present, not what it is: a stored 0 still gives true.
    return stored;
}

bool CGA_INTERFACE::get_bool_data(const CDB_ATOM_NODE* atom, int id, bool* value) const {
    return read<int>(atom, PARAMETERS::BOOL, id, value);
}

bool CGA_INTERFACE::get_enum_data(const CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id,
                                  KTL_ENUM_BASE& value) const {
    const int* stored = find<int>(atom, PARAMETERS::ENUM, id);
    if (stored) value.set(*stored);
    return stored;
}

bool CGA_INTERFACE::get_int_data(const CDB_ATOM_NODE* atom, int id, int* value) const {
    return read<int>(atom, PARAMETERS::INT, id, value);
}

bool CGA_INTERFACE::get_string_data(const CDB_ATOM_NODE* atom, int id, std::string* value) const {
    return read<std::string>(atom, PARAMETERS::STRING, id, value);
}

bool CGA_INTERFACE::get_iname_data(const CDB_ATOM_NODE* atom, int id, unsigned* value) const {
    // Undoes the cast in set_iname_data: an id of 0xFFFFFFFF goes in as -1 and comes back as
    // 0xFFFFFFFF.
    return read<int>(atom, PARAMETERS::INAME, id, value);
}

const KTL_BOOL_VECTOR* CGA_INTERFACE::get_content_bits(const CDB_ATOM_NODE* atom, int id) const {
    return find<KTL_BOOL_VECTOR>(atom, PARAMETERS::CONTENT_BITS, id);
}

const KTL_BOOL_VECTOR* CGA_INTERFACE::get_config_bits(const CDB_ATOM_NODE* atom, int id) const {
    return find<KTL_BOOL_VECTOR>(atom, PARAMETERS::CONFIG_BITS, id);
}

void CGA_INTERFACE::set_bool_data(CDB_ATOM_NODE* atom, int id, bool value) {
    atom->get_or_make_parameters().set(PARAMETERS::BOOL, id, int(value));
}

void CGA_INTERFACE::set_enum_data(CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, int value) {
    atom->get_or_make_parameters().set(PARAMETERS::ENUM, id, value);
}

void CGA_INTERFACE::set_int_data(CDB_ATOM_NODE* atom, int id, int value) {
    atom->get_or_make_parameters().set(PARAMETERS::INT, id, value);
}

void CGA_INTERFACE::set_string_data(CDB_ATOM_NODE* atom, int id, const std::string& value) {
    atom->get_or_make_parameters().set(PARAMETERS::STRING, id, value);
}

void CGA_INTERFACE::set_iname_data(CDB_ATOM_NODE* atom, int id, unsigned value) {
    atom->get_or_make_parameters().set(PARAMETERS::INAME, id, int(value));
}

void CGA_INTERFACE::set_content_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value) {
    atom->get_or_make_parameters().set(PARAMETERS::CONTENT_BITS, id, value);
}

void CGA_INTERFACE::set_config_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value) {
    atom->get_or_make_parameters().set(PARAMETERS::CONFIG_BITS, id, value);
}

CGA_INTERFACE* cga_current_interface() {
    // Built at the first call and kept until the program ends. The class has no data members, so
    // sharing it shares no state.
    static CGA_INTERFACE interface;
    return &interface;
}

bool cut_cga_get_bool_data(const CDB_ATOM_NODE* atom, int id, bool when_unset) {
    bool value = when_unset;
    // The result can be ignored because a miss leaves the fallback in place. With when_unset true,
    // a stored 0 gives false and no entry gives true.
    cga_current_interface()->get_bool_data(atom, id, &value);
    return value;
}
