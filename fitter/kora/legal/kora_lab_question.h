#pragma once

#include <algorithm>

#include "fitter/kora/h/kora_packer.h"
#include "host/fitter/lblk_lab.h"

// A question to the LAB checker in which the atoms stand at their slots.
inline LBLK_TX_ON_ATOMS kora_make_lab_question(const KORA_SLOTS& slots) {
    LBLK_TX_ON_ATOMS tx;
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        if (slots[slot]) tx.place(int(slot), slots[slot]);
    }
    return tx;
}

inline bool kora_has_too_many_lab_lines(const LBLK_LAB& lab) {
    return std::ranges::count(lab.get_illegality_reasons(), LBLK_TOO_MANY_LAB_LINES) != 0;
}
