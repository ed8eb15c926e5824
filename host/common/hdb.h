#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_set>
#include <vector>

#include "host/common/acf.h"

class HDB_NAMESPACE;
class HDB_OPTION_TARGET;
class MSG_LOCATION_SCHEMA;

enum HDB_VALUE_TYPE { HDB_BOOL = 1, HDB_INT = 2, HDB_ENUM = 6 };

// The value of an option as seen from a target.
template <int VALUE_TYPE>
class HDB_DERIVED_OPTION {
    static_assert(VALUE_TYPE == HDB_BOOL || VALUE_TYPE == HDB_INT || VALUE_TYPE == HDB_ENUM);

public:
    using VALUE = std::conditional_t<VALUE_TYPE == HDB_BOOL, bool,
                                     std::conditional_t<VALUE_TYPE == HDB_INT, int, ACF_ENUM_VALUE_ENUM>>;

    explicit HDB_DERIVED_OPTION(int value) : m_value(static_cast<VALUE>(value)) {}

    // The first value found counts: of the name itself, its bus, its enclosing instances from the
    // inside out, the whole design. Null when nobody set the option: there are no defaults. The
    // answer holds until an option changes there.
    static const HDB_DERIVED_OPTION* get_single_option(const HDB_OPTION_TARGET* target,
                                                       ACF_VARIABLE_TYPE_ENUM variable, bool derive);
    VALUE get_value() const { return m_value; }

private:
    VALUE m_value;
};

// What options can be set on: a name, or the name space for the whole design.
class HDB_OPTION_TARGET {
public:
    HDB_OPTION_TARGET();
    virtual ~HDB_OPTION_TARGET();
    HDB_OPTION_TARGET(const HDB_OPTION_TARGET&) = delete;
    HDB_OPTION_TARGET& operator=(const HDB_OPTION_TARGET&) = delete;

    void set_option(ACF_VARIABLE_TYPE_ENUM variable, int value);
    void unset_option(ACF_VARIABLE_TYPE_ENUM variable);
    void unset_own_options() { m_options.reset(); }

    // Copies the options set on the first itself, not the derived ones.
    static void duplicate_option(const HDB_OPTION_TARGET* from, HDB_OPTION_TARGET* to);

protected:
    template <int VALUE_TYPE>
    friend class HDB_DERIVED_OPTION;

    // One value in each of the forms in which it may be asked for.
    struct OPTION {
        ACF_VARIABLE_TYPE_ENUM variable;
        HDB_DERIVED_OPTION<HDB_BOOL> as_bool;
        HDB_DERIVED_OPTION<HDB_INT> as_int;
        HDB_DERIVED_OPTION<HDB_ENUM> as_enum;
    };

    const OPTION* find_own_option(ACF_VARIABLE_TYPE_ENUM variable) const;
    virtual const OPTION* derive_option(ACF_VARIABLE_TYPE_ENUM variable) const;

private:
    std::unique_ptr<std::vector<OPTION>> m_options;  // null while there are none
};

// The entity that an instance is made of.
class HDB_SCHEMA {
public:
    explicit HDB_SCHEMA(const std::string& name) : m_name(name) {}
    const std::string& get_name_string() const { return m_name; }
    void set_name_string(const std::string& name) { m_name = name; }

private:
    std::string m_name;
};

// One name of the design: an instance, a register, a RAM. There is one object for each name,
// which lives as long as its name space. Elements of a path are joined with "|"; register r[3]
// of instance u1 in entity top serves as the example below.
class HDB_INSTANCE_NAME : public HDB_OPTION_TARGET {
public:
    ~HDB_INSTANCE_NAME() override;

    std::string get_hpath_to_root() const;  // "top|u1|r[3]"
    void get_hpath_to_root(std::string* path) const { *path = get_hpath_to_root(); }

    // "u1|r[3]", "" for the root. Holds no white space and is unique in the design.
    std::string get_short_hpath(int format) const;
    void get_short_hpath(std::string* path, int format) const { *path = get_short_hpath(format); }

    // The path below the root given, "" for that name itself; the whole path when it is null.
    void get_hierarchy_path(const HDB_INSTANCE_NAME* root, std::string* path, bool, int) const;

    const std::string& get_unit_name() const { return m_unit_name; }  // "r[3]"
    void get_unit_name_str(std::string* name) const { *name = m_unit_name; }

    HDB_INSTANCE_NAME* get_parent(int) const { return m_parent; }  // u1; null for the root
    HDB_INSTANCE_NAME* get_bus() const { return m_bus; }           // u1|r; null without "[n]" at the end

    // The name with that path below this one; null when there is none.
    HDB_INSTANCE_NAME* find_in_descendants(const std::string& short_path, int scope) const;

