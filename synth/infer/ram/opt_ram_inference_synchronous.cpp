// An asynchronous RAM gate with registers at all its write inputs becomes a synchronous one that absorbs them.

#include <algorithm>

#include "host/common/cfg.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_inference.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"
#include "synth/infer/ram/ram_input_cone.h"
#include "synth/infer/ram/ram_registers.h"

namespace {

bool retimes_inputs() {
    return cfg_is_on("opt_retime_mlab_inputs", false);
}

// Finding the registers

bool find_valid_write_enable_register(RAM_WRITE_PORT& write, bool contents_have_clear) {
    CDB_SGATE_NODE* dff = infer_get_driver(write.write_enable_iterm);
    if (write.write_enable_iterm->is_inverted() || !ram_can_absorb(dff)) return false;
    const auto clear = contents_have_clear ? CDB_SGATE_DFF::CLEAR_2 : CDB_SGATE_DFF::CLEAR;
    if (!check_ram_secondary_signals(dff, write.we_signals, clear)) return false;
    write.we_iterm = sutil_get_dff_data(dff);
    return contents_have_clear || !write.we_signals.clear_iterm;
}

// Every bit that is not GND has a register like that of the write enable, in front of any logic.
bool find_valid_dffs_on_iterms_with_retime(const RAM_BUS& bus, RAM_SECONDARY_SIGNALS group, bool has_mif) {
    return std::ranges::all_of(bus.iterm_vec, [&](CDB_SGATE_ITERM* iterm) {
        CDB_SGATE_NODE* driver = infer_get_driver(iterm);
        if (iterm->is_gnd() || infer_is_any_value(driver)) return true;
        return driver && (sutil_is_a_dff(driver) || !has_mif) &&
               RAM_INPUT_CONE().find_valid_dffs_on_comb_inputs(iterm, group);
    });
}

bool find_write_registers(OPT_RAM_POTENTIAL_CANDIDATE& ram, CDB_RAM_PORT_ENUM port) {
    RAM_WRITE_PORT& write = ram.m_write[port];
    if (write.is_unconnected()) return true;
    if (!find_valid_write_enable_register(write, ram.m_gate->get_clear_mode() == RAM_CONTENTS_HAVE_CLEAR))
        return false;
    return std::ranges::all_of(
        std::array{&write.data_in, &write.byte_enable, &write.address}, [&](RAM_BUS* bus) {
            if (port == PORT_A && retimes_inputs())
                return find_valid_dffs_on_iterms_with_retime(*bus, write.we_signals, ram.has_mif());
            ram.find_valid_dffs_on_iterms(*bus);
            return bus->dff_d_iterm_vec.size() == bus->iterm_vec.size() &&
                   (!bus->is_registered() || bus->dff_signals == write.we_signals);
        });
}

bool can_become_synchronous(OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    if (!find_write_registers(ram, PORT_A) || !find_write_registers(ram, PORT_B)) return false;
    const auto& [a, b] = ram.m_write;
    if (b.is_unconnected()) return !a.is_unconnected() || ram.has_mif();
    // Only port A's clear reaches the contents.
    if (!rtl_iterms_have_same_source(a.we_signals.clear_iterm, b.we_signals.clear_iterm)) return false;
    // Registers that hold go on writing, also over what the other port has written since.
    return a.is_unconnected() || (!a.we_signals.clock_enable_iterm && !b.we_signals.clock_enable_iterm);
}

// The new gate

// The old gate shows a word once the write registers hold it; "new data" would show it a cycle earlier.
CDB_RAM_READ_DURING_WRITE_BEHAVIOR after_the_clock_edge(CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior) {
    return behavior == CDB_RAM_READ_NEW_DATA ? CDB_RAM_READ_DELAYED_NEW_DATA : behavior;
}

CDB_SGATE_SYNCHRONOUS_RAM* create_gate_like(const CDB_SGATE_RAM* old) {
    auto* gate = new CDB_SGATE_SYNCHRONOUS_RAM(
        old->get_name(), old->get_read_address_width(), old->get_write_address_width(),
        old->get_read_data_width(), old->get_write_data_width(), old->get_port_b_read_address_width(),
        old->get_port_b_write_address_width(), old->get_port_b_read_data_width(),
        old->get_port_b_write_data_width(), old->get_byte_enable_width_a(), old->get_byte_enable_width_b());
    gate->set_instance_name(old->get_instance_name());
    old->get_netlist()->add_node(gate, true);
    gate->set_ram_block_type(old->get_ram_block_type());
    gate->set_force_to_zero(old->get_force_to_zero());
    gate->set_actual_read_depth(old->get_actual_read_depth());
    gate->set_actual_write_depth(old->get_actual_write_depth());
    gate->set_mif_filename(old->get_mif_filename());
    gate->set_maximum_depth(old->get_maximum_depth());
    gate->set_true_dual_port(old->is_true_dual_port());
    gate->set_clear_mode(old->get_clear_mode());
    gate->set_no_rw_check(old->get_no_rw_check());
    for (CDB_RAM_PORT_ENUM read : BOTH_PORTS) {
        for (CDB_RAM_PORT_ENUM write : BOTH_PORTS)
            gate->set_read_during_write(read, write,
                                        after_the_clock_edge(old->get_read_during_write(read, write)));
    }
    return gate;
}

// What stands in front of the input's registers.
INFER_SIGNAL get_early_signal(CDB_SGATE_ITERM* iterm, RAM_SECONDARY_SIGNALS group,
                              CDB_SGATE_NETLIST* netlist) {
    RAM_INPUT_CONE cone;
    return cone.find_valid_dffs_on_comb_inputs(iterm, group) ? cone.retime_dff_through_comb(netlist) : iterm;
}

void connect_port(CDB_SGATE_SYNCHRONOUS_RAM* gate, OPT_RAM_POTENTIAL_CANDIDATE& ram, CDB_RAM_PORT_ENUM port) {
    const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[port];
    RAM_WRITE_PORT& write = ram.m_write[port];
    CDB_SGATE_NETLIST* netlist = gate->get_netlist();
    auto connect = [gate](DB_INPUT_PORT_TYPE type, INFER_SIGNAL signal, unsigned bit = 0) {
        signal.connect(gate->get_iterm_by_type(type, bit));
    };
    auto connect_write_bus = [&](DB_INPUT_PORT_TYPE type, RAM_BUS& bus) {
        for (unsigned bit = 0; bit < bus.iterm_vec.size(); ++bit) {
            CDB_SGATE_ITERM* iterm = bus.iterm_vec[bit];
            connect(type, write.is_unconnected() ? iterm : get_early_signal(iterm, write.we_signals, netlist),
                    bit);
        }
        sutil_invalidate_d_iterm_vec_for_llis(netlist, bus.dff_d_iterm_vec);
    };
    connect_write_bus(types.write_data, write.data_in);
    connect_write_bus(types.byte_enable, write.byte_enable);
    connect_write_bus(types.write_address, write.address);

    // The gate has no clock enable. Writing the same word once more, as the held registers do, changes nothing.
    CDB_SGATE_ITERM* clock_enable = write.we_signals.clock_enable_iterm;
    INFER_SIGNAL write_enable = write.we_iterm;
    if (clock_enable) write_enable = INFER_GATE_MAKER(netlist, gate).and_gate({write_enable, clock_enable});
    connect(types.write_enable, write_enable);
    connect(types.write_clock, write.we_signals.clock_iterm);
    connect(types.write_clear, write.we_signals.clear_iterm);
    sutil_invalidate_d_iterm_for_llis(write.we_iterm);

    const RAM_ITERMS& read_address = ram.m_read[port].address.iterm_vec;
    for (unsigned bit = 0; bit < read_address.size(); ++bit)
        connect(types.read_address, read_address[bit], bit);
}

void create_synchronous_ram_sgate(OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    CDB_SGATE_RAM* old = ram.m_gate;
    CDB_SGATE_SYNCHRONOUS_RAM* gate = create_gate_like(old);
    for (CDB_RAM_PORT_ENUM port : ram.get_ports()) connect_port(gate, ram, port);
    for (unsigned i = 0; i < old->get_oterm_count(); ++i)
        gate->get_oterm(i)->adopt_fanouts(old->get_oterm(i), false);
    sutil_kill_orphaned_gates(old->get_oterm(0), old->get_netlist(), false);
}

// Write inputs of a LUTRAM cell, which can absorb only a register that stands right in front of it

bool retime_mlab_input(CDB_SGATE_ITERM* input, CDB_SGATE_NETLIST* netlist) {
    RAM_INPUT_CONE cone;
    RAM_SECONDARY_SIGNALS group;
    if (!cone.find_valid_dffs_on_comb_inputs(input, group) || !cone.get_first_register()) return false;
    CDB_SGATE_NODE* name_dff = cone.get_first_register();
    CDB_SGATE_OTERM* q = INFER_GATE_MAKER(netlist, name_dff)
                             .dff(cone.retime_dff_through_comb(netlist), group,
                                  name_dff->get_instance_name() ? "dff" : nullptr);
    static_cast<CDB_SGATE_DFF*>(q->get_my_node())->set_power_up_flags(cone.get_power_up_flags());
    INFER_SIGNAL(q).connect(input);
    return true;
}

// The register then stores the complement and starts at 0. Not where a clear or a promised 0 would change.
bool push_inversion_through(CDB_SGATE_DFF* dff, CDB_SGATE_NETLIST* netlist) {
    RAM_SECONDARY_SIGNALS signals;
    if (!opt_dff_can_be_used_to_infer(dff) || !check_ram_secondary_signals(dff, signals) ||
        signals.clear_iterm)
        return false;
    if (dff->get_power_up_flags() == CDB_SGATE_DFF::POWER_UP_KNOWN) return false;
    sutil_not_gate_push(dff, netlist);
    dff->set_power_up_flags(dff->get_power_up_flags() & ~CDB_SGATE_DFF::POWER_UP_VALUE);
    return true;
}

bool retime_mlab_inputs(CDB_SGATE_NODE* lutram) {
    bool has_changed = false;
    for (unsigned i = 0; i < lutram->get_iterm_count(); ++i) {
        CDB_SGATE_ITERM* input = lutram->get_iterm(i);
        CDB_SGATE_NODE* driver = infer_get_driver(input);
        if (!driver || (input->get_port_type() != DB_PORT_A_WRITE_ADDRESS &&
                        input->get_port_type() != DB_PORT_A_WRITE_DATA))
            continue;
        if (!sutil_is_a_dff(driver)) {
            has_changed |= retime_mlab_input(input, lutram->get_netlist());
        } else if (input->is_inverted()) {
            has_changed |= push_inversion_through(static_cast<CDB_SGATE_DFF*>(driver), lutram->get_netlist());
        }
    }
    return has_changed;
}

}  // namespace

