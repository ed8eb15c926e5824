// Describing a RAM, and what the description tells at once.

#include "synth/infer/ram/opt_ram_potential_candidate.h"

#include <algorithm>

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/ram_registers.h"

// Builds the description of one RAM, from a gate's terminals or from the multiplexer of a register
// bank, and answers what follows from that description alone. The gate constructor reads the write
// and read side of a port into m_write and m_read and its read-during-write behaviour into m_rdw,
// and only then can geometries be borrowed for sides that the gate lacks. The constructor for a
// split true dual port runs on top of that one and reduces the result to port A.
// m_is_true_dual_port decides through get_ports() whether port B takes part.
static RAM_ITERMS get_iterms(const CDB_SGATE_RAM* gate, DB_INPUT_PORT_TYPE type) {
    RAM_ITERMS iterms;
    while (CDB_SGATE_ITERM* iterm = gate->get_iterm_by_type(type, iterms.size())) iterms.push_back(iterm);
    return iterms;
}

// The address width sets the upper limit: an actual depth equal to the word count of the address
// passes, one word more fails, and so does zero.
static void check_actual_depths(const CDB_SGATE_RAM* gate) {
    if (gate->get_actual_read_depth() == 0) INFER_FAIL("m_actual_read_depth > 0");
    if (gate->get_actual_write_depth() == 0) INFER_FAIL("m_actual_write_depth > 0");
    if (gate->get_actual_read_depth() > cdb_ram_get_word_count(gate->get_read_address_width())) {
        INFER_FAIL("m_actual_read_depth <= m_ram_read_depth");
    }
    if (gate->get_actual_write_depth() > cdb_ram_get_word_count(gate->get_write_address_width())) {
        INFER_FAIL("m_actual_write_depth <= m_ram_write_depth");
    }
}

// Making one

OPT_RAM_POTENTIAL_CANDIDATE::OPT_RAM_POTENTIAL_CANDIDATE() : m_verbose(cfg_is_on("opt_ram_verbose", false)) {
    give_up_read_during_write_behavior();
}

OPT_RAM_POTENTIAL_CANDIDATE::OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_RAM* gate)
    : OPT_RAM_POTENTIAL_CANDIDATE() {
    check_actual_depths(gate);
    m_gate = gate;
    // get_ports() answers by this flag, so it has to be set before the loop, or port B of a true
    // dual port would never be read.
    m_is_true_dual_port = gate->is_true_dual_port();
    for (PORT port : get_ports()) {
        get_write_logic(port);
        get_read_port(port);
        // The first index is the reader, the second the writer. Without a true dual port only
        // [A][A] is taken from the gate; the other three keep the "don't care" of the default
        // constructor.
        for (PORT write : get_ports()) m_rdw[port][write] = gate->get_read_during_write(port, write);
    }
    // Needs both sides of the ports to be read already, because a data width of zero is how it
    // recognizes a missing side.
    fill_in_missing_geometry();
    m_bit_count = gate->get_bit_count();

    const RAM_GEOMETRY &read_b = m_read[PORT_B].geometry, &write_b = m_write[PORT_B].geometry;
    if (m_verbose) {
        infer_msg_debug("Port B: ra: %u wa: %u do: %u di: %u", read_b.address_width, write_b.address_width,
                        read_b.data_width, write_b.data_width);
    }
}

OPT_RAM_POTENTIAL_CANDIDATE::OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_SYNCHRONOUS_RAM* gate, PORT read_port)
    : OPT_RAM_POTENTIAL_CANDIDATE(gate) {
    m_is_split_true_dual_port = true;
    // Must come before port B is forgotten. For read port B the swap brings its read side to A,
    // and the behaviour [B][A], reading B while A writes, becomes [A][A], the one entry that
    // survives.
    if (read_port == PORT_B) swap_a_and_b_outputs();
    forget_port_b();
}

OPT_RAM_POTENTIAL_CANDIDATE::OPT_RAM_POTENTIAL_CANDIDATE(CDB_SGATE_OPERATOR* mux,
                                                         ACF_ENUM_VALUE_ENUM ramstyle)
    : OPT_RAM_POTENTIAL_CANDIDATE() {
    m_mux_operator = mux;
    m_ramstyle = ramstyle;
    // A register shows its old value until the clock edge, so reading the word that is being
    // written gives old data.
    m_rdw[PORT_A][PORT_A] = CDB_RAM_READ_OLD_DATA;
}

