/*
 * Simulates a synchronous memory with one or two ports on a shared row of three-valued bits. The
 * constructor turns the parameters into a PORT for each side, with its input positions, registers
 * and collision rule. clock_edges takes a rising clock through fixed steps: output registers,
 * addresses, pending writes, reads, stores. It ends in settle, which applies the clears and shows
 * the outputs. A pending write is kept as a WRITE, so that reads can see what both ports are about
 * to change.
 */
#include "host/synth/orvsyncram_model.h"

#include <algorithm>

#include "host/gates/cdb_sgate_ram.h"

ORVSYNCRAM_MODEL::ORVSYNCRAM_MODEL(MEGAFUNCTION_PARAMETERS& parameters, SIM_BIT uninitialized) {
    const std::string mode = parameters.get_choice(
        "OPERATION_MODE", {"SINGLE_PORT", "ROM", "DUAL_PORT", "BIDIR_DUAL_PORT", "QUAD_PORT"});
    for (int i : {0, 1}) {
        m_clocks[i] = add_input(i ? "clock1" : "clock0", 1, SIM_0);
        m_clock_enables[i] = add_input(i ? "clocken1" : "clocken0", 1, SIM_1);
        m_clears[i] = add_input(i ? "aclr1" : "aclr0", 1, SIM_0);
    }
    const bool has_port_b = mode != "SINGLE_PORT" && mode != "ROM";
    // The bool counts as 0 or 1, so this adds one port or two. The clock and clear inputs must
    // exist by now, as find_clear uses them.
    for (int i = 0; i <= has_port_b; ++i) add_port(i, mode, parameters);
    // Old data are promised only when both ports share a clock; otherwise a bit that the other
    // port is writing reads unknown.
    m_other_port_reads_old =
        has_port_b && m_ports[0].clock == m_ports[1].clock &&
        parameters.get_choice("READ_DURING_WRITE_MODE_MIXED_PORTS", {"DONT_CARE", "OLD_DATA"}) == "OLD_DATA";

    size_t bits = 0;
    // Both ports address the same row, so it must hold the larger view: 512 words of 8 bits and
    // 256 of 16 both need 4096.
    for (const PORT& port : m_ports) bits = std::max(bits, size_t(port.words) * port.width);
    const bool starts_unknown = parameters.get_choice("power_up_uninitialized", {"false", "true"}) == "true";
    m_memory.init(bits, starts_unknown ? uninitialized : SIM_0, parameters.get_text("INIT_FILE"), parameters);
}

