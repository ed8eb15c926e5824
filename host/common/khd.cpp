#include "host/common/khd.h"

#include <algorithm>
#include <cctype>

#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "ktl/msg_internal_error.h"

namespace {

bool is_number(const std::string& text) {
    return !text.empty() &&
           std::all_of(text.begin(), text.end(), [](unsigned char c) { return std::isdigit(c); });
}

std::string get_component(const KDB_COMPONENTS& components, KDB_NAMESPACE_ENUM name) {
    const auto found = components.find(name);
    return found == components.end() ? std::string() : found->second;
}

// Any text as the name of a directory, different ones for different texts.
std::string make_directory_name(const std::string& text) {
    if (text.empty()) return "+top";
    std::string name;
    for (const unsigned char c : text) {
        if (std::isalnum(c) || c == '_' || c == '-') {
            name += static_cast<char>(c);
        } else {
            name += '+' + std::to_string(c) + '+';
        }
    }
    return name;
}

}  // namespace

const std::string KDB_DIRECTORY_MODEL::MODEL_TYPE = "directory";

void KDB_PATH::set(KDB_NAMESPACE_ENUM component, const std::string& text) {
    if (component == KDB_MODEL_NAME && is_number(text)) {
        MSG_INTERNAL_ERROR::report("a model's name is no number", "KDB");
    }
    if (component == KDB_ITERATION_NAME && !is_number(text)) {
        MSG_INTERNAL_ERROR::report("an iteration is a number from 0 on", "KDB");
    }
    m_components[component] = text;
}

KDB_MODEL* KDB_DATABASE::find_model(const KDB_PATH& path) const {
    const auto found = m_models.find(path.get_components());
    return found == m_models.end() ? nullptr : found->second.get();
}

KDB_MODEL* KDB_DATABASE::create_model(const KDB_PATH& path, const std::string& type) {
    if (type != KDB_DIRECTORY_MODEL::MODEL_TYPE) return nullptr;
    // <project directory>/db/<partition>/<model>
    std::string directory = gen_get_project_dir_path();
    for (const std::string& name :
         {std::string("db"), make_directory_name(get_component(path.get_components(), KDB_PARTITION_NAME)),
          make_directory_name(get_component(path.get_components(), KDB_MODEL_NAME))}) {
        directory += '/' + name;
        if (!FIO_FILE_SYSTEM::exists(directory) && FIO_FILE_SYSTEM::mkdir(directory) != 0) return nullptr;
    }
    std::unique_ptr<KDB_MODEL>& model = m_models[path.get_components()];
    model = std::make_unique<KDB_DIRECTORY_MODEL>(FIO_PATH(directory));
    return model.get();
}

KHD_PARTITION::KHD_PARTITION(const KHD_PARTITION_MODEL* model, const HDB_INSTANCE_NAME* instance, bool is_pr)
    : m_model(model), m_instance(instance), m_is_pr(is_pr) {
    if (instance) m_short_hpath = instance->get_short_hpath(0);
    m_state = std::make_unique<KDB_STATE>(m_short_hpath);
}

KHD_PARTITION* KHD_PARTITION::get_parent() const {
    const HDB_INSTANCE_NAME* around = m_instance ? m_instance->get_parent(0) : nullptr;
    return around ? m_model->find_partition(*around) : nullptr;
}

KHD_PARTITION_MODEL::KHD_PARTITION_MODEL() {
    m_partitions.push_back(new KHD_PARTITION(this, nullptr, false));
}

KHD_PARTITION_MODEL::~KHD_PARTITION_MODEL() {
    for (const KHD_PARTITION* partition : m_partitions) delete partition;
}

KHD_PARTITION* KHD_PARTITION_MODEL::find_partition(const HDB_INSTANCE_NAME& name) const {
    const HDB_INSTANCE_NAME* instance = m_by_instance.empty() ? nullptr : &name;
    for (; instance; instance = instance->get_parent(0)) {
        const auto found = m_by_instance.find(instance);
        if (found != m_by_instance.end()) return found->second;
    }
    return m_partitions.front();
}

KHD_PARTITION* KHD_PARTITION_MODEL::add_partition(HDB_INSTANCE_NAME* instance, bool is_pr) {
    m_partitions.push_back(new KHD_PARTITION(this, instance, is_pr));
    return m_by_instance[instance] = m_partitions.back();
}

KHD_ROOT::KHD_ROOT() {
    reset();
}

KHD_ROOT* KHD_ROOT::get() {
    static KHD_ROOT* root = new KHD_ROOT;
    return root;
}

void KHD_ROOT::reset() {
    m_partition_model = std::make_unique<KHD_PARTITION_MODEL>();
    m_database = std::make_unique<KDB_DATABASE>();
    m_refuses_bypass = false;
}

IDU_PARTITION_MANAGER* IDU_PARTITION_MANAGER::get_instance(int, bool, bool) {
    static IDU_PARTITION_MANAGER* manager = new IDU_PARTITION_MANAGER;
    return manager;
}

KHD_PARTITION* IDU_PARTITION_MANAGER::get_partition_by_short_hpath(const std::string& short_hpath) const {
    const KHD_PARTITION_MODEL* model = KHD_ROOT::get()->get_partition_model("");
    const CMP_FACADE* facade = KCU_FRAMEWORK::get_kcu_instance()->get_facade();
    const HDB_INSTANCE_NAME* root = facade ? facade->get_namespace()->get_root() : nullptr;
    const HDB_INSTANCE_NAME* instance = root ? root->find_in_descendants(short_hpath, 1) : nullptr;
    return instance ? model->find_partition(*instance) : model->get_partitions().front();
}
