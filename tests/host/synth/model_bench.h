#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <utility>
#include <variant>

#include "host/gates/cdb_sgate_component.h"
#include "host/synth/megafunction_model.h"

// Drives the model of one megafunction instance. Values are texts with the most significant bit
// first, "X" for an unknown one.
class MODEL_BENCH {
public:
    using PARAMETER = std::pair<const char*, std::variant<int, std::string>>;
    using PARAMETERS = std::vector<PARAMETER>;

    // A parameter of `more` replaces one of the same name.
    MODEL_BENCH(CDB_SGATE_COMPONENT_TYPE type, const PARAMETERS& parameters, const PARAMETERS& more = {})
        : m_instance(type) {
        for (const auto& [name, value] : parameters) m_instance.set_parameter(name, value);
        for (const auto& [name, value] : more) m_instance.set_parameter(name, value);
        m_model = MEGAFUNCTION_MODEL::create(&m_instance, &m_error);
    }

    MODEL_BENCH& set(const std::string& port, const std::string& value) {
        for (size_t i = 0; i < value.size(); ++i) {
            const int input = m_model->find_input(port, value.size() - 1 - i);
            EXPECT_GE(input, 0) << port;
            m_model->set_input(input, value[i] == 'X' ? SIM_X : value[i] == '1' ? SIM_1 : SIM_0);
        }
        m_model->settle();
        return *this;
    }

    // Edges of several clocks at one instant.
    MODEL_BENCH& clock(std::initializer_list<const char*> clocks) {
        std::vector<int> inputs;
        for (const char* clock : clocks) inputs.push_back(m_model->find_input(clock, 0));
        m_model->clock_edges(inputs);
        return *this;
    }

    std::string get(const std::string& port) const {
        std::string value;
        for (int bit = 0; m_model->find_output(port, bit) >= 0; ++bit) {
            value.insert(value.begin(), "01X"[m_model->get_output(m_model->find_output(port, bit))]);
        }
        return value;
    }

    MEGAFUNCTION_MODEL* get_model() const { return m_model.get(); }  // null when the instance was refused
    const std::string& get_error() const { return m_error; }

private:
    CDB_SGATE_COMPONENT m_instance;
    std::string m_error;
    std::unique_ptr<MEGAFUNCTION_MODEL> m_model;
};
