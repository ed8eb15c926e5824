// The pass: which registers of which block go where.
#include "fitter/kora/h/kora_regpack.h"

#include <utility>

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_racad_mgr.h"
#include "fitter/kora/h/kora_tdb_api.h"
#include "fitter/kora/regpack/kora_mac.h"

namespace {

// The stages in use, written from the inputs to the outputs, and a move for such a block. Registers go to the
// edges first, since the wires of the fabric are long; a lone one stays where the user put it.
struct MOVE {
    unsigned stages;
    int from, to;
};
constexpr MOVE MOVES[] = {
    {0b0011, 2, 0}, {0b0101, 1, 0}, {0b0110, 1, 0}, {0b0110, 2, 3}, {0b0111, 1, 0},
    {0b0111, 2, 1}, {0b1010, 2, 3}, {0b1100, 1, 3}, {0b1101, 1, 2}, {0b1110, 2, 3},
};

}  // namespace

bool KORA_REGPACK::s_done = false;

KORA_REGPACK::KORA_REGPACK(KORA_STRATEGY* strategy, TDC_INCR_WNS_DOMAIN domain)
    : KORA_ALGORITHM_BASE("Flow RegPack", strategy, domain) {}

int KORA_REGPACK::Run() {
    if (!cfg_is_on("kora_regpack", false) || s_done) return 1;
    if (!dev_is_zandor_group(KORA_DESIGN::Get()->get_internal_family_enum())) return 1;
    s_done = true;
    kora_msg_debug("Start KORA DSP register unpacking");
    read_settings();
    const std::vector<CDB_ATOM_NODE*> candidates = balance_blocks();
    if (!candidates.empty()) unpack_blocks(candidates);
    m_changed_atoms.run_full_u2b2();
    kora_msg_debug("Finish KORA DSP register unpacking");
    return 1;
}

void KORA_REGPACK::read_settings() {
    m_input_threshold = cfg_get_int_value("kora_regpack_input_threshold", 1000);
    m_output_threshold = cfg_get_int_value("kora_regpack_output_threshold", 1000);
    m_fmax_threshold_2_level = cfg_get_int_value("kora_regpack_fmax_threshold_2_level", 470);
    m_fmax_threshold_3_level = cfg_get_int_value("kora_regpack_fmax_threshold_3_level", 670);
}

std::vector<CDB_ATOM_NODE*> KORA_REGPACK::balance_blocks() {
    std::vector<CDB_ATOM_NODE*> candidates;
    for (CDB_ATOM_NODE* atom : KORA_DESIGN::Get()->m_atom_netlist->nodes(CDB_TRAVERSE::LOCAL)) {
        if (!atom->is_mac()) continue;
        KORA_MAC mac(atom);
        balance(mac);
        if (is_unpack_candidate(mac)) candidates.push_back(atom);
    }
    return candidates;
}

void KORA_REGPACK::balance(KORA_MAC& mac) {
    unsigned stages = 0;
    for (int stage = KORA_MAC_INPUTS; stage <= KORA_MAC_OUTPUTS; ++stage)
        stages = stages << 1 | mac.all_registered(stage);
    for (const MOVE& move : MOVES) {
        if (move.stages == stages) move_pipeline(mac, move.from, move.to);
    }
}

bool KORA_REGPACK::is_unpack_candidate(const KORA_MAC& mac) const {
    const auto can_unpack = [&](DIRECTION direction) {
        return can_unpack_registers(mac, KORA_MAC_FIRST_PIPELINE, direction, /*check_timing=*/false) ||
               can_unpack_registers(mac, KORA_MAC_SECOND_PIPELINE, direction, /*check_timing=*/false);
    };
    return (mac.is_output_connected_to_luts() && can_unpack(FORWARD)) ||
           (mac.is_input_connected_to_luts() && can_unpack(BACKWARD));
}

// With the skews of retiming on, so that a side which retiming alone can mend does not look critical.
void KORA_REGPACK::unpack_blocks(const std::vector<CDB_ATOM_NODE*>& candidates) {
    KORA_RACAD_MGR::apply_racad(/*prepare=*/true);
    KORA_DESIGN::Get()->m_tdb_api->increm_update_timing();
    read_clocks();
    for (CDB_ATOM_NODE* atom : candidates) {
        KORA_MAC mac(atom);
        unpack_critical_sides(mac);
    }
    KORA_RACAD_MGR::remove_racad();
}

void KORA_REGPACK::read_clocks() {
    TDC_CLOCK_UTIL* clocks = tdc_get_clock_util();
    for (const TDC_CLOCK_INFO& clock : clocks->get_clocks(/*with_tmin=*/true)) {
        m_clock_tmin[clock.id] = clock.tmin;
        m_clock_period[clock.id] = clocks->get_clock_period(clock.id);
    }
}

void KORA_REGPACK::unpack_critical_sides(KORA_MAC& mac) {
    const int input_margin = mac.get_min_input_margin();
    const int output_margin = mac.get_min_output_margin();
    const bool forward =
        output_margin >= 0 && output_margin < m_output_threshold && mac.is_output_connected_to_luts();
    const bool backward =
        input_margin >= 0 && input_margin < m_input_threshold && mac.is_input_connected_to_luts();
    kora_msg_debug("Mac=%s InputMargin=%d OutputMargin=%d", mac.atom()->get_string_hpath().c_str(),
                   input_margin, output_margin);
    // The nearer stage first. Once it is out, the second round may take the other.
    for (int round = 0; round < 2; ++round) {
        if (forward && !unpack_registers(mac, KORA_MAC_SECOND_PIPELINE, FORWARD))
            unpack_registers(mac, KORA_MAC_FIRST_PIPELINE, FORWARD);
        if (backward && !unpack_registers(mac, KORA_MAC_FIRST_PIPELINE, BACKWARD))
            unpack_registers(mac, KORA_MAC_SECOND_PIPELINE, BACKWARD);
    }
}
