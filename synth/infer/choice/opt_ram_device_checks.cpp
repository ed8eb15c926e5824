#include "synth/infer/choice/opt_ram_device_checks.h"

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/synth/rtl_family_info.h"
#include "host/synth/sutil_device.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"

namespace {

bool has_synchronous_rams(const SUTIL_DEVICE* device, const RTL_FAMILY_INFO* family_info) {
    return device->is_legal_family() && family_info->has_sync_rams();
}

bool is_usable_family(CMP_FACADE* facade, const SUTIL_DEVICE* device, const RTL_FAMILY_INFO* family_info) {
    return sutil_device_resources_can_be_used(facade->get_family()) &&
           has_synchronous_rams(device, family_info);
}

bool has_ram(const SUTIL_DEVICE* device) {
    return device->has_resource(DEV_SMALL_RAM_BLOCK) || device->has_resource(DEV_MEDIUM_RAM_BLOCK) ||
           device->has_resource(DEV_LARGE_RAM_BLOCK) || device->has_resource(DEV_LUTRAM_CELL);
}

bool is_named_and_legal(const SUTIL_DEVICE* device) {
    return device->is_device_info_legal() && !device->is_auto_device();
}

bool is_off(CMP_FACADE* facade, ACF_VARIABLE_TYPE_ENUM option) {
    const HDB_SECTION* default_section = facade->get_sections()->find_section(ACF_DEFAULT_SECTION, "");
    INFER_ASSERT(default_section);
    return !infer_get_bool_option(default_section, option).value_or(false);
}

}  // namespace

bool opt_ram_device_is_legal_and_has_ram(CMP_FACADE* facade, SUTIL_DEVICE* device,
                                         RTL_FAMILY_INFO* family_info) {
    if (!is_usable_family(facade, device, family_info) || !device->is_device_info_legal() || !has_ram(device))
        return false;
    infer_msg_debug("User selected family %s has RAMs", device->get_family_debug_name());
    return true;
}

bool opt_ram_is_device_legal(SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info) {
    if (!has_synchronous_rams(device, family_info)) return false;
    infer_msg_debug(MSG_D_LEVEL_3, "User selected family %s", device->get_family_debug_name());
    if (!has_ram(device)) return false;
    infer_msg_debug(MSG_D_LEVEL_3, "family has RAMs");
    return is_named_and_legal(device);
}

bool opt_ram_check_and_set_device(CMP_FACADE* facade, SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info) {
    if (!is_usable_family(facade, device, family_info)) return false;
    if (device->is_auto_device()) {
        if (device->select_last_auto_device()) {
            infer_msg_debug("Device was AUTO; changing to %s", device->get_device_user_name());
        } else {
            infer_msg_debug("Failed to change device from AUTO");
        }
    }
    if (!is_named_and_legal(device) || !has_ram(device)) return false;
    infer_msg_debug("family has RAMs");
    return true;
}

bool opt_ram_legal_device_with_ram(CMP_FACADE* facade, SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info,
                                   bool& choose) {
    if (cfg_is_on("opt_ram_get_largest_device_when_auto", true) &&
        opt_ram_device_is_legal_and_has_ram(facade, device, family_info) &&
        opt_ram_check_and_set_device(facade, device, family_info)) {
        return true;
    }
    if (choose) {
        infer_msg_debug(
            "Will not choose candidates; family or device info may be illegal, or family may not have RAM");
    }
    choose = false;
    return false;
}

bool opt_ram_is_resource_aware_acf_var_off(CMP_FACADE* facade) {
    return is_off(facade, ACF_RESOURCE_AWARE_RAM);
}

bool infer_timing_driven_synthesis_off(CMP_FACADE* facade) {
    return is_off(facade, ACF_TIMING_DRIVEN_SYNTHESIS);
}
