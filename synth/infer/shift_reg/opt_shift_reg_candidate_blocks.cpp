// How many blocks a candidate needs, and how it gives up the one that it uses least.

#include "host/common/cfg.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"

// Works out how many blocks a candidate takes, how full its worst-used block is, and what it costs
// in registers to give that block up, and then carries the break out. Sizes come from the block
// info when uses_ram_info() holds, otherwise from the bits and port width of a block. The estimate
// and the break each work out the loss, both from get_n_chains_in_last_block, and try_min_breaking
// can assert that they agree. For speed, the choice is between dropping the chains of the last
// block and dropping the end registers of every chain.
int OPT_SHIFT_REG_CANDIDATE::get_ram_block_type() const {
    return get_ram_type(m_bit_sh_regs.empty() ? ACF_VALUE_AUTO : m_bit_sh_regs[0]->m_ramstyle);
}

// Bits and ports each set a lower limit and the larger one counts. 2000 bits at 40 data bits need
// one block of 4096 bits, but two ports of 32, so the result is 2.
int OPT_SHIFT_REG_CANDIDATE::get_n_blocks_used(int block_bits, int max_port_width) const {
    if (uses_ram_info()) return m_ram_block_info->get_number_of_blocks_for_ram(this);
    return std::max(infer_divide_up(get_n_bits(), block_bits),
                    infer_divide_up(get_data_width(), max_port_width));
}

// With block info the argument is ignored, because the usable port width then follows from the tap
// distance.
int OPT_SHIFT_REG_CANDIDATE::get_port_width(int given_port_width) const {
    return uses_ram_info() ? m_ram_block_info->get_max_port_width_for_depth(get_tap_distance())
                           : given_port_width;
}

// Those that have a tap there. It is all of them when only depth takes more than one block.
int OPT_SHIFT_REG_CANDIDATE::get_n_chains_in_last_block(int port_width) const {
    // Taking 1 off before the modulo and adding it after makes an exact multiple a full port and
    // not 0: with a port of 32, a width of 64 gives 32 and a width of 65 gives 1.
    const int data_bits = (get_data_width() - 1) % port_width + 1;
    // A chain can only leave whole, with all its taps, so this rounds up: 5 data bits at 4 taps
    // each mean 2 chains.
    return infer_divide_up(data_bits, get_number_of_taps());
}

// The out parameters start as the price of giving up the whole candidate. They are narrowed to the
// last block only when there is more than one block and some data bits would stay.
double OPT_SHIFT_REG_CANDIDATE::get_min_memory_utilization(int block_bits, int port_width,
                                                           int& n_blocks_removed, int& n_dffs_added) const {
    n_blocks_removed = get_n_blocks_used(block_bits, port_width);
    n_dffs_added = get_n_bits();
    if (m_bit_sh_regs.empty()) return 0;
    double utilization = uses_ram_info() ? m_ram_block_info->get_min_memory_utilization(this)
                                         : get_n_bits() / (double(block_bits) * n_blocks_removed);
    const int port = get_port_width(port_width);
    const int shed = get_n_chains_in_last_block(port) * get_number_of_taps();  // data bits
    const int left = get_data_width() - shed;
    if (n_blocks_removed > 1 && left > 0) {
        n_dffs_added = shed * get_tap_distance();
        n_blocks_removed = 1;
        // On an exact multiple the last port is as full as the others, so one block goes and the
        // average utilization stands. Otherwise, with 40 chains of one tap, distance 64 and a port
        // of 32, 8 chains are shed: 512 registers for 2 - 1 = 1 block.
        if (const int in_last_block = get_data_width() % port) {
            n_blocks_removed = infer_divide_up(get_data_width(), port) - infer_divide_up(left, port);
            // Where bits and not ports decide the number of blocks, the last port is no emptier than the rest.
            const double of_shed = double(n_dffs_added) / block_bits;
            // Whole chains can shed more than the last port holds. 7 chains of 5 taps on a port of
            // 32 leave 3 bits over, yet one chain sheds 5, so only the shed bits count then.
            utilization = shed > in_last_block ? of_shed : std::min(utilization, of_shed);
        }
    }
    if (m_verbose) {
        infer_msg_debug(
            " Memory utilization: %g n_blocks_removed:%d n_dffs_added: %d port width in medium ram: %d "
            "n bits in medium ram: %d",
            utilization, n_blocks_removed, n_dffs_added, port, block_bits);
        infer_msg_debug(" Sh reg: width: %d Tap distance %d Number of taps: %d", get_shift_reg_width(),
                        get_tap_distance(), get_number_of_taps());
    }
    return utilization;
}

