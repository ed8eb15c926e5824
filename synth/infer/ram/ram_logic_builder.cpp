/*
 * Turns a RAM into storage bits, write decoders and read multiplexers. The decoders first produce
 * an enable for each byte of each word that exists; each bit of the row then gathers the writes
 * that reach it, gets its storage and records what each port sees of it. The multiplexers select
 * from that record, and only then do the old outputs' loads move. can_build() has to approve the
 * RAM beforehand, because the construction assumes one clock for all writers.
 */
#include "synth/infer/ram/ram_logic_builder.h"

#include <algorithm>

#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"

static bool writes(const RAM_WRITE_PORT& port) {
    const CDB_SGATE_ITERM* clock = port.we_signals.clock_iterm;  // null in an asynchronous gate
    // A clock tied high has no edges, so such a port counts as one that doesn't write.
    return !port.is_unconnected() && (!clock || (cdb_is_connected(clock) && !clock->is_vcc()));
}

static size_t get_byte_count(const RAM_WRITE_PORT& port) {
    // Without byte enables the whole word counts as one byte, which matches the single enable per
    // word that the decoder stores.
    return std::max<size_t>(port.byte_enable.get_innermost().size(), 1);
}

// A port reads the register, or what port A makes of it, or what port B makes of that.
static bool can_show_behavior(const OPT_RAM_POTENTIAL_CANDIDATE& ram, CDB_RAM_PORT_ENUM port) {
    // Port B's write is applied on top of port A's, so a port that sees B's new data sees A's as
    // well. Old data against A with new data against B is therefore refused, while the reverse can
    // be built.
    const auto [against_a, against_b] = ram.m_rdw[port];
    return against_b != CDB_RAM_READ_NEW_DATA || against_a == CDB_RAM_READ_NEW_DATA ||
           against_a == CDB_RAM_READ_DONT_CARE;
}

bool RAM_LOGIC_BUILDER::can_build(const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    if (!ram.m_is_true_dual_port) return true;
    const auto& [a, b] = ram.m_write;
    if (a.geometry.data_width != ram.m_read[PORT_A].geometry.data_width) return false;
    if (b.geometry.address_width != ram.m_read[PORT_B].geometry.address_width) return false;
    // With a single writer, or with latches, there are no two write clocks to reconcile, so the
    // remaining tests don't apply.
    if (!writes(a) || !writes(b) || infer_as_async_ram(ram.m_gate)) return true;
    return rtl_iterms_have_same_source(a.we_signals.clock_iterm, b.we_signals.clock_iterm) &&
           std::ranges::all_of(BOTH_PORTS, [&](PORT port) {
               return ram.m_read[port].is_unconnected || can_show_behavior(ram, port);
           });
}

// An asynchronous gate has no terminal for it: there it is the second clear of the write enable's register.
static CDB_SGATE_ITERM* get_contents_clear(const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    if (ram.m_gate->get_clear_mode() != RAM_CONTENTS_HAVE_CLEAR) return nullptr;
    const RAM_WRITE_PORT& write = ram.m_write[PORT_A];
    if (infer_as_sync_ram(ram.m_gate)) return write.we_signals.clear_iterm;
    const CDB_SGATE_NODE* driver = infer_get_driver(write.write_enable_iterm);
    return sutil_is_a_dff(driver) ? driver->get_iterm(CDB_SGATE_DFF::CLEAR_2) : nullptr;
}

RAM_LOGIC_BUILDER::RAM_LOGIC_BUILDER(const OPT_RAM_POTENTIAL_CANDIDATE& ram,
                                     const INFER_RAM_CONTENTS& contents)
    : m_ram(ram),
      m_contents(contents),
      m_make(ram.m_gate->get_netlist(), ram.m_gate),
      m_clear(get_contents_clear(ram)) {}

void RAM_LOGIC_BUILDER::build() {
    // A port that doesn't write keeps an empty enable list, and collect_writes() finds nothing for
    // it.
    for (PORT port : m_ram.get_ports()) {
        if (writes(m_ram.m_write[port])) create_write_decoder(port);
    }
    create_ram_bits();

    // The loads move last: the new logic may be among them.
    const RAM_OTERMS outputs[] = {create_read_address_muxes(PORT_A), create_read_address_muxes(PORT_B)};
    for (PORT port : BOTH_PORTS) {
        for (size_t bit = 0; bit < outputs[port].size(); ++bit) {
            outputs[port][bit]->adopt_fanouts(m_ram.m_read[port].ram_data_out_oterm_vec[bit], false);
        }
    }
}

