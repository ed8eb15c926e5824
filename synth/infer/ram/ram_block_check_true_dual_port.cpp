// The test for a block with two ports that both read and write.

#include <algorithm>

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram/ram_block_check.h"

// The description is narrowed step by step, and the first refusal ends the test. Read registers
// are chosen early because the same-port, bypass and mixed-port tests look at which registers are
// in use and at behaviours that this choice rewrites. The component signals come last, since they
// need the clocking found on the way.
bool RAM_BLOCK_CHECK::check_true_dual_port() {
    drop_unfit_data_out_dffs();
    can_use_read_addr_dffs();  // for its effect: it may give up the address registers
    if (!is_write_logic_legal() || !choose_tdp_read_registers() || !can_keep_same_port_behavior())
        return false;
    if (!choose_tdp_mode() || !is_new_data_with_nbe_read_legal() || !choose_tdp_read_enables()) return false;

    m_ram.m_power_up_differs = has_to_use_megaram();
    m_ram.m_is_dual_clock = is_tdp_dual_clock();
    // This has to be asked before the data output registers are given up, as the answer depends on
    // which registers are in use. With two clocks the registers are given up as well, but no
    // pass-through is requested.
    if (is_tdp_bypass_logic_needed()) {
        m_ram.dont_use_data_out_dffs();
        m_ram.m_pass_through_needed = !m_ram.m_is_dual_clock;
    }
    if (!can_keep_mixed_port_behavior()) return false;
    if (m_ram.m_is_dual_clock && !m_family.tdp_dual_clock_ok) {
        infer_msg_debug("True-dual-port dual-clock RAM is illegal - orvsyncram can not be inferred");
        return false;
    }
    if (!is_byte_enable_legal() || !are_tdp_widths_legal()) return false;
    set_tdp_comp_signals();
    m_ram.trace(m_ram.m_use_data_out_dffs_as_read_address_dffs ? "Using data output registers"
                                                               : "Using read address registers");
    return true;
}

// Both ports must have the same kind, and none with a clear.
bool RAM_BLOCK_CHECK::choose_tdp_read_registers() {
    static const bool roms_may_use_address = cfg_is_on("infer_allow_rom_use_address_ff", true);
    RAM_READ_PORT &a = m_ram.m_read[PORT_A], &b = m_ram.m_read[PORT_B];
    const bool has_data_out_clear = a.data_out_dff_signals.clear_iterm || b.data_out_dff_signals.clear_iterm;
    // The sum is 0, 1 or 2. Only 2 lets the address registers serve; anything less relies on the
    // data output registers of both ports.
    const int registered_addresses = a.address.is_registered() + b.address.is_registered();
    if (registered_addresses == 0 && !m_ram.can_use_data_out_dffs()) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ,
                            "TDP: RTL_READ_LOGIC_IS_ASYNCHRONOUS: Both A & B's read addr is comb. & at most "
                            "one of A & B's data out is reg");
    }
    // If only A's address is registered, B can be synchronous only through its data output, and as
    // both ports must be of one kind A has to follow. An unconnected port rules that out.
    if (registered_addresses == 1 &&
        (!m_ram.can_use_data_out_dffs() || a.is_unconnected || b.is_unconnected)) {
        return m_ram.refuse(
            RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ,
            "TDP: RTL_READ_LOGIC_IS_ASYNCHRONOUS: One and only one of port A & B read address is registered");
    }
    const bool has_address_clear = a.address.dff_signals.clear_iterm || b.address.dff_signals.clear_iterm;
    // Only a clear on the registers about to be used counts. With both addresses registered, a
    // clear on a data output is no reason to refuse: it leads to the read address registers being
    // chosen below.
    if (registered_addresses == 2 ? has_address_clear : has_data_out_clear) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_READ_SIGNALS, "Read logic has illegal secondary signals");
    }
    if (registered_addresses < 2) {
        m_ram.use_data_out_dffs();
        return true;
    }

    if (has_data_out_clear || m_ram.has_user_bypass()) m_ram.use_read_address_dffs();
    m_ram.m_use_read_address_dffs = true;
    for (RAM_READ_PORT& read : m_ram.m_read) {
        // Each port is compared with its own address register: data output registers with other
        // control signals are dropped from the description.
        if (read.data_out_dff_signals != read.address.dff_signals) read.forget_data_out_registers();
    }
    // Behind an address register the gate shows each write once it is done, so its old data are delayed new data.
    for (auto& by_writer : m_ram.m_rdw) {
        // The same-port entries are replaced too, so the old-data case in
        // can_keep_same_port_behavior() can't arise after this choice.
        std::ranges::replace(by_writer, CDB_RAM_READ_OLD_DATA, CDB_RAM_READ_DELAYED_NEW_DATA);
    }
    // This exit leaves a trace but no refusal reason, and the rewrites above stay.
    if (!m_ram.m_is_rom || roms_may_use_address) return true;
    m_ram.trace("Is rom and data output regs are not used");
    return false;
}

