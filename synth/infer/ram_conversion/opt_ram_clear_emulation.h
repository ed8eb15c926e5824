#pragma once

class OPT_RAM_CANDIDATE;
class OPT_RAM_CONTENTS;

// Logic behind a RAM's outputs that shows what cleared read registers would, for a block that can't clear
// them. Each takes the clear out of the candidate, so that the instance gets none. Not for a true dual port.

// A cleared address means word 0: shadow registers follow that word and are shown until the address loads.
void emulate_read_address_clear(OPT_RAM_CANDIDATE& ram, const OPT_RAM_CONTENTS& contents);
// The outputs are 0 from the clear until the registers load.
void emulate_data_out_clear(OPT_RAM_CANDIDATE& ram);
