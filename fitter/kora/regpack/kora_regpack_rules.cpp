// When registers may move within a DSP block, and when they may leave it.
#include <algorithm>
#include <cstdarg>
#include <limits>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_grid_point.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_regpack.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/regpack/kora_mac.h"
#include "host/common/hdb.h"
#include "host/timing/tdc_time.h"

namespace {

constexpr int MODE_18X18_PLUS_36 = 4;
constexpr int MODE_SYSTOLIC = 5;
constexpr double PS_PER_MICROSECOND = 1e6;

// How the refusal begins where moves and unpacking share a rule.
constexpr const char* MOVE = "Move Rejected";
constexpr const char* UNPACK = "Rejected";

// Says why, and answers false.
[[gnu::format(printf, 1, 2)]] bool refuse(const char* format, ...) {
    va_list args;
    va_start(args, format);
    // The text is formatted first and then passed through "%s", so that a percent sign in it is
    // not read as a format again.
    kora_msg_debug("%s", stl_vsprintf(format, args).c_str());
    va_end(args);
    return false;
}

const CDB_ATOM_OTERM* get_source(const CDB_ATOM_ITERM* iterm) {
    return iterm ? iterm->get_source(CDB_TRAVERSE::LOCAL) : nullptr;
}

// Two open terminals count as the same source if their inversions agree. A missing terminal
// matches nothing, not even another missing one.
bool same_source(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) {
    return a && b && a->is_inverted() == b->is_inverted() && a->is_connected() == b->is_connected() &&
           get_source(a) == get_source(b);
}

bool may_change(const KORA_MAC& mac, const char* heading) {
    if (!mac.atom()) return refuse("%s: MAC is NULL", heading);
    if (!mac.atom()->is_mac()) return refuse("%s: it is not MAC", heading);
    if (KORA_DESIGN::Get()->is_atom_dont_touch(mac.atom(), AMM_OP_DSP_REGPACK, /*slm_is_dont_touch=*/true,
                                               nullptr))
        return refuse("Rejected: MAC cannot be modified");
    // A block without the option, or with a value other than these two, may change. This refusal
    // prints no message, unlike the ones above.
    const auto* option = HDB_DERIVED_OPTION<HDB_ENUM>::get_single_option(mac.atom()->get_instance_name(),
                                                                         ACF_DSP_DONT_TOUCH, /*derive=*/true);
    return !option || (option->get_value() != ACF_VALUE_ON && option->get_value() != ACF_VALUE_ALWAYS);
}

// The other edge of the same signal is another clock: new registers take the stage's edge for any enable.
bool has_one_clock(const KORA_MAC& mac, int stage, const char* heading) {
    const CDB_ATOM_ITERM* clock = mac.get_clock_input(mac.get_clock(stage));
    if (!clock) return refuse("%s: clock is NULL", heading);
    if (!get_source(clock)) return refuse("%s: clock source is NULL", heading);
    // Each clock input that has a source is compared, even if no register of the block uses it.
    // Inputs without a source are passed over.
    for (const CDB_MAC_CLK_ENUM code : {CDB_MAC_CLK_0, CDB_MAC_CLK_1, CDB_MAC_CLK_2}) {
        const CDB_ATOM_ITERM* other = mac.get_clock_input(code);
        if (get_source(other) && !same_source(other, clock)) return refuse("%s: multiple clocks", heading);
    }
    return true;
}

// The accumulator's controls have registers beside an inner stage, which must stay in step with it.
bool carries_data_only(const KORA_MAC& mac, int stage) {
    // Whatever is not the first pipeline is taken for the second, so callers must pass an inner
    // stage. can_unpack_registers has tested that by now, and MOVES names only 1 and 2 as the
    // stage to move from.
    if (stage == KORA_MAC_FIRST_PIPELINE) {
        if (mac.is_parameter_used(CGA_MAC_FIRST_ACCUMULATE))
            return refuse("Move Rejected: accum_pipeline_clock is used");
        if (mac.is_parameter_used(CGA_MAC_FIRST_LOAD_CONST))
            return refuse("Move Rejected: load_const_pipeline_clock is used");
        return true;
    }
    if (mac.is_parameter_used(CGA_MAC_SECOND_ACCUMULATE))
        return refuse("Move Rejected: accum_2nd_pipeline_clock is used");
    if (mac.is_parameter_used(CGA_MAC_SECOND_LOAD_CONST))
        return refuse("Move Rejected: load_const_2nd_pipeline_clock is used");
    return true;
}

// Asked when registers are to arrive at the outputs, by a move to stage 3 or by forward unpacking.
// Work toward the inputs does not depend on it.
bool is_off_the_chain(const KORA_MAC& mac, const char* heading) {
    if (mac.util().is_chainout_adder_used(mac.atom())) return refuse("%s: chainout adder is used", heading);
    if (mac.util().is_chainout_accum_used(mac.atom())) return refuse("%s: chainout accum is used", heading);
    return true;
}

// The block keeps a register on either side of the stage, and none leaves past another inner one.
bool other_stages_allow_unpacking(const KORA_MAC& mac, int stage, bool forward) {
    // With all four stages registered, stage 2 may leave forward and stage 1 backward, but not the
    // other way round. Once stage 2 is out, stage 1 may go forward too, which is what the second
    // round in unpack_critical_sides tries.
    const bool inputs = mac.all_registered(KORA_MAC_INPUTS);
    const bool first = mac.all_registered(KORA_MAC_FIRST_PIPELINE);
    const bool second = mac.all_registered(KORA_MAC_SECOND_PIPELINE);
    const bool outputs = mac.all_registered(KORA_MAC_OUTPUTS);
    if (stage == KORA_MAC_SECOND_PIPELINE) {
        if (!inputs && !first) return refuse("Rejected: 0 and 1 stages are not registered");
        if (!outputs) return refuse("Rejected: stage 3 is not registered");
        if (!forward && first)
            return refuse("Rejected: stage 1 is registered. Cannot unpack stage 2 backward");
        return true;
    }
    // A forward exit also needs stage 2 empty, so for it this test comes down to registered
    // outputs. unpack_registers relies on that: the edge takes over the inner stage's clock, and
    // the new registers take the enable the edge had.
    if (!second && !outputs) return refuse("Rejected: stage 2 or 3 are not registered");
    if (!inputs) return refuse("Rejected: stage 0 are not registered");
    if (forward && second) return refuse("Rejected: stage 2 is registered. Cannot unpack stage 1 forward");
    return true;
}

// A register in front of such an input would be cleared to another value than the block's own.
bool has_input_inversion(const KORA_MAC& mac) {
    for (const CDB_ATOM_ITERM* iterm : mac.get_live_inputs()) {
        // A bit tied to 1 is live, since only those tied to 0 are left out. It would get a
        // register of its own, which clears to 0.
        if (!iterm->is_logical_vcc() && !iterm->is_inverted()) continue;
        // The answer of refuse is dropped, because here true means that such a bit was found.
        refuse(iterm->is_inverted() ? "Rejected: DSP iterm is inverted" : "Rejected: DSP iterm is VCC");
        return true;
    }
    return false;
}

bool inputs_allow_unpacking(const KORA_MAC& mac) {
    if (!mac.all_registered(KORA_MAC_INPUTS)) return refuse("Rejected: input is not consistently registered");
    if (std::ranges::any_of(mac.get_live_bits(DB_SCANIN), get_source))
        return refuse("Rejected: scanin is used");
    if (!mac.get_live_bits(DB_SCANOUT).empty()) return refuse("Rejected: scanout is used");
    // The new registers are cleared by CLR1 but take over from input registers that CLR0 clears,
    // so the two must be one signal.
    if (!same_source(mac.get_clr0(), mac.get_clr1())) return refuse("Rejected: CLR0 != CLR1");
    return !has_input_inversion(mac);
}

// New registers inherit the block's location constraints, and its own column has no LABs.
bool may_have_registers_beside(const KORA_MAC& mac) {
    // One neighbouring column in the same row is enough: for a block at column 40, either 39 or
    // 41. A block without a placement passes.
    const std::optional<KORA_GRID_POINT> site = kora_get_placement(mac.atom());
    return !site || kora_may_be_at(mac.atom(), {site->x - 1, site->y}) ||
           kora_may_be_at(mac.atom(), {site->x + 1, site->y});
}

// The smaller of two periods, of which 0 is none.
int get_shorter(int period, int other) {
    return period == 0 ? other : std::min(period, other);
}

// Takes picoseconds: 2000 gives 1e6 / 2000 = 500. A period of 0 sets no limit, so in a minimum
// with another speed the other one decides.
double get_megahertz(int period) {
    return period == 0 ? std::numeric_limits<double>::infinity() : PS_PER_MICROSECOND / period;
}

}  // namespace

