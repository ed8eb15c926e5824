/*
 * Translates what is known about a recognised RAM into the parameters of the megafunction instance
 * that replaces it. The entry point at the end picks one of three routes: orvdpram, true dual
 * port, or the rest, which covers ROM, single port and simple dual port. Each route calls small
 * setters in a fixed order; they read the candidate and the family's abilities and write only to
 * the instance. Some setters write a general value first and a more specific one for the same name
 * later, so their order matters. Assertions mark combinations that must have been ruled out before
 * this point.
 */
#include "synth/infer/ram_conversion/opt_ram_parameters.h"

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_megafunction.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram_conversion/opt_ram_candidate.h"

namespace {

// A group counts as registered as soon as it has a clock terminal. Which clock input it uses is
// the caller's choice.
const char* if_registered(const RAM_SECONDARY_SIGNALS& group, const char* clock) {
    return group.clock_iterm ? clock : "UNREGISTERED";
}

// The default suits orvsyncram, which names the clear input or says NONE. The orvdpram setters
// pass ON and OFF instead.
const char* if_cleared(const RAM_SECONDARY_SIGNALS& group, const char* clear, const char* none = "NONE") {
    return group.clear_iterm ? clear : none;
}

// The parameters come in the order in which the user gets to read them.
class PARAMETER_WRITER {
public:
    PARAMETER_WRITER(const OPT_RAM_CANDIDATE& ram, INFER_MEGAFUNCTION& instance)
        : m_ram(ram), m_family_info(ram.m_family_info), m_instance(instance) {}

    void write_non_tdp() {
        // ROM is tested first, so a ROM that is also marked as single port still becomes ROM.
        m_instance.set("OPERATION_MODE", m_ram.m_is_rom           ? "ROM"
                                         : m_ram.m_is_single_port ? "SINGLE_PORT"
                                                                  : "DUAL_PORT");
        set_width_and_depth_parameters();
        // A simple dual port writes through port A and reads through port B. ROM and single port
        // do everything through port A.
        is_simple_dual_port() ? set_read_port_b() : set_only_port();
        m_instance.set("INDATA_ACLR_A", "NONE");
        m_instance.set("WRCONTROL_ACLR_A", "NONE");
        set_ram_block_type_parameter();
        // The wider side decides the layout of the initial contents. Reading 32 bits and writing 8
        // gives 24 and port_b; reading 8 and writing 32 gives -24 and port_a; equal widths give 0
        // and no layout parameter.
        const int wider_by = m_ram.is_mixed_width() ? m_ram.m_read_data_width - m_ram.m_write_data_width : 0;
        set_init_file(wider_by < 0 ? "port_a" : wider_by > 0 ? "port_b" : nullptr);
        // This route has no form for an unregistered read address, so a candidate without that
        // clock must not get here.
        INFER_ASSERT(m_ram.m_read_address_a_dff_signals.clock_iterm != NULL);
        if (should_set_rdw_mode_mixed_ports_to_old())
            m_instance.set("READ_DURING_WRITE_MODE_MIXED_PORTS", "OLD_DATA");
        set_power_up();
        set_force_to_zero();
        if (m_ram.m_read_enable_b_iterm) m_instance.set("RDCONTROL_REG_B", "CLOCK0");
    }

    void write_true_dual_port() {
        m_instance.set("OPERATION_MODE", m_ram.m_is_quad_port ? "QUAD_PORT" : "BIDIR_DUAL_PORT");
        set_width_and_depth_parameters();
        set_tdp_registers();
        set_tdp_same_port_mode(CDB_RAM_PORT_A);
        set_tdp_same_port_mode(CDB_RAM_PORT_B);
        set_ram_block_type_parameter();
        // The layout is named only when port B reads wider words than port A. Equal or narrower
        // words on B leave the parameter out.
        set_init_file(m_ram.m_port_b_read_data_width > m_ram.m_read_data_width ? "port_b" : nullptr);
        check_tdp_read_clocks();
        set_tdp_mixed_port_mode();
        set_power_up();
        set_force_to_zero();
    }

