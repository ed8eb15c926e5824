/*
 * Gives the placer one object through which it reaches the LAB database, periphery positions and
 * delays. The pass number is the only state of its own; the rest is looked up through the
 * pointers.
 */
#pragma once

#include "host/fitter/vpr_facade.h"

class DYGR_PLACE_INFO;
class PTI_DEM;

// The host's placer facade.
class FITTER_VPR_FACADE final : public FMAIN_VPR_FACADE {
public:
    // The pointers aren't owned and must stay valid as long as the facade is used.
    FITTER_VPR_FACADE(KORA_LABMGR_INTERFACE* lab_mgr, const PTI_DEM* delays,
                      const DYGR_PLACE_INFO* place_info)
        : m_lab_mgr(lab_mgr), m_delays(delays), m_place_info(place_info) {}

    KORA_LABMGR_INTERFACE* get_lab_mgr() override { return m_lab_mgr; }
    bool get_periphery_iterm_location(CDB_ATOM_ITERM* iterm, float* x, float* y) override;
    bool get_periphery_oterm_location(CDB_ATOM_OTERM* oterm, float* x, float* y) override;
    int get_pass_number() override { return m_pass_number; }
    // Merely stored for get_pass_number; no delay or position here depends on it.
    void set_pass_number(int pass) override { m_pass_number = pass; }
    float get_intra_lab_delay() override;
    void get_cell_delays(FDI_CELL_DELAY_TYPE type, FDI_CELL_DELAY_SUBTYPE subtype, float delays[8]) override;
    float get_max_comb_delay(int lut_input) override;

private:
    KORA_LABMGR_INTERFACE* m_lab_mgr;
    const PTI_DEM* m_delays;
    const DYGR_PLACE_INFO* m_place_info;
    int m_pass_number = 1;
};
