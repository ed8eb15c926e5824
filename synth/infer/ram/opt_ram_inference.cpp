// The walk over the netlist, and the making of candidates.

#include "synth/infer/ram/opt_ram_inference.h"

#include <memory>
#include <utility>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/gen.h"
#include "host/gates/basex_elaborate_info.h"
#include "host/gates/cdb_sgate_netlist.h"
#include "host/synth/rdb_report.h"
#include "synth/infer/infer_glitches.h"
#include "synth/infer/infer_msgs.h"
#include "synth/infer/infer_report.h"
#include "synth/infer/infer_utility.h"
#include "synth/infer/ram/opt_ram_potential_candidate.h"
#include "synth/infer/ram_conversion/opt_single_port_ram_candidate.h"

OPT_RAM_AI* infer_create_ram_inferencer() {
    return new OPT_RAM_INFERENCE;
}

void opt_report_uninferred_rams(std::list<MSG_POST*>& messages) {
    // Without this, a run with nothing to report would still post a summary with a count of zero.
    if (messages.empty()) return;
    MSG_POST* summary = MSG_INFER::I::UNINFERRED_RAM_SUMMARY(messages.size());
    for (const MSG_POST* message : messages) summary->add_sub_message(message);
    infer_post(summary);
}

OPT_RAM_INFERENCE::OPT_RAM_INFERENCE() : m_verbose(cfg_is_on("opt_ram_verbose", false)) {}

OPT_RAM_INFERENCE::~OPT_RAM_INFERENCE() {
    delete_uninferred_ram_messages();
}

void OPT_RAM_INFERENCE::delete_uninferred_ram_messages() {
    for (MSG_POST* message : m_uninferred_ram_msg_list) delete message;
    // The pointers are dangling after the loop. Clearing the list keeps the next run, or the
    // destructor, from deleting them again.
    m_uninferred_ram_msg_list.clear();
}

// Prepares the inferencer for a new run and reads m_context, so infer_ram_blocks must store the
// context first.
void OPT_RAM_INFERENCE::init_ram_inference() {
    delete_uninferred_ram_messages();
    if (m_verbose) SUTIL_STATS::report_on_netlist(m_context.netlist, -1, "BEFORE_INFER_RAM", false);
    // These tables are keyed by raw pointers into the netlist, and an address could be reused by
    // another object in a later run. m_group_of_mux also points at elements of m_mux_groups, so
    // the two have to be emptied together.
    m_visited_muxes.clear();
    m_mux_groups.clear();
    m_group_of_mux.clear();
    m_feeds_a_gate_twice.clear();
    infer_find_async_drivers(m_context.netlist);

    const std::vector<BASEX_EXPORT_ASSIGNMENT>* assignments = m_context.elab_info->export_assignment();
    // Having no assignments ends the method, so any setup that must always happen belongs above
    // this line.
    if (!assignments) return;
    for (const BASEX_EXPORT_ASSIGNMENT& assignment : *assignments) {
        // If a target is assigned more than once, the last value wins.
        if (assignment.option == ACF_RAMSTYLE) m_single_hier_ramstyles[assignment.target] = assignment.value;
    }
}

// Visits each node of the netlist once, trying wide muxes as the outputs of register banks and
// synchronous RAM gates as memories. With mux_only set, gates are neither optimised beforehand nor
// examined.
void OPT_RAM_INFERENCE::infer_ram_blocks(BASEX_ELABORATE_INFO* elab_info, CDB_SGATE_NETLIST* netlist,
                                         CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                         RTL_FAMILY_INFO* family_info, std::list<MSG_POST*>* messages,
                                         bool mux_only) {
    static bool is_first_call = true;
    // The exchange returns the old value and clears the flag in one step. As the flag is static,
    // the tag is set once per process, whichever inferencer runs first.
    if (std::exchange(is_first_call, false)) tag_it(TAG_RAMS);
    m_context = {elab_info, netlist, facade, hierarchy, family_info, messages};
    init_ram_inference();
    if (!mux_only) opt_pre_optimize_ram_nodes(netlist, facade->get_family());

    const bool takes_banks = !cfg_is_on("opt_dont_infer_from_muxes", false);
    // Gates that already have a candidate from an earlier call must not get a second one. The set
    // is built once, before the walk, so each lookup is cheap; candidates added during the walk
    // are not in it. Without a vector it is empty.
    const OPT_CANDIDATE_RAM_GATES taken = opt_get_candidate_ram_gates(m_block_ram_candidates);
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        CDB_SGATE_OPERATOR* mux = takes_banks ? infer_as_wide_mux(node) : nullptr;
        // A mux that drives nothing has no outputs for a memory to replace. The same holds for the
        // gates below.
        if (mux && mux->has_fanout()) try_to_infer_from_mux(mux);
        CDB_SGATE_SYNCHRONOUS_RAM* gate = mux_only ? nullptr : infer_as_sync_ram(node);
        if (gate && gate->has_fanout() && !gate->is_left_as_logic() && !taken.contains(gate))
            try_to_infer_from_sgate_ram(gate);
    }
    // With a vector, the host still has to choose among the candidates and can fetch the messages
    // through get_uninferred_ram_msg_list(). Without one, conversion is already done and the
    // messages are posted here.
    if (!m_block_ram_candidates) opt_report_uninferred_rams(m_uninferred_ram_msg_list);
}