bool RAM_BLOCK_CHECK::can_keep_same_port_behavior() {
    for (PORT port : BOTH_PORTS) {
        const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = m_ram.m_rdw[port][port];
        // Old data are an obstacle only if all of these fail: a user bypass on the port, support
        // in the family, and reads and writes that exclude each other in time.
        const bool lacks_old_data = behavior == CDB_RAM_READ_OLD_DATA && !m_ram.m_read[port].user_bypass &&
                                    !m_family.ram_can_do_tdp_same_port_old_data() &&
                                    !m_ram.has_exclusive_same_port_read_write_cycles();
        if (lacks_old_data ||
            (behavior == CDB_RAM_READ_DELAYED_NEW_DATA && m_ram.m_use_data_out_dffs_as_read_address_dffs)) {
            return m_ram.refuse(RTL_UNINFERRED_RAM_READ_DURING_WRITE,
                                "Read during write cannot be implemented");
        }
    }
    return true;
}

bool RAM_BLOCK_CHECK::choose_tdp_mode() {
    // Quad port is only the fallback for addresses that true dual port can't take, so
    // m_is_quad_port is left alone when the first test passes.
    if (m_ram.can_addresses_be_used_in_true_dual_port_mode(m_family.tdp_dual_clock_ok)) return true;
    if (!m_family.quad_port_ok || !m_ram.can_addresses_be_used_in_quad_port_mode()) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_TOO_MANY_PORTS, "Too many ports");
    }
    m_ram.trace("True-dual-port cannot be used. Quad-port is allowed");
    m_ram.m_is_quad_port = true;
    return true;
}

// These blocks have no other way to hold what was read.
bool RAM_BLOCK_CHECK::choose_tdp_read_enables() {
    // An enable on one port is enough to need the check below; with none, the description stays as
    // it is.
    if (!m_ram.get_read_enable(PORT_A) && !m_ram.get_read_enable(PORT_B)) return true;
    if (!m_ram.can_use_read_enable(m_family)) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_READ_SIGNALS, "Read logic has illegal secondary signals");
    }
    m_ram.trace("RAM using read enable");
    m_ram.m_read_enable_as_address_ce = true;
    return true;
}

bool RAM_BLOCK_CHECK::is_tdp_dual_clock() const {
    static const bool one_enable_is_fine = cfg_is_on("infer_allow_mismatched_re_if_null", true);
    const RAM_SECONDARY_SIGNALS &a = m_ram.m_comp[PORT_A].signals, &b = m_ram.m_comp[PORT_B].signals;
    if (!rtl_iterms_have_same_source(a.clock_iterm, b.clock_iterm)) return true;
    // Ports on one clock still count as dual-clock when their enables differ. With the option on,
    // a missing enable matches any other: e1 and none give false, while e1 and e2 give true.
    if (one_enable_is_fine && (!a.clock_enable_iterm || !b.clock_enable_iterm)) return false;
    return !rtl_iterms_have_same_source(a.clock_enable_iterm, b.clock_enable_iterm);
}

