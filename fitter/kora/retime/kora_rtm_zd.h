#pragma once

#include "fitter/kora/retime/kora_rtm_device.h"

// The cells of zandor and teska: eight inputs when extended, and adders of four without a shared mode.
class KORA_RTM_DEVICE_ZD : public KORA_RTM_DEVICE {
public:
    explicit KORA_RTM_DEVICE_ZD(DEV_FAMILY_ENUM family);

    bool AtomAbsorbInv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) const override;
    INPUT_PAIRS GetExtendedPairs() const override { return {{DB_DATAC, DB_DATAF}, {DB_DATAD, DB_DATAG}}; }
    bool HasSharedArithmetic() const override { return false; }

private:
    bool ExtendedModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) const override;
    bool ArithmeticModeMaskCheck(MASK mask, const MASK_INPUTS& inputs, bool shared,
                                 KORA_RTM_CHAIN_VALUES& chain) const override;

    bool m_arith_physical_lutmask;  // an adder's tables give propagate and generate, not the operands
};
