#pragma once

#include "synth/infer/rom/opt_rom_potential_candidate.h"

// Which slices make a ROM, and which of its registers go into the memory block.

// The bits of a RAM gate make one ROM. A multiplexer joins one that is at least as wide, has the same
// registers, and has all of its selects, in any order. RAM gates come first, then the deepest ROMs.
std::vector<OPT_ROM_SLICES> rom_form_groups(OPT_ROM_SLICES slices);

// Where each input of `set` is in `subset`, or -1. An input of `subset` is used once only, so a signal may
// repeat in both.
std::vector<int> rom_map_address(const std::vector<CDB_SGATE_ITERM*>& set,
                                 const std::vector<CDB_SGATE_ITERM*>& subset);

// Both settle the signals of the main slice and the address inputs of all; false when the ROM is not legal.
// An `orvsyncram` always registers its address: the output register moves there, if it has no clear.
bool can_orvsyncram_be_used(OPT_ROM_SLICES& rom);
// An `lpm_rom` takes in registers on either side, if they have neither enable nor clear.
bool can_lpm_rom_be_used(OPT_ROM_SLICES& rom);
