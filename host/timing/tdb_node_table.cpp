#include "host/timing/tdb_node_table.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

void TDB_NODE_MEMORY::add_part() {
    std::size_t size = PART_SIZE + PAGE_SIZE;
    void* part = std::calloc(size, 1);
    if (!part) throw std::bad_alloc();
    m_owned.emplace_back(part);
    m_parts.push_back(std::align(PAGE_SIZE, PART_SIZE, part, size));
}

void TDB_NODE_MEMORY::FREE::operator()(void* memory) const {
    std::free(memory);
}

void TDB_NODE_MEMORY::clear(void* page) {
    madvise(page, PAGE_SIZE, MADV_DONTNEED);
}

void TDB_NODE_PAGES::add(unsigned id) {
    if (m_pages.empty() || m_pages.back().number != id / SIZE) m_pages.push_back({id / SIZE, 0});
    ++m_pages.back().node_count;
    ++m_node_count;
}

void TDB_NODE_PAGES::remove(unsigned id) {
    --m_node_count;
    if (--find(id / SIZE).node_count == 0) m_empty_pages.push_back(id / SIZE);
}

TDB_NODE_PAGES::PAGE& TDB_NODE_PAGES::find(unsigned number) {
    return *std::ranges::lower_bound(m_pages, number, {}, &PAGE::number);
}

std::vector<unsigned> TDB_NODE_PAGES::take_empty_pages(unsigned id_count) {
    std::erase_if(m_empty_pages, [&](unsigned number) {
        return (number + 1) * SIZE > id_count ||
               find(number).node_count > 0;  // more nodes will come, or have
    });
    m_dead_count += m_empty_pages.size();
    if (m_dead_count > m_pages.size() / 2) {
        const unsigned last = m_pages.back().number;
        std::erase_if(m_pages, [&](const PAGE& page) { return page.node_count == 0 && page.number != last; });
        m_dead_count = 0;
    }
    return std::exchange(m_empty_pages, {});
}
