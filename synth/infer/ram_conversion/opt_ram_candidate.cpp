/*
 * Answers the questions that the choice of memory blocks asks about one recognised RAM, and
 * converts the RAM when it is chosen. The answers are computed from the fields that recognition
 * filled in, with a register bank treated apart, since it has no RAM gate to ask. Getters that
 * give one figure for both sides assert that the read and write sides agree, so a mixed-width RAM
 * must be asked per side. Conversion first checks that the registers still exist, then has the
 * instance built, and counts it last.
 */
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

#include "host/synth/infer_driver.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_conversion/opt_ram_conversion.h"
#include "synth/infer/ram_conversion/opt_ram_register_check.h"

OPT_RAM_CANDIDATE::OPT_RAM_CANDIDATE(CDB_SGATE_NODE* ram_node, const INFER_CONTEXT& context,
                                     OPT_RAM_AI* owner)
    : OPT_RAM_BLOCK_CANDIDATE(context), m_ram_node(ram_node), m_ram_inference(owner) {}

void OPT_RAM_CANDIDATE::convert_to_megafunction() {
    // A LUTRAM is converted the moment it is found, and recognition counts it.
    if (m_is_orvdpram) return opt_ram_build_instance(*this);
    // This has to come before anything is built: a refusal leaves the netlist as it is and at most
    // queues a message.
    if (!are_all_registers_in_netlist(*this)) return issue_msg_for_uninferred_ram();

    opt_ram_build_instance(*this);
    sutil_invalidate_d_iterm_vec_for_llis(m_netlist, m_read_address_a_dff_d_iterm_vec);
    sutil_invalidate_d_iterm_vec_for_llis(m_netlist, m_read_address_b_dff_d_iterm_vec);
    // The bools add 0 or 1, so exactly one counter grows: the second for a register bank, the
    // first for a RAM gate.
    m_ram_inference->reset_numbers_of_ram_blocks_created(
        m_ram_inference->get_vrfx_ram_blocks_created() + !is_register_bank(),
        m_ram_inference->get_rtl_ram_blocks_created() + is_register_bank());
}

void OPT_RAM_CANDIDATE::issue_msg_for_uninferred_ram() {
    if (is_register_bank()) return;
    MSG_I* message =
        MSG_INFER::I::READ_LOGIC_IS_ASYNCHRONOUS(infer_get_message_name(m_ram_node, m_facade, m_hierarchy));
    // A suppressed message comes as a null object, which is deleted here. Any other goes into the
    // owner's list and must not be deleted.
    if (dynamic_cast<MSG_I_NULL*>(message)) {
        delete message;  // the summary must not count what the user has suppressed
        return;
    }
    infer_set_location(message, m_ram_node);
    m_ram_inference->get_uninferred_ram_msg_list()->push_back(message);
}

std::vector<CDB_SGATE_NODE*> OPT_RAM_CANDIDATE::get_bank_registers() const {
    std::vector<CDB_SGATE_NODE*> registers;
    if (!is_register_bank()) return registers;
    for (const CDB_SGATE_OTERM* output : m_data_out_a_oterm_vec) {
        CDB_SGATE_NODE* node = output->get_my_node();
        // The recorded output may be that of a register behind the multiplexer; one step back
        // through its data input reaches the multiplexer.
        if (infer_is_a_dff(node)) node = infer_get_driver(sutil_get_dff_data(node));
        CDB_SGATE_OPERATOR* mux = infer_as_wide_mux(node);
        if (!mux) continue;  // another memory has taken the register behind it
        // The result runs bit by bit, and word by word within a bit: 4 words of 8 bits give 32
        // entries, the first 4 of them for the first output.
        for (int word = 0; word < mux->get_width(OPERATOR_DATA_PORT); ++word)
            registers.push_back(infer_get_driver(mux->get_port(OPERATOR_DATA_PORT)->get_iterm(word)));
    }
    return registers;
}

// The cast below holds only because a register bank, whose node is a multiplexer, has returned
// before it.
int OPT_RAM_CANDIDATE::get_ramstyle() const {
    if (is_register_bank()) return m_is_orvdpram ? CDB_RAM_BLOCK_LUTRAM : CDB_RAM_BLOCK_AUTO;
    return static_cast<const CDB_SGATE_RAM*>(m_ram_node)->get_ram_block_type();
}

int OPT_RAM_CANDIDATE::get_ram_block_type() const {
    // No other type can keep its outputs at 0 while nothing is read.
    const auto* gate = static_cast<const CDB_SGATE_RAM*>(get_ram_gate());
    const bool needs_m20k = gate && gate->get_force_to_zero() && m_family_info->force_to_zero_ok;
    const int ramstyle = get_ramstyle();
    // A block type that the user asked for wins even if the gate forces its outputs to zero; only
    // AUTO is narrowed.
    return ramstyle == CDB_RAM_BLOCK_AUTO && needs_m20k ? CDB_RAM_BLOCK_M20K : ramstyle;
}

int OPT_RAM_CANDIDATE::get_address_width() const {
    INFER_ASSERT(m_read_address_width == m_write_address_width);
    return m_read_address_width;
}

int OPT_RAM_CANDIDATE::get_data_width() const {
    INFER_ASSERT(m_read_data_width == m_write_data_width);
    return m_read_data_width;
}

