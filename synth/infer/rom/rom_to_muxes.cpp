/*
 * Replaces the data outputs of a read-only RAM gate by multiplexers over constants. The address
 * register is taken out first, then the contents are loaded, one select bus is made for all bits,
 * and each new multiplexer adopts the loads of its data bit.
 */
#include "synth/infer/rom/rom_to_muxes.h"

#include "host/synth/mif.h"
#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_ram_contents.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/rom/rom_slices.h"

// The read address. Of the bits that the words don't need, one is made: it tells that there is no such word.
static INFER_BUS get_select(const CDB_SGATE_SYNCHRONOUS_RAM* ram, const INFER_GATE_MAKER& make) {
    std::vector<CDB_SGATE_ITERM*> address;
    opt_get_iterms_from_sync_ram_input_port(ram, DB_PORT_A_READ_ADDRESS, ram->get_read_address_width(),
                                            &address);
    INFER_BUS select = infer_bus(address);
    // For 100 words and 10 address bits, 7 are needed. Bits 7 to 9 are ORed into one, which leaves
    // 8 selects and 256 data inputs instead of 1024. With 8 address bits there is nothing to gain.
    const size_t needed = std::bit_width(ram->get_actual_read_depth() - 1);
    if (select.size() <= needed + 1) return select;
    CDB_SGATE_OTERM* is_beyond = make.or_gate({select.begin() + needed, select.end()});
    select.resize(needed);
    select.push_back(is_beyond);
    return select;
}

void convert_rom_to_muxes(CDB_SGATE_SYNCHRONOUS_RAM* ram, const INFER_CONTEXT& context) {
    if (!rom_is_never_written(ram)) return;
    // No multiplexer is that wide. The gate stays a RAM, which is refused for its size.
    if (ram->get_actual_read_depth() == CDB_RAM_MOST_WORDS) return;
    // This must precede get_select, so that the selects come from the registers and the read keeps
    // its clock cycle.
    rom_extract_address_registers(ram);
    const char* file = ram->get_mif_filename().c_str();
    infer_msg_debug(MSG_D_LEVEL_3, "MIF file = %s", file);
    const INFER_RAM_CONTENTS contents(ram, context.facade);
    if (!contents.is_loaded()) opt_issue_missing_mif_error(ram, file, context.facade, context.hierarchy);

    const INFER_GATE_MAKER make(context.netlist, ram);
    const INFER_BUS select = get_select(ram, make);
    INFER_BUS words(size_t{1} << select.size());
    const unsigned width = ram->get_read_data_width();
    for (unsigned bit = 0; bit < width; ++bit) {
        for (unsigned word = 0; word < words.size(); ++word) {
            // The contents go word by word: at width 8, bit 2 of word 3 is at 26.
            words[word] =
                INFER_SIGNAL::constant(!contents.is_loaded() || contents.get(int64_t{word} * width + bit));
        }
        make.wide_mux(select, words)->adopt_fanouts(ram->get_oterm_by_type(DB_PORT_A_DATA_OUT, bit), false);
    }
}
