// Arranging the four sides of a true dual port, so that each port has one address.

#include <algorithm>

#include "host/common/cfg.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"

// Swaps the write or read sides of a true dual port until a port reads at the address where it
// writes, then tells which port modes its addresses and signals permit. Each swap also moves the
// matching part of m_rdw, so that the table goes on describing the same pairs of sides.
// make_rw_ports_match() may instead reduce the RAM to port A. The quad port check compares clocks
// with the signals that the true dual port check stores in m_comp, so those have to be filled in
// first.
static bool check_for_same_source(const RAM_ITERMS& a, const RAM_ITERMS& b) {
    return !a.empty() && rtl_iterm_vectors_have_same_source(a, b);
}

// The read address may match before its registers or at their D inputs, since a gate that
// registers the address fills only the latter. An empty vector matches nothing.
bool OPT_RAM_POTENTIAL_CANDIDATE::reads_at(PORT read, PORT write) const {
    const RAM_BUS& address = m_read[read].address;
    const RAM_ITERMS& written = m_write[write].address.get_innermost();
    return check_for_same_source(address.iterm_vec, written) ||
           check_for_same_source(address.dff_d_iterm_vec, written);
}

void OPT_RAM_POTENTIAL_CANDIDATE::swap_a_and_b_wr_inputs() {
    trace("Swapping write ports for RAM");
    std::swap(m_write[PORT_A], m_write[PORT_B]);
    // The writer is the second index, so the two entries trade places for each reader.
    for (PORT read : BOTH_PORTS) std::swap(m_rdw[read][PORT_A], m_rdw[read][PORT_B]);
}

void OPT_RAM_POTENTIAL_CANDIDATE::swap_a_and_b_outputs() {
    trace("Swapping output ports for RAM");
    std::swap(m_read[PORT_A], m_read[PORT_B]);
    // The reader is the first index, so whole rows trade places: [A][B] now holds what was [B][B].
    std::swap(m_rdw[PORT_A], m_rdw[PORT_B]);
}

void OPT_RAM_POTENTIAL_CANDIDATE::check_for_unconnected_outputs_and_swap() {
    if (!m_is_true_dual_port) return;
    for (PORT port : BOTH_PORTS) {
        const PORT other = other_port(port);
        const bool is_only_reader = !m_read[port].is_unconnected && m_read[other].is_unconnected;
        const bool is_only_writer = !m_write[port].is_unconnected() && m_write[other].is_unconnected() &&
                                    !m_read[port].is_unconnected && !m_read[other].is_unconnected;
        // If only A is read, at the address where B writes, crossing the outputs gives B both
        // sides. The same helps when only one port writes and the other port reads at its address.
        const bool is_crossed =
            (is_only_reader && reads_at(port, other)) || (is_only_writer && reads_at(other, port));
        if (!is_crossed || reads_at(port, port)) continue;
        cross_outputs();
        // One crossing is enough; a second would undo the first.
        break;
    }
    for (PORT port : BOTH_PORTS) {
        // An unused side follows the used side of its own port, so that is_mixed_width_tdp()
        // compares widths that matter.
        if (m_read[port].is_unconnected) {
            m_read[port].geometry = m_write[port].geometry;
        } else if (m_write[port].is_unconnected()) {
            m_write[port].geometry = m_read[port].geometry;
        }
    }
}

// Pass-through logic belongs to the write side of its own port, which stays behind.
void OPT_RAM_POTENTIAL_CANDIDATE::cross_outputs() {
    if (has_user_bypass()) dont_use_data_out_dffs();
    swap_a_and_b_outputs();
}

