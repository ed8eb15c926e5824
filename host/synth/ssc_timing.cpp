#include "host/synth/ssc_timing.h"

#include <algorithm>
#include <climits>
#include <unordered_map>

#include "host/common/cmp.h"
#include "host/gates/cdb_sgate_hierarchy.h"
#include "host/gates/cdb_sgate_ram.h"
#include "host/gates/gate_functions.h"

namespace {

// Delays in ps.
constexpr int CLOCK_TO_OUTPUT = 100;
constexpr int GATE = 200;
constexpr int OPERATOR = 400;
constexpr int CONNECTION = 100;
constexpr int SETUP = 50;

using SLACKS = std::map<CDB_SGATE_ITERM*, SSC_ITERM_TIMING_INFO>;
using REQUIREMENTS = std::map<CDB_SGATE_ITERM*, SSC_ITERM_REQUIREMENT_INFO>;

struct PERIOD {
    unsigned node_id;  // an output of another netlist may have had the same address
    int ps;
};

std::unordered_map<const CDB_SGATE_OTERM*, PERIOD>& get_periods() {
    static std::unordered_map<const CDB_SGATE_OTERM*, PERIOD> periods;
    return periods;
}

// Period of the clock at a clock input; 0 without one.
int get_period(const CDB_SGATE_ITERM* clock) {
    if (!clock || !clock->get_source()) return 0;
    const auto found = get_periods().find(clock->get_source());
    if (found == get_periods().end()) return 0;
    return found->second.node_id == clock->get_source()->get_my_node()->get_id() ? found->second.ps : 0;
}

// Period of the clock that stores what arrives at an input of a RAM gate; 0 for clocks and clears.
int get_ram_capture_period(const CDB_SGATE_RAM* ram, const CDB_SGATE_ITERM* iterm) {
    const DB_INPUT_PORT_TYPE type = iterm->get_port_type();
    for (const CDB_SGATE_RAM_PORTS& port : SGATE_RAM_PORTS) {
        if (type == port.write_data || type == port.byte_enable || type == port.write_address ||
            type == port.write_enable) {
            return get_period(ram->get_iterm_by_type(port.write_clock, 0));
        }
        if (type == port.read_address || type == port.read_clock_enable) {
            return get_period(ram->get_iterm_by_type(port.read_clock, 0));
        }
    }
    return 0;
}

// Paths begin at the outputs of this gate.
bool is_start(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_DFF_ENUM:
            return get_period(node->get_iterm(CDB_SGATE_DFF::CLOCK)) > 0;
        case CDB_SGATE_SYNCHRONOUS_RAM_ENUM: {
            const auto* ram = static_cast<const CDB_SGATE_RAM*>(node);
            return std::any_of(std::begin(SGATE_RAM_PORTS), std::end(SGATE_RAM_PORTS), [&](const auto& port) {
                return get_period(ram->get_iterm_by_type(port.write_clock, 0)) > 0 ||
                       get_period(ram->get_iterm_by_type(port.read_clock, 0)) > 0;
            });
        }
        case CDB_SGATE_COMPONENT_ENUM:
            for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
                const CDB_SGATE_ITERM* iterm = node->get_iterm(i);
                if (iterm && iterm->get_port_type() == DB_CLOCK && get_period(iterm) > 0) return true;
            }
            return false;
        default:
            return false;
    }
}

// Delay from any input to any output; 0 for gates that paths don't pass.
int get_delay(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_BUFFER_ENUM:
        case CDB_SGATE_COMB_ENUM:
        case CDB_SGATE_MUX_ENUM:
            return GATE;
        case CDB_SGATE_OPERATOR_ENUM:
            return OPERATOR;
        default:
            return 0;
    }
}

// One analysis of a netlist.
class SSC_ANALYSIS {
public:
    SSC_ANALYSIS(CDB_SGATE_NETLIST* netlist, bool relaxed);

