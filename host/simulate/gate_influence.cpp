/*
 * Traces how far the outputs of marked instances can reach through a gate circuit. The constructor
 * turns the circuit's inputs round into a table from each net to the elements that read it, and
 * find_nets floods outwards through that table. An element is known by its place in m_elements, so
 * the constructor has to fill that list in the very order in which for_each_input counts. The
 * circuit is held by reference and has to outlive the object.
 */
#include "host/simulate/gate_influence.h"

GATE_INFLUENCE::GATE_INFLUENCE(const GATE_CIRCUIT& circuit) : m_circuit(circuit) {
    for (const auto* cells : {&circuit.cells, &circuit.clock_cells}) {
        for (const GATE_CIRCUIT::CELL& cell : *cells) m_elements.push_back({cell.first_net, cell.net_count});
    }
    for (const GATE_CIRCUIT::REGISTER& reg : circuit.registers) m_elements.push_back({reg.net, 1});
    // A clear drives the net of its register, which then belongs to more than one element.
    for (const GATE_CIRCUIT::CLEAR& clear : circuit.clears)
        m_elements.push_back({circuit.registers[clear.item].net, 1});

    m_first_reader.resize(circuit.net_count + 1);
    for_each_input([this](GATE_CIRCUIT::PIN pin, unsigned) { ++m_first_reader[pin / 2 + 1]; });
    // The counts were put one place up, so the running sum tells where each row begins: 2, 0 and 1
    // readers become 0, 2, 2, 3, the last being the total.
    for (unsigned net = 0; net < circuit.net_count; ++net) m_first_reader[net + 1] += m_first_reader[net];
    m_readers.resize(m_first_reader.back());
    // The second pass moves these positions on while it fills the rows; m_first_reader itself has
    // to stay as it is.
    std::vector<unsigned> next = m_first_reader;
    for_each_input([&](GATE_CIRCUIT::PIN pin, unsigned element) { m_readers[next[pin / 2]++] = element; });
}

// Calls the action with each pin that an element follows, at once or with a clock, and the element's number.
template <class ACTION>
void GATE_INFLUENCE::for_each_input(ACTION action) const {
    unsigned element = 0;
    const auto add = [&](GATE_CIRCUIT::PIN pin) { action(pin, element); };
    const auto add_clock = [&](unsigned clock) {
        if (clock != GATE_CIRCUIT::NO_CLOCK) add(m_circuit.clocks[clock]);
    };
    for (const auto* cells : {&m_circuit.cells, &m_circuit.clock_cells}) {
        for (const GATE_CIRCUIT::CELL& cell : *cells) {
            for (unsigned i = 0; i < cell.pin_count; ++i) add(m_circuit.pins[cell.first_pin + i]);
            // A read depends on what either port writes, since both ports share one row of bits.
            if (cell.operation == GATE_CIRCUIT::READ_PORT_A || cell.operation == GATE_CIRCUIT::READ_PORT_B) {
                for (const GATE_CIRCUIT::RAM_PORT& port : m_circuit.rams[cell.item].ports) {
                    add(port.write_enable);
                    add_clock(port.write_clock);
                    for (const auto* bus : {&port.write_address, &port.write_data, &port.byte_enables}) {
                        for (const GATE_CIRCUIT::PIN pin : *bus) add(pin);
                    }
                }
            } else if (cell.operation == GATE_CIRCUIT::MODEL) {
                for (const auto& [number, pin] : m_circuit.instances[cell.item].input_pins) add(pin);
                for (const auto& [number, clock] : m_circuit.instances[cell.item].clocks) add_clock(clock);
            }
            ++element;
        }
    }
    for (const GATE_CIRCUIT::REGISTER& reg : m_circuit.registers) {
        for (const GATE_CIRCUIT::PIN pin : {reg.data, reg.enable, reg.sync_clear}) add(pin);
        add_clock(reg.clock);
        ++element;
    }
    for (const GATE_CIRCUIT::CLEAR& clear : m_circuit.clears) {
        add(clear.pin);
        ++element;
    }
}

std::vector<bool> GATE_INFLUENCE::find_nets(const std::vector<bool>& instances) const {
    std::vector<bool> is_reached(m_circuit.net_count);
    std::vector<unsigned> open;
    // Marking a net before it is queued lets it in just once, so that loops through registers come
    // to an end.
    const auto reach = [&](unsigned net) {
        if (is_reached[net]) return;
        is_reached[net] = true;
        open.push_back(net);
    };
    for (size_t i = 0; i < instances.size(); ++i) {
        if (!instances[i]) continue;
        for (const auto& [number, net] : m_circuit.instances[i].output_nets) reach(net);
    }
    while (!open.empty()) {
        const unsigned net = open.back();
        open.pop_back();
        for (unsigned r = m_first_reader[net]; r < m_first_reader[net + 1]; ++r) {
            const ELEMENT& element = m_elements[m_readers[r]];
            for (unsigned i = 0; i < element.net_count; ++i) reach(element.first_net + i);
        }
    }
    return is_reached;
}
