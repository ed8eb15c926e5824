#include "host/common/hdb.h"

#include <algorithm>
#include <cctype>

#include "host/common/msg.h"

namespace {

const char* const ROOT_NAME = "top";

// Names by id. An entry is null once its name is gone.
std::vector<HDB_INSTANCE_NAME*>& get_names_by_id() {
    static auto* names = new std::vector<HDB_INSTANCE_NAME*>(1);
    return *names;
}

// Takes the first element off a path; empty elements are passed over. "" at the end.
std::string_view take_element(std::string_view& path) {
    path.remove_prefix(std::min(path.find_first_not_of('|'), path.size()));
    const std::string_view element = path.substr(0, path.find('|'));
    path.remove_prefix(element.size());
    return element;
}

// "r" for "r[3]", else "".
std::string_view get_bus_name(std::string_view unit_name) {
    if (!unit_name.ends_with(']')) return {};
    const size_t open = unit_name.rfind('[');
    if (open == std::string_view::npos || open == 0 || open + 2 == unit_name.size()) return {};
    const std::string_view index = unit_name.substr(open + 1, unit_name.size() - open - 2);
    const bool is_number = index.find_first_not_of("0123456789") == std::string_view::npos;
    return is_number ? unit_name.substr(0, open) : std::string_view();
}

void replace_white_space(std::string& text) {
    std::replace_if(
        text.begin(), text.end(), [](unsigned char c) { return std::isspace(c); }, '_');
}

}  // namespace

HDB_OPTION_TARGET::HDB_OPTION_TARGET() = default;
HDB_OPTION_TARGET::~HDB_OPTION_TARGET() = default;

void HDB_OPTION_TARGET::set_option(ACF_VARIABLE_TYPE_ENUM variable, int value) {
    unset_option(variable);
    if (!m_options) m_options = std::make_unique<std::vector<OPTION>>();
    m_options->push_back({variable, HDB_DERIVED_OPTION<HDB_BOOL>(value), HDB_DERIVED_OPTION<HDB_INT>(value),
                          HDB_DERIVED_OPTION<HDB_ENUM>(value)});
}

void HDB_OPTION_TARGET::unset_option(ACF_VARIABLE_TYPE_ENUM variable) {
    if (m_options)
        std::erase_if(*m_options, [=](const OPTION& option) { return option.variable == variable; });
}

void HDB_OPTION_TARGET::duplicate_option(const HDB_OPTION_TARGET* from, HDB_OPTION_TARGET* to) {
    if (!from->m_options || from == to) return;
    for (const OPTION& option : *from->m_options) to->set_option(option.variable, option.as_int.get_value());
}

const HDB_OPTION_TARGET::OPTION* HDB_OPTION_TARGET::find_own_option(ACF_VARIABLE_TYPE_ENUM variable) const {
    if (!m_options) return nullptr;
    for (const OPTION& option : *m_options) {
        if (option.variable == variable) return &option;
    }
    return nullptr;
}

const HDB_OPTION_TARGET::OPTION* HDB_OPTION_TARGET::derive_option(ACF_VARIABLE_TYPE_ENUM variable) const {
    return find_own_option(variable);
}

template <int VALUE_TYPE>
const HDB_DERIVED_OPTION<VALUE_TYPE>* HDB_DERIVED_OPTION<VALUE_TYPE>::get_single_option(
    const HDB_OPTION_TARGET* target, ACF_VARIABLE_TYPE_ENUM variable, bool) {
    const HDB_OPTION_TARGET::OPTION* option = target->derive_option(variable);
    if (!option) return nullptr;
    if constexpr (VALUE_TYPE == HDB_BOOL) return &option->as_bool;
    if constexpr (VALUE_TYPE == HDB_INT) return &option->as_int;
    if constexpr (VALUE_TYPE == HDB_ENUM) return &option->as_enum;
}

template class HDB_DERIVED_OPTION<HDB_BOOL>;
template class HDB_DERIVED_OPTION<HDB_INT>;
template class HDB_DERIVED_OPTION<HDB_ENUM>;

HDB_INSTANCE_NAME::HDB_INSTANCE_NAME(HDB_NAMESPACE* name_space, HDB_INSTANCE_NAME* parent,
                                     std::string_view unit_name)
    : m_namespace(name_space), m_parent(parent), m_unit_name(unit_name), m_id(get_names_by_id().size()) {
    get_names_by_id().push_back(this);
}

HDB_INSTANCE_NAME::~HDB_INSTANCE_NAME() {
    get_names_by_id()[m_id] = nullptr;
}

std::string HDB_INSTANCE_NAME::get_hpath_to_root() const {
    std::string path;
    get_hierarchy_path(nullptr, &path, false, 0);
    return path;
}

std::string HDB_INSTANCE_NAME::get_short_hpath(int) const {
    std::string path;
    get_hierarchy_path(m_namespace->get_root(), &path, false, 0);
    return path;
}

