#include "host/common/cmp.h"

#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "ktl/msg_internal_error.h"

CMP_FACADE::CMP_FACADE(DEV_FAMILY_ENUM family, const std::string& device)
    : m_family(family), m_device(device), m_namespace(std::make_unique<HDB_NAMESPACE>()) {
    CMP_FACADE*& current = KCU_FRAMEWORK::get_kcu_instance()->m_facade;
    if (current) MSG_INTERNAL_ERROR::report("there is one compilation at a time", "CMP");
    current = this;
    KHD_ROOT::get()->reset();
}

CMP_FACADE::~CMP_FACADE() {
    KHD_ROOT::get()->reset();
    KCU_FRAMEWORK::get_kcu_instance()->m_facade = nullptr;
}

HDB_SECTION* CMP_FACADE::get_sections() const {
    return m_namespace.get();
}

HDB_ASSIGNMENT* CMP_FACADE::create_assignment(const HDB_CREATE_ASGN_INFO& info) {
    return m_assignments.emplace_back(std::make_unique<HDB_ASSIGNMENT>(info)).get();
}

KCU_FRAMEWORK* KCU_FRAMEWORK::get_kcu_instance() {
    static KCU_FRAMEWORK* framework = new KCU_FRAMEWORK;
    return framework;
}

CDB_DB_ENTRIES* CDB_CMP_ENTRY::get_db_entries(HDB_NAMESPACE* name_space) {
    CMP_FACADE* facade = KCU_FRAMEWORK::get_kcu_instance()->get_facade();
    return facade && facade->get_namespace() == name_space ? &facade->m_db_entries : nullptr;
}

void CDB_CMP_ENTRY::set_chip_db_entry(HDB_NAMESPACE* name_space, CDB_CHIP_DB_ENTRY* entry) {
    CDB_DB_ENTRIES* entries = get_db_entries(name_space);
    if (!entries) MSG_INTERNAL_ERROR::report("entries != nullptr", "CMP");
    entries->m_chip_db_entry = entry;
}
