/*
 * Hands out large and small memory blocks to memories and counts the medium blocks that the
 * remainder needs. The steps share their state through marks on the candidates: one that has been
 * given a large or small block, or has been sent to registers, is no longer free, and later steps
 * pass over it. Ramstyle requests have to be settled before the ranked steps, which leave out
 * candidates with a ramstyle. The small-block step dissolves the pairs of single-port RAMs, so the
 * medium count, which pairs them afresh, has to come after it.
 */
#include "synth/infer/choice/opt_ram_block_assignment.h"

#include <map>

#include "host/gates/cdb_sgate_ram.h"
#include "synth/infer/infer_grouping.h"
#include "synth/infer/infer_report.h"

namespace {

using CANDIDATE_ORDER = OPT_UTILIZATION_ORDER<OPT_RAM_BLOCK_CANDIDATE>;

// The class of block that the user asks for.
OPT_RAM_BLOCK_CLASS get_class_of_ramstyle(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    // A true dual-port RAM that asks for M512 or LUTRAM is classed as medium instead. Candidates
    // without a ramstyle reach the default too, so a pass for small or large blocks skips them.
    switch (cand->get_ram_block_type()) {
        case CDB_RAM_BLOCK_M512:
        case CDB_RAM_BLOCK_LUTRAM:
            return cand->is_true_dual_port() ? OPT_RAM_MEDIUM : OPT_RAM_SMALL;
        case CDB_RAM_BLOCK_M144K:
        case CDB_RAM_BLOCK_MRAM:
            return OPT_RAM_LARGE;
        default:
            return OPT_RAM_MEDIUM;
    }
}

// Those with a ramstyle have their small or large blocks by now, or want medium ones.
CANDIDATE_ORDER rank_free_candidates(const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* type) {
    // Utilisation is measured once, on entry, so handing out blocks doesn't change the rank of
    // those still waiting.
    CANDIDATE_ORDER order;
    for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        const bool has_ramstyle = cand->get_ram_block_type() != CDB_RAM_BLOCK_AUTO;
        if (opt_ram_is_free(cand) && !has_ramstyle && type->can_take_candidate(cand))
            opt_insert_by_utilization(order, type->get_min_memory_utilization(cand), cand);
    }
    return order;
}

template <class MEMORY>
MEMORY* take_best(OPT_UTILIZATION_ORDER<MEMORY>& order) {
    // The order must not be empty. Extraction removes the memory whether or not it then gets
    // blocks, which lets the loops below end even when nothing fits.
    return order.extract(order.begin()).mapped();
}

void undo_pairs(const OPT_CANDIDATES& cands) {
    for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        if (opt_ram_is_free(cand) && cand->is_single_port()) cand->reset_packing();
    }
}

bool opt_ram_keep_iterating(int n_used, int n_available, int n_dffs_available, bool use_m512) {
    // MLABs also use up a budget of registers. With 100 registers available, 3 used MLABs cost 90
    // and the loop goes on; 4 cost 120 and it stops. The test runs before the next candidate is
    // chosen, so the last one may go past the budget. The product is taken in 64 bits to avoid
    // overflow.
    return n_used < n_available && (use_m512 || int64_t{n_used} * OPT_RAM_DFFS_PER_MLAB < n_dffs_available);
}

}  // namespace

bool opt_ram_is_free(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    return cand->get_implement_in_block_ram() && !cand->is_assigned_to_large_ram() &&
           !cand->is_assigned_to_mlab();
}

bool opt_ram_claims_medium_blocks(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    return opt_ram_is_free(cand) && !(cand->is_single_port() && cand->is_represented());
}

int opt_ram_count_regs_in_candidates(const OPT_CANDIDATES& cands) {
    int64_t count = 0;
    for (const OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        // Candidates that already have a large or small block count as well; those sent to
        // registers don't.
        if (cand->get_implement_in_block_ram()) count += cand->get_n_regs_in_netlist();
    }
    return infer_saturate(count);
}

void opt_ram_assign_blocks_by_ramstyle(const OPT_CANDIDATES& cands, OPT_RAM_BLOCK_CLASS block_class,
                                       const OPT_RAM_BLOCK_INFO* type, const char* block_type, int& n_left,
                                       std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments) {
    // Candidates that must go to block RAM are served first, so the others compete for what is
    // left.
    for (const bool is_forced : {true, false}) {
        for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
            if (!opt_ram_is_free(cand) || get_class_of_ramstyle(cand) != block_class ||
                cand->has_to_go_to_block_ram() != is_forced)
                continue;
            const int n_blocks = type->get_number_of_blocks_for_ram(cand);
            // A forced candidate passes this test even when blocks have run out, so n_left can
            // become negative. With 3 left and a forced need of 4 it drops to -1, and an unforced
            // candidate that needs 1 block then goes to registers.
            if (n_blocks > n_left && !is_forced) {
                cand->set_implement_in_block_ram(false, "RAMSTYLE");
                continue;
            }
            if (block_class == OPT_RAM_LARGE) {
                cand->set_assigned_to_large_ram();
            } else {
                // M512s and MLABs share this one mark.
                cand->set_assigned_to_mlab();
            }
            n_left = infer_saturate(int64_t{n_left} - n_blocks);
            cand_assignments.push_back({cand, block_type, n_blocks});
        }
    }
}

