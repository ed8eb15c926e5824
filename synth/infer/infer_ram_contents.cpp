/*
 * Loads a RAM gate's initialization file and answers what each bit of the memory holds at first.
 * The constructor lists the distinct port widths, tries to read the file at each in turn and keeps
 * the first that fits. The width and depth of that side then steer get and get_index, which
 * translate a bit of the common row into the loader's order.
 */
#include "synth/infer/infer_ram_contents.h"

#include <algorithm>

#include "host/common/cmp.h"
#include "host/gates/cdb_sgate_ram.h"
#include "host/synth/mif.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/opt_ram_block_candidate.h"

namespace {

struct SIDE {
    unsigned width;
    unsigned depth;
};

// One for each width, port A's read side first. Addresses may reach further than the words that exist.
std::vector<SIDE> get_sides(const CDB_SGATE_RAM* gate) {
    const int64_t bits = gate->get_bit_count();
    std::vector<SIDE> sides;
    for (unsigned width : {gate->get_read_data_width(), gate->get_write_data_width(),
                           gate->get_port_b_write_data_width(), gate->get_port_b_read_data_width()}) {
        // A width of 0 would divide by zero below, and a repeated width would only repeat the same
        // attempt: 8, 8, 16, 0 gives two sides, 8 and 16.
        if (width == 0 || std::ranges::count(sides, width, &SIDE::width) > 0) continue;
        sides.push_back({width, cdb_ram_round_up(infer_divide_up(bits, width))});
    }
    return sides;
}

void trace_attempt(const CDB_SGATE_RAM* gate, bool is_first, bool verbose) {
    if (verbose) {
        infer_msg_debug("%s time calling for %s (MW-%s)", is_first ? "First" : "Second",
                        gate->get_mif_filename().c_str(), gate->is_true_dual_port() ? "TDP" : "SP");
    }
    if (is_first || !gate->is_true_dual_port()) return;
    const CDB_SGATE_ITERM* enable = gate->get_iterm_by_type(DB_PORT_B_WRITE_ENABLE, 0);
    if (!enable || enable->is_gnd()) infer_msg_debug("port b is unconnected");
}

}  // namespace

INFER_RAM_CONTENTS::INFER_RAM_CONTENTS(const CDB_SGATE_RAM* gate, CMP_FACADE* facade, bool verbose) {
    if (gate->get_mif_filename().empty()) return;
    const char* file = gate->get_mif_filename().c_str();
    const std::vector<SIDE> sides = get_sides(gate);
    const bool is_trial = sides.size() > 1;
    for (const auto& [width, depth] : sides) {
        if (is_trial) trace_attempt(gate, /*is_first=*/width == sides[0].width, verbose);
        if (!cdb_set_ram_content(&m_bits, nullptr, file, 0, depth - 1, 0, depth, width, nullptr, nullptr,
                                 facade->get_namespace(), width, 1, 1, false, is_trial, nullptr)) {
            continue;
        }
        // Set only on success, so that is_loaded stays false when no side fits.
        m_width = width;
        m_depth = depth;
        return;
    }
}

bool INFER_RAM_CONTENTS::get(int64_t row_bit) const {
    // The test for a loaded file comes first because m_width is 0 without one, and the division
    // would fail.
    if (!is_loaded() || row_bit / m_width >= m_depth) return false;
    return m_bits.get(get_index(row_bit));
}

// The loaded bits lie column by column, bit 0 of all words first. With width 8 and depth 16, row
// bit 19 is bit 3 of word 2 and lies at 3 * 16 + 2 = 50. Needs a loaded file.
int64_t INFER_RAM_CONTENTS::get_index(int64_t row_bit) const {
    return row_bit % m_width * m_depth + row_bit / m_width;
}

bool INFER_RAM_CONTENTS::has_nonzero_power_up() const {
    for (unsigned i = 0; i < m_bits.size(); ++i) {
        if (m_bits.get(i)) return true;
    }
    return false;
}
