#pragma once

#include <deque>

#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_choice_records.h"
#include "synth/infer/choice/opt_ram_wysiwyg_group.h"
#include "synth/infer/opt_ram_block_candidate.h"

// What a design takes of its device before any candidate does: registers, and memory cells that stand in
// the netlist already.
struct OPT_RAM_CENSUS {
    int n_non_dffs = 0;
    int n_dffs = 0;  // with the bits of RAM gates that will be logic
    std::deque<OPT_RAM_WYSIWYG_GROUP> groups;
    std::vector<OPT_RAM_BLOCK_CONFIGURATION> lutrams;  // RAMs that became MLABs when they were recognised
};
OPT_RAM_CENSUS opt_ram_process_wysiwygs_in_netlist(const OPT_CANDIDATES& cands, CDB_SGATE_NETLIST* netlist,
                                                   SUTIL_DEVICE* device, const RTL_FAMILY_INFO* family_info);

// The groups of a census that still need blocks.
struct OPT_RAM_WAITING_GROUPS {
    OPT_UTILIZATION_ORDER<OPT_RAM_WYSIWYG_GROUP> large_choices;
    std::vector<OPT_RAM_WYSIWYG_GROUP*> medium_list;  // for medium or small blocks
};
// Leaves out those that become registers. `large` may be null.
OPT_RAM_WAITING_GROUPS opt_ram_estimate_rams_for_wysiwygs(std::deque<OPT_RAM_WYSIWYG_GROUP>& groups,
                                                          const OPT_RAM_BLOCK_INFO* medium,
                                                          const OPT_RAM_BLOCK_INFO* large);

// A group gets small blocks where it fills them better and they suffice, else medium ones, however few
// there are. `small` may be null.
void opt_ram_assign_medium_and_small_rams_to_wysiwygs(const OPT_RAM_BLOCK_INFO* small,
                                                      const OPT_RAM_BLOCK_INFO* medium, int n_small_available,
                                                      const std::vector<OPT_RAM_WYSIWYG_GROUP*>& medium_list,
                                                      std::vector<OPT_WYSIWYG_ASSIGNMENT>& assignments,
                                                      bool use_m512, int& n_medium_used, int& n_small_used);