void opt_ram_assign_large_rams_to_candidates_wysiwygs(
    const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* large, int& n_large_available,
    OPT_RAM_WAITING_GROUPS& groups, std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments,
    std::vector<OPT_WYSIWYG_ASSIGNMENT>& wysiwyg_assignments) {
    infer_msg_debug("Loop for choosing candidates for large RAMs");
    const auto offer_to_candidate = [&](OPT_RAM_BLOCK_CANDIDATE* cand) {
        const int n_blocks = large->get_number_of_blocks_for_ram(cand);
        // A candidate that is too big stays free, so small or medium blocks remain open to it.
        if (n_blocks > n_large_available) return;
        cand->set_assigned_to_large_ram();
        n_large_available -= n_blocks;
        infer_msg_debug(MSG_D_LEVEL_3, " Candidate chosen for megaram - Number of megarams remaining %d",
                        n_large_available);
        cand_assignments.push_back({cand, "Large", n_blocks});
    };
    const auto offer_to_group = [&](OPT_RAM_WYSIWYG_GROUP* group) {
        const int n_blocks = large->get_number_of_blocks_for_ram(group);
        // Nothing is reserved for a group that doesn't fit; a smaller memory further down the
        // order may still use the blocks.
        if (n_blocks > n_large_available) return groups.medium_list.push_back(group);
        n_large_available -= n_blocks;
        infer_msg_debug(MSG_D_LEVEL_3, " Wysiwyg chosen for megaram - Number of megarams remaining %d",
                        n_large_available);
        wysiwyg_assignments.push_back({group, "Large", n_blocks});
    };

    CANDIDATE_ORDER order = rank_free_candidates(cands, large);
    // Once the blocks or the candidates run out, the loop after this one empties the remaining
    // groups: they take what still fits or move to the medium list. No group is left in
    // large_choices.
    while (n_large_available > 0 && !order.empty()) {
        // The better filled of the two front entries goes first, and a tie goes to the group: a
        // candidate at 0.6 yields to a group at 0.6 or 0.8.
        if (!groups.large_choices.empty() && order.begin()->first <= groups.large_choices.begin()->first) {
            offer_to_group(take_best(groups.large_choices));
        } else {
            offer_to_candidate(take_best(order));
        }
    }
    while (!groups.large_choices.empty()) offer_to_group(take_best(groups.large_choices));
}

int opt_ram_assign_m512s_or_mlabs_to_candidates(const OPT_CANDIDATES& cands, int n_small_available,
                                                int n_dffs_available, const OPT_RAM_BLOCK_INFO* small,
                                                bool use_m512,
                                                std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments) {
    // Pairs have to go before the ranking, so that a single-port RAM can take small blocks without
    // a partner tied to it.
    undo_pairs(cands);
    CANDIDATE_ORDER order = rank_free_candidates(cands, small);
    int n_used = 0;
    while (!order.empty() && opt_ram_keep_iterating(n_used, n_small_available, n_dffs_available, use_m512)) {
        OPT_RAM_BLOCK_CANDIDATE* cand = take_best(order);
        const int n_blocks = small->get_number_of_blocks_for_ram(cand);
        // Skipping instead of stopping gives smaller memories later in the order a chance at the
        // remaining blocks.
        if (n_blocks > n_small_available - n_used) continue;
        cand->set_assigned_to_mlab();
        n_used += n_blocks;
        infer_msg_debug(use_m512 ? " Candidate chosen for m512 - Number of m512s remaining %d"
                                 : " Candidate chosen for mlab - Number of mlabs remaining %d",
                        n_small_available - n_used);
        cand_assignments.push_back({cand, use_m512 ? "m512" : "mlab", n_blocks});
    }
    return n_used;
}

void opt_ram_do_sp_ram_packing(const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* block_type) {
    undo_pairs(cands);
    // Any two of one clock that fit suit each other, so at most one for each clock waits for a partner.
    std::map<INFER_SOURCE_KEY, OPT_RAM_BLOCK_CANDIDATE*> all_waiting;
    // Partners are matched in list order. With A, B and C on one clock, all fitting in half a
    // block, A represents B and C stays single.
    for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        if (!opt_ram_is_free(cand) || !cand->is_single_port()) continue;
        // A clock seen for the first time gets a null entry. The reference lets the lines below
        // fill or clear that entry in place.
        OPT_RAM_BLOCK_CANDIDATE*& waiting = all_waiting[cand->get_clock_of_block()];
        if (!waiting) {
            // A RAM that needs more than half a block is not stored, as it would block the place
            // for later ones that could pair.
            if (block_type->can_fit_in_half(cand)) waiting = cand;
        } else if (block_type->can_pack_sps(waiting, cand)) {
            waiting->pack_with_and_make_representative(cand);
            waiting = nullptr;
        }
    }
}

int opt_ram_get_ram_blocks_required(const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* medium) {
    for (OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        // The block type is set before pairing and counting, so that both work on candidates that
        // carry the medium type.
        if (opt_ram_is_free(cand)) cand->set_ram_block_info(medium);
    }
    opt_ram_do_sp_ram_packing(cands, medium);
    int64_t n_blocks = 0;
    for (const OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        if (opt_ram_is_free(cand))
            n_blocks += cand->get_n_blocks_used(medium->get_bits(), medium->get_max_port_width());
    }
    return infer_saturate(n_blocks);
}
