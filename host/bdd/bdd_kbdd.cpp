#include "host/bdd/bdd_kbdd.h"

#include <algorithm>
#include <climits>

#include "ktl/msg_internal_error.h"

namespace {

constexpr int FIRST_TABLE_SIZE = 128;
constexpr int FIRST_COLLECTION = 8192;

unsigned get_hash(int a, int b, int c) {
    const unsigned hash = a * 0x9e3779b1u + b * 0x85ebca6bu + c * 0xc2b2ae35u;
    return hash ^ hash >> 15;
}

}  // namespace

BDD_KBDD_MGR::BDD_KBDD_MGR(int, int, int, bool, bool)
    : m_buckets(FIRST_TABLE_SIZE, NO_NODE), m_results(FIRST_TABLE_SIZE), m_collect_at(FIRST_COLLECTION) {
    m_nodes.reserve(FIRST_TABLE_SIZE);
    for (const int constant : {FALSE_NODE, TRUE_NODE}) {
        m_nodes.push_back({INT_MAX, constant, constant, NO_NODE, 0, 0});
    }
}

BDD_KBDD BDD_KBDD_MGR::ithvar(int id) {
    return BDD_KBDD(this, make_literal(id, true));
}
BDD_KBDD BDD_KBDD_MGR::nithvar(int id) {
    return BDD_KBDD(this, make_literal(id, false));
}
BDD_KBDD BDD_KBDD_MGR::true_bdd() {
    return BDD_KBDD(this, TRUE_NODE);
}
BDD_KBDD BDD_KBDD_MGR::false_bdd() {
    return BDD_KBDD(this, FALSE_NODE);
}

int BDD_KBDD_MGR::make_literal(int id, bool value) {
    if (id >= static_cast<int>(m_variable_walks.size())) m_variable_walks.resize(id + 1);
    return make_node(id, value ? FALSE_NODE : TRUE_NODE, value ? TRUE_NODE : FALSE_NODE);
}

// Finds or makes the one node with this variable and these children.
int BDD_KBDD_MGR::make_node(int variable, int low, int high) {
    if (low == high) return low;
    const unsigned hash = get_hash(variable, low, high);
    int node = m_buckets[hash & (m_buckets.size() - 1)];
    for (; node != NO_NODE; node = m_nodes[node].next) {
        const NODE& found = m_nodes[node];
        if (found.low == low && found.high == high && found.variable == variable) return node;
    }
    if (m_node_count >= static_cast<int>(m_buckets.size())) grow_tables();
    int& head = m_buckets[hash & (m_buckets.size() - 1)];
    const NODE made{variable, low, high, head, 0, 0};
    if (m_free_nodes == NO_NODE) {
        node = static_cast<int>(m_nodes.size());
        m_nodes.push_back(made);
    } else {
        node = m_free_nodes;
        m_free_nodes = m_nodes[node].next;
        m_nodes[node] = made;
    }
    ++m_node_count;
    return head = node;
}

// f ? g : h. All operations on two functions are forms of it.
int BDD_KBDD_MGR::ite(int f, int g, int h) {
    if (f == TRUE_NODE) return g;
    if (f == FALSE_NODE) return h;
    if (g == f) g = TRUE_NODE;
    if (h == f) h = FALSE_NODE;
    if (g == h) return g;
    if (g == TRUE_NODE && h == FALSE_NODE) return f;
    // "and" and "or" have two forms; one is enough to remember.
    if (h == FALSE_NODE && g < f) std::swap(f, g);
    if (g == TRUE_NODE && h < f) std::swap(f, h);

    const int known = find_result(f, g, h);
    if (known != NO_NODE) return known;
    const NODE nodes[] = {m_nodes[f], m_nodes[g], m_nodes[h]};
    const int top = std::min({nodes[0].variable, nodes[1].variable, nodes[2].variable});
    const auto get_low = [&](int i, int node) { return nodes[i].variable == top ? nodes[i].low : node; };
    const auto get_high = [&](int i, int node) { return nodes[i].variable == top ? nodes[i].high : node; };
    const int low = ite(get_low(0, f), get_low(1, g), get_low(2, h));
    const int high = ite(get_high(0, f), get_high(1, g), get_high(2, h));
    const int result = make_node(top, low, high);
    remember_result({f, g, h, result});
    return result;
}

