/*
 * Answers whether a block type can take a given shape of port, and gathers what decides whether
 * two RAM cells can share a block. The first is arithmetic on widths and address bits, under a
 * block type fixed at construction. For the second, the packager copies block type, mode flags and
 * address ranges of a cell into a record that can be compared as a whole, while the input
 * connections are compared separately on the gates themselves.
 */
#include "host/synth/sutil_ram_check.h"

#include <algorithm>
#include <cstdint>

#include "host/gates/gate_functions.h"

namespace {

CDB_RAM_BLOCK_TYPE get_medium_block(DEV_FAMILY_ENUM family) {
    switch (family) {
        case DEV_FAMILY_6:
        case DEV_FAMILY_17:
        case DEV_FAMILY_ULVIN_34:
        case DEV_FAMILY_61:
        case DEV_FAMILY_65:
            return CDB_RAM_BLOCK_M4K;
        case DEV_FAMILY_8:
            return CDB_RAM_BLOCK_M10K;
        case DEV_FAMILY_9:
        case DEV_FAMILY_KELVO:
        case DEV_FAMILY_ZANDOR:
        case DEV_FAMILY_TESKA:
        case DEV_FAMILY_MORPA:
        case DEV_FAMILY_56:
            return CDB_RAM_BLOCK_M20K;
        // Families without a case of their own end up here, so a new family with another medium
        // block needs one above.
        default:
            return CDB_RAM_BLOCK_M9K;
    }
}

bool is_data_in(const CDB_SGATE_ITERM* iterm) {
    return iterm->get_port_type() == SGATE_RAM_PORTS[0].write_data ||
           iterm->get_port_type() == SGATE_RAM_PORTS[1].write_data;
}

std::vector<CDB_SGATE_ITERM*> get_non_data_inputs(const CDB_SGATE_WYSIWYG* cell) {
    std::vector<CDB_SGATE_ITERM*> inputs;
    for (unsigned i = 0; i < cell->get_iterm_count(); ++i) {
        CDB_SGATE_ITERM* iterm = cell->get_iterm(i);
        // Empty slots are skipped, so a position in the result is not a terminal index.
        if (iterm && !is_data_in(iterm)) inputs.push_back(iterm);
    }
    return inputs;
}

}  // namespace

SUTIL_RAM_LEGALITY_CHECKER::SUTIL_RAM_LEGALITY_CHECKER(DEV_FAMILY_ENUM family, int block_type)
    : m_block_type(block_type == CDB_RAM_BLOCK_AUTO ? get_medium_block(family) : block_type) {}

bool SUTIL_RAM_LEGALITY_CHECKER::byte_enable_is_legal(int width, int enables, int byte_size) const {
    // The product is formed in 64 bits so that large arguments cannot wrap round to a false match.
    // Width 36 with 4 enables needs bytes of 9, which M9K takes; width 40 with 4 enables needs 10,
    // which only M10K and M20K take.
    if (enables < 1 || int64_t{enables} * byte_size != width) return false;
    switch (m_block_type) {
        case CDB_RAM_BLOCK_M4K:
        case CDB_RAM_BLOCK_MRAM:
        case CDB_RAM_BLOCK_M9K:
        case CDB_RAM_BLOCK_M144K:
            return byte_size == 8 || byte_size == 9;
        case CDB_RAM_BLOCK_M10K:
        case CDB_RAM_BLOCK_M20K:
            return byte_size == 5 || (byte_size >= 8 && byte_size <= 10);
        default:
            return false;
    }
}

bool SUTIL_RAM_LEGALITY_CHECKER::mixed_width_ram_is_legal(int read_depth, int write_depth, int read_width,
                                                          int write_width, int read_address_width,
                                                          int write_address_width,
                                                          bool has_byte_enables) const {
    if (std::min({read_depth, write_depth, read_width, write_width}) < 1) return false;
    // This comes before the tests below, so equal widths pass with byte enables and in LUTRAM too.
    if (read_width == write_width) return true;  // with different depths an address bit is idle
    if (has_byte_enables || m_block_type == CDB_RAM_BLOCK_LUTRAM) return false;
    // Both sides see the same bits: half the width takes an address bit more.
    constexpr int MOST_BITS_MORE = 5;
    const auto [narrow, wide] = std::minmax(read_width, write_width);
    // Counts the address bits that the narrow side has beyond the wide one. Reading 8 bits with 12
    // address bits and writing 32 with 10 gives 2, and 8 << 2 is 32, so the shape is legal; a
    // write width of 24 would fail.
    const int bits_more = read_width == narrow ? read_address_width - write_address_width
                                               : write_address_width - read_address_width;
    // The range is tested first, which keeps the shift count between 1 and 5.
    return bits_more > 0 && bits_more <= MOST_BITS_MORE && narrow << bits_more == wide;
}

bool SUTIL_RAM_PACKING_CHECKER_SLICE_INFO::ram_mode_is(CDB_RAM_FLAG_ENUM flag, CDB_RAM_PORT_ENUM port) const {
    return m_ports[port].flags >> flag & 1;
}

void SUTIL_RAM_CHECKER_SGATE_PACKAGER::package_sgate_data(CDB_SGATE_WYSIWYG* cell,
                                                          SUTIL_RAM_PACKING_CHECKER_SLICE_INFO& info) const {
    // Flags are only ever added below, so a reused record would otherwise keep those of the
    // previous cell. A null cell or one of another kind leaves the record empty, and two empty
    // records compare equal.
    info = {};
    const auto* ram = dynamic_cast<const CDB_SGATE_WYSIWYG_RAM_BLOCK*>(cell);
    if (!ram) return;
    info.m_block_type = ram->get_ram_block_type();
    info.m_mixed_port_feed_through_mode = ram->get_mixed_port_feed_through_mode();
    for (CDB_RAM_PORT_ENUM port : {CDB_RAM_PORT_A, CDB_RAM_PORT_B}) {
        auto& copy = info.m_ports[port];
        copy.first_address = ram->get_first_address(port);
        copy.last_address = ram->get_last_address(port);
        for (int flag = 0; flag < 64; ++flag) {
            // The constant must be 64 bits wide, since shifting a plain int could not reach the
            // flags from 32 up.
            if (ram->ram_mode_is(CDB_RAM_FLAG_ENUM(flag), port)) copy.flags |= 1ull << flag;
        }
    }
}

bool SUTIL_RAM_CHECKER_SGATE_PACKAGER::all_non_datain_iterms_match(CDB_SGATE_WYSIWYG* a,
                                                                   CDB_SGATE_WYSIWYG* b) const {
    // Data inputs are left out because cells in one block store different bits and may differ
    // there.
    return rtl_iterm_vectors_have_same_source(get_non_data_inputs(a), get_non_data_inputs(b));
}
