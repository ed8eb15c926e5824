/*
 * Decides whether a ROM can move into a memory block without hurting timing. The thresholds are
 * computed once for the family and handed to each check, which goes through the slices and stops
 * at the first pin that lacks the slack. In verbose mode it also tells which pin that was, or how
 * much slack there is; these messages don't affect the verdict.
 */
#include "synth/infer/rom/rom_timing.h"

#include <climits>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "synth/infer/infer_report.h"

namespace {

class ROM_TIMING_CHECK {
public:
    ROM_TIMING_CHECK(const OPT_ROM_SLICES& rom, INFER_SLACKS& slacks)
        : m_rom(rom), m_slacks(slacks), m_name(rom[0]->get_name_node()->get_name()) {}

    bool run(ROM_THRESHOLDS thresholds) const {
        // Every slice is checked with its own address inputs, and its output goes first: when that
        // fails, its address is not looked at.
        const bool is_okay = std::ranges::all_of(m_rom, [&](const auto& slice) {
            return check_output(slice->m_output_reg_q_oterm, thresholds.output_threshold) &&
                   check_address(*slice->m_actual_address_iterm_vec, thresholds.input_threshold);
        });
        if (m_verbose) {
            infer_msg_debug("Timing for ROM %s of data width %d, address width %d is %s", m_name,
                            int(m_rom.size()), m_rom[0]->get_address_width(), is_okay ? "OKAY" : "BAD");
        }
        return is_okay;
    }

private:
    struct SLACK {
        int ps;
        double ratio;
    };

    // The figures are for the messages only, hence the threshold of 0. The verdicts come from
    // opt_timing_okay with the real threshold.
    SLACK get_slack(CDB_SGATE_ITERM* iterm) const {
        SLACK slack;
        slack.ps = opt_get_slack(iterm, m_slacks, /*threshold=*/0, &slack.ratio);
        return slack;
    }

    bool check_output(const CDB_SGATE_OTERM* q, int threshold) const {
        if (!q) return true;
        // Stays at INT_MAX if the register has no loads; such an output passes.
        int min_slack = INT_MAX;
        // The loop ends at the null that get_fanout gives past the last load.
        for (unsigned i = 0; CDB_SGATE_ITERM* load = q->get_fanout(i); ++i) {
            const SLACK slack = get_slack(load);
            min_slack = std::min(min_slack, slack.ps);
            if (opt_timing_okay(load, m_slacks, threshold)) continue;
            if (m_verbose) {
                infer_msg_debug(
                    "ROM %s rejected for timing on fanout %s of output register %s: slack is %d, slack ratio "
                    "is %.2f",
                    m_name, infer_describe(load->get_my_node()).c_str(),
                    infer_describe(q->get_my_node()).c_str(), slack.ps, slack.ratio);
            }
            return false;
        }
        if (m_verbose) {
            infer_msg_debug("ROM %s timing for %d fanouts of output register %s is okay: minimum slack is %d",
                            m_name, q->get_fanout_count(), infer_describe(q->get_my_node()).c_str(),
                            min_slack);
        }
        return true;
    }

    bool check_address(const std::vector<CDB_SGATE_ITERM*>& address, int threshold) const {
        for (CDB_SGATE_ITERM* input : address) {
            // No signal arrives at an open or constant input, so it can't be late.
            if (!cdb_is_connected(input) || input->is_vcc_or_gnd()) continue;
            const bool is_okay = opt_timing_okay(input, m_slacks, threshold);
            if (m_verbose) trace_address(input, is_okay);
            if (!is_okay) return false;
        }
        return true;
    }

    // Called for good and bad inputs alike, before check_address acts on the verdict, so the
    // rejected input is traced too.
    void trace_address(CDB_SGATE_ITERM* input, bool is_okay) const {
        const std::string gate = infer_describe(input->get_my_node());
        const SLACK slack = get_slack(input);
        if (is_okay) {
            return infer_msg_debug("ROM %s timing okay for read address input %s: slack is %d", m_name,
                                   gate.c_str(), slack.ps);
        }
        infer_msg_debug(
            "ROM %s rejected for timing on fanin from read address input %s: slack is %d, slack ratio is "
            "%.2f",
            m_name, gate.c_str(), slack.ps, slack.ratio);
    }

    // Both are references, so the check must not outlive the ROM or the slacks. It is used as a
    // temporary within one call.
    const OPT_ROM_SLICES& m_rom;
    INFER_SLACKS& m_slacks;
    const char* m_name;
    const bool m_verbose = cfg_is_on("opt_rom_inference_verbose", false);
};

}  // namespace

ROM_THRESHOLDS opt_compute_threshold_slacks_for_rom(CMP_FACADE* facade) {
    // The loads of the output registers need five times the slack of the address inputs: an input
    // threshold of 200 ps would give 1000 ps at the outputs.
    constexpr int OUTPUT_FACTOR = 5;
    const int input = infer_get_block_input_slack(facade->get_family());
    const int output = OUTPUT_FACTOR * input;
    infer_msg_debug(
        "Timing-driven ROM inference is using input threshold slack %d and output threshold slack %d", input,
        output);
    tag_it(TAG_ROM_SLACKS, input, output);
    return {input, output};
}

bool opt_check_timing_for_rom(const OPT_ROM_SLICES& rom, INFER_SLACKS& slacks, ROM_THRESHOLDS thresholds) {
    return ROM_TIMING_CHECK(rom, slacks).run(thresholds);
}
