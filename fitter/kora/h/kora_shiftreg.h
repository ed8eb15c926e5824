#pragma once

#include "fitter/kora/h/kora_algorithm_base.h"
#include "host/common/cfg.h"

// Turns buses of long register chains into LUTRAM that addresses itself from a counter in extra columns.
// Enough registers stay in front of it and behind it to bridge the wires. It gains room; every edit is final.
class KORA_SHIFTREG : public KORA_ALGORITHM_BASE {
public:
    struct SETTINGS {
        bool m_debug = cfg_is_on("kora_shiftreg_debug", false);
        int m_minimum_tap_distance = cfg_get_int_value("kora_shift_reg_min_tap_distance", 8);
        int m_min_register_num = cfg_get_int_value("kora_shift_reg_min_register_num", 32);  // saved by a bus
        // The registers that stay: as many as timing asks for, or else as many as the next two say.
        bool m_placement_aware_extra_regs = cfg_is_on("kora_shift_reg_placement_aware_extra_regs", true);
        int m_forward_extra_regs = cfg_get_int_value("kora_shift_reg_forward_extra_regs", 2);
        int m_back_extra_regs = cfg_get_int_value("kora_shift_reg_back_extra_regs", 2);
        // Buses are made of chains that stand together, not of those of one instance.
        bool m_placement_aware_merge = cfg_is_on("kora_shift_reg_placement_aware_merge", false);
        bool m_use_racad = cfg_is_on("kora_shift_reg_use_racad", true);
        bool m_report_fmax_per_phase = cfg_is_on("report_fmax_per_phase", false);
        bool m_lock_datain_regs = false;  // by family
    };

    KORA_SHIFTREG(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain);

    int type() const override;
    int Run() override;

private:
    const bool m_enabled;
    SETTINGS m_settings;
};