    void write_orvdpram() {
        // An orvdpram has one WIDTH, one WIDTHAD and one NUMWORDS for both sides, so a difference
        // in any of them cannot be expressed.
        if (m_ram.m_read_data_width != m_ram.m_write_data_width ||
            m_ram.m_read_address_width != m_ram.m_write_address_width ||
            m_ram.m_actual_read_depth != m_ram.m_actual_write_depth) {
            INFER_FAIL("orvdpram doesn't support mixed-width RAM");
        }
        m_instance.set("WIDTH", m_ram.m_read_data_width);
        m_instance.set("WIDTHAD", m_ram.m_read_address_width);
        m_instance.set("NUMWORDS", m_ram.m_actual_read_depth);
        set_maximum_depth();
        set_orvdpram_registers();
        // Always written, with UNUSED when there are no initial contents, whereas set_init_file
        // leaves its parameter out in that case.
        m_instance.set("LPM_FILE", m_ram.has_mif() ? m_ram.m_mif_filename : "UNUSED");
        if (m_ram.get_ram_block_type() == CDB_RAM_BLOCK_LUTRAM) m_instance.set("RAM_BLOCK_TYPE", "LUTRAM");
        set_force_to_zero();
    }

private:
    // All kinds

    bool is_simple_dual_port() const {
        // Defined by exclusion: whatever is not single port, ROM or true dual port reads on a port
        // of its own.
        return !m_ram.m_is_single_port && !m_ram.m_is_rom && !m_ram.m_is_true_dual_port;
    }

    const char* get_port_b_clock() const { return m_ram.m_is_dual_clock ? "CLOCK1" : "CLOCK0"; }

    void set_width_and_depth_parameters() {
        const bool is_tdp = m_ram.m_is_true_dual_port;
        const bool b_only_writes = m_ram.m_is_port_b_unconnected;
        // With its outputs unused, port B has no meaningful read width, so its size comes from the
        // write side.
        const int width_b = b_only_writes ? m_ram.m_port_b_write_data_width : m_ram.m_port_b_read_data_width;
        const int address_width_b =
            b_only_writes ? m_ram.m_port_b_write_address_width : m_ram.m_port_b_read_address_width;

        // The gate of a ROM need not have a write side at all.
        m_instance.set("WIDTH_A", m_ram.m_is_rom ? m_ram.m_read_data_width : m_ram.m_write_data_width);
        if (is_tdp) m_instance.set("WIDTH_B", width_b);
        m_instance.set("WIDTHAD_A",
                       m_ram.m_is_rom ? m_ram.m_read_address_width : m_ram.m_write_address_width);
        if (is_tdp) m_instance.set("WIDTHAD_B", address_width_b);
        m_instance.set("NUMWORDS_A", m_ram.m_is_rom ? m_ram.m_actual_read_depth : m_ram.m_actual_write_depth);
        if (is_tdp) {
            // Port B's depth follows from the total number of bits: 1000 words of 9 bits are 9000
            // bits, or 250 words of 36 bits. The product is taken in 64 bits so that a large RAM
            // does not overflow an int.
            const int64_t bits = int64_t{m_ram.m_actual_read_depth} * m_ram.m_read_data_width;
            const int reach = cdb_ram_get_word_count(address_width_b);
            // The division may give more words than port B's address can reach, so the smaller
            // number counts.
            m_instance.set("NUMWORDS_B", std::min(infer_divide_up(bits, width_b), reach));
        }
        if (m_ram.m_is_quad_port) {
            // The second pair of addresses of a quad port gets the same widths as the first.
            m_instance.set("WIDTHAD2_A", m_ram.m_write_address_width);
            m_instance.set("WIDTHAD2_B", address_width_b);
        }
        set_maximum_depth();
        // Port B is the read side here and takes its size from the read fields, not from the local
        // port B values, which serve true dual port. The two cases exclude each other, so WIDTH_B
        // is written once at most.
        if (is_simple_dual_port()) {
            m_instance.set("WIDTH_B", m_ram.m_read_data_width);
            m_instance.set("WIDTHAD_B", m_ram.m_read_address_width);
            m_instance.set("NUMWORDS_B", m_ram.m_actual_read_depth);
        }
        set_byte_enables(width_b);
    }