void ORVSYNCRAM_MODEL::add_port(int index, const std::string& mode, MEGAFUNCTION_PARAMETERS& parameters) {
    const std::string upper = index ? "B" : "A";  // in parameters
    const std::string lower = index ? "b" : "a";  // in ports
    PORT port;
    // In DUAL_PORT mode port A only writes and port B only reads.
    port.writes = mode != "ROM" && (mode != "DUAL_PORT" || index == 0);
    port.reads = mode != "DUAL_PORT" || index == 1;
    port.width = parameters.get_size("WIDTH_" + upper);
    const int address_width = parameters.get_address_width("WIDTHAD_" + upper);
    port.words = parameters.get_size("NUMWORDS_" + upper, cdb_ram_get_word_count(address_width));

    // One address serves both directions, unless QUAD_PORT replaces the read address below.
    port.write_address = port.read_address = add_input("address_" + lower, address_width, SIM_0);
    int read_address_width = address_width;
    if (mode == "QUAD_PORT") {
        read_address_width = parameters.get_address_width("WIDTHAD2_" + upper);
        port.read_address = add_input("address2_" + lower, read_address_width, SIM_0);
    }
    port.stall = add_input("addressstall_" + lower, 1, SIM_0);
    if (port.writes && parameters.is_used("addressstall_" + lower)) {
        parameters.complain("addressstall_" + lower + " is used on a port that writes");
    }
    port.data = add_input("data_" + lower, port.width, SIM_0);
    port.wren = add_input("wren_" + lower, 1, SIM_0);
    port.rden = add_input("rden_" + lower, 1, SIM_1);
    // Without the parameter, the number of connected bits counts; 0 means that the port has no
    // byte enables.
    const int enables =
        parameters.get_size("WIDTH_BYTEENA_" + upper, parameters.count_connected_bits("byteena_" + lower));
    port.byteena = add_input("byteena_" + lower, enables, SIM_1);
    if (port.writes && enables > 0) {
        if (port.width % enables)
            parameters.complain("WIDTH_" + upper + " is no multiple of its byte enables");
        // A width of 16 with 2 enables gives 8. At least 1 is kept because prepare_write divides
        // by it and takes 0 for a port without byte enables.
        port.bits_per_enable = std::max(port.width / enables, 1);
    }
    port.q = add_output("q_" + lower, port.width);

    if (index == 1) port.clock = parameters.get_choice("ADDRESS_REG_B", {"CLOCK0", "CLOCK1"}) == "CLOCK1";
    const std::string output_clock =
        parameters.get_choice("OUTDATA_REG_" + upper, {"UNREGISTERED", "CLOCK0", "CLOCK1"});
    // A negative output_clock stands for no output register; q then shows the latch.
    if (output_clock != "UNREGISTERED") port.output_clock = output_clock == "CLOCK1";
    port.address_clear = find_clear("ADDRESS_ACLR_" + upper, parameters);
    port.output_clear = find_clear("OUTDATA_ACLR_" + upper, parameters);
    port.same_port_read = find_same_port_read("READ_DURING_WRITE_MODE_PORT_" + upper, parameters);

    // The registers need their sizes before the first load, which copies as many values as there
    // are bits.
    port.write_address_register.bits.assign(address_width, SIM_0);
    port.read_address_register.bits.assign(read_address_width, SIM_0);
    port.latch.bits.assign(port.width, SIM_0);
    port.output.bits.assign(port.width, SIM_0);
    m_ports.push_back(port);
}

// Gives the number of the clear input, or -1 for none, which the callers' users test before they
// index m_inputs.
int ORVSYNCRAM_MODEL::find_clear(const std::string& name, MEGAFUNCTION_PARAMETERS& parameters) const {
    const std::string clear = parameters.get_choice(name, {"NONE", "CLEAR0", "CLEAR1"});
    return clear == "NONE" ? -1 : m_clears[clear == "CLEAR1"];
}

ORVSYNCRAM_MODEL::SAME_PORT_READ ORVSYNCRAM_MODEL::find_same_port_read(const std::string& name,
                                                                       MEGAFUNCTION_PARAMETERS& parameters) {
    // NEW_DATA_NO_NBE_READ comes first and so is the default; it ends as NEW_REST_UNKNOWN.
    const std::string mode = parameters.get_choice(
        name, {"NEW_DATA_NO_NBE_READ", "NEW_DATA_WITH_NBE_READ", "OLD_DATA", "DONT_CARE"});
    if (mode == "NEW_DATA_WITH_NBE_READ") return NEW_REST_STORED;
    if (mode == "OLD_DATA") return OLD;
    return mode == "DONT_CARE" ? UNKNOWN_REST_STORED : NEW_REST_UNKNOWN;
}

// Only the clears of a reading port can change its outputs without a clock edge.
bool ORVSYNCRAM_MODEL::is_combinational(int input) const {
    return std::any_of(m_ports.begin(), m_ports.end(), [&](const PORT& port) {
        return port.reads && (input == port.address_clear || input == port.output_clear);
    });
}

void ORVSYNCRAM_MODEL::settle() {
    for (PORT& port : m_ports) {
        apply_clears(port);
        show_outputs(port);
    }
}

