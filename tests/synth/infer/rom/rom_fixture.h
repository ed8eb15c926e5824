/*
 * Builds designs whose read-only tables are either multiplexers over constants or a RAM gate
 * without a write side, then runs ROM recognition on them. A test adds tables and registers first,
 * adjusts the family in run if it needs to, and calls infer last, which finds, converts and reads
 * back the parameters of the result. All contents come from one generator, so the order in which
 * tables are built decides what they hold.
 */
#pragma once

#include <gmock/gmock.h>

#include <random>

#include "host/common/cfg.h"
#include "host/common/cmp.h"
#include "host/common/hdb.h"
#include "tests/synth/infer/support/inference_run.h"

// A design with a clock, and the means to put tables into it.
struct ROM_DESIGN : GATE_DESIGN {
    explicit ROM_DESIGN(DEV_FAMILY_ENUM family = DEV_FAMILY_TESKA) : GATE_DESIGN(family) {}

    // A multiplexer with random constants for each data bit.
    GATE_BUS table(const std::string& name, const GATE_BUS& address, int width) {
        GATE_BUS data;
        for (int bit = 0; bit < width; ++bit) {
            // Each data bit gets its own set of 2^n constants: 3 address bits make 8 words.
            GATE_BUS words(1 << address.size());
            for (GATE_SIGNAL& word : words) word = GATE_SIGNAL::constant(random() % 2);
            data.push_back(wide_mux(name + std::to_string(bit), address, words));
        }
        return data;
    }

    CDB_SGATE_SYNCHRONOUS_RAM* rom_gate(const std::string& name, const GATE_BUS& address, int width,
                                        const GATE_CONTROLS& read_controls = {}) {
        auto* gate =
            ram(name, {.read_address = address, .read_width = width, .read_controls = read_controls});
        set_contents(gate, [this](unsigned, unsigned) { return random() % 2; });
        return gate;
    }

    // Pins, a table and its output registers.
    GATE_BUS registered_table(const std::string& name, int address_width, int width) {
        const GATE_BUS q = regs(name + "_q", table(name, inputs(name + "_a", address_width), width), {clk});
        outputs(name + "_y", q);
        return q;
    }

    void use_lpm_roms() {
        // Call this before infer, which picks the parameter names to read by the same flag.
        run.family.supports_orvsyncram = run.family.supports_second_sync_ram = false;
        run.family.infers_block_roms = false;
        run.family.infers_lpm_roms = true;
    }

    // Answers each ROM's address width and data width.
    std::vector<std::string> infer() {
        run.find_roms();
        run.convert();
        if (run.family.infers_lpm_roms) return run.get_values({"LPM_WIDTHAD", "LPM_WIDTH"});
        return run.get_values({"WIDTHAD_A", "WIDTH_A"});
    }

    GATE_SIGNAL clk = input("clk");
    INFERENCE_RUN run{*this};
    // It starts from the default seed, so each design draws the same sequence and a failure can be
    // repeated.
    std::mt19937 random;
};
