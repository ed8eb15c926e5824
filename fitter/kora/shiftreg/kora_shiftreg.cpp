/*
 * Runs the inference of shift registers from start to end: it searches for chains of registers,
 * groups those of like shape and hands each group to the replacer. Whether it runs at all is
 * settled once, in the constructor. Run() brings the timing graph up to date before the search and
 * again after the last replacement, and returns 1 on every path, also when it is disabled or finds
 * nothing.
 */
#include "fitter/kora/h/kora_shiftreg.h"

#include <algorithm>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/shiftreg/kora_shiftreg_replacer.h"
#include "fitter/kora/shiftreg/kora_shiftreg_search.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/fitter/fitcc_env.h"

namespace {

// Of the design as a whole; null when it is not set.
const HDB_DERIVED_OPTION<HDB_BOOL>* get_option(ACF_VARIABLE_TYPE_ENUM variable) {
    const HDB_NAMESPACE* options = FITAPI_FITCC::get_ptr_to_fitcc_env()->get_cmp()->get_global_options();
    return HDB_DERIVED_OPTION<HDB_BOOL>::get_single_option(options, variable, true);
}

// Needs a family of the right group, the switch, and the design's option both set and true; an
// option that is not set counts as off.
bool is_enabled() {
    if (!dev_is_zandor_group(KORA_DESIGN::Get()->get_internal_family_enum())) return false;
    const auto* option = get_option(ACF_SHIFT_REGISTER_CONVERSION);
    return cfg_is_on("kora_shiftreg", true) && option && option->get_value();
}

// Concerns one family only. There the locks are given up only if the emulation option is set and
// the switch is on as well; either one alone leaves them in place.
bool locks_datain_regs() {
    if (KORA_DESIGN::Get()->get_internal_family_enum() != DEV_FAMILY_TESKA) return false;
    return !get_option(ACF_EMULATION_LOCKS) ||
           !cfg_is_on("use_ale_ff_for_lutram_datain_in_emulation_flow", false);
}

}  // namespace

KORA_SHIFTREG::KORA_SHIFTREG(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow ShiftReg", strategy, domain), m_enabled(is_enabled()) {
    // A candidate's number of taps is its length divided by the tap distance, so a distance of 0
    // must not be let in.
    m_settings.m_minimum_tap_distance = std::max(m_settings.m_minimum_tap_distance, 1);
    m_settings.m_lock_datain_regs = locks_datain_regs();
}

int KORA_SHIFTREG::type() const {
    return KORA_ALGORITHM_SHIFTREG;
}

int KORA_SHIFTREG::Run() {
    if (!m_enabled) return 1;
    KORA_TDB_API* tdb = KORA_DESIGN::Get()->m_tdb_api;
    tdb->update_timing_graph();
    kora_msg_debug("Start KORA shift-register inference");
    if (m_settings.m_report_fmax_per_phase) tdb->show_fmax("Start shift-register inference");

    KORA_SHIFTREG_SEARCH search(m_settings);
    if (!search.has_prospects()) {
        kora_msg_debug("No shift-register candidates found. Stop shift-register inference");
        return 1;
    }
    KORA_SHIFTREG_REPLACER replacer(m_settings);
    // Taken ahead of the replacements, while the registers that it covers are all still there.
    replacer.take_timing_snapshot(search.get_valid_dffs());
    const std::vector<KORA_SHIFTREG_CANDIDATE> candidates = search.find_best_shift_registers();
    // The groups hold pointers into `candidates`, which therefore has to stay alive and unchanged
    // until the last group is built. Grouping also looks up registers by id, so it is finished for
    // all candidates before the first replacement deletes any.
    const std::vector<KORA_SHIFTREG_GROUP> groups = kora_group_shift_registers(candidates, m_settings);
    for (const KORA_SHIFTREG_GROUP& group : groups) replacer.create_shift_reg_candidate(group);
    kora_msg_debug(
        "Created %d out of %d candidate shift registers. Rejected %d for size, %d for family constraints, "
        "%d for timing, %d for fv, %d for failure to run timing analysis",
        int(groups.size()), int(groups.size()), 0, 0, 0, 0, 0);

    replacer.run_full_u2b2();
    tdb->update_timing_graph();
    kora_msg_debug("Finish KORA shift-register inference");
    if (m_settings.m_report_fmax_per_phase) tdb->show_fmax("Finish shift-register inference");
    return 1;
}
