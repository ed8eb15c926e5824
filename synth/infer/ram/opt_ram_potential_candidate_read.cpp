// Choosing the registers that make the read synchronous, and what follows from the choice.

#include <algorithm>
#include <utility>

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"

// Picks which registers around a RAM gate become the block's read register, moves the ports'
// signals to match, and answers questions that depend on that pick. The decision weighs port A's
// signals against the write port and then holds for both ports. Either the address registers are
// used as found, or the data-out registers move into the address fields, so that later code finds
// the read clock and enable in address.dff_signals in both cases. The flag
// m_use_data_out_dffs_as_read_address_dffs tells the two apart. The choice has to be made before
// asking whether the block can be single port.
static bool have_same_clock(const RAM_SECONDARY_SIGNALS& a, const RAM_SECONDARY_SIGNALS& b) {
    return rtl_iterms_have_same_source(a.clock_iterm, b.clock_iterm);
}

static bool have_same_enable(const RAM_SECONDARY_SIGNALS& a, const RAM_SECONDARY_SIGNALS& b) {
    return rtl_iterms_have_same_source(a.clock_enable_iterm, b.clock_enable_iterm);
}

// The choice

bool OPT_RAM_POTENTIAL_CANDIDATE::should_use_read_address_registers(const RTL_FAMILY_INFO& family) const {
    const RAM_READ_PORT& read = m_read[PORT_A];
    if (!read.address.is_registered()) return false;
    if (!can_use_data_out_dffs() || cfg_is_on("rtl_dont_fixup_raddr_reg_and_data_out_reg_selection", false))
        return true;

    const RAM_SECONDARY_SIGNALS &write = m_write[PORT_A].we_signals, &address = read.address.dff_signals,
                                &data = read.data_out_dff_signals;
    // The write port is the yardstick for both kinds of register. A data-out enable that differs
    // from the write's still fits if the block can take it as a read enable.
    const bool address_differs = !have_same_clock(address, write) || !have_same_enable(address, write);
    const bool data_differs =
        !have_same_clock(data, write) || (!have_same_enable(data, write) && !can_use_read_enable(family));
    const BEHAVIOR behavior = get_read_during_write_behavior();
    const bool only_address_keeps_behavior =
        behavior != CDB_RAM_READ_DONT_CARE && !address_differs && data_differs && !has_no_rw_check();
    // Address registers with a clear that the data-out registers lack would need it emulated, so
    // they are taken only if nothing else keeps a defined behavior.
    if (address.clear_iterm && !data.clear_iterm) return only_address_keeps_behavior;
    if (behavior == CDB_RAM_READ_DONT_CARE || (address_differs && data_differs)) return true;
    // Just one of the two differs here. If it is the address, the answer is false and the data-out
    // registers win; if it is the data, the address registers win unless has_no_rw_check() is
    // true.
    if (address_differs || data_differs) return only_address_keeps_behavior;
    // Both fit the write port from here on: new data takes the address registers, and old data the
    // data-out registers, which by themselves need no bypass for it.
    if (behavior != CDB_RAM_READ_DELAYED_NEW_DATA) return behavior == CDB_RAM_READ_NEW_DATA;
    return can_be_single_port_when_both_ra_do_reg(family) || family.delayed_new_data_read_ok;
}

