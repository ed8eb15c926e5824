#pragma once

#include <map>

#include "host/gates/cdb_sgate_ram.h"

// Integer parameters of a device cell.
enum WYS_PARAM_TYPE : int {
    WYS_RAM_FIRST_ADDRESS = 13336,
    WYS_RAM_LAST_ADDRESS = 13338,
    WYS_RAM_DEPTH = 13339,
    WYS_RAM_PORT_A_WIDTH = 13340,
    WYS_RAM_PORT_B_WIDTH = 13359,
};

// Questions about the mode of a RAM cell.
enum CDB_RAM_FLAG_ENUM : int {
    CDB_RAM_FLAG_NOT_IN_MRAM = 1,
    CDB_RAM_FLAG_MIXED_PORT_FEED_THROUGH = 3,
    CDB_RAM_FLAG_TRUE_DUAL_PORT = 30,
};

// The parameters of a device cell, 0 when not set.
class CDB_SGATE_WYSIWYG_GENERIC {
public:
    int get_param_int(WYS_PARAM_TYPE param) const;
    void set_param_int(WYS_PARAM_TYPE param, int value) { m_params[param] = value; }

private:
    std::map<WYS_PARAM_TYPE, int> m_params;
};

// A device cell that stands in the netlist already; opaque but for these questions.
// A register cell has its data at input 0 and Q at output 0.
class CDB_SGATE_WYSIWYG : public CDB_SGATE_NODE {
public:
    enum CELL { LCELL_COMB, LCELL_FF, FF, RAM, MAC, OTHER };
    CDB_SGATE_WYSIWYG(HDB_INSTANCE_NAME* name, CELL cell);

    bool is_lcell_comb() const { return m_cell == LCELL_COMB; }
    bool is_lcell_ff() const { return m_cell == LCELL_FF; }
    bool is_ff() const { return m_cell == FF || m_cell == LCELL_FF; }
    bool is_ram() const { return m_cell == RAM; }
    bool is_mac() const { return m_cell == MAC; }

    CDB_SGATE_WYSIWYG_GENERIC* get_generic() { return &m_generic; }

protected:
    CDB_SGATE_WYSIWYG(CDB_SGATE_TYPE type, HDB_INSTANCE_NAME* name, CELL cell);

private:
    CELL m_cell;
    CDB_SGATE_WYSIWYG_GENERIC m_generic;
};

// RAM cell: one slice of a logical RAM. Depth and width are those of the whole logical RAM,
// the addresses those of the slice. Its inputs carry the port types of RAM gates.
class CDB_SGATE_WYSIWYG_RAM_BLOCK : public CDB_SGATE_WYSIWYG {
public:
    explicit CDB_SGATE_WYSIWYG_RAM_BLOCK(HDB_INSTANCE_NAME* name);

    int get_logical_depth(CDB_RAM_PORT_ENUM port) const { return m_ports[port].logical_depth; }
    void set_logical_depth(CDB_RAM_PORT_ENUM port, int depth) { m_ports[port].logical_depth = depth; }
    int get_logical_width(CDB_RAM_PORT_ENUM port) const { return m_ports[port].logical_width; }
    void set_logical_width(CDB_RAM_PORT_ENUM port, int width) { m_ports[port].logical_width = width; }
    int get_first_address(CDB_RAM_PORT_ENUM port) const { return m_ports[port].first_address; }
    void set_first_address(CDB_RAM_PORT_ENUM port, int address) { m_ports[port].first_address = address; }
    int get_last_address(CDB_RAM_PORT_ENUM port) const { return m_ports[port].last_address; }
    void set_last_address(CDB_RAM_PORT_ENUM port, int address) { m_ports[port].last_address = address; }

    // One object for all slices of a logical RAM.
    HDB_INSTANCE_NAME* get_logical_name(CDB_RAM_PORT_ENUM port) const { return m_ports[port].logical_name; }
    void set_logical_name(CDB_RAM_PORT_ENUM port, HDB_INSTANCE_NAME* name) {
        m_ports[port].logical_name = name;
    }
    std::string get_logical_name_str(CDB_RAM_PORT_ENUM port) const;

    const std::string& get_mif_filename(CDB_RAM_PORT_ENUM port) const { return m_ports[port].mif_filename; }
    void set_mif_filename(CDB_RAM_PORT_ENUM port, const std::string& name) {
        m_ports[port].mif_filename = name;
    }

    bool ram_mode_is(CDB_RAM_FLAG_ENUM flag, CDB_RAM_PORT_ENUM port) const;
    void set_ram_mode(CDB_RAM_FLAG_ENUM flag, CDB_RAM_PORT_ENUM port, bool on);

    int get_ram_block_type() const { return m_ram_block_type; }  // CDB_RAM_BLOCK_TYPE
    void set_ram_block_type(int type) { m_ram_block_type = type; }
    int get_mixed_port_feed_through_mode() const { return m_mixed_port_feed_through_mode; }
    void set_mixed_port_feed_through_mode(int mode) { m_mixed_port_feed_through_mode = mode; }

private:
    struct PORT {
        int logical_depth = 0;
        int logical_width = 0;
        int first_address = 0;
        int last_address = 0;
        HDB_INSTANCE_NAME* logical_name = nullptr;
        std::string mif_filename;
        uint64_t modes = 0;  // bit f: flag f holds
    };
    PORT m_ports[2];
    int m_ram_block_type = CDB_RAM_BLOCK_AUTO;
    int m_mixed_port_feed_through_mode = 0;
};

// Small memory in logic cells. Its inputs are told apart by port type.
class CDB_SGATE_WYSIWYG_LUTRAM : public CDB_SGATE_WYSIWYG {
public:
    explicit CDB_SGATE_WYSIWYG_LUTRAM(HDB_INSTANCE_NAME* name);
};
