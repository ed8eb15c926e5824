/*
 * Estimates setup slack in a gate netlist from fixed delays and the clock periods that
 * sutil_set_clock_period records in a table shared by the whole process. An analysis copies the
 * gates into flat arrays, orders those between path starts and path ends, carries arrival times
 * forwards and required times backwards, and writes a slack for each input on a path. Periods must
 * be set before an analysis, since without a constrained clock it gives no result. The query
 * functions at the end read the resulting maps and treat an input without an entry as
 * unconstrained.
 */
#include "host/synth/ssc_timing.h"

#include <algorithm>
#include <climits>
#include <span>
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
// Charged once for each input that a path enters, and left out of a relaxed analysis.
constexpr int CONNECTION = 100;
// Taken off the period where a path ends.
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
    // The id tells a clock still in use from an entry left behind by a deleted output at the same
    // address.
    return found->second.node_id == clock->get_source()->get_my_node()->get_id() ? found->second.ps : 0;
}

// Period of the clock that stores what arrives at an input of a RAM gate; 0 for clocks and clears.
int get_ram_capture_period(const CDB_SGATE_RAM* ram, const CDB_SGATE_ITERM* iterm) {
    const DB_INPUT_PORT_TYPE type = iterm->get_port_type();
    for (const CDB_SGATE_RAM_PORTS& port : SGATE_RAM_PORTS) {
        if (type == port.write_data || type == port.byte_enable || type == port.write_address ||
            type == port.write_enable) {
            // Write and read inputs can have different clocks, so the period depends on the port
            // that the input belongs to.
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
            // One constrained clock on any port is enough; the outputs aren't told apart by port.
            return std::any_of(std::begin(SGATE_RAM_PORTS), std::end(SGATE_RAM_PORTS), [&](const auto& port) {
                return get_period(ram->get_iterm_by_type(port.write_clock, 0)) > 0 ||
                       get_period(ram->get_iterm_by_type(port.read_clock, 0)) > 0;
            });
        }
        case CDB_SGATE_COMPONENT_ENUM:
            for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
                const CDB_SGATE_ITERM* iterm = node->get_iterm(i);
                // Only the clock pins of a component are looked at. Its outputs start paths, but
                // add_ends gives it no ends.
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
            // A delay of 0 also marks starts in GATE_TIMES, so a gate that passes paths must have
            // a delay above 0.
            return 0;
    }
}

// One analysis of a netlist. A large one is far larger than the cache, so it is read once, into tables.
class SSC_ANALYSIS {
public:
    // Reads the netlist; run() then does the analysis, and write() comes last because it reorders
    // the inputs.
    SSC_ANALYSIS(CDB_SGATE_NETLIST* netlist, bool relaxed);

    bool run();  // false when a loop of gates lies on a path
    void write(SLACKS* slacks, REQUIREMENTS* requirements, int* worst_slack);

private:
    static constexpr unsigned NONE = UINT_MAX;

    // A driven input at which paths end or pass on.
    struct INPUT {
        CDB_SGATE_ITERM* iterm;
        // Holds a node id until number_sources turns it into an index.
        unsigned source;      // in m_gates; NONE for a gate that no path passes
        int period;           // of the clock that ends its worst path
        int slack = INT_MAX;  // while it lies on no path
    };
    // A gate at which paths begin or pass on. Times are those of its outputs, from the clock edge that starts a path.
    struct GATE_TIMES {
        unsigned id;
        // A half-open range, valid until write() removes and sorts the inputs.
        unsigned first_input, end_input;  // in m_inputs
        int delay;                        // 0 where paths begin and end
        int arrival = -1;                 // latest; -1: none yet
        int required = INT_MAX;           // latest that all ends allow
        int period = 0;                   // of the clock at the end that allows least
        bool is_reached = false;          // a path from a constrained clock comes here
        // NEW is not visited, OPEN is on the stack of the backward walk, and SORTED is finished.
        // Meeting an OPEN gate again means a loop.
        enum : char { NEW, OPEN, SORTED } state = NEW;
    };

