#pragma once

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

class CDB_ATOM_NODE;
class HDB_INSTANCE_NAME;

// What the netlists of one hierarchy share: the ids of their atoms, and what created atoms stem from.
class CDB_ATOM_INDEX {
public:
    unsigned add(CDB_ATOM_NODE* atom);  // the new atom's id
    void remove(unsigned id);
    CDB_ATOM_NODE* find(unsigned id) const;  // null when there is none

    std::unordered_map<HDB_INSTANCE_NAME*, HDB_INSTANCE_NAME*> created_from;

private:
    // Optimisation creates and deletes many times more atoms than a design has, and ids are never
    // used again: pages without atoms are freed.
    static constexpr unsigned PAGE_SIZE = 1024;
    struct PAGE {
        std::array<CDB_ATOM_NODE*, PAGE_SIZE> atoms{};
        unsigned count = 0;
    };
    std::vector<std::unique_ptr<PAGE>> m_pages;
    unsigned m_next_id = 1;
};
