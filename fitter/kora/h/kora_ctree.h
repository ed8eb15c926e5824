#pragma once

#include <functional>
#include <list>
#include <memory>

struct KORA_CTREE_NODE;

// One tracked edit of the netlist. Destroying the record makes the edit final in the state that
// it is then in, applied or undone: work that an edit put off, such as freeing an atom, happens there.
class KORA_CTREE_CHANGE {
public:
    virtual ~KORA_CTREE_CHANGE() = default;
    virtual void undo() = 0;
    virtual void redo() = 0;
    virtual void show() = 0;  // one debug line
};

// A state to which the netlist can return. Belongs to the tree.
struct KORA_CTREE_MARKER {
    KORA_CTREE_NODE* node;
    int id;  // 1, 2, 3 … in order of creation, for debug output
};

// The history of netlist edits, as a tree. Going back to a marker and editing on from there starts
// a new branch; the old one stays, undone, for as long as a marker in it lives. Once the last marker
// is freed, the edits that still hold are final.
//
// A trial: take a marker, edit, measure; then free the marker to keep the edits, or go to it and free
// it to drop them.
class KORA_CTREE {
public:
    // Calls on_final each time that edits have become final.
    explicit KORA_CTREE(std::function<void()> on_final = [] {});
    ~KORA_CTREE();  // every marker must have been freed
    KORA_CTREE(const KORA_CTREE&) = delete;
    KORA_CTREE& operator=(const KORA_CTREE&) = delete;

    // Markers: each one taken is freed exactly once, in any order.
    KORA_CTREE_MARKER* get_marker();
    void goto_marker(KORA_CTREE_MARKER* marker);  // undoes newest first, redoes oldest first
    void free_marker(KORA_CTREE_MARKER* marker);

    // Appends an edit that is already applied to the netlist. Final at once while no marker lives.
    void push_change(std::unique_ptr<KORA_CTREE_CHANGE> change);

    bool is_tracking() const { return !m_markers.empty(); }
    bool is_empty() const { return m_markers.empty() && m_num_nodes == 1; }
    bool is_impl(const KORA_CTREE_NODE* node) const;   // the node's edit is in the netlist
    int is_marker(const KORA_CTREE_NODE* node) const;  // id of the oldest marker there, 0 if none

    // Debug listings, oldest edit first.
    void show_tree() const;
    void show_path(const KORA_CTREE_NODE* node) const;

private:
    KORA_CTREE_NODE* alloc_node(std::unique_ptr<KORA_CTREE_CHANGE> change, KORA_CTREE_NODE* parent);
    void free_node(KORA_CTREE_NODE* node);
    void set_curr_node(KORA_CTREE_NODE* node);
    void leave_curr_node();

    std::function<void()> m_on_final;
    std::list<KORA_CTREE_MARKER> m_markers;  // the live ones, oldest first
    KORA_CTREE_NODE* m_curr_node = nullptr;  // the state that the netlist is in; null only in the destructor
    unsigned m_num_nodes = 0;                // the root included
    int m_last_id = 0;                       // of the newest marker; starts again when the last is freed
};