    bool run();  // false when a loop of gates lies on a path
    void write(SLACKS* slacks, REQUIREMENTS* requirements, int* worst_slack);

private:
    // A gate's outputs. Times count from the clock edge that starts a path.
    struct GATE_TIMES {
        bool is_in_netlist = false;
        bool is_reached = false;  // a path from a constrained clock comes here
        enum : char { NEW, OPEN, SORTED } state = NEW;
        int arrival = -1;        // latest; -1: none yet
        int required = INT_MAX;  // latest that all ends allow
        int period = 0;          // of the clock at the end that allows least
    };
    struct END {
        CDB_SGATE_ITERM* iterm;
        int period;
    };
    struct ENTRY {
        CDB_SGATE_ITERM* iterm;
        int slack;
        int period;
    };

    // Null for a gate outside the netlist, which no path passes.
    GATE_TIMES* find(const CDB_SGATE_NODE* node);
    void add_ends(const CDB_SGATE_NODE* node);
    void mark_reached_gates(const CDB_SGATE_NODE* start);
    bool sort_gates_before(CDB_SGATE_ITERM* end);
    void find_arrivals();
    void find_slacks();
    void add_entry(CDB_SGATE_ITERM*, int required, int period);

    int m_connection;
    unsigned m_first_id = 0;
    std::vector<CDB_SGATE_NODE*> m_nodes;
    std::vector<GATE_TIMES> m_times;            // by gate id, from m_first_id on
    std::vector<END> m_ends;                    // of paths
    std::vector<const CDB_SGATE_NODE*> m_open;  // reached, but not yet their loads
    std::vector<CDB_SGATE_NODE*> m_sorted;      // gates between starts and ends, drivers first
    std::vector<ENTRY> m_entries;
};

SSC_ANALYSIS::SSC_ANALYSIS(CDB_SGATE_NETLIST* netlist, bool relaxed)
    : m_connection(relaxed ? 0 : CONNECTION) {
    unsigned last_id = 0;
    m_first_id = UINT_MAX;
    for (CDB_SGATE_NODE* node : netlist->nodes()) {
        m_nodes.push_back(node);
        m_first_id = std::min(m_first_id, node->get_id());
        last_id = std::max(last_id, node->get_id());
    }
    if (m_nodes.empty()) return;
    m_times.resize(last_id - m_first_id + 1);
    for (const CDB_SGATE_NODE* node : m_nodes) m_times[node->get_id() - m_first_id].is_in_netlist = true;
}

SSC_ANALYSIS::GATE_TIMES* SSC_ANALYSIS::find(const CDB_SGATE_NODE* node) {
    const unsigned index = node->get_id() - m_first_id;
    return index < m_times.size() && m_times[index].is_in_netlist ? &m_times[index] : nullptr;
}

// A large netlist is far larger than the cache, so all that one gate needs is done in one visit.
bool SSC_ANALYSIS::run() {
    for (const CDB_SGATE_NODE* node : m_nodes) {
        if (!is_start(node)) continue;
        mark_reached_gates(node);
        add_ends(node);
    }
    for (const END& end : m_ends) {
        if (!sort_gates_before(end.iterm)) return false;
    }
    find_arrivals();
    find_slacks();
    return true;
}

void SSC_ANALYSIS::add_ends(const CDB_SGATE_NODE* node) {
    const auto add = [this](CDB_SGATE_ITERM* iterm, int period) {
        if (iterm && iterm->get_source() && period > 0) m_ends.push_back({iterm, period});
    };
    if (node->get_sgate_type() == CDB_SGATE_DFF_ENUM) {
        const int period = get_period(node->get_iterm(CDB_SGATE_DFF::CLOCK));
        add(node->get_iterm(CDB_SGATE_DFF::DATA), period);
        add(node->get_iterm(CDB_SGATE_DFF::ENABLE), period);
    } else if (node->get_sgate_type() == CDB_SGATE_SYNCHRONOUS_RAM_ENUM) {
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
            if (CDB_SGATE_ITERM* iterm = node->get_iterm(i))
                add(iterm, get_ram_capture_period(static_cast<const CDB_SGATE_RAM*>(node), iterm));
        }
    }
}