    void add_gate(const CDB_SGATE_NODE* node);
    void add_input(CDB_SGATE_ITERM* iterm, int period);
    void add_ends(const CDB_SGATE_NODE* node);
    void number_sources();
    std::span<INPUT> get_inputs(const GATE_TIMES& gate) {
        return {m_inputs.data() + gate.first_input, m_inputs.data() + gate.end_input};
    }

    void mark_reached_gates();
    bool sort_gates_before(const INPUT& end);
    void find_arrivals();
    void find_slacks();
    void require(INPUT& input, int required, int period);

    int m_connection;
    std::vector<GATE_TIMES> m_gates;
    std::vector<INPUT> m_inputs;     // gate by gate
    std::vector<unsigned> m_starts;  // their inputs are the ends
    std::vector<unsigned> m_sorted;  // gates between starts and ends, drivers first
};

SSC_ANALYSIS::SSC_ANALYSIS(CDB_SGATE_NETLIST* netlist, bool relaxed)
    : m_connection(relaxed ? 0 : CONNECTION) {
    for (const CDB_SGATE_NODE* node : netlist->nodes()) add_gate(node);
    // Has to wait for all gates, since a gate may come before its driver in the netlist.
    number_sources();
}

void SSC_ANALYSIS::add_gate(const CDB_SGATE_NODE* node) {
    const int delay = get_delay(node);
    const unsigned first_input = m_inputs.size();
    if (delay > 0) {
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) add_input(node->get_iterm(i), /*period=*/0);
    } else if (is_start(node)) {
        // The gate is pushed at the end of this function, so the present size is its index.
        m_starts.push_back(m_gates.size());
        add_ends(node);
    } else {
        // Gates of other kinds, and registers without a constrained clock, stay out of the tables.
        // Inputs that they drive get the source NONE, which cuts the path there.
        return;
    }
    m_gates.push_back({node->get_id(), first_input, unsigned(m_inputs.size()), delay});
}

// Its source is an id until all gates are known.
void SSC_ANALYSIS::add_input(CDB_SGATE_ITERM* iterm, int period) {
    // An unconnected input can't lie on a path.
    if (iterm && iterm->get_source())
        m_inputs.push_back({iterm, iterm->get_source()->get_my_node()->get_id(), period});
}

void SSC_ANALYSIS::add_ends(const CDB_SGATE_NODE* node) {
    if (node->get_sgate_type() == CDB_SGATE_DFF_ENUM) {
        const int period = get_period(node->get_iterm(CDB_SGATE_DFF::CLOCK));
        // Data and enable are the only register inputs at which paths end. The period is above 0
        // here, as is_start has checked it.
        add_input(node->get_iterm(CDB_SGATE_DFF::DATA), period);
        add_input(node->get_iterm(CDB_SGATE_DFF::ENABLE), period);
    } else if (node->get_sgate_type() == CDB_SGATE_SYNCHRONOUS_RAM_ENUM) {
        for (unsigned i = 0; i < node->get_iterm_count(); ++i) {
            CDB_SGATE_ITERM* iterm = node->get_iterm(i);
            const int period = get_ram_capture_period(static_cast<const CDB_SGATE_RAM*>(node), iterm);
            // Clocks and clears give 0, as do inputs whose own port has no constrained clock.
            if (period > 0) add_input(iterm, period);
        }
    }
}

void SSC_ANALYSIS::number_sources() {
    if (m_gates.empty()) return;
    const auto [first, last] = std::ranges::minmax(m_gates, {}, &GATE_TIMES::id);
    // A table over the span of ids replaces a search for each input; ids 10 to 14 need 5 entries.
    std::vector<unsigned> by_id(last.id - first.id + 1, NONE);
    for (unsigned i = 0; i < m_gates.size(); ++i) by_id[m_gates[i].id - first.id] = i;
    for (INPUT& input : m_inputs) {
        // An id below the first wraps to a very large number, so the single comparison below
        // catches ids on both sides of the range. With ids 10 to 14, source 7 wraps and source 20
        // gives 10; both become NONE.
        const unsigned index = input.source - first.id;
        input.source = index < by_id.size() ? by_id[index] : NONE;
    }
}

