/*
 * Rebuilds a register's synchronous controls as a lookup table on its data input, and tries to
 * merge that table with one that drives it. DeMux first notes the margins of the signals involved,
 * then builds the table from a next-state equation, and last looks for a merge. The order matters:
 * building cuts the links from which the margins are read. Both the first table and a merged one
 * go through BuildTable, which assigns signals to pins by margin and permutes the mask to match.
 */
#include "fitter/kora/retime/kora_rtm_demux.h"

#include <algorithm>
#include <tuple>

#include "fitter/kora/h/kora_merge.h"
#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

// A register's next state. A is its present one.
constexpr const char* NEXT_STATE = "((((C&B)|(!C&F))&!D)&E)|(!E&A)";

struct FOLDED_PIN {
    KORA_RTM_PIN pin;
    CDB_LUTMASK_INPUT_TYPE letter;
    // The value that leaves the equation unaffected by a missing pin: no clear, no load, but
    // always enabled. With data and a clear alone it shrinks to F&!D.
    bool when_absent;
};
constexpr FOLDED_PIN FOLDED_PINS[] = {
    {DATA, CDB_LUTMASK_INPUT_F, false},        {SYNCH_DATA, CDB_LUTMASK_INPUT_B, false},
    {SYNCH_CLEAR, CDB_LUTMASK_INPUT_D, false}, {SYNCH_LOAD, CDB_LUTMASK_INPUT_C, false},
    {ENABLE, CDB_LUTMASK_INPUT_E, true},
};

// Synchronous data may also come from a table without inputs.
bool IsConstant(const CDB_ATOM_ITERM* iterm, bool* value) {
    const CDB_ATOM_OTERM* source = GetItermSource(iterm);
    *value = iterm->is_logical_vcc();
    return !source || (iterm->is_used_as(DB_SDATA) && KORA_DESIGN::is_constant(source->get_my_node(), value));
}

void CopyCycleCount(CDB_ATOM_NODE* from, CDB_ATOM_NODE* to, const KORA_RTM_FLOP& flop) {
    KORA_DESIGN* design = KORA_DESIGN::Get();
    if (!design->m_ccycle_report) return;
    const int domain = flop.get_domain_id();
    if (domain == KORA_RTM_FLOP::NO_DOMAIN) return;
    if (const int count = design->get_ccycle_cnt(from, domain)) design->set_ccycle_cnt(to, domain, count);
}

}  // namespace

// The tests run from the highest control down, so the first hit takes the lower ones with it. A
// mask with just the enable still yields the clear when the register has a clear but no enable.
KORA_RTM_PIN KORA_RTM_DEMUX::GetDemuxPin(const KORA_RTM_PINS& pins, unsigned mask) {
    if (pins[ENABLE] && (mask & PinBit(ENABLE))) return ENABLE;
    if (pins[SYNCH_CLEAR] && (mask & (PinBit(ENABLE) | PinBit(SYNCH_CLEAR)))) return SYNCH_CLEAR;
    return pins[SYNCH_LOAD] ? SYNCH_LOAD : MAX_INPUT_PINS;
}

KORA_RTM_DEMUX::RESULT KORA_RTM_DEMUX::DeMux(KORA_RTM_PIN demux_pin) {
    if (m_flop.pins().AlwaysLoads()) {
        TakeSynchDataAsData();
        if (demux_pin == SYNCH_LOAD) return {};
    }
    // Read again, because the exchange above may have changed the links. If the load was all that
    // had to go, the function has already returned without a table.
    const KORA_RTM_PINS pins = m_flop.pins();
    const TABLES tables = MeasureInputs(pins);
    CDB_ATOM_NODE* rtmux = CreateLUT(pins, demux_pin);

    // The critical input gains most from losing a level. A table that drives no input of ours is refused.
    const KORA_RTM_PIN crit_pin = m_flop.m_crit_pin;
    // The critical pin may be MAX_INPUT_PINS, which would index past the end of the tables. The
    // first merge that succeeds ends the search.
    for (const KORA_RTM_PIN pin : {crit_pin, DATA, SYNCH_DATA, SYNCH_CLEAR, SYNCH_LOAD, ENABLE}) {
        if (pin == MAX_INPUT_PINS || !tables[pin]) continue;
        if (CDB_ATOM_NODE* merged = MergeLUT(rtmux, tables[pin])) return {merged, true};
    }
    return {rtmux, false};
}

