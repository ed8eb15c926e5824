// From a candidate to its `orvshift_taps`.

#include "host/synth/fv_hints.h"
#include "host/synth/rdb_report.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_megafunction.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"
#include "synth/infer/shift_reg/opt_shift_reg_inference.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_ends.h"

namespace {

// Where chains have lost registers.
struct LOSSES {
    // One chain is enough to set a flag for the whole candidate.
    bool first_invalid = false;
    // Concerns the taps before the last one. Such a loss rules out the conversion, while a loss at
    // just one end can be recovered.
    bool middle_invalid = false;
    bool last_invalid = false;
};

// Goes through all chains even after a loss, because the caller has to know about both ends before
// it decides.
LOSSES find_losses(const OPT_SHIFT_REG_CHAINS& chains, bool verbose) {
    LOSSES losses;
    for (const auto& chain : chains) {
        if (!is_dff_still_valid(chain->get_first_dff())) {
            losses.first_invalid = true;
            if (verbose) {
                infer_msg_debug("First dff invalid %s", chain->get_first_dff()->get_string_hpath().c_str());
                infer_msg_debug(" Number of taps: %d Taps distance: %d Sh-reg width: %d",
                                chain->get_number_of_taps(), chain->get_tap_distance(), int(chains.size()));
            }
        }
        for (const CDB_SGATE_OTERM* tap : chain->get_tap_oterms()) {
            const bool is_last = tap == chain->get_last_tap_oterm();
            if (is_last ? is_output_still_valid(tap) : has_driver_dff_been_packed(tap)) continue;
            (is_last ? losses.last_invalid : losses.middle_invalid) = true;
            if (verbose) {
                infer_msg_debug(is_last ? "Last oterm invalid %s" : "Middle oterm invalid %s",
                                tap->get_my_node()->get_string_hpath().c_str());
            }
        }
    }
    return losses;
}

void infer_set_ram_block_type(ACF_ENUM_VALUE_ENUM ramstyle, INFER_MEGAFUNCTION& instance) {
    const int type = get_ram_type(ramstyle);
    // A style that maps to no particular block type leaves the parameter unset.
    if (type == CDB_RAM_BLOCK_AUTO) {
        return infer_msg_debug("ACF_ENUM_VALUE_ENUM not recognized. No ram_block_type assignment made.");
    }
    instance.set("RAM_BLOCK_TYPE", infer_get_ram_block_type_name(type));
}

void trace_clear(const CDB_SGATE_ITERM* clear) {
    if (!clear->is_connected()) return;
    const CDB_SGATE_NODE* driver = infer_get_driver(clear);
    // Without a driver node the clear is a constant, and the name of that constant is traced
    // instead.
    const std::string source = driver ? driver->get_string_hpath() : clear->is_vcc() ? "VCC" : "GND";
    infer_msg_debug("****** Connecting ACLR port = %s", source.c_str());
}

// Looks at direct loads only and gives nullptr when none of them is a register.
const CDB_SGATE_NODE* find_first_register_behind(const CDB_SGATE_OTERM* tap) {
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = tap->get_fanout(i); ++i) {
        if (sutil_is_a_dff(load->get_my_node())) return load->get_my_node();
    }
    return nullptr;
}

}  // namespace

void OPT_SHIFT_REG_CANDIDATE::convert_to_megafunction() {
    // The check for chains comes first because the steps behind it read chain 0. The second check
    // is more than a query: it can remove chains and even convert a salvaged part, so it belongs
    // right before the conversion.
    if (m_bit_sh_regs.empty() || !are_stored_dffs_in_netlist()) return;
    do_coversion();
    m_inferencer->count_shift_register_created();
}

bool OPT_SHIFT_REG_CANDIDATE::are_stored_dffs_in_netlist() {
    const LOSSES losses = find_losses(m_bit_sh_regs, m_verbose);
    // Recovery deals with one end only, so a loss at both ends stops the conversion even when
    // different chains are affected.
    if (losses.middle_invalid || (losses.first_invalid && losses.last_invalid)) return false;
    return (!losses.first_invalid && !losses.last_invalid) || recover_shift_register(losses.first_invalid);
}

