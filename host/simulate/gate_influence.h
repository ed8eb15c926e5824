#pragma once

#include <vector>

#include "host/simulate/gate_circuit.h"

// Tells which nets depend on megafunction instances, be it through gates, registers and memories, now or later.
class GATE_INFLUENCE {
public:
    explicit GATE_INFLUENCE(const GATE_CIRCUIT& circuit);

    // By net, for those of the instances that are marked.
    std::vector<bool> find_nets(const std::vector<bool>& instances) const;

private:
    struct ELEMENT {
        unsigned first_net;
        unsigned net_count;
    };

    template <class ACTION>
    void for_each_input(ACTION action) const;

    const GATE_CIRCUIT& m_circuit;
    std::vector<ELEMENT> m_elements;  // cells, clock cells, registers, clears
    // The elements that read each net in one row, with `m_first_reader` telling where they begin.
    std::vector<unsigned> m_first_reader;
    std::vector<unsigned> m_readers;
};