// move_pipeline changes the clocks right after this answer without a test of its own, so a new
// rule for moves belongs here. The atom is checked first because the later questions go through
// it.
bool KORA_REGPACK::can_move_pipeline(const KORA_MAC& mac, int from, int to) {
    if (!may_change(mac, MOVE)) return false;
    if (!mac.all_registered(from)) return refuse("Move Rejected: stage %d is not enabled", from);
    // This also guards the sequence in balance, which reads the stages once and then tries each
    // matching move. For 0b0111 it moves 1 to 0 and then 2 to 1; if the first is refused, stage 1
    // is still in use and the second stops here. An edge with only some ports registered counts as
    // 0 in that code, and it too is caught here.
    if (!mac.all_not_registered(to)) return refuse("Move Rejected: stage %d is enabled", to);
    if (!has_one_clock(mac, from, MOVE)) return false;
    const CDB_ATOM_ITERM* clr0 = mac.get_clr0();  // an open one gets CLR1's signal with the move
    if (to == KORA_MAC_INPUTS && clr0 && clr0->is_connected() && !same_source(clr0, mac.get_clr1()))
        return refuse("Move Rejected: CLR0 != CLR1");
    if (!carries_data_only(mac, from)) return false;
    const int mode = mac.util().get_basic_mode(mac.atom());
    if (mode == MODE_SYSTOLIC && to == KORA_MAC_SECOND_PIPELINE)
        return refuse("Move Rejected: systolic and 2nd pipeline");
    if (mode == MODE_18X18_PLUS_36 && to == KORA_MAC_INPUTS)
        return refuse("Move Rejected: 18x18_plus_36 and to_stage=0");
    if (to == KORA_MAC_OUTPUTS && !is_off_the_chain(mac, MOVE)) return false;
    kora_msg_debug("Register move from stage %d to stage %d is accepted! Mac=%s", from, to,
                   mac.atom()->get_string_hpath().c_str());
    return true;
}