double OPT_SHIFT_REG_CANDIDATE::get_min_memory_utilization(int& n_blocks_removed, int& n_dffs_added) const {
    return get_min_memory_utilization(m_block_bits, m_block_max_port_width, n_blocks_removed, n_dffs_added);
}

double OPT_SHIFT_REG_CANDIDATE::get_min_memory_utilization() const {
    int n_blocks = 0;
    int n_dffs = 0;
    return get_min_memory_utilization(n_blocks, n_dffs);
}

// Dropping every block is no break, so that count is refused. The last test rules out the case in
// which break_least_util would return without a change.
bool OPT_SHIFT_REG_CANDIDATE::can_break(int n_blocks) const {
    const int all_blocks = get_n_blocks_used(m_block_bits, m_block_max_port_width);
    return all_blocks > 1 && n_blocks != all_blocks &&
           get_n_chains_in_last_block(get_port_width(m_block_max_port_width)) < get_shift_reg_width();
}

void OPT_SHIFT_REG_CANDIDATE::break_least_util() {
    int n_blocks = 0;
    int n_regs = 0;
    break_least_util(n_blocks, n_regs);
}

// Nothing changes when that would be every chain: the caller then gives up the candidate.
void OPT_SHIFT_REG_CANDIDATE::break_least_util(int& n_blocks_removed, int& n_regs_added) {
    // Port width, blocks and bits are read before any chain leaves, because the results are
    // differences between the old and the new candidate.
    const int port = get_port_width(m_block_max_port_width);
    n_blocks_removed = get_n_blocks_used(m_block_bits, m_block_max_port_width);
    n_regs_added = get_n_bits();
    int to_keep = get_shift_reg_width() - get_n_chains_in_last_block(port);
    if (to_keep == 0) return;
    // The test counts down, so it must be asked exactly once for each chain. With to_keep at 32
    // the first 32 calls answer false and the later ones true.
    take_chains([&](const CHAIN&) { return to_keep-- <= 0; });
    n_blocks_removed -= infer_divide_up(get_data_width(), port);
    n_regs_added -= get_n_bits();
}

// Breaking for speed

// A block type's own arithmetic knows the candidate as a whole only.
int OPT_SHIFT_REG_CANDIDATE::get_n_regs_of_last_block() const {
    if (m_verbose) trace_size();
    int n_blocks = 0;
    // With block info this stays at all of the bits, so try_min_breaking then sees no width break
    // to make.
    int n_regs = get_n_bits();
    if (!uses_ram_info()) get_min_memory_utilization(n_blocks, n_regs);
    return adjust_number_of_dffs_added_using_min_restrictions(n_regs);
}

bool OPT_SHIFT_REG_CANDIDATE::wants_depth_break_for_speed(int n_regs) const {
    // Dividing by the registers in one chain gives the chains to lose: 512 registers at one tap
    // and distance 64 are 8 chains.
    const int n_chains = n_regs / (get_number_of_taps() * get_tap_distance());
    const bool by_depth = can_do_for_depth_breaking(n_regs) &&
                          should_do_for_depth_breaking(n_chains, n_chains, n_regs, /*advanced=*/false);
    if (m_verbose) infer_msg_debug(by_depth ? "  Will do depth breaking" : "  Will do width breaking");
    return by_depth;
}

// Foretells the register count that try_min_breaking would report, without changing the candidate,
// so the two must choose in the same way.
int OPT_SHIFT_REG_CANDIDATE::get_n_regs_of_min_break_for_speed() const {
    const int n_regs = get_n_regs_of_last_block();
    return wants_depth_break_for_speed(n_regs) ? END_REGISTERS * get_shift_reg_width() : n_regs;
}

void OPT_SHIFT_REG_CANDIDATE::try_min_breaking(int& n_regs, bool& changed) {
    n_regs = get_n_regs_of_last_block();
    // If all the bits would have to go and no depth break is wanted, the candidate is left alone
    // and changed stays false.
    changed = n_regs < get_n_bits();
    if (wants_depth_break_for_speed(n_regs)) {
        n_regs = END_REGISTERS * get_shift_reg_width();
        changed = true;
        drop_end_registers();
    } else if (changed) {
        int n_blocks = 0;
        int n_dffs_added_to_design = 0;
        break_least_util(n_blocks, n_dffs_added_to_design);
        if (cfg_is_on("opt_ram_self_check", true)) INFER_ASSERT(n_regs == n_dffs_added_to_design);
    }
    if (m_verbose) trace_bits_remaining();
}