bool SSC_ANALYSIS::run() {
    mark_reached_gates();
    for (const unsigned start : m_starts) {
        for (const INPUT& end : get_inputs(m_gates[start])) {
            // The walks share the gate states, so a gate that feeds several ends is sorted once. A
            // loop that leads to no end isn't met and does no harm.
            if (!sort_gates_before(end)) return false;
        }
    }
    find_arrivals();
    find_slacks();
    return true;
}

void SSC_ANALYSIS::mark_reached_gates() {
    // The loads of each gate, as linked lists.
    struct LOAD {
        unsigned gate, next;
    };
    std::vector<unsigned> first_loads(m_gates.size(), NONE);
    std::vector<LOAD> loads;
    for (unsigned i = 0; i < m_gates.size(); ++i) {
        // The inputs of a start are ends. Leaving them out keeps the forward walk from running on
        // through registers.
        if (m_gates[i].delay == 0) continue;
        for (const INPUT& input : get_inputs(m_gates[i])) {
            // Puts the load at the head of its driver's list: the new entry links to the old head,
            // and its own index becomes the head.
            if (input.source != NONE)
                loads.push_back({i, std::exchange(first_loads[input.source], loads.size())});
        }
    }
    for (const unsigned start : m_starts) {
        // Starts count as sorted from the outset, so the backward walk stops at them and they
        // don't enter m_sorted.
        m_gates[start].state = GATE_TIMES::SORTED;
        m_gates[start].arrival = CLOCK_TO_OUTPUT;
    }
    for (std::vector<unsigned> open = m_starts; !open.empty();) {
        const unsigned gate = open.back();
        open.pop_back();
        for (unsigned load = first_loads[gate]; load != NONE; load = loads[load].next) {
            // A gate is pushed only when first reached, so this walk ends even in a loop.
            if (!std::exchange(m_gates[loads[load].gate].is_reached, true)) open.push_back(loads[load].gate);
        }
    }
}

// Walks backwards through the gates that a path reaches; false when it meets a loop.
bool SSC_ANALYSIS::sort_gates_before(const INPUT& end) {
    struct STEP {
        unsigned gate;
        unsigned next_input;
    };
    // An explicit stack, so that long chains of gates can't exhaust the call stack.
    std::vector<STEP> open;
    const auto enter = [&](const INPUT& input) {
        if (input.source == NONE) return true;
        GATE_TIMES& gate = m_gates[input.source];
        // A gate that no start reaches has no arrival time, so it is passed over, along with any
        // loop it is in.
        if (!gate.is_reached || gate.state == GATE_TIMES::SORTED) return true;
        if (gate.state == GATE_TIMES::OPEN) return false;
        gate.state = GATE_TIMES::OPEN;
        open.push_back({input.source, gate.first_input});
        return true;
    };
    // Can't fail: every earlier walk finished its gates, so none is OPEN yet.
    enter(end);
    while (!open.empty()) {
        STEP& step = open.back();
        if (step.next_input < m_gates[step.gate].end_input) {
            // The index moves on before enter() runs, because its push_back may move the stack and
            // leave `step` dangling.
            if (!enter(m_inputs[step.next_input++])) return false;
            continue;
        }
        m_gates[step.gate].state = GATE_TIMES::SORTED;
        // All its drivers are done by now, which puts them ahead of it in m_sorted.
        m_sorted.push_back(step.gate);
        open.pop_back();
    }
    return true;
}

void SSC_ANALYSIS::find_arrivals() {
    for (const unsigned i : m_sorted) {
        GATE_TIMES& gate = m_gates[i];
        for (const INPUT& input : get_inputs(gate)) {
            // Drivers come first in m_sorted, so their times are final. An unreached driver still
            // has -1 and can't win.
            if (input.source != NONE) gate.arrival = std::max(gate.arrival, m_gates[input.source].arrival);
        }
        // After a register at 100 ps, one plain gate gives 100 + 100 + 200 = 400 ps.
        gate.arrival += m_connection + gate.delay;
    }
}

