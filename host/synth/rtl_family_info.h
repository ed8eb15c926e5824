#pragma once

#include "host/common/dev.h"

// What synthesis may do in one device family. A plain record: to try another mixture of
// capabilities, copy one and change the copy.
//
// A family with synchronous memory blocks needs single-port old data or single-port new data;
// `single_port_needs_no_bypass` goes with the latter.
struct RTL_FAMILY_INFO {
    DEV_FAMILY_ENUM family;

    // Which megafunctions stand for memory: `orvsyncram` or its second form for RAMs and ROMs,
    // `lpm_rom` for ROMs of a family with neither.
    bool supports_orvsyncram;
    bool supports_second_sync_ram;
    bool infers_block_roms;
    bool infers_lpm_roms;

    // Initial contents and power-up.
    bool mif_not_supported;  // of RAMs; ROMs always have a file
    bool ram_init_supported;
    bool ram_powers_up_uninitialized;
    bool power_up_dont_care;  // shift registers
    bool force_to_zero_ok;    // outputs read 0 while nothing is read

    // Block types.
    bool has_mlab;
    bool auto_deep_ram_is_mram;  // more than 12 address bits, no block type asked for
    bool mram_mixed_port_old_data_ok;

    // A read of a word that is being written: on one port, on the ports of a true dual port.
    bool single_port_needs_no_bypass;
    bool ram_can_do_single_port_old_data;
    bool ram_can_do_single_port_new_data;
    bool delayed_new_data_read_ok;
    bool ram_can_do_tdp_mixed_ports_old_data;
    bool m_ram_can_do_new_data_with_nbe_read;
    bool m_ram_can_do_tdp_same_port_old_data;

    // Ports and their controls.
    bool tdp_mixed_width_ok;
    bool tdp_dual_clock_ok;
    bool quad_port_ok;  // separate read and write addresses
    bool read_address_ce_as_address_stall;
    bool m_can_use_read_enable;
    bool shift_reg_aclr_ok;
    char m_ram_m20k_addr_reg_default_power_up_value;  // '0' or '1'

    // Smallest memories that are worth a block, in bits.
    unsigned min_ram_bits;
    unsigned min_shift_bits;

    bool m_is_28nm_or_newer;

    bool has_sync_rams() const { return supports_orvsyncram || supports_second_sync_ram; }
    bool can_use_read_enable() const { return m_can_use_read_enable; }
    bool ram_can_do_new_data_with_nbe_read(bool) const { return m_ram_can_do_new_data_with_nbe_read; }
    bool ram_can_do_tdp_same_port_old_data() const { return m_ram_can_do_tdp_same_port_old_data; }
    char ram_m20k_addr_reg_default_power_up_value() const {
        return m_ram_m20k_addr_reg_default_power_up_value;
    }
    bool is_28nm_or_newer() const { return m_is_28nm_or_newer; }

    bool can_infer_ram(unsigned depth, unsigned width) const;
    bool can_infer_rom(unsigned depth, unsigned width) const;
    // Grows with the width: a caller may search upwards for the least legal one.
    bool can_use_orvshift_taps(bool any_size, int taps, int distance, int width) const;
};

// The family's record, valid for the process; null for a number that is no family.
RTL_FAMILY_INFO* rtl_get_family_info(DEV_FAMILY_ENUM);
