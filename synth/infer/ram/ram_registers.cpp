/*
 * Decides whether a design's registers may be absorbed into a memory. A register has to qualify by
 * itself in ram_can_absorb, and its clock, enable and clear have to equal those of its group in
 * check_ram_secondary_signals. The caller holds the group and passes it from one register to the
 * next. find_output_register joins both tests for the register behind a read output.
 */
#include "synth/infer/ram/ram_registers.h"

#include <bit>

#include "synth/infer/infer_glitches.h"
#include "synth/infer/infer_utility.h"

// Which constant is idle depends on the kind of input: where the idle value is 1, a tie to VCC
// gives null, elsewhere a tie to GND does.
CDB_SGATE_ITERM* ram_unless_idle(CDB_SGATE_ITERM* iterm) {
    if (!cdb_is_connected(iterm)) return nullptr;
    const bool is_idle = cdb_sgate_idle_value(iterm->get_port_type()) ? iterm->is_vcc() : iterm->is_gnd();
    return is_idle ? nullptr : iterm;
}

bool ram_can_absorb(CDB_SGATE_NODE* node) {
    return opt_dff_can_be_used_to_infer(node) && !infer_is_power_up_one(node);
}

bool check_for_unoptimized_read_enable(CDB_SGATE_ITERM* a, CDB_SGATE_ITERM* b) {
    CDB_SGATE_NODE* gate_a = infer_get_driver(a);
    CDB_SGATE_NODE* gate_b = infer_get_driver(b);
    if (!infer_is_comb(gate_a, CDB_SGATE_COMB::AND) || !infer_is_comb(gate_b, CDB_SGATE_COMB::AND))
        return false;
    if (a->is_inverted() != b->is_inverted() || gate_a->get_iterm_count() != gate_b->get_iterm_count())
        return false;
    // Inputs are compared position by position, so equal gates with their inputs in another order
    // do not match.
    for (unsigned i = 0; i < gate_a->get_iterm_count(); ++i) {
        if (!rtl_iterms_have_same_source(gate_a->get_iterm(i), gate_b->get_iterm(i))) return false;
    }
    return true;
}

bool check_ram_secondary_signals(CDB_SGATE_NODE* dff, RAM_SECONDARY_SIGNALS& group,
                                 CDB_SGATE_DFF::POSITION clear) {
    auto control = [dff](unsigned position) { return ram_unless_idle(dff->get_iterm(position)); };
    const auto other_clear = clear == CDB_SGATE_DFF::CLEAR ? CDB_SGATE_DFF::CLEAR_2 : CDB_SGATE_DFF::CLEAR;
    if (control(other_clear) || control(CDB_SGATE_DFF::RESERVED_6)) return false;

    RAM_SECONDARY_SIGNALS own{control(CDB_SGATE_DFF::CLOCK), control(CDB_SGATE_DFF::ENABLE), control(clear)};
    if (!own.clock_iterm || own.clock_iterm->is_vcc_or_gnd()) return false;
    // An empty group takes over this register's signals, so the comparison at the end then
    // succeeds.
    if (!group.is_clock_connected()) group = own;
    if (check_for_unoptimized_read_enable(own.clock_enable_iterm, group.clock_enable_iterm)) {
        // Two unmerged copies of one enable are different terminals; taking the group's lets the
        // comparison see them as equal.
        own.clock_enable_iterm = group.clock_enable_iterm;
    }
    return own == group;
}

CDB_SGATE_OTERM* find_output_register(CDB_SGATE_OTERM* oterm, RAM_SECONDARY_SIGNALS& group) {
    CDB_SGATE_NODE* dff = infer_get_only_load(oterm);
    if (!opt_oterm_feeds_d_input(oterm, dff) || !ram_can_absorb(dff)) return nullptr;
    if (infer_must_not_glitch(dff->get_oterm(0))) return nullptr;
    return check_ram_secondary_signals(dff, group) ? dff->get_oterm(0) : nullptr;
}

bool ram_has_every_word(const CDB_SGATE_OPERATOR* op, int port) {
    const unsigned words = op->get_width(port);
    // 8 words need 3 select lines; 6 words fail, as 6 is no power of two.
    return std::has_single_bit(words) && std::countr_zero(words) == op->get_width(OPERATOR_SELECT_PORT);
}
