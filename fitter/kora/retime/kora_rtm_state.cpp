#include "fitter/kora/retime/kora_rtm_state.h"

#include <algorithm>

#include "fitter/kora/h/kora_verilog.h"
#include "fitter/kora/retime/kora_rtm_rules.h"

namespace {

constexpr unsigned DUMPED_LEVELS = 2;

// The tables that the register's controls may be folded into.
void AddInputTables(const KORA_RTM_FLOP& flop, KORA_RTM_ATOM_SET& atoms) {
    if (!flop.pins().GetSynchControls()) return;
    for (const CDB_ATOM_ITERM* iterm : flop.m_atom->iterms()) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
        if (source && source->get_my_node()->is_lcell_comb() && source->has_fanout_exactly(1))
            atoms.insert(source->get_my_node());
    }
}

void AddInvertibleLoads(const KORA_RTM_CONTEXT& context, const CDB_ATOM_NODE* cell,
                        KORA_RTM_ATOM_SET& atoms) {
    for (const CDB_ATOM_OTERM* oterm : cell->oterms()) {
        if (oterm->is_used_as(DB_COUT) || oterm->is_used_as(DB_SHAREOUT)) continue;
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::LOCAL)) {
            if (CanTakeInversion(context, load)) atoms.insert(load->get_my_node());
        }
    }
}

void AddInvertibleDrivers(const KORA_RTM_CONTEXT& context, const CDB_ATOM_NODE* cell,
                          KORA_RTM_ATOM_SET& atoms) {
    for (const CDB_ATOM_ITERM* input : GetDrivenInputs(cell)) {
        if (!CanInvertDriver(context, input)) continue;
        const CDB_ATOM_OTERM* source = GetItermSource(input);
        atoms.insert(source->get_my_node());
        for (const CDB_ATOM_ITERM* load : source->fanout(CDB_TRAVERSE::FLAT))
            atoms.insert(load->get_my_node());
    }
}

// The registers that share a driver with one of the atoms: a backward move may use them.
void AddRegistersBeside(KORA_RTM_ATOM_SET& atoms) {
    for (const CDB_ATOM_NODE* atom : KORA_RTM_ATOMS(atoms.begin(), atoms.end())) {
        for (const CDB_ATOM_ITERM* input : atom->iterms()) {
            const CDB_ATOM_OTERM* source = GetItermSource(input);
            if (!source || input->is_used_as(DB_CLOCK)) continue;
            for (const CDB_ATOM_ITERM* load : source->fanout(CDB_TRAVERSE::LOCAL)) {
                if (load->get_my_node()->is_ff() && load->is_used_as(DB_DATAIN))
                    atoms.insert(load->get_my_node());
            }
        }
    }
}

void SetPowerUpDontCare(const KORA_RTM_ATOMS& registers, bool value) {
    for (CDB_ATOM_NODE* ff : registers)
        cga_current_interface()->set_bool_data(ff, CGA_FF_POWER_UP_DONT_CARE, value);
}

}  // namespace

bool KORA_RTM_STATE_COST::IsAtLeastAsGoodAs(const KORA_RTM_STATE_COST& other) const {
    if (m_wns_cost != other.m_wns_cost) return m_wns_cost > other.m_wns_cost;
    return m_flop_min_margin >= other.m_flop_min_margin && m_comb_min_margin >= other.m_comb_min_margin;
}

KORA_RTM_STATE::KORA_RTM_STATE(KORA_RTM_CONTEXT& context, KORA_RTM_HISTORY& history, bool forward,
                               CDB_ATOM_OTERM* driver)
    : m_context(context), m_history(history), m_lut(driver->get_my_node()), m_forward(forward) {}

KORA_RTM_STATE::~KORA_RTM_STATE() {
    if (m_trial) m_trial->go_back();
    ++m_context.counters.moves_tried;
    if (m_operation_succeeded) {
        RecordSuccess();
    } else {
        RecordFailure();
    }
}

void KORA_RTM_STATE::RecordSuccess() {
    if (m_all_power_up_dont_care) {
        SetPowerUpDontCare(m_retimed_flops, true);
    } else {
        SetPowerUpDontCare(m_reused_flops, false);
    }
    m_history.SetRetimedLUT(m_lut, m_forward);
    if (m_vl) m_vl->write_verilog("retimed", "rtm", kora_rtm_msg());
    if (m_forward && m_all_power_up_dont_care && m_domain_id != KORA_RTM_FLOP::NO_DOMAIN)
        m_context.design->incr_ccycle_cnt(m_lut, m_domain_id);
    ++m_context.counters.moves_succeeded;
    if (!m_wns_changed) return;
    ++m_context.counters.fmax_improving_moves;
    m_history.NoteGain();
}

void KORA_RTM_STATE::RecordFailure() {
    for (KORA_RTM_FLOP* flop : m_unique_flops) flop->m_is_modified = false;
    if (!m_finalized) m_history.SetFailedMove(m_lut, m_forward);
    if (m_trial && m_context.settings.cost_check) {
        kora_require(
            m_context.tdb_api->compare_wns_map(m_context.tdb_api->get_wns_map(), m_context.wns.map()),
            "WNS Cost Mismatch");
    }
    if (m_vl) m_vl->delete_files();
}

void KORA_RTM_STATE::AddFlop(CDB_ATOM_OTERM* driver, KORA_RTM_FLOP* flop) {
    kora_require(m_saved_costs.empty(), "m_saved_costs.empty()");
    FLOPS& flops = m_rtm_flops[driver];
    const bool is_new = m_unique_flops.insert(flop).second;
    if (is_new || !std::ranges::count(flops, flop)) flops.push_back(flop);
    if (!flop->IsPowerUpDontCare()) m_all_power_up_dont_care = false;
    if (m_domain_id == KORA_RTM_FLOP::NO_DOMAIN && m_context.design->m_ccycle_report)
        m_domain_id = flop->get_domain_id();
}

