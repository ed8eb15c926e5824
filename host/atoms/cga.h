#pragma once

#include <string>

class CDB_ATOM_NODE;
class KTL_BOOL_VECTOR;
class KTL_ENUM_BASE;

// Parameter ids. Each type of value has ids of its own.
enum CGA_BOOL_DATA_ENUM : int {
    CGA_FF_BYPASS = 5,         // the register may not move
    CGA_OPEN_PORT_VALUE = 45,  // what an open port of type 190 reads
    CGA_FF_POWER_UP_DONT_CARE = 239,
};
enum CGA_ENUM_DATA_ENUM : int {
    CGA_LUTRAM_MODE = 29,
    CGA_FF_PULSE_WIDTH = 72,       // TDC_PULSE_WIDTH_ENUM
    CGA_MAC_FIRST_PIPELINE = 179,  // this and the following: CDB_MAC_CLK_ENUM
    CGA_MAC_SECOND_PIPELINE = 180,
    CGA_MAC_FIRST_ACCUMULATE = 183,
    CGA_MAC_FIRST_LOAD_CONST = 169,
    CGA_MAC_SECOND_ACCUMULATE = 184,
    CGA_MAC_SECOND_LOAD_CONST = 170,
};
enum CGA_INT_DATA_ENUM : int {
    CGA_FF_PULSE_WIDTH_COMPANION = 120,  // reset together with the pulse width
    CGA_LUTRAM_LOGICAL_DEPTH = 126,      // words of the whole memory
    CGA_LUTRAM_LOGICAL_WIDTH = 127,      // its columns
    CGA_LUTRAM_ADDRESS_BITS = 128,
    CGA_LUTRAM_FIRST_BIT = 129,  // the column that this atom holds
    CGA_LUTRAM_FIRST_WORD = 130,
    CGA_LUTRAM_LAST_WORD = 131,
};
enum CGA_STRING_DATA_ENUM : int { CGA_LUTRAM_INIT_FILE = 1 };
enum CGA_INAME_DATA_ENUM : int { CGA_LUTRAM_LOGICAL_NAME = 5 };
enum CGA_CONTENT_BITS_ENUM : int { CGA_LUTRAM_CONTENTS = 0 };  // bit A is word A
enum CGA_CONFIG_BITS_ENUM : int { CGA_LUTRAM_CONFIG = 0 };

// Which clock, with its enable, a register stage of a DSP block uses.
enum CDB_MAC_CLK_ENUM : int { CDB_MAC_CLK_NONE, CDB_MAC_CLK_0, CDB_MAC_CLK_1, CDB_MAC_CLK_2 };

// How wide a register's clock pulse must be. A LAB has two wide clocks and one extra wide one.
enum TDC_PULSE_WIDTH_ENUM : int {
    TDC_PULSE_WIDTH_NONE = 0,
    TDC_PULSE_WIDTH_WIDE = 2,
    TDC_PULSE_WIDTH_EXTRA_WIDE = 3,
};

// Typed parameters of atoms, kept with the atom. A getter answers false, and leaves the value
// alone, when nothing was set.
class CGA_INTERFACE {
public:
    bool get_bool_data(const CDB_ATOM_NODE* atom, int id, bool* value) const;
    bool get_enum_data(const CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, KTL_ENUM_BASE& value) const;
    bool get_int_data(const CDB_ATOM_NODE* atom, int id, int* value) const;
    bool get_string_data(const CDB_ATOM_NODE* atom, int id, std::string* value) const;
    bool get_iname_data(const CDB_ATOM_NODE* atom, int id, unsigned* value) const;
    const KTL_BOOL_VECTOR* get_content_bits(const CDB_ATOM_NODE* atom, int id) const;  // null = not set
    const KTL_BOOL_VECTOR* get_config_bits(const CDB_ATOM_NODE* atom, int id) const;

    void set_bool_data(CDB_ATOM_NODE* atom, int id, bool value);
    void set_enum_data(CDB_ATOM_NODE* atom, CGA_ENUM_DATA_ENUM id, int value);
    void set_int_data(CDB_ATOM_NODE* atom, int id, int value);
    void set_string_data(CDB_ATOM_NODE* atom, int id, const std::string& value);
    void set_iname_data(CDB_ATOM_NODE* atom, int id, unsigned value);
    void set_content_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value);
    void set_config_bits(CDB_ATOM_NODE* atom, int id, const KTL_BOOL_VECTOR& value);
};

CGA_INTERFACE* cga_current_interface();  // never null

bool cut_cga_get_bool_data(const CDB_ATOM_NODE* atom, int id, bool when_unset);