// Behind an address register the gate shows every write that has happened, and with "new data" even the one
// that is about to.
bool RAM_BLOCK_CHECK::is_tdp_bypass_logic_needed() const {
    return std::ranges::any_of(BOTH_PORTS, [this](PORT port) {
        const CDB_RAM_READ_DURING_WRITE_BEHAVIOR mixed = m_ram.m_rdw[port][other_port(port)];
        // Delayed new data from the other port show the difference: they need no logic here, but
        // they do on the next line, where the address registers are in use.
        if (m_ram.m_use_data_out_dffs_as_read_address_dffs) return mixed == CDB_RAM_READ_NEW_DATA;
        return mixed != CDB_RAM_READ_DONT_CARE || m_ram.m_rdw[port][port] == CDB_RAM_READ_NEW_DATA;
    });
}

bool RAM_BLOCK_CHECK::can_keep_mixed_port_behavior() {
    bool is_defined = m_ram.get_read_during_write_behavior() != CDB_RAM_READ_DONT_CARE,
         needs_old_data = false;
    for (PORT port : BOTH_PORTS) {
        // This is a reference, so the change from delayed to old data is written into the
        // description and stays for later steps.
        CDB_RAM_READ_DURING_WRITE_BEHAVIOR& mixed = m_ram.m_rdw[port][other_port(port)];
        // A register behind the gate takes the word before the delayed data arrives.
        if (mixed == CDB_RAM_READ_DELAYED_NEW_DATA && m_ram.m_use_data_out_dffs_as_read_address_dffs)
            mixed = CDB_RAM_READ_OLD_DATA;
        is_defined |= mixed != CDB_RAM_READ_DONT_CARE || m_ram.m_rdw[port][port] != CDB_RAM_READ_DONT_CARE;
        needs_old_data |= mixed == CDB_RAM_READ_OLD_DATA;
    }
    set_changed_functionality(is_defined);
    if (!needs_old_data || m_family.ram_can_do_tdp_mixed_ports_old_data) return is_change_allowed();
    // From here the test fails on either path. The refusal below is recorded only if the changed
    // behaviour would have been allowed.
    m_ram.m_changed_functionality = RTL_RAM_CHANGED_READ_DURING_WRITE;
    return is_change_allowed() &&
           m_ram.refuse(RTL_UNINFERRED_RAM_READ_DURING_WRITE, "Read during write cannot be implemented");
}

bool RAM_BLOCK_CHECK::are_tdp_widths_legal() const {
    const RAM_GEOMETRY &a = m_write.geometry, &b = m_ram.m_write[PORT_B].geometry;
    const bool is_each_port_even = m_read.geometry == a && m_ram.m_read[PORT_B].geometry == b;
    if (is_each_port_even && a == b) return true;
    // Ports of equal data width may differ in depth without the family's mixed-width support. An
    // 8-bit port A with a 16-bit port B needs tdp_mixed_width_ok.
    const bool may_differ = cfg_is_on("kis_infer_true_dual_port_rams", true) &&
                            (m_family.tdp_mixed_width_ok || a.data_width == b.data_width);
    if (is_each_port_even && may_differ)
        return are_ram_widths_legal(a, b, /*has_byte_enables=*/false);  // each port has its own
    infer_msg_debug("True-dual-port mixed-width RAM is illegal - orvsyncram can not be inferred");
    return false;
}

void RAM_BLOCK_CHECK::set_tdp_comp_signals() {
    for (PORT port : BOTH_PORTS) {
        const RAM_READ_PORT& read = m_ram.m_read[port];
        const RAM_WRITE_PORT& write = m_ram.m_write[port];
        auto& comp = m_ram.m_comp[port];
        // Each port gets one address: that of its write side, or of its read side when it doesn't
        // write.
        comp.address = (write.is_unconnected() ? read.address : write.address).dff_d_iterm_vec;
        comp.rden = m_ram.get_read_enable(port);
        // With a single clock, port B's clock signals aren't filled in here; port A's are set in
        // both cases.
        if (port == PORT_A || m_ram.m_is_dual_clock) comp.clock_signals = comp.signals;
        // This comes after all the behaviour tests, so it affects the connections but not whether
        // the RAM was accepted.
        if (read.is_unconnected) m_ram.m_rdw[port][port] = CDB_RAM_READ_DONT_CARE;  // nobody looks
    }
    m_ram.m_comp_read_signals_a = m_read.address.dff_signals;
}
