#pragma once

// What the programs hand to `cfg_set_program_values`: the texts of fit.settings and map.settings.
extern const char FIT_SETTINGS[];
extern const char MAP_SETTINGS[];
