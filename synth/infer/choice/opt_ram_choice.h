#pragma once

#include "synth/infer/opt_ram_block_candidate.h"

class HDB_INSTANCE_NAME;

// Decides which candidates become memories, and in which class of block, so that they fit the device's
// blocks and those that are turned away fit its registers. Shift registers that are too slow come first.
//
// Afterwards each candidate is marked, or unmarked with a reason; pieces of broken shift registers have
// joined the vector. Without a device that has memory blocks, all stay marked. Nothing is converted.
void opt_decide_candidates_to_infer_resource_aware(OPT_CANDIDATES& cands, CDB_SGATE_NETLIST* netlist,
                                                   RTL_FAMILY_INFO* family_info, CMP_FACADE* facade,
                                                   std::list<CDB_SGATE_HIERARCHY*>*, bool, HDB_INSTANCE_NAME*,
                                                   CDB_SGATE_HIERARCHY* hierarchy);
