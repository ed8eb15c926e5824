/*
 * Reads the initial contents of a RAM once, at construction, and hands out bits of word 0 as start
 * values for added registers. Without a file, or with one that can't be loaded, has_init is false
 * and the queries do nothing.
 */
#include "synth/infer/ram_conversion/opt_ram_contents.h"

#include "host/synth/mif.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

OPT_RAM_CONTENTS::OPT_RAM_CONTENTS(const OPT_RAM_CANDIDATE& ram) {
    if (!ram.has_mif()) return;
    m_row.emplace(static_cast<const CDB_SGATE_RAM*>(ram.get_ram_gate()), ram.m_facade);
    if (m_row->is_loaded()) return;
    if (ram.is_mixed_width()) infer_msg_debug("second try failed");
    opt_issue_missing_mif_error(ram.get_name_node(), ram.m_mif_filename.c_str(), ram.m_facade,
                                ram.m_hierarchy);
}

bool OPT_RAM_CONTENTS::has_non_zero_init_in_the_first_word(int width) const {
    for (int bit = 0; has_init() && bit < width; ++bit) {
        if (m_row->get(bit)) return true;
    }
    return false;
}

void OPT_RAM_CONTENTS::add_init_state(CDB_SGATE_NODE* reg, int bit) const {
    if (!has_init()) return;
    // Both values are marked as known; the value flag is added only for a 1.
    static_cast<CDB_SGATE_DFF*>(reg)->set_power_up_flags(
        CDB_SGATE_DFF::POWER_UP_KNOWN | (m_row->get(bit) ? CDB_SGATE_DFF::POWER_UP_VALUE : 0));
}
