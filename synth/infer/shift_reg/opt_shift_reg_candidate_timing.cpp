// Which break a timing-critical candidate gets.

#include "host/common/cfg.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"

namespace {

constexpr int FEW_REGISTERS = 200;  // so many may go for a break that is more than the least
// Up to this distance a width break can count as cheap, and a depth break after a width break is
// not worth doing.
constexpr int SHALLOW_DISTANCE = 6;
constexpr int RULER_LENGTH = 139;

const char* yes_no(bool answer) {
    return answer ? "yes" : "no";
}

const char* single_or_multi(int taps) {
    return taps == 1 ? "single" : "multi";
}

}  // namespace

// The distance must exceed the minimum by at least two: with a minimum of 3, distance 5 passes and
// 4 does not.
bool OPT_SHIFT_REG_CANDIDATE::has_depth_to_spare() const {
    return !m_stop_trying_to_improve && get_min_tap_distance() + 1 < get_tap_distance();
}

// For one tap: over giving up so many chains, when that is all of them or takes more registers.
bool OPT_SHIFT_REG_CANDIDATE::prefers_depth_break(int n_chains) const {
    // A depth break costs END_REGISTERS in each chain, a width break the full length of each chain
    // given up. A tie goes to the width break. Giving up all chains would leave nothing for the
    // memory, so there the cost does not count.
    return n_chains == get_shift_reg_width() ||
           END_REGISTERS * get_shift_reg_width() < n_chains * get_tap_distance();
}

// The advanced rule: only when more than 90 % of the chains are critical, and giving those up is not cheap.
bool OPT_SHIFT_REG_CANDIDATE::is_depth_break_advisable(int n_critical_bits, int n_available) const {
    // Taps count too: 10 critical chains with 2 taps at distance 6 come to 120 registers, which is
    // cheap if n_available is at least 120. At distance 7 no count is cheap.
    const int regs_by_width = n_critical_bits * get_number_of_taps() * get_tap_distance();
    const bool is_cheap_by_width =
        get_tap_distance() <= SHALLOW_DISTANCE && regs_by_width <= std::min(n_available, FEW_REGISTERS);
    // Multiplied out to stay in whole numbers. Of 20 chains, 19 critical ones pass (190 > 180) and
    // 18 do not (180 > 180).
    return 10 * n_critical_bits > 9 * get_shift_reg_width() && !is_cheap_by_width;
}

// The plain rule looks at most alone, the advanced one at critical and n_available instead. The
// option is on by default, so normally the flag decides.
bool OPT_SHIFT_REG_CANDIDATE::should_do_for_depth_breaking(int most, int critical, int n_available,
                                                           bool advanced) const {
    // prefers_depth_break leaves the number of taps out of its sum, so its answer holds for one
    // tap only.
    INFER_ASSERT(get_number_of_taps() == 1);
    if (!advanced || !cfg_is_on("opt_ram_advanced_time_breaking_old", true)) return prefers_depth_break(most);
    return is_depth_break_advisable(critical, n_available);
}

bool OPT_SHIFT_REG_CANDIDATE::can_do_for_depth_breaking(int n_regs) const {
    const int width = get_shift_reg_width();
    return END_REGISTERS * width <= n_regs && get_number_of_taps() == 1 && has_depth_to_spare() &&
           is_size_of_sh_reg_ok(1, get_tap_distance() - END_REGISTERS, width);
}

// The smallest break

OPT_SHIFT_REG_CANDIDATE::WIDTH_BREAK OPT_SHIFT_REG_CANDIDATE::get_most_critical_break() const {
    // Callers must have at least one critical chain, or the assertion below fails.
    const int most_critical_bits = compute_critical_bits_number().most;
    INFER_ASSERT(most_critical_bits > 0);
    return get_width_break(most_critical_bits);
}

int OPT_SHIFT_REG_CANDIDATE::get_n_regs_of_min_break() const {
    const WIDTH_BREAK cost = get_most_critical_break();
    // INT_MAX lifts the register budget, because the price itself is being asked for; only the
    // structure and the remaining size can still rule out the depth break.
    const bool by_depth = prefers_depth_break(cost.width_to_remove) && can_do_for_depth_breaking(INT_MAX);
    return by_depth ? END_REGISTERS * get_shift_reg_width() : cost.n_bits_to_remove;
}

// Works without a register budget. If all chains are among the most critical and the depth cannot
// be cut, for instance because there are two taps, neither branch runs and the candidate stays as
// it is.
void OPT_SHIFT_REG_CANDIDATE::break_for_timing() {
    if (m_verbose) {
        trace_size();
        infer_msg_debug("  Number of bits that will be removed %d", get_n_regs_of_min_break());
    }
    const bool by_depth = prefers_depth_break(get_most_critical_break().width_to_remove) &&
                          get_number_of_taps() == 1 && has_depth_to_spare();
    if (m_verbose) infer_msg_debug(by_depth ? "  Will do depth breaking" : "  Will do width breaking");
    if (by_depth) {
        drop_end_registers();
    } else if (compute_critical_bits_number().most < get_shift_reg_width()) {
        take_chains(get_chain_test(INFER_MOST_CRITICAL));
        is_timing_critical_prepare_state();
    }
    if (m_verbose) trace_bits_remaining();
}

