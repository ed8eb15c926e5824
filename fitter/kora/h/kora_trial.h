#pragma once

#include "fitter/kora/h/kora_amu.h"

// Edits on trial: those made while it lives are undone when it ends, unless it is told to keep them.
// Trials nest; what an inner one keeps is still the outer one's to undo.
class KORA_TRIAL {
public:
    KORA_TRIAL() : m_tree(KORA_AMU::Get()->ctree()), m_marker(m_tree->get_marker()) {}
    ~KORA_TRIAL() { drop(); }
    KORA_TRIAL(const KORA_TRIAL&) = delete;
    KORA_TRIAL& operator=(const KORA_TRIAL&) = delete;

    // Either ends the trial; after that both do nothing.
    void keep() {
        if (m_marker) m_tree->free_marker(std::exchange(m_marker, nullptr));
    }
    void drop() {
        if (m_marker) go_back();
        keep();
    }

    // To the state in which the trial began, also from another branch of the change tree. It goes on.
    void go_back() { m_tree->goto_marker(m_marker); }
    KORA_CTREE_MARKER* marker() const { return m_marker; }  // null once it has ended

private:
    KORA_CTREE* m_tree;
    KORA_CTREE_MARKER* m_marker;
};
