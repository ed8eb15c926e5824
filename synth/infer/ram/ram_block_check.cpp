// The shared rules, and the tests for RAMs with one read port.

#include "synth/infer/ram/ram_block_check.h"

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram/ram_registers.h"

// Decides whether a RAM gate can go into a memory block with one read port or into a LUTRAM, and
// prepares the candidate for it. The tests change m_ram as they go: registers that don't fit are
// dropped, a read register is chosen, and flags for single port, dual clock, bypass and read
// enable are set. Later steps read those flags, so the order inside check_orvsyncram() is part of
// the logic. Most broken rules end the test through refuse() with a reason. Clocks, addresses and
// enables go to m_comp once the choices are made.
bool RAM_BLOCK_CHECK::can_orvsyncram_be_used() {
    return traced("", &RAM_BLOCK_CHECK::check_orvsyncram);
}

bool RAM_BLOCK_CHECK::can_true_dual_port_orvsyncram_be_used() {
    return traced("(TDP) ", &RAM_BLOCK_CHECK::check_true_dual_port);
}

bool RAM_BLOCK_CHECK::can_lutram_be_used() {
    return traced("(LUTRAM) ", &RAM_BLOCK_CHECK::check_lutram);
}

bool RAM_BLOCK_CHECK::traced(const char* kind, bool (RAM_BLOCK_CHECK::*test)()) {
    if (!m_ram.m_verbose) return (this->*test)();
    const std::string name = kind + m_ram.get_ram_node()->get_string_hpath();
    infer_msg_debug("______Checking whether SYNC RAM %s can be implemented on hardware", name.c_str());
    const bool answer = (this->*test)();
    infer_msg_debug("______Done checking whether SYNC RAM %s can be implemented on hardware: %s",
                    name.c_str(), answer ? "Y" : "N");
    return answer;
}

// Rules of several kinds of block

void RAM_BLOCK_CHECK::drop_unfit_data_out_dffs() {
    const bool has_enable = m_ram.get_read_enable(PORT_A) || m_ram.get_read_enable(PORT_B);
    // By default an enable on the data-out registers is a problem for a true dual port only, where
    // it must be usable as a read enable. If it isn't, the registers of both ports are given up.
    const bool needs_read_enable =
        m_ram.m_is_true_dual_port || cfg_is_on("rtl_disallow_data_output_clock_enable", false);
    const bool is_enable_unfit = has_enable && needs_read_enable &&
                                 (cfg_is_on("infer_disallow_data_output_clock_enable_tdp", false) ||
                                  !m_ram.can_use_read_enable(m_family));
    if (is_enable_unfit || !m_ram.is_user_bypass_logic_valid()) m_ram.dont_use_data_out_dffs();
}

// False when the registers had to be given up for their clock enable.
bool RAM_BLOCK_CHECK::can_use_read_addr_dffs() {
    bool has_enable = false, has_both_kinds = m_ram.can_use_data_out_dffs();
    for (PORT port : m_ram.get_ports()) {
        const RAM_BUS& address = m_ram.m_read[port].address;
        has_enable |= address.dff_signals.clock_enable_iterm != nullptr;
        has_both_kinds &= address.is_registered();
    }
    if (m_ram.m_is_rom && has_both_kinds) {
        // A ROM is accepted only with data-out registers as its read register, so with both kinds
        // present the address registers go, whatever their enable.
        m_ram.dont_use_read_addr_dffs();
    } else if (!m_ram.m_is_true_dual_port && m_family.read_address_ce_as_address_stall) {
        // Here the address enable, if there is one, becomes a stall instead of costing the
        // registers.
        m_ram.set_address_stall();
    } else if (has_enable) {
        m_ram.dont_use_read_addr_dffs();
        return false;
    }
    return true;
}