void OPT_RAM_POTENTIAL_CANDIDATE::make_rw_ports_match() {
    // Port A doesn't write and at most one port is read, so one write side and one read side
    // remain. Both are brought to port A and the RAM stops being true dual port.
    if (m_write[PORT_A].is_unconnected() &&
        (m_read[PORT_A].is_unconnected || m_read[PORT_B].is_unconnected)) {
        swap_a_and_b_wr_inputs();
        if (m_read[PORT_A].is_unconnected) swap_a_and_b_outputs();
        return forget_port_b();
    }
    check_for_unconnected_outputs_and_swap();

    // The address of a side that is not in use says nothing.
    auto is_pair = [this](PORT read, PORT write) {
        return !m_read[read].is_unconnected && !m_write[write].is_unconnected() && reads_at(read, write);
    };
    // One port that reads where it writes is enough to leave the arrangement alone.
    if (is_pair(PORT_A, PORT_A) || is_pair(PORT_B, PORT_B)) return;
    if (!is_pair(PORT_A, PORT_B) && !is_pair(PORT_B, PORT_A))
        return trace("Read-write ports still don't match!");
    cross_outputs();
    check_for_unconnected_outputs_and_swap();  // for the geometries
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_addresses_be_used_in_true_dual_port_mode(bool is_dual_clock_ok) {
    static const bool forbids_enable = cfg_is_on("infer_disallow_data_output_clock_enable_tdp", false);
    static const bool rom_has_clock_only = cfg_is_on("infer_rom_keep_write_signals_gnd", true);
    bool is_possible = true;
    for (PORT port : BOTH_PORTS) {
        const RAM_WRITE_PORT& write = m_write[port];
        const RAM_BUS& address = m_read[port].address;
        RAM_SECONDARY_SIGNALS read_signals = address.dff_signals;
        if (write.is_unconnected()) {
            // Such a ROM keeps only the clock; clock enable and clear are left out of the port's
            // signals.
            if (m_is_rom && !is_dual_clock_ok && rom_has_clock_only)
                read_signals = {read_signals.clock_iterm};
            m_comp[port].signals = read_signals;
            continue;
        }
        m_comp[port].signals = write.we_signals;
        if (m_read[port].is_unconnected) continue;
        // get_write_logic() gives the write signals no clock enable, so one left on the read side
        // would make the comparison below fail.
        if (!forbids_enable) read_signals.clock_enable_iterm = nullptr;  // it becomes the read enable
        // A failure doesn't end the loop, so m_comp gets its signals for both ports whatever the
        // answer.
        is_possible &=
            read_signals == write.we_signals &&
            rtl_iterm_vectors_have_same_source(address.dff_d_iterm_vec, write.address.dff_d_iterm_vec);
    }
    return is_possible;
}

bool OPT_RAM_POTENTIAL_CANDIDATE::can_addresses_be_used_in_quad_port_mode() const {
    const size_t width = m_write[PORT_A].address.dff_d_iterm_vec.size();
    for (PORT port : BOTH_PORTS) {
        const RAM_BUS& address = m_read[port].address;
        // All four addresses must be registered and as wide as write address A. An unregistered
        // one has no D inputs, so its size is 0 and it fails against a width of 10.
        if (address.dff_d_iterm_vec.size() != width || m_write[port].address.dff_d_iterm_vec.size() != width)
            return false;
        if (m_rdw[port][PORT_A] != CDB_RAM_READ_DONT_CARE || m_rdw[port][PORT_B] != CDB_RAM_READ_DONT_CARE)
            return false;
        // A port has two addresses, but still one clock.
        const bool has_one_clock =
            rtl_iterms_have_same_source(address.dff_signals.clock_iterm, m_comp[port].signals.clock_iterm);
        if (!has_one_clock && !m_read[port].is_unconnected) return false;
    }
    return !is_mixed_width_tdp();
}

bool OPT_RAM_POTENTIAL_CANDIDATE::has_one_reg_read_dout_and_two_write_ports() const {
    if (m_write[PORT_A].is_unconnected() || m_write[PORT_B].is_unconnected()) return false;
    // Both ports write here, so what remains is to find a registered output whose other port isn't
    // read.
    return std::ranges::any_of(BOTH_PORTS, [this](PORT port) {
        return m_read[port].is_data_out_registered() && m_read[other_port(port)].is_unconnected;
    });
}

bool OPT_RAM_POTENTIAL_CANDIDATE::has_exclusive_same_port_read_write_cycles() {
    for (PORT port : BOTH_PORTS) {
        // An unread port can't collide with its own write and counts as exclusive. The loop stores
        // the answer for both ports before they are combined, so neither is left out when the
        // other fails.
        m_read[port].exclusive_rw =
            m_read[port].is_unconnected ||
            infer_check_for_excl_signals(m_write[port].we_iterm, get_read_enable(port));
    }
    return m_read[PORT_A].exclusive_rw && m_read[PORT_B].exclusive_rw;
}
