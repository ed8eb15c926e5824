#pragma once

#include <memory>
#include <string>
#include <vector>

class CDB_SGATE_COMPONENT;

// Value of one signal in a simulation: 0, 1 or unknown.
enum SIM_BIT : unsigned char { SIM_0, SIM_1, SIM_X };

// What a megafunction instance (`orvsyncram`, `orvdpram`, `lpm_rom`, `orvshift_taps`) does in a
// cycle simulator. A model keeps its own copy of its inputs, so that the order in which a
// simulator visits models and registers does not matter:
//   - `settle` after the inputs have changed: brings up to date what follows them without a clock;
//   - `clock_edges` once an instant, before any input gets its value from after the edge.
//     Outputs show the new state at once.
class MEGAFUNCTION_MODEL {
public:
    // Reads the instance's parameters, connected ports and memory file. Null, with the reason in
    // `error`, for a component without a model, a bad parameter or a memory file that can't be used.
    // A block that promises nothing at power-up starts with `uninitialized` in every bit.
    static std::unique_ptr<MEGAFUNCTION_MODEL> create(const CDB_SGATE_COMPONENT* instance, std::string* error,
                                                      SIM_BIT uninitialized = SIM_X);
    virtual ~MEGAFUNCTION_MODEL() = default;

    // Pins have numbers; -1 when the megafunction has no such port or bit. Inputs that are never
    // set keep the default of their port.
    int find_input(const std::string& port, int bit) const;
    int find_output(const std::string& port, int bit) const;

    void set_input(int input, SIM_BIT value) { m_inputs[input] = value; }
    SIM_BIT get_output(int output) const { return m_outputs[output]; }

    // Some output follows this input without a clock edge: a path for the order of evaluation.
    virtual bool is_combinational(int input) const = 0;

    virtual void settle() = 0;
    virtual void clock_edges(const std::vector<int>& rising_inputs) = 0;

    // Every port that reads has loaded a word since power-up. Until then a memory block shows 0,
    // whatever the logic showed that it replaces.
    virtual bool has_been_read() const { return true; }

protected:
    // Enters a port of `width` bits and returns the number of bit 0; the others follow it.
    int add_input(const std::string& port, int width, SIM_BIT def);
    int add_output(const std::string& port, int width);

    std::vector<SIM_BIT> m_inputs;
    std::vector<SIM_BIT> m_outputs;

private:
    struct PORT {
        std::string name;
        int first;
        int width;
    };
    static int find(const std::vector<PORT>& ports, const std::string& name, int bit);

    std::vector<PORT> m_input_ports;
    std::vector<PORT> m_output_ports;
};
