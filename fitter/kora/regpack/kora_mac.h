#pragma once

#include <vector>

#include "host/atoms/cut.h"

// The register stages of a DSP block, along the way of its data.
enum KORA_MAC_STAGE : int {
    KORA_MAC_INPUTS = 0,
    KORA_MAC_FIRST_PIPELINE = 1,
    KORA_MAC_SECOND_PIPELINE = 2,
    KORA_MAC_OUTPUTS = 3,
};

// A DSP block as four stages of registers. The inner two belong to the whole block; each data port has an
// input or output register of its own, and only ports in use count. A view: it keeps nothing but the atom.
class KORA_MAC {
public:
    explicit KORA_MAC(CDB_ATOM_NODE* atom) : m_atom(atom) {}

    CDB_ATOM_NODE* atom() const { return m_atom; }
    const CUT_MAC_UNIFIED_UTIL& util() const { return m_mac_util; }

    // Both hold for a stage at the edge that has no port in use.
    bool all_registered(int stage) const;
    bool all_not_registered(int stage) const;

    // Which of the block's three clocks, each with its enable, works an inner stage or a port's register.
    CDB_MAC_CLK_ENUM get_clock(int inner_stage) const;
    CDB_MAC_CLK_ENUM get_port_clock(DB_INPUT_PORT_TYPE port) const;
    CDB_MAC_CLK_ENUM get_port_clock(DB_OUTPUT_PORT_TYPE port) const;
    void set_clock(int stage, CDB_MAC_CLK_ENUM clock);  // CDB_MAC_CLK_NONE turns the stage off
    bool is_parameter_used(CGA_ENUM_DATA_ENUM clock_parameter) const;

    // Controls; null when the terminal is missing.
    CDB_ATOM_ITERM* get_clock_input(CDB_MAC_CLK_ENUM clock) const;
    CDB_ATOM_ITERM* get_enable_input(CDB_MAC_CLK_ENUM clock) const;
    CDB_ATOM_ITERM* get_clr0() const { return m_atom->get_input_term_by_type(DB_ACLR, 0); }  // of stage 0
    CDB_ATOM_ITERM* get_clr1() const { return m_atom->get_input_term_by_type(DB_ACLR, 1); }  // of the others
    bool has_async_clear() const;

    // The data ports in use, and the bits that make them so: inputs that are not tied to 0, outputs with loads.
    std::vector<DB_INPUT_PORT_TYPE> get_connected_input_ports() const;
    std::vector<DB_OUTPUT_PORT_TYPE> get_connected_output_ports() const;
    std::vector<CDB_ATOM_ITERM*> get_live_bits(DB_INPUT_PORT_TYPE port) const;
    std::vector<CDB_ATOM_OTERM*> get_live_bits(DB_OUTPUT_PORT_TYPE port) const;
    std::vector<CDB_ATOM_ITERM*> get_live_inputs() const;  // of all data ports
    std::vector<CDB_ATOM_OTERM*> get_live_outputs() const;

    bool is_input_connected_to_luts() const;
    bool is_output_connected_to_luts() const;

    // Of the data, by the timing as it is now; -1 when no bit has a signal.
    int get_min_input_margin() const;
    int get_min_output_margin() const;

private:
    std::vector<CDB_MAC_CLK_ENUM> get_clocks(int stage) const;  // of its registers, those turned off too
    static int get_clock_index(CDB_MAC_CLK_ENUM clock);

    CDB_ATOM_NODE* m_atom;
    CUT_MAC_UNIFIED_UTIL m_mac_util;
};
