#pragma once

#include <vector>

#include "synth/infer/infer_utility.h"

// A two-input multiplexer as a piece of the pass-through logic that users write around a RAM. On any other
// gate, and on null, every question answers false.
class INFER_BYPASS_MUX {
public:
    using FILTER = bool (*)(CDB_SGATE_NODE*);  // null lets every gate pass

    explicit INFER_BYPASS_MUX(CDB_SGATE_NODE* node);

    bool has_data_inversion(CDB_SGATE_ITERM* iterm) const;  // GND is no inversion
    bool is_good_for_bypass() const;                        // no input is inverted
    // A data input is GND. `terms` gets the select and the other one.
    bool is_and_gate(std::vector<INFER_EN_ITERM_W_INV>& terms);

    // The only gate that the output feeds, and the gate at data input 0 or 1. `node` stays on false.
    bool find_bp_direct_connection_to_node(CDB_SGATE_NODE*& node, FILTER filter) const;
    bool find_data_driver(int port, CDB_SGATE_NODE*& node, FILTER filter) const;

    CDB_SGATE_NODE* m_mux_node = nullptr;
    CDB_SGATE_ITERM* m_select_iterm = nullptr;
    CDB_SGATE_ITERM* m_data0_iterm = nullptr;
    CDB_SGATE_ITERM* m_data1_iterm = nullptr;

private:
    bool is_complete() const { return m_select_iterm && m_data0_iterm && m_data1_iterm; }
};
