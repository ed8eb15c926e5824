// The ways to make a candidate smaller.

#include <map>

#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_ends.h"

// When too little would be left for an instance, all of it goes to registers.
int OPT_SHIFT_REG_CANDIDATE::adjust_number_of_dffs_added_using_min_restrictions(int n_regs) const {
    // Giving up everything needs no check of what is left, since nothing is.
    if (n_regs == get_n_bits()) return n_regs;
    // For 10 chains of 2 taps at distance 8, 48 registers are 48 / 16 = 3 chains, so a width of 7
    // has to pass the size check.
    const int width_left = get_shift_reg_width() - n_regs / (get_number_of_taps() * get_tap_distance());
    return is_size_of_sh_reg_ok(get_number_of_taps(), get_tap_distance(), width_left) ? n_regs : get_n_bits();
}

// Width

OPT_SHIFT_REG_CANDIDATE::WIDTH_BREAK OPT_SHIFT_REG_CANDIDATE::get_width_break(int n_chains) const {
    const int length = get_number_of_taps() * get_tap_distance();
    const int n_regs = adjust_number_of_dffs_added_using_min_restrictions(n_chains * length);
    // The width is derived from the adjusted registers and not from n_chains, because the
    // adjustment may have raised the loss to every chain.
    return {n_regs, n_regs / length};
}

OPT_SHIFT_REG_CANDIDATE::CHAIN_TEST OPT_SHIFT_REG_CANDIDATE::get_chain_test(
    INFER_WIDTH_BREAK_TYPE type) const {
    if (type == INFER_ALL_CRITICAL) return &CHAIN::is_timing_critical;
    if (type == INFER_REQUIREMENT_CRITICAL) return &CHAIN::is_requirement_critical;
    // The worst chain is looked up once, before any chain is taken out. Chains exactly as critical
    // as the worst one pass the test too, so more than one can leave.
    return [worst = get_most_critical_1bit_wide_sh_reg()](const CHAIN& chain) {
        return !worst->is_more_timing_critical_than_other(&chain);
    };
}

// False, and no change, when nothing would be left.
bool OPT_SHIFT_REG_CANDIDATE::perform_width_break(WIDTH_BREAK cost, INFER_WIDTH_BREAK_TYPE type) {
    const int width = get_shift_reg_width();
    // The cost has to be worked out beforehand for the same type, because the chains that leave
    // are picked by the test and not by this number.
    INFER_ASSERT(cost.width_to_remove > 0 && cost.width_to_remove <= width);
    const bool broken = cost.n_bits_to_remove < get_n_bits();
    if (broken) take_chains(get_chain_test(type));
    // Catches a cost that counted other chains than the test picked.
    INFER_ASSERT(!broken || get_shift_reg_width() == width - cost.width_to_remove);
    is_timing_critical_prepare_state();

    if (m_verbose && broken) trace_bits_remaining();
    if (m_verbose && !broken) infer_msg_debug("  Zero bits remaining in the shift register");
    if (m_tds_verbose) {
        // Indexed by type, so the order has to follow the values of INFER_WIDTH_BREAK_TYPE.
        static constexpr const char* NAMES[] = {"all", "most", "requirement"};
        infer_msg_debug(
            "Performed width break of %s critical bits. Broke of %d bits. Kept %d non-critical bits out of "
            "%d originally.",
            NAMES[type], cost.width_to_remove, width - cost.width_to_remove, width);
    }
    return broken;
}

// Depth

void OPT_SHIFT_REG_CANDIDATE::drop_end_registers() {
    // Every chain gives up a register at both ends, so that all keep the same tap distance, of
    // which an instance has only one. A chain that cannot adjust is a fatal error, as the chains
    // before it have already been shortened.
    for (const auto& chain : m_bit_sh_regs) {
        if (!chain->adjust_after_loss_of_first_dff(/*no_timing=*/false) ||
            !chain->adjust_after_loss_of_last_dff(/*no_timing=*/false)) {
            INFER_FAIL("Shift register could not adjust");
        }
    }
    // Besides ending further attempts, this later tells trim that a register already stands
    // outside the block at the input.
    m_stop_trying_to_improve = true;
    is_timing_critical_prepare_state();
}

void OPT_SHIFT_REG_CANDIDATE::depth_break_for_single_tap_shift_reg() {
    drop_end_registers();
    if (m_tds_verbose)
        infer_msg_debug("Performed single-tap depth break for all %d bits.", get_shift_reg_width());
}

