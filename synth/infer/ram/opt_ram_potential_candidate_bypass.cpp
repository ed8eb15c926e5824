// Pass-through logic that the user wrote: multiplexers between a read port and its registers, which take the
// write data while the port writes.

#include <algorithm>

#include "host/common/cfg.h"
#include "host/common/khd.h"
#include "host/synth/infer_driver.h"
#include "synth/infer/infer_bypass_mux.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"
#include "synth/infer/ram/ram_registers.h"

// we = enable AND x, written as a multiplexer; if (enable) q <= x ? data : ram.
static bool find_and_gate_pattern_bypass_logic(const INFER_BYPASS_MUX& bypass_mux,
                                               const INFER_BYPASS_MUX& we_mux) {
    CDB_SGATE_NODE* dff = nullptr;
    // The multiplexer behind the enable gives we = enable ? x : 0, and the bypass multiplexer is
    // selected by x alone. That is enough because the register only loads while enable is high,
    // and then we equals x. The order matters: the search for the register fills in dff before its
    // enable is compared.
    return bypass_mux.is_good_for_bypass() && we_mux.is_good_for_bypass() && we_mux.m_data0_iterm->is_gnd() &&
           rtl_iterms_have_same_source(bypass_mux.m_select_iterm, we_mux.m_data1_iterm) &&
           bypass_mux.find_bp_direct_connection_to_node(dff, infer_is_a_dff) &&
           rtl_iterms_have_same_source(sutil_get_dff_enable(dff), we_mux.m_select_iterm);
}

// The multiplexer is `select ? expected_data1 : out_dff`. The first one gives the select.
static bool check_mux_in_3_mux_pattern_bypass_logic(const INFER_BYPASS_MUX& mux,
                                                    CDB_SGATE_ITERM* expected_data1, CDB_SGATE_NODE* out_dff,
                                                    CDB_SGATE_ITERM*& select) {
    CDB_SGATE_NODE* held = nullptr;
    if (!mux.is_good_for_bypass() || !rtl_iterms_have_same_source(mux.m_data1_iterm, expected_data1))
        return false;
    // Finding some register on data 0 is not enough. It must be the output register itself, or the
    // multiplexer would not hold its value.
    if (!mux.find_data_driver(0, held, infer_is_a_dff) || held != out_dff) return false;
    // A select that is already set is kept, so that later multiplexers, and other bits checked
    // with the same variable, must agree with the first.
    if (!select) select = mux.m_select_iterm;
    return rtl_iterms_have_same_source(mux.m_select_iterm, select);
}

// q <= we ? (select ? data : q) : (select ? ram : q). Answers the outer multiplexer, or null.
static CDB_SGATE_NODE* find_3_mux_pattern_bypass_logic(CDB_SGATE_ITERM* ram_out, CDB_SGATE_ITERM* we,
                                                       CDB_SGATE_ITERM* data_in, CDB_SGATE_ITERM*& select) {
    // Starts at the multiplexer that the RAM output feeds and goes forward to the outer one, then
    // back through its data 1 to the one that takes the write data. With select = 1, q gets data
    // when we = 1 and ram when we = 0; with select = 0 it keeps its value either way, so select
    // acts as a clock enable.
    const INFER_BYPASS_MUX reading(ram_out->get_my_node());
    CDB_SGATE_NODE *outer_node = nullptr, *writing = nullptr, *dff = nullptr;
    if (!reading.find_bp_direct_connection_to_node(outer_node, nullptr)) return nullptr;
    const INFER_BYPASS_MUX outer(outer_node);
    const bool is_found =
        outer.is_good_for_bypass() && outer.find_bp_direct_connection_to_node(dff, infer_is_a_dff) &&
        outer.find_data_driver(1, writing, nullptr) &&
        rtl_iterms_have_same_source(we, outer.m_select_iterm) &&
        check_mux_in_3_mux_pattern_bypass_logic(INFER_BYPASS_MUX(writing), data_in, dff, select) &&
        check_mux_in_3_mux_pattern_bypass_logic(reading, ram_out, dff, select);
    return is_found ? outer_node : nullptr;
}

