/*
 * Keeps one process-wide table of devices by family and answers resource questions from it. An
 * object looks its name up once, when it is built, and holds a pointer to the table entry, so a
 * device must be added before the objects that are to see it. The order of adding counts too,
 * because "AUTO" takes the last entry of its family. Apart from the table, a single record
 * remembers the companion device of one compilation.
 */
#include "host/synth/sutil_device.h"

#include "host/common/cmp.h"
#include "host/synth/rtl_family_info.h"

namespace {

std::string get_family_name(DEV_FAMILY_ENUM family) {
    switch (family) {
        case DEV_FAMILY_KELVO:
            return "KELVO";
        case DEV_FAMILY_ZANDOR:
            return "ZANDOR";
        case DEV_FAMILY_TESKA:
            return "TESKA";
        case DEV_FAMILY_MORPA:
            return "MORPA";
        case DEV_FAMILY_ULVIN_34:
        case DEV_FAMILY_ULVIN_35:
        case DEV_FAMILY_ULVIN_36:
            return "ULVIN " + std::to_string(family);
        default:
            return "family " + std::to_string(family);
    }
}

// The facade is only a key to compare with and is not dereferenced here. An empty device means no
// companion, which is also the initial state.
struct COMPANION {
    const CMP_FACADE* facade = nullptr;
    DEV_FAMILY_ENUM family{};
    std::string device;
};

// One is enough: there is one compilation at a time.
COMPANION& get_companion() {
    static COMPANION companion;
    return companion;
}

}  // namespace

struct SUTIL_DEVICE::ENTRY {
    std::string name;
    std::map<DEV_ELEMENT_ENUM, int> counts;
    int number;  // of the device, in the order of adding
};

// A deque, because adding at its end leaves the earlier entries in place. A vector would move them
// as it grows and break the pointers that objects hold.
std::map<DEV_FAMILY_ENUM, std::deque<SUTIL_DEVICE::ENTRY>>& SUTIL_DEVICE::get_families() {
    static std::map<DEV_FAMILY_ENUM, std::deque<ENTRY>> families;
    return families;
}

const SUTIL_DEVICE::ENTRY* SUTIL_DEVICE::find_entry(DEV_FAMILY_ENUM family, const std::string& name) {
    const auto found = get_families().find(family);
    if (found == get_families().end()) return nullptr;
    // A family enters the map together with its first device, so the list is not empty here.
    if (name == "AUTO") return &found->second.back();
    for (const ENTRY& entry : found->second) {
        if (entry.name == name) return &entry;
    }
    return nullptr;
}

SUTIL_DEVICE::SUTIL_DEVICE(CMP_FACADE* facade)
    : SUTIL_DEVICE(facade->get_family(), facade->get_device_name()) {}

// An unknown name leaves the entry null and gives the basic info the number -1, which no added
// device has, as their numbers start at 1.
SUTIL_DEVICE::SUTIL_DEVICE(DEV_FAMILY_ENUM family, const std::string& name)
    : m_family(family),
      m_family_name(get_family_name(family)),
      m_name(name),
      m_is_auto(name == "AUTO"),
      m_entry(find_entry(family, name)),
      m_basic_info(m_entry ? m_entry->number : -1) {}

int SUTIL_DEVICE::get_resource_count(DEV_ELEMENT_ENUM element) const {
    // The answer -1 covers both an unknown device and an element that the device does not list; a
    // listed 0 stays 0.
    if (!m_entry) return -1;
    const auto found = m_entry->counts.find(element);
    return found == m_entry->counts.end() ? -1 : found->second;
}

bool SUTIL_DEVICE::is_legal_family() const {
    return rtl_get_family_info(m_family) != nullptr;
}

bool SUTIL_DEVICE::is_device_info_legal() const {
    return m_entry != nullptr;
}

// The entry was chosen at construction, so only the name changes and the counts stay. A larger
// device added since then is not picked up, and a second call returns false.
bool SUTIL_DEVICE::select_last_auto_device() {
    if (!m_is_auto || !m_entry) return false;
    m_name = m_entry->name;
    m_is_auto = false;
    return true;
}

void SUTIL_DEVICE::add_device(DEV_FAMILY_ENUM family, const std::string& name,
                              const std::map<DEV_ELEMENT_ENUM, int>& counts) {
    // One counter serves all families, so a number identifies a device without its family.
    static int number = 0;
    get_families()[family].push_back({name, counts, ++number});
}