void SSC_ANALYSIS::find_slacks() {
    for (const unsigned start : m_starts) {
        // The ends go first, as they set the required times that the loop below hands on.
        for (INPUT& end : get_inputs(m_gates[start])) require(end, end.period - SETUP, end.period);
    }
    // Backwards, so that all loads of a gate have stated their needs before it passes them to its
    // own inputs.
    for (size_t i = m_sorted.size(); i-- > 0;) {
        const GATE_TIMES& gate = m_gates[m_sorted[i]];
        for (INPUT& input : get_inputs(gate)) require(input, gate.required - gate.delay, gate.period);
    }
}

// The signal must be at the terminal by `required`.
void SSC_ANALYSIS::require(INPUT& input, int required, int period) {
    // No path from a constrained clock arrives here, so the input keeps INT_MAX and write() drops
    // it.
    if (input.source == NONE || m_gates[input.source].arrival < 0) return;
    GATE_TIMES& source = m_gates[input.source];
    required -= m_connection;
    // With a period of 1000 ps and one gate between two registers, the end gives 1000 - 50 - 100 -
    // 400 = 450. The gate's input gives 850 - 200 - 100 - 100 = 450 too, since both lie on the
    // same path.
    input.slack = required - source.arrival;
    input.period = period;
    // The load that allows least wins, and its period goes along with it. On a tie the first one
    // stays.
    if (required >= source.required) return;
    source.required = required;
    source.period = period;
}

void SSC_ANALYSIS::write(SLACKS* slacks, REQUIREMENTS* requirements, int* worst_slack) {
    // The ranges held by the gates are wrong from here on.
    std::erase_if(m_inputs, [](const INPUT& input) { return input.slack == INT_MAX; });
    // In the order of the maps each entry goes to the end, without a search.
    std::ranges::sort(m_inputs, {}, &INPUT::iterm);
    for (const INPUT& input : m_inputs) {
        *worst_slack = std::min(*worst_slack, input.slack);
        // The period can't be 0, because ends are added only for constrained clocks and the other
        // inputs take theirs from an end.
        const float ratio = static_cast<float>(input.slack) / input.period;
        slacks->emplace_hint(slacks->end(), input.iterm, SSC_ITERM_TIMING_INFO{ratio, input.slack});
        if (requirements) {
            requirements->emplace_hint(requirements->end(), input.iterm,
                                       SSC_ITERM_REQUIREMENT_INFO{input.period});
        }
    }
}

bool has_constrained_clock(CDB_SGATE_NETLIST* netlist) {
    // Saves the walk over the netlist when no period was ever set.
    if (get_periods().empty()) return false;
    for (const CDB_SGATE_NODE* node : netlist->nodes()) {
        if (is_start(node)) return true;
    }
    return false;
}

// Asked only by the two can_run functions below; the analysis itself doesn't look at the family.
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
    // Erasing first lets a period of 0 or less remove the constraint, and replaces an entry left
    // by another output at this address.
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
    // On failure, here or at a loop, the maps are empty and the value is INT_MAX. Success without
    // any path leaves them the same, so only the result tells these apart.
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
    // The same analysis under another signature; the pairs, the double and the flag have no effect
    // on it.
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
    // An input on no analysed path passes any threshold, and a slack equal to the threshold is
    // enough.
    return found == slacks.end() || found->second.slack >= threshold;
}

// Gives the margin above the threshold: a slack of 450 with a threshold of 100 returns 350.
// Without an entry it is INT_MAX, with nothing taken off, and the ratio 1.01 lies above any that
// the analysis can give, as a slack is less than its period.
int opt_get_slack(CDB_SGATE_ITERM* iterm, SLACKS& slacks, int threshold, double* ratio) {
    const auto found = slacks.find(iterm);
    *ratio = found == slacks.end() ? 1.01 : found->second.slack_ratio;
    return found == slacks.end() ? INT_MAX : found->second.slack - threshold;
}

// The period of the clock that ends the worst path at the register's data input, not the time left
// on that path. INT_MAX stands for no requirement, whether the map or the entry is absent.
int sutil_get_requirement(CDB_SGATE_NODE* dff, REQUIREMENTS* requirements) {
    if (!requirements) return INT_MAX;
    const auto found = requirements->find(sutil_get_dff_data(dff));
    return found == requirements->end() ? INT_MAX : found->second.requirement;
}