bool RAM_BLOCK_CHECK::is_write_logic_legal() {
    bool is_written = false;
    for (PORT port : m_ram.get_ports()) {
        const RAM_WRITE_PORT& write = m_ram.m_write[port];
        if (write.is_unconnected()) continue;
        is_written = true;
        const CDB_SGATE_ITERM* clock = write.we_signals.clock_iterm;
        if (!cdb_is_connected(clock) || clock->is_vcc_or_gnd()) {
            return m_ram.refuse(RTL_UNINFERRED_RAM_ASYNCHRONOUS_WRITE, "Write logic is asynchronous");
        }
        if (write.we_signals.clear_iterm) {
            return m_ram.refuse(RTL_UNINFERRED_RAM_WRITE_CLEARS, "Write logic has illegal secondary signals");
        }
        // Data, address and write enable of a port have to share one set of signals, so a
        // differing clock or enable on any of them ends the test.
        if (write.data_in.dff_signals != write.we_signals || write.address.dff_signals != write.we_signals) {
            return m_ram.refuse(RTL_UNINFERRED_RAM_MIXED_WRITE_SIGNALS, "Write logic has mixed signals");
        }
    }
    return is_written || m_ram.m_is_rom ||
           m_ram.refuse(RTL_UNINFERRED_RAM_ASYNCHRONOUS_WRITE, "Write logic is asynchronous");
}

bool RAM_BLOCK_CHECK::has_to_use_megaram() const {
    constexpr unsigned WIDEST_OTHER_ADDRESS = 12;
    const int type = m_ram.get_ram_block_type();
    // An address of 13 bits is deep, one of 12 is not. The wider of the two sides counts, since
    // mixed widths give the ports different depths.
    const bool is_deep =
        std::max(m_read.geometry.address_width, m_write.geometry.address_width) > WIDEST_OTHER_ADDRESS;
    return type == CDB_RAM_BLOCK_MRAM ||
           (type == CDB_RAM_BLOCK_AUTO && m_family.auto_deep_ram_is_mram && is_deep);
}

bool RAM_BLOCK_CHECK::is_new_data_with_nbe_read_legal() {
    return m_family.ram_can_do_new_data_with_nbe_read(false) || !m_ram.is_new_data_with_nbe_read_needed() ||
           m_ram.refuse(RTL_UNINFERRED_RAM_BYTE_ENABLE_READ_DURING_WRITE,
                        "Read during write cannot be implemented");
}

bool RAM_BLOCK_CHECK::is_byte_enable_legal() const {
    const SUTIL_RAM_LEGALITY_CHECKER checker(m_family.family, m_ram.get_ram_block_type());
    bool is_legal = true;
    for (PORT port : m_ram.get_ports()) {
        const int width = m_ram.m_write[port].geometry.data_width;
        const int count = m_ram.m_write[port].byte_enable.get_innermost().size();
        // The zero test comes first and also guards the division. With 32 data bits and 4 enables,
        // the last argument is 8.
        if (count == 0 || checker.byte_enable_is_legal(width, count, width / count)) continue;
        infer_msg_debug("Byte enable on Port %c is illegal - orvsyncram can not be inferred", "AB"[port]);
        is_legal = false;
    }
    if (!is_legal) m_ram.trace("Byte enable is illegal.");
    return is_legal;
}

bool RAM_BLOCK_CHECK::are_ram_widths_legal(const RAM_GEOMETRY& read, const RAM_GEOMETRY& write,
                                           bool has_byte_enables) const {
    const SUTIL_RAM_LEGALITY_CHECKER checker(m_family.family, m_ram.get_ram_block_type());
    if (checker.mixed_width_ram_is_legal(read.get_depth(), write.get_depth(), read.data_width,
                                         write.data_width, read.address_width, write.address_width,
                                         has_byte_enables)) {
        return true;
    }
    if (m_ram.m_verbose || m_ram.m_is_true_dual_port) {
        infer_msg_debug("Mixed width geometry is illegal - orvsyncram can not be inferred");
    }
    return false;
}