void SSC_ANALYSIS::mark_reached_gates(const CDB_SGATE_NODE* start) {
    GATE_TIMES* start_times = find(start);
    start_times->is_reached = true;
    start_times->state = GATE_TIMES::SORTED;
    start_times->arrival = CLOCK_TO_OUTPUT;
    for (m_open = {start}; !m_open.empty();) {
        const CDB_SGATE_NODE* node = m_open.back();
        m_open.pop_back();
        for (unsigned i = 0; i < node->get_oterm_count(); ++i) {
            const CDB_SGATE_OTERM* oterm = node->get_oterm(i);
            for (unsigned load = 0; oterm && load < oterm->get_fanout_count(); ++load) {
                const CDB_SGATE_NODE* next = oterm->get_fanout(load)->get_my_node();
                GATE_TIMES* times = find(next);
                if (!times || times->is_reached || get_delay(next) == 0) continue;
                times->is_reached = true;
                m_open.push_back(next);
            }
        }
    }
}

// Walks backwards through the gates that a path reaches; false when it meets a loop.
bool SSC_ANALYSIS::sort_gates_before(CDB_SGATE_ITERM* end) {
    struct STEP {
        CDB_SGATE_NODE* node;
        unsigned next_input;
    };
    std::vector<STEP> open;
    const auto enter = [&](const CDB_SGATE_ITERM* iterm) {
        if (!iterm || !iterm->get_source()) return true;
        CDB_SGATE_NODE* node = iterm->get_source()->get_my_node();
        GATE_TIMES* times = find(node);
        if (!times || !times->is_reached || times->state == GATE_TIMES::SORTED) return true;
        if (times->state == GATE_TIMES::OPEN) return false;
        times->state = GATE_TIMES::OPEN;
        open.push_back({node, 0});
        return true;
    };
    enter(end);
    while (!open.empty()) {
        STEP& step = open.back();
        if (step.next_input < step.node->get_iterm_count()) {
            if (!enter(step.node->get_iterm(step.next_input++))) return false;
            continue;
        }
        find(step.node)->state = GATE_TIMES::SORTED;
        m_sorted.push_back(step.node);
        open.pop_back();
    }
    return true;
}

void SSC_ANALYSIS::find_arrivals() {
    for (const CDB_SGATE_NODE* node : m_sorted) {
        int arrival = -1;
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
            const CDB_SGATE_ITERM* iterm = node->get_iterm(i);
            if (!iterm || !iterm->get_source()) continue;
            const GATE_TIMES* source = find(iterm->get_source()->get_my_node());
            if (source) arrival = std::max(arrival, source->arrival);
        }
        find(node)->arrival = arrival + m_connection + get_delay(node);
    }
}

void SSC_ANALYSIS::find_slacks() {
    for (const END& end : m_ends) add_entry(end.iterm, end.period - SETUP, end.period);
    for (size_t i = m_sorted.size(); i-- > 0;) {
        const CDB_SGATE_NODE* node = m_sorted[i];
        const GATE_TIMES times = *find(node);
        for (unsigned k = 0; k < node->get_iterm_count(); ++k) {
            CDB_SGATE_ITERM* iterm = node->get_iterm(k);
            if (iterm && iterm->get_source())
                add_entry(iterm, times.required - get_delay(node), times.period);
        }
    }
}

// The signal must be at the terminal by `required`.
void SSC_ANALYSIS::add_entry(CDB_SGATE_ITERM* iterm, int required, int period) {
    GATE_TIMES* source = find(iterm->get_source()->get_my_node());
    if (!source || source->arrival < 0) return;
    required -= m_connection;
    m_entries.push_back({iterm, required - source->arrival, period});
    if (required >= source->required) return;
    source->required = required;
    source->period = period;
}

