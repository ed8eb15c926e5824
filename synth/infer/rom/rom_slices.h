#pragma once

#include "synth/infer/rom/opt_rom_potential_candidate.h"

// Makes slices of single gates, and finds the registers before and behind them. Unsuitable registers only
// leave a slice without any: what a ROM takes in is decided later.

// The gate is never written and has a file of contents.
bool rom_is_never_written(const CDB_SGATE_SYNCHRONOUS_RAM* ram);
// Turns the gate's own read-address register, if it has one, into registers in front of it. Answers their outputs.
std::vector<CDB_SGATE_OTERM*> rom_extract_address_registers(CDB_SGATE_SYNCHRONOUS_RAM* ram);

// A register that a ROM could take in. The first of a group gives the signals, the others must have the same.
bool can_be_rom_dff(CDB_SGATE_NODE* node, RAM_SECONDARY_SIGNALS* signals, bool first);

// Both append to `slices`, and may edit the netlist without changing its function: an inversion behind the
// multiplexer goes into its constants, the RAM gate's address register comes out.
void find_rom_slice(CDB_SGATE_OPERATOR* mux, OPT_ROM_SLICES& slices);
void get_rom_data_from_ram_sgate(CDB_SGATE_SYNCHRONOUS_RAM* ram, bool skip_family_check,
                                 OPT_ROM_SLICES& slices);
