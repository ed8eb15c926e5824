#pragma once

#include <list>
#include <string>

#include "host/atoms/cdb_atom_node.h"
#include "host/atoms/cga.h"
#include "host/common/dev.h"

class CDB_CHIP_DB_ENTRY;
class FIO_PATH;

// The register stages and modes of DSP blocks, which are stored with the atom. Level 0 is a port's
// input register; levels 1 and 2 are the inner pipelines, which all ports share.
class CUT_MAC_UNIFIED_UTIL {
public:
    // Slots of the port; 0 for a port that the block lacks.
    int get_input_port_width(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port) const;
    int get_output_port_width(const CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port) const;

    CDB_MAC_CLK_ENUM get_input_port_clock(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port, int level) const;
    bool is_input_port_registered(const CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port, int level) const;
    void set_input_port_clock(CDB_ATOM_NODE* mac, DB_INPUT_PORT_TYPE port, CDB_MAC_CLK_ENUM clock, int level);
    CDB_MAC_CLK_ENUM get_output_port_clock(const CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port) const;
    bool is_output_port_registered(const CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port) const;
    void set_output_port_clock(CDB_ATOM_NODE* mac, DB_OUTPUT_PORT_TYPE port, CDB_MAC_CLK_ENUM clock);

    static constexpr int ASYNC_CLEAR_TYPE = 2;  // every other is synchronous
    int get_clear_type(const CDB_ATOM_NODE* mac) const;
    void set_clear_type(CDB_ATOM_NODE* mac, int type);
    int get_basic_mode(const CDB_ATOM_NODE* mac) const;  // 0 = plain, 4 = 18x18 plus 36, 5 = systolic
    void set_basic_mode(CDB_ATOM_NODE* mac, int mode);
    // A result also enters, or comes from, the cascade chain.
    bool is_chainout_adder_used(const CDB_ATOM_NODE* mac) const;
    bool is_chainout_accum_used(const CDB_ATOM_NODE* mac) const;
    void set_chainout(CDB_ATOM_NODE* mac, bool adder, bool accum);
};

// Which part of the user's memory a LUTRAM atom holds.
class CUT_RAM_UTIL {
public:
    static std::string get_logical_name(const CDB_ATOM_NODE* lutram);
    static std::string get_mif_filename(const CDB_ATOM_NODE* lutram);
    static int get_logical_width(const CDB_ATOM_NODE* lutram, int);
    static int get_logical_depth(const CDB_ATOM_NODE* lutram, int);
    static int get_first_bit_number(const CDB_ATOM_NODE* lutram, int);
};

// The same as a record that stays with the atom for dumps.
class CDB_RAM_SLICE_INFO {
public:
    CDB_RAM_SLICE_INFO(const std::string& name, const std::string& mif, int width, int depth, int first_word,
                       int last_word, int first_bit, int, const void*, CDB_ATOM_NETLIST*)
        : name(name),
          mif(mif),
          width(width),
          depth(depth),
          first_word(first_word),
          last_word(last_word),
          first_bit(first_bit) {}

    std::string name;
    std::string mif;  // memory-initialisation file, may be empty
    int width;
    int depth;
    int first_word;
    int last_word;
    int first_bit;
};

class CUT_LCELL_UTIL {
public:
    static int max_lutmask_inputs(DEV_FAMILY_ENUM);
    static bool is_arithmetic(const CDB_ATOM_NODE* lut);  // it uses a port of the carry chain
};

// Not null for a lookup table that drives one of its own data inputs.
const void* cut_get_atom_latch_info(const CDB_ATOM_NODE* atom);

// Writes a netlist as text. Equal netlists give equal files.
class CUT_ATOM_DUMPER {
public:
    explicit CUT_ATOM_DUMPER(CDB_CHIP_DB_ENTRY*) {}
    // False, with an error message, when the file can't be written.
    bool dump_atom_netlist(const FIO_PATH& path, CDB_ATOM_NETLIST* netlist, bool);
};

// A parameter of a cell as it appears in Verilog dumps.
struct CUT_ATOM_PARAMETER {
    enum TYPE : int { INTEGER = 1, STRING, HEXADECIMAL, BOOLEAN, BINARY };

    std::string name;
    int type = INTEGER;
    int int_value = 0;
    std::string string_value;
    bool bool_value = false;
};
extern const char* const WYS_DV_LCELL_LUT_MASK;

class CUT_UTIL {
public:
    CUT_UTIL(DEV_FAMILY_ENUM, void*) {}
};

class CUT_PARAMETER_UTIL {
public:
    explicit CUT_PARAMETER_UTIL(CUT_UTIL*) {}
    void get_parameter_list(const CDB_ATOM_NODE* atom, std::list<CUT_ATOM_PARAMETER>* out, bool, bool);
};
