#include "host/gates/cdb_sgate_netlist.h"

#include "host/gates/cdb_sgate_wysiwyg.h"
#include "ktl/msg_internal_error.h"

bool CDB_SGATE_COMPATIBLE_REGISTERS::oterm_has_constraint(CDB_SGATE_OTERM* q,
                                                          bool ignore_synchronizers) const {
    const CDB_SGATE_NODE* node = q->get_my_node();
    if (node->get_sgate_type() != CDB_SGATE_DFF_ENUM) return false;
    if (static_cast<const CDB_SGATE_DFF*>(node)->is_bound()) return true;
    return !ignore_synchronizers && m_synchronizers.count(node) > 0;
}

static bool s_formal_verification = false;
bool CDB_SGATE_NETLIST::formal_verification_is_on() {
    return s_formal_verification;
}
void CDB_SGATE_NETLIST::set_formal_verification(bool on) {
    s_formal_verification = on;
}

static int next_netlist_number() {
    static int last_number = 0;
    return ++last_number;
}

CDB_SGATE_NETLIST::CDB_SGATE_NETLIST(CDB_SGATE_HIERARCHY* hierarchy)
    : m_hierarchy(hierarchy), m_number(next_netlist_number()) {}

CDB_SGATE_NETLIST::~CDB_SGATE_NETLIST() = default;

void CDB_SGATE_NETLIST::add_node(CDB_SGATE_NODE* node, bool) {
    if (node->m_netlist) MSG_INTERNAL_ERROR::report("!node->m_netlist", "SGATE");
    node->m_netlist = this;
    node->m_slot = m_slots.size();
    m_slots.emplace_back(node);
}

void CDB_SGATE_NETLIST::set_compatible_registers(std::unique_ptr<CDB_SGATE_COMPATIBLE_REGISTERS> record) {
    m_compatible_registers = std::move(record);
}

void CDB_SGATE_NETLIST::prepare_for_use() {
    m_compatible_registers.reset();
}

// What keeps itself and all that drives it.
static bool is_root(const CDB_SGATE_NODE* node) {
    switch (node->get_sgate_type()) {
        case CDB_SGATE_IO_ENUM:
        case CDB_SGATE_WYSIWYG_ENUM:
        case CDB_SGATE_WYSIWYG_RAM_BLOCK_ENUM:
        case CDB_SGATE_WYSIWYG_LUTRAM_ENUM:
            return true;
        case CDB_SGATE_DFF_ENUM:
            return static_cast<const CDB_SGATE_DFF*>(node)->is_preserved();
        default:
            return false;
    }
}

void CDB_SGATE_NETLIST::sweep() {
    std::vector<bool> is_used(m_slots.size());
    std::vector<CDB_SGATE_NODE*> to_visit;
    auto use = [&](CDB_SGATE_NODE* node) {
        if (node->m_netlist != this || is_used[node->m_slot] || !m_slots[node->m_slot]) return;
        is_used[node->m_slot] = true;
        to_visit.push_back(node);
    };
    for (CDB_SGATE_NODE* node : nodes()) {
        if (is_root(node)) use(node);
    }
    while (!to_visit.empty()) {
        CDB_SGATE_NODE* node = to_visit.back();
        to_visit.pop_back();
        for (const auto& iterm : node->m_iterms) {
            if (iterm && iterm->get_source()) use(iterm->get_source()->get_my_node());
        }
    }
    for (size_t slot = 0; slot < m_slots.size(); ++slot) {
        if (!m_slots[slot] || is_used[slot]) continue;
        for (const auto& iterm : m_slots[slot]->m_iterms) {
            if (iterm) iterm->disconnect_from_source(/*reason=*/2);
        }
        m_swept.push_back(std::move(m_slots[slot]));
    }
}