    void set_maximum_depth() {
        // Zero stands for no limit, and the parameter is then left out.
        if (m_ram.m_maximum_depth != 0) m_instance.set("MAXIMUM_DEPTH", m_ram.m_maximum_depth);
    }

    void set_byte_enables(int width_b) {
        if (!m_ram.has_byte_enable() || !cfg_is_on("kis_infer_mixed_width_and_byte_enabled_rams", true))
            return;
        const int count_a = m_ram.m_byte_enable_a_iterm_vec.size();
        const int count_b = m_ram.m_byte_enable_b_iterm_vec.size();
        // A count is written only for a port that has byte enables, so either parameter may be
        // missing.
        if (count_a > 0) m_instance.set("WIDTH_BYTEENA_A", count_a);
        if (count_b > 0) m_instance.set("WIDTH_BYTEENA_B", count_b);
        if (m_instance.get()->get_component_type() != CDB_SGATE_COMPONENT_ORVSYNCRAM_2) return;
        // The byte size is data width divided by enables: 32 bits with 4 enables give 8, 36 bits
        // give 9. Port B's count is the divisor only if port A has none, so this relies on
        // has_byte_enable meaning that at least one list is filled.
        m_instance.set("BYTE_SIZE", count_a > 0 ? m_ram.m_write_data_width / count_a : width_b / count_b);
    }

    void set_ram_block_type_parameter() {
        int type = m_ram.get_ram_block_type();
        if (type == CDB_RAM_BLOCK_AUTO) return;
        // The comparison depends on the order of the block type constants: one added after M10K is
        // refused until this line is changed.
        if (type == CDB_RAM_BLOCK_LOGIC || type > CDB_RAM_BLOCK_M10K)
            INFER_FAIL("improper orvsyncram ram block type");
        // The order of the operands matters, as the warning function must be called for LUTRAM
        // only. If it returns true, the request is given up and the type is written out as AUTO,
        // unlike the early return above, which writes nothing.
        if (type == CDB_RAM_BLOCK_LUTRAM &&
            warn_lutram_tdp(m_ram.m_is_true_dual_port, m_ram.get_name_node())) {
            type = CDB_RAM_BLOCK_AUTO;
        }
        m_instance.set("RAM_BLOCK_TYPE", infer_get_ram_block_type_name(type));
    }

    void set_init_file(const char* layout) {
        if (!m_ram.has_mif()) return;
        m_instance.set("INIT_FILE", m_ram.m_mif_filename);
        if (layout) m_instance.set("INIT_FILE_LAYOUT", layout);
    }

    void set_power_up() {
        if (m_family_info->ram_powers_up_uninitialized) m_instance.set("power_up_uninitialized", "true");
    }

    void set_force_to_zero() {
        // There may be no RAM gate. The parameter needs the gate, the gate's own setting and a
        // family that supports it.
        const auto* gate = static_cast<const CDB_SGATE_RAM*>(m_ram.get_ram_gate());
        if (!gate || !gate->get_force_to_zero() || !m_family_info->force_to_zero_ok) return;
        m_instance.set("ENABLE_FORCE_TO_ZERO", "TRUE");
    }

    // One read port

