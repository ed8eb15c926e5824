/*
 * Takes constant tables from the netlist to memory blocks. Slices are collected from multiplexers
 * and RAM gates and formed into groups, and ROM_ACCEPTANCE then passes or drops each group.
 * Accepted ROMs become candidates, which are queued if a vector was set and converted at once if
 * not, or they go directly to create_lpm_rom. The methods share m_context, which each public entry
 * point must fill first, and the timing map, which a caller may supply or the first ROM that needs
 * timing may fill.
 */
#include "synth/infer/rom/opt_rom_inference.h"

#include "host/common/cfg.h"
#include "host/common/gen.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_glitches.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/rom/opt_fv_stuff_for_rom_ra.h"
#include "synth/infer/rom/opt_rom_candidate.h"
#include "synth/infer/rom/rom_groups.h"
#include "synth/infer/rom/rom_instance.h"
#include "synth/infer/rom/rom_slices.h"
#include "synth/infer/rom/rom_timing.h"
#include "synth/infer/rom/rom_to_muxes.h"

namespace {

// The gate, if it is a RAM gate with one port that something reads.
CDB_SGATE_SYNCHRONOUS_RAM* as_read_single_port_ram(CDB_SGATE_NODE* node) {
    CDB_SGATE_SYNCHRONOUS_RAM* ram = infer_as_sync_ram(node);
    return ram && !ram->is_true_dual_port() && ram->has_fanout() ? ram : nullptr;
}

// Accepts or rejects the ROMs of one run, and counts why.
class ROM_ACCEPTANCE {
public:
    // The settings are member initialisers, so they are known when this body runs. m_can_time is
    // only a first answer here, which a failed analysis can still withdraw.
    ROM_ACCEPTANCE(const INFER_CONTEXT& context, INFER_TIMING_MAP& timing_map)
        : m_context(context), m_timing_map(timing_map), m_fv(context.facade) {
        m_can_time = m_wants_timing &&
                     sutil_ssc_can_run_timing_analysis_in_rom_inference(context.facade, context.hierarchy);
        if (m_fv_mode) m_fv.initialize();
    }

    // Moves the accepted ROMs out in their old order. The slices of the others are freed with the
    // argument, while their gates stay in the netlist.
    std::vector<OPT_ROM_SLICES> choose(std::vector<OPT_ROM_SLICES> roms) {
        m_potential = roms.size();
        std::vector<OPT_ROM_SLICES> accepted;
        for (OPT_ROM_SLICES& rom : roms) {
            if (accepts(rom)) accepted.push_back(std::move(rom));
        }
        // Tested after the loop, because a failing analysis shows itself only when a ROM first
        // asks for it.
        if (m_wants_timing && !m_can_time) infer_msg_debug("Couldn't use timing info for ROM inference");
        m_fv.clean_up();
        return accepted;
    }

    void report(int accepted) const {
        infer_msg_debug(
            "Replaced %d ROMs out of %d potential ROMs. Rejected %d for family requirement, %d for legality, "
            "%d for timing, %d for fv",
            accepted, m_potential, m_for_family, m_for_legality, m_for_timing, m_for_fv);
        if (m_for_timing) tag_it(TAG_ROMS_REJECTED, m_for_timing);
    }

private:
    // The order matters: timing comes last because it may start the analysis, and legality must
    // come before it because it settles which registers and address inputs the block will use.
    bool accepts(OPT_ROM_SLICES& rom) {
        if (!is_worth_a_block(rom)) return reject(rom, "family requirements", m_for_family);
        const bool is_legal =
            m_context.family_info->has_sync_rams() ? can_orvsyncram_be_used(rom) : can_lpm_rom_be_used(rom);
        if (!is_legal) return reject(rom, "legality", m_for_legality);
        // In this mode a ROM gets past only if it is in a black box, and it must still pass the
        // timing test.
        if (m_fv_mode && !m_fv.check_and_report_rom(rom)) {
            if (!rom[0]->has_mux()) rom[0]->m_ram->set_left_as_logic(true);  // else it would pass for a RAM
            return reject(rom, "formal verification", m_for_fv);
        }
        if (!can_spare_the_time(rom)) return reject(rom, "timing", m_for_timing);
        return true;
    }

    // The result is false in every case, so that a caller can count and refuse in one statement.
    bool reject(const OPT_ROM_SLICES& rom, const char* cause, int& count) const {
        ++count;
        if (m_verbose) {
            infer_msg_debug("ROM rejected for %s (depth %d, width %d)", cause, rom[0]->get_depth(),
                            int(rom.size()));
        }
        return false;
    }

