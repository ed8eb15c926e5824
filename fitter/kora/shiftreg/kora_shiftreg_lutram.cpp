/*
 * Replaces register chains of equal length by LUTRAM columns at one location. The first columns
 * feed the memory's own address inputs and so serve as its counter; the others hold the data, one
 * column for each chain. Call is_possible() first, which only tests, then write_counter_file(),
 * which prepares the contents and the file name, and build() last. The first register of each
 * chain stays and drives the memory's data register, while the rest are deleted. The very first
 * one also serves as template for the names, clock and enable of the new cells.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_lutram.h"

#include <algorithm>
#include <bit>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_changed_atoms.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_glitch.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/shiftreg/kora_shiftreg_mif.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cut.h"
#include "host/fitter/a2c.h"
#include "host/fitter/fitapi_msgs_common.h"

namespace {

constexpr int METADATA_SYMBOL = 4;  // a kind of KSYM

// A link to an input, from nothing yet.
KORA_AMU_CONNECTION link_to(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port, int index = 0) {
    KORA_AMU_CONNECTION link;
    link.dst_atom = atom;
    link.dst_port_type = port;
    link.dst_port_index = static_cast<unsigned short>(index);
    return link;
}

// The link comes by value, so the caller's own stays without a driver and can be used again.
void connect(CDB_ATOM_NODE* driver, KORA_AMU_CONNECTION link) {
    link.set(driver->get_single_oterm(), nullptr);
    link.global_type = 0;  // local routing
    KORA_AMU::Get()->connect_iterm(&link, /*update_ale=*/true);
}

// An input that the atom does not have is passed over. One that it has stays on the atom, without
// a source.
void disconnect(CDB_ATOM_NODE* atom, DB_INPUT_PORT_TYPE port) {
    CDB_ATOM_ITERM* input = atom->get_input_term_by_type(port);
    if (input) KORA_AMU::Get()->disconnect_iterm(input, nullptr, /*delete_iterm=*/false);
}

// The output of a LUTRAM may glitch while its address changes.
bool minds_glitches(KORA_DFF_CHAIN chain) {
    return kora_reaches_async_input(chain.back()->get_single_oterm());
}

}  // namespace

// There must be at least one chain, and all must be as long as the first. The depth is one less
// than the length, as the first register stays. The address must reach depth - 1: 33 registers
// give depth 32 and bit_width(31) = 5 bits, 34 give depth 33 and 6 bits. Chains need three
// registers or more, since a depth of 1 would leave no address bit and a depth of 0 would wrap
// around in the subtraction.
KORA_SHIFTREG_LUTRAM::KORA_SHIFTREG_LUTRAM(const std::vector<KORA_DFF_CHAIN>& chains,
                                           KORA_GRID_POINT location)
    : m_chains(chains),
      m_template(chains.front().front()),
      m_location(location),
      m_depth(int(chains.front().size()) - 1),
      m_address_bits(int(std::bit_width(unsigned(m_depth) - 1))) {}

// Each column has a register for its data, and one LUT gives the counter its write enable.
KORA_SHIFTREG_ROOM::CELLS KORA_SHIFTREG_LUTRAM::count_new_cells() const {
    // The registers are a balance of new ones less those that build() deletes, and may be
    // negative: 12 columns for two chains of depth 32 give 12 - 64 = -52.
    return {
        .lutrams = count_columns(), .luts = 1, .registers = count_columns() - m_depth * int(m_chains.size())};
}

// The first reason that applies is reported and ends the test. A missing enable is no obstacle,
// but a missing clock is.
bool KORA_SHIFTREG_LUTRAM::is_possible(const KORA_SHIFTREG_ROOM& room) const {
    const CDB_ATOM_OTERM* enable = get_control(DB_ENA);
    if (enable && cdb_is_hierarchical(enable->get_my_node())) {
        kora_msg_debug("Clock-enable connection across partition boundaries. Skip this shift-register");
    } else if (!get_control(DB_CLOCK)) {
        kora_msg_debug("No clock. Skip this shift-register");
    } else if (std::ranges::any_of(m_chains, minds_glitches)) {
        kora_msg_debug("Drives a clock, an asynchronous clear or a latch. Skip this shift-register");
    } else if (!kora_may_be_at(m_template, m_location) || !room.can_take(m_template, count_new_cells())) {
        kora_msg_debug(
            "No place for LUTRAM on the device or within the location constraints. Skip this shift-register");
    } else {
        return true;
    }
    return false;
}

