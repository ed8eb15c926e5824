#pragma once

#include <functional>

#include "host/samples/gate_design.h"
#include "host/synth/sutil_ram_check.h"

// The place of a sample memory in a design: how large it is, where its inputs come from, where its outputs go.
// At first that is pins of its own: "name_address[0]".
struct GATE_SITE {
    GATE_SITE(GATE_DESIGN& design, const std::string& name, GATE_SIGNAL clock);

    GATE_DESIGN& design;
    std::string name;
    GATE_SIGNAL clock;
    std::function<GATE_SIGNAL()> other_clock;
    int address_width = 4;
    int data_width = 8;
    std::function<GATE_BUS(const std::string& port, int width)> inputs;
    std::function<void(const std::string& port, const GATE_BUS& data)> outputs;

    GATE_SIGNAL input(const std::string& port) { return inputs(port, 1)[0]; }
};

// A memory as front ends leave it, or a near miss: logic that is almost one and has to stay as it is.
struct GATE_SAMPLE {
    enum KIND { RAM_GATE, REGISTER_BANK, ROM, SHIFT_REGISTER };

    const char* name;
    KIND kind;
    bool is_near_miss;                 // in family TESKA with the options of a new project
    RTL_UNINFERRED_RAM_REASON reason;  // that a refused RAM gate is reported with
    void (*build)(GATE_SITE& site);
};
const std::vector<GATE_SAMPLE>& gate_samples();
const GATE_SAMPLE* find_gate_sample(const std::string& name);  // null when there is none

// Gives the family a largest device that suits a filled design of so many gates.
void add_device_for_samples(DEV_FAMILY_ENUM family, size_t gate_count);

// What fill_with_samples put where.
struct GATE_SAMPLE_PLACE {
    std::string name;
    const GATE_SAMPLE* sample;
};
// Adds samples of random sizes amid ordinary logic until the design has so many gates. Equal seeds give equal
// designs. Nothing feeds back, so that what registers hold at first leaves in time. What a memory reads comes
// out at a pin that begins with its name. The clocks have a period that all paths meet.
std::vector<GATE_SAMPLE_PLACE> fill_with_samples(GATE_DESIGN& design, unsigned seed, size_t gate_count);
