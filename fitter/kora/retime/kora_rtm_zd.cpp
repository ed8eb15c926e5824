#include "fitter/kora/retime/kora_rtm_zd.h"

#include "fitter/kora/h/kora_require.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/common/cfg.h"

KORA_RTM_DEVICE_ZD::KORA_RTM_DEVICE_ZD(DEV_FAMILY_ENUM family)
    : KORA_RTM_DEVICE(family), m_arith_physical_lutmask(cfg_is_on("zandor_arith_physical_lutmask", true)) {
    kora_require(dev_is_zandor_group(family),
                 "family() == DEV_FAMILY_ZANDOR || family() == DEV_FAMILY_TESKA");
}

bool KORA_RTM_DEVICE_ZD::AtomAbsorbInv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) const {
    return cdb_atom_absorb_iterm_inv_zd(iterm, swap, mask);
}

bool KORA_RTM_DEVICE_ZD::ExtendedModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) const {
    const bool low_half = LookUp(mask, "ABCDE", inputs);
    const bool high_half = LookUp(mask >> MASK_HALF, "ABFGE", inputs);
    return !(IsHigh('H', inputs) ? low_half : high_half);
}

bool KORA_RTM_DEVICE_ZD::ArithmeticModeMaskCheck(MASK mask, const MASK_INPUTS& inputs, bool shared,
                                                 KORA_RTM_CHAIN_VALUES& chain) const {
    kora_require(!shared, "!shared");
    const bool lo = LookUp(mask, "ABCD", inputs);
    const bool hi = LookUp(mask >> MASK_QUARTER, "ABCD", inputs);
    if (!m_arith_physical_lutmask) return !Add(lo, hi, chain);
    const bool carry_in = chain.carry == VCC;
    chain.carry = (lo ? carry_in : hi) ? VCC : GND;
    return carry_in == lo;
}
