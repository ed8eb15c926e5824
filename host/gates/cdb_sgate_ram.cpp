/*
 * Builds the terminals of a RAM gate and finds them again by port type and bit. One table of input
 * ports drives both directions: construction walks it for port A, then for port B, and notes where
 * each port's terminals begin, and the lookup adds the bit to that position. Outputs need no
 * table, as port A's read data comes first and port B's follows. The shape is thus fixed once the
 * terminals stand, while the depths may still be set afterwards.
 */
#include "host/gates/cdb_sgate_ram.h"

struct CDB_SGATE_RAM::INPUT {
    // A pointer to member, so that one row serves both ports: applied to SGATE_RAM_PORTS[p] it
    // gives the port type of A or B.
    DB_INPUT_PORT_TYPE CDB_SGATE_RAM_PORTS::*port;
    unsigned PORT_SHAPE::*width;  // null for a single terminal
    bool synchronous_only;
};

// In the order in which the terminals stand in the gate.
const CDB_SGATE_RAM::INPUT CDB_SGATE_RAM::INPUTS[INPUT_COUNT] = {
    {&CDB_SGATE_RAM_PORTS::write_data, &PORT_SHAPE::write_data_width, false},
    {&CDB_SGATE_RAM_PORTS::byte_enable, &PORT_SHAPE::byte_enable_width, false},
    {&CDB_SGATE_RAM_PORTS::write_address, &PORT_SHAPE::write_address_width, false},
    {&CDB_SGATE_RAM_PORTS::read_address, &PORT_SHAPE::read_address_width, false},
    {&CDB_SGATE_RAM_PORTS::write_enable, nullptr, false},
    {&CDB_SGATE_RAM_PORTS::write_clock, nullptr, true},
    {&CDB_SGATE_RAM_PORTS::write_clear, nullptr, true},
    {&CDB_SGATE_RAM_PORTS::read_clock, nullptr, true},
    {&CDB_SGATE_RAM_PORTS::read_clock_enable, nullptr, true},
    {&CDB_SGATE_RAM_PORTS::read_clear, nullptr, true},
};

// Until a setter says otherwise, port A has every word its address reaches: a width of 4 gives 16.
// The terminals come last because they depend on the gate type and on m_shape.
CDB_SGATE_RAM::CDB_SGATE_RAM(CDB_SGATE_TYPE type, const char* name, const PORT_SHAPE& port_a,
                             const PORT_SHAPE& port_b)
    : CDB_SGATE_NODE(type, nullptr),
      m_shape{port_a, port_b},
      m_actual_read_depth(cdb_ram_get_word_count(port_a.read_address_width)),
      m_actual_write_depth(cdb_ram_get_word_count(port_a.write_address_width)) {
    set_name(name ? name : "");
    make_terminals();
}

void CDB_SGATE_RAM::make_terminals() {
    for (int p = 0; p < 2; ++p) {
        for (int k = 0; k < INPUT_COUNT; ++k) {
            const INPUT& input = INPUTS[k];
            // Noted even for a port that gets no terminals. With 8 data, 1 byte enable and 4 + 4
            // address bits, port A's ports begin at 0, 8, 9, 13 and, for the write enable, 17.
            m_first_position[p][k] = get_iterm_count();
            if (input.synchronous_only && get_sgate_type() != CDB_SGATE_SYNCHRONOUS_RAM_ENUM) continue;
            const DB_INPUT_PORT_TYPE type = SGATE_RAM_PORTS[p].*input.port;
            // A single terminal is made whatever the widths, so a port B with widths of 0 still
            // has its write enable.
            for (unsigned i = 0; i < (input.width ? m_shape[p].*input.width : 1); ++i) {
                auto* iterm = new CDB_SGATE_ITERM(this, type, get_iterm_count());
                cdb_sgate_idle_value(type) ? iterm->set_vcc() : iterm->set_gnd();
            }
        }
        for (unsigned i = 0; i < m_shape[p].read_data_width; ++i) new CDB_SGATE_OTERM(this);
    }
}

int64_t CDB_SGATE_RAM::get_bit_count() const {
    const auto& [a, b] = m_shape;
    // Widened before the multiplication, which could overflow 32 bits. 8 bits by an actual depth
    // of 10 give 80, even if the address reaches 16 words.
    if (a.write_data_width > 0) return int64_t{a.write_data_width} * m_actual_write_depth;
    if (a.read_data_width > 0) return int64_t{a.read_data_width} * m_actual_read_depth;
    return b.write_data_width > 0
               ? int64_t{b.write_data_width} * cdb_ram_get_word_count(b.write_address_width)
               : int64_t{b.read_data_width} * cdb_ram_get_word_count(b.read_address_width);
}

CDB_SGATE_ITERM* CDB_SGATE_RAM::get_iterm_by_type(DB_INPUT_PORT_TYPE port_type, unsigned i) const {
    for (int p = 0; p < 2; ++p) {
        for (int k = 0; k < INPUT_COUNT; ++k) {
            const INPUT& input = INPUTS[k];
            if (SGATE_RAM_PORTS[p].*input.port != port_type) continue;
            if (input.synchronous_only && get_sgate_type() != CDB_SGATE_SYNCHRONOUS_RAM_ENUM) return nullptr;
            const unsigned width = input.width ? m_shape[p].*input.width : 1;
            // A port of width 0 shares its first position with the next port, so the test of i
            // must come before the position is used.
            return i < width ? get_iterm(m_first_position[p][k] + i) : nullptr;
        }
    }
    return nullptr;
}

CDB_SGATE_OTERM* CDB_SGATE_RAM::get_oterm_by_type(DB_OUTPUT_PORT_TYPE port_type, unsigned i) const {
    for (int p = 0; p < 2; ++p) {
        if (SGATE_RAM_PORTS[p].read_data != port_type || i >= m_shape[p].read_data_width) continue;
        // With 8 read data bits on port A, bit 2 of port B is output 10.
        return get_oterm(p == 0 ? i : m_shape[0].read_data_width + i);
    }
    return nullptr;
}
