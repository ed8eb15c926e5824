/*
 * Builds slices from a multiplexer or from the data bits of a RAM gate, and records the registers
 * around them. Registers are taken as a group or not at all: one that is unsuitable, or differs in
 * clock, enable or clear, leaves that side of the slice unregistered. Multiplexers are examined
 * one at a time, while the outputs of a RAM gate are judged together before its slices are made.
 */
#include "synth/infer/rom/rom_slices.h"

#include "synth/infer/infer_glitches.h"
#include "synth/infer/infer_utility.h"

namespace {

using SLICE = OPT_ROM_POTENTIAL_CANDIDATE;

bool is_inactive(const CDB_SGATE_ITERM* control) {
    return !cdb_is_connected(control) || control->is_gnd();
}

RAM_SECONDARY_SIGNALS get_signals(const CDB_SGATE_NODE* dff) {
    // An enable tied high and a clear tied low become null, so registers that are tied off
    // separately still compare equal.
    CDB_SGATE_ITERM* enable = dff->get_iterm(CDB_SGATE_DFF::ENABLE);
    CDB_SGATE_ITERM* clear = dff->get_iterm(CDB_SGATE_DFF::CLEAR);
    return {dff->get_iterm(CDB_SGATE_DFF::CLOCK), enable->is_vcc() ? nullptr : enable,
            clear->is_gnd() ? nullptr : clear};
}

void take_address_registers(SLICE& slice, const RAM_SECONDARY_SIGNALS& signals) {
    slice.m_address_reg_signals = signals;
    // The data inputs are stored in the order of the address bits, so the same index means the
    // same bit in both vectors.
    for (const CDB_SGATE_ITERM* address : slice.m_address_iterm_vec) {
        slice.m_address_reg_d_iterm_vec.push_back(sutil_get_dff_data(infer_get_driver(address)));
    }
}

// The register whose data input is the output's only load, with no inversion between; null when it has to stay.
CDB_SGATE_NODE* get_output_register(CDB_SGATE_OTERM* output) {
    CDB_SGATE_NODE* load = infer_get_only_load(output);
    if (!opt_oterm_feeds_d_input(output, load) || infer_must_not_glitch(load->get_oterm(0))) return nullptr;
    return load;
}

void find_address_registers(SLICE& slice) {
    RAM_SECONDARY_SIGNALS signals;
    bool first = true;
    for (const CDB_SGATE_ITERM* select : slice.m_address_iterm_vec) {
        // A block that absorbed the register behind an inverted select would see the uninverted
        // bit and read another word. Returning here leaves the slice untouched, even if earlier
        // selects had passed.
        if (select->is_inverted() || !can_be_rom_dff(infer_get_driver(select), &signals, first)) return;
        first = false;
    }
    take_address_registers(slice, signals);
}

void find_output_register(SLICE& slice) {
    CDB_SGATE_OTERM* output = slice.m_output_oterm;
    if (!output->has_fanout_exactly(1)) return;
    // This goes before the search, because get_output_register refuses a load behind an inversion.
    // With a single load, no other one sees the change.
    rtl_push_invert_to_inputs(output->get_fanout(0));
    RAM_SECONDARY_SIGNALS signals;
    if (can_be_rom_dff(get_output_register(output), &signals, /*first=*/true)) {
        slice.set_dff_q_from_oterm_and_data_out_signals(signals);
    }
}

bool check_ram_outputs_for_registers(const CDB_SGATE_SYNCHRONOUS_RAM* ram, RAM_SECONDARY_SIGNALS* signals) {
    for (unsigned bit = 0; bit < ram->get_read_data_width(); ++bit) {
        CDB_SGATE_NODE* dff = get_output_register(ram->get_oterm_by_type(DB_PORT_A_DATA_OUT, bit));
        if (!can_be_rom_dff(dff, signals, /*first=*/bit == 0)) return false;
    }
    return true;
}

// The registers come out once, so only the gate's first slice has them. It is the main slice of its ROM.
void get_read_address_data_from_ram(SLICE& slice) {
    const std::vector<CDB_SGATE_OTERM*> registers = rom_extract_address_registers(slice.m_ram);
    // The drivers of the address inputs are looked up after the extraction, so they are the new
    // registers. The first gives the signals for all.
    if (!registers.empty()) take_address_registers(slice, get_signals(registers[0]->get_my_node()));
}

}  // namespace

bool rom_is_never_written(const CDB_SGATE_SYNCHRONOUS_RAM* ram) {
    return ram->get_iterm_by_type(DB_PORT_A_WRITE_ENABLE, 0)->is_gnd() && !ram->get_mif_filename().empty();
}

std::vector<CDB_SGATE_OTERM*> rom_extract_address_registers(CDB_SGATE_SYNCHRONOUS_RAM* ram) {
    std::vector<CDB_SGATE_OTERM*> registers;
    const CDB_SGATE_ITERM* clock = ram->get_iterm_by_type(DB_PORT_A_READ_CLOCK, 0);
    // A clock that is unconnected or constant means that the gate has no address register, and the
    // answer is empty.
    if (cdb_is_connected(clock) && !clock->is_vcc_or_gnd()) {
        opt_extract_read_address_dffs_from_sync_ram(ram, ram->get_netlist(), &registers);
    }
    return registers;
}

bool can_be_rom_dff(CDB_SGATE_NODE* node, RAM_SECONDARY_SIGNALS* signals, bool first) {
    // The node may be null when it comes from get_output_register, so this test has to stay ahead
    // of the pin reads.
    if (!opt_dff_can_be_used_to_infer(node) || infer_is_power_up_one(node) ||
        !is_inactive(node->get_iterm(CDB_SGATE_DFF::CLEAR_2)) ||
        !is_inactive(node->get_iterm(CDB_SGATE_DFF::RESERVED_6))) {
        return false;
    }
    if (first) *signals = get_signals(node);
    return *signals == get_signals(node);
}

void find_rom_slice(CDB_SGATE_OPERATOR* mux, OPT_ROM_SLICES& slices) {
    SLICE& slice = *slices.emplace_back(std::make_unique<SLICE>(mux));
    find_address_registers(slice);
    find_output_register(slice);
}

void get_rom_data_from_ram_sgate(CDB_SGATE_SYNCHRONOUS_RAM* ram, bool skip_family_check,
                                 OPT_ROM_SLICES& slices) {
    RAM_SECONDARY_SIGNALS output_signals;
    // One unsuitable bit denies output registers to all slices of the gate, so this is known
    // before the first is made.
    const bool has_output_registers = check_ram_outputs_for_registers(ram, &output_signals);
    for (unsigned bit = 0; bit < ram->get_read_data_width(); ++bit) {
        SLICE& slice = *slices.emplace_back(std::make_unique<SLICE>(ram, bit));
        slice.m_skip_family_check = skip_family_check;
        get_read_address_data_from_ram(slice);
        if (has_output_registers) slice.set_dff_q_from_oterm_and_data_out_signals(output_signals);
    }
}
