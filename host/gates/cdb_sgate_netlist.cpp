/*
 * Keeps the gates of a block in numbered slots and takes out those that no root needs. add_node
 * gives a gate its slot for good, and sweep relies on that: it marks gates from the roots back
 * through their drivers, then moves the unmarked ones to a second list and leaves their slots
 * null. The record of compatible registers is set from outside and dropped by prepare_for_use.
 */
#include "host/gates/cdb_sgate_netlist.h"

#include "host/gates/cdb_sgate_wysiwyg.h"
#include "ktl/msg_internal_error.h"

bool CDB_SGATE_COMPATIBLE_REGISTERS::oterm_has_constraint(CDB_SGATE_OTERM* q,
                                                          bool ignore_synchronizers) const {
    const CDB_SGATE_NODE* node = q->get_my_node();
    if (node->get_sgate_type() != CDB_SGATE_DFF_ENUM) return false;
    // A bound register is constrained whatever the flag says; the flag only hides synchronizers.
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
    // Taken before the append, so it equals the index the gate is about to get.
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
            // Any other register stays only while a used gate reads it.
            return static_cast<const CDB_SGATE_DFF*>(node)->is_preserved();
        default:
            return false;
    }
}

// Most drivers stand before their loads, so a walk from the last gate to the first reads memory in order.
// Only a driver that the walk has passed already is visited out of turn.
void CDB_SGATE_NETLIST::sweep() {
    std::vector<bool> is_used(m_slots.size());
    std::vector<size_t> to_visit;
    for (size_t turn = m_slots.size(); turn-- > 0;) {
        if (!m_slots[turn] || !(is_used[turn] || is_root(m_slots[turn].get()))) continue;
        is_used[turn] = true;
        for (to_visit = {turn}; !to_visit.empty();) {
            const CDB_SGATE_NODE* node = m_slots[to_visit.back()].get();
            to_visit.pop_back();
            for (const auto& iterm : node->m_iterms) {
                if (!iterm || !iterm->get_source()) continue;
                const CDB_SGATE_NODE* driver = iterm->get_source()->get_my_node();
                const size_t slot = driver->m_slot;
                // The netlist is compared first because a slot number means nothing in another
                // netlist's storage. The mark also ends feedback loops.
                if (driver->m_netlist != this || is_used[slot] || !m_slots[slot]) continue;
                is_used[slot] = true;
                // With turn 5, a driver in slot 2 is only marked, as the outer loop still comes to
                // it; one in slot 8 was passed and must be visited now.
                if (slot > turn) to_visit.push_back(slot);
            }
        }
    }
    for (size_t slot = 0; slot < m_slots.size(); ++slot) {
        if (!m_slots[slot] || is_used[slot]) continue;
        // Takes the gate out of the load lists of drivers that stay, which would otherwise still
        // count it.
        for (const auto& iterm : m_slots[slot]->m_iterms) {
            if (iterm) iterm->disconnect_from_source(/*reason=*/2);
        }
        m_swept.push_back(std::move(m_slots[slot]));
    }
}
