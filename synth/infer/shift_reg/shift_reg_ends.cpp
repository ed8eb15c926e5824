/*
 * Reads the netlist afresh at each call to tell whether the ends of a chain can still be used, and
 * looks at the logic around an end only once it has proved valid.
 */
#include "synth/infer/shift_reg/shift_reg_ends.h"

#include "synth/infer/shift_reg/shift_reg_dffs.h"

bool is_dff_still_valid(const CDB_SGATE_NODE* dff) {
    return sutil_is_a_dff(dff) && dff->has_fanout() && shift_reg_get_previous(dff);
}

bool is_output_still_valid(const CDB_SGATE_OTERM* tap) {
    // The order matters: the first test makes sure that something drives the register, and the
    // second looks at that driver.
    return is_dff_still_valid(tap->get_my_node()) && has_driver_dff_been_packed(tap);
}

bool has_driver_dff_been_packed(const CDB_SGATE_OTERM* tap) {
    const CDB_SGATE_NODE* previous = shift_reg_get_previous(tap->get_my_node());
    return sutil_is_a_dff(previous) && shift_reg_get_q(previous)->has_fanout_exactly(1);
}

bool shift_reg_begins_behind_complicated_logic(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain) {
    const CDB_SGATE_NODE* first = chain.get_first_dff();
    return is_dff_still_valid(first) &&
           SUTIL_CONE_INFO(shift_reg_get_q(first)).has_complicated_two_level_fanin();
}

bool shift_reg_ends_before_complicated_logic(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain) {
    const CDB_SGATE_OTERM* tap = chain.get_last_tap_oterm();
    if (!is_output_still_valid(tap)) return false;
    // The check above has made sure that this is a register.
    const CDB_SGATE_NODE* previous = shift_reg_get_previous(tap->get_my_node());
    return SUTIL_CONE_INFO(shift_reg_get_q(previous)).has_complicated_two_level_fanout();
}
