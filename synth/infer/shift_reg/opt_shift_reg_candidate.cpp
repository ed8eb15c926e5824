// The candidate's chains, its geometry, and how critical it is.

#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"

#include <unordered_map>
#include <unordered_set>

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/shift_reg/shift_reg_dffs.h"
#include "synth/infer/shift_reg/shift_reg_settings.h"

// The name is copied at the start because chains may leave later, even the first one. Without
// chains it stays empty.
OPT_SHIFT_REG_CANDIDATE::OPT_SHIFT_REG_CANDIDATE(OPT_SHIFT_REG_CHAINS chains, const INFER_CONTEXT& context,
                                                 OPT_SHIFT_REG_INFERENCE* inferencer)
    : OPT_RAM_BLOCK_CANDIDATE(context),
      m_bit_sh_regs(std::move(chains)),
      m_inferencer(inferencer),
      m_verbose(shift_reg_is_verbose()),
      m_tds_verbose(m_verbose || cfg_is_on("infer_sr_tds_verbose", false)) {
    if (!m_bit_sh_regs.empty()) m_first_register_name = m_bit_sh_regs[0]->get_first_dff()->get_string_hpath();
    set_shift_reg_recognition_option_to_always_if_any_of_the_first_dff_is_always();
}

void OPT_SHIFT_REG_CANDIDATE::set_shift_reg_recognition_option_to_always_if_any_of_the_first_dff_is_always() {
    bool has_auto = false;
    // A single first register set to always sends the whole candidate to block RAM, including
    // chains set to auto. Off is an internal error, since such chains should never have got this
    // far.
    for (const auto& chain : m_bit_sh_regs) {
        const ACF_ENUM_VALUE_ENUM recognition =
            shift_reg_get_recognition(chain->get_first_dff(), m_hierarchy);
        if (recognition == ACF_VALUE_OFF) INFER_FAIL("We should not have a candidate if this is off");
        (recognition == ACF_VALUE_ALWAYS ? m_has_to_go_to_block_ram : has_auto) = true;
    }
    if (!has_auto || !m_has_to_go_to_block_ram) return;
    if (m_verbose) {
        infer_msg_debug(
            " Is mixed register - Based on first dffs, some dffs are set to auto and some to always");
    }
    if (cfg_is_on("opt_shift_reg_merge_based_on_user_option", false)) {
        INFER_FAIL("Shift registers should not have different auto/always dffs");
    }
}

std::unique_ptr<OPT_SHIFT_REG_CANDIDATE> OPT_SHIFT_REG_CANDIDATE::make_candidate(
    OPT_SHIFT_REG_CHAINS chains) const {
    return std::make_unique<OPT_SHIFT_REG_CANDIDATE>(std::move(chains), get_context(), m_inferencer);
}

// The chains that leave keep their order and pass to the caller. Only the pointers move, so the
// chains' addresses remain valid.
OPT_SHIFT_REG_CHAINS OPT_SHIFT_REG_CANDIDATE::take_chains(const CHAIN_TEST& leaves) {
    OPT_SHIFT_REG_CHAINS taken;
    std::unordered_set<const CHAIN*> is_taken;
    for (std::unique_ptr<CHAIN>& chain : m_bit_sh_regs) {
        if (!leaves(*chain)) continue;
        is_taken.insert(chain.get());
        taken.push_back(std::move(chain));
    }
    // Chains moved out have left nulls here. The sorted list still holds their plain pointers,
    // which must go too, or it would refer to chains that this candidate no longer owns.
    std::erase(m_bit_sh_regs, nullptr);
    std::erase_if(m_sorted_bit_sh_regs, [&](const CHAIN* chain) { return is_taken.contains(chain); });
    return taken;
}

// Geometry

int OPT_SHIFT_REG_CANDIDATE::get_number_of_taps() const {
    return m_bit_sh_regs.empty() ? 0 : m_bit_sh_regs[0]->get_number_of_taps();
}

int OPT_SHIFT_REG_CANDIDATE::get_tap_distance() const {
    return m_bit_sh_regs.empty() ? 0 : m_bit_sh_regs[0]->get_tap_distance();
}

bool OPT_SHIFT_REG_CANDIDATE::is_size_of_sh_reg_ok() const {
    return is_size_of_sh_reg_ok(get_number_of_taps(), get_tap_distance(), get_shift_reg_width());
}

// The shape is passed in, so that one can be tried before any chain is changed. The first chain is
// read for its size permission, hence the test for an empty candidate.
bool OPT_SHIFT_REG_CANDIDATE::is_size_of_sh_reg_ok(int taps, int tap_distance, int width) const {
    return !m_bit_sh_regs.empty() && m_family_info->can_use_orvshift_taps(m_bit_sh_regs[0]->m_allow_any_size,
                                                                          taps, tap_distance, width);
}

// Shortening may go below the distance that recognition asks in the family.
int OPT_SHIFT_REG_CANDIDATE::get_min_tap_distance() {
    // A configured value of 0 or less still gives a distance of 1.
    return std::max(1, cfg_get_int_value("opt_shift_reg_min_tap_distance", 3));
}