// Used twice: without timing to pick the candidates, then in full before each unpacking, since an
// earlier one in the same block has changed its stages and margins.
bool KORA_REGPACK::can_unpack_registers(const KORA_MAC& mac, int stage, DIRECTION direction,
                                        bool check_timing) const {
    const bool forward = direction == FORWARD;
    if (!may_change(mac, UNPACK)) return false;
    if (stage != KORA_MAC_FIRST_PIPELINE && stage != KORA_MAC_SECOND_PIPELINE)
        return refuse("Rejected: stage is %d", stage);
    if (!mac.all_registered(stage)) return refuse("Rejected: stage %d is not enabled", stage);
    if (!has_one_clock(mac, stage, UNPACK) || !other_stages_allow_unpacking(mac, stage, forward))
        return false;
    if (!carries_data_only(mac, stage)) return false;
    // Only the side that receives the new registers is examined: the chain for the outputs; scan,
    // clears and inversions for the inputs.
    if (!(forward ? is_off_the_chain(mac, UNPACK) : inputs_allow_unpacking(mac))) return false;
    if (!may_have_registers_beside(mac)) return refuse("Rejected: MAC is held in its column");
    // While candidates are being picked, read_clocks has not yet filled the tables that the timing
    // test looks up.
    if (!check_timing) return true;
    if (!timing_allows_unpacking(mac, stage, direction)) return false;
    kora_msg_debug("%s Register unpacking from %d is accepted! Mac=%s", forward ? "Forward" : "Backward",
                   stage, mac.atom()->get_string_hpath().c_str());
    return true;
}

bool KORA_REGPACK::timing_allows_unpacking(const KORA_MAC& mac, int stage, DIRECTION direction) const {
    TDB_NODE* node =
        KORA_DESIGN::Get()->m_tdb_api->get_tdb_node_from_iterm(mac.get_clock_input(mac.get_clock(stage)));
    if (!node) return refuse("Rejected: tdb_node is not found");
    const std::vector<int> clocks = tdc_get_clock_util()->get_node_clocks(node);
    if (clocks.empty()) return refuse("Rejected: no clocks");
    // Several clocks may reach the terminal, and the most demanding values count. Starting from 0,
    // periods of 2000 and 1500 give 2000 and then 1500.
    int tmin = 0, treq = 0;
    for (const int clock : clocks) {
        // One lookup covers both tables, because read_clocks fills them together for the same ids.
        if (!m_clock_tmin.contains(clock)) return refuse("Rejected: unexpected clock-id %d", clock);
        tmin = get_shorter(tmin, m_clock_tmin.at(clock));
        treq = get_shorter(treq, m_clock_period.at(clock));
    }
    const double fmax = get_megahertz(tmin), user_fmax = get_megahertz(treq);
    kora_msg_debug("Clock=%d, Tmin=%d FMax=%f UserConstrainedFMax=%f ", clocks.front(), tmin, fmax,
                   user_fmax);

    // The block itself needs its stages only for a speed that is both asked for and within reach.
    const double speed = std::min(fmax, user_fmax);
    // With the default limits of 470 and 670, a clock that could run at 600 but is asked for 500
    // counts as 500, so one inner stage may leave only while the other stays. At 470 or below this
    // rule lets both go, above 670 neither.
    const int other_stage =
        stage == KORA_MAC_FIRST_PIPELINE ? KORA_MAC_SECOND_PIPELINE : KORA_MAC_FIRST_PIPELINE;
    if (speed > m_fmax_threshold_3_level) return refuse("Rejected: Fmax is very high");
    if (speed > m_fmax_threshold_2_level && !mac.all_registered(other_stage))
        return refuse("Rejected: Fmax is high and we don't have enough pipelines");

    // Margins count from the worst path; where even that one is in time, its slack adds to them.
    if (tmin >= treq) return true;
    // With tmin 2000, treq 2500 and a margin of 300 the slack is 800, within the default threshold
    // of 1000, so the stage may leave; a margin of 700 gives 1200 and is refused. When the worst
    // path is late, the margin alone counts, and unpack_critical_sides has already held it against
    // the threshold.
    const bool forward = direction == FORWARD;
    // Summed in 64 bits, since a large margin plus a period could exceed an int.
    const std::int64_t margin = forward ? mac.get_min_output_margin() : mac.get_min_input_margin();
    const std::int64_t slack = margin + treq - tmin;
    if (slack <= (forward ? m_output_threshold : m_input_threshold)) return true;
    return refuse("Rejected: %s margin %d is too large", forward ? "output" : "input", tdc_clamp(slack));
}
