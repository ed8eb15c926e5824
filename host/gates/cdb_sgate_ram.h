#pragma once

#include <bit>
#include <climits>

#include "host/gates/cdb_sgate.h"

enum CDB_RAM_PORT_ENUM { CDB_RAM_PORT_A = 0, CDB_RAM_PORT_B = 1 };

enum CDB_RAM_READ_DURING_WRITE_BEHAVIOR {
    CDB_RAM_READ_OLD_DATA = 0,
    CDB_RAM_READ_NEW_DATA = 1,
    CDB_RAM_READ_DELAYED_NEW_DATA = 2,
    CDB_RAM_READ_DONT_CARE = 3,
};

enum CDB_RAM_BLOCK_TYPE {
    CDB_RAM_BLOCK_AUTO = 0,
    CDB_RAM_BLOCK_M512 = 1,
    CDB_RAM_BLOCK_M4K = 2,
    CDB_RAM_BLOCK_MRAM = 3,
    CDB_RAM_BLOCK_LOGIC = 4,
    CDB_RAM_BLOCK_LUTRAM = 5,
    CDB_RAM_BLOCK_M9K = 6,
    CDB_RAM_BLOCK_M144K = 7,
    CDB_RAM_BLOCK_M20K = 8,
    CDB_RAM_BLOCK_M10K = 9,
};

inline constexpr int RAM_CONTENTS_HAVE_CLEAR = 1;  // a gate's clear mode; 0 without one

// Port types of the inputs of a RAM gate, for port A and port B.
struct CDB_SGATE_RAM_PORTS {
    DB_INPUT_PORT_TYPE write_data;
    DB_INPUT_PORT_TYPE byte_enable;
    DB_INPUT_PORT_TYPE write_address;
    DB_INPUT_PORT_TYPE read_address;
    DB_INPUT_PORT_TYPE write_enable;
    // The rest exists on synchronous gates only.
    DB_INPUT_PORT_TYPE write_clock;
    DB_INPUT_PORT_TYPE write_clear;
    DB_INPUT_PORT_TYPE read_clock;  // driven when the gate registers its read address
    DB_INPUT_PORT_TYPE read_clock_enable;
    DB_INPUT_PORT_TYPE read_clear;
    DB_OUTPUT_PORT_TYPE read_data;
};
inline constexpr CDB_SGATE_RAM_PORTS SGATE_RAM_PORTS[2] = {
    {DB_PORT_A_WRITE_DATA, DB_PORT_A_BYTE_ENABLE, DB_PORT_A_WRITE_ADDRESS, DB_PORT_A_READ_ADDRESS,
     DB_PORT_A_WRITE_ENABLE, DB_PORT_A_WRITE_CLOCK, DB_PORT_A_WRITE_CLEAR, DB_PORT_A_READ_CLOCK,
     DB_PORT_A_READ_CLOCK_ENABLE, DB_PORT_A_READ_CLEAR, DB_PORT_A_DATA_OUT},
    {DB_PORT_B_WRITE_DATA, DB_PORT_B_BYTE_ENABLE, DB_PORT_B_WRITE_ADDRESS, DB_PORT_B_READ_ADDRESS,
     DB_PORT_B_WRITE_ENABLE, DB_PORT_B_WRITE_CLOCK, DB_PORT_B_WRITE_CLEAR, DB_PORT_B_READ_CLOCK,
     DB_PORT_B_READ_CLOCK_ENABLE, DB_PORT_B_READ_CLEAR, DB_PORT_B_DATA_OUT},
};

// The words that an address of that many bits reaches. Where an int can't hold their number, it is the
// largest int: more than any memory has.
inline constexpr unsigned CDB_RAM_MOST_WORDS = INT_MAX;
inline unsigned cdb_ram_get_word_count(unsigned address_width) {
    return address_width < 31 ? 1u << address_width : CDB_RAM_MOST_WORDS;
}
// The same for the narrowest address that reaches that many words, at least 1.
inline unsigned cdb_ram_round_up(unsigned words) {
    return cdb_ram_get_word_count(std::bit_width(words - 1));
}

// A memory with a port A and, when true dual port, a port B; each reads and writes.
// Has all terminals from the start, the inputs tied to their idle constants.
class CDB_SGATE_RAM : public CDB_SGATE_NODE {
public:
    // Null beyond the port's width.
    CDB_SGATE_ITERM* get_iterm_by_type(DB_INPUT_PORT_TYPE port_type, unsigned i) const;
    CDB_SGATE_OTERM* get_oterm_by_type(DB_OUTPUT_PORT_TYPE port_type, unsigned i) const;

    // Shape. The write pair may be 0 in a gate that is never written, port B's four without one.
    unsigned get_read_address_width() const { return m_shape[0].read_address_width; }
    unsigned get_write_address_width() const { return m_shape[0].write_address_width; }
    unsigned get_read_data_width() const { return m_shape[0].read_data_width; }
    unsigned get_write_data_width() const { return m_shape[0].write_data_width; }
    unsigned get_port_b_read_address_width() const { return m_shape[1].read_address_width; }
    unsigned get_port_b_write_address_width() const { return m_shape[1].write_address_width; }
    unsigned get_port_b_read_data_width() const { return m_shape[1].read_data_width; }
    unsigned get_port_b_write_data_width() const { return m_shape[1].write_data_width; }
    unsigned get_byte_enable_width_a() const { return m_shape[0].byte_enable_width; }
    unsigned get_byte_enable_width_b() const { return m_shape[1].byte_enable_width; }

    // Words of port A that exist, at least 1 and at most 2^address width.
    unsigned get_actual_read_depth() const { return m_actual_read_depth; }
    void set_actual_read_depth(unsigned depth) { m_actual_read_depth = depth; }
    unsigned get_actual_write_depth() const { return m_actual_write_depth; }
    void set_actual_write_depth(unsigned depth) { m_actual_write_depth = depth; }
    int64_t get_bit_count() const;  // that exist; port B counts only where port A is missing

