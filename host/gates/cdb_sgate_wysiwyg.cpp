/*
 * Stores and answers the questions that can be asked of a device cell: integer parameters in a
 * map, and RAM modes as one bit per flag for each port.
 */
#include "host/gates/cdb_sgate_wysiwyg.h"

#include "host/common/hdb.h"

int CDB_SGATE_WYSIWYG_GENERIC::get_param_int(WYS_PARAM_TYPE param) const {
    // Uses find because operator[] would insert an entry, which a const method can't do.
    auto found = m_params.find(param);
    return found == m_params.end() ? 0 : found->second;
}

CDB_SGATE_WYSIWYG::CDB_SGATE_WYSIWYG(HDB_INSTANCE_NAME* name, CELL cell)
    : CDB_SGATE_WYSIWYG(CDB_SGATE_WYSIWYG_ENUM, name, cell) {}

CDB_SGATE_WYSIWYG::CDB_SGATE_WYSIWYG(CDB_SGATE_TYPE type, HDB_INSTANCE_NAME* name, CELL cell)
    : CDB_SGATE_NODE(type, name), m_cell(cell) {}

CDB_SGATE_WYSIWYG_RAM_BLOCK::CDB_SGATE_WYSIWYG_RAM_BLOCK(HDB_INSTANCE_NAME* name)
    : CDB_SGATE_WYSIWYG(CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM, name, RAM) {}

// A port without a logical name gives "", so callers need no null test.
std::string CDB_SGATE_WYSIWYG_RAM_BLOCK::get_logical_name_str(CDB_RAM_PORT_ENUM port) const {
    HDB_INSTANCE_NAME* name = get_logical_name(port);
    return name ? name->get_hpath_to_root() : "";
}

bool CDB_SGATE_WYSIWYG_RAM_BLOCK::ram_mode_is(CDB_RAM_FLAG_ENUM flag, CDB_RAM_PORT_ENUM port) const {
    return m_ports[port].modes >> flag & 1;
}

void CDB_SGATE_WYSIWYG_RAM_BLOCK::set_ram_mode(CDB_RAM_FLAG_ENUM flag, CDB_RAM_PORT_ENUM port, bool on) {
    // The 1 is widened before the shift so that flags from 32 to 63 work too. Flag 30 is the bit 1
    // << 30.
    const uint64_t bit = uint64_t{1} << flag;
    m_ports[port].modes = on ? m_ports[port].modes | bit : m_ports[port].modes & ~bit;
}

CDB_SGATE_WYSIWYG_LUTRAM::CDB_SGATE_WYSIWYG_LUTRAM(HDB_INSTANCE_NAME* name)
    : CDB_SGATE_WYSIWYG(CDB_SGATE_WYSIWYG_LUTRAM_ENUM, name, OTHER) {}
