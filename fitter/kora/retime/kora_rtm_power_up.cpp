#include "fitter/kora/retime/kora_rtm_power_up.h"

#include <algorithm>

#include "fitter/kora/h/kora_blegal.h"
#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

bool IsArithmetic(LUT_MODE mode) {
    return mode == ARITHMETIC_MODE || mode == SHARED_ARITHMETIC_MODE;
}

// Inverting a driver inverts all the inputs that it feeds.
bool InvertsSharedDriver(const MASK_INPUTS& inputs) {
    return std::ranges::any_of(inputs, [&](const MASK_INPUT& input) {
        return input.source && input.state == VCC &&
               std::ranges::count(inputs, input.source, &MASK_INPUT::source) > 1;
    });
}

}  // namespace

bool KORA_RTM_POWER_UP::CanBeIgnored(const KORA_RTM_PINS& pins) const {
    if (pins.HasClear()) return false;
    if (m_context.settings.ignore_initial_state) return true;
    const bool may_differ =
        m_state.forward() ? m_context.design->m_ccycle_hybrid_retiming : m_context.settings.demux_all;
    return may_differ && m_state.AllPowerUpDontCare();
}

bool KORA_RTM_POWER_UP::AdjustMaskFwd(CDB_ATOM_OTERM* out, KORA_RTM_CHAIN_VALUES& chain,
                                      bool& keep_inverted) {
    CDB_ATOM_NODE* cell = out->get_my_node();
    LUT_MODE mode;
    MASK_INPUTS inputs = GetLUTInputs(cell, chain, mode);
    for (MASK_INPUT& input : inputs) {
        if (input.state == MUTABLE) input.state = GND;
    }
    if (m_context.device->MaskCheck(cell->get_lutmask(), mode, inputs, chain)) return true;

    const KORA_RTM_ITERMS loads = GetLoads(out);
    const auto takes_inversion = [&](const CDB_ATOM_ITERM* load) {
        return CanTakeInversion(m_context, load);
    };
    keep_inverted = IsArithmetic(mode);
    if (!m_context.settings.create_inv_luts &&
        (keep_inverted || !std::ranges::all_of(loads, takes_inversion)))
        return false;

    m_editor.InvertIterms(PushInversion(loads));
    if (!keep_inverted) InvertMask(cell);
    m_editor.GobbleBuffers(m_neighbours);
    return std::ranges::all_of(m_state.m_swapped_luts, [&](CDB_ATOM_NODE* lut) {
        const int lab = m_context.GetLab(lut);
        return lab == KORA_RTM_CONTEXT::NO_LAB || KORA_BLEGAL::check_rewired_lab(lab);
    });
}

bool KORA_RTM_POWER_UP::AdjustMaskBwd(CDB_ATOM_NODE* cell, KORA_RTM_CHAIN_VALUES& chain,
                                      KORA_RTM_ITERMS* inverter_set) {
    const std::optional<MASK_INPUTS> inputs = FindInversions(cell, chain, inverter_set != nullptr);
    if (!inputs) return false;

    KORA_RTM_ITERMS inverted;
    for (const MASK_INPUT& input : *inputs) {
        if (!input.source || input.state != VCC) continue;
        inverted.push_back(input.iterm);
        if (input.needs_inverter) {
            inverter_set->push_back(input.iterm);
            continue;
        }
        KORA_RTM_ITERMS other_loads = GetLoads(input.source);
        std::erase(other_loads, input.iterm);
        PushInversion(other_loads);
        InvertMask(input.source->get_my_node());
        m_neighbours.insert(input.source->get_my_node());
    }
    if (!inverted.empty()) AbsorbInversions(cell, inverted, inverter_set);
    m_editor.GobbleBuffers(m_neighbours);
    return true;
}

