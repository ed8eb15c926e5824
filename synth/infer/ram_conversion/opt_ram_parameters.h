#pragma once

class INFER_MEGAFUNCTION;
class OPT_RAM_CANDIDATE;

// Writes every parameter of the RAM's `orvsyncram` or `orvdpram`. Emulated clears must be gone by now.
void opt_ram_set_parameters(const OPT_RAM_CANDIDATE& ram, INFER_MEGAFUNCTION& instance);
