/*
 * Turns a recognised RAM into a memory instance in the netlist. run() first adds the logic that
 * the block can't provide, pass-through and clears, then sets the parameters, connects the inputs
 * and finally moves the loads of the old outputs to the instance. The steps share the candidate
 * and change it: emulating a clear removes it from the signals that are connected later. The
 * instance's ports are chosen by kind: LUTRAM, true dual port, or everything else.
 */
#include "synth/infer/ram_conversion/opt_ram_conversion.h"

#include "host/gates/cdb_sgate_netlist.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_fv_report.h"
#include "synth/infer/infer_megafunction.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/ram_conversion/opt_ram_clear_emulation.h"
#include "synth/infer/ram_conversion/opt_ram_contents.h"
#include "synth/infer/ram_conversion/opt_ram_conversion_report.h"
#include "synth/infer/ram_conversion/opt_ram_parameters.h"

namespace {

using enum OPT_RAM_BYPASS;

constexpr CDB_RAM_PORT_ENUM A = CDB_RAM_PORT_A;
constexpr CDB_RAM_PORT_ENUM B = CDB_RAM_PORT_B;

class OPT_RAM_CONVERSION {
public:
    // A register bank has no RAM gate to name the instance after, so the register chosen by
    // recognition does it.
    explicit OPT_RAM_CONVERSION(OPT_RAM_CANDIDATE& ram)
        : m_ram(ram),
          m_contents(ram),
          m_instance(ram.get_context(), ram.is_register_bank() ? ram.m_instance_node : ram.get_name_node(),
                     ram.m_is_orvdpram ? CDB_SGATE_COMPONENT_ORVDPRAM
                                       : infer_get_sync_ram_component_type(ram.m_family_info)),
          m_report(ram, m_instance) {}

    // Logic is added behind the old outputs, so that it is among the loads that the instance takes over.
    // That comes last: it disconnects the gates whose inputs tell what to connect.
    void run() {
        m_report.issue_powerup_warning_orvsyncram(m_contents);
        if (m_ram.is_register_bank() && !m_ram.m_is_orvdpram) complete_register_bank_hint();
        if (infer_formal_verification_is_on()) m_report.issue_formal_verification_warning();
        if (m_ram.m_pass_through_needed) add_pass_through_logic();
        m_report.issue_any_applicable_changed_functionality_warning();
        // This must precede connect_clears, which reads the same clear fields: a clear still there
        // would reach the instance as well as the added logic.
        emulate_clears();
        opt_ram_set_parameters(m_ram, m_instance);
        connect_inputs();
        deal_with_data_out_oterm_vecs();
        m_report.add_to_infer_msg_list();
    }

private:
    void complete_register_bank_hint() const {
        const auto hint =
            SYNTH::SUTIL::MUX2RAM_FV_HINT_MANAGER::get_instance()->get_hint(m_ram.get_name_node(), false);
        // Not every bank has a hint. One that exists becomes valid here, as only now is the name
        // of the instance known.
        if (!hint) return;
        hint->set_ram_name(m_instance.get()->get_instance_name());
        hint->set_valid(true);
    }

    // Added logic

    void add_pass_through_logic() {
        // Pass-through logic that is needed but not allowed is left out, and the user gets a
        // message in its place.
        if (!m_ram.m_pass_through_allowed) return m_report.issue_no_bypass_mux_message();
        if (m_ram.m_is_orvdpram) {
            // A LUTRAM gets a single kind: unregistered for new data, registered for any other
            // behaviour.
            bypass(m_ram.m_read_during_write_behavior == CDB_RAM_READ_NEW_DATA ? UNREGISTERED : REGISTERED, A,
                   A);
        } else if (m_ram.m_is_true_dual_port) {
            create_true_dual_port_bypass_logic();
        } else {
            bypass_pending_write(m_ram.m_read_during_write_behavior, A, A);
            const bool block_shows_new_data =
                m_ram.m_is_single_port && m_ram.m_family_info->ram_can_do_single_port_new_data;
            // The registered kind is left out only when a single-port block shows new data by
            // itself; a RAM with a separate read side gets it in any family.
            if (!block_shows_new_data) bypass(REGISTERED, A, A);
        }
        // The calls to bypass have collected their registers in one vector, so this single warning
        // covers them together.
        m_report.issue_bypass_mux_warning(m_pass_through_logic_dff_vec);
    }

