/*
 * Keeps a megafunction instance as two lists, parameters and ports, each searched by name from the
 * front. A missing name makes the lookups return null, while the set and make calls append an
 * entry, so list order is the order of first use. A terminal is created at the first request for
 * its port bit and found again afterwards. The gate owns the terminals; a port holds plain
 * pointers to them.
 */
#include "host/gates/cdb_sgate_component.h"

std::string CDB_SGATE_PARAMETER::get_text() const {
    // Null when the value is text, which is then what std::get reads.
    const int* number = std::get_if<int>(&value);
    return number ? std::to_string(*number) : std::get<std::string>(value);
}

CDB_SGATE_COMPONENT::CDB_SGATE_COMPONENT(CDB_SGATE_COMPONENT_TYPE type)
    : CDB_SGATE_NODE(CDB_SGATE_COMPONENT_ENUM, nullptr), m_component_type(type) {}

const CDB_SGATE_PARAMETER* CDB_SGATE_COMPONENT::find_parameter(const std::string& name) const {
    for (const CDB_SGATE_PARAMETER& parameter : m_parameters) {
        if (parameter.name == name) return &parameter;
    }
    return nullptr;
}

void CDB_SGATE_COMPONENT::set_parameter(const std::string& name, std::variant<int, std::string> value) {
    for (CDB_SGATE_PARAMETER& parameter : m_parameters) {
        if (parameter.name != name) continue;
        parameter.value = std::move(value);
        return;
    }
    m_parameters.push_back({name, std::move(value)});
}

const CDB_SGATE_COMPONENT_PORT* CDB_SGATE_COMPONENT::find_port(const char* name) const {
    for (const CDB_SGATE_COMPONENT_PORT& port : m_ports) {
        if (port.name == name) return &port;
    }
    return nullptr;
}

CDB_SGATE_COMPONENT_PORT& CDB_SGATE_COMPONENT::make_port(const char* name) {
    // find_port returns a const pointer, so its index is used to reach the writable entry. The
    // returned reference holds only until another port is appended, which may move the list.
    if (const CDB_SGATE_COMPONENT_PORT* port = find_port(name)) return m_ports[port - m_ports.data()];
    return m_ports.emplace_back(CDB_SGATE_COMPONENT_PORT{name, {}, {}});
}

template <class TERM>
static TERM* get_bit(const std::vector<TERM*>& terms, int bit) {
    return bit >= 0 && static_cast<size_t>(bit) < terms.size() ? terms[bit] : nullptr;
}

CDB_SGATE_ITERM* CDB_SGATE_COMPONENT::get_port_iterm(const char* port, int bit) const {
    const CDB_SGATE_COMPONENT_PORT* found = find_port(port);
    return found ? get_bit(found->iterms, bit) : nullptr;
}

CDB_SGATE_OTERM* CDB_SGATE_COMPONENT::get_port_oterm(const char* port, int bit) const {
    const CDB_SGATE_COMPONENT_PORT* found = find_port(port);
    return found ? get_bit(found->oterms, bit) : nullptr;
}

// Clocks and clears carry the port types of a register's, so that a register that drives one is seen
// to do so.
static DB_INPUT_PORT_TYPE get_port_type(const std::string& port) {
    // Whole names are compared: clock1 counts as a clock, clock2 does not.
    for (const char* clock : {"clock", "clock0", "clock1", "inclock", "outclock"}) {
        if (port == clock) return DB_CLOCK;
    }
    if (port == "aclr" || port == "aclr0" || port == "aclr1") return DB_ACLR;
    return DB_MAX_INPUT_PORT_TYPE;
}

CDB_SGATE_ITERM* CDB_SGATE_COMPONENT::make_port_iterm(const char* port, int bit) {
    std::vector<CDB_SGATE_ITERM*>& iterms = make_port(port).iterms;
    // The bit must not be negative. Asking an empty port for bit 3 resizes it to 4 and leaves bits
    // 0 to 2 null.
    if (static_cast<size_t>(bit) >= iterms.size()) iterms.resize(bit + 1);
    if (!iterms[bit]) iterms[bit] = new CDB_SGATE_ITERM(this, get_port_type(port), get_iterm_count());
    return iterms[bit];
}

CDB_SGATE_OTERM* CDB_SGATE_COMPONENT::make_port_oterm(const char* port, int bit) {
    std::vector<CDB_SGATE_OTERM*>& oterms = make_port(port).oterms;
    if (static_cast<size_t>(bit) >= oterms.size()) oterms.resize(bit + 1);
    if (!oterms[bit]) oterms[bit] = new CDB_SGATE_OTERM(this);
    return oterms[bit];
}