void sutil_add_sample_devices() {
    // A TESKA device in the table, whoever added it, makes the whole call do nothing.
    if (sutil_device_resources_can_be_used(DEV_FAMILY_TESKA)) return;
    const std::map<DEV_ELEMENT_ENUM, int> small_modern = {
        {DEV_MLAB, 20}, {DEV_MEDIUM_RAM_BLOCK, 4}, {DEV_FF, 4000}};
    SUTIL_DEVICE::add_device(DEV_FAMILY_TESKA, "S45", small_modern);
    const std::map<DEV_ELEMENT_ENUM, int> large_modern = {
        {DEV_LUTRAM_CELL, 1600}, {DEV_MEDIUM_RAM_BLOCK, 32}, {DEV_FF, 16000}};
    SUTIL_DEVICE::add_device(DEV_FAMILY_TESKA, "L45", large_modern);
    SUTIL_DEVICE::add_device(DEV_FAMILY_ZANDOR, "S25", small_modern);
    SUTIL_DEVICE::add_device(DEV_FAMILY_ZANDOR, "L25", large_modern);
    std::map<DEV_ELEMENT_ENUM, int> with_large_blocks = small_modern;
    with_large_blocks[DEV_LARGE_RAM_BLOCK] = 2;
    SUTIL_DEVICE::add_device(DEV_FAMILY_60, "S60", with_large_blocks);

    const std::map<DEV_ELEMENT_ENUM, int> blocks = {
        {DEV_SMALL_RAM_BLOCK, 4}, {DEV_MEDIUM_RAM_BLOCK, 3}, {DEV_LARGE_RAM_BLOCK, 1}};
    SUTIL_DEVICE::add_device(DEV_FAMILY_ULVIN_34, "S34", blocks);
    std::map<DEV_ELEMENT_ENUM, int> small_old = blocks;
    small_old[DEV_LOGIC_ELEMENT] = small_old[DEV_LE_COMB] = 2000;
    SUTIL_DEVICE::add_device(DEV_FAMILY_65, "S65", small_old);
    // Set after S65 has stored its own copy of the map, so S6 reports this count while S65 answers
    // -1.
    small_old[DEV_LE_FF] = 2000;
    SUTIL_DEVICE::add_device(DEV_FAMILY_6, "S6", small_old);
    SUTIL_DEVICE::add_device(DEV_FAMILY_6, "L6",
                             {{DEV_SMALL_RAM_BLOCK, 16},
                              {DEV_MEDIUM_RAM_BLOCK, 24},
                              {DEV_LARGE_RAM_BLOCK, 2},
                              {DEV_LOGIC_ELEMENT, 8000},
                              {DEV_LE_COMB, 8000},
                              {DEV_LE_FF, 8000}});
}

void sutil_add_larger_device(DEV_FAMILY_ENUM family, int factor) {
    // Works on a copy, so the large device keeps its own counts. That device must already be in
    // the table, as the result is dereferenced at once. Factor 3 on family 6 adds L6x3 with 48
    // small and 72 medium blocks, and AUTO means that one from then on.
    SUTIL_DEVICE::ENTRY larger = *SUTIL_DEVICE::find_entry(family, "L" + std::to_string(family));
    for (auto& [element, count] : larger.counts) count *= factor;
    SUTIL_DEVICE::add_device(family, larger.name + "x" + std::to_string(factor), larger.counts);
}

bool sutil_device_resources_can_be_used(DEV_FAMILY_ENUM family) {
    return SUTIL_DEVICE::has_devices(family);
}

void sutil_set_companion(CMP_FACADE* facade, DEV_FAMILY_ENUM family, const std::string& device) {
    // Replaces the whole record, so a companion set for another facade is lost.
    get_companion() = {facade, family, device};
}

bool sutil_ulvin_migration_enabled(CMP_FACADE* facade, DEV_FAMILY_ENUM family) {
    const COMPANION& companion = get_companion();
    return companion.facade == facade && companion.family == family && !companion.device.empty();
}

SUTIL_DEVICE* sutil_get_companion_device_for_ulvin(CMP_FACADE* facade) {
    const COMPANION& companion = get_companion();
    // With the record's own family passed in, only the facade and the device name decide. The name
    // may still be unknown to the family, which is_device_info_legal tells.
    if (!sutil_ulvin_migration_enabled(facade, companion.family)) return nullptr;
    return new SUTIL_DEVICE(companion.family, companion.device);
}