    int compare(const HDB_INSTANCE_NAME& other) const;  // by full path; 0 only for the same name

    // Where the name was declared, or null. The name owns the location.
    MSG_LOCATION_SCHEMA* get_location() const { return m_location.get(); }
    void set_location(MSG_LOCATION_SCHEMA* location);

    HDB_SCHEMA* get_schema() const;  // never null

private:
    friend class HDB_NAMESPACE;
    friend class HDB_NAME_MGR;

    HDB_INSTANCE_NAME(HDB_NAMESPACE* name_space, HDB_INSTANCE_NAME* parent, std::string_view unit_name);

    const OPTION* derive_option(ACF_VARIABLE_TYPE_ENUM variable) const override;

    HDB_NAMESPACE* m_namespace;
    HDB_INSTANCE_NAME* m_parent;
    HDB_INSTANCE_NAME* m_bus = nullptr;
    std::string m_unit_name;
    std::unique_ptr<MSG_LOCATION_SCHEMA> m_location;
    mutable std::unique_ptr<HDB_SCHEMA> m_schema;  // made when first asked for
    unsigned m_id;
    unsigned m_copy_count = 0;  // running number of the last unique name made from this one
};

// A section of options. There is only one, the name space.
class HDB_SECTION : public HDB_OPTION_TARGET {
public:
    HDB_SECTION* find_section(ACF_SECTION_TYPE_ENUM, const std::string&) { return this; }  // never null
};

// All names of one design. Options set here hold for the whole design.
class HDB_NAMESPACE : public HDB_SECTION {
public:
    HDB_NAMESPACE();
    ~HDB_NAMESPACE() override;

    // The top-level instance; null while the design has none.
    HDB_INSTANCE_NAME* get_rooted_at() const { return m_root; }
    HDB_INSTANCE_NAME* get_root() const { return m_root; }

    // Finds or makes a name and the instances around it; "" is the root.
    HDB_INSTANCE_NAME* get_name(const std::string& short_path);
    // A new name below the scope (null: the root); when the base is taken a number is appended.
    HDB_INSTANCE_NAME* make_unique_name(HDB_INSTANCE_NAME* scope, const std::string& base);

private:
    friend class HDB_INSTANCE_NAME;

    struct KEY {
        const HDB_INSTANCE_NAME* parent;
        std::string_view unit_name;
    };
    struct HASH {
        using is_transparent = void;
        size_t operator()(const KEY& key) const;
        size_t operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& name) const;
    };
    struct EQUAL {
        using is_transparent = void;
        bool operator()(const KEY& a, const std::unique_ptr<HDB_INSTANCE_NAME>& b) const;
        bool operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& a, const KEY& b) const;
        bool operator()(const std::unique_ptr<HDB_INSTANCE_NAME>& a,
                        const std::unique_ptr<HDB_INSTANCE_NAME>& b) const;
    };

    HDB_INSTANCE_NAME* find_child(const HDB_INSTANCE_NAME* parent, std::string_view unit_name) const;
    HDB_INSTANCE_NAME* make_child(HDB_INSTANCE_NAME* parent, std::string_view unit_name);

    HDB_INSTANCE_NAME* m_root = nullptr;
    std::unordered_set<std::unique_ptr<HDB_INSTANCE_NAME>, HASH, EQUAL> m_names;
};

class HDB_NAME_MGR {
public:
    // Unique in the process and never used again.
    static unsigned get_iname_id(const HDB_INSTANCE_NAME* name) { return name->m_id; }
    static HDB_INSTANCE_NAME* find_iname(unsigned id);  // null when there is no such name
};

bool sutil_is_iname_id_in_set(const std::set<unsigned>* ids, unsigned id);

// An assignment that the compilation writes for other tools.
struct HDB_ASGN_ARGUMENTS {};

struct HDB_CREATE_ASGN_INFO {
    int kind = 0;
    int index = 0;
    ACF_VARIABLE_TYPE_ENUM variable{};
    HDB_INSTANCE_NAME* target = nullptr;
    std::string value;
    HDB_ASGN_ARGUMENTS arguments;
    bool is_enabled = false;
    bool is_saved = false;
};

class HDB_ASSIGNMENT {
public:
    explicit HDB_ASSIGNMENT(const HDB_CREATE_ASGN_INFO& info) : m_info(info) {}

    const HDB_CREATE_ASGN_INFO& get_info() const { return m_info; }
    void set_flag(int flag, HDB_NAMESPACE*) { m_flags.insert(flag); }
    bool has_flag(int flag) const { return m_flags.count(flag) != 0; }

private:
    HDB_CREATE_ASGN_INFO m_info;
    std::set<int> m_flags;
};