// Writing

void RAM_LOGIC_BUILDER::create_write_decoder(PORT port) {
    const RAM_WRITE_PORT& write = m_ram.m_write[port];
    // The last writing port sets the clock for all bits; can_build() has made sure that two
    // clocked writers share its source.
    m_clock = write.we_signals.clock_iterm;
    const RAM_OTERMS words =
        m_make.decoder(infer_bus(write.address.get_innermost()), write.geometry.get_depth());
    const INFER_GATE_MAKER make_for_decoder(m_ram.m_gate->get_netlist(), words[0]->get_my_node());
    // The decoder covers the full address range, but only words that exist get enables. They lie
    // in order of word, then byte: with two bytes per word, word 3 has entries 6 and 7.
    for (unsigned word = 0; word < m_ram.get_actual_depth(write.geometry); ++word) {
        CDB_SGATE_OTERM* enable = make_for_decoder.and_gate({words[word], write.we_iterm});
        if (!write.has_byte_enable()) m_enables[port].push_back(enable);
        for (CDB_SGATE_ITERM* byte : write.byte_enable.get_innermost())
            m_enables[port].push_back(m_make.and_gate({enable, byte}));
    }
}

void RAM_LOGIC_BUILDER::create_ram_bits() {
    for (int64_t row_bit = 0; row_bit < m_ram.m_bit_count; ++row_bit) {
        collect_writes(row_bit);
        // A bit that no port can write needs no storage and becomes a constant with its initial
        // value.
        const INFER_SIGNAL stored = m_writes.empty()    ? INFER_SIGNAL::constant(m_contents.get(row_bit))
                                    : m_clock.is_open() ? create_ram_bit_latch()
                                                        : create_ram_bit_dff(row_bit);
        // Resizing fills in only entries that aren't there yet, so new data already recorded by
        // create_ram_bit_dff() are kept.
        for (INFER_BUS& seen : m_seen) seen.resize(row_bit + 1, stored);  // unless it sees new data
    }
    if (m_ram.is_mixed_width()) trace_mixed_width();
}

// Where the written bits lie in a file for the wider read side, and which written words don't exist.
void RAM_LOGIC_BUILDER::trace_mixed_width() const {
    const RAM_GEOMETRY &read = m_ram.m_read[PORT_A].geometry, &write = m_ram.m_write[PORT_A].geometry;
    const int depth = m_ram.get_actual_depth(write), width = write.data_width;
    if (m_contents.get_width() > write.data_width) {
        for (int row_bit = 0; row_bit < depth * width; ++row_bit) {
            infer_msg_debug("index = %d from bit_index = %d and data_index = %d",
                            int(m_contents.get_index(row_bit)), row_bit / width, row_bit % width);
        }
    }
    for (int word = depth; word < int(write.get_depth()); ++word) {
        // The last figure is the read word that holds the start of this written word: word 6 of 8
        // bits, read 32 bits wide, gives 48 / 32 = 1. The product is formed in 64 bits so that it
        // can't overflow an int.
        infer_msg_debug("bit_index = %d while actual write depth %d and corr_bit_index %d", word, depth,
                        int(int64_t{word} * width / read.data_width));
        infer_msg_debug("r data width = %d  w data width = %d  r data depth = %d  w data depth = %d",
                        int(read.data_width), width, int(read.get_depth()), int(write.get_depth()));
    }
}

void RAM_LOGIC_BUILDER::collect_writes(int64_t row_bit) {
    m_writes.clear();
    for (PORT port : m_ram.get_ports()) {
        const RAM_WRITE_PORT& write = m_ram.m_write[port];
        const size_t width = write.geometry.data_width, bytes = get_byte_count(write);
        const size_t word = row_bit / width, bit = row_bit % width;
        // With 16-bit words of two bytes, row bit 43 is bit 11 of word 2, and its enable is 2 * 2
        // + 11 * 2 / 16 = 5.
        const size_t byte = word * bytes + bit * bytes / width;
        // The index lies past the end when the port doesn't write or the word doesn't exist for
        // it.
        if (byte < m_enables[port].size())
            m_writes.push_back({port, m_enables[port][byte], write.data_in.get_innermost()[bit]});
    }
}

