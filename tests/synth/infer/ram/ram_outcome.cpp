/*
 * Condenses a run of inference into one line of text that tests can compare, and gives them small
 * tools to convert, count, find and prepare gates. The text is collected from two places that the
 * run leaves behind: the instances in the design and the messages it issued.
 */
#include "tests/synth/infer/ram/ram_outcome.h"

std::string infer_outcome(RAM_DESIGN& d) {
    d.infer(/*with_vector=*/false);
    std::string text;
    // Puts a space only between words, so an empty result stays an empty string.
    auto add = [&](const std::string& word) { text += (text.empty() ? "" : " ") + word; };
    for (const CDB_SGATE_COMPONENT* instance : d.instances()) {
        const CDB_SGATE_PARAMETER* mode = instance->find_parameter("OPERATION_MODE");
        add(mode ? mode->get_text() : "MLAB");
    }
    // Refusals hang below the summary message; without a summary nothing is added.
    if (const MSG_SINK::ENTRY* summary = d.find_message(UNINFERRED_SUMMARY)) {
        for (const MSG_SINK::ENTRY& refusal : summary->sub_messages) add(std::to_string(refusal.id));
    }
    return text;
}

bool convert_to_logic(RAM_DESIGN& d, bool skip_device_limit) {
    const bool is_complete = d.inferencer.convert_ram_nodes(d.elaborate_info(), d.netlist(), d.facade(),
                                                            d.hierarchy(), &d.family_info, skip_device_limit);
    // Clears away what the conversion left without use, so later counts and searches do not meet
    // it.
    d.netlist()->sweep();
    return is_complete;
}

int count_gates(RAM_DESIGN& d, CDB_SGATE_TYPE type) {
    int count = 0;
    for (const CDB_SGATE_NODE* node : d.netlist()->nodes()) count += node->get_sgate_type() == type;
    return count;
}

CDB_SGATE_NODE* find_gate(RAM_DESIGN& d, const std::string& name) {
    for (CDB_SGATE_NODE* node : d.netlist()->nodes()) {
        if (node->get_name() == name) return node;
    }
    // Callers that expect the gate dereference the result directly.
    return nullptr;
}

void set_power_up_one(CDB_SGATE_NODE* dff) {
    // The cast is unchecked, so the node must be a register.
    static_cast<CDB_SGATE_DFF*>(dff)->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN |
                                                         CDB_SGATE_DFF::POWER_UP_VALUE);
}

void set_power_up_zero(CDB_SGATE_NODE* dff) {
    // Known without the value flag means a power-up of 0.
    static_cast<CDB_SGATE_DFF*>(dff)->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);
}
