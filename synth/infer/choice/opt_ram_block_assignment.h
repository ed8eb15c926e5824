#pragma once

#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_wysiwyg_census.h"

// Handing out large and small blocks, best filled first, and counting the medium ones that the rest needs.

inline constexpr int OPT_RAM_DFFS_PER_MLAB = 30;  // that its LAB can't hold any more

// To become a memory, and without a large or small block.
bool opt_ram_is_free(const OPT_RAM_BLOCK_CANDIDATE* cand);
// Free, and not the partner of a single-port RAM that answers for both.
bool opt_ram_claims_medium_blocks(const OPT_RAM_BLOCK_CANDIDATE* cand);
// The registers of the netlist that the memories would free.
int opt_ram_count_regs_in_candidates(const OPT_CANDIDATES& cands);

// Gives small or large blocks to those whose ramstyle asks for them. Where too few are left, a ROM or shift register
// goes to registers.
void opt_ram_assign_blocks_by_ramstyle(const OPT_CANDIDATES& cands, OPT_RAM_BLOCK_CLASS block_class,
                                       const OPT_RAM_BLOCK_INFO* type, const char* block_type, int& n_left,
                                       std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments);
// Candidates and groups compete; the groups that get nothing move to the medium list.
void opt_ram_assign_large_rams_to_candidates_wysiwygs(
    const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* large, int& n_large_available,
    OPT_RAM_WAITING_GROUPS& groups, std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments,
    std::vector<OPT_WYSIWYG_ASSIGNMENT>& wysiwyg_assignments);
// Uses all the small blocks that it can, and returns their number. Undoes the pairs of single-port RAMs.
int opt_ram_assign_m512s_or_mlabs_to_candidates(const OPT_CANDIDATES& cands, int n_small_available,
                                                int n_dffs_available, const OPT_RAM_BLOCK_INFO* small,
                                                bool use_m512,
                                                std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments);

// Pairs, anew and in order, the free single-port RAMs that get by with half a block.
void opt_ram_do_sp_ram_packing(const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* block_type);
// Gives the free candidates the medium type, pairs them, and returns the blocks that they need.
int opt_ram_get_ram_blocks_required(const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* medium);
