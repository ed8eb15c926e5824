#include "synth/infer/rom/rom_to_muxes.h"

#include "host/common/cmp.h"
#include "host/synth/mif.h"
#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/rom/rom_slices.h"

namespace {

// What a RAM gate's file holds, whichever side of the gate it was written for.
class ROM_CONTENTS {
public:
    ROM_CONTENTS(CDB_SGATE_SYNCHRONOUS_RAM* ram, const INFER_CONTEXT& context)
        : m_read_width(ram->get_read_data_width()) {
        const char* file = ram->get_mif_filename().c_str();
        infer_msg_debug(MSG_D_LEVEL_3, "MIF file = %s", file);
        const unsigned write_width = ram->get_write_data_width();
        const bool is_mixed = write_width != 0 && write_width != m_read_width;
        const auto load = [&](unsigned address_width, unsigned width) {
            m_depth = 1u << address_width;
            m_width = width;
            return cdb_set_ram_content(&m_bits, nullptr, file, 0, m_depth - 1, 0, m_depth, width, nullptr,
                                       nullptr, context.facade->get_namespace(), width, 1, 1, false,
                                       /*trial=*/is_mixed, nullptr);
        };
        m_is_loaded = load(ram->get_read_address_width(), m_read_width) ||
                      (is_mixed && load(ram->get_write_address_width(), write_width));
        if (!m_is_loaded) opt_issue_missing_mif_error(ram, file, context.facade, context.hierarchy);
    }

    // As the read side sees it. Both sides look at one row of bits.
    bool get(unsigned word, unsigned bit) const {
        if (!m_is_loaded) return true;
        const size_t row_bit = size_t{word} * m_read_width + bit;
        const size_t file_word = row_bit / m_width;
        return file_word < m_depth && m_bits.get(row_bit % m_width * m_depth + file_word);
    }

private:
    unsigned m_read_width;
    unsigned m_depth = 0;  // these two of the file
    unsigned m_width = 0;
    KTL_BOOL_VECTOR m_bits;
    bool m_is_loaded;
};

}  // namespace

void convert_rom_to_muxes(CDB_SGATE_SYNCHRONOUS_RAM* ram, const INFER_CONTEXT& context) {
    if (!rom_is_never_written(ram)) return;
    rom_extract_address_registers(ram);
    const ROM_CONTENTS contents(ram, context);
    std::vector<CDB_SGATE_ITERM*> address;
    opt_get_iterms_from_sync_ram_input_port(ram, DB_PORT_A_READ_ADDRESS, ram->get_read_address_width(),
                                            &address);

    const INFER_GATE_MAKER make(context.netlist, ram);
    INFER_BUS words(size_t{1} << address.size());
    for (unsigned bit = 0; bit < ram->get_read_data_width(); ++bit) {
        for (unsigned word = 0; word < words.size(); ++word) {
            words[word] = INFER_SIGNAL::constant(contents.get(word, bit));
        }
        make.wide_mux(infer_bus(address), words)
            ->adopt_fanouts(ram->get_oterm_by_type(DB_PORT_A_DATA_OUT, bit), false);
    }
}
