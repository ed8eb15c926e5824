/*
 * Gives RAM and ROM candidates their default behaviour, and walks whole vectors of candidates.
 * Questions that any candidate may be asked get a plain answer here, while operations meant for
 * shift registers or single-port RAMs end in an internal error unless a derived class overrides
 * them. A decision stored by set_implement_in_block_ram stays in the candidate until
 * opt_convert_candidates acts on it and deletes the object. The figures copied from a block type
 * feed the later utilisation queries.
 */
#include "synth/infer/opt_ram_block_candidate.h"

#include "host/common/cfg.h"
#include "host/gates/cdb_sgate_ram.h"
#include "synth/infer/choice/opt_ram_block_info.h"
#include "synth/infer/infer_grouping.h"
#include "synth/infer/infer_report.h"

namespace {

[[noreturn]] void refuse_breaking() {
    INFER_FAIL("Cannot break ROM or RAM candidates into pieces");
}

// Being noreturn, it lets the packing methods that have a result type end without a return
// statement.
[[noreturn]] void refuse_packing() {
    INFER_FAIL("Only sp rams can be packed");
}

}  // namespace

OPT_RAM_BLOCK_CANDIDATE::OPT_RAM_BLOCK_CANDIDATE(const INFER_CONTEXT& context)
    : m_elab_info(context.elab_info),
      m_facade(context.facade),
      m_netlist(context.netlist),
      m_family_info(context.family_info),
      m_hierarchy(context.hierarchy),
      m_msg_list(context.messages),
      m_use_ram_info(cfg_is_on("opt_resource_aware_use_ram_info", true)) {}

OPT_RAM_BLOCK_CANDIDATE::~OPT_RAM_BLOCK_CANDIDATE() = default;

// Without the null test, a null gate would match every candidate that has no gate of its own,
// since get_ram_gate() is null for those.
bool OPT_RAM_BLOCK_CANDIDATE::has_ram_node(const CDB_SGATE_SYNCHRONOUS_RAM* ram) const {
    return ram && get_ram_gate() == ram;
}

int OPT_RAM_BLOCK_CANDIDATE::get_ram_block_type() const {
    return CDB_RAM_BLOCK_AUTO;
}

void OPT_RAM_BLOCK_CANDIDATE::set_implement_in_block_ram(bool on, const char* reason) {
    m_implement_in_block_ram = on;
    if (reason) m_reason = reason;
}

void OPT_RAM_BLOCK_CANDIDATE::set_ram_block_info(const OPT_RAM_BLOCK_INFO* type) {
    m_ram_block_info = type;
    // Null returns before the figures are touched. uses_ram_info() is false from then on, so the
    // utilisation queries fall back on the last block size and port width.
    if (!type) return;
    m_block_bits = type->get_bits();
    m_block_max_port_width = type->get_max_port_width();
}

double OPT_RAM_BLOCK_CANDIDATE::get_min_memory_utilization(int& n_blocks, int& n_bits) const {
    // ROMs and single-port RAMs take the general calculation even when a block type is set. Before
    // any type has been set, both figures passed are 1.
    if (!uses_ram_info() || is_rom() || is_single_port()) {
        return get_min_memory_utilization(m_block_bits, m_block_max_port_width, n_blocks, n_bits);
    }
    n_blocks = m_ram_block_info->get_number_of_blocks_for_ram(this);
    n_bits = get_n_bits();
    return m_ram_block_info->get_min_memory_utilization(this);
}

double OPT_RAM_BLOCK_CANDIDATE::get_min_memory_utilization() const {
    if (uses_ram_info()) return m_ram_block_info->get_min_memory_utilization(this);
    int n_blocks = 0;
    int n_bits = 0;
    return get_min_memory_utilization(m_block_bits, m_block_max_port_width, n_blocks, n_bits);
}

void OPT_RAM_BLOCK_CANDIDATE::try_min_breaking(int& n_regs, bool& changed) {
    // The smallest break is the whole memory: a candidate of 2048 bits reports 2048 registers, and
    // nothing has changed yet.
    n_regs = get_n_bits();
    changed = false;
}