bool RAM_BLOCK_CHECK::has_outputs() const {
    if (opt_is_vec_connected(m_read.get_outermost())) return true;
    infer_msg_debug(" RAM has NO outputs");
    return false;
}

void RAM_BLOCK_CHECK::set_changed_functionality(bool is_behavior_defined) {
    // A dual clock wins over the power-up difference when both apply. It counts as no change if
    // the gate left the result of reading during a write open.
    m_ram.m_changed_functionality = m_ram.m_is_dual_clock && is_behavior_defined ? RTL_RAM_CHANGED_DUAL_CLOCK
                                    : m_ram.m_power_up_differs ? RTL_RAM_CHANGED_MRAM_POWER_UP
                                                               : RTL_RAM_UNCHANGED;
}

bool RAM_BLOCK_CHECK::is_change_allowed() {
    return m_ram.m_changed_functionality == RTL_RAM_UNCHANGED || !m_ram.m_options.strict_recognition ||
           m_ram.refuse(RTL_UNINFERRED_RAM_STRICT_RECOGNITION, "Strict RAM recognition is on");
}

// A memory block with one read port

bool RAM_BLOCK_CHECK::check_orvsyncram() {
    // Both calls can drop registers, so they come before the choice, which could otherwise take
    // ones that don't fit. The second also looks at the data-out registers that the first has
    // left.
    drop_unfit_data_out_dffs();
    const bool has_legal_clock_enable = can_use_read_addr_dffs();
    if (!is_write_logic_legal() || !choose_read_register(has_legal_clock_enable)) return false;

    m_ram.m_power_up_differs = has_to_use_megaram();
    // This depends on the register just chosen, and the bypass and signal steps below read its
    // result.
    m_ram.m_is_single_port = m_ram.can_orvsyncram_be_single_port(m_family);
    if (m_ram.m_is_single_port) m_ram.trace("RAM is in single port mode");
    m_ram.m_is_dual_clock = is_dual_clock();
    if (m_ram.m_is_dual_clock && does_every_read_meet_a_write()) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_READ_DURING_WRITE, "Every read meets a write");
    }
    m_ram.m_pass_through_needed = is_bypass_logic_needed();
    m_ram.m_read_enable_as_address_ce = can_use_read_enable();
    if (m_ram.m_read_enable_as_address_ce) m_ram.trace("RAM using read enable");

    // Fetched after the choice, because use_data_out_dffs() can change delayed new data to old
    // data.
    const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = m_ram.get_read_during_write_behavior();
    if (m_ram.m_pass_through_needed ||
        (m_ram.m_is_single_port && behavior == CDB_RAM_READ_DELAYED_NEW_DATA)) {
        // Bypass logic has to sit between the block's output and the next register, so that
        // register must stay outside. The call does nothing if the data-out registers have become
        // the read register.
        m_ram.dont_use_data_out_dffs();
    }
    set_comp_signals();
    set_changed_functionality(behavior != CDB_RAM_READ_DONT_CARE);

    if (!is_byte_enable_legal()) return false;
    if (m_ram.is_mixed_width() &&
        !are_ram_widths_legal(m_read.geometry, m_write.geometry, m_ram.has_byte_enable()))
        return false;
    return has_outputs() && is_new_data_with_nbe_read_legal() && is_change_allowed();
}

bool RAM_BLOCK_CHECK::choose_read_register(bool has_legal_clock_enable) {
    // The address registers are asked about first. A false answer can mean that they are missing
    // or that the data-out registers suit better, so the next branch tests the latter on its own.
    if (m_ram.should_use_read_address_registers(m_family)) {
        m_ram.use_read_address_dffs();
    } else if (m_ram.can_use_data_out_dffs()) {
        m_ram.use_data_out_dffs();
    } else if (!has_legal_clock_enable) {
        // The flag only picks the reason: address registers were there but had been dropped for
        // their enable.
        return m_ram.refuse(RTL_UNINFERRED_RAM_READ_SIGNALS, "Read logic has illegal secondary signals");
    } else {
        return m_ram.refuse(
            RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ,
            "SDP: RTL_READ_LOGIC_IS_ASYNCHRONOUS: neither read address nor data out is registered");
    }
    if (m_ram.m_is_rom && !m_ram.m_use_data_out_dffs_as_read_address_dffs) return false;
    return can_aclear_be_emulated() ||
           m_ram.refuse(RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ, "Read logic aclear cannot be emulated");
}