void KORA_RTM_DEMUX::TakeSynchDataAsData() {
    m_editor.ExchangeLinks(m_flop.m_atom, DB_DATAIN, DB_SDATA);
    KORA_AMU_CONNECTION gnd;
    gnd.is_gnd = true;
    m_editor.Connect(gnd, m_flop.m_atom, DB_SLOAD);
}

// Notes the margins while the old links stand, and answers the table behind each pin that could be merged.
KORA_RTM_DEMUX::TABLES KORA_RTM_DEMUX::MeasureInputs(const KORA_RTM_PINS& pins) {
    TABLES tables{};
    for (const FOLDED_PIN& folded : FOLDED_PINS) {
        const CDB_ATOM_OTERM* source = pins.GetSource(folded.pin);
        if (!source) continue;
        m_margins[source] = m_context.GetMargin(pins[folded.pin]);
        if (!IsRetimableComb(m_context, source->get_my_node(), NORMAL_ONLY)) continue;
        tables[folded.pin] = source->get_my_node();
        // A merged table takes over inputs of the table behind the pin, so their margins are
        // needed as well.
        for (CDB_ATOM_ITERM* input : GetDrivenInputs(source->get_my_node()))
            m_margins[GetItermSource(input)] = m_context.GetMargin(input);
    }
    m_margins[m_flop.m_q] = m_flop.out_margin();
    return tables;
}

CDB_ATOM_NODE* KORA_RTM_DEMUX::CreateLUT(KORA_RTM_PINS pins, KORA_RTM_PIN demux_pin) {
    // The drops affect this copy alone: a control that is not folded stays connected to the
    // register, and its letter becomes a constant. For SYNCH_CLEAR, E is tied to 1 and the mask
    // comes down to ((C&B)|(!C&F))&!D.
    if (!pins[SYNCH_LOAD]) pins.Drop(SYNCH_DATA);
    if (demux_pin != ENABLE) pins.Drop(ENABLE);
    if (demux_pin == SYNCH_LOAD) pins.Drop(SYNCH_CLEAR);

    CDB_LUTMASK mask;
    mask.set_equation(NEXT_STATE, true);
    LUT_INPUTS inputs = GetUnusedInputs();
    for (const auto& [pin, letter, when_absent] : FOLDED_PINS) {
        AdjustMask(mask, pins[pin], when_absent, inputs[letter]);
        // AdjustMask has to describe the link before it is cut here. The data input itself is
        // kept, as the new table will drive it.
        if (pins[pin]) m_context.amu->disconnect_iterm(pins[pin], nullptr, /*delete_iterm=*/pin != DATA);
    }
    // A folded enable must hold the state when it is low, so the register's output feeds back into
    // the table.
    if (pins[ENABLE]) inputs[CDB_LUTMASK_INPUT_A].link.set(m_flop.m_q, nullptr);

    CDB_ATOM_NODE* lut = BuildTable(m_flop.m_atom, "RTMUX", mask, inputs);
    m_editor.Connect(GetCombOut(lut), m_flop.m_atom, DB_DATAIN);
    m_editor.PlaceTable(lut, m_editor.GetPlace(m_flop.m_atom));
    return lut;
}

// Constants and inversions go into the mask, as a table's pins have neither; a signal goes to the input.
void KORA_RTM_DEMUX::AdjustMask(CDB_LUTMASK& mask, CDB_ATOM_ITERM* iterm, bool when_absent, LutInput& input) {
    const auto letter = CDB_LUTMASK_INPUT_TYPE(input.input);
    bool value = when_absent;
    if (!iterm || IsConstant(iterm, &value)) return mask.tie_input_to_constant(letter, /*to_zero=*/!value);
    if (iterm->is_inverted()) mask.invert_input(letter);
    Use(iterm, input);
}

