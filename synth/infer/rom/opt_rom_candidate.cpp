/*
 * Presents a group of ROM slices to the block choice as one memory and, if it gets blocks, builds
 * the instance. The size and utilization figures serve the choice. Conversion then checks the
 * registers, writes the contents file and sets up the block, in that order, so that a ROM that
 * fails a check is still intact logic. It relies on the main slice's signals and address inputs,
 * which were settled when the ROM was accepted.
 */
#include "synth/infer/rom/opt_rom_candidate.h"

#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/rom/opt_rom_inference.h"
#include "synth/infer/rom/rom_instance.h"

OPT_ROM_CANDIDATE::OPT_ROM_CANDIDATE(OPT_ROM_SLICES slices, const INFER_CONTEXT& context,
                                     OPT_ROM_INFERENCE* inference)
    : OPT_RAM_BLOCK_CANDIDATE(context), m_rom_slice_vec(std::move(slices)), m_rom_inference(inference) {}

int OPT_ROM_CANDIDATE::get_n_blocks_used(int block_bits, int) const {
    // Without block information the bits alone decide, and the port width is ignored.
    if (uses_ram_info()) return m_ram_block_info->get_number_of_blocks_for_ram(this);
    return infer_divide_up(get_n_bits(), block_bits);
}

double OPT_ROM_CANDIDATE::get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                                     int& n_bits) const {
    constexpr int BITS_PER_REGISTER = 4;  // constants in logic are cheaper than stored bits
    n_blocks = get_n_blocks_used(block_bits, max_port_width);
    // Only the reported bits are scaled down, not the utilization: 4096 bits in one block of 8192
    // give n_bits 1024 and a result of 0.5.
    n_bits = get_n_bits() / BITS_PER_REGISTER;
    return get_n_bits() / (double(block_bits) * n_blocks);
}

bool OPT_ROM_CANDIDATE::is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const {
    // Between memories that aren't critical the smaller one goes first; equal sizes give false
    // both ways, which keeps the order strict.
    return !other->is_timing_critical() && get_n_bits() < other->get_n_bits();
}

bool OPT_ROM_CANDIDATE::are_all_registers_in_netlist() const {
    return rom_has_address_registers_in_netlist(m_rom_slice_vec) &&
           rom_has_output_registers_in_netlist(m_rom_slice_vec);
}

void OPT_ROM_CANDIDATE::convert_to_megafunction() {
    // A candidate may have waited while others were converted, so its registers are looked up only
    // now.
    if (!are_all_registers_in_netlist()) return;
    const std::optional<std::string> file =
        create_mif_file(m_rom_slice_vec, get_context(), m_rom_inference->m_mif_file_count);
    if (!file) return;
    do_conversion(*file);
    sutil_invalidate_d_iterm_vec_for_llis(m_netlist, *get_main().m_actual_address_iterm_vec);
    ++m_rom_inference->m_rom_blocks_created;
}

void OPT_ROM_CANDIDATE::do_conversion(const std::string& mif_filename) {
    const OPT_ROM_POTENTIAL_CANDIDATE& main = get_main();
    // Holds even if the address comes straight from logic, because acceptance put the output
    // registers' signals here.
    INFER_ASSERT(main.has_read_address_regs());
    const INFER_CONTEXT context = get_context();
    INFER_MEGAFUNCTION instance(context, main.get_name_node(),
                                infer_get_sync_ram_component_type(m_family_info));
    const std::string name = instance.get_message_name();
    // Until its first read the block shows 0. So did output registers; without them the logic showed word 0.
    if (!main.moved_output_registers())
        infer_post(MSG_INFER::W::ROM_FUNCTIONALITY_CHANGE_ORVSYNCRAM(name), instance.get());

    instance.set("OPERATION_MODE", "ROM");
    // 16 slices with 9 selects each give WIDTH_A 16, WIDTHAD_A 9 and NUMWORDS_A 512.
    instance.set("WIDTH_A", get_data_width());
    instance.set("WIDTHAD_A", get_address_width());
    instance.set("NUMWORDS_A", get_ram_depth());
    // Registers that moved to the address side left the output signals empty, so the output is
    // UNREGISTERED; the data still come one clock after the address.
    instance.set("OUTDATA_REG_A", main.has_output_regs() ? "CLOCK1" : "UNREGISTERED");
    instance.set("RAM_BLOCK_TYPE", infer_get_ram_block_type_name(get_ram_block_type()));
    instance.set("INIT_FILE", mif_filename);

    instance.connect_bus("address_a", *main.m_actual_address_iterm_vec);
    instance.connect("clock0", main.m_address_reg_signals.clock_iterm);
    instance.connect("clock1", main.m_output_reg_signals.clock_iterm);
    instance.connect("clocken0", main.m_address_reg_signals.clock_enable_iterm);
    instance.connect("clocken1", main.m_output_reg_signals.clock_enable_iterm);
    rom_finish_instance(m_rom_slice_vec, context, instance, "q_a",
                        MSG_INFER::I::ORVSYNCRAM_ROM_INFERRED(name));
}
