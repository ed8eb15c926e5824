#include "fitter/kora/retime/kora_rtm_device.h"

#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/retime/kora_rtm_kv.h"
#include "fitter/kora/retime/kora_rtm_util.h"
#include "fitter/kora/retime/kora_rtm_zd.h"

namespace {

PIN_STATE GetState(const CDB_ATOM_ITERM* iterm) {
    if (!iterm->is_connected()) return UNCONNECTED;
    if (GetItermSource(iterm)) return MUTABLE;
    return iterm->is_logical_vcc() ? VCC : GND;
}

}  // namespace

MASK_INPUTS GetLUTInputs(const CDB_ATOM_NODE* lut, KORA_RTM_CHAIN_VALUES& chain, LUT_MODE& mode) {
    MASK_INPUTS inputs;
    mode = UNSET_MODE;
    for (CDB_ATOM_ITERM* iterm : lut->iterms()) {
        const PIN_STATE state = GetState(iterm);
        if (iterm->is_used_as(DB_CIN) || iterm->is_used_as(DB_SHAREIN)) {
            if (state != MUTABLE) (iterm->is_used_as(DB_CIN) ? chain.carry : chain.share) = state;
            if (state == UNCONNECTED) continue;
            mode = lut->test_bit(CDB_ATOM_BITS_SHARED_ARITH) ? SHARED_ARITHMETIC_MODE : ARITHMETIC_MODE;
            continue;
        }
        kora_require(IsDataInput(iterm), "i < inputs.size()");
        inputs[iterm->get_any_usage_as() - DB_DATAA] = {iterm, GetItermSource(iterm), state};
    }
    if (mode == UNSET_MODE) mode = lut->test_bit(CDB_ATOM_BITS_EXTENDED_LUT) ? EXTENDED_MODE : NORMAL_MODE;
    return inputs;
}

std::unique_ptr<KORA_RTM_DEVICE> KORA_RTM_DEVICE::Create(DEV_FAMILY_ENUM family) {
    if (dev_is_zandor_group(family)) return std::make_unique<KORA_RTM_DEVICE_ZD>(family);
    kora_require(family == DEV_FAMILY_KELVO || family == DEV_FAMILY_MORPA,
                 "Unsupported family in KORA_RETIME.");
    return std::make_unique<KORA_RTM_DEVICE_KV>(family);
}

bool KORA_RTM_DEVICE::MaskCheck(MASK mask, LUT_MODE mode, const MASK_INPUTS& inputs,
                                KORA_RTM_CHAIN_VALUES& chain) const {
    if (mode == NORMAL_MODE) return NormalModeMaskCheck(mask, inputs);
    if (mode == EXTENDED_MODE) return ExtendedModeMaskCheck(mask, inputs);
    kora_require(chain.carry == VCC || chain.carry == GND, "*carry == VCC || *carry == GND");
    return ArithmeticModeMaskCheck(mask, inputs, mode == SHARED_ARITHMETIC_MODE, chain);
}

bool KORA_RTM_DEVICE::NormalModeMaskCheck(MASK mask, const MASK_INPUTS& inputs) {
    return !LookUp(mask, "ABCDEF", inputs);
}

bool KORA_RTM_DEVICE::Add(bool a, bool b, KORA_RTM_CHAIN_VALUES& chain) {
    const int sum = a + b + (chain.carry == VCC);
    chain.carry = sum & 2 ? VCC : GND;
    return sum & 1;
}

bool KORA_RTM_DEVICE::IsHigh(char letter, const MASK_INPUTS& inputs) {
    const PIN_STATE state = inputs[letter - 'A'].state;
    kora_require(state != MUTABLE, "inputs[i].state != MUTABLE");
    return state == VCC;
}

// Tables are addressed by the complements of their inputs.
bool KORA_RTM_DEVICE::LookUp(MASK table, std::string_view letters, const MASK_INPUTS& inputs) {
    unsigned index = 0;
    for (unsigned k = 0; k < letters.size(); ++k) index |= unsigned(!IsHigh(letters[k], inputs)) << k;
    return table >> index & 1;
}
