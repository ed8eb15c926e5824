#pragma once

#include "host/gates/cdb_sgate_ram.h"
#include "synth/infer/infer_context.h"

// Gives the loads of a RAM gate that is never written to one multiplexer for each data bit, whose constants are
// the gate's contents. When its file can't be read, the user gets an error and all bits are 1.
void convert_rom_to_muxes(CDB_SGATE_SYNCHRONOUS_RAM* ram, const INFER_CONTEXT& context);
