#pragma once

#include "host/common/dev.h"
#include "host/gates/cdb_sgate_wysiwyg.h"

// Why a RAM gate did not become a memory block.
enum RTL_UNINFERRED_RAM_REASON {
    RTL_UNINFERRED_RAM_NONE = 0,
    RTL_UNINFERRED_RAM_OPTION_OFF = 1,
    RTL_UNINFERRED_RAM_SIZE = 2,
    RTL_UNINFERRED_RAM_FAMILY_WITHOUT_RAM = 3,
    RTL_UNINFERRED_RAM_LOGIC_RAMSTYLE = 4,
    RTL_UNINFERRED_RAM_ASYNCHRONOUS_WRITE = 5,
    RTL_UNINFERRED_RAM_WRITE_CLEARS = 6,
    RTL_UNINFERRED_RAM_MIXED_WRITE_SIGNALS = 7,
    RTL_UNINFERRED_RAM_STRICT_RECOGNITION = 8,
    RTL_UNINFERRED_RAM_ASYNCHRONOUS_READ = 9,
    RTL_UNINFERRED_RAM_READ_SIGNALS = 10,
    RTL_UNINFERRED_RAM_READ_DURING_WRITE = 11,
    RTL_UNINFERRED_RAM_BYTE_ENABLE_READ_DURING_WRITE = 12,
    RTL_UNINFERRED_RAM_NOT_IN_MLAB = 13,
    RTL_UNINFERRED_RAM_CONTENTS = 14,
    RTL_UNINFERRED_RAM_TOO_MANY_PORTS = 15
};

// In what a memory block differs from the logic that it replaces.
enum RTL_RAM_CHANGED_FUNCTIONALITY {
    RTL_RAM_UNCHANGED = 0,
    RTL_RAM_CHANGED_DUAL_CLOCK = 1,
    RTL_RAM_CHANGED_MRAM_POWER_UP = 2,
    RTL_RAM_CHANGED_READ_DURING_WRITE = 3
};

// Which shapes of port a memory block can take. Pass-through logic and clear emulation rely on
// every yes.
class SUTIL_RAM_LEGALITY_CHECKER {
public:
    // Block type 0 stands for the family's medium block.
    SUTIL_RAM_LEGALITY_CHECKER(DEV_FAMILY_ENUM, int block_type);

    bool byte_enable_is_legal(int width, int enables, int byte_size) const;
    bool mixed_width_ram_is_legal(int read_depth, int write_depth, int read_width, int write_width,
                                  int read_address_width, int write_address_width,
                                  bool has_byte_enables) const;

private:
    int m_block_type;
};

// What decides whether two RAM cells can share a physical block.
class SUTIL_RAM_PACKING_CHECKER_SLICE_INFO {
public:
    SUTIL_RAM_PACKING_CHECKER_SLICE_INFO() = default;

    int get_block_type() const { return m_block_type; }
    bool ram_mode_is(CDB_RAM_FLAG_ENUM, CDB_RAM_PORT_ENUM) const;
    int get_mixed_port_feed_through_mode() const { return m_mixed_port_feed_through_mode; }

    bool operator==(const SUTIL_RAM_PACKING_CHECKER_SLICE_INFO&) const = default;

private:
    friend class SUTIL_RAM_CHECKER_SGATE_PACKAGER;
    struct PORT {
        unsigned long long flags = 0;  // bit f for flag f
        int first_address = 0;
        int last_address = 0;
        bool operator==(const PORT&) const = default;
    };

    int m_block_type = 0;
    int m_mixed_port_feed_through_mode = 0;
    PORT m_ports[2];
};

// Reads RAM cells of the gate netlist for the packing check.
class SUTIL_RAM_CHECKER_SGATE_PACKAGER {
public:
    explicit SUTIL_RAM_CHECKER_SGATE_PACKAGER(DEV_FAMILY_ENUM) {}

    // A cell that is no RAM block gives an empty record.
    void package_sgate_data(CDB_SGATE_WYSIWYG* cell, SUTIL_RAM_PACKING_CHECKER_SLICE_INFO& info) const;
    // Every input but the data has the same source.
    bool all_non_datain_iterms_match(CDB_SGATE_WYSIWYG*, CDB_SGATE_WYSIWYG*) const;
};

class SUTIL_RAM_PACKING_CHECKER {
public:
    SUTIL_RAM_PACKING_CHECKER(DEV_BASIC_INFO*, bool) {}

    bool are_ram_slices_compatible(const SUTIL_RAM_PACKING_CHECKER_SLICE_INFO& a,
                                   const SUTIL_RAM_PACKING_CHECKER_SLICE_INFO& b) const {
        return a == b;
    }
};
