#pragma once

// Port numbers of atoms and of synthesis gates. Callers compute with them (DB_DATAA + i), and
// one number may name one port of an atom and another one of a gate.
enum DB_INPUT_PORT_TYPE : int {
    // Atoms; registers, latches and multiplexers among the gates use the same.
    DB_CIN = 2,
    DB_ACLR = 6,
    DB_CLOCK = 7,
    DB_ENA = 8,
    DB_DATAA = 12,  // LUT data A to H; data 0 and 1 of a multiplexer gate
    DB_DATAB = 13,
    DB_DATAC = 14,
    DB_DATAD = 15,
    DB_DATAE = 16,
    DB_DATAF = 17,
    DB_DATAG = 18,
    DB_DATAH = 19,
    DB_DATAIN = 20,  // register or latch data
    DB_OE = 22,
    DB_SCLR = 30,
    DB_SDATA = 32,
    DB_SLOAD = 33,
    DB_CLK0 = 35,  // LUTRAM clocks and their enables
    DB_CLK1 = 36,
    DB_ENA0 = 41,
    DB_ENA1 = 42,
    DB_PORTA_DATAIN = 83,  // LUTRAM data and addresses
    DB_WRITE_ADDRESS = 109,
    DB_READ_ADDRESS = 110,
    DB_WRITE_ENABLE = 173,
    DB_SCANIN = 244,
    DB_SHAREIN = 273,
    DB_AX = 408,  // DSP data
    DB_AY = 409,
    DB_BX = 410,
    DB_BY = 411,
    DB_PIN_IN = 20000,

    // Gates only.
    DB_RESERVED_0 = 0,  // of a register, idle at VCC
    DB_RESERVED_1 = 1,  // of a register, idle at GND
    DB_LATCH_ENABLE = 21,
    DB_ACLR2 = 27,
    DB_MUX_SELECT = 55,

    // RAM gates and RAM cells of synthesis.
    DB_PORT_A_WRITE_DATA = 20,
    DB_PORT_A_WRITE_ENABLE = 34,
    DB_PORT_A_WRITE_CLOCK = 35,
    DB_PORT_A_READ_CLOCK = 36,  // of the registers of the read address, as are the next two
    DB_PORT_A_READ_CLEAR = 40,
    DB_PORT_A_READ_CLOCK_ENABLE = 42,
    DB_PORT_A_WRITE_ADDRESS = 37,
    DB_PORT_A_READ_ADDRESS = 38,
    DB_PORT_A_WRITE_CLEAR = 39,
    DB_PORT_A_BYTE_ENABLE = 173,
    DB_PORT_B_WRITE_DATA = 95,
    DB_PORT_B_WRITE_ENABLE = 102,
    DB_PORT_B_WRITE_CLOCK = 96,
    DB_PORT_B_READ_CLOCK = 97,
    DB_PORT_B_READ_CLEAR = 99,
    DB_PORT_B_READ_CLOCK_ENABLE = 101,
    DB_PORT_B_WRITE_ADDRESS = 104,
    DB_PORT_B_READ_ADDRESS = 105,
    DB_PORT_B_WRITE_CLEAR = 98,
    DB_PORT_B_BYTE_ENABLE = 174,

    DB_MAX_INPUT_PORT_TYPE = 27938  // no port
};

enum DB_OUTPUT_PORT_TYPE : int {
    DB_COUT = 0,
    DB_PORT_A_DATA_OUT = 3,  // RAM gates
    DB_SUM_OUT = 8,
    DB_COMB_OUT = 9,
    DB_REG_OUT = 10,
    DB_PORT_B_DATA_OUT = 42,  // LUTRAM atoms and RAM gates
    DB_SCANOUT = 223,
    DB_SHAREOUT = 252,
    DB_RESULTA = 363,  // DSP results
    DB_RESULTB = 364,
    DB_PIN_OUT = 20000,

    DB_MAX_OUTPUT_PORT_TYPE = 31236  // no port
};