void OPT_RAM_POTENTIAL_CANDIDATE::get_write_logic(PORT port) {
    const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[port];
    RAM_WRITE_PORT& write = m_write[port];
    // Both start as the same terminal, but we_iterm may be replaced or cleared below, while
    // write_enable_iterm keeps what the gate has.
    write.we_iterm = write.write_enable_iterm = m_gate->get_iterm_by_type(types.write_enable, 0);
    CDB_SGATE_ITERM* clock = m_gate->get_iterm_by_type(types.write_clock, 0);  // null in an asynchronous gate
    write.we_signals = {clock, nullptr, ram_unless_idle(m_gate->get_iterm_by_type(types.write_clear, 0))};
    // A port without a clock never writes: from here on it looks like one without an enable.
    if (clock && clock->is_gnd()) write.we_iterm = clock;

    // With a write clock the gate registers its inputs, so the terminals count as the D side of
    // registers with the write signals. Without one they are plain, unregistered terminals.
    auto get_bus = [&](DB_INPUT_PORT_TYPE type) {
        return clock ? RAM_BUS{{}, get_iterms(m_gate, type), write.we_signals}
                     : RAM_BUS{get_iterms(m_gate, type), {}, {}};
    };
    write.data_in = get_bus(types.write_data);
    write.byte_enable = get_bus(types.byte_enable);
    write.address = get_bus(types.write_address);
    write.geometry.address_width = write.address.get_innermost().size();
    write.geometry.data_width = write.data_in.get_innermost().size();
    // Without data terminals there is nothing to write, so the enable goes, even if it was just
    // replaced by a grounded clock.
    if (write.geometry.data_width == 0) write.we_iterm = nullptr;
}

void OPT_RAM_POTENTIAL_CANDIDATE::get_read_port(PORT port) {
    const CDB_SGATE_RAM_PORTS& types = SGATE_RAM_PORTS[port];
    RAM_READ_PORT& read = m_read[port];
    read.gate_port = port;
    RAM_OTERMS& outputs = read.ram_data_out_oterm_vec;
    while (CDB_SGATE_OTERM* bit = m_gate->get_oterm_by_type(types.read_data, outputs.size()))
        outputs.push_back(bit);
    read.is_unconnected = !opt_is_vec_connected(outputs);

    auto control = [this](DB_INPUT_PORT_TYPE type) {
        return ram_unless_idle(m_gate->get_iterm_by_type(type, 0));
    };
    CDB_SGATE_ITERM* clock = control(types.read_clock);
    // A clock tied to vcc has no edges and registers nothing, so its address is treated as
    // unregistered, as if there were no clock.
    if (clock && !clock->is_vcc()) {
        read.address.dff_d_iterm_vec = get_iterms(m_gate, types.read_address);
        read.address.dff_signals = {clock, control(types.read_clock_enable), control(types.read_clear)};
    } else {
        read.address.iterm_vec = get_iterms(m_gate, types.read_address);
    }
    read.geometry.address_width = read.address.get_innermost().size();
    read.geometry.data_width = outputs.size();
}

// Works in two passes, first within a port, then across ports. If port A writes with 10 address
// and 8 data bits and has no read side, its read side becomes 10 and 8 in the first pass, and an
// absent port B takes both from A in the second.
void OPT_RAM_POTENTIAL_CANDIDATE::fill_in_missing_geometry() {
    for (PORT port : BOTH_PORTS) {
        if (m_write[port].geometry.data_width == 0) m_write[port].geometry = m_read[port].geometry;
        if (m_read[port].geometry.data_width == 0) m_read[port].geometry = m_write[port].geometry;
    }
    for (PORT port : BOTH_PORTS) {
        // After the first pass the two sides of a port have a zero width only together, so testing
        // the read side is enough.
        if (m_read[port].geometry.data_width != 0) continue;
        m_read[port].geometry = m_read[other_port(port)].geometry;
        m_write[port].geometry = m_write[other_port(port)].geometry;
    }
}

// Port B has to be emptied as well as the flag cleared, since queries such as has_byte_enable()
// look at both ports without asking the flag. Only the behaviour [A][A] stays.
void OPT_RAM_POTENTIAL_CANDIDATE::forget_port_b() {
    m_is_true_dual_port = false;
    m_write[PORT_B] = {};
    m_read[PORT_B] = {};
    m_rdw[PORT_A][PORT_B] = m_rdw[PORT_B][PORT_A] = m_rdw[PORT_B][PORT_B] = CDB_RAM_READ_DONT_CARE;
}

void OPT_RAM_POTENTIAL_CANDIDATE::check_for_ram_assignments(CDB_SGATE_HIERARCHY* hierarchy) {
    const HDB_INSTANCE_NAME* name = infer_get_memory_option_name(get_ram_node(), hierarchy);
    auto read = [name](ACF_VARIABLE_TYPE_ENUM option, bool& value) {
        // An option that isn't set leaves the default from RAM_OPTIONS in place.
        value = infer_get_bool_option(name, option).value_or(value);
    };
    read(ACF_RAM_INFERENCE, m_options.ram_inference);
    read(ACF_ROM_INFERENCE, m_options.rom_inference);
    read(ACF_RAM_FROM_REGISTER_BANKS, m_options.from_register_banks);
    read(ACF_ANY_RAM_SIZE, m_options.any_ram_size);
    read(ACF_ANY_ROM_SIZE, m_options.any_rom_size);
    read(ACF_RAM_PASS_THROUGH_LOGIC, m_options.pass_through_logic);
    read(ACF_STRICT_RAM_RECOGNITION, m_options.strict_recognition);
}

// What it is

CDB_SGATE_NODE* OPT_RAM_POTENTIAL_CANDIDATE::get_ram_node() const {
    if (m_gate) return m_gate;
    return m_mux_operator;
}