// Follows one bit of read data through pass-through logic to its register, or answers null. It
// tries a single multiplexer steered by the write enable first, then the form with three
// multiplexers, whose select it shares with the caller through the reference.
CDB_SGATE_OTERM* OPT_RAM_POTENTIAL_CANDIDATE::find_output_register_on_bypass_mux(CDB_SGATE_ITERM* ram_out,
                                                                                 PORT port, unsigned bit,
                                                                                 CDB_SGATE_ITERM*& select) {
    const RAM_WRITE_PORT& write = m_write[port];
    const RAM_ITERMS& data = write.data_in.dff_d_iterm_vec;
    // The bit number indexes the write data too, so both widths must agree: with 16 outputs and 8
    // data bits, bit 12 would have no partner. Write data without registers has an empty vector
    // here and is turned down as well.
    if (write.is_unconnected() || data.size() != m_read[port].ram_data_out_oterm_vec.size()) return nullptr;

    const INFER_BYPASS_MUX bypass(ram_out->get_my_node());
    CDB_SGATE_NODE* we_driver = infer_get_driver(write.we_iterm);
    CDB_SGATE_NODE* last_mux = nullptr;
    if (rtl_iterms_have_same_source(bypass.m_select_iterm, write.we_iterm) ||
        (!write.we_iterm->is_inverted() &&
         find_and_gate_pattern_bypass_logic(bypass, INFER_BYPASS_MUX(we_driver)))) {
        // The RAM must be on data 0 and the matching write data on data 1, so that an active write
        // enable picks the new data.
        const bool passes_data =
            bypass.m_data0_iterm == ram_out && rtl_iterms_have_same_source(bypass.m_data1_iterm, data[bit]);
        // Bits of this kind can't stand beside those that hold their value through multiplexers.
        if (passes_data && !select) last_mux = bypass.m_mux_node;
    } else if (sutil_is_a_dff(we_driver) && (select || !m_read[port].is_data_out_registered())) {
        // This form is only tried when an earlier bit has given a select or the port has no
        // data-out registers yet, which keeps it apart from bits of the plain form.
        last_mux = find_3_mux_pattern_bypass_logic(ram_out, write.we_iterm, data[bit], select);
    }
    return last_mux ? find_output_register(last_mux->get_oterm(0), m_read[port].data_out_dff_signals)
                    : nullptr;
}

static bool always_pulls_in_bypass() {
    // Worked out once, on the first call, and kept from then on. With infer_always_pull_in_bypass
    // off the answer is false whatever the rest says.
    static const bool answer = (cfg_is_on("sgn_use_new_elaborator", false) || sutil_in_hybrid_flow() ||
                                !KHD_ROOT::get()->refuses_bypass()) &&
                               cfg_is_on("infer_always_pull_in_bypass", true);
    return answer;
}

// The port reads with its write clock at its write address, so that a block's "new data" does the same.
bool OPT_RAM_POTENTIAL_CANDIDATE::can_bypass_muxes_be_used(PORT port) const {
    const RAM_READ_PORT& read = m_read[port];
    const RAM_WRITE_PORT& write = m_write[port];
    const RAM_SECONDARY_SIGNALS& signals = read.data_out_dff_signals;
    // A port that isn't read has no output registers to compare, but it still has to pass the
    // address check at the end.
    if (!read.is_unconnected) {
        if (!rtl_iterms_have_same_source(signals.clock_iterm, write.we_signals.clock_iterm)) return false;
        if (signals.clock_enable_iterm && !m_is_true_dual_port) return false;
    }
    // The multiplexers also pass bytes that are not written; a block can't.
    if (read.user_bypass && write.has_byte_enable()) return false;
    // Old data and "don't care" go on without further conditions; new data and delayed new data
    // need always_pulls_in_bypass().
    const BEHAVIOR behavior = m_rdw[port][port];
    if (behavior != CDB_RAM_READ_OLD_DATA && behavior != CDB_RAM_READ_DONT_CARE && !always_pulls_in_bypass())
        return false;
    // Compares the read address before any register with the D inputs of the write address
    // registers. A read address that is registered already leaves iterm_vec empty and is refused.
    return !read.address.iterm_vec.empty() &&
           rtl_iterm_vectors_have_same_source(read.address.iterm_vec, write.address.dff_d_iterm_vec);
}

// Without any user bypass there is nothing to check and the answer is true. Otherwise a true dual
// port may have the logic on one port only, but then the other must not care what it reads during
// its own write.
bool OPT_RAM_POTENTIAL_CANDIDATE::is_user_bypass_logic_valid() const {
    if (!has_user_bypass()) return true;
    for (PORT port : get_ports()) {
        if (m_read[port].user_bypass) continue;
        const bool is_indifferent = m_gate->get_no_rw_check() || m_rdw[port][port] == CDB_RAM_READ_DONT_CARE;
        if (KHD_ROOT::get()->refuses_bypass() || !is_indifferent) return false;
    }
    // Asks this of each port in use, including one without multiplexers of its own, so a single
    // unsuitable port rules out the bypass for the whole RAM.
    const bool is_valid =
        std::ranges::all_of(get_ports(), [this](PORT port) { return can_bypass_muxes_be_used(port); });
    trace(is_valid ? "User bypass logic CAN be used" : "User bypass logic CAN NOT be used");
    return is_valid;
}
