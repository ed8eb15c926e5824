#pragma once

#include <deque>
#include <map>
#include <string>

#include "host/common/dev.h"

class CMP_FACADE;

// The device that a compilation names, or "AUTO": only the family is chosen, and every count is
// that of the family's last and largest device.
class SUTIL_DEVICE {
public:
    explicit SUTIL_DEVICE(CMP_FACADE*);

    int get_resource_count(DEV_ELEMENT_ENUM) const;  // -1 when the device does not report it
    bool has_resource(DEV_ELEMENT_ENUM element) const { return get_resource_count(element) > 0; }

    bool is_legal_family() const;       // synthesis knows the family
    bool is_device_info_legal() const;  // the family has that device
    bool is_auto_device() const { return m_is_auto; }
    // The choice of the largest device becomes final. False when the family has none.
    bool select_last_auto_device();

    const char* get_device_user_name() const { return m_name.c_str(); }
    const char* get_family_debug_name() const { return m_family_name.c_str(); }
    DEV_BASIC_INFO* get_basic_info() { return &m_basic_info; }

    // Adds a device at the end of the family's list, the place of the largest.
    static void add_device(DEV_FAMILY_ENUM, const std::string& name,
                           const std::map<DEV_ELEMENT_ENUM, int>& counts);

    static bool has_devices(DEV_FAMILY_ENUM family) { return find_entry(family, "AUTO") != nullptr; }

private:
    friend void sutil_add_larger_device(DEV_FAMILY_ENUM, int);
    friend SUTIL_DEVICE* sutil_get_companion_device_for_ulvin(CMP_FACADE*);
    struct ENTRY;

    SUTIL_DEVICE(DEV_FAMILY_ENUM, const std::string& name);
    static std::map<DEV_FAMILY_ENUM, std::deque<ENTRY>>& get_families();  // entries keep their address
    static const ENTRY* find_entry(DEV_FAMILY_ENUM, const std::string& name);

    DEV_FAMILY_ENUM m_family;
    std::string m_family_name;
    std::string m_name;
    bool m_is_auto;
    const ENTRY* m_entry;  // null when the family has no such device; lives as long as the process
    DEV_BASIC_INFO m_basic_info;
};

// Devices for samples and tests, "S" and the family's number for a small one, "L" for a large one:
// S45, L45, S25, L25, S6, L6, and a small one each for families 34, 60 and 65. A second call adds nothing.
void sutil_add_sample_devices();
// One more device for a family with a large one, so many times as large as that.
void sutil_add_larger_device(DEV_FAMILY_ENUM family, int factor);

bool sutil_device_resources_can_be_used(DEV_FAMILY_ENUM);  // the family has devices

// A structured ASIC and the FPGA that stands in for it until it is made: a design for one must
// also fit the other, its companion. An empty device takes the companion away.
void sutil_set_companion(CMP_FACADE*, DEV_FAMILY_ENUM, const std::string& device);
bool sutil_ulvin_migration_enabled(CMP_FACADE*, DEV_FAMILY_ENUM companion);
SUTIL_DEVICE* sutil_get_companion_device_for_ulvin(CMP_FACADE*);  // the caller deletes it; null without one
