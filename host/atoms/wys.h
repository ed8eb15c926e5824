#pragma once

#include "host/common/dev.h"

// The cells of the device as they appear in Verilog.
enum CDB_WYSIWYG_TYPE : int {
    CDB_WYSIWYG_LCELL,
    CDB_WYSIWYG_FF,
    CDB_WYSIWYG_LUTRAM,
    CDB_WYSIWYG_MAC,
    CDB_WYSIWYG_RAM,
    CDB_WYSIWYG_IO,
    CDB_WYSIWYG_BOX,
};

// One port of a cell.
struct CDB_WYSIWYG_PORT_MAP {
    int port_type;
    int direction;  // 0 = input, 1 = output
    int width;
    bool is_unwritten;
    bool get_default_value(int bit) const;  // what an open pin reads
};

class WYS_INFO {
public:
    static const CDB_WYSIWYG_PORT_MAP* get_port_map(CDB_WYSIWYG_TYPE type, int);
    static int get_port_map_size(CDB_WYSIWYG_TYPE type, int);
    static const char* get_wysiwyg_string_name(CDB_WYSIWYG_TYPE type, DEV_FAMILY_ENUM);
    // False: what an open port reads is left to the writer of the dump.
    static bool has_explicit_default_values(CDB_WYSIWYG_TYPE type, int);
};

class DBS_TRANSLATOR {
public:
    static const char* get_debug_string_name(int basic_type);
};
