/*
 * Keeps, by atom id, the positions that directives leave to each terminal, and named texts beside
 * them. One shared instance holds the table: get_or_create_instance makes it from the current
 * FITCC_ENV, and its constructor signs up for notices of deleted atoms, so that an atom's entry
 * goes with the atom. Setters make an entry on demand, while getters add none and answer a miss
 * for a mapping with one shared empty one.
 */
#include "host/fitter/a2c.h"

#include <memory>

#include "host/fitter/fitcc_env.h"

namespace {

std::unique_ptr<A2C_INTERFACE> s_instance;
// Getters return references, so a miss needs an object that outlives the call.
const A2C_MAPPING s_no_mapping;

template <typename TERMINAL>
std::pair<int, int> get_port(const TERMINAL* terminal) {
    return {terminal->get_port_type(), terminal->get_port_index()};
}

using MAPPINGS = std::map<std::pair<int, int>, A2C_MAPPING>;

const A2C_MAPPING& get_mapping(const MAPPINGS& mappings, std::pair<int, int> port) {
    const auto found = mappings.find(port);
    return found == mappings.end() ? s_no_mapping : found->second;
}

void set_mapping(MAPPINGS& mappings, std::pair<int, int> port, const A2C_MAPPING& mapping) {
    // Storing nothing for an empty mapping lets atom_has_a2c_constraints judge by whether the maps
    // are empty.
    if (mapping.empty()) {
        mappings.erase(port);
    } else {
        mappings[port] = mapping;
    }
}

}  // namespace

A2C_INTERFACE::A2C_INTERFACE(AMM_ATOM_MOD_UTILITY* amu) {
    amu->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, this, true);
}

A2C_INTERFACE* A2C_INTERFACE::get_instance() {
    return s_instance.get();
}

A2C_INTERFACE* A2C_INTERFACE::get_or_create_instance() {
    if (!s_instance) s_instance.reset(new A2C_INTERFACE(FITCC_ENV::s_env->get_algorithm_independent_amu()));
    return s_instance.get();
}

void A2C_INTERFACE::delete_instance() {
    s_instance.reset();
}

bool A2C_INTERFACE::atom_has_a2c_constraints(unsigned atom_id) const {
    const auto found = m_atoms.find(atom_id);
    // An entry alone proves nothing: it may hold only texts, or remain after its last mapping was
    // erased.
    return found != m_atoms.end() && !(found->second.inputs.empty() && found->second.outputs.empty());
}

const A2C_MAPPING& A2C_INTERFACE::get_atom_mapping(const CDB_ATOM_ITERM* iterm) const {
    const auto found = m_atoms.find(iterm->get_my_node()->get_id());
    return found == m_atoms.end() ? s_no_mapping : get_mapping(found->second.inputs, get_port(iterm));
}

const A2C_MAPPING& A2C_INTERFACE::get_atom_mapping(const CDB_ATOM_OTERM* oterm) const {
    const auto found = m_atoms.find(oterm->get_my_node()->get_id());
    return found == m_atoms.end() ? s_no_mapping : get_mapping(found->second.outputs, get_port(oterm));
}

void A2C_INTERFACE::set_atom_mapping(const CDB_ATOM_ITERM* iterm, const A2C_MAPPING& mapping) {
    set_mapping(m_atoms[iterm->get_my_node()->get_id()].inputs, get_port(iterm), mapping);
}

void A2C_INTERFACE::set_atom_mapping(const CDB_ATOM_OTERM* oterm, const A2C_MAPPING& mapping) {
    set_mapping(m_atoms[oterm->get_my_node()->get_id()].outputs, get_port(oterm), mapping);
}

void A2C_INTERFACE::set_atom_metadata(unsigned atom_id, KSYM name, KSYM value) {
    std::vector<std::pair<KSYM, KSYM>>& texts = m_atoms[atom_id].texts;
    // Dropping the old text first keeps names unique, so the first match in get_atom_metadata is
    // the only one. Pointers which that method returned for this atom may dangle afterwards.
    std::erase_if(texts, [name](const auto& text) { return text.first == name; });
    texts.emplace_back(name, value);
}

const KSYM* A2C_INTERFACE::get_atom_metadata(unsigned atom_id, KSYM name) const {
    const auto found = m_atoms.find(atom_id);
    if (found == m_atoms.end()) return nullptr;
    for (const auto& text : found->second.texts) {
        if (text.first == name) return &text.second;
    }
    return nullptr;
}

void A2C_INTERFACE::delete_atom_callback(CDB_ATOM_NODE* atom) {
    m_atoms.erase(atom->get_id());
}