    void set_only_port() {
        const char* const MODE = "READ_DURING_WRITE_MODE_PORT_A";
        // A starting value for families that cannot show new data; the old-data branch below may
        // set the same parameter again.
        if (m_ram.m_is_single_port && !m_family_info->ram_can_do_single_port_new_data)
            m_instance.set(MODE, "DONT_CARE");
        m_instance.set("OUTDATA_REG_A", if_registered(m_ram.m_data_out_a_dff_signals, "CLOCK0"));
        m_instance.set("ADDRESS_ACLR_A", if_cleared(m_ram.m_read_address_a_dff_signals, "CLEAR0"));
        m_instance.set("OUTDATA_ACLR_A", if_cleared(m_ram.m_data_out_a_dff_signals, "CLEAR0"));
        // Old data is tested before new data, and if neither applies the mode stays as it is. The
        // assertions demand that the family can do what is about to be requested.
        if (single_port_reads_old_data()) {
            INFER_ASSERT(m_family_info->ram_can_do_single_port_old_data);
            m_instance.set(MODE, "OLD_DATA");
        } else if (single_port_reads_new_bytes()) {
            INFER_ASSERT(m_family_info->ram_can_do_single_port_new_data);
            m_instance.set(MODE, "NEW_DATA_WITH_NBE_READ");
        }
    }

    bool single_port_reads_old_data() const {
        if (m_ram.m_port_a_pass_through) return false;  // the design's own logic showed new data
        if (m_ram.m_read_during_write_behavior == CDB_RAM_READ_OLD_DATA) return true;
        // Delayed new data turns into old data in two cases: the output registers stand in for the
        // address registers and so capture the word before the write shows, or the family has no
        // new-data mode for a single port.
        return m_ram.m_read_during_write_behavior == CDB_RAM_READ_DELAYED_NEW_DATA &&
               m_ram.m_is_single_port &&
               (m_ram.m_use_data_out_dffs_as_read_address_dffs ||
                !m_family_info->ram_can_do_single_port_new_data);
    }

    bool single_port_reads_new_bytes() const {
        // Without byte enables no mode is written for new data; only partly written words make it
        // necessary.
        return m_ram.m_is_single_port && m_ram.has_byte_enable() &&
               shows_new_data(m_ram.m_read_during_write_behavior);
    }

    // After the clock edge, that is: a registered address shows delayed new data then.
    bool shows_new_data(CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior) const {
        // False for old data and for don't care alike, so a caller that wants old data must rule
        // out don't care itself.
        return behavior == CDB_RAM_READ_NEW_DATA ||
               (behavior == CDB_RAM_READ_DELAYED_NEW_DATA && !m_ram.m_use_data_out_dffs_as_read_address_dffs);
    }

    void set_read_port_b() {
        m_instance.set("ADDRESS_ACLR_A", "NONE");
        // The candidate keeps its only read port in the port A fields, but the block reads through
        // port B, hence the crossed names.
        m_instance.set("OUTDATA_REG_B", if_registered(m_ram.m_data_out_a_dff_signals, get_port_b_clock()));
        m_instance.set("ADDRESS_ACLR_B", if_cleared(m_ram.m_read_address_a_dff_signals, "CLEAR0"));
        // The output registers are cleared by CLEAR1 and the address registers by CLEAR0, so the
        // two groups can have different clears. The connections of the instance must follow the
        // same split.
        m_instance.set("OUTDATA_ACLR_B", if_cleared(m_ram.m_data_out_a_dff_signals, "CLEAR1"));
        m_instance.set("ADDRESS_REG_B", get_port_b_clock());
    }

    bool should_set_rdw_mode_mixed_ports_to_old() const {
        // Old data without pass-through logic gives true, and so does new data with byte enables.
        // New data without byte enables gives false.
        const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior = m_ram.m_read_during_write_behavior;
        if (!m_ram.may_keep_mixed_port_old_data() || m_ram.m_is_single_port ||
            behavior == CDB_RAM_READ_DONT_CARE)
            return false;
        // Pass-through logic supplies new data, but not for the bytes that are not written.
        return !shows_new_data(behavior) || m_ram.has_byte_enable();
    }

    // True dual port

