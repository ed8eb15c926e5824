/*
 * Walks back from a memory input through simple gates to the registers that feed it, and works out
 * what those gates give for chosen register values. The walk stores each gate after its drivers,
 * and both the evaluation and the rebuilding go through that list once, relying on this order. The
 * search must therefore have succeeded before the other methods are used.
 */
#include "synth/infer/ram/ram_input_cone.h"

#include <unordered_map>

#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/ram_registers.h"

bool RAM_INPUT_CONE::find_valid_dffs_on_comb_inputs(CDB_SGATE_ITERM* input, RAM_SECONDARY_SIGNALS& group) {
    struct STEP {
        CDB_SGATE_COMB* gate;
        unsigned next_input;
    };
    std::vector<STEP> path;
    // False marks a gate still on the path, true one whose inputs are all done. Meeting a gate
    // again is a loop in the first case and harmless sharing in the second.
    std::unordered_map<const CDB_SGATE_NODE*, bool> is_finished;
    auto visit = [&](const CDB_SGATE_ITERM* iterm) {
        CDB_SGATE_NODE* driver = infer_get_driver(iterm);
        if (!driver) return iterm && iterm->is_vcc_or_gnd();
        if (driver->get_sgate_type() != CDB_SGATE_COMB_ENUM) {
            if (!m_first_register) m_first_register = driver;
            if (!opt_dff_can_be_used_to_infer(driver) || !check_ram_secondary_signals(driver, group))
                return false;
            m_has_stated_power_up |= static_cast<CDB_SGATE_DFF*>(driver)->has_stated_power_up();
            return true;
        }
        const auto [entry, is_new] = is_finished.emplace(driver, false);
        if (is_new) path.push_back({static_cast<CDB_SGATE_COMB*>(driver), 0});
        return is_new || entry->second;
    };

    m_input = input;
    if (!visit(input)) return false;
    while (!path.empty()) {
        STEP& step = path.back();
        if (step.next_input < step.gate->get_iterm_count()) {
            // A visit may grow the path and move its elements, so step must not be used after this
            // call.
            if (!visit(step.gate->get_iterm(step.next_input++))) return false;
            continue;
        }
        is_finished[step.gate] = true;
        m_gates.push_back(step.gate);
        path.pop_back();
    }
    // A register that takes the input's place clears to 0, so with every old register at 0 the
    // gates must give 0 too. An inverted AND would give 1 and is refused.
    return !group.clear_iterm || !evaluate([](CDB_SGATE_NODE*) { return false; });
}

unsigned RAM_INPUT_CONE::get_power_up_flags() const {
    // Registers that power up as 1 and 0 give 1 through an XOR; two that power up as 1 give 0,
    // which is known only if one of them states its value.
    if (evaluate(infer_is_power_up_one)) return CDB_SGATE_DFF::POWER_UP_KNOWN | CDB_SGATE_DFF::POWER_UP_VALUE;
    return m_has_stated_power_up ? CDB_SGATE_DFF::POWER_UP_KNOWN : 0;
}

bool RAM_INPUT_CONE::evaluate(bool (*get_register)(CDB_SGATE_NODE*)) const {
    std::unordered_map<const CDB_SGATE_NODE*, bool> values;
    auto get_value = [&](const CDB_SGATE_ITERM* iterm) {
        CDB_SGATE_NODE* driver = infer_get_driver(iterm);
        // An input without a driver is a constant: it counts as 1, and inversion turns it into 0.
        return (!driver || (sutil_is_a_dff(driver) ? get_register(driver) : values.at(driver))) !=
               iterm->is_inverted();
    };
    for (const CDB_SGATE_COMB* gate : m_gates) {
        unsigned ones = 0;
        for (unsigned i = 0; i < gate->get_iterm_count(); ++i) ones += get_value(gate->get_iterm(i));
        const int type = gate->get_comb_type();
        values[gate] = type == CDB_SGATE_COMB::AND  ? ones == gate->get_iterm_count()
                       : type == CDB_SGATE_COMB::OR ? ones > 0
                                                    : ones % 2 == 1;
    }
    return get_value(m_input);
}

INFER_SIGNAL RAM_INPUT_CONE::retime_dff_through_comb(CDB_SGATE_NETLIST* netlist) const {
    std::unordered_map<const CDB_SGATE_NODE*, CDB_SGATE_OTERM*> copies;
    auto get_early = [&](CDB_SGATE_ITERM* iterm) -> INFER_SIGNAL {
        CDB_SGATE_NODE* driver = infer_get_driver(iterm);
        // The constant is passed on as it stands, without applying its inversion a second time.
        if (!driver) return iterm;
        // A register is replaced by its data input, which holds now what the register will show
        // after the edge.
        const INFER_SIGNAL early =
            sutil_is_a_dff(driver) ? INFER_SIGNAL(sutil_get_dff_data(driver)) : copies.at(driver);
        return iterm->is_inverted() ? !early : early;
    };
    for (CDB_SGATE_COMB* gate : m_gates) {
        INFER_BUS inputs;
        for (unsigned i = 0; i < gate->get_iterm_count(); ++i)
            inputs.push_back(get_early(gate->get_iterm(i)));
        copies[gate] = INFER_GATE_MAKER(netlist, gate).comb(gate->get_comb_type(), inputs, "comb");
    }
    return get_early(m_input);
}
