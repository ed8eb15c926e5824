#pragma once

#include <set>
#include <vector>

class CDB_ATOM_ITERM;
class CDB_ATOM_NODE;
class CDB_ATOM_OTERM;

// A small region of the atom netlist, given by its boundary: the inputs through which signals enter
// and the outputs that something outside uses. The boundary stays while the atoms inside are edited,
// so that the region can be compared before and after.
class KORA_NETLIST {
public:
    struct AtomCmp {  // by atom id
        bool operator()(const CDB_ATOM_NODE* a, const CDB_ATOM_NODE* b) const;
    };
    struct TermCmp {  // by atom id, index within the port, port type
        bool operator()(const CDB_ATOM_ITERM* a, const CDB_ATOM_ITERM* b) const;
        bool operator()(const CDB_ATOM_OTERM* a, const CDB_ATOM_OTERM* b) const;
    };
    using ATOM_SET = std::set<CDB_ATOM_NODE*, AtomCmp>;

    KORA_NETLIST() = default;
    KORA_NETLIST(const KORA_NETLIST&) = delete;
    KORA_NETLIST& operator=(const KORA_NETLIST&) = delete;

    // The region: the seeds and what lies at most `levels` steps before or behind one of them.
    // Replaces an earlier boundary. Seeds are logic atoms, not pins or ports.
    void compute_boundary(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels);
    void compute_boundary(CDB_ATOM_NODE* seed, unsigned levels);

    // The atoms that are between the boundary terminals now.
    ATOM_SET get_enclosed_nodes() const;

    std::set<CDB_ATOM_ITERM*, TermCmp> m_boundary_iterms;
    std::set<CDB_ATOM_OTERM*, TermCmp> m_boundary_oterms;

private:
    enum DIRECTION { FANIN, FANOUT };

    void traverse_oterm(CDB_ATOM_OTERM* oterm, ATOM_SET* nodes) const;
    static void collect_nodes(CDB_ATOM_NODE* start, unsigned levels, DIRECTION dir, ATOM_SET* nodes);
    static void get_node_fanin(CDB_ATOM_NODE* node, std::vector<CDB_ATOM_NODE*>* out);
    static void get_node_fanout(CDB_ATOM_NODE* node, std::vector<CDB_ATOM_NODE*>* out);

    // What the boundary inputs took: an input that takes one of these after an edit is at the boundary too.
    std::set<const CDB_ATOM_OTERM*> m_boundary_sources;
    bool m_boundary_set = false;
};