bool OPT_RAM_INFERENCE::convert_asynchronous_ram_sgate_to_synchronous(CDB_SGATE_ASYNCHRONOUS_RAM* gate) {
    RAM ram(gate);
    if (m_verbose) infer_msg_debug("___Converting ASYNC RAM %s to SYNC", gate->get_name());
    if (cfg_is_on("opt_force_ram_clear_content", false)) gate->set_clear_mode(RAM_CONTENTS_HAVE_CLEAR);
    if (!can_become_synchronous(ram)) return false;
    create_synchronous_ram_sgate(ram);
    return true;
}

void OPT_RAM_INFERENCE::find_sync_ram(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                      CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                      RTL_FAMILY_INFO* family_info) {
    m_context = {elab_info, netlist, facade, hierarchy, family_info};
    const bool retimes = retimes_inputs();
    bool has_changed = false;
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        CDB_SGATE_ASYNCHRONOUS_RAM* gate = infer_as_async_ram(node);
        if (gate && gate->has_fanout()) has_changed |= convert_asynchronous_ram_sgate_to_synchronous(gate);
        const bool is_lutram = node->get_sgate_type() == CDB_SGATE_WYSIWYG_LUTRAM_ENUM;
        if (retimes && is_lutram && node->has_fanout()) has_changed |= retime_mlab_inputs(node);
    }
    if (!has_changed) return;
    netlist->prepare_for_use();
    netlist->sweep();
}