int BDD_KBDD_MGR::get_cofactor(int f, int variable, bool value) {
    const NODE node = m_nodes[f];
    if (node.variable > variable) return f;
    if (node.variable == variable) return value ? node.high : node.low;
    const int literal = 2 * variable + value;
    const int known = find_result(f, literal, COFACTOR);
    if (known != NO_NODE) return known;
    const int low = get_cofactor(node.low, variable, value);
    const int high = get_cofactor(node.high, variable, value);
    const int result = make_node(node.variable, low, high);
    remember_result({f, literal, COFACTOR, result});
    return result;
}

bool BDD_KBDD_MGR::implies(int f, int g) {
    if (f == g || f == FALSE_NODE || g == TRUE_NODE) return true;
    if (f == TRUE_NODE || g == FALSE_NODE) return false;
    const int known = find_result(f, g, IMPLIES);
    if (known != NO_NODE) return known;
    const NODE& a = m_nodes[f];
    const NODE& b = m_nodes[g];
    const bool splits_f = a.variable <= b.variable, splits_g = b.variable <= a.variable;
    const bool result = implies(splits_f ? a.low : f, splits_g ? b.low : g) &&
                        implies(splits_f ? a.high : f, splits_g ? b.high : g);
    remember_result({f, g, IMPLIES, result});
    return result;
}

int BDD_KBDD_MGR::find_result(int f, int g, int h) const {
    const RESULT& found = m_results[get_hash(f, g, h) & (m_results.size() - 1)];
    return found.f == f && found.g == g && found.h == h ? found.result : NO_NODE;
}

void BDD_KBDD_MGR::remember_result(const RESULT& result) {
    m_results[get_hash(result.f, result.g, result.h) & (m_results.size() - 1)] = result;
}

void BDD_KBDD_MGR::grow_tables() {
    m_buckets.resize(2 * m_buckets.size());
    fill_buckets();
    const std::vector<RESULT> old_results = std::exchange(m_results, std::vector<RESULT>(m_buckets.size()));
    for (const RESULT& result : old_results) {
        if (result.f) remember_result(result);
    }
}

void BDD_KBDD_MGR::fill_buckets() {
    std::fill(m_buckets.begin(), m_buckets.end(), NO_NODE);
    for (size_t i = TRUE_NODE + 1; i < m_nodes.size(); ++i) {
        NODE& node = m_nodes[i];
        if (node.variable == NO_NODE) continue;
        int& head = m_buckets[get_hash(node.variable, node.low, node.high) & (m_buckets.size() - 1)];
        node.next = std::exchange(head, static_cast<int>(i));
    }
}

// Only between operations, when handles reach all nodes that are needed.
void BDD_KBDD_MGR::collect_garbage_if_due() {
    if (m_node_count < m_collect_at) return;
    begin_walk();
    for (size_t i = 0; i < m_nodes.size(); ++i) {
        if (m_nodes[i].handles) walk(static_cast<int>(i), [](const NODE&) {});
    }
    m_free_nodes = NO_NODE;
    m_node_count = static_cast<int>(m_nodes.size());
    for (size_t i = m_nodes.size() - 1; i > TRUE_NODE; --i) {
        NODE& node = m_nodes[i];
        if (node.last_walk == m_walk) continue;
        node.variable = NO_NODE;
        --m_node_count;
        node.next = std::exchange(m_free_nodes, static_cast<int>(i));
    }
    fill_buckets();
    std::fill(m_results.begin(), m_results.end(), RESULT{});
    m_collect_at = std::max(FIRST_COLLECTION, 2 * m_node_count);
}

void BDD_KBDD_MGR::begin_walk() {
    if (++m_walk != 0) return;
    // After 2^32 walks the numbers begin anew.
    for (NODE& node : m_nodes) node.last_walk = 0;
    std::fill(m_variable_walks.begin(), m_variable_walks.end(), 0);
    m_walk = 1;
}

template <typename CALL>
void BDD_KBDD_MGR::walk(int root, const CALL& call) {
    m_walk_stack.push_back(root);
    while (!m_walk_stack.empty()) {
        NODE& node = m_nodes[m_walk_stack.back()];
        m_walk_stack.pop_back();
        if (node.last_walk == m_walk) continue;
        node.last_walk = m_walk;
        call(node);
        if (node.variable == INT_MAX) continue;
        m_walk_stack.push_back(node.high);
        m_walk_stack.push_back(node.low);
    }
}

