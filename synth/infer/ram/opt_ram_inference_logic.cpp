// The RAM gates that no memory block took become registers and logic, unless that makes too many registers.

#include <algorithm>

#include "host/common/cfg.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/mif.h"
#include "synth/infer/choice/opt_ram_device_checks.h"
#include "synth/infer/choice/opt_ram_resource_constraints.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "synth/infer/ram/ram_logic_builder.h"

constexpr int64_t DEFAULT_REGISTER_LIMIT = 20'000'000;
constexpr int64_t REGISTERS_WORTH_A_WARNING = 0x10000;

static int64_t get_number_of_bits(const CDB_SGATE_RAM* gate) {
    return std::max(
        {int64_t{gate->get_read_data_width()} * cdb_ram_get_word_count(gate->get_read_address_width()),
         int64_t{gate->get_port_b_read_data_width()} *
             cdb_ram_get_word_count(gate->get_port_b_read_address_width()),
         int64_t{gate->get_write_data_width()} * gate->get_actual_write_depth()});
}

bool OPT_RAM_INFERENCE::convert_ram_nodes(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                          CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                          RTL_FAMILY_INFO* family_info, bool skip_device_limit) {
    m_context = {elab_info, netlist, facade, hierarchy, family_info};
    std::vector<CDB_SGATE_RAM*> gates;
    int64_t registers = 0;
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        if ((!infer_as_sync_ram(node) && !infer_as_async_ram(node)) || !node->has_fanout()) continue;
        registers += get_number_of_bits(gates.emplace_back(static_cast<CDB_SGATE_RAM*>(node)));
    }
    if (registers > 0 && !issue_error_or_warning_based_on_reg_limits(registers, skip_device_limit))
        return false;

    std::ranges::stable_partition(gates, infer_as_sync_ram);
    bool is_complete = true;
    for (CDB_SGATE_RAM* gate : gates) is_complete &= convert_ram_sgate_to_nodes(gate);
    return is_complete;
}

// Limits

int64_t OPT_RAM_INFERENCE::get_acf_limit_on_registers() const {
    const int limit =
        infer_get_int_option(m_context.hierarchy->get_instance_name(), ACF_MAX_REGISTERS_FROM_RAM)
            .value_or(-1);
    return limit < 0 ? DEFAULT_REGISTER_LIMIT : limit;
}

// Half as many again as the device has: later steps may still remove some.
int64_t OPT_RAM_INFERENCE::get_limit_on_registers_based_on_device() const {
    SUTIL_DEVICE device(m_context.facade);
    if (!opt_ram_check_and_set_device(m_context.facade, &device, m_context.family_info))
        return DEFAULT_REGISTER_LIMIT;
    const int64_t registers =
        OPT_RAM_RESOURCE_CONSTRAINTS(&device, m_context.family_info, m_context.facade, m_context.hierarchy)
            .get_device_regs();
    return registers < 1 ? DEFAULT_REGISTER_LIMIT : registers * 3 / 2;
}

bool OPT_RAM_INFERENCE::issue_error_or_warning_based_on_reg_limits(int64_t registers,
                                                                   bool skip_device_limit) const {
    if (cfg_is_on("opt_skip_device_size_tests", false)) return true;
    if (registers > get_acf_limit_on_registers() ||
        (!skip_device_limit && registers > get_limit_on_registers_based_on_device())) {
        infer_post(MSG_INFER::E::UNCONVERTED_LARGE_RAMS());
        return false;
    }
    if (registers >= REGISTERS_WORTH_A_WARNING) infer_post(MSG_INFER::W::UNCONVERTED_LARGE_RAM());
    return true;
}

// One gate

// Always false.
bool OPT_RAM_INFERENCE::issue_unsynthesizable_ram_error(CDB_SGATE_RAM* gate,
                                                        MSG_E* (*error)(const std::string&)) const {
    infer_post(error(infer_get_message_name(gate, m_context.facade, m_context.hierarchy)), gate);
    return false;
}

bool OPT_RAM_INFERENCE::convert_ram_sgate_to_nodes(CDB_SGATE_RAM* gate) {
    RAM ram(gate);
    const bool is_synchronous = infer_as_sync_ram(gate);
    if (!is_synchronous && ram.has_mif()) {  // latches have no power-up value
        return issue_unsynthesizable_ram_error(gate, MSG_INFER::E::CANT_SYNTHESIZE_INITIALIZED_RAM);
    }
    if (m_verbose)
        infer_msg_debug("___Converting %s RAM %s to Logic", is_synchronous ? "SYNC" : "ASYNC",
                        gate->get_name());
    if (is_synchronous) ram.dump_read_during_write_behavior();
    ram.check_for_unconnected_outputs_and_swap();
    if (!RAM_LOGIC_BUILDER::can_build(ram))
        return issue_unsynthesizable_ram_error(gate, MSG_INFER::E::CANT_SYNTHESIZE_DUAL_PORT_RAM);

    const INFER_RAM_CONTENTS contents(gate, m_context.facade, m_verbose);
    if (ram.has_mif() && !contents.is_loaded()) {
        opt_issue_missing_mif_error(gate, gate->get_mif_filename().c_str(), m_context.facade,
                                    m_context.hierarchy);
    }
    RAM_LOGIC_BUILDER(ram, contents).build();
    ++m_vrfx_ram_blocks_converted;
    return true;
}