// Each run between two taps becomes a chain of its own.
void OPT_SHIFT_REG_CANDIDATE::depth_break_for_mult_large_shift_reg() {
    infer_msg_debug("performing depth break for multi-tap shift reg candidate.");
    const int original_tap_distance = get_tap_distance();
    INFER_ASSERT(get_number_of_taps() > 1);
    INFER_ASSERT(original_tap_distance >= 5);
    // If END_REGISTERS is 2 and the run up to a tap is r1 to r10, the new distance is 8: last is
    // r9, first is r2, and r1 and r10 stay ordinary registers.
    const int distance = original_tap_distance - END_REGISTERS;
    // The old chains are held here until the end, because the loop still reads their taps and
    // settings while m_bit_sh_regs fills up with the new ones.
    const OPT_SHIFT_REG_CHAINS old_chains = take_chains([](const CHAIN&) { return true; });
    for (const auto& old : old_chains) {
        for (const CDB_SGATE_OTERM* tap : old->get_tap_oterms()) {
            CDB_SGATE_NODE* last = shift_reg_get_previous(tap->get_my_node());
            CDB_SGATE_NODE* first = last;
            // Starts at 1 because last is itself one of the registers counted in distance.
            for (int i = 1; i < distance; ++i) first = shift_reg_get_previous(first);
            // The new chain has a single tap, at its last register, so width is traded for taps: 4
            // chains of 3 taps become 12 chains of one.
            auto chain =
                std::make_unique<CHAIN>(first, distance, std::vector{shift_reg_get_q(last)}, get_context());
            // The settings must be carried over by hand, since set_parameters later takes the RAM
            // style from a chain.
            chain->m_is_auto = old->m_is_auto;
            chain->m_ramstyle = old->m_ramstyle;
            m_bit_sh_regs.push_back(std::move(chain));
        }
    }
    m_stop_trying_to_improve = true;
    is_timing_critical_prepare_state();
    if (m_tds_verbose) {
        infer_msg_debug("Performed multi-tap depth break for all %d bits. Result candidate has %d bits",
                        int(old_chains.size()), get_shift_reg_width());
    }
}

// The critical chains become a candidate of their own, whose turn for a depth break comes next.
OPT_RAM_BLOCK_CANDIDATE* OPT_SHIFT_REG_CANDIDATE::perform_depth_after_width_break_first_stage(
    OPT_CANDIDATES& candidates) {
    const int width = get_shift_reg_width();
    std::unique_ptr<OPT_SHIFT_REG_CANDIDATE> critical =
        make_candidate(take_chains(&CHAIN::is_timing_critical));
    // The caller must have made sure that at least one chain is timing critical.
    INFER_ASSERT(critical->get_shift_reg_width() > 0);
    // Both parts hold a different set of chains now, so the timing state of each has to be
    // prepared again.
    is_timing_critical_prepare_state();
    critical->is_timing_critical_prepare_state();
    if (m_tds_verbose) {
        infer_msg_debug(
            "Performed depth+width break. Broke of %d bits into new candidate for depth-breaking. Kept %d "
            "non-critical bits out of %d originally.",
            critical->get_shift_reg_width(), get_shift_reg_width(), width);
    }
    // The unique_ptr lets go here, and the pointer passes to the list and to the caller.
    return candidates.emplace_back(critical.release());
}

// Critical components

static bool is_connected_to_critical_components(const OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain) {
    return shift_reg_begins_behind_complicated_logic(chain) || shift_reg_ends_before_complicated_logic(chain);
}

// Leaves two registers between the block and the logic; one at the input when a depth break has left the other.
static void trim(OPT_SHIFT_REG_POTENTIAL_CANDIDATE& chain, bool has_had_depth_break) {
    const int at_input = !shift_reg_begins_behind_complicated_logic(chain) ? 0 : has_had_depth_break ? 1 : 2;
    const int at_output = shift_reg_ends_before_complicated_logic(chain) ? 2 : 0;
    bool adjustable = true;
    for (int i = 0; i < at_input; ++i) adjustable &= chain.adjust_after_loss_of_first_dff(/*no_timing=*/true);
    for (int i = 0; i < at_output; ++i) adjustable &= chain.adjust_after_loss_of_last_dff(/*no_timing=*/true);
    INFER_ASSERT(adjustable);
}

bool OPT_SHIFT_REG_CANDIDATE::update_for_critical_components(OPT_CANDIDATES& candidates, int,
                                                             bool& all_removed) {
    // The distance must exceed the minimum by more than 2: with a minimum of 3, a distance of 5 is
    // too short and 6 is enough.
    const bool is_long_enough = get_min_tap_distance() + 2 < get_tap_distance();
    OPT_SHIFT_REG_CHAINS leaving = take_chains(is_connected_to_critical_components);
    // Has to be read before leaving is moved from. It tells the caller that this candidate has no
    // chains any more.
    all_removed = !leaving.empty() && m_bit_sh_regs.empty();
    // Chains that are too short to trim are dropped together with leaving, so they stay registers.
    // The result is still true, because the candidate has changed.
    if (leaving.empty() || !is_long_enough) return !leaving.empty();
    insert_new_candidates_for_critical_components(candidates, std::move(leaving));
    return true;
}

// One for each length that the chains have after trimming.
void OPT_SHIFT_REG_CANDIDATE::insert_new_candidates_for_critical_components(OPT_CANDIDATES& candidates,
                                                                            OPT_SHIFT_REG_CHAINS bits) const {
    // An instance has one tap distance, so chains of different length cannot share a candidate. If
    // each loss takes one off, chains of distance 20 end at 18 when trimmed by two at one end and
    // at 16 when trimmed at both. The longest come first.
    std::map<int, OPT_SHIFT_REG_CHAINS, std::greater<int>> by_distance;
    for (std::unique_ptr<CHAIN>& chain : bits) {
        trim(*chain, m_stop_trying_to_improve);
        // Taken after trimming, which changes it, and before the chain is moved away.
        const int distance = chain->get_tap_distance();
        by_distance[distance].push_back(std::move(chain));
    }
    for (auto& [distance, chains] : by_distance)
        candidates.push_back(make_candidate(std::move(chains)).release());
}
