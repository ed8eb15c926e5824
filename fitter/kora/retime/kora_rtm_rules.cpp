#include "fitter/kora/retime/kora_rtm_rules.h"

#include <algorithm>

namespace {

CDB_ATOM_NODE* GetPreviousCell(const CDB_ATOM_NODE* cell) {
    const CDB_ATOM_OTERM* source = GetItermSource(cell->get_input_term_by_type(DB_CIN));
    return source && source->is_used_as(DB_COUT) ? source->get_my_node() : nullptr;
}

CDB_ATOM_NODE* GetNextCell(const CDB_ATOM_NODE* cell) {
    const CDB_ATOM_OTERM* carry_out = cell->get_output_term_by_type(DB_COUT);
    const CDB_ATOM_ITERM* load = carry_out ? carry_out->get_first_fanout(CDB_TRAVERSE::LOCAL) : nullptr;
    return load && load->is_used_as(DB_CIN) ? load->get_my_node() : nullptr;
}

// The output feeds nothing, or only this input of the next cell, which may be null.
bool StaysInChain(const CDB_ATOM_OTERM* oterm, const CDB_ATOM_NODE* next, DB_INPUT_PORT_TYPE port) {
    if (!HasLoads(oterm)) return true;
    return std::ranges::all_of(oterm->fanout(CDB_TRAVERSE::LOCAL), [&](const CDB_ATOM_ITERM* load) {
        return load->get_my_node() == next && load->is_used_as(port);
    });
}

// The input is tied, or comes from this output of the previous cell, which may be null.
bool ComesFromChain(const CDB_ATOM_ITERM* iterm, const CDB_ATOM_NODE* previous, DB_OUTPUT_PORT_TYPE port) {
    if (!iterm || !iterm->is_connected()) return false;
    const CDB_ATOM_OTERM* source = GetItermSource(iterm);
    return !source || (source->get_my_node() == previous && source->is_used_as(port));
}

bool IsShared(const CDB_ATOM_NODE* cell) {
    return cell && cell->test_bit(CDB_ATOM_BITS_SHARED_ARITH);
}

// A move shifts the whole chain by a cycle, so no signal may enter or leave but by data inputs and sums.
bool IsClosedLink(const CDB_ATOM_NODE* previous, const CDB_ATOM_NODE* cell, const CDB_ATOM_NODE* next) {
    const CDB_ATOM_ITERM* share_in = cell->get_input_term_by_type(DB_SHAREIN);
    if (IsShared(cell) && !ComesFromChain(share_in, IsShared(previous) ? previous : nullptr, DB_SHAREOUT))
        return false;
    return ComesFromChain(cell->get_input_term_by_type(DB_CIN), previous, DB_COUT) &&
           StaysInChain(cell->get_output_term_by_type(DB_COUT), next, DB_CIN) &&
           StaysInChain(cell->get_output_term_by_type(DB_SHAREOUT), next, DB_SHAREIN) &&
           !HasLoads(GetCombOut(cell));
}

}  // namespace

bool IsRetimableComb(const KORA_RTM_CONTEXT& context, CDB_ATOM_NODE* atom, unsigned flags) {
    if (!atom->is_lcell_comb()) return false;
    if (!(flags & ALLOW_EXT) && KORA_DESIGN::is_in_extended_mode(atom)) return false;
    if (!(flags & ALLOW_ARITH) && KORA_DESIGN::is_in_arithmetic_mode(atom)) return false;
    if ((flags & REJECT_INVERTER) && !context.settings.ignore_initial_state && KORA_DESIGN::is_inverter(atom))
        return false;
    return !IsDontTouch(atom);
}

bool WouldComeBack(const CDB_ATOM_NODE* cell, const KORA_RTM_PINS& pins) {
    return pins.HasClear() && KORA_DESIGN::is_inverter(cell);
}

bool CheckLutInputs(const KORA_RTM_CONTEXT& context, CDB_ATOM_NODE* lut) {
    if (!context.settings.check_lut_inputs || context.stage != KORA_PRE_APL_BLE) return true;
    return std::ranges::none_of(lut->iterms(), [&](CDB_ATOM_ITERM* iterm) {
        return iterm->get_source(CDB_TRAVERSE::FLAT) && context.GetMargin(iterm) == INT_MAX;
    });
}

bool IsSharedArithInput(const CDB_ATOM_ITERM* iterm) {
    const CDB_ATOM_OTERM* source = GetItermSource(iterm);
    return source &&
           std::ranges::any_of(source->fanout(CDB_TRAVERSE::LOCAL), [&](const CDB_ATOM_ITERM* load) {
               return load->get_my_node() != iterm->get_my_node() && load->get_my_node()->is_lcell_comb();
           });
}

KORA_RTM_CHAIN GetChain(CDB_ATOM_OTERM* sum_out) {
    const CDB_ATOM_NODE* start = sum_out->get_my_node();
    KORA_RTM_CHAIN chain;
    const auto walk = [&](CDB_ATOM_NODE* (*step)(const CDB_ATOM_NODE*)) {
        for (const CDB_ATOM_NODE* cell = step(start); cell && cell != start; cell = step(cell)) {
            if (CDB_ATOM_OTERM* sum = cell->get_output_term_by_type(DB_SUM_OUT)) chain.push_back(sum);
        }
    };
    walk(GetPreviousCell);
    std::ranges::reverse(chain);
    chain.push_back(sum_out);
    walk(GetNextCell);
    return chain;
}

bool CheckChain(const KORA_RTM_CONTEXT& context, const KORA_RTM_CHAIN& chain) {
    if (context.settings.disable_carry_chain) return false;
    if (!chain.back()->get_my_node()->get_output_term_by_type(DB_COUT)) return false;
    const auto cell_at = [&](size_t i) { return i < chain.size() ? chain[i]->get_my_node() : nullptr; };
    for (size_t i = 0; i < chain.size(); ++i) {
        CDB_ATOM_NODE* cell = cell_at(i);
        if (!IsClosedLink(i > 0 ? cell_at(i - 1) : nullptr, cell, cell_at(i + 1))) return false;
        if (IsShared(cell) && !context.device->HasSharedArithmetic()) return false;
        if (!IsRetimableComb(context, cell, ALLOW_ARITH)) return false;
    }
    return true;
}

bool CanAbsorbInversion(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* load) {
    return IsDataInput(load) && IsRetimableComb(context, load->get_my_node(), ALLOW_ARITH | ALLOW_EXT);
}

bool CanTakeInversion(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* load) {
    return CanAbsorbInversion(context, load) || CanInvert(load);
}

bool CanInvertDriver(const KORA_RTM_CONTEXT& context, const CDB_ATOM_ITERM* input) {
    const CDB_ATOM_OTERM* source = GetItermSource(input);
    return IsRetimableComb(context, source->get_my_node(), ALLOW_EXT) &&
           std::ranges::all_of(source->fanout(CDB_TRAVERSE::LOCAL), [&](const CDB_ATOM_ITERM* load) {
               return load->get_my_node() == input->get_my_node() || CanTakeInversion(context, load);
           });
}
