/*
 * Cuts a sorted fanout list into runs of edges and keeps for each run its first edge, first
 * destination and size. The edges themselves stay linked in the netlist, which calls add() after
 * linking and remove() before unlinking, because both read the links.
 */
#include "host/timing/tdb_long_fanout.h"

TDB_LONG_FANOUT::TDB_LONG_FANOUT(const TDB_NODE& node) {
    for (TDB_EDGE_ITER i = node.begin_fanout(); i; ++i) {
        const TDB_EDGE& edge = **i;
        // 300 loads give blocks of 128, 128 and 44.
        if (m_blocks.empty() || m_blocks.back().size == BLOCK_SIZE) {
            m_blocks.push_back({edge.get_id(), edge.get_dst_node_id(), 0});
        }
        ++m_blocks.back().size;
    }
}

// The last block that starts at or before this destination, else the first.
std::size_t TDB_LONG_FANOUT::find(unsigned dst) const {
    const auto next = std::upper_bound(m_blocks.begin(), m_blocks.end(), dst,
                                       [](unsigned id, const BLOCK& block) { return id < block.first_dst; });
    // With blocks starting at 10, 50 and 90, destination 60 falls in the second and 5 in the
    // first.
    return next == m_blocks.begin() ? 0 : next - m_blocks.begin() - 1;
}

void TDB_LONG_FANOUT::add(const TDB_EDGE& edge) {
    const unsigned dst = edge.get_dst_node_id();
    if (m_blocks.empty()) m_blocks.push_back({edge.get_id(), dst, 0});
    const std::size_t place = find(dst);
    BLOCK& block = m_blocks[place];
    // Only the first block can get here, as find() picks a later one only if it starts at or
    // before dst.
    if (dst < block.first_dst) {
        block.first_edge = edge.get_id();
        block.first_dst = dst;
    }
    block.is_changed = true;
    if (++block.size == 2 * BLOCK_SIZE) split(place, edge.get_netlist());
}

void TDB_LONG_FANOUT::remove(const TDB_EDGE& edge) {
    const std::size_t place = find(edge.get_dst_node_id());
    BLOCK& block = m_blocks[place];
    if (--block.size == 0) {
        m_blocks.erase(m_blocks.begin() + place);
        return;
    }
    block.is_changed = true;
    if (block.first_edge != edge.get_id()) return;
    // The block still has an edge, so the next one in the list belongs to it.
    block.first_edge = edge.get_next_fanout_id();
    block.first_dst = edge.get_netlist().get_edge(block.first_edge)->get_dst_node_id();
}

void TDB_LONG_FANOUT::split(std::size_t place, const TDB_NETLIST& graph) {
    // The first 128 edges stay, and the walk ends on the 129th, which opens the new block.
    unsigned middle = m_blocks[place].first_edge;
    for (int i = 0; i < BLOCK_SIZE; ++i) middle = graph.get_edge(middle)->get_next_fanout_id();
    m_blocks[place].size -= BLOCK_SIZE;
    const BLOCK second{middle, graph.get_edge(middle)->get_dst_node_id(), BLOCK_SIZE};
    m_blocks.insert(m_blocks.begin() + place + 1, second);
}
