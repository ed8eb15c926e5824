#pragma once

#include <vector>

#include "host/timing/tdb.h"
#include "host/timing/tdc_time.h"

// The loads of a node that has very many, in blocks along the fanout list. With them an edge finds
// its place in the list, and the latest times behind all loads are known again after a change, for
// the price of a block instead of the whole list.
class TDB_LONG_FANOUT {
public:
    static constexpr int BLOCK_SIZE = 128;

    struct BLOCK {
        unsigned first_edge;
        unsigned first_dst;
        int size;
        // Summary of the loads, for the analysis.
        bool is_changed = true;  // the rest is out of date
        bool leads_to_clock_input = false;
        std::vector<TDC_TIME> tails = {};
    };

    explicit TDB_LONG_FANOUT(const TDB_NODE& node);

    std::vector<BLOCK>& get_blocks() { return m_blocks; }
    BLOCK& get_block(unsigned dst) { return m_blocks[find(dst)]; }  // that holds the edge to this node
    void add(const TDB_EDGE& edge);                                 // which stands in the list already
    void remove(const TDB_EDGE& edge);                              // which still does

private:
    std::size_t find(unsigned dst) const;
    void split(std::size_t place, const TDB_NETLIST& graph);

    std::vector<BLOCK> m_blocks;  // never empty blocks; the last one takes what comes after it
};