    // Memory-initialisation file, "" for none.
    const std::string& get_mif_filename() const { return m_mif_filename; }
    void set_mif_filename(const std::string& name) { m_mif_filename = name; }

    bool is_true_dual_port() const { return m_is_true_dual_port; }
    void set_true_dual_port(bool true_dual_port) { m_is_true_dual_port = true_dual_port; }

    // What port `read` shows of a word that port `write` is writing.
    CDB_RAM_READ_DURING_WRITE_BEHAVIOR get_read_during_write(CDB_RAM_PORT_ENUM read,
                                                             CDB_RAM_PORT_ENUM write) const {
        return m_read_during_write[read][write];
    }
    void set_read_during_write(CDB_RAM_PORT_ENUM read, CDB_RAM_PORT_ENUM write,
                               CDB_RAM_READ_DURING_WRITE_BEHAVIOR behavior) {
        m_read_during_write[read][write] = behavior;
    }
    bool get_no_rw_check() const { return m_no_rw_check; }  // the user gives that behaviour up
    void set_no_rw_check(bool no_rw_check) { m_no_rw_check = no_rw_check; }

    int get_clear_mode() const { return m_clear_mode; }
    void set_clear_mode(int mode) { m_clear_mode = mode; }

    // Wishes of the user for the memory block.
    int get_ram_block_type() const { return m_ram_block_type; }  // CDB_RAM_BLOCK_TYPE
    void set_ram_block_type(int type) { m_ram_block_type = type; }
    unsigned get_maximum_depth() const { return m_maximum_depth; }  // 0 for none
    void set_maximum_depth(unsigned depth) { m_maximum_depth = depth; }
    bool get_force_to_zero() const { return m_force_to_zero; }  // outputs are 0 while nothing is read
    void set_force_to_zero(bool force_to_zero) { m_force_to_zero = force_to_zero; }

    // A refusal that binds all inferencers, whatever the user wishes.
    bool is_left_as_logic() const { return m_is_left_as_logic; }
    void set_left_as_logic(bool left_as_logic) { m_is_left_as_logic = left_as_logic; }

protected:
    struct PORT_SHAPE {
        unsigned read_address_width;
        unsigned write_address_width;
        unsigned read_data_width;
        unsigned write_data_width;
        unsigned byte_enable_width;
    };
    CDB_SGATE_RAM(CDB_SGATE_TYPE type, const char* name, const PORT_SHAPE& port_a, const PORT_SHAPE& port_b);

private:
    friend class ALGS_RAM_OPTIMIZER;
    struct INPUT;  // describes one input port of A and B
    static constexpr int INPUT_COUNT = 10;
    static const INPUT INPUTS[INPUT_COUNT];
    void make_terminals();

    PORT_SHAPE m_shape[2];
    unsigned m_first_position[2][INPUT_COUNT];  // of each input port's terminals
    unsigned m_actual_read_depth;
    unsigned m_actual_write_depth;
    unsigned m_maximum_depth = 0;
    int m_ram_block_type = CDB_RAM_BLOCK_AUTO;
    int m_clear_mode = 0;
    CDB_RAM_READ_DURING_WRITE_BEHAVIOR m_read_during_write[2][2] = {};
    bool m_is_true_dual_port = false;
    bool m_no_rw_check = false;
    bool m_force_to_zero = false;
    bool m_is_left_as_logic = false;
    std::string m_mif_filename;
};

// What both kinds of RAM gate have in common: how they are made. Widths of 0 leave port B out.
template <CDB_SGATE_TYPE TYPE>
class CDB_SGATE_RAM_OF_TYPE : public CDB_SGATE_RAM {
public:
    CDB_SGATE_RAM_OF_TYPE(const char* name, unsigned read_address_width, unsigned write_address_width,
                          unsigned read_data_width, unsigned write_data_width,
                          unsigned port_b_read_address_width, unsigned port_b_write_address_width,
                          unsigned port_b_read_data_width, unsigned port_b_write_data_width,
                          unsigned byte_enable_width_a, unsigned byte_enable_width_b)
        : CDB_SGATE_RAM(TYPE, name,
                        {read_address_width, write_address_width, read_data_width, write_data_width,
                         byte_enable_width_a},
                        {port_b_read_address_width, port_b_write_address_width, port_b_read_data_width,
                         port_b_write_data_width, byte_enable_width_b}) {}
    CDB_SGATE_RAM_OF_TYPE(const char* name, unsigned read_address_width, unsigned write_address_width,
                          unsigned read_data_width, unsigned write_data_width, unsigned byte_enable_width_a,
                          unsigned byte_enable_width_b)
        : CDB_SGATE_RAM_OF_TYPE(name, read_address_width, write_address_width, read_data_width,
                                write_data_width, 0, 0, 0, 0, byte_enable_width_a, byte_enable_width_b) {}
};

// Writes at a clock edge and may register its read address.
class CDB_SGATE_SYNCHRONOUS_RAM : public CDB_SGATE_RAM_OF_TYPE<CDB_SGATE_SYNCHRONOUS_RAM_ENUM> {
public:
    using CDB_SGATE_RAM_OF_TYPE::CDB_SGATE_RAM_OF_TYPE;
};

// Has no registers: writes as long as its write enable is 1.
class CDB_SGATE_ASYNCHRONOUS_RAM : public CDB_SGATE_RAM_OF_TYPE<CDB_SGATE_ASYNCHRONOUS_RAM_ENUM> {
public:
    using CDB_SGATE_RAM_OF_TYPE::CDB_SGATE_RAM_OF_TYPE;
};
