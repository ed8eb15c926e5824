#include "fitter/kora/h/kora_ctree.h"

#include <vector>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"

// One state of the netlist. Lives while something refers to it.
struct KORA_CTREE_NODE {
    std::unique_ptr<KORA_CTREE_CHANGE> change;  // leads here from the parent; null at the root
    KORA_CTREE_NODE* parent;                    // null at the root
    KORA_CTREE_NODE* child;  // next node on the way to the current one; null there and off that way
    unsigned ref;            // nodes whose parent this is, markers here, and one if it is the current node
};

KORA_CTREE::KORA_CTREE(std::function<void()> on_final) : m_on_final(std::move(on_final)) {
    set_curr_node(alloc_node(nullptr, nullptr));
}

KORA_CTREE::~KORA_CTREE() {
    kora_require(is_empty(), "is_empty()");
    KORA_CTREE_NODE* root = m_curr_node;
    set_curr_node(nullptr);
    free_node(root);
}

KORA_CTREE_MARKER* KORA_CTREE::get_marker() {
    m_curr_node->ref++;
    return &m_markers.emplace_back(m_curr_node, ++m_last_id);
}

void KORA_CTREE::goto_marker(KORA_CTREE_MARKER* marker) {
    // Up from the marker to where its branch leaves the applied edits, noting the way back down.
    KORA_CTREE_NODE* first_redo = nullptr;
    KORA_CTREE_NODE* meeting = marker->node;
    while (!is_impl(meeting)) {
        meeting->child = first_redo;
        first_redo = meeting;
        meeting = meeting->parent;
    }
    while (m_curr_node != meeting) {
        m_curr_node->change->undo();
        leave_curr_node();
    }
    meeting->child = first_redo;
    for (KORA_CTREE_NODE* node = first_redo; node; node = node->child) {
        node->change->redo();
        set_curr_node(node);
    }
}

void KORA_CTREE::free_marker(KORA_CTREE_MARKER* marker) {
    KORA_CTREE_NODE* node = marker->node;
    node->ref--;
    while (node->ref == 0) {  // an undone branch that nothing else holds; the root is always held
        KORA_CTREE_NODE* parent = node->parent;
        free_node(node);
        node = parent;
    }
    m_markers.remove_if([marker](const KORA_CTREE_MARKER& m) { return &m == marker; });
    if (!m_markers.empty()) return;

    m_last_id = 0;
    while (m_curr_node->parent) leave_curr_node();
    kora_require(is_empty(), "node->noref()");
    m_on_final();
}

void KORA_CTREE::push_change(std::unique_ptr<KORA_CTREE_CHANGE> change) {
    if (!is_tracking()) return;  // destroys the record
    set_curr_node(alloc_node(std::move(change), m_curr_node));
}

bool KORA_CTREE::is_impl(const KORA_CTREE_NODE* node) const {
    return node->child || node == m_curr_node;
}

int KORA_CTREE::is_marker(const KORA_CTREE_NODE* node) const {
    for (const KORA_CTREE_MARKER& marker : m_markers) {
        if (marker.node == node) return marker.id;
    }
    return 0;
}

void KORA_CTREE::show_tree() const {
    for (const KORA_CTREE_MARKER& marker : m_markers) show_path(marker.node);
    if (is_marker(m_curr_node) == 0) show_path(m_curr_node);
}

void KORA_CTREE::show_path(const KORA_CTREE_NODE* node) const {
    std::vector<const KORA_CTREE_NODE*> path;
    for (; node; node = node->parent) path.push_back(node);
    for (; !path.empty(); path.pop_back()) {
        node = path.back();
        if (node->change) {
            node->change->show();
        } else {
            kora_msg_debug("root");
        }
        if (int id = is_marker(node)) kora_msg_debug("  (marker %d)", id);
        if (node == m_curr_node) kora_msg_debug("  (you are here)");
    }
}

KORA_CTREE_NODE* KORA_CTREE::alloc_node(std::unique_ptr<KORA_CTREE_CHANGE> change, KORA_CTREE_NODE* parent) {
    auto* node = new KORA_CTREE_NODE{std::move(change), parent, nullptr, 0};
    m_num_nodes++;
    if (parent) {
        parent->ref++;
        parent->child = node;
    }
    return node;
}

void KORA_CTREE::free_node(KORA_CTREE_NODE* node) {
    m_num_nodes--;
    if (node->parent) node->parent->ref--;
    delete node;
}

void KORA_CTREE::set_curr_node(KORA_CTREE_NODE* node) {
    if (m_curr_node) m_curr_node->ref--;
    if (node) node->ref++;
    m_curr_node = node;
}

// Steps to the parent, and frees the node that was left unless a marker still needs it.
void KORA_CTREE::leave_curr_node() {
    KORA_CTREE_NODE* left = m_curr_node;
    set_curr_node(left->parent);
    m_curr_node->child = nullptr;
    if (left->ref == 0) free_node(left);
}
