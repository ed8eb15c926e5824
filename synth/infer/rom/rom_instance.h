#pragma once

#include <optional>
#include <string>

#include "synth/infer/infer_megafunction.h"
#include "synth/infer/rom/opt_rom_potential_candidate.h"

// The steps from a legal ROM to its instance that `orvsyncram` and `lpm_rom` share.

// The registers that the block is to take in are still there: another memory may have taken them since.
bool rom_has_address_registers_in_netlist(const OPT_ROM_SLICES& rom);
bool rom_has_output_registers_in_netlist(const OPT_ROM_SLICES& rom);

// The name of the file with the ROM's contents: that of its RAM gate, or a new one, relative to the project,
// whose number `file_count` gives up. None, after an error to the user, when the file can't be written.
std::optional<std::string> create_mif_file(const OPT_ROM_SLICES& rom, const INFER_CONTEXT& context,
                                           int& file_count);

// The last step: the port takes the place of the slices' outputs, or of their registers', and the user is told.
void rom_finish_instance(const OPT_ROM_SLICES& rom, const INFER_CONTEXT& context,
                         INFER_MEGAFUNCTION& instance, const char* port, MSG_I* info);

// Replaces the ROM by an `lpm_rom`, unless its file can't be written.
void create_lpm_rom(OPT_ROM_SLICES& rom, const INFER_CONTEXT& context, int& mif_file_count);
