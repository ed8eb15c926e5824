/*
 * Keeps the four delays of a parted connection under a key of both node ids and both atoms'
 * places, and hands them back when the same key comes up again. TDB_NETLIST calls remember()
 * before it unlinks an edge, while both ends can still be read, and recall() when it gives an
 * interconnect its first delays. A moved atom makes a different key unless places are ignored.
 */
#include "host/timing/tdb_delay_memory.h"

#include <algorithm>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/timing/pti.h"
#include "host/timing/tdb.h"

void TDB_DELAY_MEMORY::remember(const TDB_EDGE& edge) {
    KEY key;
    if (!get_key(edge, key)) return;
    // The next limit is twice what survives, so the full scan stays rare: 5000 entries left give
    // 10000, 1000 left give 4096.
    if (m_delays.size() >= m_next_clean_up) {
        const TDB_NETLIST& graph = edge.get_netlist();
        std::erase_if(m_delays, [&](const auto& entry) {
            return entry.second.history < m_first_needed || !graph.get_node(entry.first.src) ||
                   !graph.get_node(entry.first.dst);
        });
        m_next_clean_up = std::max(MIN_SIZE, 2 * m_delays.size());
    }
    DELAYS& delays = m_delays[key];
    edge.get_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
    delays.history = m_history;
}

bool TDB_DELAY_MEMORY::recall(TDB_EDGE& edge) const {
    KEY key;
    if (m_delays.empty() || !get_key(edge, key)) return false;
    const auto found = m_delays.find(key);
    if (found == m_delays.end()) return false;
    const DELAYS& delays = found->second;
    edge.set_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
    return true;
}

bool TDB_DELAY_MEMORY::get_key(const TDB_EDGE& edge, KEY& key) const {
    key.src = edge.get_src_node_id();
    key.dst = edge.get_dst_node_id();
    return get_place(edge.get_src_node(), key.src_place) && get_place(edge.get_dst_node(), key.dst_place);
}

// False when the node has no atom, or one that is being deleted or went without a word to the graph.
bool TDB_DELAY_MEMORY::get_place(const TDB_NODE* node, PLACE& place) const {
    const TDB_NETLIST_CELL* cell = node ? node->get_cell() : nullptr;
    const CDB_ATOM_NODE* atom = cell && cell->get_atom() ? m_netlist.find_atom(cell->get_atom_id()) : nullptr;
    if (!atom) return false;
    // Both places keep their -1 defaults here, so the node ids alone decide a match.
    if (m_ignores_places) return true;
    if (PTI_PLACES* places = PTI_PLACES::get()) places->get_lab_slot(atom, &place.lab, &place.slot);
    place.x = atom->get_x();
    place.y = atom->get_y();
    return true;
}

std::size_t TDB_DELAY_MEMORY::HASH::operator()(const KEY& key) const {
    // The places of two nodes vary little over a run, so the ids do most of the work.
    std::size_t hash = std::size_t(key.src) << 32 | key.dst;
    for (const PLACE& place : {key.src_place, key.dst_place}) {
        hash = hash * 0x9E3779B97F4A7C15u + std::size_t(place.lab) * 64 + place.slot;
        // Coordinates count in steps of 1/16, so 2.5 becomes 40. Places closer than that may share
        // a hash; operator== still tells them apart.
        hash = hash * 0x9E3779B97F4A7C15u + std::size_t(long(place.x * 16) * 65536 + long(place.y * 16));
    }
    return hash ^ hash >> 29;
}
