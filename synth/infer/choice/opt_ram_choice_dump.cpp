#include "synth/infer/choice/opt_ram_choice_dump.h"

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate_wysiwyg.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_resource_constraints.h"
#include "synth/infer/choice/opt_ram_wysiwyg_group.h"
#include "synth/infer/infer_report.h"

namespace {

void dump_assignment(MSG_D_LEVEL level, size_t number, const std::string& block_type, int n_blocks,
                     long depth, int width, const std::string& name) {
    infer_msg_debug(level, "%d\t\t%s\t\tNB = %d\t\tD = %ld\t\tW = %d\t\t%s", int(number), block_type.c_str(),
                    n_blocks, depth, width, name.c_str());
}

void dump_group(size_t number, const OPT_WYSIWYG_ASSIGNMENT& assignment) {
    const OPT_RAM_WYSIWYG_GROUP* group = assignment.group;
    const CDB_SGATE_WYSIWYG_RAM_BLOCK* block = group->get_first_block();
    dump_assignment(
        MSG_D_LEVEL_3, number, assignment.block_type, assignment.n_blocks, group->get_depth(),
        group->get_width_a(),
        block ? block->get_logical_name_str(CDB_RAM_PORT_A) : group->get_cells().front()->get_string_hpath());
    if (!block) return;
    const auto count_addresses = [block](CDB_RAM_PORT_ENUM port) {
        return block->get_last_address(port) + 1 - block->get_first_address(port);
    };
    infer_msg_debug(MSG_D_LEVEL_3, "Number of addresses on A: %d, on B: %d ", count_addresses(CDB_RAM_PORT_A),
                    count_addresses(CDB_RAM_PORT_B));
}

void opt_ram_dump_assignments(const std::vector<OPT_WYSIWYG_ASSIGNMENT>& wysiwyg_assignments,
                              const std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments) {
    infer_msg_debug(MSG_D_LEVEL_3, "Wysiwyg assignments");
    for (size_t i = 0; i < wysiwyg_assignments.size(); ++i) dump_group(i, wysiwyg_assignments[i]);
    infer_msg_debug("Candidate assignments");
    for (size_t i = 0; i < cand_assignments.size(); ++i) {
        const auto& [cand, block_type, n_blocks] = cand_assignments[i];
        dump_assignment(MSG_D_LEVEL_2, i, block_type, n_blocks, cand->get_ram_read_depth(),
                        cand->get_read_data_width(), cand->get_hier_name());
    }
}

// Chains times taps of a shift register.
std::string get_shape(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    if (!cand->is_shift_reg()) return "";
    const int n_taps = cand->get_number_of_taps();
    return stl_sprintf("(%dx%d)", cand->get_data_width() / n_taps, n_taps);
}

void dump_accepted(size_t number, const OPT_RAM_BLOCK_CANDIDATE* cand, const char* block_class,
                   const OPT_RAM_BLOCK_INFO* type) {
    infer_msg_debug("%3d\t\t%6s\t\tNB = %2d\t\tD = %2d\t\tW = %3d %7s\t\t%s", int(number), block_class,
                    type->get_number_of_blocks_for_ram(cand), cand->get_ram_read_depth(),
                    cand->get_read_data_width(), get_shape(cand).c_str(), cand->get_hier_name().c_str());
}

void dump_rejected(size_t number, const OPT_RAM_BLOCK_CANDIDATE* cand) {
    const bool is_gone = cand->get_reason() == "Break Down";
    infer_msg_debug("%d\t\t%s\t\tD = %ld\t\tW = %3d %7s\t\t%s", int(number), cand->get_reason().c_str(),
                    is_gone ? 0L : cand->get_ram_read_depth(), is_gone ? 0 : cand->get_read_data_width(),
                    is_gone ? "" : get_shape(cand).c_str(), cand->get_hier_name().c_str());
}

}  // namespace

void infer_ram_block_cand_print_debug_info(const SUTIL_DEVICE* device,
                                           const OPT_RAM_RESOURCE_CONSTRAINTS* constraints,
                                           int n_medium_taken, int n_medium_left, int n_small_taken,
                                           int n_small_left, int n_non_dffs, int n_dffs) {
    infer_msg_debug("Device: The number of LEs in the device is %d.",
                    device->get_resource_count(DEV_LOGIC_ELEMENT));
    infer_msg_debug("Device: The number of LE Combs in the device is %d.",
                    device->get_resource_count(DEV_LE_COMB));
    infer_msg_debug("Device: The number of FFs in the device is %d.", constraints->get_device_regs());
    infer_msg_debug("Device: The number of medium RAMs in the device is %d.",
                    constraints->get_device_medium_rams());
    if (n_medium_taken != 0) {
        infer_msg_debug("* BUT: %d are already taken for wysiwigs", n_medium_taken);
        infer_msg_debug("* So the number of available RAMs is %d", n_medium_left);
    }
    infer_msg_debug("Device: The number of mega RAMs in the device is %d.",
                    constraints->get_device_mega_rams());
    infer_msg_debug("Device: The number of small RAMs in the device is %d.",
                    constraints->get_device_small_rams());
    infer_msg_debug("Device: The number of MLABs in the device is %d.",
                    constraints->get_device_mlabs_stable());
    if (n_small_taken != 0) {
        infer_msg_debug("* BUT: %d are already taken for wysiwigs", n_small_taken);
        infer_msg_debug("* So the number of available MLABs/small RAMs is %d", n_small_left);
    }
    infer_msg_debug("Design: The number of non-dff nodes is %d.", n_non_dffs);
    infer_msg_debug("Design: The number of dffs is %d.", n_dffs);
}

void opt_ram_dump_decisions(const std::vector<OPT_WYSIWYG_ASSIGNMENT>& wysiwyg_assignments,
                            const std::vector<OPT_CANDIDATE_ASSIGNMENT>& cand_assignments,
                            const OPT_CANDIDATES& cands, const OPT_RAM_BLOCK_INFO* small,
                            const OPT_RAM_BLOCK_INFO* medium, const OPT_RAM_BLOCK_INFO* large) {
    const bool is_old_dump = cfg_is_on("opt_shift_reg_old_dump", false);
    opt_ram_dump_assignments(wysiwyg_assignments,
                             is_old_dump ? cand_assignments : std::vector<OPT_CANDIDATE_ASSIGNMENT>());
    for (size_t i = 0; i < cands.size() && !is_old_dump; ++i) {
        if (!cands[i]->get_implement_in_block_ram()) continue;
        if (cands[i]->is_assigned_to_large_ram()) {
            dump_accepted(i, cands[i], "Large", large);
        } else if (cands[i]->is_assigned_to_mlab()) {
            dump_accepted(i, cands[i], "Small", small);
        } else {
            dump_accepted(i, cands[i], "Medium", medium);
        }
    }
    infer_msg_debug("Candidates rejected");
    for (size_t i = 0; i < cands.size(); ++i) {
        if (!cands[i]->get_implement_in_block_ram()) dump_rejected(i, cands[i]);
    }
}