const KORA_RTM_STATE::FLOPS& KORA_RTM_STATE::rtm_flops(CDB_ATOM_OTERM* driver) const {
    const auto iter = m_rtm_flops.find(driver);
    kora_require(iter != m_rtm_flops.end(), "iter != m_rtm_flops.end()");
    return iter->second;
}

bool KORA_RTM_STATE::CheckPartition() const {
    const auto is_inside = [&](CDB_ATOM_NODE* atom) {
        return m_context.design->get_partition_id(atom) == m_context.design->get_partition_id(m_lut);
    };
    return std::ranges::all_of(m_rtm_flops,
                               [&](auto& entry) { return is_inside(entry.first->get_my_node()); }) &&
           std::ranges::all_of(m_unique_flops, is_inside, &KORA_RTM_FLOP::m_atom);
}

void KORA_RTM_STATE::BeginOperation() {
    kora_require(!m_finalized && m_saved_costs.empty(), "!m_finalized && m_saved_costs.empty()");
    SaveCost();
    if (!m_context.settings.dump_verilog) return;
    m_vl = std::make_unique<KORA_VERILOG>(GetNeighbourhood(), DUMPED_LEVELS, m_context.iteration);
    m_vl->write_verilog("orig", "rtm", kora_rtm_msg());
}

// All that the move may rewrite, but for pins and boundaries, at which a dump ends.
KORA_RTM_ATOMS KORA_RTM_STATE::GetNeighbourhood() const {
    KORA_RTM_ATOM_SET atoms;
    for (const auto& [driver, flops] : m_rtm_flops) {
        atoms.insert(driver->get_my_node());
        for (const KORA_RTM_FLOP* flop : flops) {
            atoms.insert(flop->m_atom);
            AddInputTables(*flop, atoms);
        }
        (m_forward ? AddInvertibleLoads : AddInvertibleDrivers)(m_context, driver->get_my_node(), atoms);
    }
    if (!m_forward) AddRegistersBeside(atoms);
    std::erase_if(atoms,
                  [](const CDB_ATOM_NODE* atom) { return atom->is_io_pad() || cdb_is_hierarchical(atom); });
    return {atoms.begin(), atoms.end()};
}

void KORA_RTM_STATE::AddRetimedFlop(CDB_ATOM_NODE* ff) {
    kora_require(!m_finalized && !m_saved_costs.empty(), "!m_finalized && !m_saved_costs.empty()");
    m_retimed_flops.push_back(ff);
}

KORA_RTM_ATOMS KORA_RTM_STATE::GetRetimedFlops() const {
    KORA_RTM_ATOMS registers = m_retimed_flops;
    std::erase_if(registers, [&](CDB_ATOM_NODE* ff) { return m_context.amu->is_deleted_node(ff); });
    return registers;
}

KORA_RTM_STATE_COST KORA_RTM_STATE::MeasureCost() const {
    KORA_RTM_STATE_COST cost{m_context.tdb_api->get_wns_cost(m_context.tdb_api->get_wns_map()), INT_MAX,
                             INT_MAX};
    if (m_saved_costs.empty()) {
        for (const KORA_RTM_FLOP* flop : m_unique_flops)
            cost.m_flop_min_margin = std::min(cost.m_flop_min_margin, flop->margin());
    }
    for (CDB_ATOM_NODE* ff : GetRetimedFlops())
        cost.m_flop_min_margin = std::min(cost.m_flop_min_margin, m_context.GetMargin(ff));
    for (const auto& [driver, flops] : m_rtm_flops)
        cost.m_comb_min_margin = std::min(cost.m_comb_min_margin, m_context.GetMargin(driver));
    return cost;
}

bool KORA_RTM_STATE::SaveCost() {
    kora_require(!m_finalized, "!m_finalized");
    const KORA_RTM_STATE_COST cost = MeasureCost();
    if (!m_saved_costs.empty()) {
        const bool is_kept = cost.IsAtLeastAsGoodAs(m_saved_costs.back());
        const bool is_changed = cost.m_wns_cost != m_saved_costs.front().m_wns_cost;
        if (is_kept || m_saved_costs.size() == 1) m_wns_changed = is_changed;
        if (!is_kept) return false;
    }
    m_saved_costs.push_back(cost);
    auto next_trial = std::make_unique<KORA_TRIAL>();
    if (m_trial) m_trial->keep();
    m_trial = std::move(next_trial);
    return true;
}

bool KORA_RTM_STATE::IsCostImproved() const {
    kora_require(!m_saved_costs.empty(), "!m_saved_costs.empty()");
    return MeasureCost().IsAtLeastAsGoodAs(m_saved_costs.back());
}

int KORA_RTM_STATE::InitialFlopMinMargin() const {
    kora_require(!m_saved_costs.empty(), "!m_saved_costs.empty()");
    return m_saved_costs.front().m_flop_min_margin;
}

bool KORA_RTM_STATE::Finalize() {
    kora_require(!m_finalized, "!m_finalized");
    m_finalized = true;
    m_operation_succeeded = m_saved_costs.size() > 1;
    if (!m_operation_succeeded) return false;
    const bool was_critical = m_wns_changed || m_saved_costs.front().m_comb_min_margin == 0;
    unsigned& in_a_row = m_context.counters.non_crit_accepts;
    in_a_row = was_critical ? 0 : in_a_row + 1;
    return true;
}