// The flag is left as it was, so the caller must initialise it.
bool OPT_RAM_BLOCK_CANDIDATE::update_for_critical_components(OPT_CANDIDATES&, int, bool&) {
    return false;
}

int OPT_RAM_BLOCK_CANDIDATE::get_number_of_taps() const {
    INFER_FAIL("Only shift-registers can have taps");
}

void OPT_RAM_BLOCK_CANDIDATE::break_least_util() {
    refuse_breaking();
}

void OPT_RAM_BLOCK_CANDIDATE::break_least_util(int&, int&) {
    refuse_breaking();
}

void OPT_RAM_BLOCK_CANDIDATE::break_for_timing() {
    INFER_FAIL("For timing only shift-regs can be split");
}

bool OPT_RAM_BLOCK_CANDIDATE::try_heuristic_config_and_update_ndffs(int&, bool&, OPT_CANDIDATES&,
                                                                    OPT_RAM_BLOCK_CANDIDATE**, int) {
    // This call is virtual and not noreturn, so the return below is still needed: a class that
    // overrides only break_for_timing() would reach it.
    break_for_timing();
    return false;
}

bool OPT_RAM_BLOCK_CANDIDATE::try_split_hierarchies(OPT_CANDIDATES*, INFER_RESOURCE_COUNT_INFO*) {
    INFER_FAIL("Can only call this for shift registers");
}

void OPT_RAM_BLOCK_CANDIDATE::pack_with_and_make_representative(OPT_RAM_BLOCK_CANDIDATE*) {
    refuse_packing();
}

void OPT_RAM_BLOCK_CANDIDATE::pack_with(OPT_RAM_BLOCK_CANDIDATE*) {
    refuse_packing();
}

void OPT_RAM_BLOCK_CANDIDATE::reset_packing() {
    refuse_packing();
}

INFER_SOURCE_KEY OPT_RAM_BLOCK_CANDIDATE::get_clock_of_block() const {
    refuse_packing();
}

// Even the queries fail instead of answering false, so callers must establish that the candidate
// is a single-port RAM first.
bool OPT_RAM_BLOCK_CANDIDATE::is_packed_with_other_sp() const {
    refuse_packing();
}

bool OPT_RAM_BLOCK_CANDIDATE::is_representative() const {
    refuse_packing();
}

bool OPT_RAM_BLOCK_CANDIDATE::is_represented() const {
    refuse_packing();
}

void opt_mark_all_candidates_for_ram(OPT_CANDIDATES& candidates) {
    // Entries are not tested for null, so this has to run before opt_convert_candidates. The null
    // reason keeps any reason recorded earlier.
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates)
        candidate->set_implement_in_block_ram(true, nullptr);
}

void opt_set_candidates_for_full_design(OPT_CANDIDATES& candidates) {
    for (OPT_RAM_BLOCK_CANDIDATE* candidate : candidates) candidate->set_for_full_design();
}

void opt_convert_candidates(OPT_CANDIDATES& candidates) {
    // The reference lets the loop write null back into the vector, so a second call finds nothing
    // to delete twice. Conversion must not append to this vector, as that could invalidate the
    // iteration.
    for (OPT_RAM_BLOCK_CANDIDATE*& candidate : candidates) {
        if (candidate && candidate->get_implement_in_block_ram()) candidate->convert_to_megafunction();
        delete candidate;
        candidate = nullptr;
    }
}

OPT_CANDIDATE_RAM_GATES opt_get_candidate_ram_gates(const OPT_CANDIDATES* candidates) {
    OPT_CANDIDATE_RAM_GATES gates;
    if (!candidates) return gates;
    for (const OPT_RAM_BLOCK_CANDIDATE* candidate : *candidates) {
        // Candidates made from registers have no gate and add nothing. Entries already converted
        // are null and are skipped.
        if (candidate && candidate->get_ram_gate()) gates.insert(candidate->get_ram_gate());
    }
    return gates;
}

bool opt_ram_node_already_a_candidate(const CDB_SGATE_SYNCHRONOUS_RAM* ram,
                                      const OPT_CANDIDATES* candidates) {
    return candidates && std::ranges::any_of(*candidates, [&](const OPT_RAM_BLOCK_CANDIDATE* candidate) {
               return candidate && candidate->has_ram_node(ram);
           });
}