    void set_tdp_registers() {
        m_instance.set("OUTDATA_REG_A", if_registered(m_ram.m_data_out_a_dff_signals, "CLOCK0"));
        m_instance.set("OUTDATA_REG_B", if_registered(m_ram.m_data_out_b_dff_signals, get_port_b_clock()));
        for (const char* name : {"ADDRESS_REG_B", "INDATA_REG_B", "WRCONTROL_WRADDRESS_REG_B"}) {
            m_instance.set(name, get_port_b_clock());
        }
        // The register parameters for byte enables and read enable are written only if port B has
        // those inputs.
        if (!m_ram.m_byte_enable_b_iterm_vec.empty()) m_instance.set("BYTEENA_REG_B", get_port_b_clock());
        if (m_ram.m_read_enable_b_iterm) m_instance.set("RDCONTROL_REG_B", get_port_b_clock());

        // The clears below are fixed at NONE, so a candidate with a cleared register would
        // silently lose its clear if it got past these checks.
        INFER_ASSERT(!m_ram.m_read_address_a_dff_signals.clear_iterm &&
                     !m_ram.m_read_address_b_dff_signals.clear_iterm);
        INFER_ASSERT(!m_ram.m_data_out_a_dff_signals.clear_iterm &&
                     !m_ram.m_data_out_b_dff_signals.clear_iterm);
        for (const char* name :
             {"INDATA_ACLR_A", "WRCONTROL_ACLR_A", "ADDRESS_ACLR_A", "ADDRESS_ACLR_B", "OUTDATA_ACLR_B"}) {
            m_instance.set(name, "NONE");
        }
    }

    // The port never reads while it writes. One whose outputs nobody uses does not read at all.
    bool is_exclusive_rdw(CDB_RAM_PORT_ENUM port) const {
        // An unconnected port settles the question at once. Otherwise the enables are compared
        // only if the candidate asks for it.
        if (port == CDB_RAM_PORT_A) {
            return m_ram.m_is_port_a_unconnected ||
                   (m_ram.m_check_exclusive_rdw_a &&
                    infer_check_for_excl_signals(m_ram.m_write_enable_a_iterm, m_ram.m_read_enable_a_iterm));
        }
        return m_ram.m_is_port_b_unconnected ||
               (m_ram.m_check_exclusive_rdw_b &&
                infer_check_for_excl_signals(m_ram.m_write_enable_b_iterm, m_ram.m_read_enable_b_iterm));
    }

    void set_tdp_same_port_mode(CDB_RAM_PORT_ENUM port) {
        const bool is_a = port == CDB_RAM_PORT_A;
        const char* name = is_a ? "READ_DURING_WRITE_MODE_PORT_A" : "READ_DURING_WRITE_MODE_PORT_B";
        const CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior =
            is_a ? m_ram.m_read_during_write_behavior : m_ram.m_tdp_rdw_b;
        const bool has_own_pass_through = is_a ? m_ram.m_port_a_pass_through : m_ram.m_port_b_pass_through;
        const bool has_port_byte_enable =
            !(is_a ? m_ram.m_byte_enable_a_iterm_vec : m_ram.m_byte_enable_b_iterm_vec).empty();

        // The value for a quad port is only a start: the steps below may set the same parameter
        // again for this port.
        if (m_ram.m_is_quad_port) m_instance.set(name, "DONT_CARE");
        if (shows_new_data(behavior) && has_port_byte_enable) m_instance.set(name, "NEW_DATA_WITH_NBE_READ");
        // What follows concerns old data only, and a port with its own pass-through logic needs no
        // such mode from the block.
        if (behavior != CDB_RAM_READ_OLD_DATA || has_own_pass_through) return;

        if (m_family_info->ram_can_do_tdp_same_port_old_data()) {
            m_instance.set(
                name, m_ram.m_use_data_out_dffs_as_read_address_dffs ? "OLD_DATA" : "NEW_DATA_WITH_NBE_READ");
        } else {
            // The family cannot return old data on the same port, which is harmless only if the
            // port never reads while it writes. The mode written next then has no visible effect.
            INFER_ASSERT(is_exclusive_rdw(port));
            m_instance.set(name, "NEW_DATA_NO_NBE_READ");
        }
    }

