#pragma once

class CDB_ATOM_ITERM;
class CDB_ATOM_OTERM;
class KORA_LABMGR_INTERFACE;

// A LUT's data inputs.
enum FDI_CELL_DELAY_TYPE { FDI_LUT_A, FDI_LUT_B, FDI_LUT_C, FDI_LUT_D, FDI_LUT_E, FDI_LUT_F };
enum FDI_CELL_DELAY_SUBTYPE { FDI_INPUT_TO_COMB_OUT = 1 };

// The placer as the engine sees it. Delays are in seconds, all from the timing engine's one delay
// model; what callers cut down to whole picoseconds is a quarter of one larger. The order of the
// first three operations is fixed.
class FMAIN_VPR_FACADE {
public:
    virtual KORA_LABMGR_INTERFACE* get_lab_mgr() = 0;

    // Where a terminal of a pin, RAM or DSP block meets the core; false for all other atoms.
    virtual bool get_periphery_iterm_location(CDB_ATOM_ITERM* iterm, float* x, float* y) = 0;
    virtual bool get_periphery_oterm_location(CDB_ATOM_OTERM* oterm, float* x, float* y) = 0;

    virtual int get_pass_number() = 0;  // 1 in the placer's first pass
    virtual void set_pass_number(int pass) = 0;

    virtual float get_intra_lab_delay() = 0;
    // Four minima, then four maxima, each rise to rise, rise to fall, fall to rise, fall to fall.
    virtual void get_cell_delays(FDI_CELL_DELAY_TYPE type, FDI_CELL_DELAY_SUBTYPE subtype,
                                 float delays[8]) = 0;
    virtual float get_max_comb_delay(int lut_input) = 0;

protected:
    ~FMAIN_VPR_FACADE() = default;
};