    // Each port of the block shows its own writes by itself, from the clock edge on.
    void create_true_dual_port_bypass_logic() {
        // An enable that is missing or tied to GND never writes, and logic for that port would be
        // wasted.
        const auto writes = [](const CDB_SGATE_ITERM* enable) { return enable && !enable->is_gnd(); };
        const bool a_writes = writes(m_ram.m_write_enable_a_iterm);
        const bool b_writes = writes(m_ram.m_ram_port_b_write_enable_iterm);
        if (a_writes) bypass_pending_write(m_ram.m_read_during_write_behavior, A, A);
        if (b_writes) bypass_pending_write(m_ram.m_tdp_rdw_b, B, B);
        // The two calls above deal with a port that reads its own writes, these two with a port
        // that reads the other's. Each direction has its own behaviour and depends on whether the
        // writing port writes at all.
        if (b_writes) bypass_other_port(m_ram.m_tdp_mixed_rdw_b_to_a, B, A);
        if (a_writes) bypass_other_port(m_ram.m_tdp_mixed_rdw_a_to_b, A, B);
    }

    // A registered address shows any write once it is done; data-out registers only what they were shown.
    void bypass_other_port(CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior, CDB_RAM_PORT_ENUM writer,
                           CDB_RAM_PORT_ENUM reader) {
        bypass_pending_write(behavior, writer, reader);
        // With separate data-out registers, new data gets both kinds and old data the registered
        // one. With registers that serve as address registers, new data gets the registered kind
        // and old data gets none, the case that loses_mixed_port_old_data() tells of.
        if (!m_ram.m_use_data_out_dffs_as_read_address_dffs || behavior == CDB_RAM_READ_NEW_DATA) {
            bypass(REGISTERED, writer, reader);
        }
    }

    // With no register behind the outputs, new data is seen even before the clock edge.
    void bypass_pending_write(CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior, CDB_RAM_PORT_ENUM writer,
                              CDB_RAM_PORT_ENUM reader) {
        // If the data-out registers serve as address registers, or the behaviour is not new data,
        // nothing is added here.
        if (!m_ram.m_use_data_out_dffs_as_read_address_dffs && behavior == CDB_RAM_READ_NEW_DATA) {
            bypass(UNREGISTERED, writer, reader);
        }
    }

    void bypass(OPT_RAM_BYPASS kind, CDB_RAM_PORT_ENUM writer, CDB_RAM_PORT_ENUM reader) {
        create_bypass_logic(m_ram, m_contents, kind, writer, reader, m_pass_through_logic_dff_vec);
    }

    void emulate_clears() {
        if (m_ram.m_is_orvdpram) return;  // has clears of its own
        // The emulation works on the signals and outputs of port A alone, so a true dual port must
        // arrive without either request.
        if (m_ram.m_is_true_dual_port) {
            INFER_ASSERT(!m_ram.m_emulate_read_address_clear);
            INFER_ASSERT(!m_ram.m_emulate_data_out_clear);
        }
        if (m_ram.m_emulate_read_address_clear) emulate_read_address_clear(m_ram, m_contents);
        if (m_ram.m_emulate_data_out_clear) emulate_data_out_clear(m_ram);
    }

    // Ports

    bool has_one_port() const { return m_ram.m_is_single_port || m_ram.m_is_rom; }

    void connect_inputs() {
        // LUTRAM goes first because its instance has other port names than the block RAM, and one
        // shared set of connections would not fit.
        if (m_ram.m_is_orvdpram) return connect_orvdpram();
        if (m_ram.m_read_enable_a_iterm) infer_msg_debug("Read enable connected to port A");
        if (m_ram.m_read_enable_b_iterm) infer_msg_debug("Read enable connected to port B");
        m_ram.m_is_true_dual_port ? connect_true_dual_port() : connect_non_tdp();
    }

