#pragma once

class OPT_RAM_CANDIDATE;

// Puts a megafunction instance in the place of a recognised RAM, with whatever logic it needs around it to
// do the same. The old gates lose their loads and are left for the host's sweep; the candidate is used up.
void opt_ram_build_instance(OPT_RAM_CANDIDATE& ram);
