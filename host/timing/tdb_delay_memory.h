#pragma once

#include <cstddef>
#include <unordered_map>

class CDB_ATOM_NETLIST;
class TDB_EDGE;
class TDB_NODE;

// The delays that connections had when they were parted. The same two nodes joined again at the
// same places get them back, so that timing returns exactly when an edit is undone.
class TDB_DELAY_MEMORY {
public:
    explicit TDB_DELAY_MEMORY(const CDB_ATOM_NETLIST& netlist) : m_netlist(netlist) {}

    void remember(const TDB_EDGE& edge);
    bool recall(TDB_EDGE& edge) const;  // false, and the edge is unchanged, when nothing is known

    // For an editor that leaves delays alone when it moves an atom: they come back at any place.
    void ignore_places() { m_ignores_places = true; }

    // What is known by now serves no undo any more, once the graph has followed all edits up to here.
    void end_history() { ++m_history; }
    void follow_edits() { m_first_needed = m_history; }

private:
    struct PLACE {
        int lab = -1;
        int slot = -1;
        float x = -1;
        float y = -1;
        bool operator==(const PLACE&) const = default;
    };
    struct KEY {
        unsigned src;
        unsigned dst;
        PLACE src_place;
        PLACE dst_place;
        bool operator==(const KEY&) const = default;
    };
    struct HASH {
        std::size_t operator()(const KEY& key) const;
    };
    struct DELAYS {
        int max_rise, min_rise, max_fall, min_fall;
        unsigned history;  // in which the connection was parted
    };

    static constexpr std::size_t MIN_SIZE = 4096;

    bool get_place(const TDB_NODE* node, PLACE& place) const;
    bool get_key(const TDB_EDGE& edge, KEY& key) const;

    const CDB_ATOM_NETLIST& m_netlist;
    std::unordered_map<KEY, DELAYS, HASH> m_delays;
    std::size_t m_next_clean_up = MIN_SIZE;  // entries at which useless ones are dropped
    unsigned m_history = 0;
    unsigned m_first_needed = 0;
    bool m_ignores_places = false;
};
