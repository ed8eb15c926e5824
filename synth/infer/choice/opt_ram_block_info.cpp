/*
 * Estimates how many blocks of one type a memory needs and how well it fills them. The block count
 * is the basis: utilisation divides the memory's bits by the bits of those blocks, and the test
 * for sharing a block uses both figures. Sums that could outgrow an int are done in 64 bits or in
 * floating point. Both the port widths and the configurations must be non-empty and in the order
 * that the header gives, because lookups rely on the first match and on the last element.
 */
#include "synth/infer/choice/opt_ram_block_info.h"

#include "host/common/cfg.h"
#include "synth/infer/choice/opt_ram_wysiwyg_group.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/opt_ram_block_candidate.h"

OPT_RAM_BLOCK_INFO::OPT_RAM_BLOCK_INFO(int bits, int bits_no_parity, std::vector<int> port_widths,
                                       std::vector<OPT_RAM_BLOCK_CONFIGURATION> configurations)
    : m_bits(bits),
      m_bits_no_parity(bits_no_parity),
      m_port_widths(std::move(port_widths)),
      m_configurations(std::move(configurations)) {}

// As the widest come first, the first match is the widest that is deep enough. With 256x36, 512x18
// and 1024x9, a depth of 300 gives 512x18, and 2000 gives null.
const OPT_RAM_BLOCK_CONFIGURATION* OPT_RAM_BLOCK_INFO::find_configuration(int depth) const {
    for (const OPT_RAM_BLOCK_CONFIGURATION& configuration : m_configurations) {
        if (configuration.depth >= depth) return &configuration;
    }
    return nullptr;
}

int OPT_RAM_BLOCK_INFO::get_max_port_width_for_depth(int depth) const {
    const OPT_RAM_BLOCK_CONFIGURATION* configuration = find_configuration(depth);
    return configuration ? configuration->width : m_configurations.back().width;
}

int OPT_RAM_BLOCK_INFO::get_number_of_blocks_for_ram(int depth, int width, int other_width,
                                                     bool is_true_dual_port) const {
    // The widest configuration joins the pins of both ports. Blocks with no other take no true dual port.
    const int port_width = is_true_dual_port ? m_configurations.at(1).width : get_max_port_width();
    // Bits, port pins and configuration each set a lower limit, and the largest one decides. For
    // 300x40 in blocks of 9216 bits with 256x36, 512x18 and 1024x9, bits ask for 2, a 36-bit port
    // for 2, and 512x18 for 3, so the result is 3.
    const int by_bits = infer_divide_up(int64_t{depth} * width, m_bits);
    const int by_port = infer_divide_up(std::max(width, other_width), port_width);
    const OPT_RAM_BLOCK_CONFIGURATION* configuration = find_configuration(depth);
    const int by_config =
        configuration ? infer_divide_up(width, configuration->width) : count_stacked_blocks(depth, width);
    return std::max({by_bits, by_port, by_config});
}

int OPT_RAM_BLOCK_INFO::count_stacked_blocks(int depth, int width) const {
    int fewest = INT_MAX;
    // The deepest shape isn't necessarily the cheapest, so each is tried. For 1500x18, 256x36
    // takes 6x1, 512x18 takes 3x1 and 1024x9 takes 2x2, which gives 3.
    for (const OPT_RAM_BLOCK_CONFIGURATION& block : m_configurations) {
        const int64_t n_blocks =
            int64_t{infer_divide_up(depth, block.depth)} * infer_divide_up(width, block.width);
        fewest = std::min(fewest, infer_saturate(n_blocks));
    }
    return fewest;
}

int OPT_RAM_BLOCK_INFO::get_number_of_blocks_for_ram(const OPT_RAM_BLOCK_CANDIDATE* candidate) const {
    const int depth = std::max(candidate->get_ram_read_depth(), candidate->get_ram_write_depth());
    // A limit on depth cuts the memory into slices, counted on the deeper port. With a read depth
    // of 1024, a write depth of 4096 and a limit of 1024, there are 4 slices with a read depth of
    // 256. The minimum of 1 keeps the next division from having a zero divisor.
    const int n_slices = std::max(1, infer_divide_up(depth, candidate->get_maximum_depth()));
    const int64_t n_blocks = get_number_of_blocks_for_ram(
        infer_divide_up(candidate->get_ram_read_depth(), n_slices), candidate->get_read_data_width(),
        candidate->get_write_data_width(), candidate->is_true_dual_port());
    return infer_saturate(n_slices * n_blocks);
}

int OPT_RAM_BLOCK_INFO::get_number_of_blocks_for_ram(const OPT_RAM_WYSIWYG_GROUP* group) const {
    return get_number_of_blocks_for_ram(group->get_depth(), group->get_width_a(), group->get_width_b(),
                                        group->is_true_dual_port());
}

double OPT_RAM_BLOCK_INFO::get_utilization(int depth, int width, int n_rams) const {
    INFER_ASSERT(n_rams > 0);
    return static_cast<double>(depth) * width / (static_cast<double>(n_rams) * m_bits);
}

double OPT_RAM_BLOCK_INFO::get_min_memory_utilization(const OPT_RAM_BLOCK_CANDIDATE* candidate) const {
    // Slicing lowers this figure. A 1024x9 memory fills one 9216-bit block completely, but a depth
    // limit of 256 spreads it over 4 blocks and gives 0.25.
    return get_utilization(candidate->get_ram_read_depth(), candidate->get_read_data_width(),
                           get_number_of_blocks_for_ram(candidate));
}

double OPT_RAM_BLOCK_INFO::get_min_memory_utilization(const OPT_RAM_WYSIWYG_GROUP* group) const {
    return get_utilization(group->get_depth(), group->get_width_a(), get_number_of_blocks_for_ram(group));
}

bool OPT_RAM_BLOCK_INFO::can_fit_in_half(const OPT_RAM_BLOCK_CANDIDATE* candidate) const {
    if (!candidate->is_single_port()) return false;
    const int width = candidate->get_read_data_width();
    // Half of the pins and half of the bits must both suffice. In a 9216-bit block, 256x18 just
    // passes with 18 of 36 pins and 0.5 of the bits; 300x18 fails, as its depth leaves 18 pins.
    // The utilisation is virtual, so a derived type that overrides it also shifts this limit.
    return width == candidate->get_write_data_width() &&
           width <= get_max_port_width_for_depth(candidate->get_ram_depth()) / 2 &&
           get_number_of_blocks_for_ram(candidate) == 1 && get_min_memory_utilization(candidate) <= 0.5;
}

bool OPT_RAM_BLOCK_INFO::can_pack_sps(const OPT_RAM_BLOCK_CANDIDATE* a,
                                      const OPT_RAM_BLOCK_CANDIDATE* b) const {
    // Clocks are not compared here; the caller has to offer RAMs of the same clock.
    return can_fit_in_half(a) && can_fit_in_half(b);
}

OPT_RAM_BIAS::OPT_RAM_BIAS()
    : m_rom_to_ram_bias(cfg_get_int_value("opt_ram_rom_to_ram_bias", 75) / 100.0),
      m_tdp_to_ram_bias(cfg_get_int_value("opt_ram_tdp_to_ram_bias", 125) / 100.0) {}
