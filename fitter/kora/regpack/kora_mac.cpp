/*
 * Answers questions about one MAC block: which clock drives each of its register stages, which
 * data bits are in use, whether LUTs sit next to it, and how much timing margin its terminals
 * have. Nearly all of it rests on get_live_bits: a port counts as connected when it has a live
 * bit, and the input and output stages are judged and changed through connected ports alone. The
 * inner pipeline stages have one clock for the block. Nothing is cached, so every answer follows
 * the netlist as it is at the call.
 */
#include "fitter/kora/regpack/kora_mac.h"

#include <algorithm>
#include <optional>

#include "fitter/kora/h/kora_amu.h"
#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_tdb_api.h"

namespace {

// The data ports of all kinds of block; those without a name belong to none that the host builds.
constexpr int INPUT_PORT_TYPES[] = {DB_AX, DB_AY, 3043, DB_BX, DB_BY, 3364, 3045, 3048, 3198, 3047};
constexpr DB_OUTPUT_PORT_TYPE OUTPUT_PORT_TYPES[] = {DB_RESULTA, DB_RESULTB};

// The map is fetched once for all the terms. An empty list gives -1, which callers must not take
// for a measured margin.
template <typename TERM>
int get_min_margin(const std::vector<TERM*>& terms) {
    KORA_TDB_API* tdb = KORA_DESIGN::Get()->m_tdb_api;
    const TDC_WNS_MAP wns = tdb->get_wns_map();
    // Starts empty instead of at some large number, so the first margin is taken whatever its
    // value.
    std::optional<int> least;
    for (TERM* term : terms) {
        const int margin = tdb->get_min_margin(term, wns);
        if (!least || margin < *least) least = margin;
    }
    return least.value_or(-1);
}

}  // namespace

// Stages

std::vector<CDB_MAC_CLK_ENUM> KORA_MAC::get_clocks(int stage) const {
    // The input and output stages give one entry per connected port, with duplicates kept, and
    // none if no port is connected. An inner stage gives exactly one.
    std::vector<CDB_MAC_CLK_ENUM> clocks;
    if (stage == KORA_MAC_INPUTS) {
        for (const DB_INPUT_PORT_TYPE port : get_connected_input_ports())
            clocks.push_back(get_port_clock(port));
    } else if (stage == KORA_MAC_OUTPUTS) {
        for (const DB_OUTPUT_PORT_TYPE port : get_connected_output_ports())
            clocks.push_back(get_port_clock(port));
    } else {
        clocks.push_back(get_clock(stage));
    }
    return clocks;
}

// One unregistered port is enough for false. A stage without connected ports has no clocks and
// counts as registered, and all_not_registered is true for it as well. With one port clocked and
// another not, both are false.
bool KORA_MAC::all_registered(int stage) const {
    return std::ranges::count(get_clocks(stage), CDB_MAC_CLK_NONE) == 0;
}

bool KORA_MAC::all_not_registered(int stage) const {
    return std::ranges::all_of(get_clocks(stage),
                               [](CDB_MAC_CLK_ENUM clock) { return clock == CDB_MAC_CLK_NONE; });
}

// The port is only a handle here: the inner stages are set by one parameter for the whole block,
// as set_clock shows.
CDB_MAC_CLK_ENUM KORA_MAC::get_clock(int inner_stage) const {
    return m_mac_util.get_input_port_clock(m_atom, DB_AX, inner_stage);
}

CDB_MAC_CLK_ENUM KORA_MAC::get_port_clock(DB_INPUT_PORT_TYPE port) const {
    return m_mac_util.get_input_port_clock(m_atom, port, KORA_MAC_INPUTS);
}

CDB_MAC_CLK_ENUM KORA_MAC::get_port_clock(DB_OUTPUT_PORT_TYPE port) const {
    return m_mac_util.get_output_port_clock(m_atom, port);
}

// CDB_MAC_CLK_NONE makes the stage unregistered. Ports without a live bit keep their old clock, so
// one that is connected later may differ from the rest.
void KORA_MAC::set_clock(int stage, CDB_MAC_CLK_ENUM clock) {
    if (stage == KORA_MAC_INPUTS) {
        for (const DB_INPUT_PORT_TYPE port : get_connected_input_ports())
            m_mac_util.set_input_port_clock(m_atom, port, clock, KORA_MAC_INPUTS);
    } else if (stage == KORA_MAC_OUTPUTS) {
        for (const DB_OUTPUT_PORT_TYPE port : get_connected_output_ports())
            m_mac_util.set_output_port_clock(m_atom, port, clock);
    } else {
        // Every stage other than the inputs, the outputs and the first pipeline ends up at the
        // second pipeline's parameter.
        KORA_AMU::Get()->set_enum_data(
            m_atom, stage == KORA_MAC_FIRST_PIPELINE ? CGA_MAC_FIRST_PIPELINE : CGA_MAC_SECOND_PIPELINE,
            clock);
    }
}

// Reads the parameter itself, so it also counts one whose port has no live bit, unlike get_clocks.
bool KORA_MAC::is_parameter_used(CGA_ENUM_DATA_ENUM clock_parameter) const {
    KTL_ENUM_TYPE<CDB_MAC_CLK_ENUM> clock;
    cga_current_interface()->get_enum_data(m_atom, clock_parameter, clock);
    return clock.get() != CDB_MAC_CLK_NONE;
}

