#pragma once

#include <memory>
#include <vector>

// Memory for a table by node id. No id is used twice, and each edit that is tried and undone leaves
// deleted nodes behind: so their pages give the memory back, and a long run costs address space only.
class TDB_NODE_MEMORY {
public:
    static constexpr unsigned PAGE_SIZE = 4096;     // bytes
    static constexpr unsigned PART_SIZE = 1 << 22;  // also

    void* operator[](unsigned part) const { return m_parts[part].get(); }
    unsigned get_part_count() const { return unsigned(m_parts.size()); }
    void add_part();                // all zeros
    static void clear(void* page);  // which is all zeros again, and no memory until it is written

private:
    struct FREE {
        void operator()(void* memory) const;
    };
    std::vector<std::unique_ptr<void, FREE>> m_parts;
};

// Which pages of tables by node id have nodes.
class TDB_NODE_PAGES {
public:
    static constexpr unsigned SIZE = 64;  // nodes

    void add(unsigned id);
    void remove(unsigned id);
    unsigned get_node_count() const { return m_node_count; }
    // The pages that lost their last node since the last time, and are complete.
    std::vector<unsigned> take_empty_pages(unsigned id_count);

    // Calls call(id) for every id of the pages that have nodes, ascending.
    template <class CALL>
    void for_each_id(const CALL& call) const {
        for (const PAGE& page : m_pages) {
            for (unsigned i = 0; page.node_count > 0 && i < SIZE; ++i) call(page.number * SIZE + i);
        }
    }

private:
    struct PAGE {
        unsigned number;
        unsigned node_count;
    };
    PAGE& find(unsigned number);

    std::vector<PAGE> m_pages;  // by number; empty ones go once they are many
    std::size_t m_dead_count = 0;
    std::vector<unsigned> m_empty_pages;  // candidates
    unsigned m_node_count = 0;
};

// Nodes, or what is known of them, in entries that keep their address and are all zeros at first.
template <class T>
class TDB_NODE_TABLE {
public:
    T& operator[](unsigned id) const { return static_cast<T*>(m_memory[id / PART_NODES])[id % PART_NODES]; }
    unsigned size() const { return m_size; }
    void grow_to(unsigned size) {
        while (m_memory.get_part_count() * std::size_t(PART_NODES) < size) m_memory.add_part();
        m_size = size;
    }
    void clear_page(unsigned page) { TDB_NODE_MEMORY::clear(&(*this)[page * TDB_NODE_PAGES::SIZE]); }

private:
    static_assert(sizeof(T) * TDB_NODE_PAGES::SIZE == TDB_NODE_MEMORY::PAGE_SIZE);
    static constexpr unsigned PART_NODES = TDB_NODE_MEMORY::PART_SIZE / sizeof(T);

    TDB_NODE_MEMORY m_memory;
    unsigned m_size = 0;
};
