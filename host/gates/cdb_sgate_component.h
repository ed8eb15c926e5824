#pragma once

#include <variant>

#include "host/gates/cdb_sgate.h"

enum CDB_SGATE_COMPONENT_TYPE {
    CDB_SGATE_COMPONENT_MULT = 0,
    CDB_SGATE_COMPONENT_MULT_ADD = 1,
    CDB_SGATE_COMPONENT_ORVSYNCRAM = 2,
    CDB_SGATE_COMPONENT_ORVDPRAM = 3,
    CDB_SGATE_COMPONENT_LPM_ROM = 4,
    CDB_SGATE_COMPONENT_ORVSHIFT_TAPS = 5,
    CDB_SGATE_COMPONENT_ORVSYNCRAM_2 = 7,  // the same parameters and ports, in other families
};

struct CDB_SGATE_PARAMETER {
    std::string name;
    std::variant<int, std::string> value;

    std::string get_text() const;
};

// One named port of an instance: its terminals by bit, null where a bit was never connected.
// A port has inputs or outputs, not both.
struct CDB_SGATE_COMPONENT_PORT {
    std::string name;
    std::vector<CDB_SGATE_ITERM*> iterms;
    std::vector<CDB_SGATE_OTERM*> oterms;
};

// Megafunction instance: a type, named parameters and named ports, whose meaning belongs to
// the megafunction. Made and edited through the rtl_ functions of gate_functions.h.
class CDB_SGATE_COMPONENT : public CDB_SGATE_NODE {
public:
    explicit CDB_SGATE_COMPONENT(CDB_SGATE_COMPONENT_TYPE type);

    CDB_SGATE_COMPONENT_TYPE get_component_type() const { return m_component_type; }

    // In the order of first writing.
    const std::vector<CDB_SGATE_PARAMETER>& get_parameters() const { return m_parameters; }
    const CDB_SGATE_PARAMETER* find_parameter(const std::string& name) const;  // null when not written

    // In the order of first connecting.
    const std::vector<CDB_SGATE_COMPONENT_PORT>& get_ports() const { return m_ports; }
    CDB_SGATE_ITERM* get_port_iterm(const char* port, int bit) const;  // null when never connected
    CDB_SGATE_OTERM* get_port_oterm(const char* port, int bit) const;

    // A later write replaces the value.
    void set_parameter(const std::string& name, std::variant<int, std::string> value);
    // The terminal of a port bit, made when it is missing.
    CDB_SGATE_ITERM* make_port_iterm(const char* port, int bit);
    CDB_SGATE_OTERM* make_port_oterm(const char* port, int bit);

private:
    const CDB_SGATE_COMPONENT_PORT* find_port(const char* name) const;
    CDB_SGATE_COMPONENT_PORT& make_port(const char* name);

    CDB_SGATE_COMPONENT_TYPE m_component_type;
    std::vector<CDB_SGATE_PARAMETER> m_parameters;
    std::vector<CDB_SGATE_COMPONENT_PORT> m_ports;
};
