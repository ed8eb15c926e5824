/*
 * Lets two single-port RAMs share one block while the rest of the flow handles them as one
 * candidate. Pairing links both objects to each other and marks one as representative. From then
 * on its queries add the partner's bits, registers and name to its own, and its placement
 * decisions are handed on. The partner answers for itself alone, which keeps these calls from
 * going round in circles.
 */
#include "synth/infer/ram_conversion/opt_single_port_ram_candidate.h"

#include "host/common/cfg.h"
#include "host/synth/rtl_family_info.h"
#include "synth/infer/infer_grouping.h"
#include "synth/infer/infer_report.h"

// The configuration is read once for each candidate. Switching it off drops the assertions on
// packing and block counts but leaves the results as they are.
OPT_SINGLE_PORT_RAM_CANDIDATE::OPT_SINGLE_PORT_RAM_CANDIDATE(CDB_SGATE_NODE* ram_node,
                                                             const INFER_CONTEXT& context, OPT_RAM_AI* owner)
    : OPT_RAM_CANDIDATE(ram_node, context, owner),
      m_do_sanity_checks(cfg_is_on("opt_ram_single_port_sanity_checks", true)) {}

// The flag has to be set before the partner is called, because its pack_with() asserts that the
// candidate it receives is already a representative.
void OPT_SINGLE_PORT_RAM_CANDIDATE::pack_with_and_make_representative(OPT_RAM_BLOCK_CANDIDATE* other) {
    INFER_ASSERT(!m_do_sanity_checks || !is_packed_with_other_sp());
    m_packed_with = other;
    m_is_representative = true;
    other->pack_with(this);
}

void OPT_SINGLE_PORT_RAM_CANDIDATE::pack_with(OPT_RAM_BLOCK_CANDIDATE* other_candidate) {
    INFER_ASSERT(!m_do_sanity_checks || !is_packed_with_other_sp());
    INFER_ASSERT(!m_do_sanity_checks || other_candidate->is_representative());
    m_packed_with = other_candidate;
}

// The partner keeps its own pointer to this candidate, so a pair is only dissolved when both sides
// are reset.
void OPT_SINGLE_PORT_RAM_CANDIDATE::reset_packing() {
    m_packed_with = nullptr;
    m_is_representative = false;
}

// In some families the two ports of a block can't have clocks of their own.
INFER_SOURCE_KEY OPT_SINGLE_PORT_RAM_CANDIDATE::get_clock_of_block() const {
    // An empty key says that the clock sets no limit on sharing. It is also the answer when no
    // family information is at hand.
    const bool can_differ = !m_family_info || m_family_info->tdp_dual_clock_ok;
    return can_differ ? INFER_SOURCE_KEY() : INFER_SOURCE_KEY(m_comp_signals0.clock_iterm);
}

int OPT_SINGLE_PORT_RAM_CANDIDATE::get_n_bits() const {
    // The sum is made in 64 bits, as two counts of 2,000,000,000 would overflow an int before they
    // could be saturated.
    const int64_t own = OPT_RAM_CANDIDATE::get_n_bits();
    return infer_saturate(m_is_representative ? own + m_packed_with->get_n_bits() : own);
}

std::vector<CDB_SGATE_NODE*> OPT_SINGLE_PORT_RAM_CANDIDATE::get_bank_registers() const {
    std::vector<CDB_SGATE_NODE*> registers = OPT_RAM_CANDIDATE::get_bank_registers();
    if (m_is_representative)
        std::ranges::copy(m_packed_with->get_bank_registers(), std::back_inserter(registers));
    return registers;
}

std::string OPT_SINGLE_PORT_RAM_CANDIDATE::get_hier_name() const {
    const std::string own = OPT_RAM_CANDIDATE::get_hier_name();
    return m_is_representative ? "( " + own + " , " + m_packed_with->get_hier_name() + " ) " : own;
}

// A representative that is turned away takes its partner along.
bool OPT_SINGLE_PORT_RAM_CANDIDATE::has_to_go_to_block_ram() const {
    return OPT_RAM_CANDIDATE::has_to_go_to_block_ram() ||
           (m_is_representative && m_packed_with->has_to_go_to_block_ram());
}

// Decisions travel one way, from representative to partner. One made on the partner alone doesn't
// reach the representative.
void OPT_SINGLE_PORT_RAM_CANDIDATE::set_implement_in_block_ram(bool on, const char* reason) {
    OPT_RAM_CANDIDATE::set_implement_in_block_ram(on, reason);
    if (m_is_representative) m_packed_with->set_implement_in_block_ram(on, reason);
}

void OPT_SINGLE_PORT_RAM_CANDIDATE::set_assigned_to_large_ram() {
    OPT_RAM_CANDIDATE::set_assigned_to_large_ram();
    if (m_is_representative) m_packed_with->set_assigned_to_large_ram();
}

void OPT_SINGLE_PORT_RAM_CANDIDATE::set_assigned_to_mlab() {
    OPT_RAM_CANDIDATE::set_assigned_to_mlab();
    if (m_is_representative) m_packed_with->set_assigned_to_mlab();
}

// The shared block is charged to the representative, so adding up a pair gives 1 + 0 = 1 and not
// 2. Sharing presumes that the need is a single block, which the assertion checks.
int OPT_SINGLE_PORT_RAM_CANDIDATE::get_n_blocks_used(int block_bits, int max_port_width) const {
    const int unshared = OPT_RAM_CANDIDATE::get_n_blocks_used(block_bits, max_port_width);
    if (!m_packed_with) return unshared;
    INFER_ASSERT(!m_do_sanity_checks || unshared == 1);
    return m_is_representative ? 1 : 0;
}

double OPT_SINGLE_PORT_RAM_CANDIDATE::get_min_memory_utilization(int block_bits, int max_port_width,
                                                                 int& n_blocks, int& n_bits) const {
    const double own =
        OPT_RAM_CANDIDATE::get_min_memory_utilization(block_bits, max_port_width, n_blocks, n_bits);
    if (!m_is_representative) return own;
    INFER_ASSERT(!m_do_sanity_checks || n_blocks == 1);
    // Without the block type's arithmetic, `own` was worked out from the bits of both.
    if (!uses_ram_info()) return own;

    int partner_bits = 0;
    // The partner's share is added because both fill the same block: 0.3 and 0.2 give 0.5. This
    // call overwrites n_blocks, which is asserted to be 1 again, while the partner's bits go to a
    // local so that n_bits keeps the value from the first call.
    const double partner =
        m_packed_with->get_min_memory_utilization(block_bits, max_port_width, n_blocks, partner_bits);
    INFER_ASSERT(!m_do_sanity_checks || n_blocks == 1);
    return own + partner;
}

// Uses the block size and port width stored in the candidate, and drops the two counts.
double OPT_SINGLE_PORT_RAM_CANDIDATE::get_min_memory_utilization() const {
    int n_blocks = 0;
    int n_bits = 0;
    return get_min_memory_utilization(m_block_bits, m_block_max_port_width, n_blocks, n_bits);
}