// Candidates

static void fill_in_kind(OPT_RAM_CANDIDATE& to, const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    to.m_instance_node = ram.m_first_ram_bit_dff;
    // A candidate found in a register bank has no gate, so its initialisation file and maximum
    // depth keep their defaults.
    if (ram.m_gate) {
        to.m_mif_filename = ram.m_gate->get_mif_filename();
        to.m_maximum_depth = ram.m_gate->get_maximum_depth();
    }
    to.m_is_single_port = ram.m_is_single_port;
    to.m_is_true_dual_port = ram.m_is_true_dual_port;
    to.m_is_quad_port = ram.m_is_quad_port;
    to.m_is_rom = ram.m_is_rom;
    to.m_is_dual_clock = ram.m_is_dual_clock;
    to.m_may_map_to_mram = ram.m_power_up_differs;
    to.m_changed_functionality = ram.m_changed_functionality;
    to.m_pass_through_needed = ram.m_pass_through_needed;
    to.m_pass_through_allowed = ram.m_options.pass_through_logic;
    to.m_use_data_out_dffs_as_read_address_dffs = ram.m_use_data_out_dffs_as_read_address_dffs;
    to.m_emulate_read_address_clear = ram.m_emulate_read_address_clear;
    to.m_emulate_data_out_clear = ram.m_emulate_data_out_clear;
}

// Copies the first read port and the first write port. This runs for every kind of candidate, ROMs
// and single-port RAMs included.
static void fill_in_port_a(OPT_RAM_CANDIDATE& to, const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    const RAM_READ_PORT& read = ram.m_read[PORT_A];
    to.m_read_data_width = read.geometry.data_width;
    to.m_read_address_width = read.geometry.address_width;
    to.m_actual_read_depth = ram.get_actual_depth(read.geometry);
    // Uses the actual depth stored on the line above, so the two must stay in this order. The
    // write side follows the same pattern.
    to.m_ram_read_depth = cdb_ram_round_up(to.m_actual_read_depth);
    to.m_read_address_a_dff_signals = read.address.dff_signals;
    to.m_read_address_a_dff_d_iterm_vec = read.address.dff_d_iterm_vec;
    to.m_read_control_signals = ram.m_comp_read_signals_a;
    to.m_data_out_a_dff_signals = read.data_out_dff_signals;
    to.m_data_out_a_oterm_vec = read.get_outermost();
    to.m_port_a_pass_through = read.user_bypass;
    to.m_read_during_write_behavior = ram.get_read_during_write_behavior();

    const RAM_WRITE_PORT& write = ram.m_write[PORT_A];
    to.m_write_data_width = write.geometry.data_width;
    to.m_write_address_width = write.geometry.address_width;
    to.m_actual_write_depth = ram.get_actual_depth(write.geometry);
    to.m_ram_write_depth = cdb_ram_round_up(to.m_actual_write_depth);
    to.m_write_address_a_dff_signals = write.address.dff_signals;
    to.m_write_address_a_dff_d_iterm_vec = write.address.dff_d_iterm_vec;
    to.m_write_enable_dff_signals = write.we_signals;
    to.m_write_enable_a_iterm = write.we_iterm;
    to.m_data_in_a_dff_signals = write.data_in.dff_signals;
    to.m_comp_data_in_a_iterm_vec = write.data_in.dff_d_iterm_vec;
    // An unconnected write port leaves the byte enables as the candidate's constructor set them.
    if (!write.is_unconnected()) to.m_byte_enable_a_iterm_vec = write.byte_enable.dff_d_iterm_vec;
}

