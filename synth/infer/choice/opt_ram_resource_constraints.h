#pragma once

#include <memory>

#include "host/common/acf.h"
#include "host/synth/sutil_device.h"

class CDB_SGATE_HIERARCHY;
class HDB_INSTANCE_NAME;
struct RTL_FAMILY_INFO;

// How many memory blocks and registers inference may use: what the device has, within the user's limits
// and within the companion device that the design must also fit. A count is -1 when the device does
// not report it.
class OPT_RAM_RESOURCE_CONSTRAINTS {
public:
    static constexpr int UNLIMITED_NUMBER = 1000000;  // registers and MLABs of a structured ASIC

    // All four outlive it. Without a hierarchy there are no limits of the user.
    OPT_RAM_RESOURCE_CONSTRAINTS(SUTIL_DEVICE* device, const RTL_FAMILY_INFO* family_info, CMP_FACADE* facade,
                                 CDB_SGATE_HIERARCHY* hierarchy);

    int get_device_small_rams() const;
    int get_device_medium_rams() const;
    int get_device_mega_rams() const;
    int get_device_mlabs_stable() const;
    int get_device_regs() const;

    int get_user_restrictions_if_any(ACF_VARIABLE_TYPE_ENUM option) const;  // -1 when not set
    void dump_constraints() const;

    static bool is_ulvin_family(DEV_FAMILY_ENUM family);

private:
    void set_companion_device_if_any();
    HDB_INSTANCE_NAME* find_partition_name() const;
    int get_device_rams(DEV_ELEMENT_ENUM element, ACF_VARIABLE_TYPE_ENUM limit) const;
    int nlabs_to_ndffs(int n_labs) const;
    int nlabs_to_nmlabs(int n_labs) const;

    SUTIL_DEVICE* m_device;
    std::unique_ptr<SUTIL_DEVICE> m_companion_device;  // null for most designs
    CMP_FACADE* m_facade;
    CDB_SGATE_HIERARCHY* m_hierarchy;
    DEV_FAMILY_ENUM m_family;
    DEV_FAMILY_ENUM m_companion_family;
};
