#pragma once

#include <vector>

#include "host/gates/cdb_sgate.h"
#include "synth/infer/ram_secondary_signals.h"

// What to connect an input to: an output, or whatever another input sees at this moment, inversion and
// constants included. Made from null it is open.
class INFER_SIGNAL {
public:
    INFER_SIGNAL() = default;
    INFER_SIGNAL(CDB_SGATE_OTERM* driver) : m_driver(driver), m_kind(driver ? DRIVEN : OPEN) {}
    INFER_SIGNAL(CDB_SGATE_ITERM* like);

    static INFER_SIGNAL constant(bool value);
    static INFER_SIGNAL gnd() { return constant(false); }
    static INFER_SIGNAL vcc() { return constant(true); }
    INFER_SIGNAL operator!() const;

    bool is_open() const { return m_kind == OPEN; }
    // Also replaces what the input had. An open signal ties it to the idle value of its port.
    void connect(CDB_SGATE_ITERM* load) const;

private:
    enum KIND : char { OPEN, CONSTANT, DRIVEN, FROM_PARENT };

    CDB_SGATE_OTERM* m_driver = nullptr;
    CDB_SGATE_ITERM* m_parent_input = nullptr;
    KIND m_kind = OPEN;
    bool m_is_inverted = false;
};

using INFER_BUS = std::vector<INFER_SIGNAL>;  // lowest bit first

template <class TERM>
INFER_BUS infer_bus(const std::vector<TERM*>& terms) {
    return {terms.begin(), terms.end()};
}

// What a new register listens to besides its data; what stays open is idle.
struct INFER_CONTROLS {
    INFER_CONTROLS(INFER_SIGNAL clock, INFER_SIGNAL enable = {}, INFER_SIGNAL clear = {})
        : clock(clock), enable(enable), clear(clear) {}
    INFER_CONTROLS(const RAM_SECONDARY_SIGNALS& group)
        : INFER_CONTROLS(group.clock_iterm, group.clock_enable_iterm, group.clear_iterm) {}

    INFER_SIGNAL clock;
    INFER_SIGNAL enable;
    INFER_SIGNAL clear;
};

// Makes gates that serve one memory: names each after it, adds it to the netlist and connects it. Every
// operation answers the new output; its gate is `get_my_node()`. A null suffix leaves the gate unnamed.
//
//     INFER_GATE_MAKER make(netlist, ram);
//     auto* hit = make.dff(make.and_gate({write_enable, !INFER_SIGNAL(differs)}), write_signals);
//     make.mux_behind(ram_output, hit, written_data);
class INFER_GATE_MAKER {
public:
    INFER_GATE_MAKER(CDB_SGATE_NETLIST* netlist, CDB_SGATE_NODE* base) : m_netlist(netlist), m_base(base) {}

    // Open inputs are left out.
    CDB_SGATE_OTERM* and_gate(const INFER_BUS& inputs, const char* suffix = "and") const;
    CDB_SGATE_OTERM* or_gate(const INFER_BUS& inputs, const char* suffix = "or") const;
    CDB_SGATE_OTERM* xor_gate(const INFER_BUS& inputs, const char* suffix = "xor") const;
    CDB_SGATE_OTERM* comb(int type, const INFER_BUS& inputs, const char* suffix) const;

    CDB_SGATE_OTERM* mux(INFER_SIGNAL select, INFER_SIGNAL data_0, INFER_SIGNAL data_1,
                         const char* suffix = "mux") const;
    // Takes over the loads of `old`, which then see `data_1` while the select is 1.
    CDB_SGATE_OTERM* mux_behind(CDB_SGATE_OTERM* old, INFER_SIGNAL select, INFER_SIGNAL data_1,
                                const char* suffix = "mux") const;

    CDB_SGATE_OTERM* dff(INFER_SIGNAL data, const INFER_CONTROLS& controls, const char* suffix = "dff") const;
    CDB_SGATE_OTERM* latch(INFER_SIGNAL data, INFER_SIGNAL enable, INFER_SIGNAL clear = {}) const;

    // Operators. Without a suffix they get the host's name for their kind.
    CDB_SGATE_OTERM* wide_mux(const INFER_BUS& select, const INFER_BUS& data,
                              const char* suffix = nullptr) const;
    std::vector<CDB_SGATE_OTERM*> decoder(const INFER_BUS& inputs, size_t output_count,
                                          const char* suffix = nullptr) const;

private:
    CDB_SGATE_OTERM* add_logic(CDB_SGATE_NODE* gate, const char* suffix) const;
    CDB_SGATE_OTERM* add_storage(CDB_SGATE_NODE* gate, const char* suffix) const;
    CDB_SGATE_OPERATOR* add_operator(int type, const char* suffix) const;

    CDB_SGATE_NETLIST* m_netlist;
    CDB_SGATE_NODE* m_base;
};
