/*
 * Makes RAM candidates whose size is simply assigned, then runs the resource-aware block decision
 * on a list of candidates, using the netlist, hierarchy and device family of the given design.
 */
#pragma once

#include <bit>
#include <memory>

#include "host/common/cmp.h"
#include "host/samples/gate_design.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/choice/opt_ram_choice.h"
#include "synth/infer/ram_conversion/opt_single_port_ram_candidate.h"

// A RAM candidate with a size and a gate of that name, and nothing that could be converted.
template <class CANDIDATE = OPT_RAM_CANDIDATE>
std::unique_ptr<CANDIDATE> make_sized_candidate(GATE_DESIGN& d, int depth, int width,
                                                const std::string& name = "mem") {
    // The gate has a one-bit read at a grounded address, whatever the depth and width; only the
    // fields set below carry the size.
    auto ram = std::make_unique<CANDIDATE>(
        d.ram(name, {.read_address = {GATE_SIGNAL::gnd()}, .read_width = 1}), INFER_CONTEXT(), nullptr);
    ram->m_read_data_width = ram->m_write_data_width = width;
    ram->m_ram_read_depth = ram->m_ram_write_depth = ram->m_actual_read_depth = ram->m_actual_write_depth =
        depth;
    // Bits needed to reach the last word: depth 8 gives bit_width(7) = 3, depth 5 gives
    // bit_width(4) = 3, depth 1 gives 0. Depth must be at least 1, as 0 wraps around in unsigned
    // arithmetic.
    ram->m_read_address_width = ram->m_write_address_width = std::bit_width(depth - 1u);
    return ram;
}

inline void choose_blocks(GATE_DESIGN& d, OPT_CANDIDATES& candidates) {
    opt_decide_candidates_to_infer_resource_aware(candidates, d.netlist(),
                                                  rtl_get_family_info(d.facade()->get_family()), d.facade(),
                                                  nullptr, false, nullptr, d.hierarchy());
}