bool RAM_BLOCK_CHECK::can_aclear_be_emulated() const {
    const bool has_to_use_aclear_emulation =
        m_ram.m_emulate_read_address_clear || m_ram.m_emulate_data_out_clear;
    return !has_to_use_aclear_emulation || !cfg_is_on("rtl_disallow_ram_clear_emulation", false);
}

// A ROM has its enable on its only clock.
bool RAM_BLOCK_CHECK::can_use_read_enable() const {
    return !m_ram.m_is_rom && m_ram.can_use_read_enable(m_family);
}

// An enable that can't be a read enable needs a clock input of its own.
bool RAM_BLOCK_CHECK::is_dual_clock() const {
    if (m_ram.m_is_rom) return false;
    const RAM_SECONDARY_SIGNALS& read = m_read.address.dff_signals;
    if (!rtl_iterms_have_same_source(read.clock_iterm, m_write.we_signals.clock_iterm)) return true;
    return read.clock_enable_iterm && !can_use_read_enable();
}

// A block with two clock inputs promises nothing for a word that is being written: here for none at all.
bool RAM_BLOCK_CHECK::does_every_read_meet_a_write() const {
    const RAM_SECONDARY_SIGNALS& read = m_read.address.dff_signals;
    CDB_SGATE_ITERM* enable = read.clock_enable_iterm;
    // A write at each read needs the whole word written, hence no byte enables, and a write enable
    // that is constantly on or follows the read enable. With the same clock and address as well,
    // no read would be left with a defined word.
    const bool is_written_at_each_read =
        !m_ram.has_byte_enable() &&
        (m_write.we_iterm->is_vcc() || rtl_iterms_have_same_source(enable, m_write.we_iterm) ||
         check_for_unoptimized_read_enable(enable, m_write.we_iterm));
    return m_ram.get_read_during_write_behavior() != CDB_RAM_READ_DONT_CARE && is_written_at_each_read &&
           rtl_iterms_have_same_source(read.clock_iterm, m_write.we_signals.clock_iterm) &&
           rtl_iterm_vectors_have_same_source(m_read.address.dff_d_iterm_vec,
                                              m_write.address.dff_d_iterm_vec);
}

// A block's read register samples before the write; the gate may show what is written.
bool RAM_BLOCK_CHECK::is_bypass_logic_needed() const {
    if (m_ram.m_is_dual_clock) return false;
    const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = m_ram.get_read_during_write_behavior();
    const bool has_address_register = !m_ram.m_use_data_out_dffs_as_read_address_dffs;
    // New data needs a bypass whichever register was chosen, even on a single port. Old data needs
    // one here only behind address registers; former data-out registers sample the word before the
    // write.
    if (behavior == CDB_RAM_READ_NEW_DATA || (behavior == CDB_RAM_READ_OLD_DATA && has_address_register))
        return true;
    if (m_ram.m_is_single_port && m_family.single_port_needs_no_bypass) return false;
    return m_read.user_bypass || (behavior == CDB_RAM_READ_DELAYED_NEW_DATA && has_address_register);
}