// Values for the driven inputs at which the cell gives 0: those at VCC are to be inverted.
std::optional<MASK_INPUTS> KORA_RTM_POWER_UP::FindInversions(CDB_ATOM_NODE* cell,
                                                             KORA_RTM_CHAIN_VALUES& chain,
                                                             bool may_add_inverters) const {
    LUT_MODE mode;
    MASK_INPUTS inputs = GetLUTInputs(cell, chain, mode);
    std::vector<MASK_INPUT*> free_inputs;
    bool has_shared_driver = false;
    for (MASK_INPUT& input : inputs) {
        if (!input.source) continue;
        input.state = GND;
        input.needs_inverter = !CanInvertDriver(m_context, input.iterm);
        if (!input.needs_inverter) {
            has_shared_driver |= std::ranges::count(inputs, input.source, &MASK_INPUT::source) > 1;
        } else if (!may_add_inverters || (IsArithmetic(mode) && IsSharedArithInput(input.iterm))) {
            continue;
        }
        free_inputs.push_back(&input);
    }

    const KORA_RTM_CHAIN_VALUES chain_in = chain;
    std::optional<MASK_INPUTS> best;
    int fewest_inverters = INT_MAX;
    for (unsigned k = 0; k < 1u << free_inputs.size() && fewest_inverters > 0; ++k) {
        int inverters = 0;
        for (size_t i = 0; i < free_inputs.size(); ++i) {
            free_inputs[i]->state = k >> i & 1 ? VCC : GND;
            inverters += free_inputs[i]->state == VCC && free_inputs[i]->needs_inverter;
        }
        if (inverters >= fewest_inverters || (has_shared_driver && InvertsSharedDriver(inputs))) continue;
        KORA_RTM_CHAIN_VALUES chain_out = chain_in;
        if (!m_context.device->MaskCheck(cell->get_lutmask(), mode, inputs, chain_out)) continue;
        best = inputs;
        chain = chain_out;
        fewest_inverters = inverters;
    }
    return best;
}

void KORA_RTM_POWER_UP::InvertMask(CDB_ATOM_NODE* lut) {
    m_context.amu->set_lutmask(lut, ~lut->get_lutmask());
}

// Has the loads make up for an inverted signal. Answers those that can't. Others may have become other
// terminals of their cells.
KORA_RTM_ITERMS KORA_RTM_POWER_UP::PushInversion(const KORA_RTM_ITERMS& loads) {
    std::map<CDB_ATOM_NODE*, KORA_RTM_ITERMS, NODE_ID_LT> absorbing;
    KORA_RTM_ITERMS unable;
    for (CDB_ATOM_ITERM* load : loads) {
        if (CanAbsorbInversion(m_context, load)) {
            absorbing[load->get_my_node()].push_back(load);
        } else if (CanInvert(load)) {
            m_context.amu->invert_iterm(load);
        } else {
            unable.push_back(load);
        }
    }
    for (const auto& [lut, inputs] : absorbing) {
        AbsorbInversions(lut, inputs, nullptr);
        m_neighbours.insert(lut);
    }
    return unable;
}

// The input that makes the signals trade places comes last: until then terminals and mask agree.
void KORA_RTM_POWER_UP::AbsorbInversions(CDB_ATOM_NODE* lut, const KORA_RTM_ITERMS& inputs,
                                         KORA_RTM_ITERMS* marked) {
    const auto absorb = [&](const CDB_ATOM_ITERM* input, KORA_RTM_DEVICE::MASK& mask) {
        bool swap = false;
        kora_require(m_context.device->AtomAbsorbInv(input, &swap, mask), "absorbed");
        return swap;
    };
    KORA_RTM_DEVICE::MASK mask = lut->get_lutmask();
    const CDB_ATOM_ITERM* swapping = nullptr;
    for (const CDB_ATOM_ITERM* input : inputs) {
        KORA_RTM_DEVICE::MASK absorbed = mask;
        if (absorb(input, absorbed)) {
            swapping = input;
        } else {
            mask = absorbed;
        }
    }
    if (swapping) {
        absorb(swapping, mask);
        SwapExtInputs(lut, marked);
    }
    m_context.amu->set_lutmask(lut, mask);
}

// Terminals in `marked`, which may be null, are replaced by those that get their signals.
void KORA_RTM_POWER_UP::SwapExtInputs(CDB_ATOM_NODE* lut, KORA_RTM_ITERMS* marked) {
    kora_require(KORA_DESIGN::is_in_extended_mode(lut),
                 "comb->is_lcell_comb() && comb->test_bit(CDB_ATOM_BITS_EXTENDED_LUT)");
    m_state.m_swapped_luts.push_back(lut);
    for (const auto& [a, b] : m_context.device->GetExtendedPairs()) {
        m_editor.ExchangeLinks(lut, a, b);
        if (!marked) continue;
        for (CDB_ATOM_ITERM*& iterm : *marked) {
            if (iterm->is_used_as(a) || iterm->is_used_as(b))
                iterm = lut->get_input_term_by_type(iterm->is_used_as(a) ? b : a);
        }
    }
}