int OPT_RAM_CANDIDATE::get_write_data_width() const {
    // The width for port B is 0 unless recognition sets it, and then the maximum is simply that of
    // port A.
    return std::max(m_write_data_width, m_port_b_write_data_width);
}

int OPT_RAM_CANDIDATE::get_ram_depth() const {
    INFER_ASSERT(m_ram_read_depth == m_ram_write_depth);
    INFER_ASSERT(is_single_port());
    return m_ram_read_depth;
}

int OPT_RAM_CANDIDATE::get_actual_depth() const {
    INFER_ASSERT(m_actual_read_depth == m_actual_write_depth);
    return m_actual_read_depth;
}

int OPT_RAM_CANDIDATE::get_n_bits() const {
    // The product is formed in 64 bits because an int can be too small: 64 bits by 2^26 words is
    // already 2^32.
    return infer_saturate(int64_t{m_read_data_width} * m_ram_read_depth);
}

bool OPT_RAM_CANDIDATE::is_mixed_width() const {
    return !m_is_rom && !m_is_true_dual_port && m_read_data_width != m_write_data_width;
}

bool OPT_RAM_CANDIDATE::is_mixed_width_tdp() const {
    // A 0 means that port B has no such side, which must not count as a different width.
    return (m_port_b_read_data_width != 0 && m_port_b_read_data_width != m_read_data_width) ||
           (m_port_b_write_address_width != 0 && m_port_b_write_address_width != m_write_address_width);
}

bool OPT_RAM_CANDIDATE::has_byte_enable() const {
    return !m_byte_enable_a_iterm_vec.empty() || !m_byte_enable_b_iterm_vec.empty();
}

bool OPT_RAM_CANDIDATE::may_keep_mixed_port_old_data() const {
    // Two clocks rule it out in any block; with one clock only a possible MRAM in a family without
    // that ability does.
    return !m_is_dual_clock && (!m_may_map_to_mram || m_family_info->mram_mixed_port_old_data_ok);
}

bool OPT_RAM_CANDIDATE::loses_mixed_port_old_data() const {
    if (m_is_single_port || may_keep_mixed_port_old_data()) return false;
    if (m_is_true_dual_port) {
        const auto is_old = [](BEHAVIOR behavior) {
            return behavior == CDB_RAM_READ_OLD_DATA || behavior == CDB_RAM_READ_DELAYED_NEW_DATA;
        };
        // Behind address registers pass-through logic shows each write.
        return m_use_data_out_dffs_as_read_address_dffs &&
               (is_old(m_tdp_mixed_rdw_b_to_a) || is_old(m_tdp_mixed_rdw_a_to_b));
    }
    // Pass-through logic has no say about the bytes that are not written.
    return m_read_during_write_behavior != CDB_RAM_READ_DONT_CARE &&
           (!m_pass_through_needed || has_byte_enable());
}

bool OPT_RAM_CANDIDATE::is_read_during_write_dont_care() const {
    if (m_is_rom) return true;
    // The pass-through logic supplies the word being written, so what the block itself shows at
    // that moment no longer matters.
    if (is_single_port() && m_pass_through_needed && m_pass_through_allowed) return true;
    if (m_read_during_write_behavior != CDB_RAM_READ_DONT_CARE) return false;
    // For a true dual port the first behaviour covers port A alone; port B and both mixed
    // directions must be indifferent too.
    return !m_is_true_dual_port ||
           (m_tdp_rdw_b == CDB_RAM_READ_DONT_CARE && m_tdp_mixed_rdw_b_to_a == CDB_RAM_READ_DONT_CARE &&
            m_tdp_mixed_rdw_a_to_b == CDB_RAM_READ_DONT_CARE);
}

bool OPT_RAM_CANDIDATE::has_to_go_to_block_ram() const {
    return m_is_true_dual_port || get_ramstyle() != CDB_RAM_BLOCK_AUTO;
}

bool OPT_RAM_CANDIDATE::is_more_timing_critical_than_other(const OPT_RAM_BLOCK_CANDIDATE* other) const {
    // The smaller RAM counts as more critical, but never against one already marked so. Equal
    // sizes give false both ways, which keeps the order consistent.
    return !other->is_timing_critical() && get_n_bits() < other->get_n_bits();
}

int OPT_RAM_CANDIDATE::get_n_blocks_used(int block_bits, int) const {
    if (uses_ram_info()) return m_ram_block_info->get_number_of_blocks_for_ram(this);
    // Without block information only bits count, rounded up: 15360 bits in blocks of 10240 take 2.
    // The port width is not considered.
    return infer_divide_up(get_n_bits(), block_bits);
}

double OPT_RAM_CANDIDATE::get_min_memory_utilization(int block_bits, int max_port_width, int& n_blocks,
                                                     int& n_bits) const {
    // The class name turns off virtual dispatch, so an override in a derived class is not used
    // here. Both outputs are set whichever way the result is found.
    n_blocks = OPT_RAM_CANDIDATE::get_n_blocks_used(block_bits, max_port_width);
    n_bits = get_n_bits();
    if (uses_ram_info()) return m_ram_block_info->get_min_memory_utilization(this);
    // 15360 bits in 2 blocks of 10240 give 15360 / 20480 = 0.75.
    return n_bits / (static_cast<double>(block_bits) * n_blocks);
}
