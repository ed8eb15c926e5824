#pragma once

#include <cstdint>
#include <string>
#include <vector>

class CDB_ATOM_NETLIST;

// What an atom netlist computes, as plain data: tables, registers and memories joined by numbered nets.
// Made at one moment, it stays as it is while the netlist is edited.
struct ATOM_CIRCUIT {
    // A net or its complement: twice the net's number, plus 1 for the complement. Net 0 is constant 0.
    using PIN = unsigned;
    static constexpr PIN ZERO = 0;
    static constexpr PIN ONE = 1;

    // A net as a function of up to six others: bit i of `values` holds for input k being bit k of i.
    struct TABLE {
        uint64_t values;
        unsigned inputs[6];
        unsigned input_count;
        unsigned net;
    };
    // `clear` empties the register at once, `clock` counts in `clocks`.
    struct REGISTER {
        unsigned net;
        unsigned clock;
        PIN data;
        PIN enable;
        PIN clear;
    };
    // Words of one bit. The address registers are among `registers`.
    struct MEMORY {
        unsigned net;  // the word at the read address
        unsigned clock;
        PIN data;
        PIN write_enable;
        std::vector<PIN> write_address;
        std::vector<PIN> read_address;
        std::vector<bool> contents;
    };
    struct INPUT {
        std::string name;
        unsigned net;
        unsigned clock_net;  // what clocks see of it, 0 for an input that is no clock
    };
    struct OUTPUT {
        std::string name;
        PIN pin;
        bool is_clock;  // tells something only while clocks are high
    };

    explicit ATOM_CIRCUIT(CDB_ATOM_NETLIST* netlist);

    unsigned net_count = 1;
    std::vector<TABLE> tables;    // each after those that it depends on, as far as there are no loops
    unsigned control_tables = 0;  // how many come first because clocks or clears see them
    std::vector<REGISTER> registers;
    std::vector<MEMORY> memories;
    std::vector<INPUT> inputs;
    std::vector<OUTPUT> outputs;
    bool has_loops = false;

    // Clocks have tables of their own, so that a register sees its data as it was before the edge even
    // where a clock is used as data.
    std::vector<PIN> clocks;
    std::vector<TABLE> clock_tables;
    bool has_clocks_as_data = false;  // or as clears
};
