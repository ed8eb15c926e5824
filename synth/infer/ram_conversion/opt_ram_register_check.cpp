/*
 * Decides whether the registers that a memory block would swallow are still usable, by following
 * the candidate's stored inputs and outputs to the nodes that are attached to them now. One check
 * covers two styles of RAM. Where data-out registers stand in for read-address registers, each
 * connected output must come from a live register fed by the memory, directly or through
 * pass-through multiplexers. Otherwise the nodes behind the read-address inputs are tested. A
 * separate query compares power-up values of address registers with the family's default. The code
 * here only reads the netlist and writes debug messages.
 */
#include "synth/infer/ram_conversion/opt_ram_register_check.h"

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

namespace {

// Only adds messages. No verdict in this file depends on it, so turning it on can't change which
// RAMs are accepted.
bool is_verbose() {
    return cfg_is_on("opt_ram_verbose", false);
}

// "PATH of type KIND", for debug lines.
std::string describe(const CDB_SGATE_NODE* node) {
    return node->get_string_hpath() + " of type " + node->get_string_type_name();
}

// A register that has lost its last load counts as gone, even if its node is still there.
bool does_dff_still_exist(const CDB_SGATE_NODE* node) {
    return sutil_is_a_dff(node) && node->has_fanout();
}

bool has_fanout_more_than_one(const CDB_SGATE_OTERM* output) {
    return output->get_fanout_count() > 1;
}

// Read addresses

// The RAM itself stands in for the register when it has its own, or when the bit does not matter.
bool is_read_address_dff_legal(const OPT_RAM_CANDIDATE& ram, CDB_SGATE_NODE* node) {
    if (node == ram.get_name_node() || does_dff_still_exist(node) || infer_is_any_value(node)) return true;
    infer_msg_debug(
        "Read address driven by node %s;                 should have been a reg - RAM cannot be inferred",
        describe(node).c_str());
    return false;
}

// A grounded bit needs no register, so it passes before its node is looked at. One bad bit rejects
// the whole address, and an empty vector passes.
bool is_read_address_register_legal(const OPT_RAM_CANDIDATE& ram,
                                    const OPT_RAM_CANDIDATE::ITERMS& registers) {
    return std::ranges::all_of(registers, [&](const CDB_SGATE_ITERM* input) {
        return input->is_gnd() || is_read_address_dff_legal(ram, input->get_my_node());
    });
}

// True means that absorbing the register can't change a power-up value the design relies on. Nodes
// that are not registers and registers without a known value pass. With a block default of '0', a
// register known to power up to one gives '0' == '1' and fails, while one known to power up to
// zero passes.
bool is_addr_dff_initializable(CDB_SGATE_NODE* node, char block_power_up) {
    if (!sutil_is_a_dff(node)) return true;
    if (!(static_cast<CDB_SGATE_DFF*>(node)->get_power_up_flags() & CDB_SGATE_DFF::POWER_UP_KNOWN))
        return true;
    return block_power_up == (infer_is_power_up_one(node) ? '1' : '0');
}

// Data outputs

bool is_dout_driver_legal(const OPT_RAM_CANDIDATE& ram, CDB_SGATE_NODE* node) {
    // In a register bank a wide multiplexer is accepted as the memory's output too, since there is
    // no single RAM output that picks the word.
    return node == ram.get_name_node() || (ram.is_register_bank() && infer_as_wide_mux(node));
}

// The design's own pass-through logic: one multiplexer, or two in a row when the port has a read enable.
bool is_dout_mux_legal(const OPT_RAM_CANDIDATE& ram, CDB_SGATE_NODE* mux, bool has_read_enable) {
    if (is_verbose()) infer_msg_debug("  DOUT dff's driver is %s", describe(mux).c_str());
    CDB_SGATE_NODE* driver = nullptr;
    // On the multiplexer next to the register, the path to the memory is the DATA_0 input. The
    // other input, which would carry the bypassed data, is not examined.
    const CDB_SGATE_OTERM* source = rtl_get_iterm_source(mux->get_iterm(CDB_SGATE_MUX::DATA_0), &driver);
    if (!source) return false;
    if (is_dout_driver_legal(ram, driver)) {
        if (!has_fanout_more_than_one(source)) return true;
        infer_msg_debug("  DOUT Mux driver is %s - fanout > 1: %d", describe(driver).c_str(), 1);
        return false;
    }
    infer_msg_debug("  DOUT Mux driver is %s", describe(driver).c_str());
    // A second multiplexer is accepted only for a port with a read enable. Here the memory has to
    // be on DATA_1, not on DATA_0 as in the first one, so the two inputs must not be swapped when
    // this is edited.
    if (!has_read_enable || !sutil_is_a_mux(driver)) return false;
    source = driver->get_iterm(CDB_SGATE_MUX::DATA_1)->get_source();
    return source && is_dout_driver_legal(ram, source->get_my_node()) && !has_fanout_more_than_one(source);
}

// Nothing but the register reads the RAM's output.
bool is_fed_by_ram_alone(const OPT_RAM_CANDIDATE& ram, CDB_SGATE_NODE* reg, bool has_read_enable) {
    CDB_SGATE_ITERM* data = reg->get_iterm(CDB_SGATE_DFF::DATA);
    CDB_SGATE_NODE* driver = nullptr;
    const CDB_SGATE_OTERM* source = rtl_get_iterm_source(data, &driver);
    // The message tells two cases apart: no data input at all, or an input that nothing drives,
    // for which " driver" is appended.
    if (!source) {
        infer_msg_debug("  DOUT dff %s has no d input%s", describe(reg).c_str(), data ? " driver" : "");
        return false;
    }
    if (sutil_is_a_mux(driver)) return is_dout_mux_legal(ram, driver, has_read_enable);
    if (!is_dout_driver_legal(ram, driver)) {
        infer_msg_debug("  DOUT dff's driver is %s NOT MUX or RAM", describe(driver).c_str());
        return false;
    }
    // The register itself is one load. A count of 2 or more means that something else uses the
    // unregistered output, which would no longer be available once the register is inside the
    // block.
    const bool is_shared = has_fanout_more_than_one(source);
    if (is_shared || is_verbose()) {
        infer_msg_debug("  DOUT dff's driver is %s and has fanout %s", describe(driver).c_str(),
                        is_shared ? "more than 1" : "1 or less");
    }
    return !is_shared;
}

// Lists the loads of output 0 and stops at the first null one.
void dump_fanout(const CDB_SGATE_NODE* node) {
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = node->get_oterm(0)->get_fanout(i); ++i) {
        infer_msg_debug("  Driving node %s", describe(load->get_my_node()).c_str());
    }
}