void RAM_BLOCK_CHECK::set_comp_signals() {
    const RAM_BUS& address = m_read.address;
    auto& writing = m_ram.m_comp[PORT_A];
    writing.signals = writing.clock_signals = m_write.we_signals;
    writing.address = m_write.address.dff_d_iterm_vec;
    m_ram.m_comp_read_signals_a = address.dff_signals;

    // For a single port or a ROM this is port A again, so the address set above is overwritten; in
    // a single port the two have the same sources. Otherwise port B reads.
    auto& reading = m_ram.m_comp[m_ram.m_is_single_port || m_ram.m_is_rom ? PORT_A : PORT_B];
    reading.address = address.dff_d_iterm_vec;
    reading.addressstall = m_ram.m_address_stall_a;
    // With a single clock the write side's signals already stand in port A, so nothing is set for
    // the read side.
    if (m_ram.m_is_rom || m_ram.m_is_dual_clock) reading.clock_signals = address.dff_signals;
    if (m_ram.m_read_enable_as_address_ce) reading.rden = address.dff_signals.clock_enable_iterm;
    if (m_ram.m_is_rom) m_write.geometry = m_read.geometry;  // the instance's port A reads
}

// An MLAB

bool RAM_BLOCK_CHECK::is_lutram_shape() const {
    // The registered data inputs must cover the whole word: 7 of them for a word of 8 bits fail
    // the shape.
    const bool has_whole_write_side = m_write.data_in.dff_d_iterm_vec.size() == m_read.geometry.data_width;
    // An address register with a clear has to stay outside.
    const bool has_own_clear =
        m_read.address.dff_signals.clear_iterm && m_read.address.is_registered_inside();
    return m_read.geometry == m_write.geometry && has_whole_write_side && !m_ram.has_byte_enable() &&
           !has_own_clear;
}

bool RAM_BLOCK_CHECK::check_lutram() {
    RAM_BUS& address = m_read.address;
    m_ram.adjust_read_during_write_behavior();
    const bool is_fit = is_lutram_shape() || m_ram.refuse(RTL_UNINFERRED_RAM_NOT_IN_MLAB);
    // A clear on registers inside the gate counts against the shape. Registers outside it are
    // simply left in the surrounding logic, and the gate's address is then taken as unregistered.
    if (address.dff_signals.clear_iterm && !address.is_registered_inside()) address.forget_registers();
    if (!is_fit || (m_ram.m_is_rom && !cfg_is_on("opt_preserve_mlab_ramstyle_on_rom", true))) return false;
    if (!is_write_logic_legal()) return false;

    // Behind address registers a second stage stays only if its signals equal theirs; a user's
    // bypass logic rules it out in any case.
    if (m_read.user_bypass ||
        (address.is_registered() && m_read.data_out_dff_signals != address.dff_signals)) {
        m_read.forget_data_out_registers();
    }
    const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = m_ram.get_read_during_write_behavior();
    const bool is_defined = behavior != CDB_RAM_READ_DONT_CARE;
    // New data is refused outright. Old data and delayed new data need registers behind the gate,
    // while don't care passes without them.
    if (behavior == CDB_RAM_READ_NEW_DATA || (is_defined && !m_read.is_data_out_registered())) {
        return m_ram.refuse(RTL_UNINFERRED_RAM_READ_DURING_WRITE);
    }

    // If both stages are left, their signals are equal, so those of the address registers speak
    // for both.
    const RAM_SECONDARY_SIGNALS& read =
        address.is_registered() ? address.dff_signals : m_read.data_out_dff_signals;
    // With no register on either side the read has no clock, so it can't differ from the write's.
    m_ram.m_is_dual_clock = read.is_clock_connected() &&
                            !rtl_iterms_have_same_source(read.clock_iterm, m_write.we_signals.clock_iterm);
    set_changed_functionality(is_defined);
    if (!is_change_allowed() || !has_outputs()) return false;

    m_ram.m_comp[PORT_A] = {m_write.we_signals, m_write.we_signals, m_write.address.get_outermost()};
    m_ram.m_comp[PORT_B] = {{}, read, address.get_outermost()};
    m_ram.m_comp_read_signals_a = read;
    return true;
}
