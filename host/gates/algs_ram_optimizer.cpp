/*
 * Rewires the write enables and byte enables of synchronous RAMs. Each of the two changes has a
 * test that answers for ports A and B separately, and a caller runs the change on a port that
 * passed.
 */
#include "host/gates/cdb_sgate_netlist.h"
#include "host/gates/gate_functions.h"

bool ALGS_RAM_OPTIMIZER::algs_should_ram_we_be_fixed(CDB_SGATE_SYNCHRONOUS_RAM* ram, bool* port_a,
                                                     bool* port_b) {
    auto should_be_fixed = [ram](int port) {
        // A port qualifies if it has byte enables while its write enable is tied high, so that the
        // byte enables alone decide whether it writes.
        const CDB_SGATE_RAM_PORTS& ports = SGATE_RAM_PORTS[port];
        return ram->get_iterm_by_type(ports.byte_enable, 0) &&
               ram->get_iterm_by_type(ports.write_enable, 0)->is_vcc();
    };
    *port_a = should_be_fixed(CDB_RAM_PORT_A);
    *port_b = should_be_fixed(CDB_RAM_PORT_B);
    return *port_a || *port_b;
}

// Drives the write enable with the OR of all byte enables. With every byte disabled nothing was
// written before either, so the contents of the RAM stay the same.
void ALGS_RAM_OPTIMIZER::algs_create_we_signal_for_ram(CDB_SGATE_NETLIST* netlist,
                                                       CDB_SGATE_SYNCHRONOUS_RAM* ram, bool port_a) {
    const CDB_SGATE_RAM_PORTS& ports = SGATE_RAM_PORTS[port_a ? CDB_RAM_PORT_A : CDB_RAM_PORT_B];
    auto* any_byte = new CDB_SGATE_COMB(nullptr, CDB_SGATE_COMB::OR, true);
    sutil_create_synthesized_name(any_byte, ram, "or");
    netlist->add_node(any_byte, true);
    // Stops at the first missing index, so byte enables must be numbered from 0 without a gap.
    for (unsigned i = 0; CDB_SGATE_ITERM* byte_enable = ram->get_iterm_by_type(ports.byte_enable, i); ++i) {
        sutil_copy_fanin(byte_enable, rtl_insert_comb_fanin(any_byte, nullptr, false));
    }
    // Takes the write enable off its constant; the byte enables keep their own connections.
    any_byte->get_oterm(0)->insert_fanout(ram->get_iterm_by_type(ports.write_enable, 0));
}

bool ALGS_RAM_OPTIMIZER::algs_should_ram_byte_en_width_be_fixed(CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                                                DEV_FAMILY_ENUM, bool* port_a, bool* port_b) {
    // Bytes must have one size, else the halves would not cover the same data bits as before. And no memory
    // block has bytes of more than 10 bits: a RAM with wider ones would be refused.
    constexpr unsigned LARGEST_BYTE = 10;
    auto should_be_fixed = [ram](int port) {
        const CDB_SGATE_RAM::PORT_SHAPE& shape = ram->m_shape[port];
        const unsigned count = shape.byte_enable_width;
        // Halving joins neighbours, so an odd count would leave one without a partner.
        if (count < 2 || count % 2 != 0 || shape.write_data_width % count != 0) return false;
        // The size of a byte after halving: 16 data bits with 4 enables give 2 * 16 / 4 = 8 and
        // pass, 36 bits give 18 and fail.
        if (2 * shape.write_data_width / count > LARGEST_BYTE) return false;
        for (unsigned i = 0; i < count; i += 2) {
            const DB_INPUT_PORT_TYPE type = SGATE_RAM_PORTS[port].byte_enable;
            // Inputs 0 and 1, 2 and 3 and so on must agree, as one enable will stand for both.
            if (!rtl_iterms_have_same_source(ram->get_iterm_by_type(type, i),
                                             ram->get_iterm_by_type(type, i + 1))) {
                return false;
            }
        }
        return true;
    };
    *port_a = should_be_fixed(CDB_RAM_PORT_A);
    *port_b = should_be_fixed(CDB_RAM_PORT_B);
    return *port_a || *port_b;
}

void ALGS_RAM_OPTIMIZER::algs_re_arrange_be(CDB_SGATE_SYNCHRONOUS_RAM* ram, DB_INPUT_PORT_TYPE port, int,
                                            int byte_enable_width) {
    const int half = byte_enable_width / 2;
    // Ascending order matters: input i reads input 2 * i, which no earlier step has overwritten.
    // With a width of 4, input 1 takes over input 2, and then 2 and 3 are tied high.
    for (int i = 0; i < half; ++i) {
        sutil_copy_fanin(ram->get_iterm_by_type(port, 2 * i), ram->get_iterm_by_type(port, i));
    }
    for (int i = half; i < byte_enable_width; ++i) ram->get_iterm_by_type(port, i)->set_vcc();
    // The recorded width must follow the wiring. Any port type other than the byte enable of port
    // A is taken as port B.
    ram->m_shape[port == DB_PORT_A_BYTE_ENABLE ? CDB_RAM_PORT_A : CDB_RAM_PORT_B].byte_enable_width = half;
}