int OPT_RAM_POTENTIAL_CANDIDATE::get_ram_block_type() const {
    if (m_gate) {
        // A true dual port gets another block than the MLAB that was asked for, with a warning.
        const int type = m_gate->get_ram_block_type();
        return m_is_true_dual_port && type == CDB_RAM_BLOCK_LUTRAM ? CDB_RAM_BLOCK_AUTO : type;
    }
    // Only a register bank gets here. A style other than these three leaves the choice of block
    // open.
    const bool is_heeded =
        m_ramstyle == ACF_VALUE_LOGIC || m_ramstyle == ACF_VALUE_MLAB || m_ramstyle == ACF_VALUE_M20K;
    return is_heeded ? get_ram_type(m_ramstyle) : CDB_RAM_BLOCK_AUTO;
}

// Takes the smaller of the depth that the address allows and the words that the stored bits fill,
// rounded up. With a depth of 1024 and 8 data bits, 6000 stored bits give 750 words and 6001 give
// 751. The data width must not be zero.
unsigned OPT_RAM_POTENTIAL_CANDIDATE::get_actual_depth(const RAM_GEOMETRY& geometry) const {
    return std::min<int64_t>(geometry.get_depth(),
                             (m_bit_count + geometry.data_width - 1) / geometry.data_width);
}

bool OPT_RAM_POTENTIAL_CANDIDATE::is_mixed_width() const {
    // A side that the gate lacks has borrowed its geometry, so a missing side doesn't make the RAM
    // mixed width.
    return !m_is_rom && !m_is_true_dual_port && m_read[PORT_A].geometry != m_write[PORT_A].geometry;
}

bool OPT_RAM_POTENTIAL_CANDIDATE::is_mixed_width_tdp() const {
    return m_is_true_dual_port &&
           (m_read[PORT_B].geometry.data_width != m_read[PORT_A].geometry.data_width ||
            m_write[PORT_B].geometry.address_width != m_write[PORT_A].geometry.address_width);
}

bool OPT_RAM_POTENTIAL_CANDIDATE::does_write_logic_have_aclear() const {
    return m_write[PORT_A].we_signals.clear_iterm || m_write[PORT_B].we_signals.clear_iterm;
}

// Reading while writing

void OPT_RAM_POTENTIAL_CANDIDATE::adjust_rdw_rom_settings_based_on_we() {
    for (PORT write : BOTH_PORTS) {
        if (m_write[write].is_unconnected())
            m_rdw[PORT_A][write] = m_rdw[PORT_B][write] = CDB_RAM_READ_DONT_CARE;
    }
    // A register bank never becomes a ROM here, because has_mif() needs a gate.
    m_is_rom = has_mif() && m_write[PORT_A].is_unconnected() && m_write[PORT_B].is_unconnected();
}

void OPT_RAM_POTENTIAL_CANDIDATE::give_up_read_during_write_behavior() {
    for (auto& by_writer : m_rdw) std::ranges::fill(by_writer, CDB_RAM_READ_DONT_CARE);
}

// In the old interpretation only the behaviours count that the front end has set.
bool OPT_RAM_POTENTIAL_CANDIDATE::has_no_rw_check() const {
    return m_gate && m_gate->get_no_rw_check() && !cfg_is_on("old_no_rw_check_interpretation", false);
}

void OPT_RAM_POTENTIAL_CANDIDATE::adjust_read_during_write_behavior() {
    if (has_no_rw_check()) give_up_read_during_write_behavior();
}

// Traces

static const char* get_behavior_text(CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior) {
    switch (behavior) {
        case CDB_RAM_READ_OLD_DATA:
            return "old data";
        case CDB_RAM_READ_NEW_DATA:
            return "new data";
        case CDB_RAM_READ_DELAYED_NEW_DATA:
            return "delayed new data";
        case CDB_RAM_READ_DONT_CARE:
            return "don't care";
    }
    INFER_FAIL("unrecognized read-during-write behavior");
}

void OPT_RAM_POTENTIAL_CANDIDATE::dump_read_during_write_behavior() const {
    if (!m_verbose) return;
    auto dump = [this](PORT read, PORT write) {
        infer_msg_debug("read %c during write %c behavior = %s", "ab"[read], "ab"[write],
                        get_behavior_text(m_rdw[read][write]));
    };
    for (PORT port : get_ports()) dump(port, port);
    if (!m_is_true_dual_port) return;
    for (PORT port : BOTH_PORTS) dump(port, other_port(port));
}

void OPT_RAM_POTENTIAL_CANDIDATE::trace(const char* text) const {
    if (m_verbose) infer_msg_debug("%s", text);
}

// Always answers false, so that a check can store its reason and leave in one return statement.
// The reason is kept even when nothing is traced, and a later refusal overwrites it.
bool OPT_RAM_POTENTIAL_CANDIDATE::refuse(RTL_UNINFERRED_RAM_REASON reason, const char* why) {
    m_uninferred_reason = reason;
    if (why) trace(why);
    return false;
}
