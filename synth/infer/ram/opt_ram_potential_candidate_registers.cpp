// Searching for the registers in front of a RAM gate and behind it.

#include <algorithm>
#include <unordered_set>

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"
#include "synth/infer/ram/ram_registers.h"

// In front of it

static bool feeds_several_gates_and_one_twice(const CDB_SGATE_OTERM* q) {
    // The set keeps one entry per gate, so fewer entries than fanouts means that some gate is fed
    // more than once. Three fanouts to two gates give 2 > 1 and 2 != 3, hence true; two fanouts
    // into one single gate give false.
    std::unordered_set<const CDB_SGATE_NODE*> gates;
    for (unsigned i = 0; i < q->get_fanout_count(); ++i) gates.insert(q->get_fanout(i)->get_my_node());
    return gates.size() > 1 && gates.size() != q->get_fanout_count();
}

bool OPT_RAM_POTENTIAL_CANDIDATE::feeds_a_gate_twice(const CDB_SGATE_OTERM* q) const {
    if (!m_feeds_a_gate_twice) return feeds_several_gates_and_one_twice(q);
    // The cache is optional. try_emplace() adds an empty answer for a new output and leaves a
    // known one alone, so the fanouts are walked once for each output.
    const auto [answer, is_new] = m_feeds_a_gate_twice->try_emplace(q);
    if (is_new) answer->second = feeds_several_gates_and_one_twice(q);
    return answer->second;
}

void OPT_RAM_POTENTIAL_CANDIDATE::find_valid_dffs_on_iterms(RAM_BUS& bus) const {
    const bool is_wary =
        infer_as_sync_ram(m_gate) && get_read_during_write_behavior() == CDB_RAM_READ_DONT_CARE;
    // Both are collected on the side and handed to the bus after the last bit has passed, so a
    // return in the middle leaves the bus as it was.
    RAM_ITERMS d_inputs;
    RAM_SECONDARY_SIGNALS group;
    for (CDB_SGATE_ITERM* iterm : bus.iterm_vec) {
        CDB_SGATE_NODE* driver = infer_get_driver(iterm);
        if (iterm->is_gnd() || infer_is_any_value(driver)) {
            // A constant bit has no register but keeps its place: with bit 2 tied to ground, a
            // four-bit address still gives four entries, and later comparisons with the write
            // address line up bit by bit.
            d_inputs.push_back(iterm);
            continue;
        }
        if (iterm->is_inverted() || !opt_dff_can_be_used_to_infer(driver)) return;
        if (infer_is_power_up_one(driver) || !check_ram_secondary_signals(driver, group)) {
            return trace("Port is not registered due to invalid secondary signals");
        }
        if (is_wary && feeds_a_gate_twice(iterm->get_source())) {
            return trace(
                "Port is not registered due to possible mistake in connection with RAM/ROM and multiple "
                "other fanout nodes");
        }
        d_inputs.push_back(sutil_get_dff_data(driver));
    }
    bus.dff_d_iterm_vec = std::move(d_inputs);
    bus.dff_signals = group;
}

void OPT_RAM_POTENTIAL_CANDIDATE::find_read_address_dffs(RAM_BUS& address) const {
    find_valid_dffs_on_iterms(address);
    if (!address.is_registered()) address.forget_registers();  // constants give no clock to read with
}

// A port of a true dual port has one address register, without controls, for reads and writes.
bool OPT_RAM_POTENTIAL_CANDIDATE::can_tdp_keep_read_address_dffs(PORT port) const {
    const RAM_BUS& address = m_read[port].address;
    if (address.dff_signals.clock_enable_iterm || address.dff_signals.clear_iterm) return false;
    if (m_write[port].is_unconnected()) return true;
    // The two read ports may yet change places.
    const bool may_be_any_address =
        port == PORT_A && is_mixed_width_tdp() && m_write[PORT_B].is_unconnected();
    // Either write port will do while both read ports are in use; otherwise the registers must
    // match the write on their own port.
    const bool may_be_crossed = !m_read[PORT_A].is_unconnected && !m_read[PORT_B].is_unconnected;
    return std::ranges::any_of(BOTH_PORTS, [&](PORT writer) {
        const RAM_WRITE_PORT& write = m_write[writer];
        return (writer == port || may_be_crossed) &&
               rtl_iterms_have_same_source(address.dff_signals.clock_iterm, write.we_signals.clock_iterm) &&
               (may_be_any_address ||
                rtl_iterm_vectors_have_same_source(address.dff_d_iterm_vec, write.address.dff_d_iterm_vec));
    });
}