void SSC_ANALYSIS::write(SLACKS* slacks, REQUIREMENTS* requirements, int* worst_slack) {
    // In the order of the maps each entry goes to the end, without a search.
    std::sort(m_entries.begin(), m_entries.end(),
              [](const ENTRY& a, const ENTRY& b) { return std::less<>()(a.iterm, b.iterm); });
    for (const ENTRY& entry : m_entries) {
        *worst_slack = std::min(*worst_slack, entry.slack);
        const float ratio = static_cast<float>(entry.slack) / entry.period;
        slacks->emplace_hint(slacks->end(), entry.iterm, SSC_ITERM_TIMING_INFO{ratio, entry.slack});
        if (requirements) {
            requirements->emplace_hint(requirements->end(), entry.iterm,
                                       SSC_ITERM_REQUIREMENT_INFO{entry.period});
        }
    }
}

bool has_constrained_clock(CDB_SGATE_NETLIST* netlist) {
    if (get_periods().empty()) return false;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        if (is_start(node)) return true;
    }
    return false;
}

bool has_synthesis_timing(DEV_FAMILY_ENUM family) {
    switch (family) {
        case DEV_FAMILY_9:
        case DEV_FAMILY_KELVO:
        case DEV_FAMILY_18:
        case DEV_FAMILY_58:
        case DEV_FAMILY_61:
        case DEV_FAMILY_65:
            return false;
        default:
            return true;
    }
}

}  // namespace

void sutil_set_clock_period(CDB_SGATE_OTERM* clock, int ps) {
    get_periods().erase(clock);
    if (ps > 0) get_periods()[clock] = {clock->get_my_node()->get_id(), ps};
}

bool sutil_ssc_perform_timing_analysis(CMP_FACADE*, CDB_SGATE_HIERARCHY*, CDB_SGATE_NETLIST* netlist,
                                       SLACKS* slacks,
                                       std::vector<std::pair<CDB_SGATE_OTERM*, CDB_SGATE_OTERM*>>*,
                                       int* value, double*, bool, REQUIREMENTS* requirements, bool relaxed) {
    slacks->clear();
    if (requirements) requirements->clear();
    *value = INT_MAX;
    if (!has_constrained_clock(netlist)) return false;
    SSC_ANALYSIS analysis(netlist, relaxed);
    if (!analysis.run()) return false;
    analysis.write(slacks, requirements, value);
    return true;
}

bool sutil_initialize_talvi_estimator(CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                      CDB_SGATE_NETLIST* netlist, SLACKS* slacks, int* value,
                                      REQUIREMENTS* requirements, bool relaxed,
                                      std::vector<std::pair<CDB_SGATE_OTERM*, CDB_SGATE_OTERM*>>* pairs,
                                      double* unread) {
    return sutil_ssc_perform_timing_analysis(facade, hierarchy, netlist, slacks, pairs, value, unread, true,
                                             requirements, relaxed);
}

bool sutil_ssc_can_run_timing_analysis_in_rom_inference(CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy) {
    return has_synthesis_timing(facade->get_family()) && has_constrained_clock(hierarchy->get_netlist());
}

bool sutil_ssc_can_run_timing_analysis_in_sr_inference(CMP_FACADE* facade, CDB_SGATE_HIERARCHY* hierarchy,
                                                       bool*) {
    return sutil_ssc_can_run_timing_analysis_in_rom_inference(facade, hierarchy);
}

bool opt_timing_okay(CDB_SGATE_ITERM* iterm, SLACKS& slacks, int threshold) {
    const auto found = slacks.find(iterm);
    return found == slacks.end() || found->second.slack >= threshold;
}

int opt_get_slack(CDB_SGATE_ITERM* iterm, SLACKS& slacks, int threshold, double* ratio) {
    const auto found = slacks.find(iterm);
    *ratio = found == slacks.end() ? 1.01 : found->second.slack_ratio;
    return found == slacks.end() ? INT_MAX : found->second.slack - threshold;
}

int sutil_get_requirement(CDB_SGATE_NODE* dff, REQUIREMENTS* requirements) {
    if (!requirements) return INT_MAX;
    const auto found = requirements->find(sutil_get_dff_data(dff));
    return found == requirements->end() ? INT_MAX : found->second.requirement;
}