// Must succeed before build(), since the columns are created with both m_file and m_contents. The
// number goes into the file name, so two memories in the same directory need different ones.
// Without a directory, or when writing fails, the user gets a message and the result is false; the
// netlist has not been touched by then.
bool KORA_SHIFTREG_LUTRAM::write_counter_file(int number) {
    const KHD_PARTITION* partition =
        KHD_ROOT::get()->get_partition_model("")->find_partition(*m_template->get_instance_name());
    const std::string directory = sutil_get_mif_directory_path(*partition);
    FIO_PATH path;
    path.directory(directory);
    path.filename("kora_created_mif_" + std::to_string(number) + ".mif");
    m_file = path.fullpath();
    create_content(count_columns(), m_depth, m_address_bits, m_contents);
    if (!directory.empty() && create_mif_file(path, m_address_bits, m_contents)) return true;
    FITAPI_MSGS_COMMON::FITAPI_FITTER_KORA_CANT_WRITE_MIF(m_file.c_str(),
                                                          m_template->get_string_hpath().c_str());
    return false;
}

void KORA_SHIFTREG_LUTRAM::build(bool lock_datain_regs, KORA_CHANGED_ATOMS& changed) {
    KORA_AMU* amu = KORA_AMU::Get();
    const KORA_DESIGN* design = KORA_DESIGN::Get();
    const auto note = [&](const CDB_ATOM_NODE* atom) {
        if (!design->m_tdb_api->m_use_tdc_taint) changed.note(atom);  // in taint mode the edits queued it
    };
    kora_msg_debug(
        "Inferred shift register of depth %d, width %d (incl. counter %d), clock enable %s. First DFF %s",
        m_depth, int(m_chains.size()), count_columns(), get_control(DB_ENA) ? "yes" : "no",
        m_template->get_string_hpath().c_str());
    // All columns have to exist before the first is connected, because each one takes its address
    // from the counter columns, and these take theirs from one another.
    create_columns();
    // A table whose mask is all zeros gives a constant 0, whatever its inputs.
    CDB_ATOM_NODE* gnd_cell =
        amu->create_comb_node(m_template, "GND_CELL", CDB_LUTMASK(design->get_lut_max_data_ports(), 0));
    amu->set_ble_location(gnd_cell, m_location.x, m_location.y);
    for (int column = 0; column < count_columns(); ++column) {
        CDB_ATOM_NODE* datain_reg = create_datain_reg(column, lock_datain_regs);
        connect_column(column, datain_reg, gnd_cell);
        note(datain_reg);
        note(m_columns[column]);
    }

    // Only now: the last register of a chain may drive an input that was copied above, such as the enable.
    for (int column = count_counter_columns(); const KORA_DFF_CHAIN chain : m_chains) {
        // The data columns follow those of the counter in the order of the chains, just as
        // create_datain_reg() assigns them.
        CDB_ATOM_OTERM* output = m_columns[column++]->get_single_oterm();
        output->adopt_fanouts(chain.back()->get_single_oterm());
        for (const CDB_ATOM_ITERM* load : output->fanout(CDB_TRAVERSE::FLAT)) note(load->get_my_node());
        // The loads have moved by now, so the last register can go. Working backwards deletes each
        // register after the one that it drove. Register 0 is left out, as it feeds the new data
        // register.
        for (size_t i = chain.size() - 1; i > 0; --i) amu->delete_node(chain[i]);
    }
}

// The source is the local one, so a signal from another partition shows up as a hierarchical node,
// which is_possible() turns down for the enable. Null means that the input is missing or not
// driven.
CDB_ATOM_OTERM* KORA_SHIFTREG_LUTRAM::get_control(DB_INPUT_PORT_TYPE port) const {
    const CDB_ATOM_ITERM* input = m_template->get_input_term_by_type(port);
    return input ? input->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
}

void KORA_SHIFTREG_LUTRAM::create_columns() {
    for (int column = 0; column < count_columns(); ++column) {
        const std::string name = "sr_lutram" + std::to_string(column);
        // The number of words is rounded up to a power of two: a depth of 33 takes 6 address bits
        // and 64 words.
        CDB_ATOM_NODE* lutram =
            KORA_AMU::Get()->create_mlab_node(m_address_bits, 1u << m_address_bits, count_columns(), column,
                                              m_template, name.c_str(), m_file.c_str(), m_contents[column]);
        KORA_AMU::Get()->set_ble_location(lutram, m_location.x, m_location.y);
        kora_msg_debug("Create mlab %s", lutram->get_string_hpath().c_str());
        m_columns.push_back(lutram);
    }
}

