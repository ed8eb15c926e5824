#pragma once

class CMP_FACADE;
class SUTIL_DEVICE;
struct RTL_FAMILY_INFO;

// Whether the device and the user's options allow memories to be fitted into blocks.

// The family has memory blocks, and so has the device, which may still be AUTO.
bool opt_ram_device_is_legal_and_has_ram(CMP_FACADE* facade, SUTIL_DEVICE* device,
                                         RTL_FAMILY_INFO* family_info);
// The same for a device that is named.
bool opt_ram_is_device_legal(SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info);
// The same, after an AUTO device has become its family's largest.
bool opt_ram_check_and_set_device(CMP_FACADE* facade, SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info);
// What the choice of blocks asks. A refusal clears `choose`.
bool opt_ram_legal_device_with_ram(CMP_FACADE* facade, SUTIL_DEVICE* device, RTL_FAMILY_INFO* family_info,
                                   bool& choose);

// An option that nobody set is off.
bool opt_ram_is_resource_aware_acf_var_off(CMP_FACADE* facade);
bool infer_timing_driven_synthesis_off(CMP_FACADE* facade);
