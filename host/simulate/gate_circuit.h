#pragma once

#include <string>
#include <vector>

#include "host/gates/cdb_sgate_ram.h"
#include "host/synth/megafunction_model.h"

class CDB_SGATE_COMPONENT;
class CDB_SGATE_NETLIST;

// What a gate netlist computes, as plain data: cells, registers and memories joined by numbered nets.
// Made at one moment, it stays as it is while the netlist is edited.
struct GATE_CIRCUIT {
    // A net or its complement: twice the net's number, plus 1 for the complement. Net 0 is constant 0.
    using PIN = unsigned;
    static constexpr PIN ZERO = 0;
    static constexpr PIN ONE = 1;
    static constexpr unsigned NO_CLOCK = ~0u;

    // Brings its nets up to date from its pins, which also say what has to be evaluated before it.
    enum OPERATION : unsigned char {
        AND,
        OR,
        XOR,
        ANY_VALUE,  // unknown
        WIDE_MUX,   // select bits, then data
        DECODER,
        ADD,  // two operands as wide as the result
        SUBTRACT,
        MULTIPLY,     // the last one that depends on its pins alone
        LATCH,        // data, enable, clears
        STORE,        // contents of RAM `item` that change without a clock
        READ_PORT_A,  // of RAM `item`
        READ_PORT_B,
        MODEL  // of megafunction `item`
    };
    struct CELL {
        OPERATION operation;
        unsigned item;       // which RAM or megafunction; of a multiplexer, the number of select bits
        unsigned first_pin;  // in `pins`
        unsigned pin_count;
        unsigned first_net;
        unsigned net_count;
    };

    // `clock` counts in `clocks`, here and below.
    struct REGISTER {
        unsigned net;
        unsigned clock;
        PIN data;
        PIN enable;
        PIN sync_clear;
        SIM_BIT power_up;  // unknown when nobody stated it
    };
    struct CLEAR {
        unsigned item;  // which register it empties at once
        PIN pin;
    };

    struct RAM_PORT {
        unsigned write_clock = NO_CLOCK;  // none for an asynchronous RAM
        PIN write_enable = ZERO;
        std::vector<PIN> write_address;
        std::vector<PIN> write_data;
        std::vector<PIN> byte_enables;
        // The next write to come: of an asynchronous RAM, what its write registers will hold.
        PIN next_write_enable = ZERO;
        std::vector<PIN> next_write_address;

        unsigned read_clock = NO_CLOCK;  // of the registers that the read address comes from
        std::vector<PIN> read_address;
        unsigned read_width = 0;
        // What the port shows of a word that a port is about to write. Of no effect, except "don't care",
        // in an asynchronous RAM.
        CDB_RAM_READ_DURING_WRITE_BEHAVIOR read_during_write[2] = {};  // of port A, of port B
    };
    struct RAM {
        RAM_PORT ports[2];
        bool is_synchronous = false;
        PIN clear = ZERO;  // while it is 1, the contents are those of the file, or else 0
        // At power-up: one row of bits for all ports, bit d of word w at w * width + d. Unknown without a file.
        std::vector<SIM_BIT> contents;
    };

    struct INSTANCE {
        // First the number that the model has for it, then its pin, its net or its clock.
        using CONNECTIONS = std::vector<std::pair<int, unsigned>>;
        const CDB_SGATE_COMPONENT* component;
        CONNECTIONS input_pins;
        CONNECTIONS output_nets;
        CONNECTIONS clocks;
    };

    struct INPUT {
        std::string name;
        unsigned net;
        unsigned clock_net;  // what clocks see of it, 0 for an input that moves none
        bool is_clock;       // drives clock inputs without logic in between
        bool is_data;        // acts without a clock edge
    };
    struct OUTPUT {
        std::string name;
        PIN pin;
    };

    explicit GATE_CIRCUIT(CDB_SGATE_NETLIST* netlist);

    std::string error;  // why the netlist can't be simulated, "" when it can

    unsigned net_count = 1;
    std::vector<PIN> pins;
    std::vector<CELL> cells;     // each after those that it depends on, as far as there are no loops
    unsigned control_cells = 0;  // how many come first because clocks, clears or cells with a state see them
    bool has_loops = false;
    std::vector<REGISTER> registers;
    std::vector<CLEAR> clears;
    std::vector<RAM> rams;
    std::vector<INSTANCE> instances;
    std::vector<INPUT> inputs;
    std::vector<OUTPUT> outputs;

    // Clocks have cells and nets of their own, so that everything that a clock edge stores is seen as it
    // was before the edge, even where a clock is used as data.
    std::vector<PIN> clocks;
    std::vector<CELL> clock_cells;
};
