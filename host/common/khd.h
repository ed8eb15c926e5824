#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "host/common/fio.h"

class HDB_INSTANCE_NAME;
class KHD_PARTITION_MODEL;

enum KDB_MODEL_TRAIT : int { KDB_TRAIT_DEFAULT = 1 };
enum KDB_NAMESPACE_ENUM : int { KDB_PARTITION_NAME = 1, KDB_ITERATION_NAME = 5, KDB_MODEL_NAME = 6 };

// The texts that name a state or a model of the design database.
using KDB_COMPONENTS = std::map<KDB_NAMESPACE_ENUM, std::string>;

// What belongs to one partition in the design database.
class KDB_STATE {
public:
    explicit KDB_STATE(const std::string& partition) : m_components{{KDB_PARTITION_NAME, partition}} {}
    KDB_COMPONENTS get_components(KDB_MODEL_TRAIT) const { return m_components; }

private:
    KDB_COMPONENTS m_components;
};

class KDB_PATH {
public:
    explicit KDB_PATH(const KDB_COMPONENTS& components) : m_components(components) {}

    // A model's name must not be a number, an iteration must be one.
    void set(KDB_NAMESPACE_ENUM component, const std::string& text);
    const KDB_COMPONENTS& get_components() const { return m_components; }

private:
    KDB_COMPONENTS m_components;
};

class KDB_MODEL {
public:
    explicit KDB_MODEL(const std::string& type) : m_type(type) {}
    virtual ~KDB_MODEL() = default;
    const std::string& get_type() const { return m_type; }

private:
    std::string m_type;
};

// A directory for files of a partition, made on disk together with the model.
class KDB_DIRECTORY_MODEL : public KDB_MODEL {
public:
    static const std::string MODEL_TYPE;

    explicit KDB_DIRECTORY_MODEL(const FIO_PATH& path) : KDB_MODEL(MODEL_TYPE), m_path(path) {}
    FIO_PATH get_fio_path() const { return m_path; }

private:
    FIO_PATH m_path;
};

// The models of the design, which it owns.
class KDB_DATABASE {
public:
    KDB_MODEL* find_model(const KDB_PATH& path) const;  // null when absent
    // Null for any type but that of directories, and when the directory cannot be made.
    KDB_MODEL* create_model(const KDB_PATH& path, const std::string& type);

private:
    std::map<KDB_COMPONENTS, std::unique_ptr<KDB_MODEL>> m_models;
};

// A part of the design that is compiled on its own: an instance and all below it that is in no
// inner partition.
class KHD_PARTITION {
public:
    KHD_PARTITION(const KHD_PARTITION_MODEL* model, const HDB_INSTANCE_NAME* instance, bool is_pr);

    bool is_pr() const { return m_is_pr; }  // partial reconfiguration
    KHD_PARTITION* get_parent() const;      // the partition around this one; null at the top
    const std::string& get_short_hpath() const { return m_short_hpath; }  // "" at the top
    KDB_STATE& get_state(const char*) const { return *m_state; }

private:
    const KHD_PARTITION_MODEL* m_model;
    const HDB_INSTANCE_NAME* m_instance;  // null at the top
    bool m_is_pr;
    std::string m_short_hpath;
    std::unique_ptr<KDB_STATE> m_state;
};

// The partitions of the design; the top one, which is always there, comes first.
class KHD_PARTITION_MODEL {
public:
    KHD_PARTITION_MODEL();
    KHD_PARTITION_MODEL(const KHD_PARTITION_MODEL&) = delete;
    KHD_PARTITION_MODEL& operator=(const KHD_PARTITION_MODEL&) = delete;
    ~KHD_PARTITION_MODEL();

    const std::vector<KHD_PARTITION*>& get_partitions() const { return m_partitions; }
    KHD_PARTITION* find_partition(const HDB_INSTANCE_NAME& name) const;  // the innermost one
    KHD_PARTITION* add_partition(HDB_INSTANCE_NAME* instance, bool is_pr);

private:
    std::vector<KHD_PARTITION*> m_partitions;  // owned
    std::map<const HDB_INSTANCE_NAME*, KHD_PARTITION*> m_by_instance;
};

// Partitions and database of the current compilation.
class KHD_ROOT {
public:
    static KHD_ROOT* get();  // never null

    KHD_PARTITION_MODEL* get_partition_model(const std::string&) const { return m_partition_model.get(); }
    KDB_DATABASE* get_database() const { return m_database.get(); }

    // True keeps the user's pass-through logic out of RAMs that read new data.
    bool refuses_bypass() const { return m_refuses_bypass; }
    void set_refuses_bypass(bool refuses) { m_refuses_bypass = refuses; }

private:
    friend class CMP_FACADE;

    KHD_ROOT();
    void reset();  // a compilation begins or ends

    std::unique_ptr<KHD_PARTITION_MODEL> m_partition_model;
    std::unique_ptr<KDB_DATABASE> m_database;
    bool m_refuses_bypass = false;
};

// The same partitions, as synthesis asks for them.
class IDU_PARTITION_MANAGER {
public:
    static IDU_PARTITION_MANAGER* get_instance(int, bool, bool);  // never null
    // The partition that holds the instance with that path; never null.
    KHD_PARTITION* get_partition_by_short_hpath(const std::string& short_hpath) const;
};