// Called for true dual-port candidates only; in all others these fields keep their initial values.
static void fill_in_port_b(OPT_RAM_CANDIDATE& to, const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    const RAM_READ_PORT& read = ram.m_read[PORT_B];
    to.m_port_b_read_data_width = read.geometry.data_width;
    to.m_port_b_read_address_width = read.geometry.address_width;
    to.m_read_address_b_dff_signals = read.address.dff_signals;
    to.m_read_address_b_dff_d_iterm_vec = read.address.dff_d_iterm_vec;
    to.m_data_out_b_dff_signals = read.data_out_dff_signals;
    to.m_data_out_b_oterm_vec = read.get_outermost();
    to.m_port_b_pass_through = read.user_bypass;

    const RAM_WRITE_PORT& write = ram.m_write[PORT_B];
    to.m_port_b_write_data_width = write.geometry.data_width;
    to.m_port_b_write_address_width = write.geometry.address_width;
    to.m_write_address_b_dff_signals = write.address.dff_signals;
    to.m_write_address_b_dff_d_iterm_vec = write.address.dff_d_iterm_vec;
    // Both fields hold the same connection, so a change to one must be made to the other.
    to.m_write_enable_b_iterm = to.m_ram_port_b_write_enable_iterm = write.we_iterm;
    to.m_comp_data_in_b_iterm_vec = write.data_in.dff_d_iterm_vec;
    if (!write.is_unconnected()) to.m_byte_enable_b_iterm_vec = write.byte_enable.dff_d_iterm_vec;

    // The first index is the port named after "to" and the second the port named before it: b_to_a
    // is read from [PORT_A][PORT_B]. Port A's own behaviour was already set by fill_in_port_a.
    to.m_tdp_rdw_b = ram.m_rdw[PORT_B][PORT_B];
    to.m_tdp_mixed_rdw_b_to_a = ram.m_rdw[PORT_A][PORT_B];
    to.m_tdp_mixed_rdw_a_to_b = ram.m_rdw[PORT_B][PORT_A];
    // Port A's flags are set here and not in fill_in_port_a, so that only true dual-port
    // candidates receive them.
    to.m_is_port_a_unconnected = ram.m_read[PORT_A].is_unconnected;
    to.m_is_port_b_unconnected = read.is_unconnected;
    to.m_check_exclusive_rdw_a = ram.m_read[PORT_A].exclusive_rw;
    to.m_check_exclusive_rdw_b = read.exclusive_rw;
}

static void fill_in_connections(OPT_RAM_CANDIDATE& to, const OPT_RAM_POTENTIAL_CANDIDATE& ram) {
    // Binds references to the two sides without copying them. Unlike fill_in_port_b, this also
    // fills the second side for candidates that are not true dual-port.
    const auto& [a, b] = ram.m_comp;
    to.m_write_control_signals = a.signals;
    to.m_write_control_signals_b = b.signals;
    to.m_comp_signals0 = a.clock_signals;
    to.m_comp_signals1 = b.clock_signals;
    to.m_comp_address_a_iterm_vec = a.address;
    to.m_comp_address_b_iterm_vec = b.address;
    to.m_read_enable_a_iterm = a.rden;
    to.m_read_enable_b_iterm = b.rden;
    to.m_port_a_address_stall_iterm = a.addressstall;
    to.m_port_b_address_stall_iterm = b.addressstall;
}

// Turns an examined memory into a candidate, then either converts it at once or hands it to the
// host's vector. On the first path the choice of blocks never sees it, and the unique_ptr destroys
// it on return.
void OPT_RAM_INFERENCE::create_ram_candidate(RAM& ram, bool is_orvdpram) {
    const bool create_true_dual_port_candidate = ram.m_is_true_dual_port;
    INFER_ASSERT(!is_orvdpram || !create_true_dual_port_candidate);
    // Single-port RAMs need their own class because only that one supports packing two into a
    // block. Both branches end up as a pointer to the common base.
    std::unique_ptr<OPT_RAM_CANDIDATE> candidate =
        ram.m_is_single_port
            ? std::make_unique<OPT_SINGLE_PORT_RAM_CANDIDATE>(ram.get_ram_node(), m_context, this)
            : std::make_unique<OPT_RAM_CANDIDATE>(ram.get_ram_node(), m_context, this);
    candidate->m_is_single_hier_mode = m_is_single_hier_mode;
    candidate->m_is_orvdpram = is_orvdpram;
    // All the fields must be filled before the end of the method, where conversion may follow
    // immediately.
    fill_in_kind(*candidate, ram);
    fill_in_port_a(*candidate, ram);
    if (create_true_dual_port_candidate) fill_in_port_b(*candidate, ram);
    fill_in_connections(*candidate, ram);

    // For an MLAB there is nothing left to choose.
    if (!m_block_ram_candidates || is_orvdpram) return candidate->convert_to_megafunction();
    // Ownership passes to the raw pointer in the vector, and opt_convert_candidates later deletes
    // the object.
    m_block_ram_candidates->push_back(candidate.release());
}