    bool is_worth_a_block(const OPT_ROM_SLICES& rom) const {
        const OPT_ROM_POTENTIAL_CANDIDATE& main = *rom[0];
        // These limits come first, so even a user who wants a block whatever the size can't get
        // one without an address or at the greatest depth.
        if (main.get_address_width() == 0 || main.get_depth() == CDB_RAM_MOST_WORDS) return false;
        const unsigned depth = cdb_ram_get_word_count(main.get_address_width());
        if (main.m_skip_family_check || m_context.family_info->can_infer_rom(depth, rom.size())) return true;
        // The family finds the size unsuitable, but an explicit request still wins: the mark on a
        // RAM gate, or one of these two styles on a multiplexer.
        if (!main.has_mux()) return opt_is_marked_as_ram(main.m_ram);
        return main.m_ramstyle == ACF_VALUE_M20K || main.m_ramstyle == ACF_VALUE_MLAB;
    }

    // The analysis is dear, so it waits for the first ROM that needs it.
    bool can_spare_the_time(const OPT_ROM_SLICES& rom) {
        // RAM gates pass untimed, as does everything once timing has proved unavailable.
        if (!m_can_time || !rom[0]->has_mux()) return true;
        // A map that is already there saves the analysis. If the analysis fails, this ROM and the
        // later ones are accepted without a timing test.
        if (!m_timing_map.get() && !analyse_timing()) return true;
        // Computed once and kept for the remaining ROMs of the run.
        if (!m_thresholds) m_thresholds = opt_compute_threshold_slacks_for_rom(m_context.facade);
        return opt_check_timing_for_rom(rom, *m_timing_map.get(), *m_thresholds);
    }

    bool analyse_timing() {
        m_can_time = sutil_ssc_perform_timing_analysis(
            m_context.facade, m_context.hierarchy, m_context.netlist, m_timing_map.make_empty(), nullptr,
            m_timing_map.get_value_place(), nullptr, true, /*requirements=*/nullptr, /*relaxed=*/false);
        // Drops the map that was made for the failed run, so that it isn't taken for a finished
        // one later.
        if (!m_can_time) m_timing_map.discard();
        return m_can_time;
    }

    const INFER_CONTEXT& m_context;
    const bool m_verbose = cfg_is_on("opt_rom_inference_verbose", false);

    INFER_TIMING_MAP& m_timing_map;
    const bool m_wants_timing = cfg_is_on("opt_timing_driven_rom_inference", true);
    bool m_can_time;
    std::optional<ROM_THRESHOLDS> m_thresholds;

    const bool m_fv_mode = infer_formal_verification_is_on();
    OPT_FV_STUFF_FOR_ROM_RA m_fv;

    // Counts groups, not slices: 8 slices that form one ROM count as 1.
    int m_potential = 0;
    int m_for_family = 0;  // rejections
    int m_for_legality = 0;
    int m_for_timing = 0;
    int m_for_fv = 0;
};

}  // namespace

OPT_ROM_AI* infer_create_rom_inferencer() {
    return new OPT_ROM_INFERENCE;
}

void OPT_ROM_INFERENCE::infer_rom(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                  CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                  RTL_FAMILY_INFO* family_info, std::list<MSG_POST*>* messages) {
    tag_it(TAG_ROMS);
    // Has to come before the search, since the helpers take the netlist, hierarchy and family from
    // here and not from parameters.
    m_context = {elab_info, netlist, facade, hierarchy, family_info, messages};
    m_timing_info_map.forget_if_handed_out();
    if (!family_info->infers_block_roms && !family_info->infers_lpm_roms) return;
    infer_find_async_drivers(netlist);
    create_rom_blocks(find_slices());
}

void OPT_ROM_INFERENCE::convert_uninferred_rom(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                               CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                               RTL_FAMILY_INFO* family_info) {
    // Replaces the whole context, so nothing of an earlier infer_rom call, such as its message
    // list, stays behind.
    m_context = {elab_info, netlist, facade, hierarchy, family_info};
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        if (CDB_SGATE_SYNCHRONOUS_RAM* ram = as_read_single_port_ram(node))
            convert_rom_to_muxes(ram, m_context);
    }
}

OPT_ROM_SLICES OPT_ROM_INFERENCE::find_slices() const {
    // RAM gates that already belong to a queued candidate must not be offered a second time as
    // ROMs.
    const OPT_CANDIDATE_RAM_GATES taken = opt_get_candidate_ram_gates(m_vec_of_block_ram_candidates);
    OPT_ROM_SLICES slices;
    for (CDB_SGATE_NODE* node : m_context.netlist->nodes()) {
        if (CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(node)) process_multiplexer(mux, slices);
        CDB_SGATE_SYNCHRONOUS_RAM* ram = as_read_single_port_ram(node);
        if (ram && !taken.contains(ram)) process_synchronous_ram_sgate(ram, slices);
    }
    return slices;
}