void OPT_RAM_POTENTIAL_CANDIDATE::use_read_address_dffs() {
    if (!m_read[PORT_A].address.is_registered()) INFER_FAIL("port_a_has_rd_addr_dffs()");
    trace("Using read address DFF for sync read");
    m_emulate_read_address_clear = m_read[PORT_A].address.dff_signals.clear_iterm;
    m_use_read_address_dffs = true;

    // The block's second register has no controls, and nothing can stand between the two.
    auto is_plain = [this](PORT port) {
        const RAM_READ_PORT& read = m_read[port];
        return !read.is_data_out_registered() ||
               read.data_out_dff_signals == RAM_SECONDARY_SIGNALS{read.address.dff_signals.clock_iterm};
    };
    const bool needs_logic_between = m_emulate_read_address_clear || has_user_bypass() ||
                                     (m_read[PORT_A].is_data_out_registered() &&
                                      get_read_during_write_behavior() == CDB_RAM_READ_OLD_DATA);
    // The data-out registers stay for both ports or for neither: a clock enable on port B's alone
    // makes port A lose its own too.
    if (needs_logic_between || !std::ranges::all_of(get_ports(), is_plain)) dont_use_data_out_dffs();
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_use_data_out_dffs() const {
    for (PORT port : get_ports()) {
        const RAM_READ_PORT& read = m_read[port];
        if (read.is_unconnected && has_one_reg_read_dout_and_two_write_ports()) continue;
        if (!read.is_data_out_registered() || read.address.iterm_vec.size() != read.geometry.address_width)
            return false;
    }
    return true;
}

// Registering the address instead of the data gives the same word in the same cycle.
void OPT_RAM_POTENTIAL_CANDIDATE::use_data_out_dffs() {
    INFER_ASSERT(can_use_data_out_dffs());
    trace("Using data out DFF for sync read");
    m_emulate_data_out_clear = m_read[PORT_A].data_out_dff_signals.clear_iterm;
    m_use_data_out_dffs_as_read_address_dffs = m_use_read_address_dffs = true;
    // An enable that set_address_stall() took from the address registers has no use once those
    // registers stay outside the block.
    m_address_stall_a = nullptr;
    adjust_read_during_write_behavior();
    for (PORT port : get_ports()) {
        RAM_READ_PORT& read = m_read[port];
        // From here on the address fields describe the former data-out registers, and what fed the
        // gate's address becomes their data input. Registers found earlier in front of the address
        // thus stay outside as ordinary logic. The exchanges empty the old fields, so the same
        // registers are not counted again as an output stage.
        read.address.dff_signals = std::exchange(read.data_out_dff_signals, {});
        read.address.dff_d_iterm_vec = std::exchange(read.address.iterm_vec, {});
        read.ram_data_out_oterm_vec = std::exchange(read.data_out_dff_oterm_vec, {});
        // The user's multiplexers hide whether the gate gives old or delayed data.
        if (read.user_bypass && m_rdw[port][port] == CDB_RAM_READ_DELAYED_NEW_DATA)
            m_rdw[port][port] = CDB_RAM_READ_OLD_DATA;
    }
}

void OPT_RAM_POTENTIAL_CANDIDATE::dont_use_data_out_dffs() {
    if (m_use_data_out_dffs_as_read_address_dffs) return;  // they are address registers now
    for (RAM_READ_PORT& read : m_read) read.forget_data_out_registers();
}

void OPT_RAM_POTENTIAL_CANDIDATE::dont_use_read_addr_dffs() {
    for (RAM_READ_PORT& read : m_read) read.address.forget_registers();
}

void OPT_RAM_POTENTIAL_CANDIDATE::set_address_stall() {
    m_address_stall_a = std::exchange(m_read[PORT_A].address.dff_signals.clock_enable_iterm, nullptr);
}

// Read enables

// Of the data-out registers that serve, or may yet serve, as the read register.
const RAM_SECONDARY_SIGNALS& OPT_RAM_POTENTIAL_CANDIDATE::get_data_out_signals(PORT port) const {
    static const RAM_SECONDARY_SIGNALS NONE;
    // The signals have moved by now, so they are looked up under the address. Once real address
    // registers are chosen no such register is left, and the empty static object gives callers a
    // reference that stays valid.
    if (m_use_data_out_dffs_as_read_address_dffs) return m_read[port].address.dff_signals;
    return m_use_read_address_dffs ? NONE : m_read[port].data_out_dff_signals;
}

CDB_SGATE_ITERM* OPT_RAM_POTENTIAL_CANDIDATE::get_read_enable(PORT port) const {
    return get_data_out_signals(port).clock_enable_iterm;
}

bool OPT_RAM_POTENTIAL_CANDIDATE::has_same_read_write_clocks() const {
    return std::ranges::all_of(get_ports(), [this](PORT port) {
        const RAM_SECONDARY_SIGNALS& write = m_write[port].we_signals;
        return m_read[port].is_unconnected || write.clock_iterm->is_vcc_or_gnd() ||
               have_same_clock(write, m_read[port].address.dff_signals) ||
               have_same_clock(write, get_data_out_signals(port));
    });
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_use_read_enable(const RTL_FAMILY_INFO& family) const {
    static const bool roms_may = cfg_is_on("infer_allow_rom_read_enable", true);
    if (!family.can_use_read_enable() || (m_is_rom && !roms_may)) return false;
    const bool has_clear =
        get_data_out_signals(PORT_A).clear_iterm || get_data_out_signals(PORT_B).clear_iterm;
    // Only a true dual port can't: of any other RAM the clear is emulated outside the block.
    if (m_is_true_dual_port && (has_clear || has_byte_enable() || is_mixed_width_tdp())) return false;
    return (get_read_enable(PORT_A) || get_read_enable(PORT_B)) && has_same_read_write_clocks();
}

// One address for reads and writes

bool OPT_RAM_POTENTIAL_CANDIDATE::is_new_data_with_nbe_read_needed(PORT port) const {
    const BEHAVIOR behavior = m_rdw[port][port];
    // Old data from former data-out registers is exempt. With new data, or with old data behind
    // address registers, a byte-enabled write still needs the ability.
    const bool reads_old_data = behavior == CDB_RAM_READ_OLD_DATA && m_use_data_out_dffs_as_read_address_dffs;
    return m_write[port].has_byte_enable() && behavior != CDB_RAM_READ_DONT_CARE && !reads_old_data;
}

bool OPT_RAM_POTENTIAL_CANDIDATE::is_new_data_with_nbe_read_needed() const {
    return (m_is_true_dual_port || m_is_single_port) &&
           (is_new_data_with_nbe_read_needed(PORT_A) || is_new_data_with_nbe_read_needed(PORT_B));
}

bool OPT_RAM_POTENTIAL_CANDIDATE::has_one_address(const RTL_FAMILY_INFO& family) const {
    const RAM_BUS &read = m_read[PORT_A].address, &write = m_write[PORT_A].address;
    if (!have_same_clock(read.dff_signals, write.dff_signals) ||
        !have_same_enable(read.dff_signals, write.dff_signals))
        return false;
    if (!family.ram_can_do_new_data_with_nbe_read(false) && is_new_data_with_nbe_read_needed(PORT_A))
        return false;
    // The data inputs of the registers are compared, not their outputs, so two separate register
    // banks fed by the same address count as one address.
    return !is_mixed_width() &&
           rtl_iterm_vectors_have_same_source(read.dff_d_iterm_vec, write.dff_d_iterm_vec);
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_be_single_port_when_both_ra_do_reg(
    const RTL_FAMILY_INFO& family) const {
    return have_same_clock(m_read[PORT_A].data_out_dff_signals, m_write[PORT_A].we_signals) &&
           has_one_address(family);
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_orvsyncram_be_single_port(const RTL_FAMILY_INFO& family) const {
    if (m_address_stall_a || !has_one_address(family)) return false;
    if (m_read[PORT_A].user_bypass) return true;
    const BEHAVIOR behavior = get_read_during_write_behavior();
    // Old data behind address registers rules out a single port. Behind former data-out registers
    // it is allowed if the family can do it, and new data is ruled out instead.
    if (!m_use_data_out_dffs_as_read_address_dffs) return behavior != CDB_RAM_READ_OLD_DATA;
    return family.ram_can_do_single_port_old_data && behavior != CDB_RAM_READ_NEW_DATA;
}