void KORA_RTM_DEMUX::Use(CDB_ATOM_ITERM* iterm, LutInput& input) const {
    const auto margin = m_margins.find(GetItermSource(iterm));
    // A signal that MeasureInputs did not note stops here, since there would be no margin to sort
    // it by.
    kora_require(margin != m_margins.end(), "it != m_map.end()");
    input.margin = margin->second;
    input.link = m_editor.Describe(iterm);
    input.link.is_inverted = false;
}

CDB_ATOM_NODE* KORA_RTM_DEMUX::MergeLUT(CDB_ATOM_NODE* rtmux, CDB_ATOM_NODE* driver_lut) {
    // The merged table goes where the driver was, so the place is read before the merge. A null
    // result leaves rtmux for the next attempt.
    const KORA_RTM_EDITOR::PLACE place = m_editor.GetPlace(driver_lut);
    CDB_ATOM_NODE* merged = KORA_MERGE().merge(rtmux, driver_lut);
    if (!merged) return nullptr;
    m_editor.TakeOutOfLab(rtmux);
    m_editor.TakeOutOfLab(driver_lut);
    CDB_ATOM_NODE* lut = RotateLUT(merged);
    m_editor.PlaceTable(lut, place);

    CopyCycleCount(driver_lut, lut, m_flop);
    return lut;
}

// The merged table is built anew to get its pins in order of margin. Its loads have to move to the
// new one before it is deleted.
CDB_ATOM_NODE* KORA_RTM_DEMUX::RotateLUT(CDB_ATOM_NODE* lut) {
    LUT_INPUTS inputs = GetUnusedInputs();
    for (CDB_ATOM_ITERM* iterm : GetDrivenInputs(lut)) Use(iterm, inputs[iterm->get_port_type() - DB_DATAA]);
    CDB_ATOM_NODE* rotated =
        BuildTable(lut, "ROT", CDB_LUTMASK(CDB_LUTMASK::max_num_inputs, lut->get_lutmask()), inputs);
    m_editor.MoveLoads(GetLoads(GetCombOut(lut)), GetCombOut(rotated));
    m_editor.DeleteAtom(lut);
    return rotated;
}

CDB_ATOM_NODE* KORA_RTM_DEMUX::BuildTable(CDB_ATOM_NODE* tmpl, const char* name, CDB_LUTMASK mask,
                                          LUT_INPUTS inputs) {
    RotateInputs(inputs, mask);
    CDB_ATOM_NODE* lut = m_editor.CreateTable(tmpl, name, mask);
    for (size_t k = 0; k < inputs.size(); ++k)
        m_editor.Connect(inputs[k].link, lut, DB_INPUT_PORT_TYPE(DB_DATAA + k));
    return lut;
}

// Later pins are faster and get the more critical signals. F stays free if any pin does.
void KORA_RTM_DEMUX::RotateInputs(LUT_INPUTS& inputs, CDB_LUTMASK& mask) {
    // Largest margin first; among equals, unused inputs come before used ones. The margin is
    // widened because INT_MIN has no negative in an int.
    std::ranges::sort(inputs, {}, [](const LutInput& input) {
        return std::tuple(-std::int64_t(input.margin), input.link.driver != nullptr, input.input);
    });
    // Margins 500, 300 and 100 with three unused inputs sort to A to C unused, then 500, 300, 100.
    // The rotation moves one unused input to the end, so 100 lands on E and F is free. With six
    // signals, the most critical keeps F.
    if (!inputs[0].link.driver) std::ranges::rotate(inputs, inputs.begin() + 1);
    std::vector<int> positions(inputs.size());
    // Maps old letter to new pin: an input that was F and now stands fifth gives positions[5] = 4.
    for (size_t k = 0; k < inputs.size(); ++k) positions[inputs[k].input] = int(k);
    mask.rotate_inputs(positions);
}

KORA_RTM_DEMUX::LUT_INPUTS KORA_RTM_DEMUX::GetUnusedInputs() {
    return {{{0}, {1}, {2}, {3}, {4}, {5}}};
}