void HDB_INSTANCE_NAME::get_hierarchy_path(const HDB_INSTANCE_NAME* root, std::string* path, bool,
                                           int) const {
    size_t length = 0;
    for (const HDB_INSTANCE_NAME* name = this; name && name != root; name = name->m_parent) {
        length += name->m_unit_name.size() + 1;
    }
    path->assign(length ? length - 1 : 0, '|');
    size_t end = path->size();
    for (const HDB_INSTANCE_NAME* name = this; name && name != root; name = name->m_parent) {
        end -= name->m_unit_name.size();
        path->replace(end, name->m_unit_name.size(), name->m_unit_name);
        if (end) --end;
    }
}

HDB_INSTANCE_NAME* HDB_INSTANCE_NAME::find_in_descendants(const std::string& short_path, int) const {
    std::string_view path = short_path;
    const HDB_INSTANCE_NAME* name = this;
    for (std::string_view element = take_element(path); name && !element.empty();
         element = take_element(path)) {
        name = m_namespace->find_child(name, element);
    }
    return const_cast<HDB_INSTANCE_NAME*>(name);
}

int HDB_INSTANCE_NAME::compare(const HDB_INSTANCE_NAME& other) const {
    return get_hpath_to_root().compare(other.get_hpath_to_root());
}

void HDB_INSTANCE_NAME::set_location(MSG_LOCATION_SCHEMA* location) {
    m_location.reset(location);
}

HDB_SCHEMA* HDB_INSTANCE_NAME::get_schema() const {
    if (!m_schema) m_schema = std::make_unique<HDB_SCHEMA>(m_unit_name);
    return m_schema.get();
}

const HDB_OPTION_TARGET::OPTION* HDB_INSTANCE_NAME::derive_option(ACF_VARIABLE_TYPE_ENUM variable) const {
    for (const HDB_INSTANCE_NAME* name = this; name; name = name->m_bus) {
        if (const OPTION* option = name->find_own_option(variable)) return option;
    }
    for (const HDB_INSTANCE_NAME* name = m_parent; name; name = name->m_parent) {
        if (const OPTION* option = name->find_own_option(variable)) return option;
    }
    return m_namespace->find_own_option(variable);
}

HDB_NAMESPACE::HDB_NAMESPACE() = default;
HDB_NAMESPACE::~HDB_NAMESPACE() = default;

HDB_INSTANCE_NAME* HDB_NAMESPACE::get_name(const std::string& short_path) {
    if (!m_root) m_root = make_child(nullptr, ROOT_NAME);
    std::string clean_path = short_path;
    replace_white_space(clean_path);
    std::string_view path = clean_path;
    HDB_INSTANCE_NAME* name = m_root;
    for (std::string_view element = take_element(path); !element.empty(); element = take_element(path)) {
        HDB_INSTANCE_NAME* child = find_child(name, element);
        name = child ? child : make_child(name, element);
    }
    return name;
}

HDB_INSTANCE_NAME* HDB_NAMESPACE::make_unique_name(HDB_INSTANCE_NAME* scope, const std::string& base) {
    if (!scope) scope = get_name("");
    std::string unit_name = base;
    replace_white_space(unit_name);
    std::replace(unit_name.begin(), unit_name.end(), '|', '_');
    HDB_INSTANCE_NAME* taken = find_child(scope, unit_name);
    if (!taken) return make_child(scope, unit_name);
    std::string numbered;
    do {
        numbered = unit_name + "_" + std::to_string(++taken->m_copy_count);
    } while (find_child(scope, numbered));
    return make_child(scope, numbered);
}

HDB_INSTANCE_NAME* HDB_NAMESPACE::find_child(const HDB_INSTANCE_NAME* parent,
                                             std::string_view unit_name) const {
    const auto found = m_names.find(KEY{parent, unit_name});
    return found == m_names.end() ? nullptr : found->get();
}

HDB_INSTANCE_NAME* HDB_NAMESPACE::make_child(HDB_INSTANCE_NAME* parent, std::string_view unit_name) {
    auto* name = new HDB_INSTANCE_NAME(this, parent, unit_name);
    m_names.emplace(name);
    if (const std::string_view bus = get_bus_name(unit_name); !bus.empty()) {
        HDB_INSTANCE_NAME* found = find_child(parent, bus);
        name->m_bus = found ? found : make_child(parent, bus);
    }
    return name;
}

size_t HDB_NAMESPACE::HASH::operator()(const KEY& key) const {
    return std::hash<std::string_view>()(key.unit_name) ^ reinterpret_cast<size_t>(key.parent);
}

size_t HDB_NAMESPACE::HASH::operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& name) const {
    return (*this)(KEY{name->m_parent, name->m_unit_name});
}

bool HDB_NAMESPACE::EQUAL::operator()(const KEY& a, const std::unique_ptr<HDB_INSTANCE_NAME>& b) const {
    return a.parent == b->m_parent && a.unit_name == b->m_unit_name;
}

bool HDB_NAMESPACE::EQUAL::operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& a, const KEY& b) const {
    return (*this)(b, a);
}

bool HDB_NAMESPACE::EQUAL::operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& a,
                                      const std::unique_ptr<HDB_INSTANCE_NAME>& b) const {
    return a == b;
}

HDB_INSTANCE_NAME* HDB_NAME_MGR::find_iname(unsigned id) {
    return id < get_names_by_id().size() ? get_names_by_id()[id] : nullptr;
}

bool sutil_is_iname_id_in_set(const std::set<unsigned>* ids, unsigned id) {
    return ids->contains(id);
}