void ORVSYNCRAM_MODEL::clock_edges(const std::vector<int>& rising_inputs) {
    SIM_BIT edges[2];
    for (int i : {0, 1}) {
        const bool rises =
            std::find(rising_inputs.begin(), rising_inputs.end(), m_clocks[i]) != rising_inputs.end();
        // An edge carries the value of its clock enable, so an unknown enable makes every later
        // step of that clock uncertain instead of skipping it.
        edges[i] = rises ? m_inputs[m_clock_enables[i]] : SIM_0;
    }
    for (PORT& port : m_ports) {
        // Must come before the reads: the output register takes what the latch held before this
        // edge, which gives the extra cycle of delay.
        if (port.output_clock >= 0) load_output(port, edges[port.output_clock]);
        load_addresses(port, edges[port.clock]);
    }
    for (size_t i = 0; i < m_ports.size(); ++i)
        prepare_write(m_ports[i], edges[m_ports[i].clock], m_writes[i]);
    // Both writes are prepared by now because read_bit looks at the other port too, and nothing is
    // stored yet, so m_memory still holds the old data.
    for (size_t i = 0; i < m_ports.size(); ++i) read(i, edges[m_ports[i].clock]);
    store(m_writes[0], nullptr);
    store(m_writes[1], &m_writes[0]);
    settle();
}

void ORVSYNCRAM_MODEL::load_output(PORT& port, SIM_BIT enable) {
    port.output.load(port.latch.bits.data(), enable);
    // The mark travels with the data, and only when the load is certain.
    if (enable == SIM_1) port.output_was_read = port.latch_was_read;
}

void ORVSYNCRAM_MODEL::load_addresses(PORT& port, SIM_BIT enable) {
    enable = sim_and(enable, sim_not(m_inputs[port.stall]));
    port.write_address_register.load(&m_inputs[port.write_address], enable);
    port.read_address_register.load(&m_inputs[port.read_address], enable);
    if (port.address_clear < 0) return;
    // Clearing after loading lets an active clear win over an address that arrives at the same
    // edge.
    port.write_address_register.clear(m_inputs[port.address_clear]);
    port.read_address_register.clear(m_inputs[port.address_clear]);
}

void ORVSYNCRAM_MODEL::prepare_write(const PORT& port, SIM_BIT enable, WRITE& write) const {
    enable = sim_and(enable, m_inputs[port.wren]);
    write.is_active = port.writes && enable != SIM_0;
    if (!write.is_active) return;
    const std::vector<SIM_BIT>& address = port.write_address_register.bits;
    const long word = sim_get_number(address.data(), address.size());
    // An unknown address, -1, passes this test and stays active, as it may hit any word; a known
    // address beyond the last word drops the write.
    write.is_active = word < port.words;
    write.first = word < 0 ? -1 : word * port.width;
    write.data.assign(&m_inputs[port.data], &m_inputs[port.data] + port.width);
    write.enables.assign(port.width, enable);
    if (port.bits_per_enable == 0) return;
    for (int i = 0; i < port.width; ++i) {
        // With 8 bits per enable, bit 9 is governed by byte enable 1.
        write.enables[i] = sim_and(enable, m_inputs[port.byteena + i / port.bits_per_enable]);
    }
}

long ORVSYNCRAM_MODEL::WRITE::get_data_bit(long row_bit) const {
    // With an unknown address a row bit still has a fixed place in its word: at width 8, row bit
    // 19 is data bit 3. With a known address the result may lie outside the word, which get_enable
    // checks.
    return first < 0 ? row_bit % long(data.size()) : row_bit - first;
}

SIM_BIT ORVSYNCRAM_MODEL::WRITE::get_enable(long row_bit) const {
    if (!is_active) return SIM_0;
    const long bit = get_data_bit(row_bit);
    if (bit < 0 || bit >= long(enables.size())) return SIM_0;
    // The write hits one word of unknown number, so for a given bit even a certain enable is only
    // a possible one.
    return first < 0 && enables[bit] == SIM_1 ? SIM_X : enables[bit];
}

