/*
 * Builds one capability record for each listed family by copying one of two base records and then
 * changing the few fields that differ. The records are made together on the first lookup and live
 * in one static table. Callers get a pointer into that table, so a change made through it is seen
 * by everyone who asks for the family later.
 */
#include "host/synth/rtl_family_info.h"

#include <cstdint>
#include <map>

namespace {

// Base for families that the switch in make_family doesn't name as old. A field left out of such
// an initializer would silently become false or 0, so a new capability needs a line in both bases.
RTL_FAMILY_INFO make_modern_family() {
    return {
        .family = DEV_FAMILY_TESKA,
        .supports_orvsyncram = false,
        .supports_second_sync_ram = true,
        .infers_block_roms = true,
        .infers_lpm_roms = false,
        .mif_not_supported = false,
        .ram_init_supported = true,
        .ram_powers_up_uninitialized = false,
        .power_up_dont_care = false,
        .force_to_zero_ok = true,
        .has_mlab = true,
        .auto_deep_ram_is_mram = false,
        .mram_mixed_port_old_data_ok = true,
        .single_port_needs_no_bypass = true,
        .ram_can_do_single_port_old_data = false,
        .ram_can_do_single_port_new_data = true,
        .delayed_new_data_read_ok = true,
        .ram_can_do_tdp_mixed_ports_old_data = true,
        .m_ram_can_do_new_data_with_nbe_read = true,
        .m_ram_can_do_tdp_same_port_old_data = false,
        .tdp_mixed_width_ok = true,
        .tdp_dual_clock_ok = false,
        .quad_port_ok = true,
        .read_address_ce_as_address_stall = true,
        .m_can_use_read_enable = true,
        .shift_reg_aclr_ok = true,
        .m_ram_m20k_addr_reg_default_power_up_value = '0',
        .min_ram_bits = 64,
        .min_shift_bits = 64,
        .m_is_28nm_or_newer = true,
    };
}

RTL_FAMILY_INFO make_old_family() {
    return {
        .family = DEV_FAMILY_6,
        .supports_orvsyncram = true,
        .supports_second_sync_ram = false,
        .infers_block_roms = true,
        .infers_lpm_roms = false,
        .mif_not_supported = false,
        .ram_init_supported = false,
        .ram_powers_up_uninitialized = false,
        .power_up_dont_care = false,
        .force_to_zero_ok = false,
        .has_mlab = false,
        .auto_deep_ram_is_mram = true,
        .mram_mixed_port_old_data_ok = false,
        .single_port_needs_no_bypass = false,
        .ram_can_do_single_port_old_data = true,
        .ram_can_do_single_port_new_data = false,
        .delayed_new_data_read_ok = false,
        .ram_can_do_tdp_mixed_ports_old_data = true,
        .m_ram_can_do_new_data_with_nbe_read = false,
        .m_ram_can_do_tdp_same_port_old_data = true,
        .tdp_mixed_width_ok = false,
        .tdp_dual_clock_ok = true,
        .quad_port_ok = false,
        .read_address_ce_as_address_stall = false,
        .m_can_use_read_enable = false,
        .shift_reg_aclr_ok = false,
        .m_ram_m20k_addr_reg_default_power_up_value = '1',
        .min_ram_bits = 128,
        .min_shift_bits = 64,
        .m_is_28nm_or_newer = false,
    };
}

// A family is like one of the two above but for what is told here.
RTL_FAMILY_INFO make_family(DEV_FAMILY_ENUM family) {
    RTL_FAMILY_INFO info;
    // Chooses the base. A family that isn't named here gets the modern one.
    switch (family) {
        case DEV_FAMILY_6:
        case DEV_FAMILY_17:
        case DEV_FAMILY_ULVIN_34:
        case DEV_FAMILY_61:
        case DEV_FAMILY_65:
            info = make_old_family();
            break;
        default:
            info = make_modern_family();
    }
    // The base carries the family it was written for, so this must follow the copy.
    info.family = family;
    // Changes come after the base is chosen, as the assignment above would overwrite them.
    switch (family) {
        // Both start from the old base, where this is true.
        case DEV_FAMILY_17:
        case DEV_FAMILY_61:
            info.auto_deep_ram_is_mram = false;
            break;
        case DEV_FAMILY_14:
        case DEV_FAMILY_18:
        case DEV_FAMILY_52:
        case DEV_FAMILY_58:
            info.has_mlab = false;
            break;
        // The first of these has the old base and the other two the modern one; only these two
        // fields are set alike.
        case DEV_FAMILY_ULVIN_34:
        case DEV_FAMILY_ULVIN_35:
        case DEV_FAMILY_ULVIN_36:
            info.mif_not_supported = info.ram_powers_up_uninitialized = true;
            break;
        case DEV_FAMILY_ZANDOR:
            info.shift_reg_aclr_ok = info.m_is_28nm_or_newer = false;
            info.ram_powers_up_uninitialized = info.power_up_dont_care = true;
            break;
        default:
            break;
    }
    return info;
}

std::map<DEV_FAMILY_ENUM, RTL_FAMILY_INFO> make_families() {
    std::map<DEV_FAMILY_ENUM, RTL_FAMILY_INFO> families;
    // Only families in this list can be looked up. One that is missing gives null, although
    // make_family would build a record for it.
    for (DEV_FAMILY_ENUM family :
         {DEV_FAMILY_6,        DEV_FAMILY_7,        DEV_FAMILY_8,     DEV_FAMILY_9,      DEV_FAMILY_14,
          DEV_FAMILY_KELVO,    DEV_FAMILY_17,       DEV_FAMILY_18,    DEV_FAMILY_ZANDOR, DEV_FAMILY_ULVIN_34,
          DEV_FAMILY_ULVIN_35, DEV_FAMILY_ULVIN_36, DEV_FAMILY_TESKA, DEV_FAMILY_MORPA,  DEV_FAMILY_50,
          DEV_FAMILY_52,       DEV_FAMILY_56,       DEV_FAMILY_58,    DEV_FAMILY_59,     DEV_FAMILY_60,
          DEV_FAMILY_61,       DEV_FAMILY_65}) {
        families.emplace(family, make_family(family));
    }
    return families;
}

}  // namespace

bool RTL_FAMILY_INFO::can_infer_ram(unsigned depth, unsigned width) const {
    // The product is taken in 64 bits: 65536 words of 65536 bits would wrap to 0 in 32. The limit
    // itself is enough, so 16 words of 4 bits pass with a minimum of 64 but not with 128.
    return uint64_t{depth} * width >= min_ram_bits;
}

bool RTL_FAMILY_INFO::can_infer_rom(unsigned depth, unsigned width) const {
    return can_infer_ram(depth, width);
}

bool RTL_FAMILY_INFO::can_use_orvshift_taps(bool any_size, int taps, int distance, int width) const {
    // These limits hold even when any size is allowed.
    if (distance < 3 || taps < 1 || width < 1) return false;
    // With a minimum of 64, 2 taps at distance 4 need a width of 8: 2 * 4 * 8 = 64, while a width
    // of 7 gives 56.
    return any_size || int64_t{taps} * distance * width >= min_shift_bits;
}

RTL_FAMILY_INFO* rtl_get_family_info(DEV_FAMILY_ENUM family) {
    // Filled once, on the first call. Nothing is added later and map entries don't move, so the
    // pointers handed out stay valid.
    static std::map<DEV_FAMILY_ENUM, RTL_FAMILY_INFO> families = make_families();
    const auto found = families.find(family);
    return found == families.end() ? nullptr : &found->second;
}
