#pragma once

#include <bit>
#include <bitset>
#include <memory>
#include <vector>

// A table by ids that are given out once and in ascending order. It lies in pages that are there only
// while they have entries, so that ids can come and go by the billion. Entries keep their address.
template <class T>
class KTL_ID_TABLE {
public:
    T& operator[](unsigned id) const { return m_pages[id / PAGE_SIZE]->entries[id % PAGE_SIZE]; }
    T* find(unsigned id) const {  // null when there is none
        const unsigned page = id / PAGE_SIZE;
        if (page >= m_pages.size() || !m_pages[page] || !m_pages[page]->used[id % PAGE_SIZE]) return nullptr;
        return &(*this)[id];
    }

    T& make(unsigned id) {  // or the one that is there
        const unsigned number = id / PAGE_SIZE;
        if (number >= m_pages.size()) {
            if (!m_pages.empty()) free_if_empty(m_pages.size() - 1);
            m_pages.resize(number + 1);
        }
        std::unique_ptr<PAGE>& page = m_pages[number];
        if (!page) page = std::make_unique<PAGE>();
        if (!page->used[id % PAGE_SIZE]) {
            page->used.set(id % PAGE_SIZE);
            ++page->count;
        }
        return page->entries[id % PAGE_SIZE];
    }

    void erase(unsigned id) {
        if (!find(id)) return;
        PAGE& page = *m_pages[id / PAGE_SIZE];
        page.entries[id % PAGE_SIZE] = T();
        page.used.reset(id % PAGE_SIZE);
        --page.count;
        // The last page waits for more ids.
        if (id / PAGE_SIZE + 1 < m_pages.size()) free_if_empty(id / PAGE_SIZE);
    }

    template <class CALL>
    void for_each(const CALL& call) const {  // call(entry), in the order of the ids
        for (const std::unique_ptr<PAGE>& page : m_pages) {
            for (unsigned i = 0; page && i < PAGE_SIZE; ++i) {
                if (page->used[i]) call(page->entries[i]);
            }
        }
    }

private:
    static constexpr unsigned PAGE_SIZE = 4096 / std::bit_ceil(sizeof(T));
    struct PAGE {
        T entries[PAGE_SIZE] = {};
        std::bitset<PAGE_SIZE> used;
        unsigned count = 0;
    };

    void free_if_empty(std::size_t page) {
        if (m_pages[page] && m_pages[page]->count == 0) m_pages[page].reset();
    }

    std::vector<std::unique_ptr<PAGE>> m_pages;
};
