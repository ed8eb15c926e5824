#pragma once

#include <vector>

#include "synth/infer/infer_gate_maker.h"

// The AND, OR and XOR gates between some registers and an input of a memory. The registers can move forward
// through them, to where the memory absorbs them, by building the gates once more in front of the registers.
class RAM_INPUT_CONE {
public:
    // False when something but such gates, constants and registers of the group leads to the input, when the
    // gates form a loop, or when clearing the registers gives 1. The first register starts an empty group.
    bool find_valid_dffs_on_comb_inputs(CDB_SGATE_ITERM* input, RAM_SECONDARY_SIGNALS& group);

    CDB_SGATE_NODE* get_first_register() const { return m_first_register; }  // null when all is constant
    // Of a register that takes the input's place: what the old ones give. Stated as soon as one of them is.
    unsigned get_power_up_flags() const;

    // What the input will see after the next clock edge. The old gates stay.
    INFER_SIGNAL retime_dff_through_comb(CDB_SGATE_NETLIST* netlist) const;

private:
    bool evaluate(bool (*get_register)(CDB_SGATE_NODE*)) const;

    CDB_SGATE_ITERM* m_input = nullptr;
    std::vector<CDB_SGATE_COMB*> m_gates;  // each after those that drive it
    CDB_SGATE_NODE* m_first_register = nullptr;
    bool m_has_stated_power_up = false;
};