    void check_tdp_read_clocks() const {
        // A port may lack a read clock only if its outputs are unused while the other port's are
        // used. If both are unconnected, both clocks are required.
        const bool only_b_reads = m_ram.m_is_port_a_unconnected && !m_ram.m_is_port_b_unconnected;
        const bool only_a_reads = m_ram.m_is_port_b_unconnected && !m_ram.m_is_port_a_unconnected;
        INFER_ASSERT(m_ram.m_read_address_a_dff_signals.clock_iterm || only_b_reads);
        INFER_ASSERT(m_ram.m_read_address_b_dff_signals.clock_iterm || only_a_reads);
    }

    void set_tdp_mixed_port_mode() {
        const auto is_old = [this](CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior) {
            // Don't care is excluded explicitly, since shows_new_data is false for it as well.
            return behavior != CDB_RAM_READ_DONT_CARE && !shows_new_data(behavior);
        };
        if (!m_ram.may_keep_mixed_port_old_data()) return;
        // One parameter covers both directions, so it is enough that one of them needs old data:
        // with A to B old and B to A don't care, OLD_DATA is set for both.
        if (!is_old(m_ram.m_tdp_mixed_rdw_b_to_a) && !is_old(m_ram.m_tdp_mixed_rdw_a_to_b)) return;
        INFER_ASSERT(m_family_info->ram_can_do_tdp_mixed_ports_old_data);
        m_instance.set("READ_DURING_WRITE_MODE_MIXED_PORTS", "OLD_DATA");
    }

    // LUTRAM

    void set_orvdpram_registers() {
        // The write side runs on INCLOCK and the read side on OUTCLOCK. Write control is always
        // registered, while addresses and data follow the registers found in the design.
        m_instance.set("WRADDRESS_REG", if_registered(m_ram.m_write_address_a_dff_signals, "INCLOCK"));
        m_instance.set("WRADDRESS_ACLR", "OFF");
        m_instance.set("WRCONTROL_REG", "INCLOCK");
        m_instance.set("WRCONTROL_ACLR", "OFF");
        m_instance.set("RDADDRESS_REG", if_registered(m_ram.m_read_address_a_dff_signals, "OUTCLOCK"));
        // Clears exist on the read side only, for address and output; those of the write side and
        // of the read control are fixed at OFF.
        m_instance.set("RDADDRESS_ACLR", if_cleared(m_ram.m_read_address_a_dff_signals, "ON", "OFF"));
        m_instance.set("RDCONTROL_REG", "UNREGISTERED");
        m_instance.set("RDCONTROL_ACLR", "OFF");
        m_instance.set("INDATA_REG", if_registered(m_ram.m_data_in_a_dff_signals, "INCLOCK"));
        m_instance.set("INDATA_ACLR", "OFF");
        m_instance.set("OUTDATA_REG", if_registered(m_ram.m_data_out_a_dff_signals, "OUTCLOCK"));
        m_instance.set("OUTDATA_ACLR", if_cleared(m_ram.m_data_out_a_dff_signals, "ON", "OFF"));
    }

    // Both the candidate and the instance are held by reference, so a writer must not outlive the
    // call that made it.
    const OPT_RAM_CANDIDATE& m_ram;
    const RTL_FAMILY_INFO* m_family_info;
    INFER_MEGAFUNCTION& m_instance;
};

}  // namespace

// The instance must already hold its component, because the byte enable step asks for the
// component type. The orvdpram flag is tested first and wins over true dual port.
void opt_ram_set_parameters(const OPT_RAM_CANDIDATE& ram, INFER_MEGAFUNCTION& instance) {
    PARAMETER_WRITER writer(ram, instance);
    if (ram.m_is_orvdpram) return writer.write_orvdpram();
    ram.m_is_true_dual_port ? writer.write_true_dual_port() : writer.write_non_tdp();
}
