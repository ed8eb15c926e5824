#include "fitter/kora/retime/kora_rtm_kv.h"

#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_lutmask.h"

KORA_RTM_DEVICE_KV::KORA_RTM_DEVICE_KV(DEV_FAMILY_ENUM family) : KORA_RTM_DEVICE(family) {
    kora_require(family == DEV_FAMILY_KELVO || family == DEV_FAMILY_MORPA,
                 "family() == DEV_FAMILY_KELVO || family() == DEV_FAMILY_MORPA");
}

bool KORA_RTM_DEVICE_KV::AtomAbsorbInv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) const {
    return cdb_atom_absorb_iterm_inv(iterm, swap, mask);
}

// E and F choose a quarter of the mask; where E is 0, G stands at C's place.
bool KORA_RTM_DEVICE_KV::ExtendedModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) const {
    const bool with_c = LookUp(mask, "ABCDEF", inputs);
    const bool with_g = LookUp(mask, "ABGDEF", inputs);
    return !(IsHigh('E', inputs) ? with_c : with_g);
}

bool KORA_RTM_DEVICE_KV::ArithmeticModeMaskCheck(MASK mask, const MASK_INPUTS& inputs, bool shared,
                                                 KORA_RTM_CHAIN_VALUES& chain) const {
    kora_require(!shared || chain.share == VCC || chain.share == GND,
                 "!shared || *share == VCC || *share == GND");
    const MASK second_table = mask >> MASK_HALF;
    const bool first = LookUp(mask, "ABCD", inputs);
    const bool second = shared ? chain.share == VCC : !LookUp(second_table, "ABCF", inputs);
    chain.share = LookUp(second_table, "ABCD", inputs) ? VCC : GND;
    return !Add(first, second, chain);
}
