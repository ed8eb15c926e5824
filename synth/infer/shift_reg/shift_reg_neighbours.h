#pragma once

#include "host/gates/cdb_sgate.h"
#include "synth/infer/shift_reg/shift_reg_settings.h"

// Some gates want registers of their own next to them: pins, arithmetic, clock inputs and, where registers are
// left out, RAMs and all logic. Tells whether a register is far enough from those to go into a memory block.
// How far is settled by the first question of the process.
class SHIFT_REG_NEIGHBOURS {
public:
    explicit SHIFT_REG_NEIGHBOURS(const SHIFT_REG_SETTINGS& settings) : m_settings(settings) {}

    // `level` counts the registers looked at so far, this one included.
    bool check_dff_input_source(const CDB_SGATE_NODE* dff, int level = 1) const;
    bool check_dests(const CDB_SGATE_NODE* dff, int level = 1) const;

private:
    int get_preserved_depth(int extra_registers) const;
    bool check_source_gate(CDB_SGATE_NODE* source, int level, int depth) const;
    bool check_load(const CDB_SGATE_ITERM* load, int level, int depth) const;

    const SHIFT_REG_SETTINGS& m_settings;
};

// A load of the output is arithmetic or, with `also_cells`, a multiplier or RAM cell.
bool shift_reg_has_bad_destination(const CDB_SGATE_OTERM* q, bool also_cells);

// A register of another clock takes the output in, and would take in the glitches of a memory block.
bool shift_reg_is_heard_by_another_clock(const CDB_SGATE_NODE* dff);

// The user wants the register at a pin, to test what comes in or goes out.
bool check_dff_input_assignment(const CDB_SGATE_NODE* dff);
bool check_dff_output_assignment(const CDB_SGATE_NODE* dff);
