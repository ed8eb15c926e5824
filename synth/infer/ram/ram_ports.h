#pragma once

#include <array>
#include <vector>

#include "synth/infer/ram_secondary_signals.h"

// The two sides of a RAM's port as recognition sees them. Every terminal belongs to the netlist.

using RAM_ITERMS = std::vector<CDB_SGATE_ITERM*>;
using RAM_OTERMS = std::vector<CDB_SGATE_OTERM*>;

inline constexpr CDB_RAM_PORT_ENUM PORT_A = CDB_RAM_PORT_A;
inline constexpr CDB_RAM_PORT_ENUM PORT_B = CDB_RAM_PORT_B;
inline constexpr std::array BOTH_PORTS = {PORT_A, PORT_B};

inline CDB_RAM_PORT_ENUM other_port(CDB_RAM_PORT_ENUM port) {
    return port == PORT_A ? PORT_B : PORT_A;
}

// Data, byte enables or an address, on both sides of the registers that may hold it.
struct RAM_BUS {
    RAM_ITERMS iterm_vec;        // behind the registers; empty when those are inside the gate
    RAM_ITERMS dff_d_iterm_vec;  // in front of them; empty without registers
    RAM_SECONDARY_SIGNALS dff_signals;

    bool is_registered() const { return dff_signals.is_clock_connected(); }
    bool is_registered_inside() const { return is_registered() && iterm_vec.empty(); }
    // What a memory takes that absorbs the registers, and what the gate itself is connected to.
    const RAM_ITERMS& get_outermost() const { return dff_d_iterm_vec.empty() ? iterm_vec : dff_d_iterm_vec; }
    const RAM_ITERMS& get_innermost() const { return iterm_vec.empty() ? dff_d_iterm_vec : iterm_vec; }

    void forget_registers() {
        dff_d_iterm_vec.clear();
        dff_signals = {};
    }
};

struct RAM_GEOMETRY {
    unsigned address_width = 0;
    unsigned data_width = 0;

    unsigned get_depth() const { return cdb_ram_get_word_count(address_width); }
    bool operator==(const RAM_GEOMETRY&) const = default;
};

struct RAM_WRITE_PORT {
    RAM_GEOMETRY geometry;
    CDB_SGATE_ITERM* write_enable_iterm = nullptr;  // behind its register
    CDB_SGATE_ITERM* we_iterm = nullptr;            // in front of it
    RAM_SECONDARY_SIGNALS we_signals;
    RAM_BUS data_in;
    RAM_BUS byte_enable;
    RAM_BUS address;

    bool is_unconnected() const { return !we_iterm || we_iterm->is_gnd(); }  // never writes
    bool has_byte_enable() const { return !byte_enable.get_innermost().empty(); }
};

struct RAM_READ_PORT {
    RAM_GEOMETRY geometry;
    CDB_RAM_PORT_ENUM gate_port = PORT_A;  // where its terminals are, whatever was swapped
    RAM_BUS address;
    RAM_OTERMS ram_data_out_oterm_vec;
    RAM_OTERMS data_out_dff_oterm_vec;  // null for a bit that is not used
    RAM_SECONDARY_SIGNALS data_out_dff_signals;
    bool is_unconnected = false;  // no bit is used
    bool user_bypass = false;     // the design's own pass-through logic stands before the registers
    bool exclusive_rw = false;    // never reads while its port writes

    bool is_data_out_registered() const { return data_out_dff_signals.is_clock_connected(); }
    const RAM_OTERMS& get_outermost() const {
        return is_data_out_registered() ? data_out_dff_oterm_vec : ram_data_out_oterm_vec;
    }

    // Pass-through logic can only be absorbed together with the registers behind it.
    void forget_data_out_registers() {
        data_out_dff_oterm_vec.clear();
        data_out_dff_signals = {};
        user_bypass = false;
    }
};
