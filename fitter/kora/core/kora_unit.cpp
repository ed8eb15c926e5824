#include "fitter/kora/core/kora_unit.h"

#include "fitter/kora/h/kora_require.h"

bool KORA_UNIT::s_is_enabled = false;

KORA_UNIT::KORA_UNIT() {
    kora_require(!s_is_enabled, "!s_is_enabled");
    s_is_enabled = true;
}

KORA_UNIT::~KORA_UNIT() {
    s_is_enabled = false;
}