// Behind it

bool OPT_RAM_POTENTIAL_CANDIDATE::find_valid_dffs_on_output_port(PORT port) {
    RAM_READ_PORT& read = m_read[port];
    CDB_SGATE_ITERM* select = nullptr;  // that all the pass-through logic shares
    bool has_plain_bits = false;
    for (unsigned bit = 0; bit < read.ram_data_out_oterm_vec.size(); ++bit) {
        CDB_SGATE_OTERM* output = read.ram_data_out_oterm_vec[bit];
        CDB_SGATE_NODE* load = infer_get_only_load(output);
        CDB_SGATE_OTERM* q = nullptr;
        if (sutil_is_a_mux(load)) {
            q = find_output_register_on_bypass_mux(output->get_fanout(0), port, bit, select);
            read.user_bypass = true;
        } else if (load) {
            q = find_output_register(output, read.data_out_dff_signals);
            has_plain_bits = true;
        }
        // A null goes in as well, so entry n stays with bit n. An output without fanout may keep
        // its null; for any other bit it fails the port.
        read.data_out_dff_oterm_vec.push_back(q);
        if (q || output->has_fanout_exactly(0)) continue;
        if (m_verbose && sutil_is_a_dff(load)) {
            infer_msg_debug(" find_valid_dffs_on_output_port() failed secondary signal check at port %u",
                            bit);
        } else if (m_verbose) {
            infer_msg_debug(" find_valid_dffs_on_output_port() failed port registered check at %u", bit);
        }
        return false;
    }
    if (select) {
        if (read.data_out_dff_signals.clock_enable_iterm) return false;  // a block has no second enable
        read.data_out_dff_signals.clock_enable_iterm = select;
    }
    // A port has multiplexers on all its used bits or on none. If bit 0 goes through one and bit 1
    // straight to a register, the answer is false.
    return !read.user_bypass || !has_plain_bits;
}

void OPT_RAM_POTENTIAL_CANDIDATE::get_read_logic() {
    const bool checks_address =
        m_is_true_dual_port && !cfg_is_on("rtl_dont_check_raddr_reg_in_tdp_mode", false);
    for (PORT port : get_ports()) {
        RAM_READ_PORT& read = m_read[port];
        if (!read.address.is_registered()) {
            if (m_verbose) {
                infer_msg_debug(
                    "get_synchronous_ram_read_address: possible read address registers are external to SYNC "
                    "RAM node%s",
                    read.gate_port == PORT_B ? " -- port B" : "");
            }
            find_read_address_dffs(read.address);
            // In a true dual port the registers may be found and still not fit the block; they are
            // dropped here so that no later step picks them.
            if (checks_address && !can_tdp_keep_read_address_dffs(port)) read.address.forget_registers();
        }
        const bool is_found = find_valid_dffs_on_output_port(port);
        // The search writes to the port bit by bit and can stop halfway, so a failure has to wipe
        // what it left.
        if (!is_found) read.forget_data_out_registers();
        trace(is_found ? "Found valid registers for output port"
                       : "Cannot find valid registers for output port");
    }
    if (!m_verbose) return;
    for (PORT port : BOTH_PORTS) {
        infer_msg_debug("User bypass logic on port %c %s", "AB"[port],
                        m_read[port].user_bypass ? "exists" : "does not exist");
    }
}

// Inside a register bank

static CDB_SGATE_NODE* get_plain_driver(const CDB_SGATE_ITERM* iterm) {
    return iterm && !iterm->is_inverted() ? infer_get_driver(iterm) : nullptr;
}

// A word waits for its turn in one of two ways: a multiplexer feeds its value back at data input 0,
static CDB_SGATE_NODE* get_hold_mux(CDB_SGATE_NODE* dff) {
    // The register's own value must arrive at input 0, so select 0 keeps the word and select 1
    // loads it. That is why find_ram_write_logic() can take DATA_1 as the data.
    CDB_SGATE_NODE* mux = get_plain_driver(sutil_get_dff_data(dff));
    return sutil_is_a_mux(mux) && get_plain_driver(mux->get_iterm(CDB_SGATE_MUX::DATA_0)) == dff ? mux
                                                                                                 : nullptr;
}