// The best break

bool OPT_SHIFT_REG_CANDIDATE::try_heuristic_config_and_update_ndffs(int& n_regs_available, bool& keep,
                                                                    OPT_CANDIDATES& candidates,
                                                                    OPT_RAM_BLOCK_CANDIDATE** new_cand,
                                                                    int max_width_in_ram) {
    // The first break that fits ends the search, in the order requirement, depth after width,
    // depth, width. A break that declines leaves n_regs_available alone, so the next one sees the
    // full budget.
    const CRITICAL_BITS bits = compute_critical_bits_number();
    if (m_tds_verbose) trace_critical_bits(bits);
    if (try_requirement_break(bits.requirement, n_regs_available, keep)) return true;
    if (bits.timing > 0) {
        // Set in advance because try_depth_break does not touch keep; a width break overwrites it
        // with its own result.
        keep = true;
        if (cfg_is_on("infer_check_depth_plus_width_break", true) &&
            can_do_for_depth_plus_width_breaking(n_regs_available, bits.timing) &&
            should_do_for_depth_plus_width_breaking(bits.timing, max_width_in_ram)) {
            // Only this path writes new_cand, so the caller has to initialise it to tell the cases
            // apart.
            if (m_tds_verbose) infer_msg_debug("  Will do depth breaking after width breaking");
            *new_cand = perform_depth_after_width_break_first_stage(candidates);
            return true;
        }
        if (try_depth_break(bits, n_regs_available) || try_width_break(bits, n_regs_available, keep))
            return true;
    }
    if (m_tds_verbose) infer_msg_debug("   Didn't break candidate at all");
    keep = false;
    return false;
}

void OPT_SHIFT_REG_CANDIDATE::trace_critical_bits(const CRITICAL_BITS& bits) const {
    infer_msg_debug("%s", std::string(RULER_LENGTH, '-').c_str());
    infer_msg_debug(
        "  Shift reg width %d, num taps %d, depth %d, most critical bits %d, total critical bits %d, "
        "requirement critical bits %d:",
        get_shift_reg_width(), get_number_of_taps(), get_tap_distance(), bits.most, bits.timing,
        bits.requirement);
    for (const auto& chain : m_bit_sh_regs) chain->dump_timing_info();
}

// No depth break helps a chain whose clock is too fast for a block. Deep ones are worth the block all the same.
bool OPT_SHIFT_REG_CANDIDATE::try_requirement_break(int n_chains, int& n_regs_available, bool& keep) {
    constexpr int DEEPEST = 11;
    if (n_chains == 0) return false;
    if (get_tap_distance() > DEEPEST && cfg_is_on("infer_check_depth_for_req_critical", true)) return false;
    const WIDTH_BREAK cost = get_width_break(n_chains);
    // All requirement critical chains go or none; there is no fallback to a smaller set as in
    // try_width_break.
    if (cost.n_bits_to_remove > n_regs_available) return false;
    if (m_tds_verbose) {
        infer_msg_debug(
            "  Will do width breaking for all %d requirement critical bits out of %d total (width %d out of "
            "%d, tap distance %d, num taps %d)",
            cost.n_bits_to_remove, get_n_bits(), cost.width_to_remove, get_shift_reg_width(),
            get_tap_distance(), get_number_of_taps());
    }
    n_regs_available -= cost.n_bits_to_remove;
    keep = perform_width_break(cost, INFER_REQUIREMENT_CRITICAL);
    return true;
}

// Tests a split in two: the critical chains as one tap with a data bit for each tap of each chain,
// shorter by END_REGISTERS, and the others with their taps and distance unchanged. With 12 chains
// of 2 taps, 5 of them critical, the sizes checked are 1 tap by 10 bits and 2 taps by 7 bits.
bool OPT_SHIFT_REG_CANDIDATE::can_do_for_depth_plus_width_breaking(int n_available,
                                                                   int n_critical_bits) const {
    const int taps = get_number_of_taps();
    const int others = get_shift_reg_width() - n_critical_bits;
    if (others == 0) return false;
    const bool structure = has_depth_to_spare();
    const bool regs = END_REGISTERS * taps * n_critical_bits <= n_available;
    const bool family = is_size_of_sh_reg_ok(1, get_tap_distance() - END_REGISTERS, taps * n_critical_bits) &&
                        is_size_of_sh_reg_ok(taps, get_tap_distance(), others);
    const bool can_do = structure && regs && family;
    if (m_tds_verbose) {
        infer_msg_debug("Depth+width: can do = %s. structure %s, regs %s, not-all %s", yes_no(can_do),
                        yes_no(structure), yes_no(regs), yes_no(family));
    }
    return can_do;
}