// Registers power up and clear to 0, so a bit that starts as 1 is stored as its complement.
INFER_SIGNAL RAM_LOGIC_BUILDER::create_ram_bit_dff(int64_t row_bit) {
    const bool is_complement = m_contents.get(row_bit);
    // The data input stays open at first, because the next value is built from the register's own
    // output.
    CDB_SGATE_OTERM* q = m_make.dff({}, {m_clock, {}, m_clear});
    auto* dff = static_cast<CDB_SGATE_DFF*>(q->get_my_node());
    if (m_contents.is_loaded()) dff->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);

    const INFER_SIGNAL stored = is_complement ? !INFER_SIGNAL(q) : q;
    // Without an enabled write the bit keeps its value. For an initial 1 the register holds 0,
    // stored reads as 1, and next is inverted again on its way to the data input.
    INFER_SIGNAL next = stored;
    for (const WRITE& write : m_writes) {
        // Each multiplexer takes the result of the one before, so the later port wins when both
        // write the bit.
        next = m_make.mux(write.enable, next, write.data);
        for (PORT port : m_ram.get_ports()) {
            if (m_ram.m_rdw[port][write.port] != CDB_RAM_READ_NEW_DATA) continue;
            // With two writers this may run twice for one bit; the second time the size stays and
            // the entry is replaced by the later result.
            m_seen[port].resize(row_bit + 1);
            m_seen[port].back() = next;
        }
    }
    (is_complement ? !next : next).connect(sutil_get_dff_data(dff));
    return stored;
}

INFER_SIGNAL RAM_LOGIC_BUILDER::create_ram_bit_latch() const {
    const WRITE &first = m_writes.front(), &last = m_writes.back();
    if (m_writes.size() == 1) return m_make.latch(first.data, first.enable, m_clear);
    // The last write's data win when both enables are on, as with registers. The latch opens for
    // either enable, and the first write's data are passed when the last one is off.
    const INFER_SIGNAL data = m_make.mux(last.enable, first.data, last.data);
    return m_make.latch(data, m_make.or_gate({first.enable, last.enable}), m_clear);
}

// Reading

INFER_BUS RAM_LOGIC_BUILDER::get_read_select(const RAM_READ_PORT& read) const {
    // The address registers inside the gate are lost with it, so they are created again as
    // separate ones and their outputs do the selecting.
    if (read.address.is_registered_inside()) {
        RAM_OTERMS registers;
        opt_create_read_address_dffs(infer_as_sync_ram(m_ram.m_gate), m_ram.m_gate->get_netlist(), &registers,
                                     SGATE_RAM_PORTS[read.gate_port].read_address);
        return infer_bus(registers);
    }
    INFER_BUS select = infer_bus(read.address.iterm_vec);
    const bool is_half_used = 2 * m_ram.get_actual_depth(read.geometry) == read.geometry.get_depth();
    // With 256 of 512 words in use and the last address bit tied to ground, 9 select bits become 8
    // and the multiplexer needs half the inputs.
    if (is_half_used && read.address.iterm_vec.back()->is_gnd()) {
        infer_msg_debug("Found fake mixed-width case - changing number of read address muxes");
        select.pop_back();
    }
    return select;
}

RAM_OTERMS RAM_LOGIC_BUILDER::create_read_address_muxes(PORT port) const {
    const RAM_READ_PORT& read = m_ram.m_read[port];
    // For an unread port the empty result also means that build() has no loads to move.
    if (!opt_is_vec_connected(read.ram_data_out_oterm_vec)) return {};
    if (port == PORT_B) m_ram.trace(" changed port type ");
    const INFER_BUS select = get_read_select(read);
    INFER_BUS words(cdb_ram_get_word_count(select.size()));
    RAM_OTERMS outputs;
    for (size_t bit = 0; bit < read.geometry.data_width; ++bit) {
        for (size_t word = 0; word < words.size(); ++word) {
            const size_t row_bit = word * read.geometry.data_width + bit;
            // Addresses past the last stored bit read 0. Otherwise word 3, bit 2 of an 8-bit port
            // takes row bit 26, whatever width the bit was written with.
            words[word] = row_bit < m_seen[port].size() ? m_seen[port][row_bit] : INFER_SIGNAL::gnd();
        }
        outputs.push_back(m_make.wide_mux(select, words));
    }
    return outputs;
}