// or a two-input AND stands at its clock enable.
static CDB_SGATE_NODE* get_enable_gate(CDB_SGATE_NODE* dff) {
    CDB_SGATE_NODE* gate = get_plain_driver(sutil_get_dff_enable(dff));
    return infer_is_comb(gate, CDB_SGATE_COMB::AND) && gate->get_iterm_count() == 2 ? gate : nullptr;
}

bool OPT_RAM_POTENTIAL_CANDIDATE::check_ram_bit_dff_secondary_signals(CDB_SGATE_NODE* dff) {
    RAM_SECONDARY_SIGNALS own;
    // A register with a clear is refused. The clock enable is not compared here, because it can
    // differ from word to word; find_ram_write_logic() takes it apart.
    if (!check_ram_secondary_signals(dff, own) || own.clear_iterm) return false;
    RAM_WRITE_PORT& write = m_write[PORT_A];
    if (!write.we_signals.is_clock_connected()) {
        // The first bit sets the write clock for the whole port, and later bits are held to it.
        // The same value goes to data and address, because is_write_logic_legal() demands that the
        // three groups be equal.
        write.we_signals = write.data_in.dff_signals = write.address.dff_signals = {own.clock_iterm};
    }
    return rtl_iterms_have_same_source(own.clock_iterm, write.we_signals.clock_iterm);
}

// The input is the word's output of a decoder on the write address, which the first decoder defines.
bool OPT_RAM_POTENTIAL_CANDIDATE::find_write_address_decoder(CDB_SGATE_ITERM* select, unsigned word) {
    CDB_SGATE_OPERATOR* decoder = infer_as_operator(infer_get_driver(select), CDB_SGATE_OPERATOR::DECODER);
    if (!decoder || select->is_inverted()) return false;
    const unsigned write_address_width = decoder->get_width(OPERATOR_SELECT_PORT);
    if (write_address_width != m_read[PORT_A].geometry.address_width) return false;
    if (!ram_has_every_word(decoder, OPERATOR_OUTPUT_PORT)) return false;
    // The number of the output matters: a register of word 5 has to hang on decoder output 5, or
    // writes and reads would use different addresses for the same word.
    if (decoder->get_port(OPERATOR_OUTPUT_PORT)->get_oterm(word) != select->get_source()) return false;

    RAM_ITERMS& address = m_write[PORT_A].address.dff_d_iterm_vec;
    for (unsigned i = 0; i < write_address_width; ++i) {
        CDB_SGATE_ITERM* iterm = decoder->get_port(OPERATOR_SELECT_PORT)->get_iterm(i);
        if (!cdb_is_connected(iterm)) return false;
        // For the first decoder the vector is empty, so each bit is appended and then compared
        // with itself. A later decoder finds it full and has to match it bit by bit.
        if (i == address.size()) address.push_back(iterm);
        if (!rtl_iterms_have_same_source(iterm, address[i])) return false;
    }
    return true;
}

CDB_SGATE_ITERM* OPT_RAM_POTENTIAL_CANDIDATE::find_ram_write_logic(CDB_SGATE_NODE* dff, unsigned word) {
    auto written_when = [this](CDB_SGATE_ITERM* write_enable, CDB_SGATE_ITERM* data) {
        RAM_WRITE_PORT& write = m_write[PORT_A];
        // The first register that gets here defines the write enable for the RAM; any later one
        // must use the same source.
        if (!write.we_iterm) write.we_iterm = write.write_enable_iterm = write_enable;
        const bool is_same = rtl_iterms_have_same_source(write_enable, write.we_iterm);
        return is_same && cdb_is_connected(write_enable) ? data : nullptr;
    };
    CDB_SGATE_ITERM* enable = sutil_get_dff_enable(dff);
    if (const CDB_SGATE_NODE* mux = get_hold_mux(dff)) {
        if (!find_write_address_decoder(mux->get_iterm(CDB_SGATE_MUX::SELECT), word)) return nullptr;
        return written_when(enable, mux->get_iterm(CDB_SGATE_MUX::DATA_1));
    }
    const CDB_SGATE_NODE* gate = get_enable_gate(dff);
    for (unsigned i = 0; gate && i < 2; ++i) {
        // An AND takes its inputs in either order, so both are tried. If input 1 comes from the
        // decoder, input 0 (1 - 1) is the write enable.
        if (!find_write_address_decoder(gate->get_iterm(i), word)) continue;
        return written_when(gate->get_iterm(1 - i), sutil_get_dff_data(dff));
    }
    return nullptr;
}
