#pragma once

#include "fitter/kora/retime/kora_rtm_device.h"

// The cells of kelvo and morpa: seven inputs when extended, and adders that may hand an operand on.
class KORA_RTM_DEVICE_KV : public KORA_RTM_DEVICE {
public:
    explicit KORA_RTM_DEVICE_KV(DEV_FAMILY_ENUM family);

    bool AtomAbsorbInv(const CDB_ATOM_ITERM* iterm, bool* swap, MASK& mask) const override;
    INPUT_PAIRS GetExtendedPairs() const override { return {{DB_DATAC, DB_DATAG}}; }
    bool HasSharedArithmetic() const override { return true; }

private:
    bool ExtendedModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) const override;
    bool ArithmeticModeMaskCheck(MASK mask, const MASK_INPUTS& inputs, bool shared,
                                 KORA_RTM_CHAIN_VALUES& chain) const override;
};
