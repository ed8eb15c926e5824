/*
 * Builds RAM candidates whose shape and flags a test sets directly, and hands a list of them to
 * the resource-aware choice. One depth and one width serve both the read and the write side. The
 * overrides answer from plain fields, so `rom` and `is_forced` must be set before `choose_blocks`
 * runs.
 */
#pragma once

#include "host/common/cmp.h"
#include "host/samples/gate_design.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/choice/opt_ram_choice.h"
#include "synth/infer/ram_conversion/opt_single_port_ram_candidate.h"

// A memory of a given shape without logic behind it: all that the choice of blocks looks at.
template <class BASE = OPT_RAM_CANDIDATE>
struct SCRIPTED_CANDIDATE : BASE {
    SCRIPTED_CANDIDATE(GATE_DESIGN& design, CDB_SGATE_NODE* node, int depth, int width)
        : BASE(node,
               {design.elaborate_info(), design.netlist(), design.facade(), design.hierarchy(),
                rtl_get_family_info(design.facade()->get_family())},
               nullptr) {
        // `this->` is needed because BASE is a template parameter, so a bare member name would not
        // be looked up in it.
        this->m_read_data_width = this->m_write_data_width = width;
        this->m_ram_read_depth = this->m_ram_write_depth = depth;
    }

    int get_ram_depth() const override { return this->m_ram_read_depth; }
    bool is_rom() const override { return rom; }
    bool has_to_go_to_block_ram() const override { return is_forced; }

    bool rom = false;
    bool is_forced = false;
};

inline void choose_blocks(GATE_DESIGN& design, OPT_CANDIDATES& candidates) {
    opt_decide_candidates_to_infer_resource_aware(
        candidates, design.netlist(), rtl_get_family_info(design.facade()->get_family()), design.facade(),
        nullptr, false, nullptr, design.hierarchy());
}
