#pragma once

#include <array>
#include <string>

#include "host/samples/gate_design.h"

// All that can vary about a RAM and the registers around it. The default is a plain simple dual port that
// is not read synchronously yet: give it address or output registers.
struct RAM_PLAN {
    // Registers with equal numbers share a signal: pins clk0, clk1, en0, en1, clear.
    struct REGISTERS {
        bool exist = false;
        int clock = 0;
        int enable = NONE;  // or NOT_WRITING
        bool clear = false;
    };
    static constexpr int NONE = -1;
    static constexpr int NOT_WRITING = 2;  // the inverse of the port's write enable

    // Pins of port A: we_a, wa_a, d_a, be_a, ra_a and the output q_a.
    struct PORT {
        bool writes = true;
        bool reads = true;
        int write_clock = 0;
        int byte_enables = 0;
        // A side is 2^n times as wide as the RAM's word, and has n address bits less.
        int write_wider = 0;
        int read_wider = 0;
        int reads_at = NONE;  // the port whose write address is the read address too
        REGISTERS address = {};
        bool address_in_gate = false;  // the gate holds those registers
        REGISTERS output = {};
        bool own_pass_through = false;  // multiplexers before the output registers show what is written
        int unused_bit = NONE;
    };

    int address_bits = 3;
    int width = 4;
    PORT a = {};
    PORT b = {.writes = false, .reads = false};  // a true dual port when it does anything
    // [reading port][writing port]
    std::array<std::array<CDB_RAM_READ_DURING_WRITE_BEHAVIOR, 2>, 2> behavior = {};
    int contents_wider = NONE;       // a file, with words 2^n times as wide as the RAM's
    bool lacks_top_quarter = false;  // of its words, and is never addressed there
    int idle_read_bits = 0;          // high address bits at GND, beyond those of the write side
    int block_type = CDB_RAM_BLOCK_AUTO;
    bool is_register_bank = false;  // in place of a gate; port A only, one width, no contents
    bool holds_by_mux = false;      // the bank's words do, in place of a clock enable for each
    bool is_zeroed = false;         // all registers are declared to start at 0
    bool inverts_inputs = false;
    bool feeds_back = false;  // bit 0 of port A's write data is its registered output

    static RAM_PLAN random(unsigned seed);
    std::string describe() const;
    // An output can change with the write clock. No block does that when another clock reads.
    bool sees_writes_at_once() const;

    // Adds the RAM "mem", or one of that name; null for a register bank. The two ports never write one
    // word at once: no block promises anything for that.
    CDB_SGATE_SYNCHRONOUS_RAM* build(GATE_DESIGN& design, const std::string& name = "mem") const;
};