void ORVSYNCRAM_MODEL::read(int index, SIM_BIT enable) {
    PORT& port = m_ports[index];
    enable = sim_and(enable, m_inputs[port.rden]);
    if (!port.reads || enable == SIM_0) return;
    const std::vector<SIM_BIT>& address = port.read_address_register.bits;
    const long word = sim_get_number(address.data(), address.size());
    if (word < 0 || word >= port.words) {
        m_word.assign(port.width, word < 0 ? SIM_X : SIM_0);
    } else {
        const long first = word * port.width;
        // Tells whether this port's own write touches any bit of the word being read; read_bit
        // needs it for bits whose byte enable is off.
        bool word_is_written = false;
        for (int i = 0; i < port.width; ++i)
            word_is_written |= m_writes[index].get_enable(first + i) != SIM_0;
        m_word.resize(port.width);
        for (int i = 0; i < port.width; ++i) m_word[i] = read_bit(index, first + i, word_is_written);
    }
    // With an unknown enable, only the bits on which the old latch and the new word agree stay
    // known.
    port.latch.load(m_word.data(), enable);
    if (enable == SIM_1) port.latch_was_read = true;
}

SIM_BIT ORVSYNCRAM_MODEL::read_bit(int index, long row_bit, bool word_is_written) const {
    const WRITE& own = m_writes[index];
    const SIM_BIT own_enable = own.get_enable(row_bit);
    const SAME_PORT_READ mode = m_ports[index].same_port_read;
    const SIM_BIT stored = m_memory[row_bit];
    // The other port's old data are no promise for a bit that this port replaces as well.
    if (m_writes[1 - index].get_enable(row_bit) != SIM_0 &&
        !(m_other_port_reads_old && (own_enable == SIM_0 || mode == OLD))) {
        return SIM_X;
    }
    // In NEW_REST_UNKNOWN mode, a 16-bit write with only the low byte enabled reads new data in
    // bits 0 to 7 and unknown in bits 8 to 15.
    if (own_enable == SIM_0) return mode == NEW_REST_UNKNOWN && word_is_written ? SIM_X : stored;
    switch (mode) {
        case OLD:
            return stored;
        case UNKNOWN_REST_STORED:
            return SIM_X;
        default:
            return sim_select(own_enable, stored, own.get_data(row_bit));
    }
}

// Two ports that write different values to one bit leave it unknown.
void ORVSYNCRAM_MODEL::store(const WRITE& write, const WRITE* earlier) {
    if (!write.is_active) return;
    // An unknown address makes the loop run over the whole row, where get_enable weakens each
    // enable to unknown.
    const long first = std::max(write.first, 0L);
    const long end = write.first < 0 ? m_memory.size() : write.first + long(write.data.size());
    for (long i = first; i < end; ++i) {
        const SIM_BIT enable = write.get_enable(i);
        // The earlier write is already in m_memory. Selecting with an unknown enable therefore
        // compares the two values: 1 and 1 stay 1, while 1 and 0 become unknown.
        const bool has_rival = earlier && earlier->get_enable(i) != SIM_0;
        m_memory[i] =
            sim_select(enable == SIM_1 && has_rival ? SIM_X : enable, m_memory[i], write.get_data(i));
    }
}

void ORVSYNCRAM_MODEL::apply_clears(PORT& port) {
    if (port.address_clear >= 0 && m_inputs[port.address_clear] != SIM_0) {
        const SIM_BIT active = m_inputs[port.address_clear];
        port.write_address_register.clear(active);
        port.read_address_register.clear(active);
        // A cleared address points at word 0, whose bits start the row, so the latch shows that
        // word without a clock.
        port.latch.load(&m_memory[0], active);
    }
    // Comes after the reload of the latch, so that on a port without an output register the output
    // clear wins over word 0.
    if (port.output_clear < 0) return;
    (port.output_clock < 0 ? port.latch : port.output).clear(m_inputs[port.output_clear]);
}

void ORVSYNCRAM_MODEL::show_outputs(const PORT& port) {
    if (!port.reads) return;
    const MODEL_REGISTER& shown = port.output_clock < 0 ? port.latch : port.output;
    std::copy(shown.bits.begin(), shown.bits.end(), m_outputs.begin() + port.q);
}

// True once each reading port shows data from a certain read. With an output register that takes
// one more edge, since load_output has to pass the mark on.
bool ORVSYNCRAM_MODEL::has_been_read() const {
    return std::all_of(m_ports.begin(), m_ports.end(), [](const PORT& port) {
        return !port.reads || (port.output_clock < 0 ? port.latch_was_read : port.output_was_read);
    });
}
