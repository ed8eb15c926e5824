#pragma once

#include "host/synth/fv_hints.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

class OPT_RAM_CONTENTS;

// Which way pass-through logic hands the data over.
enum class OPT_RAM_BYPASS {
    UNREGISTERED,  // shows a write that is about to take place
    REGISTERED,    // shows the write that took place at the clock edge of the last read
};

struct OPT_RAM_BYPASS_REGISTER {
    CDB_SGATE_NODE* reg;
    SYNTH::SUTIL::RAM_BYPASS_FF_HINT::BYPASS_FF_TYPE type;
};

// Pass-through logic from one port that writes to one that reads: a multiplexer behind each output shows
// the data being written, in place of what the memory gives, when the write hits that bit. Each new
// multiplexer stands nearer to the memory than those built before, so these have the last word.
//
// Unless the RAM is true dual port, both ports are A. Appends the registers that it makes.
void create_bypass_logic(const OPT_RAM_CANDIDATE& ram, const OPT_RAM_CONTENTS& contents, OPT_RAM_BYPASS kind,
                         CDB_RAM_PORT_ENUM writer, CDB_RAM_PORT_ENUM reader,
                         std::vector<OPT_RAM_BYPASS_REGISTER>& registers);
