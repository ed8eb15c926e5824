#pragma once

#include <utility>
#include <vector>

class BDD_KBDD;

// Reduced ordered binary decision diagrams: owns the nodes that its functions share. One manager
// serves one problem. It costs little to make, so thousands of them may come and go, and several
// may live at once.
// Operations recurse once for each variable that their functions depend on. A stack of 8 MB is
// enough for some 50,000 of them.
class BDD_KBDD_MGR {
public:
    BDD_KBDD_MGR(int, int, int, bool, bool);  // size hints, which are not needed
    BDD_KBDD_MGR(const BDD_KBDD_MGR&) = delete;
    BDD_KBDD_MGR& operator=(const BDD_KBDD_MGR&) = delete;
    ~BDD_KBDD_MGR() = default;  // after the last handle is gone

    void disable_reorder() {}  // variables always stand in the order of their ids

    BDD_KBDD ithvar(int id);   // the variable
    BDD_KBDD nithvar(int id);  // its complement
    BDD_KBDD true_bdd();
    BDD_KBDD false_bdd();

private:
    friend class BDD_KBDD;

    // Nodes are named by their place in m_nodes, which never changes.
    static constexpr int FALSE_NODE = 0;
    static constexpr int TRUE_NODE = 1;
    static constexpr int NO_NODE = -1;

    struct NODE {
        int variable;  // INT_MAX for constants
        int low;
        int high;
        int next;            // in the bucket of the unique table or in the list of free nodes
        unsigned handles;    // functions of the user that begin here
        unsigned last_walk;  // the last walk that came by
    };

    // A remembered result of ite or, with one of these in place of h, of another operation.
    static constexpr int COFACTOR = -1;
    static constexpr int IMPLIES = -2;
    struct RESULT {
        int f, g, h;
        int result;
    };

    int make_node(int variable, int low, int high);
    int make_literal(int id, bool value);
    int ite(int f, int g, int h);
    int get_cofactor(int f, int variable, bool value);
    bool implies(int f, int g);
    int find_result(int f, int g, int h) const;
    void remember_result(const RESULT& result);

    void collect_garbage_if_due();
    void grow_tables();
    void fill_buckets();

    // A walk comes by each node below its roots once, constants included.
    void begin_walk();
    template <typename CALL>
    void walk(int root, const CALL& call);

    std::vector<NODE> m_nodes;
    std::vector<int> m_buckets;     // unique table; a power of 2
    std::vector<RESULT> m_results;  // as many as buckets; a new result takes the place of an old one
    int m_free_nodes = NO_NODE;
    int m_node_count = 2;  // in use
    int m_collect_at;      // node count

    unsigned m_walk = 0;
    std::vector<int> m_walk_stack;
    std::vector<unsigned> m_variable_walks;  // the last walk that came by, for each variable
};

// A function. It behaves like a value and keeps its nodes alive. Two functions of one manager
// are equal exactly when their nodes are.
class BDD_KBDD {
public:
    // Without a manager: empty, equal only to another empty one.
    BDD_KBDD(BDD_KBDD_MGR* mgr = nullptr, int node = 0) : m_mgr(mgr), m_node(node) {
        if (m_mgr) ++m_mgr->m_nodes[m_node].handles;
    }
    BDD_KBDD(const BDD_KBDD& other) : BDD_KBDD(other.m_mgr, other.m_node) {}
    BDD_KBDD(BDD_KBDD&& other) noexcept : m_mgr(std::exchange(other.m_mgr, nullptr)), m_node(other.m_node) {
        other.m_node = 0;
    }
    BDD_KBDD& operator=(BDD_KBDD other) noexcept {
        std::swap(m_mgr, other.m_mgr);
        std::swap(m_node, other.m_node);
        return *this;
    }
    ~BDD_KBDD() {
        if (m_mgr) --m_mgr->m_nodes[m_node].handles;
    }

    bool operator==(const BDD_KBDD& other) const = default;

    BDD_KBDD operator&(const BDD_KBDD& other) const;
    BDD_KBDD operator|(const BDD_KBDD& other) const;
    BDD_KBDD operator^(const BDD_KBDD& other) const;
    BDD_KBDD operator!() const;
    BDD_KBDD& operator&=(const BDD_KBDD& other) { return *this = *this & other; }
    BDD_KBDD& operator|=(const BDD_KBDD& other) { return *this = *this | other; }

    BDD_KBDD Ite(const BDD_KBDD& then_bdd, const BDD_KBDD& else_bdd) const;  // this is the condition
    BDD_KBDD Compose(const BDD_KBDD& g, int variable) const;                 // g in place of the variable
    BDD_KBDD Constrain(const BDD_KBDD& literal) const;                       // the literal being true
    BDD_KBDD Exist(const BDD_KBDD& variable) const;
    BDD_KBDD ForAll(const BDD_KBDD& variable) const;
    bool implies(const BDD_KBDD& other) const;  // other == (*this | other), without making a node

    bool is_constant() const { return m_node <= BDD_KBDD_MGR::TRUE_NODE; }
    int variable() const { return is_constant() ? -1 : get_node().variable; }  // the top one
    int level() const { return get_node().variable; }  // its place in the order; constants come last
    BDD_KBDD high_child() const { return BDD_KBDD(m_mgr, get_node().high); }
    BDD_KBDD low_child() const { return BDD_KBDD(m_mgr, get_node().low); }

    void build_support(std::vector<int>* variables) const;  // appends them in ascending order
    int support_size() const;
    int size() const;                           // nodes, constants included
    int node_number() const { return m_node; }  // as long as there is a handle to the function

private:
    const BDD_KBDD_MGR::NODE& get_node() const { return m_mgr->m_nodes[m_node]; }
    void begin_operation(const BDD_KBDD& other) const;
    int get_literal_variable() const;

    BDD_KBDD_MGR* m_mgr;
    int m_node;
};
