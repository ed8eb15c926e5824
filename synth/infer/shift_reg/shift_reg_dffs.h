#pragma once

#include "host/common/acf.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_secondary_signals.h"

// Small questions about the registers of a chain.

inline CDB_SGATE_OTERM* shift_reg_get_q(const CDB_SGATE_NODE* dff) {
    return dff->get_oterm(0);
}

// The gate that drives the register's data input, or null.
inline CDB_SGATE_NODE* shift_reg_get_previous(const CDB_SGATE_NODE* dff) {
    return infer_get_driver(dff->get_iterm(CDB_SGATE_DFF::DATA));
}

// What all registers of a chain have in common; also the inputs that are idle.
inline RAM_SECONDARY_SIGNALS shift_reg_get_controls(const CDB_SGATE_NODE* dff) {
    return {dff->get_iterm(CDB_SGATE_DFF::CLOCK), dff->get_iterm(CDB_SGATE_DFF::ENABLE),
            dff->get_iterm(CDB_SGATE_DFF::CLEAR)};
}

// The controls for which a memory block has no input are tied off.
inline bool shift_reg_has_no_other_controls(const CDB_SGATE_NODE* dff) {
    return dff->get_iterm(CDB_SGATE_DFF::CLEAR_2)->is_gnd() &&
           dff->get_iterm(CDB_SGATE_DFF::RESERVED_6)->is_gnd();
}

// The load is the data input of a register, and not inverted.
inline bool is_next_dff_in_shift_register(const CDB_SGATE_ITERM* load) {
    CDB_SGATE_NODE* node = load->get_my_node();
    return sutil_is_a_dff(node) && sutil_get_dff_data(node) == load && !load->is_inverted();
}

// What the user says about recognising the register: off, auto, which is also the answer for nothing, or always.
inline ACF_ENUM_VALUE_ENUM shift_reg_get_recognition(const CDB_SGATE_NODE* dff,
                                                     const CDB_SGATE_HIERARCHY* hierarchy) {
    return infer_get_enum_option(infer_get_option_name(dff, hierarchy), ACF_SHIFT_REGISTER_INFERENCE)
        .value_or(ACF_VALUE_AUTO);
}