    void connect_non_tdp() {
        if (!m_ram.m_is_rom) {
            m_instance.connect("wren_a", m_ram.m_write_enable_a_iterm);
            m_instance.connect_bus("data_a", m_ram.m_comp_data_in_a_iterm_vec);
        }
        m_instance.connect("rden_a", m_ram.m_read_enable_a_iterm);
        m_instance.connect("rden_b", m_ram.m_read_enable_b_iterm);
        m_instance.connect_bus("byteena_a", m_ram.m_byte_enable_a_iterm_vec);
        m_instance.connect_bus("address_a", m_ram.m_comp_address_a_iterm_vec);
        m_instance.connect("clock0", m_ram.m_comp_signals0.clock_iterm);
        // Only a ROM may bring an enable for clock 0. For a RAM that writes, the field must be
        // null by now.
        INFER_ASSERT(m_ram.m_is_rom || m_ram.m_comp_signals0.clock_enable_iterm == NULL);
        m_instance.connect("clocken0", m_ram.m_comp_signals0.clock_enable_iterm);
        // A second address exists only if the RAM reads on a side of its own. Otherwise port B
        // stays unconnected, and so does clock 1, even if two clocks are recorded.
        if (!m_ram.m_comp_address_b_iterm_vec.empty()) {
            m_instance.connect_bus("address_b", m_ram.m_comp_address_b_iterm_vec);
            m_instance.connect_bus("byteena_b", m_ram.m_byte_enable_b_iterm_vec);
            if (m_ram.m_is_dual_clock) connect_clock1();
        }
        connect_clears();
        connect_stall("addressstall_a", m_ram.m_port_a_address_stall_iterm);
        connect_stall("addressstall_b", m_ram.m_port_b_address_stall_iterm);
    }

    void connect_clock1() {
        m_instance.connect("clock1", m_ram.m_comp_signals1.clock_iterm);
        m_instance.connect("clocken1", m_ram.m_comp_signals1.clock_enable_iterm);
    }

    void connect_clears() {
        CDB_SGATE_ITERM* address_clear = m_ram.m_read_address_a_dff_signals.clear_iterm;
        CDB_SGATE_ITERM* output_clear = m_ram.m_data_out_a_dff_signals.clear_iterm;
        // With one port only aclr0 is used. The address clear takes precedence, and the output
        // clear is connected only if there is none. With two sides each clear has an input of its
        // own.
        if (has_one_port())
            return m_instance.connect("aclr0", address_clear ? address_clear : output_clear, IGNORE_GND);
        m_instance.connect("aclr0", address_clear, IGNORE_GND);
        m_instance.connect("aclr1", output_clear, IGNORE_GND);
    }

    void connect_stall(const char* port, CDB_SGATE_ITERM* clock_enable) {
        m_instance.connect(port, clock_enable);
        // The design's signal is high to load, the port's is high to hold. Flipping the instance's
        // own terminal leaves the design's untouched, and an enable that was inverted already
        // comes out plain: !x becomes x.
        if (CDB_SGATE_ITERM* stall = m_instance.get()->get_port_iterm(port, 0))
            stall->set_inverted(!stall->is_inverted());
    }

    void connect_true_dual_port() {
        INFER_ASSERT(m_ram.get_name_node()->get_sgate_type() == CDB_SGATE_SYNCHRONOUS_RAM_ENUM);
        m_instance.connect("rden_a", m_ram.m_read_enable_a_iterm);
        m_instance.connect("rden_b", m_ram.m_read_enable_b_iterm);
        // A ROM has no data or write enables, while its two read ports are connected like those of
        // a RAM.
        if (!m_ram.m_is_rom) {
            m_instance.connect("wren_a", m_ram.m_write_enable_a_iterm);
            m_instance.connect("wren_b", m_ram.m_write_enable_b_iterm);
            m_instance.connect_bus("data_a", m_ram.m_comp_data_in_a_iterm_vec);
            m_instance.connect_bus("data_b", m_ram.m_comp_data_in_b_iterm_vec);
        }
        m_instance.connect_bus("byteena_a", m_ram.m_byte_enable_a_iterm_vec);
        m_instance.connect_bus("byteena_b", m_ram.m_byte_enable_b_iterm_vec);
        // With four ports, reads and writes have separate addresses: writes use address_a and
        // address_b, reads address2_a and address2_b, taken from in front of the address
        // registers. Otherwise each port has one address for both.
        if (m_ram.m_is_quad_port) {
            m_instance.connect_bus("address_a", m_ram.m_write_address_a_dff_d_iterm_vec);
            m_instance.connect_bus("address_b", m_ram.m_write_address_b_dff_d_iterm_vec);
            m_instance.connect_bus("address2_a", m_ram.m_read_address_a_dff_d_iterm_vec);
            m_instance.connect_bus("address2_b", m_ram.m_read_address_b_dff_d_iterm_vec);
        } else {
            m_instance.connect_bus("address_a", m_ram.m_comp_address_a_iterm_vec);
            m_instance.connect_bus("address_b", m_ram.m_comp_address_b_iterm_vec);
        }
        m_instance.connect("clock0", m_ram.m_comp_signals0.clock_iterm);
        // Here the presence of a second clock decides, not m_is_dual_clock as in connect_non_tdp.
        if (m_ram.m_comp_signals1.is_clock_connected()) connect_clock1();
    }

