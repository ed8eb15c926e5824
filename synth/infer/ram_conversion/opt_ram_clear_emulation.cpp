/*
 * Builds the logic that stands in for the clear of read registers when the block has none. Both
 * ways rest on a switch register that is 0 from power-up or a clear until the cleared group loads
 * again. While it is 0, a cleared address shows shadow copies of read word 0, and cleared outputs
 * show 0. Making the switch takes the clear out of the candidate, so this must run before the
 * instance's clears are connected, and just once for each group.
 */
#include "synth/infer/ram_conversion/opt_ram_clear_emulation.h"

#include "synth/infer/infer_gate_maker.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"
#include "synth/infer/ram_conversion/opt_ram_contents.h"

namespace {

// 0 from power-up or a clear until the group loads again. Takes the clear away from the group.
CDB_SGATE_OTERM* create_clear_switch_dff(const INFER_GATE_MAKER& make, RAM_SECONDARY_SIGNALS& signals,
                                         CDB_SGATE_ITERM* other_enable) {
    INFER_ASSERT(signals.clear_iterm != NULL);
    // The copy is taken before the clear is removed from the group: the switch register keeps the
    // clear and the instance no longer sees it.
    INFER_CONTROLS controls = signals;
    // The group's own enable comes first; the other one serves only when it has none. If both are
    // null, the switch goes to 1 at the first clock edge after the clear.
    if (!signals.clock_enable_iterm) controls.enable = other_enable;
    signals.clear_iterm = nullptr;
    CDB_SGATE_OTERM* q = make.dff(INFER_SIGNAL::vcc(), controls);
    // The value flag is left out, so the known power-up value is 0 and the outputs start in the
    // cleared state.
    static_cast<CDB_SGATE_DFF*>(q->get_my_node())->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN);
    return q;
}

// For each written word that is a part of read word 0: it is being written.
INFER_BUS create_first_address_write_sgate(const INFER_GATE_MAKER& make, const OPT_RAM_CANDIDATE& ram) {
    // Writing 8 bits and reading 32, with 10 and 8 address bits, leaves 2 sub-word bits. The first
    // two address bits go to the decoder, the other eight must be 0 for a write to word 0, and
    // four gates result, one for each written byte.
    const bool is_read_wider = ram.m_read_data_width > ram.m_write_data_width;
    const int sub_word_bits = is_read_wider ? ram.m_write_address_width - ram.m_read_address_width : 0;
    INFER_BUS sub_word;
    INFER_BUS terms = {ram.m_write_enable_a_iterm};
    for (INFER_SIGNAL address : infer_bus(ram.m_comp_address_a_iterm_vec)) {
        std::ssize(sub_word) < sub_word_bits ? sub_word.push_back(address) : terms.push_back(!address);
    }
    const INFER_SIGNAL writes_word_0 = make.and_gate(terms);
    // A written word at least as wide as the read one covers read word 0 entirely, so one gate
    // serves every bit.
    if (!is_read_wider) return {writes_word_0};

    INFER_BUS gates;
    for (CDB_SGATE_OTERM* is_meant : make.decoder(sub_word, size_t{1} << sub_word_bits, "bypass_decoder")) {
        gates.push_back(make.and_gate({is_meant, writes_word_0}));
    }
    return gates;
}

// A copy of one bit of read word 0.
CDB_SGATE_OTERM* create_zero_address_shadow_register(const INFER_GATE_MAKER& make,
                                                     const OPT_RAM_CANDIDATE& ram, int bit,
                                                     INFER_SIGNAL write_gate) {
    const OPT_RAM_CANDIDATE::ITERMS& bytes = ram.m_byte_enable_a_iterm_vec;
    // A wide read word repeats the write data: with 8 bits written, read bit 17 takes data bit 1
    // and, in the caller, write gate 2.
    const int write_bit = bit % ram.m_write_data_width;
    // Each enable covers an equal share of the written word: with 32 bits and 4 enables, bit 17
    // belongs to enable 17 / 8 = 2.
    if (!bytes.empty())
        write_gate = make.and_gate({write_gate, bytes[write_bit / (ram.m_write_data_width / bytes.size())]});
    return make.dff(ram.m_comp_data_in_a_iterm_vec[write_bit],
                    {ram.m_write_enable_dff_signals.clock_iterm, write_gate});
}

// The copy begins as the bit does: with the RAM's file or, in a bank, with the register of word 0.
void add_init_state(CDB_SGATE_NODE* shadow, const OPT_RAM_CONTENTS& contents, const CDB_SGATE_OTERM* output,
                    int bit) {
    // An output driven by a multiplexer means a register bank, which takes its start value from a
    // register and not from a file.
    CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(output->get_my_node());
    if (!mux) return contents.add_init_state(shadow, bit);
    if (const auto* word_0 = static_cast<CDB_SGATE_DFF*>(infer_get_neighbour_registers(mux).first_word))
        static_cast<CDB_SGATE_DFF*>(shadow)->set_power_up_flags(word_0->get_power_up_flags());
}

}  // namespace

void emulate_read_address_clear(OPT_RAM_CANDIDATE& ram, const OPT_RAM_CONTENTS& contents) {
    const INFER_GATE_MAKER make(ram.m_netlist, ram.get_name_node());
    CDB_SGATE_OTERM* has_loaded = create_clear_switch_dff(
        make, ram.m_read_address_a_dff_signals,
        ram.m_is_rom ? ram.m_port_a_address_stall_iterm : ram.m_port_b_address_stall_iterm);
    const INFER_BUS write_gates = create_first_address_write_sgate(make, ram);

    for (int bit = 0; bit < ram.m_read_data_width; ++bit) {
        CDB_SGATE_OTERM* output = ram.m_data_out_a_oterm_vec[bit];
        if (!output) continue;
        CDB_SGATE_OTERM* shadow =
            create_zero_address_shadow_register(make, ram, bit, write_gates[bit / ram.m_write_data_width]);
        // The switch powers up at 0, so the shadow is visible before any read and has to start
        // with the right contents.
        add_init_state(shadow->get_my_node(), contents, output, bit);
        // The shadow is selected while the switch is 0; after the address has loaded, the block's
        // own output passes.
        make.mux_behind(output, !INFER_SIGNAL(has_loaded), shadow);
    }
}

void emulate_data_out_clear(OPT_RAM_CANDIDATE& ram) {
    const INFER_GATE_MAKER make(ram.m_netlist, ram.get_name_node());
    // The clear belongs to the address group if the data-out registers serve as address registers.
    // The chosen group must still hold it: emulate_read_address_clear removes that of the address
    // group, and the assertion in create_clear_switch_dff would then fail.
    RAM_SECONDARY_SIGNALS& cleared = ram.m_use_data_out_dffs_as_read_address_dffs
                                         ? ram.m_read_address_a_dff_signals
                                         : ram.m_data_out_a_dff_signals;
    CDB_SGATE_OTERM* has_loaded = create_clear_switch_dff(make, cleared, nullptr);

    for (CDB_SGATE_OTERM* output : ram.m_data_out_a_oterm_vec) {
        if (!output) continue;
        // The gate starts with the switch as its one input. It takes over the output's loads and
        // only then gets the output as second input, so the loads see 0 until the switch is 1.
        CDB_SGATE_OTERM* gated = make.and_gate({has_loaded});
        gated->adopt_fanouts(output, false);  // first, or the gate would adopt its own input
        rtl_insert_comb_fanin(gated->get_my_node(), output, false);
    }
}