bool is_data_out_dff_legal(CDB_SGATE_NODE* node) {
    // Both answers are worked out before either is tested, so that the message below can report
    // them together.
    const bool exists = does_dff_still_exist(node);
    const bool is_usable = opt_dff_can_be_used_to_infer(node);
    if (exists && is_usable) return true;
    infer_msg_debug("Data out driving node %s; should have been a reg - RAM cannot be inferred",
                    describe(node).c_str());
    infer_msg_debug(" Reason:\tDoes dff exist: %d\tCan be used to infer ram: %d", exists, is_usable);
    if (is_verbose()) dump_fanout(node);
    return false;
}

// A null entry is an output bit without a register to check, and it passes. So does a vector with
// no entries.
bool is_data_output_register_legal(const OPT_RAM_CANDIDATE& ram, const OPT_RAM_CANDIDATE::OTERMS& outputs,
                                   bool has_read_enable) {
    return std::ranges::all_of(outputs, [&](const CDB_SGATE_OTERM* output) {
        if (!output) return true;
        // Evaluated before the register's own test, so that the messages about its driver appear
        // even when that test fails as well.
        const bool is_fed_right = is_fed_by_ram_alone(ram, output->get_my_node(), has_read_enable);
        return is_data_out_dff_legal(output->get_my_node()) && is_fed_right;
    });
}

}  // namespace

// The flag picks the style, and only the registers of that style are looked at. In both, port B
// counts only for a true dual-port RAM.
bool are_all_registers_in_netlist(const OPT_RAM_CANDIDATE& ram) {
    if (ram.m_use_data_out_dffs_as_read_address_dffs) {
        const bool has_read_enable_a = ram.m_read_enable_a_iterm != nullptr;
        const bool has_read_enable_b = ram.m_read_enable_b_iterm != nullptr;
        return is_data_output_register_legal(ram, ram.m_data_out_a_oterm_vec, has_read_enable_a) &&
               (!ram.m_is_true_dual_port ||
                is_data_output_register_legal(ram, ram.m_data_out_b_oterm_vec, has_read_enable_b));
    }
    if (!ram.m_read_address_a_dff_signals.is_clock_connected()) return true;
    if (!is_read_address_register_legal(ram, ram.m_read_address_a_dff_d_iterm_vec)) return false;
    if (ram.m_is_true_dual_port) {
        return !ram.m_read_address_b_dff_signals.is_clock_connected() ||
               is_read_address_register_legal(ram, ram.m_read_address_b_dff_d_iterm_vec);
    }
    // Without a true second port all reads leave through the outputs of A, so a RAM with none of
    // them connected is not worth converting.
    if (opt_is_vec_connected(ram.m_data_out_a_oterm_vec)) return true;
    infer_msg_debug(" RAM: %s has NO outputs", ram.get_hier_name().c_str());
    return false;
}

CDB_SGATE_NODE* get_first_uninitializable_addr_reg(const OPT_RAM_CANDIDATE& ram) {
    // One default serves all address bits of both ports. Port A is searched before B, so a
    // conflict on A is the one returned.
    const char block_power_up = ram.m_family_info->ram_m20k_addr_reg_default_power_up_value();
    for (const auto* inputs :
         {&ram.m_read_address_a_dff_d_iterm_vec, &ram.m_read_address_b_dff_d_iterm_vec}) {
        for (const CDB_SGATE_ITERM* input : *inputs) {
            if (!is_addr_dff_initializable(input->get_my_node(), block_power_up)) return input->get_my_node();
        }
    }
    return nullptr;
}