// The chains that lost a register at that end leave, and with one tap they make an instance of their own. A device
// that is full has no block for a second instance, so there only the larger part gets one; but when last registers
// were lost, the whole chains keep theirs in any case.
bool OPT_SHIFT_REG_CANDIDATE::recover_shift_register(bool lost_first) {
    // One register is lost, so the distance must lie above the minimum: with a minimum of 3, a
    // distance of 4 can still shrink to 3. Where this is false, the damaged chains are simply
    // dropped.
    const bool try_adjust = get_number_of_taps() == 1 && get_tap_distance() > get_min_tap_distance();
    OPT_SHIFT_REG_CHAINS salvaged = take_chains([&](const CHAIN& chain) {
        return lost_first ? !is_dff_still_valid(chain.get_first_dff())
                          : !is_output_still_valid(chain.get_last_tap_oterm());
    });
    for (std::unique_ptr<CHAIN>& chain : salvaged) {
        // Must be read before the adjustment, which moves the end of the chain to another
        // register.
        const CDB_SGATE_NODE* lost =
            lost_first ? chain->get_first_dff() : chain->get_last_tap_oterm()->get_my_node();
        if (m_verbose) infer_msg_debug("Removing invalid dff %s", lost->get_string_hpath().c_str());
        const bool is_adjusted =
            try_adjust && (lost_first ? chain->adjust_after_loss_of_first_dff(/*no_timing=*/true)
                                      : chain->adjust_after_loss_of_last_dff(/*no_timing=*/true));
        // Only marks the chain, as erasing it here would disturb the loop. The null entries have
        // to be gone before the sizes are compared.
        if (!is_adjusted) chain.reset();
    }
    std::erase(salvaged, nullptr);

    // Taken before salvaged is moved, since both uses below need the same answer.
    const bool is_larger_part = salvaged.size() > m_bit_sh_regs.size();
    if (try_adjust)
        create_and_deal_with_new_candidate(std::move(salvaged), !m_for_full_design || is_larger_part);
    // On a full device with first registers lost, 10 shortened chains against 6 whole ones means
    // that the 10 are converted above and the 6 stay registers. With 4 against 12, the 4 stay
    // registers and the 12 go on, if their size is still enough.
    return is_size_of_sh_reg_ok() && !(lost_first && m_for_full_design && is_larger_part);
}

void OPT_SHIFT_REG_CANDIDATE::create_and_deal_with_new_candidate(OPT_SHIFT_REG_CHAINS chains,
                                                                 bool convert) const {
    if (m_verbose) infer_msg_debug("Creating shift reg candidate from previous candidate");
    const std::unique_ptr<OPT_SHIFT_REG_CANDIDATE> candidate = make_candidate(std::move(chains));
    // The conversion checks the shortened chains afresh, so a chain whose new end is lost as well
    // can come back here one register shorter. The minimum tap distance puts an end to that.
    if (convert && candidate->is_size_of_sh_reg_ok()) candidate->convert_to_megafunction();
}