    void connect_orvdpram() {
        // Each vector must have one terminal per bit of its width. Port A holds the write address
        // and port B the read address.
        INFER_ASSERT(std::ssize(m_ram.m_comp_data_in_a_iterm_vec) == m_ram.m_write_data_width);
        INFER_ASSERT(std::ssize(m_ram.m_comp_address_b_iterm_vec) == m_ram.m_read_address_width);
        INFER_ASSERT(std::ssize(m_ram.m_comp_address_a_iterm_vec) == m_ram.m_write_address_width);
        m_instance.connect_bus("data", m_ram.m_comp_data_in_a_iterm_vec);
        m_instance.connect_bus("rdaddress", m_ram.m_comp_address_b_iterm_vec);
        m_instance.connect_bus("wraddress", m_ram.m_comp_address_a_iterm_vec);
        m_instance.connect("wren", m_ram.m_write_enable_a_iterm);
        m_instance.connect("inclock", m_ram.m_comp_signals0.clock_iterm);
        m_instance.connect("inclocken", m_ram.m_comp_signals0.clock_enable_iterm, IGNORE_VCC);
        m_instance.connect("outclock", m_ram.m_comp_signals1.clock_iterm);
        m_instance.connect("outclocken", m_ram.m_comp_signals1.clock_enable_iterm, IGNORE_VCC);
        // The clear comes from the read controls and not from the register groups that
        // connect_clears uses, since emulate_clears leaves a LUTRAM alone.
        m_instance.connect("aclr", m_ram.m_read_control_signals.clear_iterm, IGNORE_GND);
    }

    void deal_with_data_out_oterm_vecs() {
        // The outputs are recorded under port A even when the instance reads at port B, so the
        // port name is worked out here: q_a for one port or a true dual port, q_b for a separate
        // read side.
        const bool reads_at_a = has_one_port() || m_ram.m_is_true_dual_port;
        replace_outputs(m_ram.m_is_orvdpram ? "q" : reads_at_a ? "q_a" : "q_b", m_ram.m_data_out_a_oterm_vec);
        if (m_ram.m_is_true_dual_port) replace_outputs("q_b", m_ram.m_data_out_b_oterm_vec);
        // This follows the replacements because it reports the registers that the instance has
        // replaced.
        opt_update_packed_registers_report(m_instance.get(), m_instance.get_replaced_registers(), "RAM",
                                           m_ram.m_facade);
    }

    void replace_outputs(const char* port, const OPT_RAM_CANDIDATE::OTERMS& outputs) {
        for (size_t bit = 0; bit < outputs.size(); ++bit) {
            // A null entry is skipped but still counts as a position: if entry 3 of 8 is null,
            // entry 4 still goes to bit 4 of the port.
            if (outputs[bit]) m_instance.replace_output(port, bit, outputs[bit]);
        }
    }

    OPT_RAM_CANDIDATE& m_ram;
    // Members are initialised in the order of declaration. The report takes the instance, so it
    // has to stay below it.
    const OPT_RAM_CONTENTS m_contents;
    INFER_MEGAFUNCTION m_instance;
    const OPT_RAM_CONVERSION_REPORT m_report;
    std::vector<OPT_RAM_BYPASS_REGISTER> m_pass_through_logic_dff_vec;
};

}  // namespace

// Call this once per candidate: afterwards the old outputs have lost their loads, and emulated
// clears are gone from its fields.
void opt_ram_build_instance(OPT_RAM_CANDIDATE& ram) {
    OPT_RAM_CONVERSION(ram).run();
}