// Two instances waste no blocks when each fills more than 80 % of a port.
bool OPT_SHIFT_REG_CANDIDATE::should_do_for_depth_plus_width_breaking(int n_critical_bits,
                                                                      int max_width_in_ram) const {
    infer_msg_debug("max_width_in_ram=%d", max_width_in_ram);
    // With zero the comparison below would hold for any split.
    if (max_width_in_ram == 0) return false;
    // The narrower part decides, as the wider one then passes too. For one tap and a maximum width
    // of 18 it needs 15 chains (150 > 144); 14 give 140 and fail.
    const int fewer_chains = std::min(n_critical_bits, get_shift_reg_width() - n_critical_bits);
    const bool should_do = 10 * get_number_of_taps() * fewer_chains > 8 * max_width_in_ram &&
                           get_tap_distance() > SHALLOW_DISTANCE;
    if (m_tds_verbose) infer_msg_debug("Depth+width: should do = %s.", yes_no(should_do));
    return should_do;
}

// Unlike can_do_for_depth_breaking, this lets in several taps if the option allows it. The result
// is then checked as a single tap with the full data width, and the registers are counted for each
// data bit.
bool OPT_SHIFT_REG_CANDIDATE::can_do_for_depth_breaking_incl_multi_tap(int n_available) const {
    const int taps = get_number_of_taps();
    const bool structure = has_depth_to_spare() &&
                           (taps == 1 || cfg_is_on("infer_allow_perform_depth_break_for_multi_tap", true));
    const bool regs = END_REGISTERS * get_data_width() <= n_available;
    const bool family = is_size_of_sh_reg_ok(1, get_tap_distance() - END_REGISTERS, get_data_width());
    const bool can_do = structure && regs && family;
    if (m_tds_verbose) {
        infer_msg_debug("Depth (%s-tap): can do = %s. structure %s, regs %s, not-all %s",
                        single_or_multi(taps), yes_no(can_do), yes_no(structure), yes_no(regs),
                        yes_no(family));
    }
    return can_do;
}

bool OPT_SHIFT_REG_CANDIDATE::should_do_for_depth_breaking_incl_multi_tap(const CRITICAL_BITS& bits,
                                                                          int n_available) const {
    // The option is off by default, so the end registers of all chains are weighed against the
    // full distance of the critical ones. If all chains are critical, the width cancels out and
    // the distance need only exceed END_REGISTERS.
    const bool should_do = cfg_is_on("opt_ram_advanced_time_breaking", false)
                               ? is_depth_break_advisable(bits.timing, n_available)
                               : END_REGISTERS * get_shift_reg_width() < bits.timing * get_tap_distance();
    if (m_tds_verbose) {
        infer_msg_debug("Depth (%s-tap): should do = %s.", single_or_multi(get_number_of_taps()),
                        yes_no(should_do));
    }
    return should_do;
}

bool OPT_SHIFT_REG_CANDIDATE::try_depth_break(const CRITICAL_BITS& bits, int& n_regs_available) {
    if (!can_do_for_depth_breaking_incl_multi_tap(n_regs_available) ||
        !should_do_for_depth_breaking_incl_multi_tap(bits, n_regs_available)) {
        return false;
    }
    if (m_tds_verbose) infer_msg_debug("  Will do depth breaking");
    // This is the product that the can-do test held against n_regs_available, so the budget cannot
    // fall below zero.
    n_regs_available -= END_REGISTERS * get_data_width();
    if (get_number_of_taps() > 1) {
        depth_break_for_mult_large_shift_reg();
    } else {
        depth_break_for_single_tap_shift_reg();
    }
    if (m_tds_verbose) trace_bits_remaining();
    return true;
}

// All critical chains at once if that is cheap, else the worst ones.
bool OPT_SHIFT_REG_CANDIDATE::try_width_break(const CRITICAL_BITS& bits, int& n_regs_available, bool& keep) {
    const int width = get_shift_reg_width();
    WIDTH_BREAK cost = get_width_break(bits.timing);
    // With 300 registers free, all critical chains go together at a cost of 180 but not at 240,
    // since FEW_REGISTERS caps this choice. The least break has no such cap; only n_regs_available
    // limits it.
    const bool takes_all =
        bits.timing > bits.most && cost.n_bits_to_remove <= std::min(n_regs_available, FEW_REGISTERS);
    if (!takes_all) cost = get_width_break(bits.most);
    if (cost.n_bits_to_remove > n_regs_available) {
        if (m_tds_verbose) infer_msg_debug("Width: not enough registers available");
        return false;
    }
    if (m_tds_verbose && takes_all) {
        infer_msg_debug("Width: breaking off all %d critical bits out of %d total", cost.width_to_remove,
                        width);
        infer_msg_debug(
            "  Will do width breaking for all %d critical bits out of %d total (width %d out of %d)",
            cost.n_bits_to_remove, get_n_bits(), cost.width_to_remove, width);
    } else if (m_tds_verbose) {
        infer_msg_debug("Width: breaking off %d most critical bits out of %d total", cost.width_to_remove,
                        width);
    }
    n_regs_available -= cost.n_bits_to_remove;
    // The test passed here must select the chains that cost was computed for, or the registers
    // booked would not match the break.
    keep = perform_width_break(cost, takes_all ? INFER_ALL_CRITICAL : INFER_MOST_CRITICAL);
    return true;
}
