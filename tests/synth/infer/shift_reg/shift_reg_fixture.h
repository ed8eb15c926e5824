#pragma once

#include <gmock/gmock.h>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "host/synth/ssc_timing.h"
#include "synth/infer/shift_reg/opt_shift_reg_candidate.h"
#include "tests/synth/infer/support/inference_run.h"

using SHAPES = std::vector<std::string>;  // each "width taps distance"

// A design with a clock, and the means to put chains into it. How many registers stay outside a chain is settled
// once a process, so a test keeps to one family and one way of leaving them out.
struct CHAIN_DESIGN : GATE_DESIGN {
    explicit CHAIN_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_MORPA, const std::string& device = "AUTO")
        : GATE_DESIGN(family, device) {}

    // The gates in a row, which pass the signal on.
    GATE_SIGNAL through_gates(GATE_SIGNAL signal, int gates) {
        for (int i = 0; i < gates; ++i) signal = and_gate({signal});
        return signal;
    }

    // A register that no chain can take.
    GATE_SIGNAL fixed_reg(const std::string& name, GATE_SIGNAL data, GATE_SIGNAL clock) {
        const GATE_SIGNAL q = reg(name, data, {clock});
        static_cast<CDB_SGATE_DFF*>(q.gate())->set_preserved(true);
        return q;
    }
    GATE_SIGNAL fixed_reg(const std::string& name, GATE_SIGNAL data) { return fixed_reg(name, data, clk); }

    // Runs of registers "name[0]", "name[1]", ... from a pin, with an output behind each. Fixed registers and
    // gates stand between them and the pins.
    struct ENDS {
        int gates_before = 0;
        int gates_behind = 0;
    };
    GATE_BUS chain(const std::string& name, const std::vector<int>& runs, ENDS ends,
                   GATE_CONTROLS controls = {}) {
        if (controls.clock.is_open()) controls.clock = clk;
        GATE_SIGNAL data = through_gates(fixed_reg(name + "_in", input(name + "_d")), ends.gates_before);
        GATE_BUS registers;
        for (int length : runs) {
            for (int i = 0; i < length; ++i) {
                data = registers.emplace_back(
                    reg(name + "[" + std::to_string(registers.size()) + "]", data, controls));
            }
            const std::string tap = name + "_tap" + std::to_string(registers.size());
            output(tap + "_y", fixed_reg(tap, through_gates(data, ends.gates_behind), controls.clock));
        }
        return registers;
    }
    GATE_BUS chain(const std::string& name, const std::vector<int>& runs) {
        return chain(name, runs, ENDS());
    }

    // Chains "name0", "name1", ... of one shape.
    void chains(const std::string& name, int width, const std::vector<int>& runs, ENDS ends = {0, 0}) {
        for (int bit = 0; bit < width; ++bit) chain(name + std::to_string(bit), runs, ends);
    }

    void allow_any_size() { run.set_option("", ACF_ANY_SHIFT_REGISTER_SIZE, true); }

    OPT_SHIFT_REG_CANDIDATE& find_candidate() {
        run.find_shift_registers();
        EXPECT_EQ(run.candidates.size(), 1u);
        return static_cast<OPT_SHIFT_REG_CANDIDATE&>(*run.candidates.at(0));
    }

    // Converts the candidates, and expects the design to do what it did.
    SHAPES convert() {
        run.convert();
        EXPECT_EQ(run.find_difference(), "");
        return run.get_values({"WIDTH", "NUMBER_OF_TAPS", "TAP_DISTANCE"});
    }

    SHAPES infer() {
        run.find_shift_registers();
        return convert();
    }

    GATE_SIGNAL clk = input("clk");
    INFERENCE_RUN run{*this};
};