void OPT_ROM_INFERENCE::process_multiplexer(CDB_SGATE_OPERATOR* mux, OPT_ROM_SLICES& slices) const {
    const bool has_name = *mux->get_name() || mux->get_instance_name();
    if (!has_name || !mux->has_fanout() || !rtl_is_constant_data_mux(mux) || !is_allowed(mux)) return;
    // The code below counts on this call to leave the slice of this multiplexer at the back of the
    // vector.
    find_rom_slice(mux, slices);
    // An inversion no longer hides the output register, whose options count too.
    if (!is_allowed(mux)) return slices.pop_back();
    // Both settings are stored in the slice because grouping compares them: bits with different
    // settings never share a ROM.
    slices.back()->m_ramstyle = get_ramstyle(mux, m_context.hierarchy);
    slices.back()->m_skip_family_check = get_bool_acf_value(mux, ACF_ANY_ROM_SIZE, /*unset=*/false);
}

bool OPT_ROM_INFERENCE::is_allowed(CDB_SGATE_OPERATOR* mux) const {
    return get_ramstyle(mux, m_context.hierarchy) != ACF_VALUE_LOGIC &&
           get_bool_acf_value(mux, ACF_ROM_INFERENCE, /*unset=*/true);
}

void OPT_ROM_INFERENCE::process_synchronous_ram_sgate(CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                                      OPT_ROM_SLICES& slices) const {
    const ACF_ENUM_VALUE_ENUM style = get_ramstyle(ram, m_context.hierarchy);
    // Done before any test can turn the gate away, so the user's style also reaches a gate that
    // doesn't become a ROM.
    if (style != ACF_VALUE_AUTO) ram->set_ram_block_type(get_ram_type(style));
    if (!rom_is_never_written(ram) || !get_bool_acf_value(ram, ACF_ROM_INFERENCE, /*unset=*/false)) return;
    const bool any_size = get_bool_acf_value(ram, ACF_ANY_ROM_SIZE, /*unset=*/false);
    const unsigned depth = cdb_ram_get_word_count(ram->get_read_address_width());
    // The gate is judged here with its full data width, before it is cut into slices; the finished
    // group is tested again in is_worth_a_block.
    if (any_size || opt_is_marked_as_ram(ram) ||
        m_context.family_info->can_infer_rom(depth, ram->get_read_data_width())) {
        get_rom_data_from_ram_sgate(ram, any_size, slices);
    }
}

bool OPT_ROM_INFERENCE::get_bool_acf_value(CDB_SGATE_NODE* node, ACF_VARIABLE_TYPE_ENUM option,
                                           bool unset) const {
    // The given default applies only if the option has no value for this node; an explicit "off"
    // is kept.
    return infer_get_bool_option(infer_get_memory_option_name(node, m_context.hierarchy), option)
        .value_or(unset);
}

// All ROMs are judged before the first is converted: timing knows the netlist as it was.
void OPT_ROM_INFERENCE::create_rom_blocks(OPT_ROM_SLICES slices) {
    if (slices.empty()) return infer_msg_debug("No potential ROMs found");
    ROM_ACCEPTANCE acceptance(m_context, m_timing_info_map);
    std::vector<OPT_ROM_SLICES> roms = acceptance.choose(rom_form_groups(std::move(slices)));
    for (OPT_ROM_SLICES& rom : roms) {
        if (m_context.family_info->has_sync_rams()) {
            create_rom_candidate(std::move(rom));
        } else {
            // Converted on the spot, without passing through the candidate vector.
            create_lpm_rom(rom, m_context, m_mif_file_count);
        }
    }
    // Moving the ROMs out emptied the elements but not the vector, so its size is still the number
    // accepted. Candidates that are only queued are included.
    acceptance.report(roms.size());
}

void OPT_ROM_INFERENCE::create_rom_candidate(OPT_ROM_SLICES rom) {
    auto candidate = std::make_unique<OPT_ROM_CANDIDATE>(std::move(rom), m_context, this);
    // Here the candidate is needed only for the conversion and is destroyed on return.
    if (!m_vec_of_block_ram_candidates) return candidate->convert_to_megafunction();
    // From here on the vector holds the only pointer to the candidate, so whoever empties it must
    // also delete what it holds.
    m_vec_of_block_ram_candidates->push_back(candidate.release());
}
