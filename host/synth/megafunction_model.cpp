/*
 * Builds the simulation model that fits an instance and keeps the numbering of its pins. `create`
 * picks the class by component type; the models enter their ports and read their parameters while
 * they are made, and what goes wrong is gathered as a complaint instead of stopping them. Inputs
 * and outputs are numbered separately, in the order of entry, and a pin's number is its index into
 * the vector of values.
 */
#include "host/synth/megafunction_model.h"

#include "host/gates/cdb_sgate_component.h"
#include "host/synth/lut_memory_model.h"
#include "host/synth/orvshift_taps_model.h"
#include "host/synth/orvsyncram_model.h"

namespace {

std::unique_ptr<MEGAFUNCTION_MODEL> make_model(CDB_SGATE_COMPONENT_TYPE type,
                                               MEGAFUNCTION_PARAMETERS& parameters, SIM_BIT uninitialized) {
    switch (type) {
        case CDB_SGATE_COMPONENT_ORVSYNCRAM:
        case CDB_SGATE_COMPONENT_ORVSYNCRAM_2:
            return std::make_unique<ORVSYNCRAM_MODEL>(parameters, uninitialized);
        case CDB_SGATE_COMPONENT_ORVDPRAM:
            // The two memories read without a clock don't get `uninitialized`; they start at 0
            // where no file says otherwise.
            return LUT_MEMORY_MODEL::make_orvdpram(parameters);
        case CDB_SGATE_COMPONENT_LPM_ROM:
            return LUT_MEMORY_MODEL::make_lpm_rom(parameters);
        case CDB_SGATE_COMPONENT_ORVSHIFT_TAPS:
            return std::make_unique<ORVSHIFT_TAPS_MODEL>(parameters, uninitialized);
        default:
            break;
    }
    parameters.complain("component type " + std::to_string(type) + " has no model");
    return nullptr;
}

}  // namespace

std::unique_ptr<MEGAFUNCTION_MODEL> MEGAFUNCTION_MODEL::create(const CDB_SGATE_COMPONENT* instance,
                                                               std::string* error, SIM_BIT uninitialized) {
    MEGAFUNCTION_PARAMETERS parameters(instance);
    std::unique_ptr<MEGAFUNCTION_MODEL> model =
        make_model(instance->get_component_type(), parameters, uninitialized);
    // Tested before the model is touched: it is null only together with a complaint, and after a
    // bad parameter it was built with a replacement value and must not be used.
    if (!parameters.get_complaint().empty()) {
        if (error) *error = instance->get_string_hpath() + ": " + parameters.get_complaint();
        return nullptr;
    }
    // Makes the outputs agree with the initial contents and the default inputs before the first
    // value is set.
    model->settle();
    return model;
}

int MEGAFUNCTION_MODEL::find(const std::vector<PORT>& ports, const std::string& name, int bit) {
    for (const PORT& port : ports) {
        // With `first` 4 and `width` 8, bit 3 is pin 7 and bit 8 gives -1, not the first pin of
        // the next port.
        if (port.name == name) return bit >= 0 && bit < port.width ? port.first + bit : -1;
    }
    return -1;
}

int MEGAFUNCTION_MODEL::find_input(const std::string& port, int bit) const {
    return find(m_input_ports, port, bit);
}

int MEGAFUNCTION_MODEL::find_output(const std::string& port, int bit) const {
    return find(m_output_ports, port, bit);
}

int MEGAFUNCTION_MODEL::add_input(const std::string& port, int width, SIM_BIT def) {
    // The size before growing is the number of bit 0: after a port of 4 bits, one of 8 gets pins 4
    // to 11. Only the new pins take the default.
    m_input_ports.push_back({port, static_cast<int>(m_inputs.size()), width});
    m_inputs.resize(m_inputs.size() + width, def);
    return m_input_ports.back().first;
}

int MEGAFUNCTION_MODEL::add_output(const std::string& port, int width) {
    m_output_ports.push_back({port, static_cast<int>(m_outputs.size()), width});
    m_outputs.resize(m_outputs.size() + width, SIM_0);
    return m_output_ports.back().first;
}