void OPT_SHIFT_REG_CANDIDATE::trace_size() const {
    // The bits are the product of the other three: width 8, distance 4 and 3 taps make 96.
    infer_msg_debug("  Number of bits in shift register %d: width %d, tap distance %d, num taps %d",
                    get_n_bits(), get_shift_reg_width(), get_tap_distance(), get_number_of_taps());
}

void OPT_SHIFT_REG_CANDIDATE::trace_bits_remaining() const {
    infer_msg_debug("  Bits remaining in the shift register %d", get_n_bits());
}

// Criticality

bool OPT_SHIFT_REG_CANDIDATE::is_timing_critical() const {
    // In the sorted list the first chain is enough: if it isn't critical, none is. Before the
    // state is prepared, all have to be asked.
    if (!m_sorted_bit_sh_regs.empty()) return m_sorted_bit_sh_regs[0]->is_timing_critical();
    return std::ranges::any_of(m_bit_sh_regs, &CHAIN::is_timing_critical);
}

bool OPT_SHIFT_REG_CANDIDATE::is_timing_critical_prepare_state() {
    // The bus adjustment changes the slacks that the sort compares, so it has to come first. The
    // sort is stable: equally critical chains stay in bit order.
    if (cfg_is_on("infer_make_all_bits_in_one_bus_same_critical", true)) adjust_bus_criticality();
    m_sorted_bit_sh_regs.clear();
    for (const auto& chain : m_bit_sh_regs) m_sorted_bit_sh_regs.push_back(chain.get());
    std::ranges::stable_sort(m_sorted_bit_sh_regs, &CHAIN::is_more_timing_critical_than_other);
    return is_timing_critical() || std::ranges::any_of(m_bit_sh_regs, &CHAIN::is_requirement_critical);
}

// The bits of a bus share their fate: each takes the slacks of the most critical one.
void OPT_SHIFT_REG_CANDIDATE::adjust_bus_criticality() {
    std::unordered_map<const HDB_INSTANCE_NAME*, const CHAIN*> bus_slack_map;
    for (const auto& chain : m_bit_sh_regs) {
        if (!chain->get_bus()) continue;
        // A new bus starts with null, and the reference then updates the map entry itself. Of
        // equally critical chains the first one stays.
        const CHAIN*& worst = bus_slack_map[chain->get_bus()];
        if (!worst || chain->is_more_timing_critical_than_other(worst)) worst = chain.get();
    }
    int adjusted = 0;
    for (const auto& chain : m_bit_sh_regs) {
        if (!chain->get_bus()) continue;
        const CHAIN* worst = bus_slack_map.at(chain->get_bus());
        // Only chains that are strictly less critical are changed, so the worst one is never
        // copied onto itself. If one bit of a four-bit bus is worse than the other three, three
        // are adjusted. Chains without a bus keep their own slacks.
        if (!worst->is_more_timing_critical_than_other(chain.get())) continue;
        chain->clone_timing_info(*worst);
        ++adjusted;
    }
    if (m_verbose && adjusted) {
        infer_msg_debug("Adjusted wc slacks on %d out of %d bits of shift register. %d buses found.",
                        adjusted, get_shift_reg_width(), int(bus_slack_map.size()));
    }
}

bool OPT_SHIFT_REG_CANDIDATE::is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const {
    const bool is_critical = is_timing_critical();
    if (is_critical != other->is_timing_critical()) return is_critical;
    // Between two candidates that aren't critical, the one with fewer bits counts as the more
    // critical.
    if (!is_critical) return get_n_bits() < other->get_n_bits();
    if (!other->is_shift_reg()) INFER_FAIL("RAM timing critical comparison not ready yet");
    // Both are critical shift registers by now, which makes the cast valid. Each must have its
    // state prepared, or the lookup of its worst chain fails.
    return get_most_critical_1bit_wide_sh_reg()->is_more_timing_critical_than_other(
        static_cast<const OPT_SHIFT_REG_CANDIDATE*>(other)->get_most_critical_1bit_wide_sh_reg());
}

const OPT_SHIFT_REG_CANDIDATE::CHAIN* OPT_SHIFT_REG_CANDIDATE::get_most_critical_1bit_wide_sh_reg() const {
    if (m_sorted_bit_sh_regs.empty()) INFER_FAIL("SHOULD INITIALIZE STATE FIRST, CALL *PREPARE_STATE");
    return m_sorted_bit_sh_regs[0];
}

// The counts overlap, as one chain may be in all three. If two chains tie for the worst and a
// third is less critical but still fails timing, most is 2 and timing is 3. Without a prepared
// state all are 0.
OPT_SHIFT_REG_CANDIDATE::CRITICAL_BITS OPT_SHIFT_REG_CANDIDATE::compute_critical_bits_number() const {
    CRITICAL_BITS bits;
    for (const CHAIN* chain : m_sorted_bit_sh_regs) {
        // Slacks that changed after the sort would break this; the state has to be prepared again
        // then.
        INFER_ASSERT(!chain->is_more_timing_critical_than_other(m_sorted_bit_sh_regs[0]));
        bits.most += !m_sorted_bit_sh_regs[0]->is_more_timing_critical_than_other(chain);
        bits.timing += chain->is_timing_critical();
        bits.requirement += chain->is_requirement_critical();
    }
    return bits;
}