// It needs no enable: a column stores its value only after an enabled edge.
CDB_ATOM_NODE* KORA_SHIFTREG_LUTRAM::create_datain_reg(int column, bool locked) const {
    const std::string name = "sr_portadatain_reg[" + std::to_string(column) + "]";
    CDB_ATOM_NODE* reg = KORA_AMU::Get()->create_ff_node(m_template, name.c_str());
    disconnect(reg, DB_ENA);
    disconnect(reg, DB_SCLR);
    KORA_AMU::Get()->set_ble_location(reg, m_location.x, m_location.y);
    // Negative for a column of the counter. With 10 of those, column 11 belongs to chain 1, while
    // column 3 gives -7 and is fed from the template. That value does no harm, because
    // connect_column() ties the write enable of such a column to 0.
    const int chain = column - count_counter_columns();
    connect(chain >= 0 ? m_chains[chain].front() : m_template, link_to(reg, DB_DATAIN));
    // Locking takes both the fixed implementation and the metadata, which is filed under the
    // atom's id and so needs the register to exist.
    if (locked) {
        reg->set_phys_impl(DEV_PHYS_IMPL_TEPA);
        A2C_INTERFACE::get_or_create_instance()->set_atom_metadata(
            reg->get_id(), KSYM::use("RETIMER_NO_TOUCH", METADATA_SYMBOL),
            KSYM::use("LOCKED", METADATA_SYMBOL));
    }
    return reg;
}

// Needs the complete m_columns, also for a column of the counter, which may drive its own address.
void KORA_SHIFTREG_LUTRAM::connect_column(int column, CDB_ATOM_NODE* datain_reg,
                                          CDB_ATOM_NODE* gnd_cell) const {
    CDB_ATOM_NODE* lutram = m_columns[column];
    for (const DB_INPUT_PORT_TYPE port : {DB_CLK0, DB_CLK1}) connect_control(lutram, port, DB_CLOCK);
    connect(datain_reg, link_to(lutram, DB_PORTA_DATAIN));
    KORA_AMU_CONNECTION write_enable = link_to(lutram, DB_WRITE_ENABLE);
    // The counter's columns must keep the contents that they were created with, so they are never
    // written. A data column has its write enable tied high, and the chain's enable, if there is
    // one, goes to the enable inputs below instead.
    if (column < count_counter_columns()) {
        connect(gnd_cell, write_enable);
    } else {
        // A constant has no driving atom, so this link cannot go through connect().
        write_enable.is_vcc = true;
        KORA_AMU::Get()->connect_iterm(&write_enable, /*update_ale=*/true);
    }
    for (const DB_INPUT_PORT_TYPE port : {DB_ENA0, DB_ENA1}) connect_control(lutram, port, DB_ENA);
    for (int bit = 0; bit < m_address_bits; ++bit) {
        // The lower half of the counter gives the write address and the upper half the read
        // address. With 5 bits, columns 0 to 4 drive the write address and columns 5 to 9 the read
        // address, and this is the same for every column, so that all move in step.
        connect(m_columns[bit], link_to(lutram, DB_WRITE_ADDRESS, bit));
        connect(m_columns[m_address_bits + bit], link_to(lutram, DB_READ_ADDRESS, bit));
    }
    describe_slice(lutram);
    kora_msg_debug("Connect mlab %s", lutram->get_string_hpath().c_str());
}

// The same signal as at the template's input `like`, if that is driven.
void KORA_SHIFTREG_LUTRAM::connect_control(CDB_ATOM_NODE* lutram, DB_INPUT_PORT_TYPE port,
                                           DB_INPUT_PORT_TYPE like) const {
    // Without an enable on the template, the memory's enable inputs are left unconnected.
    if (!get_control(like)) return;
    KORA_AMU_CONNECTION link;
    KORA_AMU::Get()->describe_iterm(m_template->get_input_term_by_type(like), &link);
    // Set after the description has been read, or else the link would still lead to the template's
    // own input. The routing is kept as described and not forced to local as in connect(), which
    // matters for a clock.
    link.dst_atom = lutram;
    link.dst_port_type = link.dst_port_usage = port;
    KORA_AMU::Get()->connect_iterm(&link, /*update_ale=*/true);
}

// Describes the column as one slice that covers the whole memory, from word 0 to the last of the
// rounded size: 31 for 5 address bits, even if the depth is only 20.
void KORA_SHIFTREG_LUTRAM::describe_slice(CDB_ATOM_NODE* lutram) const {
    const CDB_RAM_SLICE_INFO slice(
        CUT_RAM_UTIL::get_logical_name(lutram), CUT_RAM_UTIL::get_mif_filename(lutram),
        CUT_RAM_UTIL::get_logical_width(lutram, 0), CUT_RAM_UTIL::get_logical_depth(lutram, 0),
        /*first_word=*/0,
        /*last_word=*/(1 << m_address_bits) - 1, CUT_RAM_UTIL::get_first_bit_number(lutram, 0), 0, nullptr,
        lutram->get_parent_netlist());
    // The cast is unchecked, so only atoms from create_mlab_node() may be passed in.
    static_cast<CDB_ATOM_ZANDOR_LUTRAM*>(lutram)->set_slice_info(lutram->get_single_oterm(), slice);
}
