#include "synth/infer/ram_conversion/opt_ram_contents.h"

#include "host/common/cmp.h"
#include "host/synth/mif.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

OPT_RAM_CONTENTS::OPT_RAM_CONTENTS(const OPT_RAM_CANDIDATE& ram) {
    if (!ram.has_mif()) return;
    const std::vector<int> widths = {ram.m_read_data_width, ram.m_write_data_width,
                                     ram.m_port_b_write_data_width, ram.m_port_b_read_data_width};
    for (int width : widths) {
        if (width > 0 && check_for_init_state(ram, width, std::ranges::max(widths))) return;
    }
    infer_msg_debug("second try failed");
    opt_issue_missing_mif_error(ram.get_name_node(), ram.m_mif_filename.c_str(), ram.m_facade,
                                ram.m_hierarchy);
}

bool OPT_RAM_CONTENTS::check_for_init_state(const OPT_RAM_CANDIDATE& ram, int width, int widest_port) {
    const int depth = infer_divide_up(widest_port, width);
    if (!cdb_set_ram_content(&m_bits, nullptr, ram.m_mif_filename.c_str(), 0, depth - 1, 0, depth, width,
                             nullptr, nullptr, ram.m_facade->get_namespace(), width, 1, 1, false,
                             /*trial=*/true, nullptr)) {
        return false;
    }
    m_width = width;
    m_depth = depth;
    return true;
}

bool OPT_RAM_CONTENTS::has_non_zero_init_in_the_first_word(int width) const {
    for (int bit = 0; has_init() && bit < width; ++bit) {
        if (get_bit(bit)) return true;
    }
    return false;
}

void OPT_RAM_CONTENTS::add_init_state(CDB_SGATE_NODE* reg, int bit) const {
    if (!has_init()) return;
    static_cast<CDB_SGATE_DFF*>(reg)->set_power_up_flags(CDB_SGATE_DFF::POWER_UP_KNOWN |
                                                         (get_bit(bit) ? CDB_SGATE_DFF::POWER_UP_VALUE : 0));
}