// Controls

int KORA_MAC::get_clock_index(CDB_MAC_CLK_ENUM clock) {
    // CDB_MAC_CLK_NONE has no index, so callers must rule it out first.
    kora_require(clock >= CDB_MAC_CLK_0 && clock <= CDB_MAC_CLK_2, "Unexpected clock index");
    return clock - CDB_MAC_CLK_0;
}

// The index serves as the bit of the clock port, and get_enable_input uses the same one, which
// pairs each clock with its enable.
CDB_ATOM_ITERM* KORA_MAC::get_clock_input(CDB_MAC_CLK_ENUM clock) const {
    return m_atom->get_input_term_by_type(DB_CLOCK, get_clock_index(clock));
}

CDB_ATOM_ITERM* KORA_MAC::get_enable_input(CDB_MAC_CLK_ENUM clock) const {
    return m_atom->get_input_term_by_type(DB_ENA, get_clock_index(clock));
}

bool KORA_MAC::has_async_clear() const {
    return m_mac_util.get_clear_type(m_atom) == CUT_MAC_UNIFIED_UTIL::ASYNC_CLEAR_TYPE;
}

// Data

std::vector<CDB_ATOM_ITERM*> KORA_MAC::get_live_bits(DB_INPUT_PORT_TYPE port) const {
    std::vector<CDB_ATOM_ITERM*> bits;
    for (int bit = 0; bit < m_mac_util.get_input_port_width(m_atom, port); ++bit) {
        CDB_ATOM_ITERM* iterm = m_atom->get_input_term_by_type(port, bit);
        // A grounded bit carries no data. A port with all its bits grounded thus counts as
        // unconnected, and its clock is ignored.
        if (iterm && !iterm->is_logical_gnd()) bits.push_back(iterm);
    }
    return bits;
}

std::vector<CDB_ATOM_OTERM*> KORA_MAC::get_live_bits(DB_OUTPUT_PORT_TYPE port) const {
    std::vector<CDB_ATOM_OTERM*> bits;
    for (int bit = 0; bit < m_mac_util.get_output_port_width(m_atom, port); ++bit) {
        CDB_ATOM_OTERM* oterm = m_atom->get_output_term_by_type(port, bit);
        // An output bit that nothing reads is left out, even though its terminal exists.
        if (oterm && oterm->has_fanout(CDB_TRAVERSE::FLAT)) bits.push_back(oterm);
    }
    return bits;
}

std::vector<DB_INPUT_PORT_TYPE> KORA_MAC::get_connected_input_ports() const {
    std::vector<DB_INPUT_PORT_TYPE> ports;
    for (const int port : INPUT_PORT_TYPES) {
        if (!get_live_bits(DB_INPUT_PORT_TYPE(port)).empty()) ports.push_back(DB_INPUT_PORT_TYPE(port));
    }
    return ports;
}

std::vector<DB_OUTPUT_PORT_TYPE> KORA_MAC::get_connected_output_ports() const {
    std::vector<DB_OUTPUT_PORT_TYPE> ports;
    for (const DB_OUTPUT_PORT_TYPE port : OUTPUT_PORT_TYPES) {
        if (!get_live_bits(port).empty()) ports.push_back(port);
    }
    return ports;
}

std::vector<CDB_ATOM_ITERM*> KORA_MAC::get_live_inputs() const {
    std::vector<CDB_ATOM_ITERM*> inputs;
    for (const int port : INPUT_PORT_TYPES)
        std::ranges::copy(get_live_bits(DB_INPUT_PORT_TYPE(port)), std::back_inserter(inputs));
    return inputs;
}

std::vector<CDB_ATOM_OTERM*> KORA_MAC::get_live_outputs() const {
    std::vector<CDB_ATOM_OTERM*> outputs;
    for (const DB_OUTPUT_PORT_TYPE port : OUTPUT_PORT_TYPES)
        std::ranges::copy(get_live_bits(port), std::back_inserter(outputs));
    return outputs;
}

// A single LUT among the drivers is enough; bits without a source are passed over.
bool KORA_MAC::is_input_connected_to_luts() const {
    return std::ranges::any_of(get_live_inputs(), [](const CDB_ATOM_ITERM* iterm) {
        const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::LOCAL);
        return source && source->get_my_node()->is_lcell_comb();
    });
}

bool KORA_MAC::is_output_connected_to_luts() const {
    for (const CDB_ATOM_OTERM* oterm : get_live_outputs()) {
        for (const CDB_ATOM_ITERM* load : oterm->fanout(CDB_TRAVERSE::FLAT)) {
            if (load->get_my_node()->is_lcell_comb()) return true;
        }
    }
    return false;
}

int KORA_MAC::get_min_input_margin() const {
    std::vector<CDB_ATOM_ITERM*> inputs = get_live_inputs();
    // Bits without a driver must not take part in the minimum. If none remain, the result is -1.
    std::erase_if(inputs,
                  [](const CDB_ATOM_ITERM* iterm) { return !iterm->get_source(CDB_TRAVERSE::LOCAL); });
    return get_min_margin(inputs);
}

// No filter is needed here, as live outputs have a load by definition.
int KORA_MAC::get_min_output_margin() const {
    return get_min_margin(get_live_outputs());
}
