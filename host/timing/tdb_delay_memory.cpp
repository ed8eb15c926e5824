#include "host/timing/tdb_delay_memory.h"

#include <algorithm>

#include "host/atoms/cdb_atom_node.h"
#include "host/timing/pti.h"
#include "host/timing/tdb.h"

void TDB_DELAY_MEMORY::remember(const TDB_EDGE& edge) {
    KEY key;
    if (!get_key(edge, key)) return;
    if (m_delays.size() >= m_next_clean_up) {
        const TDB_NETLIST& graph = edge.get_netlist();
        std::erase_if(m_delays, [&](const auto& entry) {
            return !graph.get_node(entry.first.src) || !graph.get_node(entry.first.dst);
        });
        m_next_clean_up = std::max(m_next_clean_up, 2 * m_delays.size());
    }
    DELAYS& delays = m_delays[key];
    edge.get_4_delays(delays.max_rise, delays.min_rise, delays.max_fall, delays.min_fall);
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

// False when the atom at an end is unknown or gone.
bool TDB_DELAY_MEMORY::get_key(const TDB_EDGE& edge, KEY& key) {
    const TDB_NODE* src = edge.get_src_node();
    const TDB_NODE* dst = edge.get_dst_node();
    if (!src || !src->get_cell() || !src->get_cell()->get_atom()) return false;
    if (!dst || !dst->get_cell() || !dst->get_cell()->get_atom()) return false;
    key = {src->get_id(), dst->get_id(), get_place(*src->get_cell()), get_place(*dst->get_cell())};
    return true;
}

TDB_DELAY_MEMORY::PLACE TDB_DELAY_MEMORY::get_place(const TDB_NETLIST_CELL& cell) {
    PLACE place;
    const CDB_ATOM_NODE* atom = cell.get_atom();
    if (PTI_PLACES* places = PTI_PLACES::get()) places->get_lab_slot(atom, &place.lab, &place.slot);
    place.x = atom->get_x();
    place.y = atom->get_y();
    return place;
}

std::size_t TDB_DELAY_MEMORY::HASH::operator()(const KEY& key) const {
    // The places of two nodes vary little over a run, so the ids do most of the work.
    std::size_t hash = std::size_t(key.src) << 32 | key.dst;
    for (const PLACE& place : {key.src_place, key.dst_place}) {
        hash = hash * 0x9E3779B97F4A7C15u + std::size_t(place.lab) * 64 + place.slot;
        hash = hash * 0x9E3779B97F4A7C15u + std::size_t(long(place.x * 16) * 65536 + long(place.y * 16));
    }
    return hash ^ hash >> 29;
}