void OPT_SHIFT_REG_CANDIDATE::do_coversion() {
    const bool report = shift_reg_is_verbose();
    // This register stands for the whole candidate: its clock, enable and clear are used for the
    // instance, so all chains must share them.
    CDB_SGATE_NODE* first = m_bit_sh_regs[0]->get_first_dff();
    INFER_MEGAFUNCTION instance(get_context(), first, CDB_SGATE_COMPONENT_ORVSHIFT_TAPS);
    set_parameters(instance);
    add_formal_verification_hint(instance.get());

    std::vector<CDB_SGATE_NODE*> registers;
    std::vector<CDB_SGATE_ITERM*> data;
    for (const auto& chain : m_bit_sh_regs) {
        std::ranges::copy(chain->get_registers(), std::back_inserter(registers));
        // Chain i drives bit i of shiftin, and connect_taps must use the same order for the
        // outputs, or the bits would be swapped.
        data.push_back(sutil_get_dff_data(chain->get_first_dff()));
    }
    const RAM_SECONDARY_SIGNALS controls = shift_reg_get_controls(first);
    if (report && m_verbose) trace_clear(controls.clear_iterm);
    instance.connect("clock", controls.clock_iterm);
    // An enable tied to VCC and a clear tied to GND have no effect, so those ports need no
    // connection.
    instance.connect("clken", controls.clock_enable_iterm, IGNORE_VCC);
    instance.connect("aclr", controls.clear_iterm, IGNORE_GND);
    instance.connect_bus("shiftin", data);
    connect_taps(instance);

    opt_update_packed_registers_report(instance.get(), registers, "SHIFT_TAPS", m_facade);
    instance.add_to_infer_msg_list(MSG_INFER::I::ORVSHIFT_TAPS_INFERRED(instance.get_message_name()));
    if (report) {
        infer_msg_debug(
            "shift register inferred with WIDTH %d NUMBER_OF_TAPS %d TAP_DISTANCE %d. Original first "
            "register name %s",
            get_shift_reg_width(), get_number_of_taps(), get_tap_distance(), get_string_name());
    }
}

void OPT_SHIFT_REG_CANDIDATE::set_parameters(INFER_MEGAFUNCTION& instance) const {
    instance.set("NUMBER_OF_TAPS", get_number_of_taps());
    instance.set("TAP_DISTANCE", get_tap_distance());
    instance.set("WIDTH", get_shift_reg_width());
    if (m_family_info->power_up_dont_care) instance.set("POWER_UP_STATE", "DONT_CARE");
    // The first chain speaks for all of them, as it does in get_ram_block_type, so chains with
    // different styles must not share a candidate.
    const ACF_ENUM_VALUE_ENUM ramstyle = m_bit_sh_regs[0]->m_ramstyle;
    if (ramstyle != ACF_VALUE_AUTO) infer_set_ram_block_type(ramstyle, instance);
    if (m_family_info->ram_powers_up_uninitialized) instance.set("power_up_uninitialized", "true");
}

void OPT_SHIFT_REG_CANDIDATE::connect_taps(INFER_MEGAFUNCTION& instance) const {
    const int width = get_shift_reg_width();
    for (int bit = 0; bit < width; ++bit) {
        for (int tap = 0; CDB_SGATE_OTERM * oterm : m_bit_sh_regs[bit]->get_tap_oterms()) {
            // The bits of one tap lie side by side: with a width of 8, tap 2 of chain 3 is
            // taps[19]. This needs the tap oterms in order from the first tap to the last.
            instance.replace_output("taps", tap++ * width + bit, oterm);
        }
    }
}

// Before the taps lose their loads.
void OPT_SHIFT_REG_CANDIDATE::add_formal_verification_hint(const CDB_SGATE_NODE* instance) const {
    using namespace SYNTH::SUTIL;
    // Comes before the manager is fetched, so a parallel process does not touch that shared
    // object.
    if (cdb_sgate_synthesis_is_running_in_parallel()) {
        return infer_msg_debug(
            "Not collecting Formal Verification hints for Shift Register because running in paraellel "
            "process");
    }
    const auto manager = SHIFT_REGISTER_FV_HINT_MANAGER::get_instance();
    if (!manager->is_enabled()) return;
    auto hint = std::make_shared<SHIFT_REGISTER_FV_HINT>(infer_get_short_name(instance));
    for (const auto& chain : m_bit_sh_regs) {
        for (const CDB_SGATE_OTERM* tap : chain->get_tap_oterms()) {
            // A tap that feeds no register directly adds nothing to the hint.
            if (const CDB_SGATE_NODE* dff = find_first_register_behind(tap))
                hint->add_register(infer_get_short_name(dff));
        }
    }
    manager->add_hint(std::move(hint));
}
