#pragma once

#include "host/fitter/fitter_host.h"

// How `fit` runs the engine: the stages in their order.
struct FIT_STAGE {
    KORA_STRATEGY_TYPE number;
    const char* name;
};
inline constexpr FIT_STAGE FIT_STAGES[] = {{KORA_PRE_APL_BLE, "before placement"},
                                           {KORA_POST_APL_BLE, "after placement"},
                                           {KORA_POST_QUENCH, "in the LABs"}};