void BDD_KBDD::begin_operation(const BDD_KBDD& other) const {
    if (!m_mgr || m_mgr != other.m_mgr) MSG_INTERNAL_ERROR::report("functions of one manager", "BDD");
    m_mgr->collect_garbage_if_due();
}

// The variable of a function that is a variable or its complement.
int BDD_KBDD::get_literal_variable() const {
    const BDD_KBDD_MGR::NODE& node = get_node();
    if (is_constant() || node.low > BDD_KBDD_MGR::TRUE_NODE || node.high > BDD_KBDD_MGR::TRUE_NODE) {
        MSG_INTERNAL_ERROR::report("a single variable", "BDD");
    }
    return node.variable;
}

BDD_KBDD BDD_KBDD::operator&(const BDD_KBDD& other) const {
    begin_operation(other);
    return BDD_KBDD(m_mgr, m_mgr->ite(m_node, other.m_node, BDD_KBDD_MGR::FALSE_NODE));
}

BDD_KBDD BDD_KBDD::operator|(const BDD_KBDD& other) const {
    begin_operation(other);
    return BDD_KBDD(m_mgr, m_mgr->ite(m_node, BDD_KBDD_MGR::TRUE_NODE, other.m_node));
}

BDD_KBDD BDD_KBDD::operator^(const BDD_KBDD& other) const {
    return Ite(!other, other);
}

BDD_KBDD BDD_KBDD::operator!() const {
    begin_operation(*this);
    return BDD_KBDD(m_mgr, m_mgr->ite(m_node, BDD_KBDD_MGR::FALSE_NODE, BDD_KBDD_MGR::TRUE_NODE));
}

BDD_KBDD BDD_KBDD::Ite(const BDD_KBDD& then_bdd, const BDD_KBDD& else_bdd) const {
    begin_operation(then_bdd);
    begin_operation(else_bdd);
    return BDD_KBDD(m_mgr, m_mgr->ite(m_node, then_bdd.m_node, else_bdd.m_node));
}

BDD_KBDD BDD_KBDD::Compose(const BDD_KBDD& g, int variable) const {
    begin_operation(g);
    const int if_true = m_mgr->get_cofactor(m_node, variable, true);
    const int if_false = m_mgr->get_cofactor(m_node, variable, false);
    return BDD_KBDD(m_mgr, m_mgr->ite(g.m_node, if_true, if_false));
}

BDD_KBDD BDD_KBDD::Constrain(const BDD_KBDD& literal) const {
    begin_operation(literal);
    const bool value = literal.get_node().high == BDD_KBDD_MGR::TRUE_NODE;
    return BDD_KBDD(m_mgr, m_mgr->get_cofactor(m_node, literal.get_literal_variable(), value));
}

BDD_KBDD BDD_KBDD::Exist(const BDD_KBDD& variable) const {
    return Constrain(variable) | Constrain(!variable);
}

BDD_KBDD BDD_KBDD::ForAll(const BDD_KBDD& variable) const {
    return Constrain(variable) & Constrain(!variable);
}

bool BDD_KBDD::implies(const BDD_KBDD& other) const {
    begin_operation(other);
    return m_mgr->implies(m_node, other.m_node);
}

void BDD_KBDD::build_support(std::vector<int>* variables) const {
    const size_t first = variables->size();
    m_mgr->begin_walk();
    m_mgr->walk(m_node, [&](const BDD_KBDD_MGR::NODE& node) {
        if (node.variable == INT_MAX) return;
        if (std::exchange(m_mgr->m_variable_walks[node.variable], m_mgr->m_walk) == m_mgr->m_walk) return;
        variables->push_back(node.variable);
    });
    std::sort(variables->begin() + first, variables->end());
}

int BDD_KBDD::support_size() const {
    std::vector<int> variables;
    build_support(&variables);
    return static_cast<int>(variables.size());
}

int BDD_KBDD::size() const {
    int count = 0;
    m_mgr->begin_walk();
    m_mgr->walk(m_node, [&](const BDD_KBDD_MGR::NODE&) { ++count; });
    return count;
}
