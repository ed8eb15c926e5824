#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include "ktl/msg_internal_error.h"

namespace KTL {

class CALLBACK_MGR_BASE;

// Base of observers: leaves all its managers when it is destroyed.
class OBSERVER_BASE {
public:
    OBSERVER_BASE() = default;
    OBSERVER_BASE(const OBSERVER_BASE&) = delete;
    OBSERVER_BASE& operator=(const OBSERVER_BASE&) = delete;
    inline ~OBSERVER_BASE();

private:
    friend class CALLBACK_MGR_BASE;
    std::map<CALLBACK_MGR_BASE*, unsigned> m_active_callback_mgrs;  // number of lists that hold this
};

// Base of what notifies observers, with one list of them for each kind of notice. It must
// outlive its observers.
class CALLBACK_MGR_BASE {
public:
    explicit CALLBACK_MGR_BASE(unsigned kinds) : m_observers(kinds) {}
    CALLBACK_MGR_BASE(const CALLBACK_MGR_BASE&) = delete;
    CALLBACK_MGR_BASE& operator=(const CALLBACK_MGR_BASE&) = delete;

    // An observer stands in a list once, however often it is attached.
    void attach_or_detach(unsigned kind, OBSERVER_BASE* observer, bool attach) {
        if (!attach) return detach(kind, observer);
        std::vector<OBSERVER_BASE*>& list = m_observers[kind];
        if (std::find(list.begin(), list.end(), observer) != list.end()) return;
        list.push_back(observer);
        ++observer->m_active_callback_mgrs[this];
    }

protected:
    ~CALLBACK_MGR_BASE() = default;

    // Calls call(OBSERVER&) for each observer of the kind, in the order of attaching. Calls may
    // attach, detach and destroy observers: those that left are skipped, new ones wait for the
    // next notice. OBSERVER is the class that all observers of this manager derive from.
    template <typename OBSERVER, typename CALL>
    void notify(unsigned kind, const CALL& call) {
        WALK walk{kind, 0, m_observers[kind].size(), m_walks};
        m_walks = &walk;
        while (walk.next < walk.end) call(static_cast<OBSERVER&>(*m_observers[kind][walk.next++]));
        m_walks = walk.outer;
    }

private:
    friend class OBSERVER_BASE;

    // A notification under way; calls may start further ones.
    struct WALK {
        unsigned kind;
        size_t next;  // place in the list
        size_t end;
        WALK* outer;
    };

    void detach(unsigned kind, OBSERVER_BASE* observer) {
        std::vector<OBSERVER_BASE*>& list = m_observers[kind];
        const auto found = std::find(list.begin(), list.end(), observer);
        if (found == list.end()) return;
        const size_t place = found - list.begin();
        list.erase(found);
        for (WALK* walk = m_walks; walk; walk = walk->outer) {
            if (walk->kind != kind) continue;
            if (place < walk->next) --walk->next;
            if (place < walk->end) --walk->end;
        }
        const auto i = observer->m_active_callback_mgrs.find(this);
        if (i == observer->m_active_callback_mgrs.end()) {
            MSG_INTERNAL_ERROR::report("i != m_active_callback_mgrs.end()", "KORA");
        }
        if (--i->second == 0) observer->m_active_callback_mgrs.erase(i);
    }

    std::vector<std::vector<OBSERVER_BASE*>> m_observers;  // by kind
    WALK* m_walks = nullptr;                               // innermost notification under way
};

OBSERVER_BASE::~OBSERVER_BASE() {
    for (auto next = m_active_callback_mgrs.begin(); next != m_active_callback_mgrs.end();) {
        CALLBACK_MGR_BASE* mgr = (next++)->first;
        for (unsigned kind = 0; kind < mgr->m_observers.size(); ++kind) mgr->detach(kind, this);
    }
    if (!m_active_callback_mgrs.empty()) MSG_INTERNAL_ERROR::report("m_active_callback_mgrs.empty()", "KORA");
}

}  // namespace KTL
